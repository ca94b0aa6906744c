// Names of routines with their types in them, by Itanium's rules:
//
//     float4 f(global float* p, float4 v)      _Z1fPU2A1fu2v4f
//     int N::C::f(int)                         _ZN1N1C1fEi
//
// Vectors, images and the other types of OpenCL have codes of their own; a pointer's address space stands with the
// qualifiers of what it points to. SPIR calls every routine so.
#pragma once
#include <string>

#include "frontend/fe.h"

namespace fe {

// The plain name where the routine has no other: main, and outside SPIR mode all that C declares.
std::string mangled_routine_name(const il_routine* routine);

// Of C++, while classes and namespaces still hold their members. A kernel has the name by which hosts know it.
std::string mangled_cplusplus_name(const il_routine* routine);
std::string mangled_kernel_name(const il_routine* kernel);
bool has_cplusplus_name(const il_routine* routine);        // one that no function of C can have

} // namespace fe
