// Where user data lies: in registers as long as they suffice, in tables, or where the client wants it.
#include <set>

#include "sc/compile_il.h"
#include "sc/compute_shader.h"
#include "sc/executor.h"
#include "sc/families.h"
#include "sc/il_translation.h"
#include "sc/table_client.h"
#include "sc/target/shader_interface.h"
#include "sc/target/target_constants.h"

using namespace sc;

namespace {

// Holds what a layout test needs without running the whole compiler. A test states its wishes with
// Need, has LayOut turn them into registers and tables, and then asks with Load for single
// elements. What these steps put into the program gathers in entry, where Code reads it.
struct UserData {
  sctest::ComputeShader shader{4};
  // The description keeps a bare pointer to these eight elements and their number, so a test may
  // overwrite them but must not resize the vector.
  std::vector<UserDataElement> elements = std::vector<UserDataElement>(8);
  SCInterface* interface;
  SCBlock* entry;

  // By default the client takes elements in registers and descriptors in a table; a test that
  // wants less, or a layout of its own, passes other flags. The order matters: the block comes
  // from the graph that Read makes, and the interface is given a compiler that already has both
  // its description and its graph.
  explicit UserData(uint32_t flags = SCLaunchImmediateSupport | SCLaunchSrdTableSupport) {
    shader.description[0].launchModeFlags = flags;
    shader.description[0].userElements = elements.data();
    shader.description[0].userElementCapacity = elements.size();
    shader.compiler.cfg = shader.Read("S_ENDPGM");
    // A block apart from the one with S_ENDPGM, so that Code shows nothing but what the interface
    // has added.
    entry = shader.compiler.cfg->NewBlock();
    // It lives in the compiler's arena, hence there is no delete for it here.
    interface = new (shader.compiler.compileArena()) SCInterface(&shader.compiler);
  }
  // One line for each instruction in the order of the block, so a comparison with the text checks
  // the order as well as the registers.
  std::string Code() const {
    std::string text;
    for (SCInst* inst : entry->insts) text += PrintInst(inst) + "\n";
    return text;
  }
};

// The wishes come in the order 1, 4 and 4 dwords, but the layout puts the fours first: the UAV in
// s0 to s3, the constant buffer in s4 to s7 and the single dword in s8, 9 registers in all. In the
// printed text the number behind the colon is a size in bytes, 16 for four registers.
TEST(UserData, AFewElementsLieInRegisters) {
  UserData data;
  data.interface->Need(SCElementKind::GwsBase, 0, 1);
  data.interface->Need(SCElementKind::ConstBuffer, 1, 4);
  data.interface->Need(SCElementKind::Uav, 11, 4);
  EXPECT_EQ(9u, data.interface->LayOut(data.entry));
  // An element that lies in registers needs no load: the result is the input value itself, and the
  // text below has no fourth instruction.
  EXPECT_EQ(data.interface->Load(SCElementKind::Uav, 11, 4, data.entry)->GetDst()->reg, 0);
  EXPECT_EQ("s[0]:16 = INPUT_VALUE {markerKind=5 markerValue=11}\n"
            "s[4]:16 = INPUT_VALUE {markerKind=3 markerValue=1}\n"
            "s[8] = INPUT_VALUE {markerKind=10}\n",
            data.Code());
}

// Forty-one descriptors of 4 dwords would take 164 registers. The constant buffer keeps s0 to s3,
// while the UAVs share one table whose address takes s4 and s5, which makes 6. A slot of that
// table has 32 bytes although a descriptor has 16, so UAV 39 lies at 39 * 32 = 1248.
TEST(UserData, ManyComeThroughATable) {
  UserData data;
  data.interface->Need(SCElementKind::ConstBuffer, 1, 4);
  for (uint32_t i = 0; i < 40; ++i) data.interface->Need(SCElementKind::Uav, i, 4);
  EXPECT_EQ(6u, data.interface->LayOut(data.entry));
  data.interface->Load(SCElementKind::Uav, 39, 4, data.entry);
  EXPECT_EQ("s[4]:8 = INPUT_VALUE {markerKind=18}\n"
            "s[0]:16 = INPUT_VALUE {markerKind=3 markerValue=1}\n"
            "s0:16 = S_LOAD_DWORD s[4], 1248, 0\n",
            data.Code());
}

// Five descriptors want 20 registers, and without the flag for tables there is nowhere else to put
// them. LayOut gives up by an exception, and the reason can still be read from the compiler
// afterwards.
TEST(UserData, AClientWithoutTablesGetsNone) {
  UserData data(SCLaunchImmediateSupport);
  for (uint32_t i = 0; i < 5; ++i) data.interface->Need(SCElementKind::Uav, i, 4);
  EXPECT_THROW(data.interface->LayOut(data.entry), CompileAborted);
  EXPECT_EQ(uint32_t(SCFatalUserDataLayout), data.shader.compiler.errorCode);
}

// The rows are written before LayOut, which then has nothing to choose. Its result is the end of
// the highest register in use, 8 + 4 = 12, even though s0, s1 and s4 to s7 stay unused. UAV 3 is
// found through the client's table, again with 32 bytes for each slot: 3 * 32 = 96.
TEST(UserData, AClientsOwnLayoutIsFollowed) {
  UserData data(SCLaunchExternalInterface);
  data.elements[0] = {2, 1, 8, 4, 0};    // IMM_CONST_BUFFER 1 in registers 8 to 11
  data.elements[1] = {23, 0, 2, 2, 0};   // PTR_UAV_TABLE in 2 and 3
  EXPECT_EQ(12u, data.interface->LayOut(data.entry));
  EXPECT_EQ(8, data.interface->Load(SCElementKind::ConstBuffer, 1, 4, data.entry)->GetDst()->reg);
  EXPECT_EQ(96u, data.interface->Load(SCElementKind::Uav, 3, 4, data.entry)->GetSrc(1)->immLow);
}

// Single constants of a buffer can lie in registers themselves, or in a table.
const char kReadsConstants[] = R"(il_cs_2_0
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 8, 0, 0
uav_raw_store_id(0) mem0.xy, l0.x, cb1[2].yz
uav_raw_store_id(0) mem0.x, l0.y, cb1[3].x
endmain
end
)";
// Values for the dataClass of a client's element. They are a different numbering from
// SCElementKind: a constant buffer is 2 here, but shows up as markerKind 3 in the instructions
// above.
enum Class { ConstBuffer = 2, Uav = 4, Constants = 5, ExtendedUserData = 25 };

// The program copies three constants to the bytes 0, 4 and 8 of the UAV. Two of them lie in
// registers and one in a table, so the stored 11, 22 and 33 tell whether each was fetched from its
// own place.
TEST(UserData, ConstantsOfAClientsLayout) {
  const IlTranslation il(kReadsConstants);
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t level : {0, 2}) {
      sctest::IlCompile compile;
      // Odd families compile with this option and even ones without it, so the loop meets both
      // settings.
      if (family % 2) compile.named.TurnOn("DirectRoute");
      compile.description[0].launchModeFlags = SCLaunchExternalInterface;
      // The id of a constant has the buffer from bit 20 on and the dword within it below: cb1[2].y
      // is 2 * 4 + 1 = 9. Bits from 24 on in the fourth field name a table, and the third field is
      // then a dword of that table instead of a register. The last row thus means dword 5 of table
      // 1, whose address the row before it puts in s4 and s5.
      const UserDataElement elements[] = {{Uav, 0, 0, 4, 0},
                                          {Constants, 1 << 20 | 2 << 2 | 1, 6, 2, 0},  // cb1[2].yz
                                          {ExtendedUserData, 1, 4, 2, 0},
                                          {Constants, 1 << 20 | 3 << 2, 5, 1 | 1 << 24, 0}};  // cb1[3].x
      std::copy(std::begin(elements), std::end(elements), compile.elements.begin());
      // The list of elements may be longer than what was copied; this number says how many rows
      // count.
      compile.description[0].userElementCapacity = 4;
      ASSERT_EQ(0u, compile.Run(family, il.words, level)) << compile.step << compile.client.printed;

      // The compiled code is really executed, on memory and registers that the test fills just as
      // the layout promised.
      sctest::Executor run(family, compile.client.code);
      run.memory.Map(0x1000, 64);
      run.memory.Map(0x2000, 64);
      run.memory.Word(0x2000 + 4 * 5) = 33;
      // In the order of the layout: s0 to s3 describe the 64 bytes at 0x1000, s4 and s5 hold the
      // table's address, and s6 and s7 are the constants themselves.
      const uint32_t registers[] = {0x1000, 0, 64, 0x24FAC, 0x2000, 0, 11, 22};
      std::copy(std::begin(registers), std::end(registers), run.waves[0].scalar);
      // Registers 126 and 127 are the mask of active lanes. A group of one thread needs the lowest
      // bit alone.
      run.waves[0].scalar[126] = 1, run.waves[0].scalar[127] = 0;
      ASSERT_EQ("", run.Run()) << family;
      EXPECT_EQ(11u, run.memory.Word(0x1000)) << family;
      EXPECT_EQ(22u, run.memory.Word(0x1004)) << family;
      EXPECT_EQ(33u, run.memory.Word(0x1008)) << family;
    }
}

// Only code that is left at the end can miss an element: not this, which reads a table that isn't there, and a UAV that
// the client doesn't know.
TEST(UserData, DeadCodeMissesNothing) {
  // The first lines leave r0.x between 0 and 3, so 7 < r0.x can never hold and both loads go away
  // with the branch. It takes an optimizer that knows the range of a masked value to see this,
  // which is why level 2 is used.
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_raw_uav_id(0)
dcl_raw_uav_id(1)
dcl_raw_uav_id(2)
dcl_literal l0, 0, 3, 7, 0
iand r0.x, vTidInGrpFlat.x, l0.y
ilt r0.y, l0.z, r0.x
if_logicalnz r0.y
uav_raw_load_id(1) r0.x, l0.x
uav_raw_load_id(2) r0.y, l0.x
iadd r0.x, r0.x, r0.y
endif
uav_raw_store_id(0) mem0.x, l0.x, r0.x
endmain
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    sctest::IlCompile compile;
    compile.description[0].launchModeFlags = SCLaunchExternalInterface;
    // UAV 1 is said to lie in table 1, yet no row gives that table's address; UAV 2 has no row at
    // all. Were either load still there at the end, the compile could not succeed.
    compile.elements[0] = {Uav, 0, 0, 4, 0}, compile.elements[1] = {Uav, 1, 0, 4 | 1 << 24, 0};
    compile.description[0].userElementCapacity = 2;
    EXPECT_EQ(0u, compile.Run(family, il.words, 2)) << family << compile.step;
  }
}

// A table has an address or a descriptor, whose upper half tells more than that. One pointer may lead to another.
TEST(UserData, TablesOfAClientsLayout) {
  // The number read from UAV 1 and the constant go to the first two dwords of UAV 0. Every case
  // below describes the same two UAVs and differs just in the way to their table, so the expected
  // 7 and 9 are the same throughout.
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 1
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_raw_uav_id(1)
dcl_literal l0, 0, 0, 0, 0
uav_raw_load_id(1) r0.x, l0.x
mov r0.y, cb1[0].x
uav_raw_store_id(0) mem0.xy, l0.x, r0
endmain
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  // Slots in the table are 8 dwords apart, the 32 bytes seen in the layouts above. The flag in an
  // id says that the table is given by a descriptor; for a plain UAV table the count of 2 or 4
  // registers tells this.
  constexpr uint32_t kUavTable = 23, kIndirectUav = 28, kFlag = 1u << 31, kFormat = 0x24FAC, kDwords = 8;
  constexpr uint32_t kTable = 0x2000, kPointer = 0x3000, kStride = 4 << 16;
  // The stride sits in the upper half of the descriptor's second dword. Code that took the first
  // two dwords for a plain address would get 0x40000 as the high part and read far away from
  // 0x2000.
  const std::vector<uint32_t> address = {kTable, 0}, descriptor = {kTable, kStride, 64, kFormat};
  // The first two cases have the table's address or descriptor in registers. In the next two the
  // registers hold a pointer, always of 2 dwords, and pointedTo is what lies there: address or
  // descriptor, depending on the flag. The last case reaches the same slots as single elements of
  // an extended table, at its dwords 0 and 8.
  const struct {
    std::vector<UserDataElement> elements;
    std::vector<uint32_t> registers, pointedTo;
  } cases[] = {{{{kUavTable, 0, 0, 2, 0}}, address, {}},
               {{{kUavTable, 0, 0, 4, 0}}, descriptor, {}},
               {{{kIndirectUav, 0, 0, 2, 0}}, {kPointer, 0}, address},
               {{{kIndirectUav, kFlag, 0, 2, 0}}, {kPointer, 0}, descriptor},
               {{{ExtendedUserData, 1 | kFlag, 0, 4, 0},
                 {Uav, 0, 0, 4 | 1 << 24, 0},
                 {Uav, 1, kDwords, 4 | 1 << 24, 0}},
                descriptor,
                {}}};
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (const auto& c : cases) {
      sctest::IlCompile compile;
      compile.description[0].launchModeFlags = SCLaunchExternalInterface;
      *std::copy(c.elements.begin(), c.elements.end(), compile.elements.begin()) = {Constants, 1 << 20, 4, 1, 0};
      // One more than the case has, for the constant cb1[0].x, which the line above puts in
      // register 4 right behind the copied rows.
      compile.description[0].userElementCapacity = c.elements.size() + 1;
      ASSERT_EQ(0u, compile.Run(family, il.words, 2)) << compile.step << compile.client.printed;
      sctest::Executor run(family, compile.client.code);
      for (uint32_t at : {0x1000u, kTable, kPointer}) run.memory.Map(at, 64);
      // UAV 1 is a window into UAV 0: it starts 16 bytes later and ends at the same place. The 7
      // at 0x1010 is therefore its first dword, out of the way of the results.
      const uint32_t uavs[2][4] = {{0x1000, 0, 64, kFormat}, {0x1010, 0, 48, kFormat}};
      // Words 0 to 3 of each descriptor go to the start of its slot: i = 6 is word 2 of UAV 1 and
      // lands in dword 8 * 1 + 2 = 10.
      for (uint32_t i = 0; i < 8; ++i) run.memory.Word(kTable + 4 * (kDwords * (i / 4) + i % 4)) = uavs[i / 4][i % 4];
      for (uint32_t i = 0; i < c.pointedTo.size(); ++i) run.memory.Word(kPointer + 4 * i) = c.pointedTo[i];
      run.memory.Word(0x1010) = 7;
      // No case fills more than four registers, so register 4 stays free for the constant.
      std::copy(c.registers.begin(), c.registers.end(), run.waves[0].scalar);
      run.waves[0].scalar[4] = 9;
      run.waves[0].scalar[126] = 1, run.waves[0].scalar[127] = 0;
      ASSERT_EQ("", run.Run()) << family << " " << &c - cases;
      EXPECT_EQ(7u, run.memory.Word(0x1000)) << family << " " << &c - cases;
      EXPECT_EQ(9u, run.memory.Word(0x1004)) << family << " " << &c - cases;
    }
}

// A buffer's words can lie there, too, from any of them on. Lanes may each want another one.
TEST(UserData, BuffersInAClientsLayout) {
  // Each thread reads buffer 3 at an offset of its own, (thread * 3 * 4) & 12, and then at the
  // fixed bytes 4, 12 and 32. The last is past the four words that the client has laid out and
  // must give 0. Four dwords for each thread go to the UAV at 16 * thread.
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_raw_uav_id(0)
dcl_literal l0, 4, 3, 12, 32
imul r0.x, vTidInGrpFlat.x, l0.y
imul r0.x, r0.x, l0.x
iand r0.x, r0.x, l0.z
srv_raw_load_ext r1.x, r0.x, l0.y
srv_raw_load_ext r2.x, l0.x, l0.y
mov r1.y, r2.x
srv_raw_load_ext r2.x, l0.z, l0.y
mov r1.z, r2.x
srv_raw_load_ext r2.x, l0.w, l0.y
mov r1.w, r2.x
imul r0.y, vTidInGrpFlat.x, l0.x
imul r0.y, r0.y, l0.x
uav_raw_store_id(0) mem0, r0.y, r1
endmain
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  enum { BufferWords = 35 };
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t level : {0, 2})
      for (uint32_t variant = 0; variant < 4; ++variant) {
        // Bit 0 of the variant puts the words in a table instead of registers. The upper bit
        // leaves out the buffer's first word, so that the layout begins with word 1.
        const uint32_t table = variant & 1, first = variant / 2;
        sctest::IlCompile compile;
        compile.description[0].launchModeFlags = SCLaunchExternalLogicalBinding;
        // The last row has the buffer from bit 20 on in its id and the first word that is present
        // below. Its place and count move along: variant 3 has words 1 to 3 at the dwords 6 to 8
        // of table 1, variant 2 has them in s9 to s11.
        const UserDataElement elements[] = {{Uav, 0, 0, 4, 0},
                                            {ExtendedUserData, 1, 4, 2, 0},
                                            {BufferWords, 3 << 20 | first, (table ? 5 : 8) + first, (4 - first) | table << 24, 0}};
        std::copy(std::begin(elements), std::end(elements), compile.elements.begin());
        compile.description[0].userElementCapacity = 3;
        ASSERT_EQ(0u, compile.Run(family, il.words, level)) << compile.step << compile.client.printed;

        sctest::Executor run(family, compile.client.code);
        run.memory.Map(0x1000, 64);
        run.memory.Map(0x2000, 64);
        const uint32_t registers[] = {0x1000, 0, 64, 0x24FAC, 0x2000, 0, 0, 0, 5, 6, 7, 8};
        std::copy(std::begin(registers), std::end(registers), run.waves[0].scalar);
        for (uint32_t i = 0; i < 4; ++i) run.memory.Word(0x2000 + 4 * (5 + i)) = 5 + i;
        // The registers would hold the same numbers as the table. Clearing them makes a program
        // that looks in the wrong place fail.
        if (table) std::fill_n(run.waves[0].scalar + 8, 4, 0);
        // Register v0 holds the thread's number in its group. Lanes beyond the fourth get one too,
        // but the mask of 15 keeps them from running.
        for (uint32_t lane = 0; lane < 64; ++lane) run.waves[0].vector[0][lane] = lane;
        run.waves[0].scalar[126] = 15, run.waves[0].scalar[127] = 0;
        ASSERT_EQ("", run.Run()) << family;
        const uint32_t chosen[] = {5, 8, 7, 6};                    // at the bytes 0, 12, 8 and 4
        for (uint32_t lane = 0; lane < 4; ++lane) {
          // Lane 0 reads byte 0, which is before the first word if that one was left out. From
          // registers this must give 0, although s8 still holds the 5. In the table the word lies
          // in memory just in front of the others, and the test expects the load to find it.
          const bool isBefore = first && !table && !lane;
          const uint32_t expected[] = {isBefore ? 0 : chosen[lane], 6, 8, 0};
          for (uint32_t c = 0; c < 4; ++c)
            EXPECT_EQ(expected[c], run.memory.Word(0x1000 + 16 * lane + 4 * c)) << family << " " << lane << " " << c;
        }
      }
}

// Ranges of descriptors, from which registers choose; and single constants, if an option allows it there. They lie in
// registers or in a table.
TEST(UserData, ChoicesInAClientsLayout) {
  // A thread first reads from byte 32 of UAV 0 which descriptor to use, then loads its own dword
  // through it. To this it adds the y of cb1[1] or cb1[2], by the lowest bit of its number. As the
  // layout has cb1[1] alone, odd threads must get 0 for the constant.
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_raw_uav_id(7)
dcl_literal l0, 4, 32, 1, 0
imul r0.x, vTidInGrpFlat.x, l0.x
uav_raw_load_id(0) r1.x, l0.y
uav_raw_load_ext_id(7) r2.x, r0.x, r1.x
iand r1.y, vTidInGrpFlat.x, l0.z
mov r3, cb1[r1.y+1]
iadd r2.x, r2.x, r3.y
uav_raw_store_id(0) mem0.x, r0.x, r2.x
endmain
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  constexpr uint32_t kFormat = 0x24FAC, kFirst = 5, kCount = 2;
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t variant = 0; variant < 16; ++variant) {
      // The four bits of the variant are, from the lowest: table or registers, addresses or whole
      // descriptors, the level, and which of the two buffers is chosen. Variant 9, for instance,
      // takes the second buffer by a full descriptor in a table at level 0.
      const bool table = variant & 1, isAddress = variant & 2;
      const uint32_t level = variant & 4 ? 2 : 0, chosen = variant / 8, dwords = isAddress ? 2 : 4;
      sctest::IlCompile compile;
      compile.description[0].launchModeFlags = SCLaunchExternalLogicalBinding;
      compile.SetOption(SCOption_ESKEL_ENABLE_DYNAMIC_REFERENCED_CB);
      // Places are dwords of the table or numbers of registers. With registers the constants take
      // s4 to s7 and the range begins at s8, so that two full descriptors end at s15, the last of
      // the sixteen.
      const uint32_t place = table ? 1 << 24 : 0, range = table ? 3 : 8, constants = table ? 20 : 4;
      // The range covers the UAVs 5 and 6. Its id has the first of them, and from bit 24 on the
      // dwords of one entry less one: 3 for descriptors, 1 for addresses. The count is for both
      // entries together, and the 7 in the last field ties the range to the program's UAV 7.
      const UserDataElement elements[] = {{Uav, 0, 0, 4, 0},
                                          {Uav, kFirst | (dwords - 1) << 24, range, kCount * dwords | place, 7},
                                          {Constants, 1 << 20 | 1 << 2, constants, 4 | place, 0},      // cb1[1]
                                          {ExtendedUserData, 1, 4, 2, 0}};
      std::copy(std::begin(elements), std::end(elements), compile.elements.begin());
      // Without a table the row for its address is left out, since the constants occupy s4 and s5
      // then.
      compile.description[0].userElementCapacity = table ? 4 : 3;
      ASSERT_EQ(0u, compile.Run(family, il.words, level)) << compile.step << compile.client.printed;

      sctest::Executor run(family, compile.client.code);
      run.memory.Map(0x1000, 64);
      run.memory.Map(0x2000, 256);
      uint32_t registers[16] = {0x1000, 0, 64, kFormat, 0x2000};
      // Writes to the place that the layout means by the same number, so the filling below need
      // not care which variant runs.
      auto put = [&](uint32_t at, uint32_t value) { table ? run.memory.Word(0x2000 + 4 * at) = value : registers[at] = value; };
      for (uint32_t i = 0; i < kCount; ++i) {
        const uint32_t buffer = 0x3000 + 0x100 * i, words[] = {buffer, 0, 16, kFormat};
        run.memory.Map(buffer, 16);
        for (uint32_t lane = 0; lane < 4; ++lane) run.memory.Word(buffer + 4 * lane) = 100 * i + lane;
        // With addresses, just the first two words of each descriptor are stored, and the next
        // entry follows directly behind them.
        for (uint32_t d = 0; d < dwords; ++d) put(range + i * dwords + d, words[d]);
      }
      for (uint32_t i = 0; i < 4; ++i) put(constants + i, 1000 * i);
      // The choice is an id of the client's range, 5 or 6, not an index that starts at 0. The
      // results take the bytes 0 to 15 and leave this dword alone.
      run.memory.Word(0x1000 + 32) = kFirst + chosen;
      std::copy(std::begin(registers), std::end(registers), run.waves[0].scalar);
      for (uint32_t lane = 0; lane < 64; ++lane) run.waves[0].vector[0][lane] = lane;
      run.waves[0].scalar[126] = 15, run.waves[0].scalar[127] = 0;
      ASSERT_EQ("", run.Run()) << family << " " << variant;
      // With the second buffer chosen, thread 2 gets 100 + 2 + 1000 = 1102 and thread 3 gets 100 +
      // 3 = 103.
      for (uint32_t lane = 0; lane < 4; ++lane)
        EXPECT_EQ(100 * chosen + lane + (lane & 1 ? 0 : 1000), run.memory.Word(0x1000 + 4 * lane)) << family << " " << variant;
    }
}

// The driver's own buffers: where functions, objects and positions of samples lie. It names them, or, with ranges, has them
// in its own tables.
TEST(UserData, BuffersOfTheDriver) {
  // Each of the four results depends on another of the driver's buffers: x on the function that
  // the interface pointer leads to, y on two fields of objects, z on a sample position of the
  // target and w on one of image 6. A wrong component thus points to the buffer that was missed.
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_raw_uav_id(0)
dcl_resource_id(6)_type(2dmsaa)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_literal l0, 16, 1, 2, 5
dcl_function_table_id(0) = {10}
dcl_function_table_id(1) = {11}
dcl_interface_ptr_id(2)_dynamic(0)[1][1] = {0, 1}
imul r0.x, vTidInGrpFlat.x, l0.x
fcall_id(2) vTidInGrpFlat.x, 0
mov r2, this[r0.x+3]
mov r3, this[5]
iadd r1._y, r2.x, r3.y
samplepos_rasterizer r3, l0.y
mov r1.__z, r3.x
samplepos_resource(6) r3, l0.z
mov r1.___w, r3.y
uav_raw_store_id(0) mem0, r0.x, r1
endmain
func 10
mov r1, l0.y
ret
endfunc
func 11
mov r1, l0.z
ret
endfunc
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  enum { Resource = 0, PsoTable = 33, GlobalTable = 24 };
  // Numbers under which the driver's buffers are named as elements, if they don't come through
  // tables.
  constexpr uint32_t kInterfaces = 17, kSampleTable = 19, kSamplePositions = 22;
  constexpr uint32_t kFunctions = 0x3000, kObjects = 0x4000, kSamples = 0x5000, kPositions = 0x6000, kFormat = 0x24FAC;
  // The second way differs from the first in one point: the buffer of functions and objects is
  // asked for as a UAV instead of a constant buffer.
  enum Way { Named, NamedAsUavs, InTables };
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t level : {0, 2})
      for (Way way : {Named, NamedAsUavs, InTables}) {
        sctest::IlCompile compile;
        SCShaderDescription& stage = compile.description[0];
        stage.numUserDataAvailable = 32;
        stage.word(53) = kSampleTable, stage.word(54) = kSamplePositions;
        // Functions and objects share one buffer when they are named. These are their offsets in
        // it, so the objects begin at 0x1000.
        stage.word(57) = 0, stage.word(58) = kObjects - kFunctions;
        stage.word(59) = way == NamedAsUavs;
        stage.word(63) = 8;  // positions of a pattern of samples
        // Here the client fixes where the addresses of the two tables lie. In the other ways the
        // compiler makes the layout, and its list of elements is what the test goes by later.
        if (way == InTables) {
          stage.launchModeFlags = SCLaunchExternalLogicalBinding;
          const UserDataElement elements[] = {
              {Uav, 0, 0, 4, 0}, {PsoTable, 0, 4, 2, 0}, {GlobalTable, 0, 6, 2, 0}, {Resource, 6, 8, 8, 0}};
          std::copy(std::begin(elements), std::end(elements), compile.elements.begin());
          stage.userElementCapacity = std::size(elements);
        }
        ASSERT_EQ(0u, compile.Run(family, il.words, level)) << compile.step << compile.client.printed;

        sctest::Executor run(family, compile.client.code);
        auto buffer = [&](uint32_t address) {
          // Some families count a buffer's size in bytes, others in records. With a stride of 16,
          // 0x400 records are the same 0x4000 bytes.
          const bool bytes = sc::SCTargetConstants(family).UsesByteRecordCount();
          return std::vector<uint32_t>{address, 16 << 16, bytes ? 0x4000u : 0x400u, kFormat};
        };
        for (uint32_t address : {0x1000, 0x2000, 0x2800}) run.memory.Map(address, 0x400);
        // One mapping covers the functions, objects, samples and positions, which follow each
        // other at steps of 0x1000.
        run.memory.Map(kFunctions, 0x4000);
        auto word = [&](uint32_t address) -> uint32_t& { return run.memory.Word(address); };
        // Entries alternate between the two function tables, so even threads call function 10 and
        // get 1, odd ones function 11 and get 2.
        for (uint32_t i = 0; i < 4; ++i) word(kFunctions + 4 * (2 + i)) = i % 2;
        for (uint32_t i = 0; i < 60; ++i) word(kObjects + 16 * i) = 100 * i, word(kObjects + 16 * i + 4) = i;
        // The target has four samples, from position 30 on, and the image pattern 3.
        for (uint32_t row : {0, 128}) word(kSamples + 16 * row) = 4, word(kSamples + 16 * row + 4) = 30;
        // The positions of image 6 begin at 24, which is also its pattern 3 times the 8 positions
        // of a pattern. Sample 2 is then position 26, with the y 2026.
        word(kSamples + 16 * 6 + 4) = 24;
        for (uint32_t i = 0; i < 60; ++i)
          word(kPositions + 16 * i) = 1000 + i, word(kPositions + 16 * i + 4) = 2000 + i;
        const auto put = [&](uint32_t address, const std::vector<uint32_t>& words) {
          for (uint32_t i = 0; i < words.size(); ++i) word(address + 4 * i) = words[i];
        };
        // Contents for each element that may be asked for, by class and id. Entries that a way
        // doesn't use do no harm, as the loop below looks up just the elements that the compile
        // has reported.
        const std::map<std::pair<uint32_t, uint32_t>, std::vector<uint32_t>> data = {
            {{Uav, 0}, {0x1000, 0, 0x400, kFormat}},
            {{PsoTable, 0}, {0x2000, 0}},
            {{GlobalTable, 0}, {0x2800, 0}},
            {{Resource, 6}, {0, 1 << 20, 0, 2 << 16, 3u << 27, 0, 3, 0}},
            {{way == NamedAsUavs ? Uav : ConstBuffer, kInterfaces}, buffer(kFunctions)},
            {{ConstBuffer, kSampleTable}, buffer(kSamples)},
            {{ConstBuffer, kSamplePositions}, buffer(kPositions)}};
        // Descriptors at their fixed dwords in the driver's two tables. They are written in every
        // way, but a program gets the tables' addresses only if the layout has them.
        put(0x2000 + 4 * 8, buffer(kSamples));
        put(0x2000 + 4 * 16, buffer(kFunctions));
        put(0x2000 + 4 * 20, buffer(kObjects));
        put(0x2800 + 4 * 48, buffer(kPositions));
        for (const UserDataElement& element : compile.elements) {
          const auto words = data.find({element.dataClass, element.id});
          // An element that the test has no data for ends it here, before the lookup is
          // dereferenced.
          ASSERT_NE(data.end(), words) << element.dataClass << " " << element.id;
          std::copy_n(words->second.begin(), element.count(), run.waves[0].scalar + element.start);
        }
        for (uint32_t lane = 0; lane < 64; ++lane) run.waves[0].vector[0][lane] = lane;
        run.waves[0].scalar[126] = 15, run.waves[0].scalar[127] = 0;
        ASSERT_EQ("", run.Run()) << family << " " << way;
        for (uint32_t lane = 0; lane < 4; ++lane) {
          // Thread 1 should store 2, then 100 * (16 + 3) + 5 = 1905, then 1000 + 30 + 1 = 1031 and
          // 2026.
          const uint32_t expected[] = {1 + lane % 2, 100 * (16 * lane + 3) + 5, 1031, 2026};
          for (uint32_t c = 0; c < 4; ++c)
            EXPECT_EQ(expected[c], word(0x1000 + 16 * lane + 4 * c))
                << family << " " << level << " " << way << " " << c;
        }
      }
}

// Constants that the client knows decide branches, as far as the program doesn't define them itself. Denormal ones are 0.
TEST(UserData, KnownConstantsDecideBranches) {
  // r1 starts as 0, 1, 2, 3. As 1 < 2, x becomes 3, and b0 adds 1: 4. The program's own c7 is 5
  // and not equal to c5, so y stays 1. c8 is denormal and equals c9, so z becomes 0. b1 is false,
  // and two rounds of the loop lift w from 3 to 5.
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 1
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 2, 3
def c7, 5.0, 0.0, 0.0, 0.0
mov r1, l0
ifc_relop(lt) c5, c6
mov r1.x, l0.w
endif
ifc_relop(eq) c7, c5
mov r1.y, l0.x
endif
ifc_relop(eq) c8, c9
mov r1.z, l0.x
endif
ifnz b1
mov r1.w, l0.y
endif
loop i0
iadd r1.w, r1.w, l0.y
endloop
iadd r1.x, r1.x, b0
uav_raw_store_id(0) mem0, l0.x, r1
endmain
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  const auto bits = [](float value) {
    uint32_t word;
    memcpy(&word, &value, 4);
    return word;
  };
  // The client's value for c7 equals that of c5 on purpose: if it won over the program's
  // definition, y would become 0.
  const SCFloatConst floats[] = {
      {0, 5, {bits(1)}}, {0, 6, {bits(2)}}, {0, 7, {bits(1)}}, {0, 8, {256}}, {0, 9, {0}}};
  const uint32_t bools[] = {1, 0};
  const SCIntConst ints[] = {{2, 0, 1, 0}};              // rounds
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t level : {0, 2}) {
      sctest::IlCompile compile;
      compile.source.floatConsts[1] = floats, compile.source.u32NumFloatConst[1] = std::size(floats);
      compile.source.boolConsts[1] = bools, compile.source.u32NumBoolConst[1] = std::size(bools);
      compile.source.intConsts[1] = ints, compile.source.u32NumIntConst[1] = std::size(ints);
      ASSERT_EQ(0u, compile.Run(family, il.words, level)) << compile.step << compile.client.printed;
      // Just the UAV is left to pass in. Were a constant still read when the program runs, its
      // buffer would need an element, too.
      ASSERT_EQ(1u, compile.elements.size());          // no constants
      sctest::Executor run(family, compile.client.code);
      run.memory.Map(0x1000, 16);
      const uint32_t registers[] = {0x1000, 0, 16, 0x24FAC}, expected[] = {4, 1, 0, 5};
      std::copy(std::begin(registers), std::end(registers), run.waves[0].scalar);
      run.waves[0].scalar[126] = 1, run.waves[0].scalar[127] = 0;
      ASSERT_EQ("", run.Run()) << family;
      for (uint32_t c = 0; c < 4; ++c) EXPECT_EQ(expected[c], run.memory.Word(0x1000 + 4 * c)) << family << " " << c;
    }
}

// Formats at addresses of 64 bits, in lanes on both sides of a boundary of 4 GB.
TEST(UserData, FormatsAtWideAddresses) {
  // The 64-bit offsets are -8, -4, 0 and 4 from 4 GB: r1.y is the high half, 0 for the lanes with
  // a negative low half and 1 for the others. Adding the base 0x1000 carries into the high half
  // for the first two lanes and not for the last two, so a lost carry shows.
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_raw_uav_id(0)
dcl_literal l0, 4, -8, 0, 1
imul r0.x, vTidInGrpFlat.x, l0.x
iadd r1.x, r0.x, l0.y
ilt r1.y, r1.x, l0.z
iadd r1.y, r1.y, l0.w
uav_raw_load_id(0)_addr(64)_buf_dfmt(8_8_8_8)_buf_nfmt(uint) r2, r1
imul r0.x, r0.x, l0.x
uav_raw_store_id(0) mem0, r0.x, r2
endmain
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t level : {0, 2}) {
      sctest::IlCompile compile;
      compile.description[0].launchModeFlags = SCLaunchExternalInterface;
      compile.elements[0] = {Uav, 0, 0, 4, 0};
      compile.description[0].userElementCapacity = 1;
      ASSERT_EQ(0u, compile.Run(family, il.words, level)) << compile.step << compile.client.printed;
      sctest::Executor run(family, compile.client.code);
      constexpr uint64_t kBase = 0x1000, kBoundary = 1ull << 32;
      run.memory.Map(kBase, 64);
      run.memory.Map(kBase + kBoundary - 8, 16);
      // Each byte differs, so the order of the components is checked, too: lane 2 reads 0x24232221
      // and must store 33, 34, 35 and 36.
      for (uint32_t i = 0; i < 4; ++i) run.memory.Word(kBase + kBoundary - 8 + 4 * i) = 0x04030201 + i * 0x10101010;
      const uint32_t registers[] = {kBase, 0, 64, 0x24FAC};
      std::copy(std::begin(registers), std::end(registers), run.waves[0].scalar);
      for (uint32_t lane = 0; lane < 64; ++lane) run.waves[0].vector[0][lane] = lane;
      run.waves[0].scalar[126] = 15, run.waves[0].scalar[127] = 0;
      ASSERT_EQ("", run.Run()) << family;
      for (uint32_t lane = 0; lane < 4; ++lane)
        for (uint32_t c = 0; c < 4; ++c)
          EXPECT_EQ(16 * lane + 1 + c, run.memory.Word(kBase + 16 * lane + 4 * c)) << family << " " << lane << " " << c;
    }
}

// A client's flat images may have descriptors of four dwords.
TEST(UserData, ShortDescriptorsOfImages) {
  // Loads the texel at x = 1, y = 1. In an image two texels wide it is number 1 * 2 + 1 = 3, which
  // at 16 bytes each lies where the test writes its 7.
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 1
dcl_raw_uav_id(0)
dcl_resource_id(3)_type(2d)_fmtx(uint)_fmty(uint)_fmtz(uint)_fmtw(uint)
dcl_literal l0, 1, 1, 0, 0
load_resource(3) r0, l0.xyzz
uav_raw_store_id(0) mem0, l0.z, r0
endmain
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t flag : {0u, uint32_t(SCStageFlagShortImages)}) {
      sctest::IlCompile compile;
      compile.description[0].stageFlags = flag;
      ASSERT_EQ(0u, compile.Run(family, il.words, 2)) << compile.step << compile.client.printed;
      sctest::Executor run(family, compile.client.code);
      run.memory.Map(0x1000, 64);
      run.memory.Map(0x2000, 64);
      run.memory.Word(0x2000 + 16 * 3) = 7;
      const uint32_t image[] = {0x2000, 0, 2, 2, 1, 2, 0, 0}, buffer[] = {0x1000, 0, 64, 0x24FAC};
      // The compiler makes this layout, so the registers are filled by what it reports. Class 0 is
      // the image. It takes four dwords only if the flag is set and the family has such
      // descriptors, and then the first four words of image must do.
      for (const UserDataElement& element : compile.elements) {
        const bool isImage = !element.dataClass;
        EXPECT_EQ(isImage && (!flag || !SCTargetConstants(family).HasShortImageDescriptors()) ? 8u : 4u,
                  element.count())
            << family;
        std::copy_n(isImage ? image : buffer, element.count(), run.waves[0].scalar + element.start);
      }
      run.waves[0].scalar[126] = 1, run.waves[0].scalar[127] = 0;
      ASSERT_EQ("", run.Run()) << family;
      EXPECT_EQ(7u, run.memory.Word(0x1000)) << family;
    }
}

// Goes through the client's function table to see the error codes that a client would get, where
// the other tests stop at the compile's result.
TEST(UserData, WhatALayoutLacksIsAnError) {
  const IlTranslation il(kReadsConstants);
  sctest::TableClient client(14);
  ASSERT_TRUE(client.Create());
  sctest::IlCompile like;  // the same description
  // The copied description still points to the elements of like. Changes to that list below
  // therefore reach the next Compile, and like has to live as long as the client.
  client.description = like.description[0];
  client.description.launchModeFlags = SCLaunchExternalInterface;
  // Two rows count, but the second isn't filled yet, so nothing provides the constants of cb1.
  client.description.userElementCapacity = 2;
  like.elements[0] = {Uav, 0, 0, 4, 0};
  client.source.il = il.words.data();
  client.source.ilSize = 4 * il.words.size();
  EXPECT_EQ(34u, client.Compile());
  EXPECT_STREQ("A user data element of shader interface does not exist", client.table.SCGetErrorString(34));
  // A descriptor for the whole buffer serves as well as single constants, and the same client can
  // compile again after an error.
  like.elements[1] = {ConstBuffer, 1, 4, 4, 0};
  EXPECT_EQ(0u, client.Compile());
  for (uint32_t dwords : {1, 3, 6}) {   // no descriptor has that size, and no address
    like.elements[1].countAndTable = dwords;
    EXPECT_EQ(5u, client.Compile()) << dwords;
  }
  client.Destroy();
}

// A client may grant more registers than it can be told of.
TEST(UserData, RegistersFitTheirCount) {
  // Nine constant buffers and a UAV want 10 * 4 = 40 registers, exactly what the client grants
  // below. The count has five bits in the register that reports it and ends at 31; 40 would read
  // as 8. So some of them have to move to a table.
  std::string text = "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 0, 0, 0, 0\nmov r0, l0\n";
  for (uint32_t i = 0; i < 9; ++i) {
    const std::string buffer = "cb" + std::to_string(i);
    text += "dcl_cb " + buffer + "[1]\nadd r0, r0, " + buffer + "[0]\n";
  }
  const IlTranslation il(text + "uav_raw_store_id(0) mem0, l0.x, r0\nend\n");
  for (uint32_t family : {4, 7}) {
    sctest::IlCompile compile;
    compile.description[0].numUserDataAvailable = 40;
    ASSERT_EQ(0u, compile.Run(family, il.words, 2));
    uint32_t end = 0;
    for (const UserDataElement& element : compile.elements) end = std::max(end, element.start + element.count());
    // The reported count must reach the end of the last element in registers, whichever way the
    // compiler has split them.
    EXPECT_EQ(end, compile.output.COMPUTE_PGM_RSRC2 >> 1 & 31) << family;
  }
}

// The hardware fills registers whether they are read or not: the program must own them.
TEST(UserData, AllFilledRegistersAreCounted) {
  // The program touches none of the four UAVs, but the client's layout still has 16 registers
  // filled at launch, with the group ids right behind. A smaller total would let the hardware
  // write into registers that belong to others.
  const IlTranslation il("il_cs_2_0\ndcl_num_thread_per_group 64\nmov r0, vThreadGrpId\nendmain\nend\n");
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t level : {0, 2}) {
      sctest::IlCompile compile;
      compile.description[0].launchModeFlags = SCLaunchExternalInterface;
      for (uint32_t i = 0; i < 4; ++i) compile.elements[i] = {Uav, i, 4 * i, 4, 0};
      compile.description[0].userElementCapacity = 4;
      ASSERT_EQ(0u, compile.Run(family, il.words, level)) << compile.step << compile.client.printed;
      // Three bits, one for each group id that is enabled; each takes one more scalar register.
      const uint32_t groupIds = compile.output.COMPUTE_PGM_RSRC2 >> 7 & 7;
      EXPECT_EQ(16u, compile.output.COMPUTE_PGM_RSRC2 >> 1 & 31);
      EXPECT_GE(compile.output.NumSgprs, 16u + __builtin_popcount(groupIds)) << family;
      EXPECT_GE(compile.output.NumVgprs, 3u);
      EXPECT_EQ(compile.output.NumSgprs, compile.output.stats.scalarRegisters);
      EXPECT_EQ(compile.output.NumVgprs, compile.output.stats.vectorRegisters);
      // The value for a program without scratch memory, which thus has no register for its offset.
      EXPECT_EQ(0xFFFF, compile.output.ScratchWaveOffsetReg);
    }
}

// Of the ids, a program gets those that it reads. Threads have no y without x.
TEST(UserData, IdsComeWhenTheyAreRead) {
  // Group ids are a mask with x = 1, y = 2 and z = 4, so x and z give 5. Thread ids are a level: 0
  // is x alone, 1 adds y and 2 adds z, so reading only z still asks for 2.
  const struct { const char* read; uint32_t groupIds, threadIds; } cases[] = {
      {"mov r0.x, vThreadGrpId.y", 2, 0}, {"iadd r0.x, vThreadGrpId.x, vThreadGrpId.z", 5, 0},
      {"mov r0.x, vTidInGrp.x", 0, 0},    {"iadd r0.x, vTidInGrp.y, vThreadGrpId.x", 1, 1},
      {"mov r0.x, vTidInGrp.z", 0, 2}};
  for (const auto& c : cases) {
    const IlTranslation il("il_cs_2_0\ndcl_num_thread_per_group 4, 4, 4\ndcl_raw_uav_id(0)\ndcl_literal l0, 0, 0, 0, 0\n" +
                           std::string(c.read) + "\nuav_raw_store_id(0) mem0.x, l0.x, r0.x\nendmain\nend\n");
    ASSERT_TRUE(il.good) << il.messages;
    sctest::IlCompile compile;
    ASSERT_EQ(0u, compile.Run(4, il.words, 2)) << compile.step << compile.client.printed;
    EXPECT_EQ(c.groupIds, compile.output.COMPUTE_PGM_RSRC2 >> 7 & 7) << c.read;
    EXPECT_EQ(c.threadIds, compile.output.COMPUTE_PGM_RSRC2 >> 11 & 3) << c.read;
  }

  // Functions may spill values to local memory, where each thread has its place by all three. This one doesn't, nor could
  // it where M0 has something else at times.
  for (const char* use : {"", "gds_add_id(1) l0.x, l0.x\n"}) {
    std::string text = "il_cs_2_0\ndcl_num_thread_per_group 4, 4, 4\ndcl_raw_uav_id(0)\ndcl_gds_id(1) 64\n"
                       "dcl_literal l0, 0, 0, 0, 0\nmov r0.x, vTidInGrp.x\ncall 1\ncall 1\n" + std::string(use) +
                       "uav_raw_store_id(0) mem0.x, l0.x, r0.x\nendmain\nfunc 1\n";
    // The function is long, but its hundred lines work on a single value, so there is nothing to
    // spill. Together with the option that keeps calls, this gives a real call with local memory
    // on offer and no use for it. The level of thread ids must stay 0, as the program reads x
    // alone.
    for (int i = 0; i < 100; ++i) text += "imad r0.x, r0.x, r0.x, r0.x\n";
    const IlTranslation il(text + "ret\nendfunc\nend\n");
    ASSERT_TRUE(il.good) << il.messages;
    sctest::IlCompile compile;
    compile.description[0].ldsSpillDwords = 4096;
    compile.SetOption(SCOption_KEEP_CALLS);
    ASSERT_EQ(0u, compile.Run(4, il.words, 2)) << compile.step << compile.client.printed;
    EXPECT_EQ(0u, compile.output.COMPUTE_PGM_RSRC2 >> 11 & 3) << use;
  }
}

TEST(UserData, ThePlaceOfTheScratchOffsetIsTold) {
  // The array is written at an index known only at run time, and at level 0 it lies in scratch
  // memory. Its four elements of four dwords make the 16 of ScratchSize.
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_indexed_temp_array x0[4]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 0, 0, 0
mov x0[vTidInGrp0.x], vThreadGrpId
mov r0, x0[2]
uav_raw_store_id(0) mem0, l0.x, r0
endmain
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  sctest::IlCompile compile;
  ASSERT_EQ(0u, compile.Run(4, il.words, 0)) << compile.step << compile.client.printed;
  // Behind user data and the ids that are asked for
  const uint32_t rsrc2 = compile.output.COMPUTE_PGM_RSRC2;
  EXPECT_EQ(16u, compile.output.ScratchSize);
  // The mask has four bits here: the three group ids and the group's size, which takes a register
  // of its own if enabled. With 4 registers of user data and three ids, the offset would be in s7.
  EXPECT_EQ((rsrc2 >> 1 & 31) + __builtin_popcount(rsrc2 >> 7 & 15), compile.output.ScratchWaveOffsetReg);
}

// A client that has room for them is told the program's own constants.
TEST(UserData, LiteralsAreTold) {
  const IlTranslation il(kReadsConstants);
  // Room for none, for fewer than there may be and for plenty. The array always has eight entries;
  // the capacity alone tells the compiler how much of it to use.
  for (uint32_t room : {0, 1, 8}) {
    sctest::IlCompile compile;
    std::vector<SCInternalConst> told(8);
    compile.output.internalConsts[0] = told.data();
    compile.output.internalConstCapacity[0] = room;
    ASSERT_EQ(0u, compile.Run(4, il.words, 0)) << compile.client.printed;
    const uint32_t count = compile.output.internalConstCount[0];
    // With room for one this demands at least one constant. For 0 and 8 it holds with any count,
    // so it doesn't fix how many there are.
    EXPECT_EQ(room, std::min(room, count + room / 8 * 8));
    std::set<uint32_t> values;
    for (uint32_t i = 0; i < count; ++i) {
      EXPECT_EQ(1u, told[i].sourceKind);
      values.insert(told[i].words6[0]);
    }
    // The 8 of l0.y has to be told as soon as there is room for a single value, and nothing may be
    // told without room.
    EXPECT_EQ(room > 0, values.count(8) == 1);
  }
}

}  // namespace
