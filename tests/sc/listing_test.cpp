// Machine code as text.
#include "sc/listing/machine_code.h"

#include <random>
#include <thread>

#include "sc/compute_shader.h"

using namespace sc;

namespace {

std::string List(uint32_t family, const std::vector<uint32_t>& code) {
  std::string text = ListMachineCode(family, code.data(), code.size(), "main", ListedCompute);
  size_t start = text.find("\n\n");
  return text.substr(start + 2, text.size() - start - 2 - 4);      // without the head and "end"
}

TEST(Listing, Frame) {
  const uint32_t code[] = {0x7D980004, 0, 0};
  EXPECT_EQ("shader main\n  asic(GV)\n  type(CS)\n\n"
            "  v_cmp_gt_u32  vcc, s4, v0                             // 000000000000: 7D980004\nend\n",
            ListMachineCode(4, code, 3, "main", ListedCompute));
  EXPECT_EQ("", ListMachineCode(4, code, 0, "main", ListedCompute));
}

TEST(Listing, Lines) {
  const struct {
    uint32_t family;
    std::vector<uint32_t> code;
    const char* text;      // up to the comment; as a whole when it has one
  } cases[] = {
      {1, {0xD1820006, 0x00020300}, "  v_cmp_lt_u32  s[6:7], v0, v1                              // 00000000: D1820006 00020300"},
      {7, {0x7D9202F9, 0x06068600}, "  v_cmp_lt_u32  s[6:7], v0, v1                          // 000000000000: 7D9202F9 06068600"},
      {4, {0x00000000, 0xBF810000}, "  v_cndmask_b32  v0, s0, v0, vcc                        // 000000000000: 00000000"},
      {1, {0x4A040101}, "  v_add_co_u32  v2, vcc, v1, v0"},
      {4, {0xD1196A02, 0x00000700}, "  v_add_co_u32  v2, vcc, v0, s3"},
      {4, {0xD1196A02, 0x00020700}, "  v_add_co_u32  v2, vcc, v0, v3 vop3"},
      {4, {0xD1190602, 0x00020700}, "  v_add_co_u32  v2, s[6:7], v0, v3"},
      {4, {0xD1038202, 0x38020300}, "  v_add_f32     v2, -v0, abs(v1) div:2 clamp"},
      {4, {0x060402FF, 0x40490FDB}, "  v_add_f32     v2, 0x40490fdb, v1"},
      {4, {0x1E060501, 0x40490FDB}, "  v_madak_f32   v3, v1, v2, 0x40490fdb"},
      {4, {0x22060501, 0x40490FDB}, "  v_madmk_f32   v3, v1, 0x40490fdb, v2"},
      {4, {0x7E0402F9, 0x00080601}, "  v_mov_b32     v2, sext(v1) src0_sel:BYTE_0"},
      {4, {0x060402F9, 0x06061500}, "  v_add_f32     v2, v0, v1 dst_sel:WORD_1 dst_unused:UNUSED_PRESERVE"},
      {4, {0x7E0402FA, 0xFF011100}, "  v_mov_b32     v2, v0 row_shr:1"},
      {4, {0x7E0402FA, 0x3F00E400}, "  v_mov_b32     v2, v0 quad_perm:[0,1,2,3] row_mask:0x3"},
      {7, {0xD3840002, 0x1C020300}, "  v_pk_add_f16  v2, v0, v1 op_sel_hi:[1,1]"},
      {4, {0xBE84010A}, "  s_mov_b64     s[4:5], s[10:11]"},
      {4, {0xBEFE016A}, "  s_mov_b64     exec, vcc"},
      {4, {0xB0057FFF}, "  s_movk_i32    s5, 0x7fff"},
      {4, {0xB9070203}, "  s_setreg_b32  hwreg(3, 8, 1), s7"},
      {4, {0xB907F801}, "  s_setreg_b32  hwreg(mode), s7"},
      {4, {0xBF8C0070}, "  s_waitcnt     vmcnt(0) & lgkmcnt(0)"},
      {4, {0xBF8C0000}, "  s_waitcnt     0x0000"},
      {7, {0xBF8C0F7F}, "  s_waitcnt     vmcnt(15)"},
      {4, {0xBF820000}, "  s_branch      label_0001"},
      {1, {0xC0420302}, "  s_load_dwordx2  s[4:5], s[2:3], 0x02"},
      {4, {0xC0060101, 8}, "  s_load_dwordx2  s[4:5], s[2:3], 0x08"},
      {4, {0xE0501010, 0x80020100}, "  buffer_load_dword  v1, v0, s[8:11], 0 offen offset:16"},
      {4, {0xEBA21000, 0x80020200}, "  tbuffer_store_format_x  v2, v0, s[8:11], 0 offen format:[32,float]"},
      {4, {0xD86E0201, 0x02000000}, "  ds_read2_b32  v[2:3], v0 offset0:1 offset1:2"},
      {4, {0xDC500000, 0x02000000}, "  flat_load_dword  v2, v[0:1]"},
      {7, {0xDC509FF8, 0x027F0000}, "  global_load_dword  v2, v[0:1], off inst_offset:-8"},
      {7, {0xDC508008, 0x02040001}, "  global_load_dword  v2, v1, s[4:5] inst_offset:8"},
      {4, {0xC4001803, 0x00000100}, "  exp           mrt0, v0, v1, off, off done vm"},
      {4, {0xD4090501}, "  v_interp_p1_f32  v2, v1, attr1.y"},
  };
  for (const auto& c : cases) {
    std::string line = List(c.family, c.code);
    line = line.substr(0, line.find('\n'));
    if (!strstr(c.text, "//")) line = line.substr(0, line.find("//")), line = line.substr(0, line.find_last_not_of(' ') + 1);
    EXPECT_EQ(c.text, line);
  }
}

TEST(Listing, Labels) {
  EXPECT_EQ("label_0000:\n"
            "  s_nop         0x0000                                  // 000000000000: BF800000\n"
            "  s_cbranch_scc1  label_0000                            // 000000000004: BF85FFFE\n"
            "  s_branch      label_0006                              // 000000000008: BF820003\n"
            "  s_endpgm                                              // 00000000000C: BF810000\n"
            "label_0006:\n",
            List(4, {0xBF800000, 0xBF85FFFE, 0xBF820003, 0xBF810000}));
}

// Any words at all; several chips at once.
TEST(Listing, RandomWords) {
  auto list = [](uint32_t family) {
    std::mt19937 random(family);
    std::string all;
    for (uint32_t i = 0; i < 200; ++i) {
      std::vector<uint32_t> code(1 + random() % 40);
      for (uint32_t& word : code) word = random();
      all += List(family, code);
    }
    return all;
  };
  std::string alone[8], together[8];
  std::vector<std::thread> threads;
  for (uint32_t family = 1; family <= 7; ++family) alone[family] = list(family);
  for (uint32_t family = 1; family <= 7; ++family)
    threads.emplace_back([&, family] { together[family] = list(family); });
  for (std::thread& thread : threads) thread.join();
  for (uint32_t family = 1; family <= 7; ++family) EXPECT_TRUE(alone[family] == together[family]);
}

}  // namespace
