// Operands: partial results while an expression is being read. They live in the frames of the scanners
// and are copied whole; only make_node_from_operand turns one into IL.
#pragma once
#include "frontend/il/expr.h"

namespace fe {

enum operand_kind : uint8_t {
  ok_error, ok_expression, ok_constant, ok_indefinite_function, ok_sym_for_member, ok_property_ref, ok_event_ref,
  ok_undefined_symbol
};

enum operand_state : uint8_t { os_none, os_lvalue, os_rvalue, os_function };

struct operand_name_reference {      // how the name was written, to look it up again in an instantiation
  symbol* name_symbol;
  il_type* qualifier_type;
  il_name_qualifier* qualifier;
  il_template_arg* template_args;
  bool is_global;
};

struct operand {
  il_type* type;                     // the error type after an error
  uint32_t attributes;
  operand_kind kind;
  operand_state state;
  bool is_runtime_load : 1;          // not fit for an integral constant expression
  bool has_side_effects : 1;
  unsigned : 0;
  bool selected_through_object : 1;  // 0x1
  bool is_materialized : 1;          // 0x2     a class rvalue that has its temporary
  bool is_virtual_designator : 1;    // 0x4
  bool address_of_overload : 1;      // 0x8
  bool is_qualified_name : 1;        // 0x10    a call skips the pure-virtual check
  unsigned : 1;
  bool has_address_of_position : 1;  // 0x40    "&" was applied to an overloaded name
  bool overload_address_taken : 1;   // 0x80
  bool has_template_args : 1;        // 0x100   written explicitly
  bool is_string_literal_lvalue : 1; // 0x200
  unsigned : 2;
  bool from_overload_resolution : 1; // 0x1000
  unsigned : 1;
  bool flag_4000 : 1;                // 0x4000
  bool has_name_reference : 1;       // 0x8000
  bool flag_10000 : 1;               // 0x10000
  bool flag_20000 : 1;               // 0x20000
  unsigned : 0;
  operand_name_reference name_reference;
  source_position start_position, end_position; // first and last token
  ref_entry *references, *last_reference;       // symbol references that this operand made
  il_template_arg* template_args;    // ok_indefinite_function
  source_position name_position;
  source_position address_of_position;
  void* identity;                    // cleared when the expression is replaced
  fe::symbol* symbol;                // the kinds that name something
  union {
    il_constant constant;            // ok_constant, held in place
    il_expr_node* expr;              // ok_expression
    struct { il_expr_node* object; arg_operand* subscripts; }; // ok_property_ref, ok_event_ref
  };
};

struct arg_operand {                 // an operand in a list: call arguments, subscripts
  arg_operand* next;
  fe::operand operand;
  il_object_lifetime* lifetime;
};

enum ref_kind : uint32_t {
  rk_plain = 0x4, rk_value = 0x8, rk_must_record = 0x10, rk_address = 0x20, rk_cancelled = 0x40,
  rk_rvalue_bound = 0x2000, rk_unevaluated = 0x4000, rk_folded = 0x10000, rk_replaced_bits = 0x13078
};

struct ref_entry {                   // one reference to a symbol
  ref_entry* next_pending;           // in expr.pending_ref_entries
  ref_entry* next;                   // in the operand's list
  fe::symbol* symbol;
  source_corresp* entity;
  source_position position;
  uint32_t kinds;                    // ref_kind bits
  bool is_recorded;
};

} // namespace fe
