// The four channels of a register, x y z w, as one word with a byte for each, x lowest.
//
//     write mask   'w' written, 'D' not. Masks that come from IL can also hold 'f' and 'U': written 0.0 and 1.0.
//     swizzle      which channel of the source a channel reads: 0 to 3, or 4 when it reads none
//     flags        1 where a channel takes part, else 0
//
//     add r0.xy, r1.zw…      destination kWriteXY, source 0x04040302
#pragma once

#include <stdint.h>

namespace sc {

constexpr uint32_t kIdentitySwizzle = 0x03020100;
constexpr uint32_t kUnusedSwizzle = 0x04040404;
constexpr uint32_t kSwizzleX = 0x00000000, kSwizzleY = 0x01010101, kSwizzleZ = 0x02020202, kSwizzleW = 0x03030303;
constexpr uint32_t kWriteAll = 0x77777777;
constexpr uint32_t kWriteNone = 0x44444444;
constexpr uint32_t kWriteX = 0x44444477, kWriteY = 0x44447744, kWriteZ = 0x44774444, kWriteW = 0x77444444;
constexpr uint32_t kWriteXY = 0x44447777, kWriteZW = 0x77774444, kWriteXYZ = 0x44777777;
constexpr uint32_t kAllChannels = 0x01010101;   // flags

constexpr uint8_t ChannelOf(uint32_t word, uint32_t c) { return uint8_t(word >> 8 * c); }
constexpr uint32_t WithChannel(uint32_t word, uint32_t c, uint8_t value) {
  return (word & ~(0xFFu << 8 * c)) | uint32_t(value) << 8 * c;
}
constexpr uint32_t Replicate(uint8_t value) { return value * kAllChannels; }
constexpr bool IsWritten(uint32_t mask, uint32_t c) { return ChannelOf(mask, c) != 'D'; }
constexpr uint32_t SingleChannelMask(uint32_t c) { return WithChannel(kWriteNone, c, 'w'); }
constexpr uint32_t MaskOfBits(uint32_t bits) {      // x 1 … w 8
  uint32_t mask = kWriteNone;
  for (uint32_t c = 0; c < 4; ++c)
    if (bits >> c & 1) mask = WithChannel(mask, c, 'w');
  return mask;
}

// All channels at once: these are asked for each operand of each instruction.
constexpr uint32_t SameChannels(uint32_t a, uint32_t b) {   // flags. No byte has its highest bit.
  return ~(((a ^ b) + 0x7F7F7F7F) >> 7) & kAllChannels;
}
constexpr uint32_t Choose(uint32_t f, uint32_t set, uint32_t other) { return (set & f * 0xFF) | (other & ~(f * 0xFF)); }

// What swizzle s reads of a value that was itself selected by a.
constexpr uint32_t ComposeSwizzle(uint32_t a, uint32_t s) {
  const uint64_t selectors = uint64_t(4) << 32 | a;
  uint32_t composed = 0;
  for (uint32_t c = 0; c < 4; ++c) composed |= uint32_t(uint8_t(selectors >> 8 * ChannelOf(s, c))) << 8 * c;
  return composed;
}

int32_t FirstUsedChannel(uint32_t mask);            // the first channel written, or -1
int32_t LastWrittenChannel(uint32_t mask);
int32_t FirstUsedSelector(uint32_t s);              // what the first channel in use reads, or -1
int32_t GetSingleSwizzleComponent(uint32_t s);      // what all channels in use read; -1: several, or none
bool IsReplicatedSwizzle(uint32_t s);               // true also when none is in use
bool IsIdentityOrUnusedSwizzle(uint32_t s);
bool SwizzlesCompatible(uint32_t a, uint32_t b);    // equal where both are in use

constexpr uint32_t FlagsFromMask(uint32_t mask) { return SameChannels(mask, kWriteAll); }   // where it has 'w' …
constexpr uint32_t WrittenFlags(uint32_t mask) {    // … and where it hasn't 'D'
  return SameChannels(mask, kWriteNone) ^ kAllChannels;
}
constexpr uint32_t MaskFromFlags(uint32_t f) { return Choose(f, kWriteAll, kWriteNone); }
constexpr uint32_t SelectorFlags(uint32_t s) { return ~s >> 2 & kAllChannels; }   // the channels that read something
constexpr uint32_t SelectedChannelFlags(uint32_t s) {   // the channels that a swizzle reads …
  uint64_t flags = 0;
  for (uint32_t c = 0; c < 4; ++c) flags |= uint64_t(1) << 8 * ChannelOf(s, c);
  return uint32_t(flags);
}
constexpr uint32_t IdentitySwizzleForMask(uint32_t mask) {
  return Choose(FlagsFromMask(mask), kIdentitySwizzle, kUnusedSwizzle);
}
// What has its flag set; the other channels aren't written, or read nothing.
constexpr uint32_t MaskSelect(uint32_t mask, uint32_t f) { return Choose(f, mask, kWriteNone); }
constexpr uint32_t SwizzleSelect(uint32_t s, uint32_t f) { return Choose(f, s, kUnusedSwizzle); }
constexpr uint32_t SelectWhereUnwritten(uint32_t mask, uint32_t f) { return f & ~WrittenFlags(mask); }

// In these, channels of a that hold 'f' or 'U' stay.
uint32_t MaskOffUnwritten(uint32_t a, uint32_t b);  // a ∩ b
uint32_t MaskRemoveCommon(uint32_t a, uint32_t b);  // a without what both have

}  // namespace sc
