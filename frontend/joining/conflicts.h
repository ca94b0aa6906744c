// What can't be true of one program.
#pragma once
#include "frontend/diagnostics/report.h"
#include "frontend/il/entity.h"

namespace fe {

struct declaration {                   // records change hands, and then say something else
  explicit declaration(const source_corresp* entity) : entity(entity->symbol), at(entity->decl_position) {}
  declaration(const symbol* entity, const source_position& at) : entity(entity), at(at) {}
  const symbol* entity;
  source_position at;
};

// A header that means different things to two units is the fault of what stood in front of it.
void report_trans_unit_conflict(const declaration& one, const declaration& other, message_id same_file,
                                message_id other_file);
void report_incompatible_decl(const declaration& one, const declaration& other);
void report_already_defined(const declaration& one, const declaration& other);

bool have_other_members(const il_type* one, const il_type* other);        // classes of C++ whose fields are alike

bool have_other_exceptions(const declaration& one, const il_type* type, const il_type* other_type);

// What the types don't tell. Headers that depend on macros make such differences.
void check_class_declarations(const il_type* one, const il_type* other);       // attributes, member templates
void check_class_template(const il_template* one, const il_template* other);   // parameters
void check_declarations(const il_routine* one, const il_routine* other);       // default arguments
void check_declarations(const il_variable* one, const il_variable* other);     // initial values

} // namespace fe
