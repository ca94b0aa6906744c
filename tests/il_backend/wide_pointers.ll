; Pointers of 64 bits. Late families have no buffers that take them.
; RUN: %il -c orbeck -f +macro-call %s > %t && %run -t gpus -g 4 -l 4 %t i32[]:1,2,3,4 i16[]:1,-2,3,4,5,6,7,8 | FileCheck %s
; CHECK: i32[]:2,0,6,8
; CHECK: i16[]:2,-2,3,4,5,6,7,8
target triple = "zoril64-pc-unknown-zoropencl"

@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8*, i8*, i8*, i8*, i32 }] [{ i8*, i8*, i8*, i8*, i8*, i32 } { i8* bitcast (void (i32 addrspace(1)*, i16 addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, i8* null, i8* null, i32 0 }], section "llvm.metadata"

declare <4 x i32> @__zoril_get_global_id_int() readnone

define void @__OpenCL_k_kernel(i32 addrspace(1)* %x, i16 addrspace(1)* %y) {
  %ids = call <4 x i32> @__zoril_get_global_id_int()
  %i = extractelement <4 x i32> %ids, i32 0
  %px = getelementptr i32, i32 addrspace(1)* %x, i32 %i
  %py = getelementptr i16, i16 addrspace(1)* %y, i32 %i
  %xi = load i32, i32 addrspace(1)* %px
  %yi = load i16, i16 addrspace(1)* %py
  %wide = sext i16 %yi to i32
  %sum = add i32 %xi, %wide
  store i32 %sum, i32 addrspace(1)* %px
  %first = icmp eq i32 %i, 0
  br i1 %first, label %write, label %done
write:
  store i16 2, i16 addrspace(1)* %py
  br label %done
done:
  ret void
}
