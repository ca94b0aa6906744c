// RUN: %ir -g --march=gpu-64 %s | FileCheck %s
// RUN: %ir --march=gpu-64 %s | FileCheck --check-prefix=PLAIN %s
// PLAIN-NOT: !dbg
// PLAIN-NOT: llvm.dbg

// CHECK: define {{.*}} @__OpenCL_k_kernel({{.*}} !dbg ![[K:[0-9]+]]
// CHECK: call void @llvm.dbg.declare(metadata i32 addrspace(1)** %p.addr, metadata ![[P:[0-9]+]], {{.*}} !dbg
// CHECK: call void @llvm.dbg.declare(metadata <4 x i32>* %v, metadata ![[V:[0-9]+]]
// CHECK: !{i32 2, !"Debug Info Version", i32 3}
// CHECK: !DICompileUnit(language: DW_LANG_C89, file: !{{[0-9]+}}, producer: "vuz"
// CHECK-DAG: ![[K]] = distinct !DISubprogram(name: "__OpenCL_k_kernel", {{.*}} line: [[# @LINE + 13]]
// CHECK-DAG: ![[P]] = !DILocalVariable(name: "p", arg: 1, {{.*}} type: ![[POINTER:[0-9]+]]
// CHECK-DAG: ![[POINTER]] = !DIDerivedType(tag: DW_TAG_pointer_type, {{.*}} size: 64
// CHECK-DAG: ![[V]] = !DILocalVariable(name: "v", {{.*}} line: [[# @LINE + 12]], type: ![[TYPEDEF:[0-9]+]]
// CHECK-DAG: ![[TYPEDEF]] = !DIDerivedType(tag: DW_TAG_typedef, name: "int4", {{.*}} baseType: ![[VECTOR:[0-9]+]]
// CHECK-DAG: ![[VECTOR]] = !DICompositeType(tag: DW_TAG_structure_type, {{.*}} size: 128
// CHECK-DAG: !DIDerivedType(tag: DW_TAG_member, name: "s3", {{.*}} size: 32, {{.*}} offset: 96
// CHECK-DAG: ![[LIST:[0-9]+]] = {{.*}}!DICompositeType(tag: DW_TAG_structure_type, name: "List", {{.*}} elements:
// CHECK-DAG: !DIDerivedType(tag: DW_TAG_pointer_type, baseType: ![[LIST]], size: 64
// RUN: %ir -g --march=gpu-64 %s | FileCheck %s --check-prefix=NUMBER
// NUMBER: !DILocalVariable(name: "z", {{.*}} type: ![[COMPLEX:[0-9]+]]
// NUMBER: ![[COMPLEX]] = !DIBasicType(name: "_Complex float", size: 64, encoding: DW_ATE_complex_float)
struct List { struct List* next; int data[2][3]; };
kernel void k(global int* p) {
  struct List list = {0, {{1, 2, 3}, {4}}};
  int4 v = p[0];
  _Complex float z = p[1];
  p[1] = __real__ z;
  { int inner = list.data[0][2] + list.data[1][0]; p[0] = v.x + inner + 4; }
}
int first(struct Pointed { int x; } *known, struct Unknown *unknown) { return known && unknown; }
// RUN: %ir -g --march=gpu-64 %s | FileCheck %s --check-prefix=POINTERS
// POINTERS-DAG: name: "Pointed", {{.*}} size: 32, align: 32, elements:
// POINTERS-DAG: name: "Unknown", {{.*}} flags: DIFlagFwdDecl)
// A literal that is an object has no name.
// RUN: %ir -g -DLITERAL %s | grep 'DIGlobalVariable(name: "literal"'
#ifdef LITERAL
static int *literal = (int[]){1, 2};
int second() { return literal[1]; }
#endif

// Lines of a file that is included in a block are that file's.
// RUN: %ir -g -DINCLUDES %s | FileCheck %s --check-prefix=INCLUDED
// INCLUDED: define {{.*}} @third(
// INCLUDED: add nsw i32 {{.*}} !dbg ![[LINE:[0-9]+]]
// INCLUDED: ![[LINE]] = !DILocation(line: 7, {{.*}} scope: ![[BLOCK:[0-9]+]]
// INCLUDED-NEXT: ![[BLOCK]] = !DILexicalBlockFile({{.*}} file: ![[FILE:[0-9]+]]
// INCLUDED-NEXT: ![[FILE]] = !DIFile(filename: "body.inc"
#ifdef INCLUDES
int third(int x) {
# 7 "body.inc"
  return x + 1;
}
#endif

// A conversion that nobody wrote stands where its operand does.
// RUN: %ir -g -DCONVERTED %s | FileCheck %s --check-prefix=CONVERTED
// CONVERTED: sext i8 {{.*}} !dbg ![[LINE:[0-9]+]]
// CONVERTED: ![[LINE]] = !DILocation(line: [[# @LINE + 4]], column: 11
#ifdef CONVERTED
int fourth(char c) {
  int n = 3;
  switch (c) { case 1: n = 4; }
  return n;
}
#endif

// The arms of a conditional stand where its condition does.
// RUN: %ir -g -DCONDITIONAL %s | FileCheck %s --check-prefix=CONDITIONAL
// CONDITIONAL: sdiv i32 {{.*}} !dbg ![[LINE:[0-9]+]]
// CONDITIONAL: ![[LINE]] = !DILocation(line: [[# @LINE + 4]], column: 11
#ifdef CONDITIONAL
int fifth(int x) {
  return x +
         (x > 3 ? x / 3 : x);
}
#endif
