/*
 * Finds the loaded module whose memory holds visitModule itself, then copies the linker's build id
 * out of that module's notes. dl_iterate_phdr walks the modules and passes a Search along, which
 * carries the address in and the id out.
 */
#include "platform/build_id.h"

#include <elf.h>
#include <link.h>

#include <cstring>

namespace {

struct Search {
  uintptr_t address;                     // in the module
  std::string id;
};

// Names and values in notes are padded to 4 bytes: 5 becomes 8, 4 stays 4.
constexpr size_t roundUp(size_t size) { return (size + 3) & ~size_t(3); }

void readNotes(const char* at, const char* end, std::string& id) {
  ElfW(Nhdr) note;
  while (size_t(end - at) > sizeof note) {
    memcpy(&note, at, sizeof note);
    const char *name = at + sizeof note, *value = name + roundUp(note.n_namesz);
    if (note.n_type == NT_GNU_BUILD_ID && note.n_namesz == 4 && !memcmp(name, "GNU", 4))
      id.assign(value, note.n_descsz);
    at = value + roundUp(note.n_descsz);
  }
}

int visitModule(dl_phdr_info* module, size_t, void* data) {
  auto& search = *static_cast<Search*>(data);
  const auto holds = [&](const ElfW(Phdr)& part) {
    // An address below the segment wraps to a huge number, so one comparison checks both ends.
    return part.p_type == PT_LOAD && search.address - (module->dlpi_addr + part.p_vaddr) < part.p_memsz;
  };
  bool isOurs = false;
  for (int i = 0; i < module->dlpi_phnum; ++i) isOurs |= holds(module->dlpi_phdr[i]);
  for (int i = 0; isOurs && i < module->dlpi_phnum; ++i) {
    const ElfW(Phdr)& part = module->dlpi_phdr[i];
    const auto* start = reinterpret_cast<const char*>(module->dlpi_addr + part.p_vaddr);
    if (part.p_type == PT_NOTE) readNotes(start, start + part.p_memsz, search.id);
  }
  // Anything but zero ends the walk.
  return isOurs;
}

}  // namespace

std::string buildId() {
  Search search{reinterpret_cast<uintptr_t>(&visitModule), {}};
  dl_iterate_phdr(visitModule, &search);
  return search.id;
}
