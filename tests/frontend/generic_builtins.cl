// Built-in functions without their table and without overloads: the same program, which calls the same functions.
// RUN: %ir -w -D__IMAGE_SUPPORT__=1 %s >%t; grep '__select_4f32_4i32(' %t >/dev/null
// RUN: for o in --no_table_builtin '--no_table_builtin --no_overload_builtin' --no_overload_builtin; do \
// RUN:   %ir -w -D__IMAGE_SUPPORT__=1 $o %s | diff %t - || exit 1; done
kernel void k(global float4 *p, global const float *q, local float4 *l, global int *n, read_only image2d_t img, sampler_t s, write_only image2d_t out, global half *h) {
  int i = get_global_id(0);
  float4 v = sqrt(p[i]) + pow(p[i], 2.0f) + vload4(i, q) + fma(p[0], p[1], p[2]);
  event_t e = async_work_group_copy(l, p, 4, 0); wait_group_events(1, &e);
  e = async_work_group_strided_copy(p, l, 4, 2, e);
  atomic_add(n, 1); atomic_inc(n); atomic_cmpxchg(n, 1, 2);
  v += read_imagef(img, s, (float2)(1, 2)) + read_imagef(img, s, (int2)(1, 2));
  write_imagef(out, (int2)(1, 2), v);
  int4 c = isless(v, p[0]);
  v = select(v, p[1], c); v = c ? v : p[2];
  float4 t; v += fract(v, &t) + modf(v, &t); int4 x; v = frexp(v, &x) + ldexp(v, x);
  vstore4(v, 0, (global float *)p); vstore_half4_rte(v, 0, h); v += vload_half4(0, h);
  n[1] = convert_int_sat(v.x) + as_int(v.y) + abs(n[2]) + max(n[3], 1) + clamp(n[3], 1, 2) + upsample((short)1, (ushort)2) + any(c) + get_image_width(img) + mul24(n[1], 3);
  p[1] = shuffle(v, (uint4)(1, 2, 3, 0)); p[2] = shuffle2(v, t, (uint4)(1)); p[3] = smoothstep(t, t, v) + mix(v, t, v) + dot(v, t) + cross(v, t);
  barrier(CLK_LOCAL_MEM_FENCE); p[4] = convert_float4(c); p[5] = remquo(v, t, &x);
}
