// Whether waves that run side by side can rely on what they find in memory.
//
// What one wave writes, another may only read or write behind a barrier, and the write must have ended before: the
// first wave has waited for it. The same holds for a write behind another wave's read. Atomic operations may meet.
// This doesn't depend on the order in which the waves happen to run.
#pragma once

#include <stdint.h>

#include <unordered_map>
#include <vector>

namespace sctest {

class OrderOfWaves {
  struct Touch {
    int32_t wave = kNobody;
    uint32_t phase = 0;                                // in which it ended
    uint32_t underWay = 0;
    bool atomic = false;
  };
  struct Byte {
    Touch write, read;
  };

 public:
  enum Kind { Read, Write, Atomic };
  using Accesses = std::vector<Touch*>;                // that one instruction begins

  void PassBarrier() { ++phase_; }

  // False: another wave's access to one of the bytes isn't ordered with this one.
  bool Begin(int32_t wave, uint64_t address, uint32_t bytes, Kind kind, Accesses* accesses) {
    bool ordered = true;
    auto meets = [&](const Touch& other) {
      return other.wave != kNobody && other.wave != wave && (other.underWay || other.phase == phase_) &&
             !(kind == Atomic && other.atomic);
    };
    for (uint64_t at = address; at < address + bytes; ++at) {
      Byte& byte = bytes_[at];
      ordered &= !meets(byte.write) && (kind == Read || !meets(byte.read));
      Touch& touch = kind == Read ? byte.read : byte.write;
      const bool others = touch.wave != kNobody && touch.wave != wave && (touch.underWay || touch.phase == phase_);
      touch.wave = others ? kSeveral : wave;
      // A plain write stays one when an atomic operation follows it.
      touch.atomic = kind == Atomic && (touch.atomic || !(touch.underWay || touch.phase == phase_));
      ++touch.underWay;
      accesses->push_back(&touch);
    }
    return ordered;
  }
  void End(const Accesses& accesses) {
    for (Touch* touch : accesses) --touch->underWay, touch->phase = phase_;
  }

 private:
  static constexpr int32_t kNobody = -1, kSeveral = -2;
  std::unordered_map<uint64_t, Byte> bytes_;           // their places in memory never change
  uint32_t phase_ = 1;
};

}  // namespace sctest
