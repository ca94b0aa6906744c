// The lists of steps.def in the form in which they run. They are made when this is compiled: a mistake in a list is an
// error of the build.
#pragma once

#include <stdint.h>

namespace sc {

struct StepOperand {
  enum What : uint8_t {
    None, Destination, Source0, Source1, Source2, Source3, Compared,
    Temp0, Temp9 = Temp0 + 9,
    Lds, Gds, LdsAddress, GdsAddress, LaneMask,
    Float, Integer,
  };
  What what = None;
  bool negate = false, absolute = false;
  uint32_t swizzle = 0;        // of a destination its write mask
  uint32_t integer = 0;
  float number = 0;
};

enum class StepCondition : uint8_t {
  Control, Low2, Relation,     // the field has the value `argument`: bits 16-29, 16-17, 16-18 of the IL instruction
  All,                         // bit 18: four channels, not three
  Normalise,                   // bit 16
  Switch,                      // number `argument` is on
  Same,                        // source `argument` gives one value to all channels that count
  Writes,                      // the destination has channel `argument`
  MulLit, Nrm16,               // what the chip can do
};

enum StepMark : uint16_t {
  StepRtz = 1 << 0,            // rounds to zero, where the switch for exact fractions is on
  StepFnone = 1 << 1,          // denormals stay
  StepFine = 1 << 2,           // bit 23: differences of each pair of lanes
  StepScan = 1 << 3,           // bit 16: a lane's own value counts
  StepInvariant = 1 << 4,
  StepCounter = 1 << 5,
  StepOffset = 1 << 6,         // the control field is the counter's place
  StepLane = 1 << 7,           // bit 16: the mode of `receivelane`
};

struct Step {
  enum Kind : uint8_t {
    End,
    Make,                      // an instruction
    Unless,                    // the condition holds, go on at `target`
    Goto,
    Use,                       // the list at `target`, then go on here
    UseDestination,            // `target`
  };
  Kind kind = End;
  StepCondition condition = {};
  uint8_t sources = 0;
  uint8_t atomic = 0;          // operation of an atomic: 1 maximum … 11 exclusive or; 0: none
  uint16_t opcode = 0;
  uint16_t marks = 0;
  uint32_t target = 0;         // step, or destination
  uint32_t argument = 0;
  StepOperand dst, src[4];
};

struct StepList {
  uint16_t first = 0;          // 0: the opcode has no list
  bool writesEarly = false;    // sources are read when the destination has been written already
  bool readsOld = false;       // it reads the destination, too
  uint8_t written = 0;         // channels that it can write: x 1 … w 8
};

StepList FindSteps(uint32_t ilOpcode);
const Step& GetStep(uint32_t i);

}  // namespace sc
