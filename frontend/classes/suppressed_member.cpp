#include "frontend/classes/suppressed_member.h"

#include "frontend/classes/special_member.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/entity.h"
#include "frontend/il/entity_query.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/base_classes.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

class_symbol_supplement& marks_of(const il_type* type) { return *type->symbol->class_supplement; }

class suppression {
 public:
  explicit suppression(const il_type* class_type) : class_(class_type), marks_(marks_of(class_type)) {}

  bool may_end(const il_type* part, bool is_base) const {
    const symbol* destructor = marks_of(part).destructor;
    return !destructor || may_use(*destructor->routine, part, is_base);
  }

  void run() {
    for (const il_field* field = class_->first_field; field; field = field->next) {
      const il_type* type = innermost_array_element_type(field->type);
      if (field->is_anon_parent_object || !field->symbol) continue;
      if (own_qualifiers(type) & tq_const) suppress_assignment(msg_copy_assignment_suppressed_by_const, field->symbol);
      else if (is_reference_type(type)) suppress_assignment(msg_copy_assignment_suppressed_by_reference, field->symbol);
      if (is_class_type(type)) check_part(skip_typerefs(type), false);
    }
    for (const il_base_class* b = class_->class_supplement->base_classes; b; b = b->next)
      if (b->is_direct && !(b->is_virtual && b->derivations->next)) check_part(b->type, true);
  }

 private:
  template <class Reason> void suppress_assignment(message_id m, const Reason* reason) {
    if (marks_.has_own_copy_assignment || marks_.assignment_is_suppressed) return;
    marks_.assignment_is_suppressed = true;
    remark_at(m, class_->symbol->position, class_, reason);
  }
  void suppress_copying(message_id m, const il_type* reason) {
    if (marks_.has_own_copy_constructor || marks_.copying_is_suppressed) return;
    marks_.copying_is_suppressed = true;
    remark_at(m, class_->symbol->position, class_, reason);
  }

  void check_part(const il_type* part, bool is_base) {
    constexpr uint32_t kFirstWithoutBases = 1400;
    const class_symbol_supplement& theirs = marks_of(part);
    if (theirs.assignment_is_suppressed) {
      suppress_assignment(msg_copy_assignment_suppressed_by_suppressed, part);
    } else if (!is_base || opt.microsoft_version < kFirstWithoutBases) {
      const uses found =
          uses_of(own_class_member(part, opname_symbol_header(assignment_operator)), part, is_base);
      if (found.is_ambiguous) suppress_assignment(msg_copy_assignment_suppressed_by_ambiguous, part);
      else if (found.is_refused) suppress_assignment(msg_copy_assignment_suppressed_by_inaccessible, part);
    }
    const uses found = uses_of(theirs.constructors, part, is_base);
    if (theirs.copying_is_suppressed) suppress_copying(msg_copy_constructor_suppressed_by_suppressed, part);
    else if (found.is_ambiguous) suppress_copying(msg_copy_constructor_suppressed_by_ambiguous, part);
    else if (found.is_refused) suppress_copying(msg_copy_constructor_suppressed_by_inaccessible, part);
    if (marks_.destructor || marks_.destructor_is_suppressed || may_end(part, is_base)) return;
    marks_.destructor_is_suppressed = true;
    warning_at(msg_destructor_suppressed, class_->symbol->position, class_, part);
  }

  // The functions that copy a constant object of the part.
  struct uses { bool is_ambiguous, is_refused; };
  uses uses_of(const symbol* functions, const il_type* part, bool is_base) const {
    int fitting = 0, refused = 0;
    for (const symbol* s : overloads_of(functions)) {
      if (s->kind != sk_member_function || s->routine->is_compiler_generated) continue;
      type_qualifier_set qualifiers = 0;
      const bool copies = s->routine->special_kind == sfk_constructor
                              ? is_copy_constructor(s->routine, part, &qualifiers, false, false)
                              : is_copy_assignment(s->routine, part, qualifiers);
      if (!copies || qualifiers != tq_const) continue;
      ++fitting;
      refused += !may_use(*s->routine, part, is_base);
    }
    return {fitting > 1, refused > 0};
  }

  bool may_use(const il_routine& member, const il_type* of, bool is_base) const {
    if (member.access == ak_public || (member.access == ak_protected && is_base)) return true;
    for (const il_class_list_entry* f = of->class_supplement->friend_classes; f; f = f->next)
      if (f->class_type == class_) return true;
    return false;
  }

  const il_type* class_;
  class_symbol_supplement& marks_;
};

} // namespace

void remark_on_suppressed_members(const il_type* class_type) { suppression(class_type).run(); }

bool ends_only_by_itself(const il_type* class_type, const il_type* part, bool is_base) {
  return marks_of(class_type).destructor_is_suppressed && !suppression(class_type).may_end(part, is_base);
}

} // namespace fe
