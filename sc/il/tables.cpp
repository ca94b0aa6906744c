/*
 * Builds the scanner's word index and the opcode table as compile-time constants from the .def
 * lists, and looks words up in that index at run time. MakeIndex enters fixed words, register
 * prefixes and opcode words, in this order, and gives each a slot by its hash; FindWord follows
 * the same probe sequence with a hash from its caller. Both sides must therefore hash alike: the
 * mode, then the characters, then "(" for a word that opens an argument. MakeOpcodes links the
 * binary opcodes back to the rows of their words.
 */
#include "sc/il/tables.h"
#include <iterator>
#include "sc/il/layout.h"
#include "sc/il/words.h"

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

}  // namespace

constexpr OpcodeWord xlt_opcode_table[kOpcodeWords] = {
#define XLT_OPCODE(name, token, cls, mods) {name, token, cls, group::mods.required, group::mods.allowed},
#include "sc/il/opcode_words.def"
#undef XLT_OPCODE
};

namespace {

// ---- The index of all words: open addressing, filled by the compiler ----

constexpr size_t kOtherWords = 0
#define XLT_WORD(...) + 1
#include "sc/il/fixed_words.def"
#undef XLT_WORD
#define XLT_PREFIX(...) + 1
#include "sc/il/register_prefixes.def"
#undef XLT_PREFIX
    ;

constexpr uint32_t HashOf(Mode mode, std::string_view text, bool opens) {
  uint32_t hash = HashStart(mode);
  for (char c : text) hash = HashStep(hash, c);
  return opens ? HashStep(hash, '(') : hash;
}

constexpr ModifierSet ModifierOf(std::string_view text) {
  for (const Modifier& m : xlt_mod_keywords)
    if (m.name == text) return m.set;
  return 0;
}

struct WordIndex {
  static constexpr uint32_t kSlots = 4096;
  Word     words[kOtherWords + kOpcodeWords] = {};
  uint16_t slots[kSlots] = {};                 // row of words + 1, 0 = free
  // The modulus keeps the low 12 bits, so higher bits are folded onto them first.
  static constexpr uint32_t SlotOf(uint32_t hash) { return (hash ^ hash >> 15) % kSlots; }
};

constexpr WordIndex MakeIndex() {
  WordIndex index;
  size_t count = 0;
  auto add = [&](Mode mode, std::string_view text, TokenClass cls, uint32_t value, int effects, Mode next) {
    const ModifierSet modifier = effects & CHECKED ? ModifierOf(text) : 0;
    const uint32_t hash = HashOf(mode, text, effects & OPENS);
    index.words[count++] = {text, cls, uint16_t(effects), value, mode, next, modifier, hash};
    uint32_t at = WordIndex::SlotOf(hash);
    while (index.slots[at]) at = (at + 1) % WordIndex::kSlots;
    // count has already moved past the new row, so this stores row + 1 and 0 stays the mark of a
    // free slot.
    index.slots[at] = uint16_t(count);
  };
  // Where two words are alike the first wins: "mov_lit" is a fixed word.
#define XLT_WORD(mode, text, cls, value, effects, next) add(Mode::mode, text, cls, value, effects, Mode::next);
#include "sc/il/fixed_words.def"
#undef XLT_WORD
#define XLT_PREFIX(text, type, cls) add(Mode::Numbered, text, cls, type, 0, Mode::Initial);
#include "sc/il/register_prefixes.def"
#undef XLT_PREFIX
  for (size_t row = 0; row < kOpcodeWords; ++row)
    add(Mode::Initial, xlt_opcode_table[row].name, xlt_opcode_table[row].parser_class, uint32_t(row), EXACT,
        Mode::Initial);
  return index;
}

constexpr WordIndex kIndex = MakeIndex();
// The search loops stop at a free slot, so the index must not fill up; half empty also keeps the
// probes short.
static_assert(std::size(kIndex.words) * 2 < WordIndex::kSlots);

// ---- Opcodes ----

constexpr OpcodeTable MakeOpcodes() {
  OpcodeTable table = {};
#define IL_OPCODE(value, name, layout, dsts, srcs, data, before, after, gives, takes, properties) \
  table.rows[value] = {#name, Layout::layout, dsts, srcs, data, before, after, *#gives, #takes, properties};
#include "sc/il/opcodes.def"
#undef IL_OPCODE
  // Row 0 is passed over. A token with control bits fixed by its word is no plain opcode and fails
  // the comparison; among words that share an opcode the later row overwrites the earlier.
  for (size_t row = 1; row < kOpcodeWords; ++row)
    if (xlt_opcode_table[row].il_token < kOpcodeCount) table.words[xlt_opcode_table[row].il_token] = uint16_t(row + 1);
  return table;
}

constexpr char Lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

// Only the text is lowered, so words without EXACT must be in lower case in their list. The caller
// has compared the lengths.
bool SameWord(std::string_view word, const char* text, bool exact) {
  for (size_t i = 0; i < word.size(); ++i)
    if (word[i] != (exact ? text[i] : Lower(text[i]))) return false;
  return true;
}

}  // namespace

constexpr OpcodeTable kOpcodeTable = MakeOpcodes();

// The mode isn't compared by itself, as it is part of the hash. Alike entries are met in the order
// of entry.
const Word* FindWord(std::string_view text, uint32_t hash, uint32_t mask, uint32_t wanted) {
  for (uint32_t at = WordIndex::SlotOf(hash); kIndex.slots[at]; at = (at + 1) % WordIndex::kSlots) {
    const Word& word = kIndex.words[kIndex.slots[at] - 1];
    if (word.hash == hash && word.text.size() == text.size() && (word.effects & mask) == wanted &&
        SameWord(word.text, text.data(), word.effects & EXACT))
      return &word;
  }
  return nullptr;
}

}  // namespace sc::il
