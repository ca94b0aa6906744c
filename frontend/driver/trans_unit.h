// One translation unit: from its source file to its finished IL. Programs here have one; the secondary units
// that exported templates would open are not built.
#pragma once
#include "frontend/state.h"

namespace fe {

void process_translation_unit(const char* file_name);
void trans_unit_init();          // keywords, macros, the file scope and what OpenCL declares in it
void fe_wrapup(const run_request& request);                      // the end of the compilation, behind the last unit

} // namespace fe
