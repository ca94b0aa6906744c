#include "platform/host.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "platform/program.h"
#include "platform/stack.h"

namespace {

namespace fs = std::filesystem;

struct WorkingDirectory {
  explicit WorkingDirectory(const fs::path& path) : before(fs::current_path()) { fs::current_path(path); }
  ~WorkingDirectory() { fs::current_path(before); }
  fs::path before;
};

TEST(Host, ModulesNeverComeFromTheCurrentDirectory) {
  host::TemporaryPlace place;
  fs::path directory = fs::path(place.path() + ".v2");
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
  fs::path directory;
  {
    host::TemporaryPlace first, second;
    EXPECT_NE(first.path(), second.path());
    directory = fs::path(first.path()).parent_path();
    struct stat s;
    ASSERT_EQ(lstat(directory.c_str(), &s), 0);
    EXPECT_EQ(s.st_mode & 0777, 0700u);

    // A child of this process has its own, leaves the parent's alone, and leaves nothing behind.
    if (pid_t child = fork()) {
      int status = -1;
      waitpid(child, &status, 0);
      EXPECT_EQ(status, 0);
    } else {
      fs::path own;
      {
        host::TemporaryPlace third;
        own = fs::path(third.path()).parent_path();
      }
      _exit(own == directory || fs::exists(own));
    }

    fs::remove_all(directory);  // a clean-up of the machine
    host::TemporaryPlace third;
    EXPECT_TRUE(host::writeFile(third.path(), "abc", 3));
    std::string content;
    EXPECT_TRUE(host::readFile(third.path(), content));
    EXPECT_EQ(content, "abc");
    host::removeFile(third.path());
    EXPECT_FALSE(fs::exists(third.path()));
    host::removeFile(third.path());
    directory = fs::path(third.path()).parent_path();
  }
  EXPECT_FALSE(fs::exists(directory));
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

// In 32-bit programs, which may run in an emulator, it is told, too.
void hearOfChild(int) {
  if (sizeof(void*) == 8) ADD_FAILURE() << "somebody else was told";
}

// The end of a program reaches us however the process treats its children, and nobody else.
TEST(Host, ProgramsTellHowTheyEnded) {
  for (void (*treatment)(int) : {SIG_DFL, SIG_IGN, hearOfChild}) {
    std::signal(SIGCHLD, treatment);
    const struct { std::vector<std::string> words; int result; const char* problem; } cases[] = {
        {{"/bin/sh", "-c", "exit 0"}, 0, ""},
        {{"/bin/sh", "-c", "(exit 7); exit $?"}, 7, ""},
        {{"/bin/sh", "-c", "kill -9 $$"}, -2, "Killed"},
        {{"/no/such/program"}, -1, "No such file or directory"},
    };
    for (const auto& c : cases) {
      std::string problem;
      EXPECT_EQ(host::runProgram(c.words, problem), c.result);
      EXPECT_EQ(problem, c.problem);
    }
  }
  std::signal(SIGCHLD, SIG_DFL);
}

// Uses so many bytes of stack.
int recurse(int bytes) {
  volatile char room[1000];
  room[0] = 1;
  return bytes <= 0 ? 0 : room[0] + recurse(bytes - 1000);
}

TEST(Host, SmallThreadsGetRoomOnAStack) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 256 << 10);
  const auto work = [](void*) -> void* {
    const void* places[2];
    for (const void*& place : places)
      host::withRoomOnStack([&] {
        place = __builtin_frame_address(0);
        EXPECT_GT(recurse(1500000), 0);
        host::withRoomOnStack([&] { EXPECT_LT(std::abs(static_cast<const char*>(place) -
                                                       static_cast<const char*>(__builtin_frame_address(0))), 10000); });
      });
    EXPECT_EQ(places[0], places[1]);
    EXPECT_THROW(host::withRoomOnStack([] { throw std::bad_alloc(); }), std::bad_alloc);
    return nullptr;
  };
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, work, nullptr), 0);
  pthread_join(thread, nullptr);
}

}  // namespace
