; A host's block aligns arguments to 16 bytes at most. AVX wants structures where their vectors say.
; RUN: sed 's/spir64/spir/' %s > %t.x86.ll; cp %s %t.x86-64.ll; %opt -l -o -O0 %t.%host.ll | FileCheck %s
; CHECK: define {{.*}}@__OpenCL_k_stub(
; CHECK: [[COPY:%.*]] = alloca %struct.wide, align 32
; CHECK: call void @llvm.memcpy{{.*}}(i8* align 32 {{.*}}, i8* align 16 {{.*}}, i{{32|64}} 64, i1 false)
; CHECK: call {{.*}}@__OpenCL_k_kernel({{.*}}%struct.wide* {{.*}}[[COPY]])
target triple = "spir64-unknown-unknown"
%struct.wide = type { <2 x i64>, <8 x i32> }
define spir_kernel void @k(i32 addrspace(1)* %out, %struct.wide* byval(%struct.wide) align 32 %w) {
  %place = getelementptr %struct.wide, %struct.wide* %w, i32 0, i32 1, i32 6
  %value = load i32, i32* %place
  store i32 %value, i32 addrspace(1)* %out
  ret void
}
