// From IL to the old IR: time and memory an IL instruction, which must not grow with the program.
#include <malloc.h>

#include "sc/core/retry.h"
#include "sc/oldir/passes.h"
#include "shader_compiler.h"

using namespace sc;

namespace {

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
  return translate(text);
}

}  // namespace

int main() {
  mallopt(M_TRIM_THRESHOLD, 1 << 30), mallopt(M_MMAP_THRESHOLD, 1 << 30);   // new pages would take most of the time
  printf("IL to the old IR, an IL instruction\n%12s %9s %9s\n", "instructions", "ns", "bytes");
  for (uint32_t count : {1000u, 10000u, 100000u, 1000000u}) {
    const std::vector<uint32_t> words = program(count);
    double time = 1e18;
    for (uint32_t run = 0; run < 3 + 20000 / count; ++run) {
      BusyCompiler compiler(words);
      compiler.retry->flags = 3;
      bytes = 0;
      const auto start = std::chrono::steady_clock::now();
      ExpandIL(&compiler);
      time = std::min(time, since(start));
    }
    printf("%12u %9.0f %9.0f\n", count, time / count, double(bytes) / count);
  }
}
