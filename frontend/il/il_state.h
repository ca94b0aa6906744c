// The IL of the translation unit being read: its root, and where new records go.
#pragma once
#include "frontend/il/entry.h"

namespace fe {

enum stdc_pragma_state : uint8_t { stdc_off = 1, stdc_on, stdc_default }; // of the pragmas "STDC ..."

struct il_state {
  il_header_record header;
  int32_t curr_il_region = 1;            // where IL entries are allocated
  int32_t file_scope_region_number = 1;
  bool is_primary_trans_unit = true;
  bool new_entries_are_lowered = false;  // set while a region is being lowered
  uint8_t marking = 0;                   // of what is needed: the last one (il/needed.h)
  orphaned_list orphaned_file_scope_il_entries[iek_last] = {};
  il_object_lifetime* curr_object_lifetime = nullptr;
  stdc_pragma_state curr_fp_contract_state = stdc_default;
  stdc_pragma_state curr_fenv_access_state = stdc_default;
  stdc_pragma_state curr_cx_limited_range_state = stdc_default;

  // Statistics.
  uint32_t allocated[iek_last] = {};     // records, by kind; string_text counts bytes
  uint32_t num_il_entry_prefixes_allocated = 0;
  uint32_t num_fs_orphan_pointers_allocated = 0;
  uint32_t num_trans_unit_copy_address_pointers_allocated = 0;
  uint32_t asm_function_body_space_allocated = 0;
};
extern thread_local il_state& il;

} // namespace fe
