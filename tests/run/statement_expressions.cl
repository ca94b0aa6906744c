// Statement expressions: whose value is what, and what becomes of those that nobody evaluates.
// RUN: for t in host gpus; do %run -t $t -o -w %s i32[21]:0 i32:5; done | FileCheck %s
// CHECK-COUNT-2: i32[]:2,6,5,5,7,9,45,0,5,6,5,30,6,5,9,10,55,7,7,7,0
#define MAX(a, b) ({ __typeof__(a) x = (a); __typeof__(b) y = (b); x > y ? x : y; })
#define MIN(a, b) ({ __typeof__(a) x_ = (a); __typeof__(b) y_ = (b); x_ < y_ ? x_ : y_; })
struct P { int a, b; };
kernel void k(global int *o, int a) {
  int n = 0;
  o[n++] = MIN(3, MIN(5, 2));
  o[n++] = MAX(MAX(a, 3), MAX(a + 1, 4));
  o[n++] = ({ MAX(a, 3);; });
  o[n++] = ({ struct P p = { a, 2 }; p; }).a;
  o[n++] = ({ struct P { char c[7]; } p; sizeof p; });
  o[n++] = sizeof(({ struct Q { char c[9]; } q; q; }));
  __typeof__(({ struct R { int x, y; } r; r; })) r = { 4, 5 };
  o[n++] = r.x * 10 + r.y;
  o[n++] = 0 && ({ int t = a; t; });
  o[n++] = 1 ? a : ({ int t = a; t + 4; });
  o[n++] = 0 ? ({ int t = a; goto x; x: t; }) : a + 1;
  o[n++] = __builtin_choose_expr(1, a, ({ int t = a; t; }));
  o[n++] = ({ int s = 0; for (int i = 0; i < 4; ++i) s += ({ int q = i * a; q; }); s; });
  o[n++] = ({ l: a + 1; });
  o[n++] = (int[]){ ({ int z = a; z; }), 2 }[0];
  o[n++] = ({ (struct P){ a, 9 }; }).b;
  o[n++] = ({ if (a) { ; } a * 2; ; ; });
  ({ int unused = a; unused; });
  { ({ MAX(a, 1); }); }
  switch (({ int k = a; k; })) { case 5: o[n++] = 55; }
  while (({ int k = n < 20; k; })) o[n++] = 7;
  o[n++] = __builtin_constant_p(({ int k = 1; k; }));
}
