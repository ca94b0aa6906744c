#include "frontend/symbols/display.h"

#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/message_text.h"
#include "frontend/il/display.h"
#include "frontend/il/entity.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/source_file.h"
#include "frontend/il/table_use.h"
#include "frontend/il/text.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// Words on lines of up to 80 columns; those that follow begin at the indent.
class word_line {
 public:
  word_line(const char* label, int indent) : text_(label), column_(text_.size()), indent_(indent) {}
  ~word_line() { fprintf(diag.debug_output_file, "%s\n", text_.c_str()); }

  void add(const std::string& word) {
    const bool is_first = text_.empty() || text_.back() == ' ';
    if (column_ + !is_first + word.size() < 80) {
      if (!is_first) text_ += ' ';
      column_ += !is_first;
    } else {
      text_ += '\n' + std::string(indent_, ' ');
      column_ = indent_;
    }
    text_ += word;
    column_ += word.size();
  }
  void add(const char* name, uint32_t number) { add(name + std::to_string(number)); }
  void add_if(bool is_set, const char* word) { if (is_set) add(word); }

 private:
  std::string text_;
  size_t column_, indent_;
};

std::string type_text(const il_type* type) {
  text_output_control out;
  type_to_text(type, out);
  return "type = " + out.text;
}

std::string name_text(const symbol* s) { return '"' + symbol_name_text(s) + '"'; }

void add_class(word_line& line, const symbol* s) {
  const class_symbol_supplement& c = *s->class_supplement;
  line.add("properties =");
  line.add_if(!c.is_no_pod, "POD");
  line.add_if(!c.is_no_aggregate, "aggregate");
  line.add_if(c.constructors, "has ctor");
  if (c.has_default_constructor) line.add(c.needs_construction ? "has default-ctor" : "has trivial default-ctor");
  if (c.has_own_copy_constructor) line.add("has copy-ctor");
  else line.add_if(!c.copies_nonconst, "has const-copy-ctor");
  line.add_if(c.destructor, "has dtor");
  line.add_if(!c.needs_copy_constructor && !c.has_own_copy_constructor, "ctor bitwise copy okay");
  line.add_if(!c.needs_copy_assignment && !c.has_own_copy_assignment, "op= bitwise copy okay");
  line.add_if(c.is_for_errors_alone, "prototype instantiation");
  line.add_if(c.has_unknown_base, "has dependent base class");
  if (!s->type) return;
  line.add_if(s->type->is_nonreal, "nonreal");
  line.add_if(s->type->has_flexible_array_member, "contains flexible array member");
  line.add_if(s->type->has_const_member, "has const member");
  line.add_if(s->type->has_volatile_member, "has volatile member");
  line.add_if(s->type->has_mutable_member, "has mutable member");
}

void add_variable(word_line& line, const symbol* s) {
  if (!s->variable) return;
  line.add(std::string("sc_") + kStorageNames[s->variable->storage_class]);
  if (s->variable->type) line.add(type_text(s->variable->type));
  line.add_if(s->value_set, "set");
  line.add_if(s->value_used, "used");
  line.add_if(s->variable->param_type, "is param");
  line.add_if(s->variable->is_handler_parameter, "is handler param");
  line.add_if(s->variable->is_anon_parent_object, "is anon parent object");
  line.add_if(s->variable->is_needed, "needed");
}

void add_field(word_line& line, const symbol* s) {
  if (!s->field || !s->field->type) return;
  line.add_if(s->field->is_mutable, "mutable");
  line.add("offset = ", uint32_t(s->field->offset));
  if (s->anonymous_parent) line.add("(relative to anon parent obj " + name_text(s->anonymous_parent) + ")");
  if (s->field->is_bit_field) line.add("+", s->field->bit_offset);
  if (s->field->is_bit_field)
    line.add("size = " + std::to_string(s->field->bit_size) + (s->field->bit_size == 1 ? " bit" : " bits"));
  line.add(type_text(s->field->type));
}

void add_routine(word_line& line, const symbol* s) {
  if (!s->routine) return;
  if (s->routine->type) line.add(type_text(s->routine->type));
  if (s->routine->is_virtual) line.add("virtual (" + std::to_string(s->routine->virtual_function_number) + ")");
  line.add_if(s->routine->is_inline, "inline");
  line.add_if(s->routine->is_def_for_inlining_only, "def. for inlining only");
  line.add_if(s->routine->is_compiler_generated, "compiler generated");
  const il_type* type = s->routine->type ? skip_typerefs(s->routine->type) : nullptr;
  const bool is_complete = type && type->kind == tk_routine;
  if (const il_exception_spec* spec = is_complete ? type->routine_supplement->exception_spec : nullptr) {
    std::string types;
    for (const il_exception_spec_type* t = spec->types; t; t = t->next)
      types += (types.empty() ? "" : ", ") + type_text(t->type).substr(strlen("type = "));
    line.add(spec->types ? "throws (" + types + ")" : "throws none");
  }
  line.add_if(s->routine->is_template_instance, "is instance");
  line.add_if(s->routine->is_specialization, "specialization");
  line.add_if(s->is_needed_instance, "instantiation req'd");
}

void add_projection(word_line& line, const symbol* s) {
  if (!s->projection) return;
  line.add(kAccessNames[s->projection_access]);
  line.add_if(s->is_using_decl, "using decl");
  const il_base_class* base = s->projection->base;
  if (!base || !base->derivations) return;
  std::string path = "path = ";
  for (const il_derivation_step* step = base->derivations->path; step; step = step->next)
    path += std::string("==>") + (step->base_class->type->name ? step->base_class->type->name : "<unnamed>");
  line.add(path);
}

} // namespace

std::string symbol_name_text(const symbol* s, text_output_control out) {
  il_entry_kind kind;
  void* entity = is_cplusplus() && !s->is_error ? symbol_il_entity(s, kind) : nullptr;
  if (const source_corresp* linked = entity ? source_corresp_of_entry(entity, kind) : nullptr; linked && linked->name) {
    entity_name_to_text(linked, kind, out);
    return out.text;
  }
  const source_corresp* parent = s->is_class_member ? static_cast<const source_corresp*>(s->parent_class)
                                                    : static_cast<const source_corresp*>(s->parent_namespace);
  if (parent && !s->is_error) {
    entity_name_to_text(parent, s->is_class_member ? iek_type : iek_namespace, out);
    out.text += "::";
  }
  return out.text + s->header->name;
}

void db_symbol(const symbol* s, const char* label, int indent) {
  word_line line(label, indent);
  if (!s) return line.add("<NULL>");
  line.add(std::string("<") + symbol_kind_name(s->kind) + ">");
  line.add(name_text(s));
  if (s->kind == sk_projection && s->projection) line.add("(= " + name_text(s->projection->projected) + ")");
  if (s->kind == sk_namespace_projection && s->projected_symbol) line.add("(= " + name_text(s->projected_symbol) + ")");
  if (s->decl_seq) line.add("#", s->decl_seq);
  line.add("(" + std::to_string(s->position.seq) + "/" + std::to_string(s->position.column) + ")");
  if (s->position) {
    const char *file, *full_name;
    uint32_t number;
    bool at_end;
    conv_seq_to_file_and_line(s->position.seq, file, full_name, number, at_end);
    line.add(std::string("file ") + file);
    if (at_end) line.add("line <end of source>");
    else line.add("line ", number);
  }
  line.add("scope " + std::to_string(s->scope_number));
  line.add_if(s->is_referenced, "ref'd");
  line.add_if(s->is_defined, "def'd");
  line.add_if(s->is_ambiguous, "ambig");
  line.add_if(s->is_synthesized_projection, "synth_namespace_proj");
  line.add_if(s->is_invisible, "invisible");
  if (s->local_number) line.add("local number ", s->local_number);
  switch (s->kind) {
    case sk_keyword: return line.add("token ", s->keyword);
    case sk_type:
      line.add_if(s->is_injected_class_name, "injected class name,");
      if (s->type) line.add(type_text(s->type));
      return;
    case sk_class_or_struct: case sk_union: return add_class(line, s);
    case sk_variable: case sk_static_data_member: return add_variable(line, s);
    case sk_field: return add_field(line, s);
    case sk_routine: case sk_member_function: return add_routine(line, s);
    case sk_projection: return add_projection(line, s);
    case sk_class_template: case sk_function_template:
      if (!s->template_supplement) return;               // not yet
      line.add("template parameters =");
      for (const char* name : template_parameter_names(s)) line.add(name);
      return;
    case sk_overloaded_function:
      line.add(s->overloads ? "func symbols =" : "func symbols = <null>");
      for (const symbol* f = s->overloads; f; f = f->next_in_scope) {
        const il_type* type = routine_type_of_symbol(f);
        line.add(name_text(f) + (type ? " " + type_text(type) : "") + (f->next_in_scope ? "," : ""));
      }
      return;
    default: return;
  }
}

static void db_own_positions(const symbol* s) {
  il_entry_kind kind;
  void* entry = symbol_il_entity(s, kind);
  const source_corresp* entity = entry ? source_corresp_of_entry(entry, kind) : nullptr;
  if (!entity || !s->position || s->is_error) return;
  FILE* out = diag.debug_output_file;
  fprintf(out, "%s <%s>, decl_position: %u/%u", s->header->name, symbol_kind_name(s->kind), entity->decl_position.seq,
          entity->decl_position.column);
  const il_decl_position_supplement* ranges = entity->decl_position_supplement;
  if (!ranges) return void(fputs(", no decl-pos info\n", out));
  fputc('\n', out);
  const auto show = [&](const char* what, const source_range& range) {
    if (range.start)
      fprintf(out, "    %-19s%4u/%-3u -- %4u/%-3u\n", what, range.start.seq, range.start.column, range.end.seq,
              range.end.column);
  };
  show("specifiers range:", ranges->specifiers);
  if (!is_tag_kind(s->kind) && s->kind != sk_constant) show("declarator range:", ranges->declarator);
  source_position name_end = entity->decl_position;
  name_end.column = uint16_t(name_end.column + strlen(s->header->name) - 1);
  if (ranges->identifier.start) show("identifier range:", ranges->identifier);
  else if (s->header != symbols.unnamed_tag_header) show("identifier range:", {entity->decl_position, name_end});
  show(s->kind == sk_constant ? "enum value range:" : "initializer range:", ranges->value);
  const bool has_bases = is_cplusplus() && s->kind == sk_class_or_struct;
  for (const il_base_class* b = has_bases ? s->type->class_supplement->base_classes : nullptr; b; b = b->next) {
    if (!b->is_direct) continue;
    const std::string name = type_to_diagnostic_string(b->type_as_written);
    fprintf(out, "    \"%s\", decl_position: %u/%u\n", name.c_str(), b->position.seq, b->position.column);
    show("  specifier range:", b->range);
  }
}

void db_decl_positions(const symbol* named) {
  for (const symbol* s : overloads_of(named))
    if (s->kind != sk_class_template && s->kind != sk_function_template) db_own_positions(s);
    else for (const symbol* instance : defined_instances(s)) db_own_positions(instance);
}

uint32_t print_symbol_table_statistics() {
  FILE* out = diag.debug_output_file;
  uint32_t total = 0;
  const auto row = [&](const char* title, uint32_t count, uint32_t each) {
    fprintf(out, "%25s %8" PRIu32 " %8" PRIu32 " %8" PRIu32 "\n", title, count, each, count * each);
    total += count * each;
  };
  fprintf(out, "\nSymbol table use:\n%25s %8s %8s %8s\n", "Table", "Number", "Each", "Total");
#define FE_SYMBOL_RECORD(record, title) row(title, symbols.allocated.record, sizeof(record));
#include "frontend/symbols/records.def"
#undef FE_SYMBOL_RECORD
  row("Name strings", symbols.name_bytes, 1);
  total = print_records(rt_symbol, total);
  fprintf(out, "%25s %8s %8s %8" PRIu32 "\n", "Total", "", "", total);

  uint32_t used = 0, headers = 0;
  for (const symbol_header* first : symbols.symbol_table) {
    used += first != nullptr;
    for (const symbol_header* header = first; header; header = header->next_in_bucket) ++headers;
  }
  const auto figure = [&](const char* title, uint32_t value) {
    fprintf(out, "%25s %8s %8s %8" PRIu32 "\n", title, "", "", value);
  };
  fputc('\n', out);
  figure("Percent of buckets used", uint32_t(used * 100 / symbols.symbol_table.size()));
  if (used) fprintf(out, "%25s %8s %8s %8.2f\n", "Avg non-empty bucket len", "", "", double(headers) / used);
  figure("Number of searches", symbols.num_searches);
  if (symbols.num_searches)
    fprintf(out, "%25s %8s %8s %8.2f\n", "Avg compares/search", "", "",
            double(symbols.num_compares) / symbols.num_searches);
  return total;
}

} // namespace fe
