// x86 objects loaded into this process, where the host calls their functions.
//
// An image owns the memory of its sections and a copy of the object file in which every section has its
// address in memory. So everything that a host asks about an image is a question to the object file:
//
//     .text  loaded at 0xf7a00000      symbol "add" is at 0x10 in it      the host calls 0xf7a00010
#include <llvm/ExecutionEngine/JITSymbol.h>
#include <llvm/ExecutionEngine/RuntimeDyld.h>
#include <llvm/Object/ELFObjectFile.h>
#include <llvm/Support/Memory.h>

#include "api/slots.h"
#include "api/x86_listing.h"
#include "common/build_options.h"
#include "platform/host.h"

namespace {

using llvm::object::ELF32LEObjectFile;

// Gives every section a block of its own, which lives as long as the manager.
class JitMemoryManager final : public llvm::RuntimeDyld::MemoryManager {
 public:
  ~JitMemoryManager() override {
    for (llvm::sys::MemoryBlock& block : blocks) llvm::sys::Memory::releaseMappedMemory(block);
  }
  uint8_t* allocateCodeSection(uintptr_t size, unsigned, unsigned, llvm::StringRef) override { return map(size); }
  uint8_t* allocateDataSection(uintptr_t size, unsigned, unsigned, llvm::StringRef, bool) override { return map(size); }
  void registerEHFrames(uint8_t*, uint64_t, size_t) override {}
  void deregisterEHFrames() override {}
  bool finalizeMemory(std::string*) override { return false; }

 private:
  uint8_t* map(uintptr_t size) {  // whole pages: enough for every alignment that LLVM gives a section
    using llvm::sys::Memory;
    std::error_code error;
    const auto block = Memory::allocateMappedMemory(size, blocks.empty() ? nullptr : &blocks.back(),
                                                    Memory::MF_READ | Memory::MF_WRITE | Memory::MF_EXEC, error);
    if (!error) blocks.push_back(block);
    return static_cast<uint8_t*>(block.base());
  }

  std::vector<llvm::sys::MemoryBlock> blocks;
};

int doNothing() { return 0; }

// An image is complete in itself but for the call with which some compilers begin a main function.
class SymbolResolver final : public llvm::JITSymbolResolver {
 public:
  void lookup(const LookupSet& names, OnResolvedFunction resolved) override {
    LookupResult result;
    for (const llvm::StringRef name : names) {
      if (name != "__main")
        return resolved(llvm::make_error<llvm::StringError>("undefined: " + name, llvm::inconvertibleErrorCode()));
      result[name] = {llvm::pointerToJITTargetAddress(doNothing), llvm::JITSymbolFlags::Exported};
    }
    resolved(std::move(result));
  }
  llvm::Expected<LookupSet> getResponsibilitySet(const LookupSet& names) override { return names; }
};

struct ObjectImage {
  JitMemoryManager memory;
  llvm::object::OwningBinary<llvm::object::ObjectFile> owner;

  const llvm::object::ObjectFile& file() const { return *owner.getBinary(); }
};

ObjectImage& imageOf(void* image) { return *static_cast<ObjectImage*>(image); }

// LLVM's loader writes where relocations tell it to, so they are checked first.
bool hasSoundRelocations(const ELF32LEObjectFile& object) {
  const auto& elf = object.getELFFile();
  auto sections = elf.sections();
  if (!sections) return llvm::consumeError(sections.takeError()), false;
  for (const auto& section : *sections) {
    if (section.sh_type == llvm::ELF::SHT_RELA) return false;
    if (section.sh_type != llvm::ELF::SHT_REL) continue;
    if (section.sh_info >= sections->size() || section.sh_link >= sections->size()) return false;
    const uint32_t targetSize = (*sections)[section.sh_info].sh_size;
    const uint32_t symbolCount = (*sections)[section.sh_link].sh_size / sizeof(ELF32LEObjectFile::Elf_Sym);
    auto relocations = elf.rels(section);
    if (!relocations) return llvm::consumeError(relocations.takeError()), false;
    for (const auto& relocation : *relocations) {
      const uint32_t type = relocation.getType(false);
      if (type != llvm::ELF::R_386_32 && type != llvm::ELF::R_386_PC32 && type != llvm::ELF::R_386_PLT32) return false;
      if (targetSize < 4 || relocation.r_offset > targetSize - 4 || relocation.getSymbol(false) >= symbolCount)
        return false;
    }
  }
  return true;
}

// Null: not a relocatable i386 object, or it calls what it doesn't define.
ObjectImage* loadImage(const void* data, size_t size) {
  if (!data) return nullptr;
  auto object = llvm::object::ObjectFile::createELFObjectFile({{static_cast<const char*>(data), size}, ""});
  if (!object) return llvm::consumeError(object.takeError()), nullptr;
  const auto* elf = llvm::dyn_cast<ELF32LEObjectFile>(object->get());
  if (!elf || elf->getArch() != llvm::Triple::x86 || !elf->isRelocatableObject() || !hasSoundRelocations(*elf))
    return nullptr;

  auto image = std::make_unique<ObjectImage>();
  SymbolResolver resolver;
  llvm::RuntimeDyld loader(image->memory, resolver);
  const auto loaded = loader.loadObject(*elf);
  if (!loaded || loader.hasError()) return nullptr;
  loader.resolveRelocations();
  if (loader.hasError()) return nullptr;
  image->owner = loaded->getObjectForDebug(*elf);
  return image->owner.getBinary() ? image.release() : nullptr;
}

template <class T>
T valueOr(llvm::Expected<T> value, T otherwise) {
  if (value) return *value;
  llvm::consumeError(value.takeError());
  return otherwise;
}

// The symbol's bytes in memory, or nothing when it names none.
std::string_view codeOf(const llvm::object::ELFSymbolRef& symbol, const llvm::object::ObjectFile& file) {
  const auto section = valueOr(symbol.getSection(), file.section_end());
  if (section == file.section_end() || !section->getAddress()) return {};
  const uint64_t start = valueOr<uint64_t>(symbol.getAddress(), 0), end = section->getAddress() + section->getSize();
  if (start < section->getAddress() || start > end || symbol.getSize() > end - start) return {};
  return {reinterpret_cast<const char*>(uintptr_t(start)), size_t(symbol.getSize())};
}

}  // namespace

namespace builtin {

void* jitCreate(const void* object, size_t size, BinaryHandle* binary, VtcError*) {
  ObjectImage* image = loadImage(object, size);
  const BuildOptions* options = binary ? binary->buildOptions : nullptr;
  if (image && options && options->values.dumpFlags & DUMP_OBJECT)
    host::writeFile(options->dumpFileName(".elf"), image->file().getData().data(), image->file().getData().size());
  return image;
}

void* jitCopy(const void* object, size_t size, VtcError*) { return loadImage(object, size); }

VtcError jitDestroy(void* image) {
  delete static_cast<ObjectImage*>(image);
  return VTC_SUCCESS;
}

size_t jitSize(void* image, VtcError*) { return image ? imageOf(image).file().getData().size() : 0; }
const void* jitData(void* image, VtcError*) { return image ? imageOf(image).file().getData().data() : nullptr; }
VtcError jitFinalize(void*) { return VTC_SUCCESS; }

size_t jitGlobalsSize(void* image, VtcError*) {
  size_t total = 0;
  if (image)
    for (const auto& section : imageOf(image).file().sections())
      if ((section.isData() || section.isBSS()) && !section.isText()) total += section.getSize();
  return total;
}

VtcError jitIterateSymbols(void* image, VtcSymbolFunc callback, void* user) {
  if (!image || !callback) return VTC_INVALID_ARG;
  for (const auto& symbol : imageOf(image).file().symbols())
    callback(valueOr(symbol.getName(), llvm::StringRef()).str().c_str(),
             uint32_t(valueOr<uint64_t>(symbol.getAddress(), 0)), user);
  return VTC_SUCCESS;
}

char* jitDisassembleKernel(void* image, const char* kernel, VtcError*) {
  if (!image || !kernel) return nullptr;
  const llvm::object::ObjectFile& file = imageOf(image).file();
  for (const auto& symbol : file.symbols())
    if (valueOr(symbol.getName(), llvm::StringRef()) == kernel) return strdup(listX86Code(codeOf(symbol, file)).c_str());
  return nullptr;
}

}  // namespace builtin
