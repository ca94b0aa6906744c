// What can't be true of one program.
#pragma once
#include "frontend/diagnostics/report.h"
#include "frontend/il/entity.h"

namespace fe {

struct declaration {                   // records change hands, and then say something else
  explicit declaration(const source_corresp* entity) : entity(entity->symbol), at(entity->decl_position) {}
  const symbol* entity;
  source_position at;
};

// A header that means different things to two units is the fault of what stood in front of it.
void report_trans_unit_conflict(const declaration& one, const declaration& other, message_id same_file,
                                message_id other_file);
void report_incompatible_decl(const declaration& one, const declaration& other);
void report_already_defined(const declaration& one, const declaration& other);

} // namespace fe
