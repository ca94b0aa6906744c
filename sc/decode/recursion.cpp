// Functions that call themselves, or each other in a circle. A chip keeps no stack of what each lane still has to do,
// so these functions become 32 of their kind, one for each call that waits for the next:
//
//     call 1                      call 10
//     func 1                      func 10              func 11                   func 41
//       …                           …                    …                         …
//       call 1            ──▶       call 11              call 12            …
//       ret                         ret                  ret                       ret
//     endfunc                     endfunc              endfunc                   endfunc
//
// The last one calls nobody: the 33rd call is left out. Only the direct route takes such programs.
#include "sc/analysis/strong_components.h"
#include "sc/core/hash_table.h"
#include "sc/decode/branches.h"
#include "sc/decode/instruction.h"

namespace sc {

using namespace il;

namespace {

constexpr uint32_t kDepth = 32;
constexpr uint64_t kMostWords = 1 << 24;

struct ILFunction {
  uint32_t id, label;
  Vector<uint32_t> callees;
  const uint32_t *begin = nullptr, *end = nullptr;   // from `func` on
  uint32_t circle = 0;               // 0: it is in none
  uint32_t firstLabel = 0;           // of its copies

  ILFunction(uint32_t number, uint32_t name, Arena* arena) : id(number), label(name), callees(arena) {}
};

class Circles : public SCC_BASE<ILFunction> {
 public:
  Circles(Compiler* compiler, const Vector<ILFunction*>& functions) : SCC_BASE(compiler), functions_(functions) {}
  uint32_t count = 0;

 private:
  void Prepare() override { SetNodeCount(functions_.size()); }
  void VisitAll() override {
    for (ILFunction* function : functions_) Visit(function);
  }
  int32_t LastEdgeIndex(ILFunction* function) const override { return int32_t(function->callees.size()) - 1; }
  ILFunction* EdgeTarget(ILFunction* function, int32_t i) const override { return functions_[function->callees[i]]; }
  void ProcessSCC() override {
    if (members.size() == 1 && members[0]->callees.IndexOf(members[0]->id) < 0) return;
    ++count;
    for (ILFunction* function : members) function->circle = count;
  }

  const Vector<ILFunction*>& functions_;
};

}  // namespace

ILWords UnrollRecursion(ILWords program, Compiler* compiler) {
  if (program.count < 2 || !program.hasFunctions) return program;
  Arena* arena = compiler->passArena();
  Vector<ILFunction*> functions(arena);
  HashMap<uint32_t, ILFunction*, IntTraits> byLabel(arena, 16);
  struct Call {
    ILFunction* from;
    uint32_t label;
  };
  Vector<Call> calls(arena);
  const uint32_t *begin = program.il + 2, *end = program.il + program.count;
  ILFunction* current = new (arena) ILFunction(0, 0, arena);   // the main program
  functions.PushBack(current);
  for (const uint32_t *at = begin, *after; at != end; at = after) {
    const uint32_t opcode = OpcodeOf(*at);
    after = SkipInstruction(at, end);
    if (!after) return program;      // damaged: the decoder says so
    if (opcode == IL_func) {
      if (byLabel.Contains(after[-1])) return program;   // likewise
      functions.PushBack(current = new (arena) ILFunction(functions.size(), after[-1], arena));
      byLabel.SetPair(after[-1], current);
      current->begin = at;
    }
    if (HasProperty(opcode, CALL)) calls.PushBack({current, after[-1]});
    if (opcode != IL_end) current->end = after;        // that closes the program, and maybe its last function
    if (opcode == IL_endfunc || opcode == IL_end) current = functions[0];
  }
  for (const Call& call : calls)
    if (const ILFunction* callee = byLabel.Lookup(call.label)) call.from->callees.PushBack(callee->id);
  Circles circles(compiler, functions);
  circles.Run();
  if (!circles.count) return program;

  // Visits each instruction with the function that it belongs to.
  const auto forEach = [&](auto&& act) {
    ILFunction* function = functions[0];
    for (const uint32_t *at = begin, *after; at != end; at = after) {
      const uint32_t opcode = OpcodeOf(*at);
      after = SkipInstruction(at, end);
      if (opcode == IL_func) function = byLabel.Lookup(after[-1]);
      if (opcode == IL_end) function = functions[0];
      act(function, opcode, at, after);
      if (opcode == IL_endfunc) function = functions[0];
    }
  };
  uint32_t label = 0;
  uint64_t words = program.count;
  for (const ILFunction* function : functions) label = std::max(label, function->label);
  for (ILFunction* function : functions) {
    if (!function->circle) continue;
    function->firstLabel = label + 1;
    if (label > UINT32_MAX - kDepth || (words += uint64_t(kDepth) * (function->end - function->begin)) > kMostWords)
      compiler->FatalError(SCFatalProgram);
    label += kDepth;
  }

  auto& code = *new (compiler->compileArena()) ILText(compiler->compileArena());
  code.PushBack(program.il[0]), code.PushBack(program.il[1]);
  const auto copy = [&](const ILFunction* function, uint32_t depth, const uint32_t* at, const uint32_t* after) {
    const uint32_t opcode = OpcodeOf(*at);
    const ILFunction* named = HasProperty(opcode, CALL) || opcode == IL_func ? byLabel.Lookup(after[-1]) : nullptr;
    const bool goesRound = named && named->circle && named->circle == function->circle && opcode != IL_func;
    if (goesRound && depth + 1 == kDepth) return;
    code.Copy(program, at, after);
    if (named && named->circle)
      code.back() = named->firstLabel + (opcode == IL_func ? depth : goesRound ? depth + 1 : 0);
  };
  forEach([&](const ILFunction* function, uint32_t opcode, const uint32_t* at, const uint32_t* after) {
    if (!function->circle) return copy(function, 0, at, after);
    if (opcode != IL_func) return;   // all of it is copied here
    for (uint32_t depth = 0; depth < kDepth; ++depth)
      for (const uint32_t *from = function->begin, *to; from != function->end; from = to) {
        to = SkipInstruction(from, end);
        copy(function, depth, from, to);
      }
  });
  return code.Program();
}

}  // namespace sc
