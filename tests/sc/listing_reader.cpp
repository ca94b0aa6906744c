/*
 * Turns machine code into listing lines, reads these as statements of the language, assembles them
 * and compares the new words with the old. ThereAndBack does the whole round trip and returns an
 * empty string if nothing of importance changed, otherwise a text that tells what did. The helpers
 * decide what counts: LeaveOut changes the input beforehand where a listing can't express it, and
 * UnusedBits and HasTwoForms excuse differences afterwards. Whatever the words do, the old and the
 * new listing line must be equal.
 */
#include "sc/listing_reader.h"
#include "sc/target/hw_tables.h"

namespace sctest {

using namespace sc;

namespace {

std::string LineOf(uint32_t family, const std::vector<uint32_t>& code, uint32_t at) {
  const std::string line = tk4_disasm_inst(tk4_context(family), {code.data(), uint32_t(code.size())}, at, tk4_no_words);
  return line.substr(0, line.find('\n'));
}

// What the chip doesn't read, and the compiler fills in its own way.
uint64_t UnusedBits(uint32_t family, const HwDecoded& inst, uint64_t words) {
  // Gathers a mask of the bits that may differ. Putting all ones into a field gives exactly the
  // bits that the field covers.
  const HwInstRow& row = kHwInsts[inst.inst];
  uint64_t bits = 0;
  auto unused = [&](fld::Field field) { bits |= HwPut(family, field, ~0u); };
  if (inst.format == HwFormat::FLAT && IsaOf(family) == isa::Hestel) unused(fld::FLAT_saddr);
  if (inst.format == HwFormat::SMEM && !row.sources[0]) unused(fld::SMEM_imm), unused(fld::SMEM_offset);
  if (inst.format == HwFormat::VOP3 && !row.sources[2] && !row.carryIn) unused(fld::VOP3_src2);
  if (inst.format == HwFormat::VOP3 && row.carryOut) unused(fld::VOP3_clamp);     // listings don't show it
  if (inst.format == HwFormat::VOP3P && !row.sources[2]) unused(fld::VOP3P_src2);
  constexpr fld::Field kSources[] = {fld::EXP_vsrc0, fld::EXP_vsrc1, fld::EXP_vsrc2, fld::EXP_vsrc3};
  const bool packed = inst.format == HwFormat::EXP && HwGet(family, fld::EXP_compr, words);
  // A packed export has two channels in each source, so source i goes by bit 2i. With channels 0
  // and 1 enabled, packed, only source 0 is read and the other three are unused.
  for (uint32_t i = 0; i < 4 && inst.format == HwFormat::EXP; ++i)
    if (!(HwGet(family, fld::EXP_en, words) >> (packed ? 2 * i : i) & 1)) unused(kSources[i]);
  return bits;
}

// The newest chips have two ways to compare into other lane masks than VCC. The compiler takes the one with parts of
// registers, the language the long form; listings show them alike.
bool HasTwoForms(uint32_t family, const HwDecoded& inst) {
  return inst.format == HwFormat::VOPC && IsaOf(family) == isa::Hestel && inst.words == 2;
}

// What lines don't tell apart, or the language has no way to say, becomes what it has: packed exports of single
// channels, and the opposite of a constant, which may look like another one.
void LeaveOut(uint32_t family, const HwDecoded& inst, uint32_t* words) {
  // Changes the code in place, so it must run before the line is made from it. It reads the second
  // word of long instructions, which is why the caller first makes sure that they are complete.
  const uint32_t channels = HwGet(family, fld::EXP_en, words[0]);
  // Bits 0 and 2 of this are set where one channel of a pair is enabled without the other.
  // Channels 0111 give 4, so the packed bit goes; 0011 gives 0 and it stays.
  if (inst.format == HwFormat::EXP && (channels ^ channels >> 1) & 5)
    words[0] &= ~uint32_t(HwPut(family, fld::EXP_compr, 1));
  auto isConstant = [](uint32_t source) { return source >= 128 && source < 256; };
  constexpr fld::Field kSources[] = {fld::VOP3_src0, fld::VOP3_src1, fld::VOP3_src2};
  for (uint32_t i = 0; i < 3 && inst.format == HwFormat::VOP3; ++i)
    if (isConstant(HwGet(family, kSources[i], words[0] | uint64_t(words[1]) << 32)))
      words[1] &= ~uint32_t(HwPut(family, fld::VOP3_neg, 1 << i) >> 32);
  // What follows is for short formats whose first source, 249, says that the second word holds the
  // SDWA fields. There a source number means a constant only if the field s0 or s1 is set.
  if (HwBytes(family, inst.format) != 4 || inst.words != 2 || HwGet(family, fld::VOP1_src0, words[0]) != 249) return;
  if (HwGet(family, fld::SDWA_s0, words[1]) && isConstant(HwGet(family, fld::SDWA_src0, words[1])))
    words[1] &= ~uint32_t(HwPut(family, fld::SDWA_src0_neg, 1));
  if (HwGet(family, fld::SDWA_s1, words[1]) && isConstant(HwGet(family, fld::VOP2_vsrc1, words[0])))
    words[1] &= ~uint32_t(HwPut(family, fld::SDWA_src1_neg, 1));
}

std::string Hex(const std::vector<uint32_t>& code, uint32_t at, uint32_t words) {
  std::string text;
  char word[12];
  for (uint32_t i = at; i < at + words && i < code.size(); ++i)
    snprintf(word, sizeof word, " %08X", code[i]), text += word;
  return text;
}

}  // namespace

std::string ThereAndBack(uint32_t family, std::vector<uint32_t> code) {
  tk4_context context(family);
  tk4_language& tk = context.language();
  const bool fennic = family == 2 || family == 3;
  // Their first words stand behind a preamble, but not if they are a branch.
  const uint32_t first = fennic ? 2 : 0;
  ListingReader reader(tk, first);
  auto call = [&](const char* function, int32_t argument) {
    return tk4_new_node(tk, tk4::Call, {tk4_function_named(tk, function), tk4_int(tk, argument)});
  };
  constexpr int32_t kNoStage = 8;                       // whose exports and settings must suit it
  std::vector<tk4_item> lines = {call("type", kNoStage)};
  if (fennic) lines.push_back(reader.Instruction("s_nop 0", 0));
  // The statements ahead of the first instruction, so lines[i + before] belongs to places[i].
  const size_t before = lines.size();
  std::vector<uint32_t> places;
  for (uint32_t at = 0; at < code.size();) {
    const HwDecoded inst = DecodeHwInst(family, code[at]);
    if (at + inst.words <= code.size()) LeaveOut(family, inst, &code[at]);
    const std::string line = LineOf(family, code, at);
    tk4_node* instruction = reader.Instruction(line, at + 1);
    if (!instruction) return "can't be read: " + line;
    lines.push_back(instruction);
    places.push_back(at);
    at += inst.words;
  }
  // Assembles some statements as a shader of their own. Errors go to stderr, so it is captured; a
  // null shader means failure, and the text says why.
  auto assemble = [&](std::vector<tk4_item> statements) {
    testing::internal::CaptureStderr();
    const tk4_node* shader = tk4_make_shader(
        context, tk4_new_function(tk, tk4_code_clause, 0, tk4_new_node(tk, tk4::Block, std::move(statements))));
    return std::pair(shader, testing::internal::GetCapturedStderr());
  };
  tk4_keep(tk, tk4_new_node(tk, tk4::Block, lines));
  const auto [shader, error] = assemble(lines);
  if (!shader) {
    // The error of the whole doesn't tell which instruction caused it, so each is tried alone
    // behind the type line. If all of them pass alone, the first error is returned.
    for (uint32_t i = 0; i < places.size(); ++i)
      if (const auto [one, why] = assemble({lines[0], lines[i + before]}); !one)
        return LineOf(family, code, places[i]) + Hex(code, places[i], 2) + ": " + why;
    return error;
  }

  std::vector<uint32_t> again = tk4_code_of(shader)->code;
  // Cuts off what was put around the code, so that a word has the same index in both. The resize
  // below fills up missing words with zeros, and the comparison can read them.
  if (fennic) again = {again.begin() + first, again.end() - 5};
  again.resize(std::max(again.size(), code.size()));
  for (uint32_t at : places) {
    const HwDecoded inst = DecodeHwInst(family, code[at]);
    auto wordsIn = [&](const std::vector<uint32_t>& words) {
      return words[at] | uint64_t(inst.words > 1 && at + 1 < words.size() ? words[at + 1] : 0) << 32;
    };
    const uint64_t old = wordsIn(code), unused = UnusedBits(family, inst, old);
    const std::string line = LineOf(family, code, at), lineAgain = LineOf(family, again, at);
    // Compares the words without the unused bits, unless the instruction has two forms. The lines
    // are compared even then.
    if (((old ^ wordsIn(again)) & ~unused && !HasTwoForms(family, inst)) || line != lineAgain)
      return line + Hex(code, at, inst.words) + " becomes" + Hex(again, at, inst.words) + lineAgain;
  }
  return again.size() == code.size() ? "" : "more code than before";
}

}  // namespace sctest
