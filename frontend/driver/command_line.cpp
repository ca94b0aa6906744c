// What each option does, and the order in which a command line becomes the settings of a run.
#include "frontend/driver/command_line.h"

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <string>

#include "frontend/base/exit.h"
#include "frontend/base/file_name.h"
#include "frontend/base/job.h"
#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/declarations/pack_alignment.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/file_errors.h"
#include "frontend/diagnostics/severity.h"
#include "frontend/driver/option_effects.h"
#include "frontend/driver/version.h"
#include "frontend/il/type.h"
#include "frontend/opencl/extension.h"
#include "frontend/opencl/work_group_size.h"
#include "frontend/pch/pch.h"
#include "frontend/state.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// A row's index is what opt.emit_kind holds, so the order counts: from 3 on the kinds are SPIR,
// and name_module_file adds 2 to get from a plain kind to its SPIR partner, as from 1 (llvm) to 3
// (spir).
struct emit_kind_row { const char *name, *suffix; };
constexpr emit_kind_row kEmitKinds[] = {
    {"", ""}, {"llvm", ".ll"}, {"llvmbc", ".bc"}, {"spir", ".ll"}, {"spirbc", ".bc"}};
// The index becomes opt.target_kind. march takes 3 and 4 as CPUs and is_64_bit_target takes 2, 4
// and 6 as 64-bit, so a new name can't be put in between without changing both.
constexpr const char* kTargetKinds[] = {"", "gpu", "gpu-64", "x86", "x86-64", "hsail", "hsail-64"};
constexpr const char* kInstantiationModes[] = {"none", "all", "used", "local"};
// The index is stored as the default calling convention and runs up to cc_cl_kernel_call, so the
// rows must keep the order of those constants.
constexpr const char* kCallingConventions[] = {"<default>",  "__cdecl",   "__fastcall",    "__stdcall",
                                               "__thiscall", "__clrcall", "CL_KERNEL_CALL"};

// Flags of set_flag and clear_flag. Those without a setting change nothing.
constexpr struct { const char* name; bool settings::*flag; } kFlags[] = {
    {"suppress_inline_corresp_check", nullptr},
    {"allow_anon_types_in_anon_unions", &settings::allow_anon_types_in_anon_unions},
    {"packing_applies_to_base_classes", &settings::packing_applies_to_base_classes},
    {"stack_referenced_include_directories", &settings::stack_referenced_include_directories},
    {"space_used", &settings::space_used},
    {"use_nonstd_partial_ordering", nullptr},
    {"no_checking_pragmas", nullptr},
    {"warn_on_try_statement", nullptr},
    {"disable_access_checking_in_microsoft_enum_bases", nullptr},
    {"pending_generic_constraint_specifier_enabled", nullptr},
    {"generic_arity_overload_allowed", nullptr},
};

// Compares whole names, case included, and gives -1 when none fits. With `first` 1 a caller keeps
// row 0, which stands for nothing chosen, from being named by a user.
template <size_t N>
int index_of(const char* text, const char* const (&names)[N], int first = 0) {
  for (int i = first; i < int(N); ++i)
    if (strcmp(text, names[i]) == 0) return i;
  return -1;
}

// An empty argument gives 0, and what 0 means is left to the option. Anything but decimal digits
// ends the run with an error.
int parse_option_number(const char* text) {
  if (!*text) return 0;
  char* end;
  errno = 0;
  long value = strtol(text, &end, 10);
  // strtol alone would take leading blanks, a sign or a tail, so " 5", "-5" and "12a" are caught
  // by the digit test. ERANGE catches what a long can't hold, and INT_MAX what fits a 64-bit long
  // but not the int returned.
  if (text[strspn(text, "0123456789")] || errno == ERANGE || value > INT_MAX)
    command_line_error(msg_bad_number, text);
  return int(value);
}

// Names the element of argv as the user wrote it, which may hold the option and its argument
// together.
[[noreturn]] void reject_value(const char* const* last_argument) {
  command_line_error(msg_bad_option, *last_argument);
}

// Called both when the dialect becomes C++ and when an OpenCL level is chosen. It does nothing
// until both hold, so the two options may come in either order.
void set_cplusplus_mode_opencl_defaults() {
  if (!opt.opencl_level || !is_cplusplus()) return;
  opt.overload_builtin_mode = opt.mangle_minimum = opt.named_address_spaces = opt.autothis = true;
  opt.array_new_and_delete = false;
}

// The device that a macro definition selects: "__CPU__" or "__Nethery__", unless its value begins with 0.
void check_device_macro(const char* text) {
  // "__CPU__=1" and a bare "__CPU__" both give the name "__CPU__" and select the device;
  // "__CPU__=0" returns before any name is compared.
  const char* equals = strrchr(text, '=');
  if (equals && equals[1] == '0') return;
  std::string_view name(text, equals ? equals - text : strlen(text));
  if (name == "__CPU__") set_max_work_group_size(device_cpu);
  if (name == "__Nethery__") set_max_work_group_size(device_small_gpu);
}

// A null name means that the listing wasn't asked for, and the null file passes that on. A file
// that can't be opened is reported as a command line error.
FILE* open_listing(const char* name, message_id kind) {
  return name ? open_output_file_or_report(name, false, as_command_line_error, kind) : nullptr;
}

bool is_64_bit_target(uint32_t kind) { return kind == 2 || kind == 4 || kind == 6; }

} // namespace

namespace option_effects {

void nothing(option_id, bool, const char*) {}

void strict(option_id id, bool, const char*) {
  bool errors = id == option_strict;
  opt.strict_mode = true;
  diag.strict_mode_severity = errors ? sev_error : sev_warning;
  // Discretionary violations get a soft error even in the strict form, so that options may still
  // lower them.
  diag.strict_mode_discretionary_severity = errors ? sev_soft_error : sev_warning;
  // The threshold only ever goes down here. If it stood at sev_soft_error, the warning form brings
  // it to sev_warning, since its own messages would otherwise stay hidden.
  diag.min_reported_severity = std::min(diag.min_reported_severity, diag.strict_mode_severity);
}

void preprocessing(option_id id, bool, const char*) {
  // Tracing includes doesn't by itself end the run after preprocessing. The other options do, and
  // the last of them decides whether text and line commands are written.
  if (id != option_trace_includes) {
    opt.preprocessing_only = true;
    opt.write_preprocessed_text = id == option_preprocess || id == option_no_line_commands;
    opt.write_line_commands = id == option_preprocess;
  }
  // Each of these two switches the other off, so the later one on the command line wins.
  if (id == option_dependencies || id == option_trace_includes) {
    opt.list_dependencies = id == option_dependencies;
    opt.trace_includes = id == option_trace_includes;
  }
  if (id == option_list_macros) opt.list_macros = true;
}

void dialect(option_id id, bool on, const char*) {
  switch (id) {
    case option_old_c: opt.source_dialect = dialect_old_c; break;
    case option_c:
      // A C dialect already chosen stays as it is, so this doesn't turn old C into the newer one.
      if (is_cplusplus()) opt.source_dialect = dialect_c;
      break;
    case option_svr4: opt.source_dialect = dialect_c; opt.svr4_mode = on; break;
    case option_c99: opt.source_dialect = dialect_c; opt.c99_mode = on; break;
    case option_c89: opt.source_dialect = dialect_c; opt.c99_mode = opt.svr4_mode = false; break;
    case option_gcc: opt.source_dialect = dialect_c; opt.gnu_c_mode = on; break;
    case option_gplusplus: opt.source_dialect = dialect_cplusplus; opt.gnu_cplusplus_mode = on; break;
    case option_cfront_2_1:
    case option_cfront_3_0:
      opt.source_dialect = dialect_cplusplus;
      // Both flags are assigned each time, so that choosing one cfront version drops the other.
      opt.cfront_2_1_mode = id == option_cfront_2_1;
      opt.cfront_3_0_mode = id == option_cfront_3_0;
      break;
    // Goes on into the plain C++ case, which sets the dialect and the OpenCL defaults even when
    // the option is given in its off form.
    case option_cplusplus11: opt.cplusplus11_mode = on; // fall through
    default:
      opt.source_dialect = dialect_cplusplus;
      set_cplusplus_mode_opencl_defaults();
  }
}

void microsoft(option_id id, bool on, const char*) {
  if (id == option_microsoft) {
    opt.microsoft_mode = on;
    // Plain Microsoft mode drops the 16-bit variant, whereas any other option of this group turns
    // Microsoft mode on along with itself.
    opt.microsoft_16_mode = false;
  } else {
    opt.microsoft_mode = true;
    if (id == option_microsoft_16) opt.microsoft_16_mode = true;
    if (id == option_microsoft_bugs) opt.microsoft_bugs = on;
  }
  // The bugs follow the mode until their own option has been given in either spelling; after that
  // the user's choice stands, whatever mode options come later.
  if (!given(option_microsoft_bugs)) opt.microsoft_bugs = opt.microsoft_mode;
}

void instantiate(option_id, bool, const char* text) {
  int mode = index_of(text, kInstantiationModes);
  if (mode < 0) command_line_error(msg_bad_instantiation_mode, text);
  opt.instantiation_mode = mode;
}

void vtbl(option_id, bool on, const char*) { opt.vtbl_mode = on ? settings::vtbl_forced : settings::vtbl_suppressed; }

void gcc89_inlining(option_id, bool, const char*) {
  opt.gnu89_inlining = true;
  opt.c99_inlining = false;
}

void version(option_id, bool, const char*) {
  write_version();
  // Lets take_source_file end the run quietly when no source file follows. With a source file the
  // run goes on as usual.
  command_line.printed_information = true;
}

void dump_configuration(option_id, bool, const char*) {
  write_configuration();
  command_line.printed_information = true;
}

void reported_severity(option_id id, bool, const char*) {
  diag.min_reported_severity = id == option_remarks ? sev_remark : sev_soft_error;
}

void include_directory(option_id id, bool, const char* text) {
  if (strcmp(text, "-") != 0) return add_include_search_dir(text, id == option_sys_include);
  // With "-I a -I - -I b" the count is 1: a quoted name is looked for in a and b, a name in angle
  // brackets from b on.
  command_line.quoted_only_dirs = file_names.include_search_list.size();
  file_names.search_including_file_dir = false;
}

void macro(option_id id, bool, const char* text) {
  // Definitions and undefinitions share one list, which keeps their order on the command line.
  job.macros.push_back({text, id == option_undefine_macro});
  if (id == option_define_macro) check_device_macro(text);
}

// Opened at once, so that it also gets what is wrong with the options behind it. The first one counts.
void error_output(option_id, bool, const char* text) {
  if (diag.error_output_file != stderr) return;
  // If this option or its argument is itself the last element, there is no source file to protect.
  if (command_line.last_argument != command_line.source_argument)
    opt.primary_source_file_name = *command_line.source_argument;        // which mustn't be written over
  diag.error_output_file = open_listing(text, msg_word_error);
  // The name was set just for the opening. take_source_file sets it for good once all options are
  // read.
  opt.primary_source_file_name = nullptr;
}

void preinclude(option_id id, bool, const char* text) {
  (id == option_preinclude_macros ? job.macro_preincludes : job.preincludes).push_back(text);
}

void number(option_id id, bool, const char* text) {
  int value = parse_option_number(text);
  switch (id) {
    case option_error_limit:
      if (value == 0) command_line_error(msg_bad_error_limit, text);
      diag.error_limit = value;
      break;
    // Keeps the limit even and turns 1 into 2 where rounding down would give 0: 5 becomes 4, and 0
    // stays 0.
    case option_context_limit: diag.context_limit = value == 1 ? 2 : value & ~1; break;
    case option_pending_instantiations: opt.pending_instantiations_limit = value ? value : -1; break;
    case option_msvc_target_version: break;  // the number changes nothing
    case option_microsoft_version:
      // Both ends are allowed. A version that passes also turns on Microsoft mode, so the mode's
      // own option isn't needed beside it.
      if (value < 700 || value > 2000) command_line_error(msg_bad_microsoft_version, text);
      opt.microsoft_version = value;
      opt.microsoft_mode = true;
      break;
    case option_gnu_version:
      if (value < 30200 || value > 999999) command_line_error(msg_bad_gnu_version, text);
      opt.gnu_version = value;
      break;
    default:                           // pack_alignment
      if (!is_valid_pack_alignment(value)) command_line_error(msg_bad_pack_alignment);
      opt.default_pack_alignment = value;
  }
}

void directory(option_id id, bool, const char* text) {
  // Checked while options are read, so that a wrong path is reported under its own option's
  // message. A directory that is neither for PCH nor for imports is checked but not stored.
  if (!is_directory(text))
    command_line_error(id == option_pch_dir      ? msg_bad_pch_dir
                            : id == option_import_dir ? msg_bad_import_dir
                                                      : msg_bad_tav_base_dir,
                            text);
  if (id == option_pch_dir) opt.pch_dir = text;
  if (id == option_import_dir) opt.import_dir = text;
}

void pch(option_id id, bool, const char* text) {
  // All three are assigned on every call, so the ways of using a PCH exclude each other and the
  // last option given decides, along with its file name.
  opt.create_pch = id == option_create_pch;
  opt.use_pch = id == option_use_pch;
  opt.automatic_pch = id == option_pch;
  opt.pch_file_name = text;
}

void flag(option_id, bool on, const char* text) {
  for (const auto& known : kFlags)
    if (strcmp(text, known.name) == 0) {
      // A name whose flag is null is accepted without effect; a name that isn't in the table at
      // all is an error.
      if (known.flag) opt.*known.flag = on;
      return;
    }
  command_line_error(msg_unknown_flag_name, text);
}

void calling_convention(option_id, bool, const char* text) {
  int convention = index_of(text, kCallingConventions, 1);
  if (convention < 0) {
    // Built line by line to list the names that would have been accepted. Its severity ends the
    // run, so the -1 doesn't reach the setting below.
    diag_first_line(sev_command_line, msg_unknown_calling_convention, command_line_position, text);
    for (int i = 1; i <= cc_cl_kernel_call; ++i)
      diag_supplement(msg_string_item, kCallingConventions[i]);
    end_diagnostic();
  }
  opt.default_calling_convention = convention;
}

void debug(option_id id, bool on, const char* text) {
  if (id == option_db_ocl_predef) {
    process.db_ocl_predef = on;
  } else if (id == option_db_ocl_name) {
    add_debug_entity_request(text);
  } else {
    // A true result means that the text wasn't understood. Otherwise the level it may have changed
    // is copied into the settings as the one to start with.
    if (proc_debug_option(text)) command_line_error(msg_bad_debug_option);
    opt.initial_debug_level = trace.debug_level;
  }
}

// "1376, 1377,some_tag": numbers and tags in one list.
void diagnostics(option_id id, bool, const char* text) {
  // Relies on the ids behind option_diag_suppress standing in the order of the severities: that
  // option itself gives sev_none, 2, and the id after it gives sev_remark, 3.
  int request = id == option_diag_once ? 1 : sev_none + (id - option_diag_suppress);
  std::string item;
  // Runs once past the last character, since the closing null ends an item just as a comma does.
  // For "1376, tag" the comma handles 1376, the blank is dropped, and the null handles tag.
  for (;; ++text) {
    if (*text && *text != ',') {
      if (*text != ' ') item += *text;
      continue;
    }
    if (trace.debug_level >= 4) fprintf(diag.debug_output_file, "Setting error severity for: %s\n", item.c_str());
    // The first character decides how the item is read. An item that starts with a digit must be a
    // number throughout, or parse_option_number rejects it; an empty item goes the way of the
    // tags.
    if (item[0] >= '0' && item[0] <= '9') {
      // The default is changed too, so that a later return to the default keeps what the command
      // line asked for.
      if (set_diagnostic_severity(parse_option_number(item.c_str()), request, true))
        command_line_error(msg_bad_diag_option_number, item.c_str());
    } else if (set_diagnostic_severity_by_tag(item.c_str(), request, true)) {
      command_line_error(msg_bad_diag_option_tag, item.c_str());
    }
    item.clear();
    if (!*text) return;
  }
}

// Takes the ids from option_mmmx on as ascending levels: that option gives 1 and the next id 2, so
// they must stay consecutive in the table.
void x86_simd(option_id id, bool, const char*) { opt.x86_simd_level = id - option_mmmx + 1; }

void spir(option_id id, bool on, const char*) {
  if (id == option_spir_sizet && on) reject_value(command_line.last_argument);   // size_t has the target's width
  if (id == option_force_disable_spir) opt.force_disable_spir = on;
  if (id == option_spir) opt.spir_mode = on;
  // Tested after every option of the group, so that the disabling one wins whether it comes before
  // or after option_spir.
  if (opt.force_disable_spir) opt.spir_mode = false;
}

void emit(option_id, bool, const char* text) {
  // Starts at 1 because row 0 has an empty name, which would make an empty argument count as a
  // kind.
  for (uint32_t kind = 1; kind < std::size(kEmitKinds); ++kind)
    if (strcmp(text, kEmitKinds[kind].name) == 0) {
      opt.emit_kind = kind;
      opt.emit_spir = kind >= 3;
      return;
    }
  reject_value(command_line.last_argument);
}

void march(option_id, bool, const char* text) {
  int kind = index_of(text, kTargetKinds, 1);
  if (kind < 0) reject_value(command_line.last_argument);
  opt.target_kind = kind;
  opt.cpu_target = kind == 3 || kind == 4;
  opt.target_is_64bit = is_64_bit_target(kind);
  // Everything below follows from this width, so the sizes and integer kinds have to be set again
  // whenever the target changes.
  target.pointer = opt.target_is_64bit ? size_and_alignment{8, 8} : size_and_alignment{4, 4};
  target.ptr_to_data_member = target.pointer;            // an offset
  // Two pointers wide but aligned like one: size 16 and alignment 8 on a 64-bit target, 8 and 4 on
  // a 32-bit one.
  target.ptr_to_member_function = {2 * target.pointer.size, target.pointer.alignment}; // like an entry of a table
  target.ptrdiff_t_int_kind = opt.target_is_64bit ? ik_long : ik_int;
  target.size_t_int_kind = opt.target_is_64bit ? ik_unsigned_long : ik_unsigned_int;
  // In OpenCL long has 8 bytes on every target, so there it must not shrink with the pointer. The
  // opencl effect makes the same choice, and the two options may come in either order.
  if (!opt.opencl_level) target.long_type = target.pointer;
}

void opencl(option_id, bool, const char* text) {
  for (uint32_t level = 0; level < std::size(opencl_levels); ++level)
    if (strcmp(text, opencl_levels[level].text) == 0) {
      opt.opencl_level = level;
      // Level 0 is the row without OpenCL, where long is as wide as the target's pointer.
      target.long_type = level ? size_and_alignment{8, 8} : target.pointer;
      return set_cplusplus_mode_opencl_defaults();
    }
  reject_value(command_line.last_argument);
}

} // namespace option_effects

// Only the kind chosen for this run has a file. Even that one gets null when the module has no
// file name, as with source from standard input and no output name.
const char* emit_kind_output_file(uint32_t emit_kind) {
  const std::string& name = command_line.module_file_name;
  return emit_kind == opt.emit_kind && !name.empty() ? name.c_str() : nullptr;
}

static void read_options(int argc, const char* const* argv) {
  while (const option_row* row = get_next_option(argc, argv)) {
    const char* text = command_line.option_argument;
    // Events are recorded in command line order, with the value and argument of each; rows marked
    // NO_PCH leave none.
    if (!(row->flags & option_row::NO_PCH)) add_command_line_pch_event(row->id, row->on, text);
    // A row is handled by the first of these members that isn't null. apply is called without a
    // test, so a row with neither setting nor text must have it.
    if (row->setting) opt.*row->setting = row->on;
    else if (row->text) opt.*row->text = text;
    else row->apply(row->id, row->on, text);
  }
}

static void complete_include_search() {
  add_default_include_dir();
  include_dir_list& list = file_names.include_search_list;
  // Has to come after the options, which fill the list, and before take_source_file, which puts
  // the source's directory in front: that directory then serves quoted names and not those in
  // angle brackets.
  file_names.angle_bracket_search_start = std::next(list.begin(), command_line.quoted_only_dirs);
  // Duplicates go only after the start is found, because quoted_only_dirs counts elements of the
  // list as the options left it.
  if (is_gnu_mode() && opt.gnu_version >= 30300) remove_duplicate_include_dirs();
}

static void take_source_file(int argc, const char* const* argv) {
  int index = command_line.option_index;
  if (index >= argc) {
    if (command_line.printed_information) exit_front_end(sev_none);
    command_line_error(msg_missing_source_file_name);
  }
  opt.primary_source_file_name = argv[index];
  // False after "-I -", where the directory of the including file is not to be searched.
  if (file_names.search_including_file_dir) {
    file_names.primary_source_dir = intern_dir_name(argv[index]);
    file_names.include_search_list.push_front({file_names.primary_source_dir, false});
  }
  // Exactly one operand is taken. A second one is often an option written behind the source file,
  // where options are no longer read.
  if (index + 1 < argc) command_line_error(msg_too_many_command_line_args);
}

static void name_module_file() {
  // An emit kind of 3 or 4 asks for SPIR by name and so keeps the mode even without OpenCL.
  if (!opt.opencl_level && opt.emit_kind <= 2) opt.spir_mode = false;   // a way for OpenCL alone
  if (opt.spir_mode && opt.emit_kind <= 2) {
    // Moves to the SPIR partner with the same suffix: llvm, 1, becomes spir, 3, both ".ll". Must
    // come before the file name is derived, which uses the new kind.
    opt.emit_kind += 2;
    opt.emit_spir = opt.spir_loader_wanted = true;
  }
  const char* source = opt.primary_source_file_name;
  // A given output name wins over one derived from the source. For source "-" there is nothing to
  // derive from, and the name stays empty.
  if (opt.output_name) command_line.module_file_name = opt.output_name;
  else if (strcmp(source, "-") != 0)
    command_line.module_file_name = derive_file_name(source, kEmitKinds[opt.emit_kind].suffix);
}

void process_command_line(int argc, const char* const* argv) {
  // Set first, because errors in options have no token to point at.
  error_position = command_line_position;
  // The device and the severities here are starting values. They must be set before the options
  // are read, so that a device macro or a diagnostic option can override them.
  set_max_work_group_size(device_gpu);
  for (int portability_remark : {1260, 1636}) set_diagnostic_severity(portability_remark, sev_remark, true);
  for (int portability_check : {1376, 1377, 1378}) set_diagnostic_severity(portability_check, sev_none, true);

  // error_output needs the source's name while options are still being read, before the parser has
  // reached it.
  command_line.source_argument = argv + argc - 1;
  read_options(argc, argv);
  // Waits until all options are in, since a mode may be changed again by a later option.
  resolve_language_modes();
  complete_include_search();
  take_source_file(argc, argv);

  // Kept apart because preprocessing_only may be cleared below, when compilation is to go on after
  // the preprocessed output.
  opt.pp_output_wanted = opt.preprocessing_only;
  if (!opt.preprocessing_only) name_module_file();
  if (opt.opencl_level && !opt.cpu_target) opt.exceptions = false;     // GPUs can't leave a function in its middle
  // Without a chosen target the kind becomes "gpu". The type sizes are left alone, as march sets
  // those only for a named target.
  if (opt.target_kind == 0) opt.target_kind = 1;
  if (opt.list_macros) opt.write_preprocessed_text = false;
  if (opt.preprocessing_only && opt.no_preproc_only) {
    opt.preprocessing_only = false;
  } else if (opt.preprocessing_only) {
    opt.no_code_gen = true;
    bool only_lists = opt.list_dependencies || opt.trace_includes || opt.list_macros;
    // A run that only makes lists shows errors but no warnings. A threshold that an option has
    // moved to remarks is left as it is.
    if (only_lists && diag.min_reported_severity == sev_warning) diag.min_reported_severity = sev_soft_error;
  }

  // Opened last, when the source's name is known and can be kept from being written over, as
  // error_output has to arrange for itself.
  job.raw_listing_file = open_listing(opt.raw_listing_name, msg_file_raw_listing);
  job.xref_file = open_listing(opt.xref_name, msg_file_cross_reference);
}

} // namespace fe
