; Rounds of a loop are counted as the program counts, with wrapping and unsigned counters, too. A few of them leave no
; loop; of 4,000, ten stand in a row.
; RUN: run() { sed "s/^dcl_literal l1.*/dcl_literal l1, $1, $2, $3, 0/" %s >%t.il; %run -c -v -t hestel -g 4 -l 4 %t.il i32[4]:1; }; (run 0 1 8; run 0 1000000000 3000000000; run 0x40000003 0x40000000 3) | FileCheck --implicit-check-not=branch %s
; RUN: run() { sed "s/^dcl_literal l1.*/dcl_literal l1, $1, $2, $3, 0/" %s >%t.il; %run -c -v -t hestel -g 4 -l 4 %t.il i32[4]:1; }; run 0 1 4000 | FileCheck --check-prefix=MANY %s
; RUN: sed 's/^dcl_literal l1.*/dcl_literal l1, 0, 1, 4000, 0/' %s >%t.il; %run -t gpus -g 4 -l 4 %t.il i32[4]:1 | FileCheck --check-prefix=ALL %s
; CHECK: i32[]:3280,9841,16402,22963
; CHECK: i32[]:13,40,67,94
; CHECK: i32[]:13,40,67,94
; MANY-COUNT-2: branch
; MANY-NOT: branch
; MANY: instructions: {{([0-9]{1,4}|10[0-4][0-9][0-9])$}}
; ALL: i32[]:-619642304,-1858926911,1196755778,-42528829
il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 4, 3
dcl_literal l1, 0, 1, 8, 0
mov r0.x, vTidInGrp0.x
mov r1.x, l1.x
mov r1.y, r0.x
whileloop
  ieq r1.z, r1.x, l1.z
  break_logicalnz r1.z
  imul r1.y, r1.y, l0.w
  iadd r1.y, r1.y, l0.y
  iadd r1.x, r1.x, l1.y
endloop
imad r0.x, r0.x, l0.z, cb1[0].x
uav_raw_store_id(0) mem0.x, r0.x, r1.y
end
