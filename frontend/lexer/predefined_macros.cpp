// Macros that stand before the first line: those that describe the language, the target and the front end,
// those whose text is computed, and the command line's.
#include <cstring>

#include "frontend/base/job.h"
#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/text.h"
#include "frontend/lexer/macro.h"
#include "frontend/opencl/extension.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Marks a macro whose undefinition on the command line is an error, which
// undefine_from_command_line() reports.
constexpr bool kProtected = true;

// Takes the name first, while define_predefined_macro() takes the value first. Both are plain
// strings there, so swapped arguments would still compile.
void define(const char* name, const std::string& value = "1", bool is_protected = false) {
  define_predefined_macro(value.c_str(), name, is_protected);
}
void define_if(bool condition, const char* name) {
  if (condition) define(name, "1", kProtected);
}

// A special macro has no text of its own: the value is null, and the code stored in the symbol
// tells which text is computed.
void define_special(const char* name, special_macro special, bool no_pch = false) {
  symbol* macro = define_predefined_macro(nullptr, name, kProtected, no_pch);
  macro->macro->special = special;
}

void define_cplusplus_macros() {
  bool cfront = opt.cfront_2_1_mode || opt.cfront_3_0_mode, ms = opt.microsoft_mode;
  // The old value is "1": Microsoft version 1200 gets it and version 1310 gets "199711L", while
  // g++ mode gets "1" whatever its version. C++11 mode has no part in the choice.
  bool old_value = (ms && opt.microsoft_version < 1310) || opt.gnu_cplusplus_mode || cfront;
  define("__cplusplus", old_value ? "1" : "199711L", ms);
  define_if(cfront, "c_plusplus");
  define_if(opt.cplusplus11_mode, "__STDC_HOSTED__");
  define_if(opt.embedded_cplusplus, "__embedded_cplusplus");
  define_if(opt.wchar_t_keyword, "_WCHAR_T");
  define_if(ms && opt.wchar_t_keyword, "_WCHAR_T_DEFINED");
  define_if(ms && opt.wchar_t_keyword && opt.microsoft_version >= 1300, "_NATIVE_WCHAR_T_DEFINED");
  define_if(opt.unicode_char_keywords, "__CHAR16_T_AND_CHAR32_T");
  define_if(opt.bool_enabled, "_BOOL");
  define_if(ms && opt.bool_enabled, "__BOOL_DEFINED");
  define_if(opt.array_new_and_delete, "__ARRAY_OPERATORS");
  define_if(opt.exceptions, "__EXCEPTIONS");
  define_if(opt.rtti, "__RTTI");
  define_if(opt.exceptions, "__PLACEMENT_DELETE");
  define_if(true, "__TAV_RUNTIME_USES_NAMESPACES");
  define_if(opt.using_std, "__TAV_IMPLICIT_USING_STD");
}

// What goes through define() here stays unprotected, so the command line can undefine _MSC_VER or
// _WIN32 without an error; what goes through define_if() is protected.
void define_microsoft_macros() {
  define("_MSC_VER", std::to_string(opt.microsoft_version));
  define("_MSC_EXTENSIONS");
  define("_WIN32");
  define_if(opt.rtti, "_CPPRTTI");
  define_if(opt.nullptr_enabled && opt.microsoft_version >= 1600, "_NATIVE_NULLPTR_SUPPORTED");
  define("_INTEGRAL_MAX_BITS", "64");
  define("_M_IX86", "600");
}

// "ulong" is a word of OpenCL alone.
std::string type_name_of(integer_kind kind) {
  // A name that begins with 'u' is taken for an unsigned kind and spelled as C spells it, so
  // "ulong" becomes "unsigned long". Other names pass unchanged.
  const std::string name = integer_kind_name(kind);
  return opt.opencl_level || name[0] != 'u' ? name : "unsigned " + name.substr(1);
}

void define_gnu_macros() {
  // The version is one number with two digits each for minor and patch: 40302 gives 4, 3 and 2.
  uint32_t v = opt.gnu_version, major = v / 10000, minor = v % 10000 / 100, patch = v % 100;
  define("__GNUC__", std::to_string(major));
  if (opt.gnu_cplusplus_mode) define("__GNUG__", std::to_string(major));
  if (opt.gnu_cplusplus_mode && opt.rtti && v >= 40300) define("__GXX_RTTI");
  if (opt.gnu_c_mode && v >= 40103) define(opt.c99_inlining ? "__GNUC_STDC_INLINE__" : "__GNUC_GNU_INLINE__");
  define("__GNUC_MINOR__", std::to_string(minor));
  define("__GNUC_PATCHLEVEL__", std::to_string(patch));
  // A patch level of zero is left out of the text: 40300 gives "4.3" and 40302 gives "4.3.2".
  std::string version =
      std::to_string(major) + "." + std::to_string(minor) + (patch ? "." + std::to_string(patch) : "");
  // The value carries its own quotes, since the macro must expand to a string literal.
  define("__VERSION__", "\"TAV " + std::string(opt.gnu_c_mode ? "gcc" : "g++") + " " + version + " mode\"", kProtected);
  if (v >= 40400) {
    define("__CHAR16_TYPE__", type_name_of(target.char16_t_int_kind), kProtected);
    define("__CHAR32_TYPE__", type_name_of(target.char32_t_int_kind), kProtected);
  }
}

void define_runtime_macros() {
  static constexpr struct { const char *name, *value; } kMacros[] = {
      {"__TAV_JMP_BUF_ELEMENT_TYPE", "int"}, {"__TAV_JMP_BUF_NUM_ELEMENTS", "16"}, {"__TAV_DELTA_TYPE", "short"},
      {"__TAV_VIRTUAL_FUNCTION_INDEX_TYPE", "short"}, {"__TAV_VAR_HANDLE_TYPE", "ushort"}, {"__TAV_REGION_NUMBER_TYPE", "ushort"},
      {"__TAV_NULL_EH_REGION_NUMBER", "65535"}, {"__TAV_LOWER_VARIABLE_LENGTH_ARRAYS", "0"}, {"__TAV_ELEM_COUNT_PARAM_TYPE", "int"},
      {"__TAV_ABI_COMPATIBILITY_VERSION", "9999"}, {"__TAV_ABI_CHANGES_FOR_RTTI", "1"}, {"__TAV_ABI_CHANGES_FOR_ARRAY_NEW_AND_DELETE", "1"},
      {"__TAV_ABI_CHANGES_FOR_PLACEMENT_DELETE", "1"}, {"__TAV_BSD", "0"}, {"__TAV_SYSV", "0"}, {"__TAV_ANSIC", "1"},
      {"__TAV_CPP11_IL_EXTENSIONS_SUPPORTED", "1"}};
  for (const auto& macro : kMacros) define(macro.name, macro.value, kProtected);
}

// Lays the text out as the scanner's current line and lets proc_define() read it, so
// process_command_line_macros() must have made newlines tokens first.
void define_from_command_line(const char* text) {
  if (strchr(text, '\n')) command_line_error(msg_bad_macro_definition, text);
  std::string& line = scan.joined_line;                   // the text is a line like any other
  line = text;
  // A bare name gets the value 1: X becomes "X 1" in GNU mode and "X=1" elsewhere. Text that holds
  // a '=' stays as it is.
  if (!strchr(text, '=')) line += is_gnu_mode() ? " 1" : "=1";
  line += '\n';
  scan.cursor = scan.line_start = line.c_str();
  // line_end points at the newline and not past it, as next_line() leaves it too.
  scan.line_end = scan.line_start + line.size() - 1;
  macros.command_line_text = text;
  proc_define();
  macros.command_line_text = nullptr;
  scan.line_start = scan.line_end = nullptr;
  // Leaves the cursor on a constant newline, because the next definition overwrites the joined
  // line it pointed into.
  scan.cursor = "\n";
}

void undefine_from_command_line(const char* text) {
  if (trace.debug_level >= 4) fprintf(diag.debug_output_file, "Command-line undef: %s\n", text);
  // An empty text is no name either, as its ending zero isn't an identifier character. The test
  // needs the table that lexical_analysis_init() fills.
  bool is_name = is_identifier_char(*text) && !(*text >= '0' && *text <= '9');
  for (const char* p = text; *p; ++p) is_name &= is_identifier_char(*p);
  if (!is_name) {
    // Microsoft mode passes over a malformed name in silence.
    if (!opt.microsoft_mode) command_line_error(msg_bad_macro_undefinition, text);
    return;
  }
  symbol_header* header;
  find_symbol(text, strlen(text), header);
  symbol* macro = find_macro_symbol(header);
  if (macro && macro->macro->is_protected) command_line_error(msg_bad_macro_undefinition, text);
  // A name that isn't defined is no error: there is just nothing to remove.
  if (macro) remove_symbol(macro);
}

void process_command_line_macros() {
  // In order, "undefine X, define X as 2" leaves X as 2. Otherwise all definitions come first and
  // the undefinitions after them, so the same options leave X undefined.
  bool in_order = (is_gnu_mode() && opt.gnu_version >= 30000) || (opt.microsoft_mode && opt.microsoft_version >= 1300);
  // There is no file line to go on to: the newline must end each definition instead of making the
  // scanner call next_line(). Expansion is off so that names in the text are taken as written.
  scan.newline_is_token = true;
  scan.macro_expansion_enabled = false;
  error_position = command_line_position;
  for (const run_job::macro& macro : job.macros)
    if (!macro.undefine) define_from_command_line(macro.text);
    else if (in_order) undefine_from_command_line(macro.text);
  for (const run_job::macro& macro : job.macros)
    if (macro.undefine && !in_order) undefine_from_command_line(macro.text);
  // These are fixed values and not saved ones, so the caller must be in the ordinary state of the
  // scanner.
  scan.newline_is_token = false;
  scan.macro_expansion_enabled = true;
  opencl_record_supported_extension();
}

} // namespace

void define_predefined_macros() {
  bool cplusplus = is_cplusplus(), ms = opt.microsoft_mode, gnu = is_gnu_mode();
  if (target.plain_char_is_signed) define("__SIGNED_CHARS__");
  define_special("__DATE__", sm_date, true);
  define_special("__TIME__", sm_time, true);
  if (opt.source_dialect != dialect_old_c && !ms) {
    // Protected only in strict C, which is why neither form of __STDC__ below goes through
    // define_special() or define_if(), as both protect.
    bool is_protected = !cplusplus && opt.strict_mode;
    if (opt.stdc_zero_in_system_headers)
      define_predefined_macro(nullptr, "__STDC__", is_protected)->macro->special = sm_stdc;
    else define("__STDC__", "1", is_protected);
  }
  if (opt.source_dialect == dialect_c) {
    // GNU C without C99 gets no __STDC_VERSION__ at all; other C gets 199409L, or 199901L with
    // C99.
    if (!ms && (opt.c99_mode || !opt.gnu_c_mode))
      define("__STDC_VERSION__", opt.c99_mode ? "199901L" : "199409L", kProtected);
    define_if(opt.c99_mode, "__STDC_HOSTED__");
  }
  if (cplusplus) define_cplusplus_macros();
  define_if(opt.strict_mode && !opt.long_long, "__NO_LONG_LONG");
  if (ms) define_microsoft_macros();
  else define_if(opt.type_traits_helpers, "__TAV_TYPE_TRAITS_ENABLED");
  define_if(opt.variadic_templates, "__VARIADIC_TEMPLATES");
  define_if(true, "__TAV__");
  define("__TAV_VERSION__", "404", kProtected);
  define("__TAV_SIZE_TYPE__", type_name_of(target.size_t_int_kind), kProtected);
  define("__TAV_PTRDIFF_TYPE__", type_name_of(target.ptrdiff_t_int_kind), kProtected);
  if (gnu) define_gnu_macros();
  if (opt.building_runtime) define_runtime_macros();

  define_special("__LINE__", sm_line);
  define_special("__FILE__", sm_file);
  define_special("defined", sm_defined);
  define_special("__BASE_FILE__", sm_base_file);
  if (opt.c99_mode || gnu || opt.cplusplus11_mode) define_special("_Pragma", sm_pragma);
  if (ms) define_special("__pragma", sm_microsoft_pragma);
  if (ms || gnu) {
    define_special("__COUNTER__", sm_counter);
    define_special("__TIMESTAMP__", sm_timestamp);
  }
  // Comes last, so that the command line can replace or undefine what was defined above.
  process_command_line_macros();
}

} // namespace fe
