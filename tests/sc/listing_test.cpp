// Machine code as text.
#include <cstring>
#include <random>
#include <thread>

#include "random_cases.h"
#include "sc/any_code.h"
#include "sc/compute_shader.h"
#include "sc/families.h"
#include "sc/interface/export_table.h"
#include "sc/isa_asm/tk4.h"

using namespace sc;

namespace {

constexpr uint32_t kCompute = 6;

// The result points into the vector without owning it, so the vector must outlive the listing. The
// base counts words, not bytes.
tk4_code CodeOf(const std::vector<uint32_t>& words, uint64_t base = 0) {
  return {words.data(), uint32_t(words.size()), base};
}

// The lines of the instructions, without the words at their ends.
std::string List(uint32_t family, const std::vector<uint32_t>& words, uint32_t flags = tk4_linear_sweep) {
  // The two flags added here apply whatever the caller passes. With 0 in place of the default,
  // only instructions that can be reached are listed.
  std::string text = tk4_disasm(tk4_context(family), CodeOf(words), "main", tk4_no_type, nullptr,
                                flags | tk4_no_header | tk4_no_words);
  // Even without a header the text has a first line, a blank line and an end line. They are
  // checked on every call, then cut off.
  const std::string head = "shader main\n\n", end = "end\n";
  EXPECT_EQ(head, text.substr(0, head.size()));
  EXPECT_EQ(end, text.substr(text.size() - end.size()));
  return text.substr(head.size(), text.size() - head.size() - end.size());
}

// Compares whole lines, with the line break. Family 1 prints addresses of eight digits, the others
// here twelve. How many words an unknown instruction takes depends on the family: 0xCC000000 takes
// the 1 behind it along on family 2, but not on family 4.
TEST(Listing, LinesWithTheirWords) {
  const struct {
    uint32_t family;
    std::vector<uint32_t> words;
    const char* line;
  } cases[] = {
      {1, {0xD1820006, 0x00020300}, "  v_cmp_lt_u32  s[6:7], v0, v1                              // 00000000: D1820006 00020300\n"},
      {4, {0x7D980004}, "  v_cmp_gt_u32  vcc, s4, v0                             // 000000000000: 7D980004\n"},
      {7, {0x7D9202F9, 0x06068600}, "  v_cmp_lt_u32  s[6:7], v0, v1                          // 000000000000: 7D9202F9 06068600\n"},
      {4, {0}, "  v_cndmask_b32  v0, s0, v0, vcc                        // 000000000000: 00000000\n"},
      {4, {0xE0501010, 0x80020100}, "  buffer_load_dword  v1, v0, s[8:11], 0 offen offset:16 // 000000000000: E0501010 80020100\n"},
      {2, {0xCC000000, 1}, "  invalid_cc000000                                      // 000000000000: CC000000 00000001\n"},
      {4, {0xCC000000, 1}, "  invalid_cc000000                                      // 000000000000: CC000000\n"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.line, tk4_disasm_inst(tk4_context(c.family), CodeOf(c.words), 0, 0));

  // The address is the place in words times 4: 0x40000000 * 4 = 0x100000000, which needs more than
  // 32 bits.
  const std::vector<uint32_t> barrier = {0xBF8A0000};
  EXPECT_EQ("  s_barrier                                             // 000100000000: BF8A0000\n",
            tk4_disasm_inst(tk4_context(4), CodeOf(barrier, 0x40000000), 0, 0));
}

// In the long form, v_add_co_u32 with v3 as its last operand is marked vop3, as the short form
// could hold it too; with s3 it isn't, since the short form takes only a vector register there.
// Equal words can print differently by family: 0xBF8C0F7F is vmcnt(15) on family 7, but stays
// 0x0f7f on family 4.
TEST(Listing, Operands) {
  const struct {
    uint32_t family;
    std::vector<uint32_t> words;
    const char* line;
  } cases[] = {
      // Scalar
      {4, {0xBE84010A}, "  s_mov_b64     s[4:5], s[10:11]"},
      {4, {0xBEFE016A}, "  s_mov_b64     exec, vcc"},
      {4, {0xBEFC0142}, "  s_mov_b64     [m0,invalid_125], s[66:67]"},
      {4, {0xBE8500FF, 0x00008000}, "  s_mov_b32     s5, 0x00008000"},
      {4, {0xB0057FFF}, "  s_movk_i32    s5, 0x7fff"},
      {4, {0xB9070203}, "  s_setreg_b32  hwreg(3, 8, 1), s7"},
      {4, {0xB907F801}, "  s_setreg_b32  hwreg(mode), s7"},
      {4, {0xBA00F801, 0x1234}, "  s_setreg_imm32_b32  hwreg(mode), 0x00001234"},
      {4, {0xBF8C0070}, "  s_waitcnt     vmcnt(0) & lgkmcnt(0)"},
      {4, {0xBF8C0000}, "  s_waitcnt     0x0000"},
      {4, {0xBF8C0F7F}, "  s_waitcnt     0x0f7f"},
      {7, {0xBF8C0F7F}, "  s_waitcnt     vmcnt(15)"},
      {4, {0xBF900001}, "  s_sendmsg     sendmsg(signal)"},
      {4, {0xBF900002}, "  s_sendmsg     sendmsg(gs, nop)"},
      {4, {0xBF900022}, "  s_sendmsg     sendmsg(gs, emit, 0)"},
      {4, {0xBF900123}, "  s_sendmsg     sendmsg(gs_done, emit, 1)"},
      {4, {0xBF900400}, "  s_sendmsg     0x0400"},
      {1, {0xC0420302}, "  s_load_dwordx2  s[4:5], s[2:3], 0x02"},
      {1, {0xC0420205}, "  s_load_dwordx2  s[4:5], s[2:3], s5"},
      {1, {0xC04202FF, 0x10000}, "  s_load_dwordx2  s[4:5], s[2:3], 0x00010000"},
      {4, {0xC0060101, 8}, "  s_load_dwordx2  s[4:5], s[2:3], 0x08"},
      {7, {0xC0064101, 0x0A000008}, "  s_load_dwordx2  s[4:5], s[2:3], s5 offset:0x8"},
      // Vector
      {1, {0x4A040101}, "  v_add_co_u32  v2, vcc, v1, v0"},
      {4, {0x060402FF, 0x40490FDB}, "  v_add_f32     v2, 0x40490fdb, v1"},
      {4, {0x1E060501, 0x40490FDB}, "  v_madak_f32   v3, v1, v2, 0x40490fdb"},
      {4, {0x22060501, 0x40490FDB}, "  v_madmk_f32   v3, v1, 0x40490fdb, v2"},
      {4, {0xD4090501}, "  v_interp_p1_f32  v2, v1, attr1.y"},
      // … by parts of registers
      {4, {0x7E0002F9, 0x00060600}, "  v_mov_b32     v0, v0"},
      {4, {0x7E0402F9, 0x00080601}, "  v_mov_b32     v2, sext(v1) src0_sel:BYTE_0"},
      {6, {0x7E0402F9, 0x00080601}, "  v_mov_b32     v2, sext(v1) src0_sel: BYTE_0"},
      {4, {0x060402F9, 0x06061500}, "  v_add_f32     v2, v0, v1 dst_sel:WORD_1 dst_unused:UNUSED_PRESERVE"},
      {7, {0x060402F9, 0x86864600}, "  v_add_f32     v2, s0, s1 mul:2"},
      // … from other lanes
      {4, {0x7E0402FA, 0xFF011100}, "  v_mov_b32     v2, v0 row_shr:1"},
      {4, {0x7E0402FA, 0xFF013F00}, "  v_mov_b32     v2, v0 invalid sel:319"},
      {4, {0x7E0402FA, 0x3F08E400}, "  v_mov_b32     v2, v0 quad_perm:[0,1,2,3] row_mask:0x3 bound_ctrl:0"},
      {7, {0x7E0402FA, 0xF3794200}, "  v_mov_b32     v2, -abs(v0) row_bcast:15 bank_mask:0x3 bound_ctrl:1"},
      // … in the long form, needed or not
      {4, {0xD1196A02, 0x00000700}, "  v_add_co_u32  v2, vcc, v0, s3"},
      {4, {0xD1196A02, 0x00020700}, "  v_add_co_u32  v2, vcc, v0, v3 vop3"},
      {4, {0xD1190602, 0x00020700}, "  v_add_co_u32  v2, s[6:7], v0, v3"},
      {4, {0xD1000000, 0x01AA0000}, "  v_cndmask_b32  v0, s0, v0, vcc vop3"},
      {4, {0xD1000000, 0x00120000}, "  v_cndmask_b32  v0, s0, v0, s[4:5]"},
      {4, {0xD1038202, 0x38020300}, "  v_add_f32     v2, -v0, abs(v1) div:2 clamp"},
      {4, {0xD1410002, 0x80000100}, "  v_mov_b32     v2, v0 neg2"},
      {1, {0xD3020002, 0x80000100}, "  v_mov_b32     v2, v0 vop3"},
      {4, {0xD2710002, 0x00020241}, "  v_interp_p1_f32  v2, v1, attr1.y vop3"},
      {4, {0xD2710002, 0x40020341}, "  v_interp_p1_f32  v2, -v1, attr1.y high"},
      {7, {0xD1020802, 0x00020300}, "  v_add_f16     v2, v0, v1 op_sel:[1,0,0] vop3"},
      {7, {0xD1460802, 0x00000101}, "  v_cvt_f32_f16  v2, v1 op_sel:[1,0,0,0] vop3"},
      {7, {0xD3840002, 0x18020300}, "  v_pk_add_f16  v2, v0, v1 op_sel_hi:[1,1]"},
      {7, {0xD3884902, 0x1C0E0300}, "  v_pk_fma_f16  v2, v0, v1, v3 op_sel:[1,0,0] neg_hi:[1,0,0]"},
      // Memory
      {1, {0xE030D010, 0x80420100}, "  buffer_load_dword  v1, v[0:2], s[8:11], 0 offen offset:16 glc slc addr64"},
      {4, {0xEBA21000, 0x80020200}, "  tbuffer_store_format_x  v2, v0, s[8:11], 0 offen format:[32,float]"},
      {4, {0xE8090000, 0x80020200}, "  tbuffer_load_format_xyz  v[2:4], v0, s[8:11], 0"},
      {4, {0xD86E0201, 0x02000000}, "  ds_read2_b32  v[2:3], v0 offset0:1 offset1:2"},
      {4, {0xD86D012C, 0x02000000}, "  ds_read_b32   v2, v0 offset:300 gds"},
      {4, {0xDC500000, 0x02000000}, "  flat_load_dword  v2, v[0:1]"},
      {7, {0xDC509FF8, 0x027F0000}, "  global_load_dword  v2, v[0:1], off inst_offset:-8"},
      {7, {0xDC508008, 0x02040001}, "  global_load_dword  v2, v1, s[4:5] inst_offset:8"},
      {7, {0xDC704FFF, 0x00050200}, "  scratch_store_dword  off, v2, s5 inst_offset:4095"},
      {7, {0xDC70C000, 0x00050200}, "  flat_store_dword  flat_illegal_seg"},
      {4, {0xF0800F00, 0x00820100}, "  image_sample  v[1:4], v[0:3], s[8:15], s[16:19] dmask:0xf"},
      {4, {0xF0009100, 0x00020100}, "  image_load    v1, v[0:3], s[8:11] unorm r128"},
      {4, {0xC4001803, 0x00000100}, "  exp           mrt0, v0, v1, off, off done vm"},
      {4, {0xC400060C, 0x00000100}, "  exp           param0, off, off, v1, v1 compr"},
      // No such number
      {1, {0xC7C00000}, "  SMRD_invalid_31  s0, s0, s0"},
      {4, {0xBFFF0012}, "  SOPP_invalid_127  0x0012"},
      {7, {0xD3FF0002, 0x040E0300}, "  VOP3P_invalid_127  v2, v0, v1, v3"},
  };
  // The whole listing must be this one line. A literal that wasn't taken as part of its
  // instruction would be listed as another one, and the comparison would fail.
  for (const auto& c : cases) EXPECT_EQ(c.line + std::string("\n"), List(c.family, c.words));
}

// Every instruction of every chip is listed by its name.
TEST(Listing, AllInstructions) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t i = 1; i < hw::Count; ++i) {
      const HwInstRow& row = kHwInsts[i];
      // Negative where the family doesn't have the instruction.
      const int32_t number = row.Number(family);
      if (number < 0) continue;
      // The opcode field of VOP2 has six bits, so numbers from 64 up can be written only in the
      // long form.
      const HwFormat format = row.format == HwFormat::VOP2 && number >= 64 ? HwFormat::VOP3 : row.format;
      uint32_t word = HwMatch(family, format);
      if (fld::Field field = HwFieldAt(format, Op); field != fld::Count) word |= HwPut(family, field, number);
      // MIMG splits its opcode: what lies above the low seven bits has a field of its own, so 130
      // puts 1 there.
      if (format == HwFormat::MIMG) word |= HwPut(family, fld::MIMG_op_hi, number >> 7);
      const std::string name = std::string("  ") + row.name + " ";
      // The second word serves formats of two words; for shorter ones it becomes another line,
      // which the cut to the name's length leaves out. Without the space at its end, s_load_dword
      // would also accept s_load_dwordx2.
      EXPECT_EQ(name, List(family, {word, 0}).substr(0, name.size())) << family;
    }
}

TEST(Listing, Labels) {
  // To the begin, behind the end, before the begin, and into the middle of an instruction.
  const std::vector<uint32_t> code = {0xBF800000, 0xBF85FFFE, 0xBF850006, 0xBF85FFFA,
                                      0xBF840001, 0xBE8500FF, 1,          0xBF810000};
  // A branch goes to the word behind it plus a signed 16-bit distance: from word 1 to 2 - 2 = 0,
  // from word 2 to 3 + 6 = 9, from word 3 to 4 - 6 = -2. The branch prints only the low 16 bits of
  // the place, FFFE, but the label's own line prints all 64. Places outside the code are listed
  // behind its end. Word 6 is the literal of the move, so label_0006 gets no line.
  EXPECT_EQ("label_0000:\n"
            "  s_nop         0x0000\n"
            "  s_cbranch_scc1  label_0000\n"
            "  s_cbranch_scc1  label_0009\n"
            "  s_cbranch_scc1  label_FFFE\n"
            "  s_cbranch_scc0  label_0006\n"
            "  s_mov_b32     s5, 0x00000001\n"
            "  s_endpgm      \n"
            "label_0009:\n"
            "label_FFFFFFFFFFFFFFFE:\n",
            List(4, code));

  // Only what can be reached: not what follows a branch, an end, or a jump to a register.
  const std::vector<uint32_t> jumps = {0xBF820001, 0xBF800001, 0xBF850001, 0xBE801D00,
                                       0xBF800002, 0xBF810000, 0xBF800003};
  // With flags of 0 the listing follows the jumps. The branch at word 0 goes to 2 and leaves word
  // 1 out; word 4 is listed only because the branch at word 2 names it, as nothing falls through
  // s_setpc_b64; word 6 lies behind the end.
  EXPECT_EQ("  s_branch      label_0002\n"
            "label_0002:\n"
            "  s_cbranch_scc1  label_0004\n"
            "  s_setpc_b64   s[0:1]\n"
            "label_0004:\n"
            "  s_nop         0x0002\n"
            "  s_endpgm      \n",
            List(4, jumps, 0));
  tk4_context context(4);
  // Word 6 was out of reach above; as an entry it is listed too.
  context.entries = {6};
  // Of two lines, the first goes behind the instruction and the second onto a comment line of its
  // own.
  context.after = [](uint64_t word) { return word == 6 ? std::string("one\ntwo") : ""; };
  const std::string text =
      tk4_disasm(context, CodeOf(jumps), "main", tk4_no_type, "extra\n", tk4_annotate | tk4_no_words);
  // Found at 0 means that the text begins so: the extra line belongs to the header, before the
  // blank line that ends it.
  EXPECT_EQ(0u, text.find("shader main\n  asic(GV)\nextra\n\n  s_branch ")) << text;
  EXPECT_NE(std::string::npos, text.find("\n  s_nop         0x0003  // one\n    // two\n")) << text;
}

TEST(Listing, Header) {
  tk4_context context;
  EXPECT_TRUE(context.set_asic("hestel"));
  // An unknown name gives false and also a message on stderr, which has to be captured before the
  // call.
  testing::internal::CaptureStderr();
  EXPECT_FALSE(context.set_asic("other"));
  EXPECT_EQ("*E,TKASIC: unknown ASIC 'other' specified\n", testing::internal::GetCapturedStderr());
  tk4_shader& s = context.shader;
  s.sgpr_count = 16, s.vgpr_count = 4, s.so_en = 1, s.s_vs_state = 2, s.s_so_write_index = 3, s.oc_lds_en = 1;
  s.tgid_en[2] = 1, s.s_tgid[2] = 7, s.group_size[0] = 64, s.group_size[1] = s.group_size[2] = 1, s.vertex_size[1] = 5;
  const std::vector<uint32_t> code = {0xBF810000};
  // Keeps what comes before the first blank line, which separates the header from the
  // instructions.
  auto header = [&](uint32_t type, uint32_t flags) {
    const std::string text = tk4_disasm(context, CodeOf(code), "x", type, nullptr, flags);
    return text.substr(0, text.find("\n\n"));
  };
  // Settings that need registers get a comment that names them. s_offchip_lds was never set, so
  // its zero is printed as s0. The group size has no line in a vertex shader.
  EXPECT_EQ("shader x\n  asic(HESTEL)\n  type(VS)\n  sgpr_count(16)\n  vgpr_count(4)\n"
            "  so_en(1)                                                  // s_vs_state in s2, s_so_write_index in s3\n"
            "  oc_lds_en(1)                                              // s_vs_state in s2, s_offchip_lds in s0\n"
            "  tgid_z_en(1)                                              // s_tgid_z in s7\n"
            "  vertex_size(1, 5)", header(1, 0));
  // Drops all that was set for the vertex shader; the register counts, now zero, print no line.
  s = {};
  s.group_size[0] = 64, s.alloc_lds = 1024;
  EXPECT_EQ("shader x\n  type(CS)\n  group_size3d(64, 0, 0)\n  alloc_lds(1024)", header(kCompute, tk4_no_asic));
  // The group size is still set, but a pixel shader doesn't print it. Its state register gets a
  // comment although no setting stands before it.
  EXPECT_EQ("shader x\n  type(PS)\n                                                            // s_ps_state in s0\n"
            "  alloc_lds(1024)", header(0, tk4_no_asic));
}

// Through the export table, as clients get it.
std::string Printed(std::function<void(SCExportTable&, void*, SCPrintCallback)> dump) {
  SCExportTable sc;
  SCGetExportFunctions(&sc);
  std::string text;
  dump(sc, &text, [](void* handle, const char*, const char* format, va_list arguments) -> uint32_t {
    char line[4096];
    const int size = vsnprintf(line, sizeof line, format, arguments);
    static_cast<std::string*>(handle)->append(line);
    return size;
  });
  return text;
}

// The vector holds the header, if any, in front of the code, and codeLenInByte counts both: {1, 2,
// 0x7D980004} with 8 header bytes has 12 bytes, of which the last 4 are listed.
std::string PrintedStage(std::vector<uint32_t> code, uint32_t headerBytes = 0) {
  SCShaderOutputCS output = {};
  output.shaderKind = SCStageCS;
  output.chipId = 14;
  output.objectHeaderByteSize = headerBytes;
  output.codeLenInByte = 4 * code.size();
  return Printed([&](SCExportTable& sc, void* handle, SCPrintCallback print) {
    sc.SCDumpHwState(handle, &output, code.data(), nullptr, print);
  });
}

TEST(Listing, OfStages) {
  const std::string title = "; -------- Disassembly --------------------\n",
                    head = "shader main\n  asic(GV)\n  type(CS)\n\n";
  const std::string compare = "  v_cmp_gt_u32  vcc, s4, v0                             // 00000000000";
  EXPECT_EQ(title + head + compare + "0: 7D980004\nend\n\n", PrintedStage({0x7D980004}));
  // Addresses count from the first word behind the header.
  EXPECT_EQ(title + head + compare + "0: 7D980004\nend\n\n", PrintedStage({1, 2, 0x7D980004}, 8));
  // Without a word of code even the title is left out, also when there is a header.
  EXPECT_EQ("", PrintedStage({}));
  EXPECT_EQ("", PrintedStage({1}, 8));

  // Zeros at the end aren't code; elsewhere they are.
  const std::string zero = "  v_cndmask_b32  v0, s0, v0, vcc                        // 000000000000: 00000000\n";
  // The zero in front is listed as the instruction it encodes, the two at the end are dropped, and
  // the end line is then indented.
  EXPECT_EQ(title + head + zero + compare + "4: 7D980004\n  end\n\n", PrintedStage({0, 0x7D980004, 0, 0}));
  // Code of nothing but zeros isn't the same as no code: title and header are still printed.
  EXPECT_EQ(title + head + "  end\n\n", PrintedStage({0}));

  const std::vector<uint32_t> fetch = {0xBF810000};
  EXPECT_EQ("; -------- Disassembly of FS --------------------\nshader FS\n  asic(HESTEL)\n  type(VS)\n\n"
            "  s_endpgm                                              // 000000000000: BF810000\nend\n\n",
            Printed([&](SCExportTable& sc, void* handle, SCPrintCallback print) {
              sc.SCDisassembleIsa(handle, fetch.data(), 4, 16, print);
            }));
}

// Any words at all, on all chips at once.
TEST(Listing, RandomWords) {
  // Starts a new generator from each seed, so two calls for a family must give the same text,
  // provided that RandomCases returns the same seeds.
  auto list = [](uint32_t family) {
    std::string all;
    for (uint32_t seed : RandomCases(400)) {
      std::mt19937 random(seed);
      // Odd seeds list in a linear sweep, even ones only what can be reached.
      all += List(family, sctest::AnyCode(family, random, 1 + random() % 40), (seed & 1) * tk4_linear_sweep);
    }
    return all;
  };
  // Indexed by family, so place 0 stays empty. Each thread writes a string of its own and needs no
  // lock.
  std::string alone[kFamilyCount + 1], together[kFamilyCount + 1];
  std::vector<std::thread> threads;
  // These lists, made one after another, are the measure for those made at once: state shared
  // between disassemblies could show as a difference.
  for (uint32_t family = 1; family <= kFamilyCount; ++family) alone[family] = list(family);
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    threads.emplace_back([&, family] { together[family] = list(family); });
  for (std::thread& thread : threads) thread.join();
  // Compared within EXPECT_TRUE, so a failure prints the family and not two long texts.
  for (uint32_t family = 1; family <= kFamilyCount; ++family) EXPECT_TRUE(alone[family] == together[family]) << family;
}

}  // namespace
