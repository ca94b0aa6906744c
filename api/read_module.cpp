#include "api/read_module.h"

#include <llvm/AsmParser/Parser.h>
#include <llvm/BinaryFormat/Magic.h>
#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/Bitcode/LLVMBitCodes.h>
#include <llvm/Bitstream/BitstreamReader.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/SourceMgr.h>

#include "api/debug_info_circles.h"
#include "api/llvm_process.h"

namespace {

using llvm::BitstreamEntry;

// The value, or `otherwise` for an error.
template <class T>
T valueOr(llvm::Expected<T> expected, T otherwise) {
  if (expected) return std::move(*expected);
  llvm::consumeError(expected.takeError());
  return otherwise;
}

bool done(llvm::Error error) {
  const bool failed = bool(error);
  llvm::consumeError(std::move(error));
  return !failed;
}

// Attributes name the parameter that they belong to, and LLVM makes room for all parameters up to there: for a
// wrong number, gigabytes. Everything else that is wrong is left for the reader to tell.
bool hasSoundAttributes(llvm::BitstreamCursor& cursor, unsigned block) {
  using namespace llvm::bitc;
  constexpr unsigned kMostParameters = 1 << 16, kFunctionItself = ~0u;
  const auto isSound = [&](uint64_t parameter) { return parameter < kMostParameters || parameter == kFunctionItself; };
  const unsigned outside = ~0u;
  llvm::SmallVector<uint64_t, 64> record;
  for (;;) {
    const BitstreamEntry entry = valueOr(cursor.advance(), BitstreamEntry::getError());
    if (entry.Kind == BitstreamEntry::Record) {
      record.clear();
      const unsigned code = valueOr(cursor.readRecord(entry.ID, record), 0u);
      if (block == PARAMATTR_GROUP_BLOCK_ID && record.size() > 1 && !isSound(record[1])) return false;
      if (block == PARAMATTR_BLOCK_ID && code == PARAMATTR_CODE_ENTRY_OLD)
        for (size_t i = 0; i < record.size(); i += 2)
          if (!isSound(record[i])) return false;
    } else if (entry.Kind != BitstreamEntry::SubBlock) {
      return true;
    } else if (block == outside ? entry.ID == MODULE_BLOCK_ID
                                : block == MODULE_BLOCK_ID &&
                                      (entry.ID == PARAMATTR_BLOCK_ID || entry.ID == PARAMATTR_GROUP_BLOCK_ID)) {
      if (!done(cursor.EnterSubBlock(entry.ID))) return true;
      if (!hasSoundAttributes(cursor, entry.ID)) return false;
    } else if (!done(cursor.SkipBlock())) {
      return true;
    }
  }
}

llvm::Module* readBitcode(llvm::StringRef data, llvm::LLVMContext& context) {
  const auto* begin = data.bytes_begin();
  const auto* end = data.bytes_end();
  if (llvm::isBitcodeWrapper(begin, end) && llvm::SkipBitcodeWrapperHeader(begin, end, true)) return nullptr;
  llvm::BitstreamCursor cursor(llvm::ArrayRef<uint8_t>(begin, end));
  constexpr unsigned kMagicBits = 32, kOutside = ~0u;
  if (!done(cursor.JumpToBit(kMagicBits)) || !hasSoundAttributes(cursor, kOutside)) return nullptr;

  auto loaded = llvm::parseBitcodeFile(llvm::MemoryBufferRef(data, "input.bc"), context);
  return valueOr(std::move(loaded), std::unique_ptr<llvm::Module>()).release();
}

llvm::Module* readAssembly(std::string_view data, llvm::LLVMContext& context) {
  llvm::SMDiagnostic diagnostic;
  const std::string terminated(data);  // the lexer stops at a NUL
  return llvm::parseAssemblyString(terminated, diagnostic, context).release();
}

}  // namespace

llvm::Module* readModule(std::string_view data, llvm::LLVMContext& context) {
  const llvm::StringRef bytes(data.data(), data.size());
  const bool isBitcode = llvm::identify_magic(bytes) == llvm::file_magic::bitcode;
  llvm::Module* module = nullptr;
  runOnForeignModule([&] {
    module = isBitcode ? readBitcode(bytes, context) : readAssembly(data, context);
    if (module) dropCircularDebugInfo(*module);
  });
  return module;
}
