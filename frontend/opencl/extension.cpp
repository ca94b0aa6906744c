#include "frontend/opencl/extension.h"

#include <cstdlib>
#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/make_type.h"
#include "frontend/lexer/macro.h"
#include "frontend/opencl/builtin.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Both levels are compared with opt.opencl_level, so they are indexes into opencl_levels: 3 stands
// for 1.2. A default_level of 0 means that the extension isn't enabled by default.
struct extension_row { const char* name; uint8_t default_level, core_level; };
constexpr extension_row kExtensions[] = {
#define FE_EXTENSION(name, default_level, core_level) {#name, default_level, core_level},
#include "frontend/opencl/extensions.def"
#undef FE_EXTENSION
};

// define_predefined_macro takes the value before the name; here the name comes first.
void define(const char* name, const char* value) { define_predefined_macro(value, name, true); }

// What -D or the program itself has defined before stays: many bring their own M_PI.
void define_constant(const char* name, const char* value) {
  symbol_header* header;
  find_symbol(name, strlen(name), header);
  // The name alone may be known already, as that of something else; only a macro counts as
  // defined.
  if (!find_macro_symbol(header)) define(name, value);
}

// The core level decides when there is one, otherwise the default level. A row with core level 3
// and default level 0 is on from level 3 upwards; with 0 in both it is never on.
bool is_on_by_default(const extension_row& row) {
  const uint32_t level = row.core_level ? row.core_level : row.default_level;
  return level && level <= opt.opencl_level;
}

void support(opencl_extension e) {
  extensions.rows[e].supported = true;
  if (trace.debug_level >= 1) fprintf(diag.debug_output_file, "supported extension %s\n", kExtensions[e].name);
}

// These are other names for the ordinary types, so atomic_int is an int to the type system.
// ATOMIC_VAR_INIT is defined as nothing, which leaves (5) of ATOMIC_VAR_INIT(5), a plain
// initializer.
void declare_atomic_types() {
  const struct { const char* name; il_type* type; } types[] = {
      {"atomic_int", integer_type(ik_int)}, {"atomic_uint", integer_type(ik_unsigned_int)},
      {"atomic_long", integer_type(ik_long)}, {"atomic_ulong", integer_type(ik_unsigned_long)},
      {"atomic_float", float_type(fk_float)}, {"atomic_double", float_type(fk_double)},
      {"atomic_size_t", integer_type(target.size_t_int_kind)},
      {"atomic_uintptr_t", integer_type(target.size_t_int_kind)},
      {"atomic_ptrdiff_t", integer_type(target.ptrdiff_t_int_kind)},
      {"atomic_intptr_t", integer_type(target.ptrdiff_t_int_kind)}, {"atomic_flag", integer_type(ik_int)}};
  for (const auto& row : types) make_opencl_typedef(row.name, row.type);
  define("ATOMIC_FLAG_INIT", "false");
  define("ATOMIC_VAR_INIT", "");
}

// Some have a second name. e itself: this one hasn't.
opencl_extension other_name_of(opencl_extension e) {
  constexpr opencl_extension kPairs[][2] = {{ext_cl_khr_fp64, ext_cl_zor_fp64},
                                            {ext_cl_zor_atomic_counters32, ext_cl_ext_atomic_counters_32},
                                            {ext_cl_zor_atomic_counters64, ext_cl_ext_atomic_counters_64}};
  for (const auto& [one, other] : kPairs)
    if (e == one || e == other) return e == one ? other : one;
  return e;
}

// Must run before the row's was_enabled is set: an extension without a second name is looked up in
// its own row, and would return at once. With a second name, whichever is enabled first declares
// for both, so that nothing is declared twice.
void on_first_enabled(opencl_extension e) {
  if (extensions.rows[other_name_of(e)].was_enabled) return;
  if (e == ext_cl_zor_semaphore) opencl_types.sema_type = make_opaque_opencl_type("sema_t");
  if (e == ext_cl_zor_c11_atomics) declare_atomic_types();
  if (e == ext_cl_zor_region_address_space) {
    enter_named_address_space("__region", as_region);
    define("region", "__region");
    define("CLK_REGION_MEM_FENCE", "1 << 2");
  }
  // Comes after the types above, so that the extension's functions can use them.
  declare_extension_builtins(e);
  if (e == ext_cl_zor_printf) {
    // The format string has to be in constant memory, where string literals are.
    il_type* text = make_qualified_type(integer_type(ik_char), address_space_qualifier(as_constant));
    enter_opencl_builtin_ellipsis("printf", make_routine_type(integer_type(ik_int), {make_pointer_type(text)}),
                                  bfk_printf);
  }
  // What follows is for double alone, under either name of the extension.
  if ((e != ext_cl_khr_fp64 && e != ext_cl_zor_fp64) || !opt.opencl_level) return;
  if (!lex.double_is_keyword) enter_keyword("double", tok_double);
  declare_opencl_vector_typedefs_for(float_type(fk_double));
  define("DBL_RADIX", "2");
// Of environment.def only the rows for double have an effect here. The other two macros expand to
// nothing, because opencl_environment_init has defined those rows already.
#define FE_OPENCL_MACRO(name, value)
#define FE_SAMPLER_MACRO(name, value, spir_value)
#define FE_DOUBLE_MACRO(name, value) define_constant(name, value);
#include "frontend/opencl/environment.def"
#undef FE_SAMPLER_MACRO
#undef FE_OPENCL_MACRO
#undef FE_DOUBLE_MACRO
}

// A SPIR program learns where it runs only when it runs.
void define_spir_macros() {
  // Defines the macros of all levels, also of those above the program's own, for comparisons with
  // __OPENCL_VERSION__. Row 0 has no macro and is skipped.
  for (const opencl_level_row& level : opencl_levels)
    if (level.macro) define(level.macro, level.macro_value);
  define("__OPENCL_VERSION__", "__spir_opencl_version()");
  define("__ENDIAN_LITTLE__", "__spir_endian_little()");
  symbol_header* header;
  find_symbol("__IMAGE_SUPPORT__", 17, header);
  // A definition from before has to go first, so that the name can stand for the call instead.
  if (symbol* macro = find_macro_symbol(header)) remove_symbol(macro);
  define("__IMAGE_SUPPORT__", "__spir_image_support()");
  // This one is a plain number even here: the language version is known while compiling.
  define("__OPENCL_C_VERSION__", opencl_levels[opt.opencl_level].macro_value);
}

} // namespace

// Gives an #if the values of the calls that define_spir_macros puts behind the macros: at level 3
// the version is 120. Row 0 of opencl_levels has no value, so the level must be at least 1.
int spir_query_value(const char* function) {
  if (!strcmp(function, "__spir_opencl_version")) return atoi(opencl_levels[opt.opencl_level].macro_value);
  if (!strcmp(function, "__spir_endian_little")) return 1;
  return strcmp(function, "__spir_image_support") ? -1 : extensions.image_support;
}

bool double_is_enabled() {
  return lex.double_is_keyword || extension_is_enabled(ext_cl_khr_fp64) || extension_is_enabled(ext_cl_zor_fp64);
}

const char* opencl_extension_name(opencl_extension e) { return kExtensions[e].name; }

uint32_t opencl_extension_core_level(opencl_extension e) { return kExtensions[e].core_level; }

void opencl_environment_init() {
  if (!is_cplusplus() || !opt.bool_enabled) {    // where they are no keywords
    define("true", "1");
    define("false", "0");
  }
  const bool has_spir_samplers = opt.emit_spir || opt.spir_mode;        // nothing is emitted from preprocessed text
// The counterpart of the include in on_first_enabled: here the rows for double are left out, since
// they wait until double is enabled.
#define FE_OPENCL_MACRO(name, value) define_constant(name, value);
#define FE_SAMPLER_MACRO(name, value, spir_value) define_constant(name, has_spir_samplers ? spir_value : value);
#define FE_DOUBLE_MACRO(name, value)
#include "frontend/opencl/environment.def"
#undef FE_SAMPLER_MACRO
#undef FE_OPENCL_MACRO
#undef FE_DOUBLE_MACRO
  define("global", "__global");
  define("constant", "__constant");
  define("local", "__local");
  // In C++ `private` is a keyword for access to members and must keep that meaning.
  if (!is_cplusplus()) define("private", "__private");
  define("_ZOR_OPENCL", "1");
  define("__kernel_exec", "kernel_exec");
  define("__read_only", "__attribute__((annotate(\"__read_only\")))");
  define("__write_only", "__attribute__((annotate(\"__write_only\")))");
  // Expanded in two steps: read_only becomes __read_only, and that becomes the annotation.
  define("read_only", "__read_only");
  define("write_only", "__write_only");
  define("__ROUNDING_MODE__", "rte");
  // Leaves before the fixed version and endianness macros below, which would clash with the calls.
  if (opt.spir_mode) return define_spir_macros();
  const opencl_level_row& level = opencl_levels[opt.opencl_level];
  define("__ENDIAN_LITTLE__", "1");
  define("__OPENCL_VERSION__", level.macro_value);
  if (opt.opencl_level >= opencl_1_2) define("__OPENCL_C_VERSION__", level.macro_value);
  define(level.macro, level.macro_value);
  if (opt.target_kind == 6) define("__hsail64__", "1");
  if (opt.target_kind == 5) define("__hsail__", "1");
}

void opencl_record_supported_extension() {
  auto is_defined = [](const char* name) {
    symbol_header* header;
    find_symbol(name, strlen(name), header);
    return find_macro_symbol(header) != nullptr;
  };
  for (int e = 1; e < ext_count; ++e)
    if (opt.support_all_extensions || is_defined(kExtensions[e].name)) support(opencl_extension(e));
  extensions.image_support = opt.support_all_extensions || is_defined("__IMAGE_SUPPORT__");
}

// Extensions that are on by default are marked as supported whether or not the target has defined
// their macros. Double at the end is different: enable_opencl_extension does nothing unless its
// support has been recorded before.
void opencl_pragma_enable_default() {
  traced t(1, "opencl_pragma_enable_default");
  if (opt.opencl_level < opencl_1_1) return;
  for (int e = 0; e < ext_count; ++e) {
    uint32_t level = kExtensions[e].default_level;
    if (!level || level > opt.opencl_level) continue;
    extensions.rows[e].supported = true;
    enable_opencl_extension(opencl_extension(e));
  }
  if (opt.opencl_level >= opencl_1_2) enable_opencl_extension(ext_cl_khr_fp64);
}

void enable_opencl_extension(opencl_extension e) {
  auto& row = extensions.rows[e];
  if (!row.supported || row.enabled) return;
  if (!row.was_enabled) on_first_enabled(e);
  row.was_enabled = row.enabled = true;
}

opencl_extension find_opencl_extension(const char* name) {
  // A name that exists but isn't supported here gives ext_count, just as an unknown one does.
  // "all" needs no support.
  for (int e = 0; e < ext_count; ++e)
    if (!strcmp(name, kExtensions[e].name) && (e == ext_all || extensions.rows[e].supported))
      return opencl_extension(e);
  return ext_count;
}

void enable_opencl_extension_by_pragma(opencl_extension e) {
  if (e == ext_all) return error_here(msg_opencl_unrecognized_extension_enable);
  enable_opencl_extension(e);
  extensions.rows[e].enabled_by_pragma = true;
}

// "all" leaves the state in which a program begins: the language says that it begins with this pragma.
void disable_opencl_extension(opencl_extension e) {
  for (int i = 0; i < ext_count; ++i) {
    if (e != ext_all && i != e) continue;
    auto& row = extensions.rows[i];
    row.enabled_by_pragma = false;
    row.enabled = e == ext_all && row.was_enabled && is_on_by_default(kExtensions[i]);
  }
}

} // namespace fe
