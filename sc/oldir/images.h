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

// Descriptors are read like constants: rows of these buffers. The last ones give halves of a descriptor, four dwords
// each, as values: resources, samplers, UAVs.
constexpr int32_t kResourceTable = 0x1000, kSamplerTable = 0x1001, kDescriptorHalves = 0x1100;
enum DescriptorKind : uint32_t { ResourceDescriptor, SamplerDescriptor, UavDescriptor };
inline int32_t HalfTable(DescriptorKind kind, uint32_t half) { return kDescriptorHalves + 2 * kind + half; }

// IRInst::opData[7] of images
enum ImageOption : uint32_t {
  ImageStatus = 1 << 1,
  ImageClampsLod = 1 << 2,
  ImageWarns = 1 << 3,  // status, warning: a dword behind the result
  ImageAnyLod = 1 << 6,
};

inline bool IsPrivateUav(IRInst* inst) { return inst->memMode() == ILResource::kPrivate; }
inline bool IsImageUav(IRInst* inst) {
  return inst->IsUavOp() && inst->memKind() == ILResource::Typed && inst->memDimension() != DimBuffer;
}

}  // namespace sc
