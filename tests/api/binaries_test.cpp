#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstring>
#include <set>

#include "api/fixture.h"

namespace {

constexpr uint32_t kCallbacks = 2 * sizeof(void*);  // what the older, shorter records lack
constexpr uint32_t kHandle = sizeof(BinaryHandle), kShortHandle = kHandle - kCallbacks;
constexpr uint32_t kOptions = sizeof(BinaryOptions);

TEST(Binaries, OptionsAndSizes) {
  TargetInfo x86 = {12, 1, 1}, zoril64 = {12, 6, 15};
  BinaryOptions elf32 = {kOptions, 1, 1}, elf64 = {kOptions, 2, 1}, badOrder = {kOptions, 1, 3}, badClass = {kOptions, 0, 1};
  const struct {
    uint32_t size;
    const TargetInfo* target;
    const BinaryOptions* options;
    VtcError error;
  } cases[] = {
      {kHandle, &x86, nullptr, 0},  {kShortHandle, &x86, nullptr, 0},   {kHandle - 6, &x86, nullptr, 3},    {kHandle, nullptr, nullptr, 0},
      {kHandle, &x86, &elf64, 2},   {kHandle, nullptr, &elf64, 2}, {kHandle, &zoril64, &elf64, 0}, {kHandle, &zoril64, &elf32, 0},
      {kHandle, &x86, &badOrder, 2}, {kShortHandle, &x86, &badClass, 2},
  };
  for (const auto& c : cases) {
    VtcError error = ~0u;
    Binary binary(vtcBinaryInit(c.size, c.target, c.options, &error));
    EXPECT_EQ(error, c.error) << c.size;
    EXPECT_EQ(binary.handle != nullptr, !c.error);
  }
  EXPECT_EQ(vtcBinaryFini(nullptr), VTC_SUCCESS);
  BinaryHandle wrong = {kHandle - 4};
  EXPECT_EQ(vtcBinaryFini(&wrong), VTC_INVALID_ARG);
}

TEST(Binaries, TargetSurvivesWriting) {
  const struct {
    TargetInfo target;
    uint8_t elfClass;
    uint16_t machine;
  } cases[] = {{{12, 1, 1}, 1, 3}, {{12, 2, 58}, 1, 0x4154}, {{12, 3, 4}, 1, 0xAF5A},
               {{12, 4, 2}, 2, 62}, {{12, 5, 4}, 2, 0xAF5B}, {{12, 6, 15}, 2, 0x4155}};
  for (const auto& c : cases) {
    std::string image = Binary(c.target).image();
    ASSERT_GT(image.size(), 64u);
    EXPECT_EQ(image[4], c.elfClass);
    EXPECT_EQ(memcmp(&image[18], &c.machine, 2), 0);
    Binary read(vtcReadFromMem(image.data(), image.size(), nullptr));
    ASSERT_TRUE(read);
    EXPECT_EQ(memcmp(&read->target, &c.target, sizeof c.target), 0) << c.target.arch;
    EXPECT_EQ(vtcBinaryVersion(read), 4u);
  }
}

// A new binary keeps source, LLVM IR, generated code and executable; the flags of the short form stand earlier.
TEST(Binaries, ShortHandle) {
  char* handle = reinterpret_cast<char*>(vtcBinaryInit(kShortHandle, nullptr, nullptr, nullptr));
  const uint32_t options[] = {kOptions - kCallbacks, 1, 1}, flags[] = {24, 0x78, 0, 0, 0, 0};
  EXPECT_EQ(memcmp(handle + offsetof(BinaryHandle, options), options, sizeof options), 0);
  EXPECT_EQ(memcmp(handle + offsetof(BinaryHandle, flags) - kCallbacks, flags, sizeof flags), 0);
  EXPECT_EQ(vtcBinaryFini(reinterpret_cast<BinaryHandle*>(handle)), VTC_SUCCESS);
}

TEST(Binaries, Files) {
  Compiler compiler;
  Binary binary("x86", "Generic");
  ASSERT_EQ(vtcInsertSection(compiler, binary, "abc", 3, VTC_SEC_SOURCE), VTC_SUCCESS);
  char path[] = "/tmp/vtc-test-XXXXXX";
  close(mkstemp(path));
  VtcError error;
  EXPECT_EQ(vtcReadFromFile(path, &error), nullptr);
  EXPECT_EQ(error, VTC_INVALID_ARG);  // an empty file
  EXPECT_EQ(vtcWriteToFile(binary, path), VTC_SUCCESS);
  EXPECT_EQ(Binary(vtcReadFromFile(path, &error)).section(compiler, VTC_SEC_SOURCE), "abc");
  unlink(path);
  EXPECT_EQ(vtcReadFromFile(path, &error), nullptr);
  EXPECT_EQ(error, VTC_SYS_ERROR);
  EXPECT_EQ(vtcReadFromFile(nullptr, &error), nullptr);
  EXPECT_EQ(error, VTC_INVALID_FILE);
  EXPECT_EQ(vtcReadFromMem("text", 4, &error), nullptr);
  EXPECT_EQ(error, VTC_OUT_OF_MEM);
  EXPECT_EQ(vtcWriteToFile(binary, "/no/such/file"), VTC_SYS_ERROR);
  EXPECT_EQ(vtcWriteToFile(binary, nullptr), VTC_INVALID_ARG);
  size_t size = 1;
  EXPECT_EQ(vtcWriteToMem(binary, nullptr, &size), VTC_INVALID_ARG);
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(vtcCreateFromBinary(nullptr, 4), nullptr);
  EXPECT_EQ(vtcCreateFromBinary(binary, 0), nullptr);
  vtcDumpBinary(nullptr);
}

// What is written over keeps its rights, and links still lead to it.
TEST(Binaries, Replacement) {
  Compiler compiler;
  Binary binary("x86", "Generic");
  const std::string path = "/tmp/vtc-test-" + std::to_string(getpid()), link = path + "-link", twin = path + "-twin";
  const auto write = [&](const char* source, const std::string& to) {
    vtcInsertSection(compiler, binary, source, strlen(source), VTC_SEC_SOURCE);
    EXPECT_EQ(vtcWriteToFile(binary, to.c_str()), VTC_SUCCESS);
    return Binary(vtcReadFromFile(path.c_str(), nullptr)).section(compiler, VTC_SEC_SOURCE);
  };
  EXPECT_EQ(write("first", path), "first");
  struct stat before, after;
  chmod(path.c_str(), 0604);
  stat(path.c_str(), &before);
  EXPECT_EQ(write("second", path), "second");
  stat(path.c_str(), &after);
  EXPECT_EQ(after.st_mode & 07777, 0604u);
  EXPECT_NE(after.st_ino, before.st_ino);  // whoever reads the old one isn't disturbed
  symlink(path.c_str(), link.c_str());
  EXPECT_EQ(write("by a link", link), "by a link");
  ::link(path.c_str(), twin.c_str());
  EXPECT_EQ(write("two names", twin), "two names");
  for (const std::string& name : {path, link, twin}) unlink(name.c_str());
}

// A full disk: what can't be written whole is reported, leaves no cut file, and the older one where there is one.
TEST(Binaries, FailingWrites) {
  Compiler compiler;
  Binary binary("x86", "Generic");
  const std::string source(100000, ' ');
  ASSERT_EQ(vtcInsertSection(compiler, binary, source.data(), source.size(), VTC_SEC_SOURCE), VTC_SUCCESS);
  const std::string path = "/tmp/vtc-test-" + std::to_string(getpid()), older = path + "-older";
  ASSERT_EQ(vtcWriteToFile(binary, older.c_str()), VTC_SUCCESS);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  const rlimit small = {50000, before.rlim_max};
  const auto handler = signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  EXPECT_EQ(vtcWriteToFile(binary, path.c_str()), VTC_SYS_ERROR);
  EXPECT_EQ(vtcWriteToFile(binary, older.c_str()), VTC_SYS_ERROR);
  EXPECT_EQ(vtcCompile(compiler, binary, "-g", VTC_TYPE_OPENCL, VTC_TYPE_LLVMIR_BINARY, nullptr), VTC_FRONTEND_FAILURE);
  setrlimit(RLIMIT_FSIZE, &before);
  signal(SIGXFSZ, handler);
  EXPECT_NE(access(path.c_str(), F_OK), 0);
  EXPECT_EQ(compiler.log().substr(0, 39), "Error: the source can't be written to /") << compiler.log();
  EXPECT_EQ(Binary(vtcReadFromFile(older.c_str(), nullptr)).section(compiler, VTC_SEC_SOURCE), source);
  unlink(older.c_str());
  EXPECT_EQ(vtcWriteToFile(binary, "/dev/full"), VTC_SYS_ERROR);
  EXPECT_EQ(access("/dev/full", F_OK), 0);
}

std::set<void*> liveBlocks;
int allocationsLeft;

TEST(Binaries, MemoryComesFromTheCallbacks) {
  BinaryOptions options = {kOptions, 1, 1};
  options.allocFunc = [](size_t size) -> void* {
    return allocationsLeft-- > 0 ? *liveBlocks.insert(malloc(size)).first : nullptr;
  };
  options.freeFunc = [](void* block) {
    EXPECT_TRUE(!block || liveBlocks.erase(block));
    free(block);
  };
  Compiler compiler;
  TargetInfo target = {12, 1, 1};
  bool done = false;
  for (int available = 0; !done && available < 100; ++available) {
    allocationsLeft = available;
    VtcError error;
    BinaryHandle* binary = vtcBinaryInit(kHandle, &target, &options, &error);
    EXPECT_EQ(error, binary ? VTC_SUCCESS : VTC_OUT_OF_MEM);
    if (binary) {
      void* image;
      size_t size;
      done = !vtcInsertSymbol(compiler, binary, "abc", 3, VTC_SEC_RODATA, "symbol") &&
             !vtcWriteToMem(binary, &image, &size);
      if (done) options.freeFunc(image);
    }
    vtcBinaryFini(binary);
    EXPECT_TRUE(liveBlocks.empty()) << available;
  }
  EXPECT_TRUE(done);
}

}  // namespace
