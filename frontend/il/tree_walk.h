// Going through the IL as a graph: every record that can be reached from the file scope, from one function body or
// from one record. walk.h has the other traversal, which answers questions about a single expression.
//
//     il_walk_control control;
//     control.pointer_callback = [&](void* pointer, il_entry_kind kind) { return copy_of(pointer); };
//     walk_file_scope_il(control);
//
// Which pointers a record has, and whether a walk follows them, stands in fields.def. Nothing recurses, so the depth
// of a program doesn't matter.
#pragma once
#include <functional>
#include <vector>
#include "frontend/il/entry.h"

namespace fe {

// A pointer in a record, and the way to visit it: one row of fields.def.
struct il_pointer {
  enum visit : uint8_t { WALK, REF, LIST, LIST_END, TEXT, CLEAR, LEAVE };  // LEAVE is the walk's own
  void** place;                        // where the pointer lies
  il_entry_kind kind;                  // of what it points to
  visit how;
  void** (*link)(void* element);       // LIST: where an element keeps its next one
  uint64_t length;                     // TEXT, of a string literal: its bytes
};
void append_pointers_of(void* entry, il_entry_kind kind, std::vector<il_pointer>& pointers);
void append_pointers_of(il_header_record& header, std::vector<il_pointer>& pointers);

// Callbacks that aren't set do nothing. The answers of the pointer and link callbacks are stored in the field.
struct il_walk_control {
  std::function<bool(void* entry, il_entry_kind)> filter_callback;         // true: the entry is passed over. Without
                                                                           // it, each is visited once
  std::function<void(void* entry, il_entry_kind)> post_callback;           // behind all that hangs from the entry
  std::function<void*(void* pointer, il_entry_kind)> pointer_callback;     // also of null
  std::function<void*(void* element, il_entry_kind)> list_link_callback;   // heads of lists, and the links in them
  std::function<void(const char* text, il_entry_kind, uint64_t length)> string_callback;
  bool clear_transient_fields = false; // what only this run's parser understands becomes null

  // The walk's own. A callback that starts a walk of a subtree with the same control shares its marks.
  bool in_file_scope = false;
  bool visit_mark = false;
};

void walk_file_scope_il(il_walk_control& control);
void walk_routine_scope_il(int32_t region, il_walk_control& control);      // one body, by its memory region
void walk_il_subtree(void* entry, il_entry_kind kind, il_walk_control& control);

} // namespace fe
