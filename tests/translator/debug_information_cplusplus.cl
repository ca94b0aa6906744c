// Debuggers know a program in C++ as its source has it: namespaces, classes with all that belongs to them, references.
// RUN: %ir -g --opencl=0 --march=x86-64 --c++ %s >%t.ll; FileCheck %s <%t.ll
// RUN: llc-14 -O0 -filetype=obj %t.ll -o %t.o; llvm-dwarfdump-14 --verify %t.o | tail -n 1 | FileCheck %s --check-prefix SOUND
// SOUND: No errors.
// RUN: cp %s %t.cl; %binaries compile %host Generic "-O0 -Wf,-g -x vuz++ -Wf,--opencl=0" %t.cl; objcopy -O binary \
// RUN:   -j .text %t.cl.elf %t.o; llvm-dwarfdump-14 --name=area --show-parents %t.o | FileCheck %s --check-prefix OBJECT
// OBJECT: DW_TAG_namespace
// OBJECT-NEXT: DW_AT_name ("N")
// OBJECT: DW_TAG_class_type
// OBJECT-NEXT: DW_AT_name ("Shape")
// OBJECT-NOT: NULL
// OBJECT: DW_TAG_subprogram
// OBJECT: DW_AT_name ("area")
// RUN: grep '^!' %t.ll | FileCheck %s --check-prefix NAMES --implicit-check-not='"__'
// NAMES: DICompileUnit
// CHECK-DAG: ![[N:[0-9]+]] = !DINamespace(name: "N", scope: null)
// CHECK-DAG: ![[HIDDEN:[0-9]+]] = !DINamespace(scope: ![[N]])
// CHECK-DAG: !DIGlobalVariable(name: "own", scope: ![[HIDDEN]]
// CHECK-DAG: ![[BASE:[0-9]+]] = !DICompositeType(tag: DW_TAG_structure_type, name: "Base", scope: ![[N]]
// CHECK-DAG: ![[SHAPE:[0-9]+]] = !DICompositeType(tag: DW_TAG_class_type, name: "Shape", scope: ![[N]]
// CHECK-DAG: !DIDerivedType(tag: DW_TAG_inheritance, scope: ![[SHAPE]], baseType: ![[BASE]], flags: DIFlagPublic
// CHECK-DAG: !DIDerivedType(tag: DW_TAG_friend, scope: ![[SHAPE]], baseType: ![[BASE]]
// CHECK-DAG: ![[COUNT:[0-9]+]] = !DIDerivedType(tag: DW_TAG_member, name: "count", scope: ![[SHAPE]], {{.*}}DIFlagStaticMember
// CHECK-DAG: !DIGlobalVariable(name: "count", {{.*}}declaration: ![[COUNT]]
// CHECK-DAG: ![[AREA:[0-9]+]] = distinct !DISubprogram(name: "area", scope: ![[SHAPE]]
// CHECK-DAG: !DIGlobalVariable(name: "calls", scope: ![[AREA]]
// CHECK-DAG: !DILocalVariable(name: "this", arg: 1, scope: ![[AREA]], {{.*}}flags: DIFlagArtificial | DIFlagObjectPointer
// CHECK-DAG: !DILocalVariable(name: "by", arg: 2, scope: ![[AREA]], {{.*}}type: ![[REFERENCE:[0-9]+]]
// CHECK-DAG: ![[REFERENCE]] = !DIDerivedType(tag: DW_TAG_reference_type
// CHECK-DAG: !DICompositeType(tag: DW_TAG_structure_type, name: "Around<outer>"
// CHECK-DAG: !DICompositeType(tag: DW_TAG_structure_type, name: "Box<int,3>", scope: ![[N]], {{.*}}templateParams: ![[ARGS:[0-9]+]]
// CHECK-DAG: ![[ARGS]] = !{![[T:[0-9]+]], ![[SIZE:[0-9]+]]}
// CHECK-DAG: ![[T]] = !DITemplateTypeParameter(name: "T", type: ![[INT:[0-9]+]])
// CHECK-DAG: ![[SIZE]] = !DITemplateValueParameter(name: "size", type: ![[INT]], value: i32 3)
// CHECK-DAG: !DICompositeType(tag: DW_TAG_enumeration_type, name: "Colour", scope: ![[N]]

// An object that is passed by its address is an object.
// CHECK-DAG: metadata !DIExpression(DW_OP_deref)
// CHECK-DAG: !DILocalVariable(name: "copied", arg: 1, {{.*}}type: ![[SHAPE]])
namespace N {
namespace { int own; }
enum Colour { red, green };
struct Base { int b; };
class Shape : public Base {
  int size;
  friend struct Base;
 public:
  static int count;
  Shape(int n) : size(n) {}
  ~Shape() { ++count; }
  int area(const int &by) const { static int calls; return by * size + ++calls; }
};
int Shape::count;
template <class T, int size> struct Box { T value[size]; };
}
int f(N::Shape copied, int x) { N::Box<int, 3> b = {{x}}; N::Colour c = N::green; return copied.area(b.value[0]) + c + N::own; }

// What a loop does behind its body has its own line, also where the condition's object ends behind it.
#ifndef __GPU__
struct Left { int n; Left(int n) : n(n) {} ~Left() { n = 0; } operator bool() const { return n; } };
void count_down(int n, int *sum) {
  for (; Left left = n;
       // CHECK-DAG: !DILocation(line: [[@LINE+1]],
       *sum += left.n)
    --n;
}
#endif

// A base with virtual bases of its own is shorter than its objects elsewhere. It's a base all the same.
// RUN: %ir -g --opencl=0 --march=x86-64 --c++ -DSHARED %s | FileCheck %s --check-prefix SHARED
// SHARED-DAG: ![[SHARING:[0-9]+]] = !DICompositeType(tag: DW_TAG_structure_type, name: "Sharing"
// SHARED-DAG: !DIDerivedType(tag: DW_TAG_inheritance, scope: !{{[0-9]+}}, baseType: ![[SHARING]], offset: 64
// A pointer in the object leads to the virtual base.
// RUN: %binaries objects "-g -fforce-jit -w -x vuz++ -Wf,--opencl=0 -DSHARED" %s %t.o; llvm-dwarfdump-14 %t.o | \
// RUN:   FileCheck %s --check-prefix PLACE
// RUN: cp %s %t.cl; %binaries compile zoril Deverel "-g -w -x vuz++ -Wf,--opencl=0 -DSHARED" %t.cl; \
// RUN:   llvm-dwarfdump-14 %t.cl.elf | FileCheck %s --check-prefix PLACE
// PLACE: DW_AT_data_member_location (DW_OP_plus_uconst 0x{{[48]}}, DW_OP_deref, DW_OP_nop
#ifdef SHARED
struct Root { int r; };
struct Sharing : virtual Root { int s; };
int shared(Sharing *s) { return s->r; }
#ifndef __GPU__
struct Derived : N::Shape, Sharing { Derived() : N::Shape(1) {} };
int shared() { Derived d; return d.s + d.r; }
#endif
#endif

// RUN: %ir -g --opencl=0 --march=x86-64 --c++11 -DSCOPED %s | FileCheck %s --check-prefix SCOPED
// SCOPED: !DIEnumerator(name: "high", value: 3
#ifdef SCOPED
enum class Level { low = 2, high };
Level level = Level::high;
#endif
int outer; template <int &> struct Around { int i; }; Around<outer> around;

// Each part of an object is made at its line, whatever was read before.
// RUN: %ir -g --opencl=0 --march=x86-64 --c++ -DPARTS %s | FileCheck %s --check-prefix PARTS
// PARTS: define {{.*}} @__ct__5Parts
// PARTS: store i32 5, {{.*}} !dbg ![[FIRST:[0-9]+]]
// PARTS: store i32 6, {{.*}} !dbg ![[SECOND:[0-9]+]]
// PARTS: ![[FIRST]] = !DILocation(line: [[# @LINE + 6]],
// PARTS: ![[SECOND]] = !DILocation(line: [[# @LINE + 6]],
#ifdef PARTS
struct Parts {
  int a, b;
  Parts()
      : a(5),
        b(6) {}
};
Parts parts() { return Parts(); }
#endif

// What is returned is made in the caller's place, and what a condition declares lives in no block. Both are variables. What
// exceptions need to know of a function is noted where that begins.
// RUN: %ir -g --opencl=0 --march=x86-64 --c++ --exceptions -DPLACES %s | FileCheck %s --check-prefix PLACES
// PLACES: define {{.*}} @reduced
// PLACES: metadata {{.*}}** %unnamedParam.addr, metadata ![[MADE:[0-9]+]], metadata !DIExpression(DW_OP_deref)
// PLACES: load {{.*}} @__curr_eh_stack_entry, {{.*}} !dbg ![[START:[0-9]+]]
// PLACES: metadata i32* %left, metadata ![[LEFT:[0-9]+]]
// PLACES-DAG: ![[START]] = !DILocation(line: [[# @LINE + 4]],
// PLACES-DAG: ![[MADE]] = !DILocalVariable(name: "made", {{.*}} line: [[# @LINE + 4]],
// PLACES-DAG: ![[LEFT]] = !DILocalVariable(name: "left", {{.*}} line: [[# @LINE + 4]],
#ifdef PLACES
N::Shape reduced(int n) {
  N::Shape made(n);
  while (int left = n--) N::Shape::count -= left;
  return made;
}
#endif

// Where optimisers keep an object's address in a register, the object still has a place.
// RUN: cp %s %t.cl; %binaries compile zoril64 Deverel "-g -w -O0 -x vuz++ -Wf,--opencl=0 -DIN_REGISTER" %t.cl; \
// RUN:   llvm-dwarfdump-14 --name=row %t.cl.elf | FileCheck %s --check-prefix REGISTER
// REGISTER: DW_OP_breg{{[x0-9 ]+}} +0{{[)]?$}}
#ifdef IN_REGISTER
struct Row {
  int at[6];
  Row(int n) { for (int i = 0; i < 6; ++i) at[i] = n; }
  Row(const Row &other) { at[0] = other.at[0]; }
};
Row rowOf(int n) { Row row(n); row.at[2] = row.at[1]; return row; }
#endif
