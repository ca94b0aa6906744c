// Options of a client and internal switches by their names, as -x of the test tools takes them.
#pragma once

#include <string>

#include <stdlib.h>

#include "sc/core/switch_list.h"
#include "sc/interface/export_table.h"

namespace sctest {

struct NamedSwitches {
  uint32_t options[7] = {};      // as in SC_SRCSHADER
  sc::SwitchSet switches;
  int32_t rule = -1;             // Compiler::onlyRule

  bool TurnOn(std::string name) {   // options.def, with or without SCOption_, and switches.def. False: nobody has it
    static constexpr struct {
      const char* name;
      uint32_t number;
    } kOptions[] = {
#define SC_OPTION(number, name, effect) {#name, number},
#include "sc/interface/options.def"
#undef SC_OPTION
    }, kSwitches[] = {
#define SC_SWITCH(number, name, level, families) {#name, number},
#include "sc/core/switches.def"
#undef SC_SWITCH
    };
    for (const auto& s : kSwitches)
      if (name == s.name) return switches.Set(sc::Switch(s.number)), true;
    for (const auto& o : kOptions)
      if (name == o.name || "SCOption_" + name == o.name) return options[o.number / 32] |= 1u << o.number % 32, true;
    return false;
  }
};

// A third of the random programs goes from IL to machine-level code directly; DIRECT=1 in the environment sends all that
// way.
inline void ChooseRoute(NamedSwitches& switches, uint32_t seed) {
  if (seed % 3 == 2 || getenv("DIRECT")) switches.switches.Set(sc::Switch::DirectRoute);
}

}  // namespace sctest
