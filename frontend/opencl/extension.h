// OpenCL extensions and the macros of the language.
//
// The target's extensions are those whose macro is defined when the source begins (-Dcl_khr_fp64). A program
// turns them on and off by pragma; some are on by default, some have become part of the language.
#pragma once
#include "frontend/fe.h"

namespace fe {

enum opencl_extension : uint8_t {
#define FE_EXTENSION(name, default_level, core_level) ext_##name,
#include "frontend/opencl/extensions.def"
#undef FE_EXTENSION
  ext_count
};

struct opencl_level_row { const char *text, *macro, *macro_value; };
inline constexpr opencl_level_row opencl_levels[] = {    // by opt.opencl_level
  {"0",   nullptr,          nullptr},
  {"1.0", "CL_VERSION_1_0", "100"},
  {"1.1", "CL_VERSION_1_1", "110"},
  {"1.2", "CL_VERSION_1_2", "120"},
  {"2.0", "CL_VERSION_2_0", "200"},
};

struct opencl_extension_state {        // of a translation unit
  struct row {
    bool supported = false, enabled = false;
    bool was_enabled = false;          // what it declares is declared once
    bool enabled_by_pragma = false;
    uint8_t enabled_as = 0;            // in which turn; what is always there comes first
  } rows[ext_count];
  uint8_t enabled_so_far = 1;
  bool image_support = false;
  uint32_t spir_fp_contract = 1;       // of the pragma FP_CONTRACT
};
extern thread_local opencl_extension_state& extensions;

inline bool extension_is_enabled(opencl_extension e) { return extensions.rows[e].enabled; }
bool double_is_enabled();
const char* opencl_extension_name(opencl_extension e);
uint32_t opencl_extension_core_level(opencl_extension e); // 0: it isn't part of the language

void opencl_environment_init();        // the macros, before the source begins
void opencl_record_supported_extension();      // once the command line's macros are defined
void opencl_pragma_enable_default();

// In SPIR mode __OPENCL_VERSION__ and its kin are calls, "__spir_opencl_version()", for a program learns where it runs
// only when it runs. An #if needs their value now; -1: not such a function.
int spir_query_value(const char* function);

void enable_opencl_extension(opencl_extension e);        // when it is supported
// "#pragma OPENCL EXTENSION name : state"; ext_count: no such extension here
opencl_extension find_opencl_extension(const char* name);
void enable_opencl_extension_by_pragma(opencl_extension e);
void disable_opencl_extension(opencl_extension e);

} // namespace fe
