// Memory that the threads of a group share (LDS) or all groups (GDS), and fences.
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

// IL numbers the regions of this memory; the hardware knows bytes from its start. Source 0 is the place in the region.
VRegInfo* ExpansionInfo::BuildSharedAddress(const Vector<Region>& regions, const IRSource& place, const IRSource* offset,
                                            bool mustBeDeclared) {
  uint32_t base = 0, stride = 1;
  bool declared = false;
  for (const Region& region : regions) {
    if (region.id == inst.control()) {
      stride = region.stride;
      declared = true;
      break;
    }
    base += region.size;
  }
  if (!declared && mustBeDeclared) compiler->FatalError(SCFatalUndeclaredLds, inst.control());

  VRegInfo* address = NewTemp();
  IRSource start = place[0];
  if (stride != 1) {
    Emit(IrMulLowInt, address, kWriteX, {place[0], IRSource::Int(stride)});
    Emit(IrAddInt, address, kWriteX, {offset ? (*offset)[0] : place[1], IRSource(address, kSwizzleX)});
    start = IRSource(address, kSwizzleX);
  }
  Emit(IrAddInt, address, kWriteX, {start, IRSource::Int(base)});
  return address;
}

// A fence takes each memory and gives it back: so later accesses stay behind it.
// A barrier stands in a block of its own.
void ExpansionInfo::OpenFence(uint32_t fences) {
  const bool barrier = fences & FenceBarrier;
  VRegInfo* token = GetILRegister(regtype::F_T, 0);
  IRInst* fence = BuildInst(IrFence, token, kWriteAll, {});
  fence->waits() = barrier;
  fence->isForGroup() = (fences & FenceGroup) != 0;
  if (preciseMask) fence->resultFlags |= IrResultPrecise;

  Vector<VRegInfo*> memories(cfg->arena);
  if (fences & FenceLds) memories.PushBack(GetILRegister(regtype::LDS, 0));
  if (fences & FenceGds) memories.PushBack(GetILRegister(regtype::GDS, 0));
  if (fences & FenceMemory) {
    memories.PushBack(GetILRegister(regtype::G, 0));
    for (uint32_t id = 0; id < std::max(1u, cfg->uavs.size()); ++id)
      if (!id || (cfg->uavs[id].kind && cfg->uavs[id].mode != 3))
        if (VRegInfo* uav = UavMemory(id); memories.back() != uav) memories.PushBack(uav);
  }
  for (VRegInfo* reg : memories) fence->AppendSrcOperand(reg);

  if (barrier) OpenBodyBlock();
  EmitInst(fence);
  for (VRegInfo* reg : memories) Emit(IrProjection, reg, kWriteAll, {IRSource(token)});
  if (barrier) OpenBodyBlock();
}

}  // namespace sc
