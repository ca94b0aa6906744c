#include "sc/il/macro_expander.h"

#include <algorithm>
#include <bitset>
#include <deque>
#include <new>
#include <unordered_map>

#include "sc/il/layout.h"

namespace sc::il {

namespace {

enum RegisterType : uint32_t { REG_TEMP = 4, REG_LITERAL = 32, REG_IN = 61, REG_OUT = 62 };

constexpr uint32_t kUavIds = 1024;
// No program comes near these; a macro that calls itself does.
constexpr int kDeepest = 256;
constexpr uint32_t kMostSteps = 1u << 22;
constexpr size_t kMostTokens = 1u << 24;

// New numbers for the registers of one expansion.
struct Bases {
  uint32_t in, out, temp, literal;
};

struct Macro {
  uint32_t id;
  const uint32_t* body = nullptr;  // null: called, but not defined yet
  uint32_t inputs = 0, outputs = 0;
  bool outlined = false;
  // The registers that the body uses, each with its place in the order of first use.
  std::unordered_map<uint32_t, uint32_t> temps, literals;
  // Of an outlined macro, once it is called or emitted.
  bool placed = false;
  uint32_t functionId = 0;
  Bases bases = {};
};

struct Function {
  const uint32_t* body;
  bool inlinable = true;  // no return but at its end
};

// What is being expanded, and whose registers are renamed.
struct Frame {
  enum Kind { Program, MacroBody, InlinedFunction } kind = Program;
  const Macro* macro = nullptr;
  Bases bases = {};
  int depth = 0;
};

struct Stop {};  // ends the expansion with Expansion::Unreadable

class MacroExpander {
 public:
  MacroExpander(const uint32_t* tokens, uint32_t count) : begin(tokens), end(tokens + count) {}

  ExpandedProgram run() {
    try {
      const uint32_t* program = scan();
      nextTemp = highestTemp + 1;
      nextLiteral = highestLiteral + 1;
      emit(program[0]);
      emit(program[1]);
      expand(program + 2, {});
      // Newest first; one may place another one that it calls.
      for (size_t i = macros.size(); i--;) emitOutlined(macros[i]);
      emit(IL_end);
    } catch (const Stop&) {
      output.result = Expansion::Unreadable;
    } catch (const std::bad_alloc&) {
      output = {Expansion::OutOfMemory};
    }
    return std::move(output);
  }

 private:
  // ---- First pass: what is defined, and which numbers are taken

  const uint32_t* scan();  // the language token
  const uint32_t* scanDefinition(const uint32_t* definition);
  void scanOperand(const uint32_t* at, Macro* macro);
  const uint32_t* scanInstruction(const uint32_t* at, Macro* macro);
  Macro& macroOf(uint32_t id);

  // ---- Second pass

  const uint32_t* expand(const uint32_t* at, const Frame& frame);
  void expandCall(const uint32_t* at, const Frame& frame);
  void emitOutlined(Macro& macro);
  void place(Macro& macro);
  Bases newBases(const Macro& macro);
  void copyInstruction(const uint32_t* at, const uint32_t* after, const Frame& frame);
  const uint32_t* copyOperand(const uint32_t* at, const Frame& frame);
  void emitTemp(uint32_t number) { emitRegister(registerTypeBits(REG_TEMP), number); }
  void emitRegister(uint32_t token, uint32_t number);
  void emit(uint32_t token) { output.tokens.push_back(token); }
  void emit(const uint32_t* from, const uint32_t* to) { output.tokens.insert(output.tokens.end(), from, to); }

  // The instruction's end. Stops at what can't be expanded, and when the expansion has no end.
  const uint32_t* next(const uint32_t* at) {
    const uint32_t* after = skipInstruction(at, end, isArena(*at));
    if (!after || hasProperty(opcodeOf(*at), NOEXPAND)) throw Stop();
    if (++steps > kMostSteps || output.tokens.size() > kMostTokens) throw Stop();
    return after;
  }
  // Whether nothing but the function's end follows: the code generator writes two returns there.
  bool endsFunction(const uint32_t* at) {
    while (at != end && (opcodeOf(*at) == IL_comment || opcodeOf(*at) == IL_ret)) at = next(at);
    return at == end || opcodeOf(*at) == IL_endfunc || opcodeOf(*at) == IL_func || opcodeOf(*at) == IL_end;
  }
  bool isArena(uint32_t token) const { return IsUavOpcode(token) && arenas[controlOf(token) % kUavIds]; }
  void noteUav(uint32_t token);

  const uint32_t* const begin;
  const uint32_t* const end;
  std::deque<Macro> macros;                         // in the order in which they are met
  std::unordered_map<uint32_t, size_t> macroIndex;  // by id
  std::unordered_map<const uint32_t*, const uint32_t*> definitionEnds;
  std::unordered_map<uint32_t, Function> functions;  // by id; the last one of each
  uint32_t highestTemp = ~0u, highestLiteral = ~0u;  // none yet
  uint32_t nextTemp = 0, nextLiteral = 0, nextFunctionId = 1;
  bool hasEndmain = false;
  std::bitset<kUavIds> arenas;
  uint32_t steps = 0;
  ExpandedProgram output;
};

uint32_t numberOf(const uint32_t* operand) {
  return (*operand & 0xffff) | (*operand & kLongNumber ? operand[1] << 16 : 0);
}

void raise(uint32_t& highest, uint32_t number) {
  if (highest == ~0u || number > highest) highest = number;
}

// ---- First pass ----

Macro& MacroExpander::macroOf(uint32_t id) {
  auto [found, isNew] = macroIndex.emplace(id, macros.size());
  if (isNew) macros.push_back({id});
  return macros[found->second];
}

const uint32_t* MacroExpander::scan() {
  const uint32_t* at = begin;
  while (at != end && (opcodeOf(*at) == IL_comment || opcodeOf(*at) == IL_mdef))
    at = opcodeOf(*at) == IL_mdef ? scanDefinition(at) : next(at);
  if (end - at < 2) throw Stop();
  const uint32_t* program = at;
  Function* function = nullptr;  // the one that the scan is in
  for (at += 2; at != end && opcodeOf(*at) != IL_end;) {
    const uint32_t opcode = opcodeOf(*at);
    if (opcode == IL_mdef) {
      at = scanDefinition(at);
      continue;
    }
    const uint32_t* after = scanInstruction(at, nullptr);
    if (opcode == IL_func) {
      const uint32_t id = after[-1];
      nextFunctionId = std::max(nextFunctionId, id + 1);
      function = &(functions[id] = {after});
    } else if (opcode == IL_endfunc) {
      function = nullptr;
    } else if (opcode == IL_ret && function) {
      if (!endsFunction(after)) function->inlinable = false;
    } else if (opcode == IL_ret_dyn && function) {
      if (after == end || opcodeOf(*after) != IL_endfunc) function->inlinable = false;
    }
    hasEndmain |= opcode == IL_endmain;
    at = after;
  }
  arenas.reset();  // the second pass meets the declarations again
  return program;
}

const uint32_t* MacroExpander::scanDefinition(const uint32_t* definition) {
  const uint32_t* after = next(definition);
  const uint32_t id = controlOf(definition[0]), shape = definition[1];
  if (Macro& macro = macroOf(id); !macro.body) {
    macro.body = after;
    macro.inputs = shape & 0xff;
    macro.outputs = shape >> 8 & 0xff;
    macro.outlined = shape >> 16 & 1;
  }
  for (const uint32_t* at = after; at != end; at = after) {
    after = scanInstruction(at, &macroOf(id));  // a call in the body may add a macro
    if (opcodeOf(*at) == IL_mend || opcodeOf(*at) == IL_end) break;
  }
  return definitionEnds[definition] = after;
}

const uint32_t* MacroExpander::scanInstruction(const uint32_t* at, Macro* macro) {
  const uint32_t* after = next(at);
  noteUav(*at);
  InstructionLayout layout;
  readLayout(at, end, isArena(*at), layout);
  const uint32_t* operand = layout.operands;
  for (uint32_t i = layout.dsts + layout.srcs; i; --i) {
    scanOperand(operand, macro);
    operand = skipOperand(operand, end);
  }
  if (opcodeOf(*at) == IL_mcall) macroOf(controlOf(*at));
  return after;
}

// Its register, and those that index it.
void MacroExpander::scanOperand(const uint32_t* at, Macro* macro) {
  const uint32_t type = registerTypeOf(*at), number = numberOf(at);
  if (macro) {
    if (type == REG_TEMP) macro->temps.emplace(number, macro->temps.size());
    if (type == REG_LITERAL) macro->literals.emplace(number, macro->literals.size());
  } else {
    if (type == REG_TEMP) raise(highestTemp, number);
    if (type == REG_LITERAL) raise(highestLiteral, number);
  }
  for (;;) {
    const uint32_t token = *at++;
    at += (token & kLongNumber ? 1 : 0) + (token & kHasModifiers ? 1 : 0) +
          (relativeModeOf(token) == 1 ? 1 : 0);
    if (relativeModeOf(token) == 2) {
      scanOperand(at, macro);
      at = skipOperand(at, end);
    }
    at += token & kHasImmediate ? 1 : 0;
    if (!(token & kSecondIndex)) return;
  }
}

void MacroExpander::noteUav(uint32_t token) {
  const uint32_t id = controlOf(token);
  switch (opcodeOf(token)) {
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
const uint32_t* MacroExpander::expand(const uint32_t* at, const Frame& frame) {
  if (frame.depth > kDeepest) throw Stop();
  while (at != end) {
    const uint32_t* after = next(at);
    const uint32_t opcode = opcodeOf(*at);
    switch (opcode) {
      case IL_end:
        // A program of one piece ends its main part here.
        if (frame.kind == Frame::Program && !hasEndmain && functions.empty()) emit(IL_endmain);
        return end;
      case IL_mdef: {  // scanned before, unless it stands inside another one
        auto definition = definitionEnds.find(at);
        if (definition == definitionEnds.end()) throw Stop();
        after = definition->second;
        break;
      }
      case IL_mend: return after;
      case IL_mcall: expandCall(at, frame); break;
      case IL_call: {
        auto callee = functions.find(after[-1]);
        if (callee != functions.end() && callee->second.inlinable)
          expand(callee->second.body, {Frame::InlinedFunction, nullptr, {}, frame.depth + 1});
        else
          copyInstruction(at, after, frame);
        break;
      }
      case IL_ret:
      case IL_ret_dyn:
      case IL_endfunc:
        if (frame.kind == Frame::InlinedFunction) return after;
        [[fallthrough]];
      default: noteUav(*at); copyInstruction(at, after, frame);
    }
    at = after;
  }
  return end;
}

void MacroExpander::expandCall(const uint32_t* at, const Frame& frame) {
  Macro& macro = macroOf(controlOf(*at));
  InstructionLayout call;
  readLayout(at, end, false, call);
  const bool fits = call.srcs == macro.inputs && call.dsts == macro.outputs;
  if (!macro.body || !fits) {
    output.result = macro.body ? Expansion::WrongArguments : Expansion::UndefinedMacro;
    output.detail = macro.id;
    return;
  }

  const uint32_t* results = call.operands;
  const uint32_t* arguments = results;
  for (uint32_t i = 0; i < call.dsts; ++i) arguments = skipOperand(arguments, end);

  if (macro.outlined) place(macro);
  const Bases bases = macro.outlined ? macro.bases : newBases(macro);
  for (uint32_t i = 0; i < call.srcs; ++i) {
    emit(IL_mov);
    emitTemp(bases.in + i);
    arguments = copyOperand(arguments, frame);
  }
  if (macro.outlined) {
    emit(IL_call);
    emit(macro.functionId);
  } else {
    expand(macro.body, {Frame::MacroBody, &macro, bases, frame.depth + 1});
  }
  for (uint32_t i = 0; i < call.dsts; ++i) {
    emit(IL_mov);
    results = copyOperand(results, frame);
    emitTemp(bases.out + i);
  }
}

Bases MacroExpander::newBases(const Macro& macro) {
  const Bases bases = {nextTemp, nextTemp + macro.inputs, nextTemp + macro.inputs + macro.outputs,
                       nextLiteral};
  nextTemp = bases.temp + macro.temps.size();
  nextLiteral += macro.literals.size();
  return bases;
}

void MacroExpander::place(Macro& macro) {
  if (macro.placed) return;
  macro.placed = true;
  macro.functionId = nextFunctionId++;
  macro.bases = newBases(macro);
}

void MacroExpander::emitOutlined(Macro& macro) {
  if (!macro.outlined) return;
  place(macro);
  emit(IL_func);
  emit(macro.functionId);
  expand(macro.body, {Frame::MacroBody, &macro, macro.bases, 0});
  emit(IL_ret_dyn);
  emit(IL_endfunc);
}

// ---- Copying ----

void MacroExpander::copyInstruction(const uint32_t* at, const uint32_t* after, const Frame& frame) {
  if (!frame.macro) return emit(at, after);
  InstructionLayout layout;
  readLayout(at, end, isArena(*at), layout);
  emit(at, layout.operands);
  at = layout.operands;
  for (uint32_t i = layout.dsts + layout.srcs; i; --i) at = copyOperand(at, frame);
  emit(at, after);
}

// The operand with the frame's register numbers; its bounds are known to be good.
const uint32_t* MacroExpander::copyOperand(const uint32_t* at, const Frame& frame) {
  if (!frame.macro) {
    const uint32_t* after = skipOperand(at, end);
    emit(at, after);
    return after;
  }
  // The place of one of the body's own registers.
  const auto placeOf = [](const std::unordered_map<uint32_t, uint32_t>& registers, uint32_t number) {
    auto found = registers.find(number);
    if (found == registers.end()) throw Stop();
    return found->second;
  };
  const uint32_t number = numberOf(at);
  constexpr uint32_t typeMask = registerTypeBits(0x7f);
  const uint32_t asTemp = (*at & ~typeMask) | registerTypeBits(REG_TEMP);
  switch (registerTypeOf(*at)) {
    case REG_TEMP: emitRegister(*at, frame.bases.temp + placeOf(frame.macro->temps, number)); break;
    case REG_LITERAL: emitRegister(*at, frame.bases.literal + placeOf(frame.macro->literals, number)); break;
    case REG_IN: emitRegister(asTemp, frame.bases.in + number); break;
    case REG_OUT: emitRegister(asTemp, frame.bases.out + number); break;
    default: emitRegister(*at, number); break;
  }
  for (bool isFirst = true;; isFirst = false) {
    const uint32_t token = *at++;
    if (!isFirst) emit(token);
    if (token & kLongNumber) {
      if (!isFirst) emit(*at);
      ++at;
    }
    if (token & kHasModifiers) emit(*at++);
    if (relativeModeOf(token) == 1) emit(*at++);
    if (relativeModeOf(token) == 2) at = copyOperand(at, frame);
    if (token & kHasImmediate) emit(*at++);
    if (!(token & kSecondIndex)) return at;
  }
}

void MacroExpander::emitRegister(uint32_t token, uint32_t number) {
  const bool isLong = number > 0xffff;
  emit((token & ~(0xffffu | kLongNumber)) | (number & 0xffff) | (isLong ? kLongNumber : 0));
  if (isLong) emit(number >> 16);
}

}  // namespace

ExpandedProgram ExpandMacroProgram(const uint32_t* tokens, uint32_t count) {
  return MacroExpander(tokens, count).run();
}

}  // namespace sc::il
