// What operators and conversions become.
// RUN: %ir --march=gpu %s | FileCheck %s
// RUN: %ir --march=gpu --precise_fp32_divide_sqrt %s | FileCheck --check-prefixes=CHECK,PRECISE %s
// RUN: %ir --march=x86-64 --precise_fp32_divide_sqrt %s | FileCheck --check-prefix=HOST %s

// CHECK-LABEL: @loop
// CHECK: {{^}}for.cond:
// CHECK: {{^}}for.exit:
// CHECK: {{^}}for.body:
// CHECK: {{^}}for.inc:
int loop(int n) {
  int s = 0;
  for (int i = 0; i < n; i++) s += i;
  return s;
}

// CHECK-LABEL: @condition
// CHECK-NOT: zext
// CHECK: %cmp = icmp slt i32
// CHECK-NEXT: br i1 %cmp
// CHECK-NOT: zext
// CHECK: {{^}}}
int condition(int a, int b) {
  if (a < b) return 1;
  return 0;
}

// CHECK-LABEL: @vectors
// CHECK: %cmp = fcmp oeq <4 x float>
// CHECK-NEXT: %cmp.ext = sext <4 x i1> %cmp to <4 x i32>
int4 vectors(float4 a, float4 b) { return a == b; }

// PRECISE-LABEL: @divide
// PRECISE: call float @__precise_fp32_div_f32(
// PRECISE: call float @__precise_fp32_sqrt_f32(
// PRECISE: call <4 x float> @__precise_fp32_div_4f32(
// HOST-LABEL: @divide
// HOST: fdiv float
// HOST: call float @__sqrt_f32(
float4 divide(float a, float b, float4 v) { return v / sqrt(a / b); }

// CHECK-LABEL: @conversions
// CHECK: call i32 @__convert_int_sat_f32(
// CHECK: fptosi float
// CHECK-NOT: call
// CHECK: fptoui <4 x float> %{{.*}} to <4 x i8>
// CHECK-NOT: call
// CHECK: {{^}}}
uchar4 conversions(float f, float4 v) {
  int a = convert_int_sat(f);
  a += convert_int(f);
  a += as_int(f);
  return convert_uchar4(v) + (uchar)a;
}

// Narrow types wrap around, so nothing may be said of their overflow.
// CHECK-LABEL: @narrow
// CHECK: = add i8
// CHECK-LABEL: @wide
// CHECK: = add nsw i32
char narrow(char c) { return ++c; }
int wide(int c) { return ++c; }

// GNU C counts in bytes where a pointer leads to code.
// CHECK-LABEL: @code
// CHECK: getelementptr i8, i8* %{{.*}}, i{{32|64}} 1
void* code(int (*f)(int)) { return f + 1; }

// GNU C counts in bytes behind a pointer to void; what lies there has no value.
// CHECK-LABEL: @behind_void
// CHECK-NOT: load void
// CHECK: {{^}}}
void behind_void(void *p, global char *q) {
  1[p];
  *(global void *)q;
  *(int *)&p[4] = 1;
}
