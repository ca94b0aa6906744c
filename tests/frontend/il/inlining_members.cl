// Small functions of classes are expanded like all others, once they are C.
// RUN: %fe --opencl=0 --c++ --exceptions --il %s | FileCheck %s --implicit-check-not='function {{get|sq|__ct}}'
struct P {
  int n;
  P(int k) : n(k) {}
  int get() const { return n; }
  virtual int size() { return 1; }                       // the table needs it
};
inline int sq(int x) { return x * x; }
inline int caught(int x) { try { if (x) throw x; } catch (int y) { return y; } return 0; }
int f(int a) { P p(a); return sq(p.get() + 1) + caught(a); }
// CHECK-DAG: (& p)->P::n = a
// CHECK-DAG: caught__Fi(a)
// CHECK-DAG: function size__1PFv
