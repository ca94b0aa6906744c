// Runs programs: statements one after the other, expressions from the inside out.
//
// Nodes are collected only before a statement. So whoever holds a value while a function may run has it among the
// roots; the operands of an expression lie there anyway.
#include <algorithm>
#include <cstdio>

#include "sc/isa_asm/language.h"

namespace sc {

namespace {

// Statements, expressions and calls recurse on the native stack, so their depth has to end
// somewhere. Inside has the same limit for parentheses, which it counts by itself.
constexpr uint32_t kMostLevels = 2000;
constexpr uint32_t kMostVariables = 1 << 16;

// What parentheses hold; null when they hold nothing.
tk4_node* Inside(tk4_language& tk, tk4_node* node) {
  // A loop rather than recursion, so parentheses take no level of tk.depth. 2000 pairs around an
  // expression pass, one more is an error.
  for (uint32_t i = 0; node && node->kind == tk4::Parentheses; ++i) {
    if (i == kMostLevels) tk4_error(tk, "NESTED", "parentheses are nested too deeply");
    node = node->Get(0).node;
  }
  return node;
}

// Used for two things: tk4_exec_stmt warns about kinds that aren't in here, and tk4_eval_expr
// takes those that are, except Call and MakeLabels, as writing to their first operand. The ranges
// depend on the order of the kinds, so a kind put between their ends becomes an assignment.
bool HasEffect(uint32_t kind) {
  return kind == tk4::Call || kind == tk4::MakeLabels || (kind >= tk4::PostDecrement && kind <= tk4::Assign) ||
         (kind >= tk4::AddTo && kind <= tk4::MaximumWith);
}

// Lists what is needed besides heap.roots: a pending return value, functions, the slots of all
// frames and the closures whose code is still to be written. A new place that keeps nodes from one
// statement to the next has to be added here, or they are freed while in use. Null entries do no
// harm, as marking skips them.
void CollectGarbage(tk4_language& tk) {
  if (!tk.heap.Step()) return;
  std::vector<tk4_node*> others = {tk.returned};
  for (const auto& [name, function] : tk.functions) others.push_back(function);
  for (const tk4_frames* frames : {&tk.variables, &tk.labelVariables})
    others.insert(others.end(), frames->slots.begin(), frames->slots.end());
  for (const tk4_instance& instance : tk.code.instances) others.push_back(instance.closure);
  tk.heap.Collect(others);
}

bool Holds(tk4_language& tk, const tk4_node* node, uint32_t i) {
  return tk4_is_true(tk, tk4_eval_expr(tk, node->Get(i).node));
}

// Items: the variable, the array, the body. The array is evaluated once and stays among the roots,
// because each run of the body may collect. For an array of 4, 5 and 6 the body runs three times,
// unless it returns earlier.
void ForEachElement(tk4_language& tk, const tk4_node* node) {
  tk4_roots roots(tk.heap);
  const tk4_node* array = roots.Push(tk4_eval_expr(tk, node->Get(1).node));
  if (!array) tk4_promote(tk, tk4::Integer, nullptr);
  // Evaluated as a place to write to, once: indices in it aren't computed again for each element.
  tk4_node* variable = roots.Push(tk4_eval_expr(tk, node->Get(0).node, -1, true));
  for (uint32_t i = 0; i < array->count && !tk.returning; ++i) {
    tk4_assign(tk, variable, tk4_one(tk, array->kind, array->items()[i]));
    tk4_exec_stmt(tk, node->Get(2).node);
  }
}

// The line is put together before any of it is written. So what a function called in an argument
// prints comes out ahead of this line, and an error in a later argument leaves no half line
// behind.
void PrintLine(tk4_language& tk, const tk4_node* node) {
  std::string line;
  for (uint32_t i = 0; i < node->count; ++i) tk4_print_value(tk, tk4_eval_expr(tk, node->items()[i].node), line);
  line += '\n';
  fwrite(line.data(), 1, line.size(), stdout);
}

// Its operands and modifiers are evaluated, then the chip's tables say what it becomes.
void WriteInstruction(tk4_language& tk, const tk4_node* node) {
  const tk4_node *operands = node->Get(1).node, *modifiers = node->Get(2).node;
  if (!operands || operands->kind != tk4::Operands || !modifiers || modifiers->kind != tk4::Modifiers)
    tk4_internal_error(tk, "INT001");
  tk4_roots roots(tk.heap);
  // The array is a root before it is filled. Each operand is stored in it at once and so survives
  // a collection that the next operand's function calls cause.
  tk4_node* values = roots.Push(tk4_array(tk, tk4::Operands, operands->count));
  for (uint32_t i = 0; i < operands->count; ++i) {
    tk4_node* operand = operands->items()[i].node;
    // The target of a call instruction isn't run here, where its code would land in the middle of
    // this clause. It becomes a closure with its arguments already evaluated.
    const bool deferred = node->kind == tk4::CallInstruction && i == 0;
    (*values)[i] = deferred ? tk4_make_closure(tk, operand) : tk4_eval_expr(tk, operand);
  }
  tk4_node* settings = roots.Push(tk4_array(tk, tk4::Modifiers, modifiers->count));
  for (uint32_t i = 0; i < modifiers->count; ++i) {
    const tk4_node* modifier = modifiers->items()[i].node;
    if (!modifier || modifier->kind != tk4::Modifier || !modifier->count) tk4_internal_error(tk, "INT001");
    // Not pushed itself: the next line hangs it into settings, which is a root, before anything
    // else is evaluated.
    tk4_node* value = tk4_array(tk, tk4::Modifier, modifier->count);
    (*settings)[i] = value;
    (*value)[0] = modifier->items()[0];
    // Item 0 was copied as it is; only the items after it are expressions.
    for (uint32_t j = 1; j < modifier->count; ++j) (*value)[j] = tk4_eval_expr(tk, modifier->items()[j].node);
  }
  // Functions called by the operands have moved the position to their own statements; messages
  // about this instruction need it back.
  tk.source.current = node->position;
  tk4_gen_opcode(tk, node->text(), values, settings);
}

// ---- Calls

// The function's frame: its arguments, then its other variables. A function that writes code, called where none is
// written, begins a clause.
tk4_node* RunFunction(tk4_language& tk, tk4_node* definition, uint32_t count, tk4_node* const* arguments) {
  // Items of a definition: number of variables, number of label variables, parameters, body,
  // clause type. Type 0 leaves the clauses alone.
  const uint32_t variables = definition->Get(0).a, labels = definition->Get(1).a, type = definition->Get(4).a;
  if (variables > kMostVariables || labels > kMostVariables) tk4_internal_error(tk, "INT001");
  tk4_code_state& code = tk.code;
  // With the same type the function writes straight into the caller's open clause.
  if (type && code.open && code.open != type)
    tk4_error(tk, "CLTYPE", "clauses of different types (cf/alu/fetch) can't call each other");
  const bool begins = type && !code.open;
  if (begins) {
    if (!code.generating) tk4_error(tk, "CLCALL", "cf/alu/fetch clauses cannot be called directly");
    tk4_new_clause(tk, type);
  }

  // Frames are windows on one shared vector. With 5 slots in use, 2 arguments and 4 variables, the
  // new frame starts at 5: the arguments are in 5 and 6, while 7 and 8 are null, that is, not yet
  // written. Afterwards the vector is cut back to 5. The arguments must not point into the slots
  // themselves, since inserting may move these.
  const uint32_t oldStart = tk.variables.start, oldLabels = tk.labelVariables.start;
  auto& slots = tk.variables.slots;
  auto& labelSlots = tk.labelVariables.slots;
  tk.variables.start = uint32_t(slots.size());
  tk.labelVariables.start = uint32_t(labelSlots.size());
  slots.insert(slots.end(), arguments, arguments + count);
  slots.resize(tk.variables.start + std::max(variables, count));
  // New labels for each call, so a function that is written into a clause twice doesn't define the
  // same label twice.
  for (uint32_t i = 0; i < labels; ++i) labelSlots.push_back(tk4_new_labels(tk, 1));

  tk4_exec_stmt(tk, definition->Get(3).node);

  slots.resize(tk.variables.start);
  labelSlots.resize(tk.labelVariables.start);
  tk.variables.start = oldStart;
  tk.labelVariables.start = oldLabels;
  // Only the call that began the clause ends it; functions called inside it leave it open. The
  // epilogue is written while the clause still counts as open.
  if (begins) {
    tk4_gen_epilogue(tk);
    code.open = tk4_no_clause;
  }
  // The flag ends with this function, so that the caller's statements go on. From here the result
  // is no longer a root: who keeps it past another statement has to push it.
  tk4_node* result = tk.returning ? tk.returned : nullptr;
  tk.returning = false;
  tk.returned = nullptr;
  return result;
}

// A built-in's item 0 is its index in tk.natives.
const tk4_native& NativeOf(tk4_language& tk, const tk4_node* definition) {
  const uint32_t number = definition->Get(0).a;
  if (definition->kind != tk4::BuiltIn || number >= tk.natives.size()) tk4_internal_error(tk, "INT011");
  return tk.natives[number];
}

// What the function takes.
std::vector<uint32_t> ParametersOf(tk4_language& tk, const tk4_node* definition) {
  if (!definition) tk4_error(tk, "UNDEFV", "function called before it is defined");
  // Whatever isn't a Definition has to be a BuiltIn; NativeOf checks that.
  if (definition->kind != tk4::Definition) return NativeOf(tk, definition).parameters;
  // The list may be null: no parameters.
  const tk4_node* list = definition->Get(2).node;
  std::vector<uint32_t> parameters;
  for (uint32_t i = 0; list && i < list->count; ++i) parameters.push_back(list->items()[i].a);
  return parameters;
}

tk4_node* RunDefinition(tk4_language& tk, tk4_node* definition, uint32_t count, tk4_node* const* arguments) {
  tk4_level level(tk);
  if (definition->kind == tk4::Definition) return RunFunction(tk, definition, count, arguments);
  const tk4_native& native = NativeOf(tk, definition);
  return native.run(tk, arguments, native.which);
}

// Arguments are counted from 0 in the messages. The mask drops flags such as Optional and
// WholeArray, which are the business of tk4_call. A type without a case ends in the internal error
// at the bottom.
void CheckArgument(tk4_language& tk, uint32_t i, uint32_t parameter, const tk4_node* argument) {
  if (!argument) tk4_promote(tk, tk4::Integer, nullptr);
  const uint32_t kind = argument->kind;
  switch (parameter & tk4_parameter::TypeMask) {
    case tk4_parameter::Any: return;
    case tk4_parameter::Numeric:
      if (kind != tk4::Integer && kind != tk4::Float) tk4_error(tk, "FUNARG", "argument %u has to be numeric", i);
      return;
    case tk4_parameter::Register: case tk4_parameter::OtherRegister:
      if (kind != tk4::Register) tk4_error(tk, "FUNARG", "argument %u has to be a register", i);
      return;
    case tk4_parameter::Callable:
      if (kind != tk4::Function && kind != tk4::Closure)
        tk4_error(tk, "FUNARG", "argument %u has to be a function pointer or closure", i);
      return;
    case tk4_parameter::Integer:
      if (kind != tk4::Integer) tk4_error(tk, "FUNARG", "argument %u has to be integer", i);
      return;
  }
  tk4_internal_error(tk, "INT015");
}

// The closure's one item is a Call whose operands tk4_make_closure has already evaluated.
// Evaluating it runs the function, each time anew.
tk4_node* CallClosure(tk4_language& tk, const tk4_node* closure, uint32_t count) {
  if (count) tk4_error(tk, "CLSCAL", "closure call parameters are not supported");
  if (closure->count != 1) tk4_error(tk, "CLSCAL", "vector closure calls are not supported");
  return tk4_eval_expr(tk, closure->Get(0).node);
}

}  // namespace

tk4_level::tk4_level(tk4_language& tk) : tk_(tk) {
  // Checked before counting: when a constructor throws, its destructor doesn't run, and a level
  // counted by then would never be taken back.
  if (tk.depth >= kMostLevels)
    tk4_error(tk, "NESTED", "statements, expressions or calls are nested too deeply");
  ++tk.depth;
}

// A function of one element whose argument is an array runs for each of its elements; so does an array of functions.
tk4_node* tk4_call(tk4_language& tk, tk4_node* callee, uint32_t count, tk4_node* const* arguments) {
  if (callee && callee->kind == tk4::Closure) return CallClosure(tk, callee, count);
  if (!callee || callee->kind != tk4::Function || !callee->count) tk4_internal_error(tk, "INT011");
  // The first function's parameters stand for those of all; the others are compared with them
  // further down, before anything runs.
  const std::vector<uint32_t> parameters = ParametersOf(tk, (*callee)[0].node);
  const uint32_t wanted = uint32_t(parameters.size());
  if (count > wanted) tk4_error(tk, "FUNARG", "too many arguments in call to function");

  uint32_t instances = callee->count;
  bool forEach = instances != 1;
  std::vector<tk4_node*> frame(wanted);
  for (uint32_t i = 0; i < wanted; ++i) {
    const uint32_t parameter = parameters[i];
    // The frame has an entry for each parameter, whatever the caller passes. A left-out optional
    // one stays null.
    if (i >= count) {
      if (!(parameter & tk4_parameter::Optional)) tk4_error(tk, "FUNARG", "argument %u is not optional", i);
      continue;
    }
    CheckArgument(tk, i, parameter, frame[i] = arguments[i]);
  }
  for (uint32_t i = 0; i < count; ++i) {
    // An argument of one element is the same in every instance, and one for a WholeArray parameter
    // is passed undivided. The rest set the number of instances: lengths 1, 4 and 4 make four,
    // lengths 4 and 3 are an error.
    if (parameters[i] & tk4_parameter::WholeArray || arguments[i]->count == 1) continue;
    if (forEach && instances != arguments[i]->count && instances != 1)
      tk4_error(tk, "VFCALL", "vector function call arguments have to match array size");
    forEach = true;
    instances = arguments[i]->count;
  }
  // A plain call hands back whatever the function returns, also an array or nothing. The limit of
  // one element holds only for the instances below.
  if (!forEach) return RunDefinition(tk, (*callee)[0].node, wanted, frame.data());
  for (uint32_t j = 1; j < callee->count; ++j)
    if (ParametersOf(tk, (*callee)[j].node) != parameters)
      tk4_error(tk, "VFCALL", "vector function call needs functions with the same parameters");

  // Every instance runs statements, which may collect, so all that later instances need is pushed
  // first, and the unfinished result too.
  tk4_roots roots(tk.heap);
  roots.Push(callee);
  for (uint32_t i = 0; i < count; ++i) roots.Push(arguments[i]);
  tk4_node* result = roots.Push(tk4_array(tk, tk4::Pending, instances));
  for (uint32_t j = 0; j < instances; ++j) {
    for (uint32_t i = 0; i < count; ++i)
      if (!(parameters[i] & tk4_parameter::WholeArray) && arguments[i]->count != 1)
        frame[i] = tk4_one(tk, arguments[i]->kind, arguments[i]->items()[j]);
    const tk4_node* value = RunDefinition(tk, (*callee)[callee->count == 1 ? 0 : j].node, wanted, frame.data());
    // An instance that returns nothing leaves its element zero. The first one that does return
    // gives the result its kind, and later ones have to agree with it.
    if (!value) continue;
    if (value->count != 1)
      tk4_error(tk, "VFCALL", "vector function call has to return exactly one element per instance");
    if (result->kind != tk4::Pending && result->kind != value->kind)
      tk4_error(tk, "VFCALL", "vector function call has to return the same type in each instance");
    result->kind = value->kind;
    (*result)[j] = value->items()[0];
  }
  return result;
}

// The function and its arguments as they are now, to be called later.
tk4_node* tk4_make_closure(tk4_language& tk, tk4_node* node) {
  node = Inside(tk, node);
  if (!node) tk4_internal_error(tk, "INT001");
  // Anything else is simply evaluated, so an expression that yields a closure or a label passes
  // through.
  if (node->kind != tk4::Call && node->kind != tk4::Function) return tk4_eval_expr(tk, node);
  // A Call's item 0 is the function and the arguments follow, so this is a call without arguments.
  if (node->kind == tk4::Function) return tk4_one(tk, tk4::Closure, tk4_one(tk, tk4::Call, node));
  tk4_roots roots(tk.heap);
  tk4_node* call = roots.Push(tk4_array(tk, tk4::Call, node->count));
  // With x = 2, f(x + 1) is kept as f and 3; changing x later makes no difference.
  for (uint32_t i = 0; i < node->count; ++i) (*call)[i] = tk4_eval_expr(tk, node->items()[i].node);
  return tk4_one(tk, tk4::Closure, call);
}

// ---- Statements and expressions

tk4_node* tk4_exec_stmt(tk4_language& tk, tk4_node* node) {
  tk4_level level(tk);
  node = Inside(tk, node);
  if (!node) tk4_internal_error(tk, "INT001");
  tk4_roots roots(tk.heap);
  // Pushed before collecting, so the tree that is running stays alive even if nothing else leads
  // to it any more.
  roots.Push(node);
  tk.source.current = node->position;
  CollectGarbage(tk);

  switch (node->kind) {
    // A function standing as a statement is called without arguments, so a parameter that isn't
    // optional is an error.
    case tk4::Definition: case tk4::BuiltIn: return tk4_call(tk, tk4_one(tk, tk4::Function, node), 0, nullptr);
    case tk4::Block:
      for (uint32_t i = 0; i < node->count && !tk.returning; ++i) tk4_exec_stmt(tk, node->items()[i].node);
      return nullptr;
    case tk4::While:
      while (!tk.returning && Holds(tk, node, 0)) tk4_exec_stmt(tk, node->Get(1).node);
      return nullptr;
    case tk4::RepeatUntil:
      // The body runs at least once. After a return the condition isn't evaluated any more.
      do tk4_exec_stmt(tk, node->Get(0).node); while (!tk.returning && !Holds(tk, node, 1));
      return nullptr;
    // Both branches have to be there: a null statement is an internal error, so a missing else
    // needs an empty block.
    case tk4::If: tk4_exec_stmt(tk, node->Get(Holds(tk, node, 0) ? 1 : 2).node); return nullptr;
    case tk4::For:
      // Items: start, condition, step, body. The step runs after the body and is skipped once that
      // has returned.
      tk4_exec_stmt(tk, node->Get(0).node);
      while (!tk.returning && Holds(tk, node, 1)) {
        tk4_exec_stmt(tk, node->Get(3).node);
        if (!tk.returning) tk4_exec_stmt(tk, node->Get(2).node);
      }
      return nullptr;
    case tk4::ForEach: ForEachElement(tk, node); return nullptr;
    case tk4::Return:
      // The value comes first, the flag second. Functions called in the expression use both fields
      // themselves and clear them at their end; with the flag already set, their blocks wouldn't
      // run at all.
      tk.returned = tk4_eval_expr(tk, node->Get(0).node);
      tk.returning = true;
      return nullptr;
    case tk4::Print: PrintLine(tk, node); return nullptr;
    case tk4::Instruction: case tk4::CallInstruction: WriteInstruction(tk, node); return nullptr;
    case tk4::DefineLabels: {
      const tk4_node* labels = tk4_eval_expr(tk, node->Get(0).node);
      if (!labels || labels->kind != tk4::Labels) tk4_error(tk, "NLABEL", "non-label used in a label definition");
      for (uint32_t i = 0; i < labels->count; ++i) tk4_define_label(tk, labels->items()[i].a);
      return nullptr;
    }
  }
  // Only a warning: the expression is still evaluated.
  if (!HasEffect(node->kind)) tk4_warning(tk, "SIDEFX", "expression without side effects used as a statement");
  return tk4_eval_expr(tk, node);
}

// Values yield themselves. For the rest the operands are evaluated from left to right and
// tk4_apply makes the result of them. With wantLvalue the outcome is a place to write to instead
// of what is in it. sliceLength is the length of the array whose index is being evaluated, -1
// outside of one.
tk4_node* tk4_eval_expr(tk4_language& tk, tk4_node* node, int64_t sliceLength, bool wantLvalue) {
  using namespace tk4;
  tk4_level level(tk);
  node = Inside(tk, node);
  if (!node) tk4_internal_error(tk, "INT001");
  const uint32_t kind = node->kind;
  if (wantLvalue && kind != Variable && kind != Index && kind != Concat && kind != Select)
    tk4_error(tk, "LVALUE", "lvalue expected");
  switch (kind) {
    case Integer: case Float: case Text: case Register: case Function: case List: case Labels: case Asic:
    case Closure: case Shader: return node;
    case Pending: tk4_internal_error(tk, "INT012");
    case Never: tk4_internal_error(tk, "INT002");
    case Variable: return wantLvalue ? node : tk4_read_lvalue(tk, node);
    case AsicConstant: return tk4_int(tk, tk4_asic_constant(tk.context, node->Get(0).a));
    case MakeClosure: return tk4_make_closure(tk, node->Get(0).node);
    case IsAssigned: {
      // Looked up and not evaluated: the question is whether the slot is null, which is what an
      // unwritten variable has.
      const tk4_node* variable = node->Get(0).node;
      if (!variable || variable->kind != Variable || variable->count != 1) tk4_internal_error(tk, "INT038");
      return tk4_int(tk, tk4_var_get(tk, variable->items()[0]) != nullptr);
    }
  }

  const bool assigns = HasEffect(kind) && kind != Call && kind != MakeLabels;
  const bool indexes = kind == Index || (kind >= SelectComponent && kind <= LastSelectComponent);
  tk4_roots operands(tk.heap);
  // All operands are evaluated, both alternatives of a Select too, so calls in either of them run.
  // Each is pushed at once and outlives the calls in those after it.
  for (uint32_t i = 0; i < node->count; ++i) {
    if (kind == MakeRegister && i == 0) {              // a word, not an expression
      // Keeps the numbers of the operands equal to those of the node's items.
      operands.Push(nullptr);
      continue;
    }
    // Of an indexed target only the array is a place, its indices are read; of a Concat every part
    // is one. A Select reads its condition and has places in its alternatives. An assignment
    // writes to operand 0, whatever was wanted of itself.
    bool lvalue = wantLvalue && (i == 0 || kind == Concat);
    if (kind == Select) lvalue = wantLvalue && i > 0;
    if (assigns) lvalue = i == 0;
    int64_t length = sliceLength;
    if (indexes && i > 0 && operands[0]) {
      const tk4_node* array = operands[0];
      // As a target, operand 0 is the variable's node and not its value, so the length comes from
      // what is stored there. In a[i] with 8 elements in a, i is evaluated with length 8; if a was
      // never written, with 0.
      if (array->kind == Variable) array = tk4_var_get(tk, array->Get(0));
      length = array ? array->count : 0;
    }
    operands.Push(tk4_eval_expr(tk, node->items()[i].node, length, lvalue));
  }
  // Gets the length it was called with, not that of its own array: this node is itself part of the
  // outer index.
  return tk4_apply(tk, node, operands, sliceLength);
}

}  // namespace sc
