// Mangled names as text.
#include "spir/demangler.h"

#include <gtest/gtest.h>

namespace {

// Each row is demangled by itself, and a failing one doesn't stop the others. A name without "_Z"
// is read as a type, so "i" gives "int". In "u2v4f" the vendor name "v4" comes before its element
// type and gives "float4"; with "v5", or with "z" as the element, there must be no text.
TEST(Demangler, Names) {
  const struct {
    const char* name;
    const char* text;  // empty: there is none
  } cases[] = {
      {"_Z1fv", "f()"},
      {"_Z1fiPc", "f(int, char*)"},
      {"i", "int"},
      {"_Z1fv.part.0", "f() (.part.0)"},
      // OpenCL's types, as our own front end and as SPIR write them
      {"_Z1fu2v4fu2v2i", "f(float4, int2)"},
      {"_Z1fu3v16h", "f(uchar16)"},
      {"_Z1fu2v4Dh", "f(half4)"},
      {"_Z1fu2v5f", ""},
      {"_Z1fu2v4z", ""},
      {"_Z1fu3i1bi", "f(image1d_buffer_t, int)"},
      {"_Z1fu3i2a", "f(i2a)"},
      {"_Z1fU1Ru3i2d", "f(image2d_t read_only)"},
      {"_Z1fPU2A1f", "f(float addrspace(1)*)"},
      {"KPKU2A1f", "float const addrspace(1)* const"},
      {"_Z1fPU3AS1Kf", "f(AS1*, float const)"},
      {"_Z10atomic_addPVU3AS1ii", "atomic_add(AS1 volatile*, int, int)"},
      {"_Z3maxDv4_iS_", "max(int vector[4], int vector[4])"},
      {"_Z1f11ocl_image2d", "f(ocl_image2d)"},
      // C++
      {"_ZNK1A1fEv", "A::f() const"},
      {"_Z1fPA10_i", "f(int (*) [10])"},
      {"_Z1fA2_A3_i", "f(int [2][3])"},
      {"_Z1fPFviE", "f(void (*)(int))"},
      {"_Z1fM1AKFivE", "f(int (A::*)() const)"},
      {"_Z1fI1AI1BIiEEEvT_", "void f<A<B<int> > >(A<B<int> >)"},
      {"_Z1fIJifEEvDpT_", "void f<int, float>(int, float)"},
      {"_ZN1AcvT_IiEEv", "A::operator int<int>()"},
      {"_ZN1ApLERKS_", "A::operator+=(A const&)"},
      {"_ZNSsC1Ev", "std::basic_string<char, std::char_traits<char>, std::allocator<char> >::basic_string()"},
      {"_ZZ1fvE1x", "f()::x"},
      {"_ZThn8_N1A1fEv", "non-virtual thunk to A::f()"},
      {"_Z1fILin5EEvv", "void f<-5>()"},
      {"_Z1fILh5EEvv", "void f<(unsigned char)5>()"},
      {"_Z1fILf3f800000EEvv", "void f<0x1p+0f>()"},
      {"_Z1fIXgtLi3ELi4EEEvv", "void f<((3) > (4))>()"},
      {"_Z1fIXaaLb1EntLb0EEEvv", "void f<(true) && (!(false))>()"},
      {"_Z1fIiEDTfp_ET_", ""},
      {"_ZZ1fvEd_1x", ""},
      {"Dp", ""},
      {"_Z1fT_", ""},
      {"", ""},
      {"_Z", ""},
      {"_Z9f", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(spirDemangle(c.name), c.text) << c.name;
}

// Names from outside can nest without end, or stand for texts that no memory holds.
TEST(Demangler, NamesWithoutEnd) {
  const auto repeated = [](const char* part, int count) {
    std::string text;
    while (count--) text += part;
    return text;
  };
  // Each part opens something that the next repetition nests into or continues. With 100000 of
  // them, a parser that recursed without a limit would run out of stack; here it has to give up
  // and return an empty text.
  for (const char* part : {"P", "N1a", "FP", "Z1f", "1aI", "XaaLb1E", "M1a", "ad", "I", "Dp"})
    for (const char* start : {"_Z1f", "_Z", "_Z1fIX"}) EXPECT_TRUE(spirDemangle(start + repeated(part, 100000)).empty()) << part;

  std::string doubled = "_Z1f1AI1BS_E";  // each type is a template of the one before, twice
  // In the mangling "S_" is the first type to refer back to, "S0_" the second, and so on with
  // digits 0 to 9 and then A to Z. The two loops use each digit once and add 36 parts.
  for (char c = '0'; c <= '9'; ++c) doubled += std::string("1AIS") + c + "_S" + c + "_E";
  for (char c = 'A'; c <= 'Z'; ++c) doubled += std::string("1AIS") + c + "_S" + c + "_E";
  // The result isn't compared: the call only has to come back.
  spirDemangle(doubled);
  // Long but flat names must still come out whole: "f(" and ")" are 3 characters, 5000 times "int,
  // " are 25000, and the last one lacks its ", ", which makes 25001.
  EXPECT_EQ(spirDemangle("_Z1f" + repeated("i", 5000)).size(), 2 + 1 + 5000 * 5 - 2);
}

}  // namespace
