// What one kernel writes into a pipe, the next one reads.
// RUN: %run -k write,read -g 12 -l 4 -o '-cl-std=CL2.0 -w' %s pipe:4,10 pipe:12,12 pipe:12,100 i32[8]:0 | FileCheck %s
// RUN: %run -k write,read,write,read -g 12 -l 4 -o '-cl-std=CL2.0 -w -O0' %s pipe:4,10 pipe:12,12 pipe:12,100 i32[8]:0 | FileCheck --check-prefix=TWICE %s
// RUN: %spircc --today -cl-std=CL2.0 %s > %t.ll && %run -k write,read -g 12 -l 4 %t.ll pipe:4,10 pipe:12,12 pipe:16,100 i32[8]:0 | FileCheck %s
// CHECK: i32[]:55,10,2,66,132,12,0,9
// TWICE: i32[]:110,20,4,132,264,24,0,18
struct packet { int a; short b; char c[5]; };
kernel void write(write_only pipe int p, write_only pipe struct packet q, write_only pipe float3 r, global int* o) {
  const int i = get_global_id(0);
  // Ten find room. They bring the numbers from 1 to 10, whoever they are.
  global int* next = o + 7;
  int failed = 0, number = 1 + get_pipe_num_packets(p);
  if (write_pipe(p, &number)) atomic_inc(o + 2);
  struct packet s = {i, 2 * i, {1, 2, 3, 4, 5}};
  reserve_id_t id = work_group_reserve_write_pipe(q, 4);
  if (!is_valid_reserve_id(id) || write_pipe(q, id, get_local_id(0), &s)) atomic_inc(o + 6);
  work_group_commit_write_pipe(q, id);
  float3 f = (float3)(i, 1, 2);
  if (i < 3) write_pipe(r, &f);
}
kernel void read(read_only pipe int p, read_only pipe struct packet q, read_only pipe float3 r, global int* o) {
  int number;
  if (!read_pipe(p, &number)) atomic_add(o, number), atomic_inc(o + 1);
  reserve_id_t id = reserve_read_pipe(q, 1);
  struct packet s;
  if (is_valid_reserve_id(id) && !read_pipe(q, id, 0, &s) && s.c[4] == 5) {
    atomic_add(o + 3, s.a);
    atomic_add(o + 4, s.b);
    atomic_inc(o + 5);
  }
  commit_read_pipe(q, id);
  float3 f;
  if (!read_pipe(r, &f)) atomic_add(o + 7, (int)(f.x + f.z));
  if (get_pipe_max_packets(r) != 100) atomic_inc(o + 6);
}
