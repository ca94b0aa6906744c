// Kernels have vertices transformed by a vertex program, which is then a function. It takes a batch of so many at a
// time:
//
//     a kernel                                            the vertex program, for batches of two
//     transform_vertices_num(2) (r1, r2), (r3, r4, a)       left = 2
//                                                           loop
//                                                             break if left == 0
//                                                             v0 = left == 1 ? first vertex's v0 : second one's
//                                                             …
//                                                             result of vertex `left` = its position
//                                                             left = left - 1
//                                                           endloop
//                                                           return both results
//
// Only positions come back. What else vertex programs hand on isn't even computed.
#include "sc/decode/expansion.h"
#include "sc/target/hw_limits.h"

namespace sc {

using namespace il;

// ---- The vertex program

void ExpansionInfo::OpenBatch() {
  if (!compiler->limits->IsTransformStage()) return;
  const uint32_t count = std::max(compiler->description()->vertexBatchCount & 0xFFFF, 1u);
  if (count > kMostTransformed) compiler->FatalError(SCFatalRegisters);
  if (count == 1) return;
  for (uint32_t i = 0; i < count; ++i) batch_.results.PushBack(NewTemp());
  VRegInfo *left = NewTemp(), *isLeft = NewTemp();
  batch_.turn = NewTemp();
  Emit(IrMovFloat, left, kWriteX, {IRSource::Int(count)});
  OpenLoop();
  Emit(IrSetGTInt, isLeft, kWriteX, {IRSource(left, kSwizzleX), IRSource::Int(0)});
  OpenIf(IRSource(isLeft), true);
  ExpandBreak();
  CloseIf();
  Emit(IrMovFloat, batch_.turn, kWriteX, {IRSource(left, kSwizzleX)});
  Emit(IrSubInt, left, kWriteX, {IRSource(left, kSwizzleX), IRSource::Int(1)});
  batch_.start = curBlock;
  OpenBodyBlock();
}

// What each vertex needs anew before the program begins.
void ExpansionInfo::EmitAtStart(IRInst* made) { cfg->AppendInst(made, batch_.start ? batch_.start : cfg->entryBlock); }

// `value` := `own`, when it is the vertex's turn.
void ExpansionInfo::TakeInTurn(uint32_t vertex, VRegInfo* value, VRegInfo* own, Block* block) {
  VRegInfo* isOther = NewTemp();
  cfg->AppendInst(
      BuildInst(IrSetNEInt, isOther, kWriteX, {IRSource(batch_.turn, kSwizzleX), IRSource::Int(vertex + 1)}), block);
  cfg->AppendInst(
      BuildInst(IrCndEInt, value, kWriteAll, {IRSource(isOther, kSwizzleX), IRSource(own), IRSource(value)}), block);
}

void ExpansionInfo::CloseBatch() {
  if (!batch_.turn) return;
  LinkBlock(new (cfg->blockArena) InlineFuncEndBlock(compiler, 0));   // where the program's returns lead
  OpenBodyBlock();
  VRegInfo* position = Position();
  for (uint32_t i = 0; i < batch_.results.size(); ++i) TakeInTurn(i, batch_.results[i], position, curBlock);
  CloseLoop();
}

// ---- The kernel. An operand is the numbers of a vertex and its instance; the last one is the program's address.

void ExpansionInfo::ExpandTransform() {
  const uint32_t count = inst.words.dsts;
  if (!count || compiler->stage() != SCStageCS) compiler->FatalError(SCFatalProgram);
  VRegInfo* first = NewTemp();
  IRInst* call = cfg->NewInst(IrTransformVertices, first, kWriteAll);
  call->resultFlags |= IrResultWrites;
  call->srcCount = count + 1;
  for (uint32_t i = 0; i <= count; ++i) SetSource(call, 1 + i, IRSource(CopySource(i)));
  EmitAlone(call);
  for (uint32_t i = 0; i < count; ++i) {
    VRegInfo* result = first;
    if (i) {
      IRInst* other = BuildInst(IrProjection, result = NewTemp(), kWriteAll, {IRSource(first)});
      other->resultNumber() = i;
      EmitInst(other);
    }
    PrepareILDestination(inst.dst[i], IrMovFloat);
    IRInst* move = BuildInst(IrMovFloat, nullptr, kWriteAll, {IRSource(result)});
    ApplyIlDst(move, inst.dst[i]);
    EmitInst(move);
  }
  FlushQueuedInsts(true);
}

}  // namespace sc
