// Each peephole rule, proven: what it looks for and what takes its place do the same on random and extreme operands,
// for each opcode in its lists, on each chip family that has them.
//
//     RULE=PatternAddAddToAdd N=1000 build/tests/test_sc --gtest_filter='Peephole.*'
#include "random_cases.h"
#include "sc/rule_program.h"

using namespace sctest;

namespace {

// Only some chips have addresses of 64 bits in accesses to buffers.
bool HasFields(const sc::PeepholeInst& inst, uint32_t family) {
  for (uint32_t f = 0; f < inst.fieldCount; ++f) {
    const sc::PeepholeField& field = sc::kPeepholeFields[inst.fields + f];
    if (!strcmp(sc::kInstFields[field.row].name, "addr64") && !sc::HwFits(family, sc::fld::MUBUF_addr64, field.value))
      return false;
  }
  return true;
}

bool Exists(const sc::PeepholePattern& rule, uint32_t alternative, uint32_t family) {
  const ComputeShader shader(family);
  for (uint32_t i = 0; i < rule.sourceCount + rule.targetCount; ++i) {
    const sc::PeepholeInst& inst = rule.source(i);
    const uint32_t opcode = sc::kPeepholeOpcodes[inst.opcodes + (inst.opcodeCount > 1 ? alternative : 0)];
    const sc::SCTargetInfo* target = shader.compiler.targetInfo;
    const sc::SCOpcodeTable::Row& row = sc::SCOpcodeTable::Get(opcode);
    const bool isAccess = sc::SCTrait::ofKind[uint32_t(row.kind)] & (sc::SCTrait::DataShare | sc::SCTrait::Memory);
    if (!target->IsOpcodeAvailable(opcode)) return false;
    if (!HasFields(inst, family)) return false;
    const sc::hw::Inst access =
        row.hwInst != sc::hw::none ? sc::hw::Inst(row.hwInst) : sc::SelectHwInst(opcode, sc::form::Max);
    if (isAccess && access != sc::hw::none && sc::kHwInsts[access].Number(family) < 0) return false;
  }
  return true;
}

const std::set<std::string> kNotProven = {
    // No chip has addresses of 32 bits where these rules look for them, or a scalar unit that divides.
    "PatternFlat32LoadToSLoad", "PatternGlobal32LoadToSLoad", "PatternFoldOffsetGlobalStore",
    "PatternFoldOffsetGlobalLoad", "PatternVDiv32ToSDiv32", "PatternVDiv64ToSDiv64",
    // Here any value is right, and the executor has none: steps/choose_the_defined_value.test
    "PatternUndefOpnd1CndmaskToMov", "PatternUndefOpnd2CndmaskToMov",
    // What these are about, random programs don't have. Each has a case that shows its instructions, or runs programs.
    // steps/peephole_shared_counters, run/gpu/counters_in_loop
    "PatternFoldOffsetDsAppendSub",
    // steps/peephole_image_places, run/gpu/halves_in_images
    "PatternCvtImageStoretoImageStoreD16", "PatternCvtImageStoretoImageStoreD16Galvor",
    "PatternCvtImageStoretoImageStoreA16",
    // steps/peephole_level_zero, drawings/level_zero
    "PatternImageLoadMipToImageLoad", "PatternImageLoadMipToImageLoad1DCase1", "PatternImageLoadMipToImageLoad1DCase2",
    "PatternImageSampleLToImageSampleLZ",
    // steps/peephole_packed_phis
    "PatternCombinePhiNodesFeedingPack",
    // drawings/halves: kernels have nothing to interpolate
    "PatternVInterpP2F16VInterpP2F16PermB32ToPkVInterpP2F16", "PatternVInterpP2F16VInterpP2F16PackToPkVInterpP2F16",
    // drawings/geometry
    "PatternEmitCutToEmitThenCut"};

// Which NaN it is doesn't count: these take signs from a factor to another one, or from a product to a factor, leave
// a signaling one as it is, or let two factors change places later on. So do all that see halves come back.
const std::set<std::string> kChangeNans = {"PatternMulAddToMadF",           "PatternMadNegToMad",
                                           "PatternMulNegImmToMulImm",      "PatternMulAbsAbsToMul",
                                           "PatternMul64AbsAbsToMul64",     "PatternCndmask1m1MulToCndmask",
                                           "PatternCndmaskm11MulToCndmask", "PatternCvtf16f32Cvtf32f16ToAnd",
                                           "PatternMul32by1MadToMad"};
bool ChangesNans(const std::string& rule) { return kChangeNans.count(rule) || !rule.find("PatternCvtpkrtz"); }
void MakePlainNan(uint32_t bytes, uint32_t* value) {
  if (bytes == 2) {
    for (uint32_t at : {0, 16})
      if ((*value >> at & 0x7FFF) > 0x7C00) *value = (*value & ~(0x8000u << at)) | 0x200u << at;
  } else if ((*value & 0x7FFFFFFF) > (bytes == 8 ? 0x7FF00000u : 0x7F800000u)) {   // of 8 bytes, the upper half tells
    *value = (*value & 0x7FFFFFFF) | (bytes == 8 ? 0x80000 : 0x400000);
  }
}

// These round, but where the client wants it in strict programs, too.
const std::set<std::string> kRoundOnDemand = {"PatternCvtf32f16Cvtf16f32ToMov", "PatternCvtf32pkrtzf16Cvtf16f32ToMov"};

// Inexact rules run where programs allow them, or, with isExact, where they change nothing.
void Prove(const sc::PeepholePattern& rule, uint32_t alternative, bool isExact) {
  NamedSwitches one;
  one.rule = rule.id;
  if (!isExact)
    for (const char* name : {"NonIeee", "Reassociate", "DropF16RoundTrip", "UnsafeMadMix"}) one.TurnOn(name);
  bool exists = false, applied = false;
  std::string difference;
  for (uint32_t seed : RandomCases(7)) {
    const uint32_t family = 1 + seed % 7;
    if (!Exists(rule, alternative, family)) continue;
    exists = true;
    RuleProgram program(rule, alternative, seed, isExact);
    const auto run = [&](StepNames names) {
      names.insert("keep masks in VCC");   // selects read parts of registers only with a mask there
      Steps steps = StepsWith(names);      // the rule comes first: others may change what it looks for
      const auto rules = std::find_if(steps.begin(), steps.end(), [](const sc::PipelineStep& step) {
        return step.run == sc::FindStep("apply peephole rules")->run;
      });
      if (rules != steps.end()) std::rotate(steps.begin(), rules, rules + 1);
      Judged judged(family, std::ref(program), steps, 2, one);
      judged.fill = [&](uint32_t at) { return program.Word(at); };
      judged.fillsLocalMemory = true;
      Outcome outcome = judged.Run();
      const uint32_t result = sc::kPeepholeOpcodes[rule.root().opcodes + alternative];
      if (ChangesNans(rule.name))
        for (auto& [reg, values] : outcome.registers)
          for (uint32_t& value : values) MakePlainNan(sc::SCOpcodeTable::GetElementSize(result), &value);
      // The signs of zeros are up to the rounding, too.
      for (auto& [reg, values] : outcome.registers)
        for (uint32_t& value : values)
          if (program.MayRoundOtherwise())
            for (uint32_t half : {0xFFFFu, 0xFFFF0000u})
              if ((value & half) == (0x80008000 & half)) value &= ~half;
      return outcome;
    };
    const Outcome without = run({});
    if (!program.applies) continue;
    applied = true;
    difference = without.problem.empty() ? run({"apply peephole rules"}).DifferenceTo(without)
                                         : "can't run: " + without.problem;
    if (!difference.empty()) {
      difference += ", seed " + std::to_string(seed);
      break;
    }
  }
  const std::string name =
      std::string(rule.name) + ", alternative " + std::to_string(alternative) + (isExact ? "" : ", inexact");
  EXPECT_EQ("", difference) << name;
  if (difference.empty() && exists && RandomCases(7).areMany()) {
    EXPECT_TRUE(applied) << name << " never applied";
  }
}

}  // namespace

TEST(Peephole, RulesChangeNothingThatCodeDoes) {
  const char* only = getenv("RULE");
  bool exists = false;
  for (uint32_t id = 0; id < sc::kPeepholePatternCount; ++id) {
    const sc::PeepholePattern& rule = sc::kPeepholePatterns[id];
    if (only && strcmp(only, rule.name)) continue;
    exists = true;
    if (rule.never || kNotProven.count(rule.name)) continue;
    for (uint32_t alternative = 0; alternative < rule.root().opcodeCount; ++alternative) {
      const bool rounds = rule.inexact || kRoundOnDemand.count(rule.name);
      if (rounds) Prove(rule, alternative, false);
      if (!rounds || rule.exactIf) Prove(rule, alternative, true);
    }
  }
  EXPECT_TRUE(exists) << "no such rule";
}

TEST(Peephole, SourcesMayStandFarAway) {
  std::string text = "func main b0 b0\n\nb0 in main:\n  v0 = V_ADD_U32 v[0], 1\n";
  for (uint32_t i = 1; i < 150; ++i)
    text += "  v" + std::to_string(i) + " = V_MUL_LO_U32 v" + std::to_string(i - 1) + ", v0\n";
  text += "  v150 = BUFFER_LOAD_SBYTE v0, 0, s[8]:16\n  v151 = V_AND_B32 v150, 255\n  KEEP_ALIVE v149, v151\n  S_ENDPGM\n";
  NamedSwitches one;
  one.rule = 0;
  while (strcmp(sc::kPeepholePatterns[one.rule].name, "PatternMubufLoadSByteAndToMubufLoadUByte")) ++one.rule;
  ComputeShader shader(7);
  shader.SetLevel(2, one);
  std::string error;
  sc::SCCFG* cfg = sc::ReadCFG(&shader.compiler, text, &error);
  ASSERT_TRUE(cfg) << error;
  cfg->RebuildDominatorsAndLoops();
  const sc::PipelineStep steps[] = {*sc::FindStep("apply peephole rules"), {}};
  sc::RunSteps(&shader.compiler, steps);
  EXPECT_NE(std::string::npos, sc::PrintCFG(cfg).find("BUFFER_LOAD_UBYTE"));
}
