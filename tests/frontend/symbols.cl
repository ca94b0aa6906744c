// Symbols in traces, and the memory that they take.
// RUN: cd $(dirname %s); %fe --db_ocl=4 symbols.cl 2>&1 | grep -A1 '^symbol created: <class' | FileCheck %s
// RUN: %fe --set_flag=space_used %s 2>&1 | FileCheck --check-prefix=SPACE %s
// RUN: %fe --db_ocl=-dump_decl_pos_info %s 2>&1 | FileCheck --check-prefix=POSITIONS %s
int f(int x) {
  { struct S { int a; } s = {x}; if (s.a) return 2; }
  { struct S { char b; } s = {1}; return s.b; }
}
// CHECK: symbol created: <class or struct> "S" ({{[0-9]+}}/12)
// CHECK: local number 1
// CHECK: symbol created: <class or struct> "S" ({{[0-9]+}}/12)
// CHECK: local number 2
// SPACE:      Symbol table use:
// SPACE-NEXT: Table   Number     Each    Total
// SPACE-NEXT: symbol {{ *[1-9][0-9]* +[0-9]+ +[0-9]+}}
// SPACE:      Total
// SPACE:      Number of searches
// SPACE:      PCH events 1
// SPACE:      Macro table use:
// SPACE:      macro def {{ *[1-9][0-9]* +[0-9]+ +[0-9]+}}
// SPACE:      Memory management table use:
// SPACE-NEXT: Table   Number     Each    Total
// SPACE-NEXT: text buffers
// SPACE-NEXT: Total
// SPACE:      Total of above
// SPACE:      Mapped from PCH {{ *}}0 (included in previous line)
// POSITIONS: S <class or struct>, decl_position: [[#@LINE-20]]/12
// RUN: cd $(dirname %s); %fe --opencl=0 --c++ -DPLACES --db_ocl=-dump_decl_pos_info symbols.cl 2>&1 | \
// RUN:   FileCheck --check-prefix=PLACES %s
#ifdef PLACES
struct B {}; struct D : public B {}; enum E { e = 1 + 2 };
struct S { static const int a = 3; static int b; }; int S::b = 4;
int v = 5, w(6), x; int g() { if (int y = 7) return y; }
template <class T> struct A {}; A<B> a, b; A<E> c; A<D> *d; void h(int); void h(char);
// PLACES:      a <static data member>, decl_position: [[#@LINE-3]]/29
// PLACES:      initializer range: [[#@LINE-4]]/31  -- [[#@LINE-4]]/33
// PLACES:      identifier range: [[#@LINE-5]]/57  -- [[#@LINE-5]]/60
// PLACES-NEXT: initializer range: [[#@LINE-6]]/62  -- [[#@LINE-6]]/64
// PLACES:      initializer range: [[#@LINE-6]]/41  -- [[#@LINE-6]]/43
// PLACES:      D <class or struct>, decl_position: [[#L:@LINE-9]]/21
// PLACES-NEXT: specifiers range: [[#L]]/14  -- [[#L]]/35
// PLACES-NEXT: identifier range: [[#L]]/21  -- [[#L]]/21
// PLACES-NEXT: "B", decl_position: [[#L]]/25
// PLACES-NEXT: specifier range: [[#L]]/25  -- [[#L]]/32
// PLACES:      enum value range: [[#L]]/51  -- [[#L]]/55
// PLACES:      initializer range: [[#L+2]]/7   -- [[#L+2]]/9
// PLACES:      initializer range: [[#L+2]]/13  -- [[#L+2]]/15
// PLACES-NEXT: x <variable>
// PLACES-NEXT: specifiers range
// PLACES-NEXT: declarator range
// PLACES-NEXT: identifier range
// PLACES-NEXT: g <routine>
// PLACES-COUNT-2: A <class or struct>, decl_position: [[#L+3]]/27
// PLACES-NOT:  A <class
// PLACES-COUNT-2: h <routine>, decl_position: [[#L+3]]
#endif
