// What options do that isn't just storing a value. options.def names these; command_line.cpp has them.
#pragma once
#include "frontend/driver/command_line.h"

namespace fe::option_effects {

using effect_function = void(option_id id, bool on, const char* text);

effect_function nothing, strict, preprocessing, dialect, microsoft, instantiate, vtbl, gcc89_inlining, version,
    dump_configuration, reported_severity, include_directory, macro, error_output, preinclude, number, directory, pch,
    flag, calling_convention, debug, diagnostics, x86_simd, spir, emit, march, opencl;

} // namespace fe::option_effects
