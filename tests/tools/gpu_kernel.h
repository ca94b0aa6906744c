// A compute program on a GPU family: compiled from IL text by the shader compiler and run by the tests' executor. What
// the program gets, it gets as from a driver, by what its output record asks for.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "sc/executor.h"
#include "tools/arguments.h"

class GpuKernel {
 public:
  // The families' names: deverel … hestel. 0: none.
  static uint32_t familyOf(const std::string& chip);

  GpuKernel(uint32_t family, const std::string& ilText, const std::string& options);   // throws what is wrong
  GpuKernel(uint32_t family, const std::vector<uint32_t>& il, const std::string& options);
  // Buffers keep what the program leaves in them. Sizes are in work-items.
  void run(std::vector<Argument>& arguments, const std::array<uint32_t, 3>& global,
           const std::array<uint32_t, 3>& local);

  const std::vector<uint32_t>& code() const { return code_; }
  const SCShaderOutputCS& output() const { return output_; }

 private:
  using Row = std::array<uint32_t, 4>;
  std::array<uint32_t, 4> descriptor(uint64_t address, uint32_t records, uint32_t stride) const;
  std::vector<uint32_t> userData(const UserDataElement& element) const;
  void addConstants(uint32_t id, const std::vector<Row>& rows);
  void runGroup(const std::array<uint32_t, 3>& group, const std::array<uint32_t, 3>& local);

  uint32_t family_;
  std::vector<uint32_t> code_;
  std::vector<UserDataElement> elements_;
  SCShaderOutputCS output_ = {};
  sctest::GpuMemory memory_;
};
