#include <cstring>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "api/fixture.h"

namespace {

TEST(Exports, ErrorTexts) {
  EXPECT_STREQ(vtcGetErrorString(VTC_SUCCESS), "Success.\n");
  EXPECT_STREQ(vtcGetErrorString(VTC_SPIRV_SAVE_FAILURE), "Failed to save SPIR-V.\n");
  EXPECT_STREQ(vtcGetErrorString(29), vtcGetErrorString(1));
  EXPECT_STREQ(vtcGetErrorString(30), "Invalid error code.\n");
  EXPECT_STREQ(vtcGetErrorString(-1), "Invalid error code.\n");
}

// Wrong arguments, handles that are null, and handles whose records have other sizes. The first failing
// check decides; a compiler that was checked has an empty log.
TEST(Exports, ArgumentsAndHandles) {
  Compiler compiler;
  Binary binary("x86", "Generic");
  ASSERT_TRUE(compiler && binary);
  CompilerHandle older = *compiler, changed = *compiler;
  older.structSize = sizeof older - 2 * sizeof(void*);
  changed.backEndLoader.header.structSize = 28;
  TargetInfo beyond = {12, VTC_ARCH_ZORIL, 9999};
  Binary badTarget(beyond);
  BinaryHandle none = {sizeof none};
  none.target = binary->target;

  size_t size;
  VtcError err;
  char data = 0;
  auto code = [&](const void* result) { return result ? VtcError(~0u) : err; };
  using C = CompilerHandle*;
  using B = BinaryHandle*;
  // Each function with sound arguments, and with one that must be refused before the handles.
  const struct {
    const char* name;
    std::function<VtcError(C, B)> call;
    VtcError refused;
    std::function<VtcError(C, B)> refusedCall;
  } functions[] = {
      {"vtcCompile", [&](C c, B b) { return vtcCompile(c, b, "", 3, 14, nullptr); }, 2,
       [&](C c, B b) { return vtcCompile(c, b, "", 15, 14, nullptr); }},
      {"vtcLink", [&](C c, B b) { return vtcLink(c, b, 0, nullptr, 3, "", nullptr); }, 2,
       [&](C c, B b) { return vtcLink(c, b, 1, nullptr, 3, "", nullptr); }},
      {"vtcConvertType", [&](C c, B b) { return vtcConvertType(c, b, "k", 2); }, 2,
       [&](C c, B b) { return vtcConvertType(c, b, "k", 12); }},
      {"vtcDisassemble", [&](C c, B b) { return vtcDisassemble(c, b, "k", nullptr); }, 2,
       [&](C c, B b) { return vtcDisassemble(c, b, nullptr, nullptr); }},
      {"vtcInsertSection", [&](C c, B b) { return vtcInsertSection(c, b, &data, 1, 0); }, 13,
       [&](C c, B b) { return vtcInsertSection(c, b, &data, 1, VTC_SEC_COUNT); }},
      {"vtcExtractSection", [&](C c, B b) { return code(vtcExtractSection(c, b, &size, 0, &err)); }, 13,
       [&](C c, B b) { return code(vtcExtractSection(c, b, nullptr, VTC_SEC_COUNT, &err)); }},
      {"vtcRemoveSection", [&](C c, B b) { return vtcRemoveSection(c, b, 0); }, 13,
       [&](C c, B b) { return vtcRemoveSection(c, b, VTC_SEC_COUNT); }},
      {"vtcInsertSymbol", [&](C c, B b) { return vtcInsertSymbol(c, b, &data, 1, 8, "s"); }, 2,
       [&](C c, B b) { return vtcInsertSymbol(c, b, &data, 1, VTC_SEC_COUNT, nullptr); }},
      {"vtcExtractSymbol", [&](C c, B b) { return code(vtcExtractSymbol(c, b, &size, 8, "s", &err)); }, 2,
       [&](C c, B b) { return code(vtcExtractSymbol(c, b, nullptr, 8, "s", &err)); }},
      {"vtcRemoveSymbol", [&](C c, B b) { return vtcRemoveSymbol(c, b, 8, "s"); }, 2,
       [&](C c, B b) { return vtcRemoveSymbol(c, b, VTC_SEC_COUNT, nullptr); }},
      {"vtcGetDeviceBinary", [&](C c, B b) { return code(vtcGetDeviceBinary(c, b, "k", &size, &err)); }, 2,
       [&](C c, B b) { return code(vtcGetDeviceBinary(c, b, "k", nullptr, &err)); }},
      {"vtcRetrieveType", [&](C c, B b) { return code(vtcRetrieveType(c, b, "k", &size, 11, &err)); }, 2,
       [&](C c, B b) { return code(vtcRetrieveType(c, b, "k", &size, 1, &err)); }},
      {"vtcSetType", [&](C c, B b) { return vtcSetType(c, b, "k", 2, &data, 1); }, 2,
       [&](C c, B b) { return vtcSetType(c, b, "k", 2, &data, 0); }},
      {"vtcDbgAddArgument", [&](C c, B b) { return vtcDbgAddArgument(c, b, "k", "a", 0); }, 2,
       [&](C c, B b) { return vtcDbgAddArgument(c, b, "k", nullptr, 0); }},
      {"vtcDbgRemoveArgument", [&](C c, B b) { return vtcDbgRemoveArgument(c, b, "k", "a"); }, 2,
       [&](C c, B b) { return vtcDbgRemoveArgument(c, b, nullptr, "a"); }},
      {"vtcQueryInfo", [&](C c, B b) { return vtcQueryInfo(c, b, 15, "k", nullptr, &size); }, 15,
       [&](C c, B b) { return vtcQueryInfo(c, b, 27, "k", nullptr, &size); }},
      {"vtcInsertKernelStatistics", [&](C c, B b) { return vtcInsertKernelStatistics(c, b); }, 8,
       [&](C, B b) { return vtcInsertKernelStatistics(nullptr, b); }},
      {"vtcJITObjectImageCreate", [&](C c, B b) { return code(vtcJITObjectImageCreate(c, "", 0, b, &err)); }, 8,
       [&](C, B b) { return code(vtcJITObjectImageCreate(nullptr, "", 0, b, &err)); }},
  };
  for (const auto& f : functions) {
    EXPECT_EQ(f.refusedCall(nullptr, nullptr), f.refused) << f.name;
    for (CompilerHandle* bad : {static_cast<CompilerHandle*>(nullptr), &older, &changed})
      EXPECT_EQ(f.call(bad, binary), VTC_INVALID_COMPILER) << f.name;
    for (BinaryHandle* bad : {static_cast<BinaryHandle*>(nullptr), badTarget.handle, &none})
      EXPECT_EQ(f.call(compiler, bad), VTC_INVALID_BINARY) << f.name;
  }

  EXPECT_EQ(vtcJITObjectImageSize(nullptr, nullptr, &err), 0u);
  EXPECT_EQ(err, VTC_INVALID_COMPILER);
  EXPECT_STREQ(vtcGetCompilerLog(&older), "");
  EXPECT_EQ(vtcCompilerVersion(&older, &err), 2u);
  EXPECT_EQ(vtcCompilerVersion(&changed, &err), 3u);
  EXPECT_EQ(vtcCompilerVersion(nullptr, &err), 0u);
  EXPECT_EQ(err, VTC_INVALID_ARG);
  older.structSize = 1;
  EXPECT_EQ(vtcCompilerVersion(&older, &err), 0u);
  EXPECT_EQ(err, VTC_UNSUPPORTED);
  EXPECT_EQ(vtcVersionSize(3, &err), sizeof(CompilerHandle));
  EXPECT_EQ(vtcVersionSize(4, &err), 0u);
  EXPECT_EQ(err, VTC_INVALID_ARG);
  EXPECT_EQ(vtcCompilerFini(nullptr), VTC_INVALID_ARG);
  EXPECT_EQ(vtcCompilerFini(reinterpret_cast<CompilerHandle*>(binary.handle)), VTC_INVALID_COMPILER);

  BinaryHandle* binaries[] = {binary, nullptr, badTarget};
  EXPECT_EQ(vtcLink(compiler, binary, 2, binaries, 3, "", nullptr), VTC_INVALID_ARG);
  EXPECT_EQ(vtcLink(compiler, binary, 1, binaries + 2, 3, "", nullptr), VTC_INVALID_BINARY);
}

// The log belongs to the last call that came as far as checking the compiler.
TEST(Exports, BuildLog) {
  Compiler compiler;
  Binary binary("x86", "Generic");
  ASSERT_TRUE(compiler && binary);
  const std::string badBinary = vtcGetErrorString(VTC_INVALID_BINARY), badArgument = vtcGetErrorString(VTC_INVALID_ARG);
  {
    LogCapture log;
    EXPECT_EQ(vtcCompile(compiler, nullptr, "", 3, 14, log.callback), VTC_INVALID_BINARY);
    EXPECT_EQ(log.text(), badBinary);
    EXPECT_EQ(compiler.log(), badBinary);
  }
  {
    LogCapture log;
    EXPECT_EQ(vtcCompile(compiler, binary, "", 15, 14, log.callback), VTC_INVALID_ARG);
    EXPECT_EQ(log.text(), badBinary + badArgument);
  }
  {
    LogCapture log;
    EXPECT_EQ(vtcLink(nullptr, binary, 0, nullptr, 3, "", log.callback), VTC_INVALID_COMPILER);
    EXPECT_EQ(log.text(), vtcGetErrorString(VTC_INVALID_COMPILER));
    EXPECT_EQ(compiler.log(), badBinary + badArgument);
  }
  EXPECT_EQ(vtcCompile(compiler, binary, "", 14, 14, nullptr), VTC_SUCCESS);
  EXPECT_EQ(compiler.log(), "");
}

constexpr bool k64Bit = sizeof(void*) == 8;  // then there are x86-64 chips

TEST(Targets, Lookup) {
  const struct {
    const char *arch, *chip;
    VtcError error;
    TargetInfo target;
  } cases[] = {
      {"zoril", "Deverel", 0, {12, 2, 40}}, {nullptr, "Lunden", 0, {12, 2, 58}}, {nullptr, "Atom", 0, {12, 1, 53}},
      {"x86", "Generic", 0, {12, 1, 1}},    {"x86-64", "Prescott", 9, {}},       {"x86-64", "Generic", k64Bit ? 0 : 9, {12, 4, 1}},
      {"zoril", "Kelderm", 9, {}},          {"zoril", nullptr, 9, {}},           {nullptr, nullptr, 2, {}},
  };
  for (const auto& c : cases) {
    VtcError error = ~0u;
    TargetInfo target = vtcGetTargetInfo(c.arch, c.chip, &error);
    EXPECT_EQ(error, c.error) << c.arch << " " << c.chip;
    EXPECT_TRUE(error || !memcmp(&target, &c.target, sizeof target)) << c.chip;
  }
}

TEST(Targets, Lists) {
  // The names of an architecture's chips, each once, and each of them is found by its name.
  auto chipsOf = [](const char* arch) {
    uint32_t count = ~0u;
    EXPECT_EQ(vtcGetDeviceInfo(arch, nullptr, &count), VTC_SUCCESS);
    std::vector<const char*> names(count + 1);
    EXPECT_EQ(vtcGetDeviceInfo(arch, names.data(), nullptr), VTC_SUCCESS);
    EXPECT_EQ(names[count], nullptr);
    std::set<std::string> chips(names.begin(), names.end() - 1);
    EXPECT_EQ(chips.size(), count) << arch;
    for (const std::string& chip : chips) {
      TargetInfo target = vtcGetTargetInfo(arch, chip.c_str(), nullptr);
      EXPECT_EQ(vtcGetChip(&target), chip) << arch;
    }
    return chips;
  };
  const std::set<std::string> gpus = chipsOf("zoril");
  EXPECT_EQ(gpus, chipsOf("zoril64"));
  for (const char* chip : {"Deverel", "Ilkmar", "Jandrel", "Orbeck", "Pellow", "galvor04"}) EXPECT_TRUE(gpus.count(chip));
  EXPECT_FALSE(gpus.count("Kelderm"));
  EXPECT_TRUE(chipsOf("hsail").count("hestel00"));
  EXPECT_EQ(chipsOf("x86-64").count("Haswell"), k64Bit);
  EXPECT_TRUE(chipsOf("none").empty());
  std::vector<const char*> chips(gpus.size());
  EXPECT_EQ(vtcGetDeviceInfo(nullptr, chips.data(), nullptr), VTC_INVALID_ARG);
  EXPECT_EQ(vtcGetDeviceInfo("zoril", nullptr, nullptr), VTC_INVALID_ARG);

  uint32_t count = 0;
  const char* archs[7] = {};
  EXPECT_EQ(vtcGetArchInfo(nullptr, &count), VTC_SUCCESS);
  EXPECT_EQ(count, 6u);
  count = 2;
  EXPECT_EQ(vtcGetArchInfo(archs, &count), VTC_SUCCESS);
  EXPECT_STREQ(archs[1], "zoril");
  EXPECT_EQ(archs[2], nullptr);
  EXPECT_EQ(vtcGetArchInfo(nullptr, nullptr), VTC_INVALID_ARG);

  TargetInfo unknown = {12, 0, 0}, beyond = {12, 7, 0}, orbeck = {12, 6, 26};
  EXPECT_STREQ(vtcGetArchitecture(&unknown), "UnknownFamily");
  EXPECT_EQ(vtcGetArchitecture(&beyond), nullptr);
  EXPECT_EQ(vtcGetChip(&unknown), nullptr);
  bool isListed = true;                // behind the last chip there is none
  for (TargetInfo target = {12, 1, 0}; target.chip < 1000; ++target.chip) {
    EXPECT_TRUE(isListed || !vtcGetChip(&target)) << target.chip;
    isListed = vtcGetChip(&target);
    EXPECT_EQ(isListed, vtcGetFamily(&target) != nullptr) << target.chip;
  }
  EXPECT_STREQ(vtcGetChip(&orbeck), "Orbeck");
  EXPECT_STREQ(vtcGetFamily(&orbeck), "GV");
}

}  // namespace
