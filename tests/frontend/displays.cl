// What traces show of declarations, lifetimes, lowering and the source, and which records the statistics count.
// RUN: %fe --opencl=0 --march=x86-64 --c++ --no_warnings --db_ocl=-ref_to_ref,-vtbl,-dump_control_flow \
// RUN:   --db_ocl=-dump_lifetimes,-coalesce_and_lookup_qualified_name,-dump_decl_pos_info \
// RUN:   --db_ocl=-source_file_for_seq_info,-space_used %s >%t 2>&1
// RUN: FileCheck %s <%t
// RUN: %fe --opencl=0 --march=x86-64 --c++ --no_warnings --db_ocl=4 %s 2>&1 | FileCheck --check-prefix=LEVEL %s
// RUN: echo 'struct S { S(const S &); }; void f(S s) { auto l = [s] {}; auto m = l; }' > %t
// RUN: %fe --opencl=0 --c++ --c++11 --no_warnings --db_ocl=5 %t 2>&1 | FileCheck --check-prefix=CLOSURE %s
// CLOSURE: function {{ *}}prev={{ *[0-9]+}} <unnamed>
// CHECK: OL-0000..Binding: global_static [file scope 0]
// CHECK: Ref-to-ref resulted in (at line [[#@LINE+40]]): "int &"
// CHECK: coalesce_and_lookup_qualified_name: name = member "N::A::n"
// CHECK: decl-pos info for static data member def
// CHECK: decl-pos info for member function def
// CHECK: CF-0002        case label (#4, line [[#@LINE+39]]), parent #3
// CHECK: Object lifetime for function scope {{[0-9]+}} (use):
// CHECK-NEXT: block [function scope {{[0-9]+}} (use)]
// CHECK-NEXT:   variable: "a", ctor: A, dtor: ~A
// CHECK:        expr_temporary [expr-node (operator +)]
// CHECK: Lowering IL in memory region
// CHECK: Defining virtual function table for "L", as its base
// CHECK-NEXT: "N::A"
// CHECK-NEXT: ctor_bcp: "L" in "M"
// CHECK: End of source, physical_line=FALSE
// CHECK-NEXT: file={{.*}}displays.cl, line={{[0-9]+}}, end-of-source=1
// CHECK: scope stack {{ *[1-9]}}
// CHECK: routine fixups {{ *[1-9]}}
// CHECK: control flow descrs {{ *[1-9]}}
// CHECK: candidate function {{ *[1-9]}}
// CHECK: construction vtbls {{ *[1-9]}}
// LEVEL:      {{^ *}}object_lifetime_stack:
// LEVEL:      {{^ *}}block [function scope {{[0-9]+}} (use)]
// LEVEL-NEXT: {{^ *}}global_static [file scope 0]
// LEVEL:      {{^ *}}pending destructions:
// LEVEL-NEXT: {{^ *}}--for lifetime associated with {{.*}}:
// LEVEL-NEXT: {{^ *}}variable: "a", ctor: A, dtor: ~A
// LEVEL:      {{^ *}}do_scope_class_member_promotion on file scope 0
// LEVEL:      {{^ *}}Promoting the members out of class/struct/union scope {{[0-9]+}} (A)
// LEVEL:      {{^ *}}Promoting variable out of scope class/struct/union scope {{[0-9]+}} (A): n, type = int
// LEVEL:      {{^ *}}Promoting type out of class: enum E
// LEVEL-NEXT: {{^ *}}promotion_scope = file scope 0; *insert_pointer = {{.}}
// LEVEL-NEXT: {{^ *}}Enum constants promoted too
// LEVEL:      {{^ *}}Promoting local entities out of function scope {{[0-9]+}} (use)
// LEVEL-NEXT: {{^ *}}Promoting local type out of routine use: struct Local
// LEVEL-NEXT: {{^ *}}Promoting local variable out of routine use: local, type = struct Local
// LEVEL:      {{^ *}}Beginning inlining of call to twice:
// LEVEL-NEXT: {{^ *}}Parameter remappings established:
// LEVEL-NEXT: {{^ *}}i --> <unnamed>
// LEVEL:      {{^ *}}End of inlining of call to twice
namespace N {
  struct A { typedef int &R; R &r; A(int); ~A(); virtual int f(); static int n; int g(int); enum E { e }; };
}
int N::A::n = 3;
int N::A::g(int i) { switch (i) { case 1: return n; } return 5; }
struct L : virtual N::A { L(); int f() { return 1; } };
struct M : L { M(); };
M::M() : N::A(1) { }
L::L() : N::A(2) { }
inline int twice(int i) { return i + i; }
int use(int i) {
  static struct Local { int i; } local;
  N::A a(1);
  return a.g(twice(i + 1)) + N::A(i).g(3);
}
