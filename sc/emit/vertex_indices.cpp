// Which vertex each lane has, where a group reads that itself: s[0:1] or user data tell where the client's indices lie,
// of 1, 2 or 4 bytes. Without any, vertices are numbered in a row. This stands in front of the client's code that
// fetches vertices, when nobody else has registers yet:
//
//     v5   where the group's indices begin     →     the lane's vertex
//     v9, v10, s[0:1] and VCC are free
#include "sc/core/build.h"
#include "sc/core/shader_info.h"
#include "sc/emit/merged_halves.h"
#include "sc/target/shader_interface.h"

namespace sc {

void ReadVertexIndices(Compiler* compiler) {
  if (compiler->stage() != SCStageVS || !compiler->shaderInfo->UsesMergedStage()) return;
  if (!compiler->description()->mergedEnable) return;
  SCBlock* entry = compiler->cfg->GetMainEntryBlock();
  SCInst* elements[3] = {};
  for (SCInst* inst : entry->insts)
    if (const SCInstInternalOp0* input = inst->opcode == op::INPUT_VALUE ? inst->As<SCInstInternalOp0>() : nullptr)
      if (input->markerKind >= IndexBufferBaseCode && input->markerKind <= IndexBufferLog2SizeCode)
        elements[input->markerKind - IndexBufferBaseCode] = inst;
  // A client's own layout may lack them.
  const bool isToldWhere = compiler->description()->word(3698);
  if ((isToldWhere && !elements[0]) || !elements[1] || !elements[2]) compiler->FatalError(SCFatalUserDataElement);
  for (SCInst* element : elements)
    if (element) element->TakeOut();

  InstList start(compiler->passArena());
  constexpr uint32_t kWave = 24 | 4 << 16, kCount = 6 << 16, kAll = 6;
  const Register vertex = {kind::Vgpr, 4, 5}, lane = {kind::Vgpr, 4, 9}, place = {kind::Vgpr, 4, 10},
                 temp = {kind::Vcc, 4, 0}, pair = {kind::Vcc, 8, 0}, exec = {kind::Exec, 8, 0}, scc = {kind::Scc, 4, 0};
  for (SCInst* element : elements)
    if (element) start.PushBack(element);
  SCInst* counts = start.Append(op::INPUT_REGISTER, Register{kind::Sgpr, 4, 3});
  SCInst* begin = start.Append(op::INPUT_REGISTER, vertex);
  if (!elements[0]) elements[0] = start.Append(op::INPUT_REGISTER, Register{kind::Sgpr, 8, 0});
  SCInst* own = start.Append(op::V_MBCNT_LO_B32, lane, -1, 0);
  own = start.Append(op::V_MBCNT_HI_B32, lane, -1, own);
  SCInst* wave = start.Append(op::S_BFE_U32, temp, counts, kWave);
  wave = start.Append(op::S_LSHL_B32, temp, wave, 6);
  own = start.Append(op::V_ADD_U32, lane, wave, own);
  SCInst* number = start.Append(op::V_ADD_U32, vertex, own, begin, Set(&SCInstVectorAlu::clamp, 1));

  // Lanes that have a vertex, if there are indices.
  SCInst* count = start.Append(op::S_BFE_U32, temp, counts, kCount);
  SCInst* some = start.Append(op::S_BFM_B64, exec, count, 0);
  SCInst* isAll = start.Append(op::S_BITCMP1_B32, scc, counts, kAll);
  SCInst* lanes = start.Append(op::S_CSELECT_B64, exec, ~uint64_t(0), some, isAll);
  SCInst* address = start.Append(op::S_AND_B64, pair, scc, elements[0], ~uint64_t(3));
  start.Append(op::S_CSELECT_B64, exec, lanes, 0, address->GetDst(1));

  // The dword that holds the index, then its part.
  SCInst* at = start.Append(op::V_ADD_U32, place, elements[1], number);
  at = start.Append(op::V_LSHLREV_B32, place, elements[2], at);
  SCInst* odd = start.Append(op::S_AND_B32, temp, Part(elements[0], 0, 4), 3);
  at = start.Append(op::V_ADD_U32, place, odd, at);
  SCInst* shift = start.Append(op::V_LSHLREV_B32, lane, 3, at);
  at = start.Append(op::V_AND_B32, place, -4, at);
  address = start.Append(op::S_AND_B64, Register{kind::Sgpr, 8, 0}, elements[0], ~uint64_t(3));
  SCInst* dword = start.Append(op::GLOBAL_LOAD_DWORD, place, address, at);
  dword = start.Append(op::V_LSHRREV_B32, place, shift, dword);
  SCInst* bits = start.Append(op::S_LSHL_B32, temp, 8, elements[2]);
  SCInst* mask = start.Append(op::S_BFM_B64, pair, bits, 0);
  start.Append(op::V_AND_B32, vertex, Part(mask, 0, 4), dword);
  start.Append(op::S_MOV_B64, exec, ~uint64_t(0));
  for (uint32_t i = start.size(); i--;) entry->Prepend(start[i]);
  compiler->shaderInfo->numVgprs = std::max(compiler->shaderInfo->numVgprs, 11u);
}

}  // namespace sc
