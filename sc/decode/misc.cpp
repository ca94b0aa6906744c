// What is neither arithmetic nor memory nor control flow.
#include "sc/core/switch_list.h"
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

bool ExpansionInfo::ExpandFunctionLevelInst() {
  const uint32_t token = inst.token;
  switch (inst.opcode) {
    case IL_noise: compiler->FatalError(SCFatalProgram);
    case IL_fence: {
      // The threads of one wave are always at the same place. A group of unknown size may be larger; vertices and
      // pixels have none.
      const bool hasGroup = compiler->stage() == SCStageCS || compiler->stage() == SCStageHS;
      const bool oneWave = cfg->threadsPerGroup && cfg->threadsPerGroup <= waveSize_;
      const bool threads = token >> 16 & 1;
      OpenFence((threads && hasGroup && !oneWave ? FenceBarrier : 0) | (token >> 17 & 1 ? FenceLds : 0) |
                (token >> 22 & 1 ? FenceGds : 0) | (token >> 18 & 13 ? FenceMemory : 0) |
                (token >> 24 & 1 ? FenceGroup : 0));
      return true;
    }
    case IL_sleep: case IL_debugtrap:
      return EmitAlone(BuildInst(inst.opcode == IL_sleep ? IrSleep : IrTrap, nullptr, 0, {IRSource::Int(inst.data[0])})), true;
    case IL_wakeup: return EmitAlone(cfg->NewInst(IrWakeup)), true;
    case IL_uav_arena_load:
    case IL_uav_arena_store:
    case IL_scatter: return true;  // of other chips
    case IL_resinfo: return ExpandResourceInfo();
    case IL_bufinfo: return ExpandBufferInfo(), true;
    case IL_sampleinfo: return ExpandSampleInfo(), true;
    case IL_samplepos: return ExpandSamplePosition(), true;
    case IL_load_descriptor:
    case IL_set_descriptor: return ExpandDescriptor();
    case IL_sample_return_code:
      PrepareILDestination(inst.dst[0], IrMovFloat);
      WriteResult(IRSource(GetILRegister(regtype::SAMPLE_RETURN_CODE, 0), kSwizzleX));
      return FlushQueuedInsts(true), true;
    case IL_ordered_count: {
      PrepareILDestination(inst.dst[0], 0);
      VRegInfo *value = CopySource(0), *wave = CopySource(1), *found = NewTemp();
      IRInst* count =
          BuildInst(IrGdsOrderedCount, found, kWriteX, {IRSource(value, kSwizzleX), IRSource(wave, kSwizzleX)});
      count->counterPlace() = token >> 16 & 255;
      count->turnEnd() = token >> 24 & 3;  // 1 release, 2 done
      count->atomicKind() = token >> 26 & 3;
      EmitInst(count);
      Emit(IrProjection, GetILRegister(regtype::GDS, 0), kWriteAll, {IRSource(found, kSwizzleX)});
      WriteResult(IRSource(found, kSwizzleX));
      return FlushQueuedInsts(true), true;
    }
    case IL_transform_vertex: case IL_transform_vertices: return ExpandTransform(), true;
    case IL_srv_raw_load: case IL_srv_struct_load: return ExpandSrvLoad();
    case IL_mov_lit: {
      const ILOperand& operand = inst.dst[0];
      if (operand.rounding() || operand.denormals() || operand.overflow()) compiler->FatalError(SCFatalProgram);
      uint32_t values[4] = {};
      for (uint32_t c = 0; c < inst.words.data && c < 4; ++c) values[c] = inst.data[c];
      PrepareILDestination(inst.dst[0], IrMovFloat);
      WriteResult(IRSource::Literal(IRLiteral::Integer, values[0], values[1], values[2], values[3]));
      return FlushQueuedInsts(true), true;
    }
  }
  return false;
}

// "_ieee" asks for exact results; the client or the program may waive them.
bool ExpansionInfo::UsesIEEEForms() const {
  return !compiler->IsSwitchOn(Switch::NonIeee) &&
         !(compiler->IsSwitchOn(Switch::SimplifyByFlag) && cfg->allowsRefactoring);
}

}  // namespace sc
