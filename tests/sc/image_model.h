// Images as the tests' driver describes them to a program. A texel has four channels of 32 bits; rows and layers follow each
// other without gaps. Real chips have other descriptors: the compiler never looks into them.
//
//     image     address (2 dwords), width, height, depth or layers, axes + 8 for arrays, 0, 0
//     sampler   OpenCL's word, 0, 0, 0
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>

namespace sctest {

struct ImageModel {
  using Texel = std::array<uint32_t, 4>;
  enum Sampler : uint32_t { Normalized = 1, Repeat = 2, ClampToEdge = 4, MirroredRepeat = 8, Addressing = 14, Linear = 32 };

  uint64_t address;
  int64_t size[3];
  uint32_t axes;
  bool isArray;

  explicit ImageModel(const uint32_t* d)
      : address(d[0] | uint64_t(d[1]) << 32), size{d[2], d[3], d[4]}, axes(d[5] & 7), isArray(d[5] >> 3 & 1) {}
  uint32_t coordinates() const { return axes + isArray; }

  // Where a texel lies; 0: outside.
  uint64_t At(int64_t x, int64_t y, int64_t z) const {
    const bool inside = x >= 0 && y >= 0 && z >= 0 && x < size[0] && y < size[1] && z < size[2];
    return inside ? address + 16 * ((z * size[1] + y) * size[0] + x) : 0;
  }
  // Whole coordinates, of which the last one may be the layer.
  uint64_t At(const uint32_t* c) const {
    const auto is = [&](uint32_t i) { return i < coordinates() ? int64_t(int32_t(c[i])) : 0; };
    return axes == 1 && isArray ? At(is(0), 0, is(1)) : At(is(0), is(1), is(2));
  }

  // read(place) gives the texel at a place.
  template <class Read>
  Texel Sample(uint32_t sampler, bool normalized, const float* c, Read read) const {
    Axis axis[3] = {};
    for (uint32_t i = 0; i < axes; ++i) axis[i] = Along(c[i], size[i], sampler, normalized);
    if (isArray) axis[2].low = std::clamp<int64_t>(std::rint(c[axes]), 0, size[2] - 1);
    const auto texel = [&](uint32_t corner) {
      const auto at = [&](uint32_t i) { return corner >> i & 1 ? axis[i].high : axis[i].low; };
      const uint64_t place = At(at(0), at(1), at(2));
      return place ? read(place) : Texel{};
    };
    if (!(sampler & Linear)) return texel(0);
    float sum[4] = {};
    for (uint32_t corner = 0; corner < 8; ++corner) {
      float weight = 1;
      for (uint32_t i = 0; i < 3; ++i) weight *= corner >> i & 1 ? axis[i].weight : 1 - axis[i].weight;
      if (weight == 0) continue;
      const Texel bits = texel(corner);
      for (uint32_t i = 0; i < 4; ++i) {
        float value;
        memcpy(&value, &bits[i], 4);
        sum[i] += weight * value;
      }
    }
    Texel result;
    memcpy(result.data(), sum, sizeof sum);
    return result;
  }

 private:
  struct Axis {
    int64_t low, high;
    float weight;            // of the higher texel
  };
  static Axis Along(float place, int64_t size, uint32_t sampler, bool normalized) {
    const uint32_t mode = sampler & Addressing;
    if (normalized && mode == Repeat) place -= std::floor(place);
    if (normalized && mode == MirroredRepeat) place = std::fabs(place - 2 * std::rint(0.5f * place));
    if (normalized) place *= size;
    place = std::clamp<float>(place, -4, size + 4);
    const float start = std::floor(sampler & Linear ? place - 0.5f : place);
    Axis axis = {int64_t(start), int64_t(start) + 1, place - 0.5f - start};
    for (int64_t* i : {&axis.low, &axis.high}) {
      if (mode == Repeat) *i = (*i + size) % size;
      if (mode == ClampToEdge || mode == MirroredRepeat) *i = std::clamp<int64_t>(*i, 0, size - 1);
    }
    return axis;
  }
};

}  // namespace sctest
