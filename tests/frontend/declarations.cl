// Declarations of many forms, and what they mean at run time.
// RUN: %run -g 1 -l 1 %s i32[16]:0 | FileCheck %s
// CHECK: i32[]:3,5,12,15,8,2,14,7,6,9,1,4,13,-1,4294967,3
typedef struct point point;
struct point { int x, y; };
enum { FIRST = 3, SECOND, FIFTH = SECOND + 1 };
constant int table[2][3] = { { 1, 2, 3 }, { 4, 5, 6 } };
constant char name[] = "abcdefg";
static int sum(int n, const int a[4]) { int s = 0; while (n--) s += *a++; return s; }
static int old(a, b) int a; { return a * b; }
static int (*row(int (*matrix)[2], int i))[2] { return matrix + i; }
static point both(int x, int y) { point p = { x, y }; return p; }
static int steps(void) { constant int own[2] = { 7, 8 }; return own[1]; }

kernel void k(global int *p) {
  local int shared;
  { local int shared; shared = 2; p[5] = shared; }
  int a = FIRST, b[2][2] = { { 1, 2 }, { 6, 7 } }, *c = &b[1][0];
  const int size = 2;
  int list[size * 2] = { 1, 2, 4, 8 };
  p[0] = a;
  p[1] = FIFTH;
  p[2] = old(3, 4);
  p[3] = sum(4, list);
  p[4] = steps();
  p[6] = both(5, 9).x + both(5, 9).y;
  p[7] = (*row(b, 1))[1];
  p[8] = table[1][2];
  shared = 9;
  p[9] = shared;
  p[10] = ({ int a = 0; a + 1; });
  { enum { FIRST = 4 }; p[11] = FIRST; }
  p[12] = c[0] + c[1];
  p[13] = (signed char)0xff;
  typedef unsigned long wide;
  p[14] = (int)((wide)4294967296 / 1000);
  p[15] = sizeof(name) - FIFTH;
}
