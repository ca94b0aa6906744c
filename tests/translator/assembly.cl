// Assembly: on hosts with operands, on GPUs as text of the intermediate language.
// RUN: %run -o '-w -Wf,--relax' %s i32[26]:0 i32:7 | FileCheck %s
// RUN: %run -o '-w -Wf,--relax -O0' %s i32[26]:0 i32:7 | FileCheck %s
// CHECK: i32[]:21,8,12,9,2,8,44,8,25,5,4,6,8,17,9,8,82,5,4,3,7,3,51,1144,5,25
// RUN: %run -t gpus -o '-w -Wf,--relax -DTEXT' %s i32[1]:0 | FileCheck --check-prefix=TEXT %s
// TEXT: i32[]:3
// RUN: not %run -t deverel -o '-w -Wf,--relax -DTEXT -DOPERAND' %s i32[1]:0 2>&1 | FileCheck --check-prefix=OPERAND %s
// OPERAND: constraint 'r'
// RUN: not %run -t deverel -o '-w -Wf,--relax -DTEXT -DFILE' %s i32[1]:0 2>&1 | FileCheck --check-prefix=FILE %s
// FILE: line 13: error: "asm" isn't available
#ifdef TEXT
#ifdef FILE
asm("nop");
#endif
kernel void k(global int* o) {
  asm("; only a comment, and no $5 %0 of anybody");
#ifdef OPERAND
  asm("mov %0, l0" : "=r"(*o));
#endif
  o[0] = 3;
}
#else
asm(".globl five\nfive: movl $5, %eax\nret");
int five(void);
kernel void k(global int* o, int x) {
  int y = 0, incremented = 7, in_memory = 7, quotient, remainder;
  asm("leal (%1,%1,2), %0" : "=r"(y) : "r"(x));
  asm("inc{l %0| %0 %{%|%}}" : "+r"(incremented));
  asm("addl $5, %0" : "+m"(in_memory));
  asm("cltd; idivl %[by]" : "=a"(quotient), "=&d"(remainder) : "0"(47), [by] "r"(5) : "cc");
  register int count asm("ecx") = 3;
  int shifted = 1;
  asm volatile("shll %%cl, %0" : "+r"(shifted) : "r"(count));
  asm("" ::: "memory");
  struct { int a, b; } s = {1, 2};
  asm("movl %1, %0" : "=m"(s.a) : "i"(44));
  char narrow;
  asm("incl %k[n]" : [n] "=r"(narrow) : "0"(7));
  int table[3] = {4, 5, 25}, *first;
  asm("lea %1, %0" : "=r"(first) : "m"(table));
  o[0] = y;
  o[1] = incremented;
  o[2] = in_memory;
  o[3] = quotient;
  o[4] = remainder;
  o[5] = shifted;
  o[6] = s.a;
  o[7] = narrow;
  o[8] = first[2];
  o[9] = five();
  // In memory or a register, as the compiler likes.
  int either, changed = 5, shared = 6, exchanged = 7;
  asm("movl $4, %0" : "=g"(either));
  asm("incl %0" : "+rm"(changed));
  asm("addl %1, %0" : "=rm"(shared) : "ri"(2), "0"(shared));
  asm("addl %1, %0; incl %0" : "+r,m"(exchanged) : "r,r"(9));
  int named;
  asm("incl %0" : [name] "=r"(named) : "[name]"(8));
  o[14] = named;
  o[10] = either;
  o[11] = changed;
  o[12] = shared;
  o[13] = exchanged;
  // Inputs that share the place of an output beyond the tenth, or name it once for each alternative.
  int many[11], up, down;
#define FIVE(n) "=m"(many[n]), "=m"(many[n + 1]), "=m"(many[n + 2]), "=m"(many[n + 3]), "=m"(many[n + 4])
  asm("incl %10" : FIVE(0), FIVE(5), [last] "=g"(many[10]) : "[last]"(x));
  o[15] = many[10];
  asm("incl %0; decl %1" : [up] "=r,r"(up), [down] "=r,r"(down) : "[down],[down]"(3), "[up],[up]"(x));
  o[16] = up * 10 + down;
  // A pointer in the place of a narrower number, a structure, variables in registers of their own.
#ifdef __X86_64__
  asm("shrq $32, %q0" : "=r"(o[17]) : "0"((char*)0x500000000));
#else
  o[17] = 5;
#endif
  struct { int n; } alone = {3};
  asm("incl %0" : "+r"(alone));
  o[18] = alone.n;
  register int own asm("ecx");
  asm("movl $3, %%ecx" : "=g"(own));
  o[19] = own;
  register float fraction asm("xmm5") = x;
  float copied;
  asm("movaps %%xmm5, %0" : "=x"(copied) : "x"(fraction));
  o[20] = copied;
  // Parts of vectors in memory; an array, which is a pointer where a register will do.
  int4 v = (int4)(1, 2, 3, 4), w = 1;
  asm("movl %1, %0" : "=r"(o[21]) : "m"(v.z));
  asm("movl $5, %0" : "=g"(w.y));
  o[22] = w.y * 10 + w.x;
  asm("incl %0; decl 4+%0" : "+m"(v.zy));
  o[23] = v.x * 1000 + v.y * 100 + v.z * 10 + v.w;
  asm("mov %1, %0" : "=r"(first) : "qm"(table));
  o[24] = first[1];
  asm("movl %a1, %0" : "=r"(o[25]) : "p"(table + 2), "m"(table));
}
#endif
