#include "platform/host.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

namespace {

namespace fs = std::filesystem;

struct WorkingDirectory {
  explicit WorkingDirectory(const fs::path& path) : before(fs::current_path()) { fs::current_path(path); }
  ~WorkingDirectory() { fs::current_path(before); }
  fs::path before;
};

TEST(Host, ModulesNeverComeFromTheCurrentDirectory) {
  fs::path directory = fs::path(host::temporaryBasePath() + ".v2");
  fs::create_directory(directory);
  fs::copy_file(TEST_MODULES "/test_phases.so", directory / "found_here.so");
  {
    WorkingDirectory here(directory);
    EXPECT_FALSE(host::loadModule("found_here.so"));
    EXPECT_FALSE(host::loadModule("found_here"));
    EXPECT_FALSE(host::loadModule(""));
    EXPECT_TRUE(host::loadModule("./found_here.so"));  // said in so many words
  }
  // The extension can be left out or be another one; a directory's dot is none.
  for (const char* name : {"/found_here", "/found_here.dll"}) {
    void* module = host::loadModule(directory.string() + name);
    ASSERT_TRUE(module) << name;
    EXPECT_TRUE(host::findSymbol(module, "vtcLoader_OnLoad"));
    EXPECT_FALSE(host::findSymbol(module, "no_such_symbol"));
    EXPECT_FALSE(host::findSymbol(module, "malloc"));  // belongs to a library that it needs
    host::unloadModule(module);
  }
  fs::remove_all(directory);
}

TEST(Host, TemporaryFilesLieInAPrivateDirectory) {
  std::string first = host::temporaryBasePath(), second = host::temporaryBasePath();
  EXPECT_NE(first, second);
  fs::path directory = fs::path(first).parent_path();
  struct stat s;
  ASSERT_EQ(lstat(directory.c_str(), &s), 0);
  EXPECT_EQ(s.st_mode & 0777, 0700u);

  // A child of this process has its own, and leaves the parent's alone.
  if (pid_t child = fork()) {
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  } else {
    fs::path own = fs::path(host::temporaryBasePath()).parent_path();
    _exit(!fs::remove(own) || own == directory);
  }

  fs::remove_all(directory);  // a clean-up of the machine
  std::string third = host::temporaryBasePath();
  EXPECT_TRUE(host::writeFile(third, "abc", 3));
  std::string content;
  EXPECT_TRUE(host::readFile(third, content));
  EXPECT_EQ(content, "abc");
  host::removeFile(third);
  EXPECT_FALSE(fs::exists(third));
  host::removeFile(third);
}

TEST(Host, FilesThatCannotBeReadOrWritten) {
  std::string content = "old";
  EXPECT_FALSE(host::readFile("/no/such/file", content));
  EXPECT_FALSE(host::readFile("/", content));
  EXPECT_TRUE(host::readFile("/proc/self/status", content));  // says that its size is 0
  EXPECT_GT(content.size(), 100u);
  EXPECT_FALSE(host::writeFile("/no/such/file", "abc", 3));
  EXPECT_FALSE(host::writeFile("/dev/full", "abc", 3));
}

}  // namespace
