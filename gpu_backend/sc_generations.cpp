// The drivers of the three chip generations: the limits, options and records that each needs.
//
//     Qel       hardware families 110 to 141: every chip that the library generates code for
//     Cestra    90 to 105                     } stored images, and external shader compilers
//     Borrin    81 and all others             }
#include <algorithm>

#include "gpu_backend/sc_driver.h"
#include "gpu_backend/sc_options.h"

namespace {

uint32_t wavefrontSize(uint32_t hwFamily, uint32_t revision) {
  switch (hwFamily) {
    case 81:
      return revision >= 21 && revision <= 60 ? 32 : 64;
    case 90:
      return revision >= 60 ? 32 : 64;
    case 95:
      return revision >= 33 && revision <= 254 ? 32 : 64;
    case 141:
      return revision < 20 ? 64 : 0;
    case 142:
    case 143:
      return 0;
    default:
      return 64;
  }
}

uint32_t chipSetupValue(uint32_t hwFamily, uint32_t revision) {
  switch (hwFamily) {
    case 90:
      return revision < 20 ? 2 : 1;
    case 95:
      return revision == 0 || revision >= 255 ? 0 : 1;
    case 100:
    case 110:
      return revision < 40 ? 2 : 1;
    case 105:
      return 2;
    case 120:
      return revision < 20 ? 4 : 2;
    default:
      return 1;
  }
}

// ---- Qel

// These chips lose some scalar registers, and want a fixed number of them allocated.
bool needsSgprAdjustment(const ChipInfo& chip) {
  return (chip.hwFamily == 130 && (chip.revision == 1 || chip.revision == 20)) ||
         (chip.hwFamily == 135 && chip.revision == 1);
}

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

uint32_t QelScDriver::registerLimit(uint32_t wanted, uint32_t available, const char* kind) {
  if (wanted > available)
    appendBuildLog(compiler, std::string("Warning: the requested number of ") + kind +
                                 " registers was too high, using default value.");
  return wanted && wanted <= available ? wanted : available;
}

void QelScDriver::describeShader() {
  description.resize(sizeof(SCShaderDescription) / 4);
  SCShaderDescription& d = shader();
  d.waveSize = wavefrontSize(chip.hwFamily, chip.revision);
  d.setupValue = chipSetupValue(chip.hwFamily, chip.revision);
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

bool QelScDriver::compile(const IlTokens& il) {
  if (!ScDriver::compile(il)) return false;
  // A large kernel that spills and runs in few waves may do better with half the registers.
  if (output.codeLenInByte > values.wokth && output.NumVgprs > kVectorRegisters / 2 &&
      output.ScratchSize > 4 * kVectorRegisters && chip.hwFamily != 120) {
    const uint32_t limit = shader().numVGPRsAvailable;
    shader().numVGPRsAvailable = kVectorRegisters / 2;
    const bool compiled = ScDriver::compile(il);
    shader().numVGPRsAvailable = limit;  // the next kernel starts afresh
    if (!compiled) return false;
  }
  used = reported();
  report({std::max(used.vector, values.setVectorRegisters),
          std::max(needsSgprAdjustment(chip) ? 94 : used.scalar, values.setScalarRegisters),
          std::max(used.lds, values.setLds)});
  return true;
}

// Lists the numbers as compiled, with a note where the runtime gets others.
std::string QelScDriver::isaText() {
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
    const size_t semicolon =
        text.find(';', text.find(note.name));  // without one the text starts with the note
    text.insert(semicolon + 1, std::string(" ") + note.name + " is modified by runtime to be " +
                                   std::to_string(note.reported) + "; ");
  }
  return text + "; Register allocation strategy = " + std::to_string(shader().regAllocStrategy) + "\n";
}

// ---- Cestra and Borrin

class LegacyScDriver : public ScDriver {
 protected:
  struct Limits {
    uint32_t b = 4, c = 256, registers = 248;
  };

  LegacyScDriver(const CompilerPhase& phase, uint32_t outputSize) : ScDriver(phase, outputSize, kBlocks) {
    setOption(SCOption_AMBREL_ERROR_ON_DOUBLE_MEMEXP, true);
    setOption(SCOption_SET_VPM_FOR_SCATTER, true);
    setOption(SCOption_SELECTIVE_INLINE, false);

    source.fConstantsAvailable[7] = source.iConstantsAvailable[0] = ~0u;
    for (int i = 0; i < 3; i++) output.internalConstCapacity[i] = output.definedConstCapacity[i] = 256;
    for (const Block& block : kBlocks)
      if (block.capacity)
        setAddress(block.addressWord, allocateOrFail(block.capacity));
    outputWords[3] = 128;
  }

  // The description of these generations has a layout of its own, by byte offsets.
  uint32_t& word(uint32_t offset) { return description[offset / 4]; }

  void describeShader(const Limits& limits) {
    description.assign(10800 / 4, 0);
    uint32_t registers = values.limitVectorRegisters ? values.limitVectorRegisters : limits.registers;
    if (registers > limits.registers) {
      appendBuildLog(compiler,
                     "Warning: the requested number of registers was too high, using default value.");
      registers = limits.registers;
    }
    word(100) = 2;
    word(10408) = limits.c;
    word(10412) = registers;
    word(10416) = limits.b;
    word(10428) = 4;
    word(10452) = wavefrontSize(chip.hwFamily, chip.revision);
    word(10456) = chipSetupValue(chip.hwFamily, chip.revision);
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
    for (SCOption option : workarounds()) setOption(option, true);
    describeShader(limits());
    fillTables();
    createCompiler();
  }

 private:
  std::vector<SCOption> workarounds() const {
    const std::vector<SCOption> dovrin = {SCOption_DOVRIN_BRANCH_IN_NESTED_LOOPS_WORKAROUND_BUG281276,
                                          SCOption_DOVRIN_CBPATH_RATNORAT_WORKAROUND};
    const bool isEarly = chip.hwFamily == 100 ? chip.revision < 20 : chip.revision < 40;
    if (chip.hwFamily == 105) return {dovrin[0], dovrin[1], SCOption_ZENVIK_DBPATH_WAW_WORKAROUND};
    if (chip.hwFamily == 100 && isEarly) return dovrin;
    if (chip.hwFamily == 90 && isEarly) return {SCOption_CESTRA_EXPORT_RAT_MARK_WORKAROUND_BUG164460};
    return {SCOption_CESTRA_CF_ALU_STACK_ENTRY_WORKAROUND};
  }

  Limits limits() const {
    const uint32_t revision = chip.revision;
    const Limits large{0, 512, 256};
    switch (chip.hwFamily) {
      case 90:
        return revision < 40 ? Limits{4, 512, 248} : Limits{};
      case 100:
        return revision < 20 || revision >= 80 ? large : revision < 40 ? Limits{4, 512, 248} : Limits{};
      case 105:
        return revision >= 1 && revision <= 254 ? large : Limits{};
      default:
        return {};
    }
  }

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
    const uint32_t r = chip.revision;
    chipTag = r == 1 || r == 2 || r == 10 || r == 61 || r == 62 ? "w" : "m";
    Limits limits;
    if (chip.hwFamily == 81) {
      if ((r >= 1 && r <= 20) || r >= 61) limits.c = 512;
      if (r >= 21 && r <= 40) limits.registers = 120;
    }
    describeShader(limits);
    createCompiler();
  }
};

}  // namespace

std::unique_ptr<ScDriver> createScDriver(const CompilerPhase& phase) {
  const SCExportTable* sc = phase.compiler->scLoader.exports;
  if (!sc || !sc->SCCreate || !sc->SCDestroy || !sc->SCCompile || !sc->SCMapChipId || !sc->SCSetOptionBit)
    return nullptr;
  switch (chipHardwareFamily(phase.binary->target)) {
    case 110:
    case 120:
    case 125:
    case 130:
    case 135:
    case 141:
      return std::make_unique<QelScDriver>(phase);
    case 90:
    case 95:
    case 100:
    case 105:
      return std::make_unique<CestraScDriver>(phase);
    default:
      return std::make_unique<BorrinScDriver>(phase);
  }
}
