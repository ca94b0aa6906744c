// How good GPU code is, and what each step of the shader compiler costs.
//
//     bench_gpu_code                               all kernels at levels 0 and 2, then on all chips, then the time of
//                                                  each step
//     bench_gpu_code -a                            … on all chips only: what stands out has a reason, or is a fault
//     bench_gpu_code NAME...                       also at level 2 without these steps of the pipeline and switches
//     bench_gpu_code NAME... -- OWN...             what the steps OWN gain where the others are missing
//     bench_gpu_code -p PASS,...                   what passes over LLVM IR gain, named by their arguments
//
// Kernels are the files of bench/kernels/gpu: IL text, with a comment that says what build/run takes for it. They run
// on Hestel, or the family that CHIP names, in the tests' executor; OPTIONS adds some to those of level 2. Buffers that
// aren't 0 get random contents, always the same. Figures are those of all waves, times those of one wave. For passes
// and for all chips, kernels are compiled from OpenCL C, bench/kernels/ten.cl and more.cl; for passes with pointers of
// 64 bits.
#include <math.h>
#include <time.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <random>
#include <sstream>

#include "sc/compile_il.h"
#include "sc/core/pipeline.h"
#include "sc/core/switch_list.h"
#include "sc/families.h"
#include "sc/judge.h"
#include "shader_compiler.h"
#include "tools/gpu_module.h"
#include "vtc.h"

namespace {

// ---- What is left out

using Names = std::set<std::string>;   // of steps and switches

bool isSwitch(const std::string& name, sc::SwitchSet* set) {
  sctest::NamedSwitches named;
  if (!named.TurnOn(name)) return false;
  for (uint32_t options : named.options)
    if (options) return false;
  set->Add(named.switches);
  return true;
}

sc::SwitchSet off;

// All steps but the named ones; the named switches go off before the first one runs.
sctest::Steps stepsWithout(const Names& names) {
  off = {};
  for (const std::string& name : names) isSwitch(name, &off);
  sctest::Steps steps = sctest::StepsWithout(names);
  const auto turnOff = [](sc::Compiler* c) {
    for (uint32_t s = 0; s < sc::kSwitchCount; ++s)
      if (off.Test(sc::Switch(s))) c->switches.ClearSwitch(sc::Switch(s));
  };
  steps.insert(steps.begin(), {"turn switches off", [](sc::Compiler*) { return true; }, false, turnOff});
  return steps;
}

// ---- Kernels

struct Figures {
  std::string name;
  sctest::Executor::Counts counts;
  uint32_t waves, vectors, scalars, privateBytes;
  double shared;
};

uint32_t chosenFamily() {
  const char* chip = getenv("CHIP");
  return GpuKernel::familyOf(chip ? chip : "hestel");
}

std::string contentsOf(const std::filesystem::path& file) {
  std::ifstream in(file);
  return {std::istreambuf_iterator<char>(in), {}};
}

// IL text of all kernels that we have as OpenCL C, without some passes.
std::string compileKernels(uint32_t family, bool widePointers, std::string passes) {
  const std::string text = contentsOf(TEN_KERNELS) + contentsOf(MORE_KERNELS);
  std::replace(passes.begin(), passes.end(), ',', ':');
  const TargetInfo target = vtcGetTargetInfo(widePointers ? "zoril64" : "zoril", chipOf(family), nullptr);
  CompilerHandle* const compiler = vtcCompilerInit(nullptr, nullptr);
  BinaryHandle* const binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
  vtcInsertSection(compiler, binary, text.data(), text.size(), VTC_SEC_SOURCE);
  const std::string options = passes.empty() ? "" : "-Wb,-leave-out=" + passes;
  if (vtcCompile(compiler, binary, options.c_str(), VTC_TYPE_OPENCL, VTC_TYPE_CG, nullptr))
    throw std::runtime_error(vtcGetCompilerLog(compiler));
  size_t size;
  const auto* il = static_cast<const char*>(vtcExtractSection(compiler, binary, &size, VTC_SEC_CG, nullptr));
  const std::string result(il, size);
  vtcBinaryFini(binary);
  vtcCompilerFini(compiler);
  return result;
}

bool hasKernel(const std::string& compiled, const std::filesystem::path& file) {
  return compiled.find("__OpenCL_" + file.stem().string() + "_kernel") != std::string::npos;
}

// `compiled`: IL text that has this kernel, too. Null: that of the file counts.
Figures measure(const std::filesystem::path& file, uint32_t family, const char* options, const Names& without,
                const std::string* compiled) {
  const std::string il = contentsOf(file), mark = "\n; -g";
  const size_t comment = il.find(mark);
  if (comment == il.npos) throw std::runtime_error(file.string() + " doesn't say what it runs with");
  std::string word;
  std::array<uint32_t, 3> global = {1, 1, 1}, local = {1, 1, 1};
  std::vector<Argument> arguments;
  std::mt19937 random(1);
  for (std::istringstream words(il.substr(comment + 2, il.find('\n', comment + 1) - comment - 2)); words >> word;) {
    if (word == "-g" || word == "-l") {
      std::array<uint32_t, 3>& size = word == "-g" ? global : local;
      words >> word;
      sscanf(word.c_str(), "%u,%u,%u", &size[0], &size[1], &size[2]);
      continue;
    }
    Argument& a = arguments.emplace_back(word);
    if (a.kind != Argument::Buffer || std::count(a.data.get(), a.data.get() + a.size, 0) == ptrdiff_t(a.size)) continue;
    for (size_t i = 0; i < a.size; i += 4) {
      const uint32_t bits = random();
      const float fraction = (bits >> 8) * 0x1p-24f;
      if (a.type == 'f') memcpy(a.data.get() + i, &fraction, 4);
      else memcpy(a.data.get() + i, &bits, 4);
    }
  }
  const sctest::Steps steps = stepsWithout(without);
  GpuKernel kernel = compiled          ? kernelOf(family, *compiled, file.stem(), options)
                     : isGpuModule(il) ? kernelOf(family, il, "", options, {}, steps.data())
                                       : GpuKernel(family, il, options, {}, steps.data());
  kernel.run(arguments, global, local);
  const SCShaderOutputCS& output = kernel.output();
  return {file.stem(), kernel.counts, kernel.waves, output.NumVgprs, output.NumSgprs, 4 * output.ScratchSize,
          kernel.sharedCycles()};
}

std::vector<std::filesystem::path> kernelFiles() {
  std::vector<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::directory_iterator(GPU_KERNELS)) files.push_back(entry.path());
  std::sort(files.begin(), files.end());
  return files;
}

std::vector<Figures> measureAll(const char* title, const char* options, const Names& without,
                                const std::string* compiled = nullptr) {
  printf(
      "%-22s instructions  copies  memory   local  scalar private    issued     alone    shared  VGPRs SGPRs  private "
      "bytes\n",
      title);
  std::vector<Figures> all;
  for (const std::filesystem::path& file : kernelFiles()) {
    if (compiled && !hasKernel(*compiled, file)) continue;
    const Figures f = measure(file, chosenFamily(), options, without, compiled);
    const auto number = [](uint64_t n) { return (unsigned long long)n; };
    printf("  %-20s %12llu %7llu %7llu %7llu %7llu %7llu %9llu %9llu %9.0f %6u %5u %13u\n", f.name.c_str(),
           number(f.counts.instructions), number(f.counts.copies), number(f.counts.memory), number(f.counts.local),
           number(f.counts.scalar), number(f.counts.privateMemory), number(f.counts.issued / f.waves),
           number(f.counts.alone / f.waves), f.shared, f.vectors, f.scalars, f.privateBytes);
    all.push_back(f);
  }
  return all;
}

// The time of a wave alone in the best column, and how many times as long it takes in each. IL programs written by hand
// have pointers of 32 bits.
void compareChips(const char* options) {
  printf("%-22s %9s", "a wave alone", "best");
  std::vector<std::string> compiled[2];
  for (bool wide : {false, true}) {
    if (wide) printf(" |");
    for (uint32_t i = 0; i < kFamilyCount; ++i) {
      compiled[wide].push_back(compileKernels(i + 1, wide, ""));
      printf(" %9s", (kFamilies[i] + (wide ? "64" : "")).c_str());
    }
  }
  puts("");
  for (const std::filesystem::path& file : kernelFiles()) {
    const bool isCompiled = hasKernel(compiled[0][0], file);
    std::vector<uint64_t> cycles;
    for (const auto& ofWidth : compiled)
      for (uint32_t i = 0; i < kFamilyCount && (isCompiled || cycles.size() < kFamilyCount); ++i) {
        const Figures f = measure(file, i + 1, options, {}, isCompiled ? &ofWidth[i] : nullptr);
        cycles.push_back(f.counts.alone / f.waves);
      }
    const uint64_t best = *std::min_element(cycles.begin(), cycles.end());
    printf("  %-20s %9llu", file.stem().c_str(), (unsigned long long)best);
    for (size_t column = 0; column < cycles.size(); ++column)
      printf("%s %9.2f", column == kFamilyCount ? " |" : "", double(cycles[column]) / best);
    puts("");
  }
}

// Means of what is left: geometric ones, but for copies, of which none may be.
void compare(const char* title, const std::vector<Figures>& before, const std::vector<Figures>& now) {
  uint32_t withCopies = 0;
  double instructions = 0, copies = 0, issued = 0, alone = 0, shared = 0;
  printf("%s\n", title);
  for (size_t i = 0; i < now.size(); ++i) {
    const sctest::Executor::Counts &a = before[i].counts, &b = now[i].counts;
    instructions += log(double(b.instructions) / a.instructions);
    if (a.copies) copies += double(b.copies) / a.copies, ++withCopies;
    issued += log(double(b.issued) / a.issued);
    alone += log(double(b.alone) / a.alone);
    shared += log(now[i].shared / before[i].shared);
    if (b.alone > a.alone || now[i].shared > before[i].shared)
      printf("  %s takes longer: alone %.3f, shared %.3f\n", now[i].name.c_str(), double(b.alone) / a.alone,
             now[i].shared / before[i].shared);
  }
  const auto mean = [&](double logs) { return exp(logs / now.size()); };
  printf("  on average: instructions %.3f, copies %.3f, issued %.3f, alone %.3f, shared %.3f\n", mean(instructions),
         copies / withCopies, mean(issued), mean(alone), mean(shared));
}

// ---- Steps

// About so many instructions of IL.
std::string program(const std::string& shape, uint32_t count) {
  std::string text = "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 4, 1, 2, 3\n"
                     "mov r0, vAbsTidFlat.x\nmov r1, l0\nuav_raw_load_id(0) r2.x___, r0.x\n";
  const auto work = [&text](uint32_t n) {
    for (uint32_t i = 0; i < n; ++i) text += i % 2 ? "iadd r0.x___, r0.x, r1.y\n" : "imul r1._y__, r0.x, l0.z\n";
  };
  constexpr uint32_t kDepth = 100;
  if (shape == "one block") work(count);
  for (uint32_t i = 0; shape == "ifs" && i < count / 10; ++i) {
    text += "if_logicalnz r0.x\niadd r0.x___, r0.x, l0.y\nendif\n";
    work(7);
  }
  if (shape == "nested loops") {
    for (uint32_t i = 0; i < kDepth; ++i) text += "whileloop\nbreak_logicalz r0.x\n", work(count / kDepth - 3);
    for (uint32_t i = 0; i < kDepth; ++i) text += "endloop\n";
  }
  for (uint32_t i = 0; shape == "loops in a row" && i < count / 10; ++i) {   // of unknown rounds
    text += "whileloop\nbreak_logicalz r0.x\n";
    work(6);
    text += "iadd r0.x___, r0.x, l0.y\nendloop\n";
  }
  for (uint32_t i = 0; shape == "loads" && i < count / 3; ++i)               // each from an address of its own
    text += "imul r0.x___, r0.x, l0.w\nuav_raw_load_id(0) r3.x___, r0.x\nixor r1.x___, r1.x, r3.x\n";
  if (shape == "delay line") {                 // values that start alike, and each round get the next one's
    const uint32_t values = count / 3;
    const auto value = [](uint32_t i) { return "r" + std::to_string(10 + i) + ".x"; };
    for (uint32_t i = 0; i < values; ++i) text += "mov " + value(i) + "___, l0.z\n";
    text += "whileloop\nbreak_logicalz r0.x\n";
    for (uint32_t i = 0; i + 1 < values; ++i) text += "mov " + value(i) + "___, " + value(i + 1) + "\n";
    text += "mov " + value(values - 1) + "___, r0.x\niadd r0.x___, r0.x, " + value(0) + "\nendloop\n";
    for (uint32_t i = 0; i < values; ++i) text += "ixor r0.x___, r0.x, " + value(i) + "\n";
  }
  for (uint32_t i = 0; shape == "one value read" && i < count; ++i) text += "ixor r0.x___, r0.x, r2.x\n";
  const char* const kHalves[] = {"f16fma r4.xy__, r4.xyxx, r5.xyxx, l0.yzyy\n", "f16mul r5.xy__, r4.xyxx, r5.yxyy\n",
                                 "f16add r4.xy__, r4.xyxx, r5.xyxx\n"};
  if (shape.substr(0, 6) == "halves") text += "mov r4, r2.x\nmov r5, r2.x\n";
  for (uint32_t i = 0; shape == "halves" && i < count / 2; ++i) text += kHalves[i % 3];
  for (uint32_t i = 0; shape == "halves in ifs" && i < count / 10; ++i)
    text += std::string("if_logicalnz r4.x\n") + kHalves[0] + kHalves[1] + "endif\n" + kHalves[i % 3] + kHalves[1];
  for (uint32_t i = 0; shape == "halves of one kind" && i < count / 4; ++i)   // each could pair with each
    text += "imad r2.x___, r2.x, l0.z, l0.w\nf16mul r4.x___, r2.x, r2.x\nixor r0.x___, r0.x, r4.x\n";
  if (shape.substr(0, 15) == "private element") {   // each is written and read, one after the other
    constexpr uint32_t kElements = 4000, kFirst = 100;
    text += "dcl_typeless_uav_id(8)_stride(4)_length(" + std::to_string(4 * kElements) + ")_access(private)\n";
    if (shape != "private elements")
      text += "uav_raw_store_id(8) mem0.x, r0.x, r0.x\n";  // to a place of the lane's own
    for (uint32_t i = 0; i < count / 3; ++i) {
      const std::string place = "l" + std::to_string(kFirst + i % kElements);
      if (i < kElements) text += "dcl_literal " + place + ", " + std::to_string(4 * i) + ", 0, 0, 0\n";
      if (shape == "private elements in ifs" && i % 4 == 0) text += "if_logicalnz r0.x\n";
      text += "uav_raw_store_id(8) mem0.x, " + place + ".x, r0.x\niadd r0.x___, r0.x, r1.y\n";
      if (shape == "private elements in ifs" && i % 4 == 0) text += "endif\n";
      text += "uav_raw_load_id(8) r2.x___, " + place + ".x\nixor r0.x___, r0.x, r2.x\n";
    }
  }
  if (shape == "loads") text += "ixor r0.x___, r0.x, r1.x\n";
  if (shape == "halves" || shape == "halves in ifs") text += "ixor r0.x___, r4.x, r4.y\n";
  return text + "uav_raw_store_id(0) mem0.x___, l0.x, r0.x\nendmain\nend\n";
}

struct Cost {   // of an instruction
  double time = 1e12, bytes = 0;
};

// Stands in front of each step.
struct Note {
  double time;          // that this thread has worked, in nanoseconds
  size_t allocations;
};
std::vector<Note> notes;
const sctest::Client* client;
void note(sc::Compiler*) {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  notes.push_back({now.tv_sec * 1e9 + now.tv_nsec, client->sizes.size()});
}

std::vector<Cost> measureSteps(const sctest::Steps& steps, const std::string& shape, uint32_t count) {
  sctest::Steps noted;
  for (const sc::PipelineStep& step : steps) {
    noted.push_back({"note", [](sc::Compiler*) { return true; }, false, note});
    noted.push_back(step);
  }
  const std::vector<uint32_t> il = translate(program(shape, count));
  std::vector<Cost> best(steps.size() - 1);
  for (int run = 0; run < (count > 10000 ? 2 : 5); ++run) {
    sctest::IlCompile compile;
    compile.verifies = false;
    compile.pipeline = noted.data();
    client = &compile.client;
    notes.clear();
    if (const uint32_t error = compile.Run(7, il, 2)) {
      printf("%s, %u instructions: error %u in \"%s\"\n", shape.c_str(), count, error, compile.step.c_str());
      return {};
    }
    for (size_t i = 0; i < best.size(); ++i) {
      const double time = (notes[i + 1].time - notes[i].time) / count;
      if (time >= best[i].time) continue;
      const uint32_t* sizes = client->sizes.data();
      const double asked = std::accumulate(sizes + notes[i].allocations, sizes + notes[i + 1].allocations, 0.0);
      best[i] = {time, asked / count};
    }
  }
  return best;
}

void measureSteps() {
  const sctest::Steps steps = sctest::StepsWithout({});
  for (const char* shape : {"one block", "ifs", "loops in a row", "nested loops", "delay line", "loads",
                            "one value read", "halves", "halves in ifs", "halves of one kind", "private elements",
                            "private elements of an array", "private elements in ifs"}) {
    std::vector<std::vector<Cost>> all;
    for (uint32_t count : {1000, 10000, 100000}) all.push_back(measureSteps(steps, shape, count));
    printf("%-42s %18s %18s %18s\n", shape, "1,000 instructions", "10,000", "100,000");
    for (size_t i = 0; i + 1 < steps.size(); ++i) {
      const auto takesTime = [i](const std::vector<Cost>& column) { return !column.empty() && column[i].time >= 0.3; };
      if (!steps[i].run || std::none_of(all.begin() + 1, all.end(), takesTime)) continue;
      printf("  %-40s", steps[i].name);
      for (const std::vector<Cost>& column : all)
        if (!column.empty()) printf(" %7.1f ns %5.0f B", column[i].time, column[i].bytes);
      puts("");
    }
  }
}

}  // namespace

int main(int argc, char** argv) {
  keepMemory();
  Names others, all;
  bool hasOwn = false;
  const std::string passes = argc == 3 && !strcmp(argv[1], "-p") ? argv[2] : "";
  const bool onlyChips = argc == 2 && !strcmp(argv[1], "-a");
  for (int i = 1; i < argc && passes.empty() && !onlyChips; ++i) {
    const std::string name = argv[i];
    sc::SwitchSet ignored;
    if (name == "--") {
      hasOwn = true;
    } else if (!sc::FindStep(argv[i]) && !isSwitch(name, &ignored)) {
      fprintf(stderr, "there is no step or switch %s\n", argv[i]);
      return 1;
    } else {
      all.insert(name);
      if (!hasOwn) others.insert(name);
    }
  }
  try {
    if (!passes.empty()) {
      const std::string il[] = {compileKernels(chosenFamily(), true, passes), compileKernels(chosenFamily(), true, "")};
      const std::vector<Figures> without = measureAll("without them", "-O2", {}, &il[0]);
      compare("what they leave", without, measureAll("with them", "-O2", {}, &il[1]));
      return 0;
    }
    const char* more = getenv("OPTIONS");
    const std::string level2 = std::string("-O2 ") + (more ? more : "");
    if (onlyChips) return compareChips(level2.c_str()), 0;
    measureAll("level 0", "-O0", {});
    const std::vector<Figures> best = measureAll("level 2", level2.c_str(), {});
    if (all.empty()) return compareChips(level2.c_str()), measureSteps(), 0;
    const std::vector<Figures> without = measureAll("level 2 without them", level2.c_str(), all);
    if (hasOwn) compare("what the last ones leave", without, measureAll("only the last ones", level2.c_str(), others));
    else compare("what they leave", without, best);
  } catch (const std::exception& problem) {
    fprintf(stderr, "%s\n", problem.what());
    return 1;
  }
}
