// Functions that the chip lacks are named, and numbers that an instruction holds must be constants.
// RUN: not %run -t Haswell -o '-w -Wf,--msse4.2 -DSSE4A' %s i32[1]:0 2>&1 | FileCheck --check-prefix=SSE4A %s
// RUN: not %run -t Haswell -o '-w -Wf,--msse4.2' %s i32[1]:0 2>&1 | FileCheck --check-prefix=NOW %s
// RUN: not %run -t Haswell -o '-w -Wf,--msse4.2 -DFEMMS' %s i32[1]:0 2>&1 | FileCheck --check-prefix=FEMMS %s
// RUN: not %run -t Haswell -o '-w -Wf,--msse4.2,--no_wrap_diagnostics -DNUMBER' %s i32[1]:0 2>&1 | FileCheck --check-prefix=NUMBER %s
// NUMBER: error: expression must have a constant value
// FEMMS: the chip has no 3dnow instructions: femms
// SSE4A: the chip has no sse4a instructions: extrq
// NOW: the chip has no 3dnow instructions: pfmul
kernel void k(global int* o) {
#ifdef SSE4A
  long2 x = __builtin_ia32_extrq((long2)(o[0]), (char16)(1));
  o[0] = x.x;
#elif defined FEMMS
  __builtin_ia32_femms();
#elif defined NUMBER
  o[0] = __builtin_ia32_pshufd((int4)(o[0]), o[0]).x;
#else
  o[0] = __builtin_ia32_pfmul((float2)(o[0]), (float2)(1)).x;
#endif
}
