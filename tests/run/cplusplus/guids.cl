// __uuidof is the address of 16 bytes.
// RUN: %run -k test -o "-w -Wf,--opencl=0 -x vuz++ -Wf,--microsoft" %s u8[21]:9 | FileCheck %s
// CHECK: u8[]:120,86,52,18,188,154,240,222,18,52,86,120,154,188,222,240,1,0,171,17,1
// RUN: %run -k declared -o "-w -Wf,--opencl=0 -x vuz++ -Wf,--microsoft -DDECLARED" %s u8[3]:9 | FileCheck %s --check-prefix OWN
// OWN: u8[]:120,188,240
// RUN: %ir --opencl=0 --c++ --microsoft --no_warnings --emit=spir -DDECLARED %s | FileCheck %s --check-prefix LINKED
// LINKED: @_Z4lastIXadL_Z38__UUID123456789abcdef0123456789abcdef0EEEhv(
#ifdef DECLARED
struct _GUID { unsigned long Data1; unsigned short Data2, Data3; unsigned char Data4[8]; };
#endif
struct __declspec(uuid("12345678-9abc-def0-1234-56789ABCDEF0")) S { int a; };
enum __declspec(uuid("000000ab-9abc-def0-1234-56789ABCDEF0")) E { a };
template <class T> struct __declspec(uuid("00000011-9abc-def0-1234-56789ABCDEF0")) I {};
template <class T> struct D : T {};
extern "C" void test(unsigned char *out) {
  const unsigned char *guid = (const unsigned char *)&__uuidof(S), *none = (const unsigned char *)&__uuidof(0);
  for (int i = 0; i < 16; ++i) out[i] = guid[i];
  out[16] = &__uuidof(S) == &__uuidof(S *);
  out[17] = none[3];
  out[18] = *(const unsigned char *)&__uuidof(E);
  out[19] = *(const unsigned char *)&__uuidof(I<int>);  // nothing else needs them whole
  out[20] = &__uuidof(D<S>) == &__uuidof(S);
}
#ifdef DECLARED
template <const _GUID *guid> unsigned char last() { return guid->Data4[7]; }
extern "C" void declared(unsigned char *out) {
  const _GUID &guid = __uuidof(S);
  out[0] = guid.Data1; out[1] = guid.Data2; out[2] = last<&__uuidof(S)>();
}
#endif
