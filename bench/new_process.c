// What a program waits for that has just begun: loading the library, its first compile and the next one. It stands
// alone, for a benchmark that is linked with the library has loaded it before it could look at a clock.
//
//     new_process LIBRARY ARCHITECTURE CHIP      three times milliseconds of the processor and page faults
#include <dlfcn.h>
#include <stdio.h>
#include <string.h>
#include <sys/resource.h>
#include <time.h>

#include "vtc.h"

static const char kernel[] = "kernel void twice(global float* x) { size_t i = get_global_id(0); x[i] = 2 * x[i]; }";

static double time_before;
static long faults_before;

static void show_cost(void) {
  struct timespec now;
  struct rusage used;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
  getrusage(RUSAGE_SELF, &used);
  const double time = 1e3 * now.tv_sec + 1e-6 * now.tv_nsec;
  if (time_before) printf("%f %ld ", time - time_before, used.ru_minflt - faults_before);
  time_before = time;
  faults_before = used.ru_minflt;
}

int main(int count, char** words) {
  if (count != 4) return 2;
  show_cost();
  void* library = dlopen(words[1], RTLD_NOW);
  if (!library) return fprintf(stderr, "%s\n", dlerror()), 1;
  show_cost();

#define FUNCTION(name) __typeof__(name)* const name##_ = (__typeof__(name)*)dlsym(library, #name)
  FUNCTION(vtcCompilerInit);
  FUNCTION(vtcGetTargetInfo);
  FUNCTION(vtcBinaryInit);
  FUNCTION(vtcInsertSection);
  FUNCTION(vtcCompile);
  FUNCTION(vtcBinaryFini);
  CompilerHandle* const compiler = vtcCompilerInit_(NULL, NULL);
  for (int i = 0; i < 2; ++i) {
    const TargetInfo target = vtcGetTargetInfo_(words[2], words[3], NULL);
    BinaryHandle* const binary = vtcBinaryInit_(sizeof(BinaryHandle), &target, NULL, NULL);
    vtcInsertSection_(compiler, binary, kernel, strlen(kernel), VTC_SEC_SOURCE);
    if (vtcCompile_(compiler, binary, "-O3", VTC_TYPE_OPENCL, VTC_TYPE_ISA, NULL)) return 1;
    vtcBinaryFini_(binary);
    show_cost();
  }
  return 0;
}
