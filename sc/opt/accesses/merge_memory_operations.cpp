// Neighbouring accesses to buffers become one.
//
//     v1 = BUFFER_LOAD_DWORD v0, 0, s0                        v3:8 = BUFFER_LOAD_DWORDX2 v0, 0, s0
//     v2 = BUFFER_LOAD_DWORD v0, 0, s0 {immOffset=4}    →     v1 = MERGE v3[0:4]
//                                                             v2 = MERGE v3[4:4]
//
// A block's accesses are gathered in groups: what shares address, resource and modes, and may happen at one time. A
// group is found by these. When it closes, its members lie in order of their offsets, and runs without gaps become one
// access each.
//
// Loads happen where the first of them stood. All see the same state of memory. Stores happen where the last of them
// stood: each must follow the one before it directly in the order of memory, and nobody may look in between.
#include <algorithm>

#include "sc/core/build.h"
#include "sc/core/switch_list.h"
#include "sc/opt/accesses/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

enum Family : uint8_t { ScalarLoad, ScalarBufferLoad, Load, TypedLoad, Store, TypedStore, None };

struct Access {
  Family family = None;
  uint32_t bytes = 0;     // in memory
  bool isSigned = false;  // less than a dword, extended so
};

Access AccessOf(const SCInst* inst) {
  const auto bytes = [inst](uint32_t i) { return uint32_t(inst->src(i).size); };
  switch (inst->opcode) {
    case op::S_LOAD_DWORD: return {ScalarLoad, inst->GetDst()->size};
    case op::S_BUFFER_LOAD_DWORD: return {ScalarBufferLoad, inst->GetDst()->size};
    case op::BUFFER_LOAD_DWORD:
    case op::BUFFER_LOAD_DWORDX2:
    case op::BUFFER_LOAD_DWORDX3:
    case op::BUFFER_LOAD_DWORDX4: return {Load, inst->GetDst()->size};
    case op::BUFFER_LOAD_SBYTE: return {Load, 1, true};
    case op::BUFFER_LOAD_UBYTE: return {Load, 1};
    case op::BUFFER_LOAD_SSHORT: return {Load, 2, true};
    case op::BUFFER_LOAD_USHORT: return {Load, 2};
    case op::TBUFFER_LOAD_FORMAT_X:
    case op::TBUFFER_LOAD_FORMAT_XY:
    case op::TBUFFER_LOAD_FORMAT_XYZ:
    case op::TBUFFER_LOAD_FORMAT_XYZW: return {TypedLoad, inst->GetDst()->size};
    case op::BUFFER_STORE_DWORD:
    case op::BUFFER_STORE_DWORDX2:
    case op::BUFFER_STORE_DWORDX3:
    case op::BUFFER_STORE_DWORDX4: return {Store, bytes(2)};
    case op::TBUFFER_STORE_FORMAT_X:
    case op::TBUFFER_STORE_FORMAT_XY:
    case op::TBUFFER_STORE_FORMAT_XYZ:
    case op::TBUFFER_STORE_FORMAT_XYZW: return {TypedStore, bytes(2)};
  }
  return {};
}

uint32_t OpcodeFor(Family family, uint32_t bytes, uint32_t scalar) {
  constexpr uint32_t kByDwords[][4] = {
      {op::BUFFER_LOAD_DWORD, op::BUFFER_LOAD_DWORDX2, op::BUFFER_LOAD_DWORDX3, op::BUFFER_LOAD_DWORDX4},
      {op::TBUFFER_LOAD_FORMAT_X, op::TBUFFER_LOAD_FORMAT_XY, op::TBUFFER_LOAD_FORMAT_XYZ,
       op::TBUFFER_LOAD_FORMAT_XYZW},
      {op::BUFFER_STORE_DWORD, op::BUFFER_STORE_DWORDX2, op::BUFFER_STORE_DWORDX3, op::BUFFER_STORE_DWORDX4},
      {op::TBUFFER_STORE_FORMAT_X, op::TBUFFER_STORE_FORMAT_XY, op::TBUFFER_STORE_FORMAT_XYZ,
       op::TBUFFER_STORE_FORMAT_XYZW}};
  return family < Load ? scalar : kByDwords[family - Load][bytes / 4 - 1];
}

struct SCMergeMemOpElement {
  SCInst* inst;
  int32_t offset;     // bytes, from what the group shares
  uint32_t position;  // in the block
  Access access;
};

// Accesses that may become one.
struct SCMergeMemOp {
  SCMergeMemOp(Arena* arena, SCInst* inst, Family f) : founder(inst), family(f), elements(arena) {}

  SCInst* founder;
  Family family;
  SCOperand* base = nullptr;  // of scalar loads: a register to which constants are added
  Vector<SCMergeMemOpElement> elements;
  SCMergeMemOp* next = nullptr;  // another one of the same hash
};

bool IsSameSource(const SCSource& a, const SCSource& b) {
  if (!a.opnd || !b.opnd) return a.opnd == b.opnd;
  if (a.opnd->IsImm() && b.opnd->IsImm()) return a.opnd->imm == b.opnd->imm;
  return a.opnd == b.opnd && a.size == b.size && a.subloc == b.subloc;
}

class SCMergeMemOpPass {
 public:
  explicit SCMergeMemOpPass(Compiler* compiler)
      : compiler_(compiler),
        loads_(compiler->passArena()),
        scalarLoads_(compiler->passArena()),
        widestScalar_(compiler->targetInfo->GetSgprBudget() >= 90 ? 32 : 16) {}

  void Run() {
    for (SCBlock* block : compiler_->cfg->blocks) {
      position_ = 0;
      for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
        next = inst->GetNextInst();  // merged loads come to stand in front of it, merged stores behind the last one
        ++position_;
        Visit(inst);
      }
      CloseStores();
      CloseLoads(loads_);
      CloseLoads(scalarLoads_);
    }
  }

 private:
  // Open groups of a block, and where they are found by what their members share.
  struct Groups {
    explicit Groups(Arena* arena) : all(arena), byHash(arena, 16) {}
    Vector<SCMergeMemOp*> all;
    HashMap<uint32_t, SCMergeMemOp*, IntTraits> byHash;
  };

  void Visit(SCInst* inst) {
    const Access access = AccessOf(inst);
    const bool isStore = access.family >= Store;
    if (access.family != None && CanMerge(inst)) {
      if (isStore) {
        AddStore(inst, access);
      } else {
        if (stores_ && access.family >= Load && StateIndex(stores_->founder) < 0 && StateIndex(inst) < 0) CloseStores();
        AddLoad(inst, access);
      }
    } else if (inst->IsLoad() || inst->IsStore() || inst->IsAtomic() || inst->opcode == op::FENCE ||
               inst->opcode == op::CALL) {
      CloseStores();
    }
    // Where no state of memory is named, only the order tells what a load sees. Scalar loads read what nobody writes.
    const bool writes = (inst->IsStore() || inst->IsAtomic()) && !WritesOwnMemory(inst);
    if (writes || inst->opcode == op::FENCE || inst->opcode == op::CALL) CloseLoads(loads_);
  }

  // Local or private memory: no buffer is there.
  static bool WritesOwnMemory(const SCInst* inst) {
    if (const SCInstDataShare* share = inst->As<SCInstDataShare>()) return !share->gds;
    for (const SCSource& source : inst->srcs())
      if (source.opnd && source.opnd->kind == kind::ScratchGlobalState) return true;
    return false;
  }

  bool CanMerge(const SCInst* inst) const {
    if (inst->flags & (SCFlagKeep | SCFlagMasked | SCFlagMaySkip | SCFlagCrossLane)) return false;
    if (inst->Is<SCInstScalarMem>()) {
      const SCSource& offset = inst->src(1);
      return inst->GetNumDsts() == 1 && inst->GetDst()->kind == kind::ScalarTemp &&
             (offset.opnd->IsImm() || (!offset.subloc && offset.size == offset.opnd->size));
    }
    const SCInstMemBuf* buffer = inst->As<SCInstMemBuf>();
    if (!buffer || buffer->tfe || buffer->addTid || buffer->rangeCheck || buffer->memoryOrder) return false;
    if (const SCInstTbuf* typed = inst->As<SCInstTbuf>())
      if (typed->dataFormat || typed->numFormat || typed->fetch) return false;
    if (const SCInstUbufLoad* load = inst->As<SCInstUbufLoad>())
      if (load->lds || load->GetDst()->kind != kind::VectorTemp) return false;
    if (inst->IsStore() && compiler_->IsSwitchOn(Switch::BoundsCheckStores)) return false;  // each has its own bounds
    uint32_t states = 0;
    for (const SCSource& source : inst->srcs()) {
      if (!source.opnd) continue;
      if (source.opnd->kind == kind::ScratchGlobalState || source.opnd->kind == kind::BufferState) return false;
      states += source.opnd->IsSpecialRegKind();
    }
    return states <= 1;
  }

  // ---- Loads

  void AddLoad(SCInst* inst, Access access) {
    SCOperand* base = nullptr;
    int32_t offset = 0;
    if (access.family < Load) offset = SplitScalarOffset(inst, &base);
    else offset = inst->As<SCInstMemBuf>()->immOffset;
    Groups& groups = access.family < Load ? scalarLoads_ : loads_;
    uint32_t hash = access.family + (base ? base->reg + 1 : 0);
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (i != 1 || access.family >= Load) hash = hash * 31 + HashOf(inst->src(i));
    SCMergeMemOp* group = groups.byHash.Lookup(hash);
    while (group && !Fits(group, inst, access.family, base)) group = group->next;
    if (!group) {
      group = new (compiler_->passArena()) SCMergeMemOp(compiler_->passArena(), inst, access.family);
      group->base = base;
      group->next = groups.byHash.SetPair(hash, group);
      groups.all.PushBack(group);
    }
    group->elements.PushBack({inst, offset, position_, access});
  }

  static uint32_t HashOf(const SCSource& source) {
    if (!source.opnd) return 0;
    return source.opnd->IsImm() ? source.opnd->immLow
                                : source.opnd->kind * 1000003 + source.opnd->reg * 17 + source.subloc;
  }

  // A register offset that is the sum of another one and a constant counts as that.
  static int32_t SplitScalarOffset(const SCInst* inst, SCOperand** base) {
    const SCSource& source = inst->src(1);
    if (source.opnd->IsImm()) return source.opnd->immLow;
    *base = source.opnd;
    const SCInst* sum = source.opnd->def;
    if (!sum || inst->opcode == op::S_LOAD_DWORD || (sum->opcode != op::S_ADD_I32 && sum->opcode != op::S_ADD_U32))
      return 0;
    const bool second = sum->GetSrc(1)->IsImm();
    const SCSource& rest = sum->src(!second);
    if (!sum->GetSrc(second)->IsImm() || rest.opnd->kind != kind::ScalarTemp || rest.subloc ||
        rest.size != rest.opnd->size)
      return 0;
    *base = rest.opnd;
    return sum->GetSrc(second)->immLow;
  }

  static bool Fits(const SCMergeMemOp* group, const SCInst* inst, Family family, const SCOperand* base) {
    const SCInst* founder = group->founder;
    if (group->family != family || group->base != base || founder->GetSrcCount() != inst->GetSrcCount()) return false;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      const bool differs = family < Load ? i == 1 : family >= Store && (i == 2 || inst->GetSrc(i)->IsSpecialRegKind());
      if (!differs && !IsSameSource(founder->src(i), inst->src(i))) return false;
    }
    if (const SCInstScalarMem* scalar = inst->As<SCInstScalarMem>())
      return scalar->glc == static_cast<const SCInstScalarMem*>(founder)->glc;
    const SCInstMemBuf &a = *static_cast<const SCInstMemBuf*>(founder), &b = *static_cast<const SCInstMemBuf*>(inst);
    return a.idxen == b.idxen && a.offen == b.offen && a.addr64 == b.addr64 && a.glc == b.glc && a.slc == b.slc &&
           a.knownStride == b.knownStride && a.memoryScope == b.memoryScope;
  }

  void CloseLoads(Groups& groups) {
    if (groups.all.empty()) return;
    for (SCMergeMemOp* group : groups.all)
      if (group->elements.size() > 1) Merge(group);
    groups = Groups(compiler_->passArena());
  }

  // ---- Stores: the block has one open group at most

  static int32_t StateIndex(const SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (inst->GetSrc(i) && inst->GetSrc(i)->IsSpecialRegKind()) return i;
    return -1;
  }

  // What comes behind it in the order of memory comes behind the one before it.
  static void HandOnState(const SCInst* store) {
    const int32_t state = StateIndex(store);
    while (state >= 0 && !store->GetDst()->uses.empty()) {
      const SCUse use = store->GetDst()->uses[0];
      use.inst->ReplaceSrcOperand(use.srcIndex, store->GetSrc(state));
    }
  }

  // Whether it comes directly behind the other one in the order of memory.
  static bool Follows(const SCInst* inst, const SCInst* last) {
    const int32_t i = StateIndex(inst);
    const SCOperand* state = last->GetDst();
    if (i < 0 || !state) return i < 0 && (!state || state->uses.empty());
    return inst->GetSrc(i) == state && state->uses.size() == 1;
  }

  void AddStore(SCInst* inst, Access access) {
    const int32_t offset = inst->As<SCInstMemBuf>()->immOffset;
    bool fits = stores_ && Fits(stores_, inst, access.family, nullptr) && Follows(inst, stores_->elements.back().inst);
    if (fits && (StateIndex(inst) >= 0 || !inst->HasReaders()))
      for (const SCMergeMemOpElement& other : stores_->elements)
        if (other.offset == offset && other.access.bytes == access.bytes &&
            IsSameSource(other.inst->src(2), inst->src(2))) {
          HandOnState(inst);  // memory has that already
          inst->Remove();
          return;
        }
    if (fits)
      for (const SCMergeMemOpElement& other : stores_->elements)
        fits &= offset + int32_t(access.bytes) <= other.offset || other.offset + int32_t(other.access.bytes) <= offset;
    if (!fits) {
      CloseStores();
      stores_ = new (compiler_->passArena()) SCMergeMemOp(compiler_->passArena(), inst, access.family);
    }
    stores_->elements.PushBack({inst, offset, position_, access});
    if (stores_->elements.size() == 16) CloseStores();
  }

  void CloseStores() {
    if (stores_ && stores_->elements.size() > 1) Merge(stores_);
    stores_ = nullptr;
  }

  // ---- A closed group

  // What a program reads in front of a buffer is 0, but a wide access that begins there would make all of it 0. Pointers
  // lie far behind a buffer's start; indexes may name one of its first rows.
  static bool MayBeginInFront(const SCMergeMemOp* group, int32_t offset) {
    const SCOperand* base = group->base;
    return group->family == ScalarBufferLoad && offset < 0 &&
           (!base || (base->def && base->def->opcode == op::S_LSHL_B32));
  }

  void Merge(SCMergeMemOp* group) {
    Vector<SCMergeMemOpElement>& elements = group->elements;
    std::sort(elements.begin(), elements.end(), [](const SCMergeMemOpElement& a, const SCMergeMemOpElement& b) {
      return a.offset != b.offset ? a.offset < b.offset : a.position < b.position;
    });
    for (uint32_t first = 0, count; first < elements.size(); first += count) {
      uint32_t bytes = elements[first].access.bytes;
      count = 1;
      if (MayBeginInFront(group, elements[first].offset)) continue;
      for (; first + count < elements.size(); ++count) {
        const SCMergeMemOpElement& next = elements[first + count];
        if (next.offset != elements[first].offset + int32_t(bytes) || bytes % next.access.bytes) break;
        bytes += next.access.bytes;
      }
      while (count > 1 && !IsWidth(group->family, &elements[first], count, bytes))
        bytes -= elements[first + --count].access.bytes;
      if (count == 1) continue;
      if (group->family >= Store) MergeStores(group->family, &elements[first], count, bytes);
      else MergeLoads(group->family, &elements[first], count, bytes);
    }
  }

  // Whether one access can be that wide. Its members stand near each other, lest it takes registers for long.
  bool IsWidth(Family family, const SCMergeMemOpElement* run, uint32_t count, uint32_t bytes) const {
    uint32_t lowest = ~0u, highest = 0, widest = 0;
    for (uint32_t i = 0; i < count; ++i) {
      lowest = run[i].position < lowest ? run[i].position : lowest;
      highest = run[i].position > highest ? run[i].position : highest;
      widest = run[i].access.bytes > widest ? run[i].access.bytes : widest;
    }
    if (highest - lowest > 16 || bytes % 4 || widest < 4) return false;
    return family < Load ? bytes <= widestScalar_ && !(bytes & (bytes - 1)) : bytes <= 16;
  }

  SCInst* MakeWide(Family family, const SCInst* first, uint32_t bytes) {
    SCInst* wide = SCInst::Create(compiler_, OpcodeFor(family, bytes, first->opcode));
    for (uint32_t i = 0; i < first->GetSrcCount(); ++i) wide->CopySrcFrom(i, i, first);
    wide->flags |= first->flags & SCFlagReplacement;
    if (SCInstMemBuf* to = wide->As<SCInstMemBuf>()) {
      const SCInstMemBuf* from = static_cast<const SCInstMemBuf*>(first);
      to->immOffset = from->immOffset, to->knownStride = from->knownStride;
      to->idxen = from->idxen, to->offen = from->offen, to->addr64 = from->addr64;
      to->glc = from->glc, to->slc = from->slc, to->memoryScope = from->memoryScope;
    } else {
      static_cast<SCInstScalarMem*>(wide)->glc = static_cast<const SCInstScalarMem*>(first)->glc;
    }
    return wide;
  }

  void MergeLoads(Family family, SCMergeMemOpElement* run, uint32_t count, uint32_t bytes) {
    SCInst* leader = run[0].inst;
    for (uint32_t i = 1, at = run[0].position; i < count; ++i)
      if (run[i].position < at) leader = run[i].inst, at = run[i].position;
    const uint32_t k = family < Load ? kind::ScalarTemp : kind::VectorTemp;
    SCInst* wide = MakeWide(family, run[0].inst, bytes);
    wide->SetDstRegSized(0, k, compiler_->NewRegister(k), bytes);
    wide->origin = leader->origin;
    // The lowest offset may be computed between the two.
    if (SCInst* sum = family < Load ? wide->GetSrcDefInst(1) : nullptr)
      for (SCInst* at = leader; at && at != run[0].inst; at = at->GetNextInst())
        if (at == sum) {
          sum->MoveBefore(leader);
          break;
        }
    leader->block->InsertBefore(leader, wide);
    SCInst* last = wide;
    uint32_t cursor = 0;
    for (uint32_t i = 0; i < count; cursor += run[i++].access.bytes) {
      SCInst* old = run[i].inst;
      SCInst* part;
      if (run[i].access.bytes >= 4) {
        part = Build(compiler_, op::MERGE, To(old), Part(wide, cursor, old->GetDst()->size));
      } else {
        part = Build(compiler_, run[i].access.isSigned ? op::V_BFE_I32 : op::V_BFE_U32, To(old),
                     Part(wide, cursor & ~3u, 4), cursor % 4 * 8, run[i].access.bytes * 8);
      }
      last->block->InsertAfter(last, part);
      last = part;
      old->Remove();
    }
  }

  void MergeStores(Family family, SCMergeMemOpElement* run, uint32_t count, uint32_t bytes) {
    SCInst* latest = run[0].inst;
    for (uint32_t i = 1, at = run[0].position; i < count; ++i)
      if (run[i].position > at) latest = run[i].inst, at = run[i].position;
    SCInst* data = Build(compiler_, op::MERGE, VectorTemp(bytes / 4));
    for (uint32_t i = 0; i < count; ++i) data->CopySrcFrom(i, 2, run[i].inst);
    SCInst* wide = MakeWide(family, run[0].inst, bytes);
    wide->SetSrc(2, data->GetDst());
    wide->origin = data->origin = latest->origin;
    const int32_t state = StateIndex(latest);
    latest->block->InsertAfter(latest, data);
    latest->block->InsertAfter(data, wide);
    for (uint32_t i = 0; i < count; ++i)
      if (run[i].inst != latest) HandOnState(run[i].inst);
    if (state >= 0) wide->ReplaceSrcOperand(state, latest->GetSrc(state));
    if (latest->GetDst()) wide->SetDst(0, latest->GetDst());
    for (uint32_t i = 0; i < count; ++i) run[i].inst->Remove();
  }

  Compiler* compiler_;
  Groups loads_, scalarLoads_;
  SCMergeMemOp* stores_ = nullptr;  // of these, one group is open at most
  const uint32_t widestScalar_;     // bytes
  uint32_t position_ = 0;
};

}  // namespace

void MergeMemoryOperations(Compiler* compiler) { SCMergeMemOpPass(compiler).Run(); }

}  // namespace sc
