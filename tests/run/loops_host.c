// Runs the kernel k of a library that clang made for this processor, and prints the first buffers. All but the library
// and their number is told as to build/run: work-items, those of a group, and arguments.
//
//     a.out loops.so 2 200 100 u32[100]:0 i16[]:1,-2 i32:2 local:256 u32image2d[4,3]:1,2
//
// What kernels call has the names here that clang's OpenCL C gives it. The work-items of a group take turns at
// barriers. Behind each buffer there is no memory.
#include <dlfcn.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <ucontext.h>

// Clang puts parameter types and address spaces into the symbol names of overloadable functions.
// This lets the loads and atomics below share a name, and the library's calls find the right one.
#define OPENCL __attribute__((overloadable))
#define global __attribute__((opencl_global))
#define local __attribute__((opencl_local))
#define constant __attribute__((opencl_constant))
#define private __attribute__((opencl_private))
typedef unsigned char uchar;
typedef unsigned short ushort;
typedef unsigned uint;
typedef unsigned long ulong;
// A vector of 3 takes the room of 4, so loads and stores below copy COUNT * sizeof(T) bytes rather
// than the whole vector.
#define VECTOR(T, COUNT) typedef T T##COUNT __attribute__((ext_vector_type(COUNT)))
#define VECTORS(T) \
  VECTOR(T, 2);    \
  VECTOR(T, 3);    \
  VECTOR(T, 4);    \
  VECTOR(T, 8);
#define ALL(EACH) \
  EACH(char) EACH(uchar) EACH(short) EACH(ushort) EACH(int) EACH(uint) EACH(long) EACH(ulong) EACH(float) EACH(double)
ALL(VECTORS)

// ---- Work-items

enum { STACK = 1 << 20, MOST = 256 };
// One entry for each work-item of a group, reused by the next group; a group can thus have at most
// MOST.
static struct {
  ucontext_t context;
  int isDone;
} items[MOST];
// Where runGroup left off when it switched to a work-item; barriers and finished work-items come
// back here.
static ucontext_t scheduler;
// What the functions below answer from. Everything runs on one thread, so it is enough that
// runGroup sets current before each switch.
static size_t current, group, size, groups;
static uint64_t arguments[32];
static void* kernel;

// Ranges have one dimension; in others, ids are 0 and the size is 1.
OPENCL size_t get_local_id(uint d) { return d ? 0 : current; }
OPENCL size_t get_group_id(uint d) { return d ? 0 : group; }
OPENCL size_t get_local_size(uint d) { return d ? 1 : size; }
OPENCL size_t get_global_id(uint d) { return d ? 0 : group * size + current; }
// Goes back to runGroup, which resumes the work-item here in its next round. With a single thread
// there is nothing to flush, so the flags don't matter.
OPENCL void barrier(uint flags) { swapcontext(&items[current].context, &scheduler); }

// Passes all 32 words whatever the kernel takes, relying on a calling convention in which surplus
// arguments do no harm. Each goes as an integer, so the kernel's parameters must be passed like
// integers or pointers.
static void run(void) {
  typedef uint64_t A;
  const A* a = arguments;
  ((void (*)(A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A, A))kernel)(
      a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8], a[9], a[10], a[11], a[12], a[13], a[14], a[15], a[16],
      a[17], a[18], a[19], a[20], a[21], a[22], a[23], a[24], a[25], a[26], a[27], a[28], a[29], a[30], a[31]);
  // Keeps runGroup from resuming a finished context; returning from here then continues at
  // uc_link, the scheduler.
  items[current].isDone = 1;
}

static void runGroup(char* stacks) {
  for (size_t i = 0; i < size; ++i) {
    ucontext_t* context = &items[i].context;
    // makecontext only changes a context that getcontext has filled in.
    getcontext(context);
    context->uc_stack.ss_sp = stacks + i * STACK;
    context->uc_stack.ss_size = STACK;
    context->uc_link = &scheduler;
    makecontext(context, run, 0);
    items[i].isDone = 0;
  }
  // Each round runs every unfinished work-item up to its next barrier or its end, and counts the
  // finished ones anew. With one barrier, the first round ends with 0 done and the second with
  // all.
  for (size_t done = 0; done < size;) {
    done = 0;
    for (current = 0; current < size; ++current) {
      if (!items[current].isDone) swapcontext(&scheduler, &items[current].context);
      done += items[current].isDone;
    }
    // Work-items that meet the same barriers finish in the same round, so a mixture means that
    // some skipped one.
    if (done && done < size) exit((fprintf(stderr, "some work-items wait at a barrier that others never reach\n"), 1));
  }
}

// ---- Memory

#define ATOMIC(SPACE, T, NAME, RESULT)      \
  OPENCL T NAME(volatile SPACE T* p, T v) { \
    const T old = *p;                       \
    *p = RESULT;                            \
    return old;                             \
  }
// Plain reads and writes will do, as work-items switch only at barriers, never within such a
// function.
#define ATOMICS(SPACE, T, ATOM)                   \
  ATOMIC(SPACE, T, ATOM##_add, old + v)           \
  ATOMIC(SPACE, T, ATOM##_sub, old - v)           \
  ATOMIC(SPACE, T, ATOM##_and, old& v)            \
  ATOMIC(SPACE, T, ATOM##_or, old | v)            \
  ATOMIC(SPACE, T, ATOM##_xor, old ^ v)           \
  ATOMIC(SPACE, T, ATOM##_min, old < v ? old : v) \
  ATOMIC(SPACE, T, ATOM##_max, old > v ? old : v)
ATOMICS(global, uint, atomic)
ATOMICS(local, uint, atomic)
ATOMICS(global, ulong, atom)
ATOMICS(local, ulong, atom)

#define LOAD(SPACE, T, COUNT)                                   \
  OPENCL T##COUNT vload##COUNT(size_t i, const SPACE T* p) {    \
    T##COUNT result;                                            \
    memcpy(&result, (void*)(p + COUNT * i), COUNT * sizeof(T)); \
    return result;                                              \
  }
#define STORE(SPACE, T, COUNT)                                      \
  OPENCL void vstore##COUNT(T##COUNT value, size_t i, SPACE T* p) { \
    memcpy((void*)(p + COUNT * i), &value, COUNT * sizeof(T));      \
  }
#define LOADS(SPACE, T) LOAD(SPACE, T, 2) LOAD(SPACE, T, 3) LOAD(SPACE, T, 4) LOAD(SPACE, T, 8)
#define STORES(SPACE, T) LOADS(SPACE, T) STORE(SPACE, T, 2) STORE(SPACE, T, 3) STORE(SPACE, T, 4)
#define ACCESSES(T) LOADS(constant, T) STORES(global, T) STORES(local, T) STORES(private, T)
ALL(ACCESSES)

#define HALVES(SPACE)                                                       \
  OPENCL float vload_half(size_t i, const SPACE __fp16* p) { return p[i]; } \
  OPENCL float4 vload_half4(size_t i, const SPACE __fp16* p) {              \
    return (float4){p[4 * i], p[4 * i + 1], p[4 * i + 2], p[4 * i + 3]};    \
  }
#define STORED_HALVES(SPACE) \
  HALVES(SPACE)              \
  OPENCL void vstore_half(float value, size_t i, SPACE __fp16* p) { p[i] = value; }
HALVES(constant)
STORED_HALVES(global)
STORED_HALVES(local)
STORED_HALVES(private)

// ---- Images of 4 channels; who reads beside one gets what lies at the edge

struct ocl_image2d_ro {
  struct {
    int width, height;
    uint4* texels;
  } * image;
};
struct ocl_sampler {
  void* unused;
};
// Clang calls this for sampler constants. The bits are dropped: reads take whole coordinates and
// clamp them, whatever the sampler says.
struct ocl_sampler __translate_sampler_initializer(int bits) {
  return (struct ocl_sampler){0};
}

// With a count of 4, -1 becomes 0 and 4 becomes 3.
static int within(int x, int count) { return x < 0 ? 0 : x < count ? x : count - 1; }
OPENCL uint4 read_imageui(struct ocl_image2d_ro from, struct ocl_sampler sampler, int2 at) {
  return from.image->texels[within(at.y, from.image->height) * from.image->width + within(at.x, from.image->width)];
}
OPENCL float4 read_imagef(struct ocl_image2d_ro from, struct ocl_sampler sampler, int2 at) {
  const uint4 bits = read_imageui(from, sampler, at);
  // The same 16 bytes seen as floats; nothing is converted.
  return *(const float4*)&bits;
}

// ---- The command line

static char* memory(size_t bytes) {
  // Puts the end of the block right before a page without access, so that the first byte behind it
  // faults. 400 bytes begin at 3696 of their page; the start is therefore only as aligned as the
  // size allows.
  const size_t page = 4096, pages = (bytes + page - 1) / page * page;
  char* start = mmap(0, pages + page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  mprotect(start + pages, page, PROT_NONE);
  return start + pages - bytes;
}

struct Buffer {
  char type;
  int bits;
  size_t count;
  char* data;
};

// Numbers behind a colon; the last one fills what is left.
static void fill(const struct Buffer* b, const char* values) {
  for (size_t i = 0; i < b->count; ++i) {
    char* end;
    const double number = strtod(values, &end);
    const float single = number;
    // Two parsers, as only strtoull reaches the upper half of 64 bits.
    const uint64_t whole = *values == '-' ? strtoll(values, 0, 10) : strtoull(values, 0, 10);
    const __fp16 half = single;
    const void* stored = b->type != 'f'  ? &whole
                         : b->bits == 16 ? (void*)&half
                         : b->bits == 32 ? (void*)&single
                                         : &number;
    // Copies the low bytes of whole, which come first on a little-endian processor: -2 as i16 is
    // FE FF.
    memcpy(b->data + i * b->bits / 8, stored, b->bits / 8);
    // At the last number *end is 0, so values stays there and is parsed again: three elements from
    // 1,-2 are 1, -2, -2.
    if (*end) values = end + 1;
  }
}

// One more than there are commas: ":1,-2" has 2.
static size_t valuesOf(const char* text) {
  size_t count = 1;
  while ((text = strchr(text, ','))) ++count, ++text;
  return count;
}

int main(int count, char** words) {
  static struct Buffer buffers[32];
  // RTLD_NOW binds all functions that the library calls at once, so one that is missing here shows
  // before any kernel runs.
  void* const library = dlopen(words[1], RTLD_NOW);
  if (!library) return fprintf(stderr, "%s\n", dlerror()), 1;
  kernel = dlsym(library, "k");
  // 200 work-items in groups of 100 make 2 groups; a remainder is dropped.
  size = atoi(words[4]), groups = atoi(words[3]) / size;
  for (int i = 0; i < count - 5; ++i) {
    const char *word = words[i + 5], *colon = strchr(word, ':'), *bracket = strchr(word, '[');
    struct Buffer* b = buffers + i;
    int width, height;
    // The order of these tests matters: the plain form at the end would also accept the beginning
    // of an image's word. Groups run one after the other, so they can share one block of local
    // memory.
    if (sscanf(word, "local:%zu", &b->count) == 1) {
      arguments[i] = (uint64_t)memory(b->count);
    } else if (sscanf(word, "%c%dimage2d[%d,%d]", &b->type, &b->bits, &width, &height) == 4) {
      // Four channels for each texel: [4,3] has 48 numbers, each of 4 bytes.
      b->count = 4 * width * height;
      b->data = memory(4 * b->count);
      fill(b, colon + 1);
      struct {
        int width, height;
        char* texels;
      }* image = malloc(sizeof *image);
      *image = (typeof(*image)){width, height, b->data};
      // ocl_image2d_ro holds nothing but a pointer, so the address passes for the struct.
      arguments[i] = (uint64_t)image;
    } else {
      sscanf(word, "%c%d", &b->type, &b->bits);
      // Empty brackets take as many elements as there are values, no brackets mean one.
      b->count = bracket && bracket < colon ? bracket[1] == ']' ? valuesOf(colon) : atoi(bracket + 1) : 1;
      b->data = memory(b->count * b->bits / 8);
      fill(b, colon + 1);
      arguments[i] = (uint64_t)b->data;
      // Without brackets the kernel gets the value itself in place of its address.
      if (!bracket) memcpy(arguments + i, b->data, b->bits / 8);
    }
  }
  // Stacks take memory only once touched, so reserving 1 MiB for each work-item costs little.
  char* stacks = mmap(0, STACK * size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  for (; group < groups; ++group) runGroup(stacks);
  for (int i = 0; i < atoi(words[2]); ++i) {
    printf("%c%d[]:", buffers[i].type, buffers[i].bits);
    for (size_t at = 0; at < buffers[i].count; ++at) {
      // Zeroed since narrow values fill only the low bytes. Output is the unsigned bit pattern: -2
      // as i16 prints 65534.
      uint64_t value = 0;
      memcpy(&value, buffers[i].data + at * buffers[i].bits / 8, buffers[i].bits / 8);
      printf("%s%llu", at ? "," : "", (unsigned long long)value);
    }
    puts("");
  }
}
