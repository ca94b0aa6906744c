// A compute program on a GPU family: compiled from IL text by the shader compiler, then run by the tests' host as if the
// library had made it.
#pragma once

#include <functional>
#include <map>

#include "sc/core/dbg_map.h"
#include "sc/switch_names.h"
#include "tools/gpu_host.h"

// What a program without metadata works with. Its arguments lie in cb1, a row each.
struct GpuProgramLayout {
  struct ImageId {
    bool isWritten;
    uint32_t id;
  };
  std::map<size_t, ImageId> images;       // by argument
  std::map<uint32_t, uint32_t> samplers;  // values by number
  bool readsUnwritten = false;            // registers that nobody has written: those are zero
};

class GpuKernel : public GpuHost {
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
  void run(std::vector<Argument>& arguments, const Sizes& global, const Sizes& local, const Sizes& offset = {});

  GpuProgramLayout layout;
  bool isModule = false;           // `kernel` tells of the arguments, as for kernels that the library made
  std::vector<std::string> names;  // to which these records point
  std::string messages;            // of the compile, printed already
  std::function<void(const sctest::Executor::Wave&, uint32_t)> watch;  // as the executor's

  // As many as registers and local memory allow on a vector unit, and what a wave then costs: the time that it takes
  // alone, shared by them, but at least that of its instructions.
  uint32_t wavesAtOnce() const;
  double sharedCycles() const;

  const std::vector<uint32_t>& code() const { return code_; }
  std::string listing() const;
  // Where the IL's registers lie; with NamedSwitches::namesRegisters.
  const std::vector<sc::DbgMap::Place>& registers() const { return registers_; }
  const SCShaderOutputCS& output() const { return output_; }
  uint32_t restarts() const { return restarts_; }   // of the compile

 private:
  std::vector<KernelArgRecord> recordsOf(const std::vector<Argument>&) const;
  std::vector<uint32_t> otherUserData(uint32_t kind, uint32_t number) const override;
  void prepare(sctest::Executor&) const override;

  std::vector<uint32_t> code_;
  SCShaderOutputCS output_ = {};
  uint32_t restarts_ = 0;
  std::vector<sc::DbgMap::Place> registers_;
};
