// The list of a class's bases for the debug flag "base_specifiers":
//
//     base classes for D:
//       "B" (3/12), base class of "D": size = 8, offset = 0,
//         direct deriv: ==>B@0 (public)
#include <cstdio>

#include "frontend/classes/base_class.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/message_text.h"
#include "frontend/il/display.h"
#include "frontend/types/base_classes.h"

namespace fe {
namespace {

std::string name_of(const il_type* type) { return type_to_diagnostic_string(type); }

void db_path(FILE* out, const il_derivation_step* path) {
  for (const il_derivation_step* step = path; step; step = step->next) {
    const il_base_class& base = *step->base_class;
    fprintf(out, "==>%s%s@%lu", base.is_virtual ? "[v]" : "", name_of(base.type).c_str(), (unsigned long)base.offset);
    if (base.is_virtual) fprintf(out, "(ptr @%lu)", (unsigned long)base.vbase_pointer_offset);
  }
}

} // namespace

void db_base_class(const char* label, const il_base_class& base) {
  FILE* out = diag.debug_output_file;
  fputs(label, out);
  fprintf(out, "\"%s\" (%lu/%d), base class of \"%s\": ", name_of(base.type).c_str(), (unsigned long)base.position.seq,
          int(base.position.column), name_of(base.derived_class).c_str());
  fprintf(out, "size = %lu, offset = %lu", (unsigned long)base.type->class_supplement->size_without_virtual_bases,
          (unsigned long)base.offset);
  if (base.is_virtual) {
    fprintf(out, ", virtual (ptr offset = %lu", (unsigned long)base.vbase_pointer_offset);
    if (const il_base_class* holder = base.vbase_pointer_holder) fprintf(out, ", in %s", name_of(holder->type).c_str());
    fputc(')', out);
  }
  if (base.shares_vtbl_pointer) fputs(", shares vtbl", out);
  if (base.is_ambiguous) fputs(", ambig", out);
  fputs(base.derivations ? ",\n" : "\n", out);
  for (const il_base_class_derivation* d = base.derivations; d; d = d->next) {
    fprintf(out, "    %sderiv%s: ", d->is_direct ? "direct " : "",
            base.is_virtual && d->is_preferred ? " (pref'd)" : "");
    db_path(out, d->path);
    fprintf(out, " (%s)\n", kAccessNames[d->access]);
  }
}

void db_base_class_list(const il_type* class_type) {
  FILE* out = diag.debug_output_file;
  const il_base_class* bases = class_type->class_supplement->base_classes;
  fprintf(out, "base classes for %s%s\n", name_of(class_type).c_str(), bases ? ":" : ": <null list>");
  for (const il_base_class* b = bases; b; b = b->next) db_base_class("  ", *b);
}

} // namespace fe
