// Decisions that a compile learns too late: they are noted here, and the attempt starts again with them.
#pragma once

#include "sc/core/compiler.h"

namespace sc {

class CompileRetryState {
 public:
  enum Flag : uint32_t {    // the client is told the numbers
    InlineCalls = 0,        // subroutine calls are expanded in place
    OldIrRoute = 1,         // IL goes through the old IR rather than straight to machine code
    ScratchPrepared = 3,    // spilling needs scratch memory, which earlier passes must set up
    SecondHalfHasTables = 4,  // of a merged stage: else the first half finds no room for its user data
  };

  // Two steps that want a flag each their way would restart for ever.
  static constexpr uint32_t kMostChanges = 16;

  // Derives the flags from the stage's switches, before a compile's first attempt.
  void Init(Compiler* compiler);
  // Does nothing when the flag has that value. Otherwise it doesn't return: the next attempt has it.
  void SetFlagAndRestart(uint32_t flag, bool value);

  // For what only the way by the old IR can build: says so to the client, and takes that way.
  [[noreturn]] static void LeaveDirectRoute(Compiler* compiler, const char* instruction);

  bool Has(uint32_t flag) const { return flags >> flag & 1; }

  // Memory for code, which the client knows by a place in its records. What an attempt has asked for goes back when it
  // fails.
  void* RequestCode(Compiler* compiler, uint32_t bytes, SCWidePointer<uint32_t>* slot);
  void ReturnCode(Compiler* compiler, void* code);
  struct CodePiece {
    void* code;
    SCWidePointer<uint32_t>* slot;
  };
  CodePiece codePieces[SCStageCount + 1];        // of each program, and of one that copies vertices
  uint32_t codePieceCount = 0;

  bool requested = false;      // the attempt ended for another one
  uint32_t flags = 0;          // one bit a Flag
  uint32_t changeCount = 0;
};

// Whether this attempt goes from IL to machine-level code without the old IR's values and passes.
bool TakesDirectRoute(const Compiler* compiler);

}  // namespace sc
