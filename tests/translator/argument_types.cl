// Hosts are told the types of arguments as the source calls them.
// RUN: %ir --c++ %s | FileCheck %s
// CHECK: "struct Point*\00"
// CHECK: "struct Box<N::Point,uint,3>*\00"
// CHECK: "enum Colour\00"
namespace N {
struct Point { int x; };
template <class T, class U, int n> struct Box { T value[n]; };
enum Colour { red };
}
kernel void k(global N::Point *p, global N::Box<N::Point, unsigned, 3> *b, N::Colour c) { p->x = b->value[1].x + c; }
