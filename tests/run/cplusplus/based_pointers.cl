// Microsoft's __based(p) T *q holds how far its object lies behind what p points to. So a whole list can move.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -x vuz++ -Wf,--microsoft -O$l" %s i32[8]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:4,104,1,104,101,1,109,1
static char *base;
struct N { int v; struct N __based(base) *next; };
typedef N __based(base) *link;

static link behind(link n) { return n->next; }

extern "C" void test(int *out) {
  N nodes[4], moved[4];
  base = (char *)nodes;
  for (int i = 0; i < 4; ++i) { nodes[i].v = i * i; nodes[i].next = &nodes[(i + 1) % 4]; }
  out[0] = nodes[0].next->next->v;
  for (int i = 0; i < 4; ++i) { moved[i] = nodes[i]; moved[i].v += 100; }
  base = (char *)moved;
  out[1] = moved[0].next->next->v;
  out[2] = moved[3].next == moved;
  link q = &moved[1];
  q++;
  out[3] = q->v;
  out[4] = (q - 1)->v;
  out[5] = q == &moved[2] && sizeof q == sizeof(N *);
  out[6] = behind(q)->v;
  N *plain = behind(behind(q));
  out[7] = plain == moved;
}
