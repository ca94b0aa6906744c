// IL becomes machine code, without optimisation: time and memory an IL instruction, which must not grow with the
// program. Kernels, then pixel, geometry and hull programs with all optimisation.
#include <cstring>

#include "shader_compiler.h"
#include "sc/core/switch_list.h"

namespace {

// Sums and products of two registers; every tenth instruction is an if's, or every hundredth a loop's, whose lanes
// part. `alive` values are made in the beginning and read in the end: with 500, they have no room in registers.
std::string program(uint32_t count, const char* shape, uint32_t alive) {
  const bool ifs = !strcmp(shape, "ifs"), loops = !strcmp(shape, "loops");
  // r0 starts from the thread's own number, so it differs between lanes and the conditions on it
  // can part them. The literal l0 holds 4, 1, 2 and 3 in x, y, z and w.
  std::string text = "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 4, 1, 2, 3\n"
                     "mov r0, vAbsTidFlat.x\nmov r1, l0\n";
  // The values that stay alive begin at r10, clear of r0 and r1, which the body works with.
  auto value = [](uint32_t i) { return "r" + std::to_string(10 + i) + ".x"; };
  // Each value is three times the one before plus one, and the first comes from r0, so none is a
  // constant that could be folded away.
  for (uint32_t i = 0; i < alive; ++i)
    text += "imad " + value(i) + ", " + (i ? value(i - 1) : "r0.x") + ", l0.w, l0.y\n";
  for (uint32_t i = 0; i < count; ++i) {
    // The if, its iadd and the endif are three instructions: i += 2 and the loop's own ++i account
    // for them. From i = 0 the plain ones run from 3 to 9, and the next if comes at 10. A loop has
    // four, hence i += 3.
    if (ifs && i % 10 == 0) text += "if_logicalnz r0.x\niadd r0.x___, r0.x, l0.y\nendif\n", i += 2;
    else if (loops && i % 100 == 0)
      text += "whileloop\nbreak_logicalz r0.x\niadd r0.x___, r0.x, l0.y\nendloop\n", i += 3;
    else text += i % 2 ? "iadd r0.x___, r0.x, r1.y\n" : "imul r1._y__, r0.x, l0.z\n";
  }
  // Reading every value only here keeps them all alive across the whole body.
  for (uint32_t i = 0; i < alive; ++i) text += "iadd r0.x, r0.x, " + value(i) + "\n";
  // The store makes the result visible outside; without it the compiler could drop the sums as
  // dead.
  return text + "uav_raw_store_id(0) mem0.x___, l0.x, r0.x\nendmain\nend\n";
}

// Interpolated values, in one block or with 1,000 ifs that read a texture each.
std::string pixelProgram(uint32_t count, bool ifs) {
  std::string text =
      "il_ps_2_0\ndcl_resource_id(0)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)\n"
      "dcl_input_generic_interp(linear) v1\ndcl_output_generic o0\ndcl_literal l0, 0, 1, 2, 3\nmov r0, v1\n";
  for (uint32_t i = 0; i < count; ++i) {
    // A group is five instructions long, so groups come at least five apart: 10000 instructions
    // have one every 10, while 1000 and 100 have one every 5. The lower bound also keeps the
    // divisor from being 0 when count is below 1000.
    if (ifs && i % std::max(count / 1000, 5u) == 0)
      text +=
          "lt r1.x, r0.x, l0.z\nif_logicalnz r1.x\nsample_resource(0)_sampler(0) r2, r0.xy00\nadd r0, r0, r2\nendif\n",
          i += 4;
    else text += i % 2 ? "mad r0, r0, v1, r0.yzwx\n" : "add r0, r0.wzyx, l0\n";
  }
  return text + "mov o0, r0\nend\n";
}

// Vertices that a geometry program emits, four instructions each.
std::string geometryProgram(uint32_t emits, bool ifs) {
  // The declared maximum equals the number of rounds below, and a round emits at most one vertex,
  // so the program cannot go beyond it.
  std::string text = "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                     "dcl_max_output_vertex_count(" + std::to_string(emits) + ")\n"
                     "dcl_output_position o0\ndcl_output_generic o1\ndcl_literal l0, 0, 1, 2, 3\nmov r0, v[0][0]\n";
  for (uint32_t i = 0; i < emits; ++i) {
    if (ifs)
      text += "lt r1.x, r0.x, l0.z\nif_logicalnz r1.x\nadd r0, r0.yzwx, l0\nmov o0, r0\nmov o1, v[1][0]\nemit\nendif\n";
    else text += "add r0, r0.yzwx, l0\nmov o0, r0\nmov o1, v[1][0]\nemit\n";
  }
  return text + "end\n";
}

// Each control point is made of all that come in.
std::string hullProgram(uint32_t points) {
  // The patch has as many points coming in as going out, so one number sets both the declarations
  // and the length of the sum.
  const std::string count = std::to_string(points);
  std::string text = "il_hs_2_0\ndcl_num_icp " + count + "\ndcl_num_ocp " + count + "\ndcl_ts_domain_tri\n"
                     "dcl_ts_partition_integer\ndcl_ts_output_primitive_triangle_cw\ndcl_literal l0, 1.0, 0, 0, 0\n"
                     "hs_cp_phase\ndcl_output_generic o0\nmov r0, l0\n";
  for (uint32_t i = 0; i < points; ++i) text += "add r0, r0.yzwx, vicp[" + std::to_string(i) + "][0]\n";
  // The fork phase stays the same size for any number of points. It writes 1.0 to the three edge
  // factors and the inside factor.
  text += "mov o0, r0\nendphase\nhs_fork_phase 1\n";
  for (const char* factor : {"edge_tessfactor o0", "edge_tessfactor o1", "edge_tessfactor o2", "inside_tessfactor o3"})
    text += std::string("dcl_output_") + factor + ".x\n";
  return text + "mov o0.x, l0.x\nmov o1.x, l0.x\nmov o2.x, l0.x\nmov o3.x, l0.x\nendphase\nend\n";
}

// A vertex program that rejects triangles; the instructions stand behind the position.
std::string rejectingProgram(uint32_t count) {
  // The position is copied from v0 at once, and the long part works only on v1. So nothing behind
  // the position is needed to decide whether a triangle is rejected.
  std::string text = "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\ndcl_output_position o0\n"
                     "dcl_output_generic o1\ndcl_literal l0, 0, 1, 2, 3\nmov o0, v0\nmov r0, v1\n";
  for (uint32_t i = 0; i < count; ++i) text += i % 2 ? "mad r0, r0, v1, r0.yzwx\n" : "add r0, r0.wzyx, l0\n";
  return text + "mov o1, r0\nend\n";
}

// The values go into hwStageMode and also index kNames, so a new stage needs its name at its own
// place there; 0 and 4 are unused and stay empty.
enum Stage : uint32_t { Hull = 1, Rejecting = 2, Geometry = 3, Pixel = 5, Kernel = 6 };   // as descriptions have them
constexpr const char* kNames[] = {"", "hull", "rejecting", "geometry", "", "pixels", "IL"};

void measure(uint32_t count, const char* shape, uint32_t alive, Stage kind = Kernel, bool directly = false) {
  const bool ifs = !strcmp(shape, "ifs"), isPixel = kind == Pixel;
  // The text becomes IL once, outside the timed loop, so only the compiler is measured. The shape
  // matters to kernels, pixels and geometry; for hull and rejecting programs it is just a label in
  // the output.
  const std::vector<uint32_t> il = translate(isPixel            ? pixelProgram(count, ifs)
                                             : kind == Geometry ? geometryProgram(count, ifs)
                                             : kind == Hull     ? hullProgram(count)
                                             : kind == Rejecting ? rejectingProgram(count)
                                                                : program(count, shape, alive));
  double best = 1e12;
  uint32_t error = 0;
  // More than 10000 instructions get three runs, others five, and the first error ends them.
  for (int i = 0; i < (count > 10000 ? 3 : 5) && !error; ++i) {
    std::vector<SCShaderDescription> description(1);
    // The description keeps a pointer to these elements, so they have to live until Compile
    // returns.
    std::vector<UserDataElement> elements(64);
    SCShaderDescription& stage = description[0];
    stage.waveSize = 64;
    stage.numVGPRsAvailable = 256;
    stage.numSGPRsAvailable = 102;
    stage.numUserDataAvailable = 16;
    stage.hwStageMode = kind;
    stage.launchModeFlags = SCLaunchImmediateSupport | SCLaunchSrdTableSupport;
    stage.bufferIds[0] = 16, stage.bufferIds[5] = 18, stage.bufferIds[6] = 17;
    stage.userElementCapacity = elements.size();
    stage.userElements = elements.data();
    if (kind == Rejecting) {
      stage.mergedStage = stage.cullOutcodes = stage.cullSampleSpan = stage.cullClosestPoint = stage.setupValue = 1;
      stage.word(3701) = 4096, stage.word(3702) = 1024;
    }
    SC_SRCSHADER source = {};
    source.description = &stage;
    source.il = il.data();
    source.ilSize = 4 * il.size();
    // Kernels set bit 0, all other stages bit 2, which gives 4.
    source.u32SCOptions[0] = kind != Kernel ? 1 << 2 : 1;   // the level
    // Compile gets the address of output for each kind of stage. The union puts all the structures
    // at that address and has room for the largest.
    union {
      SCShaderOutputCS output = {};
      SCShaderOutputPS pixel;
      SCShaderOutputGS geometry;
      SCShaderOutputHS hull;
      SCShaderOutputEsGs group;
    };
    // A union can initialise only one member, and that covers the kernel's structure alone, so the
    // others are cleared by hand before the call.
    memset(&group, 0, sizeof group);
    memset(&geometry, 0, sizeof geometry), memset(&pixel, 0, sizeof pixel), memset(&hull, 0, sizeof hull);
    const SCCreateInfo info = client();
    // Starting from 0 in each run means that the printed bytes are those of the last run and not a
    // sum, while the time is that of the best run.
    bytes = 0;
    // Making the compiler and its chip is within the measured time, which weighs most on the small
    // programs.
    const auto start = std::chrono::steady_clock::now();
    sc::Compiler compiler(info, kind == Rejecting ? 7 : 4);
    compiler.CreateChip();
    // The switch has to be set before Compile to have an effect on it.
    if (directly) compiler.switches.always.Set(sc::Switch::DirectRoute);
    error = compiler.Compile(&output, &source);
    best = std::min(best, since(start));
  }
  const char* unit = kind == Geometry ? "an emit" : kind == Hull ? "a control point" : "an instruction";
  // Each value alive added one imad before the body and one iadd after it: 1000 instructions with
  // 500 alive are counted as 2000.
  count += 2 * alive;
  // An error is printed in place of the times, and main goes on with the next program.
  if (error) printf("compile: error %u for %u instructions\n", error, count);
  else printf("compile %s: %7u %-9s %3u values alive %6.0f ns %6.0f bytes %s%s\n", kNames[kind], count, shape,
              alive, best / count, double(bytes) / count, unit, directly ? ", directly" : "");
}

}  // namespace

int main() {
  keepMemory();
  for (uint32_t alive : {0, 500})
    for (const char* shape : {"in a row", "ifs", "loops"})
      for (uint32_t count : {1000u, 10000u, 100000u}) {
        measure(count, shape, alive);
        // The direct route is measured only with no values kept alive, right after the usual one,
        // so the two lines can be compared.
        if (!alive) measure(count, shape, alive, Kernel, true);
      }
  for (const char* shape : {"in a row", "ifs"})
    for (uint32_t count : {100u, 1000u, 10000u}) measure(count, shape, 0, Pixel);
  for (const char* shape : {"in a row", "ifs"})
    for (uint32_t count : {10u, 100u, 1000u}) measure(count, shape, 0, Geometry);
  for (uint32_t count : {1u, 8u, 32u}) measure(count, "in a row", 0, Hull);
  for (uint32_t count : {100u, 1000u, 10000u}) measure(count, "in a row", 0, Rejecting);
}
