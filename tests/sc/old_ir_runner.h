// Runs a program of the old IR for one work-item: before and after each step it must do the same.
//
//     OldIrRunner run(cfg);
//     run.memory.resize(64);                what all UAVs show
//     run.buffers[1] = {{{4, 0, 0, 0}}};    cb1[0]
//     EXPECT_EQ("", run.Run());
#pragma once

#include <array>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "sc/oldir/evaluate.h"
#include "sc/oldir/ircfg.h"

namespace sctest {

using Channels = std::array<uint32_t, 4>;

class OldIrRunner {
 public:
  explicit OldIrRunner(sc::IRCFG* cfg) : cfg_(cfg), evaluator_(cfg->compiler) {}

  Channels localId = {}, groupId = {};
  std::vector<uint8_t> memory, lds, gds;
  std::map<int32_t, std::vector<Channels>> buffers;
  // Accesses to images, and what is computed for them. Sources come as the instruction reads them.
  std::function<Channels(const sc::IRInst*, const std::vector<Channels>&)> image;
  uint32_t mostSteps = 1000000;
  bool exact = true;                 // nothing was computed that the chip only approximates

  std::string Run();                 // what went wrong, if anything

 private:
  static constexpr uint32_t kUndefined = 0x7F00DEAD;

  Channels& ValueOf(const sc::IRInst* inst, uint32_t operand);
  Channels Source(const sc::IRInst* inst, uint32_t i);           // with its swizzle, without modifiers
  bool Execute(const sc::IRInst* inst);
  bool ExecuteMemory(const sc::IRInst* inst, Channels* result);
  bool Uav(const sc::IRInst* inst, Channels* result);
  bool DataShare(const sc::IRInst* inst, Channels* result);
  uint32_t* Dword(std::vector<uint8_t>& bytes, uint32_t address);   // null: outside
  uint32_t Fail(const std::string& what, const sc::IRInst* inst);
  const sc::Block* Next(const sc::Block* block);

  sc::IRCFG* cfg_;
  sc::IrEvaluator evaluator_;
  std::map<const void*, Channels> values_;                       // by register, or by instruction in value form
  std::map<int32_t, std::map<uint32_t, Channels>> arrays_;       // private memory, by array and element
  std::string error_;
};

}  // namespace sctest
