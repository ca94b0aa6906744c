// What a pattern says in words, as a tree: "N + 1", "typename S<T>::type". Patterns are compared by their words; SPIR's
// names of instances spell them out (lowering/mangling.cpp), so the trees are made for SPIR alone.
//
//     Same<T>::size + N       operation +  ->  member size  ->  type Same<T>
//                                              constant N
#pragma once
#include "frontend/templates/template_info.h"

namespace fe {

enum pattern_node_kind : uint8_t {
  pnk_operation,             // operands
  pnk_cast,                  // to `type`, of the operands
  pnk_call,                  // a function and its arguments
  pnk_new,                   // of `type`: new (operands) type [bound] (operands), where the lists are calls of nothing
  pnk_bound,
  pnk_selection,             // an object and its member, or the type that its destructor is named for
  pnk_sizeof, pnk_alignof,   // of an operand, or of `type`
  pnk_sizeof_pack,           // sizeof...(T), an operand
  pnk_decltype,              // of an operand
  pnk_constant,              // also a template's parameter
  pnk_parameter,             // a function's, by its name
  pnk_this,
  pnk_function, pnk_variable, // one that is known
  pnk_type, pnk_namespace, pnk_global, // in front of "::"; the operand: what is in front of it as it is written
  pnk_member                 // `name`, of the operand if there is one; with `type`: a conversion to it
};

struct pattern_node {
  pattern_node *next, *operands;
  pattern_node_kind kind;
  uint8_t operator_kind;               // of operations: operator_text
  const char* code;                    // of casts, new, and what no function is named for, as in SPIR's names
  const symbol_header* name;
  il_type* type;
  il_constant* constant;
  const fe::symbol* symbol;            // a function or variable
  il_template_arg* args;
  bool has_args, is_arrow, is_prefix;
  bool is_expansion;                   // of an argument: f(x...)
  bool is_of_name;                     // decltype(x) and decltype(a.x), not decltype((x))
};

// The tokens end with an end of source. Null: there is no tree for it.
pattern_node* tree_of_constant(const token_cache& tokens);
pattern_node* tree_of_type(const token_cache& tokens);   // "typename ...", "decltype(...)"

bool same_pattern(const pattern_node* a, const pattern_node* b);

} // namespace fe
