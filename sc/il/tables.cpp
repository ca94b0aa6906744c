#include "sc/il/tables.h"
#include <algorithm>
#include <iterator>
#include "sc/il/hash.h"

namespace sc::il {

namespace {

struct Group { ModifierSet required, allowed; };
namespace group {
using namespace mod;
#define XLT_GROUP(name, required, allowed) constexpr Group name = {required, allowed};
#include "sc/il/modifier_groups.def"
#undef XLT_GROUP
}

struct Modifier { std::string_view name; ModifierSet set; };
constexpr Modifier xlt_mod_keywords[] = {
#define XLT_MODIFIER(word, bit) {#word, mod::word},
#include "sc/il/modifiers.def"
#undef XLT_MODIFIER
};
constexpr NameIndex<256> kModifierIndex(xlt_mod_keywords);

struct Prefix { std::string_view name; uint16_t type; };
constexpr Prefix xlt_reg_prefixes[] = {
#define XLT_PREFIX(name, type) {name, type},
#include "sc/il/register_prefixes.def"
#undef XLT_PREFIX
};

}  // namespace

constexpr OpcodeWord xlt_opcode_table[kOpcodeWords] = {
#define XLT_OPCODE(name, token, cls, mods) {name, token, cls, group::mods.required, group::mods.allowed},
#include "sc/il/opcode_words.def"
#undef XLT_OPCODE
};

namespace {

constexpr NameIndex<2048> kOpcodeWordIndex(xlt_opcode_table);

struct OpcodeTable {
  OpcodeRow rows[kOpcodeCount] = {};
  uint16_t  words[kOpcodeCount] = {};    // row of xlt_opcode_table + 1
};

constexpr OpcodeTable makeOpcodes() {
  OpcodeTable table;
#define IL_OPCODE(value, name, layout, dsts, srcs, data, before, after, properties) \
  table.rows[value] = {name, Layout::layout, dsts, srcs, data, before, after, properties};
#include "sc/il/opcodes.def"
#undef IL_OPCODE
  for (size_t row = 1; row < kOpcodeWords; ++row)
    if (xlt_opcode_table[row].il_token < kOpcodeCount) table.words[xlt_opcode_table[row].il_token] = uint16_t(row + 1);
  return table;
}

constexpr OpcodeTable kOpcodeTable = makeOpcodes();

}  // namespace

int xlt_find_opcode_name(std::string_view name) {
  return kOpcodeWordIndex.find(xlt_opcode_table, name, hashOf(name));
}

ModifierSet xlt_find_modifier(std::string_view word) {
  int row = kModifierIndex.find(xlt_mod_keywords, word, hashOf(word));
  return row < 0 ? 0 : xlt_mod_keywords[row].set;
}

int xlt_find_reg_prefix(std::string_view prefix) {
  auto row = std::lower_bound(std::begin(xlt_reg_prefixes), std::end(xlt_reg_prefixes), prefix,
                              [](const Prefix& p, std::string_view name) { return p.name < name; });
  return row != std::end(xlt_reg_prefixes) && row->name == prefix ? row->type : 0;
}

const OpcodeRow& opcodeRow(uint32_t opcode) { return kOpcodeTable.rows[opcode < kOpcodeCount ? opcode : 0]; }
int opcodeWordOf(uint32_t opcode) { return opcode < kOpcodeCount ? kOpcodeTable.words[opcode] - 1 : -1; }

}  // namespace sc::il
