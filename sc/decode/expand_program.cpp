#include "sc/decode/expansion.h"
#include "sc/core/switch_list.h"

namespace sc {

using namespace il;

ExpansionInfo::ExpansionInfo(ILFunctionState* state, Compiler* owner)
    : compiler(owner), cfg(owner->oldIr), decoder(state), inst(state->inst), preInsts(cfg->arena), postInsts(cfg->arena),
      prevBlock(cfg->entryBlock), batch_(cfg->arena), ringStores_(cfg->arena), functions_(cfg->arena, 16),
      loopStack_(cfg->arena), ifStack_(cfg->arena), switchStack_(cfg->arena),
      waveSize_(owner->description()->waveSize), ldsDecls_(cfg->arena), gdsDecls_(cfg->arena) {
  cfg->allowsRefactoring = compiler->IsSwitchOn(Switch::Refactoring);
  OpenBodyBlock();
}

void ExpandILProgram(ILFunctionState* decoder, Compiler* compiler) {
  compiler->BeginConstantLists();
  ExpansionInfo info(decoder, compiler);
  info.ScanPixelProgram();
  if (compiler->stage() == SCStagePS && compiler->limits->SupportsPops() && compiler->IsSwitchOn(Switch::OrderedPixels))
    decoder->FindOrderedSection();
  info.ScanGeometryProgram();
  info.cfg->hull.passesPoints = info.PassesPoints();
  info.OpenBatch();
  info.SkipMarkedPatch();
  while (decoder->NextInstruction()) {
    info.cfg->curLine = decoder->line;
    info.cfg->curColumn = decoder->position;
    info.ExpandInstruction();
  }
  if (info.choosesConstants_)                        // the driver puts them where the program reads
    for (VRegInfo* reg : info.cfg->vregs->all())
      if (reg->regType == regtype::C) reg->GetFirstDef()->flags |= IrFlagKeep;
  info.cfg->curLine = decoder->line + 1;
  info.cfg->curColumn = 4;
}

void ExpansionInfo::ExpandInstruction() {
  if (inst.opcode == IL_precise) {                   // says something about the next instruction
    preciseMask = inst.token >> 16 & 15;
    return;
  }
  if (inst.opcode == IL_ps_ordered_begin || inst.opcode == IL_ps_ordered_end) {
    if (compiler->stage() != SCStagePS || !compiler->limits->SupportsPops())
      compiler->FatalError(SCFatalUnsupportedInst);
  }
  // Nothing would be called.
  if ((inst.opcode == IL_transform_vertex || inst.opcode == IL_transform_vertices) &&
      (!compiler->limits->HasTransformStage() || !compiler->IsSwitchOn(Switch::BatchOfVertices)))
    compiler->FatalError(SCFatalProgram);
  ExpandPlainInstruction();
}

void ExpansionInfo::ExpandPlainInstruction() {
  if (inst.opcode == IL_ps_ordered_begin || inst.opcode == IL_ps_ordered_end) return;
  if (inst.opcode == kBeginTurn) return OpenOrderedSection();
  if (inst.opcode == kEndTurn) return CloseOrderedSection();
  if (ExpandGeometryDeclaration() || ExpandHullDeclaration() || ExpandDeclaration() || ExpandStageDeclaration()) return;
  const bool forLivePixels = OpenForLivePixels();
  if (!ExpandUavCounter() && !ExpandAluInstruction() && !ExpandSteps() && !ExpandControlFlow() && !ExpandUavAccess() &&
      !ExpandImageAccess() && !ExpandInterpolation() && !ExpandEmit() && !ExpandPhase() && !ExpandFunctionLevelInst())
    compiler->Unsupported(GetOpcodeRow(inst.opcode).name.data());
  if (forLivePixels) CloseIf();
  preciseMask = 0;
}

}  // namespace sc
