// Work of kernels, one call a work-item. work_items.cpp compares the code that this library makes of it with clang's.
#define W 64
typedef unsigned uint;

void mandelbrot(const float* in, float* out, uint id) {
  const float cx = (id % W) * (3.0f / W) - 2.25f, cy = (id / W) * (2.5f / W) - 1.25f;
  float x = 0, y = 0;
  int i = 0;
  for (; i < 256 && x * x + y * y < 4; ++i) {
    const float next = x * x - y * y + cx;
    y = 2 * x * y + cy;
    x = next;
  }
  out[id] = i;
}

void product(const float* in, float* out, uint id) {
  const uint row = id / W, column = id % W;
  float sum = 0;
  for (uint i = 0; i < W; ++i) sum += in[row * W + i] * in[i * W + column];
  out[id] = sum;
}

void bodies(const float* in, float* out, uint id) {
  const float x = in[3 * id], y = in[3 * id + 1], z = in[3 * id + 2];
  float ax = 0, ay = 0, az = 0;
  for (uint i = 0; i < 256; ++i) {
    const float dx = in[3 * i] - x, dy = in[3 * i + 1] - y, dz = in[3 * i + 2] - z;
    const float distance = dx * dx + dy * dy + dz * dz + 0.01f;
    const float force = 1 / (distance * __builtin_sqrtf(distance));
    ax += dx * force;
    ay += dy * force;
    az += dz * force;
  }
  out[id] = ax + ay + az;
}

static uint rotate(uint x, uint n) { return x << n | x >> (32 - n); }

void hash(const float* in, float* out, uint id) {
  uint w[80], a = 0x67452301, b = 0xefcdab89, c = 0x98badcfe, d = 0x10325476, e = 0xc3d2e1f0;
  for (uint i = 0; i < 16; ++i) w[i] = id * 0x9e3779b9 + i;
  for (uint i = 16; i < 80; ++i) w[i] = rotate(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
  for (uint i = 0; i < 80; ++i) {
    const uint f = i < 20 ? (b & c) | (~b & d) : i < 40 ? b ^ c ^ d : i < 60 ? (b & c) | (b & d) | (c & d) : b ^ c ^ d;
    const uint k = i < 20 ? 0x5a827999 : i < 40 ? 0x6ed9eba1 : i < 60 ? 0x8f1bbcdc : 0xca62c1d6;
    const uint next = rotate(a, 5) + f + e + k + w[i];
    e = d, d = c, c = rotate(b, 30), b = a, a = next;
  }
  out[id] = (a ^ b ^ c ^ d ^ e) >> 8;
}

void sort(const float* in, float* out, uint id) {
  float v[32];
  for (uint i = 0; i < 32; ++i) v[i] = in[(id * 7 + i * 13) % (W * W)];
  for (uint i = 1; i < 32; ++i) {
    const float x = v[i];
    uint k = i;
    for (; k > 0 && v[k - 1] > x; --k) v[k] = v[k - 1];
    v[k] = x;
  }
  out[id] = v[16];
}

void blur(const float* in, float* out, uint id) {
  const int x = id % W, y = id / W;
  float sum = 0;
  for (int dy = -2; dy <= 2; ++dy)
    for (int dx = -2; dx <= 2; ++dx) {
      const int sx = x + dx < 0 ? 0 : x + dx >= W ? W - 1 : x + dx, sy = y + dy < 0 ? 0 : y + dy >= W ? W - 1 : y + dy;
      sum += in[sy * W + sx] * (3 - (dx < 0 ? -dx : dx)) * (3 - (dy < 0 ? -dy : dy));
    }
  out[id] = sum / 81;
}
