// printf on GPUs: the code generator turns a call into calls of these functions, which write the format's number and
// then the arguments. The host finds them in the printf buffer.
//
// The buffer has an equal part for each work-item, in the order of global ids. A part's first word counts the words
// behind it that are in use. Each value fills whole words; a string has its final zero. A call that doesn't fit is left
// out: the part's last word, which nobody reads, tells where the current one began.
#include "opencl/opencl.h"

CONST size_t get_global_id(uint dimension);
CONST size_t get_global_size(uint dimension);
CONST size_t get_global_offset(uint dimension);

#ifdef __SPIR64__
#define ADDRESS __zoril_get_printf_offset_i64
#define SIZE __zoril_get_printf_size_i64
#else
#define ADDRESS __zoril_get_printf_offset_i32
#define SIZE __zoril_get_printf_size_i32
#endif
size_t ADDRESS(void);     // the buffer's
CONST size_t SIZE(void);  // bytes of one work-item's part

INLINE __global uint* part(void) {
  const size_t x = get_global_id(0) - get_global_offset(0), y = get_global_id(1) - get_global_offset(1),
               z = get_global_id(2) - get_global_offset(2);
  const size_t item = (z * get_global_size(1) + y) * get_global_size(0) + x;
  return (__global uint*)(ADDRESS() + item * SIZE());
}

enum { LEFT_OUT = ~0u };

// Room for so many words, or null.
INLINE __global uint* reserve(uint words) {
  __global uint* const p = part();
  const uint used = p[0], last = SIZE() / 4 - 1, begin = p[last];
  if (begin == LEFT_OUT) return 0;
  if (1 + used + words > last) {
    p[0] = begin;
    p[last] = LEFT_OUT;
    return 0;
  }
  p[0] = used + words;
  return p + 1 + used;
}

void ___initDumpBuf(void) { *part() = 0; }

void ___dumpStringID(uint id) {
  __global uint* const p = part();
  p[SIZE() / 4 - 1] = p[0];
  __global uint* const to = reserve(1);
  if (to) *to = id;
}

// Each returns the number of bytes it wrote.
#define DUMP(bits, type, write)                          \
  int ___dumpBytes_v1b##bits(type value) {               \
    __global uint* const to = reserve((bits + 31) / 32); \
    if (!to) return 0;                                   \
    write;                                               \
    return bits / 8;                                     \
  }
DUMP(8, uchar, *to = value)
DUMP(16, ushort, *to = value)
DUMP(32, uint, *to = value)
DUMP(64, ulong, (to[0] = (uint)value, to[1] = (uint)(value >> 32)))
#define DUMP_LONGS(bits, type)                                                                     \
  DUMP(bits, type, _Pragma("unroll") for (int i = 0; i < bits / 64; ++i)(                          \
                       to[2 * i] = (uint)value[i], to[2 * i + 1] = (uint)(value[i] >> 32)))
DUMP_LONGS(128, ulong2)
DUMP_LONGS(256, ulong4)
DUMP_LONGS(512, ulong8)
DUMP_LONGS(1024, ulong16)

int ___dumpBytes_v1bs(__constant char* text) {
  int length = 1;
  while (text[length - 1]) ++length;
  __global uint* const to = reserve((length + 3) / 4);
  if (!to) return 0;
  for (int i = 0; i < length; i += 4) {
    uint word = 0;
    for (int k = 0; k < 4 && i + k < length; ++k) word |= (uint)(uchar)text[i + k] << 8 * k;
    to[i / 4] = word;
  }
  return length;
}
