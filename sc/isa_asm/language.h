// What a context knows while it runs a program of the assembler language, and the functions that run it.
//
//     node.h             programs and values
//     heap.cpp           where nodes live, and which of them are still needed
//     values.cpp         variables, conversions, comparing and printing
//     interpret.cpp      statements, expressions and calls
//     operators.cpp      arithmetic, indices, ranges, registers
//     builtins.cpp       functions and settings that programs can call
//     assemble.cpp       one instruction: its name, operands and modifiers become words
//     operands.cpp       … each operand the value of a field
//     clauses.cpp        the code that instructions are written to: labels, branches, the finished shader
//     registers.cpp      settings of a shader as writes of hardware registers, and back
//     names.cpp          what names mean on a chip
//     messages.cpp       errors and where in the source they are
//
// An error is reported and thrown; only the entries in program.h catch it. Then the context is as before the call.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "sc/isa_asm/program.h"
#include "sc/target/hw_tables.h"

namespace sc {

struct tk4_language;

struct tk4_failure {};         // thrown behind each error's report

// ---- Nodes and who needs them

class tk4_heap {
 public:
  tk4_heap() = default;
  tk4_heap(const tk4_heap&) = delete;
  ~tk4_heap();

  std::vector<tk4_node*> roots;          // what is being worked on: whoever pushes sets the size back
  uint32_t nodes = 0;
  uint64_t bytes = 0;

  tk4_node* Alloc(uint32_t kind, uint64_t count, uint64_t bytes);
  // Frees what neither the roots nor `others` lead to.
  void Collect(const std::vector<tk4_node*>& others);
  // Whether it is time to: after so many statements, and as much memory as the last collection left.
  bool Step();
  static uint64_t SizeOf(tk4_node* node);            // with what it owns

 private:
  tk4_node* newest_ = nullptr;
  tk4_node* kept_[6] = {};               // memory of freed nodes, by the number of their items
  std::vector<tk4_node*> toMark_;
  uint32_t steps_ = 0;
  uint64_t bytesLeft_ = 0;               // by the last collection

  void Mark(tk4_node* node);
  void Free(tk4_node* node);
};

// What is pushed while it exists is needed only so long.
class tk4_roots {
 public:
  explicit tk4_roots(tk4_heap& heap) : heap_(heap), count_(heap.roots.size()) {}
  ~tk4_roots() { heap_.roots.resize(count_); }
  tk4_roots(const tk4_roots&) = delete;

  tk4_node* Push(tk4_node* node) { return heap_.roots.push_back(node), node; }
  tk4_node* operator[](uint32_t i) const {
    return count_ + i < heap_.roots.size() ? heap_.roots[count_ + i] : nullptr;
  }
  uint32_t size() const { return uint32_t(heap_.roots.size() - count_); }

 private:
  tk4_heap& heap_;
  const size_t count_;
};

// ---- Code

struct tk4_place {
  uint32_t clause, word;
};

// Instructions that are written in a row. Functions that a branch goes to have clauses of their own.
struct tk4_clause {
  uint32_t type;
  std::vector<uint32_t> words;
  uint32_t offset = ~0u;                 // in the finished code
};

// A closure that branches go to: its code is written when the rest is.
struct tk4_instance {
  tk4_node* closure;
  uint32_t type;
  uint32_t clause = ~0u;
};

// A branch whose distance isn't known yet.
struct tk4_reference {
  tk4_place from;
  enum To : uint8_t { Place, Label, Instance } to;
  uint32_t target;                       // a word of the same clause, a label's id, an instance's number
  int32_t position;                      // in the source
};

// All that belongs to the shader that is being made, but for its settings: those are the context's.
struct tk4_code_state {
  std::vector<tk4_clause> clauses;
  std::vector<tk4_instance> instances;
  std::unordered_multimap<uint64_t, uint32_t> instancesByHash;
  std::vector<tk4_reference> references;
  std::unordered_map<uint32_t, tk4_place> labels;    // that are defined
  uint32_t open = tk4_no_clause;         // type of the clause that is being written, always the last one
  bool generating = false;               // a shader is being made
  bool preambleDone = false;             // Ilkmar and Jandrel want a word before the first instruction …
  uint32_t fillers = 0;                  // … and some of these at the end: so many stand there

  // Constants that the program sets, and their number: the highest index + 1.
  uint32_t constants[1024] = {};
  bool constantDefined[1024] = {};
  uint32_t constantCount = 0;
  std::vector<uint32_t> constantBuffers[16];         // as long as the program fills them, in fours
};

// ---- Variables

struct tk4_frames {
  std::vector<tk4_node*> slots;
  uint32_t start = 0;                    // of the current function's
};

// A function that isn't written in the language: it gets its arguments, null where an optional one is left out. Several
// names can share one; `which` tells them apart.
using tk4_handler = tk4_node* (*)(tk4_language&, tk4_node* const* arguments, uint32_t which);
struct tk4_native {
  tk4_handler run;
  uint32_t which;
  std::vector<uint32_t> parameters;      // tk4_parameter
};

struct tk4_language {
  explicit tk4_language(tk4_context& c);

  tk4_context& context;
  tk4_heap heap;

  std::unordered_map<std::string_view, hw::Inst> instructions;

  // Functions by name. Programs refer to them by this node, also before they are defined.
  std::map<std::string, tk4_node*> functions;
  std::vector<tk4_native> natives;

  tk4_frames variables, labelVariables;
  uint32_t nextLabel = 0;
  bool returning = false;
  tk4_node* returned = nullptr;
  uint32_t depth = 0;                    // of nested statements, expressions and calls

  tk4_code_state code;
  bool barrierAfter = false;

  // Where in the source nodes come from. Whoever reads a source sets file and line, from 0; nodes made meanwhile are
  // there. Otherwise the position is that of the statement being run.
  struct {
    bool reading = false;
    std::string file = "<none>";
    uint32_t line = 0;
    std::vector<std::string> files;
    std::vector<std::pair<uint32_t, uint32_t>> places;       // file and line, from 1
    int32_t current = -1;
  } source;

  bool asicSelected = false;             // by the program

  bool warningsAreErrors = false;
  uint32_t warnings = 0;
  std::string messagePrefix;
};

// ---- Messages

[[noreturn]] __attribute__((format(printf, 3, 4))) void tk4_error(tk4_language& tk, const char* code,
                                                                  const char* format, ...);
__attribute__((format(printf, 3, 4))) void tk4_warning(tk4_language& tk, const char* code, const char* format, ...);
// For places where only a malformed tree leads to.
[[noreturn]] void tk4_internal_error(tk4_language& tk, const char* code);
int32_t tk4_note_position(tk4_language& tk);
void tk4_check_warnings(tk4_language& tk);

// ---- Values

// One element: the kind of a value, with this item.
tk4_node* tk4_one(tk4_language& tk, uint32_t kind, tk4_item item);
tk4_node* tk4_name(tk4_language& tk, const char* characters);
// An array of zeros. Its size may come from the program.
tk4_node* tk4_array(tk4_language& tk, uint32_t kind, int64_t count);
tk4_node* tk4_new_shader(tk4_language& tk, std::unique_ptr<tk4_finished_shader> shader);
tk4_node* tk4_new_labels(tk4_language& tk, int64_t count);
tk4_node* tk4_promote(tk4_language& tk, uint32_t kind, tk4_node* node);
tk4_node* tk4_read_lvalue(tk4_language& tk, const tk4_node* node);
bool tk4_values_equal(tk4_language& tk, const tk4_node* a, const tk4_node* b);
uint64_t tk4_hash(const tk4_node* value);            // of equal values it is the same
void tk4_print_value(tk4_language& tk, const tk4_node* node, std::string& out);

// Variables, by the address that their item has. Null: nobody has written it.
tk4_node* tk4_var_get(tk4_language& tk, const tk4_item& variable);
void tk4_var_set(tk4_language& tk, const tk4_item& variable, tk4_node* value);
// The variable's value, to change elements of it. Whoever has read the variable keeps what he read.
tk4_node* tk4_var_change(tk4_language& tk, const tk4_item& variable);

// ---- Running

// A level of nesting; too many are an error.
class tk4_level {
 public:
  explicit tk4_level(tk4_language& tk);
  ~tk4_level() { --tk_.depth; }
  tk4_level(const tk4_level&) = delete;

 private:
  tk4_language& tk_;
};

tk4_node* tk4_exec_stmt(tk4_language& tk, tk4_node* node);
tk4_node* tk4_eval_expr(tk4_language& tk, tk4_node* node, int64_t sliceLength = -1, bool wantLvalue = false);
tk4_node* tk4_call(tk4_language& tk, tk4_node* callee, uint32_t count, tk4_node* const* arguments);
tk4_node* tk4_make_closure(tk4_language& tk, tk4_node* node);
tk4_node* tk4_assign(tk4_language& tk, tk4_node* target, tk4_node* value);
// What an operator makes of its operands; those that the node lacks are null.
tk4_node* tk4_apply(tk4_language& tk, const tk4_node* node, const tk4_roots& operands, int64_t sliceLength);
bool tk4_is_true(tk4_language& tk, const tk4_node* value);

void tk4_register_function(tk4_language& tk, const char* name, tk4_node* definition);
void tk4_select_asic(tk4_language& tk, uint32_t row);
// Of the context's chip; 0: there is no such constant.
int32_t tk4_asic_constant(const tk4_context& context, uint32_t code);
void tk4_define_native(tk4_language& tk, const char* name, tk4_native native);
void tk4_register_builtins(tk4_language& tk);

// ---- Instructions

// Writes one to the open clause. Operands: Operands, modifiers: Modifiers, each with values in it.
void tk4_gen_opcode(tk4_language& tk, const char* name, const tk4_node* operands, const tk4_node* modifiers);
// What the chip wants at the end of a clause.
void tk4_gen_epilogue(tk4_language& tk);
// The next word that is written branches to what the operand says. False: that isn't a place.
bool tk4_note_branch(tk4_language& tk, tk4_node* target);

// ---- Code

void tk4_new_clause(tk4_language& tk, uint32_t type);
void tk4_define_label(tk4_language& tk, uint32_t label);
tk4_node* tk4_generate_shader(tk4_language& tk, tk4_node* value);

// ---- Settings of the shader

void tk4_update_sgpr_names(tk4_context& context);
uint32_t tk4_guess_shader_type(const tk4_shader& shader);
void tk4_pack_reg_stream(tk4_language& tk, uint32_t type, tk4_finished_shader& shader);

}  // namespace sc
