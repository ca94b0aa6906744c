// One instruction that may have to be expanded: made legal, assembled and run, with its sources in registers.
#pragma once

#include "sc/compute_shader.h"
#include "sc/executor.h"
#include "sc/expand/expander.h"
#include "sc/own_registers.h"
#include "sc/transform/passes.h"

namespace sctest {

class OneOperation {
 public:
  // `code` is the instruction with its sources as %0, %1 …, which are registers of that many bytes each: vectors, or
  // scalars when it is a scalar instruction. "V_DIV_U64 %0, %1", {8, 8}, 8
  OneOperation(uint32_t family, const std::string& code, const std::vector<uint32_t>& sources, uint32_t result)
      : family_(family), scalar_(code[0] == 'S'), sources_(sources), result_(result), shader_(family) {
    const std::string file = scalar_ ? "s" : "v", move = " = " + std::string(scalar_ ? "S_MOV_B32 " : "V_MOV_B32 ") + file;
    auto width = [](uint32_t bytes) { return bytes == 4 ? "" : ":" + std::to_string(bytes); };
    std::string text, instruction = code;
    for (uint32_t i = 0; i < sources.size(); ++i) {
      text += file + std::to_string(i) + ":8 = INPUT_REGISTER\n";
      const std::string name = "%" + std::to_string(i);
      for (size_t at; (at = instruction.find(name)) != std::string::npos;)
        instruction.replace(at, 2, file + std::to_string(i) + (sources[i] == 4 ? "[0:4]" : "[0:" + std::to_string(sources[i]) + "]"));
    }
    text += file + "9" + width(result) + " = " + instruction + "\n" + file + "[8]" + move +
            (result == 8    ? "9[0:4]\n" + file + "[9]" + move + "9[4:4]"
             : result == 12 ? "9[8:4]"                       // of three dwords the last
                            : "9") + "\nS_ENDPGM";
    sc::SCCFG* cfg = shader_.Read(text);
    sc::SCInst* input = cfg->GetMainEntryBlock()->GetFirstInst();
    for (uint32_t i = 0; i < sources.size(); ++i, input = input->GetNextInst())
      input->GetDst()->kind = scalar_ ? sc::kind::Sgpr : sc::kind::Vgpr, input->GetDst()->reg = 2 * i;
  }

  sc::Compiler* compiler() { return &shader_.compiler; }
  uint64_t running = ~uint64_t(0);             // the lanes that run
  std::function<void(Executor&)> prepare = [](Executor&) {};   // memory, and registers that the code names

  void Assemble() {
    using namespace sc;
    ExpandEarly(compiler());
    ExpandLate(compiler());
    LegalizeOperands(compiler());
    ControlLanesByMasks(compiler());
    ExpandLaneOperations(compiler());
    GiveOwnRegisters(compiler());
    assembled_ = shader_.Assemble();
  }

  // The results of as many lanes as there are values of each source; a scalar one has one.
  std::vector<uint64_t> Run(const std::vector<std::vector<uint64_t>>& values) {
    if (!assembled_) Assemble();
    EXPECT_TRUE(assembled_) << family_ << sc::PrintCFG(compiler()->cfg);
    Executor run(family_, shader_.client.code);
    run.waves[0].mode |= 0xF0;
    run.waves[0].scalar[126] = running, run.waves[0].scalar[127] = running >> 32;
    const uint32_t lanes = values[0].size();
    for (uint32_t i = 0; i < values.size(); ++i)
      for (uint32_t lane = 0; lane < Executor::kLanes; ++lane) {
        if (!scalar_ && !(running >> lane & 1)) continue;
        for (uint32_t half : {0, 1}) {
          const uint32_t bits = values[i][lane % lanes] >> 32 * half;
          if (scalar_) run.waves[0].scalar[2 * i + half] = bits;
          else run.waves[0].vector[2 * i + half][lane] = bits;
        }
      }
    prepare(run);
    const std::string error = run.Run();
    EXPECT_EQ("", error);
    std::vector<uint64_t> results;
    for (uint32_t lane = 0; lane < lanes && error.empty(); ++lane) {
      auto at = [&](uint32_t reg) { return scalar_ ? run.waves[0].scalar[reg] : run.waves[0].vector[reg][lane]; };
      results.push_back(result_ == 8 ? at(8) | uint64_t(at(9)) << 32 : result_ == 2 ? uint16_t(at(8)) : at(8));
    }
    return results;
  }

 private:
  uint32_t family_;
  bool scalar_;
  std::vector<uint32_t> sources_;
  uint32_t result_;
  ComputeShader shader_;
  bool assembled_ = false;
};

}  // namespace sctest
