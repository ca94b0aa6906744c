// Plain C++: a try block in place of a body also guards what a constructor makes first and a destructor ends last.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -x vuz++ -O$l" %s i32[15]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:5,-1,10,12,1001,7,7,1002,9,28,30,1003,40,1004,1005
static int *log;
static void note(int x) { *log++ = x; }

int plain(int i) try { if (i) throw i; return 5; } catch (int x) { return -x; }

struct Part {
  int id;
  Part(int i) : id(i) { if (i < 0) throw -i; note(i); }
  ~Part() { note(id + 2); }
};
struct Whole {
  Part a, b;
  Whole(int i) try : a(10), b(i) { note(999); } catch (int x) { note(1001); note(x); }
  ~Whole();
};
Whole::~Whole() try { } catch (...) { }

struct Fails { ~Fails() { throw 9; } };
struct Holder {
  Fails f;
  Holder() { }
  ~Holder() try { note(1002); } catch (int x) { note(x); }
};

struct Early { Part p; Early(int i) try : p(28) { if (i) throw 'c'; } catch (char) { note(1003); } };

// Its memory outlives the handlers.
struct Freed {
  virtual ~Freed() try { throw 1; } catch (int) { note(1004); return; }
  void *operator new(__typeof__(sizeof(int))) { static void *room[4]; return room; }
  void operator delete(void *) { note(1005); }
};

extern "C" void test(int *out) {
  log = out;
  note(plain(0));
  note(plain(1));
  try { Whole w(-7); } catch (int x) { note(x); }
  try { Holder h; } catch (int) { }
  try { Early e(1); } catch (char) { note(40); }
  delete new Freed;
}
