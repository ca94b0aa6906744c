/* Compiles a kernel from LLVM IR to x86 code, loads it into this process and runs it. */
#include <stdio.h>
#include <string.h>

#include "vtc.h"

static const char kernelText[] =
    "; y[i] = a * x[i] + y[i]\n"
    "define void @saxpy(float %a, float* %x, float* %y, i32 %n) {\n"
    "entry:\n"
    "  br label %loop\n"
    "loop:\n"
    "  %i = phi i32 [ 0, %entry ], [ %next, %loop ]\n"
    "  %px = getelementptr float, float* %x, i32 %i\n"
    "  %py = getelementptr float, float* %y, i32 %i\n"
    "  %vx = load float, float* %px\n"
    "  %vy = load float, float* %py\n"
    "  %ax = fmul float %a, %vx\n"
    "  %sum = fadd float %ax, %vy\n"
    "  store float %sum, float* %py\n"
    "  %next = add i32 %i, 1\n"
    "  %more = icmp ult i32 %next, %n\n"
    "  br i1 %more, label %loop, label %done\n"
    "done:\n"
    "  ret void\n"
    "}\n";

typedef void (*Saxpy)(float a, const float* x, float* y, uint32_t n);

static void findKernel(const char* name, uintptr_t address, void* user) {
  if (!strcmp(name, "saxpy")) *(Saxpy*)user = (Saxpy)address;
}

static void printRow(const char* label, const float* values, int count) {
  printf("  %-10s", label);
  for (int i = 0; i < count; ++i) printf("%6g", values[i]);
  putchar('\n');
}

int main(void) {
  CompilerHandle* compiler = vtcCompilerInit(NULL, NULL);
  TargetInfo target = vtcGetTargetInfo(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic", NULL);
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, NULL, NULL);

  /* Everything travels in the binary: the text goes in as one section, the code comes out as another. */
  vtcInsertSection(compiler, binary, kernelText, strlen(kernelText), VTC_SEC_LLVMIR);
  if (vtcCompile(compiler, binary, "-O3", VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA, NULL) != VTC_SUCCESS) {
    fprintf(stderr, "The kernel doesn't compile:\n%s", vtcGetCompilerLog(compiler));
    return 1;
  }
  size_t size;
  const void* object = vtcExtractSection(compiler, binary, &size, VTC_SEC_ISA, NULL);
  void* image = vtcJITObjectImageCreate(compiler, object, size, binary, NULL);
  Saxpy saxpy = NULL;
  if (image) vtcJITObjectImageIterateSymbols(compiler, image, findKernel, &saxpy);
  if (!saxpy) {
    fprintf(stderr, "The object has no kernel named saxpy.\n");
    return 1;
  }

  float x[] = {1, 2, 3, 4, 5, 6, 7, 8}, y[] = {10, 20, 30, 40, 50, 60, 70, 80};
  int count = sizeof x / sizeof x[0];
  printf("y = 3 * x + y, compiled to an object of %zu bytes and run in this process:\n", size);
  printRow("x", x, count);
  printRow("y before", y, count);
  saxpy(3, x, y, count);
  printRow("y after", y, count);

  vtcJITObjectImageDestroy(compiler, image);
  vtcBinaryFini(binary);
  vtcCompilerFini(compiler);
  return 0;
}
