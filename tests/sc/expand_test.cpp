// Operations that become several: the builders of new instructions, and the stages' frame.
#include "sc/compute_shader.h"
#include "sc/core/switch_list.h"
#include "sc/expand/expander.h"
#include "sc/families.h"
#include "sc/image_model.h"
#include "sc/one_operation.h"
#include "sc/target/target_constants.h"

#include <string.h>

using namespace sc;

namespace {

// Checks how operations without a single matching instruction are broken into several, first the
// builders and the expansion driver, then the stages that use them. Some tests read a short
// program as text, run ExpandEarly, ExpandLate or a small table on it, and look at the opcodes,
// sizes and links left in the entry block. Others hand one operation to OneOperation, fill
// registers and memory in its prepare callback, and compare what each lane gets when the code is
// executed. SourceOf stands between the two: it expands an instruction but executes just the code
// that makes one of its operands. Compilers and executors are made anew for each case, so cases
// share no state.
TEST(Expand, InstructionsAreBuiltFromWhatTheyWriteAndRead) {
  sctest::ComputeShader shader(4);
  Compiler* c = &shader.compiler;
  c->cfg = shader.Read("v1 = V_ADD_U32 v0, 7\nS_ENDPGM");
  SCInst* add = c->cfg->GetMainEntryBlock()->GetFirstInst();

  InstList list(c->passArena());
  // The list is not part of the block yet: an instruction can read earlier ones of the list and
  // ones already in the program, here the addition and its constant 7.
  SCInst* wide = list.Append(op::MERGE, VectorTemp(2), add, SrcOf(add, 1));
  // Part takes 4 bytes from byte 4 of the pair, which is the subloc checked below. Negated marks
  // the source instead of adding an instruction.
  SCInst* high = list.Append(op::V_SUB_U32, VectorTemp(), Part(wide, 4, 4), Negated{add});
  SCInst* less = list.Append(op::V_CMP_U32, MaskTemp(), high, -1, CondLess);
  // To(wide) takes the destination away from wide rather than sharing it. So wide ends with no
  // destinations, and high, which was built as a reader of wide, finds this move as its
  // definition. An expansion relies on this to replace an instruction without visiting its
  // readers.
  SCInst* last = list.Append(op::V_MOV_B64, To(wide), uint64_t(5) << 32, Set(&SCInstVectorAlu::clamp, 1));
  // A mask has one bit for each of 64 lanes, hence 8 bytes.
  EXPECT_EQ(8u, less->GetDst()->size);
  EXPECT_EQ(uint32_t(CondLess), less->GetCondition());
  EXPECT_EQ(0xFFFFFFFF, less->GetSrc(1)->immLow);
  EXPECT_EQ(7u, wide->GetSrc(1)->immLow);
  EXPECT_TRUE(high->GetSrcNeg(1));
  EXPECT_EQ(0u, wide->GetNumDsts());
  EXPECT_EQ(last, high->GetSrcDefInst(0));   // reads what the new one writes now
  EXPECT_EQ(4u, high->src(0).subloc);
  EXPECT_EQ(5u, last->GetSrc(0)->immHigh);
  // Only now do the instructions enter the block, in the order they were appended, so the first of
  // them directly follows the addition.
  list.InsertAllAfter(add);
  EXPECT_EQ(wide, add->GetNextInst());
}

// The addition v0 + 7 becomes 0 - 7 and v0 - negative. The first of these has a constant as its
// first source and is expanded again, into V_NOT_B32; the second stays. Only opcodes and links are
// compared here, not calculated values.
TEST(Expand, AnExpansionMayMakeWhatAnotherExpands) {
  sctest::ComputeShader shader(4);
  Compiler* c = &shader.compiler;
  c->cfg = shader.Read("v1 = V_ADD_U32 v0, 7\nv2 = V_XOR_B32 v1, v0\nS_ENDPGM");
  static constexpr ExpansionRow kRows[] = {
      {op::V_ADD_U32,
       [](Expander& e, SCInst* inst) {
         SCInst* negative = e.list.Append(op::V_SUB_U32, VectorTemp(), 0, SrcOf(inst, 1));
         e.list.Append(op::V_SUB_U32, To(inst), SrcOf(inst, 0), negative);
         e.Replace(inst);
       }},
      {op::V_SUB_U32,
       [](Expander& e, SCInst* inst) {
         // Returning without Replace leaves the instruction as it is. Without this line the second
         // subtraction would turn into V_NOT_B32 too.
         if (!inst->GetSrc(0)->IsImm()) return;
         e.list.Append(op::V_NOT_B32, To(inst), SrcOf(inst, 1));
         e.Replace(inst);
       }},
  };
  static constexpr ExpansionTable kTable(kRows);
  Expander(c, kTable).Run();
  std::string opcodes;
  for (SCInst* inst : c->cfg->GetMainEntryBlock()->insts) opcodes += std::string(inst->row().name) + " ";
  EXPECT_EQ("V_NOT_B32 V_SUB_U32 V_XOR_B32 S_ENDPGM ", opcodes);
  // The block ends with S_ENDPGM, so the one before it is the XOR. Its first source was v1 of the
  // addition and must now come from the subtraction that took over that destination.
  SCInst* user = c->cfg->GetMainEntryBlock()->GetLastInst()->GetPrevInst();
  EXPECT_EQ(op::V_SUB_U32, user->GetSrcDefInst(0)->opcode);
}

// Constants leave one step of a quick division.
TEST(Expand, DivisionsWithConstants) {
  // The integers are the bits of floats: -1082130432 is 0xBF800000, or -1, and 1077936128 is
  // 0x40400000, or 3. Dividing -1 by a value leaves just the reciprocal, and dividing by a
  // constant leaves just a multiplication, even when V_DIV_FF_F32 divides by 0.
  const struct { const char *division, *left; } cases[] = {
      {"V_DIV_F32 -1082130432, v0", "V_RCP_F32"},
      {"V_DIV_F32 v0, 1077936128", "V_MUL_F32"}, {"V_DIV_FF_F32 v0, 0", "V_MUL_F32"},
  };
  for (const auto& c : cases) {
    sctest::ComputeShader shader(4);
    shader.Read("v1 = " + std::string(c.division) + "\nS_ENDPGM");
    ExpandEarly(&shader.compiler);
    const SCInst* first = shader.compiler.cfg->GetMainEntryBlock()->GetFirstInst();
    EXPECT_STREQ(c.left, first->row().name) << c.division;
    // The end must follow at once, which proves that no other step of the division is left.
    EXPECT_EQ(op::S_ENDPGM, first->GetNextInst()->opcode) << c.division;
  }
}

// Buffers of 8192 bytes, whose dwords count from 0. Offsets from 4096 up don't fit into an instruction.
TEST(Expand, ThreeDwordsAtAnyOffset) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (int32_t back : {0, 8, 4}) {
      // Near the limit the three dwords straddle it. With a limit of 4096, an offset of 4088 puts
      // the third dword at 4096, and 4092 puts the second and third beyond the last offset that
      // fits. An access that is split must therefore not simply add 4 or 8 to the fixed offset.
      const uint32_t offset = back ? SCTargetConstants(family).GetBufferOffsetLimit() - back : 0;
      const std::string place = ", 0, s[16]:16 {immOffset=" + std::to_string(offset);
      for (const std::string& form : {"%0" + place + "}", "0" + place + " offen=0}", "%0" + place + " idxen=1 offen=0}"}) {
        sctest::OneOperation load(family, "BUFFER_LOAD_DWORDX3 " + form, {4}, 12);
        load.prepare = [](sctest::Executor& run) {
          run.memory.Map(0x1000, 8192);
          for (uint32_t i = 0; i < 2048; ++i) run.memory.Word(0x1000 + 4 * i) = i;
          uint32_t* s = run.waves[0].scalar;
          s[16] = 0x1000, s[17] = 4 << 16, s[18] = 8192, s[19] = 0;              // elements of 4 bytes
        };
        // The form that starts with 0 has no address from the lanes, so all three lanes read the
        // same place.
        const bool indexed = form.find("idxen") != std::string::npos, fixed = form[0] == '0';
        const std::vector<uint64_t> results = load.Run({{0, 64, 512}});
        // An index counts elements of 4 bytes, thus whole dwords, while an offset counts bytes.
        // The value expected is that of the third dword, hence the 2.
        const uint32_t unit = indexed ? 1 : 4, first = offset / 4 + 2;
        // At offset 0 the lanes expect 2, 18 and 130 when 64 and 512 are bytes, 2, 66 and 514 when
        // they are indices, and 2 three times when the address is fixed.
        EXPECT_EQ((std::vector<uint64_t>{first, first + (fixed ? 0 : 64 / unit), first + (fixed ? 0 : 512 / unit)}), results)
            << family << " " << form;
      }
    }
}

// Lanes 4n to 4n + 3 are two rows of two.
TEST(Expand, LanesOfFourExchangeValues) {
  // What the four lanes of { 1, 4, 16, 64 } get.
  const struct { uint32_t mode; float expected[4]; } cases[] = {
      {1, {3, 3, 3, 3}}, {2, {3, 3, 48, 48}}, {3, {15, 15, 15, 15}}, {4, {15, 60, 15, 60}},
      {9, {4, 1, 64, 16}}, {10, {16, 64, 1, 4}}, {11, {64, 16, 4, 1}}, {12, {64, 1, 16, 4}},
  };
  auto bits = [](float x) { uint32_t word; memcpy(&word, &x, 4); return uint64_t(word); };
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const auto& c : cases) {
      // Modes 1 to 4 subtract: 4 - 1 is 3 along a row, 64 - 16 is 48 in the second row, 16 - 1 is
      // 15 between the rows. Modes 9 to 11 swap lanes within rows, between rows, and across both.
      // Mode 12 alone has a second operand, which names the lane to read.
      const std::string code = "DS_DERIVATIVE %0, " + std::to_string(c.mode) + (c.mode == 12 ? ", %1" : "");
      sctest::OneOperation exchange(family, code, {4, 4}, 4);
      std::vector<uint64_t> expected;
      for (float x : c.expected) expected.push_back(bits(x));
      // The second list matters to mode 12 only: lanes 3, 0, 2 and 1 hold 64, 1, 16 and 4.
      EXPECT_EQ(expected, exchange.Run({{bits(1), bits(4), bits(16), bits(64)}, {3, 0, 2, 1}})) << family << " " << code;
    }
  // Derivatives of halves, along x and y, coarse and fine.
  const uint64_t halves[4][4] = {{0x4200, 0x4200, 0x4200, 0x4200}, {0x4200, 0x4200, 0x5200, 0x5200},
                                 {0x4B80, 0x4B80, 0x4B80, 0x4B80}, {0x4B80, 0x5380, 0x4B80, 0x5380}};
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t i = 0; i < 4; ++i) {
      // Modes 5 to 8 repeat 1 to 4 for halves. The inputs are again 1, 4, 16 and 64, and the
      // results 0x4200, 0x5200, 0x4B80 and 0x5380 are 3, 48, 15 and 60.
      sctest::OneOperation derivative(family, "DS_DERIVATIVE %0, " + std::to_string(5 + i), {2}, 2);
      EXPECT_EQ(std::vector<uint64_t>(halves[i], halves[i] + 4), derivative.Run({{0x3C00, 0x4400, 0x4C00, 0x5400}})) << family << " " << i;
    }
  // A mode that has no expansion must stop the compilation instead of yielding some code.
  sctest::OneOperation unknown(4, "DS_DERIVATIVE %0, 13", {4}, 4);
  EXPECT_THROW(unknown.Assemble(), CompileAborted);
}

// Descriptor, scalar offset, fixed offset and each lane's 64 bits make the address; chips without this mode add them up.
TEST(Expand, BuffersWithWideAddresses) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const char* offset : {"0", "s[20]", "16"}) {
      sctest::OneOperation load(family, std::string("BUFFER_LOAD_DWORD %0, ") + offset + ", s[16]:16 {offen=0 addr64=1 immOffset=8}",
                                {8}, 4);
      load.prepare = [](sctest::Executor& run) {
        // Memory is mapped above 4 GB only, so an addition that loses the carry or the upper half
        // of a lane's address misses it.
        run.memory.Map(0x100001000, 4096);
        for (uint32_t i = 0; i < 1024; ++i) run.memory.Word(0x100001000 + 4 * i) = i;
        uint32_t* s = run.waves[0].scalar;
        s[16] = 0x1000, s[17] = 0, s[18] = 0xFFFFFFFF, s[19] = 0, s[20] = 16;
      };
      // With an offset of 0 the address is 0x1000 + 8 + 2^32, which is dword 2 of the mapped
      // range. The other two forms both add 16 bytes, from s[20] or as a constant, and arrive at
      // dword 6.
      const uint64_t first = *offset == '0' ? 2 : 6, base = uint64_t(1) << 32;
      // The lanes lie 0, 4 and 400 bytes from the base, thus 0, 1 and 100 dwords further.
      EXPECT_EQ((std::vector<uint64_t>{first, first + 1, first + 100}), load.Run({{base, base + 4, base + 400}}))
          << family << " " << offset;
    }
}

// Two chips have no typed access that gives each half a register of its own.
TEST(Expand, HalvesFromTypedBuffers) {
  for (uint32_t family : {6, 7}) {
    sctest::OneOperation load(family, "TBUFFER_LOAD_FORMAT_UNPACKED_D16_X %0, 0, s[16]:16 {dataFormat=4 numFormat=7}", {4}, 4);
    load.prepare = [](sctest::Executor& run) {
      run.memory.Map(0x1000, 4096);
      run.memory.Word(0x1000) = 0x3FC00000, run.memory.Word(0x1004) = 0xC0000000;        // 1.5, -2
      uint32_t* s = run.waves[0].scalar;
      s[16] = 0x1000, s[17] = 0, s[18] = 4096, s[19] = 0;
    };
    // Memory holds 32-bit floats, the register gets a half. All 4 bytes are compared, so the upper
    // 16 bits must be 0.
    EXPECT_EQ((std::vector<uint64_t>{0x3E00, 0xC000}), load.Run({{0, 4}})) << family;
  }
}

TEST(Expand, DescriptorFields) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const char* form : {"32", "8 bitOffset=12"}) {
      sctest::OneOperation field(family, std::string("DESCRIPTOR_BFE s[16]:16 {descriptorSize=16 dwordIndex=2 bitWidth=") + form + "}",
                                 {4}, 4);
      // s[16] to s[19] get 0x12345610 to 0x12345613, so the last digit of a result tells which
      // dword was read.
      field.prepare = [](sctest::Executor& run) { for (uint32_t i = 16; i < 20; ++i) run.waves[0].scalar[i] = 0x12345600 + i; };
      // Dword 2 is s[18], 0x12345612. All 32 bits give it unchanged; 8 bits from bit 12 up give
      // 0x45.
      EXPECT_EQ(std::vector<uint64_t>{*form == '3' ? uint64_t(0x12345612) : 0x45}, field.Run({{0}})) << family;
    }
}

// The first running lane alone adds.
TEST(Expand, AccessesOfOneLane) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    sctest::OneOperation add(family, "DS_ATOMIC_U32 %0, %1 {atomicKind=3 singleLane=1}", {4, 4}, 4);
    // Lanes 0 and 1 are off, which makes lane 2 the first that runs. An expansion that took lane 0
    // for granted would fail here.
    add.running = 0xFFFFFFFFFFFFFFFC;
    add.prepare = [](sctest::Executor& run) { run.GiveZeros(), run.lds[16] = 100; };
    const std::vector<uint64_t> results = add.Run({{16, 16, 16, 16}, {1, 2, 4, 8}});
    // Lane 2 gets the 100 from before its addition. Lane 3 runs as well but takes no part, so it
    // keeps the 0 that it was given.
    EXPECT_EQ((std::vector<uint64_t>{0, 0, 100, 0}), results) << family;
  }
}

TEST(Expand, MessagesForGivenLanes) {
  sctest::ComputeShader shader(4);
  Compiler* c = &shader.compiler;
  shader.Read("S_SENDMSG s[4]:8 {mode=7}\nS_SENDMSG s[4]:8 {mode=1}");
  // Both stages are needed, in this order, before the lane masks show up as moves in the block.
  ControlLanesByMasks(c);
  ExpandLaneOperations(c);
  std::string opcodes;
  for (SCInst* inst : c->cfg->GetMainEntryBlock()->insts)
    if (!inst->Is<SCInstInternalOpn>()) opcodes += std::string(inst->row().name) + " ";
  // Of the three moves, two precede the first message and one follows it. The second message,
  // whose mode is 1, has none around it.
  EXPECT_EQ("INPUT_REGISTER S_MOV_B64 S_MOV_B64 S_SENDMSG S_MOV_B64 S_SENDMSG S_ENDPGM ", opcodes);
}

// Images of one dimension that memory holds as two-dimensional ones, one texel high. With layers, these count from 0.
TEST(Expand, FlatImages) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (bool isArray : {false, true})
      for (bool samples : {false, true}) {
        const std::string dimension = isArray ? "8" : "1";
        sctest::OneOperation read(family, samples ? "IMAGE_SAMPLE %0, _, s[16]:32, s[24]:16 {channels=1/0/0/0 dimension=" + dimension + "}"
                                                  : "IMAGE_LOAD %0, _, s[16]:32 {channels=1/0/0/0 unnormalized=1 dimension=" + dimension + "}",
                                  {isArray ? 8u : 4u}, 4);
        // Without this switch, the dimension of the instruction would not be treated as one that
        // memory holds in two dimensions.
        read.compiler()->switches.SetSwitch(Switch::DepthTextures1D);
        read.prepare = [isArray](sctest::Executor& run) {
          run.memory.Map(0x1000, 4096);
          // Four dwords make a texel, and each of them holds the texel's number.
          for (uint32_t i = 0; i < 1024; ++i) run.memory.Word(0x1000 + 4 * i) = i / 4;
          // The first eight words are the image in s[16] to s[23], 8 texels wide, 1 high and with
          // 4 layers; the last four are the sampler in s[24] to s[27].
          const uint32_t image[] = {0x1000, 0, 8, 1, 4, isArray ? 10u : 2u, 0, 0, sctest::ImageModel::Normalized, 0, 0, 0};
          std::copy(std::begin(image), std::end(image), &run.waves[0].scalar[16]);
        };
        // The layer is the second dword of the address, hence the shift by 32. Sampling takes it
        // as a float, where 0x40000000 is 2, and loading as an integer.
        const uint64_t layer = !isArray ? 0 : samples ? uint64_t(0x40000000) << 32 : uint64_t(2) << 32;
        // Layer 2 begins after two layers of 8 texels, at texel 16.
        const uint32_t first = isArray ? 16 : 0;
        // Sampling at 0x3F500000, which is 0.8125, hits 6.5 of 8 texels and so texel 6, the same
        // one that the load names directly.
        EXPECT_EQ((std::vector<uint64_t>{first, first + 6}), read.Run({{layer, layer | (samples ? 0x3F500000 : 6)}}))
            << family << " " << dimension << samples;
      }
}

// What chips lack of images: cubes that are read texel by texel are layers, halves come from whole numbers.
TEST(Expand, FormsOfImages) {
  for (uint32_t family = 1; family <= 6; ++family)
    for (const char* form : {"dimension=4", "dimension=13", "dimension=2 imageFlags=8"}) {
      const bool isCube = !strstr(form, "imageFlags");
      // The form that returns halves is tried on families 1 to 3 only, the cubes on all six.
      if (!isCube && family > 3) continue;
      sctest::OneOperation load(family, std::string("IMAGE_LOAD %0, _, s[16]:32 {channels=1/0/0/0 unnormalized=1 ") + form + "}",
                                {12}, 4);
      load.prepare = [isCube](sctest::Executor& run) {
        run.memory.Map(0x1000, 4096);
        for (uint32_t i = 0; i < 1024; ++i) run.memory.Word(0x1000 + 4 * i) = 0x3FC00000;          // 1.5
        // The last layer's number is that of the last cube until it is changed.
        const uint32_t image[] = {0x1000, 0, 8, 1, isCube ? 0u : 1u, isCube ? 10u : 2u, 0, 0};
        std::copy(std::begin(image), std::end(image), &run.waves[0].scalar[16]);
      };
      // A cube's texel comes back as the float in memory; the other form must turn the same 1.5
      // into the half 0x3E00.
      EXPECT_EQ(std::vector<uint64_t>{isCube ? uint64_t(0x3FC00000) : 0x3E00}, load.Run({{0}})) << family << " " << form;
    }
}

// Integers never come as halves, whatever a driver allows.
TEST(Expand, TexelsAsHalves) {
  for (const char* type : {"", " unsignedTexels=1"}) {
    sctest::ComputeShader shader(7);
    shader.Read(std::string("v1:16 = IMAGE_LOAD v[0]:8, _, s[16]:32 {channels=1/1/1/1 unnormalized=1 dimension=2") + type +
                "}\nS_ENDPGM");
    shader.compiler.switches.SetSwitch(Switch::MoreD16);
    shader.description[0].miscFlags = 7;
    ExpandEarly(&shader.compiler);
    const SCInst* load = shader.compiler.cfg->GetMainEntryBlock()->GetFirstInst();
    // Four channels take 8 bytes as halves and 16 as whole dwords. Only the load without
    // unsignedTexels may shrink, though the switch and the flags are the same for both.
    EXPECT_EQ(*type ? 16u : 8u, load->GetDst()->size) << type;
  }
}

TEST(Expand, LanesReadEachOther) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    std::vector<uint64_t> values(64), lanes(64), expected(64);
    // As 7 is odd, the 64 lanes read 64 different ones. Numbers above 63 occur on purpose, since
    // the operation has to wrap them.
    for (uint32_t i = 0; i < 64; ++i) values[i] = 100 + i, lanes[i] = i * 7;        // modulo 64
    sctest::OneOperation receive(family, "V_RECEIVELANE_B32 %0, %1, 5, 0:8", {4, 4}, 4);
    receive.running = 0xFFFF0000FFFFFFF0;
    // Lane 10 names 70, which wraps to 6; that lane runs, so 106 is expected. Lane 5 names 35,
    // which is off, so it gets the substitute 5.
    for (uint32_t i = 0; i < 64; ++i) expected[i] = receive.running >> lanes[i] % 64 & 1 ? values[lanes[i] % 64] : 5;
    receive.prepare = [](sctest::Executor& run) { run.GiveZeros(); };      // what others hold is read, and dropped
    const std::vector<uint64_t> results = receive.Run({values, lanes});
    ASSERT_EQ(64u, results.size());
    // Lanes that are off receive nothing defined by the operation, so only running ones are
    // compared.
    for (uint32_t i = 0; i < 64; ++i) ASSERT_TRUE(!(receive.running >> i & 1) || results[i] == expected[i]) << family << " " << i;
  }
}

// What an instruction reads once it has been expanded: the dwords of one source. s[16] up and v[0] up hold what is given.
std::vector<uint32_t> SourceOf(uint32_t family, const std::string& code, uint32_t i, const std::vector<uint32_t>& scalars,
                               const std::vector<uint32_t>& vectors, Switch activeSwitch) {
  constexpr uint32_t kFirst = 40;
  sctest::ComputeShader shader(family);
  Compiler* c = &shader.compiler;
  SCInst* inst = shader.Read(code + "\nS_ENDPGM")->GetMainEntryBlock()->GetFirstInst();
  // The switch has to be set before the expansion, which depends on it.
  c->switches.SetSwitch(activeSwitch);
  ExpandEarly(c);
  ExpandLate(c);
  // The source is copied, for the instruction itself is removed below while its operand is still
  // needed.
  const SCSource source = inst->src(i);
  const uint32_t dwords = source.size / 4;
  // Each dword of the operand is moved to a vector register of its own, from v[40] up, ahead of
  // the instruction. These moves also keep alive the code that the expansion made for the operand.
  for (uint32_t k = 0; k < dwords; ++k)
    inst->block->InsertBefore(inst, Build(c, op::V_MOV_B32, Register{kind::Vgpr, 4, int32_t(kFirst + k)},
                                          Part(source.opnd, source.subloc + 4 * k, 4)));
  // Without the instruction, nothing accesses the image or buffer, and descriptors in the tests
  // can hold arbitrary numbers.
  inst->Remove();
  // The moves are new and may read scalars or constants, so they pass through the remaining stages
  // like other code before it is assembled.
  LegalizeOperands(c);
  ControlLanesByMasks(c);
  ExpandLaneOperations(c);
  sctest::GiveOwnRegisters(c);
  EXPECT_TRUE(shader.Assemble()) << PrintCFG(c->cfg);
  sctest::Executor run(family, shader.client.code);
  // Zeros come first, since they would otherwise wipe out the given values.
  run.GiveZeros();
  std::copy(scalars.begin(), scalars.end(), &run.waves[0].scalar[16]);
  for (uint32_t k = 0; k < vectors.size(); ++k) run.waves[0].vector[k][0] = vectors[k];
  EXPECT_EQ("", run.Run());
  std::vector<uint32_t> read;
  for (uint32_t k = 0; k < dwords; ++k) read.push_back(run.waves[0].vector[kFirst + k][0]);
  return read;
}

TEST(Expand, DescriptorsAreMended) {
  // Source 3 is the sampler in s[24]. In the lists below, eight words of the image come before its
  // four. If bits 12 to 19 of the image's fourth word are 0, bits 9 to 11 of the sampler's first
  // word are cleared, giving 0xFFFFF1FF; with 0x3000 there, the word stays as it was.
  const std::string sample = "v1 = IMAGE_SAMPLE v[0]:8, _, s[16]:32, s[24]:16 {channels=1/0/0/0 dimension=2";
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    // Accesses that count bytes have no stride.
    const uint32_t stride = SCTargetConstants(family).UsesByteRecordCount() ? 0xC0005678 : 0xFFFF5678;
    // Bits 16 to 29 hold the stride. Clearing them turns 0xFFFF5678 into 0xC0005678 and leaves the
    // two bits above alone.
    EXPECT_EQ((std::vector<uint32_t>{1, stride, 3, 4}), SourceOf(family, "s1 = S_BUFFER_LOAD_DWORD s[16]:16, 0", 0,
                                                                 {1, 0xFFFF5678, 3, 4}, {}, Switch::ScalarMemRangeCheck));
    // An image of one level has no anisotropic filter.
    for (uint32_t levels : {0u, 0x3000u})
      EXPECT_EQ((std::vector<uint32_t>{levels ? 0xFFFFFFFF : 0xFFFFF1FF, 6, 7, 8}),
                SourceOf(family, sample + "}", 3, {0, 0, 0, 0xFFF00FFF | levels, 0, 0, 0, 0, 0xFFFFFFFF, 6, 7, 8}, {},
                         Switch::AnisoFiltering));
    // The code replaces the top two bits of the sampler's last word, which are 2 at first. Codes
    // 1, 2 and 4 put 0, 1 and 3 there; 9 is out of that range and gives 0.
    for (uint32_t code : {1, 2, 4, 9})
      EXPECT_EQ((std::vector<uint32_t>{5, 6, 7, 0x3FFFFFFF | (code <= 4 ? code - 1 : 0) << 30}),
                SourceOf(family, sample + " samplerWord3Code=" + std::to_string(code) + "}", 3,
                         {0, 0, 0, 0, 0, 0, 0, 0, 5, 6, 7, 0xBFFFFFFF}, {}, Switch::NonIeee));
  }
}

// A flat image gets a second coordinate, the texels' middle, and gradients along it that are 0.
TEST(Expand, AddressesOfFlatImages) {
  // Both are 0.5, as a float and as a half in the upper 16 bits of a dword, where the second
  // coordinate goes when addresses are packed.
  constexpr uint32_t kHalf = 0x3F000000, kHalf16 = 0x38000000;
  const struct {
    const char *opcode, *form;
    // With gradients, {1, 2, 3} becomes {1, 0, 2, 0, 3, 0.5}: a 0 after each gradient and the
    // middle after the coordinate. Unnormalized coordinates get 0 instead of 0.5. Packed offsets
    // lose their middle one, so 0x3F3F3F becomes 0x3F003F. In 16-bit addresses, 0xBAD stands in
    // upper halves that nobody may read, and must not survive; a layer moves on to the next dword,
    // where a level joins it, as in 0x30002.
    std::vector<uint32_t> address, expected;
  } cases[] = {
      {"IMAGE_SAMPLE_D", "dimension=1", {1, 2, 3}, {1, 0, 2, 0, 3, kHalf}},
      {"IMAGE_SAMPLE_CD", "dimension=8 hasOffsets=1 extraDword1=1", {0x3F3F3F, 9, 1, 2, 3, 4}, {0x3F003F, 9, 1, 0, 2, 0, 3, kHalf, 4}},
      {"IMAGE_SAMPLE_L", "dimension=8 unnormalized=1", {1, 2, 3}, {1, 0, 2, 3}},
      {"IMAGE_SAMPLE", "dimension=1 imageFlags=4", {0xBAD0001}, {kHalf16 | 1}},
      {"IMAGE_SAMPLE", "dimension=8 imageFlags=4", {0x20001}, {kHalf16 | 1, 2}},
      {"IMAGE_SAMPLE_L", "dimension=8 imageFlags=4", {0x20001, 0xBAD0003}, {kHalf16 | 1, 0x30002}},
      {"IMAGE_SAMPLE_L", "dimension=8 imageFlags=4 extraValue=1", {0x20001, 0x40003}, {kHalf16 | 1, 0x30002, 4}},
      {"IMAGE_SAMPLE_D", "dimension=1 imageFlags=4", {0xBAD0001, 0xBAD0002, 3}, {1, 2, kHalf16 | 3}},
  };
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const auto& c : cases) {
      // Packed addresses are tried only on families that have them.
      if (strstr(c.form, "imageFlags") && !SCTargetConstants(family).HasA16ImageAddresses()) continue;
      EXPECT_EQ(c.expected, SourceOf(family, "v1 = " + std::string(c.opcode) + " v[0]:" + std::to_string(4 * c.address.size()) +
                                                 ", _, s[16]:32, s[24]:16 {channels=1/0/0/0 " + c.form + "}",
                                     0, {}, c.address, Switch::DepthTextures1D))
          << family << " " << c.opcode << " " << c.form;
    }
}

// One lane adds for all, and each gets what it would have found had they come one by one.
TEST(Expand, CountersOfBuffers) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const std::string name : {"APPEND", "CONSUME"})
      for (uint32_t each : {1, 3}) {
        sctest::OneOperation count(family, "BUFFER_" + name + " %0, 0, " + std::to_string(each) + ", s[16]:16 {glc=1}", {4}, 4);
        // Eight lanes run, 4 to 7 and 12 to 15, with a gap between them, so counting by lane
        // number would give wrong results.
        count.running = 0xF0F0;
        count.prepare = [](sctest::Executor& run) {
          run.GiveZeros();
          run.memory.Map(0x1000, 64), run.memory.Word(0x1000) = 100;
          uint32_t* s = run.waves[0].scalar;
          s[16] = 0x1000, s[17] = 0, s[18] = 64, s[19] = 0;
        };
        const std::vector<uint64_t> results = count.Run({std::vector<uint64_t>(16, 0)});
        // Appending returns values from before the addition, consuming those from after the
        // subtraction. With 3 for each lane, the lanes get 100, 103 and so on up to 121, or 76 up
        // to 97.
        const uint32_t first = name == "APPEND" ? 100 : 100 - 8 * each;
        for (uint32_t lane = 0, before = 0; lane < 16; ++lane) {
          if (!(count.running >> lane & 1)) continue;
          // The count of earlier lanes grows only here, past the check above, so lanes that are
          // off don't use up a number.
          EXPECT_EQ(first + each * before++, results[lane]) << family << " " << name;
        }
      }
}

// Where a wave runs: fields of a register, put together.
TEST(Expand, HardwareIds) {
  const struct { const char *name, *oldest, *others; } cases[] = {
      {"S_GET_CU_ID", "2A04", "3204"}, {"S_GET_QUEUE_ID", "1604", "1604"}, {"S_GET_SE_ID", "344", "B44"},
      {"S_GET_SH_ID", "B04", "1304"}, {"S_GET_SIMD_ID", "904 2A04 <<2", "904 3204 <<2"}, {"S_GET_STATE_ID", "16C4", "16C4"},
      {"S_GET_TG_ID", "1C04", "1C04"}, {"S_GET_WAVE_ID", "2804 2A04 <<6", "2804 3204 <<6"},
      {"S_GET_WAVE_ID_IN_CU", "904 1804 <<2", "904 1804 <<2"},
  };
  // Family 1 is compared with the first column, 2 and 7 with the second.
  for (uint32_t family : {1, 2, 7})
    for (const auto& c : cases) {
      sctest::ComputeShader shader(family);
      SCCFG* cfg = shader.Read("s1 = " + std::string(c.name) + "\nS_ENDPGM");
      ExpandLate(&shader.compiler);
      std::string steps;
      for (const SCInst* inst : cfg->GetMainEntryBlock()->insts) {
        char text[16] = "";
        // The register operand is printed in hexadecimal, as the table has it. Each instruction
        // adds one word, so the text also fixes the order of the reads.
        if (inst->opcode == op::S_GETREG_B32) snprintf(text, sizeof text, "%X ", inst->GetSrc(0)->immLow);
        if (inst->opcode == op::S_LSHL_B32) snprintf(text, sizeof text, "<<%u ", inst->GetSrc(1)->immLow);
        // This instruction shifts by 2 and adds at once. Writing it like a separate shift lets one
        // expected text serve chips with and without it; separate additions add no text.
        if (inst->opcode == op::S_LSHL2_ADD_U32) strcpy(text, "<<2 ");
        steps += text;
      }
      EXPECT_EQ((family == 1 ? c.oldest : c.others) + std::string(" "), steps) << family << " " << c.name;
    }
}

}  // namespace
