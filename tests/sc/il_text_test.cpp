// IL text becomes exactly the tokens that the compiler reads.
#include <gtest/gtest.h>
#include "random_cases.h"
#include "sc/il/layout.h"
#include "sc/il_lines.h"
#include "sc/il_translation.h"

namespace {

// `words` is the expected stream as hexWords prints it: upper-case hex without leading zeros, one
// space between words. A null `words` marks a text that must be refused, such as a def of c1 that
// holds -0x1.
struct Case { const char* text; const char* words; };

// The same literal gives different words depending on where it goes: 1 is 3F800000 in a def of c1
// but plain 1 in a def of i1 or x1. In mov_lit_sat a hex literal keeps its bits while 2 becomes
// the float 40000000. A comment is F, a word count, then its characters with the first in the
// lowest byte and room for a closing zero, so "abc" takes one word and "abcd" takes two. A comment
// ahead of il_cs_2_0 still comes out after the header's two words.
TEST(IlText, Words) {
  // Reading a register: r1 is 40001, with the number in the low 16 bits. 400000 is added when a
  // modifier word follows, so r0.x is 440000 1 and r1.y is 440001 1111, one hex digit per
  // component. A destination's modifier uses two bits per component: .xy_1 ends in C5, which is x
  // and y written, z left alone and w set to one. Numbers above 65535 set the top bit and put
  // their high half next, ahead of any modifier: r70000 is 80041170 1.
  const Case cases[] = {
      {"mdef(16383)_out(1)_in(2)", "3FFF0159 102"},
      {"mov r0, in0", "47 40000 3D0000"},
      {"mov r1, in1", "47 40001 3D0001"},
      {"mov out0, r0", "47 3E0000 40000"},
      {"div_zeroop(infinity) r0.x___, r0.x, r1.x", "20020 440000 1 440000 0 440001 0"},
      {"mend", "15A"},
      {"endmain", "2B"},
      {"il_cs_2_0", "0 30200"},
      {"il_cs", "0 30202"},
      {"il_ps_3_0_rt", "0 2010300"},
      {"dcl_cb cb0[15]", "76 41F0000 F"},
      {"dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003", "79 200000 4 1 2 3"},
      {"mov r0.x___, vAbsTidFlat.x", "47 440000 1 6C0000 0"},
      {"uav_raw_load_id(11)_cached r1, r0.x", "40B00E1 40001 440000 0"},
      {";$$$$$$$$$$", "F 3 24242424 24242424 2424"},
      {";abc", "F 1 636261"},
      {";abcd", "F 2 64636261 0"},
      {";abc\n;d\nil_cs_2_0\nmov r0, r1", "0 30200 F 1 636261 F 1 64 47 40000 40001"},

      {"mov_interp(custom) r0, r1", "47 40000 40001"},
      {"mov r0.x, r1.y", "47 440000 1 440001 1111"},
      {"mov_sat r0, r1", "47 440000 155 40001"},
      {"mov_x4_rtz_fnone_ovflclamp r0.xy_1, r1", "47 440000 4484C5 40001"},
      {"mov r0.xz, r1.xyz1_neg(xw)_abs", "47 440000 11 440001 10D218"},
      {"mov r0, r1_invert_bias_divcomp(w)_clamp", "47 40000 440001 1633210"},
      {"mov r70000, r65536.wzyx", "47 80041170 1 80440000 1 123"},
      {"add_prec(xy) r0, r1, r2", "30161 3 40000 40001 40002"},
      {"dcl_input_generic v0", "6007E 210000"},
      {"dcl_input_position_interp(linear_noperspective) v0.xy__\nmov r0, v0", "80007E 610000 5 47 40000 210000"},
      {"mov r0, v0", "47 40000 50000"},
      {"mov R0, vCoverageMask1", "47 40000 3A0000"},
      {"dcl_output_position o0", "7D 220000"},
      {"dcl_input_interp(custom) v1", "60279 210001"},

      // indexes
      {"mov r0, x3[r1.y+2]", "47 40000 51E0003 440001 1111 2"},
      {"mov g[a0.z+4].x, r0", "47 4E60000 1 40000 4 40000"},
      {"mov r0, cb1[aL]", "47 40000 49F0001 10000 0"},
      {"mov r0, icb[7].x", "47 40000 4630000 0 7"},
      {"mov r0, cb[2][7]", "47 40000 21F0002 1F0007"},
      {"mov r0, cbr1[2][r4.x+1]", "47 40000 6270001 2 5270001 440004 0 1"},
      {"mov r0, vicp[0][a0+3].x", "47 40000 2700000 0 B00003 0"},
      {"mov o[r2.x], r0", "47 50B0000 440002 0 0 40000"},

      // literals and lists
      {"def c1, 1, 2.5, -0x1", nullptr},
      {"def c1, 1, 2.5, .01, 1e3f", "1C 10001 3F800000 40200000 3C23D70A 447A0000"},
      {"def x1[2], 1, 2, 3, 4", "1C 41E0001 2 1 2 3 4"},
      {"def i1, 1, -2, 0x3u, 4", "1C 20001 1 FFFFFFFE 3 4"},
      {"defb b1, 1", "1D 1 1"},
      {"mov_lit r0, 0x1, 0x2, 0x3, 0x4", "2E1 40000 1 2 3 4"},
      {"mov_lit_sat r0, 0x1, 2, 3, 4", "2E1 440000 155 1 40000000 40400000 40800000"},
      {"dcl_max_tessfactor64.0f", "138 42800000"},
      {"dcl_num_icp3", "12E 3"},
      {"dcl_num_thread_per_group 64, 1, 1", "300D4 40 1 1"},
      {"dcl_immed_cbcount = 2 7 0x8", "80000076 2 7 8"},
      {"dcl_interface_ptr_id(3)_dynamic(1)[4][5] = {6, 7}{8}", "2003013B 4 5 3 6 7 8"},
      {"fcall_id(2) r0.x, 5", "2013C 440000 0 5"},
      {"case 3 call 0", "69 3 8 0"},
      {"dcl_lds_size_per_thread 4", "400D6"},
      {"dcl_lds_id(1) 32768", "10106 8000"},
      {"dcl_struct_lds_id(1) 16, 4", "10107 10 4"},

      // control bits
      {"ifc_relop(lt) r0, r1", "50034 40000 40001"},
      {"cmp_relop(ge)_cmpval(-0.5) r0, r1, r2, r3", "C2000D 40000 40001 40002 40003"},
      {"whileloop_unroll(0)", "1FFF0071"},
      {"fence_threads_lds_gds", "4300DA"},
      {"kill_stage(3)_sample r0.x", "1030037 440000 0"},
      {"dclpt_type(3d)_coordmode(normalized)_stage(2)", "B020019"},
      {"dcl_global_flags refactoringAllowed | enableDoubleOps", "9015D"},
      {"dcl_resource_id(5)_type(2d,unnorm)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(uint)", "82050080 96D00000"},
      {"dcl_output_topology_triangle_strip", "2007C"},
      {"dcl_input_primitive_patch3", "70078"},
      {"dclpi_x(*)_y(0)_z(-)_w(1)_centered v0", "8870016 50000"},
      {"dclpin_usage(color)_usageIndex(2)_x(*)_centroid v1", "80420017 103 50001"},

      // memory and images
      {"dcl_typed_uav_id(3)_access(read_only)_type(2d)_fmtx(uint)", "40301A7 24"},
      {"dcl_typeless_uav_id(3)_length(64)", "301A8 4 40"},
      {"uav_raw_load_id(11)_aligned_volatile_d16 r0, r1", "CC0B00E1 20000 40000 40001"},
      {"uav_load_ext_id(2000)_type(2d)_fmt(float)_non_uniform_res_idx r0, r1, r2", "900000E0 180000 142 7D0 40000 40001 40002"},
      {"uav_add_ext_id(1)_view(raw)_stride(4) r1, r2, r3", "900100E9 8000 4 40001 40002 40003"},
      {"uav_add_id(1)_arena r1, r2", "800100E9 40001 40002"},
      {"uav_struct_store_id(1)_buf_dfmt(32_32)_buf_nfmt(float) mem, r0, r1", "800100E5 7B0 2F0000 40000 40001"},
      {"srv_raw_load_ext_id(1)_direct r0, r1, r2", "90010104 100 0 40000 40001 40002"},
      {"append_buf_alloc_ext_id(0) r0, r1", "90000100 8000 0 40000 40001"},
      {"sample_resource(3)_sampler(2)_aoffimmi(1.0,-1,0.5)_coordtype(unnormalized) r0, r1", "A2030088 8 1FE02 40000 40001"},
      {"sample_ext_resource(300)_sampler(20)_resourcetype(2darray) r0, r1, r2, r3", "90000088 60000 9 12C 14 40000 40001 40002 40003"},
      {"sample_ext_resource(3)_sampler(2) r0, r1, r2, r3", "12030088 0 40000 40001 40002 40003"},
      {"sampleinfo_ext_resource(1)_resourcetype(2dmsaa)_uint r0, r1, r2", "60100C8 5 40000 40001 40002"},
      {"bufinfo_ext_resource(1)_uav r0, r1, r2", "9001013E 10 40000 40001 40002"},
      {"fetch4_resource(1)_sampler(0)_compselect(y) r0, r1", "800100C7 1 40000 40001"},
      {"dcl_user_data_api_slot(9) r1", "80000294 9 40001"},
      {"ordered_count_offset(4)_wvflag(done)_cntop(exchange) r0, r1, r2", "6040290 40000 40001 40002"},
      {"set_descriptor imgDesc0, r0, r1", "2ED 3F0000 40000 40001"},
      {"set_descriptor samDesc0, r0", "2ED 10000000 40000"},
      {"transform_vertices_num(2) (r0, r1), (r2, r3, r4)", "20319 40000 40001 40002 40003 40004"},
      {"mcall(7)(r0),(r1.x, r2)", "7015B 10002 40000 440001 0 40002"},
      {"mcall(7)(),()", "7015B 0"},
  };
  for (const Case& c : cases) {
    IlTranslation t(c.text);
    // A refused row checks nothing but the refusal; its words and messages are left open.
    if (!c.words) {
      EXPECT_FALSE(t.good) << c.text;
      continue;
    }
    EXPECT_TRUE(t.good) << c.text << "\n" << t.messages;
    EXPECT_EQ(hexWords(t.words), c.words) << c.text;
    // A good translation can still carry messages, as ReportsThatDontFail shows, so silence has to
    // be checked separately from `good`.
    EXPECT_EQ(t.messages, "") << c.text;
  }
}

// What the client sees of a text with an error. Each text ends with a good line, and `words` are those
// of the whole.
TEST(IlText, Errors) {
  // A 15A at the end of `words` shows that the translator went on to the mend after the error.
  // Syntax errors do this and keep what was written before them: "mov r0," leaves 47 40000, then
  // 15A. A bad mask or an id out of range stops everything, so r0.zx leaves just the 47. That mask
  // is refused because x (0) comes after z (2).
  const struct { const char* text; const char* words; const char* message; bool goesOn; } cases[] = {
      {"MOV r0, r1\nmend", "15A", "line=1) near M:  \n\tsyntax error ", true},
      {"mov r0,\nmend", "47 40000 15A", "line=2) near mend:  \n\tsyntax error ", true},
      {"mad r0, r1, r2, bad\nmend", "40 40000 40001 40002 15A", "near b:  \n\tsyntax error ", true},
      {"mov_cached r0, r1\nmend", "47 15A", "modifier _cached is not valid for mov\n", true},
      {"mov r0.zx, r1\nmend", "47", "Error: invalid mask index(0) largest(2)\n", false},
      {"mov r0.xyz__, r1\nmend", "47", "Error: invalid mask: xyz__ (length = 5)", false},
      {"mov r0.w0, r1\nmend", "47", "Error: invalid mask index(4) largest(3)\n", false},
      {"uav_raw_load_id(1024) r0, r1\nmend", "", "The id (1024) is not in range [0 - 1023].\n", false},
      {"sample_resource(256)_sampler(0) r0, r1\nmend", "", "The id (256) is not in range [0 - 255].\n", false},
      {"sample_resource(0)_sampler(16) r0, r1\nmend", "", "The id (16) is not in range [0 - 15].\n", false},
      {"whileloop_unroll(4096)\nmend", "", "unroll factor 4096 not in range [0 - 4095]\n", false},
      {"ordered_count_cntop(add) r0, r1, r2\nmend", "", "Opcode requires offset ", false},
      {"uav_add_ext_id(0) r0, r1, r2\nmend", "", "must specify view type", false},
      {"uav_add_ext_id(0)_view(typed)_stride(4) r0, r1, r2\nmend", "", "must specify \"_type(0)\" but not \"_stride(4)\"", false},
      {"uav_raw_load_ext_id(0)_stride(4) r0, r1, r2\nmend", "", "raw UAV or SRV should not specify stride", false},
      // What would be written couldn't be read as it was meant.
      {"uav_add_id(1)_arena_b64 r1, r2\nmend", "800100E9 1000", "don't go together", false},
      {"uav_load_ext_id(1)_type(2d,unnorm) r0, r1, r2\nmend", "", "don't go together", false},
      {"uav_raw_load_id(1)_xoffset(1.0) r1, r2\nmend", "400100E1 2", "don't go together", false},
      {"def c0, 1, 2, 3\nmend", "1C 10000 3F800000 40000000 40400000 15A", "near mend:  \n\tsyntax error ", true},
      {"dcl_immed_cbcount = 3 1 2\nmend", "80000076 3 1 2 15A", "near mend:  \n\tsyntax error ", true},
      {"mov r0, 5\nmend", "47 40000 15A", "near 5:  \n\tsyntax error ", true},
      {"loop 65536\nmend", "3E 15A", "near 65536:  \n\tsyntax error ", true},
      {"mdef(16384)_out(1)_in(2)\nmend", "", "The id (16384) is not in range [0 - 16383].\n", false},
      {"uav_raw_load_id(1 r0\nmend", "15A", "near r0:  \n\tsyntax error ", true},
      {"", "", "line=1) near :  \n\tsyntax error ", true},
      {" \n \n", "", "line=3) near :  \n\tsyntax error ", true},
  };
  for (const auto& c : cases) {
    IlTranslation t(c.text);
    EXPECT_FALSE(t.good) << c.text;
    EXPECT_EQ(hexWords(t.words), c.words) << c.text;
    // The expected message is a part of the whole, so a row may leave out the line number in front
    // of "near".
    EXPECT_NE(t.messages.find(c.message), std::string::npos) << c.text << "\n" << t.messages;
    // A failed text is still delivered exactly once, with the words it got to. This differs from a
    // translation that has no memory to start with, which delivers nothing.
    EXPECT_EQ(t.deliveries, 1) << c.text;
    EXPECT_EQ(t.blocks, 0) << c.text;
  }
}

// These texts are accepted although something is reported. The misspelt _CACHED even takes effect:
// 40000E1 has the same leading 4 that _cached gives in 40B00E1. A caller therefore can't take a
// message as a sign of failure.
TEST(IlText, ReportsThatDontFail) {
  const struct { const char* text; const char* words; const char* message; } cases[] = {
      {"dcl_user_data r1", "294 40001", "Opcode requires api_slot "},
      {"uav_raw_load_CACHED_id(0) r0, r1", "40000E1 40000 40001", "modifier _CACHED not in xlt_mod_keywords table\n"},
      {"uav_load_mip_id(0)_prt r0, r1, r2", "800002BB 0 40000 40001 40002", "_prt modifier not allowed on this opcode"},
  };
  for (const auto& c : cases) {
    IlTranslation t(c.text);
    EXPECT_TRUE(t.good) << c.text;
    EXPECT_EQ(hexWords(t.words), c.words) << c.text;
    EXPECT_NE(t.messages.find(c.message), std::string::npos) << c.text << "\n" << t.messages;
  }
}

TEST(IlText, Flags) {
  // The two flags are raised independently: max_ieee raises just flagA, vfog just flagB. The il_vs
  // row is the baseline where both stay 0.
  const struct { const char* text; int a, b; } cases[] = {
      {"il_vs\nmov r0, r1", 0, 0}, {"il_cs", 1, 0}, {"il_ps\ndcl_input v0", 1, 0}, {"mdef(1)_out(0)_in(0)\nmend", 1, 0},
      {"max_ieee r0, r1, r2", 1, 0}, {"mov r0, vfog", 0, 1}};
  for (const auto& c : cases) {
    IlTranslation t(c.text);
    EXPECT_TRUE(t.good) << c.text;
    EXPECT_EQ(t.flagA, c.a) << c.text;
    EXPECT_EQ(t.flagB, c.b) << c.text;
  }
}

// Whatever state one text ends in, the next one doesn't see it.
TEST(IlText, TranslationsDontTouchEachOther) {
  // The text is chosen to show leftovers. How v0 is written depends on earlier declarations: 50000
  // without one, 210000 after a dcl_input with an interpolation. The load also fills in a type and
  // a format, which some of the broken texts leave half read.
  const char* text = "uav_load_ext_id(0)_type(2d)_fmt(float) r0, v1, r2\nmov r0, v0";
  const std::string expected = hexWords(IlTranslation(text).words);
  for (const char* before :
       {"uav_load_ext_id(0)_fmt(", "dcl_input_interp(", "def c0, 1", "dcl_resource_type(", "mad r0,"}) {
    // Each text must break off in the middle of something; if it were accepted, it would leave no
    // half-finished state to test.
    EXPECT_FALSE(IlTranslation(before).good) << before;
    EXPECT_EQ(hexWords(IlTranslation(text).words), expected) << before;
  }
}

// The second argument limits the memory that the translation gets. With 0 even one line fails
// before anything is delivered, and flagA takes the value 2, which no row of Flags has. With 1 the
// long text fails.
TEST(IlText, MemoryThatRunsOutFailsTheTranslation) {
  IlTranslation none("mov r0, r1", 0);
  EXPECT_FALSE(none.good);
  EXPECT_EQ(none.deliveries, 0);
  EXPECT_EQ(none.flagA, 2);
  std::string text;
  for (int i = 0; i < 2000; ++i) text += "mov r0, r1\n";
  // Without a limit the same text gives its 2000 times 3 words, so the failure below comes from
  // the limit and not from the text.
  EXPECT_EQ(IlTranslation(text).words.size(), 6000u);
  IlTranslation later(text, 1);
  EXPECT_FALSE(later.good);
  EXPECT_EQ(later.blocks, 0);
}

// Each opcode with each modifier that its row allows: a stream that can be walked to its end, or one of
// the refusals that the grammar adds.
TEST(IlText, EveryOpcodeWithEveryModifier) {
  // A refusal counts only if both the modifier and its message match a row here, so a _d16 line
  // that ends in a syntax error fails the test. A new refusal in the grammar needs a new row.
  const struct { const char* modifier; const char* message; } refusals[] = {
      {"_arena", "_arena modifier not allowed"},       {"_cached", "_cached modifier not allowed"},
      {"_uncached", "_uncached modifier not allowed"}, {"_volatile", "_volatile modifier not allowed"},
      {"_prt", "_prt modifier not allowed"},           {"_d16", "_d16 modifier not allowed"},
      {"_stride", "should not specify stride"},        {"_type", "syntax error"},        // images take "_resourcetype",
      {"_resourcetype", "syntax error"},               {"_view", "syntax error"},        // and all others "_type"
      {"_fmtx", "syntax error"}, {"_fmty", "syntax error"}, {"_fmtz", "syntax error"}, {"_fmtw", "syntax error"}};
  int translated = 0;
  for (const IlLine& line : makeIlLines()) {
    const IlTranslation t(line.text);
    // Any message sends the line down this path, whatever `good` says, because some refusals are
    // mere reports.
    if (!t.messages.empty()) {
      bool known = false;
      for (const auto& r : refusals)
        known |= line.modifier == r.modifier && t.messages.find(r.message) != std::string::npos;
      EXPECT_TRUE(known) << line.text << "\n" << t.messages;
      continue;
    }
    ++translated;
    const uint32_t* end = t.words.data() + t.words.size();
    EXPECT_TRUE(t.good) << line.text;
    // Reaching `end` exactly means that the line became one instruction whose bits agree with the
    // number of its words. SkipInstruction has to be told about _arena since the words don't show
    // it: 800100E5 with a buffer format has an extra word after it, but 800100E9 from an _arena
    // line has the same top bit and goes straight on to its registers.
    EXPECT_EQ(sc::il::SkipInstruction(t.words.data(), end, line.modifier == "_arena"), end) << line.text << "\n"
                                                                                            << hexWords(t.words);
  }
  // Without this floor the test would pass if makeIlLines gave nothing or if each line were
  // refused.
  EXPECT_GT(translated, 3000);
}

// Any text gives an answer, and what a good one gives can be walked to its end.
TEST(IlText, RandomText) {
  // The pieces written out here number 43, and the choice of pieces below relies on that count and
  // on their being first. Change both together.
  std::vector<std::string> pieces = {
      " ", "\n", ", ", "(", ")", "[", "]", "{", "}", "=", "|", "+", "-", ".", ";", "0", "17", "1.5", "0x4", "r0", "r1.x", "v0[", "cb0[1]",
      "x1[r2.y]", "r3.xy__", "l2", "a0", "aL", "_", "r0, r1\n", "r0, r1, r2\n", "(2)", "il_cs_2_0\n", "dcl_literal l0, 1, 2, 3, 4\n",
      "_type(2d)", "_fmt(float)", "_resourcetype(2d)", "_view(raw)", "_view(typed)", "_interp(", "_usage(", "_xoffset(1)", "_prec(xy)"};
  for (const auto& word : sc::il::xlt_opcode_table) pieces.push_back(std::string(word.name));
// The included list calls XLT_WORD once per word; here that adds the word's text to the pieces and
// drops the other arguments.
#define XLT_WORD(mode, text, ...) pieces.push_back(text);
#include "sc/il/fixed_words.def"
#undef XLT_WORD
  int good = 0;
  const RandomCases cases(20000);
  for (uint32_t seed : cases) {
    // Each case has its own generator, so a failing seed can be repeated without running those
    // before it.
    std::mt19937 generator(seed);
    // `below` must not be 0, as it is a divisor. That is why the cut below uses size + 1 and the
    // byte change first checks for an empty text.
    auto random = [&](size_t below) { return size_t(generator() % below); };
    std::string text;
    // One to twelve pieces are joined. Two times in three a piece comes from the whole list,
    // otherwise from the first 43, because the many opcode names would otherwise crowd out the
    // punctuation and operands that make a line complete.
    for (size_t count = 1 + random(12); count; --count) text += pieces[random(random(3) ? pieces.size() : 43)];
    // One text in four is cut at a random place, possibly down to nothing, to end inside a word or
    // a list.
    if (random(4) == 0) text.resize(random(text.size() + 1));
    // One text in eight gets a byte from 1 to 255 in place of one of its own, so a zero is never
    // put in.
    if (random(8) == 0 && !text.empty()) text[random(text.size())] = char(1 + random(255));
    IlTranslation t(text);
    EXPECT_EQ(t.blocks, 0) << text;
    // Most random texts may well be refused; for those the check on `blocks` is all that is asked.
    if (!t.good) continue;
    ++good;
    const uint32_t* at = t.words.data();
    const uint32_t* end = at + t.words.size();
    // The walk steps over a header as two words, 0 and its version, and leaves all else to
    // SkipInstruction. A null result ends the loop.
    bool arena = text.find("_arena") != std::string::npos;
    while (at && at < end) at = *at == 0 && end - at > 1 ? at + 2 : sc::il::SkipInstruction(at, end, arena);
    // This fails both for a walk that gave up with null and for one that stepped past the end.
    EXPECT_EQ(at, end) << text << "\n" << hexWords(t.words);
  }
  // A short run may have too few good texts by chance, so the floor applies only when there are
  // many cases. It shows that the walk above was really exercised.
  if (cases.areMany()) { EXPECT_GT(good, 100); }
}

}  // namespace
