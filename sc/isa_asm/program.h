// How programs of the assembler language are written and run. There is no text to read them from: a program is a tree
// of nodes (node.h), and whoever has a grammar builds it with these functions.
//
//     tk4_context context(chip::Orbeck);
//     tk4_language& tk = context.language();
//     tk4_node* body = tk4_new_node(tk, tk4::Block, {tk4_instruction(tk, "s_endpgm")});
//     tk4_node* shader = tk4_make_shader(context, tk4_new_function(tk, tk4_code_clause, 0, body));
//     tk4_code_of(shader)->code                                     BF810000
//
// Nodes live as long as the context needs them: what is to outlast the next call of an entry is kept by tk4_keep.
#pragma once

#include <vector>

#include "sc/isa_asm/node.h"
#include "sc/isa_asm/tk4.h"

namespace sc {

// ---- Trees

tk4_node* tk4_new_node(tk4_language& tk, uint32_t kind, std::initializer_list<tk4_item> items);
tk4_node* tk4_new_node(tk4_language& tk, uint32_t kind, const std::vector<tk4_item>& items);
tk4_node* tk4_int(tk4_language& tk, int32_t value);
tk4_node* tk4_float(tk4_language& tk, float value);
tk4_node* tk4_text(tk4_language& tk, const char* characters);
tk4_node* tk4_register(tk4_language& tk, tk4_reg first, uint32_t count = 1);

// A variable of the function that runs; one of its labels; a variable of the whole program.
enum tk4_scope : uint32_t { tk4_local = 0, tk4_labels = 1u << 30, tk4_global = 1u << 31 };
tk4_node* tk4_variable(tk4_language& tk, uint32_t slot, tk4_scope scope = tk4_local);

struct tk4_mod {
  const char* name;
  tk4_node* value = nullptr;
};
tk4_node* tk4_instruction(tk4_language& tk, const char* name, const std::vector<tk4_item>& operands = {},
                          const std::vector<tk4_mod>& modifiers = {}, uint32_t kind = tk4::Instruction);

// A function value. The parameters are its first variables.
tk4_node* tk4_new_function(tk4_language& tk, tk4_clause_type type, uint32_t variables, tk4_node* body,
                           const std::vector<tk4_item>& parameters = {}, uint32_t labels = 0);
// The function of that name, which may be defined later.
tk4_node* tk4_function_named(tk4_language& tk, const char* name);

// What a name stands for on the context's chip, as listings have it: registers, constants, system values such as
// s_tgid_x, messages, hardware registers, chips. Null: nothing.
tk4_node* tk4_named(tk4_language& tk, const char* name);
// One of a typed buffer: 32, or float.
tk4_node* tk4_format_named(tk4_language& tk, const char* name);

void tk4_keep(tk4_language& tk, tk4_node* node);

// ---- Entries: they report what goes wrong, and leave the context as it was

// Of a function or closure: its code and what it branches to. Null: an error.
tk4_node* tk4_make_shader(tk4_context& context, tk4_node* value);
// Runs a statement outside of any shader. Its value is that of an expression, or what it returns. False: an error.
bool tk4_run(tk4_context& context, tk4_node* statement, tk4_node** value = nullptr);
// Makes a function known by a name.
bool tk4_define(tk4_context& context, const char* name, tk4_node* function);

// ---- What comes out

struct tk4_register_write {
  uint32_t address, value;
  bool operator==(const tk4_register_write& o) const { return address == o.address && value == o.value; }
};

struct tk4_finished_shader {
  tk4_shader settings;                                // its type: the one that `registers` are for
  const tk4_asic* asic = nullptr;
  std::vector<uint32_t> code;
  uint64_t checksum = 0;                              // of the code …
  uint32_t foldedChecksum = 0;                        // … both halves in one
  std::vector<tk4_register_write> registers;          // that load it; none without a type
};
// Null: no shader.
const tk4_finished_shader* tk4_code_of(const tk4_node* shader);

// Sets the context's settings as these writes have them.
void tk4_unpack_reg_stream(tk4_context& context, const std::vector<tk4_register_write>& writes, uint32_t shaderType);

}  // namespace sc
