// The last step of a compile: machine-level code with hardware registers becomes the words that the client gets.
//
//     OrderMemory, InsertWaits     instructions that the program needs around its memory accesses (waits.h)
//     EncodeBlock                  all words of all blocks, in one stream; a visit for each instruction class
//     Layout                       the branches, as short as they can be, and the client's code buffer
//
// Operands become numbers in operands.cpp. One that its field can't hold sets `failed`, and encoding goes on.
//
// Some operands must have one register: the result and the tied source of what writes a register in part; the result
// and source 2 of V_MAC_* and of buffer and image atomics that return the old value. Whoever allocates registers sees
// to that; here, anything else is a failure.
#pragma once

#include "sc/core/cfg.h"
#include "sc/core/inst_visitor.h"
#include "sc/emit/emitter.h"
#include "sc/emit/hazards.h"

namespace sc {

class SCAssembler : public SCInstVisitor, public SCEmitListener {
 public:
  explicit SCAssembler(Compiler* compiler);
  bool Run();                        // true: some operand can't be encoded

  Compiler* const compiler;
  const SCTargetInfo* const target;
  SCShaderInfo* const info;
  bool failed = false;

  void AdvanceHazardHistory(uint32_t instructions) override { hazards_.Advance(instructions); }

 private:
  struct BlockData {
    HazardsAtEdges hazards;
    uint32_t arithmetic, memory;     // instructions
    uint32_t first;                  // its place in the stream …
    uint32_t address;                // … and in the program, in words
    bool endsInClause, endsInScalarClause, endsWithBarrier;
  };
  BlockData& DataOf(const SCBlock* block) { return blockData_[block->id]; }

  // A place of one word in the stream that depends on where a block lies.
  struct Jump {
    SCInst* inst;
    uint32_t target;                 // the block's id
    uint32_t at;
    uint32_t words;                  // that it takes in the program
    uint32_t address;
    bool mayFallThrough;             // a short cut: left out when it is too far
  };
  // Bytes from the program's start to places in the stream, asked for in order. Jumps must have their lengths.
  class OffsetWalk {
   public:
    explicit OffsetWalk(const Vector<Jump>& jumps) : jump_(jumps.begin()), end_(jumps.end()) {}
    uint32_t Of(uint32_t at) {
      for (; jump_ != end_ && jump_->at < at; ++jump_) more_ += jump_->words - 1;
      return 4 * (at + more_);
    }

   private:
    const Jump *jump_, *end_;
    uint32_t more_ = 0;
  };

  // ---- The run (assembler.cpp)
  SCInst* CallFetchShader();                     // null: nobody needs it
  void TellRegistersInUse(const SCInst* call);
  void KeepSpareRegisters(const SCInstImage* image);
  bool TakesTwoWords(const SCInst* inst) const;
  uint32_t EstimateWords(const SCBlock* block) const;
  void MarkLongRuns(SCBlock* block);
  void EncodeBlock(SCBlock* block);
  void BeginLine(const SCInst* inst, int32_t* line);
  void AlignLoop(SCBlock* header);
  bool IsEncoded(const SCInst* inst) const;
  void SkipProgram();
  void MakeDebugObject();
  void PlaceResults();
  void RecordRegisterCounts();
  void CountPaths();                 // paths.cpp
  void Pause(uint32_t instructions) { emitter_->EncodeNops(instructions); }

  // ---- Branches (layout.cpp)
  static SCBlock* GetJumpTarget(const SCInst* inst);
  void AddJump(SCInst* inst, SCBlock* to);
  void AddShortCut(SCBlock* to);     // when SCC is 0
  void Layout();
  uint32_t PlaceBlocks();
  bool LengthenJumps();
  void WriteProgram(uint32_t* code);
  void WriteLongJump(const Jump& jump);

  // ---- Operands (operands.cpp): the numbers that fields hold
  uint32_t EncodeSrc(const SCInst* inst, uint32_t i);                               // 9 bits
  uint32_t EncodeScalarSrc(const SCInst* inst, uint32_t i, uint32_t dword = 0);     // 8 bits
  uint32_t EncodeVectorSrc(const SCInst* inst, uint32_t i);                         // a vector register's number
  uint32_t EncodeScalarDst(const SCInst* inst, uint32_t i = 0, uint32_t dword = 0);
  uint32_t EncodeCarryDst(const SCInst* inst, int32_t i);                           // VCC when there is none
  uint32_t EncodeVectorDst(const SCInst* inst, uint32_t i = 0);
  uint32_t EncodeImm32(uint32_t value);
  uint32_t EncodeScalarTuple(const SCInst* inst, int32_t i, uint32_t registers);    // a resource, sampler or address
  uint32_t Literal(uint32_t value);
  uint32_t Fail() { return failed = true, 0; }
  void Check(bool valid) { failed |= !valid; }
  struct ShiftedConstant {
    uint32_t code, shift;
  };
  ShiftedConstant EncodeImm64Shifted(uint64_t value) const;
  static bool SameSource(const SCInst* a, uint32_t i, const SCInst* b, uint32_t j);
  static bool SameRegister(const SCOperand* dst, const SCSource& source);
  static bool IsShortConstant(const SCInst* inst, uint32_t i);                      // 16 bits, signed
  hw::Inst Select(const SCInst* inst, uint32_t form = form::Plain) const { return SelectHwInst(inst->opcode, form); }

  // ---- Scalar instructions (visit_scalar.cpp)
  void VisitScalarOp1(SCInstScalarOp1* inst) override;
  void VisitScalarOp2(SCInstScalarOp2* inst) override;
  void VisitScalarOpc(SCInstScalarOpc* inst) override;
  void VisitScalarOpk(SCInstScalarOpk* inst) override;
  void VisitScalarOpp(SCInstScalarOpp* inst) override;
  void EncodeTurn(const SCInst* inst);
  void VisitScalarOppMisc(SCInstScalarOppMisc* inst) override;
  void VisitScalarMemLoad(SCInstScalarMemLoad* inst) override;
  void VisitScalarMemStore(SCInstScalarMemStore* inst) override;
  void VisitScalarMemAtomic(SCInstScalarMemAtomic* inst) override;
  void VisitScalarMemOther(SCInstScalarMemOther* inst) override;
  void EncodeScalarHalves(const SCInst* inst, hw::Inst low, hw::Inst high);
  bool RepeatsCompare(const SCInstScalarOpc* inst) const;
  void EncodeScalarMemory(const SCInstScalarMem* inst, hw::Inst code, uint32_t data, bool glc);
  void FinishScalar(const SCInst* inst);

  // ---- Vector arithmetic (visit_vector.cpp)
  void VisitVectorOp1(SCInstVectorOp1* inst) override;
  void VisitVectorOp2(SCInstVectorOp2* inst) override;
  void VisitVectorOp2CarryIn(SCInstVectorOp2CarryIn* inst) override { EncodeTwoSources(inst); }
  void VisitVectorOp2Cndmask(SCInstVectorOp2Cndmask* inst) override { EncodeTwoSources(inst); }
  void VisitVectorOp2Readlane(SCInstVectorOp2Readlane* inst) override;
  void VisitVectorOp2Writelane(SCInstVectorOp2Writelane* inst) override;
  void VisitVectorOp2MadXk(SCInstVectorOp2MadXk* inst) override;
  void VisitVectorOp3(SCInstVectorOp3* inst) override;      // those that write a lane mask, too
  void VisitVectorOp3WithTwoOperands(SCInstVectorOp3WithTwoOperands* inst) override { EncodeTwoSources(inst); }
  void VisitVectorOp3ReadsVcc(SCInstVectorOp3ReadsVcc* inst) override;
  void VisitVectorOp3Packed(SCInstVectorOp3Packed* inst) override;
  void VisitVectorOp3Mix(SCInstVectorOp3Mix* inst) override;
  void VisitVectorMove(SCInstVectorMove* inst) override;
  void VisitVectorOpc(SCInstVectorOpc* inst) override;
  void VisitVectorAluDPP(SCInstVectorAluDPP* inst) override;
  void VisitVectorInterp(SCInstVectorInterp* inst) override;
  void EncodeTwoSources(const SCInstVectorAlu* inst);
  bool NeedsIndexMode(const SCInst* inst) const;
  void EncodeRelativeMove(const SCInst* inst);
  void EncodeLane(const SCInstVectorAlu* inst, uint32_t vdst, uint32_t src0);
  void EncodeLong(hw::Inst hwInst, const SCInstVectorAlu* inst, uint32_t vdst, uint32_t sources, uint32_t halves = 0);
  void EncodePacked(hw::Inst hwInst, const SCInstVectorAlu* inst, uint32_t src0, uint32_t src1, uint32_t src2,
                    const uint32_t sel[2], const uint32_t neg[2]);
  bool IsPartial(const SCInstVectorAlu* inst) const;
  uint32_t EncodeSDWA(const SCInstVectorAlu* inst);
  void WidenUpperHalf(uint32_t to, uint32_t from);
  uint32_t EncodeDPP(const SCInstVectorAluDPP* inst);
  uint32_t EncodeSecondSource(const SCInst* inst);
  void FinishVector(const SCInstVectorAlu* inst);
  void CountArithmetic(const SCInst* inst);
  void CountVectorMove();

  // ---- Memory (visit_memory.cpp)
  void VisitDataShare(SCInstDataShare* inst) override;
  void VisitDataShareGlobalWaveSync(SCInstDataShareGlobalWaveSync* inst) override;
  void VisitMemBuf(SCInstMemBuf* inst) override;
  void VisitMemBufOther(SCInstMemBufOther* inst) override;
  void VisitFlatBase(SCInstFlatBase* inst) override;
  void VisitImage(SCInstImage* inst) override;
  void PauseForM0(const SCInst* inst);
  void PauseForScalars(const SCInst* inst);
  bool BeginSkip(const SCInst* inst);
  void EndSkip(bool skips);
  bool ReadsPastCache(const SCInst* inst, bool glc) const;
  bool WritesPastCache(const SCInst* inst, bool glc) const;
  void CheckTiedSource(const SCInst* inst);
  void FinishMemory(const SCInst* inst);
  void CountAccess(const SCInst* inst);

  // ---- Operations that are still to be written out (visit_internal.cpp)
  void VisitInternalCF(SCInstInternalCF* inst) override;
  void VisitInternalMisc(SCInstInternalMisc* inst) override;
  void VisitInternalOp0(SCInstInternalOp0* inst) override;
  void VisitInternalOp1(SCInstInternalOp1* inst) override;
  void VisitInternalOpn(SCInstInternalOpn* inst) override;
  void EncodeIndexedMoves(const SCInst* inst, bool write, uint32_t index, uint32_t dwords);
  void EncodeLaneLoop(const SCInst* inst, bool write);
  void EncodeIndexed(const SCInst* inst, bool write);
  void EncodeKill(const SCInst* inst);
  static bool RunsAllLanes(const CFRegion* region);
  void NoteHardwareInput(const SCOperand* place);
  void EncodeLaneIndex(const SCInst* inst, uint32_t lowMask, uint32_t highMask);

  // ---- Exports (visit_export.cpp)
  void VisitExport(SCInstExport* inst) override;
  uint32_t EncodeExportTarget(const SCInstExport* inst);
  void Export(uint32_t enabled, uint32_t target, bool compressed, bool validMask, const uint32_t sources[4], bool done);
  uint32_t PackChannels(uint32_t opcode, uint32_t to, uint32_t first, uint32_t second, bool areHalves);
  struct ExportChannels;
  void WidenHalves(ExportChannels& from, uint32_t channels);
  void PackPairs(uint32_t opcode, const ExportChannels& from, uint32_t (&pairs)[4]);
  void EncodeExportBlock(const SCInstExport* inst, uint32_t formatCode, bool validMask);
  void InsertExportMask();
  void FinishExports(uint32_t* code);
  void GroupExports(SCShaderInfoPS* pixel, uint32_t* code, uint32_t size);

  // Places in the stream; 0xFFFFFFFF: none.
  struct {
    uint32_t positionAt = 0xFFFFFFFF, depthAt = 0xFFFFFFFF, lastColor = 0;
    uint32_t colorAt[8] = {0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF,
                           0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF};
    bool lastIsColor = false;
  } exports_;

  SCEmitter* emitter_;
  SCHazards hazards_;
  Vector<uint32_t> words_;           // of all blocks, with one word for each jump
  Vector<Jump> jumps_;               // in order
  struct LineMark {                  // from there on, code stems from another place in the IL
    uint32_t at;                     // in the stream
    int32_t il;
  };
  Vector<LineMark> marks_;
  struct Result {                    // whose place a debugger may ask for
    uint32_t at;                     // in the stream
    const SCInst* inst;
  };
  Vector<Result> results_;
  Vector<BlockData> blockData_;      // by block id
  uint32_t longWords_ = 0;           // further words of jumps that are never short, so far
  SCBlock* block_ = nullptr;         // being encoded
};

}  // namespace sc
