// What compiled x86 and x86-64 code calls without being asked to: division and shifts of wide numbers, block copies, and
// the floating-point operations for which the processor has no instruction.
//
// The code generator names these functions; users and the OpenCL library may call them too. A program that
// is loaded into the process gets the bitcode of exactly those that it needs, and so does a 64-bit DLL; a
// 32-bit DLL gets the object file. The code must not make LLVM call what it defines, so it works with numbers
// of a register's width and x87 instructions.

typedef unsigned char u8;
typedef unsigned short u16;
typedef unsigned u32;
typedef unsigned long long u64;
typedef long long i64;
typedef __SIZE_TYPE__ size;

// ---- Division of numbers twice as wide as a register. Dividing by zero gives all ones instead of a trap that
// ends the host process.

#ifdef __x86_64__
typedef u64 word;
typedef unsigned __int128 wide;
typedef __int128 signedWide;
#define DIV "divq"
#define LEADING_ZEROS __builtin_clzll
#define WIDE(name) name##ti3
#else
typedef u32 word;
typedef u64 wide;
typedef i64 signedWide;
#define DIV "divl"
#define LEADING_ZEROS __builtin_clz
#define WIDE(name) name##di3
#endif
enum { BITS = 8 * sizeof(word) };

static word divideWords(word high, word low, word divisor, word* remainder) {  // needs high < divisor
  word quotient;
  __asm__(DIV " %4" : "=a"(quotient), "=d"(*remainder) : "a"(low), "d"(high), "rm"(divisor) : "cc");
  return quotient;
}

static wide divide(wide n, wide d, wide* remainder) {
  const word dHigh = d >> BITS, nHigh = n >> BITS;
  if (dHigh == 0) {
    if (d == 0) {
      *remainder = n;
      return ~(wide)0;
    }
    word rest = nHigh, high = 0;
    if (nHigh >= (word)d) high = nHigh / (word)d, rest = nHigh % (word)d;
    const word low = divideWords(rest, n, d, &rest);
    *remainder = rest;
    return (wide)high << BITS | low;
  }
  // The quotient fits in a word. Dividing by the divisor's upper significant bits gives it, or one more:
  // halving the dividend keeps the estimate within a word.
  const int shift = LEADING_ZEROS(dHigh);
  word unused;
  const word top = dHigh << shift | (word)d >> 1 >> (BITS - 1 - shift);
  word q = divideWords(nHigh >> 1, n >> 1, top, &unused) >> (BITS - 1 - shift);
  if (q) --q;
  wide rest = n - q * d;
  if (rest >= d) ++q, rest -= d;
  *remainder = rest;
  return q;
}

static wide magnitude(signedWide x) { return x < 0 ? -(wide)x : x; }

// The code generator's names for them.
wide WIDE(__udiv)(wide n, wide d) {
  wide rest;
  return divide(n, d, &rest);
}

wide WIDE(__umod)(wide n, wide d) {
  wide rest;
  divide(n, d, &rest);
  return rest;
}

signedWide WIDE(__div)(signedWide n, signedWide d) {
  wide rest;
  const wide q = divide(magnitude(n), magnitude(d), &rest);
  return (n ^ d) < 0 ? -q : q;
}

signedWide WIDE(__mod)(signedWide n, signedWide d) {  // has the dividend's sign
  wide rest;
  divide(magnitude(n), magnitude(d), &rest);
  return n < 0 ? -rest : rest;
}

// Functions that are to be small call these instead of shifting.
wide WIDE(__ashl)(wide x, int n) { return x << n; }
wide WIDE(__lshr)(wide x, int n) { return x >> n; }
signedWide WIDE(__ashr)(signedWide x, int n) { return x >> n; }

u64 __zorrt_div_u64(u64 n, u64 d) { return WIDE(__udiv)(n, d); }
u64 __zorrt_mod_u64(u64 n, u64 d) { return WIDE(__umod)(n, d); }
i64 __zorrt_div_i64(i64 n, i64 d) { return WIDE(__div)(n, d); }
i64 __zorrt_mod_i64(i64 n, i64 d) { return WIDE(__mod)(n, d); }

// ---- Conversions

u64 __zorrt_cvt_f64_to_u64(double x) {
  if (x < 0x1p63) return (i64)x;
  return (u64)(i64)(x - 0x1p63) ^ 1ull << 63;
}

u64 __zorrt_cvt_f32_to_u64(float x) { return __zorrt_cvt_f64_to_u64(x); }

float __gnu_h2f_ieee(u16 half) {
  const u32 sign = (half & 0x8000u) << 16, magnitude = half & 0x7FFF;
  union { u32 bits; float value; } f;
  if (magnitude < 0x400) {  // zero or subnormal: a whole number of 2^-24
    f.value = magnitude * 0x1p-24f;
    f.bits |= sign;
  } else {
    f.bits = sign | (magnitude << 13) + (magnitude < 0x7C00 ? 112u << 23 : 224u << 23);
  }
  return f.value;
}

u16 __truncdfhf2(double x) {  // to nearest, ties to even
  union { double value; u64 bits; } d = {x};
  const u32 sign = d.bits >> 48 & 0x8000;
  const int exponent = (int)(d.bits >> 52 & 0x7FF) - 1023;
  u64 mantissa = d.bits & (1ull << 52) - 1;
  if (exponent == 1024 && mantissa) return sign | 0x7E00 | (u32)(mantissa >> 42);
  if (exponent > 15) return sign | 0x7C00;
  if (exponent < -25) return sign;
  mantissa |= 1ull << 52;
  const int drop = exponent < -14 ? 28 - exponent : 42;  // bits below the result's last one
  u32 result = mantissa >> drop;
  const u64 rest = mantissa & (1ull << drop) - 1, half = 1ull << (drop - 1);
  result += rest > half || (rest == half && result & 1);
  if (exponent >= -14) result += (u32)(exponent + 14) << 10;  // the leading bit adds one to the exponent
  return sign | result;                                       // a carry ends in the exponent, or in infinity
}

u16 __gnu_f2h_ieee(float x) { return __truncdfhf2(x); }

// ---- Blocks of memory

void* memcpy(void* to, const void* from, size n) {
  void* d = to;
  size words = n / 4, rest = n % 4;
  __asm__ volatile("rep movsl" : "+D"(d), "+S"(from), "+c"(words) : : "memory");
  __asm__ volatile("rep movsb" : "+D"(d), "+S"(from), "+c"(rest) : : "memory");
  return to;
}

void* memmove(void* to, const void* from, size n) {
  if ((size)to - (size)from >= n) return memcpy(to, from, n);
  typedef u32 __attribute__((aligned(1), may_alias)) word;  // the blocks overlap: from the end down
  for (; n >= 4; n -= 4) *(word*)((u8*)to + n - 4) = *(const word*)((const u8*)from + n - 4);
  while (n--) ((u8*)to)[n] = ((const u8*)from)[n];
  return to;
}

void* memset(void* to, int value, size n) {
  void* d = to;
  size words = n / 4, rest = n % 4;
  const u32 pattern = (u8)value * 0x01010101u;
  __asm__ volatile("rep stosl" : "+D"(d), "+c"(words) : "a"(pattern) : "memory");
  __asm__ volatile("rep stosb" : "+D"(d), "+c"(rest) : "a"(pattern) : "memory");
  return to;
}

// ---- Rounding and remainder. The x87 unit holds every float and double exactly, so one instruction in its
// 80-bit format gives the exact answer for both.

enum { NEAREST = 0x000, DOWN = 0x400, UP = 0x800, TOWARDS_ZERO = 0xC00 };

static long double roundTo(long double x, u16 mode) {
  u16 old;
  __asm__ volatile("fnstcw %0" : "=m"(old));
  const u16 changed = (old & ~0xC00) | mode;
  __asm__ volatile("fldcw %1\n\tfrndint\n\tfldcw %2" : "+t"(x) : "m"(changed), "m"(old));
  return x;
}

static long double roundHalfAway(long double x) {
  const long double whole = roundTo(x, TOWARDS_ZERO), rest = x - whole;
  return rest >= 0.5L ? whole + 1 : rest <= -0.5L ? whole - 1 : whole;
}

static long double remainderTowardsZero(long double x, long double y) {
  u16 status;
  do {
    __asm__ volatile("fprem\n\tfnstsw %1" : "+t"(x), "=a"(status) : "u"(y));
  } while (status & 0x400);  // not done yet
  return x;
}

#define ROUNDING(name, expression)                        \
  double name(double x) { return (double)(expression); }  \
  float name##f(float x) { return (float)(expression); }
ROUNDING(floor, roundTo(x, DOWN))
ROUNDING(ceil, roundTo(x, UP))
ROUNDING(trunc, roundTo(x, TOWARDS_ZERO))
ROUNDING(rint, roundTo(x, NEAREST))
ROUNDING(nearbyint, roundTo(x, NEAREST))
ROUNDING(roundeven, roundTo(x, NEAREST))
ROUNDING(round, roundHalfAway(x))

double fmod(double x, double y) { return remainderTowardsZero(x, y); }
float fmodf(float x, float y) { return remainderTowardsZero(x, y); }

// A NaN is a missing value.
double fmin(double x, double y) { return x < y || y != y ? x : y; }
float fminf(float x, float y) { return x < y || y != y ? x : y; }
double fmax(double x, double y) { return x > y || y != y ? x : y; }
float fmaxf(float x, float y) { return x > y || y != y ? x : y; }

static double power(double x, int n) {
  double result = 1;
  for (u32 bits = n < 0 ? -(u32)n : n; bits; bits >>= 1, x *= x)
    if (bits & 1) result *= x;
  return n < 0 ? 1 / result : result;
}

double __powidf2(double x, int n) { return power(x, n); }
float __powisf2(float x, int n) { return power(x, n); }

// ---- Multiply and add with one rounding
//
// The exact result is a sum of 80-bit numbers. We add them so that an inexact sum ends in an odd bit: with
// more than two bits to spare, the last rounding, to double or float, then goes the right way.

// Adds in full precision, without rounding: what is lost sets the last bit.
static long double addToOdd(long double a, long double b) {
  u16 old, status;
  union {
    long double value;
    u64 mantissa;
  } sum;
  __asm__ volatile("fnstcw %0" : "=m"(old));
  const u16 exactly = old | TOWARDS_ZERO | 0x33F;  // 64-bit mantissa, no traps
  __asm__ volatile("fnclex\n\tfldcw %3\n\tfadd %4, %0\n\tfnstsw %1\n\tfldcw %2"
                   : "=t"(sum.value), "=a"(status)
                   : "m"(old), "m"(exactly), "f"(b), "0"(a));
  if (status & 0x20 && !(status & 1)) sum.mantissa |= 1;  // inexact, and a number
  return sum.value;
}

// a + b == the result + *rest, exactly.
static long double addExactly(long double a, long double b, long double* rest) {
  const long double sum = a + b, fromB = sum - a;
  *rest = (a - (sum - fromB)) + (b - fromB);
  return sum;
}

float fmaf(float a, float b, float c) { return addToOdd((long double)a * b, c); }

double fma(double a, double b, double c) {
  const long double high = (long double)a * b;
  if (high == 0 || high - high != 0 || c - c != 0) return high + c;  // exact, or an infinity or NaN
  u16 old;
  __asm__ volatile("fnstcw %0" : "=m"(old));
  const u16 nearest = (old & ~TOWARDS_ZERO) | 0x33F;
  __asm__ volatile("fldcw %0" : : "m"(nearest));
  union {
    double value;
    u64 bits;
  } aTop = {a}, bTop = {b};  // halves of 26 and 27 bits, whose products are exact
  aTop.bits &= -1ull << 27;
  bTop.bits &= -1ull << 27;
  const long double aLow = (long double)a - aTop.value, bLow = (long double)b - bTop.value;
  const long double low = (((long double)aTop.value * bTop.value - high) + aTop.value * bLow + aLow * bTop.value) + aLow * bLow;
  long double rest1, rest2;
  const long double sum1 = addExactly(c, low, &rest1), sum2 = addExactly(high, sum1, &rest2);
  const double result = addToOdd(sum2, addToOdd(rest1, rest2));
  __asm__ volatile("fldcw %0" : : "m"(old));
  return result;
}

// ---- Jumps out of functions, for exceptions and C. `place` has 64 words of 32 bits: what functions leave as they found
// it, the caller's stack pointer, and where it goes on. C's headers call the first one `_setjmp`.
#define NOT_ZERO "cmpl $1, %eax\nadcl $0, %eax\n"

#ifdef __x86_64__
#ifdef _WIN32
#define PLACE "%rcx"
#define VALUE "%edx"
#define EACH_VECTOR(DO)                                                                                          \
  DO("96", "%xmm6") DO("112", "%xmm7") DO("128", "%xmm8") DO("144", "%xmm9") DO("160", "%xmm10")                \
  DO("176", "%xmm11") DO("192", "%xmm12") DO("208", "%xmm13") DO("224", "%xmm14") DO("240", "%xmm15")
#else
#define PLACE "%rdi"
#define VALUE "%esi"
#define EACH_VECTOR(DO)
#endif
#define EACH_REGISTER(DO)                                                                                     \
  DO("16", "%rbx") DO("24", "%rbp") DO("32", "%r12") DO("40", "%r13") DO("48", "%r14") DO("56", "%r15") \
  DO("64", "%rsi") DO("72", "%rdi")
#define SAVE(at, register) "movq " register ", " at "(" PLACE ")\n"
#define LOAD(at, register) "movq " at "(%r8), " register "\n"
#define SAVE_VECTOR(at, register) "movups " register ", " at "(" PLACE ")\n"
#define LOAD_VECTOR(at, register) "movups " at "(%r8), " register "\n"

int __attribute__((naked)) setjmp(int* place) {
  __asm__(EACH_REGISTER(SAVE) EACH_VECTOR(SAVE_VECTOR)
          "leaq 8(%rsp), %rax\n"
          "movq %rax, (" PLACE ")\n"
          "movq (%rsp), %rax\n"
          "movq %rax, 8(" PLACE ")\n"
          "xorl %eax, %eax\n"
          "ret");
}

void __attribute__((naked)) longjmp(int* place, int value) {
  __asm__("movl " VALUE ", %eax\n" NOT_ZERO
          "movq " PLACE ", %r8\n" EACH_REGISTER(LOAD) EACH_VECTOR(LOAD_VECTOR)
          "movq (%r8), %rsp\n"
          "jmpq *8(%r8)");
}
#else
int __attribute__((naked)) setjmp(int* place) {
  __asm__("movl 4(%esp), %eax\n"
          "leal 4(%esp), %ecx\n"
          "movl %ecx, (%eax)\n"
          "movl (%esp), %ecx\n"
          "movl %ecx, 4(%eax)\n"
          "movl %ebx, 8(%eax)\n"
          "movl %ebp, 12(%eax)\n"
          "movl %esi, 16(%eax)\n"
          "movl %edi, 20(%eax)\n"
          "xorl %eax, %eax\n"
          "ret");
}

void __attribute__((naked)) longjmp(int* place, int value) {
  __asm__("movl 4(%esp), %ecx\n"
          "movl 8(%esp), %eax\n" NOT_ZERO
          "movl 8(%ecx), %ebx\n"
          "movl 12(%ecx), %ebp\n"
          "movl 16(%ecx), %esi\n"
          "movl 20(%ecx), %edi\n"
          "movl (%ecx), %esp\n"
          "jmpl *4(%ecx)");
}
#endif
int _setjmp(int* place) __attribute__((alias("setjmp")));

#ifndef __x86_64__
void __main(void) {}  // what the program's main function begins with
#endif

// An address that only the thread at hand has: that of its own record, which the system keeps in a segment register.
void* __zor_thread(void) {
  void* thread;
#ifdef __x86_64__
#ifdef _WIN32
  __asm__("movq %%gs:0x30, %0" : "=r"(thread));
#else
  __asm__("movq %%fs:0, %0" : "=r"(thread));
#endif
#else
  unsigned fs;                         // this code runs on two systems; only one of them uses %fs
  __asm__("movl %%fs, %0" : "=r"(fs));
  if (fs & 0xFFFF) __asm__("movl %%fs:0x18, %0" : "=r"(thread));
  else __asm__("movl %%gs:0, %0" : "=r"(thread));
#endif
  return thread;
}
