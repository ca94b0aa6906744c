/*
 * Finds where each instruction of an IL token stream ends and which of its words are operands, so
 * that a reader can step from one to the next. SkipInstruction drives it: ReadLayout consumes the
 * opcode token and its optional words, SkipOperand then passes each operand, and the data words
 * come last. Nothing is kept between calls, and the bounds checks against the end of the stream
 * make a truncated instruction fail with false or null.
 */
#include "sc/il/layout.h"

namespace sc::il {

namespace {

// The bit of the token that says that the resource is an operand, or 0.
uint32_t IndexedBit(const OpcodeRow& row, uint32_t token) {
  switch (row.layout) {
  case Layout::Uav: case Layout::Srv: case Layout::Image: case Layout::BufferInfo: return token & kIndexed;
  case Layout::SampleInfo: return token & kIndexedSampleInfo;
  default: return 0;
  }
}

inline OperandCounts CountOperandsOf(const OpcodeRow& row, uint32_t token, uint32_t indexed) {
  OperandCounts counts = {row.dsts, row.srcs, row.data};
  // An indexed resource brings extra sources: one for a Uav or Srv, two for the other layouts,
  // where IndexedBit can be nonzero.
  if (indexed) counts.srcs += row.layout == Layout::Uav || row.layout == Layout::Srv ? 1 : 2;
  if (row.layout == Layout::Vertices) {
    counts.dsts = ControlOf(token);
    counts.srcs = counts.dsts + 1;
  }
  return counts;
}

}  // namespace

// Sees the opcode token alone, so it misses the counts that ReadLayout takes from later words, as
// for MacroCall and SetDescriptor.
OperandCounts CountOperands(uint32_t token) {
  const OpcodeRow& row = GetOpcodeRow(OpcodeOf(token));
  return CountOperandsOf(row, token, IndexedBit(row, token));
}

bool ReadLayout(const uint32_t* at, const uint32_t* end, bool arenaUav, InstructionLayout& layout) {
  layout = {};
  if (at >= end) return false;
  const uint32_t token = *at++;
  const OpcodeRow& row = GetOpcodeRow(OpcodeOf(token));
  if (row.layout == Layout::None) return false;
  const uint32_t indexed = IndexedBit(row, token);
  const OperandCounts counts = CountOperandsOf(row, token, indexed);
  layout.dsts = counts.dsts;
  layout.srcs = counts.srcs;
  layout.data = counts.data;

  // Takes the next word when its flag is set.
  bool cut = false;
  // After a cut the cursor stays at the end, so later takes yield null too and the switch can run
  // on; the failure is reported once, at the return.
  auto take = [&](uint32_t flag) -> const uint32_t* {
    if (!flag) return nullptr;
    if (at == end) { cut = true; return nullptr; }
    return at++;
  };
  // Gives 0 without an extended word, so the extended word must be taken before any word that
  // depends on its bits.
  auto extendedBit = [&](uint32_t bit) { return layout.extended ? *layout.extended & bit : 0; };
  // The count word of a list: the list is as long as it says.
  auto count = [&](uint32_t before) {
    // With before = 2 and a count word of 3, data is 2 + 1 + 3 = 6 words. The count is compared
    // with what remains, not added first, so a huge value can't wrap.
    layout.data = before + 1;
    if (uint32_t(end - at) <= before) cut = true;
    else if (at[before] > uint32_t(end - at) - layout.data) cut = true;
    else layout.data += at[before];
  };

  switch (row.layout) {
  case Layout::None: case Layout::Bare:
    break;
  case Layout::Plain: case Layout::Vertices:
    layout.extended = take(token & kHasExtended);
    layout.second = take(token & kHasSecond);
    break;
  case Layout::Uav:
    // For a non-indexed arena atomic the flag claims no word: the next word is already an operand.
    if (!(arenaUav && !indexed && HasProperty(OpcodeOf(token), ATOMIC | FATOMIC)))
      layout.extended = take(token & kHasExtended);
    layout.resourceType = take(indexed | extendedBit(1u << 0 | 1u << 14));
    layout.resourceId = take(extendedBit(1u << 19));
    break;
  case Layout::Srv:
    layout.extended = take(token & kHasExtended);
    layout.second = take(token & kHasSecond);
    layout.resourceType = take(indexed);
    layout.resourceId = take(extendedBit(1u << 10));
    break;
  case Layout::Image: case Layout::SampleInfo: case Layout::BufferInfo:
    layout.extended = take(token & kHasExtended);
    layout.second = take(token & kHasSecond);
    // An indexed BufferInfo has its two extra sources but no resource type word.
    layout.resourceType = take(row.layout == Layout::BufferInfo ? 0 : indexed);
    layout.offsets = take(token & kHasOffsets);
    layout.resourceId = take(extendedBit(1u << 17));
    layout.samplerId = take(extendedBit(1u << 18));
    break;
  case Layout::Comment:
    if (at == end || uint32_t(end - at) - 1 < (*at & 0xffff)) return false;
    // The length word counts as data too: a length of 5 gives 6 words.
    layout.data = 1 + (*at & 0xffff);
    break;
  case Layout::ConstantBuffer:
    if (token & kHasExtended) {
      layout.srcs = 0;
      count(0);
    }
    break;
  case Layout::Counted:
    layout.data = ControlOf(token);
    break;
  case Layout::List:
    count(row.data);
    break;
  case Layout::MacroCall: {
    const uint32_t* counts = take(1);
    if (!counts) return false;
    layout.dsts = ControlOf(*counts);
    layout.srcs = *counts & 0xffff;
    break;
  }
  case Layout::SetDescriptor: {
    layout.extended = take(token & kHasExtended);
    layout.second = take(token & kHasSecond);
    // Only peeks: this word is the first operand's token, and SkipOperand must still read it.
    const uint32_t type = at < end ? RegisterTypeOf(*at) : 0;
    layout.srcs = type == reg::imgDesc || type == reg::imgUavDesc ? 2 : 1;      // image descriptors come in two halves
    break;
  }
  }
  layout.operands = at;
  return !cut;
}

// Returns the word after the operand, or null if it is cut off or nested too deep. The depth limit
// bounds recursion on malformed streams.
const uint32_t* SkipOperand(const uint32_t* at, const uint32_t* end, int depth) {
  constexpr int kDeepest = 8;
  if (depth > kDeepest) return nullptr;
  for (;;) {
    if (at == end) return nullptr;
    const uint32_t token = *at++;
    const uint32_t relative = RelativeModeOf(token);
    // These words directly follow the token; a nested address operand and then the immediate come
    // after them.
    const uint32_t words = (token & kLongNumber ? 1 : 0) + (token & kHasModifiers ? 1 : 0) + (relative == 1 ? 1 : 0);
    if (uint32_t(end - at) < words) return nullptr;
    at += words;
    if (relative == 2 && !(at = SkipOperand(at, end, depth + 1))) return nullptr;
    if (token & kHasImmediate) {
      if (at == end) return nullptr;
      ++at;
    }
    // A second index is encoded as another full token with its own optional words, hence the loop.
    if (!(token & kSecondIndex)) return at;
  }
}

const uint32_t* SkipInstruction(const uint32_t* at, const uint32_t* end, bool arenaUav, InstructionLayout& layout) {
  if (!ReadLayout(at, end, arenaUav, layout)) return nullptr;
  at = layout.operands;
  for (uint32_t i = layout.dsts + layout.srcs; i && at; --i) at = SkipOperand(at, end);
  return at && uint32_t(end - at) >= layout.data ? at + layout.data : nullptr;
}

}  // namespace sc::il
