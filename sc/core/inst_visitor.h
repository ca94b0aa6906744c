// Work that depends on an instruction's class: derive from this, override the visits that matter, and call
// inst->Accept(&visitor). A visit that isn't overridden goes to the one of the class's group, down to one that
// does nothing.
#pragma once

#include "sc/core/inst_classes.h"

namespace sc {

class SCInstVisitor {
 public:
  virtual ~SCInstVisitor() {}

#define SC_VISIT(name, then) \
  virtual void Visit##name(SCInst##name* inst) { then; }

  SC_VISIT(VectorAlu, )
  SC_VISIT(VectorOp1, VisitVectorAlu(inst))
  SC_VISIT(VectorAluDPP, VisitVectorAlu(inst))
  SC_VISIT(VectorWaveReduction, VisitVectorAlu(inst))
  SC_VISIT(VectorWaveScan, VisitVectorAlu(inst))
  SC_VISIT(VectorOp2, VisitVectorAlu(inst))
  SC_VISIT(VectorOp2Cndmask, VisitVectorAlu(inst))
  SC_VISIT(VectorOp2CarryIn, VisitVectorAlu(inst))
  SC_VISIT(VectorOp2Readlane, VisitVectorOp2(inst))
  SC_VISIT(VectorOp2Writelane, VisitVectorOp2(inst))
  SC_VISIT(VectorOp2MadXk, VisitVectorOp2(inst))
  SC_VISIT(VectorOp3, VisitVectorAlu(inst))
  SC_VISIT(VectorOp3ReceiveLane, VisitVectorOp3(inst))
  SC_VISIT(VectorOp3WithTwoOperands, VisitVectorOp3(inst))
  SC_VISIT(VectorMove, VisitVectorOp3(inst))
  SC_VISIT(VectorOp3ReadsVcc, VisitVectorOp3(inst))
  SC_VISIT(VectorOp3WritesBool, VisitVectorOp3(inst))
  SC_VISIT(VectorOp3Packed, VisitVectorOp3(inst))
  SC_VISIT(VectorOp3Mix, VisitVectorOp3(inst))
  SC_VISIT(VectorOpc, VisitVectorAlu(inst))
  SC_VISIT(VectorInterp, VisitVectorAlu(inst))

  SC_VISIT(ScalarOp1, )
  SC_VISIT(ScalarOp1CF, VisitScalarOp1(inst))
  SC_VISIT(ScalarOp2, )
  SC_VISIT(ScalarOpc, )
  SC_VISIT(ScalarOpk, )
  SC_VISIT(ScalarOpp, )   // conditional branches too
  SC_VISIT(ScalarOppMisc, VisitScalarOpp(inst))
  SC_VISIT(ScalarMem, )
  SC_VISIT(ScalarMemLoad, VisitScalarMem(inst))
  SC_VISIT(ScalarMemStore, VisitScalarMem(inst))
  SC_VISIT(ScalarMemAtomic, VisitScalarMem(inst))
  SC_VISIT(ScalarMemOther, VisitScalarMem(inst))

  SC_VISIT(HsaMem, )
  SC_VISIT(DataShare, VisitHsaMem(inst))
  SC_VISIT(DataShareLoad, VisitDataShare(inst))
  SC_VISIT(DataShareStore, VisitDataShare(inst))
  SC_VISIT(DataShareAtomic, VisitDataShare(inst))
  SC_VISIT(DataShareSrc2, VisitDataShare(inst))
  SC_VISIT(DataShareGlobalWaveSync, VisitDataShare(inst))
  SC_VISIT(MemBuf, VisitHsaMem(inst))
  SC_VISIT(UbufLoad, VisitMemBuf(inst))
  SC_VISIT(UbufStore, VisitMemBuf(inst))
  SC_VISIT(UbufAtomic, VisitMemBuf(inst))
  SC_VISIT(Tbuf, VisitMemBuf(inst))
  SC_VISIT(TbufLoad, VisitTbuf(inst))
  SC_VISIT(TbufStore, VisitTbuf(inst))
  SC_VISIT(MemBufOther, VisitMemBuf(inst))

  SC_VISIT(DescriptorInfo, )
  SC_VISIT(Image, )
  SC_VISIT(ImageSample, VisitImage(inst))
  SC_VISIT(ImageGather4, VisitImage(inst))
  SC_VISIT(ImageGather8, VisitImage(inst))
  SC_VISIT(ImageLoad, VisitImage(inst))
  SC_VISIT(ImageStore, VisitImage(inst))
  SC_VISIT(ImageAtomic, VisitImage(inst))
  SC_VISIT(ImageMisc, VisitImage(inst))
  SC_VISIT(Export, )

  SC_VISIT(InternalMisc, VisitHsaMem(inst))
  SC_VISIT(InternalOp0, )
  SC_VISIT(InternalOp1, )
  SC_VISIT(InternalOpn, )
  SC_VISIT(InternalNote, VisitInternalOpn(inst))
  SC_VISIT(InternalCF, )

  SC_VISIT(FlatBase, VisitHsaMem(inst))
  SC_VISIT(Flat, VisitFlatBase(inst))
  SC_VISIT(FlatLoad, VisitFlat(inst))
  SC_VISIT(FlatStore, VisitFlat(inst))
  SC_VISIT(FlatAtomic, VisitFlat(inst))
  SC_VISIT(Global, VisitFlatBase(inst))
  SC_VISIT(GlobalLoad, VisitGlobal(inst))
  SC_VISIT(GlobalStore, VisitGlobal(inst))
  SC_VISIT(GlobalAtomic, VisitGlobal(inst))
  SC_VISIT(Scratch, VisitFlatBase(inst))
  SC_VISIT(ScratchLoad, VisitScratch(inst))
  SC_VISIT(ScratchStore, VisitScratch(inst))

#undef SC_VISIT

  // This class has no visit of its own.
  void VisitScalarOppCBranch(SCInstScalarOppCBranch* inst) { VisitScalarOpp(inst); }
};

}  // namespace sc
