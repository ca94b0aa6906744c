// IL becomes machine code, without optimisation: time and memory an IL instruction, which must not grow with the program.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "sc/core/compiler.h"
#include "sc/interface/export_table.h"

namespace {

uint64_t bytes;
std::vector<uint32_t> code;

SCCreateInfo client() {
  SCCreateInfo info = {};
  info.allocate = [](void*, uint32_t size) -> void* { return bytes += size, malloc(size); };
  info.free = [](void*, void* block) { return free(block), 0; };
  info.allocateCode = [](void*, uint32_t size, void*) -> void* { return code.resize(size / 4), code.data(); };
  return info;
}

int print(void*, const char* format, ...) { return puts(format); }

std::vector<uint32_t> translate(const std::string& text) {
  SCExportTable table;
  SCGetExportFunctions(&table);
  std::vector<uint32_t> words;
  const xlt_source source = {text.c_str(), uint32_t(text.size() + 1)};
  xlt_client_callbacks callbacks = {};
  callbacks.client = &words;
  callbacks.allocate = [](void*, uint32_t size) { return malloc(size); };
  callbacks.free = [](void*, void* block) { free(block); };
  callbacks.print = print;
  callbacks.deliver_output = [](void* client, const void* data, uint32_t size) {
    const auto* from = static_cast<const uint32_t*>(data);
    static_cast<std::vector<uint32_t>*>(client)->assign(from, from + size / 4);
    return 0;
  };
  uint8_t a = 2, b = 2;
  table.SCTranslateIlText(&source, &callbacks, &a, &b);
  return words;
}

// Sums and products of two registers; with ifs, every tenth instruction is an if's, whose lanes part.
std::string program(uint32_t count, bool ifs) {
  std::string text = "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 4, 1, 2, 3\n"
                     "mov r0, vAbsTidFlat.x\nmov r1, l0\n";
  for (uint32_t i = 0; i < count; ++i) {
    if (ifs && i % 10 == 0) text += "if_logicalnz r0.x\niadd r0.x___, r0.x, l0.y\nendif\n", i += 2;
    else text += i % 2 ? "iadd r0.x___, r0.x, r1.y\n" : "imul r1._y__, r0.x, l0.z\n";
  }
  return text + "uav_raw_store_id(0) mem0.x___, l0.x, r0.x\nendmain\nend\n";
}

void measure(uint32_t count, bool ifs) {
  const std::vector<uint32_t> il = translate(program(count, ifs));
  double best = 1e9;
  uint32_t error = 0;
  for (int i = 0; i < 5 && !error; ++i) {
    std::vector<SCShaderDescription> description(1);
    std::vector<UserDataElement> elements(64);
    SCShaderDescription& stage = description[0];
    stage.waveSize = 64;
    stage.numVGPRsAvailable = 256;
    stage.numSGPRsAvailable = 102;
    stage.numUserDataAvailable = 16;
    stage.hwStageMode = 6;
    stage.launchModeFlags = SCLaunchImmediateSupport | SCLaunchSrdTableSupport;
    stage.bufferIds[0] = 16, stage.bufferIds[5] = 18, stage.bufferIds[6] = 17;
    stage.userElementCapacity = elements.size();
    stage.userElements = elements.data();
    SC_SRCSHADER source = {};
    source.description = &stage;
    source.il = il.data();
    source.ilSize = 4 * il.size();
    source.u32SCOptions[0] = 1;                     // level 0
    SCShaderOutputCS output = {};
    const SCCreateInfo info = client();
    bytes = 0;
    const auto start = std::chrono::steady_clock::now();
    sc::Compiler compiler(info, 4);
    compiler.CreateChip();
    error = compiler.Compile(&output, &source);
    best = std::min(best, std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count());
  }
  if (error) printf("compile: error %u for %u instructions\n", error, count);
  else printf("compile IL: %7u %-9s %6.0f ns %6.0f bytes an instruction\n", count, ifs ? "with ifs" : "in a row",
              best / count, double(bytes) / count);
}

}  // namespace

int main() {
  for (uint32_t count : {1000u, 10000u, 100000u}) measure(count, false);
  for (uint32_t count : {1000u, 10000u, 100000u}) measure(count, true);
}
