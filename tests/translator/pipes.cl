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
