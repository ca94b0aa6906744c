// What it saves to reject triangles before they are drawn: half of them lie outside, and 200 instructions of the vertex
// program stand behind the position. Instructions that its waves execute, with the test and without.
#include <cstdio>

#include "tools/drawing.h"

int main() {
  std::string text = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\ndcl_output_generic o1\n"
                     "mov o0, v0\nmov r0, v0\n";
  for (uint32_t i = 0; i < 50; ++i) text += "mad r0, r0, v0, r0.yzwx\n";          // four channels each
  text += "mov o1, r0\nend\nil_ps_2_0\ndcl_input_generic_interp(linear) v1\ndcl_output_generic o0\nmov o0, v1\nend\n";
  std::string triangles = "f32[]:";
  for (uint32_t i = 0; i < 850; ++i) triangles += i % 2 ? "2,0,0,1,3,0,0,1,2,1,0,1," : "-1,-1,0,1,0,-1,0,1,-1,0,0,1,";
  triangles.pop_back();
  uint64_t executed[2];
  for (bool tests : {false, true}) {
    Drawing::Settings settings;
    settings.words = {{3687, 1}, {3695, 1}, {3692, tests}};
    std::vector<Argument> arguments = {Argument(triangles)};
    Drawing drawing(7, text, settings);
    drawing.draw(arguments);
    executed[tests] = drawing.vertexWork.instructions;
    printf("%s: %llu instructions, %s\n", tests ? "with the test" : "without tests",
           static_cast<unsigned long long>(executed[tests]), drawing.whatIsLeft().c_str());
  }
  printf("saved: %.0f %%\n", 100 - 100.0 * executed[true] / executed[false]);
}
