// Peephole rules: time and memory an instruction, which must not grow with the program. Nor may the first compile on a
// handle take longer for them than the second.
#include "sc/core/cfg.h"
#include "sc/core/pipeline.h"
#include "sc/compile_il.h"
#include "shader_compiler.h"

namespace {

double spent;             // by the step, in nanoseconds
uint64_t asked, insts;    // bytes; instructions in front of it
const sc::PipelineStep* measured;

void measure(sc::Compiler* compiler) {
  insts = 0;
  for (sc::SCBlock* block : compiler->cfg->blocks)
    for (sc::SCInst* inst : block->insts) (void)inst, ++insts;
  const uint64_t before = bytes;
  const auto start = std::chrono::steady_clock::now();
  measured->run(compiler);
  spent = since(start), asked = bytes - before;
}

// The steps up to these rules.
std::vector<sc::PipelineStep> stepsToRules() {
  std::vector<sc::PipelineStep> steps;
  const auto add = [&](const auto& self, const sc::PipelineStep* list) -> bool {
    for (; list->name; ++list) {
      if (list->inner) {
        if (self(self, list->inner)) return true;
        continue;
      }
      steps.push_back(*list);
      if (std::string(list->name) != "apply peephole rules") continue;
      measured = list;
      steps.back().run = measure;
      return true;
    }
    return false;
  };
  add(add, sc::kPipeline);
  steps.push_back({});
  return steps;
}

// What stands there again and again, and what around all of it. Values come from memory, so that no step knows them.
struct Shape {
  const char *name, *before, *each, *after;
};
constexpr Shape kShapes[] = {
    {"one block", "", "iadd r0.x, r0.x, r1.y\nishl r1.y, r0.x, l0.z\niand r1.z, r1.y, l0.w\nior r0.x, r0.x, r1.z\n",
     ""},
    {"ifs", "", "ilt r2.x, r0.x, r1.y\nif_logicalnz r2.x\niadd r0.x, r0.x, l0.w\nixor r1.y, r0.x, r1.y\nendif\n", ""},
    {"breaks", "whileloop\n", "ieq r2.x, r0.x, r1.y\nbreak_logicalnz r2.x\niadd r0.x, r0.x, r1.z\n", "endloop\n"},
    {"one factor", "", "imul r0.x, r1.w, r0.x\n", ""},
    {"exclusive-ors", "", "ixor r0.x, r0.x, r1.x\nixor r1.x, r1.x, r0.x\n", ""},
};

void run(const Shape& shape, uint32_t count) {
  std::string text = "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 0, 1, 2, 3\n"
                     "uav_raw_load_id(0) r0, vAbsTidFlat.x\nuav_raw_load_id(0) r1, l0.x\n";
  const std::string each = shape.each;
  const uint32_t size = std::count(each.begin(), each.end(), '\n');
  text += shape.before;
  for (uint32_t i = 0; i < count; i += size) text += each;
  const std::vector<uint32_t> il =
      translate(text + shape.after + "iadd r0.x, r0.x, r1.x\nuav_raw_store_id(0) mem0.x, l0.x, r0.x\nendmain\nend\n");
  static const std::vector<sc::PipelineStep> steps = stepsToRules();
  double best = 1e12, first = 0;
  for (int i = 0; i < 3; ++i) {
    std::vector<SCShaderDescription> description(1);
    std::vector<UserDataElement> elements(64);
    sctest::DescribeStage(description[0], elements, 6);
    SC_SRCSHADER source = {};
    source.description = description.data();
    source.il = il.data(), source.ilSize = 4 * il.size();
    source.u32SCOptions[0] = 1 << 2;   // the level
    SCShaderOutputCS output = {};
    sc::Compiler compiler(client(), 4);
    compiler.CreateChip();
    compiler.pipeline = steps.data();
    insts = 0;
    compiler.Compile(&output, &source);
    if (!insts) exit(1);
    if (!i) first = spent;
    best = std::min(best, spent);
  }
  printf("  %-14s %7u: %6.0f ns, first time %6.0f ns, %5.0f bytes\n", shape.name, unsigned(insts), best / insts,
         first / insts, double(asked) / insts);
}

}  // namespace

int main() {
  keepMemory();
  puts("Peephole rules, an instruction");
  for (const Shape& shape : kShapes)
    for (uint32_t count : {1000, 10000, 100000}) run(shape, count);
}
