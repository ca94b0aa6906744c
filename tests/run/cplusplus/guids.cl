// __uuidof is the address of 16 bytes.
// RUN: %run -k test -o "-w -Wf,--opencl=0 -x vuz++ -Wf,--microsoft" %s u8[19]:9 | FileCheck %s
// CHECK: u8[]:120,86,52,18,188,154,240,222,18,52,86,120,154,188,222,240,1,0,171
struct __declspec(uuid("12345678-9abc-def0-1234-56789ABCDEF0")) S { int a; };
enum __declspec(uuid("000000ab-9abc-def0-1234-56789ABCDEF0")) E { a };
extern "C" void test(unsigned char *out) {
  const unsigned char *guid = (const unsigned char *)&__uuidof(S), *none = (const unsigned char *)&__uuidof(0);
  for (int i = 0; i < 16; ++i) out[i] = guid[i];
  out[16] = &__uuidof(S) == &__uuidof(S *);
  out[17] = none[3];
  out[18] = *(const unsigned char *)&__uuidof(E);
}
