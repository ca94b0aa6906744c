// What only C++ has, as trees.
// RUN: %fe --opencl=0 --c++ --no_warnings --il-read-tree %s | FileCheck %s
// RUN: %fe --opencl=0 --c++ --no_warnings --db_ocl=-hash_stats %s 2>&1 | FileCheck --check-prefix=HASH %s
struct A { int v; A(int x = 0) : v(x) {} ~A() { v = 0; } };

// CHECK: function member: int (int A::*, A *)
// CHECK: condition: condition scope
// CHECK-NEXT: variable: "n", expression:
// CHECK-NEXT: operator: ->*, result type: int
// CHECK: then expr
// CHECK-NEXT: throw: type = A, dynamic_init =
// CHECK-NEXT: ctor: A, dtor: ~A
// CHECK-NEXT: ctor args =
// CHECK-NEXT: variable: name = n, node type: int
int member(int A::*m, A *a) {
  if (int n = a->*m) throw A(n);
  return 0;
}

// CHECK: function handlers: int ()
// CHECK: try-block
// CHECK: delete: routine = operator delete, type = A
// CHECK: new: routine = operator new, type = A
// CHECK: ctor: A{{ *$}}
// CHECK: ctor: A, EH-dtor: ~A
// CHECK: catch:
// CHECK-NEXT: variable e: A &
// CHECK: catch (...):
// CHECK: rethrow
int handlers() {
  try {
    delete new A(5);
    delete[] new A[2];
  } catch (A &e) {
    return e.v;
  } catch (...) {
    throw;
  }
  return 0;
}

// HASH: Hash statistics for: halves
// HASH-NEXT: Total entries=128, buckets=
// HASH-NEXT: 0:
// HASH-NEXT: 1:
template <int first, int n> struct halves { halves<first, n / 2> a; halves<first + n / 2, n / 2> b; };
template <int first> struct halves<first, 1> {};
halves<0, 64> all;
