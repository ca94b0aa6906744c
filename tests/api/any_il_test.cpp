// IL texts of all stages, whole and damaged, as a client might hand them over. A GPU binary holds compute programs: all
// others are refused with a message, and whatever else stands in a text, the process goes on.
#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

#include "api/fixture.h"
#include "random_cases.h"

namespace {

// The tests of drawings have programs of all stages, one behind the other; those of kernels have compute programs.
std::vector<std::string> programs() {
  std::vector<std::string> texts;
  std::vector<std::filesystem::path> files;
  for (const char* folder : {"/../sc/drawings", "/../sc/steps", "/../run/gpu"})
    for (const auto& file : std::filesystem::directory_iterator(TEST_DATA + std::string(folder)))
      if (file.path().extension() == ".test" || file.path().extension() == ".il") files.push_back(file.path());
  std::sort(files.begin(), files.end());
  for (const auto& path : files) {
    std::ifstream file(path);
    bool isInside = false;
    for (std::string line; std::getline(file, line);) {
      if (line.rfind("il_", 0) == 0) texts.emplace_back(), isInside = true;
      if (isInside) texts.back() += line + '\n';
    }
  }
  return texts;
}

// The log; empty: it compiles.
std::string compile(const std::string& text, const char* chip) {
  Compiler compiler;
  Binary binary("zoril", chip);
  vtcInsertSection(compiler, binary, text.data(), text.size(), VTC_SEC_SOURCE);
  const VtcError error = vtcCompile(compiler, binary, "", VTC_TYPE_ZORIL_TEXT, VTC_TYPE_ISA, nullptr);
  if (!error) return "";
  EXPECT_FALSE(compiler.log().empty()) << text;
  return compiler.log();
}

TEST(AnyIl, OtherStagesAreRefused) {
  for (const std::string& text : programs()) {
    if (text.rfind("il_cs", 0) == 0) continue;
    EXPECT_NE(compile(text, "Deverel"), "") << text;
  }
}

// Mostly, what is wrong could stand there: an operand of another line, a number, a line too many or too few. So more
// than half of the texts still compile.
std::string damage(std::string text, const std::string& other, std::mt19937& random) {
  const auto any = [&](size_t count) { return size_t(random() % count); };
  const auto lineAt = [&](const std::string& in, size_t& begin) {
    begin = in.rfind('\n', any(in.size()));
    begin = begin == in.npos ? 0 : begin + 1;
    return in.substr(begin, in.find('\n', begin) + 1 - begin);
  };
  const auto wordAt = [&](const std::string& in, size_t& begin) {
    const char* const kBetween = " ,()[]\n";
    begin = in.find_last_of(kBetween, any(in.size()));
    begin = begin == in.npos ? 0 : begin + 1;
    return in.substr(begin, in.find_first_of(kBetween, begin) - begin);
  };
  size_t at, ignored;
  const std::string word = wordAt(text, at);
  switch (any(12)) {
    case 0: text[any(text.size())] = char(random()); break;
    case 1: text.insert(text.find('\n', at) + 1, lineAt(other, ignored)); break;
    case 2:
    case 3: {
      const std::string line = lineAt(text, at);
      any(2) ? text.erase(at, line.size()) : text.insert(at, line);
      break;
    }
    case 4:
    case 5:
      if (!word.empty() && isdigit(word[0])) text.replace(at, word.size(), std::to_string(random() >> any(32)));
      break;
    default:
      for (int tries = 0; tries < 50 && !word.empty(); ++tries) {
        const std::string& from = any(2) ? other : text;
        const std::string fresh = wordAt(from, ignored);
        if (fresh.empty() || fresh == word || fresh[0] != word[0]) continue;
        text.replace(at, word.size(), fresh);
        break;
      }
  }
  return text.empty() ? "\n" : text;
}

TEST(AnyIl, DamagedTexts) {
  const std::vector<std::string> texts = programs();
  std::vector<std::string> kernels;
  for (const std::string& text : texts)
    if (text.rfind("il_cs", 0) == 0) kernels.push_back(text);
  ASSERT_GT(kernels.size(), 50u);
  const char* const chips[] = {"Deverel", "Pellow"};
  for (const uint32_t seed : RandomCases(400)) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::string text = kernels[random() % kernels.size()];
    for (int changes = 1 + random() % 3; changes--;) text = damage(text, texts[random() % texts.size()], random);
    compile(text, chips[seed % 2]);
  }
  EXPECT_EQ(compile("il_cs_2_0\ndcl_num_thread_per_group 64\nmov r0, r1\nendmain\nend\n", "Deverel"), "");
}

}  // namespace
