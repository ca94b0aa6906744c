// What is known while one declaration is being read. The specifiers fill it, the declarators and the
// variable, routine and typedef declarations read and extend it. It lives in the frame of the function
// that reads the declaration; between the declarators of one declaration the specifier fields stay.
//
//   static const int a, *b;
//   ^ storage class, qualifiers, specifier_type   ^ each declarator: declared_type
#pragma once
#include "frontend/il/entity.h"

namespace fe {

// Options of decl_specifiers.
enum decl_specifier_options : uint32_t {
  dso_storage_class = 0x1, dso_type = 0x2,
  dso_member = 0x4, dso_parameter = 0x8,
  dso_may_be_empty = 0x10, dso_inline = 0x20,
  dso_identifier_is_type = 0x40,     // an identifier must be a type name
  dso_tag_alone = 0x80,              // may be `struct S;`
  dso_function_template = 0x200,
  dso_qualifiers_only = 0x400,       // after a "*"
  dso_stop_after_definition = 0x800, // at a basic type behind a class definition: a missing ";"
  dso_typedef_parameter = 0x1000,
  dso_2000 = 0x2000,
  dso_typedef_only = 0x4000,
  dso_ignore_auto_register = 0x8000,
  dso_explicit_instantiation = 0x10000,
  dso_static_extern_only = 0x20000,
  dso_class_flag = 0x40000,
  dso_conversion_type = 0x80000,
  dso_secondary = 0x100000,          // specifiers after a comma between declarators
  dso_ms_attributes = 0x200000,
  dso_gnu_attributes = 0x400000,
  dso_no_body = 0x1000000,           // only an elaborated type specifier
  dso_std_attributes = 0x8000000,
};

enum basic_type_code : uint8_t {
  btc_none, btc_void, btc_char, btc_wchar_t, btc_char16_t, btc_char32_t, btc_bool, btc_int, btc_half, btc_float,
  btc_double, btc_named, btc_class, btc_enum, btc_typename, btc_auto, btc_no_type, btc_error
};
enum sign_code : uint8_t { sgn_none, sgn_signed, sgn_unsigned };
enum length_code : uint8_t { len_none, len_short, len_long, len_long_long, len_int8, len_int16, len_int32, len_int64 };
enum complex_code : uint8_t { cpx_none, cpx_complex, cpx_imaginary };

// Microsoft declaration modifiers.
enum decl_modifiers : uint32_t {
  dm_dllimport = 1, dm_dllexport = 2, dm_cl_kernel_entry = 4, dm_thread = 8, dm_inline = 16, dm_forceinline = 32,
  dm_selectany = 64, dm_novtable = 128, dm_noalias = 256, dm_restrict = 512, dm_safebuffers = 1024
};

// Where the parts of a declaration stand; filled only when a caller wants it.
struct decl_position_info {
  source_position position, storage_class_position;
  source_range type_name, specifiers, declarator, declaration;
};

struct decl_parse_state {
  // Specifier flags, final when decl_specifiers returns.
  bool has_type_specifier : 1;       // 0x1
  bool is_inline : 1;                // 0x2
  bool is_virtual : 1;               // 0x4
  bool is_friend : 1;                // 0x8
  bool declares_something : 1;       // 0x10     a tag; or an error that says enough
  bool defines_type : 1;             // 0x20     a class or enum with a body
  bool is_void_alone : 1;            // 0x40     exactly "void"
  bool stopped_after_definition : 1; // 0x80
  bool has_no_type_specifiers : 1;   // 0x100
  bool may_only_declare_tag : 1;     // 0x200
  bool is_constructor : 1;           // 0x400    such a declarator follows
  bool is_destructor : 1;            // 0x800
  bool is_mutable : 1;               // 0x1000
  bool is_explicit : 1;              // 0x2000
  unsigned : 2;
  bool declares_typename : 1;        // 0x10000
  bool is_static_constructor : 1;    // 0x20000
  bool is_finalizer : 1;             // 0x40000
  unsigned : 0;

  uint32_t declarator_flags;         // declarations/declarator.h
  uint32_t parse_flags;              // pf_ below
  uint32_t declaration_flags;        // df_ below
  source_position declaration_start; // when leading attributes precede the specifiers
  source_position specifiers_start;
  source_position declarator_start, declarator_end;
  source_position qualifier_position, restrict_position, inline_position, virtual_position, auto_position;
  source_position storage_class_position;
  source_position end_position;
  type_qualifier_set qualifiers;
  il_attribute* leading_attributes;  // before the specifiers; afterwards the declaration's own
  il_attribute* trailing_attributes;
  il_attribute* specifier_attributes;// among the specifiers; afterwards the type's own
  il_attribute* tag_head_attributes; // after a class key or "enum"
  il_ms_attribute* bracketed_attributes;
  uint32_t modifiers;                // decl_modifiers
  uint32_t modifier_flags;
  storage_class written_storage_class = sc_unspecified;
  storage_class effective_storage_class = sc_unspecified; // as later checks change it
  il_type* specifier_type;           // from the specifiers and qualifiers
  il_type* declared_type;            // as the declarator builds it
  il_type* declarator_base_type;     // what the declarator starts from
  il_type* auto_placeholder;
  fe::symbol* symbol;
  int32_t function_scope_index = -1;
  il_entity_list_entry *entities, *last_entity;
};

enum decl_parse_flags : uint32_t {
  pf_between_declarators = 0x2,
  pf_auto_may_be_type = 0x80, pf_restore_auto_placeholder = 0x100, pf_auto_type_option = 0x20000,
  pf_auto_seen = 0x40000,
  pf_no_positions = 0x800000,
  pf_nothing_given = 0x2000000,
  pf_specifier_error = 0x4000000,
};

enum decl_declaration_flags : uint32_t {
  df_kernel = 0x8,
  df_property = 0x80, df_event = 0x100, df_initonly = 0x200, df_literal = 0x400,
  df_virtual_template_allowed = 0x8000,
  df_void_typedef = 0x10000,         // a Microsoft typedef name stood for void
};

} // namespace fe
