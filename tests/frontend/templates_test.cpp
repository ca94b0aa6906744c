// Templates. What a program computes from types shows in the sizes of arrays: char [(C) ? 1 : -1] is 94 when C is false.
#include "frontend/compiled.h"

namespace {

void check_cplusplus(std::vector<Case> cases, const char* mode = "--c++") {
  for (Case& c : cases) c.options.insert(c.options.begin(), {"--opencl=0", mode});
  check(cases);
}

#define IS(condition) "extern char check[(" condition ") ? 1 : -1];\n"

TEST(Templates, InstancesAndDeduction) {
  check_cplusplus({
      {R"(template <class T> T twice(T t) { return t + t; }
          template <class T, int N> struct A { T x[N]; enum { n = N + 1 }; int f(T y) { return x[0] + y; } };
          int g() { A<char, 3> a; a.x[0] = 3; return twice(2) + a.f(1); }
          )" IS("sizeof(A<short, 5>) == 10 && A<short, 5>::n == 6"), ""},
      {"template <class T> char (&f(T))[1]; template <class T> char (&f(T *))[2]; template <class T> char (&f(const T *))[3];\n"
       "int i; const int *c;\n"
       IS("sizeof(f(1)) == 1") IS("sizeof(f(&i)) == 2") IS("sizeof(f(c)) == 3") IS("sizeof(f(c)) == 2"), "6:94"},
      {"struct S { typedef int type; };\n"
       "template <class T> char (&has(typename T::type *))[1]; template <class T> char (&has(...))[2];\n"
       IS("sizeof(has<int>(0)) == 2") IS("sizeof(has<S>(0)) == 1"), ""},
      {"template <class T> struct P { enum { v = 0 }; };\n"
       "template <class T> struct P<T *> { enum { v = 1 + P<T>::v }; };\n"
       "template <class T> struct P<const T> { enum { v = 10 + P<T>::v }; };\n"
       IS("P<int ***>::v == 3") IS("P<int *const *>::v == 12"), ""},
      {R"(template <class T, class U> struct Q { };
          template <class T> struct Q<T, int> { }; template <class T> struct Q<int, T> { };
          Q<int, int> q;)", "3:841"},
      {R"(namespace N {
            template <class T> struct V {
              T *p;
              V(T *q) : p(q) { }
              void swap(V &);
              template <class U> U get(U d) { return d + *p; }
              static int n;
            };
            template <class T> void V<T>::swap(V &o) { T *t = p; p = o.p; o.p = t; n++; }
            template <class U> int V<U>::n = 7;
          }
          int h(int *a, int *b) { N::V<int> v(a), w(b); v.swap(w); return v.get(2L) + w.get<char>('a'); })", ""},
  });
}

} // namespace
