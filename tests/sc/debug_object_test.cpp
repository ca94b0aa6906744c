// The debug object of a program, as readelf sees it.
#include <stdio.h>
#include <unistd.h>

#include "sc/compile_il.h"
#include "sc/il_translation.h"

namespace {

// Merges the command's stderr into its stdout, so that readelf's complaints become part of the
// text that the test searches. A status other than zero puts "it failed: " in front, which turns a
// failed command into something that can be found in the text as well.
std::string Read(const std::string& command) {
  std::string text;
  FILE* pipe = popen((command + " 2>&1").c_str(), "r");
  for (char part[4096]; fgets(part, sizeof part, pipe);) text += part;
  return pclose(pipe) ? "it failed: " + text : text;
}

}  // namespace

TEST(DebugObject, LeadsFromCodeToIl) {
  const IlTranslation il(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 4, 1, 0, 0
dcl_indexed_temp_array x0[100]
imad r0.x, vTidInGrp0.x, l0.x, cb1[0].x
uav_raw_load_id(0) r1.x, r0.x
iadd r1.x, r1.x, l0.y
mov x0[r1.x], r1.x
mov r1.x, x0[r0.x].x
fence_memory
uav_raw_store_id(0) mem0.x, r0.x, r1.x
end
)");
  ASSERT_TRUE(il.good) << il.messages;
  // Flags 0 must give no debug object, 1 an object without rows of lines, and 3 an object with 15
  // rows. The row count further down depends on this choice.
  for (uint32_t flags : {0, 1, 3})
    for (uint32_t family : {1, 7}) {
      sctest::IlCompile compile;
      compile.description[0].stageFlags |= flags;
      compile.source.il = il.words.data();
      // The size is in bytes, four for each word of the IL.
      compile.source.ilSize = 4 * il.words.size();
      SCCreateInfo info = compile.client.Info();
      // The test releases debugText and scratchRegs with free at the end of the loop, so what this
      // callback hands out has to come from the malloc family.
      info.allocateZeroed = [](void*, uint32_t size, void** place) { return *place = calloc(1, size); };
      sc::Compiler compiler(info, family);
      compiler.CreateChip();
      ASSERT_EQ(0u, compiler.Compile(&compile.output, &compile.source)) << compiler.step;
      const SCShaderOutput& output = compile.output;
      if (!flags) {
        EXPECT_EQ(0u, output.debugSize);
        continue;
      }
      ASSERT_GT(output.debugSize, 0u);
      EXPECT_STREQ(".sc_elf", output.debugName.ptr);
      ASSERT_EQ(4u, output.scratchRegsSize);
      EXPECT_STREQ("scratch_offset", output.scratchName.ptr);
      EXPECT_EQ(output.ScratchWaveOffsetReg, *output.scratchRegs.ptr);
      // The process's number keeps test processes that run at the same time from writing over each
      // other's file.
      const std::string file = testing::TempDir() + "debug_object." + std::to_string(getpid());
      FILE* out = fopen(file.c_str(), "wb");
      fwrite(output.debugText.ptr, 1, output.debugSize, out);
      fclose(out);
      const std::string all = Read("readelf -S --debug-dump=abbrev,info,rawline " + file);
      // Without its first letter, the word is found whether readelf writes "Warning" or "warning";
      // "rror" works alike.
      EXPECT_EQ(std::string::npos, all.find("arning")) << all;
      EXPECT_EQ(std::string::npos, all.find("rror")) << all;
      EXPECT_EQ(std::string::npos, all.find("it failed")) << all;
      // Lines are four times the position of an instruction in the IL.
      const std::string rows = Read("readelf --debug-dump=decodedline " + file);
      uint32_t count = 0, stops = 0;
      for (size_t at = rows.find("<shader>"); at != std::string::npos; at = rows.find("<shader>", at + 1)) {
        uint32_t line = 0, address = 0;
        // Rows where no decimal line and hexadecimal address follow the name are passed over and
        // not counted.
        if (sscanf(rows.c_str() + at, "<shader> %u %x", &line, &address) != 2) continue;
        EXPECT_EQ(0u, line % 4) << rows;
        EXPECT_LT(line / 4, il.words.size());
        EXPECT_LE(address, output.codeLenInByte);
        // An address equal to the code's length is allowed above, but has no word behind it, so
        // the bound must be tested before the word is read. The upper 16 bits tell the
        // instruction.
        stops += address < output.codeLenInByte && output.code.ptr[address / 4] >> 16 == 0xBF80;  // s_nop
        ++count;
      }
      // Each new line begins where a debugger can stop, and goes on behind it. The fence has no more than that.
      EXPECT_EQ(flags == 3 ? 15u : 0u, count) << rows;
      // Seven instructions have two rows each and the fence has one, so 15 rows hold (15 + 1) / 2
      // = 8 stops. With no rows the formula gives 0.
      EXPECT_EQ((count + 1) / 2, stops) << rows;
      unlink(file.c_str());
      free(output.debugText.ptr);
      free(output.scratchRegs.ptr);
    }
}
