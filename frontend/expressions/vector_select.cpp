// The conditional operator on vectors.
#include "frontend/expressions/expression.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/operands/check.h"
#include "frontend/operands/conversion.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// Both values get one type, as wide as the condition. False: they don't fit, which is reported.
bool make_values_alike(const operand& condition, operand& second, operand& third) {
  bool third_decides = is_vector_type(third.type) && !is_vector_type(second.type);
  operand &model = third_decides ? third : second, &other = third_decides ? second : third;
  for (operand* value : {&model, &other})
    if (!is_vector_type(value->type) && !require_arithmetic_operand(*value)) return false;
  if (!prep_initializer_operand(other, model.type, msg_opencl_builtin_bad_type)) return false;
  if (is_vector_type(model.type)) return true;
  il_type* type = opencl_vector_type(element_of(model.type), width_of(condition.type));
  return prep_initializer_operand(second, type, msg_opencl_builtin_bad_type) &&
         prep_initializer_operand(third, type, msg_opencl_builtin_bad_type);
}

} // namespace

void opencl_vector_select(operand& condition, operand& second, operand& third, operand& result) {
  source_position start = condition.start_position, end = third.end_position;
  for (operand* op : {&condition, &second, &third}) convert_operand_value(*op);
  bool fits = condition.kind != ok_error && second.kind != ok_error && third.kind != ok_error &&
              make_values_alike(condition, second, third);
  if (fits) {
    il_type* chooser = element_of(condition.type);
    fits = is_integral_type(chooser) && width_of(condition.type) == width_of(second.type) &&
           skip_typerefs(chooser)->size == skip_typerefs(element_of(second.type))->size;
    if (!fits) error_on_operand(msg_opencl_builtin_select_badcond, condition);
  }
  arg_operand_list arguments{};
  if (fits)
    for (const operand* op : {&third, &second, &condition}) append_arg_operand(*op, arguments);
  init_operand(fits ? ok_expression : ok_error, result);
  result.start_position = start;
  result.end_position = end;
  if (fits) make_select_call(arguments, result);
  else convert_operand_to_error(result);
}

} // namespace fe
