// template <class T, int N = 3, template <class> class C>
#pragma once
#include "frontend/templates/template_info.h"

namespace fe {

// At "<". Leaves the token behind ">" current. The parameters are entered in a scope of their own, which stays open.
void scan_template_header(template_params& params, bool is_nested = false);

} // namespace fe
