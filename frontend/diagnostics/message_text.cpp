// Inserts of messages:
//
//     %s %sq     a text, quoted with q               %p    a position: at line 7 of "a.h"
//     %t         a type, quoted                      %%    a percent sign
//     %n         an entity: its kind and, quoted, its name. Letters behind it, in this order:
//                one of  f full type   o without the kind   p parameters;   then d where it was declared
//
// Each kind of insert has up to three values; a digit behind an insert says which (first when missing).
#include "frontend/diagnostics/message_text.h"

#include <cstring>

#include "frontend/base/printable.h"
#include "frontend/base/settings.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/source_file.h"
#include "frontend/il/text.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

text_output_control insert_text_form() {
  text_output_control out;
  out.kr_c_form = opt.source_dialect == dialect_old_c;
  out.c99_form = opt.c99_mode;
  out.hides_typedefs_of_instances = !opt.template_typedefs_in_diagnostics;
  return out;
}

const char* name_of_file(const source_line& place) { return place.file ? place.file->file_name : ""; }

std::string position_text(const source_position& position, const source_position& at, const char* prefix,
                          const char* suffix, const char* at_end) {
  if (!position) return "";
  source_line place = source_file_for_seq(position.seq), own = source_file_for_seq(at.seq);
  if (place.at_end_of_source) return at_end;
  const char* file = name_of_file(place);
  // Both strcmp results must be nonzero: the file differs from the one of the message, and it
  // isn't "-", which is never named. When the message itself stands at the end of the source, its
  // file counts as "", so a named file is then told.
  bool is_other = strcmp(file, own.at_end_of_source ? "" : name_of_file(own)) && strcmp(file, "-");
  std::string text;
  if (place.line) text = "at line " + std::to_string(place.line);
  if (is_other) text += (place.line ? " of \"" : "in \"") + printable_string(file) + '"';
  return text.empty() ? text : prefix + text + suffix;
}

// N of a template: what stands for it in an instance has a name of its own, or none.
bool is_bound_constant(const symbol* s) { return s->kind == sk_constant && s->constant && s->constant->symbol != s; }

// The symbol may have no entity yet: its declaration is still being read.
message_id kind_word(const symbol* s) {
  switch (s->kind) {
    case sk_keyword: return msg_word_keyword;
    case sk_macro: return msg_word_macro;
    case sk_constant: return is_bound_constant(s) ? msg_word_nontype : msg_word_constant;
    case sk_type: return s->type && is_template_param_type(s->type) ? msg_word_template_param : msg_word_type;
    case sk_class_or_struct:
      if (s->type && s->type->is_interface) return msg_word_interface;
      return is_cplusplus() ? msg_word_class : msg_word_struct;
    case sk_union: return msg_word_union;
    case sk_enum: return msg_word_enum;
    case sk_variable:
      if (!s->variable) return msg_word_variable;
      return s->variable->is_handler_parameter ? msg_word_handler_param
             : s->variable->param_type         ? msg_word_param
                                               : msg_word_variable;
    case sk_extern_variable: return msg_word_variable;
    case sk_parameter: return msg_word_param;
    case sk_field: return is_cplusplus() ? msg_word_member : msg_word_field;
    case sk_static_data_member: return msg_word_member;
    case sk_member_function: case sk_routine: case sk_extern_routine: return msg_word_function;
    case sk_label: return msg_word_label;
    case sk_overloaded_function: // f<int> may mean one function alone
      // A set with a single member is described as that member; the recursion ends there unless
      // the member is such a set itself.
      return s->overloads && !s->overloads->next_in_scope ? kind_word(s->overloads) : msg_word_overloaded_function;
    case sk_class_template: return kind_word_of_class_template(s);
    case sk_function_template: return msg_word_function_template;
    case sk_namespace: return msg_word_namespace;
    case sk_named_address_space: return msg_word_named_address_space;
    case sk_property_set: return msg_word_property;
    default: return msg_unknown_error;  // an undefined name has no kind
  }
}

// What a declaration of the entity would say around its name; null when that isn't a type.
const il_type* declared_type(const symbol* s) {
  // A function template is answered before the entity is asked for, since its type comes from its
  // pattern.
  if (s->kind == sk_function_template) return pattern_of_function_template(s);
  il_entry_kind kind;
  // The cases below follow the entity pointers without testing them, so a symbol that has no
  // entity yet must leave here.
  if (!symbol_il_entity(s, kind)) return nullptr;
  switch (s->kind) {
    case sk_variable: case sk_static_data_member: return s->variable->type;
    case sk_field: return s->field->type;
    case sk_member_function: case sk_routine: return s->routine->type;
    default: return nullptr;
  }
}

// Nobody writes what these return.
bool has_written_result(const symbol* s) {
  const uint8_t kind = symbol_special_function_kind(s);
  return kind != sfk_constructor && kind != sfk_destructor && kind != sfk_conversion;
}

// Builds a temporary source_corresp that holds just the name, for symbols that can't supply one.
// Templates and overload sets also get their home, as the parent scope of the name.
void append_name_without_entity(const symbol* s, text_output_control& out) {
  source_corresp names{};
  names.name = s->header->name;
  if (s->kind == sk_function_template || s->kind == sk_class_template || s->kind == sk_overloaded_function)
    names.parent_scope = home_of_symbol(s);
  entity_name_to_text(&names, iek_none, out);
}

struct entity_form {
  bool is_full, omits_kind, shows_params, shows_position;
};

// Adds up to three pieces: the kind word, the quoted name with whatever type belongs around it,
// and the place of the declaration. Only the quoted piece is kept together when lines are broken.
void append_entity(symbol* s, const entity_form& form, const source_position& at, std::vector<message_piece>& pieces) {
  s = underlying_symbol(s);
  const bool is_template = s->kind == sk_function_template;
  // A type here means that the name is shown as a declaration. For a function int f(float), form f
  // gives "int f(float)", while form p leaves the type null and gives the kind word and
  // "f(float)". A function template takes the declaration form for p as well.
  const il_type* type = form.is_full || (is_template && form.shows_params) ? declared_type(s) : nullptr;
  // A declaration already shows what kind of thing it is, so the word is left out beside a type. A
  // template keeps it.
  if (message_id kind = kind_word(s); kind && !form.omits_kind && (!type || is_template))
    pieces.push_back({message_text(kind) + std::string(" "), false});

  text_output_control out = insert_text_form();
  out.text = '"';
  if (type && has_written_result(s)) type_prefix_to_text(type, false, true, 0, out);
  il_entry_kind entity_kind;
  // For these the entity isn't asked for: the constant of a bound parameter belongs to another
  // symbol or to none, so the name must come from the symbol itself.
  const bool has_only_name = (s->kind == sk_type && is_error_type(s->type)) || is_bound_constant(s);  // T::x, N
  if (void* entity = has_only_name ? nullptr : symbol_il_entity(s, entity_kind))
    entity_name_to_text(source_corresp_of_entry(entity, entity_kind), entity_kind, out);
  else append_name_without_entity(s, out);
  // Prefix, name, template parameters and suffix are appended to the same text, so these steps
  // have to stay in the order in which a declaration is written.
  if (type && is_template) template_params_to_text(s, out);
  const bool is_function = s->kind == sk_routine || s->kind == sk_member_function;
  // The suffix is written even where has_written_result suppressed the prefix: a constructor shows
  // its parameters but no result type. Without a type, form p adds the parameter list alone, and
  // only for functions.
  if (type) type_suffix_to_text(type, false, out);
  else if (const il_type* routine = form.shows_params ? declared_type(s) : nullptr;
           routine && is_function_type(routine))
    param_list_to_text(skip_typerefs(routine), out);
  if (type && is_function && s->function_instance && opt.distinct_template_signatures)
    template_signature_to_text(s, out);
  out.text += '"';
  pieces.push_back({std::move(out.text), true});
  if (form.shows_position)
    pieces.push_back({position_text(s->position, at, " (declared ", ")", "(at end of source)"), false});
}

// What a template without an instance has so far: "B" based on template argument <int>.
void append_args(const il_template_arg* args, std::vector<message_piece>& pieces) {
  if (!args) return;
  const message_id words = args->next ? msg_based_on_template_args : msg_based_on_template_arg;
  pieces.push_back({std::string(" ") + message_text(words) + " ", false});
  text_output_control out = insert_text_form();
  out.text = '<';
  template_args_to_text(args, nullptr, out);
  pieces.push_back({out.text + '>', true});
}

} // namespace

std::string type_to_diagnostic_string(const il_type* type) {
  text_output_control out = insert_text_form();
  type_to_text(type, out);
  return out.text;
}

// Walks through the format with p, which both lambdas below advance as well. Each insert becomes a
// piece of its own, so that the line breaking can treat names apart from plain text. An insert
// letter that no branch knows is dropped without a trace.
std::vector<message_piece> expand_message(const char* p, std::initializer_list<diag_insert> inserts,
                                          const source_position& at) {
  // Reads the optional digit and counts down over inserts of the wanted kind. With the inserts
  // string a, type T, string b, a 2 behind %s makes wanted 2; a lowers it to 1, T is passed over,
  // b brings it to 0 and is returned. Too few inserts give null.
  auto insert_value = [&](diag_insert::insert_kind kind) -> const void* {
    int wanted = *p >= '1' && *p <= '3' ? *p++ - '0' : 1;
    for (const diag_insert& insert : inserts)
      if (insert.kind == kind && --wanted == 0) return insert.value;
    return nullptr;
  };
  auto take = [&](char letter) { return *p == letter ? ++p, true : false; };

  std::vector<message_piece> pieces;
  while (*p) {
    // Plain text, a doubled percent sign, or a single one at the very end of the format, which
    // can't start an insert.
    if (*p != '%' || p[1] == '%' || !p[1]) {
      if (*p == '%' && p[1]) ++p;
      // The search starts behind the first character, so a percent sign that is itself text
      // doesn't end the piece, and p advances by at least one. "50%% of %s" gives "50", then "% of
      // ", then the insert.
      size_t length = 1 + strcspn(p + 1, "%");
      pieces.push_back({std::string(p, length), false});
      p += length;
      continue;
    }
    char kind = p[1];
    p += 2;
    if (kind == 's') {
      // The q has to be taken before insert_value runs, because that expects the digit at p.
      bool quoted = take('q');
      const char* text = static_cast<const char*>(insert_value(diag_insert::string));
      if (!text) text = "";
      pieces.push_back({quoted ? '"' + std::string(text) + '"' : text, quoted});
    } else if (kind == 't') {
      auto* type = static_cast<const il_type*>(insert_value(diag_insert::type));
      pieces.push_back({'"' + (type ? type_to_diagnostic_string(type) : "") + '"', true});
    } else if (kind == 'p') {
      auto* position = static_cast<const source_position*>(insert_value(diag_insert::position));
      // An insert that is missing adds no piece here, whereas a missing type still shows a pair of
      // quotes.
      if (position) pieces.push_back({position_text(*position, at, "", "", ""), false});
    } else if (kind == 'n') {
      entity_form form{};
      bool shows_args = false;
      // At most one of these letters is consumed. Here t does the same as f, and a is o with the
      // template arguments added behind the name.
      if (take('f')) form.is_full = true;
      else if (take('o')) form.omits_kind = true;
      else if (take('p')) form.shows_params = true;
      else if (take('t')) form.is_full = true;
      else if (take('a')) form.omits_kind = shows_args = true;
      // The letters are consumed strictly from left to right; in another order the rest would show
      // up as text of the message.
      form.shows_position = take('d');
      take('T');                                         // of which unit it is: there is one
      if (auto* s = static_cast<const symbol*>(insert_value(diag_insert::entity)))
        append_entity(const_cast<symbol*>(s), form, at, pieces);
      // The digit of the entity has already been consumed, so without a second one this finds the
      // first template_args insert.
      if (shows_args)
        append_args(static_cast<const il_template_arg*>(insert_value(diag_insert::template_args)), pieces);
    }
  }
  return pieces;
}

} // namespace fe
