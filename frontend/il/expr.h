// Values: constants, expressions, and initialisations that aren't constants.
//
//   a[i] + 1     enk_operation eok_add, operands -> (enk_operation eok_indirect ...) -> (enk_constant 1)
//
// Operands of a node are linked by their `next`. il/operation.h builds operations, il/constant.h constants.
#pragma once
#include "frontend/il/entry.h"

namespace fe {

enum constant_kind : uint8_t {
  ck_error, ck_integer, ck_string, ck_float, ck_complex, ck_imaginary, ck_address, ck_ptr_to_member,
  ck_label_difference, ck_dynamic_init, ck_aggregate, ck_init_repeat, ck_template_param, ck_designator
};

enum address_base_kind : uint8_t { abk_routine, abk_variable, abk_constant, abk_uuidof, abk_typeid, abk_label };

enum char_kind : uint8_t { chk_plain, chk_wide, chk_char16, chk_char32 };

enum template_param_constant_kind : uint8_t {
  tpck_param, tpck_expression
};

struct il_constant : source_corresp {  // a name: an enumerator or another named constant
  il_constant* next;                 // in an aggregate, an enumeration or a scope
  il_type* type;
  il_expr_node* expr;                // folded from this expression; kept for messages and printing
  constant_kind kind;
  enum char_kind char_kind : 2;      // of character and string literals
  bool show_type : 1;                // converted: its type isn't what the value alone would have
  bool is_braced : 1;                // a string written inside braces; other kinds: from an explicit cast
  bool is_reinterpret_conversion : 1;
  bool wrap_expected : 1;            // from a bit operation: a conversion may change its sign silently
  bool not_ice : 1;                  // no integral constant expression
  bool is_gnu_null : 1;              // written "__null"
  union {                            // what the kind needs
    uint32_t kind_part[1];
    int64_t integer_value;           // ck_integer; an unsigned value has the same bits
    double float_value;              // ck_float, ck_imaginary: rounded to the kind of `type`
    il_internal_complex_value* complex_value;
    struct {                         // ck_string
      uint64_t string_length;        // bytes, the terminator included
      const char* string_text;
    };
    struct {                         // ck_address: the address of an entity, and bytes beyond it
      enum address_base_kind address_base_kind;
      union {
        void* address_target;
        il_routine* address_routine;
        il_variable* address_variable;
        il_constant* address_constant;
        il_type* address_type;       // abk_uuidof, abk_typeid
        il_label* address_label;
      };
      int64_t address_offset;
    };
    struct {                         // ck_ptr_to_member
      il_base_class* ptm_base_path;
      bool ptm_is_routine : 1;
      union { il_field* ptm_field; il_routine* ptm_routine; };
    };
    struct { il_constant *label_subtrahend, *label_minuend; }; // ck_label_difference
    il_dynamic_init* dynamic_init;
    struct { il_constant *first_element, *last_element; };     // ck_aggregate
    struct { il_constant* repeated_constant; uint64_t repeat_count; }; // ck_init_repeat
    struct {                         // ck_template_param
      enum template_param_constant_kind template_param_constant_kind;
      union {
        uint32_t tp_position;
        pattern_node* tp_tree;       // for SPIR: see templates/pattern_tree.h
      };
    };
    struct { il_field* designated_field; uint64_t designated_index; }; // ck_designator: null for an array index
  };
};

struct il_internal_complex_value { double real, imag; };

enum expr_node_kind : uint8_t {
  enk_error, enk_operation, enk_constant, enk_variable, enk_field, enk_temp_init, enk_new_delete,
  enk_gcnew, enk_throw, enk_condition, enk_object_lifetime, enk_typeid, enk_sizeof, enk_sizeof_pack,
  enk_address_of_ellipsis, enk_statement, enk_reuse_value, enk_result_of_overriding_function, enk_routine,
  enk_type_operand, enk_builtin_operation
};

enum expr_operator_kind : uint8_t {
#define FE_OPERATOR(value, name, symbol, operands, language) eok_##name = value,
#include "frontend/il/operators.def"
#undef FE_OPERATOR
  eok_last                           // not set yet
};
inline bool is_call_operator(expr_operator_kind op) { return op >= eok_call && op <= eok_points_to_pm_call; }

enum builtin_operation_kind : uint8_t {
#define FE_BUILTIN_OPERATION(value, name, text) bok_##name = value,
#include "frontend/il/builtin_operations.def"
#undef FE_BUILTIN_OPERATION
  bok_last
};

inline constexpr uint8_t kMixedOperationClass = 17;

struct il_expr_node {
  il_type* type;                     // of the result
  il_expr_node* next;                // next operand in a list
  expr_node_kind kind;
  bool is_lvalue : 1;
  bool is_value_discarded : 1;
  bool is_pack_expansion : 1;
  bool is_truth_value_use : 1;       // only whether it is zero matters; belongs to the place, not the value
  source_position start_position, end_position;
  source_position operator_position;
  union {                            // what the kind needs
    uint32_t kind_part[1];
    struct {                         // enk_operation
      expr_operator_kind op;
      uint8_t operation_class;       // a type_kind or kMixedOperationClass: operation_result_kind
      bool is_implicit : 1;          // inserted by the front end, not written
      bool is_reinterpret_cast : 1;  // written so; also marks the cast that SPIR mode inserts
      bool is_static_cast : 1;       // written so
      bool is_const_cast : 1;        // likewise
      bool is_virtual_call : 1;      // eok_base_class_cast: to a virtual base
      bool left_has_no_effect : 1;   // eok_comma: known of its first operand
      il_expr_node* operands;        // linked by next
      const char* vector_selector;   // eok_vector_proj: "xyz", "s03"
    };
    il_constant* constant;
    il_variable* variable;
    il_field* field;
    il_routine* routine;
    il_dynamic_init* dynamic_init;   // enk_temp_init, enk_reuse_value
    il_new_delete_supplement* new_delete;
    il_gcnew_supplement* gcnew;
    il_throw_supplement* throw_supplement; // null: rethrow
    il_condition_supplement* condition;
    struct { il_expr_node* lifetime_expr; il_object_lifetime* object_lifetime; };
    struct {                         // enk_sizeof, enk_typeid, enk_type_operand
      bool operand_is_type : 1;
      il_type* type_operand;
      il_expr_node* expr_operand;
    };
    struct { il_entry_kind pack_kind; void* pack; }; // enk_sizeof_pack: a template, type or expression
    il_statement* statement;         // enk_statement: a statement expression
    struct { enum builtin_operation_kind builtin_operation_kind; il_expr_node* builtin_operands; };
  };
};

struct il_new_delete_supplement {
  bool is_new : 1;
  bool has_count : 1;                // of an array: "delete" asks how many elements there are
  il_type* type;
  il_routine* routine;               // allocates or deallocates; null: the destructor does
  il_expr_node* args;
  il_dynamic_init* dynamic_init;     // of the new object
  il_dynamic_init* cleanup_init;     // its destructor gives the memory back when the object's constructor fails; or null
};

struct il_gcnew_supplement {
  il_type* type;
  il_expr_node* dimension_lengths;
  il_dynamic_init* dynamic_init;
};

struct il_throw_supplement {
  il_type* type;
  il_dynamic_init* dynamic_init;     // of the exception object
  il_routine* routine;
};

struct il_condition_supplement {     // a declaration as a condition
  il_scope* scope;
  il_dynamic_init* dynamic_init;     // names the declared variable
  il_expr_node* expr;
};

enum dynamic_init_kind : uint8_t {
  dik_none, dik_zero, dik_constant, dik_expression, dik_call_returning_class_via_cctor, dik_constructor,
  dik_nonconstant_aggregate, dik_bitwise_copy
};

// The run-time initialisation of a variable, a temporary or a returned object.
struct il_dynamic_init {
  il_dynamic_init* next;
  il_variable* variable;             // null for a temporary
  il_routine* destructor;            // runs at the end of the object's lifetime, or null
  il_object_lifetime* destruction_lifetime; // that lifetime
  il_object_lifetime* object_lifetime; // of the initialiser's own temporaries
  il_dynamic_init* next_destruction; // in an object lifetime's list
  dynamic_init_kind kind;
  bool destroys_on_exception_only : 1;
  bool is_value_init : 1;            // dik_constructor
  union {
    il_constant* constant;           // dik_constant, dik_nonconstant_aggregate
    il_expr_node* expr;              // dik_expression, dik_call_returning_class_via_cctor
    il_routine* constructor;         // dik_constructor
    void* constant_or_expr;
  };
  il_expr_node* ctor_args;
};

const char* expr_operator_symbol(expr_operator_kind op);  // "+", "array-decay"

} // namespace fe
