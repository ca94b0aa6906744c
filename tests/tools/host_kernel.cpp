/*
 * Loads a compiled program for the CPU and runs its kernels on the calling thread, one group after
 * the other. The program asks its questions through kHost, whose functions answer from the
 * thread's current group, so run must set that pointer before it calls a kernel. Work-items that
 * wait at barriers get a stack and a context each and take turns; others are plain calls in
 * sequence. Where the arguments lie is read from the kernel's metadata, if that describes them.
 */
#include "tools/host_kernel.h"

#include <ucontext.h>

#include <cstdio>
#include <memory>
#include <stdexcept>
#include <utility>

namespace {

// The work-items of one group. The current one is what the program's questions are about.
struct WorkGroup {
  // Once a work-item runs, its address must hold, since its context and the record given to the
  // program lie in here. A stack is there only while the items take turns.
  struct Item {
    VtcWorkItem record;
    ucontext_t context;
    std::unique_ptr<char[]> stack;
    bool isDone = false;
  };
  std::vector<Item> items;
  size_t current = 0;
  ucontext_t scheduler;
  bool metABarrier = false;  // while work-items ran one after the other
  std::vector<char> localMemory;
  std::function<void()> kernel;
};
thread_local WorkGroup* group;

const VtcWorkItem* workItem() { return &group->items[group->current].record; }

// With a stack, the work-item pauses here until the scheduler's next round. Without one it can't
// pause; the barrier is only noted, and run throws after the group.
void barrier(uint32_t) {
  WorkGroup::Item& item = group->items[group->current];
  if (item.stack) swapcontext(&item.context, &group->scheduler);
  else group->metABarrier = true;
}

// Rounds up to a multiple of 128: 1000 becomes 1024. That skips up to 127 bytes, which run
// allocates in addition.
void* localMemory() {
  const auto address = reinterpret_cast<uintptr_t>(group->localMemory.data());
  return reinterpret_cast<void*>((address + 127) / 128 * 128);
}

// The current item is still this one after the kernel, however often it paused, because the
// scheduler sets current before it resumes an item. On return, uc_link leads back to the
// scheduler.
void itemEntry() {
  group->kernel();
  group->items[group->current].isDone = true;
}

// Reads the rows of a kernel's record, as vtc.h describes them.
class ArgumentRows {
 public:
  explicit ArgumentRows(uintptr_t metadata) : row(reinterpret_cast<const Row*>(metadata + 8 * sizeof(size_t))) {}

  // Where the kernel's arguments lie in their block.
  std::vector<ArgumentBlock::Place> places() {
    std::vector<ArgumentBlock::Place> result;
    // After read, the row is the one with the name, which the loop's own step passes over. A row
    // with neither type nor text ends the list.
    for (size_t end = 0; row->type || row->text; ++row) {  // the last one has the type's name
      const Extent extent = read();
      const size_t alignment = std::min<size_t>(extent.alignment, 16);
      // An argument of 32 bytes after one of a single byte lies at 16, as alignments above 16
      // count as 16.
      result.push_back({alignTo(end, alignment), extent.size, alignment});
      end = result.back().offset + extent.size;
    }
    return result;
  }

 private:
#pragma pack(push, 1)
  struct Row {
    uint32_t type, space, qualifiers;
    const char* text;
  };
#pragma pack(pop)
  struct Extent {
    size_t size, alignment;
  };
  static size_t alignTo(size_t offset, size_t alignment) { return (offset + alignment - 1) / alignment * alignment; }

  // Leaves the row behind all that it has read. Types 40 and 42 are followed by their members,
  // which may have members themselves, up to a row of type 0.
  Extent read() {
    static constexpr size_t kSizes[] = {0, 1, 2, 4, 8, 4, 8, sizeof(void*)}, kLanes[] = {2, 4, 4, 8, 16};
    const uint32_t type = row++->type;
    if (type == 40 || type == 42) {
      Extent all = {0, 1};
      while (row->type) {
        const Extent member = read();
        all = {alignTo(all.size, member.alignment) + member.size, std::max(all.alignment, member.alignment)};
      }
      ++row;
      return all;
    }
    // From 8 on, types come in fives, one for each entry of kLanes. Type 20 has element size
    // kSizes[3], which is 4, and kLanes[2], which is 4 too: 16 bytes.
    const size_t size = type == 38 ? 4 : type < 8 ? kSizes[type] : kSizes[(type - 8) / 5 + 1] * kLanes[(type - 8) % 5];
    return {size, size};
  }

  const Row* row;
};

constexpr VtcHost kHost = {sizeof(VtcHost), workItem, barrier, localMemory, printf};

// Every work-item runs to the next barrier before any goes on.
void runInTurns(WorkGroup& g) {
  constexpr size_t kStack = 1 << 18;
  for (WorkGroup::Item& item : g.items) {
    item.stack.reset(new char[kStack]);
    getcontext(&item.context);
    item.context.uc_stack.ss_sp = item.stack.get();
    item.context.uc_stack.ss_size = kStack;
    // Where control goes when itemEntry returns; without a link the thread would end there.
    item.context.uc_link = &g.scheduler;
    makecontext(&item.context, itemEntry, 0);
  }
  for (;;) {
    size_t done = 0;
    // The counter is the group's own member, since workItem and barrier find the running item by
    // it.
    for (g.current = 0; g.current < g.items.size(); ++g.current) {
      WorkGroup::Item& item = g.items[g.current];
      if (!item.isDone) swapcontext(&g.scheduler, &item.context);
      done += item.isDone;
    }
    if (done == g.items.size()) return;
    // After a round, either all work-items have finished or all wait. If 1 of 4 is done, the other
    // three wait for one that won't come.
    if (done) throw std::runtime_error("some work-items wait at a barrier that others never reach");
  }
}

}  // namespace

HostProgram::HostProgram(CompilerHandle* compiler, const void* object, size_t size, BinaryHandle* binary)
    : compiler(compiler), image(vtcJITObjectImageCreate(compiler, object, size, binary, nullptr)) {
  if (!image) throw std::runtime_error(std::string("the program can't be loaded: ") + vtcGetCompilerLog(compiler));
  vtcJITObjectImageIterateSymbols(
      compiler, image,
      [](const char* name, uintptr_t address, void* self) { static_cast<HostProgram*>(self)->symbols[name] = address; },
      this);
  // The program keeps a pointer to its host in this variable, which must be set before a kernel
  // runs. A program without the symbol is left as it is.
  if (const uintptr_t host = symbol("___zor_host")) *reinterpret_cast<const VtcHost**>(host) = &kHost;
}

HostProgram::~HostProgram() { vtcJITObjectImageDestroy(compiler, image); }

uintptr_t HostProgram::symbol(const std::string& name) const {
  const auto found = symbols.find(name);
  return found == symbols.end() ? 0 : found->second;
}

// A name must be longer than prefix and suffix together, so that something remains between them:
// "__OpenCL_add_stub" gives "add".
std::vector<std::string> HostProgram::kernels() const {
  static const std::string kPrefix = "__OpenCL_", kSuffix = "_stub";
  std::vector<std::string> names;
  for (const auto& [name, address] : symbols)
    if (name.size() > kPrefix.size() + kSuffix.size() && !name.compare(0, kPrefix.size(), kPrefix) &&
        !name.compare(name.size() - kSuffix.size(), kSuffix.size(), kSuffix))
      names.push_back(name.substr(kPrefix.size(), name.size() - kPrefix.size() - kSuffix.size()));
  return names;
}

void HostProgram::run(const std::string& kernel, const ArgumentBlock& arguments, const WorkRange& range) {
  const uintptr_t stub = symbol("__OpenCL_" + kernel + "_stub");
  const uintptr_t metadata = symbol("__OpenCL_" + kernel + "_metadata");
  if (!stub || !metadata) throw std::runtime_error("there is no kernel " + kernel);

  // The symbol's value itself is the answer, and nothing is read from there. A missing symbol and
  // the value 0 both mean that the kernel doesn't wait.
  const bool waits = symbol("__OpenCL_" + kernel + "_nature");
  VtcWorkItem base = {};
  base.dimensions = range.global.size();
  size_t itemCount = 1, groupCount = 1;
  for (size_t d = 0; d < 3; ++d) {
    const bool given = d < base.dimensions;
    base.globalSize[d] = given ? range.global[d] : 1;
    base.localSize[d] = given && d < range.local.size() ? range.local[d] : 1;
    base.groupCount[d] = base.globalSize[d] / base.localSize[d];
    base.globalOffset[d] = d < range.offset.size() ? range.offset[d] : 0;
    // The division above rounds down, so a remainder shows here: 10 work-items in groups of 4 give
    // 2 groups, and 2 · 4 isn't 10.
    if (base.groupCount[d] * base.localSize[d] != base.globalSize[d])
      throw std::runtime_error("the groups don't divide the range");
    itemCount *= base.localSize[d];
    groupCount *= base.groupCount[d];
  }

  // Arguments begin at a multiple of 16, which every one of them may count on.
  const bool isDescribed = *reinterpret_cast<const size_t*>(metadata);  // not by builtins/cc.py
  const std::vector<ArgumentBlock::Place> places = isDescribed ? ArgumentRows(metadata).places() : arguments.places;
  if (places.size() != arguments.places.size())
    throw std::runtime_error(kernel + " has " + std::to_string(places.size()) + " arguments");
  // The spare bytes make room for moving the start: up to 15 to reach a multiple of 16, then
  // alignment % 16 more.
  std::vector<char> block(places.empty() ? 32 : places.back().offset + places.back().size + 32);
  size_t alignment = 1;
  // If the greatest alignment is 8, the block starts 8 bytes past a multiple of 16; if it is 16,
  // right on one.
  for (const ArgumentBlock::Place& place : places) alignment = std::max(alignment, place.alignment);
  // As little aligned as kernels allow.
  char* first = block.data() + (16 - reinterpret_cast<uintptr_t>(block.data()) % 16) % 16 + alignment % 16;
  for (size_t i = 0; i < places.size(); ++i) {
    // The caller's offsets may differ from the kernel's, so each argument is copied from one place
    // to the other; only the sizes must agree.
    const auto [offset, size, _] = arguments.places[i];
    if (places[i].size != size)
      throw std::runtime_error("argument " + std::to_string(i + 1) + " of " + kernel + " has " +
                               std::to_string(places[i].size) + " bytes, not " + std::to_string(size));
    if (size) memcpy(first + places[i].offset, &arguments.bytes[offset], size);
  }

  WorkGroup g;
  // The guard below puts the former group back even if something throws.
  WorkGroup* const outer = std::exchange(group, &g);
  struct Restore {
    WorkGroup* outer;
    ~Restore() { group = outer; }
  } restore{outer};
  g.kernel = [&] { reinterpret_cast<void (*)(void*)>(stub)(first); };
  for (size_t n = 0; n < groupCount; ++n) {
    // The second word of the metadata is the size of the kernel's local memory. Each group starts
    // with zeros.
    g.localMemory.assign(reinterpret_cast<const size_t*>(metadata)[1] + 256, 0);
    // Cleared first, so that resize makes new items: those of the last group would still be marked
    // as done.
    g.items.clear();
    g.items.resize(itemCount);
    for (size_t i = 0; i < itemCount; ++i) {
      VtcWorkItem& item = g.items[i].record = base;
      // The first dimension runs fastest. With 2 by 3 groups, n = 3 gives the group (1, 1). At
      // offset 10, item 3 of group 1 with 4 items has the global number 10 + 4 + 3 = 17.
      size_t restOfGroups = n, restOfItems = i;
      for (size_t d = 0; d < 3; ++d) {
        item.groupId[d] = restOfGroups % base.groupCount[d];
        item.localId[d] = restOfItems % base.localSize[d];
        restOfGroups /= base.groupCount[d];
        restOfItems /= base.localSize[d];
        item.globalId[d] = item.globalOffset[d] + item.groupId[d] * item.localSize[d] + item.localId[d];
      }
    }
    if (waits) runInTurns(g);
    else for (g.current = 0; g.current < itemCount; ++g.current) g.kernel();
    // A group of one work-item has nobody to wait for, so a barrier does no harm there.
    if (g.metABarrier && itemCount > 1) throw std::runtime_error("the program doesn't say that " + kernel + " waits");
  }
}
