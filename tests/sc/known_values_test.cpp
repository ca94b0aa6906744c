// What is computed beforehand, and what is left out because of the range that values have, gives the same as the chip. Each
// operation gets random operands that something is known of: constants, masked and shifted numbers, bytes, one of two
// numbers. A test of the result, and operations behind that test, use what is then known of it.
#include "random_cases.h"
#include "sc/judge.h"

using namespace sctest;

namespace {

// Builds one random listing from a seed, all of it in the constructor. Block b0 calculates
// `result` and branches on a compare of it, b1 and b2 calculate more behind that branch, and b9
// joins them. Two stores make `result` and the joined value visible to the judge.
class Text {
 public:
  explicit Text(uint32_t seed) : random_(seed) {
    // Shifting v[0] by 4 puts neighbouring values of it 16 bytes apart, so the words stored at
    // offsets 0 and 4 never overlap those of another value.
    text_ = "func main b0 b9\nif r1 b0 b9 in main\n\nb0 in r1:\n  v[0]:4 = INPUT_REGISTER\n  s[8]:16 = INPUT_REGISTER\n"
            "  %21.0 = INPUT_VALUE\n  v0 = V_LSHL_B32 v[0], 4\n";
    std::string result = Operation();
    // None to two further operations, each fed with the result before it, so knowledge has to pass
    // through a chain.
    for (uint32_t i = random_() % 3; i; --i) result = Operation(result);
    // `one` is kept because b2 may compare with the same number again, where the branch has
    // already told something about the answer.
    const std::string one = Number(), test = Compare(result, one);
    text_ += "  IF_" + std::string(random_() % 2 ? "TRUE " : "FALSE ") + test + "\n  -> b1, b2\n\nb1 in r1 from b0:\n";
    const std::string below = Select(Compare(result, Number()));
    text_ += "  -> b9\n\nb2 in r1 from b0:\n";
    const std::string other = random_() % 2 ? Operation(result) : Select(Compare(result, one));
    // The order of the PHI's operands has to match "from b1, b2". The name v900 can't clash, as
    // `last_` stays far below 900 in so short a program.
    text_ += "  -> b9\n\nb9 in r1 from b1, b2:\n  v900 = PHI " + below + ", " + other + "\n";
    text_ += "  %21.1 = BUFFER_STORE_DWORD v0, 0, " + result + ", s[8], %21.0\n";
    text_ += "  %21.2 = BUFFER_STORE_DWORD v0, 0, v900, s[8], %21.1 {immOffset=4}\n  S_ENDPGM\n";
  }
  const std::string& text() const { return text_; }

 private:
  // Appends a line and returns the name it defines. Operands that are themselves written by Add
  // come out first, because arguments are evaluated before this body runs.
  std::string Add(const std::string& instruction) {
    text_ += "  v" + std::to_string(++last_) + " = " + instruction + "\n";
    return "v" + std::to_string(last_);
  }
  std::string Number() {
    constexpr uint32_t kNumbers[] = {0,          1,          2,          3,          5,          24,        31,
                                     32,         255,        256,        0xFFFF,     0x10000,    0xFFFFFF,  0x1000000,
                                     0x7FFFFFFE, 0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFFFFFE, 0xFFFFFFFF};
    // Three times in four a number at the edge of some range. Otherwise random bits shifted right
    // by 0 to 31, so that short numbers are as likely as long ones.
    const uint32_t number =
        random_() % 4 ? kNumbers[random_() % std::size(kNumbers)] : uint32_t(random_()) >> random_() % 32;
    return std::to_string(number);
  }
  std::string Load(const char* opcode = "BUFFER_LOAD_DWORD") {
    return Add(std::string(opcode) + " v0, 0, s[8], %21.0 {immOffset=" + std::to_string(random_() % 64 * 4) + "}");
  }
  // Operands by what can be known of them: a constant, nothing, the range of a byte or short,
  // masked bits, a shifted number, a sum with a bounded part. Case 7 leaves the switch and gives
  // one of two constants.
  std::string Value() {
    switch (random_() % 8) {
      case 0: case 1: return Number();
      case 2: return Load();
      case 3: return Load(random_() % 2 ? "BUFFER_LOAD_UBYTE" : "BUFFER_LOAD_SSHORT");
      case 4: return Add("V_AND_B32 " + Load() + ", " + Number());
      case 5: return Add("V_LSHR_B32 " + Load() + ", " + std::to_string(random_() % 32));
      case 6: return Add("V_ADD_U32 " + Load("BUFFER_LOAD_USHORT") + ", " + Number());
    }
    return Select(Compare(Load(), Number()));
  }
  std::string Operation(std::string first = "") {
    constexpr const char* kOperations[] = {
        "V_ADD_U32",    "V_ADD_I32",     "V_SUB_U32",    "V_SUB_I32",     "V_MUL_LO_U32", "V_MUL_LO_I32",
        "V_MUL_HI_U32", "V_MUL_U32_U24", "V_AND_B32",    "V_OR_B32",      "V_XOR_B32",    "V_LSHL_B32",
        "V_LSHR_B32",   "V_ASHR_I32",    "V_MIN_U32",    "V_MAX_U32",     "V_MIN_I32",    "V_MAX_I32",
        "V_BFE_U32",    "V_BFE_I32",     "V_MUL_HI_I32", "V_MAD_U32_U24", "V_MAD_I32_I24"};
    const char* opcode = kOperations[random_() % std::size(kOperations)];
    if (first.empty()) first = Value();
    // The third operand of a bit field extract is a constant width from 0 to 32, both ends
    // included. Multiply-adds get another value, the rest nothing.
    const std::string second = Value(), third = strstr(opcode, "V_BFE")   ? ", " + std::to_string(random_() % 33)
                                               : strstr(opcode, "V_MAD") ? ", " + Value()
                                                                         : "";
    // Only operations with two operands are turned round. An earlier result can thus also be the
    // shift count or what is subtracted.
    return Add(std::string(opcode) + " " +
               (random_() % 2 || !third.empty() ? first + ", " + second : second + ", " + first) + third);
  }
  // Either side may come first and the compare may be signed or unsigned, so what a test tells has
  // to be derived for each form.
  std::string Compare(const std::string& a, const std::string& b) {
    const std::string mask = "p" + std::to_string(++last_);
    text_ += "  " + mask + " = V_CMP_" + (random_() % 2 ? "U32 " : "I32 ") +
             (random_() % 2 ? a + ", " + b : b + ", " + a) + " {condition=" + std::to_string(1 + random_() % 6) + "}\n";
    return mask;
  }
  std::string Select(const std::string& mask) {
    return Add("V_CNDMASK_B32 " + Number() + ", " + Number() + ", " + mask);
  }

  std::mt19937 random_;
  std::string text_;
  // Counts values and masks together: v1 may be followed by p2. It is raised before use, which
  // leaves v0 to the address.
  uint32_t last_ = 0;
};

// Values that a loop carries from round to round. Many begin alike; some stay so, and some part in a later round.
std::string Loop(uint32_t seed) {
  std::mt19937 random(seed);
  constexpr uint32_t kCount = 5;
  // Half of the starts are 0, so several of the five values usually enter the loop equal.
  constexpr const char* kStarts[] = {"0", "0", "0", "1", "200", "v0"};
  constexpr const char* kOperations[] = {"V_ADD_U32", "V_MUL_LO_U32", "V_XOR_B32",
                                         "V_AND_B32", "V_MIN_U32",    "V_LSHR_B32"};
  constexpr const char* kNumbers[] = {"1", "1", "7", "31", "255", "4294967295"};
  const auto pick = [&random](const auto& all) { return std::string(all[random() % std::size(all)]); };
  // Gives each kind ten names of its own: a is v10 to v14, b is v20 to v24, c is v30 to v34. v0 to
  // v2 stay free for the address and the round counter.
  const auto value = [](char kind, uint32_t i) { return "v" + std::to_string(10 * (kind - 'a' + 1) + i); };
  std::string text =
      "func main b0 b7\nloop r1 b1 b7 latch b6 in main\nbreak r2 b2 b4 in r1\n\nb0 in main:\n  v[0]:4 = "
      "INPUT_REGISTER\n"
      "  s[8]:16 = INPUT_REGISTER\n  s[12] = INPUT_REGISTER\n  %21.0 = INPUT_VALUE\n  v0 = V_LSHL_B32 v[0], 5\n  -> "
      "b1\n\nb1 in r1 from b0, b6:\n";
  for (uint32_t i = 0; i < kCount; ++i)
    text += "  " + value('a', i) + " = PHI " + pick(kStarts) + ", " + value('b', i) + "\n";
  // v1 counts the rounds from 0 and is compared with a limit of 1 to 9. The test stands before the
  // calculations, so b7 sees the values as the last PHIs gave them.
  text += "  v1 = PHI 0, v2\n  -> b2\n\nb2 in r2 from b1:\n  p0 = V_CMP_U32 v1, " + std::to_string(1 + random() % 9) +
          " {condition=4}\n  IF_TRUE p0\n  -> b3, b4\n\nb3 in r2 from b2:\n  -> b7\n\nb4 in r2 from b2:\n  v2 = "
          "V_ADD_U32 v1, 1\n";
  // Two values that start alike and both use this operation and number stay equal in each round,
  // which is what value numbering should find.
  const std::string common = pick(kOperations), number = pick(kNumbers);
  for (uint32_t i = 0; i < kCount; ++i) {
    const bool own = random() % 3 == 0;
    const std::string from = value('a', random() % 4 ? i : random() % kCount);
    // One value in three has an operation of its own, with another carried value or a number of
    // its own as operand. That parts it from the others, at times only after some rounds.
    const std::string other = own && random() % 2 ? value('a', random() % kCount) : own ? pick(kNumbers) : number;
    text += "  " + value('c', i) + " = " + (own ? pick(kOperations) : common) + " " + from + ", " + other + "\n";
    text += "  " + value('b', i) + " = V_ADD_U32 " + value('c', i) + ", " + (random() % 8 ? "3" : "v1") + "\n";
  }
  text += "  -> b6\n\nb6 in r1 from b4:\n  -> b1\n\nb7 in r1 from b3:\n";
  // Each store takes the token of the one before: %21.0'1 follows %21.0, and %21.0'2 follows
  // %21.0'1. Leave out a link and their order is no longer fixed.
  for (uint32_t i = 0; i < kCount; ++i)
    text += "  %21.0'" + std::to_string(i + 1) + " = BUFFER_STORE_DWORD v0, 0, " + value('a', i) + ", s[8], %21.0" +
            (i ? "'" + std::to_string(i) : "") + " {immOffset=" + std::to_string(4 * i) + "}\n";
  return text + "  S_ENDPGM\n";
}

// The function returned keeps a reference to `text`, so the string has to outlive each use of it.
// Both tests hold it in a local of the same round.
std::function<void(sc::Compiler*)> Reader(const std::string& text) {
  return [&text](sc::Compiler* c) {
    std::string error;
    c->cfg = sc::ReadCFG(c, text, &error);
    ASSERT_TRUE(c->cfg) << error << "\n" << text;
  };
}

}  // namespace

TEST(KnownValues, OfLoops) {
  for (uint32_t seed : RandomCases(500)) {
    const std::string text = Loop(seed);
    const uint32_t family = 1 + seed % 7;
    const Outcome without = Judged(family, Reader(text), StepsWith({})).Run();
    ASSERT_EQ("", without.problem) << "seed " << seed << "\n" << text;
    // Each step runs alone against the same reference, so a difference names the step that caused
    // it.
    for (const char* step : {"number values in loops", "reuse values of dominators"})
      ASSERT_EQ("", Judged(family, Reader(text), StepsWith({step})).Run().DifferenceTo(without))
          << "seed " << seed << ", " << step << "\n" << text;
  }
}

TEST(KnownValues, AreWhatTheChipComputes) {
  uint32_t changed = 0;
  const RandomCases cases(1500);
  for (uint32_t seed : cases) {
    const Text program(seed);
    const auto make = Reader(program.text());
    const uint32_t family = 1 + seed % 7;
    const Judged plain(family, make, StepsWith({}));
    const Outcome without = plain.Run();
    ASSERT_EQ("", without.problem) << "seed " << seed << "\n" << program.text();
    const Judged known(family, make, StepsWith({"number values in loops", "cut blocks that never run"}));
    changed += known.shader.client.code != plain.shader.client.code;
    ASSERT_EQ("", known.Run().DifferenceTo(without)) << "seed " << seed << "\n" << program.text();
  }
  // Equal results would also come from steps that do nothing. More than a third of the programs
  // must therefore compile to other code.
  EXPECT_GT(changed, cases.count() / 3);
}
