// Shows that program binaries don't depend on the word size of the library that writes or reads them:
//
//     build/binaries write DIRECTORY KERNELS.ll    one of each kind
//     build/binaries read DIRECTORY                what they hold, as the queries tell it
//
// tests/same_binaries.sh has two builds write the same files, and read each other's.
//
//     build/binaries compile ARCHITECTURE CHIP [OPTIONS FILE]...   FILE.elf of each program, and FILE.log
//     build/binaries objects [OPTIONS FILE OBJECT]...              for a linker of this host
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>
#include <string_view>

#include "vtc.h"

namespace {

// Main sets this once, before it picks a mode; the functions below use it without looking whether
// it is there.
CompilerHandle* compiler;

std::string readFile(const std::filesystem::path& path) {
  // Opened as binary, so line ends arrive as they are on disk. A file that can't be opened reads
  // as an empty string, without a message.
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// A kernel of GPU code as IL text, with several kinds of argument.
constexpr char kIl[] = R"(il_cs_2_0
dcl_cb cb0[15]
;$$$$$$$$$$
endmain
func 1024 ;__OpenCL_add_kernel
mov r0, r1
endfunc ;__OpenCL_add_kernel
;ARGSTART:__OpenCL_add_kernel
;version:3:1:111
;device:lunden
;uniqueid:1024
;memory:uavprivate:0
;memory:hwprivate:8
;pointer:out:float:1:1:0:uav:11:4:RW:0:0:0
;value:n:i32:1:1:16
;image:picture:2D:RO:0:1:32
;sampler:s:0:1:0
;reflection:0:float*
;reflection:1:int
;ARGEND:__OpenCL_add_kernel
end
)";

// Compiles each case once and stores the result in three versions, so the directory gets fifteen
// files, "x86-object-1" to "gpu-il-4". An error number is printed with the log, and the work goes
// on with the next step.
void write(const std::filesystem::path& directory, const char* kernels) {
  const std::string ir = readFile(kernels);
  const struct {
    const char *name, *arch, *chip, *options;
    VtcBinaryType from, to;
    const std::string text;
  } cases[] = {
      {"x86-object", "x86", "Generic", "-O2 -fbin-llvmir", VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA, ir},
      {"x86-haswell", "x86", "Haswell", "-O3", VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA, ir},
      {"x86-assembly", "x86", "Nehalem", "-O1 -fno-use-jit -fbin-cg", VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_CG, ir},
      {"gpu-metadata", "zoril", "Lunden", "", VTC_TYPE_CG, VTC_TYPE_ISA, kIl},
      {"gpu-il", "zoril", "Deverel", "", VTC_TYPE_ZORIL_TEXT, VTC_TYPE_ISA, "il_cs_2_0\nmov r0, r1\nend\n"},
  };
  for (const auto& c : cases) {
    const TargetInfo target = vtcGetTargetInfo(c.arch, c.chip, nullptr);
    BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
    // Follows from the type that the compile starts from, so that vtcCompile is told of the same
    // kind of input that was put in.
    const VtcSectionKind section = c.from == VTC_TYPE_CG           ? VTC_SEC_CG
                                   : c.from == VTC_TYPE_ZORIL_TEXT ? VTC_SEC_SOURCE
                                                                   : VTC_SEC_LLVMIR;
    vtcInsertSection(compiler, binary, c.text.data(), c.text.size(), section);
    const VtcError error = vtcCompile(compiler, binary, c.options, c.from, c.to, nullptr);
    printf("%s: %u\n%s", c.name, error, vtcGetCompilerLog(compiler));
    if (!strcmp(c.name, "gpu-metadata")) vtcDbgAddArgument(compiler, binary, "add", "x", 0);
    // vtcCreateFromBinary gives a handle of its own for the version. It is closed in the loop, but
    // the compiled one after it, since the next version is made from that again.
    for (uint32_t version : {1, 2, 4}) {
      BinaryHandle* other = vtcCreateFromBinary(binary, version);
      vtcWriteToFile(other, (directory / (c.name + ("-" + std::to_string(version)))).c_str());
      vtcBinaryFini(other);
    }
    vtcBinaryFini(binary);
  }
}

uint32_t hashOf(std::string_view bytes) {
  // Unsigned arithmetic keeps the result modulo 2^32: "ab" gives 97 * 31 + 98 = 3105. Bytes are
  // taken as unsigned, so it doesn't depend on the sign of char.
  uint32_t hash = 0;
  for (unsigned char byte : bytes) hash = hash * 31 + byte;
  return hash;
}

void read(const std::filesystem::path& path) {
  VtcError error;
  BinaryHandle* binary = vtcReadFromFile(path.c_str(), &error);
  printf("== %s: %u, %s %s\n", path.filename().c_str(), error, vtcGetArchitecture(&binary->target),
         vtcGetChip(&binary->target));
  // A section that yields null prints nothing. For the others a hash stands for the content, so
  // two readings can be compared as text.
  for (VtcSectionKind kind = 0; kind < VTC_SEC_COUNT; ++kind) {
    size_t size = 0;
    const auto* data = static_cast<const char*>(vtcExtractSection(compiler, binary, &size, kind, &error));
    if (data) printf("section %u: %zu bytes, hash %x\n", kind, size, hashOf({data, size}));
  }
  for (VtcQueryType query = 0; query < VTC_QUERY_COUNT; ++query) {
    // Asked twice: first without a buffer, for the size, then for the content. If the first call
    // fails, the second is left out and the error is printed.
    size_t size = 0;
    error = vtcQueryInfo(compiler, binary, query, "add", nullptr, &size);
    std::string answer(size, '\0');
    if (!error) error = vtcQueryInfo(compiler, binary, query, "add", answer.data(), &size);
    printf("query %u: %u", query, error);
    if (!error && query == VTC_QUERY_ARGUMENTS) {
      // The array has no count: a record whose recordSize is 0 ends it.
      for (auto* arg = reinterpret_cast<const KernelArgRecord*>(answer.data()); arg->recordSize; ++arg) {
        printf("\n  %s %s kind %u const %u:", arg->typeName, arg->name, arg->argKind, arg->isConst);
        for (uint32_t word : arg->as.words) printf(" %x", word);
      }
    } else if (!error && query == VTC_QUERY_PRINTF_INFO) {
      for (auto* p = reinterpret_cast<const PrintfRecord*>(answer.data()); p->recordSize; ++p)
        printf("\n  %u %u '%s'", p->printfId, p->argSizeCount, p->format);
    } else if (!error) {
      for (unsigned char byte : answer) printf(" %02x", byte);
    }
    putchar('\n');
  }
  vtcBinaryFini(binary);
}

void compile(const char* arch, const char* chip, const char* options, const std::string& file) {
  const TargetInfo target = vtcGetTargetInfo(arch, chip, nullptr);
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
  const std::string text = readFile(file);
  // The ending of the file decides: ".cl" is OpenCL source, anything else is taken as LLVM IR in
  // text form.
  const bool isOpencl = std::filesystem::path(file).extension() == ".cl";
  vtcInsertSection(compiler, binary, text.data(), text.size(), isOpencl ? VTC_SEC_SOURCE : VTC_SEC_LLVMIR);
  const VtcBinaryType from = isOpencl ? VTC_TYPE_OPENCL : VTC_TYPE_LLVMIR_TEXT;
  const VtcBinaryType to = strstr(options, "-fno-use-jit") ? VTC_TYPE_CG : VTC_TYPE_ISA;  // x86 assembly is text
  // An error of 0 is success. Then "a.cl" gives "a.cl.elf"; after a failure that isn't written,
  // but "a.cl.log" is in both cases.
  if (!vtcCompile(compiler, binary, options, from, to, nullptr)) vtcWriteToFile(binary, (file + ".elf").c_str());
  std::ofstream(file + ".log") << vtcGetCompilerLog(compiler);
  vtcBinaryFini(binary);
}

bool makeObject(const char* options, const char* file, const char* object) {
  // The word size of this program picks the target, so that the object suits a linker of the same
  // host.
  const TargetInfo target = vtcGetTargetInfo(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic", nullptr);
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
  const std::string text = readFile(file);
  vtcInsertSection(compiler, binary, text.data(), text.size(), VTC_SEC_SOURCE);
  const VtcError error = vtcCompile(compiler, binary, options, VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr);
  fputs(vtcGetCompilerLog(compiler), stderr);
  size_t size = 0;
  const void* data = vtcExtractSection(compiler, binary, &size, VTC_SEC_ISA, nullptr);
  if (data) std::ofstream(object, std::ios::binary).write(static_cast<const char*>(data), size);
  vtcBinaryFini(binary);
  // True needs both, a compile without error and a section of machine code; main stops at the
  // first file that fails.
  return !error && data;
}

}  // namespace

int main(int argc, char** argv) {
  const std::string mode = argc > 2 ? argv[1] : "";
  // The structure begins with its own size; the members that aren't named here are zero.
  CompilerOptions options = {sizeof options};
  if (mode == "write" || mode == "read") options.scLibrary = "test_recorder";  // makes GPU code without a back end
  compiler = vtcCompilerInit(&options, nullptr);
  if (mode == "write" && argc > 3) {
    write(argv[2], argv[3]);
  } else if (mode == "read") {
    // A directory is listed in no fixed order. The map sorts by name, so two runs over files of
    // the same names print them in the same order.
    std::map<std::string, std::filesystem::path> files;
    for (const auto& file : std::filesystem::directory_iterator(argv[2])) files[file.path().filename()] = file.path();
    for (const auto& [name, path] : files) read(path);
  } else if (mode == "compile" && argc > 5) {
    // Pairs begin at argv[4]. The test on i + 1 drops a last OPTIONS without its FILE.
    for (int i = 4; i + 1 < argc; i += 2) compile(argv[2], argv[3], argv[i], argv[i + 1]);
  } else if (mode == "objects" && argc > 4) {
    for (int i = 2; i + 2 < argc; i += 3)
      if (!makeObject(argv[i], argv[i + 1], argv[i + 2])) return 1;
  } else {
    fprintf(stderr, "usage: binaries write DIRECTORY KERNELS.ll | read DIRECTORY | "
                    "compile ARCHITECTURE CHIP [OPTIONS FILE]... | objects [OPTIONS FILE OBJECT]...\n");
    return 1;
  }
  vtcCompilerFini(compiler);
}
