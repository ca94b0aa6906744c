// template <class T, int N = 3, template <class> class C>
#pragma once
#include "frontend/templates/template_info.h"

namespace fe {

// At "<". Leaves the token behind ">" current. The parameters are entered in a scope of their own, which stays open.
void scan_template_header(template_params& params, bool is_nested = false);

// Of a member that is defined outside: what its parameters' own types name of the templates around it is known here.
//
//     template <class T> template <T N, template <T> class U> void A<T>::f()
void read_known_types(template_params& params);

} // namespace fe
