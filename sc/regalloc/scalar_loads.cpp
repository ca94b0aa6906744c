// Scalars that can be loaded again needn't be saved.
//
//     s4:16 = S_LOAD_DWORD s2, 48                     s4:16 = S_LOAD_DWORD s2, 48
//     … s4                                            … s4
//     …                                          →    …
//                                                     s9:16 = S_LOAD_DWORD s2, 48
//     BUFFER_STORE_DWORD v1, 0, v2, s4                BUFFER_STORE_DWORD v1, 0, v2, s9
//
// Scalar loads read memory that no one writes while the program runs. So a descriptor takes one instruction in front of
// a reader, not four reads of lanes, and four writes before. What such loads find their memory by stays in registers
// for it: one table serves many. A descriptor that serves too few is loaded again itself, for all such loads that come
// soon behind.
#include "sc/core/build.h"
#include "sc/core/switch_list.h"
#include "sc/regalloc/spiller.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

// Of wide values only: lanes keep single ones for less.
bool SCRegisterAllocator::Spiller::MayLoadAgain(const SCInst* inst) {
  constexpr uint32_t kFewest = 4, kMost = 16;  // dwords
  if ((inst->opcode != S_LOAD_DWORD && inst->opcode != S_BUFFER_LOAD_DWORD) || inst->GetSrcCount() != 3) return false;
  if (inst->As<SCInstScalarMem>()->glc) return false;                           // others may write there
  if (Dwords(inst->GetDst()) < kFewest || Dwords(inst->GetDst()) > kMost) return false;
  // Its address must be there, unchanged, wherever it is loaded again.
  const SCOperand *base = inst->GetSrc(0), *offset = inst->GetSrc(1);
  if (!IsValue(base) || ValueOf(base).changes || !inst->GetSrc(2)->IsImm()) return false;
  return offset->IsImm() || (IsValue(offset) && ValueOf(offset).isConstant && Dwords(offset) == 1);
}

void SCRegisterAllocator::Spiller::FindLoads() {
  if (c_.vector || !compiler_->IsSwitchOn(Switch::RematerialiseScalarLoads)) return;
  constexpr uint32_t kGain = 4;  // for each register that stays, so many are free while a value waits
  Vector<uint32_t> loaded(arena());  // by the first register of what loads begin with: dwords
  loaded.Resize(c_.values.size());
  auto forEachLoad = [this](auto visit) {
    for (uint32_t reg = 0; reg < c_.values.size(); reg += c_.values[reg].count)
      if (const SCInst* load = c_.values[reg].value->def; MayLoadAgain(load)) visit(reg, load->GetSrc(0));
  };
  forEachLoad([&](uint32_t reg, const SCOperand* base) { loaded[base->reg] += c_.values[reg].count; });
  int32_t room = limit_ / 4;
  forEachLoad([&](uint32_t reg, const SCOperand* base) {
    if (!ValueOf(base).isBase) {
      const int32_t count = Dwords(base);
      if (loaded[base->reg] >= kGain * count && room >= count) {
        ValueOf(base).isBase = true;
        room -= count;
        for (int32_t d = 0; d < count; ++d) c_.kept.PushBack(base->reg + d);
      } else if (!ValueOf(base).isLoad || !ValueOf(base->def->GetSrc(0)).isBase) {
        return;
      }
    }
    values_[reg].isLoad = true;
    bases_.Resize(c_.values.size());
    bases_[reg] = c_.values[reg].value->def->src(0);
  });
}

namespace {

// The load takes a while: in front of vector instructions that have nothing to do with scalar registers, there are as
// many free.
SCInst* FindEarlierPlace(SCInst* reader) {
  constexpr uint32_t kEnough = 8;
  auto isScalar = [](const SCOperand* operand) {
    return operand && !operand->IsConstant() && operand->kind != kind::VectorTemp && operand->kind != kind::FixedVector;
  };
  for (uint32_t i = 0; i < kEnough; ++i) {
    const SCInst* before = reader->GetPrevInst();
    if (!before || !before->IsVector() || before->IsInternal()) break;
    bool isFree = true;
    for (uint32_t d = 0; d < before->GetNumDsts(); ++d) isFree &= !isScalar(before->GetDst(d));
    for (const SCSource& source : before->srcs()) isFree &= !isScalar(source.opnd);
    if (!isFree) break;
    reader = reader->GetPrevInst();
  }
  return reader;
}

}  // namespace

// What a load finds its memory by, where that doesn't stay in registers.
SCSource SCRegisterAllocator::Spiller::LoadBase(const SCSource& base, SCBlock* block, SCInst* before) {
  constexpr uint32_t kSoon = 16;  // instructions until another load may want it
  const int32_t count = Dwords(base);
  if (Copy* copy = Find(base.opnd->reg)) copy->value->def->flags &= ~kSpillCode;  // it lives on
  else MakeRoomForCopies(roomHere_ - count, false);
  const SCSource loaded = Fetch(base, block, before);
  for (uint32_t reg = base.opnd->reg; reg < base.opnd->reg + uint32_t(count); ++reg)
    if (Copy* copy = Find(reg); copy && !copy->loop) {
      if (roomHere_ >= count) copy->nextRead = std::min(copy->nextRead, position_ + kSoon);
      else Forget(reg);
    }
  return loaded;
}

// What is read, and no more than that.
SCSource SCRegisterAllocator::Spiller::LoadAgain(const SCSource& source, SCBlock* block, SCInst* before) {
  const SCOperand* value = source.opnd;
  const SCInst* old = value->def;
  const uint32_t whole = Dwords(value), first = source.subloc / 4, count = Dwords(source);
  uint32_t size = 1;
  while (size < count) size *= 2;
  const uint32_t begin = std::min(first, whole - std::min(size, whole));

  SCInst* load = old->Clone(compiler_->compileArena());
  build::Add(load, ScalarTemp(std::min(size, whole)));
  for (uint32_t i = 0; i < 3; ++i) load->CopySrcFrom(i, i, old);
  if (!ValueOf(bases_[value->reg].opnd).isBase) {  // the old load may read a copy of it by now
    const SCSource base = LoadBase(bases_[value->reg], block, before);
    load->SetSrcFull(0, base.opnd, base.subloc, base.size);
  }
  const SCOperand* offset = old->GetSrc(1)->IsImm() ? old->GetSrc(1) : old->GetSrcDefInst(1)->GetSrc(0);
  const uint32_t bytes = offset->immLow + 4 * begin;
  if (before) before = FindEarlierPlace(before);
  if (compiler_->targetInfo->ScalarLoadHasFeature(OffsetAnyNumber) || compiler_->targetInfo->IsLegalScalarMemOffset(bytes))
    load->SetSrcImm(1, bytes);
  else
    load->SetSrc(
        1, allocator_->InsertSpillCode(block, before, Build(compiler_, S_MOV_B32, ScalarTemp(), bytes))->GetDst());
  allocator_->InsertSpillCode(block, before, load);
  for (uint32_t d = first; d < first + count; ++d)
    if (const Copy* copy = Find(value->reg + d); !copy || !copy->loop)
      Keep(value->reg + d, load->GetDst(), 4 * (d - begin), NextRead(value->reg + d));
  return {load->GetDst(), source.size, uint16_t(source.subloc - 4 * begin)};
}

// Loads whose readers all have their own now; then those that only they have read.
void SCRegisterAllocator::Spiller::DropLoads() {
  for (uint32_t round = 0; round < 2; ++round)
    for (uint32_t reg = 0; reg < c_.values.size(); reg += c_.values[reg].count)
      if (SCInst* load = c_.values[reg].value->def;
          values_[reg].isLoad && load->IsLive() && !load->HasReaders() && !load->MustStay())
        load->Remove();
}

}  // namespace sc
