#include "frontend/il/tree_walk.h"

#include <algorithm>
#include <cinttypes>
#include <cstring>

#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/entity.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/expr.h"
#include "frontend/il/fields.h"
#include "frontend/il/il_state.h"
#include "frontend/il/region.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"
#include "frontend/lexer/pragma.h"

namespace fe {
namespace {

// --- The table's rows as fields ---

template <class T> void** place_of(T*& pointer) { return (void**)&pointer; }

struct pointer_appender {
  std::vector<il_pointer>& pointers;

  template <class T> void add(il_pointer::visit how, T*& pointer, bool in_use = true) {
    if (in_use) pointers.push_back({place_of(pointer), kind_of<T>, how});
  }
  template <class T> void walk(T*& pointer, bool in_use = true) { add(il_pointer::WALK, pointer, in_use); }
  template <class T> void ref(T*& pointer, bool in_use = true) { add(il_pointer::REF, pointer, in_use); }
  template <class T> void clear(T*& pointer, bool in_use = true) { add(il_pointer::CLEAR, pointer, in_use); }
  template <class T> void as(il_pointer::visit how, T*& pointer, il_entry_kind kind, bool in_use = true) {
    if (in_use) pointers.push_back({place_of(pointer), kind, how});
  }
  template <class T> void walk_as(T*& pointer, il_entry_kind kind, bool in_use = true) {
    as(il_pointer::WALK, pointer, kind, in_use);
  }
  template <class T> void ref_as(T*& pointer, il_entry_kind kind, bool in_use = true) {
    as(il_pointer::REF, pointer, kind, in_use);
  }
  template <class T> void list(T*& first, bool in_use = true) { chain<&T::next>(first, in_use); }
  template <class T> void list(il_list<T>& list) {
    chain<&T::next>(list.first);
    add(il_pointer::LIST_END, list.last);
  }
  template <auto Link, class T> void chain(T*& first, bool in_use = true) {
    auto link = [](void* element) { return place_of(static_cast<T*>(element)->*Link); };
    if (in_use) pointers.push_back({place_of(first), kind_of<T>, il_pointer::LIST, link});
  }
  void name(const char*& text, bool in_use = true) { as(il_pointer::TEXT, text, iek_id_name, in_use); }
  void text(const char*& text, bool in_use = true) { as(il_pointer::TEXT, text, iek_other_text, in_use); }
  void bytes(const char*& text, uint64_t length, bool in_use) {
    if (in_use) pointers.push_back({place_of(text), iek_string_text, il_pointer::TEXT, nullptr, length});
  }

  void header(source_corresp* e) {
    name(e->name);
    name(e->alt_name);
    ref(e->parent_scope);
    ref(e->enclosing_routine);
    clear(e->symbol);
    walk(e->decl_position_supplement);
    list(e->attributes);
  }
};

} // namespace

void append_pointers_of(void* entry, il_entry_kind kind, std::vector<il_pointer>& pointers) {
  pointer_appender add{pointers};
  visit_fields_of(entry, kind, add);
}

void append_pointers_of(il_header_record& header, std::vector<il_pointer>& pointers) {
  pointer_appender add{pointers};
  add.walk(header.primary_scope);
  add.list(header.source_files);
  add.ref(header.main_routine);
  add.text(header.il_version);
  for (int kind = iek_none + 1; kind < iek_last; ++kind)
    if (void*& first = il.orphaned_file_scope_il_entries[kind].first)
      pointers.push_back({&first, il_entry_kind(kind), il_pointer::LIST,
                        [](void* element) { return &prefix_of(element).fs_orphan_ptr; }});
  add.list(header.seq_number_lookup_entries);
  add.list(header.types);
}

// --- The walk ---

namespace {

// What is still to be done, the next on top. An entry puts its fields there, so they come before what follows it.
class tree_walker {
 public:
  explicit tree_walker(il_walk_control& control) : control_(control) {}

  void walk(void* entry, il_entry_kind kind) {
    enter(entry, kind);
    finish();
  }

  void walk(il_header_record& header) {
    append_pointers_of(header, steps_);
    std::reverse(steps_.begin(), steps_.end());
    finish();
  }

 private:
  void finish() {
    while (!steps_.empty()) {
      il_pointer step = steps_.back();
      steps_.pop_back();
      visit(step);
    }
  }

  void visit(const il_pointer& field) {
    void*& pointer = *field.place;
    switch (field.how) {
      case il_pointer::WALK:
        replace(pointer, field.kind, control_.pointer_callback);
        if (pointer) enter(pointer, field.kind);
        break;
      case il_pointer::REF: replace(pointer, field.kind, control_.pointer_callback); break;
      case il_pointer::LIST:
        if (!pointer) break;
        replace(pointer, field.kind, control_.list_link_callback);
        steps_.push_back(field);
        steps_.back().place = field.link(pointer);
        enter(pointer, field.kind);
        break;
      case il_pointer::LIST_END: replace(pointer, field.kind, control_.list_link_callback); break;
      case il_pointer::TEXT:
        replace(pointer, field.kind, control_.pointer_callback);
        if (pointer) visit_text(static_cast<const char*>(pointer), field);
        break;
      case il_pointer::CLEAR:
        if (control_.clear_transient_fields) pointer = nullptr;
        break;
      case il_pointer::LEAVE: control_.post_callback(field.place, field.kind); break;
    }
  }

  static void replace(void*& pointer, il_entry_kind kind, const std::function<void*(void*, il_entry_kind)>& callback) {
    if (callback) pointer = callback(pointer, kind);
  }

  void visit_text(const char* text, const il_pointer& field) {
    if (trace.debug_level >= 5)
      fprintf(diag.debug_output_file, "Walking IL tree, string entry kind = %s\n",
              field.kind == iek_id_name ? "id name" : field.kind == iek_string_text ? "string text" : "other text");
    if (control_.string_callback)
      control_.string_callback(text, field.kind, field.kind == iek_string_text ? field.length : strlen(text) + 1);
  }

  void enter(void* entry, il_entry_kind kind) {
    if (control_.filter_callback ? control_.filter_callback(entry, kind) : !is_new(entry, kind)) return;
    if (trace.debug_level >= 5)
      fprintf(diag.debug_output_file, "Walking IL tree, entry kind = %s\n", il_entry_kind_name(kind));
    if (control_.post_callback) steps_.push_back({static_cast<void**>(entry), kind, il_pointer::LEAVE});
    size_t first = steps_.size();
    append_pointers_of(entry, kind, steps_);
    std::reverse(steps_.begin() + first, steps_.end());
  }

  bool is_new(void* entry, il_entry_kind kind) {
    il_entry_prefix& prefix = prefix_of(entry);
    if (!control_.in_file_scope && prefix.is_file_scope) {
      add_to_orphaned_list(entry, kind);
      return false;
    }
    if (prefix.walk_mark == control_.visit_mark) return false;
    prefix.walk_mark = control_.visit_mark;
    return true;
  }

  il_walk_control& control_;
  std::vector<il_pointer> steps_;
};

void start(const void* entry, bool in_file_scope, il_walk_control& control) {
  control.in_file_scope = in_file_scope;
  control.visit_mark = !prefix_of(entry).walk_mark;
}

} // namespace

void walk_file_scope_il(il_walk_control& control) {
  traced t(4, "walk_file_scope_il");
  start(il.header.primary_scope, true, control);
  tree_walker(control).walk(il.header);
}

void walk_routine_scope_il(int32_t region, il_walk_control& control) {
  traced t(4, "walk_routine_scope_il");
  il_scope* scope = regions.table[region].scope;
  start(scope, false, control);
  tree_walker(control).walk(scope, iek_scope);
}

void walk_il_subtree(void* entry, il_entry_kind kind, il_walk_control& control) {
  traced t(4, "walk_il_subtree");
  if (control.pointer_callback) entry = control.pointer_callback(entry, kind);
  bool saved = control.in_file_scope;
  control.in_file_scope = prefix_of(entry).is_file_scope;
  tree_walker(control).walk(entry, kind);
  control.in_file_scope = saved;
}

} // namespace fe
