// Which handler takes which exception: bit n of a number tells whether the handler takes the exception n.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0,--exceptions -x vuz++ -O$l" %s i32[45]:0; done | FileCheck %s
// RUN: %run -k test -o "-w -DNULLPTR -Wf,--opencl=0,--exceptions,--c++11 -x vuz++" %s i32[45]:0 | FileCheck %s --check-prefix=NULLPTR
// CHECK-COUNT-2: i32[]:1,1,2,0,4,8,16,48,16,64,128,320,448,512,512,512,1024,2048,2048,4096,4096,0,8192,8192,8192,16384,32768,0,65536,4259840,65536,131072,134348800,8519680,131072,581577424,1806314480,1873423344,0,0,16777216,4194304,8388608,536870912,1610612736
// NULLPTR: i32[]:1,1,2,0,4,8,268435472,268435504,268435472,268435520,268435584,268435776,268435904,268435968,268435968,268435968,268436480,268437504,268437504,268439552,268439552,268435456,268443648,268443648,268443648,268451840,268468224,268435456,65536,4259840,65536,268566528,402784256,276955136,268566528,850012880,2074749936,2141858800,268435456,268435456,285212672,4194304,276824064,805306368,1879048192
struct A { int a; int f() { return 0; } int g() const { return 0; } };
struct B { int b; };
struct D : A { int d; };
struct E : D, B {};
struct Left : A {}; struct Right : A {};
struct Twice : Left, Right {};
struct Hidden : private A { friend void throwing(int); };
struct V1 : virtual B {}; struct V2 : virtual B {};
struct Once : V1, V2 {};
enum Colour { red };
typedef int F(int);
static int function(int i) { return i; }

static int number, *pointer = &number, **second = &pointer, ***third = &second;
static const int *constant = &number, **toConstant = &constant;
static int *const fixed = &number, *const *toFixed = &fixed;
static F *toFunction = function, **toPointer = &toFunction;
static int A::*member = &A::a, A::**toMember = &member;
static int (A::*method)() = &A::f, (A::*constMethod)() const = &A::g;
static int row[2]; static const int fixedRow[2] = {};
static E e; static Twice twice; static Hidden hidden;

void throwing(int n) {
  switch (n) {
    case 0: throw 1;
    case 1: throw 1u;
    case 2: throw 'a';
    case 3: throw red;
    case 4: throw pointer;
    case 5: throw constant;
    case 6: throw second;
    case 7: throw toConstant;
    case 8: throw toFixed;
    case 9: throw third;
    case 10: throw function;
    case 11: throw toPointer;
    case 12: throw member;
    case 13: throw toMember;
    case 14: throw method;
    case 15: throw constMethod;
    case 16: throw e;
    case 17: throw &e;
    case 18: throw twice;
    case 19: throw &twice;
    case 20: throw hidden;
    case 21: throw &hidden;
    case 22: throw Once();
    case 23: { Once once; throw &once; }
    case 24: throw "text";
    case 25: throw (void *)0;
    case 26: throw (const volatile void *)0;
    case 27: throw (const A *)0;
#ifdef NULLPTR
    case 28: throw nullptr;
#endif
    case 29: throw &row;
    case 30: throw &fixedRow;
  }
}

template <class H> int taken() {
  int all = 0;
  for (int n = 0; n < 31; ++n)
    try { throwing(n); } catch (H) { all |= 1 << n; } catch (...) {}
  return all;
}
template <class H> void each(int *&out) {
  const int all = taken<H>();
  *out++ = all == taken<const H &>() && all == taken<H &>() ? all : -1;
}

extern "C" void test(int *out) {
  each<int>(out); each<const int>(out); each<unsigned>(out); each<signed char>(out); each<char>(out); each<Colour>(out);
  each<int *>(out); each<const int *>(out); each<volatile int *>(out); each<int **>(out); each<const int **>(out);
  each<int *const *>(out); each<const int *const *>(out); each<int ***>(out); each<int *const *const *>(out);
  each<const int *const *const *>(out); each<F *>(out); each<F **>(out); each<F *const *>(out);
  each<int A::*>(out); each<const int A::*>(out); each<int D::*>(out); each<int A::**>(out); each<int A::*const *>(out);
  each<const int A::*const *>(out); each<int (A::*)()>(out); each<int (A::*)() const>(out); each<int (D::*)()>(out);
  each<A>(out); each<B>(out); each<D>(out); each<A *>(out); each<const A *>(out); each<B *>(out); each<const D *>(out);
  each<void *>(out); each<const void *>(out); each<const volatile void *>(out); each<void **>(out); each<char *>(out);
  each<const char *>(out); each<V1>(out); each<V2 *>(out);
  each<int (*)[2]>(out); each<const int (*)[2]>(out);
}

// Bases lie as far behind the start of an object as they have to.
// RUN: %run -k catch_far -o "-w -Wf,--opencl=0,--exceptions -x vuz++" %s i32[2]:0 | FileCheck %s --check-prefix=FAR
// FAR: i32[]:7,8
struct Room { char bytes[40000]; }; struct Last { int value; };
struct Far : Room, Last { }; struct FarAndVirtual : virtual Room, virtual Last { };
extern "C" void catch_far(int *out) {
  static Far far; static FarAndVirtual other;
  far.value = 7; other.value = 8;
  try { throw &far; } catch (Last *l) { out[0] = l->value; }
  try { throw &other; } catch (Last *l) { out[1] = l->value; }
}
