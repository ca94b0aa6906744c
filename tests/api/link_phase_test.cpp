// What linking does to a binary and its program, seen through whole compiles.
#include "api/fixture.h"

namespace {

std::string moduleFor(const char* triple) {
  return std::string("target triple = \"") + triple + "\"\ndefine void @nothing() {\n  ret void\n}\n";
}

// Compiles to the code generator's output; only the part before it counts here.
void compile(Compiler& compiler, Binary& binary, const std::string& ir) {
  vtcInsertSection(compiler, binary, ir.data(), ir.size(), VTC_SEC_LLVMIR);
  vtcCompile(compiler, binary, "-fbin-cg", VTC_TYPE_LLVMIR_BINARY, VTC_TYPE_CG, nullptr);
}

}  // namespace

// A 32-bit module makes the binary one for the 32-bit form of the same chip, also when it is read back.
TEST(LinkPhase, TargetFollowsTheModule) {
  const struct {
    const char *arch, *chip, *triple;
    VtcArch expected;
  } cases[] = {
      {"zoril64", "Lunden", "zoril-pc-unknown-zoropencl", VTC_ARCH_ZORIL},
      {"zoril64", "Lunden", "zoril64-pc-unknown-zoropencl", VTC_ARCH_ZORIL64},
      {"zoril", "Lunden", "zoril-pc-unknown-zoropencl", VTC_ARCH_ZORIL},
      {"x86", "Atom", "i686-pc-mingw32-zoropencl", VTC_ARCH_X86},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.arch) + " " + c.triple);
    Compiler compiler;
    Binary binary(c.arch, c.chip);
    compile(compiler, binary, moduleFor(c.triple));
    EXPECT_EQ(binary->target.arch, c.expected);
    EXPECT_STREQ(vtcGetChip(&binary->target), c.chip);
    const std::string image = binary.image();
    Binary copy(vtcReadFromMem(image.data(), image.size(), nullptr));
    EXPECT_EQ(copy->target.arch, c.expected);
    EXPECT_STREQ(vtcGetChip(&copy->target), c.chip);
  }
}

// x86 code is only made of programs for x86, of the same word size, or for no processor. For GPUs the word size counts.
TEST(LinkPhase, ProgramsForOtherProcessors) {
  const struct {
    const char *arch, *triple, *refused;  // what the program is for, when that is wrong
  } cases[] = {
      {"x86", "aarch64-linux-gnu", "aarch64"}, {"x86", "zoril-pc-unknown-zoropencl", "zoril"},
      {"x86", "x86_64-pc-linux-gnu", "x86_64"}, {"x86", "spir64-unknown-unknown", "spir64"},
      {"x86", "i386-pc-linux-gnu", nullptr},    {"x86-64", "aarch64-linux-gnu", "aarch64"},
      {"x86-64", "x86_64-apple-macosx", nullptr},
      {"zoril", "x86_64-pc-linux-gnu", "x86_64"}, {"zoril", "zoril64-pc-unknown-zoropencl", "zoril64"},
      {"zoril", "i386-pc-linux-gnu", nullptr},    {"zoril64", "i386-pc-linux-gnu", "i386"},
      {"zoril64", "x86_64-pc-linux-gnu", nullptr},
  };
  for (const auto& c : cases) {
    VtcError error;
    const TargetInfo target = vtcGetTargetInfo(c.arch, *c.arch == 'x' ? "Generic" : "Deverel", &error);
    if (error) continue;  // there is no x86-64 in a 32-bit process
    Compiler compiler;
    Binary binary(target);
    compile(compiler, binary, moduleFor(c.triple));
    const std::string message =
        c.refused ? std::string("Error: the program is for ") + c.refused + ", not for " + c.arch + ".\n" : "";
    EXPECT_EQ(compiler.log().substr(0, message.size()), message) << c.triple;
    EXPECT_EQ(binary.section(compiler, VTC_SEC_CG).empty(), c.refused != nullptr) << c.triple << compiler.log();
  }
}

TEST(LinkPhase, TargetsWithoutALibrary) {
  Compiler compiler;
  Binary binary(TargetInfo{sizeof(TargetInfo), VTC_ARCH_ZORIL, 1});
  compile(compiler, binary, moduleFor(""));
  EXPECT_NE(compiler.log().find("Internal Error: finding libraries failed!\n"), std::string::npos)
      << compiler.log();
}

// A kernel's local arrays lie in the memory of the kernel that was started.
TEST(LinkPhase, KernelsWithLocalArraysAreNotCalled) {
  const char kFormat[] =
      "@a.array = internal addrspace(3) global [4 x i32] undef\n"
      "define void @__OpenCL_a_kernel() {\n"
      "  store i32 1, i32 addrspace(3)* getelementptr ([4 x i32], [4 x i32] addrspace(3)* @a.array, i32 0, i32 0)\n"
      "  %p = ptrtoint [4 x i32] addrspace(3)* @a.array to i32\n  ret void\n}\n"
      "define void @between() {\n  call void @__OpenCL_a_kernel()\n  call void @between()\n  ret void\n}\n"
      "define void @__OpenCL_b_kernel() {\n  call void @";
  for (const bool calls : {true, false}) {
    VtcError error;
    Compiler compiler;
    Binary binary(vtcGetTargetInfo("zoril", "Deverel", &error));
    compile(compiler, binary, kFormat + std::string(calls ? "__OpenCL_a_kernel" : "nothing") +
                                  "()\n  ret void\n}\ndefine void @nothing() {\n  ret void\n}\n");
    const bool refused =
        compiler.log().find("Error: Kernel a uses local array. It should not be called by another kernel b.\n") !=
        std::string::npos;
    EXPECT_EQ(refused, calls) << compiler.log();
  }
}
