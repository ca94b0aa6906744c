// Translation units: from a source file to finished IL. Most programs have one. Others are read behind it, each by
// itself, and joined with it at the end.
#pragma once
#include "frontend/state.h"

namespace fe {

void process_translation_unit(const char* file_name);
void process_other_translation_unit(const char* file_name);      // not the first one
void trans_unit_init();          // keywords, macros, the file scope and what OpenCL declares in it
void fe_wrapup(const run_request& request);                      // the end of the compilation, behind the last unit

} // namespace fe
