// The records that a precompiled header keeps, and their pointers: those of the IL as il/fields.def has them, symbols,
// macros, kept tokens and templates by the table beside this file. packed_records.h tells how they lie in the file.
//
// The first ones are those that a run makes before it reads its source: keywords, types, what is built in. Each run
// finds them in the same order, so they keep their place, and only what is in them changes.
#pragma once
#include <cstring>
#include <string>
#include <vector>
#include "frontend/classes/state.h"
#include "frontend/il/entry.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pragma.h"
#include "frontend/symbols/symbol.h"
#include "frontend/templates/pattern_tree.h"
#include "frontend/templates/state.h"

namespace fe {

struct extern_variable : extern_symbol_descr {};
struct extern_routine : extern_symbol_descr {};

enum record_kind : uint8_t {             // those of the IL, then these
  rk_il_last = iek_last,
#define FE_FIELDS(record) rk_##record,
#include "frontend/pch/fields.def"
  rk_last_record,
#define FE_OBJECT(record) rk_##record,
#include "frontend/pch/fields.def"
  rk_last
};

template <class Record> constexpr uint8_t record_kind_of = 0;
#define FE_ENTRY(value, name, text) template <> inline constexpr uint8_t record_kind_of<il_##name> = iek_##name;
#include "frontend/il/entry_kinds.def"
#undef FE_ENTRY
#define FE_FIELDS(record) template <> inline constexpr uint8_t record_kind_of<record> = rk_##record;
#define FE_OBJECT(record) FE_FIELDS(record)
#include "frontend/pch/fields.def"

// With containers in them: they are kept field by field (snapshot.cpp).
constexpr bool is_object(uint8_t kind) { return kind > rk_last_record; }

struct record_layout {
  uint32_t size;                         // of one, without what is hidden in front; 0: not kept as it lies in memory
  uint32_t prefix;                       // of IL records: il_entry_prefix
  uint32_t stride;                       // from one to the next, in a row
};
struct layout_table { record_layout rows[256]; };
extern const layout_table record_layouts;                // by kind
inline record_layout layout_of(uint8_t kind) { return record_layouts.rows[kind]; }
const char* record_kind_name(uint8_t kind);

// How a pointer is kept: as the number of a record, or of the first of several; as the place of a text that ends with a
// zero byte, or has its own length; NEXT, TABLE, LEFT and DROP as fields.def says.
enum class pointer_form : uint8_t { RECORD, NEXT, TEXT, BYTES, TABLE, LEFT, DROP };
constexpr bool is_record(pointer_form form) { return form <= pointer_form::NEXT; }

// All records that can be reached, numbered from 1 on.
class record_set {
 public:
  struct entry {
    void* record;
    uint32_t count;
    uint8_t kind;
    bool is(uint8_t wanted, uint64_t wanted_count) const { return kind == wanted && count == wanted_count; }
  };
  std::vector<entry> entries;

  bool add(void* record, uint8_t kind, uint32_t count = 1);   // false: it's there, or null
  void add_all_within(size_t first);     // what hangs from entries[first] and those behind it
  uint32_t number_of(const void* record) const;          // 0: null, or nobody lists it

 private:
  uint32_t& slot_of(const void* record);

  std::vector<uint32_t> slots_;          // a hash table of numbers, at most half full; 0: free
};

} // namespace fe
