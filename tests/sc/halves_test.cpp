// Random programs on halves: no step may change a bit of what they compute.
#include <random>

#include "random_cases.h"
#include "sc/compile_il.h"
#include "sc/il_translation.h"
#include "sc/judge.h"
#include "tools/drawing.h"
#include "tools/gpu_kernel.h"

using namespace sctest;

namespace {

// Registers r0 to r3 hold floats, r4 and r5 integers. Each owns four words of memory, so kWords is
// 4 * 6 = 24, or 48 halves, and the first 8 * kFloats = 32 of these belong to floats.
constexpr uint32_t kFloats = 4, kIntegers = 2, kRegisters = kFloats + kIntegers, kWords = 4 * kRegisters,
                   kFirstBuffer = 0x1000, kThrownAway = 4;  // dwords behind the results
constexpr uint32_t kHestel = 7;
// Both tests below pick steps by these strings, so they must be spelt exactly as the steps are.
constexpr const char* kRows[] = {"load and store halves", "compute floats as halves", "pack pairs of halves"};
// Read as 16-bit floats: both zeros, 1, -1, 0.5, 2, the smallest denormal, the largest one
// negated, the smallest normal number, the largest finite one, both infinities and a NaN.
constexpr uint16_t kSpecial[] = {0,      0x8000, 0x3C00, 0xBC00, 0x3800, 0x4000, 0x0001,
                                 0x83FF, 0x0400, 0x7BFF, 0x7C00, 0xFC00, 0x7E01};

// Of floats and of integers, so that nobody sees the bits of a NaN. Registers that nobody has written are computed
// with, too, and thrown away.
class Program {
 public:
  // Whatever is random here comes from random_, which the seed alone starts, so a failing seed can
  // be run again. One more Pick anywhere changes what follows it, and old seeds then stand for
  // other programs.
  explicit Program(uint32_t seed) : random_(seed) {
    for (uint32_t i = 0; i < kWords; ++i) memory.push_back(Half() | uint32_t(Half()) << 16);
    // The other pieces of text rely on l9: x is the shift to an upper half, y the mask of a lower
    // half, z and w are steps of 4 and 2 bytes. Its z is also the bit that Compute keeps to make a
    // tiny float.
    text = "il_cs_2_0\ndcl_num_thread_per_group 1\ndcl_raw_uav_id(0)\ndcl_literal l9, 16, 0xFFFF, 4, 2\n";
    for (uint32_t i = 0; i < 4; ++i) {
      text += "dcl_literal l" + std::to_string(i);
      // About half of the channels share this value, so that constants with equal channels turn up
      // as well as mixed ones.
      const uint32_t same = Half();
      for (uint32_t c = 0; c < 4; ++c) text += ", " + std::to_string(Pick(2) ? same : Half());
      text += "\n";
    }
    // Literals l10 to l15 hold the place of each register in memory, 16 bytes apart: r2 has 0x1000
    // + 32 = 0x1020. Their other channels are 0, which the loop below uses as l10.y.
    for (uint32_t i = 0; i < kRegisters; ++i)
      text += "dcl_literal l" + std::to_string(10 + i) + ", " + std::to_string(kFirstBuffer + 16 * i) + ", 0, 0, 0\n";
    for (uint32_t i = 0; i < kRegisters; ++i) Load(i);
    uint32_t open = 0;
    bool loops = false;
    for (uint32_t left = 24; left; --left) {
      // Each open if has a condition register of its own, from r30 up, which nothing else writes.
      // Integer registers hold 0 to 0xFFFF, so the comparison with l9.y is false just for 0xFFFF.
      if (!Pick(10)) {
        const std::string asked = Name(30 + open++) + ".x";
        text += "ilt " + asked + ", " + Name(kFloats + Pick(kIntegers)) + "." + Channel() + ", l9.y\nif_logicalnz " +
                asked + "\n";
      } else if (open && !Pick(4)) {
        // After the decrement, 30 + open is the register of the if that has just ended. Its
        // condition is still there, so the new if goes the same way as the old one.
        text += "endif\n", --open;
        if (Pick(2)) text += "if_logicalnz " + Name(30 + open++) + ".x\n";   // the same once more
      } else if (!loops && !open && !Pick(12)) {
        // The counter starts at 2 and loses 2, so the body runs once; adding l10.y and shifting by
        // it change nothing, as it is 0. Compute must leave r21 alone, or the loop would end at
        // another time.
        text +=
            "mov r21.x, l9.w\nwhileloop\nbreak_logicalz r21.x\niadd r21.x, r21.x, l9_neg(xyzw).w\niadd r21.x, r21.x, "
            "l10.y\n"
            "ishr r21.x, r21.x, l10.y\n";
        loops = true;
      } else if (loops && !open && !Pick(3)) {
        text += "endloop\n", loops = false;
      }
      Compute();
    }
    while (open--) text += "endif\n";
    // A loop starts and ends only while no if is open, so whatever is still open here began inside
    // the loop and had to be closed first.
    if (loops) text += "endloop\n";
    for (uint32_t i = 0; i < kRegisters; ++i) Store(i);
    // Storing r23 and r24 keeps the work on unwritten registers from being dropped as unused. The
    // four words go to 0x1000 + 96, behind those that the test compares.
    text += "dcl_literal l20, " + std::to_string(kFirstBuffer + 4 * kWords) +
            ", 0, 0, 0\nishl r24, r24.ywyw, l9.x\nior r24, r24, r23\nuav_raw_store_id(0) mem0, l20.x, r24\n";
    text += "endmain\nend\n";
  }

  std::string text;
  std::vector<uint32_t> memory;  // the registers' first values; the last ones go there, too

 private:
  uint32_t Pick(uint32_t count) { return random_() % count; }
  // Three times in four this is 0x3000 to 0x43FF with a random sign, that is 0.125 to just below 4
  // in size, where sums and products are ordinary numbers. Otherwise it is a special value.
  uint16_t Half() { return Pick(4) ? 0x3000 + Pick(0x1400) + (Pick(2) << 15) : kSpecial[Pick(std::size(kSpecial))]; }
  char Channel() { return "xyzw"[Pick(4)]; }
  static std::string Name(uint32_t i) { return "r" + std::to_string(i); }
  static std::string Address(uint32_t i) { return "l" + std::to_string(10 + i) + ".x"; }
  // The number is 1 to 15 or, half of the time, 15 outright, so at least one channel is written. 5
  // gives ".x_z_".
  std::string Mask() {
    const uint32_t mask = Pick(2) ? 15 : 1 + Pick(15);
    std::string text = ".";
    for (uint32_t c = 0; c < 4; ++c) text += mask >> c & 1 ? "xyzw"[c] : '_';
    return text;
  }

  // Two halves of each word become the channels of a register, or two loads do.
  void Load(uint32_t i) {
    // The first way reads two words: x and y become the lower and upper half of the first, z and w
    // those of the second. The shift into r21 has to come before the mask, which overwrites r20.
    if (Pick(2)) {
      text += "uav_raw_load_id(0) r20, " + Address(i) + "\nushr r21, r20.xxyy, l9.x\niand r20, r20.xxyy, l9.y\n";
      text += "mov " + Name(i) + ".x_z_, r20\nmov " + Name(i) + "._y_w, r21\n";
    } else {
      text += "mov r20.x, " + Address(i) + "\n";
      for (char c : {'x', 'y', 'z', 'w'}) {
        // Only the length of this string counts: it is the number of underscores before the
        // channel, so z gives ".__z". w needs its own case because its letter comes before x.
        const std::string mask = std::string("xyzw").substr(0, c == 'w' ? 3 : c - 'x');
        text += "uav_" + std::string(Pick(4) ? "u" : "") + (Pick(4) ? "short" : "byte") +
                "_load_id(0) r21.x, r20.x\niand " + Name(i) + "." +
                std::string(mask.size(), '_') + c + ", r21.x, l9.y\niadd r20.x, r20.x, l9." + (Pick(4) ? "w" : "z") +
                "\n";
      }
    }
  }
  // Integers have no way as floats, so case 4 is left out of their draw. The ways that write just
  // the first eight bytes leave the register's other two words in memory as they were, which is
  // the same in each run.
  void Store(uint32_t i) {
    switch (Pick(i < kFloats ? 5 : 4)) {
      case 4:  // as floats, of which half a register is enough
        text += "f162f r20, " + Name(i) + "\nuav_raw_store_id(0)_buf_dfmt(32)_buf_nfmt(float) mem0, " + Address(i) +
                ", r20\n";
        break;
      case 0: text += "uav_raw_store_id(0) mem0, " + Address(i) + ", " + Name(i) + "\n"; break;
      case 1:
        for (uint32_t c = 0; c < 4; ++c)
          text += std::string(c ? "iadd r20.x, r20.x, l9.w" : "mov r20.x, " + Address(i)) +
                  "\nuav_short_store_id(0) mem0.x, r20.x, " + Name(i) + "." + "xyzw"[c] + "\n";
        break;
      default:
        // This undoes the first way of Load: y and w move to the upper halves, x and z stay in the
        // lower ones, and two words hold all four channels.
        text += "ishl r20, " + Name(i) + ".ywyw, l9.x\niand r21, " + Name(i) + ".xzxz, l9.y\nior r20, r20, r21\n";
        text += "uav_raw_store_id(0) mem0.xy, " + Address(i) + ", r20\n";
    }
  }

  // Floats and integers draw from separate registers, while the literals serve both. Sign changes
  // are for floats alone. Of four kinds of swizzle, one repeats a channel, one mixes them freely
  // and two keep the order.
  std::string Source(bool isFloat) {
    std::string name =
        Pick(3) ? Name(isFloat ? Pick(kFloats) : kFloats + Pick(kIntegers)) : "l" + std::to_string(Pick(4));
    name += ".";
    const char all = Channel();
    const uint32_t kind = Pick(4);
    for (uint32_t c = 0; c < 4; ++c) name += kind == 0 ? all : kind == 1 ? Channel() : "xyzw"[c];
    if (isFloat && !Pick(12)) name += "_abs";
    if (isFloat && !Pick(6)) name += "_neg(xyzw)";
    return name;
  }

  void Compute() {
    static const struct {
      const char* name;
      int sources;
    } kFloatOps[] = {{"f16add", 2}, {"f16add", 2}, {"f16sub", 2}, {"f16mul", 2}, {"f16mul", 2}, {"f16fma", 3},
                     {"f16fma", 3}, {"f16mad", 3}, {"f16max", 2}, {"f16min", 2}, {"f16flr", 1}, {"f16max3", 3}},
      kIntegerOps[] = {{"i16add", 2}, {"u16sub", 2}, {"u16mul", 2}, {"i16mad", 3}, {"u16mad", 3},
                       {"i16max", 2}, {"u16min", 2}, {"i16shl", 2}, {"u16shr", 2}, {"i16shr", 2}};
    // 0 to 3 are integer operations and 4 to 10 float operations from the tables; 11 to 15 are
    // special patterns, which return before the tables are used. All of them write float registers
    // or scratch ones, so no NaN gets into an integer.
    const uint32_t what = Pick(16);
    const bool isFloat = what > 3;
    // The mov changes bit 31: 0x00003C00 negated is 0x80003C00, whose lower half is still 1 and
    // not -1. A step that moved this sign into f16add would change the result.
    if (what == 12) {  // the sign of a word isn't that of its lower half
      text += "mov r22, " + Name(Pick(kFloats)) + (Pick(2) ? "_neg(xyzw)" : "_abs") + "\nf16add " +
              Name(Pick(kFloats)) + Mask() + ", r22, " + Source(true) + "\n";
      return;
    }
    // The mask leaves each channel 0 or the bit pattern 4, a denormal 32-bit float. Such a number
    // is far below the smallest half, so the way of rounding decides what comes out. Memory still
    // has its first values, as the stores come last.
    if (what == 13) {  // a float, perhaps denormal, between operations on halves
      static const char* const kWays[] = {"f2f16", "f2f16_near", "f2f16_plus_inf", "f2f16_neg_inf"};
      text += "uav_raw_load_id(0) r20, " + Address(Pick(kRegisters)) + "\niand r20, r20, l9.z\n" + kWays[Pick(4)];
      text += " " + Name(Pick(kFloats)) + Mask() + ", r20" + (Pick(2) ? "" : "_neg(xyzw)") + "\n";
      return;
    }
    if (what == 15) {  // perhaps only on this way
      text += "mov " + Name(Pick(kFloats)) + Mask() + ", l" + std::to_string(Pick(4)) + "\n";
      return;
    }
    // Both registers feed themselves and each other but no compared register, because what they
    // begin with isn't defined.
    if (what == 14) {  // r23 and r24 begin without values
      text += Pick(2) ? "f16fma" : "i16mad";
      text += (Pick(2) ? " r23" : " r24") + Mask() + ", r24.xyxy, " + Source(true) + ", r23\n";
      return;
    }
    // Halves are widened, multiplied as 32-bit floats and narrowed again, with either conversion.
    // Doing this on halves directly is allowed only where the rounding ends in the same bits.
    if (what == 11) {
      const std::string to = Name(Pick(kFloats));
      text += "f162f r20, " + Source(true) + "\nf162f r25, " + Source(true) + "\n";
      text += Pick(2) ? "mul_ieee r20, r20, " : "mad_ieee r20, r25, r20, ";
      text += std::string(Pick(2) ? "r20" : "r20.xxxx") + (Pick(3) ? "" : "_neg(xyzw)") + "\n" +
              (Pick(2) ? "f2f16" : "f2f16_near") + " " + to + Mask() + ", r20\n";
      return;
    }
    const auto& op = isFloat ? kFloatOps[Pick(std::size(kFloatOps))] : kIntegerOps[Pick(std::size(kIntegerOps))];
    const uint32_t to = isFloat ? Pick(kFloats) : kFloats + Pick(kIntegers);
    text += op.name + std::string(isFloat && !Pick(10) ? "_sat" : "") + " " + Name(to) + Mask();
    for (int i = 0; i < op.sources; ++i) text += ", " + Source(isFloat);
    text += "\n";
    // The whole register is masked, not just the channels written, so whatever an operation leaves
    // in the upper half can't reach a comparison or a store.
    if (!isFloat) text += "iand " + Name(to) + ", " + Name(to) + ", l9.y\n";
  }

  std::mt19937 random_;
};

}  // namespace

TEST(Halves, RandomPrograms) {
  const std::vector<std::string> optional = OptionalSteps();
  // StepsWithout(none) would turn each optional step off. With one name erased, that step alone
  // stays on.
  const StepNames none(optional.begin(), optional.end());
  for (uint32_t seed : RandomCases(300)) {
    const Program program(seed);
    // Odd seeds take family 7. Even ones go round through 1 to 7: seed 4 gives 1 + 2 % 7 = 3, and
    // seed 12 gives 7 again.
    const uint32_t family = seed % 2 ? kHestel : 1 + seed / 2 % kHestel;
    NamedSwitches switches;
    static const char* const kOptions[] = {"HESTEL_DISABLE_D16_HI", "GALVOR_FLUSH_F16_DENORMS"};
    if (seed % 6 < std::size(kOptions)) switches.TurnOn(kOptions[seed % 6]);
    std::string problem;
    // A failed compile or run is no exception for the caller: it leaves its text in problem and
    // returns no results, which can't equal the expected 48.
    const auto run = [&](const char* level, const Steps& steps) {
      std::string words = "u32[" + std::to_string(kWords + kThrownAway) + "]:";
      for (uint32_t word : program.memory) words += std::to_string(word) + ",";
      words += "0";
      std::vector<Argument> arguments = {Argument(words.c_str())};
      std::vector<uint32_t> results;
      try {
        GpuKernel kernel(family, program.text, level, switches, steps.data());
        kernel.layout.readsUnwritten = true;
        kernel.run(arguments, {1, 1, 1}, {1, 1, 1});
      } catch (const std::exception& what) {
        problem = what.what();
        return results;
      }
      const uint16_t* halves = reinterpret_cast<const uint16_t*>(arguments[0].data.get());
      // Any float half above 0x7C00 without its sign is a NaN and becomes 0x7E00: 0xFE01 and
      // 0x7E01 count as equal. The halves of integers, from number 32 on, are compared bit by bit.
      for (uint32_t i = 0; i < 2 * kWords; ++i)  // of two NaNs, either may come out
        results.push_back(i < 8 * kFloats && (halves[i] & 0x7FFF) > 0x7C00 ? 0x7E00 : halves[i]);
      return results;
    };
    const std::vector<uint32_t> expected = run("-O0", StepsWithout({}));
    ASSERT_EQ("", problem) << "seed " << seed << "\n" << program.text;
    for (const char* name : kRows) {
      if (family != kHestel) break;
      StepNames others = none;
      others.erase(name);
      EXPECT_TRUE(run("-O2", StepsWithout(others)) == expected) << "seed " << seed << ", \"" << name << "\" alone\n"
                                                                << program.text;
    }
    const std::vector<uint32_t> results = run("-O2", StepsWithout({}));
    if (results == expected) continue;
    // If the run threw, results is empty and this loop does nothing, so the message of the
    // exception is kept. Otherwise the first differing half is named.
    for (uint32_t i = 0; i < results.size() && problem.empty(); ++i)
      if (results[i] != expected[i])
        problem =
            "half " + std::to_string(i) + " is " + std::to_string(results[i]) + ", not " + std::to_string(expected[i]);
    ADD_FAILURE() << "seed " << seed << ": " << problem << "\nbroken by "
                  << FindBreakingStep([&](const Steps& steps) { return run("-O2", steps) == expected; }) << "\n"
                  << program.text;
  }
}

// On other chips than the newest, not a single instruction changes. There, two compiles give the same, and one without memory
// ends with its error.
TEST(Halves, OtherChipsAndMemory) {
  // Without failAt the compile must succeed; with it, it must end with the memory error. Either
  // way no allocation may still be live, so each call is also a test for leaks. The second result
  // is how many allocations were asked for.
  const auto compile = [](uint32_t family, const std::vector<uint32_t>& il, const Steps& steps, int failAt = -1) {
    IlCompile compile;
    compile.pipeline = steps.data();
    compile.client.failAt = failAt;
    for (SCOption option :
         {SCOption_GALVOR_UNSAFE_CONVERT_TO_F16, SCOption_COMBINE_BUFFER_AND_CVT, SCOption_CAN_REMOVE_F32_F16_F32})
      compile.SetOption(option);
    const uint32_t error = compile.Run(family, il, 2);
    EXPECT_EQ(failAt < 0 ? 0u : sc::SCFatalMemory, error) << failAt << compile.client.printed;
    EXPECT_EQ(0, compile.client.live) << failAt;
    return std::make_pair(compile.client.code, int(compile.client.sizes.size()));
  };
  const Steps all = StepsWithout({}), without = StepsWithout({std::begin(kRows), std::end(kRows)});
  for (uint32_t seed : RandomCases(20)) {
    const std::vector<uint32_t> il = IlTranslation(Program(seed).text).words;
    for (uint32_t family = 1; family < kHestel; ++family)
      EXPECT_TRUE(compile(family, il, all).first == compile(family, il, without).first)
          << "seed " << seed << ", family " << family;
    const auto [code, allocations] = compile(kHestel, il, all);
    EXPECT_TRUE(code == compile(kHestel, il, all).first) << "seed " << seed;
    // One allocation in five fails, beginning at seed % 5: seed 3 tries 3, 8, 13 and so on. Five
    // seeds in a row cover all positions between them.
    for (int i = seed % 5; i < allocations; i += 5) compile(kHestel, il, all, i);
  }
}
// Colours from small whole numbers, which halves hold exactly: the picture is the same when floats are computed as halves.
TEST(Halves, RandomColours) {
  uint32_t packed = 0;
  for (uint32_t seed : RandomCases(150)) {
    std::mt19937 random(seed);
    const auto pick = [&](uint32_t count) { return uint32_t(random() % count); };
    const auto reg = [&] { return "r" + std::to_string(pick(4)); };
    const auto source = [&] {
      std::string name = pick(4) ? reg() + "." : "l" + std::to_string(pick(2)) + ".";
      const uint32_t shift = pick(3) ? 0 : pick(4);
      for (uint32_t c = 0; c < 4; ++c) name += "xyzw"[(c + shift) % 4];
      return name + (pick(6) ? "" : "_neg(xyzw)") + (pick(12) ? "" : "_abs");
    };
    std::string text =
        "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\ndcl_output_position o0\ndcl_output_generic o1\n"
        "mov o0, v0\nmov o1, v1\nend\nil_ps_2_0\ndcl_input_generic_interp(linear) v1\ndcl_output_generic o0\n"
        "dcl_literal l0, 0x3F800000, 0x40000000, 0xC0400000, 0x40A00000\ndcl_literal l1, 0, 0x40400000, 0xBF800000, "
        "0x41200000\n"
        "dcl_literal l2, 0xC2000000, 0x42000000, 0x40800000, 0\n"
        "mov r0, v1\nadd r1, v1.yxyx, l0\nmov r2, l1\nmul r3, v1.xyxy, l0.yyyy\nmov r9.x, l2.z\n";
    uint32_t open = 0;
    for (uint32_t left = 4 + pick(20); left; --left) {
      if (!pick(8))
        text += "lt r8, " + source() + ", " + source() + "\ncmov_logical " + reg() + ", r8, " + source() + ", " +
                source() + "\n";
      if (!pick(8)) text += "lt r8.x, " + reg() + ".x, " + reg() + ".y\nif_logicalnz r8.x\n", ++open;
      else if (open && !pick(4)) text += "endif\n", --open;
      // The counter r9.x goes from 4 down by 1, so the body runs four times. The loop ends within
      // the same step, hence it may lie inside an if but no if can reach across its end.
      const bool loops = !pick(12);
      if (loops) text += "mov r9.x, l2.z\nwhileloop\nbreak_logicalz r9.x\nadd r9.x, r9.x, l0_neg(xyzw).x\n";
      static const struct {
        const char* name;
        int sources;
      } kOps[] = {{"add", 2}, {"mul", 2}, {"mul_ieee", 2}, {"mad", 3}, {"mad_ieee", 3},      {"max", 2},
                  {"min", 2}, {"mov", 1}, {"flr", 1},      {"frc", 1}, {"round_nearest", 1}, {"round_plusinf", 1}};
      const auto& op = kOps[pick(std::size(kOps))];
      const std::string to = reg(), mask = pick(3) ? "" : pick(2) ? ".xy" : "._yz";
      text += op.name + std::string(" ") + to + mask;
      for (int i = 0; i < op.sources; ++i) text += ", " + source();
      // Results are held between -32 and 32. Even 32 * 32 + 32 = 1056 is then below 2048, up to
      // which a half holds each whole number; without the limits, values would soon be rounded.
      text += "\nmin " + to + ", " + to + ", l2.yyyy\nmax " + to + ", " + to + ", l2.xxxx\n";
      if (loops) text += "endloop\n";
    }
    while (open--) text += "endif\n";
    text += "add r0, r0, r1\nmax r2, r2, r3\nadd r0, r0, r2\nadd o0, r0, l2.wwww\nend\n";  // no zero has a sign

    std::string listing;
    const auto draw = [&](bool halves) {
      Drawing::Settings settings;
      settings.format = 4, settings.level = halves ? 2 : 0;
      settings.switches.TurnOn("UNPATCHABLE_EXPORTS");
      if (halves) settings.switches.TurnOn("GALVOR_UNSAFE_CONVERT_TO_F16");
      std::vector<Argument> arguments;
      arguments.emplace_back("f32[]:-1,-1,0,1,3,-1,0,1,-1,3,0,1");
      arguments.emplace_back("f32[]:0,0,0,1,16,0,0,1,0,16,0,1");
      Drawing drawing(kHestel, text, settings);
      listing = drawing.listing();
      return drawing.draw(arguments);
    };
    try {
      const std::string expected = draw(false);
      ASSERT_EQ(expected, draw(true)) << "seed " << seed << "\n" << text << listing;
    } catch (const std::exception& what) {
      FAIL() << "seed " << seed << ": " << what.what() << "\n" << text;
    }
    // The listing is that of the last drawing, the one with halves, since draw overwrites it each
    // time. This count shows that packed operations really were used and the pictures aren't equal
    // for want of any change.
    packed += listing.find("v_pk_") != listing.npos;
  }
  if (RandomCases(150).areMany()) {
    EXPECT_LT(50u, packed);
  }
}

// Many halves are alive at once, more than there are registers or few. Some are read as halves, some put together or
// taken out of a register, some stored: wherever they lie then, memory holds the same in the end.
TEST(Halves, RandomSharedRegisters) {
  uint32_t changed = 0;
  for (uint32_t seed : RandomCases(300)) {
    std::mt19937 random(seed);
    const auto pick = [&](uint32_t count) { return uint32_t(random() % count); };
    const uint32_t family = 4 + seed % 4, count = seed % 5 ? 20 + pick(80) : 300;
    // The shift puts the addresses of different v[0] 256 bytes apart. Within that, inputs lie at
    // 68 to 79 and stores at 0 and 128 to 191, so no store touches an input.
    std::string text =
        "v[0] = INPUT_REGISTER\ns[8]:16 = INPUT_REGISTER\n%21.0 = INPUT_VALUE\nv0 = V_LSHL_B32 v[0], 8\n";
    for (uint32_t i = 1; i <= 3; ++i)
      text += "v" + std::to_string(i) +
              " = BUFFER_LOAD_DWORD v0, 0, s[8]:16, %21.0 {offen=1 immOffset=" + std::to_string(64 + 4 * i) + "}\n";
    std::vector<uint32_t> values = {1, 2, 3};
    const auto value = [&] {
      // Three times in four one of the last six values is taken, otherwise any, so that short
      // lives mix with long ones.
      const size_t i = pick(4) ? values.size() - 1 - pick(std::min<size_t>(values.size(), 6)) : pick(values.size());
      return "v" + std::to_string(values[i]);
    };
    const auto half = [&] { return value() + "[0:2]"; };
    const uint32_t constants[] = {1, 0x1234, 0x1234, pick(0x10000)};
    const auto first = [&] { return pick(4) ? half() : std::to_string(constants[pick(4)]); };
    static const char* const kTwo[] = {"V_ADD_U16", "V_SUB_U16", "V_MUL_LO_U16", "V_MAX_U16", "V_MIN_U16"};
    uint32_t next = 4, stores = 0;
    for (uint32_t i = 0; i < count; ++i) {
      const std::string to = "v" + std::to_string(next) + " = ";
      switch (pick(10)) {
        case 0: text += to + "V_MAD_LEGACY_U16 " + half() + ", " + half() + ", " + half() + "\n"; break;
        case 1: {  // of lower halves alone, or of anything
          const char* const kSelectors[] = {"0x5040100", "0x1000504", "0x5040100", "0xC0C0100", "0x1050004"};
          text += to + "V_PERM_B32 " + value() + ", " + value() + ", " + kSelectors[pick(5)] + "\n";
          break;
        }
        case 2: text += to + "V_AND_B32 0xFFFF, " + value() + "\n"; break;
        case 3:
          // Each store takes the %21 value of the one before and makes the next, which keeps them
          // in order where they overlap. It makes no register, so continue skips the new value.
          text += "%21." + std::to_string(stores + 1) + " = BUFFER_STORE_SHORT v0, 0, " + value() + ", s[8]:16, %21." +
                  std::to_string(stores) + " {offen=1 immOffset=" + std::to_string(128 + 2 * pick(32)) + "}\n";
          ++stores;
          continue;
        default: text += to + kTwo[pick(std::size(kTwo))] + " " + first() + ", " + half() + "\n";
      }
      values.push_back(next++);
    }
    // The last two values are added and replaced by their sum until one is left. From 1, 2, 3 come
    // v4 = v3 + v2 and v5 = v4 + v1: the oldest values wait longest, so those not yet added are
    // alive together.
    for (; values.size() > 1; values.push_back(next++)) {  // all are needed until here
      const std::string a = std::to_string(values.back()), b = std::to_string(*(values.end() - 2));
      values.resize(values.size() - 2);
      text += "v" + std::to_string(next) + " = V_ADD_U16 v" + a + "[0:2], v" + b + "[0:2]\n";
    }
    text += "%21." + std::to_string(stores + 1) + " = BUFFER_STORE_SHORT v0, 0, v" + std::to_string(values.back()) +
            ", s[8]:16, %21." + std::to_string(stores) + " {offen=1}\n";
    const auto make = [&](sc::Compiler* c) {
      std::string error;
      ASSERT_TRUE(sc::ReadCFG(c, "func main b0 b0\n\nb0 in main:\n" + text, &error)) << error << text;
    };
    const Judged plain(family, make, StepsWith({})),
        shared(family, make, StepsWith({"share registers between small values"}));
    const Outcome expected = plain.Run();
    ASSERT_EQ("", expected.problem) << "seed " << seed << "\n" << text;
    ASSERT_EQ("", shared.Run().DifferenceTo(expected)) << "seed " << seed << "\n" << text;
    // Equal code would make the comparison above mean nothing, so at least one program has to come
    // out differently with the step.
    changed += shared.shader.client.code != plain.shader.client.code;
  }
  EXPECT_GT(changed, 0u);
}

// 300 halves that are alive together fit into the registers of chips that know halves, whoever reads them.
TEST(Halves, ManyNeedNoMemory) {
  constexpr uint32_t kCount = 300;
  const auto value = [](uint32_t i) { return "r" + std::to_string(1 + i / 4) + "." + "xyzw"[i % 4]; };
  const auto target = [](uint32_t i) {
    std::string mask = "____";
    mask[i % 4] = "xyzw"[i % 4];
    return "r" + std::to_string(1 + i / 4) + "." + mask;
  };
  std::string text =
      "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 4, 0xFFFF, 3, 0x1000\n"
      "mov r0.x, vAbsTidFlat.x\niand r1.x___, r0.x, l0.y\nmov r0._y__, l0.z\n";
  // Value i + 1 is value i plus the lane's number, so in lane 1 value i is i + 1. No value can be
  // left out, as each is made from the one before.
  for (uint32_t i = 0; i < kCount; ++i) text += "i16add " + target(i + 1) + ", " + value(i) + ", r1.x\n";
  uint32_t expected = 3;  // of lane 1
  // Reading backwards keeps all values alive at the turn: the last made is read first. The first
  // step in lane 1 gives 3 * 3 + 301 = 310, and the mask repeats the 16-bit overflow of u16mad.
  for (uint32_t i = kCount; i > 0; --i) {
    text += "u16mad r0._y__, r0.y, l0.z, " + value(i) + "\n";
    expected = (3 * expected + i + 1) & 0xFFFF;
  }
  text +=
      "iand r0._y__, r0.y, l0.y\nimad r0.x, r0.x, l0.x, l0.w\nuav_raw_store_id(0) mem0.x, r0.x, r0.y\nendmain\nend\n";
  for (uint32_t family = 4; family <= kHestel; ++family) {
    GpuKernel kernel(family, text, "-O2", {}, nullptr);
    // No scratch memory means nothing was spilled. 300 values with a register each wouldn't fit
    // into 256 vector registers; two to a register they do.
    EXPECT_EQ(0u, kernel.output().ScratchSize) << family;
    std::vector<Argument> arguments = {Argument("u32[64]:0")};
    kernel.run(arguments, {64, 1, 1}, {64, 1, 1});
    EXPECT_EQ(expected, reinterpret_cast<const uint32_t*>(arguments[0].data.get())[1]) << family;
  }
}
