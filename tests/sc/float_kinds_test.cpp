// What is known of floats must hold for what the chip computes.
#include "sc/core/switch_list.h"
#include "sc/oldir/float_kinds.h"

#include "sc/oldir/evaluate.h"
#include "sc/old_ir.h"
#include "sc/target/hw_tables.h"

using namespace sc;
using sctest::OldIr;

TEST(OldIrFloats, KindsHoldWhatIsComputed) {
  const uint32_t kValues[] = {
      0,          1,          0x007FFFFF, 0x00800000, 0x00800001, 0x20000000, 0x3EAAAAAB, 0x3F7FFFFF, 0x3F800000, 0x3F800001,
      0x40490FDB, 0x5F000000, 0x7F7FFFFF, 0x7F800000, 0x7F800001, 0x7FC00000, 0x3F000000, 0x40000000,
  };
  const uint32_t kOpcodes[] = {
      IrMovFloat, IrAddFloat, IrMulFloat, IrMulIEEE, IrMulAddFloat, IrMulAddIEEE, IrFMA, IrMaxFloat, IrMinFloat, IrMaxDx10,
      IrMinDx10, IrFractFloat, IrFloorFloat, IrTruncFloat, IrCeil, IrRoundNearestEven, IrInt2F, IrUInt2F, IrUnpack1,
      IrSetEFloat, IrRecipIEEE, IrSqrt, IrCndEFloat, IrCndGEFloat, IrCndGTFloat,
      IrSetE_Dx10, IrSetNE_Dx10, IrSetGTDx10, IrSetGE_Dx10,
  };
  for (uint32_t family : {1, 4})
    for (bool flushes : {true, false}) {
      OldIr ir(family);
      if (!flushes) ir.compiler.switches.SetSwitch(Switch::KeepF32Denorms);
      for (uint32_t opcode : kOpcodes)
        for (uint32_t variant = 0; variant < 3; ++variant) {             // plain, clamped, doubled
          IRInst* inst = ir.cfg->NewInst(opcode, ir.cfg->NewTemp(), kWriteX);
          if (variant == 1) inst->resultFlags |= IrResultClamp;
          if (variant == 2) inst->outputShift = 1;
          IrEvaluator evaluator(&ir.compiler);
          const uint32_t count = inst->opInfo->NumSrcOperands(inst);
          auto check = [&](uint32_t a, uint32_t b, uint32_t c) {
            const uint32_t values[3] = {a, b, c}, sources[3][4] = {{a}, {b}, {c}};
            uint32_t result[4];
            FloatKinds kinds[3];
            for (int i = 0; i < 3; ++i) kinds[i] = FloatKindsOf(values[i]);
            if (!evaluator.Evaluate(inst, sources, result)) return;
            const auto name = [&] {
              char text[150];
              sprintf(text, "%s %08x %08x %08x -> %08x, family %u, flushes %d, variant %u", inst->opInfo->name(), a, b, c, result[0],
                      family, flushes, variant);
              return std::string(text);
            };
            if (const IrComparison comparison = ComparisonOf(opcode); comparison.machine && !comparison.selects && !variant) {
              const uint32_t orders = PossibleOrders(kinds[0], kinds[1], flushes);
              ASSERT_TRUE(orders & (result[0] ? comparison.holds : ~comparison.holds)) << name();
            }
            ASSERT_TRUE(FloatKindsOfResult(inst, kinds, flushes, a == b) & FloatKindsOf(result[0])) << name();
            if ((opcode == IrMaxFloat || opcode == IrMaxDx10) && !variant && IsNeverBelow(kinds[0], kinds[1])) {
              ASSERT_EQ(a, result[0]) << name();
            }
          };
          for (uint32_t a : kValues)
            for (uint32_t b : kValues)
              for (uint32_t c : kValues)
                for (uint32_t signs = 0; signs < 8; ++signs) {
                  if ((count < 3 && (c || signs & 4)) || (count < 2 && (b || signs & 2))) continue;
                  check(a ^ (signs & 1) << 31, b ^ (signs >> 1 & 1) << 31, c ^ (signs >> 2 & 1) << 31);
                  if (HasFatalFailure()) return;
                }
        }
    }
}
