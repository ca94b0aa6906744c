// Whole private arrays in vector registers that register allocation has left free.
//
//     a[2] = v5                    v[22] = v5                      a lies in v[20] to v[27]
//     v6 = a[v7]                   for each distinct index i among the lanes:
//                                    v6 = v[20 + i]
//
// An index that only the running program knows selects a register. When all lanes have the same one, that is one move;
// when they differ, the hardware has to go through their indexes one after the other, or all elements are compared.
// What accesses in a row read or write side by side, they do together.
//
// An array goes there if that saves time, and if its registers don't keep waves from running that have to wait for
// other memory.
#include <algorithm>
#include <utility>

#include "sc/analysis/movement.h"
#include "sc/analysis/private_arrays.h"
#include "sc/analysis/uniformity.h"
#include "sc/core/build.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/opt/private/passes.h"
#include "sc/opt/private/refine_memory.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr int32_t kLoadCycles = 320;  // until what a load reads from memory is there
constexpr uint32_t kMostWeight = 10000000, kLanes = 64;

enum class Form : uint8_t { Constant, Uniform, Lanes, Select };

struct TransformScratchElement {  // an array
  uint32_t id;                    // its place in SCCFG::scratchGlobals
  uint32_t offset, dwords;        // bytes from the start of the lane's memory
  uint32_t end;                   // of what constant addresses reach, likewise
  int32_t firstVgpr;              // -1: it stays in memory
  bool isUsed, isPromotable, hasIndex, hasLanes;
  BitVector* named;  // dwords at constant addresses; null: there are too many
  double saved;      // cycles that all of its accesses take less in registers
};

class SCTransformScratch {
 public:
  explicit SCTransformScratch(SCCFG* cfg)
      : cfg_(cfg),
        compiler_(cfg->compiler),
        target_(compiler_->targetInfo),
        arena_(compiler_->passArena()),
        elements_(arena_),
        order_(arena_),
        copies_(arena_),
        stores_(arena_),
        members_(arena_) {}

  void Run() {
    Analyze();
    if (!Choose()) return;
    for (SCBlock* block : cfg_->blocks) RewriteBlock(block);
    ForgetStates();
    Finish();
  }

 private:
  // ---- What there is

  TransformScratchElement* ElementOf(const SCOperand* state) {
    return state && state->kind == kind::ScratchGlobalState && uint32_t(state->reg) < elements_.size()
               ? &elements_[state->reg]
               : nullptr;
  }

  // What the last instruction of an address makes of an index: it may shift it by more than an element's size, so that
  // every 2^n-th element alone is reached, and add a constant in one go.
  struct Scale {
    uint32_t step;     // elements
    uint32_t summand;  // bytes
  };
  static Scale ScaleOf(const SCOperand* base) {
    const SCInst* inst = base->GetDefInst();
    const auto number = [inst](uint32_t i) { return inst->GetSrc(i)->IsImm() ? int64_t(inst->GetSrc(i)->immLow) : -1; };
    int64_t shift = -1, summand = 0;  // -1: not a constant
    switch (inst ? inst->opcode : uint32_t(op::NONE)) {
      case op::V_LSHL_B32: shift = number(1); break;
      case op::V_LSHLREV_B32: shift = number(0); break;
      case op::V_LSHL_ADD_U32:
      case op::V_LSHL_OR_B32: shift = number(1), summand = number(2); break;
      case op::V_MAD_I32_I24:
      case op::V_MAD_U32_U24: {
        const int64_t factor = std::max(number(0), number(1));
        shift = factor > 0 ? __builtin_ctzll(factor) : -1, summand = number(2);
      }
    }
    if (shift < 0 || summand < 0) return {1, 0};
    return {1u << std::clamp<int64_t>((shift & 31) - 2, 0, 16), uint32_t(summand)};
  }
  // Elements from the array's start to the place that the address would have for the index 0; it may lie elsewhere.
  static int32_t FirstOf(const SCRefineMemoryAccess& access, const TransformScratchElement& element) {
    return int32_t(access.offset + ScaleOf(access.base).summand - element.offset) >> 2;
  }

  // Programs that were never optimised have all of their variables in one array, arrays of their own among them. What
  // constant addresses reach behind such a one's start is another variable.
  uint32_t CandidatesOf(const SCRefineMemoryAccess& access, const TransformScratchElement& element) const {
    uint32_t first = std::max(FirstOf(access, element), 0);
    if (first >= element.dwords) first = 0;
    uint32_t end = element.dwords;
    if (element.named && !element.named->TestBit(first))
      if (const int32_t next = element.named->FindNext(first); next >= 0) end = next;
    const uint32_t reached = end - first, step = ScaleOf(access.base).step;
    return (reached + step - 1) / step;
  }

  // All elements that an access may name, whatever its index is: every `step`-th one from the first.
  struct Choice {
    uint32_t first, step, count;
  };
  static Choice ChoiceOf(const SCRefineMemoryAccess& access, const TransformScratchElement& element) {
    const uint32_t step = ScaleOf(access.base).step, first = FirstOf(access, element) & (step - 1);
    return {first, step, first < element.dwords ? (element.dwords - first + step - 1) / step : 0};
  }

  // Two accesses in a row to elements that lie side by side.
  static bool AreAdjacent(const SCInst* a, const SCInst* b) {
    if (a->opcode != b->opcode) return false;
    if (a->opcode != op::BUFFER_LOAD_DWORD && a->opcode != op::BUFFER_STORE_DWORD) return false;
    const SCOperand *array = StateRead(a), *other = StateRead(b);
    if (!array || !other || array->reg != other->reg) return false;
    const SCInstMemBuf *first = a->As<SCInstMemBuf>(), *second = b->As<SCInstMemBuf>();
    if (!first->offen || !second->offen) return false;
    if (a->GetSrc(0) != b->GetSrc(0) || a->src(0).subloc != b->src(0).subloc) return false;   // the index
    return first->immOffset + 4 == second->immOffset;
  }

  Form FormOf(const SCRefineMemoryAccess& access, const TransformScratchElement& element) const {
    if (!access.base) return Form::Constant;
    if (access.inst->As<SCInstMemBuf>()->sharedAddress) return Form::Uniform;
    if (const uint32_t limit = compiler_->description()->scratchSelectLimit)
      return element.dwords / ScaleOf(access.base).step <= limit ? Form::Select : Form::Lanes;
    return SelectCycles(access, element) < LanesCycles(access, element) ? Form::Select : Form::Lanes;
  }
  static int32_t SelectCycles(const SCRefineMemoryAccess& access, const TransformScratchElement& element) {
    return 4 + 8 * ChoiceOf(access, element).count;
  }
  int32_t LanesCycles(const SCRefineMemoryAccess& access, const TransformScratchElement& element) const {
    return 20 + 36 * std::min(CandidatesOf(access, element), kLanes);  // if each lane has its own
  }

  int32_t CyclesOf(const SCRefineMemoryAccess& access, const TransformScratchElement& element) const {
    const Form form = FormOf(access, element);
    const SCInst* before = access.inst->GetPrevInst();
    if (before && (form == Form::Uniform || form == Form::Lanes) && AreAdjacent(before, access.inst)) return 12;
    switch (form) {
      case Form::Constant: return 4;
      case Form::Uniform: return 20;
      case Form::Select: return SelectCycles(access, element);
      case Form::Lanes: return LanesCycles(access, element);
    }
    return 0;
  }

  void Analyze() {
    elements_.Resize(cfg_->scratchGlobals.size());
    for (uint32_t i = 0; i < elements_.size(); ++i) {
      const ObjectDescriptor* object = cfg_->scratchGlobals[i];
      elements_[i] = {i,
                      uint32_t(object->GetAbsoluteOffset()),
                      uint32_t(std::min<uint64_t>(object->size / 4, UINT32_MAX)),
                      0,
                      -1,
                      false,
                      object->size > 0,
                      false,
                      false,
                      nullptr,
                      0};
      if (elements_[i].dwords && elements_[i].dwords <= target_->GetVgprBudget())
        elements_[i].named = BitVector::Create(elements_[i].dwords, arena_);
    }
    for (const SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        const TransformScratchElement* element = inst->IsMemory() ? ElementOf(StateRead(inst)) : nullptr;
        SCRefineMemoryAccess access;
        if (!element || !element->named || !access.Read(inst) || access.base || access.offset < element->offset)
          continue;
        if (const uint32_t dword = (access.offset - element->offset) / 4; dword < element->dwords)
          element->named->SetBit(dword);
      }
    for (SCBlock* block : cfg_->blocks) AnalyzeBlock(block);
  }

  // The time that passes in a block, and what it is spent waiting for.
  struct Clock {
    static constexpr uint32_t kVectors = 256;
    struct Pending {
      int64_t ready;
      TransformScratchElement* from;  // null: from other memory
    } pending[kVectors] = {};
    int64_t now = 0;
    uint32_t weight;  // of the block

    explicit Clock(uint32_t w) : weight(w) {}

    void WaitFor(Pending& load) {
      if (load.ready > now) {
        if (load.from) load.from->saved += double(load.ready - now) * weight;
        now = load.ready;
      }
      load = {};
    }
    void WaitFor(const SCOperand* operand, uint32_t subloc, uint32_t size) {
      if (!operand || operand->kind != kind::Vgpr) return;
      for (uint32_t r = operand->reg + subloc / 4, end = r + (size + 3) / 4; r < end && r < kVectors; ++r)
        WaitFor(pending[r]);
    }
    void Run(const SCInst* inst, TransformScratchElement* element) {
      for (const SCSource& source : inst->srcs()) WaitFor(source.opnd, source.subloc, source.size);
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (inst->GetDst(i)) WaitFor(inst->GetDst(i), 0, inst->GetDst(i)->size);
      now += SCTargetInfo::GetOpcodeLatency(inst->opcode);
      if (!inst->IsVectorMemory() || !inst->IsLoad() || !inst->GetDst() || inst->GetDst()->kind != kind::Vgpr) return;
      for (uint32_t r = inst->GetDst()->reg, end = r + inst->GetDst()->Dwords(); r < end && r < kVectors; ++r)
        pending[r] = {now + kLoadCycles, element};
    }
    void End() {  // somebody behind the block will wait
      for (Pending& load : pending) WaitFor(load);
    }
  };

  static uint32_t WeightOf(const SCBlock* block) {
    uint32_t weight = 1;
    for (uint32_t depth = block->GetLoopValue(); depth && weight < kMostWeight; --depth) weight *= 10;
    return weight;
  }

  void AnalyzeBlock(const SCBlock* block) {
    Clock clock(WeightOf(block));
    for (const SCInst* inst : block->insts) {
      if (inst->IsPhi() || inst->EmitsNoCode()) continue;
      readsM0_ |= ReadsM0(inst);
      TransformScratchElement* element = AnalyzeAccess(inst, clock.weight);
      clock.Run(inst, element);
      const double cycles = double(SCTargetInfo::GetOpcodeLatency(inst->opcode)) * clock.weight;
      totalCycles_ += cycles;
      if (inst->IsVectorMemory() && !element) vmemCycles_ += cycles;
      if (inst->IsScalar() && inst->IsMemory()) smemCycles_ += cycles;
    }
    clock.End();
  }

  // What one array saves, another one's loads may cost again, when they were on their way at the same time.
  bool SaveTimeTogether() {
    double saved = 0;
    for (const SCBlock* block : cfg_->blocks) {
      Clock before(WeightOf(block)), now(before.weight);
      for (SCInst* inst : block->insts) {
        if (inst->IsPhi() || inst->EmitsNoCode()) continue;
        before.Run(inst, nullptr);
        const TransformScratchElement* element = inst->IsMemory() ? PromotedBy(inst) : nullptr;
        SCRefineMemoryAccess access;
        if (element && access.Read(inst)) now.now += CyclesOf(access, *element);
        else now.Run(inst, nullptr);
      }
      before.End();
      now.End();
      saved += double(before.now - now.now) * before.weight;
    }
    return saved > 0;
  }

  // The array of a load or store that could become one of registers; null for other instructions.
  TransformScratchElement* AnalyzeAccess(const SCInst* inst, uint32_t weight) {
    TransformScratchElement* element = nullptr;
    for (const SCSource& source : inst->srcs())
      if (TransformScratchElement* named = ElementOf(source.opnd)) (element = named)->isUsed = true;
    if (!element || !inst->IsMemory()) return nullptr;  // states alone need no memory
    SCRefineMemoryAccess access;
    if (!access.Read(const_cast<SCInst*>(inst)) || access.size != 4) {
      element->isPromotable = false;
      return element;
    }
    const Form form = FormOf(access, *element);
    if (form == Form::Constant) {
      if (access.offset < element->offset || (access.offset - element->offset) / 4 >= element->dwords)
        element->isPromotable = false;
      element->end = std::max(element->end, access.offset + 4);
    } else {
      element->hasIndex = true;
      element->hasLanes |= form != Form::Uniform;
    }
    element->saved +=
        double(int32_t(SCTargetInfo::GetOpcodeLatency(inst->opcode)) - CyclesOf(access, *element)) * weight;
    return element;
  }

  // ---- Which of them fit

  bool Choose() {
    for (TransformScratchElement& element : elements_) {
      if (!element.isUsed || !element.isPromotable || element.saved <= 0) continue;
      if (!element.hasIndex) element.dwords = (element.end - element.offset) / 4;
      order_.PushBack(&element);
    }
    std::sort(order_.begin(), order_.end(), [](const TransformScratchElement* a, const TransformScratchElement* b) {
      return a->dwords != b->dwords ? a->dwords < b->dwords : a->id < b->id;
    });
    const SCShaderInfo* info = compiler_->shaderInfo;
    const uint32_t budget = target_->GetVgprBudget();
    uint32_t vgprs = info->numVgprs, sgprs = info->numSgprs;
    for (const TransformScratchElement* element : order_)
      if (uint64_t(vgprs) + element->dwords + kOwnVgprs <= budget) {
        vgprs += element->dwords;
        sgprs = std::max(sgprs, info->numSgprs + SgprsFor(*element));
      }
    const uint32_t waves = WavesFor(sgprs, vgprs + kOwnVgprs);
    const uint32_t vgprLimit = target_->VgprBudgetForWaves(waves), sgprLimit = target_->SgprBudgetForWaves(waves);

    bool any = false;
    indexVgpr_ = info->numVgprs;
    lastVgpr_ = indexVgpr_ + kOwnVgprs;
    firstSgpr_ = (info->numSgprs + 1) & ~1u;
    for (TransformScratchElement* element : order_) {
      const uint32_t scalars = SgprsFor(*element);
      if (uint64_t(lastVgpr_) + element->dwords > vgprLimit || (scalars && firstSgpr_ + scalars > sgprLimit)) continue;
      element->firstVgpr = lastVgpr_;
      lastVgpr_ += element->dwords;
      usedSgprs_ = std::max(usedSgprs_, scalars);
      any = true;
    }
    return any && SaveTimeTogether();
  }

  static uint32_t SgprsFor(const TransformScratchElement& element) {
    return element.hasLanes ? kLaneIndexSgprs : element.hasIndex ? kSharedIndexSgprs : 0;
  }

  // How many waves must be able to run at once: as many as now, when others hide the time of accesses to other memory.
  uint32_t WavesFor(uint32_t sgprs, uint32_t vgprs) const {
    const SCShaderInfo* info = compiler_->shaderInfo;
    const uint32_t most = std::max(target_->WavesForLds(), 1u);      // groups share it
    const uint32_t now = std::min(target_->WavesForRegisters(info->numSgprs, info->numVgprs), most);
    const uint32_t then = target_->WavesForRegisters(sgprs, vgprs);
    const double part = vmemCycles_ / totalCycles_, scalarPart = smemCycles_ / totalCycles_;
    const bool hides =
        (part > 0.1 && then < 4) || (part > 0.075 && then < 3) || ((part > 0.05 || scalarPart > 0.05) && then < 2);
    return hides ? now : std::min(now, then);
  }

  // ---- Accesses become moves

  void RewriteBlock(SCBlock* block) {
    bool needsScc = false, needsM0 = readsM0_, inClause = false, hasClauses = false;
    for (SCInst *inst = block->GetLastInst(), *before; inst; inst = before) {
      before = inst->GetPrevInst();
      const TransformScratchElement* element = inst->IsMemory() ? PromotedBy(inst) : nullptr;
      if (element) {
        members_.Clear();
        members_.PushBack(inst);
        SCRefineMemoryAccess access;
        access.Read(inst);
        const Form form = FormOf(access, *element);
        while ((form == Form::Uniform || form == Form::Lanes) && members_.size() < kMostTogether) {
          SCInst* next = FindAdjacent(members_.back());
          if (!next) break;
          if (next == before) before = before->GetPrevInst();
          next->TakeOut();
          block->InsertBefore(members_.back(), next);
          members_.PushBack(next);
        }
        // Where loads may be tried again, others stand between notes: what isn't memory any more parts them.
        if (inClause) block->InsertBefore(inst, Note(NoteVectorClauseEnd));
        if (inClause) block->InsertAfter(inst, Note(NoteVectorClause));
        Rewrite(access, form, *element, needsScc, needsM0);
        for (SCInst* member : members_) member->Remove();
        continue;
      }
      const SCInstInternalNote* note = inst->As<SCInstInternalNote>();
      if (note && (note->noteKind == NoteVectorClause || note->noteKind == NoteVectorClauseEnd))
        inClause = note->noteKind == NoteVectorClauseEnd, hasClauses = true;
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        needsM0 &= !inst->GetDst(i) || inst->GetDst(i)->kind != kind::M0;
      needsM0 |= ReadsM0(inst);
      needsScc &= !inst->row().setsScc;
      needsScc |= inst->ReadsScc();
    }
    if (hasClauses) CompactNoteRegions(block);
    for (SCInst* copy : copies_)
      if (copy->IsLive() && copy->GetDst()->uses.empty()) copy->Remove();
    copies_.Clear();
    while (!stores_.empty()) ComputeInPlace(stores_.PopBack());  // the last one stands first
  }

  // ---- Elements that are computed where they lie
  //
  //     v5 = V_MUL_F32 v2, v3                      v[22] = V_MUL_F32 v2, v3
  //     v[22] = V_MOV_B32 v5                 →
  //     v6 = V_ADD_F32 v5, v4                      v6 = V_ADD_F32 v[22], v4
  //
  // All who read v5 do so before the element changes again.

  void ComputeInPlace(SCInst* store) {
    SCInst* def = store->IsLive() ? store->GetSrcDefInst(0) : nullptr;
    if (!def || def->block != store->block || !MayWriteElsewhere(def)) return;
    if (def->IsMemory() && compiler_->IsSwitchOn(Switch::Xnack)) return;  // what its group reads must stay
    SCOperand* value = def->GetDst();
    const uint32_t count = value->Dwords();
    const int32_t first = store->GetDst()->reg - store->src(0).subloc / 4;
    if (uint32_t(value->reg) >= indexVgpr_ || count > kWidest) return;
    SCInst* parts[kWidest] = {};  // the moves of all dwords
    for (const SCUse& use : value->uses) {
      if (use.inst->block != def->block || !MayReadElsewhere(use)) return;
      const uint32_t dword = use.inst->src(0).subloc / 4;
      const bool isStore = use.inst->opcode == op::V_MOV_B32 && use.inst->GetDst()->reg == first + int32_t(dword);
      if (isStore && use.inst->src(0).size == 4 && !parts[dword]) parts[dword] = use.inst;
    }
    uint32_t readers = value->uses.size(), stores = 0;
    for (uint32_t d = 0; d < count; ++d)
      if (!parts[d]) return;
    const SCOperand elements = *Element(first, count);
    uint32_t left = kFarthest;
    for (const SCInst* inst = def->GetNextInst(); readers; inst = inst->GetNextInst()) {
      if (!inst || !--left || inst->opcode == op::CALL) return;
      for (const SCSource& source : inst->srcs()) readers -= source.opnd == value;
      if (std::find(parts, parts + count, inst) != parts + count) {
        ++stores;
        continue;
      }
      // Until all are stored, nobody else may need the old elements. Lanes that are off keep theirs.
      if (stores < count && (WritesExec(inst) || Touches(inst, elements, 0, 4 * count, true))) return;
      if (Touches(inst, elements, 0, 4 * count, false)) return;
    }
    value->reg = first;
    for (uint32_t d = 0; d < count; ++d) parts[d]->Remove();
  }

  static bool MayWriteElsewhere(const SCInst* inst) {
    if (inst->GetNumDsts() != 1 || inst->GetDst()->kind != kind::Vgpr || inst->GetTiedSrcIndex() >= 0) return false;
    if (inst->flags & SCFlagKeep || inst->dstWidth != 4 || inst->dstByte) return false;
    if (const SCInstMemBuf* load = inst->As<SCInstMemBuf>()) return inst->IsLoad() && !inst->IsAtomic() && !load->tfe;
    return HasFreeRegisters(inst) && inst->GetDst()->size == 4;
  }
  static bool MayReadElsewhere(const SCUse& use) {
    const SCInst* inst = use.inst;
    if (inst->IsStore()) return inst->Is<SCInstMemBuf>();
    return HasFreeRegisters(inst);
  }
  static bool WritesExec(const SCInst* inst) {
    bool writes = inst->row().writesExec;
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) writes |= inst->GetDst(i) && inst->GetDst(i)->kind == kind::Exec;
    return writes;
  }
  // Whether it writes some of these registers, or reads them.
  static bool Touches(const SCInst* inst, const SCOperand& of, uint32_t from, uint32_t bytes, bool reads) {
    if (of.kind != kind::Vgpr && of.kind != kind::Sgpr) return false;
    const int32_t first = of.reg + from / 4, end = first + int32_t(bytes + 3) / 4;
    auto overlaps = [&](const SCOperand* operand, uint32_t subloc, uint32_t size) {
      if (!operand || operand->kind != of.kind) return false;
      const int32_t reg = operand->reg + subloc / 4;
      return reg < end && first < reg + int32_t(size + 3) / 4;
    };
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (inst->GetDst(i) && overlaps(inst->GetDst(i), 0, inst->GetDst(i)->size)) return true;
    for (uint32_t i = 0; reads && i < inst->GetSrcCount(); ++i)
      if (overlaps(inst->GetSrc(i), inst->src(i).subloc, inst->src(i).size)) return true;
    return false;
  }

  // An access to the element before, which may do its work here.
  static SCInst* FindAdjacent(SCInst* access) {
    constexpr uint32_t kNear = 16;
    uint32_t left = kNear;
    for (SCInst* inst = access->GetPrevInst(); inst && left; inst = inst->GetPrevInst(), --left) {
      if (!AreAdjacent(inst, access)) continue;
      for (const SCInst* passed = inst->GetNextInst(); passed != access; passed = passed->GetNextInst())
        if (!MayPass(inst, passed)) return nullptr;
      return inst;
    }
    return nullptr;
  }
  static bool MayPass(const SCInst* access, const SCInst* other) {
    if (other->IsPhiOrMarker() || other->IsControlFlow() || other->IsInternal() || WritesExec(other)) return false;
    const SCOperand* state = StateRead(other);
    if (state && state->reg == StateRead(access)->reg && !(other->IsLoad() && access->IsLoad())) return false;
    for (uint32_t i = 0; i < access->GetNumDsts(); ++i)
      if (access->GetDst(i) && Touches(other, *access->GetDst(i), 0, access->GetDst(i)->size, true)) return false;
    for (const SCSource& source : access->srcs())
      if (source.opnd && Touches(other, *source.opnd, source.subloc, source.size, false)) return false;
    return true;
  }

  SCInst* Note(uint32_t kind) {
    SCInst* note = SCInst::Create(compiler_, op::NOTE);
    note->As<SCInstInternalNote>()->noteKind = kind;
    return note;
  }

  // Notes with nothing between them go.
  static void CompactNoteRegions(SCBlock* block) {
    SCInstInternalNote* open = nullptr;
    for (SCInst* inst : block->insts) {
      SCInstInternalNote* note = inst->As<SCInstInternalNote>();
      if (open && note && note->noteKind == NoteVectorClauseEnd) open->Remove(), note->Remove();
      open = note && note->noteKind == NoteVectorClause ? note : nullptr;
    }
  }

  const TransformScratchElement* PromotedBy(const SCInst* inst) {
    for (const SCSource& source : inst->srcs())
      if (const TransformScratchElement* element = ElementOf(source.opnd))
        return element->firstVgpr >= 0 ? element : nullptr;
    return nullptr;
  }

  bool ReadsM0(const SCInst* inst) const {
    if (inst->IsDataShare() && target_->NeedsLdsLimitInit()) return true;
    for (const SCSource& source : inst->srcs())
      if (source.opnd && source.opnd->kind == kind::M0) return true;
    return false;
  }

  static Register Vgpr(uint32_t reg, uint32_t dwords = 1) { return {kind::Vgpr, int32_t(4 * dwords), int32_t(reg)}; }
  static Register Sgpr(uint32_t reg, uint32_t dwords = 1) { return {kind::Sgpr, int32_t(4 * dwords), int32_t(reg)}; }

  void Rewrite(const SCRefineMemoryAccess& access, Form form, const TransformScratchElement& element, bool needsScc,
               bool needsM0) {
    SCInst* inst = place_ = access.inst;
    if (form == Form::Constant) {
      const uint32_t reg = element.firstVgpr + (access.offset - element.offset) / 4;
      if (inst->IsLoad()) Place(Build(compiler_, op::V_MOV_B32, To(inst), Element(reg)));
      else stores_.PushBack(Place(Build(compiler_, op::V_MOV_B32, Vgpr(reg), SrcOf(inst, 2))));
    } else {
      // The address counts from the start of memory, in bytes. What the instruction adds to it is part of the
      // register's number.
      const SCInstMemBuf* lowest = members_.back()->As<SCInstMemBuf>();
      int32_t first = element.firstVgpr + (int32_t(lowest->immOffset) - int32_t(element.offset)) / 4;
      SCInst* copied = form == Form::Uniform && !needsScc ? FindScalarAddress(inst) : nullptr;
      SCInst* index = copied ? EmitScalarIndex(copied, &first) : EmitDwordIndex(inst, &first);
      const Array array = {first, element.firstVgpr + element.dwords - first};
      switch (form) {
        case Form::Uniform: Uniform(index, array, needsM0); break;
        case Form::Lanes: Lanes(index, array, needsScc, needsM0); break;
        default: Select(inst, index, element, ChoiceOf(access, element), element.firstVgpr - first); break;
      }
    }
  }

  SCInst* Place(SCInst* made) {
    made->origin = place_->origin;
    place_->block->InsertBefore(place_, made);
    return made;
  }

  // A register number can't be negative: then the sum is made here, without a carry, which VCC may have no room for.
  SCInst* EmitDwordIndex(const SCInst* access, int32_t* first) {
    SCInst* index = Build(compiler_, op::V_LSHRREV_B32, Vgpr(indexVgpr_), 2, SrcOf(access, 0));
    Place(index);
    if (*first >= 0) return index;
    const int32_t below = *first;
    *first = 0;
    SCInst* constant = Place(Build(compiler_, op::V_MOV_B32, Vgpr(indexVgpr_ + 1), below));
    return Place(Build(compiler_, op::V_MAD_I32_I24, Vgpr(indexVgpr_), index, 1, constant));
  }

  // Of a scalar that was copied to a vector register for the access, and is still there: the copy.
  static SCInst* FindScalarAddress(const SCInst* access) {
    SCInst* copy = access->GetSrcDefInst(0);
    if (!copy || copy->opcode != op::V_MOV_B32 || copy->block != access->block || access->src(0).subloc) return nullptr;
    const SCSource& scalar = copy->src(0);
    if (scalar.opnd->kind != kind::Sgpr || copy->ModifiesSources() || copy->ModifiesResult()) return nullptr;
    uint32_t left = kFarthest;
    for (const SCInst* inst = access->GetPrevInst(); inst != copy; inst = inst->GetPrevInst())
      if (!inst || !--left || inst->opcode == op::CALL || Touches(inst, *scalar.opnd, scalar.subloc, 4, false))
        return nullptr;
    return copy;
  }

  SCInst* EmitScalarIndex(SCInst* copy, int32_t* first) {
    SCInst* index = Place(Build(compiler_, op::S_LSHR_B32, Sgpr(firstSgpr_), SrcOf(copy, 0), 2));
    if (*first < 0) index = Place(Build(compiler_, op::S_ADD_I32, Sgpr(firstSgpr_), index, std::exchange(*first, 0)));
    copies_.PushBack(copy);
    return index;
  }

  struct Array {
    int32_t first;  // register of index 0; the array may begin behind it
    uint32_t count;
  };

  void Uniform(SCInst* index, const Array& array, bool needsM0) {
    if (!index->IsScalarAlu()) index = Place(Build(compiler_, op::V_READFIRSTLANE_B32, Sgpr(firstSgpr_), index));
    SCInst* move = SCInst::Create(compiler_, place_->IsLoad() ? op::INDEXED_READ_UNIFORM : op::INDEXED_WRITE_UNIFORM);
    AddOperands(move, index, array);
    if (needsM0) build::Add(move, Sgpr(firstSgpr_ + 1));
    Place(move);
    TakeResults();
  }

  void Lanes(SCInst* index, const Array& array, bool needsScc, bool needsM0) {
    const uint32_t s = firstSgpr_;
    if (needsScc) Place(Build(compiler_, op::S_CSELECT_B32, Sgpr(s + 8), 1, 0));
    SCInst* loop =
        SCInst::Create(compiler_, place_->IsLoad() ? op::INDEXED_READ_DIVERGENT : op::INDEXED_WRITE_DIVERGENT);
    AddOperands(loop, index, array);
    build::Add(loop, Sgpr(s));
    for (uint32_t mask : {s + 2, s + 4, s + 6}) build::Add(loop, Sgpr(mask, 2));
    if (needsM0) build::Add(loop, Sgpr(s + 1));
    Place(loop);
    if (needsScc) Place(Build(compiler_, op::S_CMP_U32, Register{kind::Scc}, Scalar(s + 8), 0, CondNotEqual));
    TakeResults();
  }

  // Several accesses have their data side by side in registers of their own; the last one stands first among the
  // members.
  void AddOperands(SCInst* made, const SCInst* index, const Array& array) {
    const uint32_t count = members_.size(), data = indexVgpr_ + 1;
    if (place_->IsStore()) build::Add(made, Vgpr(array.first, array.count));
    else if (count == 1) build::Add(made, To(place_));
    else build::Add(made, Vgpr(data, count));
    build::Add(made, index);
    if (place_->IsStore() && count == 1) build::Add(made, SrcOf(place_, 2));
    if (place_->IsStore() && count > 1) {
      for (uint32_t i = 0; i < count; ++i)
        Place(Build(compiler_, op::V_MOV_B32, Vgpr(data + i), SrcOf(members_[count - 1 - i], 2)));
      build::Add(made, Element(data, count));
    }
    build::Add(made, Element(array.first, array.count));
  }

  void TakeResults() {
    const uint32_t count = members_.size();
    for (uint32_t i = 0; i < count && count > 1 && place_->IsLoad(); ++i)
      Place(Build(compiler_, op::V_MOV_B32, To(members_[count - 1 - i]), Element(indexVgpr_ + 1 + i)));
  }

  // Compares the index with that of each element that it may name.
  void Select(const SCInst* inst, SCInst* index, const TransformScratchElement& element, const Choice& choice,
              uint32_t firstIndex) {
    SCOperand* value = nullptr;
    for (uint32_t i = choice.first; i < element.dwords; i += choice.step) {
      SCOperand* at = Element(element.firstVgpr + i);
      if (inst->IsLoad() && !value) {
        value = Place(Build(compiler_, op::V_MOV_B32, Vgpr(indexVgpr_ + 1), at))->GetDst();
        continue;
      }
      SCInst* isThere = Build(compiler_, op::V_CMP_U32, Sgpr(firstSgpr_, 2), firstIndex + i, index, CondEqual);
      if (!target_->IsInlineConstant32(firstIndex + i))  // the comparison has no room for it
        isThere->SetSrc(0, Place(Build(compiler_, op::S_MOV_B32, Sgpr(firstSgpr_ + 2), firstIndex + i))->GetDst());
      Place(isThere);
      if (inst->IsStore()) {
        Place(Build(compiler_, op::V_CNDMASK_B32, Vgpr(element.firstVgpr + i), at, SrcOf(inst, 2), isThere));
      } else {
        value = Place(Build(compiler_, op::V_CNDMASK_B32, Vgpr(indexVgpr_ + 1), value, at, isThere))->GetDst();
      }
    }
    if (inst->IsLoad()) Place(Build(compiler_, op::V_MOV_B32, To(inst), value));
  }

  // ---- Behind

  // Phis of states go, and nobody names a state that is no more.
  void ForgetStates() {
    auto isPromoted = [this](const SCOperand* operand) {
      const TransformScratchElement* element = ElementOf(operand);
      return element && element->firstVgpr >= 0;
    };
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        if (inst->IsPhi() && isPromoted(inst->GetDst())) inst->Remove();
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
          if (isPromoted(inst->GetSrc(i)) && !inst->GetSrcDefInst(i)->IsLive()) {
            SCOperand* state = new (compiler_->compileArena()) SCOperand();
            state->kind = inst->GetSrc(i)->kind, state->reg = inst->GetSrc(i)->reg, state->size = inst->GetSrc(i)->size;
            inst->SetSrc(i, state);
          }
  }

  void Finish() {
    SCShaderInfo* info = compiler_->shaderInfo;
    info->numVgprs = std::max(info->numVgprs, lastVgpr_);
    if (usedSgprs_) info->numSgprs = std::max(info->numSgprs, firstSgpr_ + usedSgprs_);
    for (const SCBlock* block : cfg_->blocks)
      for (const SCInst* inst : block->insts)
        if (const SCInstMemBuf* access = inst->As<SCInstMemBuf>(); (access && access->addTid) || inst->IsScratch())
          return;
    cfg_->ResetScratchGlobals();
    SCInst* input = nullptr;  // the known offset may be a copy that a lane kept
    for (SCInst* inst : cfg_->GetMainEntryBlock()->insts)
      if (inst->opcode == op::INPUT_REGISTER && inst->GetDst()->kind == kind::Sgpr &&
          inst->GetDst()->reg == info->scratchWaveOffsetSgpr)
        input = inst;
    for (SCInst* setUp : {cfg_->known.scratchResource, cfg_->known.scratchOffset, input}) {
      // It may be a copy itself. The hardware doesn't give what was copied any more, so no copy may read it.
      while (setUp && setUp->IsLive() && setUp->opcode == op::MERGE && setUp->GetSrcDefInst(0))
        setUp = setUp->GetSrcDefInst(0);
      if (setUp && setUp->IsLive() && HasOnlyCopies(setUp)) RemoveWithCopies(setUp);
    }
    while (RemoveReadersOfEmptyLanes()) {}
  }
  // Where registers were few, copies were read back from their lanes, only to go to others. Now nobody has written
  // there, or not yet.
  bool RemoveReadersOfEmptyLanes() {
    constexpr uint32_t kVectors = 256;
    BitVector* written = BitVector::Create(kVectors * kLanes, arena_);
    auto isWritten = [&](const SCInst* read) {
      return written->TestBit(read->GetSrc(0)->reg * kLanes + read->GetSrc(1)->immLow);
    };
    const SCBlock* first = cfg_->GetMainEntryBlock();
    Vector<SCInst*> readers(arena_);
    for (const SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        const bool reads = inst->opcode == op::V_READLANE_B32;
        if ((!reads && inst->opcode != op::V_WRITELANE_B32) || !inst->GetSrc(1)->IsImm()) continue;
        if (!reads) written->SetBit(inst->GetDst()->reg * kLanes + inst->GetSrc(1)->immLow);
        else if (const SCInst* lanes = inst->GetSrcDefInst(0); lanes && lanes->opcode == op::UNDEFINED)
          if (block != first || !isWritten(inst)) readers.PushBack(inst);
      }
    bool any = false;
    for (SCInst* inst : readers) {
      if ((inst->block != first && isWritten(inst)) || !HasOnlyCopies(inst)) continue;
      RemoveWithCopies(inst);
      any = true;
    }
    return any;
  }
  // Also in lanes, which nobody reads back now.
  static bool HasOnlyCopies(const SCInst* value) {
    for (const SCUse& use : value->GetDst()->uses) {
      const SCInst* copy = use.inst;
      if (copy->opcode == op::V_WRITELANE_B32 && !use.srcIndex) continue;
      if ((copy->opcode != op::MERGE && copy->opcode != op::S_MOV_B32) || !HasOnlyCopies(copy)) return false;
    }
    return true;
  }
  static void RemoveWithCopies(SCInst* value) {
    while (!value->GetDst()->uses.empty()) {
      SCInst* copy = value->GetDst()->uses[0].inst;
      copy->opcode == op::V_WRITELANE_B32 ? copy->Remove() : RemoveWithCopies(copy);
    }
    value->Remove();
  }

  SCOperand* Element(uint32_t reg, uint32_t dwords = 1) { return Outside(kind::Vgpr, reg, 4 * dwords); }
  SCOperand* Scalar(uint32_t reg) { return Outside(kind::Sgpr, reg, 4); }
  // Registers are read by their numbers, whoever wrote them.
  SCOperand* Outside(uint32_t kind, uint32_t reg, uint32_t size) {
    SCOperand* operand = new (compiler_->compileArena()) SCOperand();
    operand->kind = kind, operand->reg = reg, operand->size = size;
    return operand;
  }

  static constexpr uint32_t kMostTogether = 4, kOwnVgprs = 1 + kMostTogether;
  static constexpr uint32_t kWidest = 4;      // dwords of a value that is computed in place
  static constexpr uint32_t kFarthest = 128;  // instructions that we look at for an access

  SCCFG* cfg_;
  Compiler* compiler_;
  const SCTargetInfo* target_;
  Arena* arena_;
  Vector<TransformScratchElement> elements_;
  Vector<TransformScratchElement*> order_;                    // that save time, small ones first
  double totalCycles_ = 0, vmemCycles_ = 0, smemCycles_ = 0;  // the last two without private memory
  bool readsM0_ = false;                                      // somewhere in the program
  uint32_t indexVgpr_ = 0, lastVgpr_ = 0;                     // an index, and data behind it; one past the last array
  uint32_t firstSgpr_ = 0, usedSgprs_ = 0;                    // even
  Vector<SCInst*> copies_;                                    // of scalar addresses, that the block may not need now
  Vector<SCInst*> stores_;                                    // to elements of constant place, as moves: of the block
  SCInst* place_ = nullptr;                                   // the access that is being replaced …
  Vector<SCInst*> members_;                                   // … and those in front of it that go together with it
};

}  // namespace

// Here lanes still branch each for itself, so the analysis can tell.
void FindSharedAddresses(Compiler* compiler) {
  if (compiler->cfg->scratchGlobals.empty()) return;
  Vector<SCInstMemBuf*> accesses(compiler->passArena());
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts)
      if (SCInstMemBuf* access = inst->As<SCInstMemBuf>(); access && access->addTid && access->offen)
        accesses.PushBack(access);
  if (accesses.empty()) return;
  SCDivergenceAnalysis lanes(compiler);
  lanes.Compute();
  for (SCInstMemBuf* access : accesses) access->sharedAddress = lanes.IsSrcUniform(access, 0);
}

void TransformScratch(Compiler* compiler) {
  if (compiler->cfg->scratchGlobals.empty()) return;
  SCTransformScratch(compiler->cfg).Run();
}

}  // namespace sc
