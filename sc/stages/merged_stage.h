// A vertex or domain program that looks first which triangles can be seen. One group of up to four waves has a lane for
// each vertex, and a lane for each triangle:
//
//     positions      the program, as far as positions need it       a lane a vertex
//     -- barrier     they lie in local memory
//     tests          outside, facing away, between the pixels       a lane a triangle
//     -- barrier     a bit for each vertex that is left
//     compaction     vertex i of those left goes to lane i: its inputs pass through local memory
//     -- barrier
//     outputs        positions and triangles go to rings, in the order of groups
//                    the whole program, for its other results       a lane a vertex that is left
//     -- barrier     what was written can be seen
//     counts         a word for each stream of triangles
//
// A group of which nothing is left still takes room for one vertex: the hardware waits for it.
#pragma once

#include "sc/core/build.h"
#include "sc/core/shader_info.h"
#include "sc/target/live_ins.h"

namespace sc {

class SCMergedStageSetup {
 public:
  explicit SCMergedStageSetup(Compiler* compiler);
  void Run();

 private:
  static constexpr uint32_t kWaves = 4, kLanes = 64, kMostStreams = 4;
  // Local memory: bytes. The last area has a dword of each lane side by side, then the next one. Positions lie in front
  // until the tests are over.
  enum Area : uint32_t {
    Masks = 0,                                   // of vertices that are left: 64 bits a wave
    Counts = 32,                                 // of triangles: by wave, by stream
    Bases = 96,                                  // where the group's positions begin in their ring, and its triangles
    Indices = 128,                               // by vertex: its place among those left, a byte
    Owners = 384,                                // by vertex: the one that runs for it, a byte
    Shared = 640,
  };
  // So many, and the areas in front, let as many groups run at once as registers do. More take turns.
  static constexpr uint32_t kSharedDwords = 7;

  // ---- Code, at the end of block_
  template <class... Parts>
  SCInst* Emit(uint32_t opcode, const Parts&... parts) {
    SCInst* inst = Build(compiler_, opcode, parts...);
    block_->Append(inst);
    return inst;
  }
  IfThenElse* Begin(SCInst* condition);          // block_ is then where it holds
  void End(IfThenElse* region) { block_ = region->exit; }
  IfThenElse* BeginFirstWave();
  SCInst* Join(IfThenElse* region, SCInst* value, SCInst* other);    // behind it; the other one where it didn't run
  SCInst* Out(IfThenElse* region, const Part& value);                // likewise; elsewhere it has none
  SCInst* Load(uint32_t opcode, SCInst* address, uint32_t place, uint32_t dwords = 1);
  void Store(uint32_t opcode, SCInst* address, uint32_t place, const Part& value);
  void Barrier(uint32_t memory);                 // behind which others see what was written there: a kind of state
  SCInst* Scalar(const Part& value) { return Emit(op::V_READFIRSTLANE_B32, ScalarTemp(), value); }
  SCInst* Constant(uint32_t table, uint32_t offset);

  // ---- Steps
  void CheckDescription() const;
  void FindBody();
  void FindLanes();
  void ClearAreas();
  void FindOwners();
  void StorePositions();
  void RejectTriangles();
  SCInst* Corner(uint32_t i);                    // a vertex, by its place in the group
  SCInst* Sum(SCInst* const (&counts)[kWaves], SCInst** below);
  void CountWhatIsLeft();
  void ReserveRoom();
  void StoreOutputIndices();
  void CopyBody(Vector<SCBlock*>& body);
  void Replace(SCOperand* old, SCOperand* now);
  void DropUnread();                             // of the copy
  bool IsInCopy(const SCBlock* block) const { return block && block->id < inCopy_.size() && inCopy_[block->id]; }
  Vector<SCInst*> InputsOfCopy() const;
  void HandOver(Vector<SCSource>& values);       // each then is what the lane's new vertex has
  bool TakesRoom() const;
  void Write(uint32_t opcode, SCInst* index, uint32_t offset, SCInst* data, uint32_t buffer);
  void WritePositions();
  void WriteTriangles();
  void RunOutputs();
  void StoreParameters();
  void WriteCounts();

  // ---- Tests (reject_tests.cpp)
  struct Triangle {
    SCInst *corner[4][3], *divided[3][3];        // by channel
    SCInst *first[2], *last[2];                  // column and row
  };
  struct Vec3 {
    SCInst* c[3] = {};
  };
  bool LooksAtTriangles() const;
  SCInst* FindStreams();                         // a bit for each that the triangle goes to; 0: none
  SCInst* Control(uint32_t which);               // what is to be done to positions; how pixels are counted
  SCInst* Choice(uint32_t bit, const Part& set, uint32_t clear);
  SCInst* Divisor(SCInst* w);
  SCInst* TestBounds(const Triangle& t);
  SCInst* Area(const Triangle& t);
  SCInst* TestFacing(const Triangle& t);
  void FindPixels(Triangle* t);
  SCInst* TestSampleSpan(const Triangle& t);
  SCInst* FindTiles(const Triangle& t);
  SCInst* TestClosestPoint(const Triangle& t);

  SCInst* Wrap(SCInst* index, uint32_t size);    // in a ring of so many elements

  Compiler* compiler_;
  SCCFG* cfg_;
  SCShaderInfoVS* info_;
  const SCShaderDescription* stage_;
  SCBlock* block_ = nullptr;
  SCInst* state_ = nullptr;                      // of memory, behind the last barrier
  uint32_t streams_;
  uint32_t lds_;                                 // where the areas begin …
  uint32_t end_ = Shared;                        // … and how far they reach from there

  Vector<SCInst*> positions_, outputs_;          // exports
  Vector<uint8_t> inCopy_;                       // by block
  Vector<SCBlock*> copy_;                        // of the program, for the outputs; empty: it may not run twice
  Vector<SCSource> position_;                    // of each vertex: four dwords an export
  SCInst *vertexCount_ = nullptr, *triangleCount_ = nullptr, *wave_ = nullptr;    // of the wave; its number
  SCInst *lane_ = nullptr, *inGroup_ = nullptr;
  SCInst* zero_ = nullptr;
  SCInst* cornerInputs_[2] = {};                 // of the lane's triangle, two in each …
  SCInst* triangleNumber_ = nullptr;             // … or that of the group's first one, if they follow from it
  SCInst* hasVertex_ = nullptr;                  // lanes that run for one
  SCInst* inStream_[kMostStreams] = {};          // lanes whose triangle goes there
  SCInst* isLeft_ = nullptr;                     // lanes whose vertex is left
  SCInst *left_ = nullptr, *room_ = nullptr;     // vertices that are left; that take room
  SCInst* before_ = nullptr;                     // of them, those of the waves below
  SCInst *triangles_[kMostStreams] = {}, *trianglesBefore_[kMostStreams] = {};    // likewise
  SCInst* outputIndex_ = nullptr;
};

}  // namespace sc
