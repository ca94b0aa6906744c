// What Hestel adds to compiles: a vertex program in front of a geometry program, compiled as one; pixels that take
// turns; batches of vertices. Time and memory an IL instruction, which must not grow with the program.
#include <cstring>

#include "shader_compiler.h"
#include "sc/core/switch_list.h"

namespace {

// The values index `kNames`, so both lists must keep the same order.
enum Shape { Pair, Ordered, Batch };
constexpr const char* kNames[] = {"a pair", "an ordered section", "a batch of 4"};

// Alternates additions and multiply-adds, each reading the one before through a swizzle, so that
// they form one chain. `count` covers only these, not the declarations and moves around them.
std::string vertexProgram(uint32_t count) {
  std::string text = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\ndcl_literal l0, 0, 1, 2, 3\nmov r0, v0\n";
  for (uint32_t i = 0; i < count; ++i) text += i % 2 ? "mad r0, r0, v0, r0.yzwx\n" : "add r0, r0.wzyx, l0\n";
  return text + "mov o0, r0\nend\n";
}
// The ordered section opens before the load and closes after the store, so all the arithmetic
// between them lies inside it and the section grows with `count`.
std::string pixelProgram(uint32_t count) {
  std::string text = "il_ps_2_0\ndcl_raw_uav_id(0)\ndcl_input_generic_interp(linear) v1\ndcl_output_generic o0\n"
                     "dcl_literal l0, 0, 1, 2, 3\nmov r0, v1\nps_ordered_begin\nuav_raw_load_id(0) r1, l0.x\n";
  for (uint32_t i = 0; i < count; ++i) text += i % 2 ? "mad r0, r0, r1, r0.yzwx\n" : "add r0, r0.wzyx, l0\n";
  return text + "uav_raw_store_id(0) mem0, l0.x, r0\nps_ordered_end\nmov o0, r0\nend\n";
}
// Hands on the three positions of a triangle. Its size is fixed, so in a pair only the vertex
// program grows.
const char* const kGeometry =
    "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\ndcl_max_output_vertex_count(3)\n"
    "dcl_output_position o0\nmov o0, v[0][0]\nemit\nmov o0, v[1][0]\nemit\nmov o0, v[2][0]\nemit\nend\n";

// Owns all that `source` points to. The pointers lead into this object's own vectors, so it must
// outlive the compile, and a copy would still point into the first object's vectors.
struct Program {
  std::vector<SCShaderDescription> description = std::vector<SCShaderDescription>(1);
  std::vector<UserDataElement> elements = std::vector<UserDataElement>(64);
  std::vector<uint32_t> il;
  SC_SRCSHADER source = {};

  Program(const std::string& text, uint32_t mode, uint32_t batch) : il(translate(text)) {
    SCShaderDescription& stage = description[0];
    stage.waveSize = 64;
    stage.numVGPRsAvailable = 256, stage.numSGPRsAvailable = 102, stage.numUserDataAvailable = 32;
    stage.hwStageMode = mode;
    stage.launchModeFlags = SCLaunchImmediateSupport | SCLaunchSrdTableSupport;
    stage.userElementCapacity = elements.size();
    stage.userElements = elements.data();
    stage.vertexBatchCount = batch;
    source.description = &stage;
    source.il = il.data();
    // The size is in bytes, while `il` holds words of four.
    source.ilSize = 4 * il.size();
    source.u32SCOptions[0] = 1 << 2;   // the level
  }
};

void measure(uint32_t count, Shape shape) {
  constexpr uint32_t kExport = 2, kGeometryMode = 3, kVertex = 4, kPixel = 5;
  double best = 1e12;
  uint32_t error = 0;
  // The first error ends the runs; its time is not printed, since the error line takes the place
  // of the result.
  for (int i = 0; i < 5 && !error; ++i) {
    // A pair and a batch start from the vertex program, an ordered section from the pixel program.
    // The geometry program is built for every shape but handed over only for a pair.
    Program first(shape == Ordered ? pixelProgram(count) : vertexProgram(count),
                  shape == Pair ? kExport : shape == Ordered ? kPixel : kVertex, shape == Batch ? 4 : 0),
        second(kGeometry, kGeometryMode, 0);
    static union {
      SCShaderOutputEsGs pair;
      SCShaderOutputPS pixel;
      SCShaderOutputVS vertex;
    } output;
    // The union is static and is used again by each run, so what the run before left in it has to
    // be cleared.
    memset(static_cast<void*>(&output), 0, sizeof output);
    SCShaderOutput* const outputs[4] = {nullptr, &output.pair, nullptr, nullptr};
    SC_SRCSHADER* const inputs[2] = {&first.source, &second.source};
    SCCreateInfo info = client();
    info.allocateCode = [](void*, uint32_t size, void*) { return malloc(size); };   // a pair has several pieces at once
    info.releaseCode = [](void*, void* piece, void*) { free(piece); };
    // Translating the text to IL is done by now and stays out of both figures. Setting up the
    // compiler and its chip comes after and is included.
    bytes = 0;
    const auto start = std::chrono::steady_clock::now();
    sc::Compiler compiler(info, 7);
    compiler.CreateChip();
    // The switches are set between making the chip and compiling, and only for the shape that
    // needs them.
    if (shape == Ordered) compiler.switches.always.Set(sc::Switch::OrderedPixels);
    if (shape == Batch) compiler.switches.always.Set(sc::Switch::BatchOfVertices);
    error = shape == Pair ? compiler.CompileGroup(outputs, inputs, 2) : compiler.Compile(&output.vertex, &first.source);
    best = std::min(best, since(start));
  }
  if (error) printf("compile: error %u for %s of %u instructions\n", error, kNames[shape], count);
  else printf("compile %-18s %6u instructions %6.0f ns %6.0f bytes an instruction\n", kNames[shape], count, best / count,
              double(bytes) / count);
}

}  // namespace

int main() {
  keepMemory();
  for (Shape shape : {Pair, Ordered, Batch})
    for (uint32_t count : {100u, 1000u, 10000u}) measure(count, shape);
}
