/* Compiles an OpenCL C kernel for this processor, loads it into this process and runs it for each work-item. */
#include <stdio.h>
#include <string.h>

#include "vtc.h"

static const char source[] =
    "kernel void wave(float height, global const float* x, global float* y) {\n"
    "  size_t i = get_global_id(0);\n"
    "  y[i] = height * sinpi(x[i]);\n"
    "}\n";

/* What the kernel asks about itself, we answer: here all work-items run one after the other. */
static VtcWorkItem item = {1, {9, 1, 1}, {1, 1, 1}, {9, 1, 1}};
static const VtcWorkItem* currentItem(void) { return &item; }
static const VtcHost host = {sizeof(VtcHost), currentItem};

typedef void (*Stub)(void* arguments);

static void useSymbol(const char* name, uintptr_t address, void* stub) {
  if (!strcmp(name, "__OpenCL_wave_stub")) *(Stub*)stub = (Stub)address;
  if (!strcmp(name, "___zor_host")) *(const VtcHost**)address = &host;
}

static void printRow(const char* label, const float* values, int count) {
  printf("  %-4s", label);
  for (int i = 0; i < count; ++i) printf("%9.4f", values[i]);
  putchar('\n');
}

int main(void) {
  CompilerHandle* compiler = vtcCompilerInit(NULL, NULL);
  TargetInfo target = vtcGetTargetInfo(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic", NULL);
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, NULL, NULL);

  /* Everything travels in the binary: the source goes in as one section, the code comes out as another. */
  vtcInsertSection(compiler, binary, source, strlen(source), VTC_SEC_SOURCE);
  if (vtcCompile(compiler, binary, "-O3", VTC_TYPE_OPENCL, VTC_TYPE_ISA, NULL) != VTC_SUCCESS) {
    fprintf(stderr, "The kernel doesn't compile:\n%s", vtcGetCompilerLog(compiler));
    return 1;
  }
  size_t size;
  const void* object = vtcExtractSection(compiler, binary, &size, VTC_SEC_ISA, NULL);
  void* image = vtcJITObjectImageCreate(compiler, object, size, binary, NULL);
  Stub wave = NULL;
  if (image) vtcJITObjectImageIterateSymbols(compiler, image, useSymbol, &wave);
  if (!wave) {
    fprintf(stderr, "The object has no kernel named wave.\n");
    return 1;
  }

  float x[] = {0, 0.25f, 0.5f, 0.75f, 1, 1.25f, 1.5f, 1.75f, 2}, y[9];
  struct {
    float height;
    float *x, *y;
  } arguments = {3, x, y};
  for (int i = 0; i < 9; ++i) {
    item.groupId[0] = item.globalId[0] = i;
    wave(&arguments);
  }
  printf("y = 3 sin(pi x), compiled from OpenCL C to an object of %zu bytes and run in this process:\n", size);
  printRow("x", x, 9);
  printRow("y", y, 9);

  vtcJITObjectImageDestroy(compiler, image);
  vtcBinaryFini(binary);
  vtcCompilerFini(compiler);
  return 0;
}
