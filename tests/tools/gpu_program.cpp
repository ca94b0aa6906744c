/*
 * Gathers what the host needs to run a kernel out of a program binary, by the library's queries.
 * The name is settled first, as the later queries ask by it. The raw answers about arguments and
 * formats stay in the object, because the records copied from them point to texts.
 */
#include "tools/gpu_program.h"

#include <cstring>
#include <stdexcept>

namespace {

// Asks twice: first for the size, then for the bytes. An empty answer needs no second call, and an
// error from either one throws.
std::vector<char> answerTo(CompilerHandle* compiler, BinaryHandle* binary, VtcQueryType query, const std::string& kernel) {
  size_t size = 0;
  std::vector<char> answer;
  VtcError error = vtcQueryInfo(compiler, binary, query, kernel.c_str(), nullptr, &size);
  answer.resize(size);
  if (!error && size) error = vtcQueryInfo(compiler, binary, query, kernel.c_str(), answer.data(), &size);
  if (error) throw std::runtime_error("query " + std::to_string(query) + " has no answer: " + vtcGetErrorString(error));
  return answer;
}

// A record of zeros ends them.
template <class Record>
std::vector<Record> recordsIn(const std::vector<char>& answer) {
  const Record* const first = reinterpret_cast<const Record*>(answer.data());
  const Record* end = first;
  while (end->recordSize) ++end;
  return {first, end};
}

}  // namespace

GpuProgramKernel::GpuProgramKernel(CompilerHandle* compiler, BinaryHandle* binary, std::string name) {
  if (name.empty()) {
    const std::string names = answerTo(compiler, binary, VTC_QUERY_KERNEL_NAMES, "").data();
    // A space follows the name, so the first space must also be the last character: "a " passes
    // with 1 + 1 = 2, "a b " fails, as 2 isn't 4.
    if (names.find(' ') + 1 != names.size()) throw std::runtime_error("name the kernel with -k");
    name.assign(names, 0, names.size() - 1);
  }
  size_t size = 0;
  const void* const image = vtcGetDeviceBinary(compiler, binary, name.c_str(), &size, nullptr);
  if (!image) throw std::runtime_error("there is no kernel " + name);
  // Rounded up to whole words: 10 bytes take 3, and the two bytes left over are 0.
  kernel.image.resize((size + 3) / 4);
  memcpy(kernel.image.data(), image, size);
  arguments_ = answerTo(compiler, binary, VTC_QUERY_ARGUMENTS, name);
  kernel.arguments = recordsIn<KernelArgRecord>(arguments_);
  printfs_ = answerTo(compiler, binary, VTC_QUERY_PRINTF_INFO, name);
  formats = recordsIn<PrintfRecord>(printfs_);
  uint32_t sizes[6];
  memcpy(sizes, answerTo(compiler, binary, VTC_QUERY_MEMORY_SIZES, name).data(), sizeof sizes);
  kernel.localBytes = sizes[0], kernel.regionBytes = sizes[4];
  const void* const constants = vtcExtractSymbol(compiler, binary, &size, VTC_SEC_RODATA, "__OpenCL_0_global", nullptr);
  if (constants) kernel.constants[0].assign(static_cast<const char*>(constants), size);
  kernel.hasWidePointers = binary->target.arch == VTC_ARCH_ZORIL64;
}
