// Operands: partial results while an expression is being read. They live in the frames of the scanners
// and are copied whole; only make_node_from_operand turns one into IL.
//
//     a[i] + 1      ok_expression os_lvalue  a[i]        value conversions (operands/conversion.h) read it
//                   ok_constant   os_rvalue  1           folded as long as possible
//
// After an error an operand is an error operand. Whoever gets one goes on without another message.
#pragma once
#include "frontend/il/expr.h"

namespace fe {

enum operand_kind : uint8_t {
  ok_error,
  ok_expression,
  ok_constant,
  ok_indefinite_function,  // an overloaded name: its call or its target says which function
  ok_property_ref,         // `symbol` of `object`: reading or writing it calls a function
  ok_undefined_symbol      // an undeclared name: a call may declare it
};

enum operand_state : uint8_t { os_none, os_lvalue, os_rvalue, os_function };

struct operand {
  il_type* type;                       // the error type after an error
  operand_kind kind;
  operand_state state;
  bool is_not_ice : 1;                 // no part of an integral constant expression, though perhaps a constant
  bool is_runtime_value : 1;           // only the running program knows it
  bool is_xvalue : 1;  // an object that gives up what it has: static_cast<S &&>(s), or what a function returns as S &&
  bool is_exact_name : 1;              // qualified or in parentheses: its call isn't looked up by the arguments
  bool is_noop : 1;                    // __noop(x), which is to have no effect
  bool has_fixed_type : 1;             // in all instances of the template in which it stands
  bool is_qualified_name : 1;          // S::f, and its address: &S::f, but not &(S::f). Only this makes a pointer to a member
  bool is_literal_object : 1;          // a constant where a compound literal stands: who needs its object makes it
  source_position start_position, end_position; // first and last token
  ref_entry* references;               // that this operand made, linked by next
  fe::symbol* symbol;                  // of the kinds that are a name
  bool calls_by_table;                 // a virtual function, unless its name says whose it is
  il_expr_node* object;                // what a member function is called for, or a pointer to it; null: none
  union {
    il_constant constant;              // ok_constant, held in place
    il_expr_node* expr;                // ok_expression
    arg_operand* subscripts;           // ok_property_ref: s.p[1][2]
    struct {                           // ok_indefinite_function: who may use the one that is meant?
      const fe::symbol* named;         // the name as look-up found it, perhaps a projection
      const il_type* object_class;     // of the object that it's selected of; null: none, or `this`
    };
  };
};

struct arg_operand {                   // an operand in a list: call arguments
  arg_operand* next;
  fe::operand operand;
};

struct ref_entry {                     // one reference to a symbol
  ref_entry* next_pending;             // in exprs.pending_ref_entries
  ref_entry* next;                     // in the operand's list
  fe::symbol* symbol;
  source_position position;
  uint32_t use;                        // symbol_use bits, as known so far
  bool is_recorded;
};

// --- Making operands. Their positions are those of the current token until the caller stores others. ---

void init_operand(operand_kind kind, operand& op);
void init_error_operand(operand& op);
void make_operand_from_expr(il_expr_node* node, operand& op);                   // an rvalue
void make_lvalue_operand_from_expr(il_expr_node* node, operand& op);
void make_operand_from_expr_with_lvalueness(il_expr_node* node, operand& op);   // as the node says
void make_operand_from_constant(const il_constant* constant, operand& op);
void make_literal_lvalue_operand(const il_constant* constant, operand& op);     // a string literal
void make_int_constant_operand(int64_t value, operand& op);
void make_nan_operand(operand& op);
void make_infinity_operand(operand& op);
void make_imaginary_unit_operand(operand& op);
void make_indefinite_function_operand(const fe::symbol* named, const il_type* object_class, operand& op);
void make_variable_operand_for_symbol(il_variable* variable, const source_range& range, ref_entry* references,
                                      operand& op);
void make_routine_operand(fe::symbol* routine, const source_range& range, ref_entry* references, operand& op);
void make_ptr_to_member_operand(fe::symbol* member, const source_range& range, operand& op);    // &S::x
void make_constant_symbol_operand(fe::symbol* constant, operand& op);           // an enumerator
void make_undefined_symbol_operand(fe::symbol* undefined, operand& op);
void make_constant_variable_operand(const il_constant* constant,
                                    operand& op);       // an unnamed static variable of its value
void make_literal_object(operand& op);                   // of a compound literal that is still a constant
void make_object_operand(il_type* type, operand& op);   // some object, which is never evaluated: its type counts

inline bool is_string_literal(const operand& op) { return op.kind == ok_constant && op.constant.kind == ck_string; }

// --- Changing them ---

void convert_operand_to_error(operand& op);              // positions stay, references are cancelled
void set_operand_positions(operand& op, const source_position& start, const source_position& end,
                           const source_position* operator_position = nullptr); // and of its node
void copy_operand_attributes(operand& to, const operand& from); // what a conversion leaves as it was
void replace_by_node(operand& op, il_expr_node* node);   // likewise: changing v.x changes v
inline void mark_not_ice(operand& op) { op.is_not_ice = true; }
inline void mark_runtime_value(operand& op) { op.is_not_ice = op.is_runtime_value = true; }
inline void merge_value_marks(operand& op, const operand& from) {
  op.is_not_ice |= from.is_not_ice;
  op.is_runtime_value |= from.is_runtime_value;
}

il_expr_node* make_node_from_operand(operand& op);
il_expr_node* make_node_list_from_arg_operands(arg_operand* first);

// --- Lists of operands ---

using arg_operand_list = il_list<arg_operand>;
arg_operand* append_arg_operand(const operand& op, arg_operand_list& list);
void free_arg_operand_list(arg_operand_list& list);
void drop_arg_operand_list(arg_operand_list& list);      // of a call that isn't made: what they name counts as used

// --- References to symbols. How a name is used shows only later: `x` alone, then `x = 1` or `x + 1`. ---

ref_entry* reference_symbol_in_expr(fe::symbol* s, const source_position& at); // null: recorded at once
void set_reference_use(operand& op, uint32_t use);       // of all that the operand made: a symbol_use
void mark_operand_modified(operand& op, bool also_read);
void finish_operand_references(operand& op);             // it is read now, before what comes behind it
void finish_expression_references(const operand* keep);  // all pending ones that `keep` doesn't hold

} // namespace fe
