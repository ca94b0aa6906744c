// Every option of the command line, and what the language modes make of them.
#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <set>
#include <sstream>

#include "frontend/base/exit.h"
#include "frontend/base/job.h"
#include "frontend/base/file_name.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/driver/command_line.h"
#include "frontend/opencl/work_group_size.h"
#include "frontend/state.h"
#include "frontend/types/target.h"

using namespace fe;

namespace {

std::set<std::string> spellings_tried;

std::vector<std::string> words_of(const std::string& text) {
  std::istringstream in(text);
  return {std::istream_iterator<std::string>(in), {}};
}

// The settings that a command line leaves in `opt`, or the code with which it ends the run.
struct settled {
  int code = -1;                       // -1: it goes on
  std::string output;

  explicit settled(const std::string& options, const char* source = "dir/k.cl", const run_request& request = {})
      : words(words_of(options)) {
    std::vector<const char*> arguments{"fe"};
    for (const std::string& word : words) {
      if (word[0] == '-') spellings_tried.insert(word.substr(0, word.find('=')));
      arguments.push_back(word.c_str());
    }
    if (source) arguments.push_back(source);
    char* text = nullptr;
    size_t size = 0;
    FILE* captured = open_memstream(&text, &size);
    reset_run_state(request);
    diag.error_output_file = captured;
    try {
      process_command_line(int(arguments.size()), arguments.data());
    } catch (const front_end_exit& exit) {
      code = exit.code;
    }
    fclose(captured);
    diag.error_output_file = stderr;
    output.assign(text, size);
    free(text);
  }
  ~settled() { reset_run_state(); }

 private:
  std::vector<std::string> words;      // settings point into them
};

// Pairs and single switches. `with` are options that the switch needs, as most mean something in C++ only.
struct switch_row { const char *on, *off, *with; bool settings::*setting; };
const switch_row kSwitches[] = {
#define S(name) &settings::name
  {"--comments", "", "", S(comments)},
  {"--old_line_commands", "", "", S(old_line_commands)},
  {"--anachronisms", "--no_anachronisms", "--c++", S(anachronisms)},
  {"--no_code_gen", "", "", S(no_code_gen)},
  {"--signed_chars", "--unsigned_chars", "", S(signed_chars)},
  {"--implicit_include", "--no_implicit_include", "--c++", S(implicit_include)},
  {"--dollar", "", "--strict", S(dollar)},
  {"--timing", "", "", S(timing)},
  {"--exceptions", "--no_exceptions", "--c++ --march=x86-64", S(exceptions)},
  {"--no_use_before_set_warnings", "", "", S(no_use_before_set_warnings)},
  {"--display_error_number", "--no_display_error_number", "", S(display_error_number)},
  {"--pch_messages", "--no_pch_messages", "", S(pch_messages)},
  {"--pch_verbose", "--no_pch_verbose", "", S(pch_verbose)},
  {"--restrict", "--no_restrict", "", S(restrict)},
  {"--long_lifetime_temps", "--short_lifetime_temps", "--c++", S(long_lifetime_temps)},
  {"--microsoft", "--no_microsoft", "", S(microsoft_mode)},
  {"--microsoft_bugs", "--no_microsoft_bugs", "", S(microsoft_bugs)},
  {"--far_data_pointers", "--near_data_pointers", "", S(far_data_pointers)},
  {"--far_code_pointers", "--near_code_pointers", "", S(far_code_pointers)},
  {"--wchar_t_keyword", "--no_wchar_t_keyword", "--c++", S(wchar_t_keyword)},
  {"--alternative_tokens", "--no_alternative_tokens", "", S(alternative_tokens)},
  {"--inlining", "--no_inlining", "", S(inlining)},
  {"--svr4", "--no_svr4", "--no_c99 --no_gcc", S(svr4_mode)},
  {"--brief_diagnostics", "--no_brief_diagnostics", "", S(brief_diagnostics)},
  {"--nonconst_ref_anachronism", "--no_nonconst_ref_anachronism", "--c++", S(nonconst_ref_anachronism)},
  {"--rtti", "--no_rtti", "--c++", S(rtti)},
  {"--building_runtime", "", "--c++11", S(building_runtime)},
  {"--bool", "--no_bool", "--c++", S(bool_enabled)},
  {"--array_new_and_delete", "--no_array_new_and_delete", "--c++", S(array_new_and_delete)},
  {"--explicit", "--no_explicit", "--c++", S(explicit_enabled)},
  {"--namespaces", "--no_namespaces", "--c++", S(namespaces)},
  {"--using_std", "--no_using_std", "--c++", S(using_std)},
  {"--remove_unneeded_entities", "--no_remove_unneeded_entities", "", S(remove_unneeded_entities)},
  {"--typename", "--no_typename", "--c++", S(typename_enabled)},
  {"--implicit_typename", "--no_implicit_typename", "--c++", S(implicit_typename)},
  {"--special_subscript_cost", "--no_special_subscript_cost", "--c++", S(special_subscript_cost)},
  {"--old_style_preprocessing", "", "", S(old_style_preprocessing)},
  {"--old_for_init", "--new_for_init", "--c++", S(old_for_init)},
  {"--for_init_diff_warning", "--no_for_init_diff_warning", "--c++", S(for_init_diff_warning)},
  {"--distinct_template_signatures", "--no_distinct_template_signatures", "--c++", S(distinct_template_signatures)},
  {"--guiding_decls", "--no_guiding_decls", "--c++", S(guiding_decls)},
  {"--old_specializations", "--no_old_specializations", "--c++", S(old_specializations)},
  {"--wrap_diagnostics", "--no_wrap_diagnostics", "", S(wrap_diagnostics)},
  {"--long_preserving_rules", "--no_long_preserving_rules", "", S(long_preserving_rules)},
  {"--extern_inline", "--no_extern_inline", "--c++", S(extern_inline)},
  {"--embedded_c++", "", "--c++", S(embedded_cplusplus)},
  {"--enum_overloading", "--no_enum_overloading", "--c++", S(enum_overloading)},
  {"--nonstd_qualifier_deduction", "--no_nonstd_qualifier_deduction", "--c++", S(nonstd_qualifier_deduction)},
  {"--late_tiebreaker", "--early_tiebreaker", "--c++", S(late_tiebreaker)},
  {"--const_string_literals", "--no_const_string_literals", "--c++", S(const_string_literals)},
  {"--class_name_injection", "--no_class_name_injection", "--c++", S(class_name_injection)},
  {"--arg_dep_lookup", "--no_arg_dep_lookup", "--c++", S(arg_dep_lookup)},
  {"--friend_injection", "--no_friend_injection", "--c++", S(friend_injection)},
  {"--designators", "--no_designators", "--no_extended_designators", S(designators)},
  {"--extended_designators", "--no_extended_designators", "", S(extended_designators)},
  {"--variadic_macros", "--no_variadic_macros", "", S(variadic_macros)},
  {"--extended_variadic_macros", "--no_extended_variadic_macros", "", S(extended_variadic_macros)},
  {"--compound_literals", "--no_compound_literals", "", S(compound_literals)},
  {"--base_assign_op_is_default", "--no_base_assign_op_is_default", "--c++", S(base_assign_op_is_default)},
  {"--dep_name", "--no_dep_name", "--c++", S(dep_name)},
  {"--ignore_std", "", "--c++", S(ignore_std)},
  {"--parse_templates", "--no_parse_templates", "--c++", S(parse_templates)},
  {"--c99", "--no_c99", "", S(c99_mode)},
  {"", "--no_stdarg_builtin", "--no_gcc", S(stdarg_builtin)},
  {"--gcc", "--no_gcc", "", S(gnu_c_mode)},
  {"--g++", "--no_g++", "", S(gnu_cplusplus_mode)},
  {"--report_gnu_extensions", "", "", S(report_gnu_extensions)},
  {"--short_enums", "", "", S(short_enums)},
  {"--long_long", "", "--strict --no_c99", S(long_long)},
  {"--named_address_spaces", "--no_named_address_spaces", "", S(named_address_spaces)},
  {"--trigraphs", "--no_trigraphs", "", S(trigraphs)},
  {"--nonstd_default_arg_deduction", "--no_nonstd_default_arg_deduction", "--c++", S(nonstd_default_arg_deduction)},
  {"--stdc_zero_in_system_headers", "--no_stdc_zero_in_system_headers", "", S(stdc_zero_in_system_headers)},
  {"--template_typedefs_in_diagnostics", "--no_template_typedefs_in_diagnostics", "--c++", S(template_typedefs_in_diagnostics)},
  {"--defer_parse_function_templates", "--no_defer_parse_function_templates", "--c++", S(defer_parse_function_templates)},
  {"--uliterals", "--no_uliterals", "--c++", S(uliterals)},
  {"--type_traits_helpers", "--no_type_traits_helpers", "--c++", S(type_traits_helpers)},
  {"--c++11", "--no_c++11", "", S(cplusplus11_mode)},
  {"--c++0x", "--no_c++0x", "", S(cplusplus11_mode)},
  {"--lambdas", "--no_lambdas", "--c++", S(lambdas)},
  {"--rvalue_refs", "--no_rvalue_refs", "--c++", S(rvalue_refs)},
  {"--nullptr", "--no_nullptr", "--c++", S(nullptr_enabled)},
  {"--rvalue_ctor_is_copy_ctor", "--rvalue_ctor_is_not_copy_ctor", "--c++", S(rvalue_ctor_is_copy_ctor)},
  {"--c++11_sfinae", "--no_c++11_sfinae", "--c++", S(cplusplus11_sfinae)},
  {"--c++11_sfinae_ignore_access", "--no_c++11_sfinae_ignore_access", "--c++", S(cplusplus11_sfinae_ignore_access)},
  {"--variadic_templates", "--no_variadic_templates", "--c++", S(variadic_templates)},
  {"--signed_bit_fields", "--unsigned_bit_fields", "", S(signed_bit_fields)},
  {"--check_concatenations", "--no_check_concatenations", "", S(check_concatenations)},
  {"--auto_type", "--no_auto_type", "--c++", S(auto_type)},
  {"--auto_storage", "--no_auto_storage", "--c++", S(auto_storage)},
  {"--gcc89_inlining", "", "", S(gnu89_inlining)},
  {"--nonstd_gnu_keywords", "--no_nonstd_gnu_keywords", "", S(nonstd_gnu_keywords)},
  {"--no_token_separators_in_pp_output", "", "", S(no_token_separators_in_pp_output)},
  {"--kernel_struct_abi", "", "", S(kernel_struct_abi)},
  {"--werror", "", "", S(warnings_are_errors)},
  {"--debuginfo", "", "", S(debuginfo)},
  {"--single_precision_constant", "", "", S(single_precision_constant)},
  {"--relax", "", "", S(relax)},
  {"--clang", "", "", S(clang)},
  {"--vecsubscript", "", "", S(vecsubscript)},
  {"--force_target_triple", "", "", S(force_target_triple)},
  {"", "--frestrict_noalias_disable", "", S(restrict_noalias)},
  {"--fkernel_alias", "", "", S(fkernel_alias)},
  {"--overload_builtin", "--no_overload_builtin", "", S(overload_builtin_mode)},
  {"--table_builtin", "--no_table_builtin", "", S(table_builtin_mode)},
  {"--lazy_builtin", "--no_lazy_builtin", "", S(lazy_builtin_mode)},
  {"", "--no_mangle_minimum", "--c++", S(mangle_minimum)},
  {"--support_all_extensions", "", "", S(support_all_extensions)},
  {"--type_reflection", "", "", S(type_reflection)},
  {"", "--no_autothis", "--c++", S(autothis)},
  {"--precise_fp32_divide_sqrt", "--no_precise_fp32_divide_sqrt", "", S(precise_fp32_divide_sqrt)},
  {"--spir", "", "", S(spir_mode)},
#undef S
};

TEST(Options, SwitchesTurnTheirSettingOnAndOff) {
  for (const switch_row& row : kSwitches) {
    // The other options first: a switch must win against what they imply. A dialect wins against all.
    for (const char* spelling : {row.on, row.off}) {
      if (!*spelling) continue;
      settled run(std::string(row.with) + " " + spelling);
      EXPECT_EQ(run.code, -1) << spelling << "\n" << run.output;
      EXPECT_EQ(opt.*row.setting, spelling == row.on) << spelling;
    }
    if (!*row.on || !*row.off) {       // a lone switch changes something
      settled run(row.with);
      EXPECT_NE(opt.*row.setting, *row.on != 0) << row.on << row.off;
    }
  }
}

struct effect_row { const char* options; bool (*holds)(); };
const effect_row kEffects[] = {
  {"--strict", [] { return opt.strict_mode && diag.strict_mode_severity == sev_error && diag.strict_mode_discretionary_severity == sev_soft_error; }},
  {"--no_warnings --strict_warnings", [] { return opt.strict_mode && diag.strict_mode_severity == sev_warning && diag.min_reported_severity == sev_warning; }},
  {"--preprocess", [] { return opt.preprocessing_only && opt.write_preprocessed_text && opt.write_line_commands && opt.no_code_gen; }},
  {"--no_line_commands", [] { return opt.preprocessing_only && opt.write_preprocessed_text && !opt.write_line_commands; }},
  {"--dependencies", [] { return opt.preprocessing_only && !opt.write_preprocessed_text && opt.list_dependencies && diag.min_reported_severity == sev_soft_error; }},
  {"--trace_includes", [] { return !opt.preprocessing_only && opt.trace_includes; }},
  {"--list_macros", [] { return opt.preprocessing_only && opt.list_macros && !opt.write_preprocessed_text; }},
  {"--preprocess --no_preproc_only", [] { return !opt.preprocessing_only && opt.write_preprocessed_text && !opt.no_code_gen; }},
  {"--old_c", [] { return opt.source_dialect == dialect_old_c && !opt.c99_mode && !opt.gnu_c_mode && opt.old_style_preprocessing; }},
  {"--cfront_2.1", [] { return is_cplusplus() && opt.cfront_2_1_mode && !opt.special_subscript_cost && opt.old_for_init; }},
  {"--cfront_3.0", [] { return is_cplusplus() && opt.cfront_3_0_mode && opt.special_subscript_cost; }},
  {"--c++ --c", [] { return opt.source_dialect == dialect_c && opt.gnu_c_mode && !opt.gnu_cplusplus_mode; }},
  {"--c++", [] { return is_cplusplus() && opt.gnu_cplusplus_mode && opt.autothis && !opt.c99_mode; }},
  {"--c89", [] { return !opt.c99_mode && opt.gnu_c_mode && opt.gnu89_inlining; }},
  {"--instantiate=local --c++", [] { return opt.instantiation_mode == 3; }},
  {"--suppress_vtbl --c++", [] { return opt.vtbl_mode == settings::vtbl_suppressed; }},
  {"--force_vtbl --c++", [] { return opt.vtbl_mode == settings::vtbl_forced; }},
  {"--version --dump_configuration", [] { return command_line.printed_information; }},
  {"--no_warnings", [] { return diag.min_reported_severity == sev_soft_error; }},
  {"--remarks", [] { return diag.min_reported_severity == sev_remark; }},
  {"--include_directory=a --sys_include=b", [] {
     auto dir = file_names.include_search_list.begin();  // the source's own directory, a, b, the default
     return !strcmp(dir++->name, "dir/") && dir == file_names.angle_bracket_search_start && !strcmp(dir->name, "a") &&
            !dir->is_system && !strcmp((++dir)->name, "b") && dir->is_system && (++dir)->is_system; }},
  {"-I a -I - -Ib", [] { return !strcmp(file_names.angle_bracket_search_start->name, "b") && !file_names.search_including_file_dir; }},
  {"--define_macro=A=1 --undefine_macro=A", [] { return job.macros.size() == 2 && !job.macros[0].undefine && job.macros[1].undefine; }},
  {"-D__CPU__=1", [] { return work_groups.max_work_group_size == 1024; }},
  {"-D__Nethery__", [] { return work_groups.max_work_group_size == 128; }},
  {"-D__CPU__=0 -D_=1 -D__CPU=1", [] { return work_groups.max_work_group_size == 256; }},
  {"--error_limit=7", [] { return diag.error_limit == 7; }},
  {"--list=/tmp/fe_options_list --xref=/tmp/fe_options_xref", [] { return job.raw_listing_file && job.xref_file; }},
  {"--output=x.ll", [] { return !strcmp(emit_kind_output_file(1), "x.ll") && !emit_kind_output_file(2); }},
  {"--emit=llvmbc", [] { return opt.emit_kind == 2 && !strcmp(emit_kind_output_file(2), "k.bc"); }},
  {"--emit=llvmbc --spir", [] { return opt.emit_kind == 4 && opt.emit_spir && opt.spir_loader_wanted; }},
  // What changes nothing.
  {"--c++ --implicit_extern_c_type_conversion --no_implicit_extern_c_type_conversion --nonstd_using_decl --no_nonstd_using_decl "
   "--nonstd_instantiation_lookup --no_nonstd_instantiation_lookup "
   "--default_nocommon_tentative_definitions --default_common_tentative_definitions "
   "--no_defaultplacement --module_init=x --msvc_target_version=1500 --tav_base_dir=/tmp", [] { return true; }},
  {"--db_ocl=0", [] { return trace.debug_tracing && opt.initial_debug_level == 0; }},
  {"--db_ocl_name=f", [] { return trace.debug_requests.size() == 1; }},
  {"--db_ocl_predef", [] { return process.db_ocl_predef.load(); }},
  {"--db_ocl_no_predef", [] { return !process.db_ocl_predef; }},
  {"--emit=llvmbc --spir --opencl=0", [] { return opt.emit_kind == 2 && !opt.spir_mode; }},
  {"--no_spir_sizet", [] { return !diag.error_count; }},
  {"--force_disable_spir --spir", [] { return !opt.spir_mode; }},
  {"--spir --force_disable_spir", [] { return !opt.spir_mode && opt.emit_kind == 1; }},
  {"--create_pch=p", [] { return opt.create_pch && !opt.use_pch && !strcmp(opt.pch_file_name, "p"); }},
  {"--create_pch=p --use_pch=q", [] { return opt.use_pch && !opt.create_pch && !strcmp(opt.pch_file_name, "q"); }},
  {"--pch", [] { return opt.automatic_pch; }},
  {"--pch_dir=/tmp", [] { return !strcmp(opt.pch_dir, "/tmp"); }},
  {"--import_dir=/tmp --microsoft", [] { return !strcmp(opt.import_dir, "/tmp"); }},
  {"--microsoft_version=1300", [] { return opt.microsoft_mode && opt.microsoft_version == 1300 && !opt.gnu_c_mode && opt.stack_referenced_include_directories; }},
  {"--microsoft_16", [] { return opt.microsoft_mode && opt.microsoft_16_mode && opt.microsoft_bugs; }},
  {"--pack_alignment=8", [] { return opt.default_pack_alignment == 8; }},
  {"--preinclude=a --preinclude_macros=b", [] { return job.preincludes.size() == 1 && job.macro_preincludes.size() == 1; }},
  {"--pending_instantiations=0 --c++", [] { return opt.pending_instantiations_limit == -1; }},
  {"--incl_suffixes=:h:", [] { return !strcmp(opt.incl_suffixes, ":h:"); }},
  {"--gnu_version=30200", [] { return opt.gnu_version == 30200 && opt.gnu89_inlining; }},
  {"--context_limit=7", [] { return diag.context_limit == 6; }},
  {"--context_limit=1", [] { return diag.context_limit == 2; }},
  {"--set_flag=space_used", [] { return opt.space_used; }},
  {"--microsoft --clear_flag=warn_on_try_statement --clear_flag=packing_applies_to_base_classes", [] { return !opt.packing_applies_to_base_classes; }},
  {"--default_calling_convention=__stdcall", [] { return opt.default_calling_convention == cc_stdcall; }},
  {"--mmmx", [] { return opt.x86_simd_level == 1; }},
  {"--msse2 --msse", [] { return opt.x86_simd_level == 2; }},
  {"--msse --msse2", [] { return opt.x86_simd_level == 3; }},
  {"--msse3", [] { return opt.x86_simd_level == 4; }},
  {"--mssse3", [] { return opt.x86_simd_level == 5; }},
  {"--msse4.1", [] { return opt.x86_simd_level == 6; }},
  {"--msse4.2", [] { return opt.x86_simd_level == 7; }},
  {"--msse5", [] { return opt.x86_simd_level == 8; }},
  {"--mavx", [] { return opt.x86_simd_level == 9; }},
  {"--march=x86", [] { return opt.target_kind == 3 && opt.cpu_target && target.pointer.size == 4; }},
  {"--march=hsail-64", [] { return opt.target_is_64bit && target.pointer.size == 8 && target.size_t_int_kind == ik_unsigned_long; }},
  {"--march=x86-64 --opencl=0", [] { return target.long_type.size == 8; }},
  {"--opencl=0 --march=x86-64", [] { return target.long_type.size == 8; }},
  {"--opencl=0", [] { return opt.opencl_level == 0 && target.long_type.size == 4; }},
  {"--opencl=0 --opencl=1.2", [] { return target.long_type.size == 8; }},
  {"--opencl 2.0", [] { return opt.opencl_level == 4; }},
  {"--ope=1.1", [] { return opt.opencl_level == 2; }},
  {"-Pw", [] { return opt.preprocessing_only && diag.min_reported_severity == sev_soft_error; }},
  {"", [] { return opt.source_dialect == dialect_c && opt.c99_mode && opt.gnu_c_mode && opt.c99_inlining && !opt.strict_mode &&
                   opt.target_kind == 1 && opt.emit_kind == 1 && !strcmp(emit_kind_output_file(1), "k.ll"); }},
  {"--strict", [] { return !opt.gnu_c_mode && opt.named_address_spaces && opt.trigraphs; }},
  {"--strict --opencl=0", [] { return !opt.named_address_spaces; }},
  {"--c++11 --strict", [] { return opt.lambdas && opt.auto_type && !opt.auto_storage && opt.decltype_enabled && !opt.enum_types_are_integral && opt.variadic_macros; }},
  {"--microsoft --c++", [] { return opt.lambdas && !opt.old_for_init && !opt.gnu_cplusplus_mode; }},
};

TEST(Options, SpecialEffects) {
  for (const effect_row& row : kEffects) {
    settled run(row.options);
    EXPECT_EQ(run.code, -1) << row.options << "\n" << run.output;
    EXPECT_TRUE(row.holds()) << row.options;
  }
  remove("/tmp/fe_options_list");
  remove("/tmp/fe_options_xref");
}

// Errors and warnings, by number and by the text that is added to the message's own.
struct refusal_row { const char* options; int message; const char* text; };
const refusal_row kRefusals[] = {
  {"--opencl=2", 574, "--opencl=2"}, {"--opencl 2", 574, "2"}, {"--opencl=", 574, "--opencl="}, {"--march=hsail64", 574, "--march=hsail64"},
  {"--emit=elf", 574, "--emit=elf"}, {"--spir_sizet", 574, "--spir_sizet"},
  {"--error_limit=0", 581, "0"}, {"--error_limit=x", 577, "x"}, {"--error_limit=2147483648", 577, "2147483648"},
  {"--instantiate=some", 579, "some"}, {"--pack_alignment=3", 663, ""}, {"--pack_alignment=256", 663, ""},
  {"--microsoft_version=699", 886, "699"}, {"--gnu_version=30199", 1361, "30199"},
  {"--pch_dir=/nowhere", 683, "/nowhere"}, {"--import_dir=/nowhere", 935, "/nowhere"}, {"--tav_base_dir=/nowhere", 1337, "/nowhere"},
  {"--import_dir=/tmp", 936, ""}, {"--set_flag=fast", 1160, "fast"}, {"--db_ocl=f", 573, ""},
  {"--diag_suppress=0", 617, "0"}, {"--diag_warning=2363", 617, "2363"}, {"--diag_error=1376,,1377", 616, ""}, {"--diag_once=no_such_tag", 616, "no_such_tag"},
  {"a.cl", 598, ""},
  // Language modes.
  {"--strict --gcc", 1030, ""}, {"--gcc --c++", 1030, ""}, {"--c99 --old_c", 1030, ""}, {"--microsoft --gcc", 1030, ""}, {"--svr4", 1030, ""},
  {"--svr4 --c++", 678, ""}, {"--old_c --strict", 594, ""}, {"--cfront_2.1 --strict", 595, ""}, {"--strict --microsoft", 651, ""},
  {"--cfront_3.0 --microsoft", 652, ""}, {"--c++ --strict --anachronisms", 603, ""}, {"--strict --long_preserving_rules", 817, ""},
  {"--c++ --strict --ignore_std", 1411, ""}, {"--c++ --designators", 960, ""}, {"--c++ --extended_designators", 961, ""},
  {"--c++ --compound_literals", 977, ""}, {"--c++ --dep_name --no_parse_templates", 1029, ""},
  {"--c++ --no_auto_type --no_auto_storage", 1789, ""}, {"--c++11 --long_lifetime_temps", 1911, ""}, {"--c++ --building_runtime", 1860, ""},
  {"--microsoft --short_enums", 1167, ""}, {"--microsoft --nonstd_gnu_keywords", 1903, ""}, {"--microsoft --report_gnu_extensions", 1606, ""},
  {"--c++ --gcc89_inlining", 1855, ""},
  // C++ options in C.
  {"--anachronisms", 589, ""}, {"--force_vtbl", 588, ""}, {"--instantiate=all", 590, ""}, {"--implicit_include", 592, ""},
  {"--exceptions", 593, ""}, {"--no_rtti", 693, ""}, {"--array_new_and_delete", 715, ""}, {"--explicit", 773, ""},
  {"--namespaces", 739, ""}, {"--wchar_t_keyword", 662, ""}, {"--bool", 702, ""}, {"--special_subscript_cost", 765, ""},
  {"--typename", 766, ""}, {"--implicit_typename", 767, ""}, {"--new_for_init", 781, ""}, {"--for_init_diff_warning", 784, ""},
  {"--guiding_decls", 859, ""}, {"--old_specializations", 801, ""}, {"--implicit_extern_c_type_conversion", 816, ""},
  {"--extern_inline", 823, ""}, {"--embedded_c++", 877, ""}, {"--enum_overloading", 902, ""}, {"--nonstd_qualifier_deduction", 906, ""},
  {"--nonstd_using_decl", 953, ""}, {"--class_name_injection", 946, ""}, {"--arg_dep_lookup", 947, ""}, {"--friend_injection", 948, ""},
  {"--dep_name", 1019, ""}, {"--parse_templates", 1028, ""}, {"--ignore_std", 1027, ""}, {"--early_tiebreaker", 930, ""},
  {"--pending_instantiations=1", 934, ""}, {"--lambdas", 1731, ""}, {"--rvalue_refs", 1762, ""}, {"--rvalue_ctor_is_copy_ctor", 1823, ""},
  {"--auto_type", 1787, ""}, {"--auto_storage", 1788, ""}, {"--nullptr", 1832, ""}, {"--variadic_templates", 2105, ""},
  {"--type_traits_helpers", 1547, ""},
};

TEST(Options, Refusals) {
  for (const refusal_row& row : kRefusals) {
    settled run(row.options);
    const char* text = message_text(message_id(row.message));
    std::string expected = "Command-line error: " + (*text ? text : std::to_string(row.message)) + row.text;
    expected.erase(expected.find_last_not_of(' ') + 1);
    for (size_t wrapped; (wrapped = run.output.find("\n          ")) != std::string::npos;)
      run.output.replace(wrapped, 11, " ");
    EXPECT_EQ(run.code, 4) << row.options;
    EXPECT_EQ(run.output.substr(0, expected.size() + 2), expected + "\n\n") << row.options;
  }
  for (const char* unknown : {"--embedded_c", "--no_embedded_c", "--no_such_option", "-zP"}) {
    settled run(unknown);
    EXPECT_EQ(run.code, -1);
    EXPECT_EQ(run.output, "Warning: invalid option: " + std::string(unknown) + "\n\n");
  }
}

TEST(Options, MessagesOfSeveralLines) {
  settled abbreviation("--msse4");
  EXPECT_EQ(abbreviation.output,
            "Command-line error: more than one command line option matches the abbreviation\n          \"--msse4\":\n"
            "            --msse4.1\n            --msse4.2\n\n"
            "1 catastrophic error detected in this compilation.\nCompilation terminated.\n");
  settled convention("--default_calling_convention=fast");
  EXPECT_EQ(convention.code, 4);
  EXPECT_NE(convention.output.find("\n            __clrcall\n            CL_KERNEL_CALL\n\n"), std::string::npos);
}

TEST(Options, EndOfOptions) {
  settled dash("--", "-k.cl");
  EXPECT_STREQ(opt.primary_source_file_name, "-k.cl");
  settled standard_input("", "-");
  EXPECT_STREQ(opt.primary_source_file_name, "-");
  EXPECT_EQ(emit_kind_output_file(1), nullptr);
  EXPECT_EQ(settled("--version", nullptr).code, 0);
  EXPECT_EQ(settled("", nullptr).output,
            "Command-line error: missing source file name\n\n1 catastrophic error detected in this compilation.\nCompilation terminated.\n");
}

TEST(Options, RequestOfTheCaller) {
  run_request spir;
  spir.spir_mode = true;
  settled run("--emit=llvmbc --march=gpu-64", "k.cl", spir);
  EXPECT_EQ(opt.emit_kind, 4u);
  EXPECT_TRUE(opt.emit_spir && opt.spir_loader_wanted);
}

// Runs last: each spelling of the table was tried above.
TEST(Options, ZNoneIsMissing) {
  settled severities("--diag_remark=1 --diag_warning=1 --error_output=/tmp/fe_options_errors");
  remove("/tmp/fe_options_errors");
#define FE_OPTION(id, name, on, on_letter, off, off_letter, flags, effect) \
  for (std::string spelling : {on, off})                                   \
    EXPECT_TRUE(spelling.empty() || spellings_tried.count("--" + spelling)) << spelling;
#include "frontend/driver/options.def"
#undef FE_OPTION
}

} // namespace
