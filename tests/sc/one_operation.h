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
  // 0 bytes: a lane mask, given and returned as 0 or 1.
  OneOperation(uint32_t family, const std::string& code, const std::vector<uint32_t>& sources, uint32_t result)
      : family_(family), scalar_(code[0] == 'S'), sources_(sources), result_(result), shader_(family) {
    // Two registers a source; four when one needs them, whose values repeat their 64 bits.
    for (uint32_t bytes : sources) stride_ = bytes > 8 ? 4 : stride_;
    const std::string size = ":" + std::to_string(4 * stride_);
    const std::string file = scalar_ ? "s" : "v", move = " = " + std::string(scalar_ ? "S_MOV_B32 " : "V_MOV_B32 ") + file;
    auto width = [](uint32_t bytes) { return bytes == 4 ? "" : ":" + std::to_string(bytes); };
    std::string text, masks, instruction = code;
    for (uint32_t i = 0; i < sources.size(); ++i) {
      const std::string number = std::to_string(i), name = "%" + number, bytes = std::to_string(sources[i]);
      text += file + number + size + " = INPUT_REGISTER\n";
      if (!sources[i]) masks += "p" + number + " = V_CMP_I32 v" + number + "[0:4], 0 {condition=2}\n";
      for (size_t at; (at = instruction.find(name)) != std::string::npos;)
        instruction.replace(
            at, 2, sources[i] ? file + number + (sources[i] == 4 ? "[0:4]" : "[0:" + bytes + "]") : "p" + number);
    }
    text += masks;
    if (result) text += file + "9" + width(std::max(result, 4u)) + " = " + instruction + "\n" + file + "[8]" + move;
    else text += "p9 = " + instruction + "\nv[8] = V_CNDMASK_B32 0, 1, p9";
    text += result == 8    ? "9[0:4]\n" + file + "[9]" + move + "9[4:4]"
            : result == 12 ? "9[8:4]"  // of three dwords the last
            : result       ? "9"
                           : "";
    sc::SCCFG* cfg = shader_.Read(text + "\nS_ENDPGM");
    sc::SCInst* input = cfg->GetMainEntryBlock()->GetFirstInst();
    for (uint32_t i = 0; i < sources.size(); ++i, input = input->GetNextInst())
      input->GetDst()->kind = scalar_ ? sc::kind::Sgpr : sc::kind::Vgpr, input->GetDst()->reg = stride_ * i;
  }

  sc::Compiler* compiler() { return &shader_.compiler; }
  uint64_t running = ~uint64_t(0);             // the lanes that run
  uint32_t mode = 0x2F0;                       // float rules: denormals are kept, IEEE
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

  sc::SCFloatModes modes() const {  // what the mode means to this chip
    Executor run(family_, {});
    run.waves[0].mode = mode;
    return run.ModesOf(run.waves[0]);
  }
  bool assembled() const { return assembled_; }

  // The results of as many lanes as there are values of each source; a scalar one has one. Two lanes that compute
  // 1 + 3 and 2 + 4: Run({{1, 2}, {3, 4}}).
  std::vector<uint64_t> Run(const std::vector<std::vector<uint64_t>>& values) {
    if (!assembled_) Assemble();
    EXPECT_TRUE(assembled_) << family_ << sc::PrintCFG(compiler()->cfg);
    Executor run(family_, shader_.client.code);
    run.waves[0].mode = mode;
    run.waves[0].scalar[126] = running, run.waves[0].scalar[127] = running >> 32;
    const uint32_t lanes = values[0].size();
    for (uint32_t i = 0; i < values.size(); ++i)
      for (uint32_t lane = 0; lane < Executor::kLanes; ++lane) {
        if (!scalar_ && !(running >> lane & 1)) continue;
        for (uint32_t dword = 0; dword < stride_; ++dword) {
          const uint32_t bits = values[i][lane % lanes] >> 32 * (dword % 2);
          if (scalar_) run.waves[0].scalar[stride_ * i + dword] = bits;
          else run.waves[0].vector[stride_ * i + dword][lane] = bits;
        }
      }
    prepare(run);
    const std::string error = run.Run();
    EXPECT_EQ("", error);
    std::vector<uint64_t> results;
    for (uint32_t lane = 0; lane < lanes && error.empty(); ++lane) {
      auto at = [&](uint32_t reg) { return scalar_ ? run.waves[0].scalar[reg] : run.waves[0].vector[reg][lane]; };
      results.push_back(result_ == 8 ? at(8) | uint64_t(at(9)) << 32 : at(8));
    }
    return results;
  }

 private:
  uint32_t family_;
  bool scalar_;
  std::vector<uint32_t> sources_;
  uint32_t result_, stride_ = 2;
  ComputeShader shader_;
  bool assembled_ = false;
};

}  // namespace sctest
