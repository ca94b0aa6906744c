// What a program of a graphics stage takes from the stage before it and hands on to the next one, as IL declares it.
//
// Inputs are read by instructions that name their place in IRCFG::inputs. An output is an ordinary temporary while the
// program runs; what it holds in the end is exported.
//
// It is noted by sc/decode/stages.cpp for vertex and pixel programs, and by geometry.cpp and tessellation.cpp beside it
// for those between them. Of the others who know stages,
//
//     sc/translate/stages.cpp         knows the hardware's registers and exports
//     sc/translate/rings.cpp          … and the memory that lies between the programs
//     sc/driver/copy_program.cpp      writes the second program that a geometry program gets
//     sc/emit/merged_halves.h         lets two programs run in the same waves, on Hestel
//     sc/driver/join_halves.cpp       … and makes one record of both
//     sc/stages/merged_stage.h        rejects triangles that nobody would see, before the chip gets them
//     sc/decode/batches.cpp           makes functions of vertex programs that kernels call, with
//     sc/translate/transforms.cpp     … their registers
//
// build/draw draws triangles on every GPU family, as the programs' records say. Cases are in tests/sc/drawings;
// tests/sc/pipelines_test.cpp draws random programs of all stages and computes the same pictures itself.
#pragma once

#include "sc/core/arena.h"

namespace sc {

class VRegInfo;

// IL's numbers of what a value means. The next stage finds a value by this and its index.
enum class Usage : uint8_t {
  Position = 0, PointSize = 1, Color = 2, BackColor = 3, Fog = 4, SampleCoverage = 5, Generic = 6, ClipDistance = 7,
  CullDistance = 8, PrimitiveId = 9, VertexId = 10, InstanceId = 11, IsFrontFace = 12, Normal = 16,
  TargetIndex = 17, ViewportIndex = 18, SampleIndex = 20, EdgeFactor = 21, InsideFactor = 22, DetailFactor = 23,
  DensityFactor = 24, StreamId = 25, ObjectId = 26, PrimitiveValid = 28, VertexValid = 29,
  PrimitiveCoordinates = 31,         // no usage of IL: the chip itself makes the parameter, behind all others
};

struct StageInput {
  uint32_t type;                     // IL's: reg::…
  int32_t number;
  Usage usage;
  uint32_t index;                    // of those with the same usage
  bool isFlat, isLinear;             // the first vertex's value; not in perspective
  enum Place : uint8_t { Sample, Center, Centroid } place;   // of the pixel where it is wanted
  bool isHalf;
  uint8_t weights;                   // it is none, but these weights themselves, by PixelSlot; 0: an ordinary one
  uint8_t zeros, ones;               // channels that are constants, whatever the vertices say
  uint8_t stream;                    // of the vertices that it holds for, when they may come from several
  bool isCustom;                     // the program only wants what the corners have
  uint8_t channels = 15;             // for which this holds: a register's may mean different things
  bool isDeclared = false;
};

struct StageOutput {
  uint32_t type;                     // IL's: reg::…
  int32_t number;
  Usage usage;
  uint32_t index;
  VRegInfo* value;
  uint8_t written;                   // channels that the program writes somewhere
  uint8_t clips, culls;              // those that are declared as distances to planes
  bool isHalf;
  uint8_t numericKind;               // of halves: 0 float, 1 unsigned, 2 signed
  bool isDefined;                    // from the program's start on
  uint8_t stream;                    // of a geometry program's vertices
  uint8_t channels = 15;             // for which this holds, as above; all that mean something share the value
  bool isDeclared = false;
};

// Distances to planes lie in one or two registers, as the hardware gets them.
struct PlaneDistances {
  VRegInfo* value;
  uint8_t clips, culls, written;     // channels
};

// Where an export goes: word 5 of its instruction. Word 6 has its number there.
// Nowhere: it only tells which pixels are left.
// Ring: to the stage behind this one; source 2 is the place of a vertex there, if the program emits several.
// Message: no data but what happens in stream word 6: word 4 tells it, as of the machine's own message.
// Factor: of the tessellation; source 2 is its place, in bytes.
// Turn: pixels that overlap wait for it (word 6 is 1), or give it on.
// OffChip: a register of a patch, for domain programs on other units; source 2 likewise.
// Caller: the position of a vertex that a kernel has transformed.
enum class ExportTo : uint32_t {
  Position,
  Parameter,
  Color,
  Depth,
  Memory,
  Nowhere,
  Ring,
  Message,
  Factor,
  OffChip,
  Turn,
  Caller
};
// Word 7 of a parameter that two outputs share: the indices of their names, 16 bits each, and this
constexpr uint32_t ExportIsPair = 1u << 31;
constexpr uint32_t kOutsideRing = 0xFFF00000;   // the place of a vertex that is one too many
// The second position export has what few programs write: point size, edge flag, layer and viewport.
constexpr uint32_t kMiscPosition = 1;

// Registers that the hardware fills for a pixel, as the client's record counts them.
enum PixelSlot : uint32_t {
  SlotPosition = 0, SlotLineStipple = 4, SlotCoverage = 5, SlotFrontFace = 6, SlotAncillary = 7,
  SlotWeights = 8,                   // of the triangle's second and third vertex: in perspective, then not, by place
  SlotPullModel = 14,                // what weights anywhere can be computed from
  SlotLiveLanes = 15,                // none of them: all ones where a pixel is covered
};
constexpr uint32_t SlotOrdering = 17, SlotOverlaps = 18;   // of a wave of pixels: which others it overlaps; its quads likewise
constexpr uint32_t SlotPrimitive = 0, SlotInstance = 15;          // for a geometry program
constexpr uint32_t SlotPatchOffChip = 19;   // for a domain program: whether the patch's data has left the chip

}  // namespace sc
