// Objects that a linker puts together to one program. Static ones of each begin and end with it, an operator that one
// defines counts in all, and so does a handler.
// RUN: %binaries objects "-w -x vuz++ -Wf,--opencl=0,--exceptions -DONE" %s one.o \
// RUN:   "-w -x vuz++ -Wf,--opencl=0,--exceptions" %s other.o
// RUN: for order in "one.o other.o" "other.o one.o"; do gcc $([ %host = x86 ] && echo -m32) -no-pie $order -o program; \
// RUN:   ${EMULATOR:-} ./program | paste -sd ' '; done | FileCheck %s
// CHECK: one other inside elsewhere 5 deleted main ~elsewhere ~inside ~other ~one
// CHECK: other one inside elsewhere 5 deleted main ~elsewhere ~inside ~one ~other
extern "C" int printf(const char *, ...);
struct Noted {
  const char *name;
  Noted(const char *n) : name(n) { printf("%s\n", name); }
  virtual ~Noted() { printf("~%s\n", name); }
};
struct Empty { virtual ~Empty() {} };
Empty *made(int);
#ifdef ONE
static Noted one("one");
int main() {
  static Noted inner("inside");
  try { made(5); } catch (int x) { printf("%d\n", x); }
  delete made(0);
  printf("main\n");
}
#else
static Noted other("other");
static void *room[8];
void *operator new(__typeof__(sizeof 0)) { return room; }
void operator delete(void *) { printf("deleted\n"); }
Empty *made(int x) {
  static Noted inner("elsewhere");
  if (x) throw x;
  return new Empty;
}
#endif
