#include "frontend/joining/conflicts.h"

#include <cstring>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/source_file.h"

namespace fe {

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

} // namespace fe
