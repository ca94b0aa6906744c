#include "frontend/joining/type_pairs.h"

#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {

static bool have_same_name(const source_corresp* a, const source_corresp* b) {
  return a->name && b->name ? !strcmp(a->name, b->name) : a->name == b->name;
}

bool is_unnamed(const il_type* type) { return !type->name || type->prints_as_unnamed; }

uint32_t type_pairs::find_or_add(il_type* type, il_type* partner) {
  auto [known, is_new] = by_type_.emplace(type, uint32_t(pairs_.size()));
  if (is_new) pairs_.push_back({type, partner, false, false, {}});
  return known->second;
}

void type_pairs::decide() {
  for (uint32_t i = 0; i < pairs_.size(); ++i) {
    differs_ = true;
    if (are_alike(i)) continue;
    pairs_[i].differs = differs_;
    refute(i);
  }
}

void type_pairs::refute(uint32_t first) {
  std::vector<uint32_t> open{first};
  while (!open.empty()) {
    pair& p = pairs_[open.back()];
    open.pop_back();
    if (p.is_refuted) continue;
    p.is_refuted = true;
    for (uint32_t dependent : p.dependents) pairs_[dependent].differs |= is_tag(p.type) && is_unnamed(p.type);
    open.insert(open.end(), p.dependents.begin(), p.dependents.end());
  }
}

bool type_pairs::are_alike(uint32_t which) {
  const il_type *a = pairs_[which].type, *b = pairs_[which].partner;
  if (a->kind == tk_typeref || b->kind == tk_typeref)
    return a->kind == b->kind && is_same(a->referenced_type, b->referenced_type, which) &&
           a->qualifiers == b->qualifiers;
  if (a->kind != b->kind && !(is_cplusplus() && a->kind != tk_union && b->kind != tk_union && is_class_kind(a->kind) &&
                              is_class_kind(b->kind)))   // class and struct
    return false;
  if (a->is_incomplete || b->is_incomplete) return true;
  if (a->size != b->size || a->alignment != b->alignment) return false;
  if (is_class_kind(a->kind)) return are_classes_alike(a, b, which);
  const il_constant *e = a->enumerators, *f = b->enumerators;
  for (; e && f; e = e->next, f = f->next)
    if (!have_same_name(e, f) || e->integer_value != f->integer_value) return false;
  return !e && !f && a->integer_kind == b->integer_kind;
}

bool type_pairs::are_classes_alike(const il_type* a, const il_type* b, uint32_t which) {
  const il_base_class *c = a->class_supplement->base_classes, *d = b->class_supplement->base_classes;
  for (; c && d; c = c->next, d = d->next)
    if (c->is_virtual != d->is_virtual || c->is_direct != d->is_direct || c->offset != d->offset ||
        !is_same(c->type, d->type, which))
      return false;
  if (c || d || a->has_virtual_functions != b->has_virtual_functions) return false;
  const il_field *f = a->first_field, *g = b->first_field;
  for (; f && g; f = f->next, g = g->next)
    if (!have_same_name(f, g) || f->offset != g->offset || f->bit_offset != g->bit_offset ||
        f->bit_size != g->bit_size || !is_same(f->type, g->type, which))
      return false;
  return !f && !g;
}

// For the pair `which`: typedefs don't count, structures and enumerations are pairs of their own.
bool type_pairs::is_same(il_type* a, il_type* b, uint32_t which) {
  for (;;) {
    if (type_qualifiers(a, true) != type_qualifiers(b, true)) return false;
    a = skip_typerefs(a);
    b = skip_typerefs(b);
    if (a->kind != b->kind && !(is_tag(a) && is_tag(b))) return false;
    if (is_tag(a) || is_tag(b)) {
      if (!is_tag(a) || !is_tag(b)) return false;
      // In C++ all that have names are pairs already: there, different ones can be called the same.
      const bool can_be_new = is_cplusplus() ? is_unnamed(a) && is_unnamed(b) : have_same_name(a, b);
      if (!can_be_new && !by_type_.count(a)) return false;
      const uint32_t known = find_or_add(a, b);
      pair& p = pairs_[known];
      p.dependents.push_back(which);
      if (p.partner == b && p.is_refuted) differs_ = false;
      return p.partner == b && !p.is_refuted;
    }
    switch (a->kind) {
      case tk_integer: return a->integer_kind == b->integer_kind && a->is_bool == b->is_bool;
      case tk_float: case tk_complex: case tk_imaginary: return a->float_kind == b->float_kind;
      case tk_pointer:
        if (a->pointer_modifier != b->pointer_modifier || a->is_reference != b->is_reference ||
            a->is_rvalue_reference != b->is_rvalue_reference)
          return false;
        a = a->pointed_type;
        b = b->pointed_type;
        break;
      case tk_array: case tk_vector:
        if (a->kind == tk_array ? !array_bounds_equal(a, b) : a->element_count != b->element_count) return false;
        a = a->element_type;
        b = b->element_type;
        break;
      case tk_ptr_to_member:
        if (!is_same(a->member_class_type, b->member_class_type, which)) return false;
        a = a->member_type;
        b = b->member_type;
        break;
      case tk_routine: {
        const il_param_type *p = a->routine_supplement->param_types, *q = b->routine_supplement->param_types;
        for (; p && q; p = p->next, q = q->next)
          if (!is_same(p->type, q->type, which)) return false;
        if (p || q || a->routine_supplement->has_ellipsis != b->routine_supplement->has_ellipsis) return false;
        a = a->return_type;
        b = b->return_type;
        break;
      }
      default: return true;
    }
  }
}

} // namespace fe
