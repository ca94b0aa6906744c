// A host for GPU kernels, in place of a driver. What it knows of them, it knows from vtc.h; the tests' executor plays the
// chip. What vtc.h leaves open is garbage here, so that a kernel which needs more goes wrong.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "sc/executor.h"
#include "tools/arguments.h"
#include "vtc.h"

class GpuHost {
 public:
  // What the library tells of a kernel.
  struct Kernel {
    std::vector<uint32_t> image;                // vtcGetDeviceBinary
    std::vector<KernelArgRecord> arguments;     // VTC_QUERY_ARGUMENTS, without the last one
    uint32_t localBytes = 0, regionBytes = 0;   // VTC_QUERY_MEMORY_SIZES: of the kernel's own arrays
    std::map<uint32_t, std::string> constants;  // "__OpenCL_N_global"
    bool hasWidePointers = false;               // made for "zoril64"
  } kernel;

  explicit GpuHost(uint32_t family) : family_(family) {}  // of the chip, as the executor counts them
  GpuHost(GpuHost&&) = default;
  virtual ~GpuHost() = default;

  // Buffers keep what the program leaves in them. Sizes are in work-items.
  using Sizes = std::array<uint32_t, 3>;
  void run(std::vector<Argument>& arguments, const Sizes& global, const Sizes& local, const Sizes& offset = {});

  static constexpr uint32_t kPrintfBytes = 256;  // of each work-item
  std::string printfBuffer;                      // as the program left it

  // What all waves that have run did, and how many these were.
  sctest::Executor::Counts counts;
  uint32_t waves = 0;

 protected:
  // For programs of other kinds: user data that kernels don't ask for, and what else they find where they run.
  virtual std::vector<uint32_t> otherUserData(uint32_t kind, uint32_t number) const;
  virtual void prepare(sctest::Executor&) const;
  void setConstants(uint32_t buffer, uint32_t offset, const void* data, size_t size);
  uint8_t garbage_ = 0xCD;

  uint32_t family_;
  uint32_t localBytes_ = 0;  // of a group
  uint32_t wavesOfGroup_ = 1;

 private:
  using Descriptor = std::vector<uint32_t>;
  const VtcGpuKernel& record() const { return *reinterpret_cast<const VtcGpuKernel*>(kernel.image.data()); }
  Descriptor buffer(uint64_t address, uint32_t bytes, uint32_t stride = 0) const;
  std::vector<uint32_t> userData(uint32_t kind, uint32_t number) const;
  uint32_t place(const void* data, size_t size);  // in global memory: gives the pointer, or its lower half
  void setArgument(const KernelArgRecord&, const Argument&, uint32_t pointer);
  void setImage(const KernelArgRecord&, const Argument&, uint32_t pointer);
  void setRange(const Sizes& global, const Sizes& local, const Sizes& offset, uint32_t printfPointer);
  void makeTables();

  struct Group {
    sctest::Executor executor;
    uint32_t privateBytes;
    std::vector<uint8_t> privateMemory;  // while it has paused
  };
  std::unique_ptr<Group> startGroup(const Sizes& group, const Sizes& local);
  bool runGroup(Group& group);

  uint32_t next_ = 0;                                           // free global memory
  std::map<std::pair<uint32_t, uint32_t>, Descriptor> images_;  // by kind and number of the user data
  std::map<uint32_t, uint32_t> samplers_;
  sctest::GpuMemory memory_;
  std::deque<std::pair<uint64_t, uint32_t>> lateWords_;     // see Executor
  std::vector<uint8_t> gds_ = std::vector<uint8_t>(65536);  // what all groups share
};
