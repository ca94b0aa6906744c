// Microsoft's __int8 to __int64. They are integers like others, but messages show them as they were written; for the
// oldest compilers they are types of their own.
#pragma once
#include "frontend/base/settings.h"
#include "frontend/il/type.h"

namespace fe {

il_type* sized_integer_type(integer_kind kind, bool is_explicitly_signed = false);
bool is_sized_type(const il_type* type);
inline bool sized_types_are_distinct() { return opt.microsoft_version == 1200; }

} // namespace fe
