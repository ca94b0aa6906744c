// Names of routines with their types in them, by Itanium's rules:
//
//     float4 f(global float* p, float4 v)      _Z1fPU2A1fu2v4f
//
// Vectors, images and the other types of OpenCL have codes of their own; a pointer's address space stands with the
// qualifiers of what it points to. SPIR calls every routine so.
#pragma once
#include <string>

#include "frontend/fe.h"

namespace fe {

// The plain name where the routine has no other: main, and outside SPIR mode all that C declares.
std::string mangled_routine_name(const il_routine* routine);

} // namespace fe
