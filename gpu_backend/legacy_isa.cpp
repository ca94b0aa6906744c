#include "gpu_backend/legacy_isa.h"

#include <algorithm>
#include <cstring>

#include "common/targets.h"
#include "sc/interface/export_table.h"

namespace {

// The machine numbers of encodings: a hardware family and its revisions.
struct LegacyMachine {
  uint32_t machine, hwFamily;
  uint32_t revisions[9];  // 0 ends the list
};
constexpr LegacyMachine kMachines[] = {
    {4, 81, {1, 2, 10, 61, 62}},
    {9, 90, {1, 2}},
    {11, 81, {41, 42, 51}},
    {12, 81, {21, 22, 23}},
    {13, 90, {20, 21}},
    {14, 90, {40, 41}},
    {15, 90, {60, 61}},
    {17, 100, {1}},
    {18, 100, {80}},
    {19, 100, {20}},
    {20, 100, {40, 50}},
    {21, 100, {60}},
    {22, 95, {17, 18}},
    {23, 95, {1, 2}},
    {24, 95, {33, 34, 35, 36, 65}},
    {26, 110, {1, 5, 6}},
    {27, 110, {20, 21}},
    {28, 110, {40, 41}},
    {29, 105, {1, 2, 17, 18, 33, 34, 65, 66, 97}},
    {30, 105, {65, 66, 97, 98}},
    {32, 110, {60}},
    {33, 120, {20, 21}},
    {34, 125, {1}},
    {35, 125, {65}},
    {36, 125, {129}},
    {37, 110, {70}},
    {38, 120, {1}},
    {39, 120, {40}},
    {40, 120, {60}},
    {41, 130, {1}},
    {42, 130, {20}},
    {43, 125, {161}},
    {44, 130, {90}},
    {45, 130, {60}},
    {46, 135, {1}},
    {47, 130, {80}},
    {48, 141, {1}},
    {49, 135, {97}},
    {50, 130, {100}},
    {51, 130, {110}},
};

bool legacyMachineMatches(const TargetInfo& target, uint32_t machine) {
  const uint32_t revision = chipRevision(target);
  if (!isZorilTarget(target) || !revision) return false;
  for (const LegacyMachine& row : kMachines)
    if (row.machine == machine)
      return row.hwFamily == chipHardwareFamily(target) &&
             std::count(std::begin(row.revisions), std::end(row.revisions), revision);
  return false;
}

constexpr uint32_t kComputeType = 4, kPixelType = 1;

// Where the value of a key lands in the output record.
constexpr struct {
  uint32_t key;
  uint32_t SCShaderOutputCS::*field;
} kQelFields[] = {
    {0x80001000, &SCShaderOutputCS::userElementCount},
    {0x80001041, &SCShaderOutputCS::NumVgprs},
    {0x80001042, &SCShaderOutputCS::NumSgprs},
    {0x80001043, &SCShaderOutputCS::FloatMode},
    {0x80001044, &SCShaderOutputCS::IeeeMode},
    {0x80001045, &SCShaderOutputCS::ScratchSize},
    {0x00002E13, &SCShaderOutputCS::COMPUTE_PGM_RSRC2},
    {0x8000001C, &SCShaderOutputCS::NumThreadX},
    {0x8000001D, &SCShaderOutputCS::NumThreadY},
    {0x8000001E, &SCShaderOutputCS::NumThreadZ},
    {0x80001841, &SCShaderOutputCS::bOrderedAppendEnable},
};
constexpr uint32_t kUserElementKeys = 0x80001001, kUserElementsInKeys = 16, kMostUserElements = 1024;

// Older generations use the record in their own way: byte offsets.
constexpr struct {
  uint32_t key;
  uint16_t offset;
} kOlderFields[] = {
    {0x0000A1BB, 2912}, {0x0000A1BC, 2916}, {0x0000A1BD, 2920}, {0x0000A235, 2888}, {0x0000A236, 2892},
    {0x0000A23A, 2896}, {0x80000002, 2648}, {0x80000003, 2900}, {0x80000004, 2904}, {0x80000006, 2908},
    {0x80000007, 2924}, {0x8000000C, 2928}, {0x8000001C, 2912}, {0x8000001D, 2916}, {0x8000001E, 2920},
    {0x8000001F, 2880}, {0x80000020, 2884},
};
constexpr uint32_t kByteKeys = 0x80000010, kByteKeyCount = 12, kByteFields = 2820;

// An address in a stored record is the offset of what it names.
void* offsetAsAddress(size_t offset) { return reinterpret_cast<void*>(offset); }

// record | code | user elements
std::string convertQel(const ScImageEncoding& encoding, SCShaderOutputCS record) {
  UserDataElement elements[kMostUserElements] = {};
  if (encoding.type == kComputeType) {
    for (const auto& pair : encoding.keyValues()) {
      for (const auto& row : kQelFields)
        if (row.key == pair.key) record.*row.field = pair.value;
      const uint32_t word = pair.key - kUserElementKeys;
      if (word >= kUserElementsInKeys * 4) continue;
      UserDataElement& element = elements[word / 4];
      switch (word % 4) {
        case 0:
          element.dataClass = pair.value;
          break;
        case 1:
          element.id = (element.id & 0xFF000000) | (pair.value & 0xFFFFFF);
          break;
        case 2:
          element.start = pair.value;
          break;
        case 3:
          element.countAndTable = (element.countAndTable & 0xFF000000) | (pair.value & 0xFFFFFF);
          break;
      }
    }
  }
  if (record.userElementCount > kMostUserElements) return {};
  const size_t code = sizeof record, table = code + encoding.code.size();
  record.code = static_cast<uint32_t*>(offsetAsAddress(code));
  record.userElements = static_cast<UserDataElement*>(offsetAsAddress(table));

  std::string image(reinterpret_cast<const char*>(&record), sizeof record);
  image += encoding.code;
  image.append(reinterpret_cast<const char*>(elements), record.userElementCount * sizeof elements[0]);
  return image;
}

// record | three tables of internal constants | three tables of defined constants | code
std::string convertOlder(const ScImageEncoding& encoding, SCShaderOutputCS record) {
  constexpr size_t kInternalTable = 256 * sizeof(SCInternalConst),
                   kDefinedTable = 256 * sizeof(SCDefinedConst);
  size_t end = sizeof record;
  for (int i = 0; i < 3; ++i) {
    record.internalConstCapacity[i] = 256;
    record.internalConsts[i] = static_cast<SCInternalConst*>(offsetAsAddress(end + i * kInternalTable));
  }
  end += 3 * kInternalTable;
  for (int i = 0; i < 3; ++i) {
    record.definedConstCapacity[i] = 256;
    record.definedConsts[i] = static_cast<SCDefinedConst*>(offsetAsAddress(end + i * kDefinedTable));
  }
  end += 3 * kDefinedTable;
  record.code = static_cast<uint32_t*>(offsetAsAddress(end));
  record.stats.vectorRegisters = 128;

  char* bytes = reinterpret_cast<char*>(&record);
  if (encoding.type == kComputeType) {
    for (const auto& pair : encoding.keyValues()) {
      for (const auto& row : kOlderFields)
        if (row.key == pair.key) memcpy(bytes + row.offset, &pair.value, sizeof pair.value);
      if (pair.key - kByteKeys < kByteKeyCount)
        bytes[kByteFields + 4 * (pair.key - kByteKeys)] = char(pair.value);
    }
  }

  std::string image(bytes, sizeof record);
  image.resize(end);
  if (encoding.type == kPixelType) {
    constexpr size_t kInputs = 2700;  // the last two lie behind the record, in the first table
    for (unsigned i = 0; i < 32; ++i) {
      const unsigned char input[4] = {0, static_cast<unsigned char>(i), 0xFF, 0xFF};
      memcpy(&image[kInputs + 8 * i], input, sizeof input);
    }
  }
  image += encoding.code;
  return image;
}

}  // namespace

std::string convertLegacyIsaImage(const ScImageReader& reader, const TargetInfo& target) {
  const uint32_t family = chipHardwareFamily(target);
  auto encoding =
      std::find_if(reader.encodings.begin(), reader.encodings.end(),
                   [&](const ScImageEncoding& e) { return legacyMachineMatches(target, e.machine); });
  SCExportTable sc;
  if (family < 90 || encoding == reader.encodings.end() || SCCheckCompatibility(kSCVersion, sizeof sc) ||
      SCGetExportFunctions(&sc))
    return {};

  SCShaderOutputCS record = {};
  record.size = sizeof record;
  record.shaderKind = SCStageCS;
  record.chipId = sc.SCMapChipId(family, chipRevision(target), 0);
  record.codeLenInByte = encoding->code.size();
  return family < 110 ? convertOlder(*encoding, record) : convertQel(*encoding, record);
}
