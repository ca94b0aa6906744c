// Machine code as text. When its compile has told where registers of the IL lie, they stand beside the instructions that
// write them: "buffer_load_dword  v1, v0, s[0:3], 0 offen  // r5.x".
#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "sc/core/dbg_map.h"
#include "sc/isa_asm/tk4.h"

inline std::string listCode(uint32_t family, const std::vector<uint32_t>& words, const char* name,
                            const std::vector<sc::DbgMap::Place>& registers) {
  std::map<uint64_t, std::set<std::pair<int32_t, int32_t>>> channels;   // by place in words
  for (const sc::DbgMap::Place& place : registers)
    channels[place.location.offset / 4].insert({place.input.reg, place.input.channel});
  sc::tk4_context context(family);
  context.after = [&channels](uint64_t word) {
    std::string text;
    const auto here = channels.find(word);
    int32_t last = -1;
    if (here != channels.end())
      for (const auto& [reg, channel] : here->second) {
        if (reg != last) text += (text.empty() ? "r" : " r") + std::to_string(reg) + ".";
        text += "xyzw"[channel];
        last = reg;
      }
    return text;
  };
  std::string text = sc::tk4_disasm(context, {words.data(), uint32_t(words.size()), 0}, name, sc::tk4_no_type, nullptr,
                                    sc::tk4_no_header | sc::tk4_no_words | sc::tk4_linear_sweep | sc::tk4_annotate);
  // Only behind the name, an empty line belongs there.
  for (size_t at = text.find("\n\n") + 2; (at = text.find("\n\n", at)) != text.npos;) text.erase(at, 1);
  return text;
}
