// Vertices of one patch read the same control points. When all lanes of a wave belong to one patch, scalar loads read
// them for all:
//
//     v[4:7] = BUFFER_LOAD_DWORDX4 v1        if the wave has 64 lanes of one patch
//     …                                        s2 = V_READFIRSTLANE v1
//     v[8:11] = BUFFER_LOAD_DWORDX4 v2         s[4:7] = S_BUFFER_LOAD_DWORD s2, …
//                                            else
//                                              v[4:7] = BUFFER_LOAD_DWORDX4 v1, …
//                                            v[4:7], v[8:11] = what was read
//
// The loads of a block share one branch. They gather behind the first one, and what their addresses need goes in front
// of it. Loads whose address doesn't follow from the patch stay as they are: lanes read different points.
#include <algorithm>

#include "sc/analysis/movement.h"
#include "sc/analysis/uniformity.h"
#include "sc/core/build.h"
#include "sc/core/shader_info.h"
#include "sc/stages/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr uint32_t kPatchInGroup = 1;

class UniformReads {
 public:
  explicit UniformReads(Compiler* compiler)
      : compiler_(compiler), cfg_(compiler->cfg), loads_(compiler->passArena()), groups_(compiler->passArena()),
        slice_(compiler->passArena()) {}

  void Run() {
    const SCInst* place = cfg_->known.fromHardware[HwOffChip];
    SCInst* patch = FindPatch();
    if (!place || !place->IsLive() || !patch) return;
    BitVector* exempt = BitVector::Create(compiler_->nextInstId, compiler_->passArena());
    exempt->SetBit(patch->id);
    uniform_ = new (compiler_->passArena()) SCDivergenceAnalysis(compiler_, exempt);
    uniform_->Compute();
    hasMoved_ = BitVector::Create(compiler_->nextInstId, compiler_->passArena());
    isSeen_ = BitVector::Create(compiler_->nextInstId, compiler_->passArena());
    for (SCBlock* block : cfg_->blocks) Gather(block, place->GetDst());
    if (groups_.empty()) return;
    const SCInst* lanes = FindLanes(patch);
    for (uint32_t i = 0; i < groups_.size(); ++i)
      Branch(groups_[i], i + 1 < groups_.size() ? groups_[i + 1] : loads_.size(), lanes);
  }

 private:
  SCInst* FindPatch() const {
    const int32_t reg = compiler_->targetInfo->LocateSystemValue(kPatchInGroup).reg;
    for (SCInst* inst : cfg_->GetMainEntryBlock()->insts) {
      const SCOperand* input = inst->opcode == op::INPUT_VALUE ? inst->GetDst() : nullptr;
      if (input && input->kind == kind::Vgpr && input->reg == reg) return inst;
    }
    return nullptr;
  }

  // The wave's lanes that belong to the first one's patch: both halves of their mask in one.
  const SCInst* FindLanes(SCInst* patch) {
    InstList list(compiler_->passArena());
    SCInst* first = list.Append(op::V_READFIRSTLANE_B32, ScalarTemp(), patch);
    SCInst* same = list.Append(op::V_CMP_U32, MaskTemp(), first, patch, CondEqual);
    SCInst* lanes = list.Append(op::S_BALLOT, ScalarTemp(2), same);
    lanes->flags |= SCFlagCrossLane;
    SCInst* both = list.Append(op::S_AND_B32, ScalarTemp(), Part(lanes, 0, 4), Part(lanes, 4, 4));
    SCBlock* entry = cfg_->GetMainEntryBlock();
    SCInst* behind = entry->GetFirstInst();
    while (behind && behind->IsPhiOrMarker()) behind = behind->GetNextInst();
    for (SCInst* inst : list) behind ? entry->InsertBefore(behind, inst) : entry->Append(inst);
    return both;
  }

  // ---- Which loads

  bool IsRead(const SCInst* inst, const SCOperand* place) const {
    if (inst->opcode < op::BUFFER_LOAD_DWORD || inst->opcode > op::BUFFER_LOAD_DWORDX4) return false;
    return inst->GetSrcCount() == 3 && inst->GetSrc(1) == place && uniform_->IsSrcUniform(inst, 0);
  }

  void Gather(SCBlock* block, const SCOperand* place) {
    bool hasGroup = false;
    for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
      next = inst->GetNextInst();
      if (!IsRead(inst, place)) continue;
      if (!hasGroup || !JoinGroup(inst)) {
        hasGroup = !IsSccNeeded(inst);                      // else no branch can stand here
        if (!hasGroup) continue;
        groups_.PushBack(loads_.size());
      }
      loads_.PushBack(inst);
    }
  }

  // False: it needs what can't stand in front of the others, such as the result of one of them.
  bool JoinGroup(SCInst* load) {
    SCInst* first = loads_[groups_.back()];
    slice_.Clear();
    slice_.PushBack(load);
    bool moves = true;
    for (uint32_t i = 0; i < slice_.size() && moves; ++i)
      for (const SCSource& source : slice_[i]->srcs()) {
        SCInst* made = source.opnd && !source.opnd->IsConstant() ? source.opnd->def : nullptr;
        if (!made || made->block != load->block || made->id < first->id || hasMoved_->TestBit(made->id)) continue;
        if (isSeen_->TestBit(made->id)) continue;
        moves &= made->IsVectorAlu() && !made->row().setsScc && !made->ReadsScc() && !IsUnique(made);
        isSeen_->SetBit(made->id);
        slice_.PushBack(made);
      }
    for (const SCInst* inst : slice_) isSeen_->ClearBit(inst->id);
    if (!moves) return false;
    std::sort(slice_.begin(), slice_.end(), [](const SCInst* a, const SCInst* b) { return a->id < b->id; });
    for (SCInst* inst : slice_) {
      if (inst == load) continue;
      inst->MoveBefore(first);
      hasMoved_->SetBit(inst->id);
    }
    load->MoveAfter(loads_.back());
    return true;
  }

  // ---- Two ways to read

  void Branch(uint32_t begin, uint32_t end, const SCInst* lanes) {
    const IfThenElse* region = cfg_->CreateIfThenElse(loads_[begin]->block, loads_[begin]);
    SCBlock *header = region->entry, *join = region->exit, *together = header->succs[0], *apart = header->succs[1];
    header->Append(Build(compiler_, op::SIF_CMP_U32, lanes, -1, CondEqual));
    InstList loads(compiler_->passArena()), copies(compiler_->passArena()), phis(compiler_->passArena());
    struct Address {
      SCSource lane;
      const SCOperand* place;
      SCInst* scalar;
    };
    Vector<Address> addresses(compiler_->passArena());
    for (uint32_t i = begin; i < end; ++i) {
      SCInst* load = loads_[i];
      const SCInstMemBuf* access = load->As<SCInstMemBuf>();
      const SCSource lane = load->src(0);
      SCInst* address = nullptr;
      for (const Address& known : addresses)
        if (known.lane.opnd == lane.opnd && known.lane.subloc == lane.subloc && known.place == load->GetSrc(1))
          address = known.scalar;
      if (!address) {
        SCInst* first = loads.Append(op::V_READFIRSTLANE_B32, ScalarTemp(), Part(lane));
        address = loads.Append(op::S_ADD_U32, ScalarTemp(), first, load->GetSrc(1));
        addresses.PushBack({lane, load->GetSrc(1), address});
      }
      const uint32_t dwords = load->GetDst()->size / 4;
      SCInst* value = Build(compiler_, op::MERGE, VectorTemp(dwords));
      for (uint32_t at = 0; at < dwords;) {              // scalars come in powers of two
        const uint32_t count = dwords - at == 3 ? 2 : dwords - at;
        SCInst* read = loads.Append(op::S_BUFFER_LOAD_DWORD, ScalarTemp(count), SrcOf(load, 2),
                                    uint32_t(access->immOffset) + 4 * at, address, Set(&SCInstScalarMem::glc, 1));
        for (uint32_t d = 0; d < count; ++d)
          build::Add(value, copies.Append(op::V_MOV_B32, VectorTemp(), Part(read, 4 * d, 4)));
        at += count;
      }
      copies.PushBack(value);
      SCInst* phi = Build(compiler_, op::PHI, To(load));
      build::Add(load, VectorTemp(dwords));
      load->Remove();
      apart->Append(load);
      phi->SetSrc(join->GetPredIndex(together), value->GetDst());
      phi->SetSrc(join->GetPredIndex(apart), load->GetDst());
      phis.PushBack(phi);
    }
    for (const InstList* list : {&loads, &copies})
      for (SCInst* inst : *list) together->Append(inst);
    for (SCInst* phi : phis) join->InsertAfterPhis(phi);
  }

  Compiler* compiler_;
  SCCFG* cfg_;
  SCDivergenceAnalysis* uniform_ = nullptr;
  BitVector *hasMoved_ = nullptr, *isSeen_ = nullptr;    // by instruction
  Vector<SCInst*> loads_;
  Vector<uint32_t> groups_;                              // that share a branch: where each begins
  Vector<SCInst*> slice_;                                // what a load's address needs, and the load
};

}  // namespace

void ReadUniformInputs(Compiler* compiler) { UniformReads(compiler).Run(); }

}  // namespace sc
