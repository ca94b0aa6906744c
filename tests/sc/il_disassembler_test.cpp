#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>

#include "il_lines.h"
#include "il_translation.h"
#include "random_cases.h"

namespace {

std::string disassemble(const std::vector<uint32_t>& words) {
  SCExportTable table;
  SCGetExportFunctions(&table);
  std::string text;
  table.SCDisassembleIl(&text, words.data(), 4 * words.size(),
                        [](void* handle, const char*, const char* format, va_list arguments) -> uint32_t {
                          EXPECT_STREQ(format, "%s");
                          const std::string_view line = va_arg(arguments, const char*);
                          EXPECT_LT(line.size(), 1024u);
                          static_cast<std::string*>(handle)->append(line);
                          return 0;
                        });
  return text;
}

// Lines that are printed as they were written, in this order.
TEST(IlDisassembler, PrintsTheTranslatorsWords) {
  const std::string macro =
      "mdef(16383)_out(1)_in(2)\nmov r0, in0\ndiv_zeroop(infinity) r0.x___, r0.x, "
      "r1.x\nmcall(5)(_sat r0, r1),(r2,r3)\nmend\n";
  const std::string text = macro + R"(il_cs_2_0
dcl_cb cb0[15]
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_raw_uav_id(11)
dcl_resource_id(5)_type(2d,unnorm)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(uint)
dcl_typed_uav_id(3)_access(read_only)_type(2d)_fmtx(uint)
dcl_struct_lds_id(1) 16, 4
dcl_interface_ptr_id(3)_dynamic(1)[4][5] = { 6, 7 }
dcl_global_flags refactoringAllowed | enableDoubleOps
dcl_max_tessfactor64.0f
def c1, 1.0, -0.5, 0.1000000015, 1000000000
whileloop_unroll(0)
    mov r0.x___, vAbsTidFlat0.x
    mov r0, l0.0000
    mov r0, vCoverageMask.x
    uav_raw_load_id(11)_cached r1, r0.x
    ifc_relop(eq) r0, r1
        add_prec(xy)_sat_x2_rtz r0.xy_1, r1.wzyx_neg(xw)_abs, cb[2][7]
    else
        mov r[a0.y+2], x1[r2.x+3]
        mov o[a0.y+2], r1
    endif
endloop
sample_resource(3)_sampler(2)_coordtype(unnormalized)_aoffimmi(1.0,-1.0,0.5) r0, r1
transform_vertices_num(2) ( r0, r1 ), ( r2, r3, r4 )
fence_threads_lds
call 7
endmain
func 7
    ret_dyn
endfunc
end
)";
  const IlTranslation translation(text);
  ASSERT_TRUE(translation.good) << translation.messages;
  EXPECT_EQ(disassemble(translation.words), text);
}

TEST(IlDisassembler, MarksWhatItCannotRead) {
  const struct {
    std::vector<uint32_t> words;
    const char* text;
  } cases[] = {
      {{1000}, "!!!unknownOpcode!!!\n"},
      {{30}, "missed: 30\n!!!unknownOpcode!!!\n"},
      {{0x47, 0x60000, 0x40000}, "mov !!!invalidRegType!!!0, r0\n"},
      {{0x47, 0x440000, 0x55, 0x440001, 0x7777}, "mov r0, r1.!!!invalidCompSel!!!\n"},
      {{0x47, 0x1040000, 0x40001, 0x40002},
       "mov rError! Field relative_address == IL_ADDR_REG_RELATIVE not supported for this reg type., r2\n"},
      {{0x47, 0x40000}, "mov!!!cutOff!!!\n"},
      {{0x29, 0x47, 0x40000, 0x40001}, "endif\nmov r0, r1\n"},
      {{0xf, 0, 0xf, 1, 0x636261}, ";abc\n"},
      {{0xf, 0xffff, 0}, "comment!!!cutOff!!!\n"},
      {{0x300dd, 0x300e6},
       "dcl_uav_id(3)_type(unknown)_fmtx(unknown)\ndcl_arena_uav_id(3)\n"
       "!!!UAV id 3 declared as both arena and non-arena!!!\n\n"},
      {{0x80000076, 2, 7, 8}, "dcl_immed_cb count = 2 \n     0x7 \n     0x8 \n"},
  };
  for (const auto& c : cases) {
    std::vector<uint32_t> program = {0, 0x30200};
    program.insert(program.end(), c.words.begin(), c.words.end());
    EXPECT_EQ(disassemble(program), std::string("il_cs_2_0\n") + c.text);
  }
  EXPECT_EQ(disassemble({0, 0x10300, 0x47, 0xf0000, 0x40000}), "il_ps_3_0\nmov vInterp0, r0\n");
}

// Clients have room for 1,023 characters at once: long lines come in pieces, and of a long comment only its beginning.
TEST(IlDisassembler, PrintsLongLinesInPieces) {
  std::vector<uint32_t> program = {0, 0x30200, 0xf, 500};
  program.insert(program.end(), 500, 0x61616161);
  EXPECT_EQ(disassemble(program), "il_cs_2_0\n;" + std::string(1018, 'a') + "...\n\n");
  program = {0, 0x30200, 0x13a, 900};
  program.insert(program.end(), 900, 7);
  std::string list = "7";
  for (int i = 1; i < 900; ++i) list += ", 7";
  EXPECT_EQ(disassemble(program), "il_cs_2_0\ndcl_function_table_id(0) = { " + list + " }\n");
}

// Text to tokens, to text, to the same tokens: each opcode with each modifier, but for these.
TEST(IlDisassembler, WhatItPrintsReadsTheSame) {
  const struct {
    const char *opcode, *modifier;
  } exceptions[] = {
      // Fields that aren't printed.
      {"uav_store_", "_cached"},
      {"uav_store_", "_uncached"},
      {"uav_store_", "_volatile"},
      {"uav_store_mask_ext", "_d16"},
      {"uav_load_mip", "_prt"},
      {"", "_stride"},
      {"uav_", "_view"},
      // The number of a resource that an operand names, or that isn't used.
      {"", "_direct"},
      {"", "_indirect"},
      {"", "_rasterizer"},
      // Printed in words that the opcode doesn't take.
      {"append_buf_", ""},
      {"append_buf_", "_view"},
      {"append_buf_", "_id"},
      {"append_buf_", "_resource"},
      {"ordered_count", ""},
      {"ordered_count", "_offset"},
      {"ordered_count", "_cntop"},
      {"samplepos", "_uint"},
  };
  std::set<const void*> used;
  int same = 0;
  for (const IlLine& line : makeIlLines()) {
    const std::string uavs =
        line.modifier == "_arena" ? "dcl_arena_uav_id(0)\n" : "dcl_raw_uav_id(0)\ndcl_raw_uav_id(5)\n";
    const IlTranslation first("il_cs_2_0\n" + uavs + line.text + "\n");
    if (!first.good) continue;  // a pair that the translator refuses
    const std::string text = disassemble(first.words);
    const IlTranslation second(text);
    if (second.good && second.words == first.words) {
      ++same;
      continue;
    }
    const auto exception = std::find_if(std::begin(exceptions), std::end(exceptions), [&](const auto& e) {
      return line.modifier == e.modifier && line.text.rfind(e.opcode, 0) == 0;
    });
    if (exception == std::end(exceptions))
      ADD_FAILURE() << line.text << "\n" << text;
    else
      used.insert(exception);
  }
  EXPECT_EQ(used.size(), std::size(exceptions));
  EXPECT_GT(same, 3000);
}

// Likewise for forms that have words of their own.
TEST(IlDisassembler, WhatItPrintsOfDeclarationsReadsTheSame) {
  const auto readsTheSame = [](const std::string& line) {
    const IlTranslation first("il_vs_2_0\n" + line + "\n");
    EXPECT_TRUE(first.good) << line;
    return IlTranslation(disassemble(first.words)).words == first.words;
  };
  for (const char* line :
       {"fence_threads_lds_gds_memory_group", "dcl_input_position_interp(linear_noperspective) v0.xyz_",
        "dcl_input_generic_interp(custom) v1", "dcl_input v0", "dcl_output_generic o1.xy__",
        "dcl_input_primitive_patch7", "dcl_output_topology_triangle_strip", "dcl_ts_domain_tri",
        "dcl_ts_partition_pow2", "dcl_ts_output_primitive_triangle_cw", "dcl_max_output_vertex_count(12)",
        "dcl_max_tessfactor 64.0", "dcl_num_icp 3", "dcl_function_table_id(1) = { 2, 3 }",
        "dcl_interface_ptr_id(3)_dynamic(1)[4][5] = { 6, 7 }", "dcl_total_num_thread_group 1, 2, 3",
        "dcl_global_flags enableDoubleOps | refactoringAllowed", "def c1, 1.5, 2.0, 3.0, -0.25", "def c2.xy__, 1.0, 2.0, 3.0, 4.0",
        "def i1, 1, 2, 3, 0", "dcl_user_data_api_slot(3) r1", "dclpin_usage(generic)_usageIndex(2) v1",
        "dclpi_x(*)_y(*)_z(0)_w(1)_center v1", "dclpt_type(2d)_coordmode(normalized)_stage(3)",
        "dclv_elem(3) v3", "kill_stage(2)_sample r1", "ffb_shi16 r0, r1", "add_prec(xz) r0, r1, r2",
        "ordered_count_offset(4)_wvflag(done)_cntop(add) r0, r1, r2", "receivelane_wave r0, r1, r2, r3, r4",
        "mov r0, icb[r2.x+5]", "mov r0, vicp[r1.x+2][4]", "mov g[3], r[a0.y+3]", "mov r70000, r70001.x"})
    EXPECT_TRUE(readsTheSame(line)) << line;
  // What isn't printed, or not in these words.
  for (const char* line : {"fence_memory_mem_read_only", "fence_memory_mem_write_only", "mov o[r1.x+2], r0"})
    EXPECT_FALSE(readsTheSame(line)) << line;
}

TEST(IlDisassembler, SurvivesDamagedStreams) {
  disassemble({0, 0x30200, 0x47, 0x40000, 0x7840000, 0x82C00000, 0x40000});   // an unused index has a word all the same
  std::string text = "mdef(1)_out(1)_in(1)\nmov out0, in0\nmend\nil_cs_2_0\n";
  for (const IlLine& line : makeIlLines())
    if (line.modifier.empty()) text += line.text + "\n";
  const std::vector<uint32_t> good = IlTranslation(text + "end\n").words;
  for (uint32_t seed : RandomCases(2000)) {
    std::mt19937 random(seed);
    const size_t start = random() % good.size();
    std::vector<uint32_t> words = {0, 0x30200};
    words.insert(words.end(), good.begin() + start,
                 good.begin() + std::min(good.size(), start + random() % 60));
    for (int i = random() % 6; i--;) words[random() % words.size()] ^= 1u << random() % 32;
    disassemble(words);
  }
}

}  // namespace
