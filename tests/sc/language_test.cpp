// Instructions of the assembler language.
#include <random>

#include "random_cases.h"
#include "sc/gpu_programs.h"
#include "sc/isa_asm/print_inst.h"
#include "sc/language_program.h"
#include "tools/gpu_kernel.h"

using namespace sc;
using sctest::Hex, sctest::Node, sctest::Nodes;
using Program = sctest::LanguageProgram;

namespace {

// Each row gives a family, a source line and the words it has to assemble to. The comparison goes
// through printed text, so a line that is refused shows its error message in place of the words
// when the test fails.
TEST(Language, Instructions) {
  const struct {
    // The expected words depend on the family as much as on the line: s_load_dword s4, s[2:3],
    // 0x12345 gives C0020101 00012345 for family 4, but C00202FF 00012345 for family 1, where the
    // offset field holds 255 and the value follows as a literal.
    uint32_t family;
    const char *line, *words;
  } cases[] = {
      {4, "v_mov_b32 v2, v1 dst_sel:3", "7E0402F9 00060301"},
      {4, "v_add_f32 v2, v0, v1 row_shr:1 bank_mask:3", "060402FA F3011100"},
      {4, "v_add_f32 v2, v0, s3", "D1030002 00000700"},
      {4, "v_add_f32 v2, v0, s3 vop3", "D1030002 00000700"},
      {4, "v_mov_b32 v2, v1 clamp", "D1418002 00000101"},
      {4, "v_mov_b32 v2, v1 clamp dst_sel:3", "7E0402F9 00062301"},
      {4, "v_mov_b32 v2, v1 clamp dst_sel:3 noclamp", "7E0402F9 00060301"},
      {4, "v_mov_b32 v2, v1 dst_sel:3 row_mask:1", "7E0402F9 00060301"},
      {4, "v_mov_b32 v2, v1 row_bcast:15 noclamp", "7E0402FA FF014201"},
      {4, "v_mov_b32 v2, v1 quad_perm:[0,1,2,3]", "7E0402FA FF00E401"},
      {4, "v_mul_f32 v2, v0, v1 mul:2 div:1", "D1210002 00020300"},
      {4, "v_add_f32 v2, s1, s1", "D1030002 00000201"},
      {4, "v_add_f32 v2, s1, 64", "D1030002 00018001"},
      {4, "ds_read_b32 v2, v0 offset:0x300 offset0:1", "D86C0301 02000000"},
      {4, "ds_read_b32 v2, v0 offset0:1 offset:0x300", "D86C0300 02000000"},
      {4, "ds_read2_b32 v[2:3], v0 offset0:1 offset1:2 gds", "D86F0201 02000000"},
      {4, "s_add_u32 s4, 100, 100", "8084FFFF 00000064"},
      {4, "s_add_u32 s4, 64, -16", "8084D0C0"},
      {4, "s_add_u32 s4, 0.5, s[8:8]", "808408F0"},
      {4, "s_mov_b64 s[0:1], [vcc_lo,vcc_hi]", "BE80016A"},
      {4, "s_mov_b64 vcc, exec", "BEEA017E"},
      {4, "s_movk_i32 s5, -5", "B005FFFB"},
      {4, "s_waitcnt vmcnt(0) & lgkmcnt(0)", "BF8C0070"},
      {4, "s_load_dword s4, s[2:3], 0x12345", "C0020101 00012345"},
      {4, "s_buffer_store_dword s0, s[4:7], m0", "C0600002 0000007C"},
      {1, "s_buffer_load_dword s4, [trap0,trap1,trap2,trap3], 1", "C2027101"},
      {2, "s_buffer_load_dword s4, trap0, 1", "B0800000 C2027101"},
      {1, "s_load_dword s4, s[2:3], 0x12345", "C00202FF 00012345"},
      {7, "s_load_dword s4, s[2:3], s5 offset:8", "C0024101 0A000008"},
      {4, "image_load v[1:2], v[0:3], s[8:11] r128 tfe", "F0018100 00020100"},
      {4, "image_sample v[1:4], v[0:3], s[8:15], s[16:19] dmask:15", "F0800F00 00820100"},
      {4, "tbuffer_load_format_x v1, v0, s[4:7], 0 format:[32,float]", "EBA00000 80010100"},
      {4, "exp mrt0, v4, v4, v5, v5 compr", "C400040F 00000504"},
      {4, "exp null, off, off, off, off done compr", "C4000C90 00000000"},
      {7, "global_load_dword v2, v[0:1], off inst_offset:-1", "DC509FFF 027F0000"},
      {7, "scratch_store_dword off, v2, s5", "DC704000 00050200"},
      {7, "v_add_f32 v2, s0, v1 dst_sel:1", "060402F9 06860100"},
      {7, "v_cmp_lt_u32 s[6:7], v0, v1 src0_sel:5", "7D9202F9 06058600"},
      {7, "v_mad_f16 v2, v0, v1, v3 op_sel:[1,0,1,1]", "D20B6802 040E0300"},
      {7, "v_pk_add_f16 v2, v0, v1", "D3844002 18020300"},
      {7, "v_pk_fma_f16 v2, v0, v1, v3 op_sel_hi:[0,0,0] neg_lo:[1,1,0]", "D3880002 640E0300"},
      {4, "v_interp_p1_f32 v2, v1, attr1.y high", "D2710002 00020341"},
      {1, "buffer_load_dword v0, v[1:2], s[4:7], s0 addr64", "E0308000 00010001"},
      {4, "buffer_lds_dword s[4:7], s0 offset:4", "E0F40004 00010000"},
  };
  // The output is cut to the length of the expected text, because Words also returns what ends the
  // program. A row therefore checks the instruction and, for family 2, the B0800000 in front of
  // it, but not what comes after. Output that is too short still fails, as the cut can't lengthen
  // it.
  for (const auto& c : cases) {
    Program program(c.family);
    EXPECT_EQ(c.words, program.Words(program.Line(c.line)).substr(0, strlen(c.words))) << c.line;
  }

  // Ilkmar and Jandrel begin and end in their own way; what branches comes first, though.
  for (uint32_t family : {2, 3}) {
    Program program(family);
    // These are compared whole, unlike the rows above, so the number of BF9F0000 words after the
    // end counts: there have to be five.
    const char* end = " BF810000 BF9F0000 BF9F0000 BF9F0000 BF9F0000 BF9F0000";
    EXPECT_EQ(std::string("B0800000") + end, program.Words(program.Line("s_endpgm")));
    // The branch has to stay the first word, and B0800000 moves to second place. With a branch
    // offset of 0 in BF820000, execution goes on at the word right after the branch, which is
    // B0800000.
    EXPECT_EQ(std::string("BF820000 B0800000") + end,
              program.Words(program.New(tk4::Block, {program.Line("s_branch label_0001"), program.Line("s_endpgm")})));
    // What the program itself writes of that isn't written again.
    EXPECT_EQ(std::string("B0800000") + end,
              program.Words(program.New(tk4::Block, {program.Line("s_preamble"), program.Line("s_endpgm"),
                                                     program.Line("s_filler"), program.Line("s_filler")})));
  }
}

// Every message that a program can cause, and the context works on.
TEST(Language, Refusals) {
  // The messages are matched to the letter, without the "*E," in front and the newline at the end,
  // which the comparison adds. Where a line could be refused for more than one reason, the row
  // also fixes which check comes first.
  const struct {
    uint32_t family;
    const char *line, *message;
  } cases[] = {
      {4, "s_no_such s0", "OPTYPE: Opcode not valid for this clause type."},
      {4, "s_mov_b32 s0", "OPPARM: Incorrect number of operands for 's_mov_b32':  expected 2 (1 dst + 1 src), got 1."},
      {4, "v_add_u32 v0, v1, v2", "OPASIC: Opcode 'v_add_u32' is not valid for ASIC 'GV'."},
      {4, "s_leave", "OPTYPE: Opcode not valid for this clause type."},
      {1, "flat_load_dword v0, v[2:3]", "OPTYPE: Opcode not valid for this clause type."},
      // Modifiers
      {4, "s_mov_b32 s0, s1 glc", "BADMOD: Instruction 's_mov_b32' does not accept modifier 'glc'."},
      {1, "v_mov_b32 v0, v1 dst_sel:1", "BADMOD: Instruction 'v_mov_b32' does not accept modifier 'dst_sel'."},
      {4, "tbuffer_load_format_x v1, v0, s[4:7], s0 lds", "BADMOD: Instruction 'tbuffer_load_format_x' does not accept modifier 'lds'."},
      {4, "ds_read_b32 v2, v0 glc", "BADMOD: DS Instruction 'ds_read_b32' does not accept modifier 'glc'."},
      {4, "ds_read_b32 v2, v0 nooffset0", "BADMOD: DS Instruction 'ds_read_b32' does not accept modifier 'nooffset0'."},
      {4, "ds_gws_barrier v1 nogds", "BADMOD: Instruction 'ds_gws_barrier' must use modifier 'gds'."},
      {4, "exp mrt0, v0, v0, v0, v0 glc", "BADMOD: EXP Instruction 'exp' does not accept modifier 'glc'."},
      {4, "flat_load_dword v2, v[0:1] gds", "BADMOD: FLAT Instruction 'flat_load_dword' does not accept modifier 'gds'."},
      {7, "global_load_dword v2, v[0:1], off tfe", "BADMOD: GLOBAL Instruction 'global_load_dword' does not accept modifier 'tfe'."},
      {4, "image_load v1, v[0:3], s[8:15] gds", "BADMOD: MIMG Instruction 'image_load' does not accept modifier 'gds'."},
      {4, "buffer_load_dword v1, v0, s[4:7], s0 gds", "BADMOD: MUBUF Instruction 'buffer_load_dword' does not accept modifier 'gds'."},
      {4, "s_load_dword s0, s[2:3], 0 slc", "BADMOD: SMEM Instruction 's_load_dword' does not accept modifier 'slc'."},
      {4, "v_mov_b32 v1, v2 src1_sel:1", "BADMOD: VOP1 Instruction 'v_mov_b32' does not accept modifier 'src1_sel'."},
      {4, "v_add_f32 v1, v2, v3 glc", "BADMOD: VOP2 Instruction 'v_add_f32' does not accept modifier 'glc'."},
      {4, "v_cmp_lt_u32 vcc, v2, v3 glc", "BADMOD: VOPC Instruction 'v_cmp_lt_u32' does not accept modifier 'glc'."},
      {4, "v_mad_f32 v0, v1, v2, v3 glc", "BADMOD: VOP3 Instruction 'v_mad_f32' does not accept modifier 'glc'."},
      {7, "v_pk_add_f16 v0, v1, v2 glc", "BADMOD: VOP3P Instruction 'v_pk_add_f16' does not accept modifier 'glc'."},
      {4, "v_mad_f32 v0, v1, v2, v3 mul:3", "BADMOD: Instruction 'v_mad_f32' modifier 'mul' does not accept value 3."},
      {4, "v_div_scale_f32 v0, vcc, v1, v2, v3 clamp", "BADMOD: Instruction 'v_div_scale_f32' modifier 'clamp' not allowed for instructions in the SDST encoding."},
      {4, "v_div_scale_f32 v0, vcc, abs(v1), v2, v3", "BADMOD: Instruction 'v_div_scale_f32' in VOP3 encoding cannot accept absolute value modifiers."},
      {4, "tbuffer_load_format_x v1, v0, s[4:7], s0 format:1", "BADMOD: Instruction 'tbuffer_load_format_x' format modifier requires an list for data/number formats."},
      {4, "tbuffer_load_format_x v1, v0, s[4:7], s0 format:[65536]", "BADMOD: Intruction 'tbuffer_load_format_x' format argument unknown."},
      {4, "tbuffer_load_format_x v1, v0, s[4:7], s0 format:[99]", "BADFMT: Instruction 'tbuffer_load_format_x' data format modifier may not be specified directly in the instruction."},
      {4, "tbuffer_load_format_x v1, v0, s[4:7], s0 format:[196616]", "BADFMT: Instruction 'tbuffer_load_format_x' number format modifier may not be specified directly in the instruction."},
      {4, "ds_read_b32 v2, v0 offset", "OPMODS: mod 'offset' needs an operand"},
      {4, "ds_read_b32 v2, v0 offset0:256", "OPMODS: operand of mod 'offset0' has to be 0..255"},
      {7, "s_load_dword s4, s[2:3], s5 offset:1048576", "OPMODS: operand of mod 'offset' has to be 0..1048575"},
      {4, "ds_read_b32 v2, v0 nogds:1", "OPMODS: negated modifier 'nogds' does not accept an argument"},
      {4, "v_mov_b32 v2, v0 row_shr:20", "OPMODS: operand of mod 'row_shr' has to be 1..15"},
      {4, "v_mov_b32 v2, v0 quad_perm:[0,1]", "OPMODS: mod 'quad_perm' needs a list of 4 numbers from 0 to 3"},
      {1, "buffer_load_dword v0, v[1:3], s[4:7], s0 addr64 offen", "NOADDR: Instruction 'buffer_load_dword' sets addr64, noidxen, offen; this combination is illegal."},
      {4, "exp mrt0, v4, v5, v6, v6 compr", "BADCMP: Instruction 'exp' must have same operands for paired compr exports."},
      {4, "exp mrt0, off, v5, off, off compr", "BADCMP: Export compr instruction has invalid enable mask 0x2"},
      {4, "v_madak_f32 v0, v1, v2, 100 vop3", "OP3PRM: Cannot represent opcode in any VOPC/VOP1/VOP2/VOP3 encoding."},
      {4, "v_add_f32 v0, v1, s2 dst_sel:1", "OP3PRM: Cannot represent opcode in any VOPC/VOP1/VOP2/VOP3 encoding."},
      {4, "v_add_f32 v0, v1, v2 row_shr:1 clamp", "OP3PRM: Cannot represent opcode in any VOPC/VOP1/VOP2/VOP3 encoding."},
      {4, "v_add_f32 v0, s0, s1", "BCASTK: Instruction 'v_add_f32' uses multiple scalar broadcast constants; at most 1 distinct broadcast constant is allowed."},
      // Operands
      {4, "s_mov_b64 s[0:1], s[3:4]", "BADALI: Operand 1 of instruction 's_mov_b64' is a sgpr and must be aligned to a multiple of 2."},
      {4, "s_mov_b32 s0, s102", "BADALI: Operand 1 of instruction 's_mov_b32' exceeds the total number of SGPRs available (102 total SGPRs)."},
      {1, "s_load_dwordx8 s[100:107], s[2:3], 0", "BADALI: Operand 0 of instruction 's_load_dwordx8' exceeds the total number of SGPRs available (104 total SGPRs)."},
      {4, "ds_read_b64 v[255:256], v0", "BADALI: Operand 0 of instruction 'ds_read_b64' exceeds the total number of VGPRs available (256 total VGPRs)."},
      {4, "v_interp_p1_f32 v0, v1, v2", "BADATT: Operand 2 of instruction 'v_interp_p1_f32' is not an attribute."},
      {4, "v_interp_p1_f32 v0, v1, attr33.x", "BADATT: Operand 2 of instruction 'v_interp_p1_f32' is an out-of-bounds attribute 33."},
      {4, "v_interp_p1_f32 v0, v1, attr1", "BADATT: Operand 2 of instruction 'v_interp_p1_f32' does not have a valid channel."},
      {4, "v_interp_p1_f32 v0, v1, sext(attr1.x) high", "BADMOD: Operand 2 of instruction 'v_interp_p1_f32' cannot accept an sign extend modifier."},
      {4, "s_and_b64 s[0:1], 100, 100", "BADLIT: Operand 2 of instruction 's_and_b64' must be 32 bits"},
      {4, "v_interp_mov_f32 v0, v1, attr0.x", "BADPRM: Operand 1 of instruction 'v_interp_mov_f32' is not a parameter { p0, p10, p20 }."},
      {4, "s_load_dword m0, s[2:3], 0", "BADSPC: Operand 0 of instruction 's_load_dword' cannot be { exec_hi, exec_lo, m0 }."},
      {4, "s_load_dword s0, vcc, 0", "BADSPC: Operand 1 of instruction 's_load_dword' cannot be { vcc_hi, vcc_lo }."},
      {4, "s_mov_b32 s0, lds_direct", "BADSPC: Operand 1 of instruction 's_mov_b32' cannot be lds_direct."},
      {4, "s_buffer_store_dword s0, s[4:7], s1", "BADSPC: Operand 2 of instruction 's_buffer_store_dword' must be M0."},
      {4, "exp v0, v0, v0, v0, v0", "BADTGT: Operand 0 of instruction 'exp' must be an export target."},
      {4, "exp attr0, v0, v0, v0, v0", "BADTGT: Operand 0 of instruction 'exp' is an invalid target."},
      {4, "ds_read_b64 v[1:3], v0", "BADVEC: Operand 0 of instruction 'ds_read_b64' must specify 2 consecutive vgpr addresses."},
      {4, "v_add_f64 v[0:1], [v2,-v3], v[4:5]", "BADVEC: Operand 1 of instruction 'v_add_f64' has components with inconsistent negation modifiers."},
      {4, "v_add_f64 v[0:1], [v2,abs(v3)], v[4:5]", "BADVEC: Operand 1 of instruction 'v_add_f64' has components with inconsistent absolute value modifiers."},
      {4, "v_add_f64 v[0:1], [v2,sext(v3)], v[4:5]", "BADVEC: Operand 1 of instruction 'v_add_f64' has components with inconsistent sign extend modifiers."},
      {4, "s_mov_b64 s[0:1], [vcc_lo,vcc_hi,exec_lo]", "BADVEC: Operand 1 of instruction 's_mov_b64' contains too many components."},
      {4, "s_mov_b64 s[0:1], vcc_hi", "BADVEC: Operand 1 of instruction 's_mov_b64' is not aligned properly."},
      {4, "s_mov_b64 s[0:1], [vcc_lo,exec_lo]", "BADVEC: Operand 1 of instruction 's_mov_b64' has mismatched elements."},
      {4, "v_mad_f32 v0, v1, v2, 100", "LITENC: Operand 3 of instruction 'v_mad_f32' must be specified as a literal constant, however this encoding cannot accommodate a literal."},
      {4, "v_add_f32 v0, 100, v1 row_shr:1", "LITENC: Operand 1 of instruction 'v_add_f32' must be specified as a literal constant, however this encoding cannot accommodate a literal."},
      {4, "v_madak_f32 v0, v1, v2, 100 dst_sel:1", "LITENC: Operand 3 of instruction 'v_madak_f32' must be specified as a literal constant, however this encoding cannot accommodate a literal."},
      {4, "v_mov_b32 v0, 64 dst_sel:1", "NOTGPR: Operand 1 of instruction 'v_mov_b32' not a vgpr source."},
      {7, "v_mov_b32 v0, 100 dst_sel:1", "LITENC: Operand 1 of instruction 'v_mov_b32' must be specified as a literal constant, however this encoding cannot accommodate a literal."},
      {4, "s_movk_i32 s0, 70000", "LITENC: Operand 1 of instruction 's_movk_i32' must be specified as a literal constant, however this encoding cannot accommodate a literal."},
      {4, "s_load_dword s0, s[2:3], 1.5", "LITENC: Operand 2 of instruction 's_load_dword' must be specified as a literal constant, however this encoding cannot accommodate a literal."},
      {4, "ds_read_b32 v0, s1", "NOTGPR: Operand 1 of instruction 'ds_read_b32' not a vgpr source."},
      {4, "s_mov_b32 s0, v1", "NOTGPR: Operand 1 of instruction 's_mov_b32' not a sgpr source."},
      {4, "s_nop s0", "NOTINT: Operand 0 of instruction 's_nop' must be an integer."},
      {4, "s_branch s0", "NOTLBL: Operand 0 of instruction 's_branch' must be a number, a label or an instance."},
      {4, "s_setreg_imm32_b32 hwreg(1), s0", "NOTNUM: Operand 1 of instruction 's_setreg_imm32_b32' must be a number."},
      {4, "v_readfirstlane_b32 s0, s1", "NOTNUM: Operand 1 of instruction 'v_readfirstlane_b32' not allowed."},
      {4, "v_readlane_b32 s0, 5, s1", "NOTNUM: Operand 1 of instruction 'v_readlane_b32' not allowed."},
      {4, "s_mov_b32 s0, [1,2]", "NOTNUM: Operand 1 of instruction 's_mov_b32' not a constant."},
      {4, "s_mov_b32 s0, s1.x", "NOTSWZ: Operand 1 of instruction 's_mov_b32' is a sgpr and cannot accept a swizzle."},
      {7, "v_addc_co_u32 v0, s[2:3], v1, v2, vcc dst_sel:1", "NOTVCC: Operand 1 of instruction 'v_addc_co_u32' must be vcc."},
      {4, "s_add_u32 s4, 100, 101", "TWOLIT: Operand 2 of instruction 's_add_u32' is the second distinct literal constant, however this encoding can only accept one literal."},
      {4, "ds_read_b32 v0, -v1", "BADMOD: Operand 1 of instruction 'ds_read_b32' cannot accept a negation modifier."},
      {4, "ds_read_b32 v0, abs(v1)", "BADMOD: Operand 1 of instruction 'ds_read_b32' cannot accept an absolute value modifier."},
      {4, "ds_read_b32 v0, sext(v1)", "BADMOD: Operand 1 of instruction 'ds_read_b32' cannot accept a sign extend modifier."},
  };
  // One program per family is kept for the whole table, so a refusal runs in a context that has
  // already refused the earlier lines of its family. State left behind by one error would show in
  // the rows after it.
  std::map<uint32_t, std::unique_ptr<Program>> programs;
  for (const auto& c : cases) {
    auto& program = programs[c.family];
    if (!program) program = std::make_unique<Program>(c.family);
    // The line has to parse into a node. The refusals meant here come from encoding it, and
    // without a node there would be nothing to encode, so the test stops at once.
    ASSERT_TRUE(program->Line(c.line)) << c.line;
    EXPECT_EQ(std::string("*E,") + c.message + "\n", program->Words(program->Line(c.line))) << c.line;
    // After each refusal the same context must still assemble a plain program. The exact match on
    // one word holds for families 1, 4 and 7 used here; a row for family 2 or 3 would fail,
    // because their programs gain a beginning and fillers.
    EXPECT_EQ("BF810000", program->Words(program->Line("s_endpgm")));
  }

  Program p;
  // The instruction is run directly in the context and not through Words, so no clause is open
  // around it. Try reports the failure as false and leaves the message in p.error.
  EXPECT_FALSE(p.Try([&] { return tk4_run(p.context, p.Line("s_endpgm")); }));
  EXPECT_EQ("*E,CLAUSE: It is not possible to emit opcodes outside a clause.\n", p.error);
  // Indices that have to be refused as out of bounds, with the name that the message uses for
  // their kind.
  const struct {
    tk4_reg::TargetKind kind;
    uint32_t index;
    const char* name;
  } targets[] = {{tk4_reg::Color, 8, "MRT"}, {tk4_reg::Depth, 1, "Z"}, {tk4_reg::Null, 1, "null"},
                 {tk4_reg::Position, 4, "position"}, {tk4_reg::ExportedParameter, 32, "parameter"}};
  for (const auto& target : targets) {
    // The target is built as a register node instead of being parsed from text. Its number has the
    // kind above bit 7 and the index in the low seven bits, so index 32 of a kind is kind * 128 +
    // 32. The four sources are off, which leaves the target as the thing to complain about.
    Node off = tk4_named(p.tk, "off"), to = tk4_register(p.tk, tk4_reg(tk4_reg::Target, target.kind << 7 | target.index));
    EXPECT_EQ("*E,BADTGT: Operand 0 of instruction 'exp' is an out-of-bounds " + std::string(target.name) + " target " +
                  std::to_string(target.index) + ".\n",
              p.Words(tk4_instruction(p.tk, "exp", {to, off, off, off, off})));
  }
  // A gds modifier with two operands is made by hand and put in place of the modifiers of a parsed
  // instruction, child 2 of its node. The instruction itself is valid, so the operand count is
  // what gets refused.
  Node twice = p.New(tk4::Modifier, {tk4_text(p.tk, "gds"), p.Int(1), p.Int(1)});
  Node read = p.Line("ds_read_b32 v0, v1");
  (*read)[2].node = p.New(tk4::Modifiers, {twice});
  EXPECT_EQ("*E,OPMODS: modifier 'gds' takes exactly one operand\n", p.Words(read));
  // An allocation of 4 covers registers 0 to 3, so writing register 5 exceeds it. The count has to
  // stand in the same block as the instruction, as both belong to one program. The first letter of
  // the name picks the scalar or the vector variant.
  for (const char* file : {"SGPR", "VGPR"}) {
    const bool scalar = *file == 'S';
    EXPECT_EQ(std::string("*E,OVERSZ: Referenced ") + file + " 5 which exceeds explicit allocation of 4 " + file + "s.\n",
              p.Words(p.New(tk4::Block, {p.Call(scalar ? "sgpr_count" : "vgpr_count", {p.Int(4)}),
                                         p.Line(scalar ? "s_mov_b32 s5, 0" : "v_mov_b32 v5, 0")})));
  }
}

// Random operands and modifiers, as far as the language has them.
class RandomInsts {
 public:
  // The generator depends on nothing but the seed, so the family and seed printed by a failing
  // test bring back the same code. Adding, removing or reordering draws changes what a given seed
  // makes.
  RandomInsts(uint32_t family, uint32_t seed) : family_(family), random_(seed) {}

  // Makes one instruction in three steps: choose the format, fill its fields with random values by
  // their kind, then let the method for that format correct what the language can't express.
  // Unused fields must end up zero, since they have no place in the printed text and other bits
  // would be lost on the way back. The result is one or two words, plus a literal or control word
  // where the first word asks for one.
  std::vector<uint32_t> Make(hw::Inst which) {
    inst_ = &kHwInsts[which];
    HwFormat format = inst_->format;
    const bool hasShort = HasShortVop2(family_, which) || format == HwFormat::VOP1 || format == HwFormat::VOPC;
    // Whether a short form exists depends on the family, not just on the format in the
    // instruction's row: a VOP3 row can have a short VOP2 form in some families, and a VOP2 row
    // can lack one in others.
    if (hasShort) {
      const bool isLong = !inst_->noLongForm && Any(2);
      if (format == HwFormat::VOP2 || format == HwFormat::VOP3) format = HwFormat::VOP2;
      // This comes after the change to VOP2, so that the long form wins when it was drawn.
      // Instructions with noLongForm don't get here, as isLong is false for them.
      if (isLong) format = HwFormat::VOP3;
    } else if (format == HwFormat::VOP2 || (format == HwFormat::VINTRP && HasLateFormats(family_) && Any(2))) {
      // A VOP2 instruction without a short form in this family has to be written long.
      // Interpolation has both forms in the families with late formats, so half of those are made
      // long.
      format = HwFormat::VOP3;
    }
    format_ = format;
    // The word starts with the bits that mark the format; the steps below replace single fields in
    // it with Put.
    words_ = HwMatch(family_, format);
    // Vector instructions read one scalar register at most.
    scalar_ = 4 * Any(24);
    // The rows come from the shared field definitions: the field macro turns each entry into the
    // name of its format, its enumerator and its kind, while the format macro expands to nothing.
    // A field added to the definitions is thus filled here as well.
    constexpr struct {
      const char* format;
      fld::Field field;
      HwFieldKind kind;
    } kFields[] = {
#define SC_HW_FORMAT(...)
#define SC_HW_FIELD(format, name, place, kind, ...) {#format, fld::format##_##name, HwFieldKind::kind},
#include "sc/target/hw_fields.def"
#include "sc/target/hw_tables.h"
#undef SC_HW_FORMAT
#undef SC_HW_FIELD
    };
    // GLOBAL and SCRATCH have no fields of their own name here and share those of FLAT. Others
    // sets the segment that tells them apart.
    const bool flat = format == HwFormat::GLOBAL || format == HwFormat::SCRATCH;
    const char* name = flat ? "FLAT" : kHwFormats[uint32_t(format)].name;
    for (const auto& field : kFields)
      if (!strcmp(field.format, name)) Put(field.field, AnyOf(field.kind, Width(field.field)));
    // The loop above filled the opcode field at random like the others, so the real number has to
    // be written after it and before the format's own corrections.
    Number();
    // This is the literal in case the instruction takes one. It is drawn before the switch because
    // ShortVector may replace it with a control word.
    second_ = random_() | 1 << 20;                      // no constant has this
    switch (format) {
      case HwFormat::SOP1: case HwFormat::SOP2: case HwFormat::SOPC: case HwFormat::SOPP: case HwFormat::SOPK: Scalar(); break;
      case HwFormat::SMEM: ScalarMemory(); break;
      case HwFormat::VOP1: case HwFormat::VOP2: case HwFormat::VOPC: ShortVector(); break;
      case HwFormat::VOP3: LongVector(); break;
      case HwFormat::VOP3P: Packed(); break;
      default: Others();
    }
    std::vector<uint32_t> code = {uint32_t(words_)};
    if (HwBytes(family_, format) == 8) code.push_back(words_ >> 32);
    // The decoder judges by the first word whether another one follows, for example when a source
    // field holds 255 for a literal. An eight-byte format already has two words here and gets a
    // third just when the decoder counts one.
    if (DecodeHwInst(family_, code[0]).words > code.size()) code.push_back(second_);
    return code;
  }

 private:
  // Gives 0 to n - 1; n must not be 0. Since it advances the shared generator, the order of the
  // calls is part of what a seed means.
  uint32_t Any(uint32_t n) { return random_() % n; }
  uint32_t Width(fld::Field field) const { return HwWidth(family_, field); }
  uint32_t Get(fld::Field field) const { return HwGet(family_, field, words_); }
  // HwPut with all ones yields the mask of the field, which is cleared before the new value goes
  // in. Without that, the new value would be mixed with the random bits from the first fill.
  void Put(fld::Field field, uint32_t value) {
    words_ = (words_ & ~HwPut(family_, field, ~0u)) | HwPut(family_, field, value);
  }
  // The same for the word after the instruction. Fields of the DPP and SDWA control words have
  // their places counted within that word, so the low 32 bits suffice.
  void PutSecond(fld::Field field, uint32_t value) {
    second_ = (second_ & ~uint32_t(HwPut(family_, field, ~0u))) | uint32_t(HwPut(family_, field, value));
  }
  // The ranges keep clear of register limits: scalar numbers are multiples of four, so that pairs
  // and quads are aligned, and vector registers stop at 239, which leaves room for 16 consecutive
  // ones up to 255. 128 to 208 are the integer constants; in the first table 64 is C0, or 192, and
  // -16 is D0, or 208.
  uint32_t AnyOf(HwFieldKind kind, uint32_t width) {
    switch (kind) {
      // Half of these are zero, so that many modifiers stay off. The shift is done in 64 bits
      // because a field 32 bits wide would overflow it otherwise.
      case HwFieldKind::number: return Any(2) ? random_() & ((uint64_t(1) << width) - 1) : 0;
      case HwFieldKind::sdst: return 4 * Any(22);
      case HwFieldKind::ssrc: return Any(2) ? 4 * Any(22) : 128 + Any(81);
      // Three in four are vector registers, 256 to 495. The rest are the one scalar register
      // chosen for this instruction or a constant, so two such sources can't name two different
      // scalars, which the language refuses with BCASTK.
      case HwFieldKind::src: return Any(4) ? 256 + Any(240) : Any(2) ? scalar_ : 128 + Any(81);
      case HwFieldKind::vgpr: return Any(240);
      case HwFieldKind::pair: return 2 * Any(20);
      case HwFieldKind::quad: return Any(20);
    }
    return 0;
  }
  // Puts the opcode into the field of the chosen format. The long form counts differently and
  // needs the number converted, VOP2 has room for six bits, and MIMG keeps what is above bit 6 in
  // a separate field.
  void Number() {
    const uint32_t number = inst_->Number(family_);
    uint32_t its = number;
    if (format_ == HwFormat::VOP3) its = HwLongNumber(family_, inst_->format, number);
    if (format_ == HwFormat::VOP2) its &= 63;
    if (fld::Field field = HwFieldAt(format_, Op); field != fld::Count) Put(field, its);
    if (format_ == HwFormat::MIMG) Put(fld::MIMG_op_hi, number >> 7);
  }
  bool ReadsLane() const { return inst_->result == HwScalar; }
  uint32_t SourceCount() const { return (inst_->sources[0] != 0) + (inst_->sources[1] != 0) + (inst_->sources[2] != 0); }

  void Scalar() {
    const fld::Field last = HwFieldAt(format_, S1), first = HwFieldAt(format_, S0);
    if (inst_->sources[1] == HwConstant4) Put(last, Any(16));
    if (inst_->sources[0] == HwConstant4) Put(first, Any(16));
    // 255 asks for a literal after the instruction. SOPK and SOPP are left out, since they carry a
    // 16-bit immediate in place of a source field.
    if (format_ != HwFormat::SOPK && format_ != HwFormat::SOPP && inst_->sources[0] && !Any(4)) Put(first, 255);
    if (inst_->immediateFirst && inst_->sources[1] == HwLiteral) Put(fld::SOPK_sdst, 0);
    // Without a result the destination has to be zero, except in SOPK, where the same field may
    // hold a source instead. It is cleared there just when the instruction has no sources either.
    if (!inst_->result && HwFieldAt(format_, D0) != fld::Count && (format_ != HwFormat::SOPK || !SourceCount()))
      Put(HwFieldAt(format_, D0), 0);
    if (!SourceCount() && first != fld::Count) Put(first, 0);
  }
  void ScalarMemory() {
    if (!inst_->sources[0]) Put(fld::SMEM_sbase, 0), Put(fld::SMEM_soe, 0), Put(fld::SMEM_soffset, 0);
    if (!inst_->result && !inst_->sources[0]) Put(fld::SMEM_sdata, 0);
    // A scalar offset in soffset goes together with an immediate one here, as in s5 offset:8.
    // Without soe the soffset field means nothing and is cleared.
    if (Get(fld::SMEM_soe)) Put(fld::SMEM_imm, 1);
    else Put(fld::SMEM_soffset, 0);
    if (!inst_->sources[0]) return Put(fld::SMEM_offset, 0);
    // Without imm the offset field names a register. Stores before Hestel take m0 there, 124 or 7C
    // as in the first table. Families without the late formats may have 255, which puts the offset
    // in a literal; otherwise it is one of s0 to s76.
    if (!Get(fld::SMEM_imm))
      Put(fld::SMEM_offset, inst_->store && IsaOf(family_) < isa::Hestel ? 124
                            : !HasLateFormats(family_) && Any(2)         ? 255
                                                                         : 4 * Any(20));
  }
  void ShortVector() {
    const fld::Field first = HwFieldAt(format_, S0), second = HwFieldAt(format_, S1);
    bool scalarOnly = false;
    for (uint32_t i = 0; i < 3; ++i) scalarOnly |= inst_->sources[i] == HwScalar;
    // With no sources there is nothing else to vary, so the unused fields are cleared and the
    // corrections below are skipped.
    if (!inst_->sources[0]) return Put(first, 0), void(!inst_->result ? Put(HwFieldAt(format_, D0), 0) : void());
    if (inst_->result == HwScalar) Put(HwFieldAt(format_, D0), 4 * Any(20));
    // The lane number is a scalar register or a constant from 0 to 63, encoded as 128 to 191. The
    // first source is a constant when it is scalar, so that it can't add a second scalar register
    // to the one for the lane, and a vector register otherwise.
    if (scalarOnly) {                                   // lanes
      Put(second, Any(2) ? 4 * Any(20) : 128 + Any(64));
      Put(first, inst_->sources[0] == HwScalar ? 128 + Any(64) : 256 + Any(256));
      return;
    }
    // These take a vector register first: a carry already reads a scalar, instructions without a
    // long form get no literal from here, and reading a lane needs a vector source. The others get
    // a literal one time in eight.
    if (inst_->carryIn || inst_->noLongForm || ReadsLane()) Put(first, 256 + Any(240));
    else if (!Any(8)) Put(first, 255);
    if (!HasLateFormats(family_) || inst_->noLongForm || Any(2)) return;
    if (Any(2)) {                                       // other lanes
      // The patterns are a fixed list because not each value of the field can be written. The
      // first table has 0x111 for row_shr:1, and shifts are accepted from 1 to 15, so 0x110 would
      // have no spelling.
      constexpr uint32_t kControls[] = {0x1B, 0x101, 0x11F, 0x125, 0x130, 0x134, 0x138, 0x13C, 0x140, 0x141, 0x142, 0x143};
      // 250, or FA, in the first source says that a DPP word follows. The register that it
      // displaces goes into the low byte of that word.
      Put(first, 250);
      second_ = Any(240);
      PutSecond(fld::DPP_dpp_ctrl, kControls[Any(12)]), PutSecond(fld::DPP_bound_ctrl, Any(2));
      PutSecond(fld::DPP_bank_mask, Any(15)), PutSecond(fld::DPP_row_mask, Any(16));
      PutSecond(fld::DPP_src0_neg, Any(2)), PutSecond(fld::DPP_src0_abs, Any(2));
      if (SourceCount() > 1) PutSecond(fld::DPP_src1_neg, Any(2)), PutSecond(fld::DPP_src1_abs, Any(2));
      return;
    }
    const bool newest = IsaOf(family_) == isa::Hestel, compares = format_ == HwFormat::VOPC;
    // 249, or F9, announces an SDWA word in the same way, with the real first source in its low
    // byte.
    Put(first, 249);
    second_ = Any(240);
    // 6 is left out on purpose: it is what the field holds when no src0_sel is written, as in
    // 00060301 in the first table. With 0 to 5 there is at least one modifier in the text that
    // calls for this form; with defaults throughout, the short one could come back.
    PutSecond(fld::SDWA_src0_sel, Any(6));
    PutSecond(fld::SDWA_src0_neg, Any(2)), PutSecond(fld::SDWA_src0_abs, Any(2)), PutSecond(fld::SDWA_src0_sext, Any(2));
    if (format_ != HwFormat::VOP1) PutSecond(fld::SDWA_src1_sel, Any(7));
    if (SourceCount() > 1)
      PutSecond(fld::SDWA_src1_neg, Any(2)), PutSecond(fld::SDWA_src1_abs, Any(2)), PutSecond(fld::SDWA_src1_sext, Any(2));
    // Hestel can take a scalar register as the first source here, marked by s0. That is avoided
    // with a carry, which already reads a scalar, and when reading a lane, which needs a vector
    // register.
    if (newest && !inst_->carryIn && !ReadsLane() && Any(2))
      PutSecond(fld::SDWA_s0, 1), PutSecond(fld::SDWA_src0, 4 * Any(20));
    // Comparisons on Hestel use these bits for a scalar destination instead, as in v_cmp_lt_u32
    // s[6:7], whose control word has 86: the sd bit and register 6. When sd isn't set, the
    // destination stays at its default.
    if (!compares || !newest) {
      PutSecond(fld::SDWA_dst_sel, Any(7)), PutSecond(fld::SDWA_dst_unused, Any(3)), PutSecond(fld::SDWA_clamp, Any(2));
      PutSecond(fld::SDWA_omod, Any(4));
    } else if (Any(2)) {
      PutSecond(fld::SDWA_sd, 1), PutSecond(fld::SDWA_sdst, 4 * Any(20));
    }
  }
  // Goes through the sources and keeps in signs one bit for each field that may be negated or made
  // absolute, then fits the modifier bits to that. Several fields share bits, so the order of the
  // writes matters.
  void LongVector() {
    constexpr fld::Field kSources[] = {fld::VOP3_src0, fld::VOP3_src1, fld::VOP3_src2};
    const bool interpolates = inst_->interpolation || inst_->format == HwFormat::VINTRP;
    const uint32_t count = SourceCount();
    // Scalar results go to 106, which is vcc, or to a multiple of four. The test relies on the
    // order of the operand kinds: those from HwLiteral upwards count as scalar results.
    if (inst_->result >= HwLiteral) Put(fld::VOP3_vdst, Any(2) ? 106 : 4 * Any(20));
    if (!inst_->result) Put(fld::VOP3_vdst, 0);
    // With two sources this starts as 3, one bit for each. Scalars and parameters lose theirs
    // below.
    uint32_t signs = (1 << count) - 1;
    for (uint32_t i = 0; i < 3; ++i) {
      // Interpolation swaps the first two: the attribute goes into src0 and the other operand into
      // src1. In the first table, v_interp_p1_f32 v2, v1, attr1.y high has 0x141 in src0 and 257,
      // v1, in src1.
      const uint32_t at = interpolates && i < 2 ? 1 - i : i, what = inst_->sources[i];
      if ((inst_->carryIn || ReadsLane()) && i < count) Put(kSources[at], 256 + Any(240));
      // This overrides the vector register that the line for carries and lanes may have put there.
      // A scalar after the first position is a lane number and becomes a constant from 0 to 63.
      if (what == HwScalar) Put(kSources[at], i ? 128 + Any(64) : scalar_), signs &= ~(1 << at);
      if (what == HwParameter) Put(kSources[at], Any(3)), signs &= ~(1 << at);
      // The attribute is in the low bits, the channel from bit 6 and high in bit 8. attr1.y high
      // is 1 + 64 + 256 = 0x141, which this gives for draws of 1 and 5.
      if (what == HwAttribute) Put(kSources[at], Any(32) | Any(8) << 6);
      if (!what) Put(kSources[at], 0);
    }
    // The carry comes in through the field after the last source, so there must be at most two
    // sources. The loop has just cleared that field, which is why this stands after it.
    if (inst_->carryIn) Put(kSources[count], Any(2) ? 106 : 4 * Any(20));
    Put(fld::VOP3_neg, Get(fld::VOP3_neg) & signs);
    uint32_t halves = Get(fld::VOP3_op_sel);
    // Bit 2 selects the half of the third source and means nothing with two operands. Bit 3
    // belongs to the destination and stays: op_sel:[1,0,1,1] is 13, giving the 6800 in D20B6802.
    if (count + inst_->carryIn == 2) halves &= ~4;
    // The carry's destination takes the place of the absolute value and op_sel bits. It is written
    // last, because clearing op_sel afterwards would damage the register number. Clamp is refused
    // in this encoding and so is cleared.
    if (inst_->carryOut) {
      if (Width(fld::VOP3_op_sel)) Put(fld::VOP3_op_sel, 0);
      Put(fld::VOP3_clamp, 0), Put(fld::VOP3_sdst, Any(2) ? 106 : 4 * Any(20));
    } else {
      if (HasLateFormats(family_)) Put(fld::VOP3_clamp, Any(2));
      // A width of 0 means that the family has no op_sel. The bits are then cleared directly, so
      // that nothing from the random fill stays behind.
      if (Width(fld::VOP3_op_sel)) Put(fld::VOP3_op_sel, halves);
      else words_ &= ~(uint64_t(!HasLateFormats(family_) ? 0x1F000 : 0x7800));
      // For the early families the clamp is set after those bits have been cleared, for the late
      // ones before; either way it keeps its random value.
      if (!HasLateFormats(family_)) Put(fld::VOP3_clamp, Any(2));
      Put(fld::VOP3_abs, Any(8) & signs);
    }
    // The opcode is written once more, so that it is right whatever the field writes and masks
    // above did to the word.
    Number();
  }
  void Packed() {
    // With three sources each modifier bit has an operand to belong to. With two, the mask 3 keeps
    // the bits of the first two sources.
    if (inst_->sources[2]) return;
    for (fld::Field field : {fld::VOP3P_op_sel, fld::VOP3P_neg_lo, fld::VOP3P_neg_hi}) Put(field, Get(field) & 3);
    Put(fld::VOP3P_op_sel_hi2, 0), Put(fld::VOP3P_src2, 0);
  }
  void Others() {
    // Not zero if the instruction has a result or a first source, that is, if it moves data at
    // all.
    const uint32_t data = std::max(inst_->result, inst_->sources[0]);
    switch (format_) {
      case HwFormat::VINTRP:
        // Attributes go from 0 to 32 here, as 33 is refused, while the long form has room for 0 to
        // 31.
        Put(fld::VINTRP_attr, Any(33));
        if (inst_->sources[0] == HwParameter) Put(fld::VINTRP_vsrc, Any(3));
        return;
      case HwFormat::DS:
        // The language refuses these instructions without gds, so a random 0 couldn't be written
        // down.
        if (inst_->gdsOnly) Put(fld::DS_gds, 1);
        if (!inst_->result) Put(fld::DS_vdst, 0);
        if (!inst_->sources[0]) Put(fld::DS_addr, 0);
        if (!inst_->sources[1]) Put(fld::DS_data0, 0);
        if (!inst_->sources[2]) Put(fld::DS_data1, 0);
        return;
      case HwFormat::MUBUF: case HwFormat::MTBUF:
        // addr64 together with offen or idxen is refused as NOADDR, so addr64 wins and the other
        // two are cleared.
        if (Get(fld::MUBUF_addr64)) Put(fld::MUBUF_offen, 0), Put(fld::MUBUF_idxen, 0);
        if (format_ == HwFormat::MTBUF) Put(fld::MTBUF_dfmt, 1 + Any(14)), Put(fld::MTBUF_nfmt, Any(6));
        // An instruction that moves no data has no operands to print. What remains is the opcode
        // and the bits that mark the format; the whole second word becomes zero.
        if (!data) words_ &= HwPut(family_, fld::MUBUF_op, ~0u) | kHwFormats[uint32_t(format_)].mask[0];
        return;
      case HwFormat::MIMG:
        // At least one channel is enabled, so the mask runs from 1 to 15.
        Put(fld::MIMG_dmask, 1 + Any(15));
        if (!tk4_takes_sampler(*inst_)) Put(fld::MIMG_ssamp, 0);
        return;
      case HwFormat::EXP:
        Put(fld::EXP_target, Any(10));
        if (!Get(fld::EXP_compr)) return;
        // Compressed exports switch channels in pairs, so the mask is 0, 3, 12 or 15; 2, for one,
        // is refused with BADCMP. The data then takes two registers, and the last two fields have
        // to be zero.
        Put(fld::EXP_en, 3 * Any(2) + 12 * Any(2));
        Put(fld::EXP_vsrc2, 0), Put(fld::EXP_vsrc3, 0);
        return;
      case HwFormat::FLAT: case HwFormat::GLOBAL: case HwFormat::SCRATCH: {
        const bool scratch = format_ == HwFormat::SCRATCH;
        Put(fld::FLAT_segment, format_ == HwFormat::FLAT ? 0 : scratch ? 1 : 2);
        // Bit 12 is the top of the 13-bit offset, where -1 is 1FFF as in the first table. Clearing
        // it keeps the offsets of plain FLAT instructions from 0 to 4095.
        if (format_ == HwFormat::FLAT && IsaOf(family_) == isa::Hestel) words_ &= ~uint64_t(0x1000);
        // An atomic returns the old value just when glc is set. Without it there is no destination
        // to print, even though the table lists a result.
        if (!inst_->result || (inst_->atomic && !Get(fld::FLAT_glc))) Put(fld::FLAT_vdst, 0);
        if (!inst_->sources[0]) Put(fld::FLAT_data, 0);
        // 127 stands for off, the 7F in 027F0000. SCRATCH takes either a scalar or a vector
        // address, so when the scalar one stays, the vector field is cleared.
        if (Any(2) || format_ == HwFormat::FLAT) Put(fld::FLAT_saddr, 127);
        else if (scratch) Put(fld::FLAT_addr, 0);
        return;
      }
      default: return;
    }
  }

  const uint32_t family_;
  std::mt19937 random_;
  const HwInstRow* inst_ = nullptr;
  HwFormat format_ = HwFormat::Count;
  // The first word of the instruction is the low half, the second one the high half. Four-byte
  // formats use just the low half.
  uint64_t words_ = 0;
  // second_ is the word after the instruction: a literal, or the control word of DPP or SDWA.
  // scalar_ is the one scalar register that the sources of this instruction may share.
  uint32_t second_ = 0, scalar_ = 0;
};

// For each seed, one instance of each instruction that the family has goes into a single program,
// which is turned into text and back. An empty string from ThereAndBack means that nothing
// differed.
TEST(Language, RandomInstructionsThereAndBack) {
  for (uint32_t seed : RandomCases(140)) {
    const uint32_t family = 1 + seed % 7;
    RandomInsts insts(family, seed);
    std::vector<uint32_t> code;
    for (uint32_t i = 1; i < hw::Count; ++i) {
      // A negative number means that the family doesn't have the instruction. Entry 0 of the table
      // is left out by starting at 1.
      if (kHwInsts[i].hidden || kHwInsts[i].Number(family) < 0) continue;
      for (uint32_t word : insts.Make(hw::Inst(i))) code.push_back(word);
    }
    EXPECT_EQ("", sctest::ThereAndBack(family, code)) << family << " " << seed;
  }
}

// Whole programs, branches and all. Not every chip has what each of them needs.
TEST(Language, KernelsThereAndBack) {
  uint32_t compiled = 0, family = 0;
  for (const sctest::Program& program : sctest::ReadPrograms(TEST_DATA "/../run/gpu")) {
    // Families go round from 1 to 7. The step comes before compiling, so a program that fails
    // still uses up its turn, and which family a program gets depends on its place in the list.
    family = family % 7 + 1;
    std::vector<uint32_t> code;
    try {
      // A program that needs something its family lacks throws here and is passed over, as this
      // test is about the language and not the compiler.
      code = GpuKernel(family, program.il, program.options).code();
    } catch (const std::exception&) {
      continue;
    }
    ++compiled;
    EXPECT_EQ("", sctest::ThereAndBack(family, code)) << family << " " << program.name;
  }
  // Since failures to compile are skipped, a compiler that refused everything would pass
  // unnoticed. At least 31 programs have to get through.
  EXPECT_GT(compiled, 30u);
}

}  // namespace
