// What debuggers are told of a program in C++ once it is C. Some of it stands in the records: il_type::was_reference,
// il_param_type::is_added, il_field::is_base_object, il_class_type_supplement::source_name.
#pragma once
#include "frontend/il/entity.h"
#include "frontend/il/stmt.h"

namespace fe {

// The class or namespace that the source has it in, or another scope. With -g alone.
const il_scope* home_in_source(const source_corresp* entity);

} // namespace fe
