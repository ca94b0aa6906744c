// A class for vectors costs nothing: both programs execute the same number of instructions.
// RUN: for t in deverel hestel; do for o in "-x vuz++" "-DC"; do %run -t $t -c -o "$o" -g 2 -l 2 %s \
// RUN:   f32[8]:1,2,3,4,5,6,7,8 f32[8]:1,2,3,4,5,6,7,8 i32:2 f32:0.5 | grep -E "instructions|f32" > %t.$t"$o"; done; done
// RUN: cmp "%t.deverel-x vuz++" %t.deverel-DC && cmp "%t.hestel-x vuz++" %t.hestel-DC
#ifdef __cplusplus
struct Vec {
  float x, y, z;
  Vec(float a, float b, float c) : x(a), y(b), z(c) {}
  Vec operator+(const Vec &o) const { return Vec(x + o.x, y + o.y, z + o.z); }
  Vec operator-(const Vec &o) const { return Vec(x - o.x, y - o.y, z - o.z); }
  Vec operator*(float f) const { return Vec(x * f, y * f, z * f); }
  float dot(const Vec &o) const { return x * o.x + y * o.y + z * o.z; }
  Vec &operator+=(const Vec &o) { x += o.x; y += o.y; z += o.z; return *this; }
};
kernel void k(global float4 *bodies, global float4 *speeds, int n, float dt) {
  int i = get_global_id(0);
  float4 b = bodies[i], s = speeds[i];
  Vec p(b.x, b.y, b.z), v(s.x, s.y, s.z), a(0, 0, 0);
  for (int j = 0; j < n; ++j) {
    float4 o = bodies[j];
    Vec d = Vec(o.x, o.y, o.z) - p;
    float r = rsqrt(d.dot(d) + 0.01f);
    a += d * (o.w * r * r * r);
  }
  p += v * dt + a * (0.5f * dt * dt);
  v += a * dt;
  bodies[i] = (float4)(p.x, p.y, p.z, b.w);
  speeds[i] = (float4)(v.x, v.y, v.z, s.w);
}
#else
kernel void k(global float4 *bodies, global float4 *speeds, int n, float dt) {
  int i = get_global_id(0);
  float4 b = bodies[i], s = speeds[i];
  float ax = 0, ay = 0, az = 0;
  for (int j = 0; j < n; ++j) {
    float4 o = bodies[j];
    float dx = o.x - b.x, dy = o.y - b.y, dz = o.z - b.z;
    float r = rsqrt(dx * dx + dy * dy + dz * dz + 0.01f);
    float f = o.w * r * r * r;
    ax += dx * f; ay += dy * f; az += dz * f;
  }
  float h = 0.5f * dt * dt;
  float4 p = (float4)(b.x + (s.x * dt + ax * h), b.y + (s.y * dt + ay * h), b.z + (s.z * dt + az * h), b.w);
  float4 q = (float4)(s.x + ax * dt, s.y + ay * dt, s.z + az * dt, s.w);
  bodies[i] = p; speeds[i] = q;
}
#endif
