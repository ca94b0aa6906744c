// Random expressions over all scalar and vector types compute what clang's code computes. Each is a function that loads
// its variables from a record, stores the expression's value in it, and then the variables, which it may have changed.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <random>

#include "random_cases.h"
#include "translator/compile.h"

namespace {

// Random expressions are written out as functions, compiled once by the translator and once by
// clang, linked into one library and run on equal records. A record has a slot for each variable,
// then the result at kResult, 32 * 30 = 960. The generator, source and fill have to agree on that
// layout: widths 1, 2 and 4 in turn, and within each the types in the order of kTypes. One seeded
// Generator makes both the expressions and the records' contents, so the order of its calls
// decides what a seed yields. A slot is as large as the widest variable, four elements of 8 bytes.
constexpr int kSlot = 32, kVariables = 30, kResult = kSlot * kVariables;
// The integer types come first, so pick(8) draws one of them and an index below FLOAT means an
// integer. kSizes runs parallel to this.
const char* const kTypes[] = {"char", "uchar", "short", "ushort", "int", "uint", "long", "ulong", "float", "double"};
const int kSizes[] = {1, 1, 2, 2, 4, 4, 8, 8, 4, 8};
enum { FLOAT = 8, DOUBLE = 9 };

class Generator {
 public:
  explicit Generator(uint32_t seed) : random_(seed) {}

  uint32_t pick(uint32_t n) { return uint32_t(random_() % n); }
  // Gives the text of an expression of some integer type. Every nested call gets a smaller depth,
  // and depth 0 ends in a variable or a literal. Compound results are in parentheses or are a
  // component of a vector in parentheses, so they can be put in any operand's place.
  std::string integer(int depth) {
    if (depth == 0) return pick(3) ? variable(pick(8), 1) : one_of({"1", "3u", "7L", "2", "0x80000000", "(-5)"});
    auto sub = [&] { return integer(depth - 1); };
    switch (pick(18)) {
      case 0: case 1: case 2: return "(" + sub() + one_of({" + ", " - ", " * "}) + sub() + ")";
      // The | 1u keeps the divisor from being zero.
      case 3: return "(" + sub() + one_of({" / ", " % "}) + "(" + sub() + " | 1u))";
      case 4: case 5: return "(" + sub() + one_of({" & ", " | ", " ^ "}) + sub() + ")";
      // Counts stay within 0 to 7, less than the width of even the narrowest type.
      case 6: return "(" + sub() + one_of({" << ", " >> "}) + "(" + sub() + " & 7))";
      case 7: case 8: return "(" + number(depth - 1) + one_of({" < ", " > ", " <= ", " >= ", " == ", " != "}) + number(depth - 1) + ")";
      case 9: return "(" + number(depth - 1) + one_of({" && ", " || "}) + number(depth - 1) + ")";
      case 10: return "(" + sub() + " ? " + sub() + " : " + sub() + ")";
      case 11: case 12: return one_of({"(- ", "(~ ", "(! "}) + sub() + ")";
      case 13: return "((" + std::string(kTypes[pick(8)]) + ")" + sub() + ")";
      case 14: return "(" + variable(pick(8), 1) + one_of({" = ", " += ", " -= ", " *= ", " &= ", " |= ", " ^= "}) + sub() + ")";
      case 15: return "(" + variable(pick(8), 1) + one_of({"++)", "--)"});
      case 16: return one_of({"(++", "(--"}) + variable(pick(8), 1) + ")";
      default: return "(" + vector(pick(8), 4, depth - 1) + ")." + one_of({"x", "y", "z", "w"});
    }
  }
  // At least one operand or arm is floating, which makes the whole floating whatever number()
  // yields for the other.
  std::string floating(int depth) {
    if (depth == 0) return pick(2) ? variable(FLOAT + pick(2), 1) : one_of({"1.5f", "2.0", "0.25f"});
    switch (pick(5)) {
      case 0: case 1: return "(" + floating(depth - 1) + one_of({" + ", " - ", " * "}) + number(depth - 1) + ")";
      case 2: return "((" + std::string(kTypes[FLOAT + pick(2)]) + ")" + number(depth - 1) + ")";
      case 3: return "(" + integer(depth - 1) + " ? " + floating(depth - 1) + " : " + number(depth - 1) + ")";
      default: return "(- " + floating(depth - 1) + ")";
    }
  }
  std::string vector(uint32_t type, int width, int depth) {
    std::string element = kTypes[type], name = element + std::to_string(width);
    if (depth == 0) return variable(type, width);
    auto sub = [&] { return vector(type, width, depth - 1); };
    // The cast is needed because OpenCL rejects a scalar of higher rank than the vector's
    // elements, such as a long added to a char4.
    std::string scalar = "(" + element + ")" + integer(depth - 1);
    switch (pick(8)) {
      case 0: return "(" + sub() + one_of({" + ", " - ", " * "}) + sub() + ")";
      case 1: return "(" + sub() + one_of({" + ", " - ", " * "}) + scalar + ")";
      case 2: return "(" + scalar + one_of({" - ", " * "}) + sub() + ")";
      case 3: return "((" + name + ")(" + scalar + "))";
      case 4: return "(" + variable(type, width) + one_of({" = ", " += ", " -= ", " *= "}) + sub() + ")";
      // Two components of a vector of four make a vector of two. For width 4 it goes the other
      // way: a pair and two scalars, 2 + 1 + 1.
      case 5: return width == 2 ? variable(type, 4) + one_of({".xy", ".lo", ".hi", ".zx", ".even", ".odd"})
                                : "((" + name + ")(" + vector(type, 2, depth - 1) + ", " + scalar + ", " + scalar + "))";
      // Floating vectors have no bitwise operators, so for them this is just a shallower
      // expression.
      case 6: return type < FLOAT ? "(" + sub() + one_of({" & ", " | ", " ^ "}) + sub() + ")" : sub();
      default: return "(- " + sub() + ")";
    }
  }

 private:
  std::string number(int depth) { return pick(3) ? integer(depth) : floating(depth); }
  // Such as v1int or v4uchar; source() declares the variables by the same names.
  static std::string variable(uint32_t type, int width) { return "v" + std::to_string(width) + kTypes[type]; }
  std::string one_of(std::vector<const char*> texts) { return texts[pick(uint32_t(texts.size()))]; }

  std::mt19937 random_;
};

// The element is an index into kTypes and decides how results are compared.
struct Expression { std::string type, text; uint32_t element; };

// Writes one function for each expression, named by prefix and index, so that a0 and b0 hold the
// same expression and can live in one library.
std::string source(char prefix, const std::vector<Expression>& expressions) {
  std::string text = "#pragma OPENCL EXTENSION cl_khr_fp64 : enable\n";
  for (size_t i = 0; i < expressions.size(); ++i) {
    std::string loads, stores;
    int at = 0;
    for (int width : {1, 2, 4})
      for (const char* type : kTypes) {
        std::string name = type + (width == 1 ? "" : std::to_string(width)), place = "*(" + name + "*)(m + " + std::to_string(at) + ")";
        loads += name + " v" + std::to_string(width) + type + " = " + place + "; ";
        stores += " " + place + " = v" + std::to_string(width) + type + ";";
        // Slots follow the loops: v2int is type 4 of the second width, so slot 14, at byte 448.
        at += kSlot;
      }
    text += "void " + (prefix + std::to_string(i)) + "(char* m) {\n" + loads + "\n*(" + expressions[i].type + "*)(m + " +
            std::to_string(kResult) + ") = " + expressions[i].text + ";\n" + stores + "\n}\n";
  }
  return text;
}

void fill(char* record, Generator& random) {             // with small numbers
  for (int slot = 0; slot < kVariables; ++slot)
    for (int i = 0, type = slot % 10; i < (slot < 10 ? 1 : slot < 20 ? 2 : 4); ++i) {
      // From -8 to 8. The copy below takes the low bytes of the little-endian value, so -3 becomes
      // 253 in a uchar.
      int64_t value = int64_t(random.pick(17)) - 8;
      float f = float(value);
      double d = double(value);
      memcpy(record + slot * kSlot + i * kSizes[type], type == FLOAT ? (void*)&f : type == DOUBLE ? (void*)&d : (void*)&value, kSizes[type]);
    }
}

// Reads four elements even of a narrower result. The rest is equal in both records, as they start
// as copies of each other. Zeros of different sign count as equal too.
template <class T> bool same_numbers(const char* a, const char* b) {   // every NaN is as good as another
  T x[4], y[4];
  memcpy(x, a, sizeof x);
  memcpy(y, b, sizeof y);
  for (int i = 0; i < 4; ++i)
    if (!(x[i] == y[i] || (x[i] != x[i] && y[i] != y[i]))) return false;
  return true;
}

TEST(RandomExpressions, ComputeWhatClangComputes) {
  if (sizeof(void*) == 4) GTEST_SKIP() << "the reference is 64-bit code";
  const RandomCases cases(400);
  Generator generator(cases.first());
  std::vector<Expression> expressions;
  for (uint32_t i = 0; i < cases.count(); ++i) {
    uint32_t element = generator.pick(10);
    // Depths go round from 1 to 4, and every third expression is a vector of 2 or 4: i = 3 gives
    // depth 4 and a vector, i = 4 depth 1 and a scalar.
    int depth = 1 + i % 4, width = i % 3 ? 1 : 2 << generator.pick(2);
    std::string type = kTypes[element] + (width == 1 ? "" : std::to_string(width));
    std::string text = width > 1 ? generator.vector(element, width, depth) : element < FLOAT ? generator.integer(depth) : generator.floating(depth);
    expressions.push_back({type, text, element});
  }

  std::string base = "/tmp/random_expressions_" + std::to_string(getpid());
  std::ofstream(base + "a.cl") << source('a', expressions);
  // Clang gets the unsigned names and the vector types spelled out here, while a.cl relies on the
  // translator to know them.
  std::ofstream(base + "b.cl") << "typedef unsigned char uchar; typedef unsigned short ushort; typedef unsigned uint; typedef unsigned long ulong;\n"
                                  "#define V(t) typedef t t##2 __attribute__((ext_vector_type(2))); typedef t t##4 __attribute__((ext_vector_type(4)));\n"
                                  "#pragma OPENCL EXTENSION cl_khr_fp64 : enable\n"
                                  "V(char) V(uchar) V(short) V(ushort) V(int) V(uint) V(long) V(ulong) V(float) V(double)\n" << source('b', expressions);
  std::string module;
  ASSERT_EQ(tav2llvmCompile("vuz --emit=llvm --march=x86-64 -w -Dcl_khr_fp64=1 " + base + "a.cl", module), 0);
  // The functions take a pointer alone, so this host's conventions are as good as those of the module.
  auto replace_line = [&](const char* start, const char* line) {
    size_t at = module.find(start);
    module.replace(at, module.find('\n', at) - at, line);
  };
  replace_line("target datalayout", "target datalayout = \"e-m:e-p270:32:32-p271:32:32-p272:64:64-i64:64-f80:128-n8:16:32:64-S128\"");
  replace_line("target triple", "target triple = \"x86_64-unknown-linux-gnu\"");
  std::ofstream(base + "a.ll") << module;
  // Both sides are built with the same flags. Without -ffp-contract=off a product and a sum might
  // be fused, and rounded once instead of twice.
  std::string clang = "clang-14 -w -O0 -fPIC -ffp-contract=off -target x86_64-unknown-linux-gnu ";
  ASSERT_EQ(system((clang + "-c -x ir -o " + base + "a.o " + base + "a.ll && " + clang + "-c -x cl -cl-std=CL1.2 -o " + base + "b.o " + base +
                    "b.cl && c++ -shared -o " + base + ".so " + base + "a.o " + base + "b.o").c_str()), 0);
  // RTLD_NOW resolves all functions here, so an unresolved one fails the load and not a call
  // later.
  void* library = dlopen((base + ".so").c_str(), RTLD_NOW);
  ASSERT_TRUE(library) << dlerror();

  for (size_t i = 0; i < expressions.size(); ++i) {
    auto function = [&](char prefix) { return reinterpret_cast<void (*)(char*)>(dlsym(library, (prefix + std::to_string(i)).c_str())); };
    for (int round = 0; round < 4; ++round) {
      // The alignment suits the slots' widest vectors, which are loaded through plain pointers.
      // The 64 bytes past kResult have room for the widest result, 32 bytes.
      alignas(64) char ours[kResult + 64] = {}, theirs[kResult + 64];
      fill(ours, generator);
      memcpy(theirs, ours, sizeof ours);
      function('a')(ours);
      function('b')(theirs);
      const char *a = ours + kResult, *b = theirs + kResult;
      // Integers must match in all 32 bytes, so a write past a narrow result shows as well.
      bool same = expressions[i].element == FLOAT    ? same_numbers<float>(a, b)
                  : expressions[i].element == DOUBLE ? same_numbers<double>(a, b) : !memcmp(a, b, 32);
      // The variables have to agree byte for byte, which catches wrong side effects of
      // assignments, ++ and -- even where the result is right.
      EXPECT_TRUE(same && !memcmp(ours, theirs, kResult)) << expressions[i].type << " " << expressions[i].text;
    }
  }
  dlclose(library);
  EXPECT_EQ(system(("rm -f " + base + "*").c_str()), 0);
}

} // namespace
