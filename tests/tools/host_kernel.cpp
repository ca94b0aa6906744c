#include "tools/host_kernel.h"

#include <ucontext.h>

#include <cstdio>
#include <memory>
#include <stdexcept>
#include <utility>

namespace {

// The work-items of one group. The current one is what the program's questions are about.
struct WorkGroup {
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

void barrier(uint32_t) {
  WorkGroup::Item& item = group->items[group->current];
  if (item.stack) swapcontext(&item.context, &group->scheduler);
  else group->metABarrier = true;
}

void* localMemory() {
  const auto address = reinterpret_cast<uintptr_t>(group->localMemory.data());
  return reinterpret_cast<void*>((address + 127) / 128 * 128);
}

void itemEntry() {
  group->kernel();
  group->items[group->current].isDone = true;
}

constexpr VtcHost kHost = {sizeof(VtcHost), workItem, barrier, localMemory, printf};

// Every work-item runs to the next barrier before any goes on.
void runInTurns(WorkGroup& g) {
  constexpr size_t kStack = 1 << 18;
  for (WorkGroup::Item& item : g.items) {
    item.stack.reset(new char[kStack]);
    getcontext(&item.context);
    item.context.uc_stack.ss_sp = item.stack.get();
    item.context.uc_stack.ss_size = kStack;
    item.context.uc_link = &g.scheduler;
    makecontext(&item.context, itemEntry, 0);
  }
  for (;;) {
    size_t done = 0;
    for (g.current = 0; g.current < g.items.size(); ++g.current) {
      WorkGroup::Item& item = g.items[g.current];
      if (!item.isDone) swapcontext(&g.scheduler, &item.context);
      done += item.isDone;
    }
    if (done == g.items.size()) return;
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
  if (const uintptr_t host = symbol("___zor_host")) *reinterpret_cast<const VtcHost**>(host) = &kHost;
}

HostProgram::~HostProgram() { vtcJITObjectImageDestroy(compiler, image); }

uintptr_t HostProgram::symbol(const std::string& name) const {
  const auto found = symbols.find(name);
  return found == symbols.end() ? 0 : found->second;
}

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
    if (base.groupCount[d] * base.localSize[d] != base.globalSize[d])
      throw std::runtime_error("the groups don't divide the range");
    itemCount *= base.localSize[d];
    groupCount *= base.groupCount[d];
  }

  // Arguments begin at a multiple of 16, which every one of them may count on.
  std::vector<char> block(arguments.bytes.size() + 16);
  char* first = block.data() + (16 - reinterpret_cast<uintptr_t>(block.data()) % 16) % 16;
  if (!arguments.bytes.empty()) memcpy(first, arguments.bytes.data(), arguments.bytes.size());

  WorkGroup g;
  WorkGroup* const outer = std::exchange(group, &g);
  struct Restore {
    WorkGroup* outer;
    ~Restore() { group = outer; }
  } restore{outer};
  g.kernel = [&] { reinterpret_cast<void (*)(void*)>(stub)(first); };
  for (size_t n = 0; n < groupCount; ++n) {
    g.localMemory.assign(reinterpret_cast<const size_t*>(metadata)[1] + 256, 0);
    g.items.clear();
    g.items.resize(itemCount);
    for (size_t i = 0; i < itemCount; ++i) {
      VtcWorkItem& item = g.items[i].record = base;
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
    if (g.metABarrier && itemCount > 1) throw std::runtime_error("the program doesn't say that " + kernel + " waits");
  }
}
