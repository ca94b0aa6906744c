// What the expansion of IL and the translation both know about images.
#pragma once

#include "sc/oldir/ircfg.h"

namespace sc {

// Of the rows of images.def.
enum ImageFlag : uint16_t {
  Compare = 1 << 0, Bias = 1 << 1, Gradients = 1 << 2, Offset = 1 << 3, Lod = 1 << 4,      // sources it has
  Gather = 1 << 5, Load = 1 << 6, Packed = 1 << 7,
  RefInZ = 1 << 8, RefInW = 1 << 9, LodInW = 1 << 10,      // where they go in forms that take coordinates alone
};

enum ImageDimension : uint32_t {
  Dim1D = 1, Dim2D = 2, Dim3D = 3, DimCube = 4, Dim2DMsaa = 5, DimBuffer = 7, Dim1DArray = 8, Dim2DArray = 9,
  Dim2DMsaaArray = 10, DimCubePlusW = 12, DimCubeArray = 13,
};

inline bool IsMultisampled(uint32_t dimension) { return dimension == Dim2DMsaa || dimension == Dim2DMsaaArray; }
inline bool IsCube(uint32_t dimension) {
  return dimension == DimCube || dimension == DimCubeArray || dimension == DimCubePlusW;
}
inline uint32_t GradientCount(uint32_t dimension) {
  return dimension == Dim1D || dimension == Dim1DArray ? 1 : dimension == Dim3D ? 3 : 2;
}

enum ImageFormat : uint32_t { FormatSint = 3, FormatUint = 4 };  // of what images and typed buffers hold

// Descriptors are read like constants: rows of these buffers. The last ones give halves of a descriptor, four dwords
// each, as values: resources, samplers, UAVs.
constexpr int32_t kResourceTable = 0x1000, kSamplerTable = 0x1001, kDescriptorHalves = 0x1100;
enum DescriptorKind : uint32_t { ResourceDescriptor, SamplerDescriptor, UavDescriptor };
inline int32_t HalfTable(DescriptorKind kind, uint32_t half) { return kDescriptorHalves + 2 * kind + half; }

// IRInst::imageOptions
enum ImageOption : uint32_t {
  ImageStatus = 1 << 1,
  ImageClampsLod = 1 << 2,
  ImageWarns = 1 << 3,  // status, warning: a dword behind the result
  ImageAnyLod = 1 << 6,
  ImageOfUav = 1 << 8,  // a question about a UAV that a register chooses
};

// An access to a buffer may say in which format the data lies there: IRInst::dataFormat as in hardware, 0 for dwords, and
// numberFormat how its numbers are meant, 0 for as they are. Several channels have the format's kind each.
constexpr uint32_t kMostBufferFormats = 14, kUintNumbers = 5, kSintNumbers = 6;
inline uint32_t BytesOfChannel(uint32_t format) {  // 0: the channels share bytes
  switch (format) {
    case 1:
    case 3:
    case 10: return 1;
    case 2:
    case 5:
    case 12: return 2;
    case 0:
    case 4:
    case 11:
    case 13:
    case 14: return 4;
  }
  return 0;
}
inline uint32_t FormatOfChannels(uint32_t format, uint32_t count) {
  constexpr uint8_t kFormats[3][4] = {{1, 3, 10, 10}, {2, 5, 12, 12}, {4, 11, 13, 14}};
  const uint32_t bytes = BytesOfChannel(format);
  return format && bytes ? kFormats[bytes / 2][count - 1] : format;
}

inline bool IsPrivateUav(IRInst* inst) { return inst->memMode() == ILResource::kPrivate; }
inline bool IsImageUav(IRInst* inst) {
  return inst->IsUavOp() && inst->memKind() == ILResource::Typed && inst->memDimension() != DimBuffer;
}

}  // namespace sc
