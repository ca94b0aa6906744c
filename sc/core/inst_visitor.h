// Work that depends on an instruction's class: derive from this, override the visits that matter, and call
// inst->Accept(&visitor). A visit that isn't overridden goes to the one of the class's group, down to one that
// does nothing. The numbers are the visits' places.
#pragma once

#include "sc/core/inst_classes.h"

namespace sc {

class SCInstVisitor {
 public:
  virtual ~SCInstVisitor() {}

#define SC_VISIT(name, then) \
  virtual void Visit##name(SCInst##name* inst) { then; }

  SC_VISIT(VectorAlu, )                                             // 1
  SC_VISIT(VectorOp1, VisitVectorAlu(inst))                         // 2
  SC_VISIT(VectorAluDPP, VisitVectorAlu(inst))                      // 3
  SC_VISIT(VectorWaveReduction, VisitVectorAlu(inst))               // 4
  SC_VISIT(VectorWaveScan, VisitVectorAlu(inst))                    // 5
  SC_VISIT(VectorOp2, VisitVectorAlu(inst))                         // 6
  SC_VISIT(VectorOp2Cndmask, VisitVectorAlu(inst))                  // 7
  SC_VISIT(VectorOp2CarryIn, VisitVectorAlu(inst))                  // 8
  SC_VISIT(VectorOp2Readlane, VisitVectorOp2(inst))                 // 9
  SC_VISIT(VectorOp2Writelane, VisitVectorOp2(inst))                // 10
  SC_VISIT(VectorOp2MadXk, VisitVectorOp2(inst))                    // 11
  SC_VISIT(VectorOp3, VisitVectorAlu(inst))                         // 12
  SC_VISIT(VectorOp3ReceiveLane, VisitVectorOp3(inst))              // 13
  SC_VISIT(VectorOp3WithTwoOperands, VisitVectorOp3(inst))          // 14
  SC_VISIT(VectorMove, VisitVectorOp3(inst))                        // 15
  SC_VISIT(VectorOp3ReadsVcc, VisitVectorOp3(inst))                 // 16
  SC_VISIT(VectorOp3WritesBool, VisitVectorOp3(inst))               // 17
  SC_VISIT(VectorOp3Packed, VisitVectorOp3(inst))                   // 18
  SC_VISIT(VectorOp3Mix, VisitVectorOp3(inst))                      // 19
  SC_VISIT(VectorOpc, VisitVectorAlu(inst))                         // 20
  SC_VISIT(VectorInterp, VisitVectorAlu(inst))                      // 21

  SC_VISIT(ScalarOp1, )                                             // 22
  SC_VISIT(ScalarOp1CF, VisitScalarOp1(inst))                       // 23
  SC_VISIT(ScalarOp2, )                                             // 24
  SC_VISIT(ScalarOpc, )                                             // 25
  SC_VISIT(ScalarOpk, )                                             // 26
  SC_VISIT(ScalarOpp, )                                             // 28, conditional branches too
  SC_VISIT(ScalarOppMisc, VisitScalarOpp(inst))                     // 29
  SC_VISIT(ScalarMem, )                                             // 30
  SC_VISIT(ScalarMemLoad, VisitScalarMem(inst))                     // 31
  SC_VISIT(ScalarMemStore, VisitScalarMem(inst))                    // 32
  SC_VISIT(ScalarMemAtomic, VisitScalarMem(inst))                   // 33
  SC_VISIT(ScalarMemOther, VisitScalarMem(inst))                    // 34

  SC_VISIT(HsaMem, )                                                // 35
  SC_VISIT(DataShare, VisitHsaMem(inst))                            // 36
  SC_VISIT(DataShareLoad, VisitDataShare(inst))                     // 37
  SC_VISIT(DataShareStore, VisitDataShare(inst))                    // 38
  SC_VISIT(DataShareAtomic, VisitDataShare(inst))                   // 39
  SC_VISIT(DataShareSrc2, VisitDataShare(inst))                     // 40
  SC_VISIT(DataShareGlobalWaveSync, VisitDataShare(inst))           // 41
  SC_VISIT(MemBuf, VisitHsaMem(inst))                               // 42
  SC_VISIT(UbufLoad, VisitMemBuf(inst))                             // 43
  SC_VISIT(UbufStore, VisitMemBuf(inst))                            // 44
  SC_VISIT(UbufAtomic, VisitMemBuf(inst))                           // 45
  SC_VISIT(Tbuf, VisitMemBuf(inst))                                 // 46
  SC_VISIT(TbufLoad, VisitTbuf(inst))                               // 47
  SC_VISIT(TbufStore, VisitTbuf(inst))                              // 48
  SC_VISIT(MemBufOther, VisitMemBuf(inst))                          // 49

  SC_VISIT(DescriptorInfo, )                                        // 50
  SC_VISIT(Image, )                                                 // 51
  SC_VISIT(ImageSample, VisitImage(inst))                           // 52
  SC_VISIT(ImageGather4, VisitImage(inst))                          // 53
  SC_VISIT(ImageGather8, VisitImage(inst))                          // 54
  SC_VISIT(ImageLoad, VisitImage(inst))                             // 55
  SC_VISIT(ImageStore, VisitImage(inst))                            // 56
  SC_VISIT(ImageAtomic, VisitImage(inst))                           // 57
  SC_VISIT(ImageMisc, VisitImage(inst))                             // 58
  SC_VISIT(Export, )                                                // 59
  SC_VISIT(InternalExport, )                                        // 60

  SC_VISIT(InternalMisc, VisitHsaMem(inst))                         // 61
  SC_VISIT(InternalOp0, )                                           // 62
  SC_VISIT(InternalOp1, )                                           // 63
  SC_VISIT(InternalReloc, VisitInternalOp1(inst))                   // 64
  SC_VISIT(InternalOpn, )                                           // 65
  SC_VISIT(InternalNote, VisitInternalOpn(inst))                    // 66
  SC_VISIT(InternalStack, VisitInternalOpn(inst))                   // 67
  SC_VISIT(InternalMessage, )                                       // 68
  SC_VISIT(InternalCF, )                                            // 69

  SC_VISIT(FlatBase, VisitHsaMem(inst))                             // 70
  SC_VISIT(Flat, VisitFlatBase(inst))                               // 71
  SC_VISIT(FlatLoad, VisitFlat(inst))                               // 72
  SC_VISIT(FlatStore, VisitFlat(inst))                              // 73
  SC_VISIT(FlatAtomic, VisitFlat(inst))                             // 74
  SC_VISIT(Global, VisitFlatBase(inst))                             // 75
  SC_VISIT(GlobalLoad, VisitGlobal(inst))                           // 76
  SC_VISIT(GlobalStore, VisitGlobal(inst))                          // 77
  SC_VISIT(GlobalAtomic, VisitGlobal(inst))                         // 78
  SC_VISIT(Scratch, VisitFlatBase(inst))                            // 79
  SC_VISIT(ScratchLoad, VisitScratch(inst))                         // 80
  SC_VISIT(ScratchStore, VisitScratch(inst))                        // 81
  SC_VISIT(ObjectDescriptor, VisitHsaMem(inst))                     // 82
  SC_VISIT(ObjectDescriptorLoad, VisitObjectDescriptor(inst))       // 83
  SC_VISIT(ObjectDescriptorStore, VisitObjectDescriptor(inst))      // 84

#undef SC_VISIT

  // Two classes have no visit of their own.
  void VisitScalarOppCBranch(SCInstScalarOppCBranch* inst) { VisitScalarOpp(inst); }
  void VisitOperandTable(SCInstOperandTable* inst) {}
};

}  // namespace sc
