// Any entry of the IL with all that it points to, as fields.def has it:
//
//     variable x
//     address = 0x55d0c8, in secondary trans unit, in file scope, has definition
//     copy address = 0x55d1f0
//       parent_scope = file scope 1
//       type = const int
//       initializer = 5
#include <cstdio>

#include "frontend/il/display.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/fields.h"

namespace fe {
namespace {

// A table row without a condition expands to is_in_use(), which the default makes true; a row with
// one passes it through.
constexpr bool is_in_use(bool in_use = true) { return in_use; }

// The kind comes from the pointer's static type alone; the pointer is never read and may be null.
template <class T> il_entry_kind kind_behind(const T*) { return kind_of<T>; }
template <class T> const T* first_of(const T* list) { return list; }
// Needed beside the overload above, because template deduction doesn't use the conversion of
// il_list to a pointer.
template <class T> const T* first_of(const il_list<T>& list) { return list.first; }

std::string address_text(const void* address) {
  char text[32];
  snprintf(text, sizeof text, "%p", address);
  return text;
}

// Null: the kind has none.
const char* definition_mark(const void* entry, il_entry_kind kind) {
  // The last test casts the entry to a type whatever its kind is, so kind has to be compared
  // before a field of it is read. An enumeration is a tk_integer with is_enum, hence the extra
  // case beside the classes.
  bool has_one;
  if (kind == iek_routine) has_one = static_cast<const il_routine*>(entry)->body_region;
  else if (kind == iek_variable) has_one = static_cast<const il_variable*>(entry)->storage_class == sc_unspecified;
  else if (const auto* type = static_cast<const il_type*>(entry);
           kind == iek_type && (is_class_kind(type->kind) || (type->kind == tk_integer && type->is_enum)))
    has_one = !type->is_incomplete;
  else return nullptr;
  return has_one ? ", has definition" : ", no definition";
}

} // namespace

// The short form, used for the heading and for every pointer that entry() shows. As entry()
// doesn't call itself for these, links that lead back to the same record can't make it run on. A
// kind without a header shows as its kind name, "@" and its address.
void il_display::entry_in_line(const void* entry, il_entry_kind kind) {
  switch (kind) {
    case iek_type: return type(static_cast<const il_type*>(entry), true);
    case iek_constant: return constant(static_cast<const il_constant*>(entry));
    case iek_expr_node: c_expr(static_cast<const il_expr_node*>(entry)); return;
    case iek_scope: return scope(static_cast<const il_scope*>(entry));
    case iek_object_lifetime: lifetime_name(static_cast<const il_object_lifetime*>(entry)); return;
    default: break;
  }
  if (const source_corresp* named = source_corresp_of_entry(const_cast<void*>(entry), kind)) name(named, kind);
  else add(il_entry_kind_name(kind)).add("@").add(address_text(entry));
}

void il_display::entry(const void* entry, il_entry_kind kind) {
  using namespace il_fields;
  // Has to precede prefix_of, which reads the words in front of the entry.
  if (!entry) {
    add("<null pointer>\n");
    return;
  }
  const il_entry_prefix& prefix = prefix_of(entry);
  add(il_entry_kind_name(kind)).add(" ");
  entry_in_line(entry, kind);
  add("\naddress = ").add(address_text(entry)).add(", in ").add(prefix.is_secondary ? "secondary" : "primary");
  add(" trans unit, in ").add(prefix.is_file_scope ? "file" : "function").add(" scope");
  if (const char* mark = definition_mark(entry, kind)) add(mark);
  // The word with the copy's address exists only in front of entries of a secondary unit, so the
  // prefix must be asked before it is read.
  if (prefix.is_secondary && prefix.is_file_scope && trans_unit_copy_address(entry))
    add("\ncopy address = ").add(address_text(trans_unit_copy_address(entry)));
  add("\n");

  // Null fields are left out, so what isn't listed was null or not in use.
  const auto pointer = [this](const char* field, const void* to, il_entry_kind kind) {
    if (!to) return;
    add("  ").add(field).add(" = ");
    entry_in_line(to, kind);
    add("\n");
  };
  const auto text = [this](const char* field, const char* text) {
    if (text) add("  ").add(field).add(" = \"").add(text).add("\"\n");
  };
  switch (kind) {
// Each record of the table becomes one case: FE_FIELDS opens it with a typed e, the rows print
// their fields, and FE_END closes it.
#define FE_FIELDS(name) case iek_##name: { auto* e = static_cast<const il_##name*>(entry);
#define FE_HEADER                                          \
  text("alt_name", e->alt_name);                           \
  pointer("parent_scope", e->parent_scope, iek_scope);     \
  pointer("enclosing_routine", e->enclosing_routine, iek_routine);
// The condition guards the read of e->field, which matters for union members that only some kinds
// have set. The field's own spelling serves as its label.
#define FE_WALK(field, ...) if (is_in_use(__VA_ARGS__)) pointer(#field, e->field, kind_behind(e->field));
#define FE_REF FE_WALK
// Each element gets a line of its own under the same field name; first_of lets the field be an
// il_list or a bare pointer.
#define FE_LIST(field, ...) \
  if (is_in_use(__VA_ARGS__)) for (auto* i = first_of(e->field); i; i = i->next) pointer(#field, i, kind_behind(i));
// For records linked by a member other than next.
#define FE_CHAIN(field, link) for (auto* i = e->field; i; i = i->link) pointer(#field, i, kind_behind(i));
#define FE_WALK_AS(field, kind, ...) if (is_in_use(__VA_ARGS__)) pointer(#field, e->field, kind);
#define FE_REF_AS FE_WALK_AS
#define FE_TEXT(field, ...) if (is_in_use(__VA_ARGS__)) text(#field, e->field);
#define FE_NAME FE_TEXT
#define FE_BYTES(field, length, in_use)
// Prints nothing, but uses e, so that a record with no other rows draws no warning of an unused
// variable.
#define FE_CLEAR(...) (void)e;
#define FE_END break; }
#include "frontend/il/fields.def"
    default: break;
  }
}

void db_entry(const void* entry, il_entry_kind kind) {
  il_display display;
  display.entry(entry, kind);
  db_write(display);
}

} // namespace fe
