// Friends: functions and classes that may use what a class keeps from others.
#pragma once
#include "frontend/declarations/decl_state.h"

namespace fe {

struct open_class;

// `friend int f(S *);`, perhaps with its body. True: it had one, which ends the declaration.
bool declare_friend_function(open_class& in, decl_parse_state& state, locator& name, declarator_params& params);

bool has_default_arguments(const il_type* function);
void declare_friend_class(open_class& in, const decl_parse_state& state);  // `friend class T;`

} // namespace fe
