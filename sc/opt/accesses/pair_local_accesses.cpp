// Two reads or two writes of local memory become one instruction with two addresses.
//
//     v1 = DS_READ_B32 v0                              v4:8 = DS_READ2_B32 v0 {offset0=0 offset1=2}
//     v2 = V_ADD_U32 v0, 8                      →      v1 = MERGE v4[0:4]
//     v3 = DS_READ_B32 v2                              v3 = MERGE v4[4:4]
//
// An address is seen as a root and a constant, through all sums with constants. The two places must lie behind one
// base: the root, an address on the way to it, or a new sum. Each offset is a byte that counts elements, or every 64th
// one.
//
// Old chips take an offset for what lies outside of local memory when base and offset together do: there, both places
// must be constants.
//
// Reads of one state of memory happen together where the first one stood. Of two writes, the second must directly
// follow the first in the order of memory, and takes it along. So do accesses to the memory that all groups share.
#include <initializer_list>

#include "sc/analysis/data_share.h"
#include "sc/core/build.h"
#include "sc/core/switch_list.h"
#include "sc/opt/accesses/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

struct Forms {
  uint32_t single, pair, every64th;
};
constexpr Forms kForms[] = {
    {op::DS_READ_B32, op::DS_READ2_B32, op::DS_READ2ST64_B32},
    {op::DS_READ_B64, op::DS_READ2_B64, op::DS_READ2ST64_B64},
    {op::DS_WRITE_B32, op::DS_WRITE2_B32, op::DS_WRITE2ST64_B32},
    {op::DS_WRITE_B64, op::DS_WRITE2_B64, op::DS_WRITE2ST64_B64},
};
const Forms* FormsOf(uint32_t opcode) {
  for (const Forms& forms : kForms)
    if (forms.single == opcode) return &forms;
  return nullptr;
}

class DsCombiner {
 public:
  explicit DsCombiner(Compiler* compiler)
      : compiler_(compiler), roots_(compiler->passArena(), 64), addresses_(compiler->passArena()) {}

  void Run() {
    for (SCBlock* block : compiler_->cfg->blocks) {
      roots_ = Roots(compiler_->passArena(), 16);
      constants_ = nullptr;
      place_ = 0;
      for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
        next = inst->GetNextInst();
        ++place_;
        if (inst->IsDataShare() && FormsOf(inst->opcode)) Visit(inst);
      }
    }
    while (!addresses_.empty()) {  // nobody may need the sums that some of them were
      SCInst* sum = addresses_.PopBack();
      if (!sum || !sum->IsLive() || sum->HasReaders() || sum->MustStay() || !sum->IsVectorAlu()) continue;
      for (uint32_t i = 0; i < sum->GetSrcCount(); ++i) addresses_.PushBack(sum->GetSrcDefInst(i));
      sum->Remove();
    }
  }

 private:
  static constexpr uint32_t kMostCandidates = 16;

  struct Base {  // the root and a constant; without an operand: that constant alone
    SCOperand* operand;
    uint32_t sum;
    uint32_t place;  // from where on it is there
  };
  struct Candidate {
    SCInst* inst;
    uint32_t sum;  // its address, from the root
    uint32_t place;
  };
  struct Root {
    explicit Root(Arena* arena) : bases(arena), open(arena) {}
    Vector<Base> bases;
    Vector<Candidate> open;  // accesses that may still find a partner
  };
  using Roots = HashMap<SCOperand*, Root*, IdTraits>;

  // From an address to its root. Names all bases on the way.
  Root* Find(const SCInst* inst, uint32_t* sum) {
    SCSource at = inst->src(0);
    *sum = inst->As<SCInstDataShare>()->offset0;
    Base way[8];
    uint32_t links = 0, passed = 0;
    for (; !at.opnd->IsImm(); ++links) {
      if (at.subloc || at.size != at.opnd->size) return nullptr;
      if (links < 8) way[links] = {at.opnd, passed, place_};
      const SCInst* add = at.opnd->def;
      if (!add || links == 7) break;
      if (add->opcode != op::V_ADD_U32 && add->opcode != op::V_ADD_I32) break;
      const SCInstVectorAlu* alu = add->AsVectorAlu();
      if (alu->clamp || alu->srcNeg || alu->srcAbs || alu->resultExtend || alu->dstWidth != 4) break;
      const bool second = add->GetSrc(1)->IsImm();
      if (!second && !add->GetSrc(0)->IsImm()) break;
      passed += add->GetSrc(second)->immLow;
      at = add->src(!second);
    }
    const bool isConstant = at.opnd->IsImm();
    SCOperand* key = isConstant ? nullptr : at.opnd;
    if (isConstant) passed += at.opnd->immLow;
    *sum += passed;
    Root* root = key ? roots_.Lookup(key) : constants_;
    if (!root) {
      root = new (compiler_->passArena()) Root(compiler_->passArena());
      key ? void(roots_.SetPair(key, root)) : void(constants_ = root);
    }
    for (uint32_t i = links + !isConstant; i-- > 0;)
      if (i < 8) Add(root, {way[i].operand, passed - way[i].sum, place_});
    return root;
  }

  static void Add(Root* root, Base base) {
    for (const Base& other : root->bases)
      if (other.sum == base.sum) return;
    if (root->bases.size() < kMostCandidates) root->bases.PushBack(base);
  }

  void Visit(SCInst* inst) {
    SCInstDataShare* access = inst->As<SCInstDataShare>();
    if (access->memoryOrder || inst->flags & (SCFlagKeep | SCFlagMasked)) return;
    uint32_t sum;
    Root* root = Find(inst, &sum);
    if (!root) return;
    Vector<Candidate>& open = root->open;
    for (uint32_t i = open.size(); i-- > 0;)
      if (MayGoTogether(open[i].inst, inst) && Combine(root, open[i], {inst, sum, place_})) {
        open[i] = open.back();
        open.PopBack();
        return;
      }
    if (open.size() == kMostCandidates) {
      for (uint32_t i = 1; i < open.size(); ++i) open[i - 1] = open[i];
      open.PopBack();
    }
    open.PushBack({inst, sum, place_});
  }

  static bool MayGoTogether(const SCInst* a, const SCInst* b) {
    if (a->opcode != b->opcode || a->GetSrcCount() != b->GetSrcCount() || !a->IsLive()) return false;
    if (a->As<SCInstDataShare>()->gds != b->As<SCInstDataShare>()->gds) return false;
    const uint32_t state = a->IsStore() ? 2 : 1;
    for (uint32_t i = state + 1; i < a->GetSrcCount(); ++i)  // M0
      if (a->GetSrc(i) != b->GetSrc(i)) return false;
    if (!a->IsStore()) return a->GetSrc(state) == b->GetSrc(state);
    return a->GetDst() && b->GetSrc(state) == a->GetDst() && a->GetDst()->uses.size() == 1;
  }

  bool Combine(Root* root, const Candidate& a, const Candidate& b) {
    const Forms& forms = *FormsOf(a.inst->opcode);
    const bool isStore = a.inst->IsStore();
    const uint32_t size = DsElementSizeLog2(forms.single), lowest = int32_t(a.sum - b.sum) < 0 ? a.sum : b.sum;
    if (isStore && a.sum == b.sum) return false;
    const uint32_t from = isStore ? b.place : a.place;  // where the pair stands
    constexpr uint32_t kHighestBase = 0xFFFF0000;       // from which no offset leads back to the start
    const bool foldsAll = (root == constants_ && lowest <= kHighestBase) || compiler_->IsSwitchOn(Switch::FoldLdsOffsets);
    const bool isGlobal = a.inst->As<SCInstDataShare>()->gds;
    for (bool every64th : {false, true}) {
      const uint32_t opcode = every64th ? forms.every64th : forms.pair, shift = size + (every64th ? 6 : 0);
      if (!foldsAll && !compiler_->targetInfo->AllowsDsOffsetFold(opcode, isGlobal)) continue;
      if (!DsOffsetsFit(a.sum - lowest, b.sum - lowest, shift)) continue;
      for (const Base& base : root->bases)
        if (base.place <= from && DsOffsetsFit(a.sum - base.sum, b.sum - base.sum, shift)) {
          Replace(a, b, opcode, base, shift);
          return true;
        }
      Base base = {nullptr, lowest, from};
      if (root != constants_) {
        SCInst* sum =
            Build(compiler_, op::V_ADD_U32, VectorTemp(), root->bases[0].operand, lowest - root->bases[0].sum);
        SCInst* kept = isStore ? b.inst : a.inst;
        kept->block->InsertBefore(kept, sum);
        base.operand = sum->GetDst();
      }
      Add(root, base);
      Replace(a, b, opcode, base, shift);
      return true;
    }
    return false;
  }

  void Replace(const Candidate& a, const Candidate& b, uint32_t opcode, const Base& base, uint32_t shift) {
    const bool isStore = a.inst->IsStore();
    SCInst* kept = isStore ? b.inst : a.inst;
    SCInst* pair = SCInst::Create(compiler_, opcode);
    if (base.operand) pair->SetSrc(0, base.operand);
    else pair->SetSrcImm(0, base.sum);
    if (isStore) pair->CopySrcFrom(1, 1, a.inst);
    for (uint32_t i = 1; i < kept->GetSrcCount(); ++i) pair->CopySrcFrom(i + isStore, i, kept);
    SCInstDataShare* fields = pair->As<SCInstDataShare>();
    fields->offset0 = (a.sum - base.sum) >> shift;
    fields->offset1 = (b.sum - base.sum) >> shift;
    fields->gds = kept->As<SCInstDataShare>()->gds;
    fields->memoryScope = kept->As<SCInstDataShare>()->memoryScope;
    pair->origin = kept->origin;
    kept->block->InsertBefore(kept, pair);
    if (isStore) {
      pair->ReplaceSrcOperand(3, a.inst->GetSrc(2));
      pair->SetDst(0, b.inst->GetDst());
    } else {
      const uint32_t bytes = a.inst->GetDst()->size;
      pair->SetDstRegSized(0, kind::VectorTemp, compiler_->NewRegister(kind::VectorTemp), 2 * bytes);
      SCInst* first = Build(compiler_, op::MERGE, To(a.inst), Part(pair, 0, bytes));
      SCInst* second = Build(compiler_, op::MERGE, To(b.inst), Part(pair, bytes, bytes));
      pair->block->InsertAfter(pair, first);
      pair->block->InsertAfter(first, second);
    }
    for (const Candidate* old : {&a, &b}) {
      addresses_.PushBack(old->inst->GetSrcDefInst(0));
      old->inst->Remove();
    }
  }

  Compiler* compiler_;
  Roots roots_;                // of the block at hand
  Root* constants_ = nullptr;  // likewise, of addresses that are constants
  uint32_t place_ = 0;
  Vector<SCInst*> addresses_;  // of accesses that are gone: what computes them
};

}  // namespace

void PairLocalAccesses(Compiler* compiler) { DsCombiner(compiler).Run(); }

}  // namespace sc
