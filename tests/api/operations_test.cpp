// What a binary holds, by type, and the conversions and links that change it.
#include <cstring>

#include "api/fixture.h"

namespace {

TEST(Operations, ItemsOfAKernel) {
  Compiler compiler;
  Binary binary("zoril", "Lunden");
  const struct {
    VtcBinaryType type;
    VtcSectionKind section;
    const char* symbol;
  } items[] = {
      {VTC_TYPE_LLVMIR_BINARY, VTC_SEC_LLVMIR, "k"},
      {VTC_TYPE_SPIR_TEXT, VTC_SEC_SPIR, "k"},
      {VTC_TYPE_ZORIL_TEXT, VTC_SEC_INTERNAL, "__ZORIL_k_text"},
      {VTC_TYPE_ZORIL_BINARY, VTC_SEC_INTERNAL, "__ZORIL_k_binary"},
      {VTC_TYPE_HSAIL_TEXT, VTC_SEC_CG, "__HSAIL_k_text"},
      {VTC_TYPE_HSAIL_BINARY, VTC_SEC_BRIG, "__BRIG__k"},
      {VTC_TYPE_X86_TEXT, VTC_SEC_CG, "k"},
  };
  for (const auto& item : items) {
    size_t size = 0;
    VtcError error = ~0u;
    EXPECT_EQ(vtcRetrieveType(compiler, binary, "k", &size, item.type, &error), nullptr) << item.type;
    EXPECT_EQ(error, VTC_ELF_ERROR);
    const std::string data = "item " + std::to_string(item.type);
    ASSERT_EQ(vtcSetType(compiler, binary, "k", item.type, data.data(), data.size()), VTC_SUCCESS);
    EXPECT_EQ(binary.symbol(compiler, item.section, item.symbol), data);
    const void* found = vtcRetrieveType(compiler, binary, "k", &size, item.type, &error);
    ASSERT_TRUE(found);
    EXPECT_EQ(std::string(static_cast<const char*>(found), size), data);
    EXPECT_EQ(error, VTC_SUCCESS);
  }
  EXPECT_EQ(vtcSetType(compiler, binary, "k", VTC_TYPE_SPIR_TEXT, nullptr, 4), VTC_INVALID_ARG);

  size_t size = 0;
  EXPECT_EQ(vtcGetDeviceBinary(compiler, binary, "k", &size, nullptr), nullptr);
  ASSERT_EQ(vtcInsertSymbol(compiler, binary, "isa", 3, VTC_SEC_ISA, "__ISA_k_binary"), VTC_SUCCESS);
  EXPECT_EQ(memcmp(vtcGetDeviceBinary(compiler, binary, "k", &size, nullptr), "isa", 3), 0);
}

TEST(Operations, ConvertType) {
  Compiler compiler;
  Binary written("x86", "Generic");
  const std::string ir = "define i32 @seven() {\n  ret i32 7\n}\n";
  ASSERT_EQ(vtcInsertSection(compiler, written, ir.data(), ir.size(), VTC_SEC_SPIR), VTC_SUCCESS);
  // A binary that was read has no build options yet.
  const std::string image = written.image();
  Binary binary(vtcReadFromMem(image.data(), image.size(), nullptr));
  EXPECT_EQ(vtcConvertType(compiler, binary, nullptr, VTC_TYPE_SPIR_TEXT), VTC_SUCCESS);
  EXPECT_EQ(binary.section(compiler, VTC_SEC_SPIR).substr(0, 4), "BC\xc0\xde");
  EXPECT_EQ(vtcConvertType(compiler, binary, nullptr, VTC_TYPE_SPIR_BINARY), VTC_SUCCESS);
  EXPECT_NE(binary.section(compiler, VTC_SEC_SPIR).find(ir), std::string::npos);

  ASSERT_EQ(vtcInsertSection(compiler, binary, "junk", 4, VTC_SEC_SPIR), VTC_SUCCESS);
  ASSERT_EQ(vtcInsertSection(compiler, binary, "text", 4, VTC_SEC_SOURCE), VTC_SUCCESS);
  const struct {
    VtcBinaryType type;
    const char* kernel;
    VtcError before, after;  // there is something to convert
  } refused[] = {
      {VTC_TYPE_LLVMIR_TEXT, nullptr, 6, 5}, {VTC_TYPE_LLVMIR_BINARY, nullptr, 5, 5},
      {VTC_TYPE_SPIR_TEXT, nullptr, 24, 24}, {VTC_TYPE_ZORIL_TEXT, nullptr, 4, 4},
      {VTC_TYPE_HSAIL_TEXT, nullptr, 6, 4},  {VTC_TYPE_HSAIL_BINARY, nullptr, 4, 4},
      {VTC_TYPE_X86_TEXT, nullptr, 2, 2},    {VTC_TYPE_X86_BINARY, "k", 5, 5},
  };
  for (const auto& c : refused) {
    EXPECT_EQ(vtcConvertType(compiler, binary, c.kernel, c.type), c.before) << c.type;
    vtcSetType(compiler, binary, c.type == VTC_TYPE_HSAIL_TEXT ? "main" : "k", c.type, "junk", 4);
    EXPECT_EQ(vtcConvertType(compiler, binary, c.kernel, c.type), c.after) << c.type;
  }
}

TEST(Operations, ConvertDebugIl) {
  Compiler compiler;
  Binary binary("zoril", "Lunden");
  const std::string text = "il_cs_2_0\nmov r0, r1\nend\n";
  EXPECT_EQ(vtcConvertType(compiler, binary, nullptr, VTC_TYPE_ZORIL_TEXT), VTC_ELF_ERROR);
  vtcInsertSymbol(compiler, binary, text.data(), text.size(), VTC_SEC_INTERNAL, "__debugil_text");
  ASSERT_EQ(vtcConvertType(compiler, binary, nullptr, VTC_TYPE_ZORIL_TEXT), VTC_SUCCESS) << compiler.log();
  EXPECT_EQ(binary.symbol(compiler, VTC_SEC_INTERNAL, "__debugil_binary").size(), 24u);
  vtcInsertSymbol(compiler, binary, "no IL", 5, VTC_SEC_INTERNAL, "__debugil_text");
  EXPECT_EQ(vtcConvertType(compiler, binary, nullptr, VTC_TYPE_ZORIL_TEXT), VTC_CODEGEN_FAILURE);
  ASSERT_EQ(vtcConvertType(compiler, binary, nullptr, VTC_TYPE_ZORIL_BINARY), VTC_SUCCESS) << compiler.log();
  EXPECT_EQ(binary.symbol(compiler, VTC_SEC_INTERNAL, "__debugil_text"), text);
}

TEST(Operations, Link) {
  Compiler compiler;
  Binary program("x86", "Generic"), library("x86", "Generic"), empty("x86", "Generic"),
      spir("x86", "Generic");
  const std::string caller =
      "declare i32 @seven()\ndeclare i32 @eight()\ndefine i32 @sum() {\n  %a = call i32 @seven()\n"
      "  %b = call i32 @eight()\n  %c = add i32 %a, %b\n  ret i32 %c\n}\n";
  const std::string seven = "define i32 @seven() {\n  ret i32 7\n}\n",
                    eight = "define i32 @eight() {\n  ret i32 8\n}\n";
  BinaryHandle* libraries[] = {library, empty, spir};
  EXPECT_EQ(vtcLink(compiler, program, 3, libraries, VTC_TYPE_LLVMIR_BINARY, nullptr, nullptr),
            VTC_ELF_ERROR);
  vtcInsertSection(compiler, program, caller.data(), caller.size(), VTC_SEC_LLVMIR);
  vtcInsertSection(compiler, library, seven.data(), seven.size(), VTC_SEC_LLVMIR);
  vtcInsertSection(compiler, spir, eight.data(), eight.size(), VTC_SEC_SPIR);

  ASSERT_EQ(vtcLink(compiler, program, 3, libraries, VTC_TYPE_LLVMIR_BINARY, nullptr, nullptr), VTC_SUCCESS)
      << compiler.log();
  const std::string linked = program.section(compiler, VTC_SEC_LLVMIR);
  ASSERT_EQ(linked.substr(0, 4), "BC\xc0\xde");
  EXPECT_FALSE(program.symbol(compiler, VTC_SEC_COMMENT, "vtc_version_string").empty());
  EXPECT_EQ(program.image()[16], 3);  // e_type: ET_DYN
  // As text, to see what is in it.
  Binary check("x86", "Generic");
  vtcInsertSection(compiler, check, linked.data(), linked.size(), VTC_SEC_SPIR);
  ASSERT_EQ(vtcConvertType(compiler, check, nullptr, VTC_TYPE_SPIR_BINARY), VTC_SUCCESS);
  const std::string text = check.section(compiler, VTC_SEC_SPIR);
  for (const char* function : {"@sum()", "@seven()", "@eight()"})
    EXPECT_NE(text.find("define i32 " + std::string(function)), std::string::npos) << text;

  LogCapture log;
  EXPECT_EQ(vtcLink(compiler, program, 0, nullptr, VTC_TYPE_SPIR_BINARY, nullptr, log.callback),
            VTC_UNSUPPORTED);
  EXPECT_EQ(log.text(), vtcGetErrorString(VTC_UNSUPPORTED));
  vtcInsertSection(compiler, library, "junk", 4, VTC_SEC_LLVMIR);
  EXPECT_EQ(vtcLink(compiler, program, 1, libraries, VTC_TYPE_LLVMIR_BINARY, nullptr, nullptr),
            VTC_FRONTEND_FAILURE);
}

// C++ sources each make their own objects at file scope; "_main" of the program calls them all.
TEST(Operations, LinkedSourcesStartTogether) {
  Compiler compiler;
  Binary program("x86", "Generic"), other("x86", "Generic");
  const auto source = [](const char* name) {
    return std::string("@") + name + " = global i32 0\ndefine void @__sti__" + name + "() {\n  store i32 1, i32* @" + name + "\n  ret void\n}\n";
  };
  const std::string one = source("one"), two = source("two");
  vtcInsertSection(compiler, program, one.data(), one.size(), VTC_SEC_LLVMIR);
  vtcInsertSection(compiler, other, two.data(), two.size(), VTC_SEC_LLVMIR);
  BinaryHandle* others[] = {other};
  ASSERT_EQ(vtcLink(compiler, program, 1, others, VTC_TYPE_LLVMIR_BINARY, nullptr, nullptr), VTC_SUCCESS) << compiler.log();
  const std::string linked = program.section(compiler, VTC_SEC_LLVMIR);
  vtcInsertSection(compiler, other, linked.data(), linked.size(), VTC_SEC_SPIR);
  ASSERT_EQ(vtcConvertType(compiler, other, nullptr, VTC_TYPE_SPIR_BINARY), VTC_SUCCESS);
  const std::string text = other.section(compiler, VTC_SEC_SPIR);
  size_t calls = 0;
  for (size_t at = text.find("_main()"); (at = text.find("call void @__sti__", at)) != text.npos; ++at) ++calls;
  EXPECT_EQ(calls, 2u) << text;
}

// A header's kernels are in all that include it.
TEST(Operations, LinkedSourcesShareKernels) {
  const std::string source =
      "template <class T> kernel void f(global T *a) { *a = 1; }\n"
      "template __attribute__((mangled_name(g))) kernel void f<int>(global int *);\n"
      "inline kernel void h(global int *a) { *a = 2; }\n";
  for (const auto& [architecture, chip] : {std::pair{"x86", "Generic"}, {"zoril", "Deverel"}}) {
    Compiler compiler;
    Binary program(architecture, chip), other(architecture, chip);
    for (BinaryHandle* binary : {(BinaryHandle*)program, (BinaryHandle*)other}) {
      vtcInsertSection(compiler, binary, source.data(), source.size(), VTC_SEC_SOURCE);
      ASSERT_EQ(vtcCompile(compiler, binary, "-x vuz++", VTC_TYPE_OPENCL, VTC_TYPE_LLVMIR_BINARY, nullptr), VTC_SUCCESS);
    }
    BinaryHandle* others[] = {other};
    EXPECT_EQ(vtcLink(compiler, program, 1, others, VTC_TYPE_LLVMIR_BINARY, "", nullptr), VTC_SUCCESS) << compiler.log();
  }
}

TEST(Operations, DisassembleReportsItsFailures) {
  Compiler compiler;
  const struct {
    TargetInfo target;
    bool hasIsa;
    VtcError error;
  } cases[] = {
      {{12, VTC_ARCH_HSAIL, 1}, true, VTC_SYS_ERROR},
      {{12, VTC_ARCH_X86, 1}, false, VTC_ELF_ERROR},
      {{12, VTC_ARCH_X86, 1}, true, VTC_UNSUPPORTED},
  };
  for (const auto& c : cases) {
    Binary binary(c.target);
    if (c.hasIsa) vtcInsertSymbol(compiler, binary, "isa", 3, VTC_SEC_ISA, "__ISA_k_binary");
    LogCapture log;
    EXPECT_EQ(vtcDisassemble(compiler, binary, "k", log.callback), c.error);
    EXPECT_EQ(log.text(), vtcGetErrorString(c.error));
  }
}

}  // namespace
