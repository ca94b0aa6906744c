// x86 kernels: LLVM IR in, functions that this process calls out.
#include <sys/mman.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "api/fixture.h"

using namespace std::string_literals;

namespace {

// Maps a DLL as Windows would: sections to their places, then the addresses in them moved by the distance
// to where the DLL wanted to be. Ours import nothing.
class Dll {
 public:
  explicit Dll(const std::string& file) {
    const auto at = [&](size_t offset) { return *reinterpret_cast<const Word*>(&file.at(offset)); };
    const uint32_t headers = at(0x3C), sections = headers + 24 + (at(headers + 20) & 0xFFFF);
    const bool is64Bit = (at(headers + 24) & 0xFFFF) == 0x20B;
    const uint32_t directories = headers + 24 + (is64Bit ? 112 : 96);
    size = at(headers + 24 + 56);
    base = static_cast<char*>(
        mmap(nullptr, size, PROT_READ | PROT_WRITE | PROT_EXEC, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    for (uint32_t i = 0; i < at(headers + 4) >> 16; ++i) {
      const uint32_t s = sections + 40 * i, bytes = std::min(at(s + 8), at(s + 16));
      if (at(s + 20)) memcpy(base + at(s + 12), &file.at(at(s + 20)), bytes);
    }
    const uint64_t wanted = is64Bit ? at(headers + 24 + 24) | uint64_t(at(headers + 24 + 28)) << 32
                                    : at(headers + 24 + 28);
    const uintptr_t moved = uintptr_t(base) - wanted;
    const uint32_t relocations = at(directories + 5 * 8), end = relocations + at(directories + 5 * 8 + 4);
    for (uint32_t block = relocations; block < end; block += word(block + 4))
      for (uint32_t entry = block + 8; entry < block + word(block + 4); entry += 2) {
        const uint32_t kindAndOffset = word(entry) & 0xFFFF;
        if (kindAndOffset >> 12 == (is64Bit ? 10 : 3))
          *reinterpret_cast<Place*>(&word(word(block) + (kindAndOffset & 0xFFF))) += moved;
      }
    exports = at(directories);
    entry = at(headers + 24 + 16);
  }
  ~Dll() { munmap(base, size); }

  uintptr_t addressOf(std::string_view name) {
    for (uint32_t i = 0; i < word(exports + 24); ++i)
      if (name == base + word(word(exports + 32) + 4 * i)) {
        const uint32_t ordinal = word(word(exports + 36) + 2 * i) & 0xFFFF;
        return uintptr_t(base) + word(word(exports + 28) + 4 * ordinal);
      }
    return 0;
  }
  int start();  // as Windows starts it

 private:
  typedef uint32_t __attribute__((aligned(1))) Word;
  typedef uintptr_t __attribute__((aligned(1))) Place;
  Word& word(uint32_t offset) { return *reinterpret_cast<Word*>(base + offset); }
  char* base;
  uint32_t size, exports, entry;
};

// A function of a DLL, which follows the calling convention of Windows.
#ifdef __x86_64__
template <class Function>
struct OfWindows;
template <class Result, class... Arguments>
struct OfWindows<Result(Arguments...)> {
  static Result call(uintptr_t address, Arguments... arguments) {
    typedef Result __attribute__((ms_abi)) Function(Arguments...);
    return reinterpret_cast<Function*>(address)(arguments...);
  }
};
#else
template <class Function>
struct OfWindows {
  template <class... Arguments>
  static auto call(uintptr_t address, Arguments... arguments) {
    return reinterpret_cast<Function*>(address)(arguments...);
  }
};
#endif

int Dll::start() {
#ifdef __x86_64__
  return OfWindows<int(void*, int, void*)>::call(uintptr_t(base) + entry, base, 1, nullptr);
#else
  typedef int __attribute__((stdcall)) Entry(void*, int, void*);
  return reinterpret_cast<Entry*>(uintptr_t(base) + entry)(base, 1, nullptr);
#endif
}

constexpr const char* kHere = sizeof(void*) == 8 ? "x86-64" : "x86";  // what runs in this process

class Kernels {
 public:
  explicit Kernels(const std::string& ir, const std::string& options = "", const char* chip = "Generic")
      : binary(kHere, chip) {
    vtcInsertSection(compiler, binary, ir.data(), ir.size(), VTC_SEC_LLVMIR);
    EXPECT_EQ(vtcCompile(compiler, binary, options.c_str(), VTC_TYPE_LLVMIR_BINARY, VTC_TYPE_ISA, nullptr),
              VTC_SUCCESS)
        << compiler.log();
    compileLog = compiler.log();
    const std::string product = binary.section(compiler, VTC_SEC_ISA);
    if (product.substr(0, 2) == "MZ")
      dll = std::make_unique<Dll>(product);
    else
      image = vtcJITObjectImageCreate(compiler, product.data(), product.size(), binary, nullptr);
  }
  ~Kernels() { vtcJITObjectImageDestroy(compiler, image); }

  uintptr_t addressOf(const char* name) {
    symbols.clear();
    vtcJITObjectImageIterateSymbols(
        compiler, image,
        [](const char* name, uintptr_t address, void* self) {
          static_cast<Kernels*>(self)->symbols[name] = address;
        },
        this);
    const uintptr_t address = dll ? dll->addressOf(name) : symbols[name];
    if (!address) throw std::runtime_error(std::string(name) + " is missing\n" + compiler.log());
    return address;
  }
  template <class Function>
  Function* get(const char* name) {  // of an image
    return reinterpret_cast<Function*>(addressOf(name));
  }
  template <class Function, class... Arguments>
  auto call(const char* name, Arguments... arguments) {
    const uintptr_t address = addressOf(name);
    return dll ? OfWindows<Function>::call(address, arguments...)
               : reinterpret_cast<Function*>(address)(arguments...);
  }

  std::string listing(const char* name) {
    char* text = vtcJITObjectImageDisassembleKernel(compiler, image, name, nullptr);
    const std::string copy = text ? text : "none";
    free(text);
    return copy;
  }

  Compiler compiler;
  Binary binary;
  std::string compileLog;
  void* image = nullptr;
  std::unique_ptr<Dll> dll;
  std::map<std::string, uintptr_t> symbols;
};

// A directory of its own with the assembler and the linker under the names that the library looks for,
// alone on the search path.
class ToolsOnPath {
 public:
  explicit ToolsOnPath(bool withLinker = true) : oldPath(getenv("PATH")) {
    char name[] = "/tmp/vtc-tools-XXXXXX";
    directory = mkdtemp(name);
    std::filesystem::create_symlink("/usr/bin/x86_64-w64-mingw32-as", directory / "zorocl_as32");
    if (withLinker)
      std::filesystem::create_symlink("/usr/bin/ld", directory / "zorocl_ld32");
    setenv("PATH", directory.c_str(), 1);
  }
  ~ToolsOnPath() {
    setenv("PATH", oldPath.c_str(), 1);
    std::filesystem::remove_all(directory);
  }

 private:
  std::string oldPath;
  std::filesystem::path directory;
};

// The same kernels in this program, and the IR that clang made of them.
namespace here {
#define KERNEL inline
#include "api/kernels/kernels.inc"
}  // namespace here

std::string kernelsIR() {
  std::ifstream file(KERNELS_IR);
  return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST(X86Kernels, LongDivision) {
  Kernels kernels(R"(
define void @divide(i64 %a, i64 %b, i64* %out) {
  %udiv = udiv i64 %a, %b
  %urem = urem i64 %a, %b
  %sdiv = sdiv i64 %a, %b
  %srem = srem i64 %a, %b
  %p1 = getelementptr i64, i64* %out, i32 1
  %p2 = getelementptr i64, i64* %out, i32 2
  %p3 = getelementptr i64, i64* %out, i32 3
  store i64 %udiv, i64* %out
  store i64 %urem, i64* %p1
  store i64 %sdiv, i64* %p2
  store i64 %srem, i64* %p3
  ret void
})");
  auto* divide = kernels.get<void(uint64_t, uint64_t, uint64_t*)>("divide");
  std::vector<uint64_t> values;
  for (uint64_t v :
       {1ull, 3ull, 10ull, 0xFFFFFFFFull, 0x100000000ull, 0x123456789ABCDEFull, 0x7FFFFFFFFFFFFFFFull})
    for (uint64_t w : {v, v + 1, -v}) values.push_back(w);
  for (uint64_t state = 1, i = 0; i < 40; ++i) {
    state = state * 6364136223846793005ull + 1442695040888963407ull;
    values.push_back(state >> (i % 60) | 1);
  }
  for (uint64_t a : values)
    for (uint64_t b : values) {
      uint64_t out[4];
      divide(a, b, out);
      ASSERT_EQ(out[0], a / b) << a << " / " << b;
      ASSERT_EQ(out[1], a % b) << a << " % " << b;
      if (a == 1ull << 63 && b == ~0ull) continue;
      ASSERT_EQ(int64_t(out[2]), int64_t(a) / int64_t(b)) << a << " / " << b;
      ASSERT_EQ(int64_t(out[3]), int64_t(a) % int64_t(b)) << a << " % " << b;
    }
  uint64_t out[4];
  divide(7, 0, out);  // any result will do, but no trap
}

// Each chip has other instructions, and so other calls of run-time functions.
TEST(X86Kernels, SameNumbersAsTheHost) {
  const double doubles[] = {0,
                            -0.0,
                            0.25,
                            0.5,
                            0.75,
                            1,
                            1.5,
                            2.5,
                            3.49999,
                            1e10,
                            1e15,
                            0x1p52,
                            0x1p52 + 1,
                            0x1p63,
                            0x1.8p63,
                            0x1p64 - 2048,
                            12345.678,
                            0.49999999999999994,
                            4503599627370495.5};
  constexpr int count = std::size(doubles);
  int ints[64 * 5];
  for (int i = 0; i < 64 * 5; ++i) ints[i] = i * i * 77 - 4000 * i;
  double wide[96];
  for (int i = 0; i < 96; ++i) wide[i] = i % 7 - 3;
  alignas(16) float floats[64];
  for (int i = 0; i < 64; ++i) floats[i] = i * 0.5f - 9;
  alignas(16) int64_t longs[16];
  for (int i = 0; i < 16; ++i) longs[i] = (i % 2 ? -1 : 1) * (1ll << 4 * i) - 77;

  const std::string ir = kernelsIR();
  ToolsOnPath tools;
  const std::vector<const char*> chips =
      sizeof(void*) == 8 ? std::vector{"Generic", "Nocona", "Nehalem", "Haswell"}
                         : std::vector{"Generic", "i686", "Pentium4", "Nehalem", "Haswell"};
  for (const char* chip : chips)
    for (const char* options : {"-O0", "-O1", "-O3", "-O3 -fno-use-jit"}) {
      SCOPED_TRACE(std::string(chip) + " " + options);
      Kernels there(ir, options, chip);

#define SAME(T, size, name, ...)                           \
  do {                                                     \
    std::vector<T> expected(size), got(size);              \
    {                                                      \
      auto* out = expected.data();                         \
      here::name(__VA_ARGS__);                             \
    }                                                      \
    {                                                      \
      auto* out = got.data();                              \
      there.call<decltype(here::name)>(#name, __VA_ARGS__); \
    }                                                      \
    EXPECT_EQ(got, expected) << #name;                     \
  } while (0)
      SAME(here::u64, 2 * count, toUnsigned, doubles, out, count);
      SAME(double, 16 * count, roundings, doubles, out, count);
      SAME(int, 10, reduce, ints, out, 5);
      SAME(float, 48, transform, (here::float4*)floats, (here::float4*)floats + 4, (here::float4*)out, 12);
      SAME(int64_t, 16, divideVectors, (here::long2*)longs, (here::long2*)out, 8);
      SAME(double, 96, spill, wide, out);
      EXPECT_EQ(there.call<int(int)>("largeFrame", 5), here::largeFrame(5));
      if (there.dll) {
        EXPECT_EQ(there.dll->start(), 1);
      }
    }
}

// The processor's division traps for a divisor of 0, and for the smallest number by -1.
TEST(X86Kernels, NoDivisionEndsTheProcess) {
  std::string ir;
  for (const char* op : {"udiv", "urem", "sdiv", "srem"})
    for (std::string type : {"i8", "i16", "i24", "i32", "i64", "<4 x i32>", "<2 x i64>"})
      ir += "define void @" + std::string(op) + std::to_string(ir.size()) + "(" + type + "* %p) {\n  %a = load " + type +
            ", " + type + "* %p\n  %q = getelementptr " + type + ", " + type + "* %p, i32 1\n  %b = load " + type +
            ", " + type + "* %q\n  %r = " + op + " " + type + " %a, %b\n  store " + type + " %r, " + type +
            "* %p\n  ret void\n}\n";
  for (const char* options : {"-O0", "-O3"}) {
    Kernels kernels(ir, options);
    ASSERT_TRUE(kernels.image) << kernels.compileLog;
    kernels.addressOf("udiv0");
    int called = 0;
    for (const auto& [name, address] : kernels.symbols) {
      if (name.size() < 5 || (name.compare(1, 3, "div") && name.compare(1, 3, "rem"))) continue;  // ours
      alignas(16) char operands[32] = {};  // by zero
      reinterpret_cast<void (*)(void*)>(address)(operands);
      for (int element = 1; element <= 16; element *= 2) {  // the smallest number of each width by -1
        memset(operands, 0, 16);
        memset(operands + element, -1, sizeof operands - element);
        for (int i = element - 1; i < 16; i += element) operands[i] = char(0x80);
        reinterpret_cast<void (*)(void*)>(address)(operands);
      }
      ++called;
    }
    EXPECT_EQ(called, 28);
  }
}

TEST(X86Kernels, Halves) {
  Kernels kernels(R"(
define void @widen(i16* %in, float* %out) {
  %p = bitcast i16* %in to half*
  %h = load half, half* %p
  %f = fpext half %h to float
  store float %f, float* %out
  ret void
}
define i16 @narrow(double %x) {
  %h = fptrunc double %x to half
  %i = bitcast half %h to i16
  ret i16 %i
})");
  auto* widen = kernels.get<void(uint16_t*, float*)>("widen");
  auto* narrow = kernels.get<uint16_t(double)>("narrow");
  for (uint32_t bits = 0; bits < 0x10000; ++bits) {
    uint16_t half = bits;
    float value;
    widen(&half, &value);
    if (value == value)
      ASSERT_EQ(narrow(value), bits);
    else
      ASSERT_GT(bits & 0x7FFF, 0x7C00u);
  }
  const struct {
    double value;
    uint16_t half;
  } cases[] = {{1, 0x3C00},
               {-2, 0xC000},
               {0x1p-24, 1},
               {0x1p-14, 0x400},
               {65519.99, 0x7BFF},
               {65520, 0x7C00},
               {0x1p-25, 0},
               {0x1.0001p-25, 1},
               {1 + 0x1p-11, 0x3C00},
               {1 + 0x3p-11, 0x3C02},
               {1 + 0x1.00001p-11, 0x3C01},
               {-1e300, 0xFC00}};
  for (const auto& c : cases) EXPECT_EQ(narrow(c.value), c.half) << c.value;
}

// They are machine code before the program is compiled, whatever that becomes. Two sources that have them share it.
TEST(X86Kernels, ImageAccesses) {
  const auto source = [](const std::string& name) {
    return R"(
declare <4 x float> @__read_imagef_image2d_2f32(i8*, i32, <2 x float>)
declare void @__write_imagef_image2d(i8*, <2 x i32>, <4 x float>)
define void @)" + name + R"((i8* %image, <4 x float>* %color) {
  %x = call <4 x float> @__read_imagef_image2d_2f32(i8* %image, i32 36, <2 x float> <float 1.0, float 0.5>)
  call void @__write_imagef_image2d(i8* %image, <2 x i32> zeroinitializer, <4 x float> %x)
  store <4 x float> %x, <4 x float>* %color
  ret void
})";
  };
  Compiler compiler;
  Binary program(kHere, "Generic"), other(kHere, "Generic");
  const std::string first = source("first"), second = source("second");
  vtcInsertSection(compiler, program, first.data(), first.size(), VTC_SEC_LLVMIR);
  vtcInsertSection(compiler, other, second.data(), second.size(), VTC_SEC_LLVMIR);
  BinaryHandle* others[] = {other};
  ASSERT_EQ(vtcLink(compiler, program, 1, others, VTC_TYPE_LLVMIR_BINARY, nullptr, nullptr), VTC_SUCCESS)
      << compiler.log();
  const std::string linked = program.section(compiler, VTC_SEC_LLVMIR);

  ToolsOnPath tools;
  for (const char* options : {"-O0", "-O3", "-O3 -fno-use-jit", "-g"}) {
    SCOPED_TRACE(options);
    Kernels kernels(linked, options);
    alignas(16) float texels[] = {0, 0, 0, 0, 2, 4, 6, 8}, color[4];
    VtcHostImage image = {texels, 2, 1, 1, 1, sizeof texels, sizeof texels, 0x10B5, 0x10DE};  // CLK_RGBA, CLK_FLOAT
    kernels.call<void(VtcHostImage*, float*)>("first", &image, color);  // halfway between the texels
    EXPECT_EQ(color[3], 4);
    kernels.call<void(VtcHostImage*, float*)>("second", &image, color);
    EXPECT_EQ(color[3], 6);
    EXPECT_EQ(texels[0], 1.5);
  }
}

TEST(X86Kernels, ToolsThatAreMissingOrFail) {
  const std::string ir = "define i32 @three() {\n  ret i32 3\n}\n";
  char name[] = "/tmp/vtc-tools-XXXXXX";
  const std::filesystem::path tools = mkdtemp(name);
  const std::string oldPath = getenv("PATH");
  setenv("PATH", tools.c_str(), 1);
  const auto compile = [&] {
    Compiler compiler;
    Binary binary("x86", "Generic");
    vtcInsertSection(compiler, binary, ir.data(), ir.size(), VTC_SEC_LLVMIR);
    EXPECT_EQ(vtcCompile(compiler, binary, "-fno-use-jit", VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA, nullptr),
              VTC_CODEGEN_FAILURE);
    return compiler.log();
  };
  const std::string failed = "Codegen phase failed compilation.\n";
  EXPECT_EQ(compile(), "Internal Error: Failed to find zorocl_as32\n" + failed);

  // An assembler that leaves an object behind and tells where.
  const auto script = tools / "zorocl_as32", where = tools / "where";
  const auto writeScript = [&](int code) {
    std::ofstream(script) << "#!/bin/sh\n: > $3\necho $3 > " << where.string() << "\nexit " << code << "\n";
    std::filesystem::permissions(script, std::filesystem::perms::owner_all);
  };
  writeScript(2);
  EXPECT_EQ(compile(), "Internal Error: as failed (2)\n" + failed);
  writeScript(0);
  EXPECT_EQ(compile(), "Internal Error: Failed to find zorocl_ld32\n" + failed);

  std::string object;
  std::ifstream(where) >> object;
  EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(object).parent_path()));
  setenv("PATH", oldPath.c_str(), 1);
  std::filesystem::remove_all(tools);
}

TEST(X86Kernels, Images) {
  Kernels kernels(R"(
@table = global [10 x i32] zeroinitializer
@pointer = global [10 x i32]* @table
@shared = common global i32 0
define i32 @three() { ret i32 3 }
define i32 @count() {
  %old = load i32, i32* @shared
  %new = add i32 %old, 1
  store i32 %new, i32* @shared
  ret i32 %new
}
define i32* @at(i32 %i) {
  %t = load [10 x i32]*, [10 x i32]** @pointer
  %p = getelementptr [10 x i32], [10 x i32]* %t, i32 0, i32 %i
  ret i32* %p
}
define i64 @half(i64 %x, i64 %y) {
  %q = udiv i64 %x, %y
  ret i64 %q
})");
  Compiler& compiler = kernels.compiler;
  const std::string object = kernels.binary.section(compiler, VTC_SEC_ISA);
  EXPECT_EQ(vtcJITObjectImageSize(compiler, kernels.image, nullptr), object.size());
  EXPECT_EQ(memcmp(vtcJITObjectImageData(compiler, kernels.image, nullptr), object.data(), 32), 0);
  EXPECT_EQ(vtcJITObjectImageGetGlobalsSize(compiler, kernels.image, nullptr), 40 + sizeof(void*));
  EXPECT_EQ(vtcJITObjectImageFinalize(compiler, kernels.image), VTC_SUCCESS);

  EXPECT_NE(kernels.listing("three").find("\tmovl\t$3, %eax\n"), std::string::npos) << kernels.listing("three");
  EXPECT_EQ(kernels.listing("thre"), "none");

  EXPECT_EQ(kernels.get<int()>("count")(), 1);
  EXPECT_EQ(kernels.get<int()>("count")(), 2);

  // A second image of the same object has memory of its own.
  void* copy = vtcJITObjectImageCopy(compiler, object.data(), object.size(), nullptr);
  void* first = std::exchange(kernels.image, copy);
  int* there = kernels.get<int*(int)>("at")(3);
  kernels.image = first;
  EXPECT_NE(kernels.get<int*(int)>("at")(3), there);
  EXPECT_EQ(vtcJITObjectImageDestroy(compiler, copy), VTC_SUCCESS);
  *kernels.get<int*(int)>("at")(9) = 1;

  // Damaged objects are refused, or load as far as they are sound.
  const auto load = [&](const std::string& bytes) {
    void* image = vtcJITObjectImageCreate(compiler, bytes.data(), bytes.size(), kernels.binary, nullptr);
    if (image) vtcJITObjectImageDestroy(compiler, image);
    return image != nullptr;
  };
  for (size_t size = 0; size < object.size(); ++size) EXPECT_FALSE(load(object.substr(0, size))) << size;
  for (size_t i = 0; i < object.size(); ++i)
    for (char byte : {'\0', '\x7f', '\xff', char(object[i] + 1)}) {
      std::string damaged = object;
      damaged[i] = byte;
      load(damaged);
    }
}

// What a process of the other word size would run is compiled, but not loaded.
TEST(X86Kernels, OtherWordSize) {
  if (sizeof(void*) == 4) return;  // there the x86-64 chips are off
  Compiler compiler;
  Binary binary("x86", "Generic");
  const std::string ir = "define i32 @three() {\n  ret i32 3\n}\n";
  vtcInsertSection(compiler, binary, ir.data(), ir.size(), VTC_SEC_LLVMIR);
  ASSERT_EQ(vtcCompile(compiler, binary, "", VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA, nullptr), VTC_SUCCESS);
  const std::string object = binary.section(compiler, VTC_SEC_ISA);
  VtcError error = VTC_SUCCESS;
  EXPECT_EQ(vtcJITObjectImageCreate(compiler, object.data(), object.size(), binary, &error), nullptr);
  EXPECT_EQ(error, VTC_INVALID_TARGET);

  ToolsOnPath tools;
  ASSERT_EQ(vtcCompile(compiler, binary, "-fno-use-jit", VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA, nullptr), VTC_SUCCESS)
      << compiler.log();
  const std::string dll = binary.section(compiler, VTC_SEC_ISA);
  EXPECT_EQ(dll.substr(0, 2), "MZ");
  EXPECT_NE(dll.find("\0three\0"s), dll.npos);
}

TEST(X86Kernels, OptionsChangeTheCode) {
  const std::string ir = R"(
define float @larger(float %a, float %b) {
  %less = fcmp ult float %a, %b
  %r = select i1 %less, float %b, float %a
  ret float %r
}
define void @multiplyAdd(<8 x float>* %p) "target-cpu"="haswell" "target-features"="+avx,+fma" {
  %x = load <8 x float>, <8 x float>* %p
  %square = fmul <8 x float> %x, %x
  %sum = fadd <8 x float> %square, %x
  store <8 x float> %sum, <8 x float>* %p
  ret void
})";
  const struct {
    const char *options, *kernel, *words;  // what the listing has, and after '!' what it doesn't
  } cases[] = {
      {"", "larger", "!max"},
      {"-cl-fast-relaxed-math", "larger", "max"},
      {"", "multiplyAdd", "ymm!fmadd"},
      {"-cl-mad-enable", "multiplyAdd", "fmadd"},
      {"-ffma-enable", "multiplyAdd", "fmadd"},
      {"-fdisable-avx", "multiplyAdd", "xmm!ymm"},
  };
  for (const auto& c : cases) {
    const std::string listing = Kernels(ir, c.options, "Haswell").listing(c.kernel), words = c.words;
    const size_t mark = words.find('!');
    EXPECT_NE(listing.find(words.substr(0, mark)), std::string::npos) << c.options << "\n" << listing;
    if (mark != std::string::npos) {
      EXPECT_EQ(listing.find(words.substr(mark + 1)), std::string::npos) << c.options << "\n" << listing;
    }
  }
}

TEST(X86Kernels, UndefinedFunctions) {
  const std::string ir =
      "declare i32 @elsewhere()\ndefine i32 @call() {\n  %r = call i32 @elsewhere()\n  ret i32 %r\n}\n";
  Kernels kernels(ir);
  EXPECT_FALSE(kernels.image);
  const std::string reason = "'elsewhere' is called but not defined.\n";
  EXPECT_EQ(kernels.compileLog, "Warning: " + reason);
  EXPECT_EQ(kernels.compiler.log(), reason);  // of the object that didn't load
}
