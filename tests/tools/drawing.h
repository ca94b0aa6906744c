// A picture drawn by a vertex and a pixel program, both in IL text, one behind the other. They are compiled through the
// export table; the rest is what a driver and a chip do: vertices are fetched, triangles become pixels, and the tests'
// executor runs the waves.
//
// A driver knows nothing of programs but their records, and neither does this class. Registers hold what the records ask
// for, and nothing else; streams, distances to planes and parameters count as far as they say. What it doesn't read:
//
//     statistics, checksum, lists of what is used       they choose no value of a picture
//     keepReuseWithVPAI, auxFlag1, auxFlag2, vsFlagA    let the hardware reuse vertices, and count; here it always does
//     layer, viewport, edge flag, depth and stencil     there is one layer, and no test of what lies behind
//     the object's number                               the chip only counts by it
//     whether inputs are flat or custom                 a triangle's corners have what they have, and programs choose
//     sgpr_mod, vgpr_mod                                but those of called programs, and of waves that run two: nobody
//                                                       else has registers to keep
//
// A kernel may stand in place of the pixel program. It runs once a vertex; cb0[0].xy is the vertex program's address.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "sc/executor.h"
#include "sc/switch_names.h"
#include "sc/target/target_constants.h"
#include "tools/arguments.h"

// Where on a patch the corners of its parts lie: of lines, or of triangles that go round against the clock. Each edge has
// as many parts as its factor says, and so has the inside. Where they differ, the inside is half as wide, and triangles
// fill what is left around it.
std::vector<std::array<float, 2>> PartsOfPatch(uint32_t domain, const float* factors);

class Drawing {
 public:
  struct Settings {
    uint32_t width = 4, height = 4;
    uint32_t samples = 1;                        // of a pixel: 1, 2, 4 or 8
    uint32_t format = 9;                         // of all colours, as the client's description has it
    uint32_t level = 2;
    sctest::NamedSwitches switches;
    uint32_t stageFlags = 0;                     // of both descriptions
    float factorLimit = 8;                       // up to here, patches may stay on the chip
    uint32_t numberBits = 0;                     // that the client's code sets in the numbers of vertices it fetches
    std::vector<SCStreamOutDecl> streamOut;      // outputs that go to memory, too …
    uint32_t streamOutStrides[4] = {};           // … with this many dwords a vertex, by buffer
    int failAt = -1;                             // the client's allocation that fails, of each compile …
    int failGroupAt = -1;                        // … or only of two programs together
    std::vector<std::pair<uint32_t, uint32_t>> tokenBits;   // by opcode: what IL can say, but not as text
    bool together = false;                       // two programs that run as one are compiled as a group
    bool givesBack = false;                      // the layout of user data, as the client's own
    bool forgetsCopies = false;                  // … without what only the program needs that copies emitted vertices
    const sc::PipelineStep* steps = nullptr;     // what happens to each program, in place of the usual
    using Words = std::vector<std::pair<uint32_t, uint32_t>>;
    Words words;                                 // of the description of the program in front of the last one
    std::map<std::string, Words> wordsOf;        // … of others: vs, hs, ds, gs, ps; all
    std::function<void(SCShaderOutput*)> changeRecord;   // behind each compile: what a driver would make of a wrong one
    std::vector<uint32_t> indices;  // of vertices: triangles, or with word 3689 a strip; none: all in a row
    uint32_t indexBytes = 4;
    uint32_t instances = 1;                      // all is drawn so many times
    bool patchesLater = false;                   // compiled for another format, whose words are then replaced
  };
  // Throws what is wrong.
  Drawing(uint32_t family, const std::string& ilText, const Settings& settings);
  ~Drawing();

  // Buffers are the inputs v0, v1, … with four numbers a vertex, and behind those that are declared the pixel program's
  // UAVs; vectors are the rows of cb0; images the resources. Gives the targets as text.
  std::string draw(std::vector<Argument>& arguments);
  std::string listing() const;
  std::string records() const;                   // all that the driver learns

  std::vector<sctest::Executor::Export> vertexExports, pixelExports;   // of the last drawing
  std::vector<float> streamOut[4];               // as the vertices left them, by buffer
  sctest::Executor::Counts vertexWork;           // of the program in front of the pixels, when it has waves of its own
  uint32_t groupsOffChip = 0;                    // of patches
  uint32_t codeBuffers = 0;                      // that a group has left
  std::vector<uint32_t> groupCounts;             // of groups that reject triangles: a word a stream
  std::string whatIsLeft() const;                // by these groups

  const SCShaderOutputVS& vertexRecord() const;  // of the program in front of the pixels
  const SCShaderOutputVS& ringRecord() const;    // of the program in front of a geometry program
  const SCShaderOutputHS& hullRecord() const;
  const SCShaderOutputGS& geometryRecord() const;
  const SCShaderOutputPS& pixelRecord() const;

 private:
  struct Program;
  void compileTogether(Program& first, Program& second);
  static std::vector<UserDataElement> commonLayout(const Program& first, const Program& second);
  void shareLayout(Program& first, Program& second);     // that the client has given
  struct Vertex {
    double position[4] = {};
    double size = 1;                             // of a point: pixels
    double place[2] = {};                        // on the point, from 0 to 1: right and down
    uint32_t corners = 3, layer = 0;             // of its primitive
    double distances[8] = {};                    // to planes: what lies behind one isn't drawn
    std::vector<std::array<uint32_t, 4>> parameters;
    uint32_t region = 0;                         // where they lie, when they go through memory
  };
  struct PatchPoint {                            // a new vertex on a patch
    float u, v;
    uint32_t inGroup, patch;
  };
  struct Sample {
    std::vector<std::string> values;             // by target; empty: nobody wrote there
  };
  struct Quad {
    uint32_t x, y, triangle;
    uint32_t samples[4] = {};                    // that it covers, of each pixel
    uint32_t sample = 0;                         // that the program runs for, when it does for each
  };
  const double (*samplePositions() const)[2];    // by sample, from the pixel's middle on
  std::vector<uint32_t> userData(const Program& program, const UserDataElement& element) const;
  uint32_t resourcesOf(const Program& program) const;    // the register that starts it
  uint32_t start(const Program& program, sctest::Executor& executor) const;   // the register behind the user data
  uint32_t roomOf(const Program& program) const;         // in local memory, for each of its vertices: bytes
  void takeMemory(sctest::Executor* executor, const std::vector<uint32_t>& code);
  void giveLocalMemory(sctest::Executor* executor, uint32_t bytes) const;
  void takeLocalMemory(const sctest::Executor& executor);
  void takePosition(Vertex* vertex, uint32_t number, const std::array<uint32_t, 4>& values) const;
  std::vector<uint32_t> fetchCode(const Program& vertex) const;
  SCTransformShaderDesc calledProgram() const;
  std::vector<uint32_t> overwritingCode() const;
  uint32_t batchSize() const;
  std::vector<uint32_t> fetchBatch() const;
  std::string storedBuffers();
  void runKernel(uint32_t count);
  std::vector<Vertex> runVertices(const Program& program, uint32_t count, const std::vector<uint32_t>& places = {},
                                  uint32_t stream = 0, const std::vector<PatchPoint>& points = {});
  std::vector<Vertex> runPatches(uint32_t vertices);
  std::vector<Vertex> runGeometry(uint32_t triangles);
  void mapRings(uint32_t vertices);
  using Places = std::vector<uint32_t>[4];       // of emitted vertices of whole triangles, by stream
  void takeEmitted(const sctest::Executor& executor, uint32_t wave, uint32_t lanes, uint32_t part,
                   Places& places) const;
  std::vector<Vertex> copyEmitted(Places& places);
  uint32_t cornersOf(uint32_t stream) const;     // of its primitives
  std::vector<Vertex> widen(const std::vector<Vertex>& vertices, uint32_t corners) const;
  // The last family runs two programs in the same waves.
  std::unique_ptr<sctest::Executor> startPair(const Program& first, const Program* second, uint32_t firstLanes,
                                              uint32_t secondLanes);
  void runPair(sctest::Executor& executor, const char* what);
  bool isOn(sc::Switch s) const;                 // by its name or by an option's
  bool hasPairs() const { return sc::SCTargetConstants(family_).SupportsMergedStages(); }
  std::vector<Vertex> runGeometryPair(uint32_t vertices, const std::vector<PatchPoint>& points = {});
  // It may also have a program reject triangles.
  uint32_t wordOf(uint32_t number) const;
  bool rejectsTriangles() const { return wordOf(3687); }
  std::vector<uint32_t> cornersOfTriangles() const;       // vertices, as the indices name them
  void mapGroups();
  std::vector<Vertex> runGroups(uint32_t vertices, const std::vector<PatchPoint>& points = {});
  void takeGroup(const sctest::Executor& executor, std::vector<Vertex>* drawn);
  bool isInStream(uint32_t triangle, uint32_t x, uint32_t y, double depth) const;
  void runPixels(const std::vector<Vertex>& vertices, const std::vector<std::vector<Quad>>& waves);
  void startPixels(sctest::Executor::Wave& wave, uint32_t next, const std::vector<Vertex>& vertices,
                   const std::vector<Quad>& quads);
  uint32_t attributeCount() const { return pixelRecord().SPI_PS_IN_CONTROL & 63; }
  uint32_t madeByChip() const { return pixelRecord().SPI_PS_IN_CONTROL >> 6 & 1; }   // one more, behind them
  bool hasTurn() const;                          // pixel waves know their number
  bool isOrdered() const;
  void orderWaves(sctest::Executor& executor, const std::vector<std::vector<Quad>>& waves) const;
  void writePixel(const sctest::Executor::Export& out, uint32_t lane, uint32_t x, uint32_t y, uint32_t samples);
  std::vector<uint32_t> bufferWords(size_t argument) const;
  uint32_t offChipMode() const;                  // 0 never, 1 for many factors, 2 always
  bool ringsOnChip() const {
    return settings_.stageFlags & SCStageFlagGsOnChip && sc::SCTargetConstants(family_).HasTransformStage();
  }

  uint32_t family_;
  Settings settings_;
  std::unique_ptr<Program> vertex_, hull_, domain_, geometry_, copy_, pixel_, kernel_;
  std::vector<uint8_t> lds_;                     // of a group of patches; rings lie behind
  uint32_t patchBytes_ = 0;                      // that the group has there
  uint32_t ringStart() const { return hull_ ? 1 << 13 : 0; }
  uint32_t emittedBytes_ = 0;                    // of local memory, with all in front
  uint32_t firstVertex_ = 0;                     // of its control points
  uint32_t patchPlace_ = 0;                      // of its results off the chip …
  bool isOffChip_ = false;                       // … if that is where they are
  std::vector<uint32_t> ringPlaces_;             // by vertex: dwords
  uint32_t ringWaves_ = 0;
  uint32_t streamed_[4] = {};                    // vertices that are in memory, by stream
  std::vector<uint8_t> gds_;                     // in which all groups count
  std::vector<uint32_t> streamOf_;               // by triangle that a group has left
  std::vector<uint32_t> corners_;                // of those that are being read: vertices of the group
  uint32_t taken_[5] = {};                       // positions and each stream's triangles, of all groups so far
  uint32_t given_[2] = {};                       // triangles and vertices that they had
  uint32_t regions_ = 0;                         // of memory for parameters, that waves have had: bytes
  uint32_t fetchPlace_ = 0;                      // of the client's code that fetches vertices: bytes
  uint32_t inputCount_ = 0;                      // that the vertex program declares
  uint32_t patchSize_ = 3;                       // vertices of what a geometry program takes, neighbours too
  uint32_t instance_ = 0;                        // that is being drawn
  sctest::GpuMemory memory_;
  std::vector<const Argument*> buffers_, images_;
  std::vector<Sample> picture_;
};
