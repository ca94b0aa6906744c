// Programs of the assembler language: instructions written a second, one statement each, and by a loop.
#include "sc/isa_asm/program.h"
#include "shader_compiler.h"

using namespace sc;

namespace {

// The best of three.
template <class Make>
double measure(uint32_t count, Make make) {
  // Each run gets a fresh context and builds its function before the clock starts, so only turning
  // the finished tree into code is timed.
  double best = 1e18;
  for (int i = 0; i < 3; ++i) {
    tk4_context context(4);
    tk4_language& tk = context.language();
    tk4_node* function = make(tk);
    const auto start = std::chrono::steady_clock::now();
    const tk4_finished_shader* shader = tk4_code_of(tk4_make_shader(context, function));
    best = std::min(best, since(start));
    // An addition with a negated source and a clamp takes two words, so 1000 instructions must
    // give 2000. For the loop this also proves that it was written out `count` times.
    if (!shader || shader->code.size() != 2 * size_t(count)) puts("no shader"), exit(1);
  }
  return best;
}

// Registers wrap at 60: instruction 59 writes register 59 and reads registers 0 and 1.
tk4_node* add(tk4_language& tk, uint32_t i) {
  auto reg = [&](uint32_t number) { return tk4_register(tk, tk4_reg(tk4_reg::Vector, number % 60)); };
  return tk4_instruction(tk, "v_add_f32", {reg(i), tk4_new_node(tk, tk4::Negate, {reg(i + 1)}), reg(i + 2)},
                         {{"clamp"}});
}

}  // namespace

int main() {
  keepMemory();
  for (uint32_t count : {1000, 10000, 100000, 1000000}) {
    const double statements = measure(count, [&](tk4_language& tk) {
      std::vector<tk4_item> lines(count);
      for (uint32_t i = 0; i < count; ++i) lines[i] = add(tk, i);
      return tk4_new_function(tk, tk4_code_clause, 0, tk4_new_node(tk, tk4::Block, lines));
    });
    const double loop = measure(count, [&](tk4_language& tk) {
      tk4_node* i = tk4_variable(tk, 0);
      // The four parts are start, condition, step and body. The body is one statement that does
      // not use `i`, so each round writes the same instruction.
      return tk4_new_function(tk, tk4_code_clause, 1, tk4_new_node(tk, tk4::For, {
          tk4_new_node(tk, tk4::Assign, {i, tk4_int(tk, 0)}), tk4_new_node(tk, tk4::Less, {i, tk4_int(tk, count)}),
          tk4_new_node(tk, tk4::PreIncrement, {i}), add(tk, 0)}));
    });
    printf("assembler language, %7u       %5.2f M instructions/s, by a loop %5.2f M/s\n", count,
           1e3 * count / statements, 1e3 * count / loop);
  }
}
