// From IL to the old IR: time and memory an IL instruction, which must not grow with the program.
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/oldir/passes.h"
#include "sc/target/target_info.h"

using namespace sc;

namespace {

uint64_t bytes;

void* allocate(void*, uint32_t size) { return bytes += size, malloc(size); }
void release(void*, void* block) { free(block); }
int ignore(void*, const char*, ...) { return 0; }

SCCreateInfo client() {
  SCCreateInfo info = {};
  info.allocate = allocate;
  info.free = [](void*, void* block) { return free(block), 0; };
  return info;
}

// Twenty instructions as the IL back end writes them, again and again.
const char kBody[] = R"(whileloop
ilt r69.x___, r67.x, l0.w
break_logicalz r69.x
if_logicalnz r66.x
imad r65.xyz0, vThreadGrpId0.xyz, cb0[1].xyz0, r65.xyz0
ishl r65.x___, r65.x, l0.y
else
mad_ieee r67.xy__, r66.x, r67.xy, r68.xyxy_abs
endif
iadd r66.x___, r65.x, cb1[0].x_neg(xyzw)
uav_raw_load_id(11) r66.x___, r66.x
call 1
mov r68, r66.xyz1
mov x0[r66.x], r68
div_zeroop(infinity) r68, r68, r67
lds_load_id(1) r65.x, r66.x
itof r68, r68
endloop
mul r67, r67, r68
uav_raw_store_id(11) mem0.xy__, r66.x, r67.xy
)";

std::vector<uint32_t> program(uint32_t count) {
  std::string text = "il_cs_2_0\ndcl_cb cb0[15]\ndcl_cb cb1[15]\ndcl_lds_id(1) 1024\ndcl_raw_uav_id(11)\n"
                     "dcl_indexed_temp_array x0[64]\ndcl_literal l0, 1, 2, 3, 4\n";
  for (uint32_t i = 0; i < count / 20; ++i) text += kBody;
  text += "endmain\nfunc 1\niadd r66, r66, r65\nret\nendfunc\nend\n";
  const xlt_source source = {text.c_str(), uint32_t(text.size() + 1)};
  std::vector<uint32_t> words;
  const xlt_client_callbacks callbacks = {
      0, &words, allocate, release, ignore,
      [](void* result, const void* data, uint32_t size) {
        const uint32_t* begin = static_cast<const uint32_t*>(data);
        static_cast<std::vector<uint32_t>*>(result)->assign(begin, begin + size / 4);
        return 0;
      }, 0};
  uint8_t flags[2];
  SCExportTable table;
  SCGetExportFunctions(&table);
  if (!table.SCTranslateIlText(&source, &callbacks, &flags[0], &flags[1])) exit(1);
  return words;
}

}  // namespace

int main() {
  mallopt(M_TRIM_THRESHOLD, 1 << 30), mallopt(M_MMAP_THRESHOLD, 1 << 30);   // new pages would take most of the time
  printf("IL to the old IR, an IL instruction\n%12s %9s %9s\n", "instructions", "ns", "bytes");
  for (uint32_t count : {1000u, 10000u, 100000u, 1000000u}) {
    const std::vector<uint32_t> words = program(count);
    double time = 1e18;
    for (uint32_t run = 0; run < 3 + 20000 / count; ++run) {
      Compiler compiler(client(), 4);
      SCShaderDescription description = {};
      description.waveSize = 64;
      SC_SRCSHADER input = {};
      SCShaderOutputCS output = {};
      input.description = &description;
      input.il = words.data(), input.ilSize = uint32_t(4 * words.size());
      compiler.stageInputs[SCStageCS] = &input;
      compiler.stageOutputs[3] = &output;
      compiler.switches.currentStage = SCStageCS;
      compiler.CreateChip();
      compiler.targetInfo = SCTargetInfo::Create(&compiler);
      compiler.shaderInfo = SCShaderInfo::Create(&compiler);
      compiler.retry->flags = 3;
      bytes = 0;
      const auto start = std::chrono::steady_clock::now();
      ExpandIL(&compiler);
      time = std::min(time, std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count());
    }
    printf("%12u %9.0f %9.0f\n", count, time / count, double(bytes) / count);
  }
}
