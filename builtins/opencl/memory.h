// What functions with pointers need: one function for each address space, told by a letter in its name.
#pragma once

#include "opencl/opencl.h"

#define SPACES(F, ...) F(p, __private, __VA_ARGS__) F(l, __local, __VA_ARGS__) F(g, __global, __VA_ARGS__)
#define READABLE_SPACES(F, ...) SPACES(F, __VA_ARGS__) F(c, __constant, __VA_ARGS__)
