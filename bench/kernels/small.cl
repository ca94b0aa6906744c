// What people write first: kernels of 10 to 50 lines. A blank line ends each program.
kernel void blur(global float4* out, global const float4* in, int w, int h) {
  int x = get_global_id(0), y = get_global_id(1);
  if (x >= w || y >= h) return;
  float4 sum = 0;
  float weights = 0;
  for (int j = -2; j <= 2; ++j)
    for (int i = -2; i <= 2; ++i) {
      int u = x + i, v = y + j;
      if (u < 0 || v < 0 || u >= w || v >= h) continue;
      float weight = 1.0f / (1 + i * i + j * j);
      sum += in[v * w + u] * weight;
      weights += weight;
    }
  out[y * w + x] = sum / weights;
}

#define TILE 16
kernel void product(global float* c, global const float* a, global const float* b, int n) {
  local float as[TILE][TILE], bs[TILE][TILE];
  int x = get_local_id(0), y = get_local_id(1);
  int column = get_group_id(0) * TILE + x, row = get_group_id(1) * TILE + y;
  float sum = 0;
  for (int t = 0; t < n / TILE; ++t) {
    as[y][x] = a[row * n + t * TILE + x];
    bs[y][x] = b[(t * TILE + y) * n + column];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int k = 0; k < TILE; ++k) sum += as[y][k] * bs[k][x];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  c[row * n + column] = sum;
}

kernel void reduction(global int* out, global const int* in, local int* part, int n) {
  int l = get_local_id(0), size = get_local_size(0), sum = 0;
  for (int i = get_global_id(0); i < n; i += get_global_size(0)) sum += in[i];
  part[l] = sum;
  for (int s = size / 2; s > 0; s /= 2) {
    barrier(CLK_LOCAL_MEM_FENCE);
    if (l < s) part[l] += part[l + s];
  }
  if (l == 0) out[get_group_id(0)] = part[0];
}

typedef struct { float4 place, speed; } Body;
float4 pull(float4 a, float4 b) {
  float4 d = b - a;
  float r = d.x * d.x + d.y * d.y + d.z * d.z + 0.01f;
  return d * (b.w / (r * r));
}
kernel void bodies(global Body* out, global const Body* in, int n, float step) {
  int i = get_global_id(0);
  Body me = in[i];
  float4 force = 0;
  for (int k = 0; k < n; ++k) force += pull(me.place, in[k].place);
  float mass = me.place.w;
  me.speed += force * step;
  me.place += me.speed * step;
  me.place.w = mass;
  out[i] = me;
}

kernel void histogram(global uint* out, global const uchar* in, int n) {
  local uint counts[256];
  int l = get_local_id(0), size = get_local_size(0);
  for (int i = l; i < 256; i += size) counts[i] = 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = get_global_id(0); i < n; i += get_global_size(0)) {
    uchar value = in[i];
    if (value & 0x80) value = 255 - value;
    ++counts[value];
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = l; i < 256; i += size) out[get_group_id(0) * 256 + i] = counts[i];
}

constant uint polynomial = 0xedb88320;
kernel void checksums(global uint* out, global const uchar* in, global const int* begins, int n) {
  int i = get_global_id(0);
  if (i >= n) return;
  uint crc = ~0u;
  for (int k = begins[i]; k < begins[i + 1]; ++k) {
    crc ^= in[k];
    for (int bit = 0; bit < 8; ++bit)
      if (crc & 1) crc = crc >> 1 ^ polynomial;
      else crc >>= 1;
  }
  out[i] = ~crc;
}

int alive(global const uchar* in, int x, int y, int w, int h) {
  return in[(y + h) % h * w + (x + w) % w];
}
kernel void life(global uchar* out, global const uchar* in, int w, int h) {
  int x = get_global_id(0), y = get_global_id(1), neighbours = 0;
  for (int j = -1; j <= 1; ++j)
    for (int i = -1; i <= 1; ++i)
      if (i || j) neighbours += alive(in, x + i, y + j, w, h);
  switch (neighbours) {
    case 2: out[y * w + x] = alive(in, x, y, w, h); break;
    case 3: out[y * w + x] = 1; break;
    default: out[y * w + x] = 0;
  }
}

kernel void sobel(global uchar4* out, global const uchar4* in, int w, int h) {
  int x = get_global_id(0), y = get_global_id(1), at = y * w + x;
  if (x < 1 || y < 1 || x >= w - 1 || y >= h - 1) return;
  int gx = 0, gy = 0;
  for (int i = -1; i <= 1; ++i) {
    int weight = i ? 1 : 2;
    gx += weight * (in[at + i * w + 1].x - in[at + i * w - 1].x);
    gy += weight * (in[at + w + i].x - in[at - w + i].x);
  }
  int edge = (gx < 0 ? -gx : gx) + (gy < 0 ? -gy : gy);
  if (edge > 255) edge = 255;
  out[at] = (uchar4)(edge, edge, edge, 255);
}

kernel void mandelbrot(global uchar4* out, int w, int h, float zoom, int most) {
  int px = get_global_id(0), py = get_global_id(1);
  float cx = (px - w / 2) * zoom, cy = (py - h / 2) * zoom;
  float x = 0, y = 0;
  int i = 0;
  while (i < most && x * x + y * y < 4) {
    float t = x * x - y * y + cx;
    y = 2 * x * y + cy;
    x = t;
    ++i;
  }
  if (i == most) out[py * w + px] = (uchar4)(0, 0, 0, 255);
  else out[py * w + px] = (uchar4)(i * 7, i * 5, i * 3, 255);
}

kernel void sort_step(global uint2* data, int stage, int step) {
  uint i = get_global_id(0);
  uint distance = 1u << (step - 1);
  uint left = i % distance + i / distance * 2 * distance;
  uint right = left + distance;
  uint2 a = data[left], b = data[right];
  int up = (i >> (stage - 1) & 1) == 0;
  if (a.x > b.x == up) {
    data[left] = b;
    data[right] = a;
  }
}

kernel void cosines(global float* out, global const float* in, constant float* table) {
  float column[8], result[8];
  int block = get_global_id(0);
  global const float* from = in + block * 64;
  for (int x = 0; x < 8; ++x) {
    for (int y = 0; y < 8; ++y) column[y] = from[y * 8 + x];
    for (int k = 0; k < 8; ++k) {
      float sum = 0;
      for (int y = 0; y < 8; ++y) sum += column[y] * table[k * 8 + y];
      result[k] = sum;
    }
    for (int k = 0; k < 8; ++k) out[block * 64 + k * 8 + x] = result[k];
  }
}

kernel void find(global int* places, global const char* text, int length, constant char* word, int wordLength) {
  int i = get_global_id(0);
  places[i] = 0;
  if (i + wordLength > length) return;
  for (int k = 0; k < wordLength; ++k) {
    char a = text[i + k], b = word[k];
    if (a >= 'A' && a <= 'Z') a += 'a' - 'A';
    if (b >= 'A' && b <= 'Z') b += 'a' - 'A';
    if (a != b) return;
  }
  places[i] = 1;
}
