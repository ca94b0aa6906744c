// The description of machine code, pinned from outside: words and numbers that were worked out by hand.
#include <gtest/gtest.h>

#include <string>

#include "sc/target/hw_tables.h"

using namespace sc;

namespace {

// The order is that of the numbers in FormsOfAnOpcode, which are read with the same index. 2
// stands for 2 and 3 as well, and 4 for 4 and 5.
constexpr uint32_t kFamilyOf[5] = {1, 2, 4, 6, 7};   // one for each column of numbers

TEST(HwTables, WordsNameTheirInstructions) {
  // Only the first word is given, and the decoder must tell from it how long the instruction is.
  // 0xBE8503FF ends in FF, which says that a constant follows, so it has two words; 0x7E040300 is
  // complete in one. The same name has other words on other families.
  const struct {
    uint32_t family, word;
    const char* name;
    uint32_t words;
  } cases[] = {
      {1, 0xE0301010, "buffer_load_dword", 2},        {4, 0xE0501010, "buffer_load_dword", 2},
      {1, 0xEBA41000, "tbuffer_store_format_x", 2},   {4, 0xEBA21000, "tbuffer_store_format_x", 2},
      {1, 0x4A040101, "v_add_co_u32", 1},             {4, 0x32040101, "v_add_co_u32", 1},
      {1, 0xD24A6A02, "v_add_co_u32", 2},             {4, 0xD1196A02, "v_add_co_u32", 2},
      {1, 0xBF8C0F70, "s_waitcnt", 1},                {7, 0xBF810000, "s_endpgm", 1},
      {1, 0xB0057FFF, "s_movk_i32", 1},               {1, 0xBE8503FF, "s_mov_b32", 2},
      {4, 0xBE8500FF, "s_mov_b32", 2},                {4, 0x81058704, "s_add_i32", 1},
      {1, 0xC0420302, "s_load_dwordx2", 1},           {4, 0xC0060101, "s_load_dwordx2", 2},
      {1, 0xC04202FF, "s_load_dwordx2", 2},           // its offset follows
      {1, 0xD1820006, "v_cmp_lt_u32", 2},             {4, 0x7D980004, "v_cmp_gt_u32", 1},
      {7, 0x7D9202F9, "v_cmp_lt_u32", 2},             {1, 0x7E040300, "v_mov_b32", 1},
      {1, 0xBA8003C3, "s_setreg_imm32_b32", 2},       {4, 0xBA0003C3, "s_setreg_imm32_b32", 2},
      {7, 0xDC508000, "global_load_dword", 2},        {7, 0xDC504000, "scratch_load_dword", 2},
      {7, 0xDC500000, "flat_load_dword", 2},          {7, 0xF0800001, "image_sample_hi", 2},
      {7, 0xD3840000, "v_pk_add_f16", 2},             {4, 0xD2700000, "v_interp_mov_f32", 2},
      {4, 0xBFFF0000, "", 1},                         // no such number
  };
  for (const auto& c : cases) {
    HwDecoded code = DecodeHwInst(c.family, c.word);
    EXPECT_STREQ(c.name, kHwInsts[code.inst].name) << std::hex << c.word;
    EXPECT_EQ(c.words, code.words) << c.name;
  }
  EXPECT_EQ(HwFormat::Count, DecodeHwInst(1, 0xDC500000).format);   // family 1 has no flat memory
  EXPECT_EQ(HwFormat::Count, DecodeHwInst(4, 0xF8000000).format);
  // A comparison in the long form keeps both formats: the one it is written in and its own. The
  // number sits from bit 17 up on family 1, and 0xD1820006 has 0xC1 = 193 there.
  HwDecoded longForm = DecodeHwInst(1, 0xD1820006);
  EXPECT_EQ(HwFormat::VOP3, longForm.format);
  EXPECT_EQ(HwFormat::VOPC, longForm.ownFormat);
  EXPECT_EQ(193u, longForm.number);
}

TEST(HwTables, FieldsLieWhereTheHardwareHasThem) {
  struct Put {
    fld::Field field;
    uint32_t value;
  };
  // Expected words are 64 bits with the first machine word in the lower half, so DS_data1 shows up
  // above the quote mark. Pairs of rows with equal fields and different families pin fields that
  // moved: DS_op = 1 is bit 18 on family 1 and bit 17 on family 4.
  const struct {
    uint32_t family;
    HwFormat format;
    std::vector<Put> fields;
    uint64_t words;
  } cases[] = {
      {1, HwFormat::VOP1, {{fld::VOP1_op, 1}, {fld::VOP1_vdst, 2}, {fld::VOP1_src0, 256}}, 0x7E040300},
      {1, HwFormat::SOPP, {{fld::SOPP_op, 1}, {fld::SOPP_simm16, 0xFFFF}}, 0xBF81FFFF},
      {1, HwFormat::VOP3, {{fld::VOP3_op, 0x1FF}, {fld::VOP3_clamp, 1}}, 0xD3FE0800},
      {4, HwFormat::VOP3, {{fld::VOP3_op, 0x3FF}, {fld::VOP3_clamp, 1}, {fld::VOP3_op_sel, 15}}, 0xD3FF8000},
      {7, HwFormat::VOP3, {{fld::VOP3_op_sel, 15}, {fld::VOP3_neg, 4}}, 0x80000000'D0007800},
      {1, HwFormat::DS, {{fld::DS_gds, 1}, {fld::DS_op, 1}, {fld::DS_data1, 1}}, 0x00010000'D8060000},
      {4, HwFormat::DS, {{fld::DS_gds, 1}, {fld::DS_op, 1}, {fld::DS_data1, 1}}, 0x00010000'D8030000},
      {1, HwFormat::MTBUF, {{fld::MTBUF_addr64, 1}, {fld::MTBUF_op, 7}}, 0xE8078000},
      {4, HwFormat::MTBUF, {{fld::MTBUF_addr64, 1}, {fld::MTBUF_op, 7}}, 0xE8038000},
      {1, HwFormat::MUBUF, {{fld::MUBUF_slc, 1}, {fld::MUBUF_tfe, 1}}, 0x00C00000'E0000000},
      {4, HwFormat::MUBUF, {{fld::MUBUF_slc, 1}, {fld::MUBUF_tfe, 1}}, 0x00800000'E0020000},
      {7, HwFormat::MIMG, {{fld::MIMG_op, 32}, {fld::MIMG_op_hi, 1}, {fld::MIMG_a16, 1}}, 0xF0808001},
      {4, HwFormat::MIMG, {{fld::MIMG_r128, 1}, {fld::MIMG_d16, 1}, {fld::MIMG_ssamp, 1}}, 0x80200000'F0008000},
      {1, HwFormat::SMEM, {{fld::SMEM_imm, 1}, {fld::SMEM_offset, 255}, {fld::SMEM_sdata, 1}}, 0xC00081FF},
      {7, HwFormat::SMEM, {{fld::SMEM_soffset, 5}, {fld::SMEM_soe, 1}, {fld::SMEM_offset, ~0u}}, 0x0A1FFFFF'C0004000},
      {7, HwFormat::GLOBAL, {{fld::FLAT_offset13, ~0u}, {fld::FLAT_saddr, 0x7F}}, 0x007F0000'DC009FFF},
      {7, HwFormat::FLAT, {{fld::FLAT_offset, ~0u}, {fld::FLAT_op, 20}}, 0xDC500FFF},
      {4, HwFormat::EXP, {{fld::EXP_en, 15}, {fld::EXP_target, 32}, {fld::EXP_done, 1}}, 0xC4000A0F},
      {1, HwFormat::VINTRP, {{fld::VINTRP_attr, 1}, {fld::VINTRP_attrchan, 2}, {fld::VINTRP_vdst, 3}}, 0xC80C0600},
  };
  for (const auto& c : cases) {
    // The fixed bits of the format come first and each field is added with an or. For the first
    // case that is 0x7E000000 | 1 << 9 | 2 << 17 | 256 = 0x7E040300. Values of ~0u show that HwPut
    // cuts off what is too wide and spares the neighbouring fields.
    uint64_t words = HwMatch(c.family, c.format);
    for (const Put& put : c.fields) words |= HwPut(c.family, put.field, put.value);
    EXPECT_EQ(c.words, words) << std::hex << words << " " << kHwFormats[uint32_t(c.format)].name;
  }
  // HwPut doesn't report a value that is too wide, so HwFits has to be asked. The offset has eight
  // bits on family 1, which end at 255; a field that the family lacks holds not even 1.
  EXPECT_TRUE(HwFits(1, fld::SMEM_offset, 255));
  EXPECT_FALSE(HwFits(1, fld::SMEM_offset, 256));
  EXPECT_FALSE(HwFits(1, fld::VOP3_op_sel, 1));
}

// One opcode can become many instructions: numbers by family 1, 2-3, 4-5, 6, 7; -1 where there is none.
TEST(HwTables, FormsOfAnOpcode) {
  using namespace form;
  // A form is either a set of flags joined with |, or a plain number as in the rows for scalar
  // loads and stores. Combinations that don't exist, and opcodes such as PHI that have no machine
  // instruction, must give -1 and not the number of a relative.
  const struct {
    uint32_t opcode, itsForm;
    int32_t numbers[5];
  } cases[] = {
      {op::S_MOV_B32, Plain, {3, 3, 0, 0, 0}},
      {op::S_MOV_B32, ShortConstant, {0, 0, 0, 0, 0}},
      {op::S_MUL_I32, ShortConstant, {16, 16, 15, 15, 15}},
      {op::S_CMP_U32, Less | Equal | ShortConstant, {14, 14, 13, 13, 13}},
      {op::S_LOAD_DWORD, 16, {4, 4, 4, 4, 4}},
      {op::S_BUFFER_LOAD_DWORD, 1, {8, 8, 8, 8, 8}},
      {op::S_BUFFER_STORE_DWORD, 4, {-1, -1, 26, 26, 26}},
      {op::S_SCRATCH_LOAD_DWORD, 2, {-1, -1, -1, -1, 6}},
      {op::BUFFER_ATOMIC_U32, Max, {56, 56, 71, 71, 71}},
      {op::BUFFER_ATOMIC_I64, Min, {85, 85, 100, 100, 100}},
      {op::BUFFER_ATOMIC_F32, Max, {64, 64, -1, -1, -1}},
      {op::BUFFER_ATOMIC_I32, Add, {50, 50, 66, 66, 66}},
      {op::BUFFER_ATOMIC_U32, RevSub, {52, -1, -1, -1, -1}},
      {op::FLAT_ATOMIC_U64, Swap, {-1, 80, 96, 96, 96}},
      {op::GLOBAL_ATOMIC_U32, Xor, {-1, -1, -1, -1, 74}},
      {op::S_BUFFER_ATOMIC_U64, Inc, {-1, -1, -1, -1, 107}},
      {op::IMAGE_ATOMIC_U32, Dec, {28, 28, 28, 28, 28}},
      {op::IMAGE_ATOMIC_U32, Sub, {18, 18, 19, 19, 19}},
      {op::DS_ATOMIC_U32, Add, {0, 0, 0, 0, 0}},
      {op::DS_ATOMIC_U64, Add | Returns, {96, 96, 96, 96, 96}},
      {op::DS_ATOMIC_F32, Add | Returns, {-1, -1, 53, 53, 53}},
      {op::DS_ATOMIC_SRC2_I64, Max, {198, 198, 198, 198, 198}},
      {op::DS_ATOMIC_U32, Swap, {13, 13, 13, 13, 13}},               // a write
      {op::IMAGE_SAMPLE, Offsets | Bias | Compare | Clamp, {62, 62, 62, 62, 62}},
      {op::IMAGE_SAMPLE_LZ, Compare, {47, 47, 47, 47, 47}},
      {op::IMAGE_SAMPLE, Offsets | HighBank, {-1, -1, -1, -1, 176}},
      {op::IMAGE_GATHER4_LZ, Offsets | Compare, {95, 95, 95, 95, 95}},
      {op::IMAGE_SAMPLE_CD, Compare | Offsets | Clamp, {111, 111, 111, 111, 111}},
      {op::IMAGE_SAMPLE_LZ, Bias, {-1, -1, -1, -1, -1}},
      {op::V_MAD_MIX_F16, UpperHalf, {-1, -1, -1, -1, 1}},
      {op::PHI, Plain, {-1, -1, -1, -1, -1}},
  };
  for (const auto& c : cases) {
    const HwInstRow& row = kHwInsts[SelectHwInst(c.opcode, c.itsForm)];
    for (int i = 0; i < 5; ++i)
      EXPECT_EQ(c.numbers[i], row.Number(kFamilyOf[i])) << SCOpcodeTable::Get(c.opcode).name << " " << c.itsForm;
  }
}

// Every instruction is found again from its word, in its own format and in the long one.
TEST(HwTables, NumbersLeadBack) {
  for (uint32_t family : kFamilyOf)
    for (uint32_t i = 1; i < hw::Count; ++i) {
      // Counting starts at 1, because entry 0 is no instruction that could be found again. Those
      // that the family lacks have a negative number and are skipped.
      const HwInstRow& row = kHwInsts[i];
      int32_t number = row.Number(family);
      if (number < 0) continue;
      HwFormat format = row.format;
      // The short format has six bits for its number, so 64 and above can only be written in the
      // long one. Changing the format here also keeps such instructions out of the second half of
      // the loop.
      if (format == HwFormat::VOP2 && number >= 64) format = HwFormat::VOP3;
      fld::Field field = HwFieldAt(format, Op);
      uint32_t word = HwMatch(family, format);
      if (field != fld::Count) word |= HwPut(family, field, number);
      // The number of an image instruction is split: seven bits lie in the usual field and the
      // rest in MIMG_op_hi. 176 becomes 48 and 1; without this line it would be found as number
      // 48.
      if (format == HwFormat::MIMG) word |= HwPut(family, fld::MIMG_op_hi, number >> 7);
      EXPECT_EQ(i, DecodeHwInst(family, word).inst) << row.name << " " << family;

      bool hasLongForm = format == HwFormat::VOP1 || format == HwFormat::VOP2 || format == HwFormat::VOPC ||
                         (format == HwFormat::VINTRP && HasLateFormats(family));
      if (!hasLongForm) continue;
      // The long form shifts the numbers of the short formats: v_add_co_u32 is 37 on family 1 and
      // 256 + 37 = 293 in the long form. Decoding has to undo this and return 37.
      word = HwMatch(family, HwFormat::VOP3) | HwPut(family, fld::VOP3_op, HwLongNumber(family, format, number));
      HwDecoded code = DecodeHwInst(family, word);
      EXPECT_EQ(i, code.inst) << row.name << " " << family;
      EXPECT_EQ(uint32_t(number), code.number);
    }
}

// Both tables say how wide operands are; they must agree.
TEST(HwTables, WidthsAreTheOpcodes) {
  // Sizes are in bytes and are rounded up to whole registers: 2 bytes need one, 12 need three. A
  // mask has a size of its own that isn't a count of bytes, and takes two.
  auto registers = [](uint32_t bytes) { return bytes == SCOpcodeTable::kMaskSize ? 2 : (bytes + 3) / 4; };
  for (uint32_t opcode = 0; opcode < kOpcodeCount; ++opcode) {
    const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
    const HwInstRow& inst = kHwInsts[row.hwInst];
    if (row.hwInst == hw::none) continue;
    EXPECT_NE(op::NONE, inst.opcode) << row.name;
    // The comparison relies on the order of HwFormat, where the formats up to SOP2 must be scalar
    // arithmetic. A format put in before SOP2 would be checked here, too. Sources of other formats
    // aren't compared.
    bool alu = inst.format <= HwFormat::SOP2 || inst.format == HwFormat::VOP1 || inst.format == HwFormat::VOP2 ||
               inst.format == HwFormat::VOP3;
    // 0 and values from 32 on aren't plain widths in this table, so they are passed over.
    if (inst.result && inst.result < 32) { EXPECT_EQ(registers(row.dstSize), inst.result & 31) << row.name; }
    for (int i = 0; alu && i < 3; ++i)
      if (inst.sources[i] && inst.sources[i] < 32 && row.srcSize[i]) {
        // Sources are compared only where both tables give a width.
        EXPECT_EQ(registers(row.srcSize[i]), inst.sources[i]) << row.name << " " << i;
      }
  }
}

// One number can have different names: register 104 is nothing on family 1, flat_scratch_lo on 3
// and xnack_lo on 4. Where a family has no name the answer is null, so callers must check it
// before printing. Negative constants count down from 192, hence 208 is 192 - 208 = -16.
TEST(HwTables, Names) {
  EXPECT_STREQ("vcc", HwName(1, HwNameKind::RegisterPair, 106));
  EXPECT_STREQ("tba_lo", HwName(6, HwNameKind::Register, 108));
  EXPECT_STREQ("flat_scratch_lo", HwName(3, HwNameKind::Register, 104));
  EXPECT_STREQ("xnack_lo", HwName(4, HwNameKind::Register, 104));
  EXPECT_EQ(nullptr, HwName(1, HwNameKind::Register, 104));
  EXPECT_STREQ("-16", HwName(7, HwNameKind::Constant, 208));
  EXPECT_EQ(nullptr, HwName(1, HwNameKind::Constant, 248));
  EXPECT_STREQ("32_32", HwName(1, HwNameKind::DataFormat, 11));
}

}  // namespace
