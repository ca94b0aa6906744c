// What all IL records share: their kinds, the hidden words in front of them, the header of named
// entities, and the root of the IL.
#pragma once
#include "frontend/fe.h"

namespace fe {

enum il_entry_kind : uint8_t {
#define FE_ENTRY(value, name, text) iek_##name = value,
#include "frontend/il/entry_kinds.def"
#undef FE_ENTRY
  iek_last
};
const char* il_entry_kind_name(il_entry_kind kind);      // "expr-node"

enum access_kind : uint8_t { ak_public, ak_protected, ak_private, ak_inaccessible };
enum linkage_kind : uint8_t { lk_none, lk_internal, lk_cplusplus, lk_c };

// In front of every entry lie two hidden words (four in a secondary translation unit). An entry pointer
// points behind them; prefix_of steps back.
struct il_entry_prefix {
  void* fs_orphan_ptr;               // file-scope entries: next in the list of their kind that no scope owns
  bool is_file_scope : 1;            // lives in a file-scope region
  bool is_secondary : 1;             // belongs to a secondary translation unit
  bool walk_mark : 1;                // visited, when equal to the IL walker's current toggle
  bool made_while_lowering : 1;
  bool merging : 1;                  // while units are joined: has another unit's pointers
  uint8_t needed_by : 2;             // the last marking that found it needed (il/needed.h)
};
static_assert(sizeof(il_entry_prefix) == 2 * sizeof(void*));
inline il_entry_prefix& prefix_of(const void* entry) {
  return static_cast<il_entry_prefix*>(const_cast<void*>(entry))[-1];
}
// The copy of a secondary unit's file-scope entry in the primary unit.
inline void*& trans_unit_copy_address(const void* entry) { return static_cast<void**>(const_cast<void*>(entry))[-3]; }

// The header of the ten kinds that can have a name: constants, types, variables, fields, routines,
// labels, namespaces, asm entries, templates and template parameters. They derive from it.
struct source_corresp {
  fe::symbol* symbol;                // declares the entity; null when it has no symbol
  const char* name;                  // null when unnamed
  const char* alt_name;              // the name as written, when `name` was replaced (a given external name)
  il_scope* parent_scope;            // where the entity is declared
  il_routine* enclosing_routine;     // of a local entity
  source_position decl_position;
  il_decl_position_supplement* decl_position_supplement;
  il_attribute* attributes;
  access_kind access : 2;
  bool is_referenced : 1;            // 1 in a new header, until it is linked to a symbol
  bool is_needed : 1;                // the elimination of unneeded entities keeps it
  linkage_kind linkage : 2;
  bool is_local : 1;                 // declared in a block or function
  bool is_in_local_scope_ref : 1;    // a static local: the body's scope refers to it, not the reverse
  bool is_class_member : 1;
  bool has_external_name : 1;        // `name` is a given external name; print alt_name
  bool prints_as_unnamed : 1;
  bool is_deprecated : 1;
  bool copied_from_secondary : 1;    // another unit defines it: needed only where the primary one uses it
};

// A list of records linked by their `next`, in order of appending. Reads as its first record.
template <class T> struct il_list {
  T *first, *last;

  operator T*() const { return first; }
  T* operator->() const { return first; }
  void append(T* entry) {
    entry->next = nullptr;
    (last ? last->next : first) = entry;
    last = entry;
  }
  void push_front(T* entry) {
    entry->next = first;
    first = entry;
    if (!last) last = entry;
  }
  void insert_after(T* place, T* entry) {                // null: in front
    if (!place) return push_front(entry);
    entry->next = place->next;
    place->next = entry;
    if (last == place) last = entry;
  }
  void remove(T* entry) {
    T* before = nullptr;
    for (T* e = first; e != entry; e = e->next) before = e;
    (before ? before->next : first) = entry->next;
    if (last == entry) last = before;
    entry->next = nullptr;
  }
};

// The root of the unit's IL, as the translator gets it. The configuration fields are copies for readers
// that only see the IL.
struct il_header_record {
  il_list<il_source_file> source_files = {};      // top-level files
  il_scope* primary_scope = nullptr;              // the file scope: everything hangs from it
  il_routine* main_routine = nullptr;
  const char* il_version = nullptr;               // "4.4"
  il_list<il_type> types = {};                    // types that no scope owns
  il_list<il_seq_number_lookup_entry> seq_number_lookup_entries = {}; // ascending
  uint32_t seq_number_lookup_count = 0;
  // Set when the unit first uses the feature:
  bool universal_char_names_used = false;
  bool vla_used = false;                          // while 0, no type can be a variable-length array
};

struct orphaned_list { void* first; void* last; };

} // namespace fe
