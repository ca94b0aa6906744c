// Default arguments of functions that are made from templates: read only when a call needs them, for they may not suit
// every instance.
#pragma once
#include "frontend/lexer/token.h"

namespace fe {

// At the token behind "=". True: it's a template's, and its tokens are kept.
bool defer_default_argument(il_param_type& param);
void defer_default_argument(il_param_type& param, il_type* function, il_type* class_type, const token_cache& tokens);

void read_deferred_default_argument(il_param_type& param, const il_routine* function); // if it has one

void cache_default_argument(token_cache& tokens);        // to the "," or ")" behind it

} // namespace fe
