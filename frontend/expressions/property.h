// Members that are functions in truth, as Microsoft's compiler has them:
//
//     __declspec(property(get=width, put=resize)) int w;      p->w += 2      is p->resize(p->width() + 2)
//     __declspec(property(get=at)) int cells[];               p->cells[1][2] is p->at(1, 2)
//
// The name alone gives an ok_property_ref, which knows the object. What comes behind it tells which function is meant.
#pragma once
#include "frontend/expressions/build_operator.h"

namespace fe {

bool is_property(const symbol* member);
// `op`: the object, or a pointer to it.
void make_property_operand(operand& op, symbol* member, bool through_pointer);
bool changes_property(token_kind next);  // or says more about it: else it is read
void read_property(operand& op);
void build_operator_on_property(const operator_use& use, bool is_postfix);

}  // namespace fe
