// A line of IL text for each opcode word with each modifier that the tables allow there.
#pragma once
#include <map>
#include <string>
#include <vector>
#include "sc/il/layout.h"

struct IlLine {
  std::string text;
  std::string modifier;         // the one that the line is about, or empty
  const sc::il::OpcodeWord* opcode;
};

inline std::vector<IlLine> makeIlLines() {
  using namespace sc::il;
  const std::map<std::string, std::string> arguments = {
      {"_access", "(read_only)"}, {"_addr", "(64)"}, {"_aoffimmi", "(1.0,-0.5,0.0)"}, {"_api_slot", "(3)"},
      {"_buf_dfmt", "(32)"}, {"_buf_nfmt", "(float)"}, {"_cntop", "(exchange)"}, {"_compselect", "(y)"},
      {"_coordtype", "(unnormalized)"}, {"_size", "(short)"}, {"_id", "(5)"}, {"_resource", "(5)"}, {"_fmt", "(float)"},
      {"_offset", "(4)"}, {"_relop", "(eq)"}, {"_sampler", "(2)"}, {"_stride", "(16)"}, {"_type", "(2d)"},
      {"_resourcetype", "(2d)"}, {"_unroll", "(8)"}, {"_view", "(raw)"}, {"_wvflag", "(done)"}, {"_zeroop", "(zero)"},
      {"_num", "(2)"}, {"_img_dfmt", "(8_8)"}};
  const struct { const char* name; ModifierSet set; } modifiers[] = {
#define XLT_MODIFIER(word, bit) {#word, mod::word},
#include "sc/il/modifiers.def"
#undef XLT_MODIFIER
  };

  std::vector<IlLine> lines;
  for (const OpcodeWord& word : xlt_opcode_table) {
    const uint32_t opcode = OpcodeOf(word.il_token);
    const TokenClass cls = word.parser_class;
    if (cls == END_OF_TEXT || cls == OPCODE10L || cls == Kw_defmacro || cls == Kw_mcall) continue;
    const bool image = cls >= IOOPCODE10 && cls <= IOOPCODE17;
    const bool indexedUav = IsUavOpcode(opcode) && word.il_token & kIndexed;

    auto add = [&](std::string modifier) {
      auto with = [&](const char* name) {
        auto argument = arguments.find(name);
        return name + (argument == arguments.end() ? std::string() : argument->second);
      };
      std::string text(word.name);
      // What the opcode can't do without.
      for (const char* needed : {"_offset", "_cntop", "_num", "_api_slot"})
        for (const auto& m : modifiers)
          if (m.name == std::string(needed) && word.required & m.set && modifier != needed) text += with(needed);
      if (image && modifier != "_id" && modifier != "_resource") text += "_resource(1)";
      if (IsUavTypedOpcode(opcode) && indexedUav && modifier != "_type") text += "_type(2d)";
      if (indexedUav && !IsUavLoadStoreOpcode(opcode) && modifier != "_view")
        text += modifier == "_type" || modifier == "_fmt" ? "_view(typed)" : "_view(raw)";
      if (indexedUav && !IsUavLoadStoreOpcode(opcode) && modifier == "_fmt") text += "_type(2d)";
      if (!modifier.empty()) text += with(modifier.c_str());

      uint32_t token = word.il_token;
      if (GetOpcodeRow(opcode).layout == Layout::Vertices) token |= 2u << 16;       // "_num(2)"
      const OperandCounts counts = CountOperands(token);
      auto operands = [](uint32_t count, char type) {
        std::string list;
        for (uint32_t i = 0; i < count; ++i) list += (i ? ", " : "") + std::string(1, type) + std::to_string(i);
        return list;
      };
      const std::string dsts = operands(counts.dsts, 'r'), srcs = operands(counts.srcs, 'l');
      if (cls == OPCODEXY) text += " (" + dsts + "), (" + srcs + ")";
      else if (cls == OPCODE00FMT4) text += "_fmtx(float)_fmty(uint)_fmtz(sint)_fmtw(snorm)";
      else if (cls == OPCODE00INT) text += " 7";
      else text += " " + dsts + (dsts.empty() || srcs.empty() ? "" : ", ") + srcs;
      if (cls == OPCODE00L || cls == OPCODE01L) text += srcs.empty() ? "9" : ", 9";
      lines.push_back({text, modifier, &word});
    };
    add("");
    for (const auto& m : modifiers)
      if (word.allowed & m.set) add(m.name);
  }
  return lines;
}
