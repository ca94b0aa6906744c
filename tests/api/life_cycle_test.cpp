#include <dlfcn.h>

#include <cstring>
#include <set>

#include "api/fixture.h"

namespace {

CompilerOptions withLibrary(const char* CompilerOptions::*kind, const char* name) {
  CompilerOptions options = {sizeof options};
  options.*kind = name;
  return options;
}

// Callbacks that notice blocks that are lost or freed twice, and that can run out of memory.
std::set<void*> liveBlocks;
int allocationsLeft;

void* countedAlloc(size_t size) {
  if (allocationsLeft-- <= 0) return nullptr;
  void* block = malloc(size);
  liveBlocks.insert(block);
  return block;
}

void countedFree(void* block) {
  if (!block) return;
  EXPECT_EQ(liveBlocks.erase(block), 1u);
  free(block);
}

TEST(LifeCycle, PhaseLibraries) {
  const struct {
    const char* CompilerOptions::*kind;
    const char* name;
    VtcError error;
  } cases[] = {
      {&CompilerOptions::clLibrary, nullptr, VTC_SUCCESS},
      {&CompilerOptions::clLibrary, "no_such_library", VTC_SUCCESS},  // the built-in phases serve
      {&CompilerOptions::scLibrary, "no_such_library", VTC_SUCCESS},
      {&CompilerOptions::clLibrary, "test_phases", VTC_SUCCESS},
      {&CompilerOptions::clLibrary, "libvtc.so", VTC_SUCCESS},  // this library serves itself
      {&CompilerOptions::scLibrary, "test_shader_compiler", VTC_SUCCESS},
      {&CompilerOptions::linkerLibrary, "libm.so.6", VTC_SYS_ERROR},  // loads, but exports nothing for us
      {&CompilerOptions::scLibrary, "libm.so.6", VTC_SYS_ERROR},
      // What a library needs itself isn't its own export.
      {&CompilerOptions::linkerLibrary, "test_shader_compiler", VTC_SYS_ERROR},
  };
  for (const auto& c : cases) {
    CompilerOptions options = withLibrary(c.kind, c.name);
    Compiler compiler(&options);
    EXPECT_EQ(compiler.error, c.error) << c.name;
    EXPECT_EQ(compiler.handle != nullptr, c.error == 0) << c.name;
  }
}

TEST(LifeCycle, PhaseLibraryTakesItsSlots) {
  void* module = dlopen(TEST_MODULES "/test_phases.so", RTLD_NOW);  // keeps its notes when the compiler lets it go
  ASSERT_TRUE(module) << dlerror();
  auto calls = reinterpret_cast<const char* (*)()>(dlsym(module, "phaseLibraryCalls"));
  size_t before = strlen(calls());
  std::string name = "test_phases";
  CompilerOptions options = withLibrary(&CompilerOptions::clLibrary, name.c_str());
  {
    Compiler compiler(&options);
    ASSERT_TRUE(compiler);
    name = "changed since";
    EXPECT_STREQ(compiler->clLoader.header.libraryName, "test_phases");
    EXPECT_FALSE(compiler->backEndLoader.header.isBuiltin);
    EXPECT_EQ(compiler.log(), "the phase library's log");
    // Only the slots that it left empty get the built-in phases.
    auto* create = compiler->frontEndLoader.create;
    EXPECT_EQ(compiler->clLoader.setupPhaseDefaults(compiler), VTC_SUCCESS);
    EXPECT_EQ(compiler->frontEndLoader.create, create);
    EXPECT_STREQ(calls() + before, "+0+1+3+2+4+5");
  }
  EXPECT_STREQ(calls() + before, "+0+1+3+2+4+5-1-3-2-4-5-0");

  // A refusal takes back what was already loaded.
  before = strlen(calls());
  setenv("REFUSE_CODE_GEN", "1", 1);
  name = "test_phases";
  options.clLibrary = name.c_str();
  EXPECT_FALSE(Compiler(&options));
  unsetenv("REFUSE_CODE_GEN");
  EXPECT_STREQ(calls() + before, "+0+1+3+2+4-1-3-2-0");
  dlclose(module);
}

TEST(LifeCycle, ShaderCompilerLibrary) {
  CompilerOptions options = withLibrary(&CompilerOptions::scLibrary, "test_shader_compiler");
  {
    Compiler compiler(&options);
    ASSERT_TRUE(compiler);
    void* slots[19 * 2];  // the table's room is twice its size, and zero where nothing was filled
    memcpy(slots, compiler->scLoader.exports, sizeof slots);
    EXPECT_EQ(reinterpret_cast<const char* (*)(uint32_t)>(slots[15])(0),
              "version 4001e, table " + std::to_string(sizeof slots / 2));
    EXPECT_EQ(slots[0], nullptr);
    EXPECT_EQ(slots[37], nullptr);
  }
  setenv("REFUSE_SHADER_COMPILER", "1", 1);
  EXPECT_EQ(Compiler(&options).error, VTC_SYS_ERROR);
  unsetenv("REFUSE_SHADER_COMPILER");
}

TEST(LifeCycle, MemoryComesFromTheCallbacks) {
  CompilerOptions options = withLibrary(&CompilerOptions::frontEndLibrary, "test_phases");
  options.allocFunc = countedAlloc;
  options.freeFunc = countedFree;
  bool created = false;
  for (int available = 0; !created && available < 20; ++available) {
    allocationsLeft = available;
    {
      Compiler compiler(&options);
      created = compiler;
      EXPECT_EQ(compiler.error, created ? VTC_SUCCESS : available ? VTC_SYS_ERROR : VTC_OUT_OF_MEM);
      EXPECT_EQ(created, !liveBlocks.empty());
    }
    EXPECT_TRUE(liveBlocks.empty()) << available;
  }
  EXPECT_TRUE(created);
}

// A record of the form without callbacks ends before them.
TEST(LifeCycle, ShortOptions) {
  CompilerOptions options = {sizeof(CompilerOptions) - 2 * sizeof(void*)};
  options.allocFunc = [](size_t) -> void* { return nullptr; };
  EXPECT_TRUE(Compiler(&options));
}

TEST(LifeCycle, ServesAsPhaseLibrary) {
  const struct {
    size_t size, firstSlot;
    VtcLoaderKind kind;
    uint32_t result;
  } cases[] = {{sizeof(CompilerLibraryLoader), offsetof(CompilerLibraryLoader, init), 0, 0},
               {sizeof(FrontEndLoader), offsetof(FrontEndLoader, create), 1, 0},
               {sizeof(LinkerLoader), offsetof(LinkerLoader, create), 2, 0},
               {sizeof(OptimizerLoader), offsetof(OptimizerLoader, create), 3, 0},
               {sizeof(CodeGenLoader), offsetof(CodeGenLoader, create), 4, 0},
               {sizeof(BackEndLoader), offsetof(BackEndLoader, create), 5, 0},
               {sizeof(ShaderCompilerLoader), offsetof(ShaderCompilerLoader, exports), 6, 0},
               {sizeof(FrontEndLoader), 0, 3, 1},
               {0, 0, 0, 1},
               {sizeof(CompilerLibraryLoader), 0, 7, 2}};
  for (const auto& c : cases) {
    void* record[sizeof(CompilerLibraryLoader) / sizeof(void*)] = {reinterpret_cast<void*>(c.size)};
    EXPECT_EQ(vtcLoader_OnLoad(record, c.kind), c.result) << c.kind;
    if (c.result) continue;
    for (size_t i = c.firstSlot; i < c.size; i += sizeof(void*))
      EXPECT_TRUE(record[i / sizeof(void*)]) << c.kind << " at " << i;
    if (c.kind == VTC_LOADER_SHADER_COMPILER) free(record[c.firstSlot / sizeof(void*)]);
  }
  EXPECT_EQ(vtcLoader_OnLoad(nullptr, 0), 2u);

  CompilerLibraryLoader loader = {{sizeof loader}}, before = loader;
  EXPECT_EQ(vtcLoader_OnLoad(&loader, 0), 0u);
  EXPECT_NE(memcmp(&loader, &before, sizeof loader), 0);
  EXPECT_EQ(vtcLoader_OnUnload(&loader, 3), 1u);
  EXPECT_EQ(vtcLoader_OnUnload(nullptr, 0), 2u);
  EXPECT_EQ(vtcLoader_OnUnload(&loader, 0), 0u);
  EXPECT_EQ(memcmp(&loader, &before, sizeof loader), 0);
}

}  // namespace
