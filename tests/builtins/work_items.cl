// RUN: %cc %s > %t.ll
// RUN: %run -k reverse -g 512 -l 256 %t.ll 'i32[512]:0' 'i32[512]:0' | FileCheck %s --check-prefix=ZEROS
// RUN: for t in host gpus; do %run -t $t -k reverse -g 512 -l 256 %s 'i32[512]:0' 'i32[512]:0'; done \
// RUN:   | FileCheck %s --check-prefix=EACH
// ZEROS: i32[]:255,254,253,
// EACH-COUNT-2: i32[]:255,254,253,{{.*}},1,0,511,510,
kernel void reverse(global int* out, global int* in) {
  local int part[256];
  const size_t id = get_local_id(0), start = get_group_id(0) * 256;
  in[start + id] = start + id;
  barrier(CLK_GLOBAL_MEM_FENCE);
  event_t done = async_work_group_copy(part, in + start, 256, 0);
  wait_group_events(1, &done);
  out[start + id] = part[255 - id];
}

// RUN: (%run -k sizes -g 6,4,2 -l 3,2,1 %t.ll 'i64[12]:0'; %run -k sizes -g 6,4,2 -l 3,2,1 %s 'i64[12]:0'; \
// RUN:   %run -t gpus -k sizes -g 6,4,2 -l 3,2,1 %s 'i64[12]:0') | FileCheck %s --check-prefix=SIZES
// SIZES-COUNT-3: i64[]:3,6,4,2,1,0,3,1,2,1,1,0
kernel void sizes(global long* out) {
  out[0] = get_work_dim();
  for (int d = 0; d < 4; ++d) out[1 + d] = get_global_size(d);
  out[5] = get_global_id(3);
  out[6] = get_local_size(0), out[7] = get_local_size(3), out[8] = get_num_groups(0), out[9] = get_num_groups(3);
  if (get_global_id(0) == 5 && get_global_id(1) == 3 && get_global_id(2) == 1) out[10] = get_group_id(0);
}
