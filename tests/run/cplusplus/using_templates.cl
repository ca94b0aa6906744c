// A using-declaration brings all templates of the name, not one.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0 -Wf,--c++11" %s i32[7]:0 | FileCheck %s
// CHECK: i32[]:3,4,3,1,2,1,1
struct A { int a; };
template <class T> struct Base {
  template <class... U> int pass(U... x) { return 1; }
  template <class R, class U> int pass(R U::*x) { return 2; }
  template <class U> int one(U) { return 3; }
  template <class U> int one(U *) { return 4; }
};
template <class T> struct B : Base<T> { using Base<T>::pass; using Base<T>::one; int up() { return this->pass(3); } };
struct C : Base<int> { using Base<int>::pass; using Base<int>::one; };
extern "C" void test(int *o) {
  int all[] = {B<int>().one(3), B<int>().one(o), C().one(3), C().pass(3), C().pass(&A::a), B<int>().pass(3), B<int>().up()};
  for (int i = 0; i < 7; ++i) o[i] = all[i];
}
