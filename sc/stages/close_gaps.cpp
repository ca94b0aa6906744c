// Inputs and outputs that nobody reads any more leave gaps in their numbers. These are closed, and the client's record
// follows:
//
//     CloseGapsInRegisters    the vector registers into which vertices' data are fetched
//     CloseGapsInNumbers      parameters of a vertex program; attributes and fixed inputs of a pixel program
//
// A parameter that the program has never defined goes as well, unless outputs are also written to memory.
#include <algorithm>
#include <iterator>

#include "sc/core/cfg.h"
#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/stages/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

using Input = SCInstInternalOp0;

Input* AsInput(SCInst* inst, uint32_t markerKind) {
  Input* input = inst->opcode == op::INPUT_REGISTER ? inst->As<Input>() : nullptr;
  return input && input->markerKind == markerKind ? input : nullptr;
}

// Entries that are left move up; the others go.
template <class Keeps>
void Compact(InterfaceEntry* entries, uint32_t& count, Keeps keeps) {
  uint32_t left = 0;
  for (uint32_t i = 0; i < count; ++i)
    if (keeps(entries[i])) entries[left++] = entries[i];
  std::fill(entries + left, entries + count, InterfaceEntry());
  count = left;
}

bool IsUndefined(const SCInstExport* out) {
  bool isUndefined = false;
  for (uint32_t c = 0; c < 4; ++c) {
    const SCInst* value = out->channels[c] ? out->GetSrcDefInst(c) : nullptr;
    if (out->channels[c] && (!value || value->opcode != op::UNDEFINED)) return false;
    isUndefined |= out->channels[c];
  }
  return isUndefined;
}

void NumberParameters(SCCFG* cfg, SCShaderInfoVS* info) {
  constexpr uint32_t kNone = ~0u;
  uint32_t numbers[33], next = 0;
  std::fill(std::begin(numbers), std::end(numbers), kNone);
  const bool keepsAll = info->HasStreamOut();
  SCInstExport* undefined = nullptr;
  for (SCInst *inst = cfg->GetMainExitBlock()->GetFirstInst(), *after; inst; inst = after) {
    after = inst->GetNextInst();
    SCInstExport* out = inst->As<SCInstExport>();
    SCOperand* target = out ? out->GetDst() : nullptr;
    if (!target || target->kind != kind::ParamTarget || uint32_t(target->reg) >= std::size(numbers)) continue;
    if (!keepsAll && IsUndefined(out)) {
      if (undefined) undefined->Remove();
      undefined = out;
      continue;
    }
    numbers[target->reg] = next;
    target->reg = next++;
  }
  if (undefined && (next || cfg->compiler->IsSwitchOn(Switch::NoDummyExports))) {
    undefined->Remove();
  } else if (undefined) {            // the hardware waits for one
    std::fill(std::begin(undefined->channels), std::end(undefined->channels), 0);
    undefined->GetDst()->reg = next++;
  }
  if (!next && !undefined) return;
  Compact(info->outputs, info->outputCount, [&](InterfaceEntry& entry) {
    const uint32_t number = entry.exportIndex < std::size(numbers) ? numbers[entry.exportIndex] : kNone;
    if (number != kNone) entry.exportIndex = number;
    return number != kNone;
  });
  info->paramExportCount = next;
  info->maxExportIndex = next ? next - 1 : 0;
}

void NumberAttributes(SCCFG* cfg, SCShaderInfoPS* info) {
  SCBlock* entry = cfg->GetMainEntryBlock();
  if (entry->flags & SCBlockLostAttribute && !info->UsesParamSlots()) {
    uint32_t masks[32] = {};
    for (SCInst* inst : entry->insts)
      if (const Input* input = AsInput(inst, Input::Attribute))
        masks[input->GetDst()->reg / 4 % 32] |= 1u << input->GetDst()->reg % 4;
    uint32_t numbers[32], next = 0;
    for (uint32_t i = 0; i < 32; ++i) numbers[i] = masks[i] ? next++ : 0;
    for (SCInst* inst : entry->insts)
      if (Input* input = AsInput(inst, Input::Attribute)) {
        SCOperand* place = input->GetDst();
        place->reg = 4 * numbers[place->reg / 4 % 32] + place->reg % 4;
      }
    Compact(info->inputs, info->inputCount, [&](InterfaceEntry& attribute) {
      attribute.mask = masks[attribute.reg % 32];
      attribute.reg = numbers[attribute.reg % 32];
      return attribute.mask != 0;
    });
    info->maxInputIndex = int32_t(next) - 1;
  }
  // The hardware fills those that are left now, even if nobody reads them any more later on.
  constexpr uint32_t kSlots = 15;
  uint32_t left = 0;
  for (SCInst* inst : entry->insts)
    if (const Input* input = AsInput(inst, Input::PixelInput)) left |= 1u << input->markerValue;
  for (uint32_t slot = 0; slot < kSlots; ++slot)
    if (!(left >> slot & 1)) info->ClearInputUsage(slot);
  int32_t registers[kSlots];
  info->numVgprs = info->AssignInputSlots(registers);
  if (info->numVgprs > cfg->compiler->targetInfo->GetVgprBudget()) cfg->compiler->FatalError(SCFatalInputRegisters);
  const int32_t behind = info->UsesParamSlots() ? std::min(info->maxInputIndex + 1, 1) : info->maxInputIndex + 1;
  info->paramGen = 0;
  for (SCInst* inst : entry->insts) {
    if (Input* input = AsInput(inst, Input::PixelInput)) input->GetDst()->reg = registers[input->markerValue];
    if (Input* input = AsInput(inst, Input::MadeByChip))
      input->GetDst()->reg = 4 * behind + input->markerValue, info->paramGen = 1;
  }
  entry->flags &= ~SCBlockLostAttribute;
}

}  // namespace

// When kernels call the program, numbers of vertices stand in front only if it reads any. Behind the first vertex's
// data are those of the others in its batch, in the same order.
void CloseGapsInRegisters(Compiler* compiler) {
  if (compiler->stage() != SCStageVS) return;
  const uint32_t front = (compiler->targetInfo->GetInputVgprCount() + 3) & ~3u;
  SCShaderInfoVS* info = static_cast<SCShaderInfoVS*>(compiler->shaderInfo);
  const uint32_t batch = info->GetBatchSize();
  Vector<Input*> fetched(compiler->passArena());
  bool isRead[32] = {}, readsNumbers = !batch;
  auto placeOf = [front](uint32_t reg) { return (reg - front) / 4 % 32; };
  for (SCInst* inst : compiler->cfg->GetMainEntryBlock()->insts) {
    Input* input = inst->opcode == op::INPUT_VALUE ? inst->As<Input>() : nullptr;
    if (!input || inst->GetDst()->kind != kind::Vgpr) continue;
    if (input->markerKind == Input::Fetched) fetched.PushBack(input), isRead[placeOf(inst->GetDst()->reg)] = true;
    else readsNumbers = true;
  }
  const uint32_t first = readsNumbers ? std::max(front, batch + 1) : 0;
  uint32_t registers[32], next = first;
  Compact(info->inputs, info->inputCount, [&](InterfaceEntry& entry) {
    const uint32_t place = placeOf(entry.reg);
    if (!isRead[place]) return false;
    registers[place] = entry.reg = next;
    next += 4;
    return true;
  });
  const uint32_t all = (next - first) * std::max(batch, 1u);
  if (first + all > compiler->targetInfo->GetVgprBudget()) compiler->FatalError(SCFatalRegisters);
  for (Input* input : fetched) {
    SCOperand* data = input->GetDst();
    data->reg = registers[placeOf(data->reg)] + input->markerValue * (next - first);
  }
  if (batch && all) info->MarkModifiedRegisters(0, first + all, false);     // who fetches the data writes them
}

void CloseGapsInNumbers(Compiler* compiler) {
  if (compiler->stage() == SCStagePS) NumberAttributes(compiler->cfg, static_cast<SCShaderInfoPS*>(compiler->shaderInfo));
  else if (!compiler->shaderInfo->UsesParamSlots())
    NumberParameters(compiler->cfg, static_cast<SCShaderInfoVS*>(compiler->shaderInfo));
}

}  // namespace sc
