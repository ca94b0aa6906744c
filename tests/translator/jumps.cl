// Jumps to labels whose address is taken, and jumps out of blocks whose variables have the attribute "cleanup".
// RUN: %run -o '-w -Wf,--relax' %s i32[9]:0 | FileCheck %s
// RUN: %run -t gpus -o '-w -Wf,--relax' %s i32[9]:0 | FileCheck %s
// CHECK: i32[]:21321,21321,219,21143,21,9431,32,17,9431
int visit(int by_distance) {
  static void* const t[] = {&&one, &&two, &&three};
  static const int distances[] = {0, &&two - &&one, &&three - &&one};
  int r = 0, i = 4;
next:
  if (i < 0) return r;
  if (by_distance) goto *(&&one + distances[i-- % 3]);
  goto *t[i-- % 3];
one: r = r * 10 + 1; goto next;
two: r = r * 10 + 2; goto next;
three: r = r * 10 + 3; goto next;
}

struct note { int* trace; int number; };
void write(struct note* n) { *n->trace = *n->trace * 10 + n->number; }
#define NOTE(number) struct note n##number __attribute__((cleanup(write))) = {&trace, number}

int out_of_two(void) {
  int trace = 0;
  {
    NOTE(1);
    { NOTE(2); goto out; }
  }
out:
  return trace * 10 + 9;
}
int within_and_out(int again) {
  int trace = 0;
  {
    NOTE(3);
    {
      NOTE(4);
    back:;
      { NOTE(1); if (again--) { NOTE(2); goto back; } }
      goto out;
    }
  }
out:
  return trace / 10 * 10 + 3;
}
int backwards(void) {              // past the declaration: the variable ends, and begins again
  int trace = 0, i = 2;
again:;
  NOTE(1);
  i--;
  n1.number = i + 1;
  if (i) goto again;
  return trace * 10 + n1.number;   // before the last one is gone
}
int computed(int i) {
  void* const t[] = {&&inside, &&outside};
  int trace = 9;
  {
    NOTE(1);
    {
      NOTE(3);
      { NOTE(4); goto *t[i]; }
    inside:;
    }
  }
outside:
  return trace;
}
int value(void) {
  int trace = 0;
  int v = ({ NOTE(3); NOTE(2); trace = 1; n2.number + trace; });   // 3; then the trace is 123
  return v * 10 + trace % 100 - 21;
}
struct note structure(int* out) {
  return ({ struct note n __attribute__((cleanup(write))) = {out, 7}; n.number = 8; n; });
}
kernel void k(global int* o) {
  o[0] = visit(0);
  o[1] = visit(1);
  o[2] = out_of_two();
  o[3] = within_and_out(1);
  o[4] = backwards();
  o[5] = computed(0);
  o[6] = value();
  int n = 0;
  struct note s = structure(&n);
  o[7] = n + s.number + 1;
  o[8] = computed(1);
}
