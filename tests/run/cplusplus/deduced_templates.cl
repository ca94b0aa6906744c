// A template that is deduced: where the first arguments fit but the template doesn't, no base is tried.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0 -Wf,--c++11" %s i32[74]:0 | FileCheck %s
// CHECK: i32[]:1,1,1,1,1,1,2,2,1,1,2,2,2,2,1,1,2,1,1,1,1,2,1,1,1,2,1,1,1,2,2,2,2,2,2,1,1,1,1,1,2,2,2,1,1,1,2,1,2,1,1,1,1,1,1,2,2,2,2,2,2,2,1,1,1,1,1,1,1,1,1,1,1,2
template <class T> struct K1 { };
template <int N> struct K2 { };
template <class A, class B> struct K8 : K1<A> { operator float() const { return 1; } };
template <class A, class B> struct K9 : K1<B> { operator float() const { return 1; } };
template <int N, class B> struct K7 : K1<B> { operator float() const { return 1; } };
template <class B, int N> struct K6 : K1<B> { operator float() const { return 1; } };
template <int N> struct K5 : K1<char> { operator float() const { return 1; } };
template <class B> struct K4 : K1<char *> { operator float() const { return 1; } };
template <class... B> struct K3 : K1<char *> { operator float() const { return 1; } };
template <template <class> class B> struct KT : K1<char *> { operator float() const { return 1; } };
template <class A, class B = int> struct KD : K1<A> { operator float() const { return 1; } };
int f0(int x) { return 1; }
template <template <class> class Q, class T> int f0(const Q<T> &x) { return 2; }
int f1(int x) { return 1; }
template <template <class> class Q, class T> int f1(const Q<T *> &x) { return 2; }
int f2(int x) { return 1; }
template <template <class> class Q> int f2(const Q<char> &x) { return 2; }
int f3(...) { return 1; }
template <template <class> class Q, class T> int f3(const Q<T> *x) { return 2; }
int f4(int x) { return 1; }
template <template <class, class> class Q, class T, class U> int f4(const Q<T, U> &x) { return 2; }
#define ALL(f) \
  o[n++] = f(K8<char, short>()); o[n++] = f(K8<char *, short>()); o[n++] = f(K8<char, char *>()); \
  o[n++] = f(K9<char, char *>()); o[n++] = f(K9<char *, char>()); \
  o[n++] = f(K9<int, char>()); o[n++] = f(K7<3, char>()); o[n++] = f(K7<3, char *>()); \
  o[n++] = f(K6<char, 3>()); o[n++] = f(K6<char *, 3>()); o[n++] = f(K5<3>()); \
  o[n++] = f(K4<int>());  o[n++] = f(K4<char>()); o[n++] = f(K3<>()); o[n++] = f(K3<int>()); \
  o[n++] = f(K3<int, int>()); o[n++] = f(KT<K1>()); o[n++] = f(KD<char>());
extern "C" void test(int *o) {
  int n = 0;
  ALL(f0) ALL(f1) ALL(f2)
  K8<char, short> a;
  K5<3> b;
  o[n++] = f3(&a);
  o[n++] = f3(&b);
  ALL(f4)
}
