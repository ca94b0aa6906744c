// Constants. The parser and the folder build them in records of their own; shareable_constant gives the
// entry that the IL uses. Equal constants share one, so every `1` of type int is the same entry; what
// refers to something in a function body is shared within that body only.
#pragma once
#include <vector>
#include "frontend/il/expr.h"
#include "frontend/il/type.h"

namespace fe {

inline constexpr uint32_t kSharedConstantBuckets = 2039;
struct constant_table {                // of a translation unit
  il_constant* buckets[kSharedConstantBuckets] = {}; // linked by next, last used first
  uint32_t num_shareable_constants = 0, num_func_shareable_constants = 0, num_used_buckets = 0;
  uint32_t num_searches = 0, num_compares = 0;
};
extern thread_local constant_table& shared_constants;

il_constant* shareable_constant(const il_constant* constant);

// Equal by value, for types that are compatible.
enum constant_compare_flags : uint32_t {
  ccf_sharing = 1,                     // exactly the same type and marks
  ccf_strict_types = 2
};
bool compare_constants(const il_constant* a, const il_constant* b, uint32_t flags);
inline bool constants_are_equal(const il_constant* a, const il_constant* b) { return compare_constants(a, b, 0); }
bool compare_expr_trees(const il_expr_node* a, const il_expr_node* b, uint32_t flags);
bool compare_dynamic_inits(const il_dynamic_init* a, const il_dynamic_init* b, uint32_t flags);
uint32_t hash_constant(const il_constant* constant);
uint32_t hash_type(const il_type* type);

// Copies: new entries in the current region, without the name and identity of the original.
il_constant* copy_constant(const il_constant* constant);
void copy_constant_contents(const il_constant* from, il_constant* to);
void clear_constant_identity(il_constant* constant);

// Filling a constant that the caller holds.
void set_integer_constant(il_constant* constant, int64_t value, integer_kind kind);
void set_error_constant(il_constant* constant);
void make_zero_constant_of_type(il_type* type, il_constant* constant);
void make_routine_address_constant(il_routine* routine, il_constant* constant, bool mark_address_taken);
void make_variable_address_constant(il_variable* variable, il_constant* constant, bool mark_address_taken);
void make_constant_address_constant(il_constant* target, il_constant* constant);
void make_label_address_constant(il_label* label, il_constant* constant);
il_constant* make_complex_constant(float_kind kind, const char* real_text, const char* imaginary_text);
il_constant* make_error_constant_in_file_scope();
void expand_string_constant(il_constant* constant);      // to an aggregate of characters

bool is_zero_constant(const il_constant* constant);
bool is_enumeration_constant(const il_constant* constant);
bool is_null_ptr_to_member_constant(const il_constant* constant);
bool constant_refers_to_local_entity(const il_constant* constant);

} // namespace fe
