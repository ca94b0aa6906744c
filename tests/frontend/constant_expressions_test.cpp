// Random constant expressions have the type and the value that clang gives them. All go through one run of it:
//
//     int t7 = _Generic(EXPR, int: 5, ...);  const __typeof__(EXPR) v7 = EXPR;   ->  @t7 = global i32 5, @v7 = ...
//
// Expressions that overflow are left out: they are those that the front end warns of.
#include <fstream>
#include <map>
#include <random>
#include <unistd.h>

#include "expression_reader.h"
#include "frontend/types/type_test.h"
#include "random_cases.h"

using namespace fe;

namespace {

class Generator {
 public:
  explicit Generator(uint32_t seed) : random_(seed) {}

  std::string expression(int depth) {
    if (depth == 0 || pick(8) == 0) return literal();
    auto sub = [&] { return expression(depth - 1); };
    switch (pick(12)) {
      case 0: return "(-" + sub() + ")";
      case 1: return "(!" + sub() + ")";
      case 2: return "(~" + integer(depth - 1) + ")";
      case 3: return "(" + sub() + " ? " + sub() + " : " + sub() + ")";
      case 4: case 5: return "((" + std::string(one_of(kTypes)) + ")" + sub() + ")";
      case 6: return "(" + integer(depth - 1) + one_of(kShifts) + std::to_string(pick(31)) + ")";
      case 7: return "(" + integer(depth - 1) + one_of(kBits) + integer(depth - 1) + ")";
      default: return "(" + sub() + one_of(kOperators) + sub() + ")";
    }
  }

 private:
  static constexpr const char* kTypes[] = {"char", "unsigned char", "short", "unsigned short", "int", "unsigned int", "long", "unsigned long", "float", "double"};
  static constexpr const char* kShifts[] = {" << ", " >> "};
  static constexpr const char* kBits[] = {" & ", " | ", " ^ ", " % "};
  static constexpr const char* kOperators[] = {" + ", " - ", " * ", " / ", " < ", " > ", " <= ", " >= ", " == ", " != ", " && ", " || "};
  static constexpr const char* kLiterals[] = {"0", "1", "2", "7", "100", "255", "65535", "2147483647", "2147483648", "0x80000000", "3u", "4294967295u", "5L", "9223372036854775807L", "6uL", "'a'", "'\\377'"};
  static constexpr const char* kFloats[] = {"0.5", "1.25f", "3.0", "1e10", "0.1f", "100.0f", "0.1"};

  uint32_t pick(uint32_t n) { return random_() % n; }
  template <size_t N> const char* one_of(const char* const (&list)[N]) { return list[pick(N)]; }
  std::string literal() { return pick(4) ? one_of(kLiterals) : one_of(kFloats); }
  std::string integer(int depth) { return "((" + std::string(kTypes[pick(8)]) + ")" + expression(depth < 0 ? 0 : depth) + ")"; }

  std::mt19937 random_;
};

// What clang says of each: "5 i32 1234".
std::map<std::string, std::string> ask_clang(const std::vector<std::string>& expressions) {
  std::string name = "/tmp/constants_" + std::to_string(getpid()), output = name + ".ll";
  {
    std::ofstream source(name + ".c");
    source << "#define T(x) _Generic((x), char: 0, signed char: 1, unsigned char: 2, short: 3, unsigned short: 4, int: 5, unsigned int: 6, long: 7, unsigned long: 8, float: 21, double: 22)\n";
    for (size_t i = 0; i < expressions.size(); ++i)
      source << "int t" << i << " = T(" << expressions[i] << ");\n__typeof__(" << expressions[i] << ") v" << i << " = " << expressions[i] << ";\n";
  }
  std::string command = "clang-14 -w -ferror-limit=0 -target spir -x c -std=c11 -S -emit-llvm -o " + output + " " + name + ".c";
  EXPECT_EQ(system(command.c_str()), 0);
  std::map<std::string, std::string> result;
  std::ifstream file(output);
  for (std::string line; std::getline(file, line);) {
    if (line.size() < 3 || line[0] != '@') continue;
    size_t equals = line.find(" = "), global = line.find("global "), comma = line.find(", align");
    if (global != std::string::npos) result[line.substr(1, equals - 1)] = line.substr(global + 7, comma - global - 7);
  }
  unlink((name + ".c").c_str());
  unlink(output.c_str());
  return result;
}

uint64_t bits_of(double value) {
  uint64_t bits;
  memcpy(&bits, &value, 8);
  return bits;
}

TEST(ConstantExpressions, AreThoseOfClang) {
  struct Folded { std::string type, text; bool is_float; int type_code; uint64_t bits, mask; };
  std::vector<Folded> folded;
  std::vector<std::string> expressions;
  const RandomCases cases(4000);
  Generator generator(cases.first());
  ExpressionReader reader({"-Dcl_khr_fp64=1"});
  for (uint32_t i = 0; i < cases.count(); ++i) {
    std::string expression = generator.expression(1 + i % 4);
    reader.read(expression);
    if (reader.op.kind != ok_constant || !reader.messages.empty()) continue;
    const il_constant& constant = reader.op.constant;
    const il_type* type = skip_typerefs(constant.type);
    bool is_float = type->kind == tk_float;
    expressions.push_back(expression);
    folded.push_back({reader.type, reader.text, is_float, is_float ? 20 + type->float_kind : type->integer_kind,
                      is_float ? bits_of(constant.float_value) : uint64_t(constant.integer_value),
                      type->size == 8 || is_float ? ~0ull : (1ull << type->size * 8) - 1});
  }
  EXPECT_GT(folded.size(), cases.count() / 4);

  std::map<std::string, std::string> expected = ask_clang(expressions);
  int failed = 0;
  for (size_t i = 0; i < folded.size() && failed < 20; ++i) {
    const Folded& mine = folded[i];
    std::string type = expected["t" + std::to_string(i)], value = expected["v" + std::to_string(i)];  // "i32 5", "double 1.5"
    const char* digits = value.c_str() + value.find(' ') + 1;
    uint64_t bits = !mine.is_float ? strtoull(digits, nullptr, 10)
                    : digits[1] == 'x' ? strtoull(digits, nullptr, 16) : bits_of(strtod(digits, nullptr));
    bool same = ((bits ^ mine.bits) & mine.mask) == 0 && atoi(type.c_str() + 4) == mine.type_code;
    EXPECT_TRUE(same) << expressions[i] << "\nis " << mine.type << " " << mine.text << ", clang: " << type << ", " << value;
    failed += !same;
  }
}

} // namespace
