// Do the arguments of a call like printf's fit its format string? Reported as warnings.
#pragma once
#include "frontend/operands/operand.h"

namespace fe {

void check_format_string_arguments(const il_type* routine_type, const il_routine* routine,
                                   const arg_operand_list& arguments);

} // namespace fe
