// What the rows of operators.def say of an operator.
#pragma once
#include "frontend/il/expr.h"

enum class OperatorClass { Other, Arithmetic, Comparison, CompoundAssignment };
OperatorClass operatorClass(fe::expr_operator_kind op);
fe::expr_operator_kind plainOperatorOf(fe::expr_operator_kind compound);  // + for +=
