// From registers to values: afterwards each source names the instruction that defines what it reads.
//
//     R1.xy = …                %4.xy = …
//     if …                     if …
//       R1.x = 5                 %7.x = IrMov 5, prev %4        the other channels come along
//     endif                    endif
//                                %9 = IrPhi %7, %4
//     R2 = IrMov R1.xyyy       %8 = IrMov %9.xyyy
//
// Memories are registers, too: a store makes a new state of its whole memory from the previous one, a load reads one.
// So the order of accesses is among the values, and no step can lose it.
//
// Phis stand only where a register has different values on the ways to a block, and only for registers that some block
// reads before it writes them. The way there is the usual one: dominance frontiers of the definitions, then a walk of
// the dominator tree with each register's current value.
//
// IL's registers belong to the whole program. A function that stays one gets those that it shares with others, itself
// or by what it calls, as phis at its entry, with a source for each call.
// Those that it writes come back behind each call:
//
//     call f                 %5 = IrCalleeDef %12            %12: what R1 is at the end of f
//     R2 = IrMov R1          %6 = IrMov %5
//   func f
//     R1 = IrAdd R1, 1       %11 = IrPhi %4, …               one source a call
//                            %12 = IrAdd %11, 1
#include "sc/core/retry.h"
#include "sc/core/switch_list.h"
#include "sc/oldir/passes.h"
#include "sc/oldir/shared_registers.h"

namespace sc {
namespace {

class ValueBuilder {
 public:
  explicit ValueBuilder(IRCFG* cfg)
      : cfg_(cfg), arena_(cfg->compiler->passArena()), functions_(arena_), functionAt_(arena_), siteOf_(arena_),
        writes_(arena_), lastWrite_(arena_), isGlobal_(arena_), current_(arena_), log_(arena_), phis_(arena_),
        isRead_(arena_), readPhis_(arena_) {}

  void Run() {
    if (hasVariables_) cfg_->flags |= IRCFG::Variables;
    else DefineUnwritten();
    phis_.Resize(cfg_->nextBlockId);
    if (cfg_->subroutines.empty()) {
      CompleteSources();
    } else {
      const Vector<Vector<SharedRegister>*> shared = FindSharedRegisters(cfg_, undefined_);
      CompleteSources();
      LinkCalls(shared);
    }
    PlacePhis();
    current_.Resize(cfg_->vregs->all().size());
    WalkDominatorTree(cfg_->entryBlock);
    for (Function* f : functions_) {
      WalkDominatorTree(f->entry);
      for (Shared& shared : f->shared) {
        if (IsVariable(shared.reg)) continue;
        for (IRInst* result : *shared.results) result->SetParm(1, shared.last ? shared.last : shared.phi);
      }
    }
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

  // On the direct route, machine-level code makes values of the temporaries: see sc/translate/variables.cpp.
  bool IsVariable(const VRegInfo* reg) const { return hasVariables_ && reg->IsTempValue(); }
  static void NameVariable(IRInst* inst, uint32_t i, const VRegInfo* reg) {
    inst->SetOperandRegNumType(i, reg->tempNum, regtype::R);
  }

  // ---- Sources that the instructions leave unsaid

  static bool Reads(const IRInst* inst, const VRegInfo* reg) {
    for (int32_t i = 1; i <= inst->srcCount; ++i)
      if (inst->GetOperand(i)->reg() == reg) return true;
    return false;
  }

  // … and which registers some block reads before it writes them, unless their only definition dominates it closely: it
  // then holds what that one gives.
  void CompleteSources() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        VRegInfo* dst = inst->WritesDst() ? inst->dst().reg() : nullptr;
        if (dst) AddPreviousValue(inst, dst);
        for (int32_t i = 1; i <= inst->srcCount; ++i)
          if (const VRegInfo* reg = inst->GetOperand(i)->reg(); reg && !IsVariable(reg))
            if (!Writes(block, reg) && !HasOneSource(reg, block)) isGlobal_.At(reg->serial) = 1;
        if (dst && !IsVariable(dst) && !Writes(block, dst)) AddWrite(block, dst);
      }
    isGlobal_.Resize(cfg_->vregs->all().size());
    lastWrite_.Resize(cfg_->vregs->all().size());
  }

  // Whether the block that was last walked has written the register.
  bool Writes(const Block* block, const VRegInfo* reg) {
    const uint32_t last = lastWrite_.At(reg->serial);
    return last && writes_[last - 1].block == block;
  }
  void AddWrite(Block* block, const VRegInfo* reg) {
    writes_.PushBack({block, lastWrite_.At(reg->serial)});
    lastWrite_[reg->serial] = writes_.size();
  }

  static bool HasOneSource(const VRegInfo* reg, const Block* block) {
    constexpr uint32_t kFar = 4;
    if (reg->defs.size() != 1) return false;
    for (uint32_t steps = 0; block && steps < kFar; ++steps, block = block->idom)
      if (block->idom == reg->defs[0]->block) return true;
    return false;
  }

  void AddPreviousValue(IRInst* inst, VRegInfo* dst) {
    const OpcodeInfo* info = inst->opInfo;
    if (dst->IsState()) {
      if (inst->srcCount && !info->isMemInit() && !Reads(inst, dst)) Previous(inst, dst);
      return;
    }
    if (info->isLds() || info->isGds()) {
      VRegInfo* memory = cfg_->vregs->FindOrCreate(info->isLds() ? regtype::LDS : regtype::GDS, 0);
      if (!Reads(inst, memory)) inst->AppendSrcOperand(memory);
    }
    if (!hasVariables_ && dst->IsTempValue() && inst->WritesPartially() && !inst->HasPrevValueOperand()) {
      const uint32_t others = SelectWhereUnwritten(inst->GetDstMask(), kAllChannels);
      uint32_t read = 0;
      for (uint32_t c = 0; c < 4; ++c) read |= (dst->readMask >> c & 1) << 8 * c;
      if (others & read) Previous(inst, dst)->swizzle = SwizzleSelect(kIdentitySwizzle, others & read);
    }
  }
  static IRInstOperand* Previous(IRInst* inst, VRegInfo* reg) {
    inst->flags |= IrFlagPrevValue;
    inst->operand(++inst->srcCount) = IRInstOperand();
    inst->SetOperandReg(inst->srcCount, reg);
    return inst->GetOperand(inst->srcCount);
  }

  // ---- Calls

  // A register that a function has in common with others.
  struct Shared {
    VRegInfo* reg;
    bool isWritten;
    IRInst *phi, *last;              // its values at the function's start and end
    Vector<IRInst*>* results;        // by call
  };
  struct Function {
    SubrEntryBlock* entry;
    Vector<Shared> shared;
  };

  void LinkCalls(const Vector<Vector<SharedRegister>*>& shared) {
    functionAt_.Resize(cfg_->nextBlockId);
    siteOf_.Resize(cfg_->nextBlockId);
    for (SubrEntryBlock* entry : cfg_->subroutines) {
      if (entry->removed) continue;
      Function* f = functionAt_[entry->id] = new (arena_) Function{entry, Vector<Shared>(arena_)};
      functions_.PushBack(f);
      if (shared[entry->id])
        for (const SharedRegister& has : *shared[entry->id])
          f->shared.PushBack({has.reg, has.isWritten, nullptr, nullptr, new (arena_) Vector<IRInst*>(arena_)});
      for (uint32_t i = 0; i < entry->callSites.size(); ++i) siteOf_[entry->callSites[i]->id] = i;
    }
    for (Function* f : functions_)
      for (Shared& shared : f->shared) {
        isGlobal_[shared.reg->serial] = !IsVariable(shared.reg);
        shared.phi = AddPhi(f->entry, shared.reg);
        AddWrite(f->entry, shared.reg);
        for (CallBlock* call : f->entry->callSites) {
          if (!shared.isWritten) break;
          IRInst* result = cfg_->NewInst(IrCalleeDef);
          result->SetOperandReg(0, shared.reg);
          result->SetDstMask(shared.phi->GetDstMask());
          result->srcCount = 1;
          result->operand(1);
          if (IsVariable(shared.reg)) NameVariable(result, 1, shared.reg), result->parameter() = shared.phi->id;
          result->line = -2;
          call->Append(result);
          AddWrite(call, shared.reg);
          shared.results->PushBack(result);
        }
      }
  }

  // ---- Phis

  void PlacePhis() {
    Vector<uint32_t> hasPhi(arena_), isQueued(arena_);   // the register that the block was last looked at for, as serial + 1
    hasPhi.Resize(cfg_->nextBlockId);
    isQueued.Resize(cfg_->nextBlockId);
    Vector<Block*> queue(arena_);
    for (uint32_t serial = 0; serial < isGlobal_.size(); ++serial) {
      if (!isGlobal_[serial]) continue;
      VRegInfo* reg = cfg_->vregs->all()[serial];
      const uint32_t stamp = serial + 1;
      auto enqueue = [&](Block* block) {
        if (isQueued[block->id] == stamp) return;
        isQueued[block->id] = stamp;
        queue.PushBack(block);
      };
      for (uint32_t i = lastWrite_[reg->serial]; i; i = writes_[i - 1].previous) enqueue(writes_[i - 1].block);
      for (uint32_t i = 0; i < queue.size(); ++i)
        for (Block* join : queue[i]->domFrontier) {
          if (hasPhi[join->id] == stamp) continue;
          hasPhi[join->id] = stamp;
          AddPhi(join, reg);
          enqueue(join);
        }
      queue.Clear();
    }
  }

  IRInst* AddPhi(Block* block, VRegInfo* reg) {
    IRInst* phi = cfg_->NewInst(IrPhi);
    phi->SetOperandReg(0, reg);
    if (reg->IsTempValue()) {
      uint32_t mask = kWriteNone;
      for (uint32_t c = 0; c < 4; ++c)
        if (reg->readMask >> c & 1) mask = WithChannel(mask, c, 'w');
      phi->SetDstMask(mask);
    }
    const uint32_t sources = block->IsSubrEntry() ? block->As<SubrEntryBlock>()->callSites.size() : block->preds.size();
    phi->operand(sources);
    phi->srcCount = sources;
    phi->line = -2;
    Vector<Phi>*& phis = phis_[block->id];
    if (!phis) phis = new (arena_) Vector<Phi>(arena_);
    if (phis->empty()) block->Prepend(phi);
    else block->InsertAfter(phis->back().inst, phi);
    phis->PushBack({phi, reg});
    return phi;
  }

  // ---- Values

  // What a register holds that the program reads first, where that is known.
  void DefineUnwritten() {
    uint32_t mask = kWriteNone;
    IRLiteral values[4];
    for (uint32_t c = 0; c < 4; ++c) {
      values[c] = {IRLiteral::Float, cfg_->unwritten[c] == 2 ? 0x3F800000u : 0};
      if (cfg_->unwritten[c] || cfg_->compiler->IsSwitchOn(Switch::UndefinedIsZero)) mask = WithChannel(mask, c, 'w');
    }
    if (mask == kWriteNone) return;
    undefined_ = cfg_->NewInst(IrMovFloat, cfg_->NewTemp(), mask);
    undefined_->SetSrcConstant(1, values);
    cfg_->AppendInst(undefined_, cfg_->entryBlock);
  }

  void SetCurrent(VRegInfo* reg, IRInst* value) {
    log_.PushBack({reg->serial, current_[reg->serial]});
    current_[reg->serial] = value;
  }

  static IRInst* LiteralOf(const VRegInfo* reg) {   // null: it is none
    IRInst* first = reg->GetFirstDef();
    return first && first->IsLiteralDefinition() ? first : nullptr;
  }

  // What a register holds before anything wrote it.
  IRInst* GetCurrent(VRegInfo* reg) {
    if (IRInst* value = current_[reg->serial]) return value;
    if (IRInst* literal = LiteralOf(reg)) return literal;
    if (reg->IsTempValue()) {
      if (!undefined_) undefined_ = Declare(IrUndefined, regtype::R, 0);
      return undefined_;
    }
    // Not logged: it holds in the whole program.
    return current_[reg->serial] = Declare(reg->kind == VRegKind::Resource ? IrLoadTemp : IrMemInit, reg->regType, reg->regNum);
  }
  IRInst* Declare(uint32_t opcode, uint32_t type, int32_t number) {
    IRInst* inst = cfg_->NewInst(opcode);
    inst->SetOperandRegNumType(0, opcode == IrUndefined ? inst->id : number, type);
    cfg_->entryBlock->AddEntryInst(inst);
    return inst;
  }

  void WalkDominatorTree(Block* root) {
    struct Visit {
      Block* block;
      uint32_t child, mark;
    };
    Vector<Visit> stack(arena_);
    auto enter = [&](Block* block) {
      ReadAhead(block);
      stack.PushBack({block, 0, log_.size()});
      Number(block);
    };
    enter(root);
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
    if (CallBlock* call = block->As<CallBlock>())
      if (const Vector<Phi>* parameters = phis_[call->callee->id])
        for (const Phi& phi : *parameters) {
          const uint32_t i = siteOf_[call->id] + 1;
          if (IsVariable(phi.reg)) NameVariable(phi.inst, i, phi.reg);
          else phi.inst->SetParm(i, GetCurrent(phi.reg));
        }
    for (IRInst* inst : block->insts) {
      VRegInfo* dst = inst->WritesDst() ? inst->dst().reg() : nullptr;
      if (inst->opcode() != IrPhi)
        for (int32_t i = 1; i <= inst->srcCount; ++i) {
          IRInstOperand& source = inst->operand(i);
          if (!source.reg()) continue;
          if (IsVariable(source.reg())) {
            NameVariable(inst, i, source.reg());
            continue;
          }
          source.SetParm(GetCurrent(source.reg()));
          MarkRead(source.parm());
        }
      if (!dst) continue;
      if (IsVariable(dst)) {
        NameVariable(inst, 0, dst);
        continue;
      }
      SetCurrent(dst, inst);
      if (dst->IsTempValue()) {
        inst->SetOperandRegNumType(0, inst->id, regtype::R);
      } else {
        inst->SetOperandRegNumType(0, dst->regNum, dst->regType);
        inst->flags |= IrFlagFixedReg;
      }
    }
    for (Block* succ : block->succs)
      if (const Vector<Phi>* phis = phis_[succ->id])
        for (const Phi& phi : *phis) phi.inst->SetParm(succ->GetPredIndex(block) + 1, GetCurrent(phi.reg));
    if (const SubrExitBlock* exit = block->As<SubrExitBlock>())
      for (Shared& shared : functionAt_[exit->entry->id]->shared)
        if (!IsVariable(shared.reg)) shared.last = GetCurrent(shared.reg);
  }

  // ---- Phis and results of calls that nobody reads. These only hand values on.

  static bool HandsOn(const IRInst* inst) { return inst->opcode() == IrPhi || inst->opcode() == IrCalleeDef; }

  void MarkRead(IRInst* definition) {
    if (!definition || !HandsOn(definition) || isRead_.At(definition->id)) return;
    isRead_[definition->id] = 1;
    readPhis_.PushBack(definition);
  }

  void RemoveUnreadPhis() {
    while (!readPhis_.empty()) {
      const IRInst* inst = readPhis_.PopBack();
      for (int32_t i = 1; i <= inst->srcCount; ++i) MarkRead(inst->GetParm(i));
    }
    auto removeUnread = [&](IRInst* inst, const VRegInfo* reg) {
      if (!isRead_.At(inst->id) && !IsVariable(reg)) inst->Remove();
    };
    for (const Vector<Phi>* phis : phis_)
      if (phis)
        for (const Phi& phi : *phis) removeUnread(phi.inst, phi.reg);
    for (const Function* f : functions_)
      for (const Shared& shared : f->shared)
        for (IRInst* result : *shared.results) removeUnread(result, shared.reg);
  }

  IRCFG* cfg_;
  const bool hasVariables_ = TakesDirectRoute(cfg_->compiler);
  Arena* arena_;
  Vector<Function*> functions_;
  Vector<Function*> functionAt_;     // by its entry's id
  Vector<uint32_t> siteOf_;          // by a calling block's id: its place among the calls of its callee
  struct Write {
    Block* block;
    uint32_t previous;               // of the same register: its place, from 1
  };
  Vector<Write> writes_;             // one for each register that a block writes
  Vector<uint32_t> lastWrite_;       // by register
  Vector<uint8_t> isGlobal_;         // by register: read in a block that hasn't written it
  Vector<IRInst*> current_;          // by register: its value on the walk's way
  Vector<Change> log_;
  Vector<Vector<Phi>*> phis_;        // by block
  Vector<uint8_t> isRead_;           // by instruction, of those that hand values on
  Vector<const IRInst*> readPhis_;   // whose own sources are still to be marked
  IRInst* undefined_ = nullptr;
};

// What a move copies lies where its source does: who reads the move reads that instead, and no move is left.
void NameMovedValues(IRCFG* cfg) {
  for (Block* block : cfg->blocks)
    for (IRInst* inst = block->insts.Last(); inst; inst = PrevInList(inst)) {
      if (inst->opcode() != IrMovFloat || inst->HasResultModifier() || inst->GetOperand(1)->flags) continue;
      for (uint32_t c = 0; c < 4; ++c) {
        const uint32_t from = ChannelOf(inst->GetOperand(1)->swizzle, c);
        const IRInst* made = from < 4 ? inst->GetParm(1) : nullptr;
        while (made && !made->WritesChannel(from))
          made = made->HasPrevValueOperand() ? made->GetParm(made->srcCount) : nullptr;
        if (made && made->block == block) cfg->dbgMap->CopyEntriesForPart(inst->id, made->id, c, from);
      }
    }
}

}  // namespace

void LinkValues(Compiler* compiler) {
  compiler->oldIr->BuildDominators();
  ValueBuilder(compiler->oldIr).Run();
  if (compiler->oldIr->dbgMap) NameMovedValues(compiler->oldIr);
}

}  // namespace sc
