/*
 * Prints a compiled shader's output record, or its description, as text through a callback that
 * the client supplies. SCDumpShaderData chooses a stage method of StageDump from the record's size
 * and kind; that method prints the stage's mappings, then the data common to all stages, then the
 * hardware registers. SCDumpConstants chooses by mode one of three listings from ConstantsDump.
 * Packed words are decoded on the spot by shift and mask, and class, usage and register names come
 * from tables. StageDump reads the common data from the record it was constructed with, so that
 * record and the one given to a stage method must describe the same program.
 */
#include "sc/interface/stage_dumps.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <vector>

#include "sc/il/client_print.h"
#include "sc/interface/chip_ids.h"

namespace sc {

namespace {

// The index is the dataClass of a user data element. UserElement, Element and UserData test these
// indexes as bare numbers, such as 5 for IMM_ALU_FLOAT_CONST or 17 to 24 for the tables, so a name
// inserted in the middle would shift the meaning of those tests as well as the printed text. The
// size of the array is also the limit for a known class.
constexpr const char* kUserDataClasses[] = {
    "IMM_RESOURCE", "IMM_SAMPLER", "IMM_CONST_BUFFER", "IMM_VERTEX_BUFFER", "IMM_UAV", "IMM_ALU_FLOAT_CONST",
    "IMM_ALU_BOOL32_CONST", "IMM_GDS_COUNTER_RANGE", "IMM_GDS_MEMORY_RANGE", "IMM_GWS_BASE", "IMM_WORK_ITEM_RANGE",
    "IMM_WORK_GROUP_RANGE", "IMM_DISPATCH_ID", "IMM_SCRATCH_BUFFER", "IMM_HEAP_BUFFER", "IMM_KERNEL_ARG",
    "SUB_PTR_FETCH_SHADER", "PTR_RESOURCE_TABLE", "PTR_INTERNAL_RESOURCE_TABLE", "PTR_SAMPLER_TABLE",
    "PTR_CONST_BUFFER_TABLE", "PTR_VERTEX_BUFFER_TABLE", "PTR_SO_BUFFER_TABLE", "PTR_UAV_TABLE",
    "PTR_INTERNAL_GLOBAL_TABLE", "PTR_EXTENDED_USER_DATA", "PTR_INDIRECT_RESOURCE", "PTR_INDIRECT_INTERNAL_RESOURCE",
    "PTR_INDIRECT_UAV", "IMM_CONTEXT_BASE", "IMM_LDS_ESGS_SIZE", "IMM_GLOBAL_OFFSET", "IMM_GENERIC_USER_DATA",
    "PTR_PSO_INTERNAL_RESOURCE_TABLE", "IMM_INPUT_CONTROL_POINT_NUM", "IMM_CONSTANT_SRV", "IMM_INDEX_BUFFER_BASE_ADDR",
    "IMM_INDEX_BUFFER_FIRST_INDEX", "IMM_INDEX_BUFFER_LOG2_INDEX_SIZE", "PTR_PERFORMANCE_DATA"};

// The index is the low byte of a mapping word. Entry 19 carries the same text as a value past the
// end, and it has to stay so that sample_index remains 20 and the names after it keep their
// numbers.
constexpr const char* kUsages[] = {
    "position", "pointsize", "color", "backcolor", "fog", "primcoord", "generic", "clipdistance", "culldistance",
    "primitiveid", "vertexid", "instanceid", "isfrontface", "lod", "coloring", "node_coloring", "normal",
    "rendertarget_array_index", "viewport_array_index", "!UNDEFINED!", "sample_index", "edge tessfactor",
    "inside tessfactor", "detail tessfactor", "density tessfactor", "streamid", "objectid"};

const char* ClassName(uint32_t dataClass) {
  return dataClass < std::size(kUserDataClasses) ? kUserDataClasses[dataClass] : "???";
}
// Takes the whole mapping word and masks it here, so callers needn't strip the index, channel and
// register bits above the low byte.
const char* UsageName(uint32_t word) { return (word & 255) < std::size(kUsages) ? kUsages[word & 255] : "!UNDEFINED!"; }

// ---- Hardware registers

enum Chips : uint8_t { A = 1, B = 2, C = 4, AB = A | B, BC = B | C, ABC = A | B | C };
// How PrintRegister treats a field: set leaves it out when it is 0, while always and wide print it
// even then. A wide field also gets bit 28 of the register as an extra top bit.
enum Shown : uint8_t { always, set, wide };

// The register list is included twice, here for the enumerators and below for the table rows.
// Field entries expand to nothing here, so only registers get an enumerator, and each of them has
// a head row in kRegisterRows.
enum class Register : uint8_t {
#define SC_DUMP_REGISTER(name, text) name,
#define SC_DUMP_FIELD(...)
#include "sc/interface/register_fields.def"
#undef SC_DUMP_REGISTER
#undef SC_DUMP_FIELD
};

// One line of a register dump. Field rows belong to the nearest head row above them, so the order
// of rows carries meaning and a field can't be moved past another register.
struct RegisterRow {
  const char* text;
  // chips is a mask of Chips values that have the field, first is its lowest bit and width its
  // number of bits. A field's width has to stay below 32, because PrintRegister builds the mask
  // with 1u << width; the 32 in head rows is never used for a shift.
  uint8_t chips, first, width;
  Shown shown;
  bool isHead;               // the register itself; its fields follow
  // Meaningful in head rows only. Field rows hold the zero value, which equals the first
  // enumerator, so a search by reg has to test isHead too.
  Register reg;
};
constexpr RegisterRow kRegisterRows[] = {
#define SC_DUMP_REGISTER(name, text) {text, ABC, 0, 32, always, true, Register::name},
#define SC_DUMP_FIELD(chips, first, width, shown, text) {text, chips, first, width, shown, false, {}},
#include "sc/interface/register_fields.def"
#undef SC_DUMP_REGISTER
#undef SC_DUMP_FIELD
};

// What the value of a field means, for the few whose text has a place for it.
const char* ValueName(Register reg, uint32_t value) {
  // Only DB_SHADER_CONTROL uses these names; for any other register the value is looked up in
  // kFormats. PrintRegister passes the result after each field's value, and a text with no place
  // for a string simply leaves that argument unused.
  constexpr const char* kDepthExports[] = {"EXPORT_ANY_Z", "EXPORT_LESS_THAN_Z", "EXPORT_GREATER_THAN_Z",
                                           "EXPORT_RESERVED"};
  constexpr const char* kFormats[] = {
      "; SPI_SHADER_ZERO", "; SPI_SHADER_32_R", "; SPI_SHADER_32_GR", "; SPI_SHADER_32_AR", "; SPI_SHADER_FP16_ABGR",
      "; SPI_SHADER_UNORM16_ABGR", "; SPI_SHADER_SNORM16_ABGR", "; SPI_SHADER_UINT16_ABGR", "; SPI_SHADER_SINT16_ABGR",
      "; SPI_SHADER_32_ABGR"};
  if (reg == Register::DB_SHADER_CONTROL) return value < std::size(kDepthExports) ? kDepthExports[value] : "";
  return value < std::size(kFormats) ? kFormats[value] : "";
}

// Prints one record for one chip. It keeps references to the printer and the record, so both must
// outlive it. A program nested in another record, such as a copy shader, needs a StageDump of its
// own, since Common, Statistics, Constants and UserElement read the output member and not the
// argument of the stage method.
class StageDump {
 public:
  // The chip id is a separate argument because a copy shader is dumped with the chip id of the
  // record that contains it, not with its own.
  StageDump(const ClientPrinter& print, const SCShaderOutput& output, uint32_t chipId) : print(print), output(output) {
    const uint32_t generation = getChipGeneration(mapChipIdToFamily(chipId));
    // Generations 1 and 2 share the field set A and generation 4 has C. Everything else,
    // generation 3 as well as a number not named here, is decoded with B.
    chips = generation == 1 || generation == 2 ? A : generation == 4 ? C : B;
  }

  void Vertex(const SCShaderOutputVS& vertex, bool isDomain) const;
  void LocalHull(const SCShaderOutputLsHs& pair) const;
  void ExportGeometry(const SCShaderOutputEsGs& pair, bool isDomain) const;
  void Pixel(const SCShaderOutputPS& pixel) const;
  void Geometry(const SCGeometryPart& geometry) const;
  void Hull(const SCHullPart& hull) const;
  void Compute(const SCShaderOutputCS& compute) const;
  void Common() const;

 private:
  const ClientPrinter& print;
  const SCShaderOutput& output;
  Chips chips;

  // For lines that say nothing when the value is 0. The format must have exactly one place for an
  // unsigned number.
  void PrintIf(const char* format, uint32_t value) const {
    if (value) print(format, value);
  }
  void PrintRegister(Register reg, uint32_t value) const;
  void Words(const char* format, const uint32_t* words, uint32_t count) const;
  void Masks(const char* name, const uint32_t* words, uint32_t count) const;
  void VertexInputs(const uint32_t (&mapping)[32], uint32_t count) const;
  void VertexOutputs(const SCShaderOutputVS& vertex) const;
  template <class Record>
  void PatchInputs(const Record& domain) const;
  template <class Record>
  void VertexExports(const Record& vertex) const;
  void UserElements(const char* count, const UserDataElement* elements, uint32_t size) const;
  void UserElement(const UserDataElement& element, uint32_t index) const;
  void Constants() const;
  void Statistics() const;
  template <int N>
  void Usage(const SCUsageList<N>& list, const char* title, const char* none) const;
};

// Prints the whole register, then those of its fields that this chip has. The rows after the head
// are walked until the next head or the end of the table.
void StageDump::PrintRegister(Register reg, uint32_t value) const {
  // No test for a failed search is needed, because the enumerators and the head rows are generated
  // from the same list.
  const RegisterRow* row = std::find_if(std::begin(kRegisterRows), std::end(kRegisterRows),
                                        [reg](const RegisterRow& r) { return r.isHead && r.reg == reg; });
  print(row->text, value);
  while (++row != std::end(kRegisterRows) && !row->isHead) {
    if (!(row->chips & chips)) continue;
    uint32_t field = value >> row->first & ((1u << row->width) - 1);
    // Bit 28 goes directly above the field's own bits. With a width of 5, low bits of 3 and bit 28
    // set, the result is 3 | 1 << 5 = 35. This has to come before the line is printed and the
    // value is named, so that both see the full number.
    if (row->shown == wide) field |= (value >> 28 & 1) << row->width;
    if (field || row->shown != set) print(row->text, field, ValueName(reg, field));
  }
}

// ---- What all stages have

// One line a word that isn't 0.
void StageDump::Words(const char* format, const uint32_t* words, uint32_t count) const {
  // The index is printed along with the word, so a reader can still tell which word a line is
  // about after zero words are left out.
  for (uint32_t i = 0; i < count; ++i)
    if (words[i]) print(format, i, words[i]);
}

// Each stage method calls this once, after its mappings and before its registers. It is also all
// that SCDumpShaderData prints for a record too small for its stage, so it may read only members
// of SCShaderOutput.
void StageDump::Common() const {
  print("\n");
  print("codeLenInByte        = %u bytes;\n", output.codeLenInByte);
  PrintIf("objectHeaderByteSize = %u bytes;\n", output.objectHeaderByteSize);
  // Either value being nonzero brings out both lines, so a CRC of 0 with a nonzero length is still
  // visible.
  if (output.pm4CrcCodeLength || output.pm4Crc) {
    print("pm4CrcCodeLength     = %u bytes;\n", output.pm4CrcCodeLength);
    print("pm4Crc               = %016llx\n", static_cast<unsigned long long>(output.pm4Crc));
  }

  if (const uint32_t flags = output.launchModeFlags) {
    print("\n");
    print("; launchModeFlags    = 0x%08X\n", flags);
    // The index is the bit number in launchModeFlags. These texts are passed as the format itself,
    // so a new one must not contain a percent sign that isn't meant as a conversion.
    constexpr const char* kFlags[] = {
        "immediateSupport     = TRUE\n",  "srdTableSupport      = TRUE\n",  "immediateSupportExt  = TRUE\n",
        "srdTableSupportExt   = TRUE\n",  "indirectResource     = TRUE;\n", "indirectIntResource  = TRUE;\n",
        "indirectUav          = TRUE;\n", "externalInterface    = TRUE;\n", "sevenDwordImageSRD   = TRUE;\n",
        "isAql                = TRUE;\n", "externalLogicalBinding = TRUE;\n", "hsgsDataInMemory     = TRUE;\n",
        "userDataDwordPtr     = TRUE;\n"};
    for (uint32_t i = 0; i < std::size(kFlags); ++i) {
      // The bits above the 13 named ones are printed as one number, between the names of bits 9
      // and 10. For flags 0x2401 the lines are immediateSupport, then reserved with 0x2401 >> 13 =
      // 1, then externalLogicalBinding. A flag added to the table would need the shift raised to
      // 14.
      if (i == 10) PrintIf("reserved             = 0x%08X;\n", flags >> 13);
      if (flags >> i & 1) print(kFlags[i]);
    }
  }
  print("\n");
  UserElements("userElementCount     = %u;\n", output.userElements, output.userElementCount);
  UserElements("extUserElementCount  = %u;\n", output.extUserElements, output.extUserElementCount);

  print("NumVgprs             = %u;\n", output.NumVgprs);
  print("NumSgprs             = %u;\n", output.NumSgprs);
  if (output.numVgprsReserved) {
    print("numVgprsReserved     = %u;\n", output.numVgprsReserved);
    print("FirstReservedVgpr    = %u;\n", output.FirstReservedVgpr);
  }
  if (output.numSgprsReserved) {
    print("numSgprsReserved     = %u;\n", output.numSgprsReserved);
    print("FirstReservedSgpr    = %u;\n", output.FirstReservedSgpr);
  }
  print("FloatMode            = %u;\n", output.FloatMode);
  print("IeeeMode             = %u;\n", output.IeeeMode);
  print("FlatPtr32            = %u;\n", output.FlatPtr32);
  print("ScratchSize          = %u dwords/thread;\n", output.ScratchSize);
  print("LDSByteSize          = %u bytes/workgroup (compile time only);\n", output.LDSByteSize);
  print("ScratchWaveOffsetReg = s%u;\n", output.ScratchWaveOffsetReg);

  Words("; texResourceUsage[%d]     = 0x%08X\n", output.texResourceUsage, 8);
  Words("; fetch4ResourceUsage[%d]  = 0x%08X\n", output.fetch4ResourceUsage, 8);
  Words("; uavResourceUsage[%d] = 0x%08X\n", output.uavResourceUsage, 32);
  Words("; uavReadOnlyUsage[%d] = 0x%08X\n", output.uavReadOnlyUsage, 32);
  PrintIf("; texSamplerUsage      = 0x%08X\n", output.texSamplerUsage);
  Words("; constBufUsage[%d]     = 0x%08X\n", output.constBufUsage, 4);
  Constants();
  Statistics();
}

// The count is printed even when the array is null; then no elements follow.
void StageDump::UserElements(const char* count, const UserDataElement* elements, uint32_t size) const {
  print(count, size);
  for (uint32_t i = 0; elements && i < size; ++i) UserElement(elements[i], i);
}

// Builds one line in three steps: where the element is listed and its class, what it refers to,
// and which registers or table dwords hold it. A class without a case gets only the first and last
// step.
void StageDump::UserElement(const UserDataElement& element, uint32_t index) const {
  // For most classes id packs a number in bits 0 to 23 and a size less one in bits 24 to 30, so
  // 0x07000010 means number 16 and size 8. Stored that way, a size runs from 1 to 128 and can't be
  // 0. A table other than 0 means the element lies in an extended table and not in user registers.
  const uint32_t table = element.table(), id = element.id & 0xFFFFFF, size = (element.id >> 24 & 127) + 1;
  const bool logical = output.launchModeFlags & SCLaunchExternalLogicalBinding;
  if (table) print(";  extUserElements %d[%d] = %s", table, index, ClassName(element.dataClass));
  else print(";  userElements[%d]      = %s", index, ClassName(element.dataClass));

  switch (element.dataClass) {
    case 0: case 1: case 2: case 4:
      if (logical)
        print(", rangeId=%d, %s=%d, elementSize=%d", element.rangeId, table ? "startDescriptorId" : "descriptorId", id,
              size);
      else
        print(" %u", id);
      break;
    case 3: case 6: case 32: print(" %u", id); break;
    // These classes divide id differently: 12 bits from bit 20, 18 bits from bit 2, and a
    // component in the low two bits. For 0x00100012 that gives 1:4 in z. The two masked bits index
    // xyzw, so they can't run past it.
    case 5: case 35:
      if (logical) print(", rangeId=%d, descriptorId=%d", element.rangeId, element.id >> 20);
      else print(", %u:%u in %c", element.id >> 20, element.id >> 2 & 0x3FFFF, "xyzw"[element.id & 3]);
      break;
    // The whole of id is the offset here, without the size bits split off.
    case 15: print(", DirectiveOffset=%u", element.id); break;
    case 17: case 18: case 19: case 20: case 21: case 22: case 23: case 24: print(", Element=%u dwords", size); break;
    case 25: print(", ReferencedExtUserElements=%u", id); break;
    case 26: case 27: case 28:
      // Bit 31, which the size mask of 127 leaves out, tells the two kinds of pointer apart.
      print(", Pointer=%s, Element=%u dwords", element.id >> 31 ? "4 dword descriptor" : "2 dword address", size);
      break;
  }

  // In user registers start counts from the program's first user SGPR; in a table it is already
  // the dword offset. With firstUserSgpr 2, start 4 and count 4 the text is s[6:9], while the same
  // element in a table gives offset 4:7 dwords. A count of 0 is printed like 1, which keeps start
  // + count - 1 from going below start.
  const uint32_t start = element.start + (table ? 0 : output.firstUserSgpr), count = element.count();
  if (count > 1) print(", %s%u:%u%s\n", table ? "offset " : "s[", start, start + count - 1, table ? " dwords" : "]");
  else print(", %s%u%s\n", table ? "offset " : "s", start, table ? " dwords" : "");
}

// Prints three things: which constants are used, the values defined for them, and the internal
// constants with their sources.
void StageDump::Constants() const {
  const struct {
    const char* format;
    const uint32_t (&used)[8];
  } masks[] = {{";bConstantUsage[b%d to b%d]  = 0x%08X\n", output.bConstantUsage},
               {";iConstantUsage[i%d to i%d]  = 0x%08X\n", output.iConstantUsage},
               {";fConstantUsage[c%d to c%d]  = 0x%08X\n", output.fConstantUsage},
               {";fArrayConstantUsage[c%d to c%d]  = 0x%08X\n", output.fArrayConstantUsage}};
  // Each mask has 8 words of 32 constants, so word 2 stands for constants 64 to 95. The word is
  // the outer loop: all four kinds are printed for one range before the next range begins.
  for (uint32_t i = 0; i < 8; ++i)
    for (const auto& mask : masks)
      if (mask.used[i]) print(mask.format, 32 * i, 32 * i + 31, mask.used[i]);

  // Copies the bits into a float. A numeric conversion would turn the word 0x3F800000 into about a
  // billion and not 1, and reading it through a float pointer would break the aliasing rules.
  auto asFloat = [](uint32_t word) {
    float value;
    memcpy(&value, &word, 4);
    return value;
  };
  constexpr const char* kDefined[] = {";Def'ed float constants:\n", ";Def'ed int constants:\n",
                                      ";Def'ed bool constants:\n"};
  // The kind indexes definedConsts, definedConstCount and kDefined alike: 0 float, 1 int, 2 bool.
  // The title appears only if there is both an array and a count.
  for (uint32_t kind = 0; kind < 3; ++kind) {
    const SCDefinedConst* constants = output.definedConsts[kind];
    if (!constants || !output.definedConstCount[kind]) continue;
    print(kDefined[kind]);
    for (uint32_t i = 0; i < output.definedConstCount[kind]; ++i) {
      // v is a reference to the four words in the record, not a copy. Float constants show all
      // four, int constants the first three, and bool constants only the first.
      const uint32_t index = constants[i].index, (&v)[4] = constants[i].values;
      if (kind == 0)
        print(";  c[%d] = (%g, %g, %g, %g)\n", index, asFloat(v[0]), asFloat(v[1]), asFloat(v[2]), asFloat(v[3]));
      else if (kind == 1) print(";  i[%d] = (0x%08X, 0x%08X, 0x%08X)\n", index, v[0], v[1], v[2]);
      else print(";  b[%d] = 0x%08X\n", index, v[0]);
    }
  }
  constexpr const char* kInternal[][2] = {
      {";Internal float constants:\n", ";  c[%d] = comp: %d, src_type: %d, src_num: %d, src_val: %g\n"},
      {";Internal int constants:\n", ";  i[%d] = comp: %d, src_type: %d, src_num: %d, src_val: %g\n"},
      {";Internal bool constants:\n", ";  b[%d] = comp: %d, src_type: %d, src_num: %d, src_val: %g\n"}};
  for (uint32_t kind = 0; kind < 3; ++kind) {
    const SCInternalConst* constants = output.internalConsts[kind];
    if (!constants || !output.internalConstCount[kind]) continue;
    print(kInternal[kind][0]);
    for (uint32_t i = 0; i < output.internalConstCount[kind]; ++i) {
      const SCInternalConst& c = constants[i];
      // The first word is reinterpreted as a float for all three kinds, since each of the formats
      // ends in %g and a variadic call must get a floating-point argument there.
      print(kInternal[kind][1], c.index, c.component, c.sourceKind, c.sourceNumber, asFloat(c.words6[0]));
    }
  }
}

// Apart from the two fetch byte counts, the counters are printed even when 0, so their lines are
// there for every program.
void StageDump::Statistics() const {
  const ShaderStats& s = output.stats;
  print("\n");
  print("; Shader Stats\n");
  print("NumInst         = %u\n", s.NumInst);
  print("uNumVALUInst    = %u\n", s.uNumVALUInst);
  print("uNumVMemInst    = %u\n", s.uNumVMemInst);
  PrintIf("uNumPosFetchBytes = %u\n", s.uNumPosFetchBytes);
  PrintIf("uNumParamFetchBytes = %u\n", s.uNumParamFetchBytes);
  print("uNumDSInst      = %u\n", s.uNumDSInst);
  print("uNumExportInst  = %u\n", s.uNumExportInst);
  print("uNumCFlowInst   = %u\n", s.uNumCFlowInst);
  print("uNumBranchInst   = %u\n", s.uNumBranchInst);
  print("uNumSALUInst    = %u\n", s.uNumSALUInst);
  print("uNumSMemInst    = %u\n", s.uNumSMemInst);
  print("uNumAtomicOper    = %u\n", s.uNumAtomicOper);
  print("uNumLocalAtomicOper    = %u\n", s.uNumLocalAtomicOper);
  print("uNumGlobalAtomicOper    = %u\n", s.uNumGlobalAtomicOper);
  print("uNumLocalLoads    = %u\n", s.uNumLocalLoads);
  print("uNumGlobalLoads    = %u\n", s.uNumGlobalLoads);
  print("uNumLocalStores    = %u\n", s.uNumLocalStores);
  print("uNumGlobalStores    = %u\n", s.uNumGlobalStores);
  print("uNumWait    = %u\n", s.uNumWait);
  print("uNumTexReads    = %u\n", s.uNumTexReads);
  print("uNumTexWrites    = %u\n", s.uNumTexWrites);
  print("uNumF16Inst    = %u\n", s.uNumF16Inst);
  print("uNumF32Inst    = %u\n", s.uNumF32Inst);
  print("uNumFpInst    = %u\n", s.uNumFpInst);
  print("uNumInt16Inst    = %u\n", s.uNumInt16Inst);
  print("uNumInt32Inst    = %u\n", s.uNumInt32Inst);
  print("uNumIntInst    = %u\n", s.uNumIntInst);
  print("uNumCompilerSpills   = %u\n", s.uNumCompilerSpills);
  print("uNumCompilerVectorSpills    = %u\n", s.uNumCompilerVectorSpills);
  print("uNumCompilerScalarSpills    = %u\n", s.uNumCompilerScalarSpills);
  print("uNumSMovInst    = %u\n", s.uNumSMovInst);
  print("uNumVMovInst    = %u\n", s.uNumVMovInst);
  print("uNumMovInst    = %u\n", s.uNumMovInst);
  print("MemSizePerThread (dwords/thread)    =%u\n", s.MemSizePerThread);

  print("; Scheduler stats\n");
  // The number is the capacity of the array, and scores of 0 are left out below, so fewer may
  // follow than the line announces. The cast is needed because std::size gives a size_t and %d
  // expects an int.
  print("Highest schedule scores for top %d basic blocks: \n", int(std::size(s.scheduleScores)));
  print("                = ");
  for (double score : s.scheduleScores)
    if (score != 0) print("%.2f ", score);
  print("\n");
}

// ---- Stages

template <int N>
void StageDump::Usage(const SCUsageList<N>& list, const char* title, const char* none) const {
  // An unknown usage wins over the count, so entries are not listed then even if there are some.
  // Otherwise the list is cut at N, whatever count the record claims. An entry of 0x000F0201 reads
  // as vertexIdx 1, elementIdx 2, channelMask 15.
  print(title);
  if (list.unknown) print(";   Unknown usage\n");
  else if (!list.count) print(none);
  else
    for (uint32_t i = 0; i < std::min<uint32_t>(list.count, N); ++i) {
      const uint32_t entry = list.entries[i];
      print(";   [%u] vertexIdx %2u, elementIdx %2u, channelMask %2u\n", i, entry & 255, entry >> 8 & 255,
            entry >> 16 & 15);
    }
}

// " 0x00000001, 0x00000000, …"
void StageDump::Masks(const char* name, const uint32_t* words, uint32_t count) const {
  print(name);
  for (uint32_t i = 0; i < count; ++i) print(i ? ", 0x%08X" : " 0x%08X", words[i]);
}

// The mapping is taken as a reference to an array and not as a pointer, so that std::size gives
// its real length and a larger count can't read past it.
void StageDump::VertexInputs(const uint32_t (&mapping)[32], uint32_t count) const {
  print("; ----------------- VS Data ------------------------\n");
  print("; Input Semantic Mappings\n");
  if (!count) print(";    No input mappings\n");
  for (uint32_t i = 0; i < std::min<uint32_t>(count, std::size(mapping)); ++i) {
    // Bits 20 to 27 hold the first VGPR and bits 28 and 29 how many more follow it. For 0x304F0006
    // the line is generic, usageIdx 0, channelMask 15, v[4:7].
    const uint32_t input = mapping[i], first = input >> 20 & 255, more = input >> 28 & 3;
    print(";   [%u] %s, usageIdx %2u, channelMask %2u", i, UsageName(input), input >> 8 & 255, input >> 16 & 15);
    if (more) print(", v[%u:%u]", first, first + more);
    else print(", v%u", first);
    print("\n");
  }
}

void StageDump::VertexOutputs(const SCShaderOutputVS& vertex) const {
  print("; Output Semantic Mappings\n");
  // An output is listed only while it is below both counts and within the array, so mappings
  // beyond the exported parameters don't appear. The no mappings text therefore also appears when
  // paramExportCount alone is 0.
  const uint32_t outputs =
      std::min({vertex.outputMappingCount, vertex.paramExportCount, uint32_t(std::size(vertex.outputMapping))});
  if (!outputs) print(";    No output mappings\n");
  for (uint32_t i = 0; i < outputs; ++i) {
    const uint32_t first = vertex.outputMapping[i][0], second = vertex.outputMapping[i][1];
    const uint32_t index = first >> 8 & 255, param = first >> 16 & 255, slot = second >> 8 & 255;
    // Bit 25 marks two 16-bit outputs that share a parameter: the usage index of the second is in
    // the low byte of the second word. It is tested first, so bit 24, the mark of a single 16-bit
    // output, is not looked at for a pair.
    if (first >> 25 & 1)
      print(";   [%u] %s, d16pair, usageIdx_lo_hi(%u, %u) paramIdx %u, paramSlot %u\n", i, UsageName(first), index,
            second & 255, param, slot);
    else
      print(";   [%u] %s, %s usageIdx %u, paramIdx %u, paramSlot %u\n", i, UsageName(first),
            first >> 24 & 1 ? " d16," : "", index, param, slot);
  }
}

// A template because SCShaderOutputVS and SCShaderOutputEsGs both carry patchConstants and
// controlPoints. A patch constant has its number in the low byte and its channels in bits 8 to 11,
// so 0x0F03 is numberIdx 3, channelMask 15.
template <class Record>
void StageDump::PatchInputs(const Record& domain) const {
  print("; ----------------- DS Data ------------------------\n");
  print("; Input Patch Constant Usage\n");
  const auto& constants = domain.patchConstants;
  if (!constants.count) print(";   No used input patch constants\n");
  for (uint32_t i = 0; i < std::min<uint32_t>(constants.count, std::size(constants.entries)); ++i)
    print(";   [%u] numberIdx %2u, channelMask %2u\n", i, constants.entries[i] & 255, constants.entries[i] >> 8 & 15);
  Usage(domain.controlPoints, "; Input Control Point Usage\n", ";   No used input control point\n");
}

// What tells the hardware where the program's results go.
template <class Record>
void StageDump::VertexExports(const Record& vertex) const {
  PrintRegister(Register::PA_CL_VS_OUT_CNTL, vertex.PA_CL_VS_OUT_CNTL);
  PrintRegister(Register::SPI_VS_OUT_CONFIG, vertex.SPI_VS_OUT_CONFIG);
  PrintRegister(Register::SPI_SHADER_POS_FORMAT, vertex.SPI_SHADER_POS_FORMAT);
  // Decoded by hand and not through PrintRegister, because bit 31 decides which field is valid: a
  // mask of streams in bits 8 to 11 or one stream number in bits 4 to 6. For 0x80000301 the mask
  // is 3 and for 0x21 the stream is 2; both enable STREAMOUT_0.
  const uint32_t streams = vertex.VGT_STRMOUT_CONFIG;
  print("VGT_STRMOUT_CONFIG = 0x%x\n", streams);
  if (streams >> 31) print("VGT_STRMOUT_CONFIG:RAST_STREAM_MASK = %u\n", streams >> 8 & 15);
  else print("VGT_STRMOUT_CONFIG:RAST_STREAM = %u\n", streams >> 4 & 7);
  for (uint32_t i = 0; i < 4; ++i) print("VGT_STRMOUT_CONFIG:STREAMOUT_%u_EN = %u\n", i, streams >> i & 1);
}

// Serves vertex programs, domain programs and the copy shader of a geometry program. isDomain only
// adds the patch inputs. The vertex must be the record this StageDump was constructed with, since
// Common prints from that one.
void StageDump::Vertex(const SCShaderOutputVS& vertex, bool isDomain) const {
  VertexInputs(vertex.inputMapping, vertex.inputCount);
  VertexOutputs(vertex);
  const SCTransformShaderDesc& t = vertex.transform;
  // A nonzero return address register is the sign that there is a transform shader. The address
  // takes a pair of SGPRs, hence the range to the next one.
  if (t.returnAddressSgpr) {
    print("\n");
    print("TRANSFORM_SHADER_DESC\n");
    print("; returnAddrRegister s[%u:%u]\n", t.returnAddressSgpr, t.returnAddressSgpr + 1);
    print("; scratchOffset      s%u\n", t.scratchOffsetSgpr);
    // Without inputs the end of the range, dataInVgpr + 0 - 1, would come out before its start, so
    // the line is dropped.
    if (t.dataInCount) print("; dataIn             v[%u:%u]\n", t.dataInVgpr, t.dataInVgpr + t.dataInCount - 1);
    print("; dataOut            v[%u:%u]\n", t.dataOutVgpr, t.dataOutVgpr + t.dataOutCount - 1);
    Masks("; sgpr_mod           =", t.sgprMod, 4);
    print("\n");
    Masks("; vgpr_mod           =", t.vgprMod, 8);
    print("\n");
  }
  if (isDomain) PatchInputs(vertex);
  Common();
  print("\n");

  PrintRegister(Register::SPI_SHADER_PGM_RSRC2_VS, vertex.SPI_SHADER_PGM_RSRC2_VS);
  VertexExports(vertex);
  PrintIf("; vgprCompCnt               = %u\n", vertex.vgprCompCnt);
  PrintIf("; exportVertexSize          = %u\n", vertex.exportVertexSize);
  PrintIf("; lsStride                  = %u\n", vertex.lsStride);
  PrintIf("; esGsRingItemSize          = %u\n", vertex.esGsRingItemSize);
  if (vertex.keepReuseWithVPAI == 1) print("; keepReuseWithVPAI      = %d\n", 1);
  Masks("; sgpr_mod =", vertex.sgpr_mod, 4);
  print("\n");
  Masks("; vgpr_mod =", vertex.vgpr_mod, 8);
}

void StageDump::Pixel(const SCShaderOutputPS& pixel) const {
  constexpr const char* kDefaults[] = {"{0,0,0,0}", "{0,0,0,1}", "{1,1,1,0}", "{1,1,1,1}"};
  print("; ----------------- PS Data ------------------------\n");
  print("; Input Semantic Mappings\n");
  if (!pixel.inputCount) print(";    No input mappings\n");
  for (uint32_t i = 0; i < std::min<uint32_t>(pixel.inputCount, std::size(pixel.inputMapping)); ++i) {
    // The first word has the usage, index, channels, parameter, default value and flat bit; the
    // second has the custom bit, the two 16-bit marks, the second index of a pair and the slot.
    // With a first word of 0x501F0206 and a second of 0 the line says generic, usageIdx 2,
    // channelMask 15, param1, paramSlot0, DefaultVal={0,0,0,1} FlatShade.
    const uint32_t first = pixel.inputMapping[i][0], second = pixel.inputMapping[i][1];
    const uint32_t index = first >> 8 & 255, channels = first >> 16 & 15, param = first >> 20 & 255,
                   slot = second >> 11 & 255;
    if (second >> 2 & 1)
      print(";   [%u] %s, d16pair, usageIdx_lo_hi(%u, %u), channelMask %2u, param%u, paramSlot%u", i, UsageName(first),
            index, second >> 3 & 255, channels, param, slot);
    else
      print(";   [%u] %s, %s usageIdx %u, channelMask %2u, param%u, paramSlot%u", i, UsageName(first),
            second >> 1 & 1 ? " d16," : "", index, channels, param, slot);
    // Two bits choose among exactly four texts, so no range test is needed here.
    print(", DefaultVal=%s", kDefaults[first >> 28 & 3]);
    if (first >> 30 & 1) print(" FlatShade");
    if (second & 1) print(" Custom");
    print("\n");
  }
  Common();
  print("\n");

  PrintRegister(Register::SPI_SHADER_PGM_RSRC2_PS, pixel.SPI_SHADER_PGM_RSRC2_PS);
  PrintRegister(Register::SPI_SHADER_Z_FORMAT, pixel.SPI_SHADER_Z_FORMAT);
  PrintRegister(Register::SPI_PS_IN_CONTROL, pixel.SPI_PS_IN_CONTROL);
  PrintRegister(Register::SPI_PS_INPUT_ADDR, pixel.SPI_PS_INPUT_ADDR);
  PrintRegister(Register::DB_SHADER_CONTROL, pixel.DB_SHADER_CONTROL);
  PrintRegister(Register::CB_SHADER_MASK, pixel.CB_SHADER_MASK);
  PrintIf("\nposFloatLocation            = %u\n", pixel.posFloatLocation);
  if (pixel.runAtSampleRate) print("\nrunAtSampleRate = 1\n");
  PrintIf("\ndx9TexCubeMask           = 0x%08X\n", pixel.dx9TexCubeMask);
}

// Used for a geometry record alone and for the geometry half of a pair. It doesn't print the copy
// shader in geometry; the callers do that, because it needs another StageDump.
void StageDump::Geometry(const SCGeometryPart& geometry) const {
  print("; ----------------- GS Data ------------------------\n");
  Usage(geometry.inputs, "; Input Usage\n", ";   No used inputs\n");
  Common();
  print("\n");
  PrintRegister(Register::SPI_SHADER_PGM_RSRC2_GS, geometry.SPI_SHADER_PGM_RSRC2_GS);
  PrintRegister(Register::VGT_GS_OUT_PRIM_TYPE, geometry.VGT_GS_OUT_PRIM_TYPE);
  PrintRegister(Register::VGT_GS_INSTANCE_CNT, geometry.VGT_GS_INSTANCE_CNT);
  if (geometry.gsUseInstanceID) print("; gsUseInstanceID         = TRUE\n");
  print("; maxOutputVertexCount     = %u\n", geometry.maxOutputVertexCount);
  Words("; streamVertexSize[%u]      = %u\n", geometry.streamVertexSize, 4);
  PrintIf("; gsVsRingItemSize         = %u\n", geometry.gsVsRingItemSize);
  PrintIf("; vgprCompCnt               = %u\n", geometry.vgprCompCnt);
  if (geometry.keepReuseWithVPAI == 1) print("; keepReuseWithVPAI      = %d\n", 1);
  print("\n");
}

// Takes only the hull part, so that a hull record alone and a pair print the same text. Common is
// called from here, so LocalHull must not call it again.
void StageDump::Hull(const SCHullPart& hull) const {
  print("; ----------------- HS Data ------------------------\n");
  Usage(hull.inputs, "; Input Usage\n", ";   No used inputs\n");
  Usage(hull.controlPoints, "; Input Control Point Usage\n", ";   No used input control point\n");
  Common();
  print("\n");
  PrintRegister(Register::SPI_SHADER_PGM_RSRC2_HS, hull.SPI_SHADER_PGM_RSRC2_HS);
  PrintIf("; numInputCP                = %u\n", hull.numInputCP);
  PrintIf("; numOutputCP               = %u\n", hull.numOutputCP);
  PrintIf("; numPatchConst             = %u\n", hull.numPatchConst);
  PrintIf("; cpStride                  = %u\n", hull.cpStride);
  PrintIf("; numThreadsPerPatch        = %u\n", hull.numThreadsPerPatch);
  PrintIf("; tessFactorStride          = %u\n", hull.tessFactorStride);
}

// Two programs that run as one have a record together: what they have in common is said once.
void StageDump::LocalHull(const SCShaderOutputLsHs& pair) const {
  VertexInputs(pair.inputMapping, pair.inputCount);
  Hull(pair.hull);
  PrintIf("; vgprCompCnt               = %u\n", pair.vgprCompCnt);
  PrintIf("; exportVertexSize          = %u\n", pair.exportVertexSize);
  PrintIf("; lsStride                  = %u\n", pair.lsStride);
}

// A program that rejects triangles has such a record to itself. Its outputs stand where a pair's are copied.
void StageDump::ExportGeometry(const SCShaderOutputEsGs& pair, bool isDomain) const {
  const SCShaderOutputVS& copyShader = pair.geometry.copyShader;
  VertexInputs(pair.inputMapping, pair.inputCount);
  // The length of the copy shader's code decides who prints the outputs. With no code they are
  // printed here; otherwise its own dump at the end prints them, so they appear once in either
  // case.
  if (!copyShader.codeLenInByte) VertexOutputs(copyShader);
  if (isDomain) PatchInputs(pair);
  Geometry(pair.geometry);
  VertexExports(pair);
  PrintIf("; exportVertexSize          = %u\n", pair.exportVertexSize);
  PrintIf("; esGsRingItemSize          = %u\n", pair.esGsRingItemSize);
  Masks("; sgpr_mod =", pair.sgpr_mod, 4);
  print("\n");
  Masks("; vgpr_mod =", pair.vgpr_mod, 8);
  print("\n");
  // A new StageDump is built around the copy shader because calling Vertex on this one would print
  // the code size, registers and statistics of the pair. The pair's chip id goes along so that
  // register fields are chosen for the same chip.
  if (copyShader.codeLenInByte) StageDump(print, copyShader, output.chipId).Vertex(copyShader, false);
}

void StageDump::Compute(const SCShaderOutputCS& compute) const {
  print("; ----------------- CS Data ------------------------\n");
  Common();
  print("\n");
  PrintRegister(Register::COMPUTE_PGM_RSRC2, compute.COMPUTE_PGM_RSRC2);
  PrintIf("NumGDSBytes                      = %u\n", compute.NumGDSBytes);
  PrintIf("NumThreadX                       = %u\n", compute.NumThreadX);
  PrintIf("NumThreadY                       = %u\n", compute.NumThreadY);
  PrintIf("NumThreadZ                       = %u\n", compute.NumThreadZ);
  if (compute.bOrderedAppendEnable) print("bOrderedAppendEnable             = %s\n", "TRUE");
}

// The record as its stage's, if it is large enough: a stored one can call itself what it isn't.
template <class Stage>
const Stage* As(const SCShaderOutput* output) {
  // static_cast does no check of its own, so size has to be compared first. On nullptr
  // SCDumpShaderData falls back to the common part, which needs no more than SCShaderOutput.
  return output->size >= sizeof(Stage) ? static_cast<const Stage*>(output) : nullptr;
}

// ---- What the client must provide, in a form that tools read

class ConstantsDump {
 public:
  ConstantsDump(const ClientPrinter& print, const SCShaderDescription& description) : print(print), d(description) {}

  void UserData() const;
  void Registers() const;
  void TransformShader() const;

 private:
  const ClientPrinter& print;
  const SCShaderDescription& d;

  void Element(const UserDataElement& element, bool logical, bool ofTransformShader) const;
};

// Writes one element as a line of comma-separated columns: class, three values from id, start and
// count, then rangeId if binding is logical. start is printed as stored, without the first user
// SGPR that StageDump adds.
void ConstantsDump::Element(const UserDataElement& element, bool logical, bool ofTransformShader) const {
  const uint32_t table = element.table(), id = element.id, kind = element.dataClass;
  if (ofTransformShader) print("//! ts_desc_user_data = ");
  else if (logical && table) print("//! extended_user_data_logical_id %d = ", table);
  else if (logical) print("//! user_data_logical_id = ");
  else if (table) print("//! extended_user_data %d = ", table);
  else print("//! user_data = ");

  // These classes get 0 in the size column. The others never show 0, since their stored size is
  // one less than the real one.
  const bool isConstant = kind == 5, hasNoSize = kind == 22 || kind == 24 || kind == 25 || kind == 33;
  // A class 2 element with id 0x84000003 gives 3, 5 and 1: the low 24 bits, then 4 + 1 from bits
  // 24 to 30, then bit 31. The next line replaces all three for a float constant, whose id is
  // divided as in StageDump::UserElement.
  uint32_t values[3] = {id & 0xFFFFFF, hasNoSize ? 0 : (id >> 24 & 127) + 1, id >> 31};
  if (isConstant) values[0] = id >> 20, values[1] = id >> 2 & 0x3FFFF, values[2] = id & 3;
  print("%s, %d, %d, %d, %d, %d", ClassName(kind), values[0], values[1], values[2], element.start, element.count());
  if (logical && !ofTransformShader) print(", %d\n", element.rangeId);
  else print("\n");
}

// Lists the elements first, noting on the way which static descriptors they refer to, and then
// writes out the words of those descriptors. The second part depends on the counts gathered in the
// first.
void ConstantsDump::UserData() const {
  const bool logical = d.launchModeFlags & SCLaunchExternalLogicalBinding;
  const SCStaticDescriptor* descriptors = d.staticDescriptors;
  // How many of each descriptor the program reads; -1: none.
  std::vector<int32_t> counts(logical && descriptors ? d.staticDescriptorCount : 0, -1);
  bool isFirst = true;
  // isFirst and counts are shared by both calls. The heading can come only from the first call,
  // before its first element of a known class; a description with nothing but extended elements
  // gets none.
  auto dump = [&](const UserDataElement* elements, uint32_t count, bool hasHead) {
    for (uint32_t i = 0; elements && i < count; ++i) {
      const UserDataElement& element = elements[i];
      // The first call goes through the whole capacity of userElements, so this test is what keeps
      // slots without a known class out of the listing.
      if (element.dataClass >= std::size(kUserDataClasses)) continue;
      if (hasHead && isFirst) print("//! constants:\n");
      isFirst = false;
      Element(element, logical, false);
      for (uint32_t s = 0; s < counts.size(); ++s) {
        // A descriptor matches by class and by id against the element's rangeId. Once it has a
        // count it is passed over, so a second element with the same class and range goes to the
        // next matching descriptor, if there is one.
        if (counts[s] != -1 || descriptors[s].descriptorClass != element.dataClass ||
            descriptors[s].id != uint32_t(element.rangeId))
          continue;
        // Total dwords divided by the dwords of one element: a count of 16 with a size of 8 gives
        // 2 descriptors. The break lets an element fill only one entry.
        counts[s] = element.count() / ((element.id >> 24 & 127) + 1);
        break;
      }
    }
  };
  dump(d.userElements, d.userElementCapacity, true);
  dump(d.extUserElements, d.extUserElementCount, false);

  for (uint32_t s = 0; s < counts.size(); ++s) {
    // Leaves out both the descriptors no element referred to, at -1, and those whose element was
    // smaller than one descriptor, where the division gave 0.
    if (counts[s] <= 0) continue;
    const SCStaticDescriptor& descriptor = descriptors[s];
    print("//! static_descriptor = ");
    print("%s, ", ClassName(descriptor.descriptorClass));
    print("%d, ", descriptor.id);
    // Classes 0 and 4, resources and UAVs, have 8 words for each descriptor and the others 4. Two
    // resource descriptors therefore print 16 words.
    const bool isLarge = descriptor.descriptorClass == 0 || descriptor.descriptorClass == 4;
    for (int32_t i = 0; i < counts[s] * (isLarge ? 8 : 4); ++i) print("0x%x,", descriptor.words[i]);
    print("\n");
  }
}

void ConstantsDump::Registers() const {
  print("\n;numVGPRsAvailable    = %d\n", d.numVGPRsAvailable);
  print(";numVGPRsReserved     = %d\n", d.numVGPRsReserved);
  print(";numSGPRsAvailable    = %d\n", d.numSGPRsAvailable);
  print(";numSGPRsReserved     = %d\n", d.numSGPRsReserved);
  print(";numUserDataAvailable = %d\n\n", d.numUserDataAvailable);
}

// Unlike StageDump::Vertex, this prints the description even if the return address register is 0.
// Data registers are given as start and count and not as a range, so a count of 0 needs no special
// case.
void ConstantsDump::TransformShader() const {
  const SCTransformShaderDesc& t = d.transform;
  print("//! constants:\n");
  print("//! ts_desc_return_addr_reg = %d\n", t.returnAddressSgpr);
  print("//! ts_desc_scratch_offset = %d\n", t.scratchOffsetSgpr);
  const UserDataElement* elements = t.userElements;
  // The elements are written in the form without logical ids, whatever launchModeFlags says, and
  // those of an unknown class are left out.
  for (uint32_t i = 0; elements && i < t.userElementCount; ++i)
    if (elements[i].dataClass < std::size(kUserDataClasses)) Element(elements[i], false, true);
  print("//! ts_desc_data_in = %d, %d\n", t.dataInVgpr, t.dataInCount);
  print("//! ts_desc_data_out = %d, %d\n", t.dataOutVgpr, t.dataOutCount);
  print("//! ts_desc_scratch_size = %d\n", t.scratchSize);
  const uint32_t(&s)[4] = t.sgprMod, (&v)[8] = t.vgprMod;
  print("//! ts_desc_sgpr_mod = %d, %d, %d, %d\n", s[0], s[1], s[2], s[3]);
  print("//! ts_desc_vgpr_mod = %d, %d, %d, %d, %d, %d, %d, %d\n", v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7]);
}

}  // namespace

// Does nothing without a record or a callback. The printer and the StageDump live on the stack,
// and the callback is used only during the call.
void SCDumpShaderData(void* printHandle, const SCShaderOutput* output, SCPrintCallback callback) {
  if (!output || !callback) return;
  const ClientPrinter print{printHandle, callback};
  const StageDump dump(print, *output, output->chipId);
  // Pairs are recognized by their exact size, before shaderKind is looked at, because the kind
  // names only one program: an EsGs record may call itself a domain shader. This relies on the
  // sizes being distinct, so a change that gives another record the same size would have it read
  // as a pair.
  if (output->size == sizeof(SCShaderOutputLsHs)) return dump.LocalHull(*static_cast<const SCShaderOutputLsHs*>(output));
  if (output->size == sizeof(SCShaderOutputEsGs))
    return dump.ExportGeometry(*static_cast<const SCShaderOutputEsGs*>(output), output->shaderKind == SCStageDS);
  switch (output->shaderKind) {
    case SCStageVS: case SCStageDS:
      if (auto* vertex = As<SCShaderOutputVS>(output)) return dump.Vertex(*vertex, output->shaderKind == SCStageDS);
      break;
    case SCStagePS:
      if (auto* pixel = As<SCShaderOutputPS>(output)) return dump.Pixel(*pixel);
      break;
    case SCStageCS:
      if (auto* compute = As<SCShaderOutputCS>(output)) return dump.Compute(*compute);
      break;
    case SCStageHS:
      if (auto* hull = As<SCShaderOutputHS>(output)) return dump.Hull(hull->hull);
      break;
    // Any kind not listed above is taken as geometry if the record is large enough. The copy
    // shader is then printed without a test of its code length, unlike in ExportGeometry.
    default:
      if (auto* stage = As<SCShaderOutputGS>(output)) {
        dump.Geometry(stage->geometry);
        const SCShaderOutputVS& copyShader = stage->geometry.copyShader;
        return StageDump(print, copyShader, output->chipId).Vertex(copyShader, false);
      }
  }
  // Reached when the record is smaller than its stage requires; only what every record has is
  // printed.
  dump.Common();
}

// Modes 1, 2 and 3 choose user data, register counts and the transform shader. Any other mode
// prints nothing, and so does a null description or callback.
void SCDumpConstants(void* printHandle, const SCShaderDescription* description, uint32_t mode,
                     SCPrintCallback callback) {
  if (!description || !callback) return;
  const ClientPrinter print{printHandle, callback};
  const ConstantsDump dump(print, *description);
  if (mode == 1) dump.UserData();
  if (mode == 2) dump.Registers();
  if (mode == 3) dump.TransformShader();
}

}  // namespace sc
