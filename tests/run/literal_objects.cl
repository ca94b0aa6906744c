// Literals that are objects, in constants: their addresses, and those of their parts.
// RUN: for l in 0 3; do %run -k f -o "-w -Wf,--opencl=0 -O$l" %s i32[17]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:3,2,3,2,2,2,4,3,5,16,6,120,98,3,3321,98,7235
struct S { int a, b; struct { int c[3]; } d; };
int *p = (int[]){1, 2, 3};
int *q = (int[]){1, 2, 3} + 1;
int *r = &(int[]){1, 2, 3}[1];
struct S s = (struct S){1, 2};
struct S *t = &((struct S){1, 2});
int *u = &(struct S){1, 2}.b;
int *v = (struct S){1, 2, {{3, 4}}}.d.c;
int w[3] = (int[3]){1, 2, 3};
int x = (int){5};
int *y[2] = { &(int){7}, (int[]){8, 9} };
struct S *z[] = { &(struct S){1}, &(struct S){ .d = {{ 5 }} } };
char *c = (char[]){"abc"};
int (*pa)[3] = &(int[3]){1, 2, 3};
int a[3], *e = &*a, *g = &a[1], *h = &*(a + 2), *i = &*&a[2];
const char *str = &"abc"[1], (*strp)[4] = &"abc";
struct U { int q; union { char a; int b; }; struct { int x, y; }; int s; };
struct U table = {1, {.b = 7}, {.y = 3, .x = 2}, 5};
void f(int *o) { int n = 0; c[0] = 'x'; char *cc = c; o[n++] = p[2]; o[n++] = *q; o[n++] = r[1]; o[n++] = s.b; o[n++] = t->b; o[n++] = *u; o[n++] = v[1]; o[n++] = w[2]; o[n++] = x; o[n++] = *y[0] + y[1][1]; o[n++] = z[0]->a + z[1]->d.c[0]; o[n++] = cc[0]; o[n++] = cc[1]; o[n++] = (*pa)[2]; a[0] = 1; a[1] = 2; a[2] = 3; o[n++] = *e + *g * 10 + *h * 100 + *i * 1000; o[n++] = str[0]; o[n++] = table.b * 1000 + table.x * 100 + table.y * 10 + table.s; }
