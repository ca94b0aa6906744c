// Functions that keep their calls.
//
//     b4 (calls f):                                 f:
//       v9 = CALL f, frame, v3, 5                     v1, v2 = FUNCTION_ENTRY
//                                                     s[0:1] = RETURN_ADDRESS
//                                                     …
//                                                     FUNCTION_EXIT v7
//                                                     RETURN s[0:1]
//
// The old IR says at a function's entry which values come from its callers, and behind each call which ones it leaves
// there. Each of their channels is one parameter or result. Memories pass as states, without a register. Where
// parameters and results lie, register allocation decides.
#include "sc/core/object_descriptor.h"
#include "sc/translate/translator.h"

namespace sc {

namespace {

// For each channel that passes by itself; a state is one.
template <class F>
void ForEachChannel(const IRInst* inst, F visit) {
  for (uint32_t c = 0; c < 4; ++c) {
    if (!inst->WritesChannel(c)) continue;
    visit(c);
    if (!inst->HasValueDst()) return;
  }
}

// The parameters' phis, in their order.
template <class F>
void ForEachParameter(const SubrEntryBlock* function, F visit) {
  for (IRInst* phi : function->insts) {
    if (phi->opcode() != IrPhi) return;
    visit(phi);
  }
}

}  // namespace

// One number for all results that are the same value at the function's end. 0: none is needed, for a constant or what
// the function got.
uint32_t IRTranslator::KeyOfResult(const IRInst* result, uint32_t c) const {
  if (result->GetOperand(1)->variable()) return 4 * result->parameter() + c + 1;
  const Definition value = FindDefinition(result, 1, c);
  if (!value.inst || value.inst->IsLiteralDefinition()) return 0;
  const SubrEntryBlock* function = result->block->As<CallBlock>()->callee;
  if (value.inst->block == function && value.inst->opcode() == IrPhi) return 0;
  return 4 * value.inst->id + value.channel + 1;
}

void IRTranslator::FindCalls() {
  cfg->pipelineFlags |= SCCFG::HasCalls;
  callSites_.Resize(ir->nextBlockId);
  for (SubrEntryBlock* function : ir->subroutines) {
    if (function->removed) continue;
    FuncRegion* region = static_cast<FuncRegion*>(BlockOf(function)->region);
    SCCallFrame* frame = region->frame = cfg->CreateDescriptorSlot();
    auto newValue = [&](uint32_t size) {
      return new (compiler->compileArena()) SCCallValue{SCCallValue::Open, 0, size};
    };
    frame->returnAddress = newValue(8);
    ForEachParameter(function, [&](const IRInst* phi) {
      ForEachChannel(phi, [&](uint32_t) { frame->parameters.PushBack(newValue(4)); });
    });
    for (uint32_t i = 0; i < function->callSites.size(); ++i) {
      CallBlock* call = function->callSites[i];
      callSites_[call->id] = i;
      BlockOf(call)->SetCalleeRegion(region, -1);
      for (IRInst* result : call->insts)
        ForEachChannel(result, [&](uint32_t c) {
          const uint32_t key = KeyOfResult(result, c);
          if (!key || resultOf_.Contains(key)) return;
          resultOf_.SetPair(key, frame->results.size());
          frame->results.PushBack(newValue(4));
        });
    }
  }
}

void IRTranslator::BeginFunction(const SubrEntryBlock* function) {
  SCInst* entry = Emit(op::FUNCTION_ENTRY);
  ForEachParameter(function, [&](const IRInst* phi) {
    ForEachChannel(phi, [&](uint32_t c) {
      if (phi->HasValueDst()) NewResult(entry, phi, c);
      else NewState(entry, phi, entry->GetNumDsts());
    });
  });
  Emit(op::RETURN_ADDRESS, ScalarTemp(2));
}

void IRTranslator::Call(CallBlock* old) {
  const uint32_t site = callSites_[old->id];
  const FuncRegion* function = block->callee;
  SCInst* call = Build(compiler, op::CALL, ScalarTemp(2), function->entry);
  call->SetSrcObject(1, function->frame);
  ForEachParameter(old->callee, [&](const IRInst* phi) {
    ForEachChannel(phi, [&](uint32_t c) {
      if (phi->HasValueDst()) SetSource(call, call->GetSrcCount(), phi, site + 1, c);
      else call->SetSrc(call->GetSrcCount(), ResultOf({phi->GetParm(site + 1), 0}).opnd);
    });
  });
  for (IRInst* result : old->insts)
    ForEachChannel(result, [&](uint32_t c) {
      if (const uint32_t key = KeyOfResult(result, c)) {
        const uint32_t i = 1 + resultOf_.Lookup(key);
        if (!result->HasValueDst()) {
          NewState(call, result, i);
        } else if (call->GetDst(i)) {
          SetResult(result, c, call->GetDst(i));
        } else {
          SetResult(result, c, call->SetDstRegSized(i, kind::VectorTemp, compiler->NewRegister(kind::VectorTemp), 4));
        }
        return;
      }
      // What the caller has itself.
      const Definition value = FindDefinition(result, 1, c);
      const bool isArgument = value.inst && !value.inst->IsLiteralDefinition();
      if (!result->HasValueDst()) return SetResult(result, 0, ResultOf({value.inst->GetParm(site + 1), 0}).opnd);
      SCInst* copy = Build(compiler, op::V_MOV_B32, VectorTemp());
      if (isArgument) SetSource(copy, 0, value.inst, site + 1, value.channel);
      else SetSource(copy, 0, result, 1, c);
      SetResult(result, c, Place(copy)->GetDst());
    });
  Place(call);
}

void IRTranslator::EndFunction(const SubrExitBlock* old) {
  SCInst* exit = SCInst::Create(compiler, op::FUNCTION_EXIT);
  for (const CallBlock* call : old->entry->callSites)
    for (IRInst* result : call->insts)
      ForEachChannel(result, [&](uint32_t c) {
        const uint32_t key = KeyOfResult(result, c);
        if (!key) return;
        const uint32_t i = resultOf_.Lookup(key);
        if (i < exit->GetSrcCount() && exit->GetSrc(i)) return;
        if (result->HasValueDst()) SetSource(exit, i, result, 1, c);
        else exit->SetSrc(i, ResultOf(FindDefinition(result, 1, c)).opnd);
      });
  Place(exit);
  Emit(op::RETURN, block->GetFuncRegion()->FindMarkers().returnAddress);
}

}  // namespace sc
