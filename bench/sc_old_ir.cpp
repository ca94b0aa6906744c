// The old IR, from IL to translation: time and memory an IL instruction, which must not grow with the program.
#include <cstring>

#include "sc/core/pipeline.h"
#include "shader_compiler.h"

namespace {

// Arithmetic on values that nobody knows beforehand: in a row, in an if each hundred instructions, or in functions of
// a hundred, which return early. These stand in place of their calls, or stay functions. In a chain, functions of ten
// call each other.
std::string program(uint32_t count, const std::string& shape) {
  std::string text = "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 4, 1, 2, 3\n"
                     "mov r0, vAbsTidFlat.x\nmov r1, l0\n", functions;
  auto code = [](uint32_t i) { return i % 2 ? "iadd r0.x___, r0.x, r1.y\n" : "imul r1._y__, r0.x, l0.w\n"; };
  const uint32_t size = shape == "chain" ? 10 : 100;
  for (uint32_t i = 0; i < count;) {
    std::string body;
    for (uint32_t end = i + size - 2; i < end; ++i) body += code(i);
    i += 2;
    if (shape == "one block") text += body + code(i) + code(i + 1);
    else if (shape == "ifs") text += "if_logicalnz r0.x\n" + body + "endif\n";
    else if (shape == "chain") {
      auto r = [](uint32_t number) { return "r" + std::to_string(number) + ".x"; };
      const std::string calls = r(i / 5), argument = r(i / 5 + 1), nextArgument = r(i / 5 + 3);
      if (i == 10) text += "mov " + argument + ", r0\ncall 10\n";
      functions += "func " + std::to_string(i) + "\niadd " + calls + ", " + calls + ", l0.x\n" + body;
      functions += "iadd r0.x, " + argument + ", " + calls + "\n";
      if (i < count) functions += "mov " + nextArgument + ", r0\ncall " + std::to_string(i + 10) + "\n";
      functions += "ret\nendfunc\n";
    } else {
      const std::string name = std::to_string(i);
      text += "call " + name + "\n";
      functions += "func " + name + "\nret_logicalnz r0.x\n" + body + "ret\nendfunc\n";
    }
  }
  return text + "uav_raw_store_id(0) mem0.x___, l0.x, r0.x\nendmain\n" + functions + "end\n";
}

void measure(uint32_t count, const char* shape, uint32_t level) {
  const std::vector<uint32_t> il = translate(program(count, shape));
  double best = 1e18;
  for (int i = 0; i < 3; ++i) {
    std::vector<SCShaderDescription> description(1);
    description[0].waveSize = 64;
    SC_SRCSHADER source = {};
    source.description = description.data();
    source.il = il.data();
    source.ilSize = 4 * il.size();
    source.u32SCOptions[0] = 1u << level;
    if (shape == std::string("calls") || shape == std::string("chain"))
      source.u32SCOptions[SCOption_KEEP_CALLS / 32] |= 1u << SCOption_KEEP_CALLS % 32;
    const SCCreateInfo info = client();
    bytes = 0;
    sc::Compiler compiler(info, 4);
    compiler.CreateChip();
    std::vector<sc::PipelineStep> steps;
    for (const sc::PipelineStep* step = sc::kPipeline; strcmp(step->name, "translate"); ++step)
      steps.push_back(*step);
    steps.push_back({});
    compiler.pipeline = steps.data();
    SCShaderOutputCS output = {};
    const auto start = std::chrono::steady_clock::now();
    if (const uint32_t error = compiler.Compile(&output, &source)) printf("error %u\n", error);
    best = std::min(best, since(start));
  }
  printf("old IR: %8u %-10s level %u %7.0f ns %6.0f bytes an instruction\n", count, shape, level, best / count,
         double(bytes) / count);
}

}  // namespace

int main() {
  keepMemory();
  for (const char* shape : {"one block", "ifs", "functions", "calls"})
    for (uint32_t level : {0, 2})
      for (uint32_t count : {1000, 30000, 1000000}) measure(count, shape, level);
  for (uint32_t level : {0, 2})
    for (uint32_t count : {1000, 30000, 300000}) measure(count, "chain", level);  // IL has 65,536 registers
}
