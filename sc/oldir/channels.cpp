/*
 * Walks the four bytes of a mask or swizzle from x to w, or back, to find, compare or clear
 * channels.
 */
#include "sc/oldir/channels.h"

namespace sc {
namespace {

// Builds a word channel by channel.
template <class Function>
uint32_t ForEachChannel(Function value) {
  uint32_t word = 0;
  // The cast to uint8_t keeps a negative value from spilling ones into the higher channels.
  for (uint32_t c = 0; c < 4; ++c) word |= uint32_t(uint8_t(value(c))) << 8 * c;
  return word;
}

bool IsFixed(uint8_t written) { return written == 'f' || written == 'U'; }

}  // namespace

int32_t FirstUsedChannel(uint32_t mask) {
  for (int32_t c = 0; c < 4; ++c)
    if (IsWritten(mask, c)) return c;
  return -1;
}

int32_t LastWrittenChannel(uint32_t mask) {
  for (int32_t c = 3; c >= 0; --c)
    if (IsWritten(mask, c)) return c;
  return -1;
}

int32_t FirstUsedSelector(uint32_t s) {
  for (uint32_t c = 0; c < 4; ++c)
    if (ChannelOf(s, c) != 4) return ChannelOf(s, c);
  return -1;
}

// A swizzle with no channel in use passes the test too, and FirstUsedSelector then gives the -1.
// For 0x04020204 the result is 2.
int32_t GetSingleSwizzleComponent(uint32_t s) { return IsReplicatedSwizzle(s) ? FirstUsedSelector(s) : -1; }

bool IsReplicatedSwizzle(uint32_t s) {
  const int32_t first = FirstUsedSelector(s);
  for (uint32_t c = 0; c < 4; ++c)
    if (ChannelOf(s, c) != 4 && ChannelOf(s, c) != first) return false;
  return true;
}

bool IsIdentityOrUnusedSwizzle(uint32_t s) { return SwizzlesCompatible(s, kIdentitySwizzle); }

// This isn't transitive: kUnusedSwizzle fits both kSwizzleX and kSwizzleY, which don't fit each
// other.
bool SwizzlesCompatible(uint32_t a, uint32_t b) {
  for (uint32_t c = 0; c < 4; ++c)
    if (ChannelOf(a, c) != 4 && ChannelOf(b, c) != 4 && ChannelOf(a, c) != ChannelOf(b, c)) return false;
  return true;
}

uint32_t MaskOffUnwritten(uint32_t a, uint32_t b) {
  return ForEachChannel([=](uint32_t c) {
    return IsFixed(ChannelOf(a, c)) || IsWritten(b, c) ? ChannelOf(a, c) : 'D';
  });
}

uint32_t MaskRemoveCommon(uint32_t a, uint32_t b) {
  // The bytes must be equal, so a 'w' in a stays where b has 'f' or 'U'.
  return ForEachChannel([=](uint32_t c) {
    return !IsFixed(ChannelOf(a, c)) && ChannelOf(a, c) == ChannelOf(b, c) ? 'D' : ChannelOf(a, c);
  });
}

}  // namespace sc
