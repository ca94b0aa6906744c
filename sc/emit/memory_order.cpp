// Memory order. An access has an order (1 goes past the first-level cache, 2 before all later accesses, 3 behind all
// earlier ones, 4 both) and a scope (2 the work-group, 3 and 4 beyond it).
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/emit/waits.h"

namespace sc {
namespace {

// The values are compared with memoryOrder as numbers, and 0 stands for no order at all.
enum Order : uint32_t { Relaxed = 1, Acquire, Release, AcquireRelease };

// The new instruction lands directly behind the given one. To get two in a row, the second must be
// inserted after the first, not after the same instruction.
SCInst* InsertAfter(SCInst* inst, uint32_t opcode, uint32_t marks) {
  SCInst* added = SCInst::Create(inst->compiler(), opcode);
  added->emitMarks = marks;
  inst->block->InsertAfter(inst, added);
  return added;
}

// The default mark lets the access finish before the cache is invalidated; otherwise old data
// could be fetched again in between.
SCInst* InvalidateAfter(SCInst* inst, uint32_t marks = MarkWaitVector) {
  return InsertAfter(inst, op::BUFFER_WRITEBACK_INVALIDATE, marks);
}
// A fence has no code of its own; it carries the mark.
void WaitAfter(SCInst* inst, uint32_t mark) { InsertAfter(inst, op::FENCE, mark); }

// The operands tell which memories the fence is about, and the waits are gathered from them.
// Within the work-group only an acquire that names the local data share gets a mark. Beyond it, a
// release waits for vector memory whatever the operands are.
void OrderFence(SCInstHsaMem* fence) {
  uint32_t waits = 0;
  for (const SCSource& source : fence->srcs()) {
    if (!source.opnd) continue;
    if (source.opnd->kind == kind::LdsState) waits |= MarkWaitScalarAndLds;
    else if (source.opnd->IsSpecialRegKind()) waits |= MarkWaitVector;
  }
  if (fence->memoryScope == 2) {
    if (fence->memoryOrder == Acquire) fence->emitMarks |= waits & MarkWaitScalarAndLds;
  } else if (fence->memoryScope >= 3) {
    switch (fence->memoryOrder) {
      case Acquire: InvalidateAfter(fence, waits); break;
      case Release: fence->emitMarks |= MarkWaitVector; break;
      case AcquireRelease: InvalidateAfter(fence); break;
    }
  }
}

void OrderDataShare(SCInstHsaMem* inst, bool relaxedWaits) {
  if (inst->memoryScope != 3 || inst->IsStore()) return;
  uint32_t before = MarkWaitVector;
  // Only the wait ahead of an acquire is dropped; a plain release below keeps its own.
  if (relaxedWaits) before = 0;
  if (inst->IsLoad() && inst->memoryOrder == Acquire) {
    inst->emitMarks |= before;
    // The load must have returned before anything behind it runs, so the wait sits on a fence
    // after it.
    WaitAfter(inst, MarkWaitScalarAndLds);
  } else if (inst->IsAtomic()) {
    if (inst->memoryOrder == Release) inst->emitMarks |= MarkWaitVector;
    if (inst->memoryOrder == Acquire || inst->memoryOrder == AcquireRelease) {
      inst->emitMarks |= before;
      InvalidateAfter(inst, 0);
    }
  }
}

// Buffers, and accesses by address.
void OrderVectorMemory(SCInstHsaMem* inst, bool relaxedWaits) {
  SCInstMemBuf* buffer = inst->As<SCInstMemBuf>();
  // A reference, so that setting it changes the instruction itself. OrderMemory lets in only the
  // two classes tried here.
  uint8_t& glc = buffer ? buffer->glc : inst->As<SCInstFlatBase>()->glc;
  if (inst->memoryScope < 3) {
    if (buffer && inst->IsLoad() && inst->memoryScope == 2 && inst->memoryOrder == Acquire)
      inst->emitMarks |= MarkWaitScalarAndLds;
    return;
  }
  if (inst->IsLoad()) {
    // Going past the first-level cache makes the load see what others have written.
    if (inst->memoryOrder == Relaxed || inst->memoryOrder == Acquire) glc = true;
    if (inst->memoryOrder == Acquire) {
      if (!relaxedWaits) inst->emitMarks |= MarkWaitVector;
      InvalidateAfter(inst);
    }
    return;
  }
  if (!inst->IsStore() && !inst->IsAtomic()) return;
  if (inst->memoryOrder == Release) {
    inst->emitMarks |= MarkWaitVector;
    // With the switch on, a release is also waited for, not only what came before it.
    if (relaxedWaits) WaitAfter(inst, MarkWaitVector);
  }
  // Only atomics get further than this.
  if (inst->IsStore()) return;
  if (inst->memoryOrder == AcquireRelease) {
    // Both sides are ordered: earlier accesses finish first, and the atomic itself finishes before
    // the invalidation.
    inst->emitMarks |= MarkWaitVector;
    InvalidateAfter(inst);
  } else if (inst->memoryOrder == Acquire) {
    if (buffer) {
      inst->emitMarks |= MarkWaitVector | MarkWaitScalarAndLds;
      InvalidateAfter(inst);
    } else {
      if (!relaxedWaits) inst->emitMarks |= MarkWaitVector;
      // The fence goes behind the invalidation, so the order is atomic, invalidation, wait.
      WaitAfter(InvalidateAfter(inst), MarkWaitVector);
    }
  }
}

}  // namespace

// Works on one instruction: it adds marks to it and puts what else is needed right behind it.
// Without an order or a scope nothing changes.
void OrderMemory(SCInst* inst) {
  if (const SCInstScalarMemAtomic* atomic = inst->As<SCInstScalarMemAtomic>())
    if (atomic->memoryOrder >= Release && atomic->memoryScope == 3) inst->emitMarks |= MarkWaitVector;
  SCInstHsaMem* access = inst->As<SCInstHsaMem>();
  if (!access || !access->memoryOrder || !access->memoryScope) return;
  // The switch does more than its name says: it adds a wait behind releases and also drops some of
  // those ahead of acquires.
  const bool relaxedWaits = inst->compiler()->IsSwitchOn(Switch::WaitAfterRelease);
  if (inst->opcode == op::FENCE) OrderFence(access);
  else if (inst->IsDataShare()) OrderDataShare(access, relaxedWaits);
  else if (inst->IsBuffer() || inst->IsFlatBase()) OrderVectorMemory(access, relaxedWaits);
}

}  // namespace sc
