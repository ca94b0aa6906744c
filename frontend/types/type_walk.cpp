#include "frontend/types/type_walk.h"

#include <algorithm>
#include <unordered_set>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/type_size.h"
#include "frontend/types/type_test.h"

namespace fe {

// Of a nested class, or of an enumeration in a class; null: there is none.
static il_type* enclosing_class(const il_type* type) {
  return type->symbol && type->symbol->is_class_member ? type->symbol->parent_class : nullptr;
}

namespace {

// V<V<A, B>::X, V<A, B>::Y> has ever more ways to one class, level by level. So classes are remembered, once there
// are many.
class tree_walk {
 public:
  tree_walk(const type_callback& callback, uint32_t flags) : callback_(callback), flags_(flags) {}
  bool find(il_type* type);

 private:
  bool is_known(const il_type* type) {
    constexpr uint32_t kMany = 64;
    return ++classes_ > kMany && !seen_.insert(type).second;
  }

  const type_callback& callback_;
  const uint32_t flags_;
  uint32_t classes_ = 0;
  std::unordered_set<const il_type*> seen_;
};

bool tree_walk::find(il_type* type) {
  if (!type) return false;
  if (type->kind == tk_typeref) {
    bool not_into_named = flags_ & twf_not_into_named;
    if (flags_ & twf_skip_typerefs) type = not_into_named ? skip_unnamed_typerefs(type) : skip_typerefs(type);
    else if (flags_ & twf_skip_unqualified) type = skip_to_qualified_typeref(type);
    if (not_into_named && type->kind == tk_typeref && type->name) return false;
  }
  bool stop = false;
  if (callback_(type, stop)) return true;
  if (stop) return false;
  switch (type->kind) {
    case tk_pointer: return find(type->pointed_type);
    case tk_array: case tk_vector: return find(type->element_type);
    case tk_typeref: return find(type->referenced_type);
    case tk_ptr_to_member:
      return find(type->member_class_type) || find(type->member_type);
    case tk_routine:
      if ((flags_ & twf_return) && find(type->return_type)) return true;
      if (flags_ & twf_params)
        for (il_param_type* param = type->routine_supplement->param_types; param; param = param->next)
          if (find(param->type)) return true;
      if (is_cplusplus() && (flags_ & twf_exceptions) && type->routine_supplement->exception_spec)
        for (il_exception_spec_type* t = type->routine_supplement->exception_spec->types; t; t = t->next)
          if (find(t->type)) return true;
      return is_cplusplus() && (flags_ & twf_this_class) && find(type->routine_supplement->this_class);
    case tk_class: case tk_struct: case tk_union:
      if (!is_cplusplus() || is_known(type)) return false;
      if (flags_ & twf_template_args)
        for (const il_template_arg* arg = type->class_supplement->template_args; arg; arg = arg->next)
          if (arg->kind == tak_type && find(arg->type)) return true;
      return (flags_ & twf_enclosing_class) && find(enclosing_class(type));
    case tk_integer:
      return is_cplusplus() && type->is_enum && (flags_ & twf_enclosing_class) && find(enclosing_class(type));
    default:
      return false;
  }
}

} // namespace

bool traverse_type_tree(il_type* type, const type_callback& callback, uint32_t flags) {
  return tree_walk(callback, flags).find(type);
}

// Copies a derived type over a replaced part; a type without replaced parts is returned as it is.
il_type* rebuild_type_with_callback(il_type* type, const rebuild_callback& callback) {
  il_type* base = type->kind == tk_pointer ? type->pointed_type : type->kind == tk_routine ? type->return_type
                : type->kind == tk_array || type->kind == tk_vector ? type->element_type
                : type->kind == tk_typeref ? type->referenced_type : nullptr;
  if (!base) return type;
  il_type* new_base = callback(base);
  switch (type->kind) {
    case tk_pointer:
      if (!new_base) return type;
      if (type->is_reference)
        return type->is_rvalue_reference ? rvalue_reference_type(new_base) : reference_type(new_base);
      return make_pointer_type(new_base, type->pointer_modifier);
    case tk_routine: {
      bool changed = new_base;
      std::vector<il_type*> params;
      for (il_param_type* param = type->routine_supplement->param_types; param; param = param->next) {
        params.push_back(callback(param->type));
        changed |= params.back() != nullptr;
      }
      if (!changed) return type;
      il_type* copy = make_routine_type_copy(type, true);
      if (new_base) copy->return_type = new_base;
      il_param_type* param = copy->routine_supplement->param_types;
      for (il_type* replacement : params) {
        if (replacement) param->type = replacement;
        param = param->next;
      }
      return copy;
    }
    default: {
      if (!new_base) return type;
      if (type->kind == tk_vector) return vector_type_of(new_base, type->element_count);
      il_type* copy = alloc_type(type->kind);
      copy_type_contents(type, copy, true);
      if (type->kind == tk_typeref) {
        copy->referenced_type = new_base;
      } else {
        copy->element_type = new_base;
        copy->size = 0;
        set_type_size(copy);
      }
      return copy;
    }
  }
}

// --- What does a type contain? ---

nameless_parts parts_without_linkage(il_type* type, bool in_template_args) {
  nameless_parts parts{};
  traverse_type_tree(
      type,
      [&](il_type* part, bool&) {
        const bool is_tag = is_class_kind(part->kind) || (part->kind == tk_integer && part->is_enum);
        parts.is_local |= is_tag && part->is_local;
        parts.is_unnamed |= is_tag && part->prints_as_unnamed;
        return false;
      },
      twf_return | twf_params | twf_skip_typerefs | (in_template_args ? uint32_t(twf_template_args) : 0));
  return parts;
}

static constexpr uint32_t kEverything =
    twf_return | twf_params | twf_this_class | twf_template_args | twf_exceptions | twf_enclosing_class | twf_typeof;

bool type_contains_error(il_type* type) {
  return traverse_type_tree(
      type,
      [](il_type* t, bool& stop) {
        stop = is_class_kind(t->kind);
        return t->kind == tk_error;
      },
      kEverything | twf_skip_typerefs);
}

// Of a template that is read for its errors alone; no other one can name local types.
static bool is_of_checked_template(const il_type* type) {
  if (type->is_local) return true;
  if (type->kind == tk_integer) {        // an enumeration
    if (!type->is_enum || !type->symbol || !type->symbol->is_class_member) return false;
    type = type->symbol->parent_class;
  }
  for (; type && type->symbol; type = type->symbol->is_class_member ? type->symbol->parent_class : nullptr)
    if (type->symbol->class_supplement->is_for_errors_alone) return true;
  return false;
}

bool depends_on_error(il_type* type) {
  if (type_contains_error(type)) return true;
  return !diag.contexts.empty() && !diag.contexts[0].entity &&
         traverse_type_tree(
             type,
             [](il_type* t, bool& stop) {
               return (stop = is_class_kind(t->kind) || t->kind == tk_integer) && is_of_checked_template(t);
             },
             kEverything | twf_skip_typerefs);
}

bool type_contains_vla(il_type* type) {
  return il.header.vla_used &&
         traverse_type_tree(
             type, [](il_type* t, bool&) -> bool { return t->kind == tk_array && t->is_vla; }, twf_return);
}

// Looks at the first name on each way down: what a typedef hides was reported where it was declared.
void check_type_for_deprecated_use(il_type* type, const source_position& position) {
  std::vector<const il_type*> told;                      // S *f(S *, S *) uses it once
  traverse_type_tree(type, [&](il_type* t, bool& stop) {
    if (t->is_deprecated && std::find(told.begin(), told.end(), t) == told.end()) {
      told.push_back(t);
      warn_if_deprecated(t, position);
    }
    stop = t->kind == tk_typeref && t->name;
    return false;
  }, twf_return | twf_params | twf_template_args | twf_exceptions | twf_enclosing_class);
}

uint8_t most_restrictive_class_visibility(il_type* type) {
  static constexpr uint8_t kRanks[] = {0, 3, 2, 4, 1};   // not set, hidden, protected, internal, default
  uint8_t result = 0;
  traverse_type_tree(
      type,
      [&](il_type* t, bool&) {
        const uint8_t visibility = is_class_kind(t->kind) ? t->class_supplement->visibility : 0;
        if (kRanks[visibility] > kRanks[result]) result = visibility;
        return false;
      },
      kEverything | twf_skip_typerefs);
  return result;
}

bool is_template_dependent_type(il_type* type) {
  if (!is_cplusplus()) return false;
  return traverse_type_tree(
      type,
      [](il_type* t, bool& stop) {
        stop = is_class_kind(t->kind);   // which knows itself
        return t->kind == tk_template_param || (is_class_kind(t->kind) && t->is_nonreal) ||
               (t->kind == tk_array && t->bound_is_dependent_constant);
      },
      kEverything);
}

} // namespace fe
