// IL text to tokens, and the expansion of their macros: speed, and whether the time grows with the text and
// no faster.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "sc/interface/export_table.h"

namespace {

// Functions as the IL back end writes them: address arithmetic, loads and stores, a loop, comments.
std::string makeProgram(unsigned functions) {
  // The macro is defined once, ahead of the program, and each function calls it by its number,
  // 16383, with two inputs and one output. So the expansion has one call to replace in each
  // function.
  std::string text = "mdef(16383)_out(1)_in(2)\nmov r0, in0\nmov r1, in1\ndiv_zeroop(infinity) r0.x___, r0.x, r1.x\n"
                     "mov out0, r0\nmend\nil_cs_2_0\ndcl_cb cb0[15] ; Constant buffer that holds ABI data\n";
  for (unsigned f = 0; f < functions; ++f) {
    // One number names both the function and its literal, which keeps them unique: f = 0 gives
    // func 1024 and l1024.
    const std::string n = std::to_string(1024 + f);
    // 1000 + f % 9000 always has four digits, so with the 0x0000 before it the literal is eight
    // digits long for each f; f = 9000 starts again at 1000.
    text += "func " + n + " ; function" + n + "\n"
            "dcl_literal l" + n + ", 0x00000004, 0x00000001, 0x0000" + std::to_string(1000 + f % 9000) + ", 0xFFFFFFFC\n"
            "\tmov r1023.xyz0, vThreadGrpId0.xyz\n"
            "\tumad r1021.xyz0, r1023.xyz0, cb0[1].xyz0, r1022.xyz0\n"
            "\tishl r65.x___, r1021.x, l" + n + ".y\n"
            "\tmcall(16383)(r65.x___), (r65.x, r1021.y)\n"
            "\tiadd r66.x___, r65.x, cb1[0].x_neg(xyzw)\n"
            "\twhileloop\n"
            "\t\tuav_raw_load_id(11)_cached r1010.x___, r66.x\n"
            "\t\tmad_ieee r67.xy__, r1010.x, r67.xy, r68.xyxy_abs\n"
            "\t\tilt r69.x___, r67.x, l0.w\n"
            "\t\tbreak_logicalz r69.x\n"
            "\t\tiadd r66.x___, r66.x, l0.x\n"
            "\tendloop\n"
            "\tuav_raw_store_id(11) mem0.xy__, r66.x, r67.xy\n"
            "ret\nendfunc ; function" + n + "\n";
  }
  return text + "end\n";
}

struct Client { std::vector<uint32_t> tokens; };

// The expanded IL is also allocated through this and released with free in main, so it has to stay
// with malloc.
void* allocate(void*, uint32_t size) { return malloc(size); }
void release(void*, void* block) { free(block); }
int print(void*, const char*, ...) { return 0; }
// The size is in bytes, hence the division by 4. The words are copied, and assign replaces what an
// earlier run left, so repeated runs do not pile up tokens.
int deliver(void* client, const void* data, uint32_t size) {
  const auto* words = static_cast<const uint32_t*>(data);
  static_cast<Client*>(client)->tokens.assign(words, words + size / 4);
  return 0;
}

// The best time in seconds.
template <class Work>
double best(unsigned runs, Work work) {
  double least = 1e9;
  while (runs--) {
    const auto start = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    if (time.count() < least) least = time.count();
  }
  return least;
}

}  // namespace

int main() {
  SCExportTable sc;
  SCGetExportFunctions(&sc);
  printf("IL text to tokens, and macros expanded\n%10s %10s %10s %10s %14s %10s %14s\n", "functions", "text KB", "ms",
         "MB/s", "ns a function", "macros ms", "ns a function");
  for (unsigned functions : {10u, 100u, 1000u, 10000u}) {
    const std::string text = makeProgram(functions);
    // The size counts the terminating zero too. The source points into text, which has to live as
    // long as it is used.
    const xlt_source source = {text.c_str(), uint32_t(text.size() + 1)};
    Client client;
    const xlt_client_callbacks callbacks = {0, &client, allocate, release, print, deliver, 0};
    // Small programs run more often: 10 functions give 2003 runs, 10000 give 5.
    const unsigned runs = 20000 / functions + 3;
    bool good = true;
    const double translation = best(runs, [&] {
      uint8_t flags[2];
      // Here an answer other than 0 is success, while the expansion below reports success with a
      // status of 0. After a failure the && skips the remaining translations.
      good = good && sc.SCTranslateIlText(&source, &callbacks, &flags[0], &flags[1]);
    });
    // This works on the tokens that the last translation delivered, so it has to come second.
    // Their number is passed in words, not bytes, and the free in each run is part of the time.
    const double expansion = best(runs, [&] {
      SCExpandResult result;
      sc.SCExpandIlMacros(&client, client.tokens.data(), client.tokens.size(), allocate, 0, &result);
      good = good && !result.status;
      free(result.il);
    });
    // Both results are checked before the row is printed, so a failed run ends the program with 1
    // and shows no times.
    if (!good) return 1;
    printf("%10u %10.1f %10.3f %10.0f %14.0f %10.3f %14.0f\n", functions, text.size() / 1e3, translation * 1e3,
           text.size() / translation / 1e6, translation / functions * 1e9, expansion * 1e3,
           expansion / functions * 1e9);
  }
}
