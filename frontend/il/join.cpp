// Joining goes in four steps:
//   types       each structure, enumeration and typedef of the other unit is paired with the primary's of that name, in
//               the hope that they are alike. Where their members tell them apart, all pairs that counted on it go, too
//   functions,  of two records with one name the better one stays: a definition rather than a declaration. It lies
//   variables   where the primary had its own, so the primary's pointers stay right
//   lists       what has no partner goes to the primary's file scope
//   pointers    of all that came: to the partner, where there is one
#include "frontend/il/join.h"

#include <cstring>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/expr.h"
#include "frontend/il/needed.h"
#include "frontend/il/region.h"
#include "frontend/il/source_file.h"
#include "frontend/il/stmt.h"
#include "frontend/il/tree_walk.h"
#include "frontend/il/type.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

bool is_enumeration(const il_type* type) { return type->kind == tk_integer && type->is_enum; }
bool is_tag(const il_type* type) { return is_class_kind(type->kind) || is_enumeration(type); }

bool have_same_name(const source_corresp* a, const source_corresp* b) {
  return a->name && b->name ? !strcmp(a->name, b->name) : a->name == b->name;
}

bool may_point_elsewhere(const void* entry) { return prefix_of(entry).is_secondary && prefix_of(entry).is_file_scope; }

// What stands for an entity of another unit; null: it does so itself.
void* canonical_entity(const void* entry) {
  return may_point_elsewhere(entry) ? trans_unit_copy_address(entry) : nullptr;
}

void set_canonical_entity(void* entry, void* canonical) { trans_unit_copy_address(entry) = canonical; }

// --- Conflicts ---

struct declaration {                   // records change hands, and then say something else
  explicit declaration(const source_corresp* entity) : entity(entity->symbol), at(entity->decl_position) {}
  const symbol* entity;
  source_position at;
};

// A header that means different things to two units is the fault of what stood in front of it.
void report_trans_unit_conflict(const declaration& one, const declaration& other, message_id same_file,
                                message_id other_file) {
  const source_position &at = one.at, &other_at = other.at;
  const il_source_file *file = source_file_for_seq(at.seq).file, *second = source_file_for_seq(other_at.seq).file;
  if (file && second && !strcmp(file->file_name, second->file_name)) {
    const il_source_file* unit = top_level_source_file_for_seq(other_at.seq);
    return error_at(same_file, at, unit->file_name, one.entity);
  }
  diag_first_line(sev_error, other_file, at, one.entity);
  diag_supplement(msg_other_decl_position, other_at);
  end_diagnostic();
}

void report_incompatible_decl(const declaration& one, const declaration& other) {
  report_trans_unit_conflict(one, other, msg_decl_meaning_differs_in_unit, msg_decl_differs_between_units);
}

void report_already_defined(const declaration& one, const declaration& other) {
  report_trans_unit_conflict(one, other, msg_already_defined_in_unit, msg_already_defined_in_other_unit);
}

// --- Types that are alike ---

class type_pairs {
 public:
  struct pair { il_type *type, *partner; bool is_refuted; std::vector<uint32_t> dependents; };

  void add(il_type* type, il_type* partner) { find_or_add(type, partner); }

  // Compares all pairs, and those that turn up on the way.
  void decide() {
    for (; decided_ < pairs_.size(); ++decided_)
      if (!are_alike(uint32_t(decided_))) refute(uint32_t(decided_));
  }

  template <class Visit> void for_each_alike(const Visit& visit) const {
    for (const pair& p : pairs_)
      if (!p.is_refuted) visit(p.type, p.partner);
  }

 private:
  uint32_t find_or_add(il_type* type, il_type* partner) {
    auto [known, is_new] = by_type_.emplace(type, uint32_t(pairs_.size()));
    if (is_new) pairs_.push_back({type, partner, false, {}});
    return known->second;
  }

  void refute(uint32_t first) {
    std::vector<uint32_t> open{first};
    while (!open.empty()) {
      pair& p = pairs_[open.back()];
      open.pop_back();
      if (p.is_refuted) continue;
      p.is_refuted = true;
      open.insert(open.end(), p.dependents.begin(), p.dependents.end());
    }
  }

  bool are_alike(uint32_t which) {
    const il_type *a = pairs_[which].type, *b = pairs_[which].partner;
    if (a->kind == tk_typeref || b->kind == tk_typeref)
      return a->kind == b->kind && is_same(a->referenced_type, b->referenced_type, which) &&
             a->qualifiers == b->qualifiers;
    if (a->kind != b->kind) return false;
    if (a->is_incomplete || b->is_incomplete) return true;
    if (a->size != b->size || a->alignment != b->alignment) return false;
    if (is_class_kind(a->kind)) {
      const il_field *f = a->first_field, *g = b->first_field;
      for (; f && g; f = f->next, g = g->next)
        if (!have_same_name(f, g) || f->offset != g->offset || f->bit_offset != g->bit_offset ||
            f->bit_size != g->bit_size || !is_same(f->type, g->type, which))
          return false;
      return !f && !g;
    }
    const il_constant *e = a->enumerators, *f = b->enumerators;
    for (; e && f; e = e->next, f = f->next)
      if (!have_same_name(e, f) || e->integer_value != f->integer_value) return false;
    return !e && !f && a->integer_kind == b->integer_kind;
  }

  // For the pair `which`: typedefs don't count, structures and enumerations are pairs of their own.
  bool is_same(il_type* a, il_type* b, uint32_t which) {
    for (;;) {
      if (type_qualifiers(a, true) != type_qualifiers(b, true)) return false;
      a = skip_typerefs(a);
      b = skip_typerefs(b);
      if (a->kind != b->kind) return false;
      if (is_tag(a) || is_tag(b)) {
        if (!is_tag(a) || !is_tag(b) || !have_same_name(a, b)) return false;
        const uint32_t known = find_or_add(a, b);
        pair& p = pairs_[known];
        p.dependents.push_back(which);
        return p.partner == b && !p.is_refuted;
      }
      switch (a->kind) {
        case tk_integer: return a->integer_kind == b->integer_kind && a->is_bool == b->is_bool;
        case tk_float: case tk_complex: case tk_imaginary: return a->float_kind == b->float_kind;
        case tk_pointer:
          if (a->pointer_modifier != b->pointer_modifier || a->is_reference != b->is_reference) return false;
          a = a->pointed_type;
          b = b->pointed_type;
          break;
        case tk_array: case tk_vector:
          if (a->kind == tk_array ? !array_bounds_equal(a, b) : a->element_count != b->element_count) return false;
          a = a->element_type;
          b = b->element_type;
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

  std::vector<pair> pairs_;
  std::unordered_map<const il_type*, uint32_t> by_type_;
  size_t decided_ = 0;
};

// --- Which of two records is the better one ---

enum definition_rank { declared, defined_for_this_unit, defined };  // a definition that other units may not have

definition_rank rank_of(const il_routine* routine) {
  if (!routine->body_region) return declared;
  const bool is_inline_definition =
      !is_cplusplus() && routine->is_inline && opt.c99_inlining && routine->storage_class != sc_extern;
  return is_inline_definition || routine->may_be_repeated || routine->is_weak || routine->is_def_for_inlining_only
             ? defined_for_this_unit
             : defined;
}

definition_rank rank_of(const il_variable* variable) {
  if (variable->init_kind == initk_none) {
    if (variable->storage_class != sc_unspecified) return declared;
    if (!is_cplusplus()) return defined_for_this_unit;   // a tentative definition
  }
  return variable->may_be_repeated || variable->is_weak || variable->is_selectany ? defined_for_this_unit : defined;
}

void remove_body(il_routine* routine) {
  if (routine->body_region > 0) free_memory_region(routine->body_region);
  routine->body_region = 0;
}
void remove_body(il_variable*) {}

void move_symbol(symbol* s, il_routine* to) { s->routine = to; }
void move_symbol(symbol* s, il_variable* to) { s->variable = to; }
void move_symbol(symbol* s, il_type* to) { s->type = to; }

// `to` becomes what `from` is, and stays in its place. Its pointers still are those of the other unit.
template <class Entity> void merge_copy(Entity* from, Entity* to) {
  Entity* next = to->next;
  *to = *from;
  to->next = next;
  prefix_of(to).merging = true;
  if (to->symbol) move_symbol(to->symbol, to);
}

bool is_external(const source_corresp* entity, storage_class storage) {
  return storage != sc_static && (entity->linkage == lk_c || entity->linkage == lk_cplusplus);
}
bool is_external(const il_routine* routine) { return is_external(routine, routine->storage_class); }
bool is_external(const il_variable* variable) { return is_external(variable, variable->storage_class); }
bool is_external(const source_corresp* entity, il_entry_kind kind) {
  return kind == iek_routine    ? is_external(static_cast<const il_routine*>(entity))
         : kind == iek_variable ? is_external(static_cast<const il_variable*>(entity))
                                : false;
}

} // namespace

// --- The names of the program so far ---

class joined_names {
 public:
  void join(const il_state& other, const std::vector<int32_t>& bodies);

  void enter_scope(il_scope* scope) {
    for (il_type* type = scope->types; type; type = type->next) enter_type(type);
    for (il_variable* variable = scope->variables; variable; variable = variable->next) enter(variable, iek_variable);
    for (il_routine* routine = scope->routines; routine; routine = routine->next) enter(routine, iek_routine);
  }

 private:
  struct named { source_corresp* entity; il_entry_kind kind; il_type* enumeration; };  // of an enumerator: its own
  using name_table = std::unordered_map<std::string_view, named>;

  struct declaration_pair { declaration one, other; il_type *type, *other_type; };

  void pair_types(il_scope* scope);
  void take_types(il_scope* scope, il_scope* into);
  template <class Entity> void take(il_list<Entity>& list, il_list<Entity>& into, il_entry_kind kind);
  template <class Entity> void merge(Entity* entity, Entity* partner);
  void redirect_pointers(const std::vector<int32_t>& bodies);
  void check_types_of_pairs();

  void enter(source_corresp* entity, il_entry_kind kind, il_type* enumeration = nullptr) {
    if (entity->name) ordinary_.emplace(entity->name, named{entity, kind, enumeration});
  }
  void enter_type(il_type* type) {
    if (type->kind == tk_typeref) enter(type, iek_type);
    if (!is_tag(type)) return;
    if (type->name) tags_.emplace(type->name, named{type, iek_type, nullptr});
    for (il_constant* e = is_enumeration(type) ? type->enumerators : nullptr; e; e = e->next)
      enter(e, iek_constant, type);
  }
  static const named* find(const name_table& table, const char* name) {
    auto found = name ? table.find(name) : table.end();
    return found == table.end() ? nullptr : &found->second;
  }

  // Only linkers care for names, and readers of the program as text.
  void give_name(source_corresp* entity, const name_table& taken) {
    std::string name;
    do name = std::string(entity->name) + "__" + std::to_string(++generated_);
    while (taken.count(name));
    if (!entity->alt_name) entity->alt_name = entity->name;
    entity->name = copy_string_to_il(true, name.c_str());
    entity->has_external_name = true;
  }
  void make_name_unique(source_corresp* entity, il_entry_kind kind, name_table& taken) {
    const auto found = entity->name ? taken.find(entity->name) : taken.end();
    if (found == taken.end()) return;
    if (!is_external(entity, kind) || is_external(found->second.entity, found->second.kind))
      return give_name(entity, taken);
    const named other = found->second;                   // only this one can have another name
    taken.erase(found);
    give_name(other.entity, taken);
    taken.emplace(other.entity->name, other);
  }

  name_table tags_, ordinary_;
  uint32_t generated_ = 0;
  std::vector<declaration_pair> declarations_;           // of the join at hand: with types that have to fit
};

void joined_names::pair_types(il_scope* scope) {
  type_pairs pairs;
  for (il_type* type = scope->types; type; type = type->next) {
    const named* partner = nullptr;
    if (type->kind == tk_typeref) partner = find(ordinary_, type->name);
    else if (is_tag(type) && type->name) partner = find(tags_, type->name);
    else if (is_enumeration(type) && type->enumerators) {
      const named* enumerator = find(ordinary_, type->enumerators->name);
      if (enumerator && enumerator->enumeration && !enumerator->enumeration->name)
        pairs.add(type, enumerator->enumeration);
    }
    if (partner && partner->kind == iek_type) pairs.add(type, static_cast<il_type*>(partner->entity));
  }
  // A structure without a name is known by the variables of that type.
  for (il_variable* variable = scope->variables; variable; variable = variable->next) {
    const named* partner = is_external(variable) ? find(ordinary_, variable->name) : nullptr;
    if (!partner || partner->kind != iek_variable) continue;
    il_type *type = skip_typerefs(variable->type),
            *other = skip_typerefs(static_cast<il_variable*>(partner->entity)->type);
    if (is_tag(type) && is_tag(other) && !type->name && !other->name) pairs.add(type, other);
  }
  pairs.decide();

  pairs.for_each_alike([&](il_type* type, il_type* partner) {
    if (!may_point_elsewhere(type) || canonical_entity(type)) return;
    set_canonical_entity(type, partner);
    if (!is_tag(type)) return;
    if (partner->is_incomplete && !type->is_incomplete) {
      il_based_type_list_member* based = partner->based_types;
      merge_copy(type, partner);
      partner->based_types = based;
    } else if (is_class_kind(type->kind) && !type->is_incomplete) {
      for (il_field *f = type->first_field, *g = partner->first_field; f; f = f->next, g = g->next)
        set_canonical_entity(f, g);
    } else if (is_enumeration(type)) {
      for (il_constant *e = type->enumerators, *f = partner->enumerators; e && f; e = e->next, f = f->next)
        set_canonical_entity(e, f);
    }
  });
}

// A type that the other unit completed goes behind what its members are made of.
void joined_names::take_types(il_scope* scope, il_scope* into) {
  il_list<il_type> kept{}, taken{};
  for (il_type *type = into->types, *next; type; type = next) {
    next = type->next;
    if (!prefix_of(type).merging) kept.append(type);
  }
  for (il_type *type = scope->types, *next; type; type = next) {
    next = type->next;
    auto* partner = static_cast<il_type*>(canonical_entity(type));
    if (partner && prefix_of(partner).merging) {
      taken.append(partner);
    } else if (!partner) {
      if (type->kind == tk_typeref) make_name_unique(type, iek_type, ordinary_);
      else if (is_tag(type)) make_name_unique(type, iek_type, tags_);
      for (il_constant* e = is_enumeration(type) ? type->enumerators : nullptr; e; e = e->next)
        make_name_unique(e, iek_constant, ordinary_);
      enter_type(type);
      taken.append(type);
    }
  }
  for (il_type *type = taken, *next; type; type = next) {
    next = type->next;
    kept.append(type);
  }
  into->types = kept;
}

template <class Entity> void joined_names::merge(Entity* entity, Entity* partner) {
  declarations_.push_back({declaration(entity), declaration(partner), entity->type, partner->type});
  const definition_rank rank = rank_of(entity), partner_rank = rank_of(partner);
  if (rank == defined && partner_rank == defined) report_already_defined(declaration(entity), declaration(partner));
  const bool is_address_taken = entity->is_address_taken || partner->is_address_taken;
  if (rank > partner_rank) {
    remove_body(partner);
    const bool is_needed = partner->is_needed;
    merge_copy(entity, partner);
    partner->is_needed = is_needed;
    partner->copied_from_secondary = true;
  } else {
    remove_body(entity);
  }
  partner->is_address_taken = is_address_taken;
  set_canonical_entity(entity, partner);
}

template <class Entity>
void joined_names::take(il_list<Entity>& list, il_list<Entity>& into, il_entry_kind kind) {
  for (Entity *entity = list, *next; entity; entity = next) {
    next = entity->next;
    const named* known = is_external(entity) ? find(ordinary_, entity->name) : nullptr;
    if (known && is_external(known->entity, known->kind)) {
      if (known->kind == kind) merge(entity, static_cast<Entity*>(known->entity));
      else report_incompatible_decl(declaration(entity), declaration(known->entity));
      continue;
    }
    make_name_unique(entity, kind, ordinary_);
    enter(entity, kind);
    entity->copied_from_secondary = true;
    into.append(entity);
  }
}

// Once both lead to the same structures.
void joined_names::check_types_of_pairs() {
  for (const declaration_pair& pair : declarations_)
    if (!f_types_are_compatible(pair.type, pair.other_type, cf_accept_error | cf_typeof_and_bounds | cf_strict_enum))
      report_incompatible_decl(pair.one, pair.other);
  declarations_.clear();
}

namespace {

template <class Entry> void append(il_list<Entry>& list, const il_list<Entry>& more) {
  if (!more.first) return;
  (list.last ? list.last->next : list.first) = more.first;
  list.last = more.last;
}

void append_other_lists(il_scope& scope, const il_scope& more) {
  append(scope.constants, more.constants);
  append(scope.asm_entries, more.asm_entries);
  append(scope.nested_scopes, more.nested_scopes);
  append(scope.namespaces, more.namespaces);
  append(scope.using_decls, more.using_decls);
  append(scope.dynamic_inits, more.dynamic_inits);
  append(scope.local_static_variable_inits, more.local_static_variable_inits);
  append(scope.pragmas, more.pragmas);
  append(scope.templates, more.templates);
  append(scope.ms_attributes, more.ms_attributes);
}

void append_orphans(const il_state& other) {
  for (int kind = 0; kind < iek_last; ++kind) {
    orphaned_list& list = il.orphaned_file_scope_il_entries[kind];
    const orphaned_list& more = other.orphaned_file_scope_il_entries[kind];
    if (!more.first) continue;
    (list.last ? prefix_of(list.last).fs_orphan_ptr : list.first) = more.first;
    list.last = more.last;
  }
}

} // namespace

// From here on the records are the primary's.
void joined_names::redirect_pointers(const std::vector<int32_t>& bodies) {
  il_walk_control control;
  control.filter_callback = [](void* entry, il_entry_kind) {
    il_entry_prefix& prefix = prefix_of(entry);
    if (!prefix.is_secondary && !prefix.merging) return true;
    prefix.is_secondary = prefix.merging = false;
    return false;
  };
  control.pointer_callback = [](void* pointer, il_entry_kind kind) {
    if (!pointer || kind == iek_id_name || kind == iek_string_text || kind == iek_other_text) return pointer;
    void* canonical = canonical_entity(pointer);
    return canonical ? canonical : pointer;
  };
  prefix_of(il.header.primary_scope).merging = true;
  walk_file_scope_il(control);
  for (int32_t region : bodies)
    if (regions.table[region].scope) walk_routine_scope_il(region, control);
  for (declaration_pair& pair : declarations_) {
    walk_il_subtree(pair.type, iek_type, control);
    if (void* canonical = canonical_entity(pair.type)) pair.type = static_cast<il_type*>(canonical);
  }
}

void joined_names::join(const il_state& other, const std::vector<int32_t>& bodies) {
  il_scope *scope = other.header.primary_scope, *into = il.header.primary_scope;
  pair_types(scope);
  take_types(scope, into);
  take(scope->variables, into->variables, iek_variable);
  take(scope->routines, into->routines, iek_routine);
  append_other_lists(*into, *scope);
  append(il.header.types, other.header.types);
  append(il.header.orphaned_list_headers, other.header.orphaned_list_headers);
  append_orphans(other);
  set_canonical_entity(scope, into);
  redirect_pointers(bodies);
  check_types_of_pairs();
}

unit_joiner::unit_joiner() : names_(new joined_names) { names_->enter_scope(il.header.primary_scope); }
unit_joiner::~unit_joiner() = default;
void unit_joiner::join(const il_state& other, const std::vector<int32_t>& bodies) { names_->join(other, bodies); }

} // namespace fe
