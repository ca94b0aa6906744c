// Further kernels by which GPU code is measured. These use local and private memory, long counters, and other lanes.
kernel void tiles(global const float* restrict a, global const float* restrict b, global float* restrict c, int n) {
  local float x[8][8], y[8][8];
  int row = get_global_id(1), column = get_global_id(0), i = get_local_id(1), k = get_local_id(0);
  float sum = 0;
  for (int t = 0; t < n; t += 8) {
    x[i][k] = a[row * n + t + k];
    y[i][k] = b[(t + i) * n + column];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int j = 0; j < 8; ++j) sum += x[i][j] * y[j][k];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  c[row * n + column] = sum;
}

// Of a matrix of 4 * 4, beside which another one becomes the result. The largest number of each column divides.
kernel void inverse(global float4* restrict out, global const float4* restrict in) {
  float m[4][8];
  uint first = 4 * get_global_id(0);
  for (int r = 0; r < 4; ++r) {
    vstore4(in[first + r], 0, m[r]);
    vstore4((float4)(r == 0, r == 1, r == 2, r == 3), 1, m[r]);
  }
  for (int c = 0; c < 4; ++c) {
    int largest = c;
    for (int r = c + 1; r < 4; ++r)
      if (fabs(m[r][c]) > fabs(m[largest][c])) largest = r;
    for (int k = 0; k < 8; ++k) {
      float other = m[c][k];
      m[c][k] = m[largest][k];
      m[largest][k] = other;
    }
    float factor = 1 / m[c][c];
    for (int k = 0; k < 8; ++k) m[c][k] *= factor;
    for (int r = 0; r < 4; ++r) {
      if (r == c) continue;
      float part = m[r][c];
      for (int k = 0; k < 8; ++k) m[r][k] -= part * m[c][k];
    }
  }
  for (int r = 0; r < 4; ++r) out[first + r] = vload4(1, m[r]);
}

// All lanes read the same words, which a counter of 64 bits finds.
kernel void checksum(global uint* restrict out, global const uint* restrict in, long n) {
  uint sum = get_global_id(0);
  for (long i = 0; i < n; ++i) sum = 31 * sum + in[i];
  out[get_global_id(0)] = sum;
}

// Each lane changes its own array at places of its own.
kernel void histogram(global uint* restrict out, global const uint* restrict in, uint n) {
  uint count[32], first = n * get_global_id(0), most = 0;
  for (uint i = 0; i < 32; ++i) count[i] = 0;
  for (uint i = 0; i < n; ++i) ++count[in[first + i] >> 27];
  for (uint i = 0; i < 32; ++i) most = max(most, count[i]);
  out[get_global_id(0)] = most;
}

// A sum over the lanes of a wave: each adds what the one has whose number differs in one bit, for one bit after the other.
uint __zoril_lane_id_u32(void);
uint __zoril_receivelane_u32(uint, uint, uint, uint);
kernel void lanes(global uint* restrict out, global const uint* restrict in) {
  uint sum = in[get_global_id(0)], lane = __zoril_lane_id_u32();
  for (uint bit = 1; bit < 64; bit *= 2) sum += __zoril_receivelane_u32(sum, lane ^ bit, 0, 0);
  out[get_global_id(0)] = sum;
}
