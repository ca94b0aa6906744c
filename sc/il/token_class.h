// What the scanner hands to the parser: one class a token. A single character stands for itself.
#pragma once
#include <cstdint>

namespace sc::il {

enum TokenClass : uint16_t {
  END_OF_TEXT = 0,

  // Opcode words of opcode_words.def; the value is the row. The digits count destinations and sources.
  OPCODE00 = 256, OPCODE01, OPCODE02, OPCODE03, OPCODE04,
  OPCODE10, OPCODE11, OPCODE12, OPCODE13, OPCODE14,
  OPCODE00L, OPCODE01L,      // a label follows the operands
  OPCODE10L,
  OPCODE00INT,               // an integer goes into the control field
  OPCODE00FMT4,              // four component formats follow
  OPCODE1X,                  // one source or two
  OPCODEXY,                  // two lists of operands in parentheses
  IOOPCODE10, IOOPCODE11, IOOPCODE12, IOOPCODE13, IOOPCODE14, IOOPCODE15, IOOPCODE16, IOOPCODE17,
  Kw_defmacro, Kw_mcall,

  // Opcode words with a syntax of their own (fixed_words.def); the value is the opcode token.
  OPCODE, OPCODE_SPECIAL_OP, OPCODE_SPECIAL_DEF, OPCODE_DCL_1TO3_INT, OPCODE_NO_OPS, OPCODE_DCL_IOPUT,
  OPCODE_DCL_STRUCT_LDS, OPCODE_DCL_STRUCT_GDS, OPCODE_DCL_TS, OPCODE_DCL_FUNCTION_TABLE,
  OPCODE_DCL_INTERFACE_PTR, OPCODE_FCALL, DCL_LITERAL, DCL_IMMED_CONST,

  SHADER_TYPE_VS, SHADER_TYPE_PS, SHADER_TYPE_GS, SHADER_TYPE_CS, SHADER_TYPE_DS, SHADER_TYPE_HS,
  RT, MP,

  // Registers: the value holds the bits of the operand token, or the number after the prefix.
  REG, REG_BASEADDR, INDIRECTREG, REG_LOOPADDR, ITEMP, CONSTBUFF, CONSTBUFF_RANGE, ICONSTBUFF, GTEMP,

  INTEGER_LITERAL, UINTEGER_LITERAL, FLOAT_LITERAL, CMPVALUE,
  MASK_SWIZZLE, MASK_TAIL, COMMENT_STRING,

  // Modifiers whose value is already in place, or a small code.
  CONTROLOP, PRIMOD, SECMOD, SRC_MOD, CONTROL_BIT_FLAG,
  SHIFT_SCALE, ROUND_MODIFIER, DENORM_MODIFIER, FP16_OVFL, CLAMP, PRECISE_OP,
  ELEM_FMT, BUF_DFMT, BUF_NFMT, IMG_DFMT, DATA_SIZE, ACCESS_TYPE, WVFLAG, CNTOP, VIEW_TYPE, EXTRESTYPE,

  // Modifier words.
  Kw_out, Kw_in, Kw_outline, Kw_ras, Kw_uint, Kw_sint, Kw_clamp, Kw_coherent,
  Kw_cached, Kw_uncached, Kw_volatile, Kw_aligned, Kw_arena, Kw_prt, Kw_lwe, Kw_ext_indirect, Kw_ext_direct,
  Kw_d16, Kw_a16, Kw_g16, Kw_inclusive, Kw_lodnz, Kw_no_merge, Kw_wave, Kw_grad_adjust,
  Kw_non_uniform_res_idx, Kw_non_uniform_sam_idx, Kw_zeroop, Kw_id, Kw_sampler, Kw_relop, Kw_uav, Kw_length,
  Kw_signed, Kw_value, Kw_inst64, Kw_slc, Kw_glc, Kw_rov,
  Kw_nfmt, Kw_fmt, Kw_buf_dfmt, Kw_buf_nfmt, Kw_access, Kw_addr_mode, Kw_type, Kw_restype, Kw_coordtype,
  Kw_comp, Kw_aoff, Kw_size, Kw_unroll, Kw_offset, Kw_wvflag, Kw_cntop, Kw_view, Kw_num, Kw_img_dfmt,
  Kw_stride, Kw_api_slot,
  Kw_error,                  // a modifier that the opcode doesn't take
};

}  // namespace sc::il
