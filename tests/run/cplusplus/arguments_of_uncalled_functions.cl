// Instances whose arguments were named in a function that nobody calls.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0" %s i32[7]:0 | FileCheck %s
// CHECK: i32[]:4,4,4,8,8,4,8
template <class T> struct H { T *p; int size() { return sizeof(T); } H<T> *next; };
template <class T> int take(T &) { return H<T>().size(); }
template <class T> struct Keep { typedef H<T> type; };
static int uncalled() {
  typedef int Local;
  const Local c = 3;
  H<Local> h;
  H<const Local> of_const;
  H<Local *> of_pointer;
  Keep<const Local[2]>::type of_array;
  return take(c) + h.size() + of_const.size() + of_pointer.size() + of_array.size();
}
template <class U> int of_template(U u) {
  typedef U Local;
  const Local c = u;
  H<const Local *> h;
  return take(c) + h.size();
}
inline int uncalled_inline() { return of_template(3.5f); }
template <class T> int of_pointer(T t) { return t.size() * 8 / sizeof(void *); }   // 8, on all hosts
extern "C" void test(int *o) {
  const int c = 3;
  const float f = 3;
  int all[] = {take(c), H<int>().size(), H<const int>().size(), of_pointer(H<int *>()), H<const int[2]>().size(),
               take(f), of_pointer(H<const float *>())};
  for (int i = 0; i < 7; ++i) o[i] = all[i];
}
