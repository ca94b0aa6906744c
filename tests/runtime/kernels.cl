// What runtime.c runs. Each kernel wants something else of its runtime.
typedef struct {
  char step;
  int start;
  float2 factor;
} Line;

kernel void add(global const float* x, global const float* y, global float* sum) {
  const size_t i = get_global_id(0);
  sum[i] = x[i] + y[i];
}

kernel void weigh(float3 weight, global const float4* x, global float* y, uchar shift) {
  const size_t i = get_global_id(0);
  y[i] = dot(weight, x[i].xyz) + shift;
}

kernel void draw(Line line, global float* y) {
  const size_t i = get_global_id(0);
  y[i] = (line.start + (int)i * line.step) * line.factor.x + line.factor.y;
}

kernel void sumUp(global const int* x, local int* part, global int* sums) {
  const size_t i = get_local_id(0);
  part[i] = x[get_global_id(0)];
  for (size_t rest = get_local_size(0) / 2; rest; rest /= 2) {
    barrier(CLK_LOCAL_MEM_FENCE);
    if (i < rest) part[i] += part[i + rest];
  }
  if (!i) sums[get_group_id(0)] = part[0];
}

kernel __attribute__((reqd_work_group_size(8, 1, 1))) void reverse(global int* x) {
  local int copy[8];
  const size_t i = get_local_id(0);
  copy[i] = x[get_global_id(0)];
  barrier(CLK_LOCAL_MEM_FENCE);
  x[get_global_id(0)] = copy[7 - i];
}

kernel void transpose(global const int* x, global int* y) {
  const size_t i = get_global_id(0), k = get_global_id(1);
  y[i * get_global_size(1) + k] = x[k * get_global_size(0) + i];
}

kernel void count(global const uchar* x, volatile global int* counts) {
  atomic_inc(&counts[x[get_global_id(0)] % 8]);
}

kernel void lookUp(constant int* table, global int* x) {
  x[get_global_id(0)] = table[x[get_global_id(0)] & 7];
}

constant int kSquares[] = {0, 1, 4, 9, 16, 25, 36, 49};
kernel void square(global int* x) {
  x[get_global_id(0)] = kSquares[x[get_global_id(0)] & 7];
}

kernel void magnify(read_only image2d_t from, sampler_t sampler, global float4* to) {
  const int i = get_global_id(0);
  to[i] = read_imagef(from, sampler, (float2)(i % 8 + 0.5f, i / 8 + 0.5f) / 8);
}

constant sampler_t kExact = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
kernel void invert(read_only image2d_t from, write_only image2d_t to) {
  const int2 place = {get_global_id(0), get_global_id(1)};
  write_imagef(to, place, 1 - read_imagef(from, kExact, place));
}
