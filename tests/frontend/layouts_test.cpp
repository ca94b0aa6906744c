// Random structures and unions lie in memory as clang lays them out: nested, packed, aligned, with arrays and vectors.
//
//     constant uint r7[] = {sizeof(struct S7), __alignof__(struct S7), __builtin_offsetof(struct S7, m0), ...};
#include <map>
#include <random>

#include "frontend/compiled.h"
#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/il_state.h"
#include "frontend/il/stmt.h"
#include "random_cases.h"

using namespace fe;

namespace {

using Numbers = std::map<std::string, std::vector<uint64_t>>;

class Generator {
 public:
  explicit Generator(uint32_t seed) : random_(seed) {}

  std::string structures(int count) {
    std::string text;
    for (int i = 0; i < count; ++i) {
      if (!pick(5)) text += std::string("#pragma pack(") + one_of(kPacks) + ")\n";
      std::string type = (pick(3) ? "struct S" : "union S") + std::to_string(i), head = attribute(3), names;
      size_t space = type.find(' ');
      text += type.substr(0, space) + head + type.substr(space) + " { " + members("m", type, names, 0) + "}" +
              (head.empty() ? attribute(3) : "") + ";\nconstant uint r" + std::to_string(i) + "[] = {sizeof(" + type +
              "), __alignof__(" + type + ")" + names + "};\n";
      types_.push_back(type);
    }
    return text;
  }

 private:
  static constexpr const char* kPacks[] = {"1", "2", "4", "8", ""};
  static constexpr const char* kScalars[] = {"char",   "ushort", "int",    "long",   "float",  "char2",
                                             "short3", "int4",   "float8", "long16", "float3", "global int *"};

  uint32_t pick(uint32_t n) { return random_() % n; }
  template <size_t N> const char* one_of(const char* const (&list)[N]) { return list[pick(N)]; }

  std::string attribute(uint32_t rarity) {               // sometimes
    if (pick(rarity)) return "";
    std::string aligned = "aligned(" + std::to_string(1 << pick(7)) + ")";
    const std::string texts[] = {"packed", aligned, "packed, " + aligned};
    return " __attribute__((" + texts[pick(3)] + "))";
  }

  std::string members(const std::string& prefix, const std::string& type, std::string& offsets, int depth) {
    std::string text;
    for (uint32_t i = 0, count = 1 + pick(5); i < count; ++i) {
      std::string name = prefix + std::to_string(i);
      if (depth < 3 && !pick(7)) {                       // their members count as the structure's own
        text += (pick(2) ? "struct { " : "union { ") + members(name + "_", type, offsets, depth + 1) + "}" +
                attribute(4) + "; ";
        continue;
      }
      std::string member = types_.empty() || pick(6) ? one_of(kScalars) : types_[pick(uint32_t(types_.size()))];
      text += member + " " + name + (pick(5) ? "" : "[" + std::to_string(1 + pick(4)) + "]") + attribute(8) + "; ";
      offsets += ", __builtin_offsetof(" + type + ", " + name + ")";
    }
    return text;
  }

  std::mt19937 random_;
  std::vector<std::string> types_;
};

Numbers ask_clang(const std::string& source) {
  std::string name = "/tmp/layouts_" + std::to_string(getpid()) + ".cl", line;
  std::ofstream(name) << source;
  std::string command =
      "clang-14 -w -target spir -cl-std=CL1.2 -Xclang -finclude-default-header -S -emit-llvm -o - " + name;
  FILE* output = popen(command.c_str(), "r");
  Numbers result;
  for (int c; (c = fgetc(output)) != EOF;) {
    if (c != '\n') {
      line += char(c);
      continue;
    }
    if (line.compare(0, 2, "@r") == 0) {  // @r7 = ... [3 x i32] [i32 24, i32 8, ...; zeros at the end may be left out
      std::vector<uint64_t>& numbers = result[line.substr(1, line.find(' ') - 1)];
      for (size_t at = 0; (at = line.find("i32 ", at)) != std::string::npos; at += 4)
        numbers.push_back(strtoull(&line[at + 4], nullptr, 10));
    }
    line.clear();
  }
  EXPECT_EQ(pclose(output), 0);
  unlink(name.c_str());
  return result;
}

void drop_zeros_at_end(std::vector<uint64_t>& numbers) {
  while (!numbers.empty() && !numbers.back()) numbers.pop_back();
}

TEST(Layouts, AreThoseOfClang) {
  const RandomCases cases(400);
  static Numbers mine;
  mine.clear();
  std::string source = Generator(cases.first()).structures(cases.count());
  run_request request;
  request.back_end = [](void*) {
    for (il_variable* v = il.header.primary_scope->variables; v; v = v->next)
      if (v->init_kind == initk_static && v->initializer->kind == ck_aggregate)
        for (il_constant* c = v->initializer->first_element; c; c = c->next)
          mine[v->name].push_back(uint64_t(c->integer_value));
  };
  Outcome outcome = compile(source, {"--no_warnings"}, request);
  ASSERT_EQ(outcome.code, 0) << outcome.text.substr(0, 2000);
  Numbers expected = ask_clang(source);
  ASSERT_EQ(mine.size(), cases.count());
  for (auto& [name, numbers] : mine) {
    drop_zeros_at_end(numbers);
    drop_zeros_at_end(expected[name]);
    EXPECT_EQ(numbers, expected[name]) << name << "\n" << source.substr(source.find("S" + name.substr(1) + " {"), 400);
  }
}

} // namespace
