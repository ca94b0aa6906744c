// The functions that GNU C knows without a header, and those of the host's vector unit.
// RUN: %run -o -Wf,--msse4.2 %s i32[21]:0 f32x4:1,2,3,4 i32:7 | FileCheck %s
// RUN: %ir --march=x86-64 --mavx -Dcl_khr_fp64 -DAVX %s | FileCheck --check-prefix=AVX %s
// RUN: (! %ir --march=x86-64 --msse5 --no_wrap_diagnostics -DMISSING %s 2>&1) | FileCheck --check-prefix=ERROR %s
// RUN: %ir --opencl=0 --march=x86 --msse2 -DNARROW %s | FileCheck --check-prefix=NARROW %s
// CHECK: i32[]:3,32,-1,-1,0,0,1,6,3,8,3,4,1,2,3,5,10,7,32767,7,40
// ERROR: "__builtin_ia32_comeqss" isn't available on this device
#if defined __SSE4_2__ && !defined MISSING
kernel void k(global int* out, float4 v, int n) {
  __builtin_llvm_memory_barrier(1, 1, 1, 1, 1);
  out[0] = __builtin_popcount(n);
  out[1] = __builtin_popcountll(~0ul >> (n + 25));
  vstore4(as_int4(__builtin_ia32_cmpps(v, v.wzyx, 1)), 0, out + 2);
  vstore4(convert_int4(__builtin_shufflevector(v, v * 2, 0, 6, 2, 7)), 0, out + 6);
  float2 halves[2];
  __builtin_ia32_storehps(&halves[0], v);
  __builtin_ia32_storelps(&halves[1], v);
  vstore2(convert_int2(halves[0]), 0, out + 10);
  vstore2(convert_int2(halves[1]), 0, out + 12);
  uint control = __builtin_ia32_stmxcsr();
  __builtin_ia32_ldmxcsr(control | 0x6000);  // towards zero
  out[14] = __builtin_ia32_stmxcsr() >> 13 & 3;
  __builtin_ia32_ldmxcsr(control);
  out[15] = __builtin_ia32_cvtss2si(v + 3.75f);
  __builtin_prefetch(&control, 0, 3);
  if (__builtin_expect(n == 7, 1) && __builtin_expect((long)n << 40, 1)) out[16] = 10;
  vstore2(convert_int2(as_short4(__builtin_ia32_packssdw128((int4)(n, 99999, 0, 0), (int4)0).lo).lo), 0, out + 17);
  out[19] = __builtin_ia32_pmaxsw128((short8)(n), (short8)(3)).s5;
  out[20] = __builtin_ia32_psllw((short4)(n + 3), (short4)(2, 0, 0, 0)).w;
  __builtin_ia32_emms();
}
#endif
#ifdef AVX
// AVX: call <4 x double> @llvm.x86.avx.addsub.pd.256(
// AVX: call <8 x float> @llvm.x86.avx.vinsertf128.ps.256({{.*}}, i8 1)
// AVX: call i32 @llvm.x86.avx.ptestz.256(
// AVX: call i32 @llvm.x86.avx.ptestnzc.256(
double4 alternate(double4 a) { return __builtin_ia32_addsubpd256(a, a); }
float8 insert(float8 a, float4 b) { return __builtin_ia32_vinsertf128_ps256(a, b, 1); }
int test(long4 a, long4 b) { return __builtin_ia32_ptestz256(a, b) + __builtin_ia32_ptestnzc256(a, b); }
#endif
#ifdef NARROW                          // C's long has 32 bits there, that of the functions 64
// NARROW: add <2 x i64>
typedef long long pair __attribute__((vector_size(16)));
pair sum(pair a, pair b) { return __builtin_ia32_paddq128(a, b); }
#endif
#ifdef MISSING
float4 sum(float4 a, float4 b) { return __builtin_ia32_comeqss(a, b); }
#endif
