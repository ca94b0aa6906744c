// Objects that a linker puts together to one program. Static ones of each begin and end with it, those that both have do
// so once, in turn with what it gives to atexit(). An operator that one defines counts in all, and so does a handler. One
// of them may be a shared library, and operator delete may wait in an archive.
// RUN: o="-w -x vuz++ -Wf,--opencl=0,--exceptions -O3"; %binaries objects "$o -DONE" %s one.o "$o" %s other.o \
// RUN:   "$o -DDELETE" %s delete.o
// RUN: ar rc delete.a delete.o; link="gcc $([ %host = x86 ] && echo -m32 -Wl,-z,notext)"; \
// RUN:   $link -shared other.o delete.a -o library; \
// RUN:   for order in "one.o other.o delete.a" "other.o one.o delete.a" "./library one.o"; do \
// RUN:     $link -no-pie -Wl,--no-as-needed $order -o program; ${EMULATOR:-} ./program | paste -sd ' '; done | FileCheck %s
// CHECK: one held other eld elsewhere 17 deleted deleted main ~elsewhere exit ~eld ~other ~held ~one
// CHECK-COUNT-2: other held one eld elsewhere 17 deleted deleted main ~elsewhere exit ~eld ~one ~held ~other
extern "C" int printf(const char *, ...), atexit(void (*)()), log(int);     // that isn't the C library's
struct Noted {
  const char *name;
  Noted(const char *n) : name(n) { printf("%s\n", name); }
  virtual ~Noted() { printf("~%s\n", name); }
};
template <class T> struct Holder { static T held; };
template <class T> T Holder<T>::held("held");
inline int count() {
  static int n = 3;
  struct Own { static int next() { static int next; return ++next; } };
  return ++n + Own::next();
}
struct Empty { virtual ~Empty() {} };
Empty *made(int);
// Each has constants of its own, and perhaps a class's, whose definition is in one alone. A class that nobody makes has a
// table, with functions of templates.
const char greeting[] = "main";
const struct Corner { int x, y; } corners[] = {{1, 2}, {3, 4}};
extern const char greeting[];
inline int widest() { extern const Corner corners[2]; return corners[1].x; }
struct Limits { static const int top = 4; };
inline int same(const int &i) { return i; }
template <class T> struct Slots { virtual int first() { return sizeof(T); } virtual int second(); };
template <class T> int Slots<T>::second() { return 2; }
struct Unused : Slots<int> { virtual int key(); };
// What is specialised is in one, too.
template <class T> struct Kind { int get() { return 1; } template <class U> int of(U) { return 1; } };
template <class T> int kind(T) { return 1; }
template <> int kind(char);
template <> inline int kind(short) { return 3; }
template <> int Kind<int>::get();
template <> template <> int Kind<int>::of(char);
static struct { int x; } own;         // in each a type of its own
#ifdef DELETE
void operator delete(void *) { printf("deleted\n"); }
#elif defined ONE
const int Limits::top;
int log(int x) { return x; }
template <> int kind(char) { return 5; }
template <> int Kind<int>::get() { return 6; }
template <> int Slots<char>::second() { return 3; }
template <> template <> int Kind<int>::of(char) { return 7; }
int Unused::key() { return same(Limits::top); }
void throw_own();
static Noted one("one");
static void leave() { printf("exit\n"); }
int main() {
  static Noted inner(Holder<Noted>::held.name + 1);
  atexit(leave);
  try { made(5); } catch (int x) { printf("%d\n", x + count()); }
  try { throw_own(); } catch (__typeof(own) &) { printf("That is another type.\n"); } catch (...) {}
  delete made(0), delete new Empty;
  printf(corners[1].y == same(Limits::top) ? "%s\n" : "?", greeting);
}
#else
static const int kinds = Kind<int>().get() * 100 + Kind<int>().of('a') * 10 + kind('a') + kind(short(0));
static Noted other(kinds == 678 ? "other" : "?");
static void *room[8];
void *operator new(__typeof__(sizeof 0)) { return room; }
void throw_own() { throw own; }
Empty *made(int x) {
  static Noted inner("elsewhere");
  if (x) throw log(x) + count() + same(Limits::top) - corners[1].y + greeting[4] + !Holder<Noted>::held.name;
  return new Empty;
}
#endif
