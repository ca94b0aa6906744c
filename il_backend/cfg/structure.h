// Blocks that jump to each other, as nested ifs and loops.
//
// Blocks are laid out so that loops stand together and every jump but a loop's own goes forward. A block that is
// entered from one place alone stands inside the branch that leads there. One that is entered from several stands
// behind the block that all ways to it pass. Who jumps further than to what comes next sets a selector to the number of
// his target, and what stands between is guarded:
//
//     a: if (x) goto c             if (x) selector = c's
//     b: …                         else { b }
//     c: …                         c
//
// Targets' numbers grow with the layout, so a selector that was passed by needs no reset. Nothing is copied: the result
// is as long as the source. Only graphs with loops of several entries have no such form.
#pragma once

#include <stdint.h>

#include <vector>

namespace vtc::il {

struct FlowBlock {
  static constexpr int32_t kNone = -1;   // no successor: the function returns
  int32_t next = kNone;                  // where it goes on …
  int32_t taken = kNone;                 // … unless its condition holds: then here
};

struct FlowStep {
  enum Kind : uint8_t {
    Code,             // of `block`, without its branch
    If, IfNot,        // on the condition of `block`
    Else, EndIf, Loop, EndLoop,
    Break, Continue,
    BreakIf, BreakIfNot, ContinueIf, ContinueIfNot,      // on the condition of `block`
    SetSelector,      // to `value`
    IfReached,        // the selector is at most `value`: ended by EndIf
    BreakIfBeyond,    // … is greater than `value`
  } kind;
  int32_t block = -1;
  uint32_t value = 0;
};

// The first block is the entry. False: a loop has several entries.
bool structureFlow(const std::vector<FlowBlock>& blocks, std::vector<FlowStep>* steps);

}  // namespace vtc::il
