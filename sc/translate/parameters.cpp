// Parameters through memory, when the client wants that: a vertex program stores them, and exports one parameter only,
// the place where its vertex's lie. Pixels read the places of their triangle's corners, then what lies there.
//
//     place = (number of the vertex · 16 + its engine's part) · slots          slot s has the 16 bytes from place + 16 · s on
//
// Hestel's hardware hands on the places itself, one an attribute: each wave has a region, each lane 512 bytes of it.
#include <algorithm>
#include <iterator>

#include "sc/core/shader_info.h"
#include "sc/oldir/ircfg.h"
#include "sc/translate/translator.h"

namespace sc {
namespace {

constexpr uint32_t kSlotBytes = 16;


}  // namespace

// Both programs know a parameter by its name alone, and clients have eight bits for its slot:
//      0 to 31    generic ones, by their index
//     32 to 63    what a vertex has only one of, by its usage
//     64 to 255   others, by their index and usage
uint32_t IRTranslator::ParameterSlot(Usage usage, uint32_t index) {
  constexpr Usage kOthers[] = {Usage::ClipDistance, Usage::CullDistance, Usage::Color, Usage::BackColor, Usage::Fog};
  if (usage == Usage::Generic) return index;
  const Usage* other = std::find(std::begin(kOthers), std::end(kOthers), usage);
  if (other == std::end(kOthers)) return 32 + uint32_t(usage);
  return 64 + std::size(kOthers) * (index % 32) + (other - kOthers);
}

// Of the vertex.
void IRTranslator::FindParameterPlace() {
  if (compiler->targetInfo->HasParameterRegion()) {
    HardwareInput(HwParameterRegion);
    parameterPlace_ = Emit(op::V_LSHL_B32, VectorTemp(), Emit(op::LANE_ID, VectorTemp()), 9);
    return;
  }
  constexpr uint32_t kNumberRegister = 1;
  uint32_t slots = 0;
  for (const StageOutput& output : ir->outputs)
    if (output.written) slots = std::max(slots, ParameterSlot(output.usage, output.index) + 1);
  SCInst* number = Emit(op::V_BFE_U32, VectorTemp(), VectorInput(kNumberRegister, 1, 0, 0), 0, 13);
  SCInst* engine = Emit(op::S_LSHL_B32, ScalarTemp(), Emit(op::S_GET_SE_ID, ScalarTemp()), 17);
  SCInst* first = Emit(op::V_ADD_U32, VectorTemp(), Emit(op::V_LSHL_B32, VectorTemp(), number, 4), engine);
  parameterPlace_ = Emit(op::V_MUL_LO_U32, VectorTemp(), first, slots);
}

void IRTranslator::StoreParameter(IRInst* inst, uint32_t number, uint32_t slot) {
  if (!parameterPlace_) FindParameterPlace();
  SCInst* region = interface->LoadGlobalDescriptor(kParameterRegion, block);
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    SCInst* store = New(op::BUFFER_STORE_DWORD, inst);
    store->SetSrc(0, parameterPlace_->GetDst());
    if (compiler->targetInfo->HasParameterRegion())
      store->SetSrc(1, cfg->known.fromHardware[HwParameterRegion]->GetDst());
    else store->SetSrcImm(1, 0);
    SetSource(store, 2, inst, 1, c);
    if (ir->outputs[inst->exported()].isHalf)
      store->SetSrc(2, Emit(op::V_CVT_F32_F16, VectorTemp(), SrcOf(store, 2))->GetDst());
    store->SetSrc(3, region->GetDst());
    SCInstMemBuf* access = store->As<SCInstMemBuf>();
    access->idxen = 0, access->offen = access->glc = 1;
    access->immOffset = kSlotBytes * (compiler->targetInfo->HasParameterRegion() ? number : slot) + 4 * c;
    store->SetDstRegSized(0, kind::GlobalState, 0, 4);
    Place(store);
  }
}

// What a corner of the pixel's triangle has, from the first channel on that the instruction writes.
SCInst* IRTranslator::LoadParameter(IRInst* inst, uint32_t corner) {
  const sc::StageInput& input = ir->inputs[inst->input()];
  const uint32_t first = FirstUsedChannel(inst->GetDstMask()), last = LastWrittenChannel(inst->GetDstMask());
  SCInst* place = Emit(op::V_INTERP_MOV_F32, VectorTemp(), Attribute(inst->input(), first), corner, Parameters());
  for (uint32_t c = first; c <= last; ++c) Attribute(inst->input(), c);
  SCInst* load = New(op::BUFFER_LOAD_DWORD + last - first, inst);
  build::Add(load, VectorTemp(last - first + 1));
  load->SetSrc(0, place->GetDst());
  load->SetSrcImm(1, 0);
  load->SetSrc(2, interface->LoadGlobalDescriptor(kParameterRegion, block)->GetDst());
  SCInstMemBuf* access = load->As<SCInstMemBuf>();
  access->idxen = 0, access->offen = access->glc = 1;
  access->immOffset =
      (compiler->targetInfo->HasParameterRegion() ? 0 : kSlotBytes * ParameterSlot(input.usage, input.index)) +
      4 * first;
  return Place(load);
}

}  // namespace sc
