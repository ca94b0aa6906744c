// What the front end's C text includes: Microsoft's words as gcc and clang have them, and for kernels, which are C++
// there, OpenCL's types, vectors and some built-in functions.
#pragma once

#define __declspec(word) __attribute__((__cl_word_##word))
#define __cl_word_align(n) aligned(n)
#define __cl_word_selectany weak
#define __cl_word_noinline noinline
#define __cl_word_noreturn noreturn
#define __cl_word_naked naked
#define __cl_word_allocate(section_of_initialisers) section(".init_array"), used
