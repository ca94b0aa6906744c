// Between vector.cpp and vector_float.cpp. Sources have their modifiers applied; reversed opcodes don't come here.
#pragma once

#include "sc/eval/evaluate.h"

namespace sc {

bool EvaluateFloat(const SCOperation& operation, SCValue* result);
int32_t CompareFloats(const SCOperation& operation);

}  // namespace sc
