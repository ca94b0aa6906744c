// Expansions that come before memory has addresses.
#include "sc/expand/functions.h"
#include "sc/expand/images.h"
#include "sc/expand/integers.h"
#include "sc/expand/memory.h"
#include "sc/expand/narrow.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// A comparison and the choice by it.
void ExpandCompareSelect(Expander& e, SCInst* inst) {
  // V_CNDMASK_B32 yields its second source where the mask is set, so source 3 answers a comparison
  // that holds and source 2 one that fails. The denormal mode goes along because flushing can make
  // unequal tiny numbers equal.
  SCInst* compare =
      e.list.Append(op::V_CMP_F32, MaskTemp(), SrcOf(inst, 0), SrcOf(inst, 1), SCCondition(inst->GetCondition()),
                    Set(&SCInstVectorAlu::denormMode, inst->AsVectorAlu()->denormMode));
  e.list.Append(op::V_CNDMASK_B32, To(inst), SrcOf(inst, 2), SrcOf(inst, 3), compare);
  e.Replace(inst);
}

// Two halves at once can't be clamped: their sources can.
void ExpandPackedConversion(Expander& e, SCInst* inst) {
  if (!inst->AsVectorAlu()->clamp) return;
  for (uint32_t i : {0, 1}) {
    // max(x, x) is x, so this step only applies the source's modifiers and the clamp: -x with x =
    // -3 becomes 3, then 1.
    SCInst* held =
        e.list.Append(op::V_MAX_F32, VectorTemp(), SrcOf(inst, i), SrcOf(inst, i), Set(&SCInstVectorAlu::clamp, 1));
    inst->SetSrc(i, held->GetDst());
    // The maximum has applied them already; left here, they would act again and turn the clamped 1
    // into -1.
    inst->SetSrcNeg(i, false), inst->SetSrcAbs(i, false);
  }
  inst->AsVectorAlu()->clamp = 0;
  e.Insert(inst);
}

// Without a clamp a signed sum is the same as an unsigned one, by whose names the peephole rules know it.
void ExpandSignedSum(Expander& e, SCInst* inst) {
  // Clamped sums differ: 0x7FFFFFFF + 1 stays 0x7FFFFFFF when signed but gives 0x80000000 when
  // unsigned. Without the clamp both wrap to 0x80000000.
  if (inst->AsVectorAlu()->clamp) return;
  e.list.Append(inst->opcode == op::V_ADD_I32 ? op::V_ADD_U32 : op::V_SUB_U32, To(inst), SrcOf(inst, 0), SrcOf(inst, 1),
                FlagsFrom{inst});
  e.Replace(inst);
}

void ExpandWaveSize(Expander& e, SCInst* inst) {
  e.list.Append(op::S_MOV_B32, To(inst), e.target->GetWaveSize());
  e.Replace(inst);
}

// Brings the channels of an export into its format, as far as that is known: halves become whole values, and for some
// formats two channels share a register.
void ExpandExport(Expander& e, SCInst* inst) {
  SCInstExport* out = inst->As<SCInstExport>();
  const uint32_t target = out->GetDst()->kind;
  auto widen = [&](uint32_t opcode) {
    for (uint32_t c = 0; c < 4; ++c) {
      if (!out->channels[c]) continue;
      // The bit field of 16 bits from bit 0 extends the half: 0xFFFF becomes 0x0000FFFF by
      // V_BFE_U32 and 0xFFFFFFFF by V_BFE_I32.
      SCInst* wide = opcode == op::V_CVT_F32_F16 ? e.list.Append(opcode, VectorTemp(), SrcOf(inst, c))
                                                 : e.list.Append(opcode, VectorTemp(), SrcOf(inst, c), 0, 16);
      inst->SetSrc(c, wide->GetDst());
    }
  };
  // Parameters are widened as floats whatever numericKind says. src16 must be cleared with it, or
  // the whole values would still count as halves.
  if (target == kind::ParamTarget && out->src16) widen(op::V_CVT_F32_F16), out->src16 = 0;
  const auto widenNumbers = [&] {
    widen(out->numericKind == 0 ? op::V_CVT_F32_F16 : out->numericKind == 1 ? op::V_BFE_U32 : op::V_BFE_I32);
  };
  // No conversion starts from 16-bit integers.
  const bool widensFirst = out->numericKind || e.target->WidensHalvesOfLaterFormats();
  // Integer halves are widened on every target here, float halves only where the target asks for
  // it.
  if (target == kind::ColorTarget && out->format == SCInstExport::kLaterFormat && out->src16 && widensFirst)
    widenNumbers(), out->src16 = 0;
  if (target == kind::ColorTarget && out->format < 10) {
    // The row is the format less 4, the column is src16: format 5 with halves takes kPacks[1][1],
    // V_CVT_PKNORM_U16_F16. NONE in the second column means that halves need no conversion, only a
    // shared register.
    constexpr uint32_t kPacks[5][2] = {{op::V_CVT_PKRTZ_F16_F32, op::NONE},
                                       {op::V_CVT_PKNORM_U16_F32, op::V_CVT_PKNORM_U16_F16},
                                       {op::V_CVT_PKNORM_I16_F32, op::V_CVT_PKNORM_I16_F16},
                                       {op::V_CVT_PK_U16_U32, op::NONE},
                                       {op::V_CVT_PK_I16_I32, op::NONE}};
    const bool packs = out->format >= 4 && out->format <= 8;
    // Only formats 4 to 8 have a row, so the test of packs must come before the index.
    uint32_t pack = packs ? kPacks[out->format - 4][out->src16] : op::NONE;
    if (out->src16 && packs && pack != op::NONE && !e.target->HasHardwareOpcode(pack, false)) {
      // Once the halves are whole floats, the opcode of column 0 can pack them instead.
      widen(op::V_CVT_F32_F16);
      pack = kPacks[out->format - 4][0];
    } else if (out->src16 && !packs) {
      widenNumbers();
    } else if (out->src16 && pack == op::NONE) {           // they are what the target has; two of them share a register
      for (uint32_t c = 0; c < 4; c += 2) {
        if (!out->channels[c] && !out->channels[c + 1]) continue;
        SCInst* pair = nullptr;
        if (e.target->HasHardwareOpcode(op::V_PERM_B32, false)) {
          // Selectors 4 to 7 name bytes of the first source, 0 to 3 those of the second. So
          // 0xAAAA1111 and 0xBBBB2222 give 0x22221111: channel c low, channel c + 1 high.
          constexpr uint32_t kLowHalves = 0x01000504;
          pair = e.list.Append(op::V_PERM_B32, VectorTemp(), SrcOf(inst, c), SrcOf(inst, c + 1), kLowHalves);
        } else {
          // Without the mask, the upper bits of channel c would be mixed into channel c + 1, whose
          // own upper bits the shift drops.
          SCInst* low = e.list.Append(op::V_AND_B32, VectorTemp(), SrcOf(inst, c), 0xFFFF);
          pair = e.list.Append(op::V_LSHL_OR_B32, VectorTemp(), SrcOf(inst, c + 1), 16, low);
        }
        for (uint32_t half : {0, 1}) {
          // The two channels read bytes 0 and 2 onwards of the shared register. Both are marked
          // present even if only one was, as the register is used as a pair.
          inst->SetSrcFull(c + half, pair->GetDst(), 2 * half, 2);
          out->channels[c + half] = 1;
        }
      }
    }
    // The sources are read anew here, so after widen this packs the widened values.
    for (uint32_t c = 0; c < 4 && pack != op::NONE; c += 2) {
      if (!out->channels[c] && !out->channels[c + 1]) continue;
      SCInst* pair = e.list.Append(pack, VectorTemp(), SrcOf(inst, c), SrcOf(inst, c + 1));
      for (uint32_t half : {0, 1}) {
        inst->SetSrcFull(c + half, pair->GetDst(), 2 * half, 2);
        out->channels[c + half] = 1;
      }
    }
  }
  e.Insert(inst);
}

// Ranges include both ends and go by opcode number, so an opcode added between two ends falls to
// that expansion, too.
constexpr ExpansionRow kRows[] = {
    {op::BUFFER_ATOMIC_CMPSWAP, op::BUFFER_STORE_SHORT_D16_HI, ExpandBufferForm},
    {op::DS_DERIVATIVE, ExpandQuadOperation},
    {op::EXPORT, ExpandExport},
    {op::IMAGE_ATOMIC_CMPSWAP, op::IMAGE_STORE_MIP, ExpandImage},
    {op::S_WAVESIZE, ExpandWaveSize},
    {op::TBUFFER_LOAD_FORMAT_D16_X, op::TBUFFER_STORE_FORMAT_XYZW, ExpandBufferForm},
    {op::V_ACOS_F32, ExpandFunction},
    {op::V_ADD_I32, ExpandSignedSum},
    {op::V_ASIN_F32, ExpandFunction},
    {op::V_ATAN2_F32, ExpandFunction},
    {op::V_ATAN_F32, ExpandFunction},
    {op::V_BCNT_B16, op::V_BCNT_B64, ExpandBitCount},
    {op::V_BFREV_B16, ExpandBitReverse},
    {op::V_BFREV_B64, ExpandBitReverse},
    {op::V_BORROW_U32, op::V_CARRY_U32, ExpandCarry},
    {op::V_CEIL_F64, ExpandDoubleRounding},
    {op::V_CMPSEL_F32, ExpandCompareSelect},
    {op::V_COSH_F32, ExpandFunction},
    {op::V_COS_RAD_F16, op::V_COS_RAD_F32, ExpandFunction},
    {op::V_CVT_F64_I64, ExpandWideConversion},
    {op::V_CVT_F64_U64, ExpandWideConversion},
    {op::V_CVT_I64_F64, ExpandWideConversion},
    {op::V_CVT_PKRTZ_F16_F32, ExpandPackedConversion},
    {op::V_CVT_U64_F64, ExpandWideConversion},
    {op::V_DIV_CLAMP_F32, op::V_DIV_F32, ExpandFloatDivision},
    {op::V_DIV_FF_F32, ExpandFloatDivision},
    {op::V_DIV_PRECISE_F16, op::V_DIV_SCALED_F32, ExpandFloatDivision},
    {op::V_EXPE_F16, ExpandFunction},
    {op::V_FLOOR_F64, ExpandDoubleRounding},
    {op::V_LN_F16, ExpandFunction},
    {op::V_MAD_I32_I24, ExpandWideClamp},
    {op::V_MAD_I64_I32, ExpandWideSumClamp},
    {op::V_MAD_U32_U24, ExpandWideClamp},
    {op::V_MAD_U64_U32, ExpandWideSumClamp},
    {op::V_MQSAD_PK_U16_U8, ExpandSumClamp},
    {op::V_MQSAD_U32_U8, ExpandSumClamp},
    {op::V_MSAD_U8, ExpandSumClamp},
    {op::V_MUL_I32_I24, ExpandWideClamp},
    {op::V_MUL_U32_U24, ExpandWideClamp},
    {op::V_QSAD_PK_U16_U8, ExpandSumClamp},
    {op::V_RNDNE_F64, ExpandDoubleRounding},
    {op::V_SAD_HI_U8, op::V_SAD_U8, ExpandSumClamp},
    {op::V_SINH_F32, ExpandFunction},
    {op::V_SUB_I32, ExpandSignedSum},
    {op::V_SIN_RAD_F16, op::V_SIN_RAD_F32, ExpandFunction},
    {op::V_TANH_F32, ExpandFunction},
    {op::V_TRUNC_F64, ExpandDoubleRounding},
};
// Where both lists name an opcode, the row of kNarrowRows wins, since it is added last.
constexpr ExpansionTable kEarly(kRows, kNarrowRows);

}  // namespace

void ExpandEarly(Compiler* compiler) { Expander(compiler, kEarly).Run(); }

}  // namespace sc
