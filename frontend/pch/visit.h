// Going through the pointers of one record. `sink(place, form, kind, count)` gets each that isn't null: where it lies,
// how it is kept, what it points to, and how many of these or how many bytes.
#pragma once
#include <type_traits>

#include "frontend/il/fields.h"
#include "frontend/pch/record.h"

namespace fe {

template <class Record, class = void> struct has_next : std::false_type {};
template <class Record> struct has_next<Record, std::void_t<decltype(std::declval<Record>().next)>> : std::true_type {};

template <class Sink> struct pointer_visitor {
  Sink& sink;

  template <class T> void give(T*& pointer, pointer_form form, uint8_t kind, uint64_t count, bool in_use = true) {
    if (pointer && in_use) sink((void**)&pointer, form, kind, count);
  }
  template <class T> void ref(T*& pointer, bool in_use = true) {
    give(pointer, pointer_form::RECORD, record_kind_of<std::remove_cv_t<T>>, 1, in_use);
  }
  template <class Record> void next(Record*, Record*& pointer) {     // of the same kind
    give(pointer, pointer_form::NEXT, record_kind_of<Record>, 1);
  }
  template <class T> void ref_as(T*& pointer, uint8_t kind, bool in_use = true) {
    give(pointer, pointer_form::RECORD, kind, 1, in_use);
  }
  template <class T> void text(T*& pointer, bool in_use = true) { give(pointer, pointer_form::TEXT, 0, 0, in_use); }
  void bytes(const char*& text, uint64_t length, bool in_use) {
    give(text, pointer_form::BYTES, 0, length, in_use);
  }

  // What else il/fields.def has.
  template <class T> void walk(T*& pointer, bool in_use = true) { ref(pointer, in_use); }
  void walk(il_decl_position_supplement*& positions) { drop(positions); }   // only traces ask for them
  template <class T> void walk_as(T*& pointer, uint8_t kind, bool in_use = true) { ref_as(pointer, kind, in_use); }
  template <class T> void list(T*& first, bool in_use = true) { ref(first, in_use); }
  template <class T> void list(il_list<T>& list) {
    ref(list.first);
    ref(list.last);
  }
  template <auto, class T> void chain(T*& first, bool in_use = true) { ref(first, in_use); }
  void name(const char*& name, bool in_use = true) { text(name, in_use); }
  template <class T> void clear(T*& pointer, bool in_use = true) {
    if constexpr (std::is_void_v<T>) ref_as(pointer, rk_kept_body, in_use);  // the body of a member function
    else if constexpr (record_kind_of<T> != 0) ref(pointer, in_use);
    else left(pointer, in_use);
  }
  void header(source_corresp* e) {
    ref(e->symbol);
    text(e->name);
    text(e->alt_name);
    walk(e->decl_position_supplement);
    ref(e->parent_scope);
    ref(e->enclosing_routine);
    ref(e->attributes);
  }

  // And those of fields.def in this folder.
  template <class T> void array(T*& first, uint32_t count) {
    give(first, pointer_form::RECORD, record_kind_of<T>, count);
  }
  template <class T> void table(T*& pointer) { give(pointer, pointer_form::TABLE, 0, 0); }
  template <class T> void left(T*& pointer, bool in_use = true) { give(pointer, pointer_form::LEFT, 0, 0, in_use); }
  template <class T> void drop(T*& pointer, bool in_use = true) { give(pointer, pointer_form::DROP, 0, 0, in_use); }
};

// The links by which others reach the next record.
template <class Record, class Visitor> void visit_links_of(void* record, Visitor& add) {
  auto* e = static_cast<Record*>(record);
  if constexpr (has_next<Record>::value) add.next(e, e->next);
  add.ref_as(prefix_of(e).fs_orphan_ptr, record_kind_of<Record>);
}

inline bool has_locator(const cached_token* t) {
  return t->variant == ctv_identifier || (t->variant == ctv_none && t->kind == tok_ptr_to_member);
}

template <class Sink> void visit_pointers_of(void* record, uint8_t kind, Sink&& sink) {
  pointer_visitor<std::remove_reference_t<Sink>> add{sink};
  switch (kind) {
#define FE_EACH(name) case iek_##name: visit_links_of<il_##name>(record, add); break;
#include "frontend/il/each_record.def"
#define FE_FIELDS(name) case rk_##name: { auto* e = static_cast<name*>(record);
#define FE_REF(...) add.ref(e->__VA_ARGS__);
#define FE_NEXT(field) add.next(e, e->field);
#define FE_REF_AS(...) add.ref_as(e->__VA_ARGS__);
#define FE_TEXT(...) add.text(e->__VA_ARGS__);
#define FE_BYTES(field, length, in_use) add.bytes(e->field, e->length, in_use);
#define FE_ARRAY(field, count) add.array(e->field, e->count);
#define FE_TABLE(field) add.table(e->field);
#define FE_LEFT(...) add.left(e->__VA_ARGS__);
#define FE_DROP(...) add.drop(e->__VA_ARGS__);
#define FE_WITHIN(field) visit_fields_of(&e->field, kind_of<std::remove_reference_t<decltype(e->field)>>, add);
#define FE_END break; }
#include "frontend/pch/fields.def"
    default: break;
  }
  if (kind < iek_last) visit_fields_of(record, il_entry_kind(kind), add);
}

// What has containers in it: a new one, and the records that it leads to.
void* new_object(uint8_t kind);
void append_pointers_of_object(void* object, uint8_t kind, std::vector<record_set::entry>& found);

} // namespace fe
