// Machine code, run: what the assembler writes does what the instructions say, with all waits and pauses in place.
#include "random_cases.h"
#include "sc/core/switch_list.h"
#include "sc/executor.h"

#include <random>

#include "sc/any_code.h"
#include "sc/compute_shader.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/families.h"
#include "sc/isa_asm/tk4.h"
#include "sc/listing_reader.h"
#include "sc/target/hw_tables.h"

using namespace sc;
using sctest::Executor;

namespace {

// The switches are set before the text is read, so they hold for reading and assembling alike. A
// failed assembly is only reported, and the caller goes on with whatever code the client received.
// The code comes back as a copy, since the shader ends with this function.
std::vector<uint32_t> Assemble(uint32_t family, const std::string& text, std::initializer_list<Switch> switches = {}) {
  sctest::ComputeShader shader(family);
  for (Switch s : switches) shader.compiler.switches.SetSwitch(s);
  shader.Read(text);
  EXPECT_TRUE(shader.Assemble()) << family << text;
  return shader.client.code;
}

// `code` without the word at `at`. Jumps over it become shorter.
std::vector<uint32_t> Without(uint32_t family, const std::vector<uint32_t>& code, int32_t at) {
  // Distances are worked out from `code`, which stays as it was, and written to `result`, so a
  // word that is already patched can't influence a later one.
  std::vector<uint32_t> result = code;
  // Goes from instruction to instruction, not from word to word: the second word of a long
  // instruction may look like a branch and must stay as it is.
  for (int32_t from = 0; from < int32_t(code.size()); from += DecodeHwInst(family, code[from]).words) {
    const char* name = kHwInsts[DecodeHwInst(family, code[from]).inst].name;
    if (!strstr(name, "branch")) continue;
    // The low half of a branch is a signed distance in words, counted from the word behind the
    // branch. A branch at 2 with distance 5 goes to word 8.
    int32_t distance = int16_t(code[from]), to = from + 1 + distance;
    // A branch behind `at` moves back by one, and so does a target behind it. With `at` = 4, the
    // branch from 2 to 8 gets 4 instead of 5, and one from 9 back to 3 gets -6 instead of -7. A
    // jump to `at` itself then reaches what followed the removed word.
    distance += (from > at) - (to > at);
    // The cast to 16 bits keeps the sign bits of a negative distance out of the upper half, where
    // the instruction's own bits are.
    result[from] = (code[from] & 0xFFFF0000) | uint16_t(distance);
  }
  // Just one word goes, so `at` must be the place of an instruction that is one word long.
  result.erase(result.begin() + at);
  return result;
}

// s[8:11]: a buffer at 0x1000.
void GiveBuffer(Executor& run, uint32_t bytes) {
  // The memory is mapped once and every wave gets the same description of it: address, upper
  // address bits with a record size of 0, size in bytes, and a last word of 0. With records of
  // size 0 the third word counts bytes; `ScalarLoads` sets another record size.
  run.memory.Map(0x1000, bytes);
  for (Executor::Wave& w : run.waves) w.scalar[8] = 0x1000, w.scalar[9] = 0, w.scalar[10] = bytes, w.scalar[11] = 0;
}

// Lane i loads i from 0x1000 + 4i and 100i from 256 bytes further on, and the scalar load adds the
// 1000 from 0x1200. So lane 2 stores 1000 + 202 = 1202 at 0x1408. The last move overwrites the
// register that the store takes its data from, so the sums must have left it by then.
TEST(Executor, LoadsAndStores) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    Executor run(family, Assemble(family, R"(
  v[1] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16
  v[2] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16 {immOffset=256}
  s[4] = S_BUFFER_LOAD_DWORD s[8]:16, 512
  v[1] = V_ADD_CO_U32 v[1], v[2]
  v[1] = V_ADD_CO_U32 s[4], v[1]
  BUFFER_STORE_DWORD v[0], 0, v[1], s[8]:16 {immOffset=1024}
  v[1] = V_MOV_B32 0
  S_ENDPGM)"));
    GiveBuffer(run, 2048);
    run.memory.Word(0x1200) = 1000;
    for (uint32_t i = 0; i < 64; ++i) {
      run.waves[0].vector[0][i] = 4 * i;
      run.memory.Word(0x1000 + 4 * i) = i;
      run.memory.Word(0x1100 + 4 * i) = 100 * i;
    }
    // `Run` answers with the text of what went wrong, and with an empty string if the program came
    // to its end without a mistake.
    EXPECT_EQ("", run.Run()) << family;
    for (uint32_t i = 0; i < 64; ++i) ASSERT_EQ(1000 + 101 * i, run.memory.Word(0x1400 + 4 * i)) << family;
  }
}

// On approximate functions too.
TEST(Executor, Counts) {
  const std::string load = "  v[1] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16\n", add = "  v[1] = V_ADD_CO_U32 v[1], 1\n";
  const struct {
    std::string text;
    // `issued` grows by 4 for an ordinary instruction and by 16 for V_MUL_LO_U32: 4 * 4 = 16, 4 *
    // 4 + 16 = 32 and 2 * 4 = 8. `alone` has the waiting in it as well, which is why the
    // multiplication, done while the load is under way, leaves it at 332.
    uint64_t instructions, issued, alone;
  } cases[] = {{load + add, 4, 16, 332},                                // load, wait, add, end
               {load + "  v[2] = V_MUL_LO_U32 v[0], v[0]\n" + add, 5, 32, 332},   // in the time of the load
               {"  BUFFER_STORE_DWORD v[0], 0, v[0], s[8]:16\n", 2, 8, 8}};       // nobody waits for a last store
  for (const auto& c : cases) {
    Executor run(4, Assemble(4, c.text + "  S_ENDPGM"));
    GiveBuffer(run, 256);
    for (uint32_t i = 0; i < 64; ++i) run.waves[0].vector[0][i] = 4 * i;
    EXPECT_EQ("", run.Run());
    const Executor::Counts counts = run.Total();
    EXPECT_EQ(c.instructions, counts.instructions) << c.text;
    EXPECT_EQ(c.issued, counts.issued) << c.text;
    EXPECT_EQ(c.alone, counts.alone) << c.text;
    // One load or store for 64 lanes counts as one access to memory.
    EXPECT_EQ(1u, counts.memory);
  }
}

TEST(Executor, ModifiersClampsAndScales) {
  // `x` and `result` are bit patterns, so the comparison is exact to the last bit. In the third
  // case log2(8) = 3 is scaled by four to 12, which is 0x41400000.
  const struct { uint32_t family; const char* code; uint32_t x, result; } cases[] = {
      {1, "V_RCP_F32 -v[0]", 0x40400000, 0xBEAAAAAB},                        // 3: -1/3
      {7, "V_SQRT_F32 |v[0]| {clamp=1}", 0xC0800000, 0x3F800000},            // -4: 2, and that is too much
      {4, "V_LOG_F32 v[0] {outputModifier=2}", 0x41000000, 0x41400000},      // 8: 3, four times
      {4, "V_RSQ_F16 -v[0]", 0xC400, 0x3800},                                // -4: 1/2
  };
  for (const auto& c : cases) {
    Executor run(c.family, Assemble(c.family, std::string("v[1] = ") + c.code + "\nS_ENDPGM"));
    // Reading a register that nobody has written is an error, as `KnowsWhatWasWritten` shows. Only
    // lane 0 gets a number of its own here, and the other 63 lanes compute with zeros.
    run.GiveZeros();
    run.waves[0].vector[0][0] = c.x;
    run.waves[0].mode = 0;                       // results are only scaled where denormals are flushed
    EXPECT_EQ("", run.Run()) << c.code;
    EXPECT_EQ(c.result, run.waves[0].vector[1][0]) << c.code;
  }
  // The unit knows no more than 256 turns.
  Executor run(1, Assemble(1, "v[1] = V_SIN_F32 v[0]\nS_ENDPGM"));
  run.GiveZeros();
  // This is 300 as a float. V_SIN_F32 takes its angle in turns, so 300 lies outside the range, and
  // a single lane out of range is enough to make the run fail.
  run.waves[0].vector[0][7] = 0x43960000;
  EXPECT_EQ("wave 0, word 0: v_sin_f32: more than 256 turns", run.Run());
}

// Numbers to lane 0 .. 63 of the sum 1 + … + lane, in a loop that lanes leave one by one.
TEST(Executor, LoopsAndMasks) {
  // Lane i stays in the loop while v2 is less than i. Lane 3 adds 1, 2 and 3 and ends with 6 = 3 *
  // 4 / 2, while lane 0 leaves before the first addition. A lane that has left keeps its sum
  // because `exec` masks its writes. When the last one is gone, `exec` is zero, the branch goes to
  // b3, and the mask saved in s[4:5] comes back.
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    Executor run(family, Assemble(family, R"(func main b0 b3
loop r1 b1 b3 latch b2 in main

b0 in main:
  v[1] = V_MOV_B32 0
  v[2] = V_MOV_B32 0
  s[4]:8 = S_MOV_B64 exec
  -> b1
b1 in r1 from b0, b2:
  vcc = V_CMP_U32 v[2], v[0] {condition=5}
  exec = S_AND_B64 exec, vcc
  S_CBRANCH_EXECZ b3
  -> b3, b2
b2 in r1 from b1:
  v[2] = V_ADD_CO_U32 1, v[2]
  v[1] = V_ADD_CO_U32 v[1], v[2]
  S_BRANCH b1
  -> b1
b3 in main from b1:
  exec = S_MOV_B64 s[4]:8
  S_ENDPGM)"));
    for (uint32_t i = 0; i < 64; ++i) run.waves[0].vector[0][i] = i;
    EXPECT_EQ("", run.Run()) << family;
    for (uint32_t i = 0; i < 64; ++i) ASSERT_EQ(i * (i + 1) / 2, run.waves[0].vector[1][i]) << family;
  }
}

// Each wave reads what the other has written: whatever wait or barrier is missing, the executor notices.
TEST(Executor, WavesShareMemory) {
  // `state` names the memory that the fence orders, and it must fit the accesses: one goes with
  // the data share, the other with buffers.
  const struct { std::string store, state, load; } accesses[] = {
      {"DS_WRITE_B32 v[0], v[1]", "%19.0", "DS_READ_B32 v[3]"},
      {"BUFFER_STORE_DWORD v[0], 0, v[1], s[8]:16", "%22.0", "BUFFER_LOAD_DWORD v[3], 0, s[8]:16"},
  };
  // Seven families times two kinds of access: i = 9 is family 3 with the buffer.
  for (uint32_t i = 0; i < 14; ++i) {
    const uint32_t family = i % 7 + 1;
    const auto& [store, state, load] = accesses[i / 7];
    const std::vector<uint32_t> code = Assemble(family, store + "\nFENCE " + state + " {waits=1}\nv[2] = " + load + R"(
  v[2] = V_ADD_CO_U32 1, v[2]
  S_ENDPGM)");
    auto prepare = [](Executor& run) {
      GiveBuffer(run, 512);
      // Lane i of wave w writes 1000w + i to a place of its own and reads the place of lane 63 - i
      // of the other wave. Wave 0, lane 0 reads at 4 * 127 = 508, where wave 1 has put 1063, and
      // ends with 1064 after the addition. The 2 * 64 places fill the 512 bytes exactly.
      for (uint32_t w : {0, 1})
        for (uint32_t i = 0; i < 64; ++i) {
          run.waves[w].vector[0][i] = 4 * (64 * w + i);
          run.waves[w].vector[1][i] = 1000 * w + i;
          run.waves[w].vector[3][i] = 4 * (64 * (1 - w) + 63 - i);
        }
    };
    Executor run(family, code, 2);
    prepare(run);
    EXPECT_EQ("", run.Run()) << family;
    uint32_t removed = 0;
    // Takes out one wait or barrier at a time, with the others still in place, so that each has to
    // prove its own worth.
    for (uint32_t i = 0; i < code.size(); ++i) {
      const hw::Inst inst = DecodeHwInst(family, code[i]).inst;
      if (inst != hw::s_waitcnt && inst != hw::s_barrier) continue;
      std::vector<uint32_t> without = code;
      // A pause of one word takes the place of the wait, so the code keeps its length and the
      // words behind it their numbers.
      without[i] = 0xBF800000;                         // s_nop
      Executor wrong(family, without, 2);
      prepare(wrong);
      EXPECT_NE("", wrong.Run()) << family << " " << i;
      ++removed;
    }
    // Without this, a program in which the assembler had put no waits at all would leave nothing
    // to remove, and the loop above would test nothing.
    EXPECT_LE(2u, removed);
    for (uint32_t w : {0, 1})
      for (uint32_t i = 0; i < 64; ++i) ASSERT_EQ(1000 * (1 - w) + 63 - i + 1, run.waves[w].vector[2][i]) << family;
  }
}

// Atomic operations of several waves may meet, but not with what only one of them has written before.
TEST(Executor, AtomicBehindAStore) {
  // s[0:1] is the mask for the plain store. It is 1 in wave 0 if `stores` is set, so only its lane
  // 0 writes, and 0 otherwise. Then both waves do the atomic operation on the same 64 places. At
  // place 0 that of wave 1 meets the plain store of wave 0 with no barrier between them, which
  // must be an error; atomic operations alone must pass.
  for (bool stores : {false, true}) {
    Executor run(4, Assemble(4, R"(
  exec = S_MOV_B64 s[0]:8
  DS_WRITE_B32 v[0], v[1]
  exec = S_MOV_B64 -1:8
  DS_ATOMIC_U32 v[0], v[1] {atomicKind=3}
  S_ENDPGM)"), 2);
    run.GiveZeros();
    for (Executor::Wave& w : run.waves)
      for (uint32_t i = 0; i < 64; ++i) w.vector[0][i] = 4 * i;
    run.waves[0].scalar[0] = stores;
    EXPECT_EQ(stores, !run.Run().empty());
  }
}

TEST(Executor, RegistersByIndex) {
  // The divergent read takes two registers, beginning at v[8 + index]. Lane 7 has index 7 % 5 = 2
  // and gets 207 from v10 and 307 from v11. The greatest index is 4, so the pair ends at v13,
  // within the eight registers filled below. The uniform read gives each lane its own value of v[8
  // + 3].
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    Executor run(family, Assemble(family, R"(
  v[2]:8, s[20], s[22]:8, s[24]:8, s[26]:8 = INDEXED_READ_DIVERGENT v[0], v[8]:8
  v[4] = LANE_ID
  v[5] = INDEXED_READ_UNIFORM 3, v[8]
  S_ENDPGM)"));
    for (uint32_t i = 0; i < 64; ++i) {
      run.waves[0].vector[0][i] = i % 5;
      for (uint32_t r = 0; r < 8; ++r) run.waves[0].vector[8 + r][i] = 100 * r + i;
    }
    EXPECT_EQ("", run.Run()) << family;
    for (uint32_t i = 0; i < 64; ++i) {
      ASSERT_EQ(100 * (i % 5) + i, run.waves[0].vector[2][i]) << family;
      ASSERT_EQ(100 * (i % 5 + 1) + i, run.waves[0].vector[3][i]) << family;
      ASSERT_EQ(i, run.waves[0].vector[4][i]) << family;
      ASSERT_EQ(300 + i, run.waves[0].vector[5][i]) << family;
    }
  }
}

// A program with a loop and a branch in it, of loads, stores and arithmetic on few registers. Two waves run it, and now
// and then take what the other one has written. s[8:11] is a buffer of 1024 bytes of the wave's own, v0 the lane's place
// in it, v[12:13] that place's address. s[20:23] is a buffer of both; v14 is the lane's place there and in data shares,
// v18 that of a lane of the other wave.
std::string RandomProgram(uint32_t family, std::mt19937& random) {
  // A random register among `count` of them from `first` on. The callers keep to v1 to v8 and s4
  // to s7, so random instructions can't destroy addresses, buffer descriptions or the loop's
  // counter. Groups of four start at v1 to v5 and so end at v8 at the latest.
  auto pick = [&random](const char* file, uint32_t first, uint32_t count) {
    return std::string(file) + "[" + std::to_string(first + random() % count) + "]";
  };
  auto v = [&] { return pick("v", 1, 8); };
  auto s = [&] { return pick("s", 4, 4); };
  // The first fence orders the store behind what the other wave did to these places before, the
  // second orders the load behind the other wave's store. Both waves take the same path through
  // the program, so their fences meet.
  auto exchange = [&]() -> std::string {
    const std::string fence = "FENCE %19.0, %22.0 {waits=1}\n";
    // The offset of 1024 keeps exchanged data apart from the places 0 to 508, which the single
    // data share instructions below use without a fence.
    if (random() % 2) return fence + "DS_WRITE_B32 v[14], " + v() + " {offset0=1024}\n" + fence + v() + " = DS_READ_B32 v[18] {offset0=1024}\n";
    return fence + "BUFFER_STORE_DWORD v[14], 0, " + v() + ", s[20]:16\n" + fence + v() + " = BUFFER_LOAD_DWORD v[18], 0, s[20]:16\n";
  };
  auto some = [&]() -> std::string {
    std::string text;
    // Zero to six instructions. The cases are sorted by what a family has: the first 15 are for
    // all, the two FLAT ones need a non-zero `IsaOf`, and the last three numbers need the late
    // formats. A new case must go into the right group, and the limits must move with it.
    for (uint32_t n = random() % 7; n; --n) switch (random() % (HasLateFormats(family) ? 20 : IsaOf(family) ? 17 : 15)) {
      case 0: text += v() + " = BUFFER_LOAD_DWORD v[0], 0, s[8]:16\n"; break;
      // v15 is zero and no case writes it, so s[17] stays zero too. The load that takes s[17] as
      // its offset therefore stays inside the buffer, and yet it depends on a scalar register that
      // a vector instruction has just written.
      case 1: text += "s[17] = V_READFIRSTLANE_B32 v[15]\n"; break;
      case 2: text += v() + " = BUFFER_LOAD_DWORD v[0], s[17], s[8]:16\n"; break;
      case 3: text += v() + " = V_ADD_F32 " + v() + ", " + v() + "\n"; break;
      // Scalar loads read at 768 and scalar stores write at 896. Vector stores end before both,
      // the furthest at 256 + 252 + 16 = 524, because the scalar cache doesn't see stores that are
      // still under way.
      case 4: text += s() + " = S_BUFFER_LOAD_DWORD s[8]:16, 768\n"; break;
      case 5: text += v() + " = V_ADD_CO_U32 " + s() + ", " + v() + "\n"; break;
      case 6: text += "BUFFER_STORE_DWORD v[0], 0, " + v() + ", s[8]:16 {immOffset=256}\n"; break;
      case 7: text += "BUFFER_STORE_DWORDX4 v[0], 0, " + pick("v", 1, 5) + "[0:16], s[8]:16 {immOffset=256}\n"; break;
      case 8: text += "DS_WRITE_B32 v[14], " + v() + "\n"; break;
      case 9: text += v() + " = DS_READ_B32 v[14]\n"; break;
      case 10: text += "vcc = V_CMP_U32 " + v() + ", " + v() + " {condition=5}\n"; break;
      case 11: text += v() + " = V_CNDMASK_B32 " + v() + ", " + v() + ", vcc\n"; break;
      case 12: text += s() + " = S_ADD_U32 " + s() + ", " + s() + "\n"; break;
      case 13: text += "DS_WRITE_B32 v[14], " + v() + " {gds=1}\n"; break;
      case 14: text += exchange(); break;
      case 15: text += v() + " = FLAT_LOAD_DWORD v[12]:8\n"; break;
      case 16: text += "FLAT_STORE_DWORDX4 v[12]:8, _, " + pick("v", 1, 5) + "[0:16]\n"; break;
      case 17: text += "S_BUFFER_STORE_DWORD s[8]:16, 896, 0, " + s() + "\n"; break;
      default: text += v() + " = V_DPP_OP1_B32 " + v() + ", 15, 15, 1, 0 {aluOpcode=821 controlKind=2 direction=1}\n";
    }
    return text;
  };
  // The elements of a braced list are evaluated from left to right, so the parts are drawn from
  // `random` in the order in which they stand in the program.
  const std::string parts[] = {some(), some(), some(), some(), some(), some()};
  // s[16] counts the rounds: b1 compares it with 3 to leave the loop, b2 compares it with 1 to
  // skip b3, and b4 adds 1. The random parts don't write it, so the loop is sure to end. Both
  // branches depend on this counter alone, which is the same in both waves, and `exec` is left as
  // it is.
  return "func main b0 b5\nloop r1 b1 b5 latch b4 in main\nif r2 b2 b4 in r1\nb0 in main:\ns[16] = S_MOV_B32 0\n" +
         parts[0] + "-> b1\nb1 in r1 from b0, b4:\n" + parts[1] +
         "S_CMP_U32 s[16], 3 {condition=4}\nS_CBRANCH_SCC1 b5\n-> b5, b2\nb2 in r2 from b1:\n" + parts[2] +
         "S_CMP_U32 s[16], 1 {condition=1}\nS_CBRANCH_SCC1 b4\n-> b4, b3\nb3 in r2 from b2:\n" + parts[3] +
         "-> b4\nb4 in r1 from b2, b3:\ns[16] = S_ADD_U32 s[16], 1\n" + parts[4] + "S_BRANCH b1\n-> b1\n"
         "b5 in main from b1:\n" + parts[5] + "S_ENDPGM\n";
}

// Sets up both waves for a program of `RandomProgram` and runs it. Runs of the same code start
// from the same state, which is what makes their results comparable afterwards.
std::string RunProgram(Executor& run) {
  // This also gives the zeros that the lines below rely on: the upper halves of the addresses, the
  // last words of the buffer descriptions, and v15.
  run.GiveZeros();
  run.memory.Map(0x1000, 1024);
  run.memory.Map(0x2000, 1024);
  run.memory.Map(0x3000, 512);
  for (uint32_t i = 0; i < 2; ++i) {
    Executor::Wave& w = run.waves[i];
    // Each wave has a buffer of its own, at 0x1000 or 0x2000, while the one at 0x3000 belongs to
    // both and holds 2 * 64 dwords.
    w.scalar[8] = 0x1000 * (i + 1), w.scalar[10] = 1024;
    w.scalar[20] = 0x3000, w.scalar[22] = 512;
    for (uint32_t lane = 0; lane < 64; ++lane) {
      w.vector[0][lane] = 4 * lane;
      w.vector[12][lane] = 0x1000 * (i + 1) + 4 * lane;
      w.vector[14][lane] = 4 * (64 * i + lane);
      w.vector[18][lane] = 4 * (64 * (1 - i) + 63 - lane);
      // Each register, wave and lane starts with a different number, so a value from the wrong
      // place shows. v2 of wave 1, lane 5 holds 2000 + 64 + 5 = 2069.
      for (uint32_t r = 1; r < 9; ++r) w.vector[r][lane] = 1000 * r + 64 * i + lane;
    }
  }
  // The limit makes an error of a program that doesn't end, which a wrongly patched jump could
  // cause.
  return run.Run(20000);
}

// No wait, pause or barrier may be missing anywhere. When one is taken away, the executor notices, or the program does the
// same without it, whichever wave comes first. These are what it may do without:
//     pauses     that align a loop or a row of long instructions; between a store of several dwords and a load that writes
//                their registers later anyway; at a jump, for readers that this run doesn't come to
//     waits      for accesses on another way to the place; between two loads of one register that end in order; in front
//                of a select that takes its other source; in front of a barrier when nothing shared is under way
//     barriers   in front of a store to memory that the other wave hasn't read since the barrier before
TEST(Executor, RandomPrograms) {
  const RandomCases cases(150);
  uint32_t caughtPauses = 0, caughtBarriers = 0, passedBarriers = 0;
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    uint32_t caught[3] = {}, passed[3] = {};           // pauses, waits, barriers
    for (uint32_t i : cases) {
      // The families are numbered from 1 to 7, so each pair of case and family has a seed of its
      // own, and a failure can be repeated from these two numbers.
      std::mt19937 random(7 * i + family);
      const std::string text = RandomProgram(family, random);
      const std::vector<uint32_t> code = Assemble(family, text);
      // The complete program must run without an error. Its final memory and registers are the
      // measure for the runs with something taken away.
      Executor whole(family, code, 2);
      ASSERT_EQ("", RunProgram(whole)) << family << "\n" << text;
      const auto instAt = [&](uint32_t at) { return DecodeHwInst(family, code[at]); };
      // Taking things away costs up to two runs for each pause, wait and barrier, so just 20 of
      // 150 cases do it. The walk goes by whole instructions and stops at the end of the program.
      for (uint32_t at = 0; i % 150 < 20 && instAt(at).inst != hw::s_endpgm; at += instAt(at).words) {
        const hw::Inst inst = instAt(at).inst;
        if (inst != hw::s_nop && inst != hw::s_waitcnt && inst != hw::s_barrier) continue;
        bool notices = false;
        // A missing barrier may do no harm if the writer happens to run before the reader, so both
        // orders of the waves are tried. One of them noticing is enough.
        for (bool lastFirst : {false, true}) {
          Executor run(family, Without(family, code, at), 2);
          run.lastWaveFirst = lastFirst;
          notices = !RunProgram(run).empty();
          if (notices) break;
          // Nobody has noticed, so it must not have mattered: memory and the vector registers of
          // both waves have to end up as they did in the complete program. Scalar registers aren't
          // compared.
          ASSERT_EQ("", run.memory.DifferenceTo(whole.memory)) << family << " " << at << "\n" << text;
          for (uint32_t w : {0, 1})
            ASSERT_EQ(0, memcmp(run.waves[w].vector, whole.waves[w].vector, sizeof run.waves[w].vector))
                << family << " " << at << "\n" << text;
        }
        // What was removed is one word long, so the next instruction stands at `at` + 1. A barrier
        // in front of an instruction with a result must be noticed when it is gone, since a load
        // there may take what the other wave wrote.
        const bool load = kHwInsts[instAt(at + 1).inst].result;
        ++(notices ? caught : passed)[inst == hw::s_nop ? 0 : inst == hw::s_waitcnt ? 1 : 2];
        const bool jump = strstr(kHwInsts[instAt(at + 1).inst].name, "branch");
        // A pause may go unnoticed only in front of a branch or if it is the shortest there is,
        // 0xBF800000.
        EXPECT_TRUE(notices || jump || inst != hw::s_nop || code[at] == 0xBF800000) << "a long pause, " << at << text;
        EXPECT_TRUE(notices || inst != hw::s_barrier || !load) << "a load, " << at << text;
      }
    }
    // Shares say something only over many cases. With few of them, the exact checks above are all
    // that counts.
    if (!cases.areMany()) continue;
    // More than three of four missing waits must be noticed: with 10 that passed, at least 31 must
    // have been caught.
    EXPECT_LT(3 * passed[1], caught[1]) << family;
    // Pauses and barriers are too rare in one family for a limit of their own and are added up
    // over the families.
    caughtPauses += caught[0], caughtBarriers += caught[2], passedBarriers += passed[2];
  }
  if (!cases.areMany()) return;
  EXPECT_GT(caughtPauses, 10);               // few are needed, on some families by chance none
  EXPECT_LT(2 * passedBarriers, caughtBarriers);
}

// Ways out of registers and back: at the end, v3 and v4 hold what v1 and v2 do. v0 is the lane's place, v[6:7] its address.
TEST(Executor, MemoryForms) {
  // Each row must bring v1 to v3 and v2 to v4, and what has no way through memory is simply moved.
  // In the atomic rows, the first operation leaves v1 in memory, and kind 8 returns it and leaves
  // v2. The row with floats starts from -1.5 and must find 1.5 in memory: only then is 1.5 - v4
  // zero, and the OR with v2 gives v2. The swizzle is done twice, which brings each lane its own
  // value back.
  const struct {
    uint32_t firstFamily;
    const char* text;
  } cases[] = {
      {1, "DS_WRITE2_B32 v[0], v[1], v[2] {offset1=1}\nv[3]:8 = DS_READ2_B32 v[0] {offset1=1}"},
      {1, "DS_WRITE_B64 v[0], v[1]:8 {offset0=512}\nv[3]:8 = DS_READ_B64 v[0] {offset0=512}"},
      {1, "DS_ATOMIC_U32 v[0], v[1] {atomicKind=3}\nv[3] = DS_ATOMIC_U32 v[0], v[2] {atomicKind=8}\nv[4] = DS_READ_B32 v[0]"},
      {1, "v[4] = V_MOV_B32 0xBFC00000\nDS_WRITE_B32 v[0], v[4]\nv[4] = V_MOV_B32 0x3FC00000\nDS_ATOMIC_F32 v[0], v[4] {atomicKind=1}\n"
          "v[4] = DS_READ_B32 v[0]\nv[4] = V_SUB_F32 0x3FC00000, v[4]\nv[4] = V_OR_B32 v[4], v[2]\nv[3] = V_MOV_B32 v[1]"},
      {1, "DS_WRITE_B32 v[0], v[1]\nv[3] = V_MOV_B32 0xFFFFFFFF\nv[3] = DS_MSKOR_RTN_B32 v[0], v[3], v[2]\nv[4] = DS_READ_B32 v[0]"},
      {1, "v[3] = V_MOV_B32 v[1]\nv[4] = DS_SWIZZLE_B32 v[2] {offset0=0x801B}\nv[4] = DS_SWIZZLE_B32 v[4] {offset0=0x801B}"},
      {1, "BUFFER_STORE_DWORDX2 v[0], 0, v[1]:8, s[8]:16\nv[3]:8 = BUFFER_LOAD_DWORDX2 v[0], 0, s[8]:16"},
      {1, "TBUFFER_STORE_FORMAT_XY v[0], 0, v[1]:8, s[8]:16\nv[3] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16\n"
          "v[4] = TBUFFER_LOAD_FORMAT_X v[0], 0, s[8]:16 {immOffset=4}"},
      {1, "BUFFER_ATOMIC_U32 v[0], 0, v[1], s[8]:16 {atomicKind=10}\nv[3] = V_MOV_B32 v[2]\n"
          "v[3] = BUFFER_ATOMIC_U32 v[0], 0, v[3], s[8]:16 {atomicKind=8}\nv[4] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16"},
      {1, "BUFFER_STORE_SHORT v[0], 0, v[1], s[8]:16\nv[3] = BUFFER_LOAD_SSHORT v[0], 0, s[8]:16\nv[4] = V_MOV_B32 v[2]"},
      {2, "FLAT_STORE_DWORDX2 v[6]:8, _, v[1]:8\nv[3]:8 = FLAT_LOAD_DWORDX2 v[6]:8"},
      {7, "GLOBAL_STORE_DWORD v[6]:8, _, v[1] {immOffset=-8}\nGLOBAL_STORE_DWORD s[12]:8, v[0], v[2] {immOffset=4}\n"
          "v[3] = GLOBAL_LOAD_DWORD s[12]:8, v[0] {immOffset=-8}\nv[4] = GLOBAL_LOAD_DWORD v[6]:8 {immOffset=4}"},
      {7, "SCRATCH_STORE_DWORDX2 _, s[14], v[1]:8 {immOffset=16}\nv[3]:8 = SCRATCH_LOAD_DWORDX2 _, s[14] {immOffset=16}"},
      {7, "v[3] = V_PK_ADD_U16 v[1][0:2], v[1][2:2], v[2][0:2], v[2][2:2]\n"
          "v[3] = V_PK_SUB_U16 v[3][0:2], v[3][2:2], v[2][0:2], v[2][2:2]\nv[4] = V_MOV_B32 v[2]"},
  };
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const auto& c : cases) {
      // Forms that came with a later family are passed over on earlier ones.
      if (family < c.firstFamily) continue;
      Executor run(family, Assemble(family, c.text + std::string("\nS_ENDPGM")));
      run.GiveZeros();
      GiveBuffer(run, 1024);
      run.memory.Map(0x10000, 65536);
      Executor::Wave& w = run.waves[0];
      // s[12:13] is the buffer's address for the GLOBAL forms. The SCRATCH forms find their
      // memory, mapped at 0x10000, through s102 and take s14 as their offset: 32 + 16 = 48 in the
      // row above.
      w.scalar[12] = 0x1000, w.scalar[102] = 0x10000, w.scalar[14] = 32;
      for (uint32_t i = 0; i < 64; ++i) {
        // The places start at 8 so that an offset of -8 still lies in the buffer for lane 0. They
        // are 8 bytes apart, which leaves room for two dwords in each lane.
        w.vector[0][i] = 8 + 8 * i;
        w.vector[6][i] = 0x1000 + 8 + 8 * i;
        // From -200 to 6100, so the numbers fit into 16 signed bits. The row with
        // BUFFER_STORE_SHORT needs this, for its load extends the sign. Lanes 0 and 1 are negative
        // and show that it does.
        w.vector[1][i] = 100 * i - 200;
        w.vector[2][i] = 0x10001 * i;
      }
      EXPECT_EQ("", run.Run()) << family << " " << c.text;
      for (uint32_t i = 0; i < 64; ++i) {
        ASSERT_EQ(w.vector[1][i], w.vector[3][i]) << family << " " << c.text;
        ASSERT_EQ(w.vector[2][i], w.vector[4][i]) << family << " " << c.text;
      }
    }
}

// Two halves at once, and sources of either size. v1 = 2, 3 (low, high); v2 = 5, 7; v3 = 1.5 in 32 bits.
TEST(Executor, Halves) {
  // Packed operands come in pairs, the source for the low half first. The low result stands in the
  // lower 16 bits: 2 + 7 = 9 is 0x4880 and 3 + 5 = 8 is 0x4800. The shift works on bits, not
  // floats: 0x4000 and 0x4200 become 0x8000 and 0x8400. The last row puts v1's high half below
  // v2's low half.
  const struct {
    const char* text;
    uint32_t result;
  } cases[] = {
      {"V_PK_ADD_F16 v[1][0:2], v[1][2:2], v[2][2:2], v[2][0:2]", 0x48004880},                          // 2 + 7, 3 + 5
      {"V_PK_FMA_F16 v[1][0:2], v[1][2:2], v[2][0:2], v[2][2:2], v[1][2:2], -v[1][0:2]", 0x4CC04A80},   // 10 + 3, 21 - 2
      {"V_MAD_MIX_F32 v[1][2:2], v[3], -v[2][0:2]", 0xBF000000},                                        // 4.5 - 5
      {"V_PK_LSHLREV_B16 1:2, 1:2, v[1][0:2], v[1][2:2]", 0x84008000},
      {"V_PACK_B32_F16 v[1][2:2], v[2][0:2]", 0x45004200},
  };
  for (const auto& c : cases) {
    Executor run(7, Assemble(7, "v[4] = " + std::string(c.text) + "\nS_ENDPGM"));
    run.GiveZeros();
    run.waves[0].vector[1][0] = 0x42004000, run.waves[0].vector[2][0] = 0x47004500,
    run.waves[0].vector[3][0] = 0x3FC00000;
    EXPECT_EQ("", run.Run()) << c.text;
    EXPECT_EQ(c.result, run.waves[0].vector[4][0]) << c.text << std::hex << " " << run.waves[0].vector[4][0];
  }
}

// A buffer access whose scalar offset lies behind the end does nothing on chips that don't see it themselves.
TEST(Executor, ChecksRanges) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t offset : {256, 4096}) {
      sctest::ComputeShader shader(family);
      shader.compiler.switches.SetSwitch(Switch::RangeCheckVectorMemory);
      shader.Read("v[1] = BUFFER_LOAD_DWORD v[0], s[3], s[8]:16 {rangeCheck=1}\n"
                  "BUFFER_STORE_DWORD v[0], s[3], v[2], s[8]:16 {rangeCheck=1}\nS_ENDPGM");
      ASSERT_TRUE(shader.Assemble());
      Executor run(family, shader.client.code);
      run.GiveZeros();
      GiveBuffer(run, 1024);
      run.memory.Word(0x1100) = 7;
      Executor::Wave& w = run.waves[0];
      // s126 and s127 are `exec`, so only lane 0 takes part. v1 starts as 5 to tell a load that
      // returns 0 from one that does nothing. Within the buffer, v1 becomes 7 and memory 9; behind
      // its end, v1 must be 0 and the 7 in memory must stay.
      w.scalar[3] = offset, w.scalar[126] = 1, w.scalar[127] = 0, w.vector[1][0] = 5, w.vector[2][0] = 9;
      EXPECT_EQ("", run.Run()) << family;
      EXPECT_EQ(offset == 256 ? 7u : 0u, w.vector[1][0]) << family;
      EXPECT_EQ(offset == 256 ? 9u : 7u, run.memory.Word(0x1100)) << family;
    }
}

// The client's part: registers and user data as the shader's record says.
TEST(Executor, Clients) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t vectorRegisters : {2, 3}) {
      sctest::ComputeShader shader(family);
      shader.Read("s[2]:8 = INPUT_VALUE {markerKind=12 markerValue=3}\ns[4] = S_LOAD_DWORD s[2]:8, 16\n"
                  "v[2] = V_MOV_B32 s[4]\nBUFFER_STORE_DWORD v[0], 0, v[2], s[8]:16\nS_ENDPGM");
      shader.compiler.shaderInfo->numVgprs = vectorRegisters;
      ASSERT_TRUE(shader.Assemble());
      Executor run(family, shader.client.code);
      run.GiveZeros();
      GiveBuffer(run, 256);
      run.memory.Word(0x1010) = 7;
      // The program asks for user data, so preparing without them must fail and say which are
      // missing. The second call hands over the address 0x1000 as two words, and the same executor
      // goes on with it.
      EXPECT_EQ("no user data of class 17, id 3", run.Prepare(shader.compiler.shaderInfo));
      EXPECT_EQ("", run.Prepare(shader.compiler.shaderInfo, {{17, 3, {0x1000, 0}}}));
      // A copy from before the run. The 7 at 0x1010 is loaded through the address in the user data
      // and stored at 0x1000, the only place that may differ. With two registers the run stops
      // before the store, and nothing differs.
      const sctest::GpuMemory before = run.memory;
      const std::string error = run.Run();
      EXPECT_EQ(vectorRegisters == 3, error.empty()) << error;
      EXPECT_EQ(vectorRegisters == 3 ? "0x1000: 0x7, not 0x0" : "", run.memory.DifferenceTo(before));
    }
}

// Each lane has its own place behind the same address.
TEST(Executor, PrivateMemory) {
  // A dword of private memory lies side by side for 64 lanes, so dword d of lane i is at 0x1400 +
  // 256d + 4i, where 0x1400 is the base 0x1000 plus 1024 from s4. The first store fills dwords 2
  // and 3. The byte store at offset 9 hits the second byte of dword 2, so lane 3 reads 0x303
  // there. Dword 3 begins at 3 * 256 = 12 * 64.
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    Executor run(family, Assemble(family, R"(
  BUFFER_STORE_DWORDX2 0, s[4], v[1]:8, s[8]:16 {offen=0 immOffset=8}
  BUFFER_STORE_BYTE v[3], s[4], v[0], s[8]:16
  v[4]:8 = BUFFER_LOAD_DWORDX2 0, s[4], s[8]:16 {offen=0 immOffset=8}
  S_ENDPGM)"));
    GiveBuffer(run, 8192);
    run.privateMemory = 0x1000;
    run.waves[0].scalar[4] = 1024;
    for (uint32_t i = 0; i < 64; ++i) {
      run.waves[0].vector[0][i] = run.waves[0].vector[1][i] = i;
      run.waves[0].vector[2][i] = 1000 * i;
      run.waves[0].vector[3][i] = 9;
    }
    EXPECT_EQ("", run.Run()) << family;
    for (uint32_t i = 0; i < 64; ++i) {
      ASSERT_EQ(0x101 * i, run.waves[0].vector[4][i]) << family;
      ASSERT_EQ(1000 * i, run.waves[0].vector[5][i]) << family;
      ASSERT_EQ(1000 * i, run.memory.Word(0x1400 + 12 * 64 + 4 * i)) << family;
    }
  }
}

// M0 as an index or a limit, VCC as a branch's condition, a register that loads of two kinds write: with the pause or the
// wait that the assembler writes all is well, without it the executor notices.
TEST(Executor, WhatComesTooSoon) {
  // The branch skips b1, and both ways meet again in b2. Texts without this part get their edge to
  // b2 from the loop below.
  const std::string vccBranch = "\nS_CBRANCH_VCCZ b2, vcc\n-> b2, b1\nb1 in main:\nv[2] = V_MOV_B32 1\n-> b2\nb2 in main:\n";
  // `removed` is the instruction whose loss must lead to `error`. In one row that is the
  // comparison itself: with it gone, the branch reads a VCC that was never written, so the error
  // shows that the branch depends on it.
  const struct { std::string text; hw::Inst removed; const char* error; } cases[] = {
      {"m0 = S_MOV_B32 2\ns[4] = S_MOVRELS_B32 s[2], m0\n", hw::s_nop, "s_movrels_b32: M0 is read too soon"},
      {"m0 = V_READFIRSTLANE_B32 v[1]\ns[4] = S_MOVRELS_B32 s[2], m0\n", hw::s_nop, "s_movrels_b32: M0 is read too soon"},
      {"m0 = S_MOV_B32 256\nDS_WRITE_B32 v[0], v[1], m0 {gds=1}\n", hw::s_nop, "ds_write_b32: M0 is read too soon"},
      {"vcc = S_BUFFER_LOAD_DWORD s[8]:16, 0" + vccBranch, hw::s_waitcnt,
       "s_cbranch_vccz: s106 is read before its load has ended"},
      {"vcc = V_CMP_U32 v[0], v[1] {condition=5}" + vccBranch, hw::v_cmp_lt_u32,
       "s_cbranch_vccz: s106 is read and was never written"},
      {"v[6] = V_MOV_B32 0x1000\nv[7] = V_MOV_B32 0\nv[2] = FLAT_LOAD_DWORD v[6]:8\nv[2] = DS_SWIZZLE_B32 v[0] {offset0=0x801B}\n",
       hw::s_waitcnt, "ds_swizzle_b32: v2 is written before its load has ended"},
  };
  for (const auto& c : cases) {
    const std::vector<uint32_t> code = Assemble(4, "func main b0 b2\nb0 in main:\n" + c.text +
                                                       (c.text.find("b2") == std::string::npos ? "-> b2\nb2 in main:\n" : "") +
                                                       "S_ENDPGM\n");
    uint32_t removed = 0;
    // -1 stands for the complete program, which must run without an error. After that, each
    // instruction of the kind `removed` is taken out in turn.
    for (int32_t at = -1; at < int32_t(code.size()); ++at) {
      if (at >= 0 && DecodeHwInst(4, code[at]).inst != c.removed) continue;
      Executor run(4, at < 0 ? code : Without(4, code, at));
      GiveBuffer(run, 256);
      for (uint32_t lane = 0; lane < 64; ++lane) run.waves[0].vector[0][lane] = 4 * lane, run.waves[0].vector[1][lane] = 2;
      // Registers get values one by one here instead of through `GiveZeros`, which would hide that
      // VCC was never written. S_MOVRELS_B32 reads s[2 + M0], and with M0 = 2 that is s4.
      for (uint32_t r = 2; r < 5; ++r) run.waves[0].scalar[r] = 0;
      const std::string error = run.Run();
      EXPECT_TRUE(at < 0 ? error.empty() : error.find(c.error) != std::string::npos) << c.text << error;
      removed += at >= 0;
    }
    // If the assembler had written none of these instructions, the loop would have tested only the
    // complete program.
    EXPECT_LT(0u, removed) << c.text;
  }
}

// On some chips, a scalar load that comes back spoils what a branch knows of VCC. Where the client says so, loads are
// waited for before VCC is written, or it is written again behind them.
TEST(Executor, ScalarLoadsSpoilBranchesOnVcc) {
  const std::string load = "s[4] = S_BUFFER_LOAD_DWORD s[8]:16, 0\n", use = "s[5] = S_ADD_U32 s[4], 1\n",
                    compare = "vcc = V_CMP_U32 v[0], v[0] {condition=1}\n";
  // In all four orders the load can come back between the comparison and the branch, whether it
  // starts before or after the comparison and whether or not its result is used.
  for (const std::string& text : {load + compare, load + compare + use, compare + load, compare + load + use})
    for (bool works : {false, true}) {
      const std::string program = "func main b0 b2\nb0 in main:\n" + text +
                                  "S_CBRANCH_VCCZ b2, vcc\n-> b2, b1\nb1 in main:\nv[0] = V_MOV_B32 1\n-> b2\nb2 in main:\nS_ENDPGM\n";
      Executor run(4, works ? Assemble(4, program, {Switch::VcczWorkaround}) : Assemble(4, program));
      // Makes the executor behave like the chips that have this flaw. The program must then fail
      // without the switch and pass with it.
      run.HaveFlaws();
      GiveBuffer(run, 256);
      for (uint32_t& lane : run.waves[0].vector[0]) lane = 0;
      EXPECT_EQ(works, run.Run().empty()) << text;
    }
}

// What a chip would do silently wrong.
TEST(Executor, FindsMistakes) {
  // Raw words, since the assembler would put the missing waits in by itself. The load takes two
  // words, `load` and `operands`, so an instruction right behind it is word 2.
  const uint32_t load = 0xE0501000, operands = 0x80020100, use = 0x06040301, end = 0xBF810000;
  const struct {
    std::vector<uint32_t> code;
    const char* error;
  } cases[] = {
      {{load, operands, 0xBF8C0F70, use, end}, ""},
      {{load, operands, use, end}, "wave 0, word 2: v_add_f32: v1 is read before its load has ended"},
      {{load, operands, 0x7E020280, end}, "wave 0, word 2: v_mov_b32: v1 is written before its load has ended"},
      {{load, operands, load, 0x80020300, 0xBF8C0F71, use, end}, ""},
      {{0x7E0A0300, 0x7E0C02FA, 0xFF080105, end}, "wave 0, word 1: v_mov_b32: another lane is read too soon behind the write"},
      {{0x7E0A0300, 0xBF800001, 0x7E0C02FA, 0xFF080105, end}, ""},
      {{0xBF820000}, "wave 0, word 1: : behind the end of the program"},
      {{0xBF82FFFF}, "wave 0, word 0: s_branch: it doesn't end"},
  };
  for (const auto& c : cases) {
    Executor run(4, c.code);
    run.GiveZeros();
    GiveBuffer(run, 256);
    // The limit is what ends the last program: its branch has distance -1 and goes back to itself.
    // The one before it has distance 0 and steps to word 1, where there is no code.
    EXPECT_EQ(c.error, run.Run(1000));
  }
}

// Local memory ends where the group's own does; a program that declares none has none.
TEST(Executor, LocalMemoryEnds) {
  // `last` is the last offset at which the access still fits: 256 - 4 = 252 for a dword, 256 - 8 =
  // 248 for two. Four bytes further, the first is outside as a whole and the second with its upper
  // half. With 0 bytes, even offset 0 must fail.
  const struct { const char* access; uint32_t bytes, last; } cases[] = {
      {"DS_WRITE_B32 v[0], v[0]", 256, 252},
      {"DS_WRITE_B64 v[0], v[0][0:8]", 256, 248},
      {"v[2] = DS_READ_B32 v[0]", 256, 252},
      {"v[2] = DS_ATOMIC_U32 v[0], v[0] {atomicKind=3}", 256, 252},
      {"DS_WRITE_B32 v[0], v[0]", 0, 0},
  };
  for (uint32_t family : {1, 7})                       // with a limit in M0, and without
    for (const auto& c : cases)
      for (uint32_t beyond : {0, 4}) {
        sctest::ComputeShader shader(family);
        shader.Read(c.access + std::string("\nS_ENDPGM"));
        ASSERT_TRUE(shader.Assemble()) << c.access;
        // The size belongs to the shader's record, not to the code, and has to be there before
        // `Prepare` hands the record to the executor.
        shader.compiler.shaderInfo->ldsByteSize = c.bytes;
        Executor run(family, shader.client.code);
        run.GiveZeros();
        EXPECT_EQ("", run.Prepare(shader.compiler.shaderInfo));
        for (uint32_t& lane : run.waves[0].vector[0]) lane = c.last + beyond;
        const std::string error = run.Run();
        const bool fits = c.bytes && !beyond;
        EXPECT_TRUE(fits ? error.empty() : error.find("beyond the data share") != std::string::npos)
            << family << c.access << error;
      }
}

TEST(Executor, KnowsWhatWasWritten) {
  // Copies hand on the mark of an unwritten value without complaint, and arithmetic reports it. So
  // V_MOV_B32, V_CNDMASK_B32 and the lane instructions pass, and the error names the register that
  // the arithmetic read, not the one where the gap began. Marks are kept by lane: after
  // V_WRITELANE_B32 to lane 3, lane 4 still counts as unwritten.
  const struct { const char *text, *error; } cases[] = {
      {"v[1] = V_ADD_F32 v[0], v[2]", "wave 0, word 0: v_add_f32: v2 is read and was never written"},
      {"s[1] = S_ADD_I32 s[0], 1", "wave 0, word 0: s_add_i32: s0 is read and was never written"},
      {"v[1] = DS_READ_B32 v[0]", "wave 0, word 0: ds_read_b32: local memory that nobody has written"},
      {"DS_WRITE_B32 v[0], v[0]\nv[1] = DS_READ_B32 v[0]\nv[1] = V_ADD_F32 v[0], v[1]", ""},
      // In half of the lanes.
      {"exec = S_MOV_B64 0xFFFFFFFF:8\nv[1] = V_MOV_B32 1\nexec = S_MOV_B64 -1:8\nv[2] = V_MOV_B32 v[1]\n"
       "v[3] = V_ADD_F32 v[0], v[2]",
       "wave 0, word 5: v_add_f32: v2 is read and was never written"},
      // Selected, which does no harm until someone reads it.
      {"s[0] = S_MOV_B64 1:8\nv[2] = V_CNDMASK_B32 v[1], v[0], s[0]:8\ns[2] = V_READLANE_B32 v[2], 0", ""},
      {"s[0] = S_MOV_B64 1:8\nv[2] = V_CNDMASK_B32 v[1], v[0], s[0]:8\ns[2] = V_READLANE_B32 v[2], 1\ns[3] = S_ADD_I32 s[2], 1",
       "wave 0, word 5: s_add_i32: s2 is read and was never written"},
      {"v[1] = V_WRITELANE_B32 5, 3\nv[2] = V_ADD_F32 v[0], v[1]",
       "wave 0, word 2: v_add_f32: v1 is read and was never written"},
      {"v[1] = V_WRITELANE_B32 5, 3\ns[0] = V_READLANE_B32 v[1], 4\nv[2] = V_MOV_B32 s[0]", ""},
      {"v[1] = V_WRITELANE_B32 5, 3\ns[0] = V_READLANE_B32 v[1], 4\nv[2] = V_MOV_B32 s[0]\nv[3] = V_NOT_B32 v[2]",
       "wave 0, word 5: v_not_b32: v2 is read and was never written"},
      {"v[1] = V_CNDMASK_B32 v[0], v[0], vcc", "wave 0, word 0: v_cndmask_b32: s106 is read and was never written"},
  };
  for (const auto& c : cases) {
    Executor run(4, Assemble(4, c.text + std::string("\nS_ENDPGM")));
    for (uint32_t& lane : run.waves[0].vector[0]) lane = 0;
    // The texts must match completely, with the number of the word, which counts words and not
    // instructions.
    EXPECT_EQ(c.error, run.Run()) << c.text;
  }
}

// Scalar loads have a cache of their own, which neither sees stores under way nor waits for V_READLANE on some chips.
TEST(Executor, ScalarLoads) {
  // `set` is compared as a whole, so a case has one of these or none. `Early` turns on
  // `lateReadlane`, and `Records` describes the buffer in records instead of bytes.
  enum { Early = 1, Records = 2 };
  const struct { uint32_t family; std::string text; uint32_t set; const char* error; uint32_t s4; } cases[] = {
      {4, "BUFFER_STORE_DWORD v[0], 0, v[0], s[8]:16\ns[4] = S_BUFFER_LOAD_DWORD s[8]:16, 0", 0,
       "s_buffer_load_dword: a store there hasn't ended", 0},
      {4, "BUFFER_STORE_DWORD v[0], 0, v[0], s[8]:16\ns[4] = S_BUFFER_LOAD_DWORD s[8]:16, 512", 0, "", 7},
      {4, "s[8] = V_READFIRSTLANE_B32 v[1]\ns[4] = S_BUFFER_LOAD_DWORD s[8]:16, 512", 0, "", 7},
      {4, "s[8] = V_READFIRSTLANE_B32 v[1]\ns[4] = S_BUFFER_LOAD_DWORD s[8]:16, 512", Early,
       "s_buffer_load_dword: the address is read too soon behind the write", 0},
      // 64 records of 16 bytes: 1024 bytes on some chips, 64 on others.
      {4, "s[4] = S_BUFFER_LOAD_DWORD s[8]:16, 512", Records, "", 0},
      {7, "s[4] = S_BUFFER_LOAD_DWORD s[8]:16, 512", Records, "", 7},
      {4, "v[2] = TBUFFER_LOAD_FORMAT_X v[0], 0, s[8]:16 {dataFormat=8}", 0, "tbuffer_load_format_x: no such format", 0},
      {4, "s[2] = S_MOV_B32 -4\ns[4] = S_LOAD_DWORD s[0]:8, s[2]", 0, "s_load_dword: no memory there", 0},
  };
  for (const auto& c : cases) {
    Executor run(c.family, Assemble(c.family, c.text + "\nS_ENDPGM"));
    run.GiveZeros();
    GiveBuffer(run, 1024);
    run.memory.Word(0x1200) = 7;
    // V_READFIRSTLANE_B32 writes the same address into s8 that stands there already, so the cases
    // with it differ only in time, not in the place they read.
    run.waves[0].vector[1][0] = 0x1000;
    run.lateReadlane = c.set == Early;
    // The record size stands in the upper half of the second word. A chip that counts 64 records
    // of 16 bytes finds offset 512 inside the 1024 bytes and reads 7. One that takes the 64 as
    // bytes finds it outside and gets 0.
    if (c.set == Records) run.waves[0].scalar[9] = 16 << 16, run.waves[0].scalar[10] = 64;
    const std::string error = run.Run();
    EXPECT_TRUE(*c.error ? error.find(c.error) != std::string::npos : error.empty()) << c.text << ": " << error;
    EXPECT_TRUE(*c.error || c.s4 == run.waves[0].scalar[4]) << c.family << c.text;
  }
}

// Where there is no memory, a load with a status changes only this one. Formats with small channels convert.
TEST(Executor, BufferLoads) {
  // With `tfe`, one more register behind the data receives the status: 0 if there was memory, 1 if
  // not. In the second case the data keep their 70 and only the status changes. In the last, the
  // dword 0x0005FFFE is split into 0xFFFE, extended to 0xFFFFFFFE, and 5.
  const struct { const char* text; uint32_t address; std::vector<uint32_t> v2; } cases[] = {
      {"v[2]:8 = BUFFER_LOAD_DWORD v[0], 0, s[8]:16 {tfe=1}", 0x200, {0x04030201, 0}},
      {"v[2]:8 = BUFFER_LOAD_DWORD v[0], 0, s[8]:16 {tfe=1}", 0x900000, {70, 1}},
      {"v[2]:12 = BUFFER_LOAD_DWORDX2 v[0], 0, s[8]:16 {tfe=1}", 0x900000, {70, 71, 1}},
      {"v[2]:16 = TBUFFER_LOAD_FORMAT_XYZW v[0], 0, s[8]:16 {dataFormat=10 numFormat=5}", 0x200, {1, 2, 3, 4}},
      {"v[2]:8 = TBUFFER_LOAD_FORMAT_XY v[0], 0, s[8]:16 {dataFormat=5 numFormat=6}", 0x204, {0xFFFFFFFE, 5}},
  };
  for (const auto& c : cases)
    for (uint32_t family : {1, 4, 7}) {
      Executor run(family, Assemble(family, c.text + std::string("\nv[9] = V_MOV_B32 v[2]\nS_ENDPGM")));
      run.GiveZeros();
      GiveBuffer(run, 1024);
      // The buffer now claims nearly the whole 32-bit range, so 0x900000 is within its limits and
      // still has no memory behind it. This tells a missing page from an access out of range.
      run.waves[0].scalar[10] = ~0u;
      run.memory.Word(0x1200) = 0x04030201, run.memory.Word(0x1204) = 0x0005FFFE;
      for (uint32_t& lane : run.waves[0].vector[0]) lane = c.address;
      for (uint32_t r = 0; r < 4; ++r) std::fill_n(run.waves[0].vector[2 + r], 64, 70 + r);
      ASSERT_EQ("", run.Run()) << c.text;
      // The 64 lanes do the same, so one of them stands for the rest.
      for (uint32_t r = 0; r < c.v2.size(); ++r) EXPECT_EQ(c.v2[r], run.waves[0].vector[2 + r][5]) << family << c.text << r;
    }
}

// Constants may stand behind the code, which finds them from its own address.
TEST(Executor, ReadsItsCode) {
  // S_GETPC_B64 gives the address of the instruction behind it, which is the load at word 1. With
  // offset 0 the load reads its own first word.
  std::vector<uint32_t> code = Assemble(4, "s[4]:8 = S_GETPC_B64\ns[6] = S_LOAD_DWORD s[4]:8, 0\nS_ENDPGM");
  Executor run(4, code);
  EXPECT_EQ("", run.Run());
  EXPECT_EQ(code[1], run.waves[0].scalar[6]);
}

// Arithmetic with random operands and modifiers, on a register file of random numbers: the machine code and the
// instruction itself, evaluated lane by lane, must agree. What the chip can't encode is passed over.
class RandomInsts {
 public:
  RandomInsts(uint32_t family, uint32_t seed) : shader_(family), random_(seed) {}
  uint32_t tested = 0;                     // opcodes

  void Test(uint32_t opcode) {
    bool any = false;
    // Twelve tries with new operands each time, as some can't be encoded or evaluated. The opcode
    // counts as tested if one of them got through.
    for (uint32_t i = 0; i < 12; ++i) any |= TestOne(opcode);
    tested += any;
  }

 private:
  uint32_t Any(uint32_t n) { return random_() % n; }

  // The operand belongs to an instruction that isn't put into any block, so it only names a fixed
  // register, whose content comes from the executor.
  SCOperand* Register(uint32_t k, int32_t reg, uint32_t size) {
    return SCInst::Create(&shader_.compiler, op::INPUT_REGISTER)->SetDstRegSized(0, k, reg, size);
  }

  // A third of the numbers are random bits. The others are those where mistakes like to hide:
  // small integers from -16 to 63 in 32 bits, 1 and 1.5, a NaN and the lone sign bit, and pairs of
  // 16-bit floats a little above 1.
  uint64_t AnyNumber() {
    switch (Any(6)) {
      case 0: return Any(80) - 16;
      case 1: return 0x3F800000 | Any(4) << 22;
      case 2: return Any(2) ? 0x7FC00000 : 0x80000000;
      case 3: return 0x3C003C00 + Any(0x100);
      default: return random_() | uint64_t(random_()) << 32;
    }
  }

  // Builds one instruction with random operands. Sources come from v0 to v50 and the lower scalar
  // registers, results go to v100 and above or s60 and above. Masks and carries have places of
  // their own or VCC.
  SCInst* Make(uint32_t opcode) {
    SCInst* inst = SCInst::Create(&shader_.compiler, opcode);
    SCInstVectorAlu* alu = inst->AsVectorAlu();
    const SCOpcodeTable::Row& row = inst->row();
    bool masks = inst->kind == SCInstKind::VectorOpc;
    if (masks) inst->SetDstRegSized(0, Any(2) ? kind::Vcc : kind::Sgpr, Any(2) * 20, 8);
    else if (alu) inst->SetDstRegSized(0, kind::Vgpr, 100 + Any(10), std::max<uint32_t>(4, row.dstSize));
    else if (!inst->IsCompare())
      inst->SetDstRegSized(0, kind::Sgpr, 60 + 2 * Any(10), std::max<uint32_t>(4, row.dstSize == 8 ? 8 : 4));
    if (alu && !masks && row.writesCarry && Any(2)) inst->SetDstRegSized(1, Any(2) ? kind::Vcc : kind::Sgpr, 30, 8);

    for (uint32_t i = 0; i < inst->GetNumSrcOperands(); ++i) {
      uint32_t size = inst->GetSrcSizeLimit(i);
      // Sources are 2, 4 or 8 bytes wide here, and any other limit is treated as 4.
      if (size != 8 && size != 2) size = 4;
      if (inst->IsSrcLaneMask(i) && alu) {
        inst->SetSrc(i, Any(2) ? Register(kind::Vcc, 0, 8) : Register(kind::Sgpr, 40, 8));
      } else if (Any(5) == 0) {
        inst->SetSrcImmSized(i,
                             size == 2   ? AnyNumber() & 0xFFFF
                             : size == 4 ? AnyNumber() & 0xFFFFFFFF
                                         : AnyNumber(),
                             size);
      } else if (!alu || Any(5) == 0) {
        // The register number is even, as scalar pairs have to start at an even one.
        inst->SetSrcFull(i, Register(kind::Sgpr, 2 * Any(20), size < 4 ? 4 : size), 0, size);
      } else {
        // 2 is the offset in bytes of a register's upper half, which only families with late
        // formats can name as a source.
        uint32_t half = size == 2 && HasLateFormats(shader_.compiler.family) && Any(3) == 0 ? 2 : 0;
        inst->SetSrcFull(i, Register(kind::Vgpr, Any(50), size < 4 ? 4 : size), half, size);
      }
      if (alu && row.srcType == SCTypeFloat && Any(4) == 0) inst->SetSrcNeg(i, Any(2)), inst->SetSrcAbs(i, Any(2));
    }
    // These instructions add to their own result register, so the third source must be the
    // register that is written.
    if (opcode == op::V_MAC_F32 || opcode == op::V_MAC_F16 || opcode == op::V_MAC_LEGACY_F32)
      inst->SetSrc(2, Register(kind::Vgpr, inst->GetDst()->reg, 4));
    if (inst->opcode == op::S_ADDC_U32 || inst->opcode == op::S_SUBB_U32) inst->SetSrc(2, Register(kind::Scc, 0, 8));
    if (SCInstVectorOpc* compare = inst->As<SCInstVectorOpc>()) compare->condition = 1 + Any(12);
    if (SCInstScalarOpc* compare = inst->As<SCInstScalarOpc>()) compare->condition = 1 + Any(6);
    if (!alu) return inst;
    alu->denormMode = 4;
    if (Any(4) == 0 && inst->CanClampResult()) alu->clamp = 1;
    if (HasLateFormats(shader_.compiler.family) && Any(6) == 0 && row.dstSize == 4 && !masks) {
      if (Any(2)) {
        alu->resultExtend = Any(2) ? 16 : -8;
      } else {
        // Only part of the result register is written: byte 0 or 1, or the lower or upper half.
        // The other bytes keep their old content, which is why the same register is also tied in
        // as a source.
        inst->dstWidth = 1 + Any(2), inst->dstByte = inst->dstWidth * Any(2);
        inst->SetSrc(inst->GetTiedSrcIndex(), Register(kind::Vgpr, inst->GetDst()->reg, 4));
      }
    }
    return inst;
  }

  // The instruction with constants in place of what its registers hold in a lane.
  SCInst* WithConstants(const SCInst* inst, const Executor::Wave& w, uint32_t lane) {
    SCInst* copy = inst->CloneSameRegisters(shader_.compiler.compileArena());
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      const SCOperand* operand = inst->GetSrc(i);
      const SCSource& source = inst->src(i);
      uint64_t value;
      auto scalar = [&w](uint32_t reg) { return w.scalar[reg] | uint64_t(w.scalar[reg + 1]) << 32; };
      switch (operand->kind) {
        case kind::Vgpr: value = w.vector[operand->reg][lane] | uint64_t(w.vector[operand->reg + 1][lane]) << 32; break;
        case kind::Sgpr: value = scalar(operand->reg); break;
        case kind::Vcc: value = scalar(106); break;
        case kind::Scc: value = w.scc; break;
        default: continue;
      }
      value >>= 8 * source.subloc;
      // A mask holds one bit for each lane. The evaluation looks at a single lane, so that bit
      // becomes all ones or zero.
      if (inst->AsVectorAlu() && inst->IsSrcLaneMask(i)) value = value >> lane & 1 ? ~uint64_t(0) : 0;
      // Cuts the value to its size: 2 bytes leave 0xFFFF. Eight bytes are left out because a shift
      // by 64 is undefined.
      if (source.size < 8) value &= (uint64_t(1) << 8 * source.size) - 1;
      copy->SetSrcImmSized(i, value, source.size);
      copy->SetSrcNeg(i, inst->GetSrcNeg(i));
      copy->SetSrcAbs(i, inst->GetSrcAbs(i));
    }
    return copy;
  }

  // Returns false where the chip can't encode the instruction or the evaluator can't compute it;
  // such a try says nothing about the opcode.
  bool TestOne(uint32_t opcode) {
    // A new graph for each try, so that the code consists of this instruction and the end of the
    // program.
    SCCFG* cfg = shader_.compiler.cfg = new (shader_.compiler.compileArena()) SCCFG(&shader_.compiler);
    SCInst* inst = Make(opcode);
    cfg->NewBlock()->Append(inst);
    cfg->blocks.First()->Append(SCInst::Create(&shader_.compiler, op::S_ENDPGM));
    std::string text = PrintInst(inst);
    // An instruction that couldn't be encoded leaves its error behind, and that must not count
    // against the next one.
    shader_.compiler.errorCode = 0;
    if (!shader_.Assemble()) return false;

    const std::vector<uint32_t>& code = shader_.client.code;
    std::string listing = tk4_disasm(tk4_context(shader_.compiler.family), {code.data(), uint32_t(code.size())}, "",
                                     tk4_no_type, nullptr, tk4_linear_sweep);
    EXPECT_EQ(std::string::npos, listing.find("invalid")) << text << listing;
    Executor run(shader_.compiler.family, code);
    run.GiveZeros();
    Executor::Wave& w = run.waves[0];
    w.mode = 0xF0;
    for (uint32_t i = 0; i < 104; ++i) w.scalar[i] = AnyNumber();
    w.scalar[106] = random_(), w.scalar[107] = random_();
    w.scc = Any(2);
    for (uint32_t i = 0; i < 120; ++i)
      for (uint32_t lane : kTestLanes) w.vector[i][lane] = AnyNumber();
    // Computed before the run, which may overwrite registers that the instruction reads, a carry's
    // pair for example.
    SCValue expected[3];
    for (uint32_t i = 0; i < 3; ++i)
      if (!EvaluateConstant(WithConstants(inst, w, kTestLanes[i]), &expected[i])) return false;

    // Some have more scalar sources than chips take, or the same literal twice as a wide constant.
    const std::string different = sctest::ThereAndBack(shader_.compiler.family, code);
    if (different.find("*E,BCASTK") == std::string::npos && different.find("*E,BADLIT") == std::string::npos) {
      EXPECT_EQ("", different) << shader_.compiler.family << text;
    }

    std::string error = run.Run();
    EXPECT_EQ("", error) << shader_.compiler.family << " " << text;
    // The failure has been reported and the registers mean nothing now, so the comparison is
    // skipped. The opcode still counts as tested.
    if (!error.empty()) return true;
    auto maskBit = [&w](const SCOperand* mask, uint32_t lane) {
      // Without an operand, the mask is in VCC, at s106. Lane 63 is bit 31 of the second register.
      uint32_t reg = !mask || mask->kind == kind::Vcc ? 106 : mask->reg;
      return w.scalar[reg + lane / 32] >> lane % 32 & 1;
    };
    const SCOperand* result = inst->GetDst();
    // Of a 16-bit result only the lower half is compared, unless the instruction says which part
    // of the register it writes.
    bool half = inst->row().dstSize == 2 && inst->dstWidth == 4, masks = inst->kind == SCInstKind::VectorOpc;
    bool carries = inst->row().writesCarry && inst->IsVectorAlu();
    for (uint32_t i = 0; i < 3; ++i) {
      uint32_t lane = kTestLanes[i];
      uint64_t bits = expected[i].bits, actual = bits;
      if (masks) {
        bits = expected[i].cond, actual = maskBit(result, lane);
      } else if (!result) {
        // An instruction without a result register is a scalar comparison, whose answer is the one
        // SCC bit of the wave.
        bits = expected[i].cond, actual = w.scc;
      } else {
        bool wide = result->size == 8;
        actual = result->kind == kind::Vgpr
                     ? w.vector[result->reg][lane] | (wide ? uint64_t(w.vector[result->reg + 1][lane]) << 32 : 0)
                     : w.scalar[result->reg] | (wide ? uint64_t(w.scalar[result->reg + 1]) << 32 : 0);
        if (half) bits &= 0xFFFF, actual &= 0xFFFF;
        EXPECT_TRUE(!carries || expected[i].cond == maskBit(inst->GetDst(1), lane)) << text;
      }
      EXPECT_EQ(bits, actual) << shader_.compiler.family << " " << text << " lane " << lane;
      if (bits != actual) break;
    }
    return true;
  }

  // The first lane, one in the middle and the last, which needs the upper word of a mask. Only
  // these get random numbers in `TestOne`.
  static constexpr uint32_t kTestLanes[3] = {0, 17, 63};
  sctest::ComputeShader shader_;
  std::mt19937 random_;
};
constexpr uint32_t RandomInsts::kTestLanes[3];

TEST(Executor, RandomArithmetic) {
  for (uint32_t seed : RandomCases(7)) {
    const uint32_t family = 1 + seed % 7;
    RandomInsts insts(family, seed);
    for (uint32_t opcode = 0; opcode < kOpcodeCount; ++opcode) {
      if (opcode == op::NONE || opcode == op::V_NOP) continue;
      // Takes the kinds that can be computed from the operands of one lane. Memory accesses,
      // branches and the like fall through to `default`.
      switch (SCOpcodeTable::Get(opcode).kind) {
        case SCInstKind::VectorOp1: case SCInstKind::VectorOp2: case SCInstKind::VectorOp2CarryIn:
        case SCInstKind::VectorOp2Cndmask: case SCInstKind::VectorOp2MadXk: case SCInstKind::VectorOp3:
        case SCInstKind::VectorOp3WithTwoOperands: case SCInstKind::VectorOp3ReadsVcc: case SCInstKind::VectorMove:
        case SCInstKind::VectorOp3WritesBool: case SCInstKind::VectorOpc: case SCInstKind::ScalarOp1:
        case SCInstKind::ScalarOp2: case SCInstKind::ScalarOpc:
          insts.Test(opcode);
          break;
        default: break;
      }
    }
    // Most of the arithmetic that a family has; the rest is approximated, or depends on other lanes. A few have had no
    // operands by chance that they take.
    EXPECT_LE(IsaOf(family) == isa::Hestel ? 297u : HasLateFormats(family) ? 262u : 217u, insts.tested) << family;
  }
}

// Whatever the words are, the worst that happens is an error.
TEST(Executor, AnyCode) {
  uint32_t errors = 0;
  const RandomCases cases(3500);
  for (uint32_t seed : cases) {
    std::mt19937 random(seed);
    const uint32_t family = 1 + seed % 7;
    // There is no `GiveZeros` here and just one small buffer, so most of the random instructions
    // soon touch something that isn't there. That the run returns at all is the main thing tested.
    Executor run(family, sctest::AnyCode(family, random, 40));
    GiveBuffer(run, 256);
    errors += !run.Run(200).empty();
  }
  // More than 3000 of 3500 random programs must be refused. If fewer were, the executor would be
  // letting nonsense pass.
  if (cases.areMany()) { EXPECT_LT(3000u, errors); }
}

}  // namespace
