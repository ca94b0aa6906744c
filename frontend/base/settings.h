// The settings of a run: every option and language switch, as the command line left them. Modules read
// them as opt.name and leave them alone, but for keyword_init(), which lets processors with vectors subscript them.
//
// An option without a comment turns on what its name says. Options whose names are no C++ names are
// called bool_enabled, cplusplus11_sfinae and so on. driver/options.def has the command line's spelling;
// driver/language_modes.cpp decides what a dialect turns on and off.
#pragma once
#include "frontend/fe.h"

namespace fe {

enum dialect : uint32_t { dialect_c, dialect_old_c, dialect_cplusplus };
enum opencl_version : uint32_t { no_opencl, opencl_1_0, opencl_1_1, opencl_1_2, opencl_2_0 };

struct settings {
  // Language.
  dialect source_dialect = dialect_c;
  uint32_t opencl_level = opencl_1_2;  // an opencl_version
  bool c99_mode = true;
  bool cplusplus11_mode = false;
  bool strict_mode = false;
  bool gnu_c_mode = false;
  bool gnu_cplusplus_mode = false;
  uint32_t gnu_version = 40400;
  bool microsoft_mode = false;
  bool microsoft_16_mode = false;
  bool microsoft_bugs = false;
  uint32_t microsoft_version = 1600;
  bool cfront_2_1_mode = false;
  bool cfront_3_0_mode = false;
  bool svr4_mode = false;
  bool vla_enabled = false;            // no option sets it

  // Target and output.
  bool spir_mode = false;              // SPIR output rules
  bool force_disable_spir = false;     // keeps spir_mode off
  uint32_t target_kind = 0;            // 1 gpu, 2 gpu-64, 3 x86, 4 x86-64, 5 hsail, 6 hsail-64
  bool cpu_target = false;             // kinds 3 and 4
  bool target_is_64bit = false;        // kinds 2, 4 and 6
  int32_t x86_simd_level = 0;          // 1 MMX ... 9 AVX
  uint32_t emit_kind = 1;              // 1 LLVM text, 2 bitcode, 3 SPIR text, 4 SPIR bitcode
  bool emit_spir = false;              // kinds 3 and 4
  bool spir_loader_wanted = false;

  // OpenCL.
  bool overload_builtin_mode = true;   // built-ins are real overloads in C++
  bool table_builtin_mode = true;      // built-ins come from the table
  bool lazy_builtin_mode = true;       // and are declared on first look-up
  bool mangle_minimum = false;
  bool autothis = false;               // automatic address space of `this`
  bool named_address_spaces = true;
  bool single_precision_constant = false; // floating constants without a suffix
  bool relax = false;                  // fewer checks
  bool clang = false;
  bool vecsubscript = false;           // v[i] on vectors
  bool support_all_extensions = false;

  // For the translator only.
  bool debuginfo = false;
  bool force_target_triple = false;
  bool restrict_noalias = true;
  bool fkernel_alias = false;
  bool kernel_struct_abi = false;
  bool type_reflection = false;
  bool precise_fp32_divide_sqrt = false;

  // Files. A null name: none.
  const char* primary_source_file_name = nullptr; // "-": standard input
  const char* output_name = nullptr;   // of the module, or of the preprocessed text
  const char* raw_listing_name = nullptr;
  const char* xref_name = nullptr;
  const char* import_dir = nullptr;    // of #import
  const char* incl_suffixes = "::stdh:";

  // Preprocessing.
  bool preprocessing_only = false;     // stop behind the preprocessor
  bool no_preproc_only = false;        // preprocess, then compile as well
  bool pp_output_wanted = false;       // open a file for it, or use the standard output
  bool write_preprocessed_text = false;
  bool write_line_commands = false;    // in the preprocessed text
  bool list_dependencies = false;
  bool trace_includes = false;
  bool list_macros = false;

  // Precompiled headers.
  bool create_pch = false, use_pch = false, automatic_pch = false; // at most one
  const char* pch_file_name = nullptr;
  const char* pch_dir = nullptr;
  bool pch_messages = true;

  // Run.
  bool warnings_are_errors = false;
  int32_t initial_debug_level = 0;     // of the trace, when the modules start
  bool timing = false;
  bool no_code_gen = false;
  uint32_t instantiation_mode = 2;     // 0 none, 1 all, 2 used, 3 local
  int32_t pending_instantiations_limit = 64; // -1: none
  enum : uint8_t { vtbl_automatic, vtbl_suppressed, vtbl_forced } vtbl_mode = vtbl_automatic;
  uint8_t default_calling_convention = 1; // calling_convention of il/type.h
  uint32_t default_pack_alignment = 0; // bytes; 0: natural

  // Switches that follow from the modes and have no option of their own.
  bool c99_inlining = false;           // C99 inline semantics
  bool gnu89_inlining = false;
  bool enum_types_are_integral = true;
  bool standard_attributes_enabled = false; // [[ ]]
  bool gnu_restrict_keyword = false;
  bool gnu_attributes_enabled = false; // __attribute__
  bool decltype_enabled = false;
  bool decltype_needs_underscores = false;
  bool static_assert_enabled = false;
  bool export_keyword_enabled = true;
  bool unicode_char_keywords = false;
  bool stdarg_builtin = true;
  bool signed_bit_fields = true;

  // Options that store their on value.
  bool anachronisms = false;
  bool signed_chars = true;
  bool implicit_include = false;
  bool dollar = false;
  bool exceptions = false;
  bool display_error_number = false;
  bool pch_verbose = false;
  bool restrict = true;
  bool long_lifetime_temps = false;
  bool far_data_pointers = false;
  bool far_code_pointers = false;
  bool default_nocommon_tentative_definitions = false;
  bool wchar_t_keyword = true;
  bool alternative_tokens = false;
  bool inlining = true;
  bool brief_diagnostics = false;
  bool wrap_diagnostics = true;
  bool nonconst_ref_anachronism = false;
  bool rtti = false;
  bool bool_enabled = true;
  bool array_new_and_delete = false;
  bool explicit_enabled = true;
  bool namespaces = true;
  bool using_std = false;
  bool remove_unneeded_entities = true;
  bool typename_enabled = true;
  bool implicit_typename = true;
  bool special_subscript_cost = false;
  bool old_for_init = false;
  bool for_init_diff_warning = true;
  bool distinct_template_signatures = true;
  bool guiding_decls = false;
  bool old_specializations = true;
  bool long_preserving_rules = false;
  bool extern_inline = true;
  bool embedded_cplusplus = false;
  bool enum_overloading = true;
  bool nonstd_qualifier_deduction = false;
  bool late_tiebreaker = false;
  bool const_string_literals = true;
  bool class_name_injection = true;
  bool arg_dep_lookup = true;
  bool friend_injection = true;
  bool designators = false;
  bool extended_designators = false;
  bool variadic_macros = false;
  bool extended_variadic_macros = false;
  bool compound_literals = false;
  bool base_assign_op_is_default = false;
  bool dep_name = false;
  bool ignore_std = false;
  bool parse_templates = false;
  bool long_long = false;
  bool trigraphs = true;
  bool nonstd_default_arg_deduction = false;
  bool stdc_zero_in_system_headers = false;
  bool template_typedefs_in_diagnostics = false;
  bool defer_parse_function_templates = false;
  bool uliterals = false;
  bool type_traits_helpers = true;
  bool check_concatenations = false;
  bool lambdas = false;
  bool rvalue_refs = false;
  bool rvalue_ctor_is_copy_ctor = true;
  bool auto_type = false;
  bool auto_storage = true;
  bool nullptr_enabled = false;
  bool nonstd_gnu_keywords = false;
  bool cplusplus11_sfinae = false;
  bool cplusplus11_sfinae_ignore_access = false;
  bool variadic_templates = false;

  // Flags of set_flag and clear_flag.
  bool allow_anon_types_in_anon_unions = true;
  bool packing_applies_to_base_classes = true;
  bool stack_referenced_include_directories = false; // search the directories of all including files
  bool space_used = false;             // print memory statistics

  // Options that only turn something on.
  bool comments = false;
  bool old_line_commands = false;
  bool no_use_before_set_warnings = false;
  bool building_runtime = false;
  bool old_style_preprocessing = false;
  bool report_gnu_extensions = false;
  bool short_enums = false;
  bool no_token_separators_in_pp_output = false;
};
extern thread_local settings& opt;

inline bool is_cplusplus() { return opt.source_dialect == dialect_cplusplus; }
inline bool declarations_mix_with_statements() { return opt.c99_mode || is_cplusplus(); }
inline bool is_gnu_mode() { return opt.gnu_c_mode || opt.gnu_cplusplus_mode; }
// C++ as it was in its first years: much that is an error today was just said, or not even that.
inline bool in_cfront_mode() { return opt.cfront_2_1_mode || opt.cfront_3_0_mode; }

} // namespace fe
