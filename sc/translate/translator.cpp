/*
 * Turns a whole program from the old IR into the new graph, block by block and instruction by
 * instruction. TranslateOldIr builds an IRTranslator, whose constructor makes the graph, and calls
 * Run, which lays out the blocks, describes the program and then sends each valid old instruction
 * to a member function. A table built at compile time picks that function by opcode; where it has
 * no entry, the kind of instruction decides. These functions share the translator's members, above
 * all the current block and the noted results. What has to wait for all blocks, such as the
 * sources of loop phis, follows after the loop.
 */
#include "sc/translate/translator.h"

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/oldir/images.h"

namespace sc {

// ---- What each opcode becomes

namespace {

using Handler = void (IRTranslator::*)(IRInst*);
using T = IRTranslator;

// Both ends belong to the range, so a row for one opcode names it twice. A wider row also takes
// whatever opcodes are numbered between its ends.
struct Row {
  uint16_t first, last;      // opcodes
  Handler handler;
};
// All others: by the kind of opcode.
constexpr Row kRows[] = {
    {IrLoadConst, IrLoadConst, &T::RecordConstants},  // literals are read where they are used
    {IrLoadTemp, IrLoadTemp, &T::Input},
    {IrLoad, IrLoad, &T::VertexInput},
    {IrFetchVertex, IrFetchVertex, &T::FetchVertex},
    {IrInterpXY, IrInterpLoadP0, &T::Interpolate},
    {IrExportFloat, IrExportFloat, &T::Export},
    {IrUndefined, IrUndefined, &T::Ignore},
    {IrPhi, IrPhi, &T::Phi},
    {IrCalleeDef, IrCalleeDef, &T::Ignore},  // of a call: Call
    {IrProjection, IrProjection, &T::Projection},
    {IrMemInit, IrMemInit, &T::MemoryInit},
    {IrTransformVertices, IrTransformVertices, &T::TransformVertices},
    {IrWhileStart, IrWhileStart, &T::WhileStart},
    {IrCmp1D, IrCmp1D, &T::Ignore},  // of an if's header: Branch
    {IrCube, IrCube, &T::Cube},
    {IrDot4F16, IrDot2F16, &T::HalfDotProduct},
    {IrCndEFloat, IrCmpSelNE, &T::CompareSelect},
    {IrSetEFloat, IrSetNEFloat, &T::CompareToFloat},
    {IrMov64, IrMov64, &T::Move64},
    {IrReadFirstLane, IrReadFirstLane, &T::ReadFirstLane},
    {IrDsx, IrDsy, &T::OfQuad},
    {IrQsx, IrQreadlane, &T::OfQuad},
    {IrFlt16Dsx, IrFlt16Dsy, &T::OfQuad},
    {IrReadLane, IrReadLane, &T::ReadLane},
    {IrWriteLane, IrSetWV, &T::WaveRegister},
    {IrSPoison, IrSPoison, &T::ScalarMove},
    {IrLoadDwordAtAddr, IrLoadDwordAtAddr, &T::ScalarLoad},
    {IrWavesize, IrWavesize, &T::WaveSize},
    {IrBallot, IrBallot, &T::Ballot},
    {IrStreamId, IrStreamId, &T::StreamId},
    {IrMbcnt64, IrMbcnt64, &T::CountBelow},
    {IrCbLoad, IrCbLoad, &T::ConstantLoad},
    {IrGetResource, IrGetResourceEXT, &T::ImageSize},
    {IrLdBuffer, IrLdSrvStructBufferEKExt, &T::BufferRead},
    {IrScratchLoad, IrScratchLoad, &T::PrivateLoad},
    {IrScratchStore, IrScratchStore, &T::PrivateStore},
    {IrFence, IrFence, &T::Fence},
    {IrTimer, IrRealTimer, &T::Timer},
    {IrSleep, IrWakeup, &T::WaveControl},
    {IrCuId, IrCuId, &T::HardwareId},
    {IrWaveId, IrWaveId, &T::HardwareId},
    {IrSimdId, IrStateId, &T::HardwareId},
    {IrLaneId, IrLaneId, &T::HardwareId},
};

// Later entries win: a row of kRows replaces what the image lists have put at the same opcode.
struct HandlerTable {
  Handler handlers[kIrOpcodeCount] = {};
  constexpr HandlerTable() {
#define IL_IMAGE(name, flags, ...) \
    for (int opcode : std::initializer_list<int>{__VA_ARGS__}) handlers[opcode] = &T::ImageRead;
#include "sc/oldir/images.def"
#undef IL_IMAGE
    handlers[0] = nullptr;
    for (const Row& row : kRows)
      for (uint32_t opcode = row.first; opcode <= row.last; ++opcode) handlers[opcode] = row.handler;
  }
};
constexpr HandlerTable kTable;

// The table comes first, so a row can take an opcode away from its kind. ALU instructions that
// kill or export aren't arithmetic and need a row. Null makes Run report the opcode as
// unsupported.
Handler HandlerOf(const IRInst* inst) {
  const OpcodeInfo* info = inst->opInfo;
  if (Handler special = kTable.handlers[info->opcode]) return special;
  if (info->isUavLoad()) return &T::UavLoad;
  if (info->isUavStore()) return &T::UavStore;
  if (info->isLds() || info->isGds()) return &T::DataShare;
  if (info->isWaveReduce() || info->isWaveScan()) return &T::WaveOperation;
  if (info->isAlu() && !info->isKill() && !info->isExport()) return &T::Arithmetic;
  return nullptr;
}

// Runs while the constructor initializes cfg. That member is declared before interface, so graph,
// target objects and shader info exist when SCInterface is constructed.
SCCFG* MakeGraph(Compiler* compiler) {
  compiler->cfg = new (compiler->compileArena()) SCCFG(compiler);
  compiler->cfg->pipelineFlags |= SCCFG::Ssa;
  compiler->CreateTargetObjects();
  compiler->CreateShaderInfo();
  return compiler->cfg;
}

// In a few instructions in a row, peephole rules find hardly anything. Clients may have them left out there.
void LeaveOutRulesIfSmall(Compiler* compiler, const IRCFG* ir) {
  // A pixel program with 4 ALU instructions loses the peephole rules, one with 5 keeps them. Other
  // stages than these two get 0 and are left alone.
  const uint32_t enough = compiler->stage() == SCStagePS ? 5 : compiler->stage() == SCStageVS ? 20 : 0;
  if (!enough || !compiler->IsSwitchOn(Switch::NoPeepholeForSmall)) return;
  uint32_t aluInstCount = 0;
  for (const Block* block : ir->blocks) {
    // One branch or loop is enough to keep the rules, however few instructions there are.
    if (block->IsIfHeader() || block->IsLoopHeader()) return;
    for (const IRInst* inst : block->insts) aluInstCount += inst->IsValid() && inst->opInfo->isAlu();
  }
  if (aluInstCount < enough) compiler->switches.ClearSwitch(Switch::Peephole);
}

}  // namespace

IRTranslator::IRTranslator(Compiler* c)
    : compiler(c),
      ir(c->oldIr),
      cfg(MakeGraph(c)),
      interface(new (c->compileArena()) SCInterface(c)),
      results_(c->passArena()),
      blocks_(c->passArena()),
      regions_(c->passArena()),
      loopPhis_(c->passArena()),
      maskValues_(c->passArena(), 64),
      callSites_(c->passArena()),
      resultOf_(c->passArena(), 16),
      attributes_(c->passArena()),
      attributeOf_(c->passArena()),
      pairs_(c->passArena()),
      temporaries_(c->passArena()),
      written_(c->passArena()),
      writes_(c->passArena()),
      privateUavs_(c->passArena()) {
}

void IRTranslator::Run() {
  const bool hasVariables = ir->flags & IRCFG::Variables;
  // Temporaries count from 1, as 0 means "none" in an operand; hence one entry more.
  if (hasVariables) temporaries_.Resize(ir->tempCount + 1);
  MakeBlocks();
  if (!ir->subroutines.empty()) FindCalls();
  DescribeProgram();
  DefineScratch();
  DefineFlatThreadId();
  for (Block* old : ir->blocks) {
    Enter(old);
    if (const SubrEntryBlock* function = old->As<SubrEntryBlock>()) BeginFunction(function);
    if (CallBlock* call = old->As<CallBlock>()) Call(call);
    for (IRInst* inst : old->insts) {
      if (!inst->IsValid()) continue;
      const Handler handler = HandlerOf(inst);
      if (!handler) compiler->Unsupported(inst->opInfo->name());
      // Marks where the handler starts to append. Behind it, whatever came from Emit has no origin
      // yet and gets the old instruction's. In an empty block this is null and the walk ends at
      // the block's start.
      const SCInst* before = block->GetLastInst();
      (this->*handler)(inst);
      for (SCInst* made = block->GetLastInst(); made && made != before; made = block->insts.Prev(made))
        if (made->origin.il < 0) made->origin = {inst->column, inst->line};
      // Only after the handler: in r1 = r1 + 1 the source must still find the previous r1.
      if (hasVariables) NoteWrite(inst);
    }
    if (hasVariables) KeepWrites();
    if (IfHeader* header = old->As<IfHeader>()) Branch(header);
    if (const SubrExitBlock* exit = old->As<SubrExitBlock>()) EndFunction(exit);
  }
  // A loop phi reads values from blocks that are translated after it, so its sources can't be set
  // before all blocks are done.
  for (IRInst* phi : loopPhis_) FinishPhi(phi);
  DropFakeExits();
  if (compiler->stage() != SCStageCS) FinishStage();
  if (hasVariables) MakeValues();
  NumberLiveIns();
}

void TranslateOldIr(Compiler* compiler) {
  IRTranslator translator(compiler);
  translator.Run();
  LeaveOutRulesIfSmall(compiler, translator.ir);
}

}  // namespace sc
