// Private arrays that the program fills with constants alone needn't be filled at all: their contents stand behind the
// code, and each load reads them from there.
//
//     a[0] = 7; a[3] = 9; x = a[i]      →      x = *(label + min(4 * i, 16))      label: 7, 0, 0, 9, 0
//
// Elements behind the last one that is written, and behind the array, are the last word: no read leaves the program.
// The stores stay, for whoever else reads the array; the clean-up takes them when nobody does.
#include <algorithm>

#include "sc/opt/private/passes.h"
#include "sc/core/inst_classes.h"
#include "sc/core/object_descriptor.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// Look goes over all instructions first, gathers loads and stored constants and excludes arrays.
// Only then are the words emitted and the loads replaced, so the scan can be given up at any point
// with the program unchanged.
class ConstantArrays {
 public:
  explicit ConstantArrays(SCCFG* cfg)
      : cfg_(cfg), compiler_(cfg->compiler), loads_(compiler_->passArena()), words_(compiler_->passArena()),
        excluded_(compiler_->passArena()) {}

  void Run() {
    if (cfg_->scratchGlobals.empty()) return;
    excluded_.Resize(cfg_->scratchGlobals.size());
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        if (!Look(inst)) return;
    // An array may be excluded by an instruction behind its loads, so loads_ is filtered only now,
    // when excluded_ is final.
    bool any = false;
    for (const SCInst* load : loads_) any |= !excluded_[load->GetSrc(3)->reg];
    if (!any || !hasVariableIndex_) return;
    SCBlock* data = EmitWords();
    for (SCInst* load : loads_)
      if (!excluded_[load->GetSrc(3)->reg]) ReadFrom(data, load);
  }

 private:
  // Unknown differs from a known 0: both are emitted as 0, but only the unknown word still accepts
  // a 7.
  struct Word {
    bool known = false;
    uint32_t value = 0;
  };

  bool IsArray(const SCOperand* operand) const {
    return operand && operand->kind == kind::ScratchGlobalState && uint32_t(operand->reg) < excluded_.size();
  }

  // False: the arrays' contents depend on when they are read.
  bool Look(SCInst* inst) {
    if (inst->opcode == op::BUFFER_LOAD_DWORD && IsArray(inst->GetSrc(3))) {
      const SCInst* state = inst->GetSrcDefInst(3);
      if (!state || state->opcode == op::INPUT_VALUE) excluded_[inst->GetSrc(3)->reg] = true;   // never written
      else {
        loads_.PushBack(inst);
        hasVariableIndex_ |= !inst->GetSrc(0)->IsImm();
      }
      return true;
    }
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      const SCOperand* dst = inst->GetDst(i);
      // Phis and INPUT_VALUE store nothing themselves. What else leaves a new state, except a
      // dword store, may write anything, so its array drops out.
      if (!IsArray(dst) || inst->opcode == op::INPUT_VALUE || inst->IsPhi()) continue;
      if (inst->opcode != op::BUFFER_STORE_DWORD) excluded_[dst->reg] = true;
      else if (!excluded_[dst->reg] && !AddStore(inst, dst->reg)) return false;
    }
    return true;
  }

  // Notes one stored constant. An unsuitable store excludes its own array and gives true, so that
  // the scan goes on. Two different values for one dword give false and end the whole pass, as one
  // table can't hold both; the same value twice is fine.
  bool AddStore(const SCInst* store, uint32_t array) {
    const SCOperand *address = store->GetSrc(0), *value = store->GetSrc(2);
    const SCInst* move = value->GetDefInst();
    if (move && (move->opcode == op::V_MOV_B32 || move->opcode == op::S_MOV_B32) && !move->ModifiesResult() &&
        !move->ModifiesSources() && move->dstWidth == 4)
      value = move->GetSrc(0);
    // A variable address becomes 1, which fails the test for multiples of 4 below. The sum has 64
    // bits lest it wrap to a small place. Address 4 with offset 8 gives place 12, word 3.
    const uint64_t place = address->IsImm() ? uint64_t(address->immLow) + store->As<SCInstMemBuf>()->immOffset : 1;
    if (!value->IsImm() || place % 4 || place / 4 >= cfg_->GetScratchDwords()) return excluded_[array] = true;
    if (words_.size() <= place / 4) words_.Resize(place / 4 + 1);
    Word& word = words_[place / 4];
    if (word.known && word.value != value->immLow) return false;
    word = {true, value->immLow};
    return true;
  }

  SCBlock* EmitWords() {
    SCBlock* data = cfg_->NewBlock();
    data->region = cfg_->GetMainExitBlock()->region;
    // One more word, 0, is where reads behind the end arrive. Behind n words it lies at byte 4 *
    // n, which is last in ReadFrom.
    words_.Resize(words_.size() + 1);
    for (const Word& word : words_) {
      SCInst* inst = SCInst::Create(compiler_, op::LITERAL_WORD);
      inst->SetSrcImm(0, word.value);
      inst->flags |= SCFlagExactRulesOnly;
      data->Append(inst);
    }
    return data;
  }

  void ReadFrom(SCBlock* data, SCInst* load) {
    // Inserts directly in front of the load, so calls must come in the order in which the values
    // are computed.
    auto place = [this, load](uint32_t opcode, uint32_t regKind, uint32_t size) {
      SCInst* inst = SCInst::Create(compiler_, opcode);
      if (regKind) inst->SetDstRegSized(0, regKind, compiler_->NewRegister(regKind), size);
      load->block->InsertBefore(load, inst);
      return inst;
    };
    SCInst* base = place(op::LABEL_ADDRESS, kind::ScalarTemp, 8);
    base->SetSrcBlock(0, data);
    const uint32_t last = 4 * (words_.size() - 1), offset = load->As<SCInstMemBuf>()->immOffset;
    const bool isVector = load->GetSrc(0)->IsVectorRegister();
    SCSource start = load->src(0);
    auto with = [&](uint32_t opcode, uint32_t number) {
      SCInst* inst = place(opcode, isVector ? kind::VectorTemp : kind::ScalarTemp, 4);
      inst->SetSrcImm(0, number);
      inst->SetSrcFull(1, start.opnd, start.subloc, 4);
      start = {inst->GetDst(), 4, 0};
    };
    // The offset has to be added before the minimum is taken. With last = 16, offset 8 and index
    // 12, the sum 20 becomes 16; the other way round, 12 would pass and the read would go to 20.
    // As the minimum is unsigned, a negative sum ends at last, too.
    if (!start.opnd->IsImm()) {
      if (offset) with(isVector ? op::V_ADD_U32 : op::S_ADD_U32, offset);
      with(isVector ? op::V_MIN_U32 : op::S_MIN_U32, last);
    }

    SCInst* now;
    // A scalar or constant address is the same for all lanes: one scalar load does, and a move
    // brings the word into the vector register. For a constant, the minimum is taken right here.
    if (!isVector) {
      SCInst* word = place(op::S_LOAD_DWORD, kind::ScalarTemp, 4);
      word->SetSrc(0, base->GetDst());
      if (start.opnd->IsImm()) word->SetSrcImm(1, std::min(start.opnd->immLow + offset, last));
      else word->SetSrc(1, start.opnd);
      word->SetSrcImm(2, 0);
      now = place(op::V_MOV_B32, 0, 0);
      now->SetSrc(0, word->GetDst());
    } else {
      // The limited offset is unsigned, so an upper half of 0 widens it to 64 bits.
      SCInst* index = place(op::MERGE, kind::VectorTemp, 8);
      index->SetSrc(0, start.opnd);
      index->SetSrcImm(1, 0);
      const SCTargetInfo* target = compiler_->targetInfo;
      if (target->HasHardwareOpcode(op::GLOBAL_LOAD_DWORD, false)) {
        now = place(op::GLOBAL_LOAD_DWORD, 0, 0);
        now->SetSrc(0, base->GetDst());
        now->SetSrc(1, index->GetDst());
      } else {
        SCInst* address = place(op::V_ADD_CO_U64, kind::VectorTemp, 8);
        address->SetSrc(0, base->GetDst());
        address->SetSrc(1, index->GetDst());
        const bool flat = target->HasHardwareOpcode(op::FLAT_LOAD_DWORD, false);
        SCInst* resource = flat ? nullptr : place(op::MERGE, kind::ScalarTemp, 16);   // all of the memory
        now = place(flat ? op::FLAT_LOAD_DWORD : op::BUFFER_LOAD_DWORD, 0, 0);
        now->SetSrc(0, address->GetDst());
        now->SetSrcImm(1, 0);
        if (resource) {
          for (uint32_t i = 0; i < 4; ++i) resource->SetSrcImm(i, i == 3 ? 0x24004 : 0);
          now->SetSrc(2, resource->GetDst());
          SCInstMemBuf* buffer = now->As<SCInstMemBuf>();
          buffer->addr64 = 1;
          buffer->offen = buffer->idxen = 0;
        }
      }
    }
    // The new instruction takes over the result's operand, so its uses stay as they are. The load
    // goes last because place needs it as the point of insertion.
    now->SetDst(0, load->GetDst());
    load->Remove();
  }

  SCCFG* cfg_;
  Compiler* compiler_;
  Vector<SCInst*> loads_;
  Vector<Word> words_;            // by place in the scratch memory
  Vector<bool> excluded_;         // arrays that hold something else, by index
  bool hasVariableIndex_ = false;
};

}  // namespace

void EmbedScratchConstants(Compiler* compiler) { ConstantArrays(compiler->cfg).Run(); }

}  // namespace sc
