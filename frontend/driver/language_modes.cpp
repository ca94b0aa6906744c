// Makes the settings fit together once all options are read.
//
// A language mode sets many options, but never one that the user gave. Three rules cover almost all:
//     by_default(v, {options})      v, unless the option was given
//     drop(mode, option, message)   the mode goes; if the user asked for it, that's an error
//     reject(option, message)       the option has no place in this mode
// A plain OpenCL compile ends in C99 with GNU extensions.
#include <initializer_list>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/base/settings.h"
#include "frontend/driver/command_line.h"

namespace fe {
namespace {

using options = std::initializer_list<option_id>;

void by_default(bool value, options ids) {
  for (option_id id : ids)
    if (!given(id)) setting_of(id) = value;
}

void set_all(bool value, options ids) {
  for (option_id id : ids) setting_of(id) = value;
}

void drop(bool& mode, bool was_given, message_id message) {
  if (mode && was_given) command_line_error(message);
  mode = false;
}

void drop(bool& mode, option_id option, message_id message) { drop(mode, given(option), message); }

void reject(option_id option, message_id message) {
  if (given(option)) command_line_error(message);
}

bool microsoft_was_given() {
  return given(option_microsoft) || given(option_microsoft_version) || given(option_microsoft_16) ||
         given(option_microsoft_bugs);
}

void drop_cfront_modes(message_id message) {
  drop(opt.cfront_2_1_mode, option_cfront_2_1, message);
  drop(opt.cfront_3_0_mode, option_cfront_3_0, message);
}

void drop_gnu_modes() {
  drop(opt.gnu_c_mode, option_gcc, msg_language_modes_incompatible);
  drop(opt.gnu_cplusplus_mode, option_gplusplus, msg_language_modes_incompatible);
}

void check_language_mode_combination() {
  constexpr message_id incompatible = msg_language_modes_incompatible;
  dialect d = opt.source_dialect;
  if (!given(option_gcc) && !given(option_gplusplus)) (is_cplusplus() ? opt.gnu_cplusplus_mode : opt.gnu_c_mode) = true;

  if (d == dialect_c) {
    if (opt.c99_mode) drop(opt.svr4_mode, option_svr4, incompatible);
    if (opt.strict_mode && !given(option_embedded_c) && !opt.opencl_level)
      by_default(false, {option_named_address_spaces});
  } else {
    drop(opt.svr4_mode, option_svr4, msg_svr4_option_needs_ansi_c);
    drop(opt.c99_mode, option_c99, incompatible);
    drop(opt.gnu_c_mode, option_gcc, incompatible);
  }
  if (d != dialect_cplusplus) {
    drop_cfront_modes(incompatible);
    drop(opt.gnu_cplusplus_mode, option_gplusplus, incompatible);
    drop(opt.cplusplus11_mode, option_cplusplus11, incompatible);
  }
  if (d == dialect_old_c) {
    drop(opt.microsoft_mode, microsoft_was_given(), incompatible);
    opt.microsoft_bugs = false;
  }

  if (opt.strict_mode) {
    if (d == dialect_old_c) command_line_error(msg_strict_with_kr_mode);
    drop_cfront_modes(msg_strict_with_cfront_mode);
    drop(opt.microsoft_mode, microsoft_was_given(), msg_strict_with_microsoft_mode);
    drop(opt.svr4_mode, option_svr4, msg_strict_with_svr4_mode);
    drop_gnu_modes();
  }
  if (in_cfront_mode()) drop(opt.microsoft_mode, microsoft_was_given(), msg_cfront_with_microsoft_mode);
  if (opt.microsoft_mode) {
    drop(opt.svr4_mode, option_svr4, incompatible);
    drop_gnu_modes();
  }
  if (is_gnu_mode()) drop(opt.svr4_mode, option_svr4, incompatible);
}

// C.

#define NEEDS_CPLUSPLUS(name) {option_##name, msg_##name##_needs_cplusplus}
constexpr struct { option_id option; message_id message; } kCplusplusOnly[] = {
  NEEDS_CPLUSPLUS(anachronisms), NEEDS_CPLUSPLUS(suppress_vtbl), NEEDS_CPLUSPLUS(instantiate),
  NEEDS_CPLUSPLUS(implicit_include), NEEDS_CPLUSPLUS(exceptions), NEEDS_CPLUSPLUS(rtti),
  NEEDS_CPLUSPLUS(array_new_and_delete), NEEDS_CPLUSPLUS(explicit), NEEDS_CPLUSPLUS(namespaces),
  NEEDS_CPLUSPLUS(wchar_t_keyword), NEEDS_CPLUSPLUS(bool), NEEDS_CPLUSPLUS(special_subscript_cost),
  NEEDS_CPLUSPLUS(typename), NEEDS_CPLUSPLUS(implicit_typename), NEEDS_CPLUSPLUS(old_for_init),
  NEEDS_CPLUSPLUS(for_init_diff_warning), NEEDS_CPLUSPLUS(guiding_decls), NEEDS_CPLUSPLUS(old_specializations),
  NEEDS_CPLUSPLUS(implicit_extern_c_type_conversion), NEEDS_CPLUSPLUS(extern_inline),
  NEEDS_CPLUSPLUS(embedded_cplusplus), NEEDS_CPLUSPLUS(enum_overloading), NEEDS_CPLUSPLUS(nonstd_qualifier_deduction),
  NEEDS_CPLUSPLUS(nonstd_using_decl), NEEDS_CPLUSPLUS(class_name_injection), NEEDS_CPLUSPLUS(arg_dep_lookup),
  NEEDS_CPLUSPLUS(friend_injection), NEEDS_CPLUSPLUS(dep_name), NEEDS_CPLUSPLUS(parse_templates),
  NEEDS_CPLUSPLUS(ignore_std), NEEDS_CPLUSPLUS(late_tiebreaker), NEEDS_CPLUSPLUS(pending_instantiations),
  NEEDS_CPLUSPLUS(lambdas), NEEDS_CPLUSPLUS(rvalue_refs), NEEDS_CPLUSPLUS(rvalue_ctor_is_copy_ctor),
  NEEDS_CPLUSPLUS(auto_type), NEEDS_CPLUSPLUS(auto_storage), NEEDS_CPLUSPLUS(nullptr),
  NEEDS_CPLUSPLUS(variadic_templates), NEEDS_CPLUSPLUS(type_traits_helpers),
};
#undef NEEDS_CPLUSPLUS

void set_c99_mode_defaults() {
  by_default(true, {option_restrict, option_designators, option_compound_literals, option_variadic_macros,
                    option_alternative_tokens});
  opt.long_long = opt.c99_inlining = true;
  opt.gnu89_inlining = false;
}

void set_c_mode_defaults() {
  for (const auto& row : kCplusplusOnly) reject(row.option, row.message);
  set_all(false, {option_exceptions,
                  option_rtti,
                  option_array_new_and_delete,
                  option_explicit,
                  option_namespaces,
                  option_wchar_t_keyword,
                  option_bool,
                  option_special_subscript_cost,
                  option_nonstd_qualifier_deduction,
                  option_for_init_diff_warning,
                  option_extern_inline,
                  option_enum_overloading,
                  option_const_string_literals,
                  option_arg_dep_lookup,
                  option_dep_name,
                  option_lambdas,
                  option_rvalue_refs,
                  option_rvalue_ctor_is_copy_ctor,
                  option_auto_type,
                  option_nullptr,
                  option_cplusplus11_sfinae,
                  option_cplusplus11_sfinae_ignore_access,
                  option_variadic_templates,
                  option_type_traits_helpers});
  set_all(true, {option_old_for_init, option_auto_storage});
  if (opt.source_dialect == dialect_old_c) opt.alternative_tokens = false;
  opt.export_keyword_enabled = opt.unicode_char_keywords = false;
  if (!opt.svr4_mode && opt.c99_mode) set_c99_mode_defaults();
}

// C++.

void set_cfront_mode_defaults() {
  by_default(opt.cfront_3_0_mode, {option_special_subscript_cost});
  by_default(
      true, {option_anachronisms, option_nonconst_ref_anachronism, option_long_lifetime_temps, option_implicit_typename,
             option_old_for_init, option_base_assign_op_is_default, option_old_specializations, option_late_tiebreaker,
             option_nonstd_default_arg_deduction, option_friend_injection});
  by_default(false, {option_bool, option_explicit, option_typename, option_guiding_decls, option_extern_inline,
                     option_enum_overloading, option_const_string_literals, option_dep_name, option_parse_templates});
  opt.export_keyword_enabled = false;
}

void set_cplusplus11_mode_defaults() {
  if (!opt.opencl_level) by_default(true, {option_exceptions});
  by_default(true, {option_variadic_macros, option_auto_type, option_dep_name, option_parse_templates, option_lambdas,
                    option_rvalue_refs, option_rvalue_ctor_is_copy_ctor, option_variadic_templates, option_nullptr,
                    option_cplusplus11_sfinae, option_uliterals});
  by_default(false, {option_auto_storage});
  if (opt.cplusplus11_sfinae) by_default(false, {option_cplusplus11_sfinae_ignore_access});
  opt.long_long = opt.decltype_enabled = opt.static_assert_enabled = opt.standard_attributes_enabled = true;
}

void set_cplusplus_mode_defaults() {
  opt.svr4_mode = opt.c99_mode = false;
  opt.enum_types_are_integral = in_cfront_mode();
  by_default(false, {option_long_preserving_rules});
  if (!opt.opencl_level && !in_cfront_mode()) by_default(true, {option_array_new_and_delete});
  reject(option_designators, msg_designators_need_c);
  reject(option_extended_designators, msg_extended_designators_need_c);
  reject(option_compound_literals, msg_compound_literals_need_c);
  set_all(false, {option_designators, option_extended_designators, option_compound_literals});
  if (!opt.opencl_level) by_default(false, {option_named_address_spaces});
  reject(option_embedded_c, msg_embedded_c_needs_c);
  if (!opt.gnu_cplusplus_mode && !opt.microsoft_mode) by_default(false, {option_variadic_templates});
  if (opt.cplusplus11_mode) set_cplusplus11_mode_defaults();
  else if (!opt.strict_mode && !opt.microsoft_mode && !opt.gnu_cplusplus_mode && !in_cfront_mode())
    opt.variadic_macros = true;
  reject(option_gcc89_inlining, msg_gcc89_inlining_needs_c);
}

// Strict, Microsoft and GNU modes, for each language.

void check_strict_mode_options() {
  opt.microsoft_16_mode = false;
  drop(opt.anachronisms, option_anachronisms, msg_strict_with_anachronisms);
  drop(opt.nonconst_ref_anachronism, option_nonconst_ref_anachronism, msg_strict_with_anachronisms);
  drop(opt.long_preserving_rules, option_long_preserving_rules, msg_strict_with_long_preserving);
  by_default(true, {option_trigraphs, option_check_concatenations, option_alternative_tokens});
  by_default(false, {option_extended_designators, option_extended_variadic_macros, option_dollar});
  if (!opt.cplusplus11_mode) by_default(false, {option_uliterals});
  if (!opt.c99_mode) by_default(false, {option_restrict});
  if (!opt.c99_mode && !opt.cplusplus11_mode) by_default(false, {option_variadic_macros});
  if (!is_cplusplus()) {
    if (!opt.c99_mode) by_default(false, {option_designators, option_compound_literals});
    return;
  }
  by_default(true, {option_wchar_t_keyword, option_bool, option_rtti, option_array_new_and_delete, option_explicit,
                    option_namespaces, option_typename, option_enum_overloading, option_const_string_literals,
                    option_class_name_injection, option_arg_dep_lookup, option_dep_name, option_parse_templates});
  by_default(false, {option_long_lifetime_temps, option_implicit_typename, option_special_subscript_cost,
                     option_old_for_init, option_for_init_diff_warning, option_guiding_decls,
                     option_old_specializations, option_nonstd_qualifier_deduction, option_nonstd_default_arg_deduction,
                     option_late_tiebreaker, option_base_assign_op_is_default, option_friend_injection});
  if (!opt.opencl_level) by_default(true, {option_extern_inline, option_exceptions});
  if (!opt.cplusplus11_mode) by_default(false, {option_cplusplus11_sfinae, option_cplusplus11_sfinae_ignore_access});
  drop(opt.ignore_std, option_ignore_std, msg_strict_with_std_as_global);
}

void set_microsoft_mode_defaults() {
  uint32_t v = opt.microsoft_version;
  by_default(true, {option_dollar, option_trigraphs});
  opt.stack_referenced_include_directories = true;
  opt.export_keyword_enabled = false;
  if (v >= 1400) {
    by_default(true, {option_variadic_macros});
    opt.gnu_restrict_keyword = !given(option_restrict);
  }
  if (!is_cplusplus()) return;
  if (!opt.opencl_level) by_default(true, {option_exceptions, option_extern_inline});
  by_default(v >= 1100, {option_bool, option_explicit, option_typename});
  by_default(v >= 1400, {option_wchar_t_keyword});
  by_default(v < 1301, {option_guiding_decls, option_nonstd_default_arg_deduction});
  by_default(v < 1310, {option_old_specializations, option_old_for_init});
  by_default(v >= 1000, {option_enum_overloading});
  by_default(v >= 1310, {option_arg_dep_lookup, option_const_string_literals});
  by_default(opt.microsoft_bugs && v <= 1300, {option_late_tiebreaker});
  by_default(true, {option_implicit_typename, option_class_name_injection, option_nonconst_ref_anachronism,
                    option_friend_injection});
  by_default(false, {option_base_assign_op_is_default, option_dep_name, option_parse_templates});
  if (v >= 1400) by_default(true, {option_type_traits_helpers});
  if (v >= 1600) {
    by_default(true, {option_auto_type, option_lambdas, option_rvalue_refs, option_nullptr});
    by_default(false, {option_auto_storage, option_rvalue_ctor_is_copy_ctor});
    opt.decltype_enabled = opt.static_assert_enabled = true;
  }
  if (!given(option_cplusplus11)) {
    by_default(v >= 1600, {option_cplusplus11_sfinae});
    by_default(false, {option_cplusplus11_sfinae_ignore_access});
  }
}

void set_gnu_common_defaults() {
  by_default(true, {option_designators, option_extended_designators, option_compound_literals, option_dollar,
                    option_alternative_tokens, option_check_concatenations, option_nonstd_gnu_keywords});
  if (!given(option_extended_variadic_macros)) {
    by_default(true, {option_variadic_macros});
    opt.extended_variadic_macros = opt.variadic_macros;
  }
  by_default(false, {option_trigraphs, option_stdc_zero_in_system_headers});
  opt.stdarg_builtin = false;
  opt.long_long = opt.gnu_restrict_keyword = opt.gnu_attributes_enabled = true;
}

void set_gnu_c_mode_defaults() {
  set_gnu_common_defaults();
  opt.c99_inlining = opt.c99_mode && !given(option_gcc89_inlining) && opt.gnu_version >= 40300;
  opt.gnu89_inlining = !opt.c99_inlining;
}

void set_gnu_cplusplus_mode_defaults() {
  uint32_t v = opt.gnu_version;
  set_gnu_common_defaults();
  if (!opt.opencl_level) by_default(true, {option_exceptions, option_extern_inline});
  if (v >= 30400) {
    by_default(true, {option_dep_name, option_parse_templates});
    by_default(opt.parse_templates, {option_defer_parse_function_templates});
  }
  by_default(v < 40300, {option_nonstd_default_arg_deduction});
  by_default(false, {option_guiding_decls});
  by_default(v < 40001, {option_friend_injection});
  by_default(true, {option_const_string_literals});
  by_default(v >= 40300, {option_type_traits_helpers});
  if (!given(option_cplusplus11)) by_default(v >= 30400, {option_cplusplus11_sfinae});
  if (opt.cplusplus11_sfinae) by_default(true, {option_cplusplus11_sfinae_ignore_access});
  if (v < 40600) by_default(false, {option_rvalue_ctor_is_copy_ctor});
  if (v >= 40300 && !opt.cplusplus11_mode) opt.decltype_enabled = opt.decltype_needs_underscores = true;
}

void check_gnu_only_options() {
  if (opt.short_enums) command_line_error(msg_short_enums_needs_gnu_mode);
  drop(opt.report_gnu_extensions, option_report_gnu_extensions, msg_gnu_extension_reports_need_gnu_mode);
  if (opt.nonstd_gnu_keywords) reject(option_nonstd_gnu_keywords, msg_nonstd_gnu_keywords_need_gnu_mode);
}

// Settings that depend on each other.

void check_dependent_names() {
  if (!opt.dep_name) return;
  if (!opt.parse_templates) {
    if (!given(option_dep_name)) {
      opt.dep_name = false;
      return;
    }
    reject(option_parse_templates, msg_dep_name_with_no_parse_templates);
  }
  opt.parse_templates = opt.arg_dep_lookup = true;
}

void choose_meaning_of_auto() {
  if (opt.auto_type && given(option_auto_type)) by_default(false, {option_auto_storage});
  if (opt.auto_type || opt.auto_storage) return;
  if (!given(option_auto_type)) opt.auto_type = true;
  else if (!given(option_auto_storage)) opt.auto_storage = true;
  else command_line_error(msg_both_auto_meanings_disabled);
}

void complete_dependent_settings() {
  if (opt.extended_designators) opt.designators = true;
  if (opt.extended_variadic_macros) opt.variadic_macros = true;
  check_dependent_names();
  bool chose_sfinae = given(option_cplusplus11_sfinae) || given(option_cplusplus11_sfinae_ignore_access);
  if ((opt.variadic_templates || opt.decltype_enabled) && !chose_sfinae) {
    opt.cplusplus11_sfinae = true;
    opt.cplusplus11_sfinae_ignore_access = false;
  }
  if (opt.long_lifetime_temps && (opt.lambdas || opt.cplusplus11_sfinae))
    command_line_error(msg_long_lifetime_temps_incompatible);
  choose_meaning_of_auto();
  if (opt.gnu_c_mode) set_gnu_c_mode_defaults();
  else if (opt.gnu_cplusplus_mode) set_gnu_cplusplus_mode_defaults();
  else check_gnu_only_options();
  if (opt.opencl_level) opt.gnu_attributes_enabled = true;   // OpenCL C has them in every mode
  if (opt.uliterals && is_cplusplus()) opt.unicode_char_keywords = true;
  if (opt.parse_templates) by_default(false, {option_implicit_typename});
  diag.anachronism_severity = opt.anachronisms ? sev_warning : sev_error;
  if (opt.anachronisms) opt.nonconst_ref_anachronism = true;
  if (opt.old_for_init) opt.for_init_diff_warning = false;
  if (opt.source_dialect == dialect_old_c) opt.old_style_preprocessing = true;
  by_default(opt.old_style_preprocessing, {option_no_token_separators_in_pp_output});
  if (opt.building_runtime && !opt.cplusplus11_mode) command_line_error(msg_runtime_needs_cplusplus11);
}

} // namespace

void resolve_language_modes() {
  check_language_mode_combination();
  if (is_cplusplus()) {
    if (in_cfront_mode()) set_cfront_mode_defaults();
    set_cplusplus_mode_defaults();
  } else {
    set_c_mode_defaults();
  }
  if (opt.strict_mode) check_strict_mode_options();
  if (opt.microsoft_mode) {
    set_microsoft_mode_defaults();
  } else {
    opt.microsoft_bugs = false;
    reject(option_import_dir, msg_import_dir_needs_microsoft_mode);
  }
  if (!opt.import_dir) opt.import_dir = ".";
  complete_dependent_settings();
}

} // namespace fe
