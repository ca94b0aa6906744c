// Registers that belong to a whole wave: lanes write each other's parts of them.
//
// Such a write counts for the lane that it names, whichever way that lane has taken, and only if the program gets there.
// Values follow the program's ways and can't tell this, so these registers are memories, as local memory is:
// each write makes a new state of all lanes.
//
//     R1.x = IrAddInt R2.x, 5          R1.x = IrAddInt R2.x, 5
//                                      WV0 = IrSetWV R1.x              for the lanes that run
//     R1.x = IrWriteLane 7, 2     ──▶  WV0 = IrWriteLane 7, 2, WV0     for lane 2
//     R3 = IrNotInt R1.x               R1.x = IrGetWV WV0
//                                      R3 = IrNotInt R1.x
//
// IL declares some itself, and has the same instructions for them. Of its ordinary registers, those become such ones in
// which some instruction writes another lane, as far as it does: in x.
#include "sc/core/switch_list.h"
#include "sc/oldir/passes.h"

namespace sc {
namespace {

class WaveRegisters {
 public:
  explicit WaveRegisters(IRCFG* cfg)
      : cfg_(cfg), memories_(cfg->compiler->passArena()), upToDate_(cfg->compiler->passArena()) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      for (const IRInst* inst : block->insts)
        if (WritesOthers(inst) && !IsMemory(inst->dst().reg())) AddMemoryOf(inst->dst().reg());
    for (Block* block : cfg_->blocks)
      for (IRInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
        next = NextInList(inst);
        Visit(inst);
      }
    for (VRegInfo* reg : cfg_->vregs->all()) {
      if (!IsMemory(reg)) continue;
      if (reg->defs.empty()) cfg_->compiler->FatalError(SCFatalProgram);   // neither declared nor written
      reg->regNum = cfg_->waveRegisters++;
    }
  }

 private:
  static bool IsMemory(const VRegInfo* reg) { return reg->regType == regtype::ENTITY_ID; }
  static bool WritesOthers(const IRInst* inst) {
    return inst->WritesDst() && (inst->opcode() == IrWriteLane || inst->opcode() == IrInitWV);
  }

  VRegInfo* MemoryOf(const VRegInfo* reg) const {
    return reg && reg->serial < memories_.size() ? memories_[reg->serial] : nullptr;
  }
  void AddMemoryOf(VRegInfo* reg) {
    VRegInfo*& memory = memories_.At(reg->serial);
    if (memory) return;
    memory = cfg_->vregs->Create(regtype::ENTITY_ID, -1 - int32_t(reg->serial));  // IL's are positive
    const bool isZero = cfg_->compiler->IsSwitchOn(Switch::UndefinedIsZero);
    if (!cfg_->unwritten[0] && !isZero) return;
    IRInst* first = cfg_->NewInst(IrInitWV, memory, kWriteX);
    first->SetSrcFloatConst(1, cfg_->unwritten[0] == 2 ? 0x3F800000 : 0);
    cfg_->AppendInst(first, cfg_->entryBlock);
  }

  IRInst* New(uint32_t opcode, VRegInfo* to, VRegInfo* from) {
    IRInst* inst = cfg_->NewInst(opcode, to, kWriteX, from, kSwizzleX);
    cfg_->ResolveOperands(inst);
    return inst;
  }

  void Visit(IRInst* inst) {
    const uint32_t opcode = inst->opcode();
    const bool writesOthers = WritesOthers(inst);
    // What the lanes keep is the last source: the memory itself, if that is what they are to keep.
    const int32_t sources = opcode == IrWriteLane ? 2 : inst->srcCount;
    for (int32_t i = 1; i <= sources; ++i) {
      VRegInfo* reg = inst->GetOperand(i)->reg();
      VRegInfo* memory = MemoryOf(reg);
      if (!memory || !(SelectedChannelFlags(inst->GetOperand(i)->swizzle) & 1)) continue;
      if (opcode == IrReadLane && i == 1) {  // any lane, also one that is off
        inst->SetSrc(i, memory, kSwizzleX);
        memory->AddUse(i, inst);
      } else if (!IsUpToDate(reg, inst->block)) {
        inst->block->InsertBefore(inst, New(IrGetWV, reg, memory));
      }
    }
    if (opcode == IrSetWV || opcode == IrGetWV) {
      const VRegInfo* own = opcode == IrSetWV ? inst->dst().reg() : inst->GetOperand(1)->reg();
      if (!own || !IsMemory(own)) inst->ChangeOpcode(IrMovFloat);
    }
    VRegInfo* reg = inst->WritesDst() ? inst->dst().reg() : nullptr;
    VRegInfo* memory = writesOthers && IsMemory(reg) ? reg : MemoryOf(reg);
    if (!memory || !inst->WritesChannel(0)) return;
    if (!writesOthers) {
      inst->block->InsertAfter(inst, New(IrSetWV, memory, reg));
      upToDate_.At(reg->serial) = inst->block->id + 1;
      return;
    }
    if (opcode == IrWriteLane) {
      const IRInstOperand& kept = *inst->GetOperand(3);
      if (kept.reg() != reg) {
        IRInst* keep = cfg_->NewInst(IrSetWV, memory, kWriteX, kept.reg(), kept.swizzle);
        cfg_->ResolveOperands(keep);
        inst->block->InsertBefore(inst, keep);
      }
      inst->SetSrc(3, memory, kSwizzleX);
      memory->AddUse(3, inst);
    }
    if (memory == reg) return;
    reg->RemoveDef(inst);
    inst->SetDst(memory, kWriteX);
    memory->defs.PushBack(inst);
    upToDate_.At(reg->serial) = 0;
  }

  // Whether the register has what its memory holds for the lanes that run.
  bool IsUpToDate(const VRegInfo* reg, const Block* block) {
    uint32_t& where = upToDate_.At(reg->serial);
    const bool is = where == block->id + 1;
    where = block->id + 1;
    return is;
  }

  IRCFG* cfg_;
  Vector<VRegInfo*> memories_;  // by register: that it becomes
  Vector<uint32_t> upToDate_;   // by register: in which block, + 1
};

}  // namespace

void FindWaveRegisters(Compiler* compiler) { WaveRegisters(compiler->oldIr).Run(); }

}  // namespace sc
