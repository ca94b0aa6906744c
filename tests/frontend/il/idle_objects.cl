// Constructors and destructors that do nothing aren't called, and exceptions don't have to know of such objects. What
// their arguments do is done.
// RUN: %fe --opencl=0 --c++ --exceptions --no_warnings --il %s | FileCheck %s
// RUN: %fe --opencl=0 --c++ --exceptions --no_warnings --il --db_ocl=-remove_ctors_dtors %s 2>&1 | FileCheck %s --check-prefix=TRACE
// RUN: %fe --opencl=0 --c++ --exceptions --no_warnings --il %s | FileCheck %s --check-prefix=PARTS
// TRACE-DAG: __dt__5NotedFv has an effect.
// TRACE-DAG: __dt__6HolderFv has no effect.
// TRACE-DAG: Removing construction for: variable: "i", ctor: Idle, dtor: ~Idle
// TRACE-DAG: Removing delete destruction for: <none>; dtor: ~Holder
// RUN: %fe --opencl=0 --c++ --exceptions --no_warnings --il --db_ocl=-remove_ctors_dtors %s 2>&1 | FileCheck %s --check-prefix=ENDS
// ENDS:      {{^}}Before: lifetime = block [function scope {{[0-9]+}} (idle)]
// ENDS-NEXT:   variable: "all"
// ENDS:      After: lifetime = block [function scope {{[0-9]+}} (idle)]
// ENDS-NEXT: {{^[^ ]}}
struct Idle { int n; Idle() {} Idle(int) {} ~Idle() { ; } };
int f();
struct Holder { Idle i; int k; ~Holder() {} };
struct Noted : Holder { ~Noted() { f(); } };
struct Table { Table() {} virtual ~Table() {} };

// CHECK-LABEL: function idle__
// CHECK-NOT: __eh_curr_region
// CHECK-NOT: __ct__
// CHECK-NOT: __dt__
// CHECK: return
void idle() { Idle i; Holder h, all[4]; f(); }

// CHECK-LABEL: function deleted__
// CHECK-NOT: __dt__
// CHECK: __dl__
// CHECK-NOT: __dt__
// CHECK: return
void deleted(Holder *h) { delete h; }

// CHECK-LABEL: function called__
// CHECK: f__Fv()
// CHECK: return
void called() { Idle i(f()); }

// CHECK-LABEL: function noted__
// CHECK: __eh_curr_region = ((ushort)0)
// CHECK: ((void)f__Fv())
// CHECK: return
void noted() { Noted n; f(); }

// CHECK-LABEL: function table__
// CHECK: __vtbl__5Table
// CHECK: return
void table() { Table t; f(); }

// CHECK-LABEL: function copied__
// CHECK-NOT: __eh_curr_region
// CHECK: f__Fv()
// CHECK: return
void copied() { Idle i = Idle(); f(); }

// Nor of an object's last part, if its own beginning and end are all that the whole does.
// PARTS-LABEL: function __ct__3OneFv
// PARTS-NOT: __eh_curr_region
// PARTS-LABEL: function __dt__3OneFv
// PARTS-NOT: __eh_curr_region
// PARTS-LABEL: function __dt__3TwoFv
// PARTS: __eh_curr_region = ((ushort)0)
// PARTS-NOT: __eh_curr_region = ((ushort)1)
// PARTS: return
struct One { Noted n; One(); ~One() {} };
One::One() : n(*(Noted *)0) {}
struct Two { Noted n, m; ~Two() {} };
void parts() { One o; Two t; }
