#include "frontend/il/assembly.h"

#include <cstring>
#include <iterator>

namespace fe {

// The names of each code from 1 on; the first is the usual one. The numbers are those of GNU compilers.
static constexpr const char* kNames[] = {
    "memory",
    "ax al ah eax rax 0", "bx bl bh ebx rbx 3", "cx cl ch ecx rcx 2", "dx dl dh edx rdx 1",
    "si esi rsi sil 4", "di edi rdi dil 5", "bp ebp rbp bpl 6", "sp esp rsp spl 7",
    "r8 r8b r8w r8d 37", "r9 r9b r9w r9d 38", "r10 r10b r10w r10d 39", "r11 r11b r11w r11d 40",
    "r12 r12b r12w r12d 41", "r13 r13b r13w r13d 42", "r14 r14b r14w r14d 43", "r15 r15b r15w r15d 44",
    "st 8", "st(1) st1 9", "st(2) st2 10", "st(3) st3 11", "st(4) st4 12", "st(5) st5 13", "st(6) st6 14", "st(7) st7 15",
    "mm0 29", "mm1 30", "mm2 31", "mm3 32", "mm4 33", "mm5 34", "mm6 35", "mm7 36",
    "xmm0 21", "xmm1 22", "xmm2 23", "xmm3 24", "xmm4 25", "xmm5 26", "xmm6 27", "xmm7 28",
    "xmm8 45", "xmm9 46", "xmm10 47", "xmm11 48", "xmm12 49", "xmm13 50", "xmm14 51", "xmm15 52",
    "flags cc", "fpsr", "dirflag", "16", "17", "18", "19", "20"};
static_assert(std::size(kNames) == 57);

uint8_t asm_register_code(const char* name) {
  const size_t length = strlen(name);
  for (uint8_t i = 0; length && i < std::size(kNames); ++i)
    for (const char* known = kNames[i]; *known; known += strspn(known, " ")) {
      const size_t end = strcspn(known, " ");
      if (end == length && !memcmp(known, name, length)) return i + 1;
      known += end;
    }
  return reg_none;
}

static const struct first_names {      // without the others
  char text[std::size(kNames) + 1][8] = {"invalid"};
  first_names() {
    for (size_t i = 0; i < std::size(kNames); ++i) memcpy(text[i + 1], kNames[i], strcspn(kNames[i], " "));
  }
} kFirst;

const char* asm_register_name(uint8_t code) {
  return kFirst.text[code < std::size(kFirst.text) ? code : 0];
}

int asm_operand_number(const il_asm_entry* entry, const std::string& name) {
  int number = 0;
  for (const il_asm_operand* operand = entry->operands; operand; operand = operand->next, ++number)
    if (operand->symbolic_name && name == operand->symbolic_name) return number;
  return -1;
}

} // namespace fe
