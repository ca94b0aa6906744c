// Options of a client and internal switches by their names, as -x of the test tools takes them.
#pragma once

#include <string>

#include "sc/core/switches.h"
#include "sc/interface/export_table.h"

namespace sctest {

struct NamedSwitches {
  uint32_t options[7] = {};      // as in SC_SRCSHADER
  uint32_t unset[7] = {};        // options that the client would set, but doesn't
  sc::SwitchSet switches;
  int32_t rule = -1;             // Compiler::onlyRule
  bool namesRegisters = false;   // the client wants debug information, so listings tell where the IL's registers lie

  bool TurnOn(const std::string& name);   // options.def, with or without SCOption_, and switches.def. False: nobody has it
};

// A third of the random programs goes from IL to machine-level code directly; DIRECT=1 in the environment sends all that
// way.
void ChooseRoute(NamedSwitches& switches, uint32_t seed);

// Any switches together: of whole numbers, they all leave the results. Gives their numbers.
std::string ChooseSwitches(NamedSwitches& switches, uint32_t seed);

// For pipelines without the step that does it: earlier ones ask whether it will run.
void KeepNoMasksInVcc(sc::CompilerSwitches& switches);

}  // namespace sctest
