// What the steps of the shader compiler do, for who looks for a fault or for lost time. In the environment of the test
// tools
//
//     PRINT_AFTER='expand late' build/run -t hestel ...     prints the program as that step leaves it
//     PRINT_AFTER='*' build/run -t hestel ...               ... as each step leaves it that changes something
//     TIME_STEPS=1 build/run -t hestel ...                  lists the steps with their times
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "sc/core/compiler.h"
#include "sc/core/dbg_map.h"
#include "sc/core/pipeline.h"
#include "sc/core/shader_info.h"
#include "sc/core/text.h"
#include "sc/oldir/text.h"

namespace sctest {

class WatchedSteps : public sc::StepWatcher {
 public:
  std::string printAfter = getenv("PRINT_AFTER") ? getenv("PRINT_AFTER") : "";

  ~WatchedSteps() {
    double all = 0;
    for (const Row& row : rows_) all += row.seconds;
    if (!getenv("TIME_STEPS") || rows_.empty()) return;
    for (const Row& row : rows_) fprintf(stderr, "%8.3f ms  %s\n", 1000 * row.seconds, row.name);
    fprintf(stderr, "%8.3f ms  all steps\n", 1000 * all);
  }

  void Begins(sc::Compiler* compiler, const sc::PipelineStep& step) override {
    if (&step == compiler->pipeline) running_.clear();     // a new attempt: the last one ended within a step
    Charge();
    size_t row = 0;
    while (row < rows_.size() && rows_[row].name != step.name) ++row;
    if (row == rows_.size()) rows_.push_back({step.name, 0});
    running_.push_back(row);
    since_ = Clock::now();
  }
  void Ended(sc::Compiler* compiler, const sc::PipelineStep& step) override {
    Charge();
    running_.pop_back();
    if (compiler->debugMap && !strcmp(step.name, "assemble")) NoteRegisters(compiler);
    if (compiler->cfg || compiler->oldIr) {
      const bool each = printAfter == "*";
      if (each || printAfter == step.name) {
        std::string text = compiler->cfg ? PrintCFG(compiler->cfg) : PrintOldIr(compiler->oldIr);
        if (!each) compiler->Print("%s", text.c_str());
        else if (text != printed_) compiler->Print("\n---- %s\n%s", step.name, text.c_str());
        printed_ = std::move(text);
      }
    }
    since_ = Clock::now();
  }

  // Where the IL's registers lie, when the client wants debug information: of the program, and of the one that copies its
  // vertices. Of a pair of programs the second one is compiled first, and stands behind the other.
  std::vector<sc::DbgMap::Place> registers, copyRegisters;

 private:
  void NoteRegisters(sc::Compiler* compiler) {
    const sc::Vector<sc::DbgMap::Place>& now = compiler->debugMap->code;
    if (compiler->copied) return copyRegisters.assign(now.begin(), now.end());
    if (!compiler->GetSecondHalf()) registers.clear();
    for (sc::DbgMap::Place& place : registers) place.location.offset += compiler->shaderInfo->codeLength;
    registers.insert(registers.begin(), now.begin(), now.end());
  }

  using Clock = std::chrono::steady_clock;
  struct Row {
    const char* name;
    double seconds;
  };

  void Charge() {                          // the innermost step that runs
    if (!running_.empty()) rows_[running_.back()].seconds += std::chrono::duration<double>(Clock::now() - since_).count();
  }

  std::vector<Row> rows_;
  std::vector<size_t> running_;
  Clock::time_point since_;
  std::string printed_;
};

}  // namespace sctest
