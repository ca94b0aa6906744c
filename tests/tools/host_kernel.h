// Runs kernels of an OpenCL program on this process's processor, as a host program would: one work-item after the
// other, and where they wait for each other, in turns.
//
//     HostProgram program(compiler, object, size);
//     ArgumentBlock block;
//     block.add(&buffer, sizeof(void*));
//     block.add(&n, sizeof n);
//     program.run("saxpy", block, {{1000}, {10}});
#pragma once
#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "vtc.h"

class ArgumentBlock {
 public:
  // Numbers, vectors and pointers lie at the next multiple of their size, but of 16 at most. Where a struct lies,
  // HostProgram learns from the kernel.
  void add(const void* data, size_t size) {
    const size_t alignment = std::min<size_t>(size, 16);
    bytes.resize((bytes.size() + alignment - 1) / alignment * alignment);
    places.push_back({bytes.size(), size, alignment});
    bytes.insert(bytes.end(), static_cast<const char*>(data), static_cast<const char*>(data) + size);
  }
  struct Place {
    size_t offset, size, alignment;
  };
  std::vector<char> bytes;
  std::vector<Place> places;
};

struct WorkRange {
  std::vector<size_t> global, local;  // one to three dimensions; without `local`, each group is one work-item
  std::vector<size_t> offset = {};
};

class HostProgram {
 public:
  HostProgram(CompilerHandle* compiler, const void* object, size_t size, BinaryHandle* binary = nullptr);
  ~HostProgram();
  HostProgram(const HostProgram&) = delete;

  std::vector<std::string> kernels() const;
  uintptr_t symbol(const std::string& name) const;  // 0: there is none
  // Throws std::runtime_error when there is no such kernel, or its work-items don't meet at a barrier.
  void run(const std::string& kernel, const ArgumentBlock& arguments, const WorkRange& range);

 private:
  CompilerHandle* compiler;
  void* image;
  std::map<std::string, uintptr_t> symbols;
};
