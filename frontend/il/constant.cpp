/*
 * Builds, copies, compares and hashes constants, and keeps one shared entry for equal ones. A
 * caller fills a record of its own with the set_ and make_ functions and hands it to
 * shareable_constant, which hashes it, searches one bucket with compare_constants under
 * ccf_sharing, and returns the entry found or a new one. Two kinds of table serve the search:
 * shared_constants for what can live in file scope, and a small one on a function's scope for what
 * refers to its body. Comparing and hashing must stay in step, since a search misses an equal
 * entry that hashes differently.
 */
#include "frontend/il/constant.h"

#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/alloc.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/il/region.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/types/float_value.h"
#include "frontend/types/int_value.h"
#include "frontend/types/target.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// Much smaller than the shared table, since each function scope that needs a table gets its own.
// The hash of a local constant must be taken modulo this number, that of any other modulo
// kSharedConstantBuckets.
constexpr uint32_t kFunctionBuckets = 31;

// Null counts as file scope, so an absent expression or an empty element list doesn't make a
// constant local.
bool in_file_scope(const void* entry) { return !entry || prefix_of(entry).is_file_scope; }

// Old C and Microsoft C let a program change its string literals.
bool string_literals_are_shared() { return opt.source_dialect != dialect_old_c && !opt.microsoft_mode; }

// The constant must have a type. It may be a typedef, so references are skipped before the kind is
// read.
float_kind kind_of_float(const il_constant* constant) { return skip_typerefs(constant->type)->float_kind; }

// Gives the table of the current function scope, made and zeroed at the first request. Outside a
// function scope the answer is null, and shareable_constant then makes an entry that no table
// holds.
il_constant** function_table() {
  if (scopes.function_scope_index < 0) return nullptr;
  // A reference, so that the assignment below stores the new table in the scope, where the next
  // call finds it.
  il_constant**& table = scopes.stack[scopes.function_scope_index].function_constants;
  if (table) return table;
  constexpr size_t kSize = kFunctionBuckets * sizeof(il_constant*);
  table = static_cast<il_constant**>(alloc_in_region(0, kSize));
  memset(table, 0, kSize);
  return table;
}

// A constant in file scope can outlive the region of a function body, so it must not keep a
// pointer to an expression there. A constant that is itself local keeps its expression.
void drop_non_file_scope_references(il_constant* constant) {
  if (in_file_scope(constant) && !in_file_scope(constant->expr)) constant->expr = nullptr;
}

} // namespace

// --- Copying ---

void copy_constant_contents(const il_constant* from, il_constant* to) {
  *to = *from;
  // The copy isn't in the original's list or bucket; with next left as it was, linking the copy
  // would drag the rest of that chain along.
  to->next = nullptr;
  to->decl_position_supplement = nullptr;
}

// init_source_corresp resets the name and identity, and the position with them, so the position is
// saved before the call and put back after it.
void clear_constant_identity(il_constant* constant) {
  source_position position = constant->decl_position;
  init_source_corresp(constant);
  constant->decl_position = position;
}

// The copy is shallow: for an aggregate, both records point at the same elements. That is why a
// constant that refers to a function body is refused when the copy would go to file scope.
il_constant* copy_constant(const il_constant* constant) {
  if (il.curr_il_region == il.file_scope_region_number && constant_refers_to_local_entity(constant))
    internal_error("copying a constant out of a function body");
  // The kind is only a placeholder, as the next call overwrites the whole record.
  il_constant* copy = alloc_constant(ck_error);
  copy_constant_contents(constant, copy);
  clear_constant_identity(copy);
  // This matters for a template parameter: constant_refers_to_local_entity answers false for one
  // without looking at expr, so a local expression can pass the check above and is cut off here.
  drop_non_file_scope_references(copy);
  return copy;
}

// Looks one step down, at the addressed constant, the first element or the expression, and asks in
// which region it lies. The first element speaks for its whole list, so the elements of one list
// must lie in one region.
bool constant_refers_to_local_entity(const il_constant* constant) {
  switch (constant->kind) {
    case ck_address:
      if (constant->address_base_kind == abk_constant && !in_file_scope(constant->address_constant)) return true;
      break;
    case ck_aggregate:
      if (!in_file_scope(constant->first_element)) return true;
      break;
    case ck_template_param: return false;
    default: break;
  }
  return !in_file_scope(constant->expr);
}

// --- Sharing ---

il_constant* shareable_constant(const il_constant* constant) {
  constant_table& shared = shared_constants;
  ++shared.num_searches;
  // A named constant already has its one entry, so there is nothing to search for.
  if (constant->symbol && constant->symbol->kind == sk_constant) return constant->symbol->constant;
  bool is_string = constant->kind == ck_string;
  // These get a new copy at each call. compare_constants doesn't look at expr, so a search could
  // return an entry that carries another constant's expression. Where a program may write to its
  // literals, two equal strings must stay two objects.
  if (constant->expr || constant->kind == ck_template_param || constant->kind == ck_aggregate ||
      (is_string && !string_literals_are_shared()))
    return copy_constant(constant);

  // Decides the table, the bucket count and the region of a new entry, so all three must follow
  // this one answer.
  bool is_local = il.curr_il_region != il.file_scope_region_number && constant_refers_to_local_entity(constant);
  il_constant** buckets = is_local ? function_table() : shared.buckets;
  bool addresses_string = constant->kind == ck_address && constant->address_base_kind == abk_constant &&
                          constant->address_constant->kind == ck_string;
  // The address of a literal is as private as the literal itself. Without buckets the search is
  // skipped and the new entry is linked nowhere.
  if (addresses_string && !string_literals_are_shared()) buckets = nullptr;
  il_constant** bucket =
      buckets ? &buckets[hash_constant(constant) % (is_local ? kFunctionBuckets : kSharedConstantBuckets)] : nullptr;

  // link is the pointer that leads to the entry looked at, either the bucket or the next of the
  // entry before, so an entry can be unlinked without a second variable.
  for (il_constant** link = bucket; link && *link; link = &(*link)->next) {
    il_constant* found = *link;
    ++shared.num_compares;
    if (!compare_constants(found, constant, ccf_sharing)) continue;
    *link = found->next;
    // Moves the entry to the front. With A, B, C in the bucket and C found, B's next becomes null,
    // C's next becomes A, and the order is C, A, B. An entry that is already first ends up where
    // it was.
    found->next = *bucket;
    *bucket = found;
    return found;
  }

  // What isn't local goes to file scope even when it is met inside a function, because the shared
  // table keeps it after the function's end.
  il_constant* entry = is_local ? alloc_constant(ck_error) : alloc_file_scope_constant(ck_error);
  copy_constant_contents(constant, entry);
  drop_non_file_scope_references(entry);
  ++(is_local ? shared.num_func_shareable_constants : shared.num_shareable_constants);
  if (bucket) {
    // Must come before the entry is linked, as an empty bucket is what shows that a new one comes
    // into use. The buckets of function tables aren't counted.
    shared.num_used_buckets += !is_local && !*bucket;
    entry->next = *bucket;
    *bucket = entry;
  }
  return entry;
}

// --- Equality ---

namespace {

// In C++, what extern "C" declares in two namespaces is one thing.
bool is_same_entity_of_c(const source_corresp* a, const source_corresp* b) {
  // Names are compared as text, since two declarations have two records. An entity without a name
  // matches nothing here.
  return a->linkage == lk_c && b->linkage == lk_c && a->name && b->name && !strcmp(a->name, b->name);
}

// Base kind and offset must agree first; then the target decides. For typeid, identical types are
// enough even in different records; for uuidof it must be the same type record; otherwise it must
// be the same target, save for the entities of C below.
bool addresses_are_equal(const il_constant* a, const il_constant* b, uint32_t flags) {
  if (a->address_base_kind != b->address_base_kind || a->address_offset != b->address_offset) return false;
  if (a->address_base_kind == abk_typeid) return f_identical_types(a->address_type, b->address_type);
  if (a->address_base_kind == abk_uuidof) return a->address_type == b->address_type;
  if (a->address_target == b->address_target) return true;
  const bool are_named = a->address_base_kind == abk_variable || a->address_base_kind == abk_routine;
  // Under ccf_sharing two declarations of one C entity stay apart, because a shared entry would
  // refer to only one of them. In a plain comparison, a variable x declared extern "C" in two
  // namespaces gives equal addresses.
  return are_named && !(flags & ccf_sharing) &&
         is_same_entity_of_c(static_cast<const source_corresp*>(a->address_target),
                             static_cast<const source_corresp*>(b->address_target));
}

// Two null types count as the same, one null type doesn't match a real one. For sharing, a
// different type record is enough to refuse, except for strings, where identical types will do.
bool types_allow_equality(const il_constant* a, const il_constant* b, uint32_t flags) {
  if (a->type == b->type) return true;
  if (!a->type || !b->type) return false;
  if (flags & ccf_sharing) return a->kind == ck_string && f_identical_types(a->type, b->type);
  il_type *a_type = a->type, *b_type = b->type;
  // Only a's base kind is tested here, because addresses_are_equal later asks that b's be the
  // same. When both are pointers, the types pointed to are compared in place of the pointer types.
  bool names_variable = a->kind == ck_address && b->kind == ck_address && a->address_base_kind == abk_variable &&
                        !a->show_type && !b->show_type;
  if (names_variable && is_pointer_type(a_type) && is_pointer_type(b_type)) {
    a_type = skip_typerefs(a_type)->pointed_type;
    b_type = skip_typerefs(b_type)->pointed_type;
  }
  return f_types_are_compatible(skip_typerefs(a_type), skip_typerefs(b_type), cf_typeof_and_bounds);
}

} // namespace

// The flags are handed down to nested constants and expressions, so ccf_sharing is as strict
// inside as outside. The test for the same record comes first and is the only way for a designator
// to be equal to anything.
bool compare_constants(const il_constant* a, const il_constant* b, uint32_t flags) {
  if (a == b) return true;
  if (a->kind != b->kind || !types_allow_equality(a, b, flags)) return false;
  switch (a->kind) {
    case ck_error: return true;
    case ck_integer:
      // For sharing, these marks must agree as well as the value, or one use would receive an
      // entry with the marks of another.
      if ((flags & ccf_sharing) && (a->wrap_expected != b->wrap_expected || a->is_gnu_null != b->is_gnu_null))
        return false;
      return compare_integer_constants(a, b) == 0;
    case ck_string:
      // The lengths are compared first so that memcmp can't read past the shorter text. A zero
      // byte inside the text counts like any other.
      return a->string_length == b->string_length && !memcmp(a->string_text, b->string_text, a->string_length);
    case ck_float: case ck_imaginary: return fp_values_identical(a->float_value, b->float_value);
    case ck_complex:
      return fp_values_identical(a->complex_value->real, b->complex_value->real) &&
             fp_values_identical(a->complex_value->imag, b->complex_value->imag);
    case ck_address: return addresses_are_equal(a, b, flags);
    case ck_ptr_to_member: return a->ptm_is_routine == b->ptm_is_routine && a->ptm_field == b->ptm_field;
    case ck_label_difference:
      return compare_constants(a->label_subtrahend, b->label_subtrahend, flags) &&
             compare_constants(a->label_minuend, b->label_minuend, flags);
    case ck_dynamic_init: return compare_dynamic_inits(a->dynamic_init, b->dynamic_init, flags);
    case ck_aggregate: {
      const il_constant *p = a->first_element, *q = b->first_element;
      // Both lists are walked in step. For {1, 2} and {1, 2, 3} two pairs agree, then q still has
      // an element, so the answer is false.
      for (; p && q; p = p->next, q = q->next)
        if (!compare_constants(p, q, flags)) return false;
      return !p && !q;
    }
    case ck_init_repeat:
      return a->repeat_count == b->repeat_count && compare_constants(a->repeated_constant, b->repeated_constant, flags);
    case ck_template_param:
      if (a->template_param_constant_kind != b->template_param_constant_kind) return false;
      // A parameter is known by its position; the other kinds are told apart by the text in
      // alt_name, which must be set for them.
      return a->template_param_constant_kind == tpck_param ? a->tp_position == b->tp_position
                                                           : !strcmp(a->alt_name, b->alt_name);
    case ck_designator: return false;
  }
  return false;
}

// Lists are equal if they agree pair by pair and end together, so two empty lists are equal.
static bool compare_expr_lists(const il_expr_node* a, const il_expr_node* b, uint32_t flags) {
  for (; a && b; a = a->next, b = b->next)
    if (!compare_expr_trees(a, b, flags)) return false;
  return !a && !b;
}

// Null equals only null. The initialised variable and the destructor must be the same records,
// whatever the kind, since they are part of what the initialisation does.
bool compare_dynamic_inits(const il_dynamic_init* a, const il_dynamic_init* b, uint32_t flags) {
  if (!a || !b) return a == b;
  if (a->kind != b->kind || a->variable != b->variable || a->destructor != b->destructor) return false;
  switch (a->kind) {
    case dik_none: case dik_zero: return true;
    case dik_constant: case dik_nonconstant_aggregate: return compare_constants(a->constant, b->constant, flags);
    case dik_expression: case dik_call_returning_class_via_cctor: return compare_expr_trees(a->expr, b->expr, flags);
    case dik_constructor:
      return a->constructor == b->constructor && a->is_value_init == b->is_value_init &&
             compare_expr_lists(a->ctor_args, b->ctor_args, flags);
    case dik_bitwise_copy: return false;
  }
  return false;
}

// False means only that the trees aren't known to be equal: kinds that the switch doesn't list are
// refused. The listed kinds compare their parts and then, with one exception, their types at the
// end.
bool compare_expr_trees(const il_expr_node* a, const il_expr_node* b, uint32_t flags) {
  if (!a || !b) return a == b;
  if (a->kind != b->kind || a->is_lvalue != b->is_lvalue) return false;
  bool equal = false;
  switch (a->kind) {
    case enk_operation:
      equal = a->op == b->op && a->is_implicit == b->is_implicit && a->is_reinterpret_cast == b->is_reinterpret_cast &&
              compare_expr_lists(a->operands, b->operands, flags);
      break;
    case enk_constant: equal = compare_constants(a->constant, b->constant, flags); break;
    // The same variable with the same is_lvalue settles it, so the comparison of types below is
    // skipped.
    case enk_variable: return a->variable == b->variable;
    case enk_field: equal = a->field == b->field; break;
    case enk_routine: equal = a->routine == b->routine; break;
    case enk_temp_init:
    case enk_reuse_value: equal = compare_dynamic_inits(a->dynamic_init, b->dynamic_init, flags); break;
    case enk_object_lifetime: equal = compare_expr_trees(a->lifetime_expr, b->lifetime_expr, flags); break;
    case enk_sizeof:
      // The flag must agree before an operand is read, because it says whether type_operand or
      // expr_operand is in use.
      equal = a->operand_is_type == b->operand_is_type &&
              (a->operand_is_type ? f_identical_types(a->type_operand, b->type_operand)
                                  : compare_expr_trees(a->expr_operand, b->expr_operand, flags));
      break;
    case enk_address_of_ellipsis: equal = true; break;
    case enk_statement: equal = a->statement == b->statement; break;
    case enk_type_operand: equal = f_identical_types(a->type_operand, b->type_operand); break;
    case enk_builtin_operation:
      equal = a->builtin_operation_kind == b->builtin_operation_kind &&
              compare_expr_lists(a->builtin_operands, b->builtin_operands, flags);
      break;
    default: return false;             // what two of them do may differ
  }
  return equal && f_identical_types(a->type, b->type, flags & ccf_strict_types ? uint32_t(idf_compare_typeof) : 0);
}

// --- Hashing: equal constants have equal hashes ---

uint32_t hash_type(const il_type* type) {
  // Types that can compare as equal must give one number, so typedefs are looked through, here and
  // again at each level of the recursion. A pointer to a typedef of int hashes like a pointer to
  // int.
  type = skip_typerefs(type);
  // A type may be declared with class in one place and struct in another, so both keywords count
  // as struct.
  uint32_t hash = type->kind == tk_class ? uint32_t(tk_struct) : uint32_t(type->kind);
  switch (type->kind) {
    case tk_integer: return hash + 53 * type->integer_kind;
    case tk_float: case tk_imaginary: case tk_complex: return hash + 87 * type->float_kind;
    case tk_pointer: return 107 + 3 * hash_type(type->pointed_type);
    case tk_array:
      // A bound that is an expression or depends on a template has no number to mix in; such
      // arrays hash by their element type alone.
      return 307 + 3 * hash_type(type->element_type) +
             (type->bound_is_expr || type->bound_is_dependent_constant ? 0 : uint32_t(type->array_bound));
    case tk_vector: return 331 + 3 * hash_type(type->element_type) + type->element_count;
    case tk_class: case tk_struct: case tk_union: return hash + (type->name ? hash_string_33(type->name) : 0);
    default: return hash;
  }
}

// May mix in only what compare_constants takes into account. Different constants may collide, but
// equal ones must not differ.
static uint32_t hash_of_value(const il_constant* constant) {
  auto name_hash = [](const source_corresp* entity) { return entity->name ? hash_string_33(entity->name) : 0; };
  uint32_t type_hash = constant->type ? hash_type(constant->type) : 0;
  switch (constant->kind) {
    // Only the low 32 bits of the value count, so 1 and 4294967297 of one type collide and are
    // left for compare_constants to tell apart.
    case ck_integer: return uint32_t(constant->integer_value) + type_hash;
    case ck_string: {
      // For a text of the single byte 65 the result is 100 * 33 + 65 = 3365; longer texts wrap at
      // 32 bits. The cast keeps bytes above 127 from depending on whether the host's char is
      // signed.
      uint32_t hash = 100;
      for (uint64_t i = 0; i < constant->string_length; ++i)
        hash = hash * 33 + static_cast<unsigned char>(constant->string_text[i]);
      return hash;
    }
    case ck_float: case ck_imaginary: return fp_value_hash(constant->float_value, kind_of_float(constant)) + 500;
    case ck_complex:
      return fp_value_hash(constant->complex_value->real, fk_double) * 3 +
             fp_value_hash(constant->complex_value->imag, fk_double) + 250;
    case ck_address: {
      // Entities are hashed by name and not by pointer, because addresses_are_equal can accept two
      // records of one C entity.
      uint32_t target = constant->address_base_kind == abk_constant ? hash_constant(constant->address_constant)
                        : constant->address_base_kind == abk_typeid || constant->address_base_kind == abk_uuidof
                            ? hash_type(constant->address_type)
                            : name_hash(static_cast<source_corresp*>(constant->address_target));
      return target + uint32_t(constant->address_offset) + 1000 + type_hash;
    }
    case ck_ptr_to_member: return (constant->ptm_field ? name_hash(constant->ptm_field) : 0) + 250 + type_hash;
    case ck_label_difference:
      return 3 * hash_constant(constant->label_minuend) + 511 + hash_constant(constant->label_subtrahend);
    // All constants of such a kind land in one bucket, which is slow but correct.
    default: return constant->kind + 200;
  }
}

// hash_of_value calls back here for the parts of addresses and label differences, so at debug
// level 5 the inner hashes are printed before the outer one.
uint32_t hash_constant(const il_constant* constant) {
  uint32_t hash = hash_of_value(constant);
  if (trace.debug_level >= 5) fprintf(diag.debug_output_file, "hash_constant, hash_value = %u\n", hash);
  return hash;
}

// --- Filling ---

void set_integer_constant(il_constant* constant, int64_t value, integer_kind kind) {
  set_constant_kind(constant, ck_integer);
  constant->type = integer_type(kind);
  // The value is stored as given; nothing here narrows it to the kind, so the caller must pass one
  // that fits.
  constant->integer_value = value;
  constant->char_kind = chk_plain;
}

void set_error_constant(il_constant* constant) {
  set_constant_kind(constant, ck_error);
  constant->type = error_type();
}

// The type given, typedef included, is set on the constant, and only the switch looks through it.
// Types without a case, such as classes and arrays, give an error constant with the error type
// instead.
void make_zero_constant_of_type(il_type* type, il_constant* constant) {
  init_constant(constant, ck_integer);
  constant->type = type;
  switch (skip_typerefs(type)->kind) {
    case tk_float: set_constant_kind(constant, ck_float); break;
    case tk_imaginary: set_constant_kind(constant, ck_imaginary); break;
    case tk_complex: set_constant_kind(constant, ck_complex); break;
    case tk_integer: break;
    case tk_pointer: case tk_nullptr: constant->show_type = true; break; // the int 0, converted
    case tk_ptr_to_member: set_constant_kind(constant, ck_ptr_to_member); break;
    case tk_vector: set_constant_kind(constant, ck_aggregate); break;    // what it doesn't mention is zero
    default: set_error_constant(constant); break;
  }
}

// Callers pass the type of the thing addressed; the pointer type is made here.
static void set_address(il_constant* constant, address_base_kind kind, void* target, il_type* addressed) {
  set_constant_kind(constant, ck_address);
  constant->address_base_kind = kind;
  constant->address_target = target;
  constant->type = make_pointer_type(addressed);
}

void make_routine_address_constant(il_routine* routine, il_constant* constant, bool mark_address_taken) {
  set_address(constant, abk_routine, routine, routine->type);
  // With |= a call that doesn't ask for the mark leaves an earlier one standing.
  routine->is_address_taken |= mark_address_taken;
}
void make_variable_address_constant(il_variable* variable, il_constant* constant, bool mark_address_taken) {
  set_address(constant, abk_variable, variable, variable->type);
  if (mark_address_taken) mark_variable_address_taken(variable);
}
void make_constant_address_constant(il_constant* target, il_constant* constant) {
  set_address(constant, abk_constant, target, target->type);
}
// Has no parameter for the mark, unlike the two functions for routines and variables: a label
// whose address is made here is marked at once. The constant has type void*.
void make_label_address_constant(il_label* label, il_constant* constant) {
  set_address(constant, abk_label, label, void_type());
  label->is_address_taken = true;
}

il_constant* make_complex_constant(float_kind kind, const char* real_text, const char* imaginary_text) {
  il_constant* constant = alloc_constant(ck_complex);
  constant->type = complex_type(kind);
  // Neither status is looked at, so a caller that must report a range error has to check the texts
  // itself.
  fp_status ignored;
  decimal_string_to_float(kind, real_text, constant->complex_value->real, ignored);
  decimal_string_to_float(kind, imaginary_text, constant->complex_value->imag, ignored);
  return constant;
}

// Goes to file scope even while a function body is current, so it doesn't depend on the region of
// that body.
il_constant* make_error_constant_in_file_scope() {
  il_constant* constant = alloc_file_scope_constant(ck_error);
  constant->type = error_type();
  return constant;
}

// Turns the string into an aggregate in the same record, with one integer constant for each
// character. Text and length are taken into locals first, because the record changes its kind
// before the loop reads them.
void expand_string_constant(il_constant* constant) {
  il_type* type = character_type(constant->char_kind);
  uint32_t size = uint32_t(type->size);
  bool is_narrow = constant->char_kind == chk_plain;
  const char* text = constant->string_text;
  uint64_t length = constant->string_length;
  set_constant_kind(constant, ck_aggregate);
  // The length counts bytes, not characters. With size 2 and length 6, i takes 0, 2 and 4 and
  // gives three characters; an incomplete unit at the end would be left out.
  for (uint64_t i = 0; i + size <= length; i += size) {
    uint64_t value = 0;
    memcpy(&value, text + i, size);    // the target is little-endian, as the host
    il_constant* character = alloc_constant(ck_integer);
    character->type = type;
    // Narrow characters are sign-extended: the byte 0xE9 becomes -23, while a wide unit of 0xE9
    // stays 233.
    character->integer_value = is_narrow ? int64_t(static_cast<signed char>(value)) : int64_t(value);
    (constant->last_element ? constant->last_element->next : constant->first_element) = character;
    constant->last_element = character;
  }
}

// --- Questions ---

bool is_zero_constant(const il_constant* constant) {
  switch (constant->kind) {
    // show_type marks an integer that was converted to another type. The null pointer from
    // make_zero_constant_of_type has the value 0 and still gets the answer false.
    case ck_integer: return !constant->show_type && constant->integer_value == 0;
    case ck_float: case ck_imaginary: return fp_is_zero(constant->float_value);
    case ck_complex: return fp_is_zero(constant->complex_value->real) && fp_is_zero(constant->complex_value->imag);
    case ck_label_difference:
      // Two labels have a distance that isn't known at this point; only that of a label to itself
      // is surely zero.
      return constant->label_minuend->address_label == constant->label_subtrahend->address_label;
    default: return false;
  }
}

bool is_enumeration_constant(const il_constant* constant) {
  if (constant->kind != ck_integer) return false;
  const il_type* type = skip_typerefs(constant->type);
  if (type->kind != tk_integer) return false;
  // In C++ an enumerator has the enumeration as its type. In C its type is a plain integer type,
  // and enum_type there leads to the enumeration.
  return is_cplusplus() ? type->is_enum : !type->is_enum && type->enum_type;
}

bool is_null_ptr_to_member_constant(const il_constant* constant) {
  return constant->kind == ck_ptr_to_member && !constant->ptm_field;
}

} // namespace fe
