// What a template calls with arguments that none of its parameters decides, it finds where it stands, also when these
// arguments need an instance first. Otherwise it finds what is declared later, too.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0" %s i32[4]:0 | FileCheck %s
// CHECK: i32[]:1,2,1,2
template <class T> struct Named { typedef T type; operator int() const { return sizeof(type); } };
int f(int) { return 1; }
template <class T> int fixed(T) { return f(Named<float>()); }
template <class T> int open(T) { return f(Named<T>()); }
template <class T> int fixed_value(T) { return f(Named<Named<char>::type>()); }
template <class T> int named(T t) { Named<T> n; return f(n); }
template <class T> int f(const T &) { return 2; }
extern "C" void test(int *o) {
  o[0] = fixed(3);
  o[1] = open(3);
  o[2] = fixed_value(3);
  o[3] = named(3);
}
