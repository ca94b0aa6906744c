// The rows of fields.def as calls of a visitor's functions, which the compiler can put in their places: for what goes
// through very many records. tree_walk.h has the same as a list.
#pragma once
#include <type_traits>

#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"
#include "frontend/lexer/pragma.h"

namespace fe {

// A record type without a row in the table gets iek_none instead of a compile error. A const type
// doesn't match its row either, so callers must strip const.
template <class Record> constexpr il_entry_kind kind_of = iek_none;
#define FE_ENTRY(value, name, text) template <> inline constexpr il_entry_kind kind_of<il_##name> = iek_##name;
#include "frontend/il/entry_kinds.def"
#undef FE_ENTRY

// --- What the table asks ---

namespace il_fields {

// The base kind lies in a union and means something only for ck_address, so the kind is tested
// first.
inline bool has_base(const il_constant* c, address_base_kind base) {
  return c->kind == ck_address && c->address_base_kind == base;
}

// These three kinds share one struct in the node's union; for others its type_operand and
// expr_operand would be some other member's bits.
inline bool has_operand_fields(const il_expr_node* node) {
  return node->kind == enk_sizeof || node->kind == enk_typeid || node->kind == enk_type_operand;
}

inline bool has_body(const il_statement* s) {
  switch (s->kind) {
    case stmk_if: case stmk_while: case stmk_end_test_while: case stmk_for: case stmk_for_each: case stmk_switch:
      return true;
    default: return false;
  }
}

// What an instance of the template is: a class template gives types, a function template routines.
inline il_entry_kind kind_of_entity(const il_template* t) {
  switch (t->template_kind) {
    case tplk_class: case tplk_member_class: return iek_type;
    case tplk_function: case tplk_member_function: return iek_routine;
    case tplk_static_data_member: return iek_variable;
    default: return iek_none;
  }
}

} // namespace il_fields

// Calls the visitor once for each row of the entry's kind, in table order, whether or not the
// field is null. The entry itself must not be null once its kind has rows.
template <class Visitor> void visit_fields_of(void* entry, il_entry_kind kind, Visitor& add) {
  using namespace il_fields;
  switch (kind) {
#define FE_FIELDS(name) case iek_##name: { auto* e = static_cast<il_##name*>(entry);
#define FE_HEADER add.header(e);
// e-> attaches only to the first argument: a row (type, cond) becomes add.walk(e->type, cond), so
// a condition in a row must name e itself.
#define FE_WALK(...) add.walk(e->__VA_ARGS__);
#define FE_REF(...) add.ref(e->__VA_ARGS__);
#define FE_LIST(...) add.list(e->__VA_ARGS__);
// The link goes in as a template argument, a pointer to member, so that the visitor can follow it
// without a run-time parameter.
#define FE_CHAIN(field, link) add.template chain<&std::remove_pointer_t<decltype(e->field)>::link>(e->field);
#define FE_WALK_AS(...) add.walk_as(e->__VA_ARGS__);
#define FE_REF_AS(...) add.ref_as(e->__VA_ARGS__);
#define FE_NAME(...) add.name(e->__VA_ARGS__);
#define FE_TEXT(...) add.text(e->__VA_ARGS__);
// The length is a field of the same record, not a number.
#define FE_BYTES(field, length, in_use) add.bytes(e->field, e->length, in_use);
#define FE_CLEAR(...) add.clear(e->__VA_ARGS__);
#define FE_END break; }
#include "frontend/il/fields.def"
    default: break;
  }
}

} // namespace fe
