// IL programs as machine code of the GPU families, where a text case would be too long.
#include <gtest/gtest.h>

#include "tools/gpu_kernel.h"
#include "sc/families.h"

namespace {

// Puts the body into a program where each of four lanes loads its own word of the argument into
// r1.x and stores r1.x back there afterwards. The body may use the literals 0, 1, 3 and 4 in l0
// and must leave r0.x alone, as it holds the lane's address. Returns the memory as text.
std::string RunLong(uint32_t family, const std::string& body, const char* argument) {
  const std::string text = R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 3, 4
imad r0.x___, vAbsTidFlat.x, l0.w, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
)" + body + R"(
uav_raw_store_id(11) mem0.x___, r0.x, r1.x
endmain
end
)";
  std::vector<Argument> memory = {Argument(argument)};
  GpuKernel kernel(family, text, "-O0");
  // Guards the test itself: if the body came out short, the branches would be in reach and a right
  // result would show nothing.
  EXPECT_GT(kernel.code().size(), 40000u);
  kernel.run(memory, {4, 1, 1}, {4, 1, 1});
  return memory[0].text();
}

constexpr uint32_t kSteps = 16000;

// A step makes 3 * r1.x + 1 with the literals of RunLong, so each one depends on the step before
// it.
std::string LongBody() {
  std::string text;
  for (uint32_t i = 0; i < kSteps; ++i) text += "imul r1.x___, r1.x, l0.z\niadd r1.x___, r1.x, l0.y\n";
  return text;
}

}  // namespace

// A branch reaches 32,767 words.
TEST(GpuPrograms, BranchesOverMuchCode) {
  // The first number is for the lanes that enter the if with 1, the second for the lane that
  // starts at 0 and goes through the loop twice. Unsigned arithmetic wraps at 2^32 as the
  // registers do.
  uint32_t expected[2] = {1, 0};
  for (uint32_t i = 0; i < kSteps; ++i) expected[0] = 3 * expected[0] + 1;
  for (uint32_t i = 0; i < 2 * kSteps; ++i) expected[1] = 3 * expected[1] + 1;
  const std::string once = std::to_string(expected[0]), twice = std::to_string(expected[1]);
  for (uint32_t family : {1, 7}) {
    // Lanes with 1 are below 3 and take the long way; those with 5 and 7 must come out unchanged.
    EXPECT_EQ("u32[]:" + once + ",5," + once + ",7",
              RunLong(family, "ilt r2.x___, r1.x, l0.z\nif_logicalnz r2.x\n" + LongBody() + "endif", "u32[]:1,5,1,7"));
    // The word is the number of rounds: 2 for one lane, 0 for the rest, which leave before the
    // body with r1.x still 0. Both the way out and the way back cross the long code.
    EXPECT_EQ("u32[]:0," + twice + ",0,0",
              RunLong(family, "mov r3, r1\nmov r1, l0.x\nwhileloop\nige r2.x___, l0.x, r3.x\nbreak_logicalnz r2.x\n" + LongBody() +
                              "isub r3.x___, r3.x, l0.y\nendloop", "u32[]:0,2,0,0"));
  }
}

// Each function of a chain counts its calls in a register or private array of its own; its caller leaves the step in another
// register. Their code grows with their number, not with its square, also where registers are 0 at first.
TEST(GpuPrograms, ChainOfFunctionsWithOwnRegisters) {
  auto run = [](uint32_t family, uint32_t functions, const char* options, bool isZeroAtFirst) {
    std::string declarations =
        "il_cs_2_0\ndcl_num_thread_per_group 1\ndcl_raw_uav_id(0)\ndcl_literal l0, 0x1000, 1, 0, 0\n";
    // r0 adds up the counts and starts at 0, r3 is the first function's step, 1, and r1.x becomes
    // 1 from memory, so that the index into the private arrays isn't known beforehand.
    std::string text = "mov r0, l0.z\nmov r3, l0.y\nuav_raw_load_id(0) r1.x, l0.x\n", rest;
    auto r = [](uint32_t i) { return "r" + std::to_string(i) + ".x"; };
    uint32_t expected = 0;
    for (uint32_t i = 1; i <= functions; ++i) {
      // Function i counts in r(2i) if i is odd and in element 1 of its array if even; its step is
      // in r(2i + 1). No two of them share a register, and r0 and r1 stay free for the sum and the
      // index.
      const std::string number = std::to_string(i), count = i % 2 ? r(2 * i) : "x" + number + "[r1.x].x";
      if (i % 2 == 0) declarations += "dcl_indexed_temp_array x" + number + "[2]\n";
      const std::string step = r(2 * i + 1), next = r(2 * i + 3);
      const bool isUnwritten = isZeroAtFirst && i % 2;
      if (!isUnwritten) text += "mov " + count + ", l0.y\n";
      rest += "func " + number + "\niadd " + count + ", " + count + ", " + step + "\niadd r0.x, r0.x, " + count + "\n";
      if (i < functions) rest += "iadd " + next + ", " + step + ", l0.y\ncall " + std::to_string(i + 1) + "\n";
      rest += "ret\nendfunc\n";
      // The step of function i is i, since each caller adds 1 to its own. The chain is called
      // twice and the count is added to r0 each time: function 3 adds 4 and 7 if its count started
      // at 1, or 3 and 6 if it started at 0.
      expected += isUnwritten ? i + 2 * i : (1 + i) + (1 + 2 * i);
    }
    // The declaration names r0, but it is the counts in the odd functions that need it: nothing
    // else sets them to 0.
    if (isZeroAtFirst) declarations += "dcldef_x(0)_y(0)_z(0)_w(0) r0\n";
    std::vector<Argument> memory = {Argument("u32[1]:1")};
    GpuKernel kernel(
        family,
        declarations + text + "call 1\ncall 1\nuav_raw_store_id(0) mem0.x, l0.x, r0.x\nendmain\n" + rest + "end\n",
        options);
    kernel.run(memory, {1, 1, 1}, {1, 1, 1});
    EXPECT_EQ("u32[]:" + std::to_string(expected), memory[0].text()) << options << " " << functions;
    return kernel.code().size();
  };
  // Twice as many functions should need about twice the code, while growth with the square would
  // need four times as much. The factor 3 lies between the two and leaves room for the difference
  // between families 2 and 6.
  for (const char* options : {"-O0 -fsc-keep-calls", "-O2 -fsc-keep-calls"})
    for (bool isZeroAtFirst : {false, true})
      EXPECT_LT(run(2, 600, options, isZeroAtFirst), 3 * run(6, 300, options, isZeroAtFirst)) << options;
}

// What registers hold that nothing wrote, in functions, too.
TEST(GpuPrograms, UnwrittenRegisters) {
  for (const char* options : {"-O0", "-O2", "-O2 -fsc-keep-calls"}) {
    // The 7s would show through wherever one of the two stores left out a word.
    std::vector<Argument> memory = {Argument("u32[8]:7")};
    GpuKernel kernel(4, R"(il_cs_2_0
dcldef_x(1)_y(0)_z(0)_w(1) r0
dcl_num_thread_per_group 1
dcl_raw_uav_id(0)
dcl_literal l0, 0x1000, 0x1010, 0, 0
mov r5._y__, l0
uav_raw_store_id(0) mem0, l0.x, r5
call 1
endmain
func 1
mov r6.x, l0
uav_raw_store_id(0) mem0, l0.y, r6
ret
endfunc
end
)",
                     options);
    kernel.run(memory, {1, 1, 1}, {1, 1, 1});
    // The first four words are r5, of which only y was written, with 0x1010; the others keep the
    // declared 1.0, 0 and 1.0. The last four are r6 from the function, with just x written,
    // 0x1000.
    EXPECT_EQ("u32[]:1065353216,4112,0,1065353216,4096,0,0,1065353216", memory[0].text()) << options;
  }
}

// What a function reads of a private array may all be dropped; it's called all the same.
TEST(GpuPrograms, FunctionOfNothingButAnArray) {
  std::vector<Argument> memory = {Argument("u32[1]:0")};
  GpuKernel kernel(4, R"(il_cs_2_0
dcl_num_thread_per_group 1
dcl_raw_uav_id(0)
dcl_indexed_temp_array x0[8]
dcl_literal l0, 0x1000, 1, 2, 3
uav_raw_load_id(0) r6.x, l0.x
mov x0[r6.x], l0
call 3
uav_raw_store_id(0) mem0.x, l0.x, l0.y
endmain
func 3
switch x0[1].x
case 0
if_logicalnz x0[1].y
endif
endswitch
ret
endfunc
end
)",
                   "-O2 -fsc-keep-calls");
  kernel.run(memory, {1, 1, 1}, {1, 1, 1});
  // The 1 is stored after the call, so it shows that the program came back from a function whose
  // branches do nothing.
  EXPECT_EQ("u32[]:1", memory[0].text());
}

// Neighbouring lanes take different images and samplers, counted from the number in the instruction.
TEST(GpuPrograms, LanesChooseImages) {
  // r1 is 0 or 1 by turns and is the offset from the number in the instruction; r2 is the
  // coordinate, texel 0 at first. In l2 are steps and starts of descriptor addresses: images lie
  // 32 bytes apart, so 0xA0 is number 5, and samplers 16 apart, so 0x10020 is number 2 from
  // 0x10000. The tail stores r3.x of each lane.
  const std::string head = R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_uav_id(2)_type(2d)_fmtx(uint)
dcl_uav_id(3)_type(2d)_fmtx(uint)
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 0xBF800000, 0, 0, 0
dcl_literal l2, 32, 0xA0, 16, 0x10020
dcl_literal l3, 3, 0, 0, 0
iand r1, vAbsTidFlat.x, l0.y
mov r2, l0.x
)", tail = "\nimul r0.x, vAbsTidFlat.x, l0.w\niadd r0.x, r0.x, cb1[0].x\nuav_raw_store_id(0) mem0.x, r0.x, r3.x\nendmain\nend\n";
  const struct {
    const char *il, *result;
  } cases[] = {
      {"resinfo_ext_resource(5)_uint_resourcetype(2d)_non_uniform_res_idx r3, r2, r1, r1", "u32[]:2,3,2,3"},
      {"load_ext_resource(5)_resourcetype(2d)_non_uniform_res_idx r3, r2, r1, r1", "u32[]:7,9,7,9"},
      {"uav_load_ext_id(2)_type(2d)_fmt(uint)_non_uniform_res_idx r3, r2, r1", "u32[]:5,6,5,6"},
      {"load_descriptor_non_uniform_res_idx imgDesc0, r1\nload_ext_resourcetype(2d)_non_uniform_res_idx r3, r2, imgDesc0, r1",
       "u32[]:1,3,1,3"},
      // by the addresses at which the host keeps its descriptors
      {"mov r4, l3.x\nimad r4.x, r1, l2.x, l2.y\nload_ext_indirect_resourcetype(2d)_non_uniform_res_idx r3, r2, r4, r4",
       "u32[]:7,9,7,9"},
      {"mov r4, l3.x\nimad r4.x, r1, l2.x, l2.y\nmov r5, l3.x\nimad r5.x, r1, l2.z, l2.w\nmov r2, l1\n"
       "sample_ext_indirect_resourcetype(2d)_non_uniform_res_idx r3, r2, r4, r5", "u32[]:7,0,7,0"},
      // outside, where one sampler gives the nearest texel and the other 0
      {"mov r2, l1\nsample_ext_resource(5)_sampler(2)_resourcetype(2d)_non_uniform_res_idx r3, r2, r1, r1", "u32[]:7,0,7,0"},
  };
  for (const auto& c : cases)
    for (uint32_t family = 1; family <= kFamilyCount; ++family)
      for (const char* level : {"-O0", "-O2"}) {
        const std::string where = std::string(c.il) + " on family " + std::to_string(family) + level;
        std::vector<Argument> arguments;
        for (const char* argument : {"u32[4]:0", "u32image2d[2,1]:7,0", "u32image2d[3,1]:9,0", "u32image2d[2,1]:5,0",
                                     "u32image2d[2,1]:6,0", "u32image2d[2,1]:1,0", "u32image2d[2,1]:3,0"})
          arguments.emplace_back(argument);
        // A program that fails to build or run is reported with its family and level, and the
        // remaining combinations still get their turn.
        try {
          sctest::NamedSwitches switches;
          if (family % 2) switches.TurnOn("DirectRoute");
          GpuKernel kernel(family, head + c.il + tail, level, switches);
          // From the argument's index to whether it's a UAV and its number in the IL. So resources
          // 5 and 6 are arguments 1 and 2 with texels 7 and 9, UAVs 2 and 3 hold 5 and 6, and
          // resources 0 and 1, which imgDesc0 counts from, hold 1 and 3.
          kernel.layout.images = {{1, {false, 5}}, {2, {false, 6}}, {3, {true, 2}}, {4, {true, 3}}, {5, {false, 0}}, {6, {false, 1}}};
          kernel.layout.samplers = {{2, 5}, {3, 7}};
          kernel.run(arguments, {4, 1, 1}, {4, 1, 1});
        } catch (const std::exception& problem) {
          ADD_FAILURE() << where << ": " << problem.what();
          continue;
        }
        EXPECT_EQ(c.result, arguments[0].text()) << where;
      }
}

// Atomic operations of 32 and 64 bits on all memories and on images, with and without what they found there.
TEST(GpuPrograms, Atomics) {
  using Function = uint64_t (*)(uint64_t old, uint64_t a, uint64_t b, bool wide);
  // Narrow values use just their low word: 0xFFFFFFFD is -3, although it's a large number in 64
  // bits.
  const auto asSigned = [](uint64_t x, bool wide) { return wide ? int64_t(x) : int64_t(int32_t(x)); };
  // Being static, this and number can be used without a capture, and only lambdas without captures
  // turn into the function pointers of the table.
  static const auto sign = asSigned;
  static const auto number = [](uint64_t x, bool wide) {
    double d;
    float f;
    const uint32_t low = uint32_t(x);
    memcpy(&d, &x, 8), memcpy(&f, &low, 4);
    return wide ? d : f;
  };
  const struct {
    // "inc,uinc" is inc for lds and gds and uinc for UAVs. With nothing behind the comma, as in
    // "mskor,", UAVs don't have the operation.
    std::string name;  // in the UAVs' words, where they differ behind a comma
    Function result;
    bool isFloat = false, twoSources = false, onlyReads = false;
  } operations[] = {
      {"add", [](uint64_t o, uint64_t a, uint64_t, bool) { return o + a; }},
      {"sub", [](uint64_t o, uint64_t a, uint64_t, bool) { return o - a; }},
      {"rsub", [](uint64_t o, uint64_t a, uint64_t, bool) { return a - o; }},
      {"inc,uinc", [](uint64_t o, uint64_t a, uint64_t, bool) { return o >= a ? 0 : o + 1; }},
      {"dec,udec", [](uint64_t o, uint64_t a, uint64_t, bool) { return !o || o > a ? a : o - 1; }},
      {"min", [](uint64_t o, uint64_t a, uint64_t, bool wide) { return sign(o, wide) < sign(a, wide) ? o : a; }},
      {"max", [](uint64_t o, uint64_t a, uint64_t, bool wide) { return sign(o, wide) > sign(a, wide) ? o : a; }},
      {"umin", [](uint64_t o, uint64_t a, uint64_t, bool) { return std::min(o, a); }},
      {"umax", [](uint64_t o, uint64_t a, uint64_t, bool) { return std::max(o, a); }},
      {"and", [](uint64_t o, uint64_t a, uint64_t, bool) { return o & a; }},
      {"or", [](uint64_t o, uint64_t a, uint64_t, bool) { return o | a; }},
      {"xor", [](uint64_t o, uint64_t a, uint64_t, bool) { return o ^ a; }},
      {"xchg", [](uint64_t, uint64_t a, uint64_t, bool) { return a; }, false, false, true},
      {"mskor,", [](uint64_t o, uint64_t a, uint64_t b, bool) { return (o & ~a) | b; }, false, true},
      {"cmp", [](uint64_t o, uint64_t a, uint64_t b, bool) { return o == a ? b : o; }, false, true},
      {"fmin", [](uint64_t o, uint64_t a, uint64_t, bool wide) { return number(o, wide) < number(a, wide) ? o : a; },
       true},
      {"fmax", [](uint64_t o, uint64_t a, uint64_t, bool wide) { return number(o, wide) > number(a, wide) ? o : a; },
       true},
      {"fcmp", [](uint64_t o, uint64_t a, uint64_t b, bool wide) { return number(o, wide) == number(a, wide) ? b : o; },
       true, true},
  };
  // Each row is the old value, a and b. Equal values reach the other branch of cmp and inc, and
  // those with the top bit set tell signed from unsigned minimum and maximum. The halves of the
  // wide numbers differ, so a mixed-up word shows.
  const uint64_t integers[][3] = {{7, 9, 1},
                                  {0xFFFFFFFEFFFFFFFD, 5, 2},
                                  {5, 5, 0x300000004},
                                  {0, 0x8000000180000001, 3}},
                 floats[][3] = {{0x40000000, 0xC0400000, 0}, {0x3F800000, 0x3F800000, 0x40800000}},
                 doubles[][3] = {{0x4000000000000001, 0xC008000000000000, 0},
                                 {0x3FF0000000000000, 0x3FF0000000000000, 5}};

  for (const std::string memory : {"lds", "gds", "uav", "image"})
    for (const bool wide : {false, true}) {
      const bool isImage = memory == "image", isUav = isImage || memory == "uav";
      // The head grows along with the body, because each case declares literals of its own; the
      // two are joined when the last case is done.
      std::string head =
                      "il_cs_2_0\ndcl_num_thread_per_group 1\ndcl_cb cb1[2]\ndcl_raw_uav_id(0)\ndcl_lds_id(1) 8192\n"
                      "dcl_gds_id(1) 8192\ndcl_uav_id(1)_type(2darray)_fmtx(uint)\n",
                  body;
      std::vector<uint64_t> expected;
      std::vector<std::string> names;
      uint32_t literals = 0;
      // Declares the value as low word in x and high word in y, so .xy of the name is the whole
      // number, and w is 0.
      const auto literal = [&](uint64_t value, uint32_t z = 0) {
        const std::string name = "l" + std::to_string(literals++);
        head += "dcl_literal " + name + ", " + std::to_string(uint32_t(value)) + ", " + std::to_string(value >> 32) +
                ", " + std::to_string(z) + ", 0\n";
        return name;
      };
      const std::string channels = wide ? ".xy" : ".x", id = memory == "uav" ? "_id(0)" : "_id(1)";
      const std::string place = isImage ? " r2, " : " r2.x, ";
      for (const auto& operation : operations)
        for (const bool reads : {false, true}) {
          if (operation.onlyReads && !reads) continue;
          const size_t comma = operation.name.find(',');
          std::string name = operation.name.substr(0, comma);
          if (isUav && comma != name.npos) name = operation.name.substr(comma + 1);
          // Besides operations without a name for UAVs, this leaves out their fcmp that returns
          // nothing.
          if (name.empty() || (isUav && name == "fcmp" && !reads)) continue;
          if (name.find("cmp") != name.npos) name += reads ? "_xchg" : memory == "gds" ? "_store" : "";
          // The width goes to different places: lds_read_add64_id(1), but uav_read_add_id(0)_b64.
          name = (isUav ? "uav" : memory) + (reads ? "_read_" : "_") + name + (wide && !isUav ? "64" : "") + id +
                 (wide && isUav ? "_b64" : "");
          const auto* values = !operation.isFloat ? integers : wide ? doubles : floats;
          for (uint32_t v = 0; v < (operation.isFloat ? 2 : 4); ++v) {
            uint64_t in[3];
            // Narrow cases lose the high words here, so that the expected values come from what
            // the chip sees.
            for (uint32_t i = 0; i < 3; ++i) in[i] = wide ? values[v][i] : uint32_t(values[v][i]);
            const uint32_t i = names.size();
            // Each case has a place of its own, so none sees what another left. Case 10 is at byte
            // 80, or in an image at x 2, y 1 of layer 0. Eight by eight by eight texels are enough
            // for 512 cases.
            const std::string at = isImage ? literal(i % 8 | uint64_t(i / 8 % 8) << 32, i / 64) : literal(8 * i),
                              old = literal(in[0]), a = literal(in[1]), b = literal(in[2]);
            // The old value is written as 64 bits even in narrow cases, where its high word is 0
            // and must still be 0 afterwards. r5 is cleared because an operation that returns
            // nothing leaves it alone, and 0 is expected then.
            body += "mov r2, " + at + "\n" +
                    (isImage ? "uav_store_id(1) r2, " + old
                     : isUav ? "iadd r2.x, r2.x, cb1[1].x\nuav_raw_store_id(0) mem0.xy, r2.x, " + old + ".xy"
                             : memory + "_store64" + id + " r2.x, " + old + ".xy") +
                    "\nmov r3, " + a + "\nmov r4, " + b + "\nmov r5, " + old + ".z\n";
            body += name + (reads ? " r5" + channels + "," : "") + place;
            // Where two values come, UAVs take the new one first.
            body += operation.twoSources ? (isUav ? "r4" + channels + ", r3" : "r3" + channels + ", r4") : "r3";
            body += channels + "\n" +
                    (isImage ? "uav_load_id(1) r6, r2"
                     : isUav ? "uav_raw_load_id(0) r6.xy, r2.x"
                             : memory + "_load64" + id + " r6.xy, r2.x") +
                    "\nmov r5.__zw, r6.xyxy\n";
            // Each case fills 16 bytes: r5.xy is what the operation returned and r5.zw what memory
            // held afterwards. The address counts the names so far, so the name is added after
            // this.
            body += "iadd r1.x, cb1[0].x, " + literal(16 * names.size()) + ".x\nuav_raw_store_id(0) mem0, r1.x, r5\n";
            const uint64_t result = operation.result(in[0], in[1], in[2], wide);
            expected.push_back(reads ? in[0] : 0);
            // Results are computed in 64 bits and cut to the width: 7 - 9 is expected as
            // 0xFFFFFFFE in a narrow case.
            expected.push_back(wide ? result : uint32_t(result));
            names.push_back(name + " " + std::to_string(v));
          }
        }
      const std::string text = head + body + "endmain\nend\n";
      for (uint32_t family = 1; family <= kFamilyCount; ++family) {
        const std::string where = " on family " + std::to_string(family);
        std::vector<Argument> arguments = {Argument("u64[" + std::to_string(expected.size()) + "]:0"),
                                           Argument(!isImage ? "u64[1000]:0"
                                                    : wide   ? "rg-u32image2da[8,8,8]:0"
                                                             : "r-u32image2da[8,8,8]:0")};
        try {
          GpuKernel kernel(family, text, family % 2 ? "-O0" : "-O2");
          if (isImage) kernel.layout.images = {{1, {true, 1}}};
          kernel.run(arguments, {1, 1, 1}, {1, 1, 1});
        } catch (const std::exception& problem) {
          ADD_FAILURE() << memory << (wide ? " 64" : "") << where << ": " << problem.what();
          continue;
        }
        // Two numbers belong to a case, the even one returned and the odd one from memory, hence
        // names[i / 2] below.
        const uint64_t* got = reinterpret_cast<const uint64_t*>(arguments[0].data.get());
        for (uint32_t i = 0; i < expected.size(); ++i)
          EXPECT_EQ(expected[i], got[i]) << names[i / 2] << where << (i % 2 ? ": in memory" : ": result");
      }
    }
}
