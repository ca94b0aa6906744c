// Default arguments that a function's type brings along, also where an attribute makes the type one of its own; and of
// functions that return functions. Those that are read behind their declaration see the parameters in front of them.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0 -Wf,--c++11" %s i32[10]:0 | FileCheck %s
// CHECK: i32[]:4,14,14,4,25,2,2,1,12,7
int by(int *a, int b = 3) { return *a + b; }
typedef __typeof__(by) By;
By more __attribute__((nonnull));
int more(int *a, int b) { return *a + b + 10; }
int next(int x) { return x + 1; }
int (*made(int x = 4, int = 1))(int) { return x == 4 ? next : 0; }
int twice(int x = 1, int (*f(int))(int) = 0, int y = 24) { return x + y; }
char x[100], y[100];
template <class T> int size(T x, int bytes = sizeof(x)) { return bytes; }
template <class T> struct Sizes {
  int of_own(T x, int bytes = sizeof x) { return bytes; }
  template <class U> int of_both(U x, T y, int bytes = sizeof x * 10 + sizeof y) { return bytes; }
};
struct Size { int get(char x, int bytes = sizeof x) { return bytes; } };
struct Kept { int x; ~Kept() { x = 0; } };
Kept kept(int x) { Kept k = {x}; return k; }
extern "C" void test(int *o) {
  int one = 1;
  By *pointer __attribute__((warn_unused_result)) = by, &reference = more;
  o[0] = pointer(&one);
  o[1] = more(&one);
  o[2] = reference(&one);
  o[3] = made()(3);
  o[4] = twice();
  o[5] = size((short)1);
  o[6] = Sizes<short>().of_own(1);
  o[7] = Size().get('a');
  o[8] = Sizes<short>().of_both('a', 1);
  struct Local { int get(const Kept &k = kept(7)) { return k.x; } };
  o[9] = Local().get();
}
