// Microsoft's __try: __finally runs however the block ends, and __except takes what the program throws.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -Wf,--exceptions -x vuz++ -Wf,--microsoft -O$l" %s i32[28]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:17982798,2,198298,2,19,101,19,201,1929,2,12,0,123,1,124,2,136,8,136,1,1356356,7,13636,7,136,7,134563456,7
// Without exceptions, in C++ and in C:
// RUN: for x in "-x vuz++" ""; do for l in 0 3; do \
// RUN:   %run -k test -o "-w -Wf,--opencl=0 $x -Wf,--microsoft -DNO_THROW -O$l" %s i32[28]:0; done; done | FileCheck %s --check-prefix=PLAIN
// PLAIN-COUNT-4: i32[]:17982798,2,198298,2,19,101,19,201,1929,2,12,0,12,0,12,0,136,8,136,1,1356356,7,13636,7,136,7,134563456,7
static int log;

static int leave(int way) {
  int ended = 0;
  for (int i = 1; i < 3; ++i) {
    __try {
      log = log * 10 + i;
      if (way == 1) __leave;
      if (way == 2) { ended = 100; break; }
      if (way == 3) return 200 + i;
      if (way == 4) continue;
      log = log * 10 + 7;
    } __finally {
      log = log * 10 + 9;
      ended++;
    }
    log = log * 10 + 8;
  }
  return ended;
}

#ifdef NO_THROW
#define throw (void)
#endif
static int take(int way) {
  __try {
    __try { log = 1; if (way) throw way; }
    __finally { log = log * 10 + 2; }
  } __except (way == 1 ? 1 : 0) {
    log = log * 10 + 3;
    return 1;
  }
  return 0;
}

static int pass(int way) {
#ifdef NO_THROW
  return take(way);
#else
  try { return take(way); } catch (int x) { log = log * 10 + 4; return x; }
#endif
}

// Ways out of both blocks, and of the inner one alone.
static int leave_two(int way) {
  int i = 0;
again:
  while (i++ < 2) {
    __try {
      __try {
        if (way == 0) goto out;
        if (way == 1) return log;
        if (way == 2) goto inner;
        if (way == 3) goto again;
        if (way == 4) break;
      } __finally { log = log * 10 + 3; }
      log = log * 10 + 4;
    inner:
      log = log * 10 + 5;
    } __finally {
      for (int k = 0; k < 3; ++k) { if (k == 1) break; log = log * 10 + 6; }
    }
  }
  return 7;
out:
  return 8;
}

#ifdef __cplusplus
extern "C"
#endif
void test(int *out) {
  for (int way = 0; way < 5; ++way) { log = 0; out[2 * way + 1] = leave(way); out[2 * way] = log; }
  for (int way = 0; way < 3; ++way) { log = 0; out[2 * way + 11] = pass(way); out[2 * way + 10] = log; }
  for (int way = 0; way < 6; ++way) { log = 1; out[2 * way + 17] = leave_two(way); out[2 * way + 16] = log; }
}
