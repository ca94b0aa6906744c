// The shader compiler's context: one for each handle that a client holds, for one chip, used for compile
// after compile.
//
// Every pass reaches the current compile through it: memory, switches, the program's graph, the chip.
// A compile runs inside a guard. Whoever can't go on calls FatalError, or asks the retry state for another
// attempt; both leave by an exception that the guard alone catches, and all that the attempt built goes with
// its arenas.
#pragma once

#include "sc/core/arena.h"
#include "sc/core/operand.h"
#include "sc/core/switches.h"
#include "sc/interface/chip_ids.h"
#include "sc/interface/export_table.h"

namespace sc {

class CompileRetryState;
class DbgMap;
class HwLimits;
class IRCFG;
class SCCFG;
struct SCScheduler;
class SCShaderInfo;
class SCTargetInfo;
struct PipelineStep;
class StepWatcher;

// By subject. Null: not known. Each type is declared beside the steps that read it, in sc/opt.
struct SCFacts {
  struct SCValueFacts* values = nullptr;   // numbers, constants and ranges
  struct SCLoopFacts* loops = nullptr;     // counters, and how often loops run
};

// What a program that copies a geometry program's vertices must know of that one. Registers of its IL are those of the
// stream that is drawn; those of the other streams come behind them, each with kRegisters. When the client says by a mask
// what is drawn, those behind all streams are: what the vertex's own stream has.
struct SCVertexCopy {
  static constexpr uint32_t kRegisters = 48;
  uint32_t mostVertices;
  uint32_t drawn;                          // the stream; of several the first one
  uint32_t streams;                        // a bit each
  uint32_t drawnMask;                      // likewise; 0: only that one
  uint32_t StreamOf(uint32_t reg) const { return (drawn + reg / kRegisters) % 4; }
  bool hasSeveral() const { return streams & (streams - 1); }
  static constexpr uint32_t kCommon = 4 * kRegisters;
  bool IsDrawn(uint32_t reg) const { return drawnMask ? reg >= kCommon : reg < kRegisters; }
};

// Thrown to leave an attempt; no one but the guard catches it.
struct CompileAborted {};

// Internal error codes, as far as the core gives them. mapInternalErrorCode has the client's.
enum SCInternalError : uint32_t {
  SCFatalNone = 0,
  SCFatalInternal = 1,          // a mistake in the compiler
  SCFatalMemory = 2,
  SCFatalRegisters = 3,
  SCFatalConstants = 10,
  SCFatalChip = 12,
  SCFatalProgram = 13,
  SCFatalInputRegisters = 21,
  SCFatalUserDataLayout = 30,
  SCFatalTypeTooSmall = 31,
  SCFatalUnsupportedInst = 33,
  SCFatalUserDataElement = 40,
};

// The hardware's stages, as places of their output records. On some chips two of them run as one.
enum HwStage : uint32_t {
  HwPixel, HwVertex, HwGeometry, HwCompute, HwHull, HwLocal, HwExport, HwLocalHull, HwExportGeometry, HwStageCount
};

class Compiler {
 public:
  // The callbacks are those of the creation record, whose required ones must be there. A client that runs
  // out of memory here leaves its error in errorCode; nothing is thrown.
  Compiler(const SCCreateInfo& info, uint32_t family);
  ~Compiler();
  Compiler(const Compiler&) = delete;
  Compiler& operator=(const Compiler&) = delete;
  // What clients need besides: the chip at IL level. An error as above.
  void CreateChip();

  // ---- Compiling (sc/driver/compile.cpp). The answer is an internal error code; 0: done.
  uint32_t Compile(SCShaderOutput* output, SC_SRCSHADER* input);
  // Programs of one graphics pipeline, each of another stage. Their output records, or null: local, hull, export,
  // geometry, vertex, pixel; on chips with merged stages local-hull, export-geometry, vertex, pixel.
  uint32_t CompileGroup(SCShaderOutput* const* outputs, SC_SRCSHADER* const* inputs, uint32_t count);
  const PipelineStep* pipeline;                  // what happens to each program
  const char* step = "";                         // that runs now
  bool verifySteps;                              // check the graph after each one: in debug builds and for tests
  int32_t onlyRule = -1;                         // of sc/peephole/rules.txt, for tests: no other one is applied
  StepWatcher* watcher = nullptr;                // of tests

  // ---- Memory
  void* Alloc(uint32_t size);                    // from the client; no memory ends the compile
  void Free(void* block) { info.free(info.client, block); }
  void* AllocZeroed(uint32_t size);              // for the client to keep; null without that callback

  enum ArenaSlot { kCompileArena, kPassArena, kAllocationArena, kBlockArena, kFactsArena, kOldIrArena,
                   kOldIrBlockArena, kCopyArena, kArenaCount };
  Arena* arenas[kArenaCount] = {};
  Arena* EnsureArena(uint32_t slot) {
    return arenas[slot] ? arenas[slot] : arenas[slot] = Arena::Create(this);
  }
  Arena* compileArena() { return EnsureArena(kCompileArena); }   // code, graph, target: until the program is done
  Arena* blockArena() { return EnsureArena(kBlockArena); }       // its blocks: a walk over them passes no instructions
  Arena* passArena() { return EnsureArena(kPassArena); }         // released after each pass
  Arena* factsArena() { return EnsureArena(kFactsArena); }       // for `facts` and all that hangs on them

  // ---- Failure
  uint32_t errorCode = SCFatalNone;
  int32_t errorDetail = 0;
  void SetError(uint32_t code, int32_t detail) { errorCode = code, errorDetail = detail; }
  [[noreturn]] void FatalError(uint32_t code, int32_t detail = -1) {
    SetError(code, detail);
    throw CompileAborted();
  }
  // The program has something that only other stages or chips know: its name goes to the client's print callback.
  [[noreturn]] void Unsupported(const char* name);
  CompileRetryState* retry = nullptr;            // strategy that survives from attempt to attempt

  // ---- The client
  SCCreateInfo info;
  void Print(const char* format, ...) __attribute__((format(printf, 2, 3)));   // nothing without a callback
  SC_SRCSHADER* stageInputs[SCStageCount] = {};
  SCShaderOutput* stageOutputs[HwStageCount] = {};   // a single program has one record in all places
  SCShaderOutput* GetStageOutputRecord() const;      // where the current stage's results go
  SC_SRCSHADER* GetStageInput() const { return stageInputs[stage()]; }
  SCShaderDescription* description() const { return GetStageInput()->description; }

  // ---- What is being compiled, and how
  uint32_t family;                               // chip::…
  CompilerSwitches switches;
  bool IsSwitchOn(Switch s) const { return switches.IsSwitchOn(s); }
  uint32_t stage() const { return switches.currentStage; }       // SCStage
  SC_SRCSHADER* programs[SCStageCount] = {};     // the last one is compiled first
  uint32_t programCount = 0;
  bool groupCompile = false;                     // several stages in one run
  const SCVertexCopy* copied = nullptr;          // the program copies what a geometry program has emitted
  // Halves of a merged stage (sc/driver/join_halves.cpp): records of their own, and what becomes of them.
  void SeparateHalves();
  void JoinHalves();
  SCShaderOutput* GetSecondHalf() const;         // of the group, for the first half: it is there already
  uint32_t GetSecondHalfUserSgprs() const;       // that the first half must leave alone
  void BeginConstantLists();                     // empty ones; behind what the second half has put into the client's

  // ---- The program's code, and what describes it. All in the compile arena, null before it is made.
  SCCFG* cfg = nullptr;
  IRCFG* oldIr = nullptr;                        // in its own arena; gone after translation
  SCTargetInfo* targetInfo = nullptr;
  void CreateTargetObjects();
  SCShaderInfo* shaderInfo = nullptr;            // of the current stage's class
  void CreateShaderInfo();
  DbgMap* debugMap = nullptr;                    // of this code; null unless the client wants debug information
  bool hasRegisters = false;                     // code names hardware registers
  bool isClean = false;                          // no instruction has changed since CleanupPhis had nothing left to do
  SCScheduler* scheduler = nullptr;
  // What several steps in a row know of the code. The first one makes it in the facts arena; the last one that reads it
  // says so in the pipeline, and it goes. Tables by number are safe: numbers stay as long as there are facts.
  SCFacts* facts = nullptr;
  SCFacts* EnsureFacts() { return facts ? facts : facts = new (factsArena()) SCFacts(); }
  void ForgetFacts();

  // ---- Kept from compile to compile
  HwLimits* limits = nullptr;                    // the chip at IL level

  // ---- Numbers of the program, from 0
  uint32_t nextInstId = 0;
  int32_t nextRegister[kind::Count] = {};
  int32_t NewRegister(uint32_t k) { return nextRegister[k]++; }  // of a temporary kind, 9 to 12

  // ---- Notes for the client, in the current stage's output record
  // A value that the driver must put into user data. An equal request without a flag clears the first one's.
  void AddStageUserDataRequest(uint32_t requestKind, uint32_t id, uint32_t requestClass, uint32_t flag);
  void MarkOutputUsageA(uint32_t constant);      // a float constant is read …
  void MarkOutputUsageB(uint32_t constant);      // … through an index

  // ---- The frame of a compile
  void Release(bool full);                       // all arenas; full: also what survives compiles
  void ResetForCompile();                        // before an attempt: no error, and fresh arenas
  void ResetState();                             // before a program: numbers, and pointers into its arenas

  bool IsLineInfoRequested() const { return description()->stageFlags & SCStageFlagDebugMarkers; }
  bool IsDebugInfoRequested() const { return description()->stageFlags & SCStageFlagDebugInfo; }

 private:
  uint32_t RunAttempts();
  void CompileFunctions();
  void CompileCopyProgram();
  void AdjustStageDescription();
};

}  // namespace sc
