// Are two types the same (identity), or may C use one for the other (compatibility)?
//
//   int, typedef of int        identical
//   int, const int             neither, unless top-level qualifiers are ignored
//   enum e, int                compatible in C, not identical
//   int[], int[10]             compatible; the composite type is int[10]
#pragma once
#include <vector>
#include "frontend/diagnostics/report.h"
#include "frontend/il/type.h"

namespace fe {

enum identity_flags : uint32_t {
  idf_ignore_pointer_marks = 1, idf_member_matches_nonmember = 2, idf_ignore_qualifiers = 4, idf_compare_typeof = 8
};

enum compatibility_flags : uint32_t {
  cf_accept_error = 1, cf_ignore_qualifiers = 2, cf_typeof_and_bounds = 4, cf_ignore_conventions = 8, cf_linkage = 16,
  cf_param_qualifiers = 32, cf_ignore_ptm_class = 64, cf_ignore_object_qualifiers = 128, cf_strict_enum = 0x100,
  cf_no_param_promotion = 0x200, cf_unqualified_return = 0x400, cf_compare_typeof = 0x800,
  cf_record_conventions = 0x1000, cf_other_unit = 0x2000
};

struct routine_type_pair { il_type *a, *b; };
using incompatible_conventions = std::vector<routine_type_pair>;

bool f_identical_types(il_type* a, il_type* b, uint32_t flags = 0);
bool f_identical_types_strict(il_type* a, il_type* b);   // integers also of the same enumeration
bool f_types_are_compatible_full(il_type* a, il_type* b, uint32_t flags, incompatible_conventions* list);
inline bool f_types_are_compatible(il_type* a, il_type* b, uint32_t flags = 0) {
  return f_types_are_compatible_full(a, b, flags, nullptr);
}
il_type* composite_type(il_type* a, il_type* b);
bool equivalent_param_type_lists(il_type* a, il_type* b, uint32_t flags, incompatible_conventions* list);

// May a function of the new type be declared beside the existing one (or overload set)? If not, `message`
// says why.
bool overload_distinguishable(symbol* existing, il_type* new_type, message_id& message);
bool interchangeable_types(il_type* a, il_type* b);      // accepted for each other with at most a warning
bool integer_kinds_same_ignoring_sign(const il_type* a, const il_type* b);
bool routine_conventions_equivalent(const il_type* a, const il_type* b);  // are they called alike?
calling_convention unusual_convention(const il_type* routine_type);      // cc_default: most functions are called so
bool array_bounds_equal(const il_type* a, const il_type* b);
bool exception_specs_compatible(const il_type* a, const il_type* b);      // all that b throws, a may throw

} // namespace fe
