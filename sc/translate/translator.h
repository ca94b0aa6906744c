// From the old IR to the chip's own instructions, each on one value.
//
//     r2.xy = IrAddInt r1.xy, 5        v7 = V_ADD_I32 v3, 5
//                                      v8 = V_ADD_I32 v4, 5
//
// The blocks of the graph are made first (blocks.cpp), then each instruction goes to the function that the table in
// translator.cpp names for its opcode. What that makes for a channel is noted as bytes of an operand: readers find it
// there, whether it has a register of its own, is a part of a wide load or one half of a register.
//
//     blocks.cpp      the graph, its regions and branches
//     values.cpp      results and sources
//     alu.cpp         arithmetic, compares, lanes
//     memory.cpp      constants, UAVs, local memory, private arrays, fences
//     images.cpp      images, and buffers with formats
//     calls.cpp       functions that keep their calls
//     inputs.cpp      what the driver and the hardware give
//     stages.cpp      what graphics stages take and hand on
//     parameters.cpp  the same through memory
//     rings.cpp       to and from geometry programs
//     transforms.cpp  vertex programs that kernels call
//     variables.cpp   temporaries that have no values yet
#pragma once

#include "sc/core/build.h"
#include "sc/oldir/images.h"
#include "sc/target/shader_interface.h"
#include "sc/target/target_info.h"

namespace sc {

class IRTranslator {
 public:
  explicit IRTranslator(Compiler* c);
  void Run();

  Compiler* const compiler;
  IRCFG* const ir;
  SCCFG* const cfg;
  SCInterface* const interface;
  SCBlock* block = nullptr;          // where new instructions go

  // ---- New instructions (values.cpp)
  // With what the old instruction says about rounding, exactness, its place in the source, …
  SCInst* New(uint32_t opcode, const IRInst* inst);
  template <class... Parts>
  SCInst* Emit(uint32_t opcode, const Parts&... parts) {   // without
    block->Append(Build(compiler, opcode, parts...));
    return block->GetLastInst();
  }
  SCInst* Place(SCInst* inst) { return block->Append(inst), inst; }

  // ---- Results
  // Channel c of the instruction's destination is these bytes.
  void SetResult(const IRInst* inst, uint32_t c, SCOperand* operand, uint32_t subloc = 0, uint32_t size = 4);
  // All written channels, from the first on, are the operand's dwords in a row.
  void SetResults(const IRInst* inst, SCOperand* operand);
  // A new register for one channel, or a new state of the memory that the destination stands for.
  SCOperand* NewResult(SCInst* made, const IRInst* inst, uint32_t c);
  SCOperand* NewState(SCInst* made, const IRInst* inst, uint32_t i = 0);

  // ---- Sources. i counts from 1, c is the place in its swizzle.
  struct Definition {
    IRInst* inst;                    // null: undefined, unless …
    uint32_t channel;
    SCOperand* variable = nullptr;   // … another block has written it
  };
  Definition FindDefinition(const IRInst* inst, uint32_t i, uint32_t c) const;
  IRInst* WriterOf(const IRInst* inst, uint32_t i) const;   // for some of its channels; null: it isn't known
  // Whether source i is a literal in x, also one that was moved there: not every program was simplified.
  bool GetMovedLiteral(const IRInst* inst, uint32_t i, uint32_t* value, uint32_t channel = 0) const;
  SCSource ResultOf(const Definition& definition);      // of one that is no literal
  // Source k of the new instruction reads the channel.
  void SetSource(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, uint32_t c);
  // … all the channels that the swizzle selects, side by side.
  void SetSources(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, uint32_t first, uint32_t count);
  void AddState(SCInst* made, const IRInst* inst, uint32_t i);   // the memory's state before it, as last source
  SCOperand* Scalar(SCOperand* value);                           // the first lane's, when it is in a vector register
  SCOperand* LiveLanes(const IRInst* inst);                      // a lane mask: pixels that are there
  SCOperand* ScalarSource(const IRInst* inst, uint32_t i, uint32_t c);
  SCInterface::Choice NumberIn(const IRInst* inst, uint32_t i);   // x of the source: which descriptor

  // ---- By opcode (the table is in translator.cpp)
  void Ignore(IRInst*) {}
  void RecordConstants(IRInst* inst);
  void MarkFloatConstant(const IRInst* load);
  void Arithmetic(IRInst* inst);
  void Bytes(IRInst* inst);
  void Wide(IRInst* inst);
  void Cube(IRInst* inst);
  void HalfDotProduct(IRInst* inst);
  void CompareSelect(IRInst* inst);
  void CompareToFloat(IRInst* inst);
  void Move64(IRInst* inst);
  void Phi(IRInst* inst);
  void Projection(IRInst* inst);
  void ReadFirstLane(IRInst* inst);
  void OfQuad(IRInst* inst);
  void ReadLane(IRInst* inst);
  void WaveRegister(IRInst* inst);
  void CubeByArithmetic(IRInst* inst);
  void ScalarMove(IRInst* inst);
  void ScalarLoad(IRInst* inst);
  void WaveSize(IRInst* inst);
  void Ballot(IRInst* inst);
  void CountBelow(IRInst* inst);
  void WaveOperation(IRInst* inst);
  void Input(IRInst* inst);
  void MemoryInit(IRInst* inst);
  void ConstantLoad(IRInst* inst);
  void UavLoad(IRInst* inst);
  void UavStore(IRInst* inst);
  void PrivateLoad(IRInst* inst);
  void PrivateStore(IRInst* inst);
  void GiveWhatItFound(SCInst* made);
  void DataShare(IRInst* inst);
  void Fence(IRInst* inst);
  void Timer(IRInst* inst);
  void WaveControl(IRInst* inst);
  void WhileStart(IRInst* inst);
  void HardwareId(IRInst* inst);
  void ImageRead(IRInst* inst);
  void ImageSize(IRInst* inst);
  void BufferRead(IRInst* inst);
  void MarkReads(const IRInst* inst, uint32_t flags);
  void MarkAsked(const IRInst* load, SCElementKind kind);
  void VertexInput(IRInst* inst);
  void Interpolate(IRInst* inst);
  void StreamId(IRInst* inst);
  void Validity(IRInst* inst);
  void Export(IRInst* inst);
  void FetchVertex(IRInst* inst);
  void TransformVertices(IRInst* inst);

 private:
  class AddressVector;

  // ---- blocks.cpp
  void MakeBlocks();
  void Enter(const Block* old);
  void DropFakeExits();
  void Branch(IfHeader* header);
  void FinishPhi(IRInst* inst);

  // ---- calls.cpp
  uint32_t KeyOfResult(const IRInst* result, uint32_t c) const;
  void FindCalls();
  void BeginFunction(const SubrEntryBlock* function);
  void Call(CallBlock* old);
  void EndFunction(const SubrExitBlock* old);

  // ---- inputs.cpp
  struct ConstantBuffer {
    SCElementKind kind;
    uint32_t id;
    bool isOwn = false;                // the id is a dword of the driver's own table
    uint32_t start = 0, rowBytes = 16;
  };
  ConstantBuffer FindConstantBuffer(uint32_t number) const;
  void NeedClientBuffer(uint32_t id);
  void NeedConstantBuffer(uint32_t number);
  SCInst* LoadConstantBuffer(const ConstantBuffer& buffer);
  static bool IsConstBuffer(const IRInst* source) { return source && source->DstType() == regtype::cb; }
  struct Element {
    SCElementKind kind;
    uint32_t id;
  };
  Element UserDataOf(const IRInst* inst) const;
  static bool IsCounter(const IRInst* inst);       // in the memory of all groups …
  static bool IsLocalCounter(const IRInst* inst);  // … or of this one
  Element ResourceOf(uint32_t id) const;
  uint32_t DescriptorDwords(uint32_t dimension) const;
  uint32_t ResourceDwords(uint32_t id) const {
    return DescriptorDwords(id < ir->images.size() ? ir->images[id].dimension : 0);
  }
  void NeedResource(uint32_t id, uint32_t dwords) { interface->Need(ResourceOf(id).kind, ResourceOf(id).id, dwords); }
  SCInst* LoadResource(uint32_t id, uint32_t dwords) {
    const uint32_t stride = id < ir->images.size() ? 4 * ir->images[id].stride : 0;
    return interface->Load(ResourceOf(id).kind, ResourceOf(id).id, dwords, block, stride);
  }
  SCElementKind GdsRangeKind(const IRInst* inst) const;
  void FindNeeds();
  void DescribeProgram();
  void PrepareScratch();
  void DefineScratch();
  bool NeedsFlatThreadId() const;
  bool KnowsGroupSize() const;
  void DefineFlatThreadId();
  SCInst* ThreadIds(uint32_t last);  // of a group's dimensions
  void NumberLiveIns();

  // ---- transforms.cpp
  void ReturnPosition(IRInst* inst);
  void FinishTransform();
  void PlaceReturnAddress(uint32_t next);

  // ---- stages.cpp
  void DescribeStage();
  void StageInput(IRInst* inst);
  SCInst* VectorInput(uint32_t reg, uint32_t dwords, uint32_t markerKind, uint32_t markerValue);
  SCOperand* PixelValue(uint32_t slot, uint32_t dwords);
  SCOperand* CentroidOrCenter(SCOperand* centroid, SCOperand* center);
  void DescribeOutputs();
  void StreamOut(IRInst* inst);
  SCOperand* HalvesForMemory(IRInst* inst, uint32_t channel, uint32_t count, bool areHalves, bool asHalves);
  SCInst* HardwareInput(uint32_t which);        // a scalar register, by SCHwValue
  void AccessOffChip(IRInst* inst, uint32_t opcode);
  bool HasAllPixels(const IRInst* inst) const;
  void AwaitTurn();
  void EndTurn();
  uint32_t ParameterOf(uint32_t input) const;
  SCInst* Attribute(uint32_t input, uint32_t channel);
  void PairInputs();
  SCInst* Parameters();
  static uint32_t ParameterSlot(Usage usage, uint32_t index);   // these: parameters.cpp
  static constexpr uint32_t kParameterRegion = 44;     // its descriptor in the driver's own table
  void FindParameterPlace();
  void StoreParameter(IRInst* inst, uint32_t number, uint32_t slot);
  SCInst* LoadParameter(IRInst* inst, uint32_t corner);

  // ---- rings.cpp
  SCOperand* GeometryInput(uint32_t index);
  void NoteRead(const IRInst* inst, uint32_t kind, uint32_t vertex, uint32_t element);
  void NotePatchRead(IRInst* inst);
  void ReadVertexOnChip(IRInst* inst, SCInst* place, uint32_t reg);
  SCInst* OwnVerticesOnChip();
  uint32_t SpreadItem(uint32_t dwords, bool isOnChip) const;
  void StoreVertexOnChip(IRInst* inst, const StageOutput& output);
  void CopyVertex(IRInst* inst);
  SCInst* StreamRing(uint32_t stream);
  void StoreToRing(IRInst* inst);
  void SendMessage(uint32_t kind, uint32_t stream);
  void DescribeGeometry();
  void StoreFactor(IRInst* inst);
  void DescribeHull();
  bool HasOneViewport() const;
  void FinishStage();
  void NeedGroup();

  // ---- values.cpp
  // SetSource without a copy: instructions that read no signs get the plain value.
  void SetPart(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, uint32_t c);
  bool SetLiteral(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, const Definition& definition);
  static void PlaceBehind(SCInst* definition, SCInst* inst);
  SCOperand* AsValue(SCOperand* mask);
  SCOperand* UndefinedValue();

  // ---- memory.cpp
  // Of IrCbLoad: the client's range, or kNoRange; whether the program itself names the descriptor.
  static uint32_t RangeOf(const IRInst* load) { return load->rangePlusOne() - 1; }
  static bool HasNumber(const IRInst* load) { return load->isNamed(); }
  bool ConstantFromRegisters(IRInst* inst, uint32_t buffer);
  void ChosenConstant(IRInst* inst, const SCInterfaceIdDescriptor* constants);
  void ReadConstants(IRInst* inst, SCInst* words, SCInst* place);
  SCInst* UavDescriptor(const IRInst* inst, uint32_t dwords);
  void MarkUavUse(const IRInst* inst, bool written);
  void MarkAllUavs(bool written, uint32_t first = 0);
  static bool HasFormat(const IRInst* inst) { return inst->dataFormat() || inst->numberFormat(); }  // of a buffer
  void SetFormat(SCInst* made, const IRInst* inst, uint32_t channels);
  uint32_t RawLoad(bool hasFormat) const;
  bool ScalarUavLoad(IRInst* inst, uint32_t first, uint32_t count);
  void AddressBuffer(SCInst* made, const IRInst* inst);
  static bool HoldsIntegers(const Vector<ILResource>& resources, uint32_t id);
  uint32_t OpcodeByAddress(const IRInst*, uint32_t bufferOpcode);
  void AddressMemory(SCInst* made, const IRInst* inst);
  SCInst* LdsLimit();
  SCInst* GdsRange(const IRInst* inst);
  void OrderedCount(IRInst* inst);
  void CountLocally(IRInst* inst);
  SCInst* Turn();
  void AccessArray(IRInst* inst, uint32_t array, bool load);
  void AccessGlobal(IRInst* inst, bool load);
  void AccessPrivateUav(IRInst* inst, bool load);
  void AccessPrivate(IRInst* inst, bool load, SCOperand* address, uint32_t first, uint32_t size);
  void AccessPrivateFormat(IRInst* inst, bool load, SCOperand* address, uint32_t place);
  void AddressPrivate(SCInst* access, SCOperand* address, uint32_t place);
  void FinishPrivate(SCInst* access, const IRInst* inst, SCOperand*& state);

  // ---- images.cpp
  void SetDescriptor(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, SCElementKind kind, uint32_t dwords);
  bool DescriptorLoad(IRInst* inst);         // false: it loads a constant
  SCOperand* DescriptorValue(const IRInst* inst, uint32_t i, uint32_t dwords);
  static SCElementKind KindOfHalf(int32_t table);
  static bool HasStatus(const SCInstImage* image) { return image->imageFlags & SCInstImage::Tfe; }
  void ImageResult(SCInstImage* image, const IRInst* inst);
  void GatherResult(SCInstImage* image, const IRInst* inst, uint32_t flags);
  SCOperand* PackTexelOffsets(const IRInst* inst, uint32_t source);
  void MarkNullResource(SCInst* load, const IRInst* inst);
  void ImageUav(IRInst* inst, uint32_t opcode, uint32_t atomicKind);

  // ---- variables.cpp: on the direct route, temporaries are variables.
  struct Temporary {
    uint32_t block;                  // that wrote it last: its id + 1
    IRInst* definitions[4];          // by channel: there
    IRInst* last;
    SCOperand* variables[4];         // what other blocks read
  };
  Definition CurrentValue(uint32_t temporary, uint32_t channel) const;
  void NoteWrite(IRInst* inst);
  void KeepWrites();
  void MakeValues();

  SCBlock* BlockOf(const Block* old) const { return blocks_[old->id]; }

  Vector<SCSource*> results_;        // by the old instruction's id: four channels
  Vector<SCBlock*> blocks_;          // by the old block's id
  Vector<CFRegion*> regions_;        // around the block
  Vector<IRInst*> loopPhis_;         // their sources come last
  HashMap<SCOperand*, SCOperand*, IdTraits> maskValues_;   // lane masks as vector values: -1 or 0
  SCInst* undefined_ = nullptr;
  Vector<uint32_t> callSites_;       // by the old calling block's id: its place among the calls of its function
  HashMap<uint32_t, uint32_t, IntTraits> resultOf_;   // which result a channel of a called function is
  uint32_t firstLiveIn_ = 0;         // the scalar register behind the user data
  SCInst* threadIds_ = nullptr;
  bool needsScratch_ = false, mayStoreValues_ = false;   // register allocation may
  SCInst* slots_[15] = {};           // of a pixel, by PixelSlot
  Vector<SCInst*> attributes_;       // by the input's place and channel
  Vector<uint32_t> attributeOf_;     // by the input's place: its number in hardware, + 1
  Vector<uint32_t> pairs_;           // likewise: the input + 1 that has the other half of its parameter; 0: none
  SCInst* parameters_ = nullptr;     // M0 for interpolation
  SCInst *copiedPlace_ = nullptr, *copiedRing_ = nullptr;   // of a vertex that a geometry program has emitted
  SCInst* ownVertices_ = nullptr;    // where they go in local memory
  SCInst* parameterPlace_ = nullptr; // where a vertex stores its own, if they go through memory
  SCInst *return_ = nullptr, *ownAddress_ = nullptr;   // of a vertex program that kernels call
  mutable Vector<Temporary> temporaries_;  // by their numbers in the old IR
  Vector<uint32_t> written_;         // by this block
  struct Write {
    SCBlock* block;
    IRInst* inst;
    uint32_t temporary, channel;
  };
  Vector<Write> writes_;             // the last one of each block
  Vector<uint32_t> privateUavs_;  // by UAV: its place in SCCFG::scratchGlobals
};

void TranslateOldIr(Compiler* compiler);

}  // namespace sc
