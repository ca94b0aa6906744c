// The object file that is linked into every DLL: the run-time functions, and what Windows asks of a DLL.
#include "runtime.c"

int __attribute__((stdcall)) DllMainCRTStartup(void* module, u32 reason, void* reserved) { return 1; }

// Makes room for a stack frame of eax bytes, which is larger than a page. Windows maps the stack page by
// page and only below the last one touched, so every page on the way is touched in order.
__asm__(
    "  .text\n"
    "  .globl __alloca\n"
    "__alloca:\n"
    "  pushl %ecx\n"
    "  movl  %esp, %ecx\n"
    "  addl  $8, %ecx\n"  // the caller's stack pointer before the call
    "1:\n"
    "  cmpl  $4096, %eax\n"
    "  jbe   2f\n"
    "  subl  $4096, %ecx\n"
    "  testl %ecx, (%ecx)\n"
    "  subl  $4096, %eax\n"
    "  jmp   1b\n"
    "2:\n"
    "  subl  %eax, %ecx\n"
    "  testl %ecx, (%ecx)\n"
    "  xchgl %esp, %ecx\n"  // ecx: where the saved register and the return address are
    "  movl  4(%ecx), %eax\n"
    "  movl  (%ecx), %ecx\n"
    "  jmp   *%eax\n");
