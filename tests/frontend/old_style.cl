// Functions in the old style: arguments are promoted, parameters are what they say. The call may come first.
// RUN: %run -o -w -g 1 -l 1 %s i32[4]:0 f32:3 i32:260 | FileCheck %s
// CHECK: i32[]:504,504,7,0
// RUN: %fe %s 2>&1 | FileCheck --check-prefix=MESSAGES --allow-empty %s
// MESSAGES-NOT: incompatible
// RUN: echo 'int f(a) static int a; { return a; }' > %t && (! %fe %t 2>&1) | FileCheck --check-prefix=STATIC %s
// STATIC: invalid storage class for a parameter
// RUN: printf 'int y = 1;\nint y;\nchar y;' > %t && (! %fe --opencl=0 %t 2>&1) | FileCheck --check-prefix=TENTATIVE %s
// RUN: printf 'int y;\nint y;\nchar y;' > %t && (! %fe --opencl=0 %t 2>&1) | FileCheck --check-prefix=TENTATIVE %s
// TENTATIVE: (declared at line 1)
int later();
int f(a, b, c) float a; char b; float c; { return (int)(a + c) * 100 + b; }
int first(p) int *p; { return p ? *p : 0; }
kernel void k(global int* o, float x, int y) {
  int seven = 7;
  o[0] = f(x, y, 2.0f);
  o[1] = later(x, y, 2.0f);
  o[2] = first(&seven);
  o[3] = first(0);
}
int later(a, b, c) float a; char b; float c; { return (int)(a + c) * 100 + b; }
