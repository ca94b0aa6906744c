// What old programs in C are full of, on the host and as C text.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -O$l" %s i32[28]:0; done | FileCheck %s
// RUN: %fe --no_warnings --opencl=0 --march=%host --c-text -o %t.c %s
// RUN: $(dirname %s)/../frontend/c_text/run_text.sh %host 'void test(int *); int main() { int o[28], i; test(o); printf("i32[]:"); \
// RUN:   for (i = 0; i < 28; ++i) printf("%d,", o[i]); }' %t.c | FileCheck %s
// CHECK-COUNT-2: i32[]:-6,1,6,4,20,31,1,19,9,3,6,31,200,2,24,7,0,7,8,3,4,12,5,46,41,235,1687,4

// Where a condition has a "continue", the loop goes on with the condition.
static int rounds(int n) {
  int r = 0;
  do ++r; while (({ if (n-- > 1) continue; 0; }));
  return r;
}

// "extern" in a block means the function of the file, which may follow.
static int last(int);
static int through_block(int x) { extern int last(int); return last(x); }
static int last(int x) { return x + 1; }

// Of two declarations, one may say more: the result has both.
static int twice(int x) { return 2 * x; }
static int (*other)();
static int called(int c) { return (c ? other : twice)(2.75); }
static int size(int c, int (*a)[], int (*b)[5]) { return sizeof *(c ? a : b); }

typedef __builtin_va_list list;
static int sum_of(int n, list l) {
  int s = 0;
  while (n--) s += __builtin_va_arg(l, int) * __builtin_va_arg(l, double);
  return s;
}
static int sum(int n, ...) {
  list l;
  __builtin_va_start(l, n);
  n = sum_of(n, l);
  __builtin_va_end(l);
  return n;
}

// Its end gives no value, and nobody gets there.
enum state { off, on };
static int level(enum state s) {
  switch (s) { case off: return 0; case on: return 9; }
}
static int halved(int x) { if (x) return x / 2; return; }

typedef int quad __attribute__((vector_size(16)));
static quad step = {1, 2, 3, 4};
static int vectors(int x) {
  quad a = {x, x, x, x}, *p = &a;
  *p = *p * step + 2;
  a[3] -= (a == (quad){3, 5, 8, 0})[0];
  return a[0] + a[2] + a[3] + (x ? a : step)[1];
}

// The first one is for inlining alone, and may be all that there is here.
extern inline __attribute__((gnu_inline)) int replaced(int x) { return x; }
static int early(int x) { return replaced(x); }
int replaced(int x) { return x + 1; }

// Back to a function that is still running, and never with 0.
extern int _setjmp(int *);
extern void longjmp(int *, int);
static int place[64];
static int jumps(void) {
  volatile int n = 0;
  const int given = _setjmp(place);
  n = n * 10 + given;
  if (n < 30) longjmp(place, n ? 0 : 3);
  return n;
}

extern const char mark __attribute__((weak));

// Packed bit-fields may lie across two units.
struct crossing { unsigned char head : 3; unsigned char body : 8 __attribute__((packed)); unsigned char tail : 5; };

struct row { int length; struct { short id, cells[4]; } parts[3]; };

// Second names: of a static inline function, of one for this file alone, of a variable without a value.
static inline int next(int x) { return x + 1; }
int following(int x) __attribute__((alias("next")));
int before(int x) { return x - 1; }
static int previous(int) __attribute__((alias("before")));
int depth;
extern int height __attribute__((alias("depth")));

// Old definitions take promoted arguments, structures, and what a member of a transparent union can be made of.
static int scaled(c, f) char c; float f; { return c * f; }
struct box { double width; };
static int doubled(b) struct box b; { return 2 * b.width; }
typedef union { int *i; float *f; } any __attribute__((transparent_union));
static int read(a) any a; { return *a.i; }

struct pair { int low, high; };
__attribute__((const, noinline)) struct pair around(int n) { struct pair p = {n - 1, n + 1}; return p; }

// A cast of its name changes what a call gives, not what the function reads.
static int whole(double d, char c) { return d * 4 + c; }

// A structure's last array takes what is left, with and without braces.
static struct rest { int n; int of[]; } open_end = {1, 2, 3}, named_end = {.of[1] = 5, .n = 4};

// Packed structures are aligned as they ask for, whatever their members' types are.
typedef int eight __attribute__((aligned(8)));
#pragma pack(push, 4)
struct tight { char c; eight e; };
#pragma pack(pop)

// An aligned enumeration; the name that another function has for linkers.
enum __attribute__((aligned(8))) wide { far = 7 };
struct spread { char c; enum wide w; char d; };
int shown(int x) __asm__("hidden"); int shown(int x) { return x * 2; }
int again(int x) __attribute__((alias("hidden")));

void test(int *o) {
  struct { char level : 7; int rest : 25; } packed = {122};
  o[0] = packed.level;
  o[1] = rounds(4);
  o[2] = through_block(5);
  o[3] = called(0);
  o[4] = size(1, 0, 0);
  o[5] = sum(2, 3, 2.5, 8, 3.0);
  o[6] = &mark == 0;
  o[7] = vectors(1);
  o[8] = level(on);
  halved(0);
  o[9] = halved(6);
  o[10] = early(5);
  o[11] = jumps();
  struct crossing across = {1, 200, 2};
  o[12] = across.body;
  o[13] = sizeof across;
  int two = 2, called_once = 6;
  o[14] = __builtin_offsetof(struct row, parts[two].cells[two - 2]) - 2;
  o[16] = __imag__ ++called_once;
  o[15] = called_once;
  o[17] = following(6);
  o[18] = previous(9);
  depth = 3;
  o[19] = height;
  int (*by_pointer)() = scaled;
  o[20] = by_pointer(2, 2.25);
  struct box wide = {6.25};
  by_pointer = doubled;
  o[21] = by_pointer(wide);
  o[22] = read(&o[13]) + 3;
  struct pair p = around(5);
  o[23] = 10 * p.low + p.high;
  o[24] = ((long (*)(int, int))whole)(10, 257);
  o[25] = 100 * open_end.of[0] + 10 * open_end.of[1] + named_end.of[1];
  struct spread spread = {1, far, 2};
  o[26] = 100 * again(8) + 10 * __builtin_offsetof(struct spread, w) + spread.w;
  struct { char c; struct tight t; } around_tight;
  o[27] = (char *)&around_tight.t - (char *)&around_tight;
}
