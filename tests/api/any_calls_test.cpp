// Hosts that call the functions in any order: with null where it may be, with content that is damaged or lies in the
// very binary that is to change, on handles that have seen errors, and with memory that gives nothing now and then. Each
// call comes back, nothing leaks, and the next ordinary compile is as always.
#include <cstring>
#include <filesystem>
#include <map>
#include <random>
#include <set>
#include <vector>

#include <unistd.h>

#include "api/fixture.h"
#include "random_cases.h"

namespace {

constexpr bool k64Bit = sizeof(void*) == 8;

// The callbacks have no pointer of the host, so what they need lies here.
std::set<void*> blocks;
std::mt19937 luck;
bool isShort = false;  // of memory

// Notes each block in `blocks`, where release() takes it out again; what remains after a round is
// a leak. While memory is short, about one request in forty gets null.
void* alloc(size_t size) {
  if (isShort && luck() % 40 == 0) return nullptr;
  void* const block = malloc(size);
  blocks.insert(block);
  return block;
}
void release(void* block) {
  EXPECT_TRUE(!block || blocks.erase(block)) << "never allocated, or freed before";
  free(block);
}

// Gives the machine code of a fixed kernel, or the log if the compile fails, so that
// callInAnyOrder() can compare the same compile before the first round and after each one.
std::string usualCode() {
  constexpr char source[] = "kernel void k(global float4* x, int n) { x[n] = normalize(x[get_global_id(0)]); }";
  Compiler compiler;
  Binary binary("zoril", "Deverel");
  vtcInsertSection(compiler, binary, source, strlen(source), VTC_SEC_SOURCE);
  const VtcError error = vtcCompile(compiler, binary, "", VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr);
  return error ? compiler.log() : binary.section(compiler, VTC_SEC_ISA);
}

// One round of calls, drawn from a seed, over handles that it owns. makeCompiler() and keep() add
// to the lists, oneOf() draws from them, callOne() makes a single step and the destructor gives
// everything back.
class AnyCalls {
 public:
  // The state of the allocator is set before the first handles are made, as their callbacks use
  // it. Seeds that leave 3 when divided by 4 run short of memory, and then the lists may start
  // with fewer than two handles.
  explicit AnyCalls(uint32_t seed) : random(seed) {
    luck.seed(seed);
    isShort = seed % 4 == 3;
    // Despite its name this is the path of one file, which case 28 writes and reads; the process
    // id keeps two processes from sharing it.
    folder = std::filesystem::temp_directory_path() / ("vtc-any-calls-" + std::to_string(getpid()));
    for (int i = 0; i < 2; ++i) makeCompiler(), makeBinary();
  }
  // Memory is plentiful again first, so that a failing Fini cannot be put down to a refused
  // allocation. Images go before the compilers because each is destroyed through its owner.
  ~AnyCalls() {
    isShort = false;
    for (const auto& [image, owner] : images) vtcJITObjectImageDestroy(owner, image);
    for (BinaryHandle* binary : binaries) EXPECT_EQ(vtcBinaryFini(binary), 0);
    for (CompilerHandle* compiler : compilers) EXPECT_EQ(vtcCompilerFini(compiler), 0);
    std::filesystem::remove(folder);
  }
  void callOne();

 private:
  size_t any(size_t count) { return random() % count; }
  bool rarely() { return any(25) == 0; }
  // Null about once in 25 draws, and whenever the list is empty.
  template <class T>
  T* oneOf(const std::vector<T*>& handles) { return handles.empty() || rarely() ? nullptr : handles[any(handles.size())]; }
  const char* name() {
    constexpr const char* kNames[] = {"k", "k", "k", "main", "", "__OpenCL_k_kernel", "__ISA_k_binary", "__debugil_text",
                                      "__OpenCL_k_metadata"};
    return rarely() ? nullptr : kNames[any(std::size(kNames))];
  }
  VtcSectionKind section() {
    constexpr VtcSectionKind kUsual[] = {VTC_SEC_SOURCE, VTC_SEC_LLVMIR, VTC_SEC_SPIR, VTC_SEC_CG, VTC_SEC_ISA,
                                         VTC_SEC_RODATA, VTC_SEC_COMMENT, VTC_SEC_INTERNAL};
    // One time in four the kind is any number up to VTC_SEC_COUNT + 1, which goes past the count.
    return any(4) ? kUsual[any(std::size(kUsual))] : VtcSectionKind(any(VTC_SEC_COUNT + 2));
  }
  VtcBinaryType type() { return VtcBinaryType(any(any(3) ? 8 : VTC_TYPE_COUNT + 2)); }
  VtcBinaryType typeOr(VtcBinaryType usual) { return any(2) ? type() : usual; }
  const char* options() {
    constexpr const char* kOptions[] = {"", "-O0", "-O3 -g", "-fbin-source", "-cl-std=CL2.0", "-nonsense", "-h",
                                        "-Wb,-vectorize-loads=0", "-Wb,-nonsense", "-Wf,--nonsense", "-save-temps=",
                                        "-fno-bin-exe", "-fno-bin-llvmir -fno-bin-cg", "-x vuz++", "-fbin-zoril",
                                        "-create-library", "-time", "-fbin-as -fbin-disasm", "-fforce-jit -g"};
    return rarely() ? nullptr : any(2) ? "" : kOptions[any(std::size(kOptions))];
  }
  TargetInfo target() {
    constexpr const char* kTargets[][2] = {{"zoril", "Deverel"}, {"zoril64", "Pellow"}, {"hsail", "Orbeck"},
                                           {k64Bit ? "x86-64" : "x86", "Generic"}};
    const auto& [arch, chip] = kTargets[any(std::size(kTargets))];
    return rarely() ? TargetInfo{uint32_t(any(20)), uint32_t(any(8)), uint32_t(any(90))} : vtcGetTargetInfo(arch, chip, nullptr);
  }
  std::string_view content();
  // Two times in three no byte is overwritten, otherwise one to four are; now and then the end is
  // cut off as well, perhaps down to nothing.
  void damage(std::string& bytes) {
    for (size_t count = any(3) ? 0 : 1 + any(4); count-- && !bytes.empty();) bytes[any(bytes.size())] = char(random());
    if (rarely()) bytes.resize(any(bytes.size() + 1));
  }

  void makeCompiler() {
    const CompilerOptions all = {sizeof all, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, alloc, release};
    // ~0u marks an error that was not written, which expectError() accepts: the call may have got
    // no place for it.
    VtcError error = ~0u;
    CompilerHandle* const compiler = vtcCompilerInit(rarely() ? nullptr : &all, rarely() ? nullptr : &error);
    if (compiler) compilers.push_back(compiler);
    else expectError(error);
  }
  void makeBinary() {
    const TargetInfo info = target();
    const bool isWide = info.arch >= VTC_ARCH_X86_64;
    // `isWide != rarely()` flips the width about once in 25 times, so that the options contradict
    // the target.
    const BinaryOptions all = {sizeof all, 1 + uint32_t(isWide != rarely()), 1 + uint32_t(rarely()), "label", 4, alloc, release};
    // Rarely the size is two pointers short of the full handle; callOne() therefore compares
    // structSize before it reads freeFunc.
    const uint32_t size = rarely() ? sizeof(BinaryHandle) - 2 * sizeof(void*) : sizeof(BinaryHandle);
    keep(vtcBinaryInit(size, rarely() ? nullptr : &info, any(3) ? &all : nullptr, nullptr));
  }
  // Takes over the handle for the destructor to finish; null, as from a failed call, is dropped.
  void keep(BinaryHandle* binary) {
    if (binary) binaries.push_back(binary);
  }
  void expectError(VtcError error) { EXPECT_TRUE(error < VTC_ERROR_LAST || error == ~0u) << error; }

  std::mt19937 random;
  std::vector<CompilerHandle*> compilers;
  std::vector<BinaryHandle*> binaries;
  // Each image with the compiler that was passed when it was made, through which it is destroyed.
  std::map<void*, CompilerHandle*> images;
  // `text` backs the view from content() unless that points into a binary, so it must not change
  // while the view is in use.
  std::string text, folder;
};

// Some of these can compile and some cannot, such as the one with the undeclared y. callOne()
// pairs a program with its section and type, while content() uses the text alone.
const struct {
  VtcSectionKind section;  // where a compile looks for it
  VtcBinaryType type;
  const char* text;
} kPrograms[] = {
    {VTC_SEC_SOURCE, VTC_TYPE_OPENCL, "kernel void k(global int* x) { x[get_global_id(0)] = x[1] / x[2]; }"},
    {VTC_SEC_SOURCE, VTC_TYPE_OPENCL,
     "kernel void k(read_only image2d_t i, global float4* x, sampler_t s) { *x = read_imagef(i, s, (int2)(0)); }"},
    {VTC_SEC_SOURCE, VTC_TYPE_OPENCL, "kernel void k(global int* x) { printf(\"%d\\n\", *x); }"},
    {VTC_SEC_SOURCE, VTC_TYPE_OPENCL, "int f(int); kernel void k(global int* x) { *x = f(*x) + y; }"},
    {VTC_SEC_SOURCE, VTC_TYPE_ZORIL_TEXT,
     "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 4, 1, 0, 7\n"
     "uav_raw_store_id(0) mem0.x___, l0.x, l0.w\nendmain\nend"},
    {VTC_SEC_SOURCE, VTC_TYPE_ZORIL_TEXT, "il_vs_2_0\ndcl_output_position o0\nmov o0, r0\nendmain\nend"},
    {VTC_SEC_LLVMIR, VTC_TYPE_LLVMIR_TEXT, "define void @k(i32* %x) {\n  store i32 7, i32* %x\n  ret void\n}\n"},
    {VTC_SEC_SPIR, VTC_TYPE_SPIR_TEXT, "define spir_func i32 @f(i32 %x) {\n  ret i32 %x\n}\n"},
    {VTC_SEC_ISA, VTC_TYPE_ISA, "?"},
};

// A program, the content of some binary, or a damaged copy of either.
std::string_view AnyCalls::content() {
  text = kPrograms[any(std::size(kPrograms))].text;
  if (!any(3)) {
    size_t size = 0;
    const void* const data = vtcExtractSection(oneOf(compilers), oneOf(binaries), &size, section(), nullptr);
    // The view points straight at the library's data, perhaps in the binary that the next call
    // changes. It is not damaged, as the memory is not ours to write; the copy below may be.
    if (data && any(2)) return {static_cast<const char*>(data), size};  // stays where it is
    if (data) text.assign(static_cast<const char*>(data), size);
  }
  damage(text);
  return text;
}

// Makes one random call, then checks that its error is a known one and that the log is consistent;
// cases that return early skip these checks. Some calls have several numbers and so come more
// often, such as the compile of whatever the binary holds, with three of 32.
void AnyCalls::callOne() {
  CompilerHandle* const compiler = oneOf(compilers);
  BinaryHandle* const binary = oneOf(binaries);
  VtcError error = ~0u, *const err = rarely() ? nullptr : &error;
  const VtcLogFunc log = any(2) ? nullptr : LogCapture::callback;
  size_t size = 0, *const sizePlace = rarely() ? nullptr : &size;
  const auto read = [&](const void* data) {  // the sanitizer sees whether all of it is there
    if (data && sizePlace) text.assign(static_cast<const char*>(data), size);
  };
  switch (any(32)) {
    case 0: return makeCompiler();
    case 1: return makeBinary();
    case 2: {
      // At least two compilers stay, and none is finished while an image exists, since it may be
      // the owner.
      if (compilers.size() < 3 || !images.empty()) return;
      EXPECT_EQ(vtcCompilerFini(compilers.back()), 0);
      compilers.pop_back();
      return;
    }
    case 3:
      if (binaries.size() < 4) return;
      EXPECT_EQ(vtcBinaryFini(binaries.back()), 0);
      binaries.pop_back();
      return;
    case 4:
    case 5:
    case 6:
    case 7: {
      const std::string_view data = content();
      error = vtcInsertSection(compiler, binary, rarely() ? nullptr : data.data(), data.size(), section());
      break;
    }
    case 8:
    case 9: {
      const auto& program = kPrograms[any(std::size(kPrograms))];
      text = program.text;
      damage(text);
      // The result is ignored: if the insertion fails, the compile has to cope with what the
      // binary already held.
      vtcInsertSection(compiler, binary, text.data(), text.size(), program.section);
      error = vtcCompile(compiler, binary, options(), program.type, typeOr(VTC_TYPE_ISA), log);
      break;
    }
    case 10:
    case 11:
    case 12: error = vtcCompile(compiler, binary, options(), type(), typeOr(VTC_TYPE_ISA), log); break;
    case 13: {
      std::vector<BinaryHandle*> others(any(4));
      for (BinaryHandle*& other : others) other = oneOf(binaries);  // one of them twice, or the first one itself
      error = vtcLink(compiler, binary, uint32_t(others.size()), rarely() ? nullptr : others.data(),
                      typeOr(VTC_TYPE_LLVMIR_BINARY), options(), log);
      break;
    }
    case 14: error = vtcConvertType(compiler, binary, name(), type()); break;
    case 15: error = vtcDisassemble(compiler, binary, name(), log); break;
    case 16: read(vtcExtractSection(compiler, binary, sizePlace, section(), err)); break;
    case 17: error = vtcRemoveSection(compiler, binary, section()); break;
    case 18: {
      const std::string_view data = content();
      error = vtcInsertSymbol(compiler, binary, data.data(), data.size(), section(), name());
      break;
    }
    case 19: read(vtcExtractSymbol(compiler, binary, sizePlace, section(), name(), err)); break;
    case 20: error = vtcRemoveSymbol(compiler, binary, section(), name()); break;
    case 21: read(vtcGetDeviceBinary(compiler, binary, name(), sizePlace, err)); break;
    case 22: {
      if (any(2)) return read(vtcRetrieveType(compiler, binary, name(), sizePlace, type(), err));
      const std::string_view data = content();
      error = vtcSetType(compiler, binary, name(), type(), data.data(), data.size());
      break;
    }
    case 23: error = vtcInsertKernelStatistics(compiler, binary); break;
    case 24:
      error = any(2) ? vtcDbgAddArgument(compiler, binary, name(), name(), uint8_t(any(2)))
                     : vtcDbgRemoveArgument(compiler, binary, name(), name());
      break;
    case 25:
    case 26: {
      const auto query = VtcQueryType(any(VTC_QUERY_COUNT + 1));
      const char* const kernel = name();
      // The first call, without a buffer, asks for the size; the second one fills the buffer.
      error = vtcQueryInfo(compiler, binary, query, kernel, nullptr, sizePlace);
      if (error || !sizePlace) break;
      std::vector<char> answer(size);
      if (vtcQueryInfo(compiler, binary, query, kernel, answer.data(), sizePlace)) break;
      const auto* argument = reinterpret_cast<const KernelArgRecord*>(answer.data());
      // The records end with one whose recordSize is zero. Building the string reads each name
      // over its full length, so a length beyond the memory shows under the sanitizer.
      for (; query == VTC_QUERY_ARGUMENTS && argument->recordSize; ++argument)
        EXPECT_EQ(std::string(argument->name, argument->nameLength).size(), argument->nameLength);
      break;
    }
    case 27: {
      void* image = nullptr;
      error = vtcWriteToMem(binary, rarely() ? nullptr : &image, sizePlace);
      if (error) break;
      // Copied first, because the image goes back at once to the function that matches its
      // allocation: the handle's freeFunc if the handle has its full size and one is set,
      // otherwise free. The copy, perhaps damaged, is then read as a new binary.
      std::string bytes(static_cast<const char*>(image), size);
      (binary->structSize == sizeof(BinaryHandle) && binary->options.freeFunc ? binary->options.freeFunc : free)(image);
      damage(bytes);
      keep(vtcReadFromMem(bytes.data(), bytes.size(), err));
      break;
    }
    case 28:
      error = vtcWriteToFile(binary, rarely() ? nullptr : folder.c_str());
      if (!error) keep(vtcReadFromFile(folder.c_str(), err));
      break;
    case 29: keep(vtcCreateFromBinary(binary, uint32_t(any(6)))); return;
    case 30: {
      const std::string_view data = content();
      void* const image = any(2) ? vtcJITObjectImageCreate(compiler, data.data(), data.size(), binary, err)
                                 : vtcJITObjectImageCopy(compiler, data.data(), data.size(), err);
      if (image) images[image] = compiler;
      break;
    }
    case 31: {
      const auto found = images.begin();
      // The first image in the order of the map, or null if there is none. The queries get a
      // compiler drawn at random, which need not be the owner.
      void* const image = found == images.end() ? nullptr : found->first;
      vtcJITObjectImageSize(compiler, image, err);
      vtcJITObjectImageData(compiler, image, err);
      vtcJITObjectImageGetGlobalsSize(compiler, image, err);
      vtcJITObjectImageFinalize(compiler, image);
      vtcJITObjectImageIterateSymbols(compiler, image, [](const char*, uintptr_t, void*) {}, nullptr);
      free(vtcJITObjectImageDisassembleKernel(compiler, image, name(), err));
      if (!any(2) || !image) break;
      // Destroyed through its owner, unlike the calls above, and then taken off the map so that
      // the destructor does not destroy it a second time.
      error = vtcJITObjectImageDestroy(found->second, image);
      images.erase(found);
      break;
    }
  }
  expectError(error);
  const char* const messages = vtcGetCompilerLog(compiler);
  ASSERT_TRUE(messages);
  // The stored length has to agree with the terminating zero, so a log cut or extended without
  // updating it is noticed.
  if (compiler && compiler->buildLog) {
    EXPECT_EQ(strlen(messages), compiler->buildLogLength) << messages;
  }
}

void callInAnyOrder() {
  const std::string usual = usualCode();
  testing::internal::CaptureStderr();  // LLVM says there what it thinks of options
  for (const uint32_t seed : RandomCases(60)) {
    SCOPED_TRACE(seed);
    {
      // The inner scope ends the round: the destructor has to run before the blocks are counted.
      AnyCalls calls(seed);
      for (int i = 0; i < 60; ++i) calls.callOne();
    }
    EXPECT_EQ(blocks.size(), 0u);
    // Emptied so that a leak in one round is not counted again in the next.
    blocks.clear();
    // The same compile as before the first round shows whether a round has left something changed
    // that outlives its handles.
    EXPECT_TRUE(usualCode() == usual);
  }
  testing::internal::GetCapturedStderr();
}

TEST(AnyCalls, InAnyOrder) { inChild(callInAnyOrder); }

}  // namespace
