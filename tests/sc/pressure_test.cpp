// Programs that keep more values than there are registers, and call functions that do: what doesn't fit goes to lanes of
// vector registers and to private memory.
#include <gtest/gtest.h>

#include <regex>

#include "sc/compile_il.h"
#include "sc/families.h"
#include "sc/il_translation.h"
#include "sc/isa_asm/tk4.h"
#include "sc/table_client.h"
#include "sc/target/hw_tables.h"
#include "tools/gpu_kernel.h"

using namespace sc;

namespace {

std::string Number(int64_t i) { return std::to_string(i); }

// Value i in four-channel registers from r1 on.
std::string Value(uint32_t i) { return "r" + Number(1 + i / 4) + "." + "xyzw"[i % 4]; }
// Value as a destination: the mask names one channel, so a write leaves the other three of the
// register alone. Value 5 is read as r2.y and written as r2._y__, since 1 + 5 / 4 is 2 and 5 % 4
// picks the second channel.
std::string Target(uint32_t i) {
  std::string mask = "____";
  mask[i % 4] = "xyzw"[i % 4];
  return "r" + Number(1 + i / 4) + "." + mask;
}

// The program finds its id in r0.x, and leaves its result in r0.y.
std::string Program(const std::string& body, const std::string& functions = "") {
  // Bodies rely on l0 holding 0, 1, 3 and 5 in x, y, z and w. They must declare l9 with 4 in x,
  // from which the imad at the end makes the byte address id * 4 + cb1[0].x. A body that changes
  // r0.x has to put the id back, or its result lands in another thread's place.
  return "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_cb cb1[1]\n"
         "dcl_literal l0, 0, 1, 3, 5\nmov r0.x, vAbsTidFlat.x\n" +
         body + "imad r0.x, r0.x, l9.x, cb1[0].x\nuav_raw_store_id(0) mem0.x, r0.x, r0.y\nendmain\n" + functions +
         "end\n";
}
// The number of the register follows from the value, so a value that comes up twice only repeats
// the same declaration. This happens with i * i % 91, which is 0 for both i = 0 and i = 91.
std::string Literal(int64_t value) {
  return "dcl_literal l" + Number(100 + value) + ", " + Number(value) + ", 0, 0, 0\n";
}
std::string UseLiteral(int64_t value) { return "l" + Number(100 + value) + ".x"; }

// If problem isn't empty, values is, because the words are copied last. The other fields keep
// whatever was filled in before the exception: nothing if the compile failed, all of them if only
// the run did.
struct Result {
  std::vector<int32_t> values;
  uint32_t scratch = 0, restarts = 0, registers = 0;
  std::vector<uint32_t> code;
  std::string problem;
};
// Compiles and runs one program and turns any exception into text, so that a test can either
// demand an empty problem or look for a certain one. It supplies l9 itself, which callers of
// Program have to do on their own.
Result RunOn(uint32_t family, const std::string& body, const std::string& functions, const std::string& options,
           uint32_t items = 64, uint32_t group = 64, uint32_t spillDwords = 0) {
  Result result;
  std::string text = Program("dcl_literal l9, 4, 0, 0, 0\n" + body, functions);
  const std::string size = "group 64";
  // Only the first match is replaced. That is the one in the header, which Program puts in front
  // of every body.
  text.replace(text.find(size), size.size(), "group " + Number(group));
  try {
    GpuKernel kernel(family, text, options, {}, nullptr, spillDwords);
    result.scratch = kernel.output().ScratchSize;
    result.restarts = kernel.restarts();
    result.registers = kernel.output().NumVgprs;
    result.code = kernel.code();
    std::vector<Argument> arguments = {Argument("i32[" + Number(items) + "]:0")};
    kernel.run(arguments, {items, 1, 1}, {group, 1, 1});
    const int32_t* words = reinterpret_cast<const int32_t*>(arguments[0].data.get());
    result.values.assign(words, words + items);
  } catch (const std::exception& problem) {
    result.problem = problem.what();
  }
  return result;
}


// Every value is made from the one before, and read in the opposite order.
std::string InReverse(uint32_t count) {
  // Computes v[i + 1] = 3 * v[i] + 1 and then folds from the last value down with r = 5 * r +
  // v[i]. With id 1 and a count of 2 the values are 4 and 13, and the result is 5 * 13 + 4 = 69.
  // The value needed first is made last, so all of them are alive at the turn. The id is copied to
  // r1.x, and r0.x stays as it was for the final store.
  std::string body = "mov r1.x, r0.x\n";
  for (uint32_t i = 0; i < count; ++i) body += "imad " + Target(i + 1) + ", " + Value(i) + ", l0.z, l0.y\n";
  body += "mov r0._y, l0.x\n";
  for (uint32_t i = count; i > 0; --i) body += "imad r0._y, r0.y, l0.w, " + Value(i) + "\n";
  return body;
}

std::string Listing(uint32_t family, const std::vector<uint32_t>& code) {
  return tk4_disasm(tk4_context(family), {code.data(), uint32_t(code.size()), 0}, "main", tk4_no_type, nullptr,
                    tk4_linear_sweep);
}

// Counts instructions by their mnemonic in the listing. The two spaces on either side keep longer
// names out, so a search for buffer_load_dword doesn't count a mnemonic that merely begins that
// way.
uint32_t Count(uint32_t family, const std::vector<uint32_t>& code, const std::string& name) {
  const std::string text = Listing(family, code);
  uint32_t count = 0;
  for (size_t at = 0; (at = text.find("  " + name + "  ", at)) != text.npos; ++at) ++count;
  return count;
}

}  // namespace

TEST(Pressure, ValuesInReverse) {
  const std::string body = InReverse(2000);
  constexpr const char* kOptions[] = {"-O0", "-O2 -limit-vector-registers=64", "-O2 -limit-vector-registers=24"};
  // Families count from 1, while kFamilies is indexed from 0. Each family gets just one of the
  // three option sets, chosen by family % 3, which keeps 2,000 values affordable.
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const Result result = RunOn(family, body, "", kOptions[family % 3]);
    ASSERT_EQ("", result.problem) << kFamilies[family - 1];
    EXPECT_EQ((std::vector<int32_t>{992238504, -1254863064, 793002664, -1454098904}),
              std::vector<int32_t>(result.values.begin(), result.values.begin() + 4)) << kFamilies[family - 1];
  }
  // A group of 1,024 leaves 64 registers to each. What goes to memory comes back once; only the id is read twice.
  for (uint32_t family = 1; family <= kFamilyCount; family += 3) {
    const Result result = RunOn(family, InReverse(400), "", "-O2", 1024, 1024);
    ASSERT_EQ("", result.problem) << kFamilies[family - 1];
    // The run at -O0 has only the default 64 items, so 63 is the last id that both runs have. A
    // result depends on nothing but the id, so the different group sizes don't matter.
    EXPECT_EQ(RunOn(family, InReverse(400), "", "-O0").values[63], result.values[63]);
    EXPECT_LE(result.registers, 64u);
    // One store is the program's own, which writes the result. The rest are spills: of 400 values,
    // 64 registers leave at least 336 over, so the bound of 350 allows only a few stores beyond
    // that.
    const uint32_t stores = Count(family, result.code, "buffer_store_dword") - 1;
    EXPECT_LE(stores, 350u);
    EXPECT_LE(Count(family, result.code, "buffer_load_dword"), stores + 1);
  }
}

// Values that aren't alive at the same time lie in the same place.
TEST(Pressure, PrivateMemoryIsUsedAgain) {
  constexpr uint32_t kCount = 400;
  const std::string once = InReverse(kCount);
  // The second pass starts from id + result of the first, which overwrites r0.x. The id waits in
  // r900.x, far above r101, the last register that 400 values reach, and comes back for the store.
  const std::string twice = "mov r900.x, r0.x\n" + once + "iadd r0.x, r0.x, r0.y\n" + once + "mov r0.x, r900.x\n";
  // The same arithmetic on the CPU. It is unsigned so that it wraps modulo 2^32 as the 32-bit
  // registers do; signed overflow would be undefined here.
  auto sum = [](uint32_t x) {
    uint32_t values[kCount + 1] = {x}, result = 0;
    for (uint32_t i = 0; i < kCount; ++i) values[i + 1] = 3 * values[i] + 1;
    for (uint32_t i = kCount; i > 0; --i) result = 5 * result + values[i];
    return result;
  };
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const Result result = RunOn(family, twice, "", "-O2 -limit-vector-registers=64");
    ASSERT_EQ("", result.problem) << kFamilies[family - 1];
    for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(int32_t(sum(i + sum(i))), result.values[i]) << kFamilies[family - 1];
    // The values of the first pass are dead when the second begins, so both can share their
    // places. The slack of 2 is for what lives across the passes, such as the saved id. Without
    // reuse the size would come near to double.
    EXPECT_LE(result.scratch, RunOn(family, once, "", "-O2 -limit-vector-registers=64").scratch + 2)
        << kFamilies[family - 1];
  }
}

// Three groups of thirty values, one after the other. What 24 registers don't hold, local memory does.
TEST(Pressure, LocalMemoryInPlaceOfPrivate) {
  std::string body = "mov r900.x, r0.x\n";
  // Each round adds its result to r0.x, and the next round starts from that. The rounds therefore
  // can't be reordered or merged, and a wrong value in one of them shows in the final result.
  for (uint32_t i = 0; i < 3; ++i) body += InReverse(30) + "iadd r0.x, r0.x, r0.y\n";
  body += "mov r0.x, r900.x\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const std::vector<int32_t> expected = RunOn(family, body, "", "-O0", 256, 128).values;
    // The three sizes stand for none, too little and enough. Spread over the 128 threads of a
    // group, 700 dwords are 5 for each and 10,000 are 78, against thirty values at a time in 24
    // registers.
    for (uint32_t dwords : {0, 700, 10000}) {
      const Result result = RunOn(family, body, "", "-O2 -limit-vector-registers=24", 256, 128, dwords);
      ASSERT_EQ("", result.problem) << kFamilies[family - 1];
      EXPECT_EQ(expected, result.values) << kFamilies[family - 1];
      EXPECT_LE(result.registers, 24u);
      // Private memory has to remain in use until local memory holds everything: with 700 dwords
      // both appear in one program, and with 10,000 only local memory does. The next check sees
      // local memory read as soon as there is any of it.
      EXPECT_EQ(dwords < 10000, result.scratch > 0) << kFamilies[family - 1] << dwords;
      EXPECT_EQ(dwords > 0, Count(family, result.code, "ds_read_b32") > 0);
    }
    // Nobody reads any more where private memory is, wherever few scalar registers have moved that.
    for (const char* few : {"20", "16"}) {
      const std::string options = std::string("-O2 -limit-vector-registers=24 -limit-scalar-registers=") + few;
      const Result result = RunOn(family, body, "", options, 256, 128, 10000);
      ASSERT_EQ("", result.problem) << kFamilies[family - 1] << " " << few;
      EXPECT_EQ(expected, result.values) << kFamilies[family - 1] << " " << few;
    }
  }
}

// Each thread finds its own part, also when the group's size is known only at run time.
TEST(Pressure, ThreadsInThreeDimensionsSpillToLocalMemory) {
  // This goes past RunOn, which can only put another number behind "group"; here the whole
  // declaration changes. The expected values may come from a flat run of 256 threads, because each
  // result depends on the flat id alone and is stored at that id.
  const std::string text = Program("dcl_literal l9, 4, 0, 0, 0\n" + InReverse(60)),
                    size = "dcl_num_thread_per_group 64";
  const std::vector<int32_t> expected = RunOn(4, InReverse(60), "", "-O0", 256, 128).values;
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const char* declaration : {"dcl_num_thread_per_group 8, 4, 4", "dcl_max_thread_per_group 128"}) {
      // The replacement works on a copy, so that text still has the original declaration for the
      // next round. Both 8 * 4 * 4 and the maximum of 128 describe the group of 128 that is run
      // below, and 16 * 4 * 4 threads make two such groups.
      GpuKernel kernel(family, std::string(text).replace(text.find(size), size.size(), declaration),
                       "-O2 -limit-vector-registers=24", {}, nullptr, 10000);
      EXPECT_EQ(0u, kernel.output().ScratchSize) << kFamilies[family - 1] << declaration;
      std::vector<Argument> arguments = {Argument("i32[256]:0")};
      kernel.run(arguments, {16, 4, 4}, {8, 4, 4});
      const int32_t* words = reinterpret_cast<const int32_t*>(arguments[0].data.get());
      EXPECT_EQ(expected, std::vector<int32_t>(words, words + 256)) << kFamilies[family - 1] << declaration;
    }
}

// Value i starts as id + i, and each call adds its right neighbour to it in order, so the last one
// gets value 0 already changed. For id 0, two calls give 4 * i + 4 up to i = 297, then 897 and
// 304, together 179405. Each step of the id adds 4 * 298 + 5 + 7 = 1204, hence 180609 for id 1.
TEST(Pressure, FunctionOfManyValues) {
  constexpr uint32_t kCount = 300;
  std::string body, function = "func 1\n";
  for (uint32_t i = 0; i < kCount; ++i) body += Literal(i) + "iadd " + Target(i) + ", r0.x, " + UseLiteral(i) + "\n";
  body += "call 1\ncall 1\nmov r0._y, l0.x\n";
  for (uint32_t i = 0; i < kCount; ++i) {
    body += "iadd r0._y, r0.y, " + Value(i) + "\n";
    function += "iadd " + Target(i) + ", " + Value(i) + ", " + Value((i + 1) % kCount) + "\n";
  }
  function += "ret\nendfunc\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const char* options :
         {"-O0", "-O0 -fsc-keep-calls", "-O2 -fsc-keep-calls", "-O2 -fsc-keep-calls -limit-vector-registers=24"}) {
      const Result result = RunOn(family, body, function, options);
      ASSERT_EQ("", result.problem) << kFamilies[family - 1] << options;
      EXPECT_EQ(179405, result.values[0]) << kFamilies[family - 1] << options;
      EXPECT_EQ(180609, result.values[1]) << kFamilies[family - 1] << options;
    }
}

// A function has its parameters in vector registers, so a caller needn't have all of them in scalar ones at once.
TEST(Pressure, ManyScalarsGoToAFunction) {
  // The count has to be even. The function computes r = value - r over all values, and each
  // contains cb1[0].x, which cancels only in pairs. What is left is i * i - r: 0, 1, 3, 6 and so
  // on, ending at 79 * 80 / 2 = 3160. Since the function clears r0.y first, the second call gives
  // the same again.
  constexpr uint32_t kCount = 80;
  std::string body, differences = "func 1\nmov r0._y, l0.x\n";  // where the buffer is doesn't matter
  int32_t expected = 0;
  for (int32_t i = 0; i < int32_t(kCount); ++i) {
    body += Literal(i * i) + "iadd " + Target(i) + ", cb1[0].x, " + UseLiteral(i * i) + "\n";
    differences += "inegate r0._y, r0.y\niadd r0._y, r0.y, " + Value(i) + "\n";
    expected = i * i - expected;
  }
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const Result result = RunOn(family, body + "call 1\ncall 1\n", differences + "ret\nendfunc\n",
                                "-fsc-keep-calls -limit-scalar-registers=40");
    ASSERT_EQ("", result.problem) << kFamilies[family - 1];
    EXPECT_EQ(expected, result.values[0]) << kFamilies[family - 1];
    // The single s_setpc_b64 is the return of the one function, whose code both calls share.
    EXPECT_EQ(1u, Count(family, result.code, "s_setpc_b64")) << kFamilies[family - 1];  // it isn't expanded in place
  }
}

TEST(Pressure, ValuesMoveRoundInALoop) {
  constexpr uint32_t kCount = 100;
  std::string body;
  for (uint32_t i = 0; i < kCount; ++i)
    body += Literal(i * i % 91) + "iadd " + Target(i) + ", r0.x, " + UseLiteral(i * i % 91) + "\n";
  // Each of seven rounds moves all values down by one place, with r90.x keeping the first until it
  // can become the last. The moves must run upwards from 0, since each one overwrites what the
  // move before it has read.
  body += "mov r0.__z_, l0.x\nwhileloop\n" + Literal(7) + "ige r0.___w, r0.z, " + UseLiteral(7) +
          "\nbreak_logicalnz r0.w\niadd r0.__z_, r0.z, l0.y\nmov r90.x, " + Value(0) + "\n";
  for (uint32_t i = 0; i + 1 < kCount; ++i) body += "mov " + Target(i) + ", " + Value(i + 1) + "\n";
  body += "mov " + Target(kCount - 1) + ", r90.x\nendloop\nmov r0._y, l0.x\n";
  uint32_t sum = 0;
  for (uint32_t i = 0; i < kCount; ++i) {
    body += "imad r0._y, r0.y, l0.w, " + Value(i) + "\n";
    // After seven rounds place i holds what began at (i + 7) % 100. The fold starts with 7 * 7 %
    // 91 = 49 and then 5 * 49 + 64 = 309. This is the result of id 0, where the addend r0.x
    // vanishes.
    sum = 5 * sum + (i + 7) % kCount * ((i + 7) % kCount) % 91;
  }
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const char* options : {"-O0", "-O2", "-O2 -limit-vector-registers=24"}) {
      const Result result = RunOn(family, body, "", options);
      ASSERT_EQ("", result.problem) << kFamilies[family - 1] << options;
      EXPECT_EQ(int32_t(sum), result.values[0]) << kFamilies[family - 1] << options;
    }
}

// What a loop reads is loaded once, in front of it, though all loops together read more than there are registers.
TEST(Pressure, LoopsFindTheirValuesInRegisters) {
  constexpr uint32_t kLoops = 5, kEach = 8;
  std::string body;
  for (uint32_t i = 0; i < kLoops * kEach; ++i)
    body += Literal(1001 + 2 * i) + "imul " + Target(i) + ", r0.x, " + UseLiteral(1001 + 2 * i) + "\n";
  body += "mov r0._y, l0.x\n";
  for (uint32_t loop = 0; loop < kLoops; ++loop) {
    // Each loop makes five rounds, as it leaves when r0.z reaches l0.w. It must stay a loop: were
    // it unrolled, there would be no backward branch for the search below to find, and the count
    // of loops would be off.
    body +=
        "mov r0.__z_, l0.x\nwhileloop_unroll(0)\nige r0.___w, r0.z, l0.w\nbreak_logicalnz r0.w\niadd r0.__z_, r0.z, "
        "l0.y\n";
    for (uint32_t i = 0; i < kEach; ++i) body += "imad r0._y, r0.y, l0.z, " + Value(loop * kEach + i) + "\n";
    body += "endloop\n";
  }
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const Result result = RunOn(family, body, "", "-O2 -limit-vector-registers=24");
    ASSERT_EQ("", result.problem) << kFamilies[family - 1];
    EXPECT_EQ(RunOn(family, body, "", "-O0").values, result.values) << kFamilies[family - 1];
    // Forty values don't fit into 24 registers, so some have to be spilled. Otherwise the search
    // for loads inside the loops would prove nothing.
    EXPECT_LT(0u, result.scratch);
    uint32_t loops = 0;
    const std::string text = Listing(family, result.code);
    // Finds loops by their backward branches. If the label of a branch stands further down, or
    // nowhere, the find gives a position beyond end and the branch is skipped. Otherwise the text
    // from label to branch is the loop, and no load may be in it.
    for (size_t end = 0, begin; (end = text.find("branch", end)) != text.npos; ++end) {
      const std::string label = text.substr(text.find("label", end), 10);
      if ((begin = text.find(label + ":")) > end) continue;
      ++loops;
      EXPECT_EQ(text.npos, text.substr(begin, end - begin).find("buffer_load"))
          << kFamilies[family - 1] << text.substr(begin, end - begin);
    }
    EXPECT_EQ(kLoops, loops);
  }
}

// The masks of the ifs around lie in lanes.
TEST(Pressure, NestedIfs) {
  constexpr uint32_t kDepth = 100;
  std::string body = Literal(1000) + "mov r0._y, l0.x\n", ends;
  // Thread t enters the ifs with k < t, which are the outermost min(t, 100). Each adds 1 on the
  // way in and 1000 before its endif, so thread 5 gets 5005 and threads from 100 on get 100100. A
  // mask restored wrongly at some endif changes the thousands.
  for (uint32_t k = 0; k < kDepth; ++k) {
    body += Literal(k) + "ilt r0.__z_, " + UseLiteral(k) + ", r0.x\nif_logicalnz r0.z\niadd r0._y, r0.y, l0.y\n";
    ends += "iadd r0._y, r0.y, " + UseLiteral(1000) + "\nendif\n";
  }
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const char* options : {"-O0", "-O2"}) {
      // With 128 threads some stay outside all ifs, others stop at each depth, and those from 100
      // on reach the innermost.
      const Result result = RunOn(family, body + ends, "", options, 128, 128);
      ASSERT_EQ("", result.problem) << kFamilies[family - 1] << options;
      EXPECT_EQ(0u, result.scratch);
      for (int32_t t = 0; t < 128; ++t)
        EXPECT_EQ(1001 * std::min(t, 100), result.values[t]) << kFamilies[family - 1] << options;
    }
}

// Masks, descriptors and what is loaded from constant buffers, among many single values.
TEST(Pressure, WideScalarsAreAligned) {
  std::string body = "dcl_cb cb2[64]\nmov r0._y, l0.x\n", ends;
  for (uint32_t i = 0; i < 40; ++i) {
    const std::string constant = "cb2[" + Number(i) + "]";
    body += "ilt r0.__z_, " + constant + ".y, r0.x\nif_logicalnz r0.z\niadd r0._y, r0.y, " + constant + "." +
            "xyzw"[i % 4] + "\n";
    ends += "iadd r0._y, r0.y, " + constant + ".w\nendif\n";
  }
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    // The program is only compiled; the test reads the listing and needs no contents for cb2.
    const GpuKernel kernel(family, Program("dcl_literal l9, 4, 0, 0, 0\n" + body + ends), "-O2");
    std::map<uint32_t, uint32_t> seen;  // how many of each size
    const std::string text = Listing(family, kernel.code());
    const std::regex range("[^a-z]s\\[(\\d+):(\\d+)\\]");
    for (std::sregex_iterator at(text.begin(), text.end(), range), end; at != end; ++at) {
      const uint32_t first = std::stoul((*at)[1]), dwords = std::stoul((*at)[2]) - first + 1;
      ++seen[dwords];
      // Pairs must begin at an even register, and ranges whose length is a multiple of four at a
      // multiple of four. Other lengths may begin anywhere, as anything % 1 is 0. So s[6:7] and
      // s[8:15] pass, while s[6:9] fails.
      EXPECT_EQ(0u, first % (dwords == 2 ? 2 : dwords % 4 ? 1 : 4)) << kFamilies[family - 1] << at->str();
    }
    // Makes sure that the alignment was checked on plenty of ranges of both sizes, not on a
    // listing in which the expression matched next to nothing.
    EXPECT_TRUE(seen[2] > 40 && seen[4] > 40) << text;
  }
}

// Lanes leave the outer six loops after one or two rounds. The masks of all of them have no room in registers.
TEST(Pressure, NestedLoops) {
  constexpr uint32_t kCount = 50;
  // r1.x becomes 1 for even ids and 2 for odd ones, the number of rounds in each of the outer six
  // loops. The inner 44 make one round per entry. Every counter is cleared right before its own
  // loop, so an inner loop starts afresh in each round around it.
  std::string body = "iand r1.x, r0.x, l0.y\niadd r1.x, r1.x, l0.y\nmov r0._y, l0.x\n", ends;
  for (uint32_t i = 0; i < kCount; ++i) {
    const std::string counter = "r" + Number(10 + i) + ".x";
    body += "mov " + counter + ", l0.x\nwhileloop\nige r1._y, " + counter + (i < 6 ? ", r1.x" : ", l0.y") +
            "\nbreak_logicalnz r1.y\niadd " + counter + ", " + counter + ", l0.y\niadd r0._y, r0.y, r0.x\n";
    ends += "endloop\n";
  }
  // In the innermost loop all ids but 0 go on to the next round before the addition, so only id 0
  // counts there.
  body += "continue_logicalnz r0.x\niadd r0._y, r0.y, l0.y\n" + ends;
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const char* options : {"-O0", "-O2 -limit-scalar-registers=24"}) {
      const Result result = RunOn(family, body, "", options);
      ASSERT_EQ("", result.problem) << kFamilies[family - 1] << options;
      // Each round of any loop adds the id. An odd id makes 2 + 4 + ... + 64 = 126 rounds in the
      // outer six loops and 44 * 64 = 2816 in the others, 2942 in all; an even one makes 50. Id 0
      // adds nothing but the 1 from the innermost loop.
      EXPECT_EQ((std::vector<int32_t>{1, 2942, 2 * kCount, 3 * 2942}),
                std::vector<int32_t>(result.values.begin(), result.values.begin() + 4))
          << kFamilies[family - 1] << options;
    }
}

TEST(Pressure, CodeOfFunctionsIsThereOnce) {
  std::string small =
      "func 1\nimad r0._y, r0.y, r0.y, l0.y\nif_logicalnz r0.y\niadd r0._y, r0.y, r0.x\nendif\nret\nendfunc\n";
  std::string large = "func 1\n", start = "mov r0._y, r0.x\n", calls = start;
  for (uint32_t i = 0; i < 1000; ++i) large += "imad r0._y, r0.y, r0.y, l0." + std::string(1, "xyzw"[i % 4]) + "\n";
  large += "ret\nendfunc\n";
  for (uint32_t i = 0; i < 10; ++i) calls += "call 1\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    // The instruction that calls differs between the instruction sets, so the one to be counted is
    // chosen by family.
    const char* name = sc::IsaOf(family) == sc::isa::Hestel ? "s_call_b64" : "s_swappc_b64";
    for (const auto& c :
         {std::make_pair("-O2 -fsc-selective-inline", 2u), std::make_pair("-O2 -fno-sc-selective-inline", 0u)}) {
      const Result result = RunOn(family, start + "call 1\ncall 1\n", small, c.first);
      ASSERT_EQ("", result.problem) << kFamilies[family - 1];
      EXPECT_EQ(0u, result.scratch);
      // Each call squares r0.y, adds 1, and adds the id if that isn't 0. Id 1 goes from 1 to 1 + 1
      // + 1 = 3 and then to 9 + 1 + 1 = 11.
      EXPECT_EQ(11, result.values[1]) << kFamilies[family - 1] << c.first;
      EXPECT_EQ(c.second, Count(family, result.code, name)) << kFamilies[family - 1] << c.first;
    }
    if (family % 6 != 1) continue;
    for (uint32_t size : {6, 7}) {                 // so few instructions are no more than their call
      std::string few = "func 1\n";
      for (uint32_t i = 0; i < size; ++i) few += "iadd r0._y, r0.y, r0.x\n";
      const Result result = RunOn(family, start + "call 1\ncall 1\n", few + "ret\nendfunc\n",
                                  "-O2 -fno-sc-selective-inline -fsc-keep-calls");
      ASSERT_EQ("", result.problem) << kFamilies[family - 1];
      EXPECT_EQ(size == 6 ? 0u : 2u, Count(family, result.code, name)) << kFamilies[family - 1];
    }
    const Result once = RunOn(family, start + "call 1\n", large, "-O2 -fsc-selective-inline");
    const Result often = RunOn(family, calls, large, "-O2 -fsc-selective-inline");
    const Result inPlace = RunOn(family, calls, large, "-O2");
    ASSERT_EQ("", once.problem + often.problem) << kFamilies[family - 1];
    // Ten calls of a thousand instructions would make nearly ten times the code if each were
    // expanded. Less than twice the size of one call means that the function's body is there once.
    EXPECT_LT(often.code.size(), 2 * once.code.size()) << kFamilies[family - 1];
    // The problem of inPlace isn't asserted above, but a failure would still show here: its values
    // would be empty, and those of often are not.
    EXPECT_EQ(inPlace.values, often.values) << kFamilies[family - 1];
  }
}

// Without calls, nobody knows beforehand that private memory will be needed.
TEST(Pressure, OneMoreStartAtMost) {
  std::string body, rest = "mov r0._y, l0.x\n";   // in another block, so that all values are there at once
  const std::string store = "if_logicalnz r0.x\nuav_raw_store_id(0) mem0.x, cb1[0].x, r0.x\nendif\n";
  for (uint32_t i = 0; i < 300; ++i) {
    body += Literal(1001 + 2 * i) + "imul " + Target(i) + ", r0.x, " + UseLiteral(1001 + 2 * i) + "\n";
    rest += "imad r0._y, r0.y, l0.z, " + Value(i) + "\n";
  }
  const std::string function = "func 1\nif_logicalnz r0.x\niadd r0.x, r0.x, l0.y\nendif\nret\nendfunc\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    // The first attempt finds out that 300 values don't fit and starts over once with private
    // memory. With calls it is provided for from the start, so the next line expects no restart.
    EXPECT_EQ(1u, RunOn(family, body + store + rest, "", "-O2").restarts);
    EXPECT_EQ(0u, RunOn(family, body + "call 1\ncall 1\n" + rest, function, "-O2 -fsc-keep-calls").restarts);
  }
}

TEST(Pressure, TooFewRegisters) {
  // Results are right down to some limit; from there on, no program comes out.
  std::string body = "mov r0._y, r0.x\n";
  // Each value is made from the sum so far, which already contains the one before, so they can't
  // be made later or in another order. The second loop reads all forty again and thereby keeps
  // them alive together.
  for (uint32_t i = 0; i < 40; ++i)
    body += "imad " + Target(i) + ", r0.x, r0.y, l0.z\niadd r0._y, r0.y, " + Value(i) + "\n";
  for (uint32_t i = 0; i < 40; ++i) body += "iadd r0._y, r0.y, " + Value(i) + "\n";
  body += "uav_raw_store_id(0) mem0, cb1[0].x, r3\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const std::vector<int32_t> expected = RunOn(family, body, "", "-O2").values;
    bool fits = true;
    // Goes downwards, so that fits still tells about the limit one higher. Once a limit is too
    // low, no smaller one may succeed, and from 8 registers on every limit must. After the loop
    // fits belongs to a limit of 1, which has to fail.
    for (uint32_t limit = 32; limit; --limit) {
      const Result result = RunOn(family, body, "", "-O2 -limit-vector-registers=" + Number(limit));
      const bool fitsNow = result.problem.empty();
      EXPECT_TRUE(fits || !fitsNow) << kFamilies[family - 1] << limit;
      if (fitsNow)
        EXPECT_EQ(expected, result.values) << kFamilies[family - 1] << limit;
      else
        EXPECT_NE(std::string::npos, result.problem.find("internal error 3")) << result.problem;
      fits = fitsNow;
      EXPECT_TRUE(fits || limit < 8) << kFamilies[family - 1] << limit;
    }
    EXPECT_FALSE(fits);
  }
}

// Nothing comes to private memory, so nobody must know where it is. While registers were sought, that had been saved in
// one lane, and then in another one.
TEST(Pressure, PrivateMemoryThatNobodyNeeds) {
  const std::string text = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[10]
dcl_raw_uav_id(10)
dcl_literal l0, 16, 0, 0, 0
mov r1, vAbsTidFlat.x
ior r2, cb1[8].x, cb1[5].x
iadd r3.xyz_, cb1[6].x, cb1[7].x
iadd r3.___w, cb1[9].x, cb1[8].x
iadd r4, cb1[4].x, cb1[8].x
call 1
imad r0.x, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_store_id(10) mem0, r0.x, r1
endmain
func 1
  if_logicalz r1.x
    i64sub r1.__zw, r3.xyzw, r4.xxxx
    sad r1._yzw, r2.yxxy, r1.wwww, r3.xxxw
  endif
ret
endfunc
end
)";
  sctest::NamedSwitches direct;
  ASSERT_TRUE(direct.TurnOn("DirectRoute"));
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    GpuKernel kernel(family, text, "-O2 -fsc-keep-calls -limit-vector-registers=16 -limit-scalar-registers=24", direct,
                     nullptr, 8000);
    std::vector<Argument> arguments = {Argument("u32[256]:0")};
    // Sets cb1[i].x to 1 + i, so cb1[4] to cb1[9] hold 5 to 10; cb1[0] belongs to the buffer.
    for (uint32_t i = 1; i < 10; ++i) arguments.push_back(Argument("u32:" + Number(1 + i)));
    kernel.run(arguments, {64, 1, 1}, {64, 1, 1});
    const uint32_t* words = reinterpret_cast<const uint32_t*>(arguments[0].data.get());
    // Only thread 0 enters the if. There r2 is 9 | 6 = 15, r3 is 15, 15, 15, 19 and r4 is 14, so
    // r1.w becomes 1. The sad then gives |15 - 1| + 15 = 29 twice and 14 + 19 = 33. A thread
    // writes 16 bytes, so the fifth word is r1.x of thread 1, its id.
    EXPECT_EQ((std::vector<uint32_t>{0, 29, 29, 33, 1}), std::vector<uint32_t>(words, words + 5))
        << kFamilies[family - 1];
  }
}

// A store of four dwords needs more than four registers. The client is told so, and its next compile has its own limit.
TEST(Pressure, TheNextCompileIsRight) {
  const IlTranslation il(Program("dcl_literal l9, 4, 0, 0, 0\nmov r3, r0.x\nuav_raw_store_id(0) mem0, cb1[0].x, r3\n"));
  sctest::IlCompile settings;
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const uint32_t chipId = sc::kChipFamilies[family].chipId;
    sctest::TableClient client(chipId);
    client.description = settings.description[0];
    // The client gets a pointer into il.words, so il has to outlive every client. The size is in
    // bytes, four to a word.
    client.source.il = il.words.data();
    client.source.ilSize = 4 * il.words.size();
    ASSERT_TRUE(client.Create());
    std::vector<uint32_t> codes[2];
    // The compile with 4 registers stands between two equal ones on the same client, so that
    // anything it left behind would show as a difference in the last.
    for (uint32_t registers : {256, 4, 256}) {
      client.description.numVGPRsAvailable = registers;
      const uint32_t error = client.Compile();
      if (registers == 4) {
        EXPECT_EQ(20u, error);
        EXPECT_STREQ("Not enough gprs to compile the shader", client.table.SCGetErrorString(error));
        continue;
      }
      EXPECT_EQ(0u, error);
      // The index is 0 while codes[0] is empty and 1 afterwards, so the first good compile fills
      // one slot and the last the other. The failed one never gets here.
      codes[!codes[0].empty()] = client.code;
    }
    EXPECT_EQ(codes[0], codes[1]);
    client.Destroy();
  }
}
