// What objects convert to, functions chosen by the type that is wanted, memory of a class's own, and static values that
// need temporaries.
// RUN: for l in 0 3; do %run -k k -o "-Wf,--opencl=0 -x vuz++ -w -O$l" %s i32[20]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:7,42,1010,20,31,12,-3,305,4,111,212450,3,5,6,107,9,93,24,105,2
typedef __typeof__(sizeof(0)) size_t;
static int log_of[4], free_memory[100], *next_free = free_memory;
void *operator new(size_t size) { int *p = next_free; next_free += (size + 3) / 4; return p; }
void operator delete(void *) { }

struct Front { int first; };
struct Back { int last; };
struct Whole : Front, Back { };
struct Holder { Whole *whole; operator Whole &() const { return *whole; } };
int last_of(const Back &back) { return back.last; }
struct Doubled : Front { Doubled(const Front &front) { first = 2 * front.first; } };
static Front front_of(const Whole &whole) { return whole; }

struct Any {
  template <class T> operator T() const { return T(7); }
  template <class T> operator T *() const { return 0; }
};
static int twice(int x) { return 2 * x; }
struct Callable {
  typedef int (*F)(int);
  operator F() const { return twice; }
  int operator()(const char *) const { return 1000; }
};
struct Members {
  int n;
  int f() { return n; }
  int f() const { return n + 1; }
  int f(int x) { return n + x; }
  static int f(int x, int y) { return x + y; }
};
struct Derived : Members { };

static char memory[4][64];
struct Own {
  int n;
  Own(int n) : n(n) { }
  ~Own() { log_of[0] += n; }
  static int used;
  void *operator new(size_t size) { return memory[used++ & 3]; }
  void operator delete(void *p, size_t size) { log_of[1] = int(size); }
};
int Own::used;
struct Choice { operator int() const { return 1; } };

struct Noted {
  int n;
  Noted(int n) : n(n) { }
  Noted(const Noted &o) : n(o.n) { }
  ~Noted() { log_of[2] = log_of[2] * 10 + n; }
};
static int sum(const Noted &a, const Noted &b) { return a.n + b.n; }
static int both = sum(Noted(1), Noted(2)), one = Noted(1).n + Noted(2).n;
static Own *made = new Own(sum(300, 5));
static int *number = new int(4);

template <class T> struct Box { T value; };            // no constructor takes part
struct Boxed {
  int n;
  template <class T> operator Box<T>() const { Box<T> box = { T(n) }; return box; }
};
static int value_of(const Box<long> &box) { return int(box.value); }
static Noted note(int n) { return Noted(n); }

struct Freed {
  void operator delete(void *, size_t) { log_of[3] = 9; }
  void operator delete(void *, int) { }
};
struct OfFreed : Freed { int n; };

struct Counter {
  mutable int n;
  operator int &() const { return n; }                   // for what changes it
  operator int() { return 0; }
  int operator++(int) { return n += 50; }                // nearer than that of the int
  int operator&&(bool b) { return b + 1; }
};

extern "C" void _main();               // runs what static values need
extern "C" void k(int *out) {
  int i = 0;
  _main();
  out[i++] = Any();
  out[i++] = Callable()(21) + (static_cast<int *>(Any()) != 0);
  out[i++] = Callable()("") + Callable()(5);
  Members m = {10};
  const Members c = {30};
  int (Members::*plain)() = &Members::f, (Members::*constant)() const = &Members::f, (*free)(int, int) = &Members::f;
  int (Derived::*of_derived)(int) = &Derived::f;
  Derived d;
  d.n = -5;
  out[i++] = (m.*plain)() + free(4, 6);
  out[i++] = (c.*constant)();
  switch (Choice()) { case 1: out[i++] = 12; }
  out[i++] = (d.*of_derived)(2);
  out[i++] = made->n;
  out[i++] = *number;
  log_of[0] = 0;
  delete new Own(107);
  out[i++] = log_of[0] + log_of[1];
  out[i++] = log_of[2];
  out[i++] = both;
  const Boxed five = { 5 }, six = { 6 };
  Box<short> box = five;
  const Box<char> &bound = six;
  const Noted constant_values[] = { note(100), 7 };
  out[i++] = box.value;
  out[i++] = (bound.value + value_of(six)) / 2;
  out[i++] = constant_values[0].n + constant_values[1].n;
  delete new OfFreed;
  out[i++] = log_of[3];
  Whole whole;
  Holder holder = { &whole };
  Back &back = holder;                 // the base of what the holder gives
  whole.first = 1;
  back.last = 31;
  const Whole &fixed = whole;
  out[i++] = last_of(holder) + whole.last + ((Back &)fixed).last;
  int odd[2] = { 1, 3 }, even[2] = { 2, 4 };
  int (&chosen)[2] = i > 1 ? even : odd;
  out[i++] = chosen[1] + sizeof(i ? odd : even) + (i ? odd : even)[1] * 4;
  Counter counter = { 3 };
  out[i++] = counter++ + (counter -= 3) + (counter && "");
  out[i++] = ((const Doubled &)front_of(whole)).first;   // no Front is one
}
