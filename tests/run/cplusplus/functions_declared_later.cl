// What a template calls with arguments that none of its parameters decides, it finds where it stands, also when these
// arguments need an instance first, and when their values are made from parameters. Otherwise it finds what is declared
// later, too. The same holds for operators. N::f is what N has where the template stands, whatever the arguments are.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0" %s i32[25]:0 | FileCheck %s
// CHECK: i32[]:1,2,1,2,1,1,1,1,1,1,1,1,2,2,2,2,2,2,1,1,1,1,1,1,1
template <class T> struct Named { typedef T type; Named(int = 0) {} operator int() const { return sizeof(type); } };
int f(int) { return 1; }
int operator+(const Named<char> &, int) { return 1; }
template <class T> int fixed(T) { return f(Named<float>()); }
template <class T> int open(T) { return f(Named<T>()); }
template <class T> int fixed_value(T) { return f(Named<Named<char>::type>()); }
template <class T> int named(T t) { Named<T> n; return f(n); }
template <class T> struct Holder {
  Named<char> own;
  Named<T> others;
  int get() { return f(own); }
  int get_others() { return f(others); }
};
template <class T> void variables(int *o, T t, Named<char> parameter) {
  const int three = 3, size = sizeof(T);
  Named<char> local, array[2];
  Named<char[three]> of_three;
  Named<char[size]> of_size;
  int found[] = {f(local), f(parameter), f(array[1]), f(of_three), f(Named<char>(t)), f((Named<char>)sizeof(t)),
                 local + 1, Holder<T>().get(),
                 f(of_size), f(Named<char[sizeof(t)]>()), f(t ? local : local), local + t, Holder<T>().get_others(), f(Holder<T>().own)};
  for (int i = 0; i < 14; ++i) o[i] = found[i];
}
namespace Inner { int x = 1; int g(int) { return 1; } struct S { enum { v = 1 }; }; template <class T> struct A : S {}; }
namespace Outer { using namespace Inner; int g(long) { return 1; } }
namespace More { int g(char) { return 3; } }
template <class T> void qualified(int *o, T t, int n = Outer::x) {
  const int found[] = {n, Outer::x, Outer::g(t), Outer::g(1), Outer::g('a'), Outer::S::v, Outer::A<T>::v};
  for (int i = 0; i < 7; ++i) o[i] = found[i];
}
namespace Outer {
int x = 2;
int g(int) { return 2; }
using More::g;
struct S { enum { v = 2 }; };
template <class T> struct A : S {};
}
template <class T> int f(const T &) { return 2; }
template <class T> int operator+(const Named<char> &, T) { return 2; }
template <class T> int operator+(Named<char> &, T) { return 2; }
extern "C" void test(int *o) {
  o[0] = fixed(3);
  o[1] = open(3);
  o[2] = fixed_value(3);
  o[3] = named(3);
  variables(o + 4, (short)3, 0);
  qualified(o + 18, 3);
}
