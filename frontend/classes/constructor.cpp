#include "frontend/classes/constructor.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "frontend/base/trace.h"
#include "frontend/classes/allocation_function.h"
#include "frontend/classes/object.h"
#include "frontend/classes/object_space.h"
#include "frontend/classes/state.h"
#include "frontend/classes/suppressed_member.h"
#include "frontend/declarations/declaration.h"
#include "frontend/declarations/initializer.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/trace_line.h"
#include "frontend/expressions/expression.h"
#include "frontend/expressions/full_expression.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/display.h"
#include "frontend/il/lifetime.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/lexer/token.h"
#include "frontend/names/qualified_name.h"
#include "frontend/operands/conversion.h"
#include "frontend/overloading/user_conversion.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/reference.h"
#include "frontend/templates/pack.h"
#include "frontend/templates/pending.h"
#include "frontend/types/base_classes.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

enum part_kind : uint8_t { ci_base, ci_virtual_base, ci_field }; // il_constructor_init::kind

// A base or a field of the class, in the order in which they are made.
struct part {
  part_kind kind;
  union { il_base_class* base; il_field* field; };
  il_type* type;                       // in the memory of the whole object
  il_dynamic_init* init = nullptr;
  source_position at{};                // of its name in the constructor's list; nowhere: it isn't named
  bool is_written = false;
  bool is_nested = false;              // a member of an anonymous union, which stands in front of it

  part(il_base_class* b, type_qualifier_set space)
      : kind(b->is_virtual ? ci_virtual_base : ci_base), base(b), type(in_space(b->type, space)) {}
  part(il_field* f, type_qualifier_set space) : kind(ci_field), field(f), type(in_space(f->type, space)) {}

 private:
  static il_type* in_space(il_type* type, type_qualifier_set space) {
    return space && !is_reference_type(type) ? make_qualified_type(type, space) : type;
  }
};

// What an initializer can name in an anonymous union or structure.
void add_nested_parts(const il_field& field, type_qualifier_set space, std::vector<part>& parts) {
  const il_type* type = skip_typerefs(field.type);
  if (field.name || !is_class_kind(type->kind) || type->class_supplement->anonymous_field != &field) return;
  for (il_field* member = type->first_field; member; member = member->next) {
    parts.emplace_back(member, space);
    parts.back().is_nested = true;
    add_nested_parts(*member, space, parts);
  }
}

// Do both share the memory of one union?
bool exclude_each_other(const il_field* a, const il_field* b, const il_type* class_type) {
  const auto object_around = [](const symbol* s) { return s ? s->anonymous_parent : nullptr; };
  for (const symbol* x = a->symbol; x; x = object_around(x))
    for (const symbol* y = b->symbol; y && x != y; y = object_around(y))
      if (object_around(x) == object_around(y)) {
        const symbol* around = object_around(x);
        return (around ? skip_typerefs(around->field->type) : class_type)->kind == tk_union;
      }
  return false;
}

// Of the class whose constructor or destructor this is.
std::vector<part> parts_of(const il_routine* routine, bool with_nested = false) {
  const il_routine_type_supplement& function = *skip_typerefs(routine->type)->routine_supplement;
  const il_type* class_type = function.this_class;
  const type_qualifier_set space = function.this_qualifiers & tq_address_space;
  std::vector<part> parts;
  for (bool is_virtual : {true, false})
    for (il_base_class* base = class_type->class_supplement->base_classes; base; base = base->next)
      if (base->is_virtual == is_virtual && (is_virtual || base->is_direct)) parts.emplace_back(base, space);
  for (il_field* field = skip_unnamed_fields(class_type->first_field); field;
       field = skip_unnamed_fields(field->next)) {
    parts.emplace_back(field, space);
    if (with_nested) add_nested_parts(*field, space, parts);
  }
  return parts;
}

void add_to_list(const part& p) {
  il_constructor_init* entry = alloc_constructor_init(p.kind);
  if (p.kind == ci_field) entry->field = p.field;
  else entry->base_class = p.base;
  entry->dynamic_init = p.init;
  entry->range.start = p.at;
  scopes.curr_function_il_scope->constructor_inits.append(entry);
}

class constructor_initializer {
 public:
  explicit constructor_initializer(il_routine* constructor)
      : constructor_(constructor), class_type_(skip_typerefs(constructor->type)->routine_supplement->this_class),
        parts_(parts_of(constructor, !constructor->is_compiler_generated)) {}

  // member-initializer-list: ':' member-initializer (',' member-initializer)*
  void scan_list() {
    ++stop_count(tok_comma);
    ++stop_count(tok_lbrace);
    do {
      get_token();
      if (!expand_packs(tok_lbrace)) break;
      scan_initializer();
    } while (lex.curr_token == tok_comma);
    --stop_count(tok_lbrace);
    --stop_count(tok_comma);
  }

  void finish() {
    il_variable* copied =
        constructor_->is_compiler_generated ? scopes.curr_function_il_scope->parameters.first : nullptr;
    for (part& p : parts_) {
      if (p.is_nested && !p.is_written) continue;
      if (p.kind == ci_virtual_base && class_type_->is_abstract && !p.is_written) continue;  // a derived class makes it
      const bool is_left_out = !copied && !p.is_written,
                 has_no_value = is_left_out && (!constructed_class(p.type) || lacks_constructor(p.type));
      if (copied) copy(p, copied);
      else if (is_left_out && constructed_class(p.type)) construct(p);
      if (has_no_value && p.kind == ci_field) check_missing(*p.field);
      else if (has_no_value && has_lasting_member(skip_typerefs(p.type)))
        error_at(msg_uninitialized_base_class_with_const_member, error_position, p.base->type);
      if (p.init) add_to_list(p);
      // An exception ends what is made so far.
      if (opt.exceptions && destructor_of(p.type)) check_end(p);
    }
    report_missing();
  }

 private:
  void check_end(part& p) const {
    constexpr uint32_t kFirstThatInsists = 1400;
    const bool is_base = p.kind != ci_field;
    const source_position& at = constructor_->symbol->position;
    il_type* object = skip_typerefs(innermost_array_element_type(p.type));
    if (opt.microsoft_version >= kFirstThatInsists || !ends_only_by_itself(class_type_, object, is_base))
      return check_destructor(p.type, at, is_base);
    warning_at(msg_inaccessible_destructor_not_called, at, object, class_type_);
    if (p.init) p.init->destructor = nullptr;
  }

  // Of an array, it chooses the constructor, and says where the others are.
  static void go_to_first_element(operand& op) {
    while (is_array_type(op.type)) {
      convert_array_to_pointer(op, true);
      dereference_operand(op);
    }
  }

  // From the same part of the constructor's parameter.
  void copy(part& p, il_variable* from) {
    full_expr_context context(ek_normal);
    source_range range{error_position, error_position};
    operand op;
    make_variable_operand_for_symbol(from, range, nullptr, op);
    // A base may be there a second time, so its type doesn't tell which one it is.
    il_expr_node* whole = make_node_from_operand(op);
    make_lvalue_operand_from_expr(
        p.kind == ci_field ? make_field_selection(whole, p.field) : make_base_class_cast(whole, p.base), op);
    const il_type* object = constructed_class(p.type);
    if (object && (!is_array_type(p.type) || has_copy_constructor(object))) {
      go_to_first_element(op);
      arg_operand_list arguments{};
      append_arg_operand(op, arguments);
      p.init = construct_object(p.type, arguments, range, p.kind == ci_field ? or_whole : or_base);
    } else if (is_reference_type(p.type) || is_array_type(p.type) ||
               prep_initializer_operand(op, rvalue_type_of(p.type), msg_bad_initializer_type)) {
      p.init = alloc_dynamic_init(dik_expression);
      p.init->expr = make_node_from_operand(op);
      p.init->destructor = destructor_of(p.type);
    }
    if (!p.init) return;
    leave_end_to_whole(p.init);
    wrap_up_initializer(p.init);         // default arguments end here
  }

  // member-initializer: qualified-name? (constructed-member | member-value | dropped-arguments)
  void scan_initializer() {
    join_base_name();
    locator name = lex.curr_token_locator;
    const il_type* named_type = nullptr;
    part* p = nullptr;
    if (lex.curr_token == tok_identifier) {
      p = find_part(name, named_type);
    } else if (lex.curr_token == tok_lparen && in_cfront_mode() && (p = only_base())) {    // D() : (1) { }
      name = null_locator;
      name.position = lex.curr_token_position;
      diag_here(diag.anachronism_severity, msg_base_class_init_anachronism, p->type);
    } else {
      return error_here_and_flush_tokens(msg_missing_base_class_or_member_name);
    }
    const bool may_be_base = class_type_->symbol->class_supplement->has_unknown_base;
    if (!p && !name.is_error && !may_be_base) report_no_part(name, named_type);
    match_token(tok_identifier);
    if (lex.curr_token != tok_lparen) return error_here_and_flush_tokens(msg_exp_lparen);
    if (p && p->is_written) {
      if (p->kind == ci_field) error_at(msg_member_already_initialized, name.position, p->field->symbol);
      else error_at(msg_base_class_already_initialized, name.position, p->type);
      p = nullptr;
    }
    if (!p) return scan_dropped_arguments();
    if (p->kind == ci_field) record_symbol_reference(su_reference, p->field->symbol, name.position, false);
    check_order(*p, name.position);
    p->is_written = true;
    p->at = name.position;
    if (p->is_nested) whole_around(p)->is_written = true;
    if (constructed_class(p->type)) construct(*p);
    else if (is_error_type(p->type) || may_have_constructor(p->type)) scan_dropped_arguments();
    else p->init = scan_value(p->type, named(*p));
  }

  // In a template, when its base is unknown.
  static bool may_have_constructor(const il_type* type) {
    return is_class_type(type) && skip_typerefs(type)->symbol->class_supplement->has_unknown_base;
  }

  part* only_base() {
    part* only = nullptr;
    for (part& p : parts_)
      if (p.kind != ci_field && p.base->is_direct && std::exchange(only, &p)) return nullptr;
    return only;
  }

  static part* whole_around(part* p) {
    while (p->is_nested) --p;
    return p;
  }

  void report_no_part(const locator& name, const il_type* named_type) const {
    if (named_type && is_class_type(named_type) && find_base_class(class_type_, skip_typerefs(named_type)))
      error_at(msg_indirect_nonvirtual_base_class_not_allowed, name.position);
    else
      error_at(msg_not_a_field_or_base_class, name.position, name.header->name, class_type_->symbol);
  }

  static const symbol* named(const part& p) {
    return p.kind == ci_field ? p.field->symbol : skip_typerefs(p.base->type)->symbol;
  }

  void check_order(const part& p, const source_position& at) {
    for (const part& q : parts_)
      if (p.kind == ci_field && q.is_written && q.kind == ci_field && exclude_each_other(p.field, q.field, class_type_))
        return error_at(msg_union_already_initialized, at);
    for (const part* q = parts_.data() + parts_.size() - 1; q > &p && !order_is_reported_; --q)
      if (q->is_written) {
        remark_at(msg_out_of_order_ctor_init, at, named(p), named(*q));
        order_is_reported_ = true;
      }
  }

  // The member or base that is named; a base may have another name.
  part* find_part(locator& name, const il_type*& named_type) {
    symbol* s = name.is_error ? nullptr : class_qualified_id_lookup(name, class_type_);
    if (s && s->kind == sk_field && name.symbol == s) {
      if (name.is_qualified) error_at(msg_qualified_name_not_allowed, name.position);  // A() : A::m(1)
      part* own = find([&](const part& p) { return p.kind == ci_field && p.field == s->field; });
      name.is_error |= name.is_qualified && !own;
      return own;
    }
    if (!s || !is_type_name_kind(s->kind)) {
      locator other = name;
      if (name.is_qualified) prefer_tag(other);
      else other.symbol = nullptr;
      s = name.is_error ? nullptr : normal_id_lookup(other);
    }
    if (!s || !is_type_name_kind(s->kind)) return nullptr;
    named_type = s->type;
    return find_base(named_type, name.position);
  }

  part* find_base(const il_type* type, const source_position& at) {
    const auto is_meant = [&](const part& p) {
      return p.kind != ci_field && skip_typerefs(p.base->type) == skip_typerefs(type);
    };
    part* found = find(is_meant);
    if (found && std::count_if(parts_.begin(), parts_.end(), is_meant) > 1)  // and once more, virtual, by another base
      error_at(msg_ambiguous_base_class, at, found->base->type);
    return found;
  }

  template <class Test> part* find(const Test& test) {
    auto found = std::find_if(parts_.begin(), parts_.end(), test);
    return found == parts_.end() ? nullptr : &*found;
  }

  // "S(const S &s) : values(s.values) { }": GNU's C++ copies an array of the same type.
  static bool may_copy_array(il_type* to, il_type* from) {
    if (!opt.gnu_cplusplus_mode || !is_array_type(from)) return false;
    for (to = skip_typerefs(to), from = skip_typerefs(from);
         to->kind == tk_array && from->kind == tk_array && array_bounds_equal(to, from);
         to = skip_typerefs(to->element_type), from = skip_typerefs(from->element_type)) {}
    return f_identical_types(to, from);
  }

  static message_id refusal_of_array() {
    return opt.gnu_cplusplus_mode ? msg_bad_array_initializer : msg_only_empty_parens_for_array;
  }

  // Null: it can't be copied.
  static il_expr_node* scan_array(il_type* type, const symbol* member) {
    if (lex.curr_token == tok_lbrace) return error_here(refusal_of_array(), member), nullptr;
    full_expr_context context(ek_normal);
    operand op;
    ++stop_count(tok_rparen);
    scan_assignment_expr(op);
    --stop_count(tok_rparen);
    if (op.kind == ok_error) return nullptr;
    if (may_copy_array(type, op.type)) return wrap_up_full_expression(make_node_from_operand(op));
    error_in_expr_at(refusal_of_array(), op.start_position, member);
    return nullptr;
  }

  // member-value: '(' typed-expression? ')'
  // "(1)" or "()", which stands for zero.
  static il_dynamic_init* scan_value(il_type* type, const symbol* member) {
    expand_pack_to_one();
    get_token();
    if (lex.curr_token == tok_rparen && is_reference_type(type)) error_here(msg_default_init_of_reference);
    else if (lex.curr_token == tok_rparen) check_zero_value(lex.curr_token_position, type);
    if (match_token(tok_rparen)) return alloc_dynamic_init(dik_zero);
    if (il_expr_node* array = is_array_type(type) ? scan_array(type, member) : nullptr) {
      required_rparen_behind_value();
      il_dynamic_init* init = alloc_dynamic_init(dik_expression);
      init->expr = array;
      return init;
    }
    if (is_array_type(type)) {
      stop_token_set end{};
      end.counts[tok_rparen] = end.counts[tok_semicolon] = 1;
      flush_tokens_with_stop_tokens(end, true);
      match_token(tok_rparen);
      return alloc_dynamic_init(dik_zero);
    }
    ++stop_count(tok_rparen);
    il_dynamic_init* init = alloc_dynamic_init(dik_expression);
    init->expr = scan_typed_expression(type, prec_assignment, msg_bad_initializer_type, co_direct);
    --stop_count(tok_rparen);
    required_rparen_behind_value();
    return init;
  }

  // constructed-member: call-arguments?
  void construct(part& p) {
    full_expr_context context(ek_normal);
    arg_operand_list arguments{};
    source_range range{lex.curr_token_position, lex.curr_token_position};
    if (p.is_written) range.end = scan_call_arguments(arguments);
    const bool is_empty = p.is_written && !arguments;
    if (is_array_type(p.type) && arguments && arguments.first->operand.kind != ok_error) {
      operand& from = arguments.first->operand;
      if (may_copy_array(p.type, from.type)) go_to_first_element(from);
      else return error_at(refusal_of_array(), p.at, named(p)), drop_arg_operand_list(arguments);
    }
    p.init = construct_object(p.type, arguments, range, p.kind == ci_field ? or_whole : or_base);
    if (!p.init) return;
    if (is_empty) begin_with_zeros(p.init);
    leave_end_to_whole(p.init);
    wrap_up_initializer(p.init);
  }

  // Nobody can give it a value later.
  void check_missing(const il_field& field) {
    const il_type* object = skip_typerefs(innermost_array_element_type(field.type));
    if (is_class_kind(object->kind) && has_lasting_member(object))
      error_at(msg_uninitialized_field_with_const_member, error_position, field.symbol);
    else if (is_reference_type(field.type) || own_qualifiers(field.type) & tq_const)
      missing_.push_back(&field);
  }
  // One message for all of them, so it waits until other errors are told.
  void report_missing() const {
    if (missing_.empty()) return;
    if (constructor_->is_compiler_generated)
      diag_first_line(sev_error, msg_cannot_initialize_fields, error_position, class_type_);
    else
      diag_first_line(sev_error, msg_missing_initializer_on_fields, error_position, constructor_->symbol);
    for (const il_field* field : missing_)
      diag_supplement(is_reference_type(field->type) ? msg_reference_entity_item : msg_const_entity_item,
                      field->symbol);
    end_diagnostic();
  }

  il_routine* constructor_;
  il_type* class_type_;
  std::vector<part> parts_;
  std::vector<const il_field*> missing_;  // they never get their values
  bool order_is_reported_ = false;
};

// --db_ocl=-dump_init
void dump_parts(const il_routine* routine, const char* kind, const char* entry) {
  if (!trace.debug_tracing || !debug_flag_is_set("dump_init")) return;
  il_display lines;
  lines.text = std::string(kind) + ": " + routine->symbol->header->name + "\n";
  for (const il_constructor_init* i = scopes.curr_function_il_scope->constructor_inits; i; i = i->next) {
    const bool is_field = i->kind == ci_field;
    const char* name = is_field ? i->field->name : skip_typerefs(i->base_class->type)->symbol->header->name;
    lines.text += std::string("    ") + entry + " for " + (is_field ? "field " : "base class ") + (name ? name : "") +
                  (i->range.start ? "" : " (compiler-generated)") + ":\n";
    lines.dynamic_init(i->dynamic_init, 6);
  }
  db_write(lines);
}

} // namespace

// member-initializers: member-initializer-list?
void initialize_bases_and_members(il_routine* constructor) {
  constructor_initializer initializer(constructor);
  if (lex.curr_token == tok_colon) initializer.scan_list();
  initializer.finish();
  dump_parts(constructor, "constructor", "initializer");
}

void need_implicit_body(il_routine* routine) {
  if (!may_be_evaluated()) return;
  if (routine->symbol) need_instance(routine->symbol, error_position);
  if (routine->is_compiler_generated && !routine->is_defined) 
    classes.implicit_functions.push_back({routine, error_position});
}

// Some constructor is there for them, or a destructor.
static bool has_objects(const il_type* class_type) {
  for (const il_routine* r = class_type->class_supplement->class_scope->routines; r; r = r->next)
    if ((r->special_kind == sfk_constructor || r->special_kind == sfk_destructor) && (r->is_referenced || r->is_defined))
      return true;
  return false;
}

// A table has the functions of instances, its own class's and those of its bases.
static void need_instances_in_table(const il_type* class_type) {
  need_virtual_functions(class_type, error_position);
  for (const il_base_class* b = class_type->class_supplement->base_classes; b; b = b->next)
    need_virtual_functions(b->type, error_position);
}

void note_table_function(il_routine* routine) { classes.functions_of_tables.push_back({routine, error_position}); }

void need_table_function(il_routine* routine) {
  const il_type* class_type = skip_typerefs(routine->type)->routine_supplement->this_class;
  const table_place place = place_of_tables_of(class_type);
  if (!routine->is_compiler_generated && place == tables_for_all) return need_instances_in_table(class_type);
  if (!class_type->is_incomplete && (place == tables_for_all || (place == tables_here && has_objects(class_type))))
    return need_implicit_body(routine);
  classes.functions_of_tables.push_back({routine, error_position});
}

bool need_table_functions() {
  auto waiting = std::move(classes.functions_of_tables);
  classes.functions_of_tables.clear();
  for (const auto& function : waiting) {
    error_position = function.needed_at;
    need_table_function(function.routine);
  }
  return classes.functions_of_tables.size() != waiting.size();
}

// Reads "{ }": what there is to do stands in front of the body, or behind it.
static void make_implicit_body(il_routine* routine) {
  traced t(3, "generate_special_function");
  trace_entity("generate_special_function", 3, "generating %nf", routine->symbol);
  const source_position at = routine->symbol->position;
  const current_token saved = lex;
  token_cache body{};
  lex.curr_token_position = lex.curr_token_end_position = error_position = at;
  lex.curr_token_pragmas = lex.last_token_pragma = nullptr;
  for (token_kind token : {tok_lbrace, tok_rbrace}) {
    lex.curr_token = token;
    cache_curr_token(body);
  }
  static_cast<current_token&>(lex) = saved;
  rescan_cached_tokens(body);
  declarator_params params{};
  param_id id{};
  if (const il_param_type* param = skip_typerefs(routine->type)->routine_supplement->param_types) {
    id.type = param->type;
    id.position = at;
    id.storage = sc_auto;
    params.ids.append(&id);
  }
  scan_function_body(routine, at, params);
}

void make_implicit_bodies() {
  for (;;) {
    read_waiting_copies();             // which may call others
    if (classes.implicit_functions.empty()) return;
    const auto [routine, needed_at] = classes.implicit_functions.back();
    classes.implicit_functions.pop_back();
    if (routine->is_defined) continue;
    instantiation_context context(routine->symbol, needed_at);
    if (routine->special_kind == sfk_constructor) need_virtual_functions(routine->symbol->parent_class, needed_at);
    make_implicit_body(routine);
  }
}

void destroy_bases_and_members(il_routine* destructor) {
  if (destructor->is_virtual) choose_operator_delete(destructor);
  std::vector<part> parts = parts_of(destructor);
  const bool is_always_base = skip_typerefs(destructor->type)->routine_supplement->this_class->is_abstract;
  for (auto p = parts.rbegin(); p != parts.rend(); ++p) {
    if (p->kind == ci_virtual_base && is_always_base) continue;
    check_destructor(p->type, destructor->symbol->position, p->kind != ci_field);
    il_routine* routine = destructor_of(p->type);
    if (!routine) continue;
    p->init = alloc_dynamic_init(dik_none);
    p->init->destructor = routine;
    add_to_list(*p);
  }
  dump_parts(destructor, "destructor", "destructor");
}

} // namespace fe
