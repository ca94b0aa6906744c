// Kernels that need many registers, with as many as there are and with few, and with functions that keep their calls.
//
// RUN: %run -k sha512 -g 2 %s u32[32]:0 | FileCheck --check-prefix HASH %s
// RUN: %run -t gpus -k sha512 -g 2 %s u32[32]:0 | FileCheck --check-prefix HASH %s
// RUN: %run -t gpus -k sha512 -g 2 -o '-O2 -fsc-keep-calls -limit-vector-registers=24 -limit-scalar-registers=48' %s u32[32]:0 | FileCheck --check-prefix HASH %s
// HASH: u32[]:2481281810,3498296154,2857765746,3656142243,3414269095,3401528882,418853671,2390321380,391945341,1468023511,3182974986,2249490641,90189811,1108862959,2208129628,3469118945,4020552294,1319924631,3053303756,1032606969,1796752199,863264543,3404323876,91315905,3371337107,4125515433,4196996864,1986208199,1226667692,3263130140,3257047881,3516499985
constant ulong kRounds[80] = {
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc,
    0x3956c25bf348b538, 0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118,
    0xd807aa98a3030242, 0x12835b0145706fbe, 0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2,
    0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235, 0xc19bf174cf692694,
    0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5,
    0x983e5152ee66dfab, 0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4,
    0xc6e00bf33da88fc2, 0xd5a79147930aa725, 0x06ca6351e003826f, 0x142929670a0e6e70,
    0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed, 0x53380d139d95b3df,
    0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30,
    0xd192e819d6ef5218, 0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8,
    0x19a4c116b8d2d0c8, 0x1e376c085141ab53, 0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8,
    0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373, 0x682e6ff3d6b2b8a3,
    0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b,
    0xca273eceea26619c, 0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178,
    0x06f067aa72176fba, 0x0a637dc5a2c898a6, 0x113f9804bef90dae, 0x1b710b35131c471b,
    0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc, 0x431d67c49c100d4c,
    0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817,
};

ulong turn(ulong x, uint by) { return x >> by | x << (64 - by); }

// Of the text "work-item N".
kernel void sha512(global uint* digests) {
  const ulong start[8] = {0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b,
                     0xa54ff53a5f1d36f1, 0x510e527fade682d1, 0x9b05688c2b3e6c1f,
                     0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};
  ulong w[16] = {0x776f726b2d697465, 0x6d20308000000000 + ((ulong)get_global_id(0) << 40)};
  w[15] = 8 * 11;
  ulong s[8];
  for (int i = 0; i < 8; ++i) s[i] = start[i];
  for (int round = 0; round < 80; ++round) {
    const int i = round % 16;
    if (round >= 16) {
      const ulong a = w[(i + 1) % 16], b = w[(i + 14) % 16];
      w[i] += (turn(a, 1) ^ turn(a, 8) ^ a >> 7) + w[(i + 9) % 16] + (turn(b, 19) ^ turn(b, 61) ^ b >> 6);
    }
    const ulong e = s[4], a = s[0];
    const ulong t = s[7] + (turn(e, 14) ^ turn(e, 18) ^ turn(e, 41)) + bitselect(s[6], s[5], e) + kRounds[round] + w[i];
    const ulong u = (turn(a, 28) ^ turn(a, 34) ^ turn(a, 39)) + (a & s[1] | s[2] & (a | s[1]));
    for (int j = 7; j > 0; --j) s[j] = s[j - 1];
    s[4] += t;
    s[0] = t + u;
  }
  for (int i = 0; i < 8; ++i) {
    digests[16 * get_global_id(0) + 2 * i] = (s[i] + start[i]) >> 32;
    digests[16 * get_global_id(0) + 2 * i + 1] = s[i] + start[i];
  }
}

// Each work-item has 8 × 8 elements of the product in registers, and adds them up at the end.
// RUN: %run -k product -g 2,2 -l 2,2 %s f32[32]:0 | FileCheck --check-prefix PRODUCT %s
// RUN: %run -t gpus -k product -g 2,2 -l 2,2 %s f32[32]:0 | FileCheck --check-prefix PRODUCT %s
// RUN: %run -t gpus -k product -g 2,2 -l 2,2 -o '-O2 -limit-vector-registers=24' %s f32[32]:0 | FileCheck --check-prefix PRODUCT %s
// PRODUCT: f32[]:411,344,467,612,719,691,593,581,467,471,586,627,726,699,411,344,467,612,719,691,593,581,467,471,586,627,726,699,411,344,467,612
kernel void product(global float* rows) {
  const int n = 16, x = 8 * get_global_id(0), y = 8 * get_global_id(1);
  float sum[8][8] = {0};
#pragma unroll 1
  for (int k = 0; k < n; ++k) {
    float a[8], b[8];
    for (int i = 0; i < 8; ++i) a[i] = ((y + i) * n + k) % 7 - 2, b[i] = (k * n + x + i) % 5 - 1;
    for (int i = 0; i < 8; ++i)
      for (int j = 0; j < 8; ++j) sum[i][j] += a[i] * b[j];
  }
  for (int i = 0; i < 8; ++i) {
    float all = 0;
    for (int j = 0; j < 8; ++j) all += (j + 1) * sum[i][j];
    rows[2 * (y + i) + x / 8] = all;
  }
}

// Nothing can be spilled before a wave knows where its private memory lies, and that takes registers, too.
// RUN: %run -t orbeck -k twice_full -g 64 -l 64 -o -w %s i32[1600]:3 i32[1024]:0 | sed 's/.*,//' | FileCheck --check-prefix FULL %s
// FULL: 75
#define EACH(X) X(0) X(1) X(2) X(3) X(4) X(5) X(6) X(7) X(8) X(9) X(10) X(11) X(12) X(13) X(14)
#define LOAD(i) int16 row##i = p[i] + sum;
#define MOST(i) sum = max(sum, row##i);
#define LEAST(i) sum = min(sum, row##i);
__attribute__((noinline)) int16 full(global int16 *p, int16 sum) {
  EACH(LOAD) EACH(MOST) EACH(LEAST)
  return sum;
}
kernel void twice_full(global int16 *in, global int16 *out) {
  const int i = get_global_id(0);
  const int16 own = in[i], once = full(in + i, own) + own;
  out[i] = once + full(in + i, (int16)(get_local_id(0)));
}

// Code that isn't optimised keeps each value for another block in a place of its own. All of them don't fit.
// RUN: %run -t deverel -k steps -o -O0 %s i32[32]:3 | FileCheck --check-prefix STEPS %s
// STEPS: i32[]:-299324535,-299324535,
#define TIMES_8(x) x x x x x x x x
kernel void steps(global uint16 *p) {
  uint16 sum = p[0];
  TIMES_8(TIMES_8(TIMES_8(if (sum.s0 & 4) sum = sum * 5 + p[1]; else sum ^= p[1] << 1;)))
  p[0] = sum;
}
