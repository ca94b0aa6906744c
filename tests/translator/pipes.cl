// The functions of pipes are those of the packet's size.
// RUN: %ir --march=gpu-64 --opencl=2.0 %s | grep 'call.*pipe' | FileCheck %s
kernel void k(global int* p, global int* x, global float3* q, global float3* y) {
  // CHECK: call {{.*}} @__reserve_read_pipe_internal_4(i32 addrspace(1)* %{{.*}}, i32 7)
  reserve_id_t id = reserve_read_pipe(p, 7);
  // CHECK: call i32 @__read_pipe_internal_4(
  x[0] = read_pipe(p, x);
  // CHECK: call i32 @__write_pipe_internal_12(
  x[0] += write_pipe(q, y);
  // CHECK: call i32 @__read_pipe_reserved_internal_12({{.*}}, i32 2, <3 x float>
  x[0] += read_pipe(q, id, 2, y);
  // CHECK: call void @__work_group_commit_write_pipe_internal_12(
  work_group_commit_write_pipe(q, id);
  // CHECK: call i32 @__get_pipe_num_packets_internal_4(
  x[1] = get_pipe_num_packets(p);
}

// A pipe takes packets of any type from any address space.
struct packet { int a, b, c; };
kernel void pipes(read_only pipe short p, write_only pipe struct packet q, pipe float4 r, local float4* l) {
  // CHECK: call i32 @__read_pipe_internal_2(i16 addrspace(1)* %{{.*}}, i16* %x)
  short x;
  read_pipe(p, &x);
  // CHECK: call i32 @__write_pipe_internal_user({{.*}}, %struct.packet* %s, i32 12, i32 4)
  struct packet s = {x, x, x};
  write_pipe(q, &s);
  // CHECK: call i32 @__read_pipe_internal_16(
  read_pipe(r, l);
}

// A pipe whose packets nobody reads here.
struct unread { int a[5]; };
kernel void waiting(read_only pipe struct unread p, global uint* count) {
  // CHECK: call i32 @__get_pipe_num_packets_internal_user({{.*}}, i32 20)
  count[0] = get_pipe_num_packets(p);
}
