// Runs a kernel of the C++ text that TEXT names: program GLOBAL_SIZE ARG..., with arguments as build/run has them.
// Prints the buffers afterwards.
#include TEXT
#ifdef __clang__  // has no halves; kernels here use none
struct Half {
  Half(double = 0) {}
  operator float() const { return 0; }
  short bits;
};
#define _Float16 Half
#endif
#include "tools/arguments.h"
#include <utility>
#include <vector>

template <class T> static T valueOf(const Argument& argument) {
  if constexpr (std::is_pointer_v<T>) return reinterpret_cast<T>(argument.data.get());
  else return *reinterpret_cast<const T*>(argument.data.get());
}

template <class... Types, size_t... I>
static void run(void (*kernel)(Types...), const std::vector<Argument>& arguments, std::index_sequence<I...>) {
  for (clk::global_id = 0; clk::global_id < clk::global_size; ++clk::global_id)
    kernel(valueOf<Types>(arguments.at(I))...);
}
template <class... Types> static void run(void (*kernel)(Types...), const std::vector<Argument>& arguments) {
  run(kernel, arguments, std::index_sequence_for<Types...>());
}

int main(int argc, char** argv) {
  clk::global_size = size_t(atoi(argv[1]));
  const std::vector<Argument> arguments(argv + 2, argv + argc);
  run(KERNEL, arguments);
  for (const Argument& a : arguments)
    if (a.kind == Argument::Buffer) puts(a.text().c_str());
}
