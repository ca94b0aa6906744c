// What other compilers know without a declaration, as far as the programs run into it.
extern "C" void _main(void);
static inline long __builtin_labs(long i) { return i < 0 ? -i : i; }
static inline long long __builtin_llabs(long long i) { return i < 0 ? -i : i; }
static inline double __builtin_fabs(double x) { return x < 0 ? -x : x; }
static inline float __builtin_fabsf(float x) { return x < 0 ? -x : x; }
static inline float __builtin_ceilf(float x) { float whole = (float)(long)x; return whole < x ? whole + 1 : whole; }
static inline double __builtin_ceil(double x) { double whole = (double)(long)x; return whole < x ? whole + 1 : whole; }
static inline double __builtin_floor(double x) { return -__builtin_ceil(-x); }
static void *__builtin_memset(void *p, int c, unsigned long n) {
  for (char *q = (char *)p; n--; ++q) *q = c;
  return p;
}
static void *__builtin_memmove(void *p, const void *s, unsigned long n) {
  char *to = (char *)p;
  const char *from = (const char *)s;
  if (to <= from) while (n--) *to++ = *from++;
  else while (n--) to[n] = from[n];
  return p;
}
static void *__builtin_memcpy(void *p, const void *s, unsigned long n) { return __builtin_memmove(p, s, n); }
static int __builtin_memcmp(const void *p, const void *q, unsigned long n) {
  const unsigned char *a = (const unsigned char *)p, *b = (const unsigned char *)q;
  for (; n--; ++a, ++b)
    if (*a != *b) return *a - *b;
  return 0;
}
static void *__builtin_memchr(const void *p, int c, unsigned long n) {
  for (const char *a = (const char *)p; n--; ++a)
    if (*a == char(c)) return (void *)a;
  return 0;
}
static unsigned long __builtin_strlen(const char *s) {
  unsigned long n = 0;
  while (s[n]) ++n;
  return n;
}
static int __builtin_strcmp(const char *a, const char *b) {
  while (*a && *a == *b) ++a, ++b;
  return (unsigned char)*a - (unsigned char)*b;
}
static void __builtin_unreachable() { }
static int __builtin_popcountl(unsigned long x) { int n = 0; for (; x; x &= x - 1) ++n; return n; }
static int __builtin_clz(unsigned x) { int n = 32; for (; x; x /= 2) --n; return n; }
static int __builtin_clzl(unsigned long x) { int n = 64; for (; x; x /= 2) --n; return n; }
static int __builtin_clzll(unsigned long long x) { int n = 64; for (; x; x /= 2) --n; return n; }
template <class T> static inline T *__builtin_addressof(T &x) { return (T *)&(char &)x; }
template <class T, class N> static inline T __atomic_fetch_add(volatile T *p, N n, int) { T old = *p; *p += n; return old; }
template <class T> static inline T __atomic_load_n(const volatile T *p, int) { return *p; }
template <class T, class N> static inline void __atomic_store_n(volatile T *p, N n, int) { *p = n; }
template <class T, class N> static inline T __atomic_fetch_sub(volatile T *p, N n, int) { T old = *p; *p -= n; return old; }
template <class T> static inline bool __atomic_compare_exchange_n(volatile T *p, T *old, T now, bool, int, int) {
  if (*p != *old) return *old = *p, false;
  *p = now;
  return true;
}
static inline bool __atomic_test_and_set(volatile void *p, int) { bool old = *(volatile bool *)p; *(volatile bool *)p = true; return old; }
static inline void __atomic_clear(volatile void *p, int) { *(volatile bool *)p = false; }
template <class T> inline T __atomic_add_fetch(T *p, int v, int) { return *p += v; }
inline int __builtin_ctzl(unsigned long x) { int n = 0; while (!(x & 1)) x >>= 1, ++n; return n; }
