/* A small OpenCL runtime on the public header alone: programs with a cache on disk that processes share, kernels whose
 * arguments are checked, ranges of work-items on this processor. Several processes, each with several threads, run the
 * kernels of kernels.cl with it and compile them for GPUs.
 *
 *     runtime KERNELS.cl FOLDER       the cache gets a folder in FOLDER
 */
#define _GNU_SOURCE
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include "vtc.h"

/* Evaluates the condition once in every build, unlike assert, so calls that do the work may stand
   in it. A failure ends the whole process, with all its threads. */
#define CHECK(condition) \
  ((condition) ? (void)0 : (fprintf(stderr, "%s:%d: not so: %s\n", __FILE__, __LINE__, #condition), exit(1)))

/* ---- Programs */

typedef struct {
  CompilerHandle* compiler; /* each thread has its own */
  const char* cache;        /* a folder */
  /* Empty until the first binary, cached or new, tells it. */
  char version[100];        /* the library's */
} Context;

typedef struct {
  Context* context;
  BinaryHandle* binary;
  void* image; /* the code in this process; null for GPUs */
} Program;

/* Doesn't return, so callers need no path for errors behind it. */
static void fail(Context* context, const char* what) {
  fprintf(stderr, "%s: %s", what, vtcGetCompilerLog(context->compiler));
  exit(1);
}

/* Which library made a binary; a new one may make better code. */
static void readVersion(Context* context, BinaryHandle* binary, char* version, size_t room) {
  size_t size = 0;
  const char* text =
      vtcExtractSymbol(context->compiler, binary, &size, VTC_SEC_COMMENT, "vtc_version_string", NULL);
  /* The text is copied by its size and gets its zero here, hence the room for one more. */
  CHECK(text && size < room);
  memcpy(version, text, size);
  version[size] = 0;
}

/* The caller owns the result and releases it with vtcBinaryFini. The source has to be in the
   binary before vtcCompile, and || stops at the first error. */
static BinaryHandle* compile(Context* context, TargetInfo target, const char* source, const char* options,
                             VtcBinaryType to) {
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, NULL, NULL);
  CHECK(binary);
  if (vtcInsertSection(context->compiler, binary, source, strlen(source), VTC_SEC_SOURCE) ||
      vtcCompile(context->compiler, binary, options, VTC_TYPE_OPENCL, to, NULL))
    fail(context, "compile");
  return binary;
}

/* A name that says all that the code depends on. */
static void nameInCache(Context* context, TargetInfo target, const char* const* texts, char* path, size_t room) {
  /* FNV-1a in 64 bits over all the texts up to the first NULL; without a library the list is just
     shorter. */
  uint64_t hash = 14695981039346656037u;
  for (; *texts; ++texts)
    for (const char* c = *texts;; ++c) {
      hash = (hash ^ (unsigned char)*c) * 1099511628211u;
      /* Leaves only after hashing the zero, so that borders between texts count: "ab", "c" differs
         from "a", "bc". */
      if (!*c) break;
    }
  snprintf(path, room, "%s/%s-%s-%016llx", context->cache, vtcGetArchitecture(&target), vtcGetChip(&target),
           (unsigned long long)hash);
}

/* With a library, the program's calls of functions that it only declares are those of the library's. */
static Program build(Context* context, const char* architecture, const char* chip, const char* source,
                     const char* library, const char* options) {
  VtcError error;
  const TargetInfo target = vtcGetTargetInfo(architecture, chip, &error);
  CHECK(!error);
  Program program = {context, NULL, NULL};
  char path[1000], version[100];
  const char* const texts[] = {options, source, library, NULL};
  nameInCache(context, target, texts, path, sizeof path);

  program.binary = vtcReadFromFile(path, NULL);
  if (program.binary) {
    readVersion(context, program.binary, version, sizeof version);
    /* If no version is known yet, the cached binary's is adopted. Otherwise a binary of another
       version is dropped and made anew below, over the same path. */
    if (!*context->version || !strcmp(version, context->version)) strcpy(context->version, version);
    else vtcBinaryFini(program.binary), program.binary = NULL;
  }
  if (!program.binary) {
    if (library) {
      /* Both parts stay LLVM IR until they are linked; only then is there machine code to make,
         with the library's functions in reach of the optimizer. */
      program.binary = compile(context, target, source, options, VTC_TYPE_LLVMIR_BINARY);
      BinaryHandle* other = compile(context, target, library, options, VTC_TYPE_LLVMIR_BINARY);
      if (vtcLink(context->compiler, program.binary, 1, &other, VTC_TYPE_LLVMIR_BINARY, "", NULL) ||
          vtcCompile(context->compiler, program.binary, options, VTC_TYPE_LLVMIR_BINARY, VTC_TYPE_ISA, NULL))
        fail(context, "link");
      vtcBinaryFini(other);
    } else {
      program.binary = compile(context, target, source, options, VTC_TYPE_ISA);
    }
    readVersion(context, program.binary, context->version, sizeof context->version);
    CHECK(!vtcWriteToFile(program.binary, path));
  }

  /* Matches "x86" and "x86-64". Only code for this processor is loaded; other programs keep a null
     image, which release respects. */
  if (!strncmp(architecture, "x86", 3)) {
    size_t size;
    const void* object = vtcExtractSection(context->compiler, program.binary, &size, VTC_SEC_ISA, NULL);
    program.image = vtcJITObjectImageCreate(context->compiler, object, size, program.binary, NULL);
    if (!program.image) fail(context, "load");
  }
  return program;
}

static void release(Program* program) {
  /* The image goes before the binary that it was made from. */
  if (program->image) CHECK(!vtcJITObjectImageDestroy(program->context->compiler, program->image));
  CHECK(!vtcBinaryFini(program->binary));
}

/* ---- Kernels */

enum { kMostArguments = 8 };

/* Rows of a kernel's metadata, without gaps between them. */
typedef struct __attribute__((packed)) {
  /* Packed, a row takes 20 bytes with pointers of 8; ordinary alignment would make it 24, and
     every row after the first would be read from the wrong place. */
  uint32_t type, space, qualifiers;
  const char* name;
} Row;
/* Types 1 to 7 are scalars, with the pointer last; 8 to 37 are vectors, five widths for each of
   six scalars. */
enum { kEnd = 0, kPointer = 7, kFirstVector = 8, kSampler = 38, kStruct = 40, kPadding = 42 };
enum { kLocal = 1 };

typedef struct {
  /* localBytes is what the kernel's own local arrays need. A requiredGroup that begins with 0
     demands nothing. */
  size_t size, localBytes, requiredGroup[3], groupHint[3];
  Row rows[];
} Metadata;

typedef struct {
  const char *name, *typeName;
  size_t size, alignment;
  int isLocal; /* has a size and no value */
} Parameter;

/* Points into the program's image through stub, metadata and names, so it must not be used after
   release. */
typedef struct {
  char prefix[60];
  void (*stub)(void* arguments);
  const Metadata* metadata;
  int waits; /* its work-items wait for each other */
  int count;
  Parameter parameters[kMostArguments];
  /* Copies of the values, at most 64 bytes each. Local arguments leave theirs unused and have a
     size in localSizes instead. */
  char values[kMostArguments][64];
  size_t localSizes[kMostArguments];
  int isSet[kMostArguments];
} Kernel;

/* 130 becomes 256 for an alignment of 128, and 0 stays 0. The alignment must not be 0. */
static size_t roundUp(size_t size, size_t alignment) { return (size + alignment - 1) / alignment * alignment; }

/* Size and alignment of what the row tells. Returns the row behind it. */
static const Row* measure(const Row* row, size_t* size, size_t* alignment) {
  /* Indexed by scalar type and by vector width; the second width is 4 since vectors of 3 take the
     room of 4. */
  static const size_t scalars[] = {0, 1, 2, 4, 8, 4, 8, sizeof(void*)}, widths[] = {2, 4, 4, 8, 16};
  if (row->type == kStruct || row->type == kPadding) {
    *size = 0, *alignment = 1;
    /* Walks the members up to kEnd, calling itself for each, so structs may nest. A char, an int
       and a vector of two floats end at 1, 8 and 16, with alignment 8. */
    for (++row; row->type != kEnd;) {
      size_t partSize, partAlignment;
      row = measure(row, &partSize, &partAlignment);
      *size = roundUp(*size, partAlignment) + partSize;
      if (partAlignment > *alignment) *alignment = partAlignment;
    }
    *size = roundUp(*size, *alignment);
  } else if (row->type >= kFirstVector && row->type < kSampler) {
    /* Type 29 is vector 21: scalars[4 + 1] is 4, widths[1] is 4, so 16 bytes. */
    const uint32_t vector = row->type - kFirstVector;
    *size = *alignment = scalars[1 + vector / 5] * widths[vector % 5];
  } else {
    *size = *alignment = row->type == kSampler ? 4 : scalars[row->type];
  }
  /* For a struct, row is at its kEnd by now, so this steps behind the whole struct. */
  return row + 1;
}

/* Declared ahead because useSymbol needs its address; the functions in it come later. */
static const VtcHost host;

/* Called for each symbol of the image, with the kernel to fill in as user. */
static void useSymbol(const char* name, uintptr_t address, void* user) {
  Kernel* kernel = user;
  /* Hands the loaded code the table through which it reaches work-items, barriers and local
     memory. This has to happen before a stub runs; every kernelOf does it again with the same
     value. */
  if (!strcmp(name, "___zor_host")) *(const VtcHost**)address = &host;
  const size_t length = strlen(kernel->prefix);
  if (strncmp(name, kernel->prefix, length)) return;
  if (!strcmp(name + length, "stub")) kernel->stub = (void (*)(void*))address;
  if (!strcmp(name + length, "metadata")) kernel->metadata = (const Metadata*)address;
  /* The symbol's presence alone decides; its content isn't read. */
  if (!strcmp(name + length, "nature")) kernel->waits = 1;
}

/* Finds the kernel's symbols by their prefix and turns its rows into parameters. A name that the
   program doesn't have leaves stub and metadata null and fails the check. */
static Kernel kernelOf(Program* program, const char* name) {
  Kernel kernel = {.count = 0};
  snprintf(kernel.prefix, sizeof kernel.prefix, "__OpenCL_%s_", name);
  vtcJITObjectImageIterateSymbols(program->context->compiler, program->image, useSymbol, &kernel);
  CHECK(kernel.stub && kernel.metadata);
  /* A row with neither type nor name ends the list. */
  for (const Row* row = kernel.metadata->rows; row->type || row->name; ++row) {
    CHECK(kernel.count < kMostArguments);
    Parameter* p = &kernel.parameters[kernel.count++];
    p->name = row->name;
    p->isLocal = row->type == kPointer && row->space == kLocal;
    /* Behind the rows of a parameter's type comes one more with the type's name; the loop's ++row
       then steps over it. */
    row = measure(row, &p->size, &p->alignment);
    p->typeName = row->name;
  }
  return kernel;
}

/* Errors are OpenCL's. */
enum { kGood = 0, kWrongIndex = -49, kWrongValue = -50, kWrongSize = -51, kMissingArguments = -52, kWrongGroup = -54 };

/* Checks the index first, then the value, then the size, and changes nothing on an error. The
   value is copied, so the caller's variable may change afterwards; memory behind a pointer is not. */
static int setArgument(Kernel* kernel, int index, size_t size, const void* value) {
  if (index < 0 || index >= kernel->count) return kWrongIndex;
  const Parameter* p = &kernel->parameters[index];
  if (p->isLocal ? value != NULL : value == NULL) return kWrongValue;
  /* Local memory may have any size but 0; other arguments need exactly the parameter's. */
  if (p->isLocal ? !size : size != p->size || size > sizeof kernel->values[0]) return kWrongSize;
  if (value) memcpy(kernel->values[index], value, size);
  kernel->localSizes[index] = p->isLocal ? size : 0;
  kernel->isSet[index] = 1;
  return kGood;
}

/* ---- Work-items. Those that wait for each other have a thread each, others run one after the other. */

typedef struct {
  char* localMemory;
  pthread_barrier_t barrier;
} Group;

typedef struct {
  VtcWorkItem place;
  Group* group;
  const Kernel* kernel;
  void* arguments;
} Item;

/* The host's functions aren't told which work-item calls, so runItem notes it here, separately for
   each thread. */
static _Thread_local Item* current;
static const VtcWorkItem* placeOfItem(void) { return &current->place; }
static void waitForGroup(uint32_t flags) { (void)flags, pthread_barrier_wait(&current->group->barrier); }
static void* memoryOfGroup(void) { return current->group->localMemory; }
static const VtcHost host = {sizeof(VtcHost), placeOfItem, waitForGroup, memoryOfGroup, printf};

/* Has the signature of a thread's function, but runGroup also calls it directly. */
static void* runItem(void* item) {
  current = item;
  current->kernel->stub(current->arguments);
  return NULL;
}

/* Lays out local memory and arguments once for the group, then runs its work-items. They all use
   this function's stack, so it must not return before the last one ends. */
static void runGroup(const Kernel* kernel, const VtcWorkItem* range, size_t number) {
  enum { kMostItems = 64 };
  Item items[kMostItems];
  pthread_t threads[kMostItems];
  const size_t count = range->localSize[0] * range->localSize[1] * range->localSize[2];
  CHECK(count <= kMostItems);

  /* Own arrays lie at the beginning, behind them those that are arguments. */
  _Alignas(16) char arguments[kMostArguments * sizeof kernel->values[0]];
  /* Each block starts at a multiple of 128, the strictest alignment that measure yields. */
  size_t localBytes = roundUp(kernel->metadata->localBytes, 128), end = 0;
  for (int i = 0; i < kernel->count; ++i) localBytes += roundUp(kernel->localSizes[i], 128);
  /* The extra 128 keep the size above 0 for kernels without local memory, and still a multiple of
     the alignment. */
  Group group = {aligned_alloc(128, localBytes + 128)};
  char* nextLocal = group.localMemory + roundUp(kernel->metadata->localBytes, 128);
  for (int i = 0; i < kernel->count; ++i) {
    const Parameter* p = &kernel->parameters[i];
    /* Arguments are packed like a struct, except that no alignment exceeds 16. With pointers of 8
       bytes, those of weigh lie at 0, 16, 24 and 32. */
    end = roundUp(end, p->alignment < 16 ? p->alignment : 16);
    /* A local argument passes the address of its block, not a value. */
    memcpy(arguments + end, p->isLocal ? (const void*)&nextLocal : kernel->values[i], p->size);
    nextLocal += roundUp(kernel->localSizes[i], 128);
    end += p->size;
  }

  pthread_barrier_init(&group.barrier, NULL, count);
  for (size_t i = 0; i < count; ++i) {
    items[i] = (Item){*range, &group, kernel, arguments};
    /* Takes both numbers apart, lowest dimension first. With 4 by 4 groups of 4, group 6 is (2,
       1); its work-item 3 has the global id 2 * 4 + 3 = 11 in the first dimension. */
    size_t groups = number, rest = i;
    for (int d = 0; d < 3; ++d) {
      VtcWorkItem* place = &items[i].place;
      place->groupId[d] = groups % place->groupCount[d], groups /= place->groupCount[d];
      place->localId[d] = rest % place->localSize[d], rest /= place->localSize[d];
      place->globalId[d] = place->globalOffset[d] + place->groupId[d] * place->localSize[d] + place->localId[d];
    }
    /* One after the other, the first work-item to reach a barrier would wait forever; hence a
       thread each for kernels that wait. */
    if (!kernel->waits) runItem(&items[i]);
    else CHECK(!pthread_create(&threads[i], NULL, runItem, &items[i]));
  }
  /* Must come before the barrier and the memory go away. */
  for (size_t i = 0; i < count && kernel->waits; ++i) pthread_join(threads[i], NULL);
  pthread_barrier_destroy(&group.barrier);
  free(group.localMemory);
}

/* Runs the groups in turn and returns when all are done. The kernel isn't changed, so it can be
   launched again with the same arguments. */
static int launch(const Kernel* kernel, size_t width, size_t height, size_t groupWidth) {
  for (int i = 0; i < kernel->count; ++i)
    if (!kernel->isSet[i]) return kMissingArguments;
  const size_t* required = kernel->metadata->requiredGroup;
  /* Groups extend in the first dimension only, so the other two that a kernel requires must
     multiply to 1. */
  if (width % groupWidth || (required[0] && (required[0] != groupWidth || required[1] * required[2] != 1)))
    return kWrongGroup;
  const VtcWorkItem range = {
      height > 1 ? 2 : 1, {width, height, 1}, {groupWidth, 1, 1}, {width / groupWidth, height, 1}};
  for (size_t n = 0; n < range.groupCount[0] * range.groupCount[1]; ++n) runGroup(kernel, &range, n);
  return kGood;
}

/* ---- What it runs */

#define SET(kernel, index, value) CHECK(!setArgument(&kernel, index, sizeof(value), &(value)))
enum { kItems = 64 };

static void runNumbers(Program* program) {
  float x[kItems], y[4 * kItems], z[kItems], *px = x, *py = y, *pz = z;
  for (int i = 0; i < kItems; ++i) x[i] = i;
  for (int i = 0; i < 4 * kItems; ++i) y[i] = i * 0.5f;

  Kernel add = kernelOf(program, "add");
  CHECK(add.count == 3 && !strcmp(add.parameters[2].name, "sum") && !strcmp(add.parameters[2].typeName, "float*"));
  SET(add, 0, px), SET(add, 1, py);
  CHECK(setArgument(&add, 3, sizeof pz, &pz) == kWrongIndex);
  CHECK(setArgument(&add, 2, sizeof pz / 2, &pz) == kWrongSize);
  CHECK(setArgument(&add, 2, sizeof pz, NULL) == kWrongValue);
  /* The refused attempts above must not have marked argument 2 as set. */
  CHECK(launch(&add, kItems, 1, 16) == kMissingArguments);
  SET(add, 2, pz);
  CHECK(launch(&add, kItems, 1, 24) == kWrongGroup);
  CHECK(!launch(&add, kItems, 1, 16));
  for (int i = 0; i < kItems; ++i) CHECK(z[i] == x[i] + y[i]);

  Kernel weigh = kernelOf(program, "weigh");
  /* Four floats, the last 0, because a vector of 3 has the size of 4. */
  const float weight[4] = {1, 2, 3};
  /* Would be -56 if the kernel took it as signed. */
  const unsigned char shift = 200;
  SET(weigh, 0, weight), SET(weigh, 1, py), SET(weigh, 2, pz), SET(weigh, 3, shift);
  CHECK(!launch(&weigh, kItems, 1, 1));
  for (int i = 0; i < kItems; ++i) CHECK(z[i] == y[4 * i] + 2 * y[4 * i + 1] + 3 * y[4 * i + 2] + 200);

  Kernel draw = kernelOf(program, "draw");
  /* The compiler pads it to 16 bytes with start at 4, which has to agree with what measure finds. */
  const struct {
    char step;
    int start;
    float factor[2];
  } line = {-2, 1000, {0.5f, 3}};
  SET(draw, 0, line), SET(draw, 1, pz);
  CHECK(!launch(&draw, kItems, 1, 8));
  for (int i = 0; i < kItems; ++i) CHECK(z[i] == (1000 - 2 * i) * 0.5f + 3);
}

static void runIntegers(Program* program) {
  int x[kItems], y[kItems], table[8], *px = x, *py = y, *pt = table;
  for (int i = 0; i < kItems; ++i) x[i] = 7 * i + 1;
  for (int i = 0; i < 8; ++i) table[i] = -i;

  Kernel sumUp = kernelOf(program, "sumUp");
  SET(sumUp, 0, px), SET(sumUp, 2, py);
  CHECK(setArgument(&sumUp, 1, sizeof px, &px) == kWrongValue); /* local memory has no value */
  CHECK(!setArgument(&sumUp, 1, 16 * sizeof(int), NULL));
  CHECK(!launch(&sumUp, kItems, 1, 16));
  /* Group g adds 7 * i + 1 for i from 16 * g on: the 16 values of i sum to 256 * g + 120. For g =
     1 that is 2648. */
  for (int g = 0; g < 4; ++g) CHECK(y[g] == 16 + 7 * (256 * g + 120));

  Kernel reverse = kernelOf(program, "reverse");
  SET(reverse, 0, px);
  /* This kernel requires groups of 8, so 16 is refused although it divides the range. */
  CHECK(launch(&reverse, kItems, 1, 16) == kWrongGroup);
  CHECK(!launch(&reverse, kItems, 1, 8));
  /* Reversed within each group: x[0] gets the old x[7], 50. */
  for (int i = 0; i < kItems; ++i) CHECK(x[i] == 7 * (i / 8 * 8 + 7 - i % 8) + 1);

  Kernel transpose = kernelOf(program, "transpose");
  SET(transpose, 0, px), SET(transpose, 1, py);
  CHECK(!launch(&transpose, 16, 4, 4));
  /* 16 by 4 becomes 4 by 16: y[5] is x[17]. */
  for (int i = 0; i < kItems; ++i) CHECK(y[i] == x[i % 4 * 16 + i / 4]);

  Kernel count = kernelOf(program, "count");
  unsigned char bytes[kItems], *pb = bytes;
  for (int i = 0; i < kItems; ++i) bytes[i] = i * i;
  memset(y, 0, sizeof y);
  SET(count, 0, pb), SET(count, 1, py);
  CHECK(!launch(&count, kItems, 1, 4));
  /* Modulo 8, odd numbers have the square 1, multiples of 4 have 0 and other even numbers 4: 32,
     16 and 16 of the 64. Cutting i * i to a byte keeps these low bits. */
  CHECK(y[0] == 16 && y[1] == 32 && y[4] == 16 && !y[2]);

  Kernel lookUp = kernelOf(program, "lookUp"), square = kernelOf(program, "square");
  for (int i = 0; i < kItems; ++i) x[i] = i;
  SET(lookUp, 0, pt), SET(lookUp, 1, px), SET(square, 0, px);
  /* The order counts: square works on what lookUp left in x. For i = 1, -1 & 7 is 7, so 49 is
     expected. */
  CHECK(!launch(&lookUp, kItems, 1, 2) && !launch(&square, kItems, 1, 2));
  for (int i = 0; i < kItems; ++i) CHECK(x[i] == (-i & 7) * (-i & 7));
}

static void runImages(Program* program) {
  enum { kNormalized = 1, kClampToEdge = 4, kLinear = 0x20 };            /* of samplers */
  enum { kRgba = 0x10B5, kFloat = 0x10DE };                              /* of images */
  float texels[8][8][4], inverse[8][8][4], read[kItems][4], (*pr)[4] = read;
  for (int i = 0; i < kItems; ++i)
    for (int c = 0; c < 4; ++c) texels[i / 8][i % 8][c] = i / 64.0f + c;
  VtcHostImage from = {texels, 8, 8, 1, 1, sizeof *texels, sizeof texels, kRgba, kFloat}, *pf = &from;
  VtcHostImage to = from, *pt = &to;
  to.data = inverse;

  Kernel magnify = kernelOf(program, "magnify");
  /* 4 bytes, the size that measure gives a sampler. */
  const uint32_t sampler = kNormalized | kClampToEdge | kLinear;
  SET(magnify, 0, pf), SET(magnify, 1, sampler), SET(magnify, 2, pr);
  CHECK(!launch(&magnify, kItems, 1, 1));
  CHECK(!memcmp(read, texels, sizeof read)); /* their middles */

  Kernel invert = kernelOf(program, "invert");
  SET(invert, 0, pf), SET(invert, 1, pt);
  CHECK(!launch(&invert, 8, 8, 8));
  for (int i = 0; i < kItems; ++i) CHECK(inverse[i / 8][i % 8][2] == 1 - texels[i / 8][i % 8][2]);
}

static void runLinked(Context* context, const char* architecture) {
  Program program = build(context, architecture, "Generic",
                          "int next(int x);"
                          "kernel void iterate(global int* x) { x += get_global_id(0); *x = next(*x); }",
                          "int next(int x) { return x % 2 ? 3 * x + 1 : x / 2; }", "-O3");
  Kernel iterate = kernelOf(&program, "iterate");
  int x[4] = {1, 2, 3, 4}, *px = x;
  SET(iterate, 0, px);
  /* Odd 1 and 3 become 4 and 10, even 2 and 4 become 1 and 2. */
  CHECK(!launch(&iterate, 4, 1, 1) && x[0] == 4 && x[1] == 1 && x[2] == 10 && x[3] == 2);
  release(&program);
}

/* Each kernel has code, and the parameters that it has on the host. */
static void compileForGpu(Context* context, const char* chip, const char* source, Program* onHost) {
  Program program = build(context, "zoril", chip, source, NULL, "-O3");
  size_t size;
  /* Asked without a buffer, the query only tells the size; the second call fills the memory. */
  CHECK(!vtcQueryInfo(context->compiler, program.binary, VTC_QUERY_KERNEL_NAMES, NULL, NULL, &size));
  char* names = malloc(size);
  CHECK(!vtcQueryInfo(context->compiler, program.binary, VTC_QUERY_KERNEL_NAMES, NULL, names, &size));
  int kernels = 0;
  char* rest = names;
  /* strtok_r writes zeros into names, so each name ends where the next begins. */
  for (char* name; (name = strtok_r(rest, " ", &rest)); ++kernels) {
    CHECK(vtcGetDeviceBinary(context->compiler, program.binary, name, &size, NULL) && size);
    CHECK(!vtcQueryInfo(context->compiler, program.binary, VTC_QUERY_ARGUMENTS, name, NULL, &size));
    KernelArgRecord* arguments = malloc(size);
    CHECK(!vtcQueryInfo(context->compiler, program.binary, VTC_QUERY_ARGUMENTS, name, arguments, &size));
    const Kernel kernel = kernelOf(onHost, name);
    for (int i = 0; i < kernel.count; ++i) CHECK(!strcmp(arguments[i].name, kernel.parameters[i].name));
    free(arguments);
  }
  /* Has to follow the number of kernels in the source. */
  CHECK(kernels == 11);
  free(names);
  release(&program);
}

/* ---- Threads and processes */

static char kernels[10000], cache[900];

static void* work(void* number) {
  static const char* const chips[] = {"Deverel", "Lunden", "Jandrel"};
  const char* const architecture = sizeof(void*) == 8 ? "x86-64" : "x86";
  Context context = {vtcCompilerInit(NULL, NULL), cache, ""};
  CHECK(context.compiler);
  Program program = build(&context, architecture, "Generic", kernels, NULL, "-O2");
  runNumbers(&program);
  runIntegers(&program);
  runImages(&program);
  runLinked(&context, architecture);
  /* Six threads share three chips, so two in each process want the same cached binary. It needs
     the host's program, which is therefore released afterwards. */
  compileForGpu(&context, chips[(size_t)number % 3], kernels, &program);
  release(&program);
  CHECK(!vtcCompilerFini(context.compiler));
  return NULL;
}

int main(int count, char** words) {
  CHECK(count == 3);
  FILE* file = fopen(words[1], "r");
  CHECK(file && fread(kernels, 1, sizeof kernels - 1, file));
  fclose(file);
  snprintf(cache, sizeof cache, "%s/XXXXXX", words[2]);
  CHECK(mkdtemp(cache));

  enum { kProcesses = 3, kThreads = 6 };
  for (int p = 0; p < kProcesses; ++p) {
    /* The parent forks before any thread exists and goes on; only children run the rest of the
       loop's body, and they leave by its return. */
    if (fork()) continue;
    pthread_t threads[kThreads];
    for (size_t i = 0; i < kThreads; ++i) CHECK(!pthread_create(&threads[i], NULL, work, (void*)i));
    for (size_t i = 0; i < kThreads; ++i) pthread_join(threads[i], NULL);
    return 0;
  }
  int failed = 0, status;
  while (wait(&status) > 0) failed |= status;
  char command[1000];
  snprintf(command, sizeof command, "rm -r '%s'", cache);
  /* The folder is removed first, so it goes even if a process failed; either failure makes the
     result 1. */
  return system(command) || failed;
}
