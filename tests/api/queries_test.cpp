// Questions about binaries and kernels, and the debugger's own kernel arguments. The kernel's metadata is a
// record made by hand, as a host may store it.
#include <cstring>
#include <vector>

#include "api/fixture.h"

namespace {

std::string words(std::vector<uint32_t> values) {
  return std::string(reinterpret_cast<const char*>(values.data()), 4 * values.size());
}

template <class Record>
std::string bytes(const Record& record) {
  return std::string(reinterpret_cast<const char*>(&record), sizeof record);
}

template <class Record>
Record recordAt(const std::string& data, size_t index) {
  Record record;
  memcpy(&record, data.data() + index * sizeof record, sizeof record);
  return record;
}

// kernel void add(global float* out, int n), with one printf.
std::string addRecord(uint32_t typeOfN = VTC_DATA_I32, uint32_t elements = 1) {
  // Arguments: sizes, two places of pointers, nine words by kind, the kind, flags.
  const std::string out = words({64, 3, 6, 0, 0, 1, 1, 0, 11, 4, VTC_DATA_FLOAT, VTC_SPACE_UAV,
                                 VTC_ACCESS_READ_WRITE, 0, VTC_ARG_POINTER, 0}),
                    n = words({64, 1, 3, 0, 0, elements, 1, 16, typeOfN, 0, 0, 0, 0, 0, VTC_ARG_VALUE, 0});
  std::string texts("__OpenCL_add_kernel\0lunden\0float4\0", 34);
  std::string args = out + n + std::string(64, '\0') + std::string("out\0float*\0n\0int\0", 17);
  std::string printfs = words({24, 5, 1, 2, 0, 0}) + std::string(24, '\0') + words({4}) + std::string("%d\0", 3);
  uint32_t size = 164 + texts.size() + args.size() + printfs.size();
  return words({164, size, 3, 1, 111, 0x1c0, 1024, 11, 8, 1, 1, 2, 64, 2, 1, 0, 0, 0, 19, 6, 0,
                0,   8,    0, 0, 0,   2,     1,    0,  0, 0, 0, 1, 7,  6, 9, 8, 4, 2, 6,  0}) +
         texts + args + printfs;
}

const char kAddMetadata[] = "__OpenCL_add_metadata";

void insertRecord(CompilerHandle* compiler, BinaryHandle* binary, const char* name,
                  const std::string& record) {
  ASSERT_EQ(vtcInsertSymbol(compiler, binary, record.data(), record.size(), VTC_SEC_RODATA, name), 0u);
}

// The answer in a buffer of exactly the size that the query asks for.
VtcError ask(CompilerHandle* compiler, BinaryHandle* binary, VtcQueryType query, const char* kernel,
             std::string& answer) {
  size_t size = 0;
  if (VtcError error = vtcQueryInfo(compiler, binary, query, kernel, nullptr, &size)) return error;
  answer.assign(size, '?');
  if (size) {
    size_t less = size - 1;
    EXPECT_EQ(vtcQueryInfo(compiler, binary, query, kernel, answer.data(), &less), VTC_ERROR) << query;
    EXPECT_EQ(answer, std::string(size, '?')) << query;
  }
  return vtcQueryInfo(compiler, binary, query, kernel, answer.data(), &size);
}

TEST(Query, KernelFields) {
  Compiler compiler;
  Binary binary("zoril", "Lunden");
  insertRecord(compiler, binary, kAddMetadata, addRecord());
  const struct {
    VtcQueryType query;
    std::string answer;
  } cases[] = {
      {VTC_QUERY_METADATA_VERSION, words({3, 1, 111})},
      {VTC_QUERY_DEVICE_NAME, "lunden"},
      {VTC_QUERY_MEMORY_SIZES, words({0, 0, 8, 0, 0, 0})},
      {VTC_QUERY_KERNEL_FLAGS, words({0x1c0})},
      {VTC_QUERY_UNIQUE_ID, words({1024})},
      {VTC_QUERY_RESOURCE_IDS, words({11, 8, 1, 1, 2})},
      {VTC_QUERY_REQD_WORK_GROUP_SIZE, words({64, 2, 1})},
      {VTC_QUERY_RESERVED_SIZE, words({0, 0, 0})},
      {VTC_QUERY_ENQUEUES_KERNEL, "\1"},
      {VTC_QUERY_KERNEL_INDEX, words({7})},
      {VTC_QUERY_KERNEL_NAME, "__OpenCL_add_kernel"},
      {VTC_QUERY_FIXED_WORD, words({6})},
      {VTC_QUERY_WAVES_PER_SIMD_HINT, words({9})},
      {VTC_QUERY_WORK_GROUP_SIZE_HINT, words({8, 4, 2})},
      {VTC_QUERY_VEC_TYPE_HINT, "float4"},
  };
  for (const auto& c : cases) {
    std::string answer;
    EXPECT_EQ(ask(compiler, binary, c.query, "add", answer), VTC_SUCCESS) << c.query;
    EXPECT_EQ(answer, c.answer) << c.query;
  }
  size_t size = 1;
  EXPECT_EQ(vtcQueryInfo(compiler, binary, VTC_QUERY_EMPTY, "add", &size, &size), VTC_ERROR);
  EXPECT_EQ(vtcQueryInfo(compiler, binary, VTC_QUERY_EMPTY, "add", nullptr, &size), VTC_SUCCESS);
  EXPECT_EQ(size, 0u);
}

TEST(Query, ArgumentsAndPrintfsPointIntoTheBuffer) {
  Compiler compiler;
  Binary binary("zoril", "Lunden");
  insertRecord(compiler, binary, kAddMetadata, addRecord());
  std::string answer;
  ASSERT_EQ(ask(compiler, binary, VTC_QUERY_ARGUMENTS, "add", answer), VTC_SUCCESS);
  EXPECT_EQ(answer.size(), 3 * sizeof(KernelArgRecord) + 17);
  EXPECT_STREQ(recordAt<KernelArgRecord>(answer, 0).typeName, "float*");
  const char* n = recordAt<KernelArgRecord>(answer, 1).name;
  EXPECT_STREQ(n, "n");
  EXPECT_TRUE(n > answer.data() && n < answer.data() + answer.size());
  EXPECT_EQ(recordAt<KernelArgRecord>(answer, 2).recordSize, 0u);

  ASSERT_EQ(ask(compiler, binary, VTC_QUERY_PRINTF_INFO, "add", answer), VTC_SUCCESS);
  const auto printf = recordAt<PrintfRecord>(answer, 0);
  EXPECT_STREQ(printf.format, "%d");
  EXPECT_EQ(memcmp(printf.argSizes, words({4}).data(), 4), 0);
}

TEST(Query, WholeBinary) {
  Compiler compiler;
  Binary binary("zoril", "Lunden");
  std::string answer;
  size_t size = 5;
  char none;
  EXPECT_EQ(vtcQueryInfo(compiler, binary, VTC_QUERY_KERNEL_NAMES, nullptr, nullptr, &size), VTC_SUCCESS);
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(vtcQueryInfo(compiler, binary, VTC_QUERY_KERNEL_NAMES, nullptr, &none, &size), VTC_ERROR);
  for (const char* name :
       {kAddMetadata, "__OpenCL_compiler_options", "__OpenCL_metadata", "__ISA_add_metadata",
        "__OpenCL___OpenCL_mul_kernel_metadata", "__OpenCL___OpenCL_odd_metadata"})
    insertRecord(compiler, binary, name, "x");
  EXPECT_EQ(ask(compiler, binary, VTC_QUERY_KERNEL_NAMES, nullptr, answer), VTC_SUCCESS);
  EXPECT_EQ(answer, std::string("add mul \0", 9));

  const struct {
    VtcQueryType query;
    VtcSectionKind section;
    const char* symbol;
  } parts[] = {
      {VTC_QUERY_HAS_LLVMIR, VTC_SEC_LLVMIR, "s"},
      {VTC_QUERY_HAS_VERSION, VTC_SEC_COMMENT, "s"},
      {VTC_QUERY_HAS_BRIG, VTC_SEC_BRIG, "s"},
      {VTC_QUERY_HAS_HSAIL_TEXT, VTC_SEC_CG, "__HSAIL_main_text"},
      {VTC_QUERY_HAS_ISA, VTC_SEC_ISA, "s"},
      {VTC_QUERY_HAS_LOADER_MAP, VTC_SEC_CG, "__Loader_Map"},
      {VTC_QUERY_HAS_SPIR, VTC_SEC_SPIR, "s"},
      {VTC_QUERY_HAS_SPIRV, VTC_SEC_SPIRV, "s"},
  };
  for (const auto& part : parts) {
    EXPECT_EQ(ask(compiler, binary, part.query, nullptr, answer), VTC_SUCCESS);
    EXPECT_EQ(answer, std::string(1, '\0')) << part.query;
    ASSERT_EQ(vtcInsertSymbol(compiler, binary, "x", 1, part.section, part.symbol), VTC_SUCCESS);
    EXPECT_EQ(ask(compiler, binary, part.query, nullptr, answer), VTC_SUCCESS);
    EXPECT_EQ(answer, "\1") << part.query;
  }
}

TEST(Query, Refusals) {
  Compiler compiler;
  Binary binary("zoril", "Lunden"), x86("x86", "Generic");
  std::string answer;
  char buffer[8] = {};
  EXPECT_EQ(vtcQueryInfo(compiler, binary, VTC_QUERY_HAS_ISA, nullptr, buffer, nullptr), VTC_ERROR);
  EXPECT_EQ(ask(compiler, binary, VTC_QUERY_UNIQUE_ID, nullptr, answer), VTC_INVALID_ARG);
  EXPECT_EQ(ask(compiler, binary, VTC_QUERY_UNIQUE_ID, "add", answer), VTC_ELF_ERROR);
  insertRecord(compiler, x86, kAddMetadata, addRecord());
  EXPECT_EQ(ask(compiler, x86, VTC_QUERY_UNIQUE_ID, "add", answer), VTC_ERROR);
  EXPECT_EQ(ask(compiler, x86, VTC_QUERY_DEVICE_NAME, "add", answer), VTC_SUCCESS);

  // A record that claims more than is there, in any of its counts and lengths.
  const std::string record = addRecord();
  for (size_t word : {0, 1, 18, 19, 26, 27, 39}) {
    std::string damaged = record;
    memset(&damaged[4 * word], 0x7f, 4);
    insertRecord(compiler, binary, kAddMetadata, damaged);
    EXPECT_EQ(ask(compiler, binary, VTC_QUERY_ARGUMENTS, "add", answer), VTC_ELF_ERROR) << word;
    EXPECT_EQ(vtcDbgAddArgument(compiler, binary, "add", "x", 0), VTC_ELF_ERROR) << word;
  }
}

TEST(DebugArguments, AddedAndRemoved) {
  Compiler compiler;
  Binary binary("zoril", "Lunden");
  EXPECT_EQ(vtcDbgAddArgument(compiler, binary, "add", "x", 1), VTC_ELF_ERROR);
  const std::string original = addRecord();
  insertRecord(compiler, binary, kAddMetadata, original);
  auto stored = [&] { return binary.symbol(compiler, VTC_SEC_RODATA, kAddMetadata); };

  ASSERT_EQ(vtcDbgAddArgument(compiler, binary, "add", "x", 1), VTC_SUCCESS);
  EXPECT_EQ(stored().size(), original.size() + 74);
  ASSERT_EQ(vtcDbgAddArgument(compiler, binary, "add", "yy", 0), VTC_SUCCESS);

  std::string args;
  ASSERT_EQ(ask(compiler, binary, VTC_QUERY_ARGUMENTS, "add", args), VTC_SUCCESS);
  const auto x = recordAt<KernelArgRecord>(args, 2), yy = recordAt<KernelArgRecord>(args, 3);
  EXPECT_STREQ(x.name, "_debug_x");
  EXPECT_EQ(x.argKind, VTC_ARG_VALUE);
  EXPECT_EQ(bytes(x.as), words({4, 2, 32, VTC_DATA_U32, 0, 0, 0, 0, 0}));
  EXPECT_STREQ(yy.name, "_debug_yy");
  EXPECT_EQ(yy.argKind, VTC_ARG_POINTER);
  EXPECT_EQ(bytes(yy.as), words({1, 2, 48, 11, 4, VTC_DATA_U32, VTC_SPACE_GLOBAL, VTC_ACCESS_READ_WRITE, 0}));

  const std::string both = stored();
  EXPECT_EQ(vtcDbgRemoveArgument(compiler, binary, "add", "y"), VTC_INVALID_ARG);
  EXPECT_EQ(vtcDbgRemoveArgument(compiler, binary, "add", "out"), VTC_INVALID_ARG);
  EXPECT_EQ(stored(), both);
  ASSERT_EQ(vtcDbgRemoveArgument(compiler, binary, "add", "x"), VTC_SUCCESS);
  ASSERT_EQ(ask(compiler, binary, VTC_QUERY_ARGUMENTS, "add", args), VTC_SUCCESS);
  EXPECT_EQ(recordAt<KernelArgRecord>(args, 2).as.pointer.cbOffset, 32u);
  ASSERT_EQ(vtcDbgRemoveArgument(compiler, binary, "add", "yy"), VTC_SUCCESS);
  EXPECT_EQ(stored(), original);

  // Behind a long3.
  insertRecord(compiler, binary, kAddMetadata, addRecord(VTC_DATA_I64, 3));
  ASSERT_EQ(vtcDbgAddArgument(compiler, binary, "add", "x", 1), VTC_SUCCESS);
  ASSERT_EQ(ask(compiler, binary, VTC_QUERY_ARGUMENTS, "add", args), VTC_SUCCESS);
  EXPECT_EQ(recordAt<KernelArgRecord>(args, 2).as.value.cbOffset, 48u);

  Binary x86("x86", "Generic");
  insertRecord(compiler, x86, kAddMetadata, original);
  EXPECT_EQ(vtcDbgAddArgument(compiler, x86, "add", "x", 1), VTC_UNSUPPORTED);
}

}  // namespace
