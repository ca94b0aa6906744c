// The library's archives: every function that the front end declares is there, and calls nothing that isn't.
#include <gtest/gtest.h>
#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Verifier.h>
#include <llvm/Support/raw_ostream.h>

#include <fstream>
#include <regex>
#include <set>

#include "builtins/builtins.h"

namespace {

// The names of the header that clang reads: what compilers translate themselves has none there.
std::set<std::string> declaredNames() {
  std::ifstream header(OPENCL_HEADER);
  std::set<std::string> names;
  const std::regex label("__asm\\(\"(\\w+)\"\\)");
  std::smatch match;
  for (std::string line; getline(header, line);)
    if (std::regex_search(line, match, label)) names.insert(match[1]);
  return names;
}

// "__sin_4f32" -> "__sin_f32": the linker makes the wide one of it.
std::string scalarForm(const std::string& name) {
  return std::regex_replace(name, std::regex("_([plgr]?)\\d+([iuf]\\d+)$"), "_$1$2");
}

class Library : public testing::TestWithParam<unsigned> {};

TEST_P(Library, HasEveryFunction) {
  const builtins::LibrarySet* set = builtins::librarySetOf(GetParam());
  ASSERT_TRUE(set);
  const bool isGpu = std::string(set->triple).compare(0, 5, "zoril") == 0;
  const std::set<std::string> names = declaredNames();
  ASSERT_GT(names.size(), 5000u);

  std::set<const char*> modules;
  for (const std::string& name : names) {
    // The code generators know atomics; the linker makes shifts of signbit.
    if (name.compare(0, 8, "__atomic") == 0 || name.compare(0, 9, "__signbit") == 0 ||
        (!isGpu && name == "__zor_get_gpu_cycle_count"))
      continue;
    builtins::Bitcode module = findModule(*set, name);
    if (module.empty()) module = findModule(*set, scalarForm(name));
    EXPECT_FALSE(module.empty()) << name;
    if (!modules.insert(module.data()).second) continue;

    llvm::LLVMContext context;
    auto parsed = llvm::parseBitcodeFile({{module.data(), module.size()}, name}, context);
    ASSERT_TRUE(bool(parsed)) << name;
    EXPECT_FALSE(llvm::verifyModule(**parsed, &llvm::errs())) << name;
    for (const llvm::Function& function : **parsed) {
      const llvm::StringRef callee = function.getName();
      const bool isDefinedLater =          // by the code generator, or when the program is whole
          isGpu ? callee.startswith("__zoril_") || callee.startswith("__atomic_")
                : callee == "__zor_group_slot" || callee == "__zor_own_local_memory";
      if (!function.isDeclaration() || function.isIntrinsic() || isDefinedLater) continue;
      EXPECT_FALSE(findModule(*set, std::string_view(callee)).empty()) << name << " needs " << callee.str();
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Families, Library, testing::Values(2, 3, 14, 12, 15, 4, 8));  // both word sizes of each device

}  // namespace
