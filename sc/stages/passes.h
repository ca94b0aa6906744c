// Steps that only programs of graphics stages need. Each is a row of the list in sc/driver/pipeline.cpp; the comment of
// a step's file tells how it works. Below its line stands what a step needs of others, and what it leaves for them.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void HoistSamples(Compiler* compiler);             // out of ifs that the pixels beside theirs may not enter
void SinkSamples(Compiler* compiler);              // into ifs that alone need them
void MarkOutputDependencies(Compiler* compiler);   // what marked outputs are computed from is marked, too
    // needs the outputs that translation has marked
void CountExportLoadBytes(Compiler* compiler);     // for positions and for all else: describe_exports.cpp
void FindUniformExports(Compiler* compiler);       // whether a wave's vertices have one viewport: describe_exports.cpp
void EmptyEnds(Compiler* compiler);                // of a vertex program, for its inputs and exports alone
    // leaves more for scheduling to choose from
void ReadUniformInputs(Compiler* compiler);        // of a patch, for all lanes of a wave at once
void SplitIfs(Compiler* compiler);                 // behind their loads
void SetUpMergedStage(Compiler* compiler);         // triangles that nobody would see are found first: merged_stage.h
void CloseGapsInRegisters(Compiler* compiler);     // of a vertex's data, where some aren't read: close_gaps.cpp
    // needs inputs that nobody reads to be gone: behind CleanupPhis
void CloseGapsInNumbers(Compiler* compiler);       // of parameters and attributes: close_gaps.cpp
    // needs the same

}  // namespace sc
