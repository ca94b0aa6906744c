// What is linked into every DLL: the run-time functions, and what Windows asks of a DLL. Windows maps the stack
// page by page and only below the last one touched; so frames larger than a page first call a function that
// touches every page on the way, in order.
#include "runtime.c"

#ifdef __x86_64__

int DllMainCRTStartup(void* module, u32 reason, void* reserved) { return 1; }

// For a frame of rax bytes, which the caller then makes. Changes no register.
void __attribute__((naked)) ___chkstk_ms(void) {
  __asm__(
      "pushq %rcx\n"
      "pushq %rax\n"
      "leaq  24(%rsp), %rcx\n"  // the caller's stack pointer
      "1:\n"
      "cmpq  $4096, %rax\n"
      "jbe   2f\n"
      "subq  $4096, %rcx\n"
      "testq %rcx, (%rcx)\n"
      "subq  $4096, %rax\n"
      "jmp   1b\n"
      "2:\n"
      "subq  %rax, %rcx\n"
      "testq %rcx, (%rcx)\n"
      "popq  %rax\n"
      "popq  %rcx\n"
      "retq\n");
}

#else

int __attribute__((stdcall)) DllMainCRTStartup(void* module, u32 reason, void* reserved) { return 1; }

// Makes a stack frame of eax bytes.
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

#endif
