// Images as the tests' driver describes them to a program. Rows and layers follow each other without gaps. Real chips have
// other descriptors: the compiler never looks into them.
//
//     image     address (48 bits) and a hardware format, width, height, depth or layers, axes + 8 for arrays + 16 for
//               cubes, order and type of the channels (OpenCL's numbers; 0: four channels of 32 bits, as they are)
//     sampler   OpenCL's word, 0, 0, 0
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <string>

namespace sctest {

struct ImageModel {
  using Texel = std::array<uint32_t, 4>;
  enum Sampler : uint32_t { Normalized = 1, Repeat = 2, ClampToEdge = 4, MirroredRepeat = 8, Addressing = 14, Linear = 32 };

  static constexpr uint32_t kIsImage = 1u << 31;   // with the height: chips may ask before they read
  // With the address, as programs find and change it: whether channels have 32 bits, and how numbers are read.
  static constexpr uint32_t kWideFormat = 14 << 20, kOtherFormat = 10 << 20, kScaledNumbers = 2;

  uint64_t address;
  int64_t size[3], step[3];  // along the axes: texels; how far they are apart
  uint32_t axes;
  bool isArray, isCube;          // a cube has six layers
  bool isScaled;                 // its integers are read as floats
  const char* stored = "rgba";   // the channels of a texel; x: no channel
  uint32_t type = Raw;

  explicit ImageModel(const uint32_t* d)
      : address(d[0] | uint64_t(d[1] & 0xFFFF) << 32),
        size{d[2], d[3] & 0xFFFFFFF, d[4]},
        axes(d[5] & 7),
        isArray(d[5] >> 3 & 1),
        isCube(d[5] >> 4),
        isScaled((d[1] >> 26 & 14) == kScaledNumbers) {
    constexpr uint32_t kLayers = 13;  // a program makes an array of a cube: the last layer's number stands there
    if (d[3] >> 28 == kLayers) isCube = false, isArray = true, ++size[2];
    else if (isCube) size[2] = 6 * (size[2] + 1);
    step[0] = 1, step[1] = size[0], step[2] = size[0] * size[1];
    static const char* const kOrders[] = {"r",    "a", "rg", "ra", "rgb", "rgba", "bgra",
                                          "argb", "i", "l",  "rx", "rgx", "rgbx"};
    const uint32_t order = d[6] - 0x10B0;
    const bool known = !d[6] || (order < std::size(kOrders) && d[7] - 0x10D0 < Raw);
    if (!axes || coordinates() > 3 || !known) throw std::string("no such image");
    if (d[6]) stored = kOrders[order], type = d[7] - 0x10D0;
  }
  uint32_t coordinates() const { return axes + (isArray || isCube); }

  // A smaller one of the same: each texel takes the place of 2 by 2, and looks like the first of them.
  uint32_t Levels() const { return 1 + std::ilogb(*std::max_element(size, size + axes)); }
  ImageModel Level(uint32_t level) const {
    ImageModel smaller = *this;
    for (uint32_t i = 0; i < axes; ++i) {
      smaller.size[i] = std::max<int64_t>(size[i] >> level, 1);
      smaller.step[i] = step[i] << level;
    }
    return smaller;
  }

  // ---- Formats

  enum Type : uint32_t { Snorm8, Snorm16, Unorm8, Unorm16, Packed565, Packed555, Packed101010, Int8, Int16, Int32, Uint8,
                         Uint16, Uint32, Half, Float, Raw };
  uint32_t Channels() const { return strcspn(stored, "x"); }
  bool IsPacked() const { return type >= Packed565 && type <= Packed101010; }
  uint32_t TexelBytes() const {
    static const uint8_t kBytes[] = {1, 2, 1, 2, 2, 2, 4, 1, 2, 4, 1, 2, 4, 2, 4, 4};
    return kBytes[type] * (IsPacked() ? 1 : Channels());
  }
  Texel Decode(const uint8_t* at) const {
    Texel texel = {0, 0, 0, IsInteger() ? 1 : BitsOf(1)};
    for (uint32_t i = 0; i < Channels(); ++i) {
      uint32_t value = IsPacked() ? BitsOf(float(Packed(at) >> Shift(i) & Largest(i)) / Largest(i))
                                  : Channel(at + TexelBytes() / Channels() * i);
      if (isScaled && IsInteger()) value = BitsOf(type <= Int32 ? float(int32_t(value)) : float(value));
      for (uint32_t channel = 0; channel < 4; ++channel)
        if (Holds(stored[i], channel)) texel[channel] = value;
    }
    return texel;
  }
  void Encode(const Texel& texel, uint8_t* at) const {
    uint32_t packed = 0;
    for (uint32_t i = 0; i < Channels(); ++i) {
      uint32_t from = 0;
      while (!Holds(stored[i], from) && from < 3) ++from;
      if (IsPacked()) packed |= uint32_t(Rounded(texel[from], 0, 1, Largest(i))) << Shift(i);
      else SetChannel(texel[from], at + TexelBytes() / Channels() * i);
    }
    if (IsPacked()) memcpy(at, &packed, TexelBytes());
  }
  // What lies outside.
  Texel Border() const {
    const uint8_t zeros[16] = {};
    return strchr(stored, 'x') ? Texel{} : Decode(zeros);
  }

  // Where a texel lies; 0: outside.
  uint64_t At(int64_t x, int64_t y, int64_t z) const {
    const bool inside = x >= 0 && y >= 0 && z >= 0 && x < size[0] && y < size[1] && z < size[2];
    return inside ? address + TexelBytes() * (x * step[0] + y * step[1] + z * step[2]) : 0;
  }
  // Whole coordinates, of which the last one may be the layer.
  uint64_t At(const uint32_t* c) const {
    const auto is = [&](uint32_t i) { return i < coordinates() ? int64_t(int32_t(c[i])) : 0; };
    return axes == 1 && isArray ? At(is(0), 0, is(1)) : At(is(0), is(1), is(2));
  }

  // The level whose texels are as large as a pixel, in halves, quarters, …: slope(i, way) tells how far coordinate i is
  // away from that of the neighbour beside or below.
  template <class Slope>
  float LevelOfDetail(bool normalized, Slope slope) const {
    float apart = 0;
    for (uint32_t i = 0; i < axes; ++i)
      for (uint32_t way : {0, 1}) apart = std::max(apart, std::fabs(slope(i, way)) * (normalized ? size[i] : 1));
    return std::log2(double(apart));
  }

  // read(place) gives the texel at a place; 0 lies outside.
  template <class Read>
  Texel Sample(uint32_t sampler, bool normalized, const float* c, Read read) const {
    const std::array<Axis, 3> axis = AxesAt(sampler, normalized, c);
    if (!(sampler & Linear)) return read(At(axis[0].low, axis[1].low, axis[2].low));
    float sum[4] = {};
    for (uint32_t corner = 0; corner < 8; ++corner) {
      float weight = 1;
      for (uint32_t i = 0; i < 3; ++i) weight *= corner >> i & 1 ? axis[i].weight : 1 - axis[i].weight;
      if (weight == 0) continue;
      const Texel bits = read(Corner(axis, corner));
      for (uint32_t i = 0; i < 4; ++i) sum[i] += weight * FloatOf(bits[i]);
    }
    Texel result;
    memcpy(result.data(), sum, sizeof sum);
    return result;
  }
  // One channel of the four texels that are filtered, round from the lower left one on.
  template <class Read>
  Texel Gather(uint32_t sampler, bool normalized, const float* c, uint32_t channel, Read read) const {
    const std::array<Axis, 3> axis = AxesAt(sampler | Linear, normalized, c);
    Texel result;
    for (uint32_t i = 0; i < 4; ++i) result[i] = read(Corner(axis, "\2\3\1\0"[i]))[channel];
    return result;
  }

  static float FloatOf(uint32_t bits) {
    float value;
    memcpy(&value, &bits, 4);
    return value;
  }

  // Registers may hold a channel in 16 bits: a half, or the lower bits of an integer.
  bool IsInteger() const { return type >= Int8 && type <= Uint32; }
  uint32_t To16(uint32_t value) const {
    if (IsInteger()) return value & 0xFFFF;
    const _Float16 half = FloatOf(value);
    uint16_t bits;
    memcpy(&bits, &half, 2);
    return bits;
  }
  uint32_t From16(uint32_t bits) const {
    if (IsInteger()) return type <= Int32 ? int32_t(int16_t(bits)) : bits & 0xFFFF;
    _Float16 half;
    memcpy(&half, &bits, 2);
    return BitsOf(half);
  }

 private:
  static uint32_t BitsOf(float value) {
    uint32_t bits;
    memcpy(&bits, &value, 4);
    return bits;
  }
  template <class T>
  static T Load(const uint8_t* at) {
    T value;
    memcpy(&value, at, sizeof value);
    return value;
  }
  static bool Holds(char letter, uint32_t channel) {
    return letter == "rgba"[channel] || letter == 'i' || (letter == 'l' && channel < 3);
  }
  // The parts of packed texels, from the highest bits down.
  uint32_t Packed(const uint8_t* at) const { return type == Packed101010 ? Load<uint32_t>(at) : Load<uint16_t>(at); }
  uint32_t Shift(uint32_t part) const {
    static const uint8_t kShifts[3][3] = {{11, 5, 0}, {10, 5, 0}, {20, 10, 0}};
    return kShifts[type - Packed565][part];
  }
  uint32_t Largest(uint32_t part) const {
    return type == Packed101010 ? 1023 : type == Packed565 && part == 1 ? 63 : 31;
  }
  uint32_t Channel(const uint8_t* at) const {
    switch (type) {
      case Snorm8: return BitsOf(std::max(Load<int8_t>(at) / 127.0f, -1.0f));
      case Snorm16: return BitsOf(std::max(Load<int16_t>(at) / 32767.0f, -1.0f));
      case Unorm8: return BitsOf(*at / 255.0f);
      case Unorm16: return BitsOf(Load<uint16_t>(at) / 65535.0f);
      case Int8: return int32_t(Load<int8_t>(at));
      case Int16: return int32_t(Load<int16_t>(at));
      case Uint8: return *at;
      case Uint16: return Load<uint16_t>(at);
      case Half: return BitsOf(Load<_Float16>(at));
      default: return Load<uint32_t>(at);
    }
  }
  static int32_t Rounded(uint32_t bits, float low, float high, float steps) {
    const float value = FloatOf(bits);
    return value == value ? std::nearbyint(std::clamp(value, low, high) * steps) : 0;
  }
  void SetChannel(uint32_t value, uint8_t* at) const {
    const auto store = [at](auto number) { memcpy(at, &number, sizeof number); };
    const int32_t number = value;
    switch (type) {
      case Snorm8: return store(int8_t(Rounded(value, -1, 1, 127)));
      case Snorm16: return store(int16_t(Rounded(value, -1, 1, 32767)));
      case Unorm8: return store(uint8_t(Rounded(value, 0, 1, 255)));
      case Unorm16: return store(uint16_t(Rounded(value, 0, 1, 65535)));
      case Int8: return store(int8_t(std::clamp(number, -128, 127)));
      case Int16: return store(int16_t(std::clamp(number, -32768, 32767)));
      case Uint8: return store(uint8_t(std::min(value, 255u)));
      case Uint16: return store(uint16_t(std::min(value, 65535u)));
      case Half: return store(_Float16(FloatOf(value)));
      default: return store(value);
    }
  }

  struct Axis {
    int64_t low, high;
    float weight;            // of the higher texel
  };
  uint64_t Corner(const std::array<Axis, 3>& axis, uint32_t corner) const {
    const auto at = [&](uint32_t i) { return corner >> i & 1 ? axis[i].high : axis[i].low; };
    return At(at(0), at(1), at(2));
  }
  // Places on a cube's faces go from 1 to 2; a cube of an array takes the numbers of eight faces.
  std::array<Axis, 3> AxesAt(uint32_t sampler, bool normalized, const float* c) const {
    std::array<Axis, 3> axis = {};
    for (uint32_t i = 0; i < axes; ++i) axis[i] = Along(c[i] - isCube, size[i], sampler, normalized);
    if (coordinates() == axes) return axis;
    const int64_t layer = std::rint(c[axes]);
    axis[2].low = std::clamp<int64_t>(isCube ? layer / 8 * 6 + layer % 8 : layer, 0, size[2] - 1);
    return axis;
  }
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
