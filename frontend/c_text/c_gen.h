// The finished program as C text, for a C compiler to judge what the front end has understood of it.
//
//     int f(int x) { return x + 1; }        extern int f(int x);
//                                           int f(int x) { return (x + 1); }
//
// C sources give C. OpenCL sources give C++, since the header that the text includes (CL/deprecated/cl_kernel.hpp) has
// classes for vectors. These have no "?:" for each element, as the C++ compiler will say.
#pragma once
#include "frontend/fe.h"

namespace fe {

void c_gen_back_end(void* = nullptr);  // run_request::back_end. Writes to the file of option -o, or the standard output

} // namespace fe
