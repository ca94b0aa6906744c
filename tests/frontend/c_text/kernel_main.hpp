// Runs the kernel of kernel_call.hpp: program GLOBAL_SIZE ARG..., with arguments as build/run has them. Prints the buffers
// afterwards. Many kernels share this half of the program, which takes longest to compile.
#ifdef __clang__  // has no halves; kernels here use none
struct Half {
  Half(double = 0) {}
  operator float() const { return 0; }
  short bits;
};
#define _Float16 Half
#endif
#include "tools/arguments.h"
#include <vector>

void run(size_t globalSize, void* const* arguments, size_t count);

int main(int argc, char** argv) {
  const std::vector<Argument> arguments(argv + 2, argv + argc);
  std::vector<void*> data;
  for (const Argument& a : arguments) data.push_back(a.data.get());
  run(size_t(atoi(argv[1])), data.data(), data.size());
  for (const Argument& a : arguments)
    if (a.kind == Argument::Buffer) puts(a.text().c_str());
}
