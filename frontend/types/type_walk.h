// Visiting what a type is built from, and rebuilding it with parts replaced.
#pragma once
#include <functional>
#include "frontend/il/type.h"

namespace fe {

enum type_walk_flags : uint32_t {
  twf_return = 1, twf_params = 2, twf_this_class = 4, twf_template_args = 8, twf_skip_typerefs = 16,
  twf_skip_unqualified = 32, twf_exceptions = 64, twf_not_into_named = 128, twf_enclosing_class = 256,
  twf_typeof = 512
};

// Answers true for "found", which ends the walk; `stop` keeps it from going below this type.
using type_callback = std::function<bool(il_type* type, bool& stop)>;
bool traverse_type_tree(il_type* type, const type_callback& callback, uint32_t flags);

// The replacement of a part, or null to keep it.
using rebuild_callback = std::function<il_type*(il_type* part)>;
il_type* rebuild_type_with_callback(il_type* type, const rebuild_callback& callback);

// What other translation units have no name for, in a function's or variable's type.
struct nameless_parts { bool is_local, is_unnamed; };
nameless_parts parts_without_linkage(il_type* type, bool in_template_args);

bool are_same_stand_in(const il_type* a, const il_type* b);      // (templates/) instances of templates that are parameters
bool type_contains_error(il_type* type);
bool depends_on_error(il_type* type);  // also: is a template's class in it that is read for its errors alone?
bool type_contains_vla(il_type* type);
uint8_t most_restrictive_class_visibility(il_type* type);        // of all classes in it
bool is_template_dependent_type(il_type* type);          // false in C
void check_type_for_deprecated_use(il_type* type, const source_position& position);

} // namespace fe
