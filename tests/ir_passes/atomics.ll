; OpenCL 2.0's atomic functions on the host: what others see, and in which order.
; RUN: %opt -l %s | FileCheck %s
; RUN: %opt -l -t Deverel %s | FileCheck %s --check-prefix GPU
; RUN: sed /_xor_/d %s > known.ll; %run -k k known.ll i32[]:5,7,9,1 f32[]:1.5 | FileCheck %s --check-prefix RESULTS
; RESULTS: i32[]:6,12,1,9
; RESULTS-NEXT: f32[]:2.5
declare i32 @atomic_load(i32*)
declare void @atomic_store_explicit(i32*, i32, i32, i32)
declare i32 @atomic_fetch_add(i32*, i32)
declare i1 @atomic_compare_exchange_strong(i32*, i32*, i32)
declare float @atomic_exchange_explicit(float*, float, i32)
declare i32 @atomic_load_explicit(i32 addrspace(3)*, i32)
declare i1 @atomic_flag_test_and_set(i32*)
declare i32 @atomic_fetch_xor_explicit(i32*, i32, i32)
declare void @atomic_fetch_xor_pair(i32*, <2 x i32>)
declare void @__atomic_xor_gi32(i32*, i32)
; GPU: call i32 @atomic_load(
define void @k(i32* %p, float* %f) {
; CHECK: load atomic volatile i32, i32* %p seq_cst, align 4, !mem.scope ![[DEVICE:[0-9]+]]
  %a = call i32 @atomic_load(i32* %p)
; CHECK: store atomic volatile i32 %b, i32* %p release, align 4, !mem.scope ![[ALL:[0-9]+]]
  %b = add i32 %a, 1
  call void @atomic_store_explicit(i32* %p, i32 %b, i32 2, i32 3)
  %p1 = getelementptr i32, i32* %p, i32 1
; CHECK: atomicrmw add i32* %p1, i32 5 seq_cst, align 4, !mem.scope ![[DEVICE]]
  %c = call i32 @atomic_fetch_add(i32* %p1, i32 5)
  %p2 = getelementptr i32, i32* %p, i32 2
  %p3 = getelementptr i32, i32* %p, i32 3
; It isn't the 1 that was expected, so the place of that number tells what it is.
  %d = call i1 @atomic_compare_exchange_strong(i32* %p2, i32* %p3, i32 77)
  %d2 = zext i1 %d to i32
; CHECK: atomicrmw xchg i32* %{{.*}}, i32 {{.*}} monotonic
  %e = call float @atomic_exchange_explicit(float* %f, float 2.5, i32 0)
  %e2 = fcmp oeq float %e, 1.5
  %e3 = zext i1 %e2 to i32
  %r = add i32 %d2, %e3
  store i32 %r, i32* %p2
  ret void
}
define i32 @local(i32 addrspace(3)* %p, i32* %q, i32 %order) {
; CHECK: load atomic volatile i32, i32 addrspace(3)* %p acquire, align 4, !mem.scope ![[GROUP:[0-9]+]]
  %x = call i32 @atomic_load_explicit(i32 addrspace(3)* %p, i32 1)
; CHECK: atomicrmw xchg i32* %q, i32 1 seq_cst
  %y = call i1 @atomic_flag_test_and_set(i32* %q)
; CHECK: call i32 @atomic_fetch_xor_explicit
  %z = call i32 @atomic_fetch_xor_explicit(i32* %q, i32 1, i32 %order)
; What isn't declared as an atomic function stays a call.
; CHECK-NEXT: call void @atomic_fetch_xor_pair(
  call void @atomic_fetch_xor_pair(i32* %q, <2 x i32> zeroinitializer)
; CHECK-NEXT: call void @__atomic_xor_gi32(
  call void @__atomic_xor_gi32(i32* %q, i32 1)
  ret i32 %x
}
; CHECK-DAG: ![[DEVICE]] = !{i32 4}
; CHECK-DAG: ![[ALL]] = !{i32 5}
; CHECK-DAG: ![[GROUP]] = !{i32 3}
