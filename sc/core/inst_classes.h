// The classes of machine-level instructions with the fields of their formats.
//
// SCInst::Create makes the class that the opcode's row names. Fields start as written here. Clone copies all
// of them; those that are also listed in inst_fields.def are printed, read and compared with rules.
#pragma once

#include "sc/core/codes.h"
#include "sc/core/inst.h"

namespace sc {

// Conditions of compares. Of floats, those with a Not in their names hold if one is a NaN, the others don't.
enum SCCondition : uint32_t {
  CondNone, CondEqual, CondNotEqual, CondGreater, CondGreaterEqual, CondLess, CondLessEqual,
  CondLessGreater, CondNotGreater, CondNotGreaterEqual, CondNotLess, CondNotLessEqual, CondNotLessGreater,
  CondClass,
};

uint32_t InvertCompareCondition(const SCInst* compare);   // of the opposite; right for NaNs, too
constexpr uint32_t InvertCondition(uint32_t condition) {  // of integers
  constexpr uint8_t kInverted[] = {CondNone, CondNotEqual,     CondEqual,  CondLessEqual,
                                   CondLess, CondGreaterEqual, CondGreater};
  return condition <= CondLessEqual ? kInverted[condition] : condition;
}
constexpr uint32_t MirrorCondition(uint32_t condition) {  // for exchanged sources
  constexpr uint8_t kMirrored[] = {
      CondNone, CondEqual, CondNotEqual, CondLess, CondLessEqual, CondGreater, CondGreaterEqual,
      CondLessGreater, CondNotLess, CondNotLessEqual, CondNotGreater, CondNotGreaterEqual, CondNotLessGreater};
  return kMirrored[condition];
}

// ---- Vector ALU ---------------------------------------------------------------------------------------

class SCInstVectorAlu : public SCInst {
 public:
  SCInstVectorAlu(Arena* arena, uint32_t opcode, uint32_t id);

  uint8_t clamp = 0;            // the result is held in [0, 1], or in the integer's range
  uint8_t precise = 0;          // no rewriting that changes a bit of the result
  int8_t resultExtend = 0;      // +n zero-extends, -n sign-extends the low n bits of the result
  int8_t outputModifier = 0;    // -1 halves, 1 doubles, 2 quadruples
  uint8_t denormMode;           // SCDenormMode; from the stage's switches
  uint8_t roundMode = 1;        // 1 nearest even, 2 up, 3 down, 4 toward zero
  uint8_t ieeeMode = 0;         // of minimum and maximum
  uint8_t highHalfMode;         // 16-bit results, on chips with that mode bit: 1 overflow is clamped, 2 not
  uint8_t srcNeg = 0;           // one bit a source, 0 to 7
  uint8_t srcAbs = 0;
  uint8_t srcSignExtend = 0;
  uint8_t srcZeroExtend = 0;
};

// Which denormals are flushed to zero. From DenormAny on, a mode stands for several of those before it.
enum SCDenormMode : uint8_t {
  DenormNone, DenormFlushAll, DenormFlushResult, DenormFlushSources, DenormKeepAll,
  DenormAny, DenormResultFlushed, DenormResultKept, DenormSourcesFlushed, DenormSourcesKept,
};
bool DenormModeAllows(uint32_t wanted, uint32_t actual);   // an instruction of one may stand for the other

#define SC_PLAIN_CLASS(name, base) \
  class name : public base {       \
   public:                         \
    using base::base;              \
  }

SC_PLAIN_CLASS(SCInstVectorOp1, SCInstVectorAlu);
SC_PLAIN_CLASS(SCInstVectorOp2, SCInstVectorAlu);
SC_PLAIN_CLASS(SCInstVectorOp2MadXk, SCInstVectorOp2);
SC_PLAIN_CLASS(SCInstVectorOp2Readlane, SCInstVectorOp2);
SC_PLAIN_CLASS(SCInstVectorOp2Writelane, SCInstVectorOp2);
SC_PLAIN_CLASS(SCInstVectorOp2CarryIn, SCInstVectorAlu);      // source 2: the carry in
SC_PLAIN_CLASS(SCInstVectorOp2Cndmask, SCInstVectorAlu);      // source 2: lanes that take source 1
SC_PLAIN_CLASS(SCInstVectorOp3, SCInstVectorAlu);
SC_PLAIN_CLASS(SCInstVectorMove, SCInstVectorOp3);
SC_PLAIN_CLASS(SCInstVectorOp3Packed, SCInstVectorOp3);
SC_PLAIN_CLASS(SCInstVectorOp3ReadsVcc, SCInstVectorOp3);
SC_PLAIN_CLASS(SCInstVectorOp3WithTwoOperands, SCInstVectorOp3);
SC_PLAIN_CLASS(SCInstVectorOp3WritesBool, SCInstVectorOp3);

class SCInstVectorOp3Mix : public SCInstVectorOp3 {
 public:
  using SCInstVectorOp3::SCInstVectorOp3;
  uint32_t srcDenormMode[3] = {};
};

// A vector value put into one lane of another: source 0 value, 1 lane, 2 kept value, 3 lanes that keep it.
class SCInstVectorOp3ReceiveLane : public SCInstVectorOp3 {
 public:
  using SCInstVectorOp3::SCInstVectorOp3;
  uint8_t noLaneTest = 0;
  uint8_t done = 0;
};

class SCInstVectorOpc : public SCInstVectorAlu {
 public:
  using SCInstVectorAlu::SCInstVectorAlu;
  uint32_t condition = CondNone;
};

// Another operation on the value of source 0 in another lane. Sources 1 to 3: bank mask, row mask, amount.
class SCInstVectorAluDPP : public SCInstVectorAlu {
 public:
  SCInstVectorAluDPP(Arena* arena, uint32_t opcode, uint32_t id) : SCInstVectorAlu(arena, opcode, id) {
    flags |= SCFlagCrossLane;
  }
  uint32_t aluOpcode = op::Absent;
  uint32_t controlKind = 0;     // 0 permute within four, 1 wave shift, 2 row shift, 3 mirror, 4 half mirror,
                                // 5 and 6 broadcast of lane 15 and 31
  uint32_t direction = 0;       // 0 shift left, 1 right, 2 rotate left, 3 right
  uint8_t boundControl = 0;     // lanes without a source lane read 0
  uint8_t keepOld = 0;          // … are not written
  uint8_t laneFlag = 0;
};

class SCInstVectorInterp : public SCInstVectorAlu {
 public:
  using SCInstVectorAlu::SCInstVectorAlu;
  uint32_t upperAttribute = 0;  // of a pair of 16-bit attributes
  uint32_t halving = 0;
};

class SCInstVectorWaveReduction : public SCInstVectorAlu {
 public:
  using SCInstVectorAlu::SCInstVectorAlu;
  uint32_t waveOperation = 0;   // 0 min, 1 max, 2 add, 3 mul, 4 and, 5 or, 6 xor
};

class SCInstVectorWaveScan : public SCInstVectorAlu {
 public:
  using SCInstVectorAlu::SCInstVectorAlu;
  uint32_t waveOperation = 0;
  uint32_t inclusive = 0;
};

// ---- Scalar -------------------------------------------------------------------------------------------

SC_PLAIN_CLASS(SCInstScalarOp1, SCInst);
SC_PLAIN_CLASS(SCInstScalarOp1CF, SCInstScalarOp1);
SC_PLAIN_CLASS(SCInstScalarOp2, SCInst);
SC_PLAIN_CLASS(SCInstScalarOpk, SCInst);
SC_PLAIN_CLASS(SCInstScalarOpp, SCInst);
SC_PLAIN_CLASS(SCInstScalarOppCBranch, SCInstScalarOpp);

class SCInstScalarOpc : public SCInst {
 public:
  using SCInst::SCInst;
  uint32_t condition = CondNone;
};

// Messages (477), waits and other program control.
class SCInstScalarOppMisc : public SCInstScalarOpp {
 public:
  using SCInstScalarOpp::SCInstScalarOpp;
  uint32_t mode = 0;            // of S_SENDMSG: msg::…
  uint32_t stream = 0;
};

// Source 0: resource or 64-bit address; the offset follows.
class SCInstScalarMem : public SCInst {
 public:
  using SCInst::SCInst;
  uint8_t glc = 0;
};
SC_PLAIN_CLASS(SCInstScalarMemLoad, SCInstScalarMem);
SC_PLAIN_CLASS(SCInstScalarMemStore, SCInstScalarMem);
SC_PLAIN_CLASS(SCInstScalarMemOther, SCInstScalarMem);
class SCInstScalarMemAtomic : public SCInstScalarMem {
 public:
  using SCInstScalarMem::SCInstScalarMem;
  uint32_t atomicKind = 0;      // atomic::…
  uint32_t memoryOrder = 0;     // as in SCInstHsaMem
  uint32_t memoryScope = 0;
};

// ---- Memory with order and scope ----------------------------------------------------------------------

class SCInstHsaMem : public SCInst {
 public:
  using SCInst::SCInst;
  uint32_t memoryOrder = 0;     // 0 none
  uint32_t memoryScope = 0;
};

class SCInstDataShare : public SCInstHsaMem {
 public:
  using SCInstHsaMem::SCInstHsaMem;
  uint32_t atomicKind = 0;      // atomic::…
  uint32_t offset0 = 0;         // bytes; or the first of two offsets, in elements; or the swizzle pattern
  uint32_t offset1 = 0;         // in elements
  uint8_t gds = 0;              // the global data share
};
SC_PLAIN_CLASS(SCInstDataShareLoad, SCInstDataShare);
SC_PLAIN_CLASS(SCInstDataShareStore, SCInstDataShare);
SC_PLAIN_CLASS(SCInstDataShareSrc2, SCInstDataShare);
class SCInstDataShareAtomic : public SCInstDataShare {
 public:
  using SCInstDataShare::SCInstDataShare;
  uint8_t laneFlag = 0;
  uint8_t singleLane = 0;       // to be run by the first active lane alone
  uint8_t fromAll = 0;          // a permute: lanes that are off give their values, too
};
class SCInstDataShareGlobalWaveSync : public SCInstDataShare {
 public:
  using SCInstDataShare::SCInstDataShare;
  uint32_t resourceOffset = 0;
};

// Source 0 address, 1 scalar offset, then data (stores, atomics), then the resource.
class SCInstMemBuf : public SCInstHsaMem {
 public:
  using SCInstHsaMem::SCInstHsaMem;
  uint32_t atomicKind = 0;      // atomic::…
  uint32_t immOffset = 0;       // bytes, 0 to 4095
  uint32_t knownStride = 0;     // bytes of an element; 0: known at run time only
  uint8_t idxen = 0;            // source 0 holds an index …
  uint8_t offen = 1;            // … and an offset, in this order
  uint8_t glc = 0;
  uint8_t slc = 0;
  uint8_t addr64 = 0;           // source 0 is a 64-bit address
  uint8_t addTid = 0;           // the lane's number is added; scratch memory
  uint8_t tfe = 0;              // a status dword follows the data
  uint8_t rangeCheck = 0;       // code around it must keep it inside the buffer (RangeCheckVectorMemory)
  uint8_t sharedAddress = 0;    // private memory: lanes that run it at the same time have the same address
  uint8_t integerData = 0;      // the resource, whose format counts, has integers
};
SC_PLAIN_CLASS(SCInstUbufStore, SCInstMemBuf);
SC_PLAIN_CLASS(SCInstUbufAtomic, SCInstMemBuf);
SC_PLAIN_CLASS(SCInstMemBufOther, SCInstMemBuf);
class SCInstUbufLoad : public SCInstMemBuf {
 public:
  using SCInstMemBuf::SCInstMemBuf;
  uint8_t lds = 0;              // the data goes to the data share
};
class SCInstTbuf : public SCInstMemBuf {
 public:
  using SCInstMemBuf::SCInstMemBuf;
  uint32_t dataFormat = 0;      // 0: the opcode's
  uint32_t numFormat = 0;
  uint8_t fetch = 0;            // reads a vertex input
};
SC_PLAIN_CLASS(SCInstTbufLoad, SCInstTbuf);
SC_PLAIN_CLASS(SCInstTbufStore, SCInstTbuf);

// Source 0 address, 1 a second part of it, 2 data.
class SCInstFlatBase : public SCInstHsaMem {
 public:
  using SCInstHsaMem::SCInstHsaMem;
  uint32_t atomicKind = 0;      // atomic::…
  int32_t immOffset = 0;        // bytes
  uint8_t glc = 0;
  uint8_t slc = 0;
  uint8_t tfe = 0;              // flat classes
};
SC_PLAIN_CLASS(SCInstFlat, SCInstFlatBase);
SC_PLAIN_CLASS(SCInstFlatLoad, SCInstFlat);
SC_PLAIN_CLASS(SCInstFlatStore, SCInstFlat);
SC_PLAIN_CLASS(SCInstFlatAtomic, SCInstFlat);
SC_PLAIN_CLASS(SCInstGlobal, SCInstFlatBase);
SC_PLAIN_CLASS(SCInstGlobalLoad, SCInstGlobal);
SC_PLAIN_CLASS(SCInstGlobalStore, SCInstGlobal);
SC_PLAIN_CLASS(SCInstGlobalAtomic, SCInstGlobal);
SC_PLAIN_CLASS(SCInstScratch, SCInstFlatBase);
SC_PLAIN_CLASS(SCInstScratchLoad, SCInstScratch);
SC_PLAIN_CLASS(SCInstScratchStore, SCInstScratch);

// Kills, the barrier and fences.
class SCInstInternalMisc : public SCInstHsaMem {
 public:
  using SCInstHsaMem::SCInstHsaMem;
  uint8_t waits = 0;            // of FENCE: a work-group barrier, too
  uint8_t secondWait = 0;
};

// ---- Images -------------------------------------------------------------------------------------------

// Source 0 address; loads: 2 resource; stores and atomics: 2 data, 3 resource; samples: see addressCount.
class SCInstImage : public SCInst {
 public:
  using SCInst::SCInst;
  enum Flags { Tfe = 1, Lwe = 2, A16 = 4, D16 = 8, Glc = 16, Slc = 32, Variant = 128 };

  uint8_t channels[4] = {};     // enables of x, y, z, w
  uint32_t dimension = 0;       // 1 1D, 2 2D, 4 cube, 8 and 9 arrays, 10, 13 cube array
  uint32_t atomicKind = 0;      // atomic::…
  uint32_t samplerWord3Code = 0;
  uint16_t addressCount = 0;    // samples: address registers beyond the first, sources 2, 3, …
  uint8_t imageFlags = 0;
  uint8_t unnormalized = 0;     // coordinates count texels
  uint8_t hasOffsets = 0;       // the address starts with a dword of texel offsets, then …
  uint8_t extraDword1 = 0;      // … bias and
  uint8_t extraDword2 = 0;      // … compare value, each when set
  uint8_t extraValue = 0;       // a lower limit for the level of detail follows the coordinates
  uint8_t highBank = 0;
  uint8_t singleLane = 0;       // to be run by the first active lane alone
  uint8_t staysApart = 0;       // the program wants it, even if an equal one has run
  uint8_t signedTexels = 0;     // the program takes the texels for integers;
  uint8_t unsignedTexels = 0;   // the coordinates of a gather then lie half a texel lower
};
SC_PLAIN_CLASS(SCInstImageSample, SCInstImage);
SC_PLAIN_CLASS(SCInstImageGather4, SCInstImage);
SC_PLAIN_CLASS(SCInstImageGather8, SCInstImage);
SC_PLAIN_CLASS(SCInstImageLoad, SCInstImage);
SC_PLAIN_CLASS(SCInstImageStore, SCInstImage);
SC_PLAIN_CLASS(SCInstImageAtomic, SCInstImage);
SC_PLAIN_CLASS(SCInstImageMisc, SCInstImage);

// Some bits of a descriptor, source 0.
class SCInstDescriptorInfo : public SCInst {
 public:
  using SCInst::SCInst;
  uint32_t descriptorSize = 0;  // bytes
  uint32_t dwordIndex = 0;
  uint32_t bitOffset = 0;
  uint32_t bitWidth = 0;
};

// ---- Exports ------------------------------------------------------------------------------------------

class SCInstExport : public SCInst {
 public:
  using SCInst::SCInst;
  static constexpr uint32_t kLaterFormat = 10;
  uint8_t channels[4] = {};     // enables of sources 0 to 3
  uint32_t format = kLaterFormat;   // colour: 0 to 9, or the client decides later
  uint32_t numericKind = 0;     // of 16-bit channels: 0 float, 1 unsigned, 2 signed
  uint8_t src16 = 0;            // the channels have 16 bits
  // Whether channels c and c + 1 are the lower and the upper half of one register.
  bool SharesRegister(uint32_t c) const {
    return channels[c] && channels[c + 1] && src(c).opnd == src(c + 1).opnd && src(c).size == 2 && src(c + 1).size == 2 &&
           src(c).subloc % 4 == 0 && src(c + 1).subloc == src(c).subloc + 2;
  }
};

// ---- Operations that the compiler replaces ------------------------------------------------------------

// Definitions of inputs and markers. INPUT_VALUE and INPUT_REGISTER say which input by kind and value. User data have
// kinds by what they hold (SCElementCode).
class SCInstInternalOp0 : public SCInst {
 public:
  using SCInst::SCInst;
  enum Kind : uint32_t { PixelInput = 38, MadeByChip = 39, Attribute = 40, Fetched = 47, Missing = 48 };
  uint32_t markerKind = 0;
  uint32_t markerValue = 0;
};
SC_PLAIN_CLASS(SCInstInternalOp1, SCInst);
SC_PLAIN_CLASS(SCInstInternalOpn, SCInst);

// What begins or ends at a note. Opcodes of the old IR bring 0.
enum SCNoteKind : uint32_t {
  NoteVectorClause = 2, NoteVectorClauseEnd = 3,   // accesses through vector memory that the chip runs in a row
  NoteScalarClause = 4, NoteScalarClauseEnd = 5,   // ... through scalar memory
  NoteNonUniform = 6, NoteNonUniformEnd = 7,       // runs once for each value that one source has among the lanes
  NoteLoads = 8, NoteLoadsEnd = 9,                 // loads that stay together whatever moves
};

class SCInstInternalNote : public SCInstInternalOpn {
 public:
  using SCInstInternalOpn::SCInstInternalOpn;
  uint32_t noteKind = 0;        // SCNoteKind
};

// Branches that still say what they test. Successor 0 is taken when the test holds.
class SCInstInternalCF : public SCInst {
 public:
  using SCInst::SCInst;
  uint32_t condition = CondNone;
  uint32_t denormMode = 0;
};

#undef SC_PLAIN_CLASS

// ---- Asking for a class -------------------------------------------------------------------------------

namespace detail {
// Whether an object of kind k is a T.
template <class T>
struct KindTable {
  bool is[uint32_t(SCInstKind::Count)] = {};
  constexpr KindTable() {
#define SC_INST_KIND(number, name, ...) is[number] = std::is_base_of<T, SCInst##name>::value;
#include "sc/core/inst_kinds.def"
#undef SC_INST_KIND
  }
};
template <class T>
constexpr KindTable<T> kKindTable;
}  // namespace detail

template <class T>
bool SCInst::Is() const {
  return detail::kKindTable<T>.is[uint32_t(kind)];
}

inline SCInstVectorAlu* SCInst::AsVectorAlu() {
  return IsVectorAlu() ? static_cast<SCInstVectorAlu*>(this) : nullptr;
}
inline bool SCInst::ModifiesResult() const {
  const SCInstVectorAlu* alu = AsVectorAlu();
  return alu && (alu->clamp || alu->outputModifier || alu->resultExtend);
}
inline bool SCInst::ModifiesSources() const {
  const SCInstVectorAlu* alu = AsVectorAlu();
  return alu && (alu->srcNeg || alu->srcAbs || alu->srcSignExtend || alu->srcZeroExtend);
}
inline SCInstInternalCF* SCInst::AsInternalCF() { return As<SCInstInternalCF>(); }

}  // namespace sc
