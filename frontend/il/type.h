// Types. Every type is an il_type in a file-scope region: a name, size and alignment, a kind, and what
// that kind needs.
//
//   const __global float4*     tk_pointer -> tk_typeref {const, __global} -> tk_typeref "float4" -> tk_vector
//
// A qualified type is a tk_typeref with a non-empty qualifier set; a typedef is a tk_typeref with a name
// and an empty set. References and the like are pointers with a flag. Derived types are made once and
// shared, by the constructors of il/make_type.h; compare types with the functions of types/type_test.h,
// never by pointer.
#pragma once
#include "frontend/il/entry.h"

namespace fe {

enum type_kind : uint8_t {
  tk_error, tk_void, tk_integer, tk_float, tk_imaginary, tk_complex, tk_pointer, tk_routine, tk_array,
  tk_class, tk_struct, tk_union, tk_typeref, tk_ptr_to_member, tk_template_param, tk_vector, tk_nullptr,
  tk_unknown
};

enum integer_kind : uint8_t {
  ik_char, ik_signed_char, ik_unsigned_char, ik_short, ik_unsigned_short, ik_int, ik_unsigned_int,
  ik_long, ik_unsigned_long, ik_long_long, ik_unsigned_long_long,
  ik_none                            // no such kind
};

enum float_kind : uint8_t { fk_half, fk_float, fk_double, fk_long_double };

enum calling_convention : uint8_t {
  cc_default, cc_cdecl, cc_fastcall, cc_stdcall, cc_thiscall, cc_clrcall, cc_cl_kernel_call
};

enum pointer_modifier : uint8_t { pm_none = 0, pm_32_bit = 1, pm_64_bit = 2, pm_signed = 4, pm_unsigned = 8 };

enum template_param_kind : uint8_t {
  tpk_position = 0,
  tpk_text = 1,                        // depends on parameters, and is known by its text: `typename T::x`
  tpk_unknown = 2
};

struct il_type : source_corresp {
  il_type* next;                     // in the owning scope's list, or in il.header.types
  il_based_type_list_member* based_types; // types already derived from this one
  uint64_t size;                     // bytes
  uint8_t alignment;                 // bytes; 1 in a new type
  type_kind kind;
  bool is_incomplete : 1;            // until completed; of tk_nullptr: the managed null-pointer type
  bool has_explicit_alignment : 1;
  bool is_unused : 1;                // attribute "unused"
  bool may_alias : 1;                // attribute "may_alias"

  // What the kind needs.
  union {
    uint32_t kind_part[1];           // where these fields begin; they reach to the record's end
    struct {                         // tk_integer
      enum integer_kind integer_kind;
      bool is_explicitly_signed : 1; // written "signed"
      bool is_enum : 1;
      bool is_scoped_enum : 1;
      bool is_packed_enum : 1;
      bool is_wchar_t : 1;
      bool is_char16_t : 1;
      bool is_char32_t : 1;
      bool is_bool : 1;
      union {
        il_constant* enumerators;    // is_enum: linked by next
        il_type* enum_type;          // else: the enumeration whose enumerators have this type
      };
      il_scope* enum_scope;  // is_scoped_enum: the enumerators' own
      il_integer_type_supplement* integer_supplement;
    };
    enum float_kind float_kind;      // tk_float, tk_imaginary, tk_complex
    struct {                         // tk_pointer
      il_type* pointed_type;
      il_variable* based_variable;   // of "__based"
      enum pointer_modifier pointer_modifier;
      bool is_reference : 1;
      bool is_rvalue_reference : 1;
      bool was_reference : 1;        // lowered; the source has a reference
    };
    struct {                         // tk_routine
      il_type* return_type;
      il_routine_type_supplement* routine_supplement;
    };
    struct {                         // tk_array, tk_vector
      il_type* element_type;
      uint32_t element_count;        // tk_vector: 1, 2, 3, 4, 8 or 16; a vector of 3 takes the room of 4
      type_qualifier_set param_array_qualifiers : 12; // of a parameter declared as an array
      bool bound_is_dependent_constant : 1;
      bool bound_is_expr : 1;
      bool is_vla : 1;                       // without has_vla_dimension: bound "*"
      bool has_vla_dimension : 1;
      bool bound_was_written : 1;            // so that a bound of 0 is printed
      bool is_static_param : 1;
      union {
        uint64_t array_bound;                // number of elements
        il_expr_node* array_bound_expr;      // bound_is_expr
        il_constant* array_bound_dependent;  // bound_is_dependent_constant
      };
    };
    struct {                         // tk_class, tk_struct, tk_union
      il_field* first_field;
      il_class_type_supplement* class_supplement;
      uint8_t pack_alignment;        // in force at the definition, 0 for none
      bool is_interface : 1;
      bool is_com_interface : 1;
      bool is_final : 1;
      bool has_const_member : 1;
      bool has_volatile_member : 1;
      bool has_mutable_member : 1;
      bool has_virtual_bases : 1;
      bool is_abstract : 1;
      bool has_virtual_functions : 1;
      bool has_pure_virtuals : 1;
      bool is_dynamic : 1;
      bool is_template_instance : 1;
      bool is_nonreal : 1;           // a class template's prototype or a dependent instance
      bool is_specialization : 1;
      uint8_t definition_needed_by : 2; // the last marking that found its members needed (il/needed.h)
      bool is_empty_class : 1;
      bool has_non_class_data : 1;
      bool has_flexible_array_member : 1;
      bool is_transparent_union : 1;
      bool is_packed : 1;
    };
    struct {                         // tk_typeref
      il_type* referenced_type;
      type_qualifier_set qualifiers : 12;
      bool near_far_is_explicit : 1; // near or far was written although it is the default
      bool is_opencl_type_name : 1;  // declared by the OpenCL module: float4, sampler_t, ...
      bool is_access_qualified_image : 1;
      bool is_decltype : 1;
      bool is_of_own_object : 1;     // then: decltype(&x) f(); leads to where the function's object lies
      bool is_underlying_type : 1;
      bool is_typeof : 1;
      bool is_w64 : 1;               // written __w64: it has another size on machines of 64 bits
      uint8_t image_access_code : 2; // is_access_qualified_image: 1 read-only, 2 write-only
    };
    struct {                         // tk_ptr_to_member
      il_type* member_class_type;
      il_type* member_type;
      enum pointer_modifier member_ptr_modifier;
    };
    struct {                         // tk_template_param
      il_template_param_type_supplement* template_param_supplement;
      enum template_param_kind template_param_kind;
    };
  };
};

struct il_routine_type_supplement {
  il_param_type* param_types;
  il_routine* assoc_routine;
  enum calling_convention calling_convention;
  bool has_ellipsis : 1;
  bool is_prototyped : 1;            // clear: C without a parameter list
  bool has_definition_params : 1;    // not prototyped, but its definition gave parameters
  bool is_noreturn : 1;              // the four attributes of these names
  bool warn_unused_result : 1;
  bool is_const_function : 1;
  bool calling_convention_is_explicit : 1;
  bool has_trailing_result : 1;      // written "auto f() -> int"
  bool args_are_used : 1;            // by /*ARGSUSED*/: no remarks on parameters
  linkage_kind linkage : 2;
  type_qualifier_set this_qualifiers : 12; // of the object of a member function
  int16_t fixed_arg_count;           // from /*VARARGS*/; -1: not given
  uint8_t format_kind;               // 1 like printf, 2 like scanf: calls are checked
  uint32_t format_param;             // number of the parameter with the format string
  uint32_t format_arg_param;         // the result is this parameter's format string, changed; 0: it isn't
  uint32_t sentinel;                 // a null pointer ends the arguments: its place, 1 for the last; 0: none
  il_type* this_class;               // of a non-static member function
  il_scope* param_scope;             // the prototype scope
  il_exception_spec* exception_spec; // null: may throw anything
};

struct il_param_type {
  il_param_type* next;
  il_type* type;                     // after adjustment (arrays and functions are pointers)
  il_type* alt_type;                 // as declared
  const char* name;
  uint32_t number;                   // from 1
  source_position position;
  il_expr_node* default_arg;
  deferred_default_arg*
      deferred_default;  // of a template's instance: read when a call needs it (templates/default_argument.h)
  il_attribute* attributes;
  il_ms_attribute* ms_attributes;
  il_decl_position_supplement* decl_position_supplement;
  bool has_default_arg : 1;
  bool is_pack : 1;
  bool is_nonnull : 1;               // by attribute: a null pointer is a mistake
  bool is_transparent_union : 1;     // so its arguments are the members' values, too
  type_qualifier_set qualifiers : 12;// that the parameter itself was declared with
  bool is_pack_expansion : 1;
  bool is_added : 1;                 // lowered: the source has no such parameter
  bool holds_address : 1;            // lowered: of the object that the source passes
};

struct il_class_type_supplement {
  il_base_class* base_classes;
  uint64_t size_without_virtual_bases;
  uint64_t vtbl_pointer_offset;
  il_base_class* primary_base;       // whose virtual function table pointer the class shares
  uint8_t alignment_without_virtual_bases; // 1 in a new record
  type_kind original_kind;           // the kind the record was made for
  uint16_t highest_virtual_function_number;
  uint8_t anonymous_kind;            // 0 none, 1 anonymous object, 2 anonymous member
  uint8_t visibility;                // visibility_of_name; 0: not set
  bool is_dllimport : 1;
  bool is_dllexport : 1;
  bool is_base_check : 1;            // [[base_check]]: overriding and hiding has to be written
  bool has_hiding_members : 1;       // it's written for one
  bool is_lambda_closure : 1;
  bool has_too_many_bases : 1;       // an error: it has none now
  bool has_generated_fields : 1;     // for its bases and tables: lowering makes them
  const char* guid;                  // of Microsoft's "uuid"; null: none
  const char* source_name;           // lowered instances, where debuggers or hosts ask: "Box<int>"
  il_field* nameless_bases;          // lowered, for debuggers: those that are no fields
  uint8_t ptr_to_member_kind;        // written for Microsoft's compiler: 1 single inheritance, 2 multiple, 3 virtual
  uint8_t near_or_far;               // `struct __far S`: where its objects lie, tq_near or tq_far; 0: not said
  il_field* anonymous_field;         // owns an anonymous member
  il_class_list_entry* befriending_classes; // classes that declared this one a friend
  il_routine_list_entry* friend_routines;   // that this class declared friends
  il_class_list_entry* friend_classes;
  il_scope* class_scope;             // static members, member functions, using-declarations
  il_template* assoc_template;       // of an instance
  il_template_arg* template_args;
  il_routine* operator_delete_routine;
};

struct il_integer_type_supplement {
  il_type* underlying_type;          // of an enumeration, as written
  const char* guid;                  // of Microsoft's "uuid"
};

struct il_template_param_type_supplement {
  uint32_t position;
  int32_t level;                     // -1 for an auto placeholder
  pattern_node* tree;                // tpk_text, for SPIR: see templates/pattern_tree.h
};

// How a based type is derived from its base. dk_qualified_array goes the other way: an array of qualified
// elements names the array that it was made from.
enum derivation_kind : uint8_t {
  dk_qualified, dk_rvalue_reference, dk_reference, dk_ptr_to_member, dk_qualified_array, dk_pointer
};

struct il_based_type_list_member {
  il_based_type_list_member* next;
  il_type* type;                     // the derived type
  enum derivation_kind derivation_kind;
};

inline bool is_class_kind(type_kind kind) { return kind >= tk_class && kind <= tk_union; }

inline const char*& guid_of(il_type* type) {             // of a class or enumeration
  return type->kind == tk_integer ? type->integer_supplement->guid : type->class_supplement->guid;
}

} // namespace fe
