// Drops channels that nobody reads, and instructions that have none left.
//
//     %4 = IrMulLowInt %1, %2          %4.x = IrMulLowInt %1.x___, %2.x___
//     %5.x = IrAddInt %4.x, 1    ──▶   %5.x = IrAddInt %4.x, 1
//     %6.y = IrMovFloat %1, prev %5    (gone)
//     UAV0 = IrUavStore %6.x___, …     UAV0 = IrUavStore %5.x___, …
//
// IL computes whole registers where a program wants one channel. What is read is found from the instructions that must
// stay, backwards; it flows on to the previous value of a partial write.
#include "sc/core/opcode_table.h"
#include "sc/oldir/images.h"
#include "sc/oldir/passes.h"

namespace sc {
namespace {

class Liveness {
 public:
  explicit Liveness(IRCFG* cfg) : cfg_(cfg), live_(cfg->compiler->passArena()), queue_(cfg->compiler->passArena()) {}

  void Run() {
    live_.Resize(cfg_->compiler->nextInstId);
    WalkBack();
    while (!queue_.empty()) Visit(queue_.PopBack());
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (live_[inst->id] & kMarked) ReadPast(inst), Narrow(inst);
        else inst->Remove();
    if (!cfg_->tempIndexSizes.empty()) DropArrays();
  }

 private:
  // In the flags of a result:
  static constexpr uint32_t kMarked = 2;   // the instruction is needed, whatever is read of it
  static constexpr uint32_t kPassed = 4;   // the way from the end has passed it

  // From the program's end, and from a function's where it is called last, readers come before what they read. Only
  // loops and further calls need a second look.
  void WalkBack() {
    const bool isFinal = cfg_->loops.empty() && cfg_->subroutines.empty();
    Vector<uint8_t> isEntered(cfg_->compiler->passArena());   // functions, by number of their first block
    Vector<Block*> callers(cfg_->compiler->passArena());      // where the walk goes on above a function
    for (Block* block = cfg_->exitBlock; block;) {
      FetchAhead<-16>(block);
      for (IRInst* inst = block->GetLastInst(); inst; inst = PrevInList(inst)) {
        FetchAhead<-40>(inst);
        uint32_t& live = live_[inst->id];
        if (MustStay(inst)) live |= WrittenFlags(inst->GetDstMask()) | kMarked;
        if (live) Visit(inst);
        else if (isFinal) inst->Remove();
        live |= kPassed;
      }
      const CallBlock* call = block->As<CallBlock>();
      if (call && !isEntered.At(call->callee->id)) {
        isEntered[call->callee->id] = 1;
        callers.PushBack(PrevInList(block));
        block = call->callee->exit;
      } else {
        block = block->IsSubrEntry() ? callers.PopBack() : PrevInList(block);
      }
    }
  }

  // Whether it does more than to compute a value. Local and global data share are read by other threads.
  static bool MustStay(const IRInst* inst) {
    const OpcodeInfo* info = inst->opInfo;
    return !inst->WritesDst() || inst->flags & (IrFlagKeep | IrFlagRoot) || info->isLdsWrite() || info->isLdsReturnAtomic() ||
           (info->isGds() && !info->isGdsRead());
  }

  // Whether the operation works for each channel by itself, so that some may go.
  bool IsDivisible(const IRInst* inst) const {
    const OpcodeInfo* info = inst->opInfo;
    if (!inst->IsValueInst()) return false;
    const uint32_t opcode = inst->opcode();
    // Loads take no more than is read; a status lies behind all of the data.
    if (info->isUavLoad()) return !(inst->memFlags() & IrUavWideResult);
    if (info->isBufferFetch()) return !(inst->memFlags() & IrBufferStatus);
    if (info->isTexture()) return !(inst->imageOptions() & (ImageStatus | ImageWarns));
    // The chip gives the ids of threads and groups one by one.
    if (opcode == IrLoadTemp) return cfg_->compiler->stage() == SCStageCS && !(inst->resultFlags & IrResultUserData);
    if (opcode == IrPhi || opcode == IrCalleeDef || opcode == IrCbLoad || opcode == IrScratchLoad || info->isMove()) return true;
    return info->isAlu() && !info->isLds() && info->work() <= IrWork::Composed &&
           info->machineOpcode() != op::Absent;
  }

  void Read(IRInst* inst, uint32_t channels) {
    uint32_t& live = live_[inst->id];
    if (!(channels & ~live)) return;
    live |= channels | kMarked;
    if (live & kPassed) queue_.PushBack(inst);
  }

  uint32_t MaskOf(const IRInst* inst) const {
    return IsDivisible(inst) ? MaskSelect(inst->GetDstMask(), live_[inst->id] & kAllChannels) : inst->GetDstMask();
  }
  // Of the previous value, which channels somebody reads.
  uint32_t Kept(const IRInst* inst) const {
    if (!inst->IsValueInst()) return kAllChannels;
    return SelectWhereUnwritten(inst->GetDstMask(), live_[inst->id] & kAllChannels);
  }

  void Visit(const IRInst* inst) {
    const uint32_t mask = MaskOf(inst);
    const int32_t own = inst->srcCount - inst->HasPrevValueOperand();
    for (int32_t i = 1; i <= own; ++i)
      if (IRInst* definition = inst->GetParm(i))
        if (const uint32_t channels = Used(inst, i, mask)) Read(definition, channels);
    if (inst->HasPrevValueOperand())
      if (const uint32_t kept = Kept(inst)) Read(inst->GetParm(inst->srcCount), kept | kMarked);
  }
  // The channels that source i reads of its definition.
  static uint32_t Used(const IRInst* inst, uint32_t i, uint32_t mask) {
    const IRInst* definition = inst->GetParm(i);
    if (!definition->IsValueInst() && !definition->IsLiteralDefinition()) return kAllChannels;
    return SelectedChannelFlags(SwizzleSelect(inst->GetOperand(i)->swizzle, inst->GetSrcChannelUsage(i, mask)));
  }

  // A source whose channels come from further back names that definition at once.
  void ReadPast(IRInst* inst) {
    const uint32_t mask = MaskOf(inst);
    if (mask == kWriteNone) return;          // it goes
    for (int32_t i = 1; i <= inst->srcCount; ++i) {
      IRInst* definition = inst->GetParm(i);
      if (!definition) continue;
      const bool isPrevious = inst->HasPrevValueOperand() && i == inst->srcCount;
      const uint32_t used = isPrevious ? Kept(inst) : Used(inst, i, mask);
      while (definition->IsValueInst() && definition->HasPrevValueOperand() && !(used & WrittenFlags(MaskOf(definition))))
        definition = definition->GetParm(definition->srcCount);
      inst->SetParm(i, definition);
    }
  }

  void Narrow(IRInst* inst) {
    const uint32_t mask = MaskOf(inst);
    if (mask == kWriteNone) return inst->Remove();
    if (inst->HasPrevValueOperand() && inst->IsValueInst()) {
      if (const uint32_t kept = Kept(inst)) inst->SetSrcSwizzle(inst->srcCount, SwizzleSelect(kIdentitySwizzle, kept));
      else inst->RemoveSrcOperand(inst->srcCount);
    }
    if (!IsDivisible(inst) || mask == inst->GetDstMask()) return;
    for (int32_t i = 1, own = inst->srcCount - inst->HasPrevValueOperand(); i <= own; ++i)
      inst->SetSrcSwizzle(i, SwizzleSelect(inst->GetOperand(i)->swizzle, inst->GetSrcChannelUsage(i, mask)));
    inst->SetDstMask(mask);
  }

  // Private arrays that nobody accesses any more need no memory.
  void DropArrays() {
    Vector<uint8_t> isUsed(cfg_->compiler->passArena());
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        const IRInst* array = inst->opcode() == IrScratchStore ? inst : inst->opcode() == IrScratchLoad ? inst->GetParm(1) : nullptr;
        if (array && array->DstType() == regtype::SMB) isUsed.At(array->dst().regNum()) = 1;
      }
    for (uint32_t i = 0; i < cfg_->tempIndexSizes.size(); ++i)
      if (i >= isUsed.size() || !isUsed[i]) cfg_->tempIndexSizes[i] = 0;
  }

  IRCFG* cfg_;
  Vector<uint32_t> live_;            // by instruction: the channels that are read
  Vector<IRInst*> queue_;            // passed before all of it was known
};

}  // namespace

void DropUnread(Compiler* compiler) { Liveness(compiler->oldIr).Run(); }

}  // namespace sc
