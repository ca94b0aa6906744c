// Accesses that stay where they belong: in the program's private arrays, and in buffers whose index or offset the chip
// doesn't test. What can be known now is decided now; otherwise the access gets one more source, the mask of lanes that
// may run it.
#include "sc/transform/passes.h"
#include "sc/core/inst_classes.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/use_map.h"

namespace sc {
namespace {

// The result gets a fresh register of this kind, but the sources stay empty until the caller sets
// them. What is placed later in front of the same instruction stands closer to it, so operands
// must be placed before what reads them.
SCInst* PlaceBefore(SCInst* at, uint32_t opcode, uint32_t regKind) {
  SCInst* inst = SCInst::Create(at->compiler(), opcode);
  inst->SetDstReg(0, regKind, at->compiler()->NewRegister(regKind));
  at->block->InsertBefore(at, inst);
  return inst;
}

// The lanes where the condition holds between the sources that the caller sets are those that run `inst`.
SCInst* AddMask(SCInst* inst, uint32_t condition) {
  SCInst* compare = PlaceBefore(inst, op::V_CMP_U32, kind::MaskTemp);
  compare->As<SCInstVectorOpc>()->condition = condition;
  inst->SetLaneMaskSrc(compare->GetDst());
  return compare;
}

// Gives the index of the source that names a private array, or -1 when there is none; the caller
// must test the sign before it uses the index.
int32_t FindState(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
    if (inst->GetSrc(i) && inst->GetSrc(i)->kind == kind::ScratchGlobalState) return i;
  return -1;
}

}  // namespace

void CheckScratchGlobalBounds(Compiler* compiler) {
  SCUseMap uses(compiler, compiler->passArena());
  uses.Rebuild();
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) {
      SCInstMemBuf* access = inst->As<SCInstMemBuf>();
      const int32_t state = access && (inst->IsLoad() || inst->IsStore()) ? FindState(inst) : -1;
      // The register number of the state is the array's place in scratchGlobals.
      if (state < 0 || uint32_t(inst->GetSrc(state)->reg) >= compiler->cfg->scratchGlobals.size()) continue;
      const ObjectDescriptor* array = compiler->cfg->scratchGlobals[inst->GetSrc(state)->reg];
      const uint64_t end = array->GetAbsoluteOffset() + uint32_t(array->size);
      const SCSource address = inst->src(0);
      if (address.opnd->IsImm()) {
        // The sum is made in 64 bits, so it can't wrap. For an array that ends at 96, address 80
        // and offset 12 give 92 and the access stays; offset 16 gives 96, and it goes.
        if (end > UINT32_MAX || end > uint64_t(address.opnd->immLow) + access->immOffset) continue;
        SCOperand* result = inst->GetDst();
        if (inst->IsStore()) {   // what comes after it now comes after what was before
          // The uses are copied first because the loop takes them out of the map while it runs.
          Vector<SCUse> readers(compiler->passArena());
          if (result) uses.CopyUses(result, readers);
          for (const SCUse& use : readers) {
            use.inst->SetSrc(use.srcIndex, inst->GetSrc(state));
            uses.RemoveUse(result, use);
            uses.AddUse(inst->GetSrc(state), use);
          }
        } else {
          // A load from outside gives zero. Its old result operand moves to the new instruction,
          // so readers need no change. Sizes round up: 4 bytes become one move, 12 bytes a MERGE
          // of three zeros.
          const uint32_t dwords = (result->size + 3) / 4;
          SCInst* zero = SCInst::Create(compiler, dwords == 1 ? op::V_MOV_B32 : op::MERGE);
          zero->SetDst(0, result);
          for (uint32_t i = 0; i < dwords; ++i) zero->SetSrcImm(i, 0);
          block->InsertBefore(inst, zero);
        }
        uses.RemoveInstUses(inst);
        inst->Remove();
        continue;
      }
      SCSource start = {address.opnd, 4, address.subloc};
      // The access adds this offset itself, so the compare has to see the sum; the access keeps
      // its own address and offset.
      if (access->immOffset) {
        const bool scalar = address.opnd->IsScalarRegister();
        SCInst* add = PlaceBefore(inst, scalar ? op::S_ADD_U32 : op::V_ADD_U32,
                                  scalar ? kind::ScalarTemp : kind::VectorTemp);
        add->SetSrcSubloc(0, start.opnd, start.subloc, 4, 0);
        add->SetSrcImm(1, access->immOffset);
        uses.AddInstUses(add);
        start = {add->GetDst(), 4, 0};
      }
      SCInst* inside = AddMask(inst, CondLess);
      inside->SetSrcSubloc(0, start.opnd, start.subloc, 4, 0);
      inside->SetSrcImm(1, uint32_t(end));
      // AddMask gave the access a new source without telling the map. The compare's sources and
      // the mask are entered here, or the map would no longer match the code.
      uses.AddInstUses(inside);
      uses.AddUseOf(inside->GetDst(), inst, inst->GetLaneMaskSrcIndex());
    }
  uses.Verify();
}

bool SCInst::NeedsStoreBoundsMask() const {
  const SCInstMemBuf* store = As<SCInstMemBuf>();
  if (!store || !IsStore() || GetSrcSizeLimit(2) > 4 || store->addr64 || store->addTid) return false;
  const SCOperand* state = GetDst();
  if (state && state->kind >= kind::BufferState && state->kind <= kind::BufferState + 3) return false;
  // Without an index or offset from a register there is no place for each lane that could be
  // compared.
  return store->offen || store->idxen;
}

void AddBufferStoreBoundsMasks(Compiler* compiler) {
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) {
      if (!inst->NeedsStoreBoundsMask()) continue;
      const SCInstMemBuf* store = inst->As<SCInstMemBuf>();
      const SCSource resource = inst->src(3);
      SCSource place = {inst->GetSrc(0), 4, inst->src(0).subloc};   // the index comes first, the offset behind it
      if (!store->offen) {
        // The copy makes sure that the second source of the first sum is a vector register. Index
        // 5, scalar offset 2 and constant 3 give 10 as the place.
        SCInst* index = PlaceBefore(inst, op::V_MOV_B32, kind::VectorTemp);
        index->SetSrcSubloc(0, place.opnd, place.subloc, 4, 0);
        auto add = [&](const SCSource* source, uint32_t constant) {
          SCInst* sum = PlaceBefore(inst, op::V_ADD_U32, kind::VectorTemp);
          if (source) sum->SetSrcSubloc(0, source->opnd, source->subloc, 4, 0); else sum->SetSrcImm(0, constant);
          sum->SetSrc(1, index->GetDst());
          index = sum;
        };
        const SCOperand* scalar = inst->GetSrc(1);
        if (scalar && !(scalar->IsImm() && scalar->immLow == 0)) add(&inst->src(1), 0);
        if (store->immOffset) add(nullptr, store->immOffset);
        place = {index->GetDst(), 4, 0};
      } else if (store->idxen && place.subloc == 0) {
        // Index and offset come as a pair here. If a MERGE made it, the compare reads the index
        // that went in; otherwise it reads the pair's first four bytes.
        const SCInst* pair = inst->GetSrcDefInst(0);
        if (pair && pair->opcode == op::MERGE && pair->GetNumDsts() == 1 && pair->src(0).size == 4)
          place = pair->src(0);
      }
      // The compare is unsigned and strict: with 10 records, place 9 is stored and place 10 isn't,
      // and with no records no lane stores.
      SCInst* inside = AddMask(inst, CondGreater);
      inside->SetSrcSubloc(0, resource.opnd, resource.subloc + 8, 4, 0);   // the buffer's records
      inside->SetSrcSubloc(1, place.opnd, place.subloc, 4, 0);
    }
}

}  // namespace sc
