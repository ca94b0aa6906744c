// From registers to values: afterwards each source names the instruction that defines what it reads.
//
//     R1.xy = …                %4.xy = …
//     if …                     if …
//       R1.x = 5                 %7.x = IrMov 5, prev %4        the other channels come along
//     endif                    endif
//                                %9 = IrPhi %7, %4
//     R2 = IrMov R1.xyyy       %8 = IrMov %9.xyyy
//
// Memories are registers, too: a store makes a new state of its whole memory from the previous one, a load reads one. So
// the order of accesses is among the values, and no step can lose it.
//
// Phis stand only where a register has different values on the ways to a block, and only for registers that some block
// reads before it writes them. The way there is the usual one: dominance frontiers of the definitions, then a walk of the
// dominator tree with each register's current value.
#include "sc/oldir/passes.h"

namespace sc {
namespace {

class ValueBuilder {
 public:
  explicit ValueBuilder(IRCFG* cfg)
      : cfg_(cfg), arena_(cfg->compiler->passArena()), isGlobal_(arena_), current_(arena_), log_(arena_), phis_(arena_) {}

  void Run() {
    AddPreviousValues();
    FindGlobalRegisters();
    PlacePhis();
    current_.Resize(cfg_->vregs->all().size());
    WalkDominatorTree();
    cfg_->flags |= IRCFG::ValueForm;
    RemoveUnreadPhis();
  }

 private:
  struct Phi {
    IRInst* inst;
    VRegInfo* reg;
  };
  struct Change {
    uint32_t reg;
    IRInst* previous;
  };

  // ---- Sources that the instructions leave unsaid

  static bool Reads(const IRInst* inst, const VRegInfo* reg) {
    for (int32_t i = 1; i <= inst->srcCount; ++i)
      if (inst->GetOperand(i)->reg == reg) return true;
    return false;
  }

  void AddPreviousValues() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        VRegInfo* dst = inst->WritesDst() ? inst->dst().reg : nullptr;
        if (!dst) continue;
        const OpcodeInfo* info = inst->opInfo;
        if (dst->IsState()) {
          if (inst->srcCount && !inst->opInfo->isMemInit() && !Reads(inst, dst)) Previous(inst, dst);
        } else if (info->isLds() || info->isGds()) {
          VRegInfo* memory = cfg_->vregs->FindOrCreate(info->isLds() ? regtype::LDS : regtype::GDS, 0);
          if (!Reads(inst, memory)) inst->AppendSrcOperand(memory);
        } else if (dst->IsTempValue() && inst->WritesPartially() && !inst->HasPrevValueOperand()) {
          const uint32_t others = SelectWhereUnwritten(inst->GetDstMask(), kAllChannels);
          uint32_t read = 0;
          for (uint32_t c = 0; c < 4; ++c) read |= (dst->readMask >> c & 1) << 8 * c;
          if (others & read) Previous(inst, dst)->swizzle = SwizzleSelect(kIdentitySwizzle, others & read);
        }
      }
  }
  static IRInstOperand* Previous(IRInst* inst, VRegInfo* reg) {
    inst->flags |= IrFlagPrevValue;
    inst->operand(++inst->srcCount) = IRInstOperand();
    inst->SetOperandReg(inst->srcCount, reg);
    return inst->GetOperand(inst->srcCount);
  }

  // ---- Phis

  void FindGlobalRegisters() {
    const uint32_t count = cfg_->vregs->all().size();
    isGlobal_.Resize(count);
    Vector<uint32_t> written(arena_);                // the last block that wrote it, as id + 1
    written.Resize(count);
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        for (int32_t i = 1; i <= inst->srcCount; ++i)
          if (const VRegInfo* reg = inst->GetOperand(i)->reg)
            if (written[reg->serial] != block->id + 1) isGlobal_[reg->serial] = 1;
        if (inst->WritesDst() && inst->dst().reg) written[inst->dst().reg->serial] = block->id + 1;
      }
  }

  void PlacePhis() {
    Vector<uint32_t> hasPhi(arena_), isQueued(arena_);   // the register that the block was last looked at for, as serial + 1
    hasPhi.Resize(cfg_->nextBlockId);
    isQueued.Resize(cfg_->nextBlockId);
    Vector<Block*> queue(arena_);
    phis_.Resize(cfg_->nextBlockId);
    for (VRegInfo* reg : cfg_->vregs->all()) {
      if (!isGlobal_[reg->serial]) continue;
      const uint32_t stamp = reg->serial + 1;
      auto enqueue = [&](Block* block) {
        if (isQueued[block->id] == stamp) return;
        isQueued[block->id] = stamp;
        queue.PushBack(block);
      };
      for (const IRInst* def : reg->defs)
        if (def->IsValid()) enqueue(def->block);
      while (!queue.empty())
        for (Block* join : queue.PopBack()->domFrontier) {
          if (hasPhi[join->id] == stamp) continue;
          hasPhi[join->id] = stamp;
          AddPhi(join, reg);
          enqueue(join);
        }
    }
  }

  void AddPhi(Block* block, VRegInfo* reg) {
    IRInst* phi = cfg_->NewInst(IrPhi);
    phi->SetOperandReg(0, reg);
    if (reg->IsTempValue()) {
      uint32_t mask = kWriteNone;
      for (uint32_t c = 0; c < 4; ++c)
        if (reg->readMask >> c & 1) mask = WithChannel(mask, c, 'w');
      phi->SetDstMask(mask);
    }
    phi->srcCount = block->preds.size();
    phi->operand(phi->srcCount);
    phi->line = -2;
    Vector<Phi>*& phis = phis_[block->id];
    if (!phis) phis = new (arena_) Vector<Phi>(arena_);
    if (phis->empty()) block->Prepend(phi);
    else block->InsertAfter(phis->back().inst, phi);
    phis->PushBack({phi, reg});
  }

  // ---- Values

  void SetCurrent(VRegInfo* reg, IRInst* value) {
    log_.PushBack({reg->serial, current_[reg->serial]});
    current_[reg->serial] = value;
  }

  // What a register holds before anything wrote it.
  IRInst* GetCurrent(VRegInfo* reg) {
    if (IRInst* value = current_[reg->serial]) return value;
    if (reg->IsTempValue()) {
      if (!undefined_) undefined_ = Declare(IrUndefined, regtype::R, 0);
      return undefined_;
    }
    // Not logged: it holds in the whole program.
    return current_[reg->serial] = Declare(reg->kind == VRegKind::Resource ? IrLoadTemp : IrMemInit, reg->regType, reg->regNum);
  }
  IRInst* Declare(uint32_t opcode, uint32_t type, int32_t number) {
    IRInst* inst = cfg_->NewInst(opcode);
    inst->SetOperandRegNumType(0, number, type);
    if (opcode == IrUndefined) inst->dst().regNum = inst->id;
    cfg_->entryBlock->AddEntryInst(inst);
    return inst;
  }

  void WalkDominatorTree() {
    struct Visit {
      Block* block;
      uint32_t child, mark;
    };
    Vector<Visit> stack(arena_);
    auto enter = [&](Block* block) {
      stack.PushBack({block, 0, log_.size()});
      Number(block);
    };
    enter(cfg_->entryBlock);
    while (!stack.empty()) {
      Visit& visit = stack.back();
      if (visit.child < visit.block->domChildren.size()) {
        enter(visit.block->domChildren[visit.child++]);
        continue;
      }
      while (log_.size() > visit.mark) {
        const Change change = log_.PopBack();
        current_[change.reg] = change.previous;
      }
      stack.PopBack();
    }
  }
  void Number(Block* block) {
    for (IRInst* inst : block->insts) {
      VRegInfo* dst = inst->WritesDst() ? inst->dst().reg : nullptr;
      if (inst->opcode() != IrPhi)
        for (int32_t i = 1; i <= inst->srcCount; ++i) {
          IRInstOperand& source = inst->operand(i);
          if (!source.reg) continue;
          source.parm = GetCurrent(source.reg);
          source.reg = nullptr;
          source.regNum = -1;
          source.regType = kUnsetRegType;
        }
      if (!dst) continue;
      SetCurrent(dst, inst);
      inst->dst().reg = nullptr;
      if (dst->IsTempValue()) inst->SetOperandRegNumType(0, inst->id, regtype::R);
      else inst->flags |= IrFlagFixedReg;
    }
    for (Block* succ : block->succs)
      if (const Vector<Phi>* phis = phis_[succ->id])
        for (const Phi& phi : *phis) phi.inst->SetParm(succ->GetPredIndex(block) + 1, GetCurrent(phi.reg));
  }

  void RemoveUnreadPhis() {
    Vector<uint8_t> isRead(arena_);
    isRead.Resize(cfg_->compiler->nextInstId);
    Vector<IRInst*> queue(arena_);
    auto read = [&](const IRInst* inst) {
      for (int32_t i = 1; i <= inst->srcCount; ++i)
        if (IRInst* definition = inst->GetParm(i); definition && definition->opcode() == IrPhi && !isRead[definition->id]) {
          isRead[definition->id] = 1;
          queue.PushBack(definition);
        }
    };
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (inst->opcode() != IrPhi) read(inst);
    while (!queue.empty()) read(queue.PopBack());
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        if (inst->opcode() != IrPhi) break;
        if (!isRead[inst->id]) inst->Remove();
      }
  }

  IRCFG* cfg_;
  Arena* arena_;
  Vector<uint8_t> isGlobal_;         // by register: read in a block that hasn't written it
  Vector<IRInst*> current_;          // by register: its value on the walk's way
  Vector<Change> log_;
  Vector<Vector<Phi>*> phis_;        // by block
  IRInst* undefined_ = nullptr;
};

}  // namespace

void LinkValues(Compiler* compiler) {
  compiler->oldIr->BuildDominators();
  ValueBuilder(compiler->oldIr).Run();
}

}  // namespace sc
