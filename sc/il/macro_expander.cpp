/*
 * Expands a token stream in two passes that walk it with the same function, Next. The first pass
 * collects the macros, the functions, the highest register numbers and the labels that are taken.
 * The second copies the program and puts bodies in place of calls, with new registers and labels.
 * It needs the first one complete, because a call may come before what it calls and a new number
 * must not meet one that is used further on. What can't be read throws Stop from any depth, and
 * Run turns that into the result.
 */
#include "sc/il/macro_expander.h"

#include <algorithm>
#include <bitset>
#include <deque>
#include <new>
#include <unordered_map>
#include <unordered_set>

#include "sc/il/layout.h"

namespace sc::il {

namespace {


constexpr uint32_t kUavIds = 1024;
// No program comes near these; a macro that calls itself does.
constexpr int kDeepest = 256;
// Depth alone doesn't bound the work: when each macro calls the next one twice, 30 levels make
// 2^30 expansions. Steps are counted over both passes together.
constexpr uint32_t kMostSteps = 1u << 22;
constexpr size_t kMostTokens = 1u << 24;

struct Stop {};  // ends the expansion with Expansion::Unreadable

// New numbers for the registers of one expansion.
struct Bases {
  uint32_t in, out, temp, literal;
};

// The registers of one kind that a macro's body uses, each with its place in the order of first use.
class Registers {
 public:
  // Keeps the first place when a number comes again: r7, r2, r7 gives r7 place 0 and r2 place 1,
  // and the size is 2. So a body that uses two registers far apart takes up two new numbers, not
  // the whole range.
  void Add(uint32_t number) {
    // High numbers go to the map, because the vector would have to grow to the number itself.
    uint32_t& place = number < kNear ? Near(number) : far_[number];
    if (!place) place = ++count_;
  }
  uint32_t size() const { return count_; }
  uint32_t PlaceOf(uint32_t number) const {
    if (number < near_.size() && near_[number]) return near_[number] - 1;
    const auto found = far_.find(number);
    if (found == far_.end()) throw Stop();
    return found->second - 1;
  }

 private:
  static constexpr uint32_t kNear = 1 << 14;
  uint32_t& Near(uint32_t number) {
    if (number >= near_.size()) near_.resize(number + 1);
    return near_[number];
  }

  uint32_t count_ = 0;
  std::vector<uint32_t> near_;                    // by number, the place + 1; 0: not used
  std::unordered_map<uint32_t, uint32_t> far_;    // likewise, of high numbers
};

struct Macro {
  uint32_t id;
  const uint32_t* body = nullptr;  // null: called, but not defined yet
  uint32_t inputs = 0, outputs = 0;
  bool outlined = false;
  Registers temps, literals;
  std::vector<uint32_t> labels;    // that it defines
  // Of an outlined macro, once it is called or emitted.
  bool placed = false;
  uint32_t functionId = 0;
  Bases bases = {};
};

struct Function {
  const uint32_t* body;
  bool inlinable = true;  // no return but at its end
  std::vector<uint32_t> labels = {};
};

// New numbers for the labels of what is copied into another function, where they may stand already.
using Labels = std::unordered_map<uint32_t, uint32_t>;

// What is being expanded, and whose registers are renamed.
struct Frame {
  enum Kind { Program, MacroBody, InlinedFunction } kind = Program;
  // Null for the program and for inlined functions, whose registers keep their numbers.
  const Macro* macro = nullptr;
  Bases bases = {};
  int depth = 0;
  Labels labels = {};
};

class MacroExpander {
 public:
  MacroExpander(const uint32_t* tokens, uint32_t count) : begin(tokens), end(tokens + count) {}

  ExpandedProgram Run() {
    try {
      const uint32_t* program = Scan();
      output.tokens.reserve(end - begin);
      // Without registers the highest number is ~0u, and adding 1 wraps it to 0.
      nextTemp = highestTemp + 1;
      nextLiteral = highestLiteral + 1;
      Emit(program[0]);
      Emit(program[1]);
      Expand(program + 2, {});
      // Newest first; one may place another one that it calls.
      for (size_t i = macros.size(); i--;) EmitOutlined(macros[i]);
      // Expand stops at the end token and doesn't copy it, so that the outlined functions can
      // stand before this one.
      Emit(IL_end);
    } catch (const Stop&) {
      output.result = Expansion::Unreadable;
    } catch (const std::bad_alloc&) {
      output = {Expansion::OutOfMemory};
    }
    return std::move(output);
  }

 private:
  // ---- First pass: what is defined, and which numbers are taken

  const uint32_t* Scan();  // the language token
  const uint32_t* ScanDefinition(const uint32_t* definition);
  const uint32_t* ScanOperand(const uint32_t* at, Macro* macro);
  const uint32_t* ScanInstruction(const uint32_t* at, Macro* macro);
  Macro& MacroOf(uint32_t id);

  // ---- Second pass

  const uint32_t* Expand(const uint32_t* at, const Frame& frame);
  void ExpandCall(const uint32_t* at, const Frame& frame);
  void EmitOutlined(Macro& macro);
  void Place(Macro& macro);
  Bases NewBases(const Macro& macro);
  Labels NewLabels(const std::vector<uint32_t>& own);
  void CopyInstruction(const uint32_t* at, const uint32_t* after, const InstructionLayout& layout, const Frame& frame);
  const uint32_t* CopyOperand(const uint32_t* at, const Frame& frame);
  void EmitTemp(uint32_t number) { EmitRegister(RegisterTypeBits(reg::r), number); }
  void EmitRegister(uint32_t token, uint32_t number);
  void Emit(uint32_t token) { output.tokens.push_back(token); }
  void Emit(const uint32_t* from, const uint32_t* to) { output.tokens.insert(output.tokens.end(), from, to); }

  // The instruction's end. Stops at what can't be expanded, and when the expansion has no end.
  const uint32_t* Next(const uint32_t* at) {
    InstructionLayout layout;
    return Next(at, layout);
  }
  const uint32_t* Next(const uint32_t* at, InstructionLayout& layout) {
    const uint32_t* after = SkipInstruction(at, end, IsArena(*at), layout);
    if (!after || HasProperty(OpcodeOf(*at), NOEXPAND)) throw Stop();
    if (++steps > kMostSteps || output.tokens.size() > kMostTokens) throw Stop();
    return after;
  }
  // Whether nothing but the function's end follows: the code generator writes two returns there.
  bool EndsFunction(const uint32_t* at) {
    while (at != end && (OpcodeOf(*at) == IL_comment || OpcodeOf(*at) == IL_ret)) at = Next(at);
    return at == end || OpcodeOf(*at) == IL_endfunc || OpcodeOf(*at) == IL_func || OpcodeOf(*at) == IL_end;
  }
  bool IsArena(uint32_t token) const { return IsUavOpcode(token) && arenas[ControlOf(token) % kUavIds]; }
  void NoteUav(uint32_t token);

  const uint32_t* const begin;
  const uint32_t* const end;
  // A deque, because frames and ExpandCall keep references to macros, and adding one at the end
  // doesn't move the others.
  std::deque<Macro> macros;                         // in the order in which they are met
  std::unordered_map<uint32_t, size_t> macroIndex;  // by id
  std::unordered_map<const uint32_t*, const uint32_t*> definitionEnds;
  std::unordered_map<uint32_t, Function> functions;  // by id; the last one of each
  uint32_t highestTemp = ~0u, highestLiteral = ~0u;  // none yet
  uint32_t nextTemp = 0, nextLiteral = 0, nextFunctionId = 1, nextLabel = 0;
  std::unordered_set<uint32_t> labels;               // all numbers that are taken
  bool hasEndmain = false;
  std::bitset<kUavIds> arenas;
  uint32_t steps = 0;
  ExpandedProgram output;
};

uint32_t NumberOf(const uint32_t* operand) {
  return (*operand & 0xffff) | (*operand & kLongNumber ? operand[1] << 16 : 0);
}

// Its last word is a label's number.
bool NamesLabel(uint32_t opcode) {
  return opcode == IL_label || opcode == IL_branch || opcode == IL_branch_logicalz || opcode == IL_branch_logicalnz;
}

void Raise(uint32_t& highest, uint32_t number) {
  if (highest == ~0u || number > highest) highest = number;
}

// ---- First pass ----

Macro& MacroExpander::MacroOf(uint32_t id) {
  auto [found, isNew] = macroIndex.emplace(id, macros.size());
  if (isNew) macros.push_back({id});
  return macros[found->second];
}

const uint32_t* MacroExpander::Scan() {
  const uint32_t* at = begin;
  while (at != end && (OpcodeOf(*at) == IL_comment || OpcodeOf(*at) == IL_mdef))
    at = OpcodeOf(*at) == IL_mdef ? ScanDefinition(at) : Next(at);
  if (end - at < 2) throw Stop();
  const uint32_t* program = at;
  Function* function = nullptr;  // the one that the scan is in
  for (at += 2; at != end && OpcodeOf(*at) != IL_end;) {
    const uint32_t opcode = OpcodeOf(*at);
    if (opcode == IL_mdef) {
      at = ScanDefinition(at);
      continue;
    }
    const uint32_t* after = ScanInstruction(at, nullptr);
    if (opcode == IL_func) {
      const uint32_t id = after[-1];
      nextFunctionId = std::max(nextFunctionId, id + 1);
      // A later function with the same id replaces the earlier one with its labels. The pointer
      // holds while the map grows, since an unordered_map doesn't move its elements.
      function = &(functions[id] = {after});
    } else if (opcode == IL_endfunc) {
      function = nullptr;
    } else if ((opcode == IL_ret_logicalz || opcode == IL_ret_logicalnz) && function) {
      // Copied into a caller, a conditional return would leave the caller.
      function->inlinable = false;
    } else if (opcode == IL_label && function) {
      function->labels.push_back(after[-1]);
    } else if (opcode == IL_ret && function) {
      // A plain return may be followed by comments and more returns; ret_dyn below must stand
      // right before endfunc.
      if (!EndsFunction(after)) function->inlinable = false;
    } else if (opcode == IL_ret_dyn && function) {
      if (after == end || OpcodeOf(*after) != IL_endfunc) function->inlinable = false;
    }
    hasEndmain |= opcode == IL_endmain;
    at = after;
  }
  arenas.reset();  // the second pass meets the declarations again
  return program;
}

const uint32_t* MacroExpander::ScanDefinition(const uint32_t* definition) {
  const uint32_t* after = Next(definition);
  // The shape word holds the inputs in bits 0-7, the outputs in bits 8-15 and the outline flag in
  // bit 16: 0x00010102 is an outlined macro with two inputs and one output.
  const uint32_t id = ControlOf(definition[0]), shape = definition[1];
  // The first definition of an id stays, unlike with functions. Later ones are still walked to
  // find where they end.
  if (Macro& macro = MacroOf(id); !macro.body) {
    macro.body = after;
    macro.inputs = shape & 0xff;
    macro.outputs = shape >> 8 & 0xff;
    macro.outlined = shape >> 16 & 1;
  }
  for (const uint32_t* at = after; at != end; at = after) {
    after = ScanInstruction(at, &MacroOf(id));  // a call in the body may add a macro
    if (OpcodeOf(*at) == IL_mend || OpcodeOf(*at) == IL_end) break;
  }
  return definitionEnds[definition] = after;
}

const uint32_t* MacroExpander::ScanInstruction(const uint32_t* at, Macro* macro) {
  InstructionLayout layout;
  // Next checks that the whole instruction lies in the stream; ScanOperand relies on it and checks
  // nothing.
  const uint32_t* after = Next(at, layout);
  NoteUav(*at);
  const uint32_t* operand = layout.operands;
  for (uint32_t i = layout.dsts + layout.srcs; i; --i) operand = ScanOperand(operand, macro);
  // A number is taken even if only a branch names it. But a macro owns just the labels that it
  // defines, and only those are renamed with each inlined copy.
  if (NamesLabel(OpcodeOf(*at))) labels.insert(after[-1]);
  if (macro && OpcodeOf(*at) == IL_label) macro->labels.push_back(after[-1]);
  if (OpcodeOf(*at) == IL_mcall) MacroOf(ControlOf(*at));
  return after;
}

// Its register, and those that index it. Returns its end.
const uint32_t* MacroExpander::ScanOperand(const uint32_t* at, Macro* macro) {
  // Only the first token names a register; the token of a second dimension adds an index. A
  // register inside an index is met by the recursion, so r1 in x0[r1] is counted too.
  const uint32_t type = RegisterTypeOf(*at), number = NumberOf(at);
  if (macro) {
    if (type == reg::r) macro->temps.Add(number);
    if (type == reg::l) macro->literals.Add(number);
  } else {
    if (type == reg::r) Raise(highestTemp, number);
    if (type == reg::l) Raise(highestLiteral, number);
  }
  for (;;) {
    const uint32_t token = *at++;
    at += (token & kLongNumber ? 1 : 0) + (token & kHasModifiers ? 1 : 0) +
          (RelativeModeOf(token) == 1 ? 1 : 0);
    if (RelativeModeOf(token) == 2) at = ScanOperand(at, macro);
    at += token & kHasImmediate ? 1 : 0;
    if (!(token & kSecondIndex)) return at;
  }
}

void MacroExpander::NoteUav(uint32_t token) {
  // A new declaration of an id replaces the old one, so the flags are right only when declarations
  // are noted in stream order, in both passes.
  const uint32_t id = ControlOf(token);
  switch (OpcodeOf(token)) {
    case IL_dcl_arena_uav: arenas.set(id % kUavIds); break;
    case IL_dcl_typed_uav:
    case IL_dcl_typeless_uav: arenas.reset(id % kUavIds); break;
    case IL_dcl_uav: arenas.reset(id % 16); break;
    case IL_dcl_raw_uav:
    case IL_dcl_struct_uav:
      if (id < kUavIds) arenas.reset(id);
      break;
  }
}

// ---- Second pass ----

// Expands from `at` to the end of the frame, and returns what follows it.
const uint32_t* MacroExpander::Expand(const uint32_t* at, const Frame& frame) {
  // Each macro or inlined function in another one adds 1, so a cycle of calls ends here or at the
  // step limit.
  if (frame.depth > kDeepest) throw Stop();
  while (at != end) {
    InstructionLayout layout;
    const uint32_t* after = Next(at, layout);
    const uint32_t opcode = OpcodeOf(*at);
    switch (opcode) {
      case IL_end:
        // A program of one piece ends its main part here.
        if (frame.kind == Frame::Program && !hasEndmain && functions.empty()) Emit(IL_endmain);
        return end;
      case IL_mdef: {  // scanned before, unless it stands inside another one
        auto definition = definitionEnds.find(at);
        if (definition == definitionEnds.end()) throw Stop();
        after = definition->second;
        break;
      }
      case IL_mend: return after;
      case IL_mcall: ExpandCall(at, frame); break;
      case IL_call: {
        // The callee's registers keep their numbers, even when a macro calls it; only its labels
        // are new. The function itself is still copied where it stands, for calls that stay.
        auto callee = functions.find(after[-1]);
        if (callee != functions.end() && callee->second.inlinable)
          Expand(callee->second.body,
                 {Frame::InlinedFunction, nullptr, {}, frame.depth + 1, NewLabels(callee->second.labels)});
        else
          CopyInstruction(at, after, layout, frame);
        break;
      }
      case IL_ret:
      case IL_ret_dyn:
      case IL_endfunc:
        // An inlined function has no return but at its end. Copied, it would leave the caller, so
        // it ends the frame instead.
        if (frame.kind == Frame::InlinedFunction) return after;
        [[fallthrough]];
      default:
        NoteUav(*at);
        CopyInstruction(at, after, layout, frame);
        if (NamesLabel(opcode))
          if (const auto label = frame.labels.find(after[-1]); label != frame.labels.end())
            output.tokens.back() = label->second;
    }
    at = after;
  }
  return end;
}

void MacroExpander::ExpandCall(const uint32_t* at, const Frame& frame) {
  Macro& macro = MacroOf(ControlOf(*at));
  InstructionLayout call;
  ReadLayout(at, end, false, call);
  const bool fits = call.srcs == macro.inputs && call.dsts == macro.outputs;
  if (!macro.body || !fits) {                   // the last problem is told
    // With wrong counts the expansion goes on, so that a later problem can take the place of this
    // one; without a body there is nothing to go on with.
    output.result = macro.body ? Expansion::WrongArguments : Expansion::UndefinedMacro;
    output.detail = macro.id;
    if (!macro.body) return;
  }

  const uint32_t* results = call.operands;
  const uint32_t* arguments = results;
  for (uint32_t i = 0; i < call.dsts; ++i) arguments = SkipOperand(arguments, end);

  if (macro.outlined) Place(macro);
  // Each inlined call gets registers of its own. An outlined macro has one set that all its calls
  // fill, because its body is there once.
  const Bases bases = macro.outlined ? macro.bases : NewBases(macro);
  for (uint32_t i = 0; i < call.srcs; ++i) {
    Emit(IL_mov);
    EmitTemp(bases.in + i);
    // Arguments and results are in the caller's registers and are renamed by the caller's frame.
    // Results are written after the body, so a register may be both argument and result.
    arguments = CopyOperand(arguments, frame);
  }
  if (macro.outlined) {
    Emit(IL_call);
    Emit(macro.functionId);
  } else {
    Expand(macro.body, {Frame::MacroBody, &macro, bases, frame.depth + 1, NewLabels(macro.labels)});
  }
  for (uint32_t i = 0; i < call.dsts; ++i) {
    Emit(IL_mov);
    results = CopyOperand(results, frame);
    EmitTemp(bases.out + i);
  }
}

Bases MacroExpander::NewBases(const Macro& macro) {
  // One range of temps: from r10 on, a macro with 3 inputs, 2 outputs and 4 temps gets inputs at
  // r10, outputs at r13, temps at r15, and the next one starts at r19.
  const Bases bases = {nextTemp, nextTemp + macro.inputs, nextTemp + macro.inputs + macro.outputs,
                       nextLiteral};
  nextTemp = bases.temp + macro.temps.size();
  nextLiteral += macro.literals.size();
  return bases;
}

Labels MacroExpander::NewLabels(const std::vector<uint32_t>& own) {
  // Each new number is marked as taken at once. With 0, 1 and 3 taken, two labels get 2 and 4.
  Labels renamed;
  for (uint32_t label : own) {
    while (!labels.insert(nextLabel).second) ++nextLabel;
    renamed.emplace(label, nextLabel);
  }
  return renamed;
}

void MacroExpander::Place(Macro& macro) {
  // The first call places the macro, or else EmitOutlined does; later calls find the same id and
  // registers. So a call can be written before the function is.
  if (macro.placed) return;
  macro.placed = true;
  macro.functionId = nextFunctionId++;
  macro.bases = NewBases(macro);
}

void MacroExpander::EmitOutlined(Macro& macro) {
  if (!macro.outlined) return;
  Place(macro);
  Emit(IL_func);
  Emit(macro.functionId);
  // The body is written only once, so its labels keep their numbers.
  Expand(macro.body, {Frame::MacroBody, &macro, macro.bases, 0});
  Emit(IL_ret_dyn);
  Emit(IL_endfunc);
}

// ---- Copying ----

void MacroExpander::CopyInstruction(const uint32_t* at, const uint32_t* after, const InstructionLayout& layout,
                                    const Frame& frame) {
  if (!frame.macro) return Emit(at, after);
  Emit(at, layout.operands);
  at = layout.operands;
  for (uint32_t i = layout.dsts + layout.srcs; i; --i) at = CopyOperand(at, frame);
  Emit(at, after);
}

// The operand with the frame's register numbers; its bounds are known to be good.
const uint32_t* MacroExpander::CopyOperand(const uint32_t* at, const Frame& frame) {
  if (!frame.macro) {
    const uint32_t* after = SkipOperand(at, end);
    Emit(at, after);
    return after;
  }
  const uint32_t number = NumberOf(at);
  // The type lies in two places, bits 16-21 and bit 28. Both are cleared, and the rest of the
  // token, such as its modifier and index bits, stays.
  constexpr uint32_t typeMask = RegisterTypeBits(0x7f);
  const uint32_t asTemp = (*at & ~typeMask) | RegisterTypeBits(reg::r);
  switch (RegisterTypeOf(*at)) {
    case reg::r: EmitRegister(*at, frame.bases.temp + frame.macro->temps.PlaceOf(number)); break;
    case reg::l: EmitRegister(*at, frame.bases.literal + frame.macro->literals.PlaceOf(number)); break;
    case reg::in: EmitRegister(asTemp, frame.bases.in + number); break;
    case reg::out: EmitRegister(asTemp, frame.bases.out + number); break;
    default: EmitRegister(*at, number); break;
  }
  // EmitRegister has written the first token and its extension. The old extension is stepped over,
  // since the new number may need one where the old had none, or the reverse: r5 can become
  // r70000.
  for (bool isFirst = true;; isFirst = false) {
    const uint32_t token = *at++;
    if (!isFirst) Emit(token);
    if (token & kLongNumber) {
      if (!isFirst) Emit(*at);
      ++at;
    }
    if (token & kHasModifiers) Emit(*at++);
    if (RelativeModeOf(token) == 1) Emit(*at++);
    if (RelativeModeOf(token) == 2) at = CopyOperand(at, frame);
    if (token & kHasImmediate) Emit(*at++);
    if (!(token & kSecondIndex)) return at;
  }
}

void MacroExpander::EmitRegister(uint32_t token, uint32_t number) {
  // 65535 still fits into the token; 65536 leaves 0 in its low bits, sets bit 31 and adds a word
  // with 1. The old bit 31 is cleared in either case.
  const bool isLong = number > 0xffff;
  Emit((token & ~(0xffffu | kLongNumber)) | (number & 0xffff) | (isLong ? kLongNumber : 0));
  if (isLong) Emit(number >> 16);
}

}  // namespace

ExpandedProgram ExpandMacroProgram(const uint32_t* tokens, uint32_t count) {
  return MacroExpander(tokens, count).Run();
}

}  // namespace sc::il
