// A compute program on a GPU family: compiled from IL text by the shader compiler and run by the tests' executor. What
// the program gets, it gets as from a driver, by what its output record asks for.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "sc/executor.h"
#include "sc/switch_names.h"
#include "tools/arguments.h"

// Where a program looks for what it works with. Without metadata, arguments lie in cb1, a row each.
struct GpuProgramLayout {
  struct Place {
    uint32_t buffer, offset;                     // bytes
  };
  std::vector<Place> arguments;
  std::map<uint32_t, std::string> constantData;  // by constant buffer; 0: what row 8 of cb0 points to
  bool widePointers = false;
  std::optional<uint32_t> localBytes;  // of the kernel's own arrays; arguments lie behind them
  struct ImageId {
    bool isWritten;
    uint32_t id;
    bool operator<(const ImageId& other) const { return isWritten * 256 + id < other.isWritten * 256 + other.id; }
  };
  std::map<size_t, ImageId> images;    // by argument
  struct Sampler {
    std::optional<size_t> argument;    // that has the value
    uint32_t value;
  };
  std::map<uint32_t, Sampler> samplers;
  bool readsUnwritten = false;         // registers that nobody has written: those are zero
};

class GpuKernel {
 public:
  // The families' names: deverel … hestel. 0: none.
  static uint32_t familyOf(const std::string& chip);

  // Throws what is wrong. `options` as for the library; those of the shader compiler count. `pipeline`: steps in place
  // of the usual ones. `spillDwords`: local memory that spilled values may take.
  GpuKernel(uint32_t family, const std::string& ilText, const std::string& options,
            const sctest::NamedSwitches& switches = {}, const sc::PipelineStep* pipeline = nullptr,
            uint32_t spillDwords = 0);
  GpuKernel(uint32_t family, const std::vector<uint32_t>& il, const std::string& options,
            const sctest::NamedSwitches& switches = {}, const sc::PipelineStep* pipeline = nullptr,
            uint32_t spillDwords = 0);
  // Buffers keep what the program leaves in them. Sizes are in work-items.
  void run(std::vector<Argument>& arguments, const std::array<uint32_t, 3>& global,
           const std::array<uint32_t, 3>& local);

  GpuProgramLayout layout;
  static constexpr uint32_t kPrintfBytes = 256;  // of each work-item
  std::string printfBuffer;                      // as the program left it

  // What all waves that have run did, and how many these were.
  sctest::Executor::Counts counts;
  uint32_t waves = 0;
  // As many as registers and local memory allow on a vector unit, and what a wave then costs: the time that it takes
  // alone, shared by them, but at least that of its instructions.
  uint32_t wavesAtOnce() const;
  double sharedCycles() const;

  const std::vector<uint32_t>& code() const { return code_; }
  std::string listing() const;
  const SCShaderOutputCS& output() const { return output_; }
  uint32_t restarts() const { return restarts_; }   // of the compile

 private:
  using Row = std::array<uint32_t, 4>;
  std::array<uint32_t, 4> descriptor(uint64_t address, uint32_t records, uint32_t stride) const;
  std::vector<uint32_t> userData(const UserDataElement& element) const;
  void setConstants(uint32_t id, uint32_t offset, const void* data, size_t size);
  uint32_t placeImage(size_t argument, const Argument&, uint32_t address, const GpuProgramLayout::Place&);
  struct Group {
    sctest::Executor executor;
    uint32_t privateBytes;
    std::vector<uint8_t> privateMemory;  // while it has paused
  };
  std::unique_ptr<Group> startGroup(const std::array<uint32_t, 3>& group, const std::array<uint32_t, 3>& local);
  bool runGroup(Group& group);

  uint32_t family_;
  std::vector<uint32_t> code_;
  std::vector<UserDataElement> elements_;
  SCShaderOutputCS output_ = {};
  uint32_t restarts_ = 0;
  uint32_t wavesOfGroup_ = 1;
  std::map<GpuProgramLayout::ImageId, std::vector<uint32_t>> images_;  // descriptors
  std::map<uint32_t, uint32_t> samplers_;
  sctest::GpuMemory memory_;
  std::deque<std::pair<uint64_t, uint32_t>> lateWords_;     // see Executor
  std::vector<uint8_t> gds_ = std::vector<uint8_t>(65536);  // what all groups share
};
