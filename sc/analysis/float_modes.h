// What floating-point operations ask of the mode register: how they round, and what becomes of denormals.
#pragma once

#include "sc/core/inst_classes.h"
#include "sc/target/target_info.h"

namespace sc {

class FloatModeNeeds {
 public:
  using Mode = SCTargetInfo::FloatMode;
  explicit FloatModeNeeds(Compiler* compiler);

  bool AreMetByProgram() const;  // by the mode that it starts with
  bool IsSensitive(const SCInstVectorAlu* inst) const;
  // What it asks for, or else has from the program. What doesn't concern it stays.
  void Apply(const SCInstVectorAlu* inst, Mode& mode) const;
  static bool Equal(Mode a, Mode b);

  const Mode program;  // at the start

 private:
  Compiler* compiler_;
  const SCTargetInfo* target_;
};

}  // namespace sc
