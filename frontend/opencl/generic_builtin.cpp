/*
 * Builds the external name of a built-in function from the codes of those parameter types that
 * tell its family's members apart.
 */
#include "frontend/opencl/generic_builtin.h"

#include "frontend/opencl/opencl_type.h"
#include "frontend/types/type_test.h"

namespace fe {

std::string generic_builtin_link_name(const std::string& name, uint16_t kind, const std::vector<il_type*>& params) {
  const auto code = [&](size_t i) { return format_opencl_type_code(params[i]); };
  const auto pointer = [&](size_t i) { return format_opencl_pointer_type_code(params[i]); };     // "g4f32"
  const auto space = [&](size_t i) { return pointer(i).substr(0, 1); };
  // For "g4f32" the space is "g" and this is "4f32".
  const auto target = [&](size_t i) { return pointer(i).substr(1); };
  const std::string start = "__" + name + "_";
  switch (kind) {
    case 454: case 466: case 475: return start + code(0) + code(1);
    // The value's code goes between the pointer's space and what it points to.
    case 456: return start + space(1) + code(0) + target(1);
    case 457: return start + space(1) + code(0);
    case 459: return start + space(2) + code(0) + target(2);
    case 470: case 471: return start + code(params.size() - 1);
    // Parameter 1 is left out: float4, float4, int4 give "4f32" and "4i32", joined without a
    // separator.
    case 472: case 476: return start + code(0) + code(2);
    case 481: case 482: case 483: case 489: case 490: case 493: return start + pointer(0);
    // The form with two parameters gets "less_", so its name differs from the longer form's.
    case 488: return start + (params.size() == 2 ? "less_" : "") + pointer(0) + code(params.size() - 1);
    case 491: case 492: return start + space(0) + pointer(1);
    case 494: case 495: return start + pointer(1);
    case 496: case 497: return start + space(2) + code(0) + target(2);
    default: return start + code(0);
  }
}

} // namespace fe
