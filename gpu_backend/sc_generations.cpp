// The drivers of the three chip generations: the limits, options and records that each needs. A chip's limits, in
// common/chips.def, tell which one is its own.
//
//     Qel               every chip that the library generates code for
//     Cestra, Borrin    older ones: stored images, and external shader compilers
#include <algorithm>

#include "gpu_backend/sc_driver.h"
#include "gpu_backend/sc_options.h"

namespace {

// ---- Qel

// These chips lose some scalar registers, and want a fixed number of them allocated.
bool needsSgprAdjustment(const ChipInfo& chip) { return chip.limits == ChipLimits::QelFewSgprs; }

// Two sets of register numbers live here: `used` holds them as compiled, while the output record
// holds them as the runtime gets them, raised where the chip or the build options want more. The
// listing shows the first set, with notes where the second differs.
class QelScDriver final : public ScDriver {
 public:
  explicit QelScDriver(const CompilerPhase& phase) : ScDriver(phase, sizeof(SCShaderOutputCS), kBlocks) {
    chipTag = "t";
    for (const ScOptionValue& row : qelScOptionsOf(values)) setOption(row.option, row.value);
    describeShader();
    createCompiler();
  }

  bool compile(const IlTokens& il) override;
  std::string isaText() override;
  bool loadIsa(std::string_view image) override {
    // A stored record doesn't tell which numbers were raised before it was stored, so the loaded
    // ones count as compiled and isaText adds no notes to them.
    const bool loaded = ScDriver::loadIsa(image);
    used = reported();
    return loaded;
  }

 private:
  // The three numbers that the runtime may want larger than the shader compiler found them.
  struct Registers {
    uint32_t vector, scalar, lds;
  };
  Registers reported() const { return {output.NumVgprs, output.NumSgprs, output.LDSByteSize}; }
  void report(const Registers& r) {
    output.NumVgprs = r.vector, output.NumSgprs = r.scalar, output.LDSByteSize = r.lds;
  }

  void describeShader();
  uint32_t registerLimit(uint32_t wanted, uint32_t available, const char* kind);
  // Looks straight into the words of `description`, so describeShader must have given it its size
  // first.
  SCShaderDescription& shader() { return *reinterpret_cast<SCShaderDescription*>(description.data()); }

  static constexpr uint32_t kVectorRegisters = 256;
  static constexpr uint32_t kUserElements = 1024;
  static const std::vector<Block> kBlocks;
  Registers used{};  // as compiled
};

const std::vector<ScDriver::Block> QelScDriver::kBlocks = {
    {SC_OUTPUT_WORD(auxiliary), SC_OUTPUT_WORD(auxiliarySize), 1, 0},
    {SC_OUTPUT_WORD(code), SC_OUTPUT_WORD(codeLenInByte), 1, 0},
    {SC_OUTPUT_WORD(userElements), SC_OUTPUT_WORD(userElementCount), sizeof(UserDataElement),
     kUserElements * sizeof(UserDataElement)},
    {SC_OUTPUT_WORD(extUserElements), SC_OUTPUT_WORD(extUserElementCount), sizeof(UserDataElement), 0},
};

// Zero means that no limit was asked for and gives `available` without a warning. With 102
// available, 80 gives 80, while 200 gives 102 and a line in the build log.
uint32_t QelScDriver::registerLimit(uint32_t wanted, uint32_t available, const char* kind) {
  if (wanted > available)
    appendBuildLog(compiler, std::string("Warning: the requested number of ") + kind +
                                 " registers was too high, using default value.");
  return wanted && wanted <= available ? wanted : available;
}

void QelScDriver::describeShader() {
  description.resize(sizeof(SCShaderDescription) / 4);
  SCShaderDescription& d = shader();
  d.waveSize = chip.waveSize;
  d.setupValue = chip.setupValue;
  d.numVGPRsAvailable = registerLimit(values.limitVectorRegisters, kVectorRegisters, "vector");
  d.numSGPRsAvailable =
      registerLimit(values.limitScalarRegisters, needsSgprAdjustment(chip) ? 78 : 102, "scalar");
  d.numUserDataAvailable = 16;
  d.hwStageMode = 6;  // compute
  d.stageFlags = 1 << 4;
  d.regAllocStrategy = values.scras == 4 ? 0 : values.scras;
  d.launchModeFlags = SCLaunchImmediateSupport | SCLaunchSrdTableSupport;
  const uint32_t tableSlots[] = {128, 0, 16, 19, 1, 0, 1024};
  std::copy(std::begin(tableSlots), std::end(tableSlots), d.tableSlots);
  d.bufferIds[0] = 16;
  d.bufferIds[5] = 18;
  d.bufferIds[6] = 17;
  d.userElementCapacity = kUserElements;
  d.userElements = static_cast<UserDataElement*>(allocateOrFail(kUserElements * sizeof(UserDataElement)));
}

// Runs the base compile once or twice on the same output record, so a second result replaces the
// first without a comparison. The numbers for the runtime are worked out after the last run.
bool QelScDriver::compile(const IlTokens& il) {
  if (!ScDriver::compile(il)) return false;
  // A large kernel that spills and runs in few waves may do better with half the registers.
  if (output.codeLenInByte > values.wokth && output.NumVgprs > kVectorRegisters / 2 &&
      output.ScratchSize > 4 * kVectorRegisters && chip.hwFamily != 120) {
    const uint32_t limit = shader().numVGPRsAvailable;
    shader().numVGPRsAvailable = kVectorRegisters / 2;
    const bool compiled = ScDriver::compile(il);
    // Set back before the result is checked, so a failed second run doesn't leave the limit halved
    // either.
    shader().numVGPRsAvailable = limit;  // the next kernel starts afresh
    if (!compiled) return false;
  }
  // Has to come before report, which overwrites the compiled numbers in the output record.
  used = reported();
  // The build options can raise a number but not lower it. On a chip with the fixed scalar count,
  // a kernel that compiled to 20 reports 94, or 100 if the options ask for 100, while used.scalar
  // stays 20.
  report({std::max(used.vector, values.setVectorRegisters),
          std::max(needsSgprAdjustment(chip) ? 94 : used.scalar, values.setScalarRegisters),
          std::max(used.lds, values.setLds)});
  return true;
}

// Lists the numbers as compiled, with a note where the runtime gets others.
std::string QelScDriver::isaText() {
  // The base listing is made from the output record, so the compiled numbers are put in for the
  // call and the runtime's put back afterwards; otherwise the runtime would lose the raised ones.
  const Registers toRuntime = reported();
  report(used);
  std::string text = ScDriver::isaText();
  report(toRuntime);
  const struct {
    const char* name;
    uint32_t compiled, reported;
  } notes[] = {
      {"NumSgprs", used.scalar, toRuntime.scalar},
      {"NumVgprs", used.vector, toRuntime.vector},
      {"LDSByteSize", used.lds, toRuntime.lds},
  };
  for (const auto& note : notes) {
    if (note.compiled == note.reported) continue;
    // The note goes behind the first semicolon after the name. If the name or the semicolon is
    // missing, find gives npos, and npos + 1 wraps to 0, the start of the text.
    const size_t semicolon =
        text.find(';', text.find(note.name));  // without one the text starts with the note
    text.insert(semicolon + 1, std::string(" ") + note.name + " is modified by runtime to be " +
                                   std::to_string(note.reported) + "; ");
  }
  return text + "; Register allocation strategy = " + std::to_string(shader().regAllocStrategy) + "\n";
}

// ---- Cestra and Borrin

struct LegacyChip {
  ChipLimits limits;
  uint32_t limitB, limitC, registers;
  // CestraScDriver alone applies these; an option added to a Borrin row would have no effect.
  std::vector<SCOption> options;  // workarounds
};

const LegacyChip& legacyChip(ChipLimits limits) {
  static const SCOption kLoops = SCOption_DOVRIN_BRANCH_IN_NESTED_LOOPS_WORKAROUND_BUG281276,
                        kPaths = SCOption_DOVRIN_CBPATH_RATNORAT_WORKAROUND,
                        kStack = SCOption_CESTRA_CF_ALU_STACK_ENTRY_WORKAROUND;
  static const LegacyChip kChips[] = {
      {ChipLimits::Borrin,      4, 256, 248, {}},
      {ChipLimits::BorrinSmall, 4, 256, 120, {}},
      {ChipLimits::BorrinLarge, 4, 512, 248, {}},
      {ChipLimits::Cestra,      4, 256, 248, {kStack}},
      {ChipLimits::Kelderm,     4, 512, 248, {SCOption_CESTRA_EXPORT_RAT_MARK_WORKAROUND_BUG164460}},
      {ChipLimits::Vessick,     4, 512, 248, {kStack}},
      {ChipLimits::Ulverin,     0, 512, 256, {kStack}},
      {ChipLimits::Tobberly,    0, 512, 256, {kLoops, kPaths}},
      {ChipLimits::Zenvik,      0, 512, 256, {kLoops, kPaths, SCOption_ZENVIK_DBPATH_WAW_WORKAROUND}},
  };
  // The search ends before the last row, so a chip that no earlier row names gets the last one,
  // Zenvik's. A row added at the end would change that fallback.
  return *std::find_if(kChips, std::end(kChips) - 1, [&](const LegacyChip& row) { return row.limits == limits; });
}

// Holds what both older generations need. describeShader and createCompiler are left to the
// derived constructors, because Cestra adds options and tables of its own before the compiler is
// created.
class LegacyScDriver : public ScDriver {
 protected:
  LegacyScDriver(const CompilerPhase& phase, uint32_t outputSize) : ScDriver(phase, outputSize, kBlocks) {
    setOption(SCOption_AMBREL_ERROR_ON_DOUBLE_MEMEXP, true);
    setOption(SCOption_SET_VPM_FOR_SCATTER, true);
    setOption(SCOption_SELECTIVE_INLINE, false);

    source.fConstantsAvailable[7] = source.iConstantsAvailable[0] = ~0u;
    for (int i = 0; i < 3; i++) output.internalConstCapacity[i] = output.definedConstCapacity[i] = 256;
    // Only the six blocks for constants have a fixed capacity: 3 × 11264 + 3 × 5120 = 49152 bytes.
    // Auxiliary data and code have capacity 0 and get no address here.
    for (const Block& block : kBlocks)
      if (block.capacity)
        setAddress(block.addressWord, allocateOrFail(block.capacity));
    outputWords[3] = 128;
  }

  // The description of these generations has a layout of its own, by byte offsets.
  uint32_t& word(uint32_t offset) { return description[offset / 4]; }

  void describeShader() {
    const LegacyChip& limits = legacyChip(chip.limits);
    // Clears everything, so whatever else goes into the description, such as the tables of
    // fillTables, must be written later.
    description.assign(10800 / 4, 0);
    // Zero asks for the chip's own limit. On BorrinSmall, whose limit is 120, a request for 100 is
    // kept, and one for 200 becomes 120 with a warning.
    uint32_t registers = values.limitVectorRegisters ? values.limitVectorRegisters : limits.registers;
    if (registers > limits.registers) {
      appendBuildLog(compiler,
                     "Warning: the requested number of registers was too high, using default value.");
      registers = limits.registers;
    }
    word(100) = 2;
    word(10408) = limits.limitC;
    word(10412) = registers;
    word(10416) = limits.limitB;
    word(10428) = 4;
    word(10452) = chip.waveSize;
    word(10456) = chip.setupValue;
  }

 private:
  static const std::vector<Block> kBlocks;
};

const std::vector<ScDriver::Block> LegacyScDriver::kBlocks = {
    {SC_OUTPUT_WORD(internalConsts[0]), 0, 11264, 11264},
    {SC_OUTPUT_WORD(internalConsts[1]), 0, 11264, 11264},
    {SC_OUTPUT_WORD(internalConsts[2]), 0, 11264, 11264},
    {SC_OUTPUT_WORD(definedConsts[0]), 0, 5120, 5120},
    {SC_OUTPUT_WORD(definedConsts[1]), 0, 5120, 5120},
    {SC_OUTPUT_WORD(definedConsts[2]), 0, 5120, 5120},
    {SC_OUTPUT_WORD(auxiliary), SC_OUTPUT_WORD(auxiliarySize), 1, 0},
    {SC_OUTPUT_WORD(code), SC_OUTPUT_WORD(codeLenInByte), 1, 0},
};

class CestraScDriver final : public LegacyScDriver {
 public:
  explicit CestraScDriver(const CompilerPhase& phase) : LegacyScDriver(phase, 2936) {
    for (SCOption option :
         {SCOption_CESTRA_GLOBAL_RETURN_BUFFER, SCOption_CESTRA_DYNAMIC_UAV_RESOURCE_MAPPING,
          SCOption_CESTRA_UAV_EXTENDED_CACHING, SCOption_CESTRA_UAV_NONUAV_SYNC_WORKAROUND_BUG216513_1,
          SCOption_CESTRA_UAV_NONARRAY_FIXUP})
      setOption(option, true);
    for (SCOption option : legacyChip(chip.limits).options) setOption(option, true);
    describeShader();
    fillTables();
    createCompiler();
  }

 private:
  // The tables have 12 words each and lie end to end: 10560 + 5 × 48 = 10800, where the
  // description ends. The last lists only 8, and its other 4 keep the zeros from describeShader. A
  // list must not exceed 12 words, or it would spill into the next table.
  void fillTables() {
    const struct {
      uint32_t offset;
      std::vector<uint32_t> words;
    } tables[] = {
        {10560, {144, 145, 146, 148, 149, 150, 151, 152, 0, 0, 0, 153}},
        {10608, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 174}},
        {10656, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 175}},
        {10704, {154, 155, 156, 157, 158, 159, 160, 161, 162, 163, 164, 173}},
        {10752, {165, 166, 167, 168, 169, 170, 171, 172}},
    };
    for (const auto& table : tables) std::copy(table.words.begin(), table.words.end(), &word(table.offset));
  }
};

class BorrinScDriver final : public LegacyScDriver {
 public:
  explicit BorrinScDriver(const CompilerPhase& phase) : LegacyScDriver(phase, 2920) {
    chipTag = chip.limits == ChipLimits::BorrinLarge ? "w" : "m";
    describeShader();
    createCompiler();
  }
};

}  // namespace

std::unique_ptr<ScDriver> createScDriver(const CompilerPhase& phase) {
  const SCExportTable* sc = phase.compiler->scLoader.exports;
  if (!sc || !sc->SCCreate || !sc->SCDestroy || !sc->SCCompile || !sc->SCMapChipId || !sc->SCSetOptionBit)
    return nullptr;
  const ChipLimits limits = chipInfoOf(phase.binary->target).limits;
  // Relies on the order of the ChipLimits values: Borrin's first, then Cestra's, then Qel's. A new
  // value has to stand within its own generation's group.
  if (limits >= ChipLimits::Qel) return std::make_unique<QelScDriver>(phase);
  if (limits >= ChipLimits::Cestra) return std::make_unique<CestraScDriver>(phase);
  return std::make_unique<BorrinScDriver>(phase);
}
