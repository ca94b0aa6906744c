/*
 * Writes IL records as indented text for debugging. An il_display gathers the text in one string;
 * its methods append to it and call each other as the IL nests: declarations lead to types,
 * variables and routines, routines to statements, and statements to expressions and
 * initialisations, which can lead back to statements. show_details, show_positions and show_trees
 * set how much is written and must be set before the first call. The db_ functions each fill a
 * display of their own and pass it to db_write, which sends the text to the debug output.
 */
#include "frontend/il/display.h"

#include <cinttypes>
#include <cstdio>
#include <vector>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/entity.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/il_state.h"
#include "frontend/il/source_file.h"
#include "frontend/il/text.h"
#include "frontend/il/walk.h"
#include "frontend/nesting.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// Indexed by statement kind, so the order must be that of the enumeration. statement tests the
// kind against stmk_empty, which therefore has to match the last name.
const char* const kStatementNames[] = {
    "expr", "if",           "while",       "goto",          "label", "return", "block",     "end-test-while",
    "for",  "for each",     "switch-case", "switch",        "init",  "asm",    "try-block", "microsoft-try",
    "decl", "set-vla-size", "vla-decl",    "assigned goto", "empty"};
// Indexed by the kind of a lifetime without a range check; a new kind needs its name here in the
// same place.
const char* const kLifetimeNames[] = {"global_static", "block", "block_after_label", "function_static",
                                      "expr_temporary", "try_block"};

// Modifiers are bits and can be combined; they are written in this order, so unsigned with 32-bit
// gives "unsigned 32-bit ptr to ".
constexpr struct { pointer_modifier modifier; const char* text; } kPointerModifiers[] = {
    {pm_signed, "signed "}, {pm_unsigned, "unsigned "}, {pm_32_bit, "32-bit "}, {pm_64_bit, "64-bit "}};
const char* const kLinkageNames[] = {"no", "internal", "C++", "C"};
const char* const kClassNames[] = {"class", "struct", "union"};        // by type_kind

// Valid only for the class kinds, and relies on tk_class, tk_struct and tk_union having successive
// values.
const char* class_kind_name(type_kind kind) { return kClassNames[kind - tk_class]; }

std::string qualifier_text(type_qualifier_set qualifiers) {
  text_output_control out;
  if (qualifiers) qualifiers_to_text(qualifiers, true, out);
  return out.text;
}

std::string position_text(const source_position& at) {
  return std::to_string(source_file_for_seq(at.seq).line) + "/" + std::to_string(at.column);
}

// The same program gives the same text: what has no name isn't told apart by its address.
std::string without_addresses(std::string text) {
  constexpr char kUnnamed[] = "<unnamed";
  for (size_t at = 0; (at = text.find(kUnnamed, at)) != text.npos;) {
    at += sizeof kUnnamed - 1;
    // Keeps the word and the closing bracket and removes what stands between: "<unnamed 12ab>" has
    // 5 characters cut from index 8 on and becomes "<unnamed>". If no bracket follows, the rest of
    // the text goes. The search then continues behind the cut.
    text.erase(at, text.find('>', at) - at);
  }
  return text;
}

// These are the types that type() can shorten to keyword and name, and that declarations lists
// along with typedefs.
bool is_tag(const il_type* type) { return is_class_kind(type->kind) || (type->kind == tk_integer && type->is_enum); }

} // namespace

// --- Small parts ---

il_display& il_display::name(const source_corresp* entity, il_entry_kind kind) {
  // Null is written as text and not refused, so a display of half-built IL gets past an entity
  // that isn't set yet.
  if (!entity) return add("<null>");
  text_output_control out;
  out.debug_form = true;
  entry_name_to_text(entity, kind, out);
  return add(without_addresses(out.text));
}

il_display& il_display::c_type(const il_type* type) {
  if (!type) return add("<null pointer>");
  text_output_control out;
  type_to_text(type, out);
  return add(without_addresses(out.text));
}

il_display& il_display::c_expr(const il_expr_node* expr) {
  text_output_control out;
  out.debug_form = true;
  expr_to_text(expr, out);
  return add(without_addresses(out.text));
}

// Adds nothing when positions aren't wanted or the position isn't set, so callers needn't test
// either.
void il_display::position(const char* before, const source_position& at) {
  if (show_positions && at) add(before).add(position_text(at));
}

void il_display::constant(const il_constant* constant) {
  if (!constant) {
    add("<NULL constant>");
    return;
  }
  const bool is_parameter =
      constant->kind == ck_template_param && constant->template_param_constant_kind == tpck_param;
  if (show_details && is_parameter) add("template-param#(").add(constant->tp_position).add(") ");
  text_output_control out;
  out.debug_form = true;
  constant_to_text(constant, false, out);
  add(without_addresses(out.text));
  // The text of an enumerator is its name, so the value is added: "red (= 1)".
  if (show_details && constant->kind == ck_integer && constant->name)            // an enumerator
    add(" (= ").add(std::to_string(constant->integer_value)).add(")");
}

// --- Types ---

void il_display::type(const il_type* type, bool abbreviated) {
  if (!type) {
    add("<null pointer>");
    return;
  }
  // The shortened form ends the recursion. A struct with a pointer to itself is written in full
  // once; its field leads to the pointer, which asks for the struct with abbreviated set and gets
  // only keyword and name. Nested calls must therefore pass true.
  if (abbreviated && is_tag(type)) {
    add(type->kind == tk_integer ? "enum" : class_kind_name(type->kind)).add(" ").name(type, iek_type);
    // An underlying type of int goes without saying; any other is named after the enumeration.
    if (type->kind == tk_integer && type->integer_kind != ik_int)
      add(" (").add(integer_kind_name(type->integer_kind)).add(")");
    return;
  }
  switch (type->kind) {
    case tk_error: add("<error type>"); break;
    case tk_void: add("void"); break;
    case tk_integer:
      // These types are integers with a mark, so the marks are asked before the integer kind;
      // otherwise wchar_t would appear as the integer type beneath it.
      add(type->is_wchar_t    ? "wchar_t"
          : type->is_char16_t ? "char16_t"
          : type->is_char32_t ? "char32_t"
          : type->is_bool     ? "bool"
                              : integer_kind_name(type->integer_kind));
      if (type->is_enum) add(" enum");
      break;
    case tk_float: case tk_imaginary: case tk_complex:
      add(float_kind_name(type->float_kind));
      if (type->kind != tk_float) add(type->kind == tk_complex ? " _Complex" : " _Imaginary");
      break;
    case tk_pointer:
      if (type->based_variable) add("based(").name(type->based_variable, iek_variable).add(") ");
      // Tests each bit in turn, as a pointer can carry several modifiers.
      for (const auto& [modifier, text] : kPointerModifiers)
        if (type->pointer_modifier & modifier) add(text);
      add(type->is_rvalue_reference ? "rvalue ref to "
          : type->is_reference      ? "ref to "
                                    : "ptr to ");
      // The parameter hides the method of the same name, so the recursive calls need this->.
      this->type(type->pointed_type, true);
      break;
    case tk_routine: routine_type(type); break;
    case tk_array:
      add("array [");
      if (type->is_static_param) add("static ");
      // The forms without a known number come first. A bound of 0 is written only if the source
      // has it: int a[] gives "array [] of int", int a[0] gives "array [0] of int".
      if (type->bound_is_dependent_constant) add("**DEPENDENT**");
      else if (type->bound_is_expr) add("**EXPR**");
      else if (type->is_vla) add("*");
      else if (type->array_bound || type->bound_was_written) add(type->array_bound);
      add("] of ");
      this->type(type->element_type, true);
      break;
    case tk_class: case tk_struct: case tk_union: class_type(type); break;
    case tk_typeref:
      // A typeref with qualifiers shows just these, followed by the type it refers to; the name
      // and the marks are for those without.
      if (type->qualifiers) {
        add(qualifier_text(type->qualifiers));
      } else {
        add("typeref ");
        if (type->name) add("\"").name(type, iek_type).add("\" ");
        if (type->is_decltype) add("decltype ");
        if (type->is_underlying_type) add("__underlying_type ");
        if (type->is_typeof) add("__typeof__ ");
        if (type->has_explicit_alignment) add("aligned(").add(type->alignment).add(") ");
      }
      this->type(type->referenced_type, true);
      break;
    case tk_vector:
      add("vector of ");
      this->type(type->element_type, true);
      add(" (size = ").add(type->element_count).add(")");
      break;
    case tk_ptr_to_member:
      add("ptr-to-member of ");
      this->type(type->member_type, true);
      add(" of type ");
      this->type(type->member_class_type, true);
      break;
    case tk_template_param:
      add("template-param");
      if (type->template_param_kind == tpk_unknown) add(" <unknown-type>");
      // A level of -1 stands for auto. Otherwise level and position are given, so the second
      // parameter of a template can be told from one with the same name further out.
      if (type->template_param_kind == tpk_position) {
        const il_template_param_type_supplement& place = *type->template_param_supplement;
        if (place.level == -1) add(" auto");
        else add("#(").add(std::to_string(place.level)).add(",").add(place.position).add(")");
      }
      add(" ").name(type, iek_type);
      break;
    case tk_nullptr: add(type->is_incomplete ? "managed nullptr type" : "std::nullptr_t"); break;
    case tk_unknown: add("<unknown type>"); break;
    default: add("<bad type kind>"); break;
  }
}

// The type must be tk_routine itself, not a typedef of one, because the supplement is read without
// a test.
void il_display::routine_type(const il_type* type) {
  const il_routine_type_supplement* supplement = type->routine_supplement;
  if (show_details) {
    add(calling_convention_name(supplement->calling_convention));
    if (supplement->linkage == lk_c) add("(C linkage) ");
  }
  add("function(");
  if (!supplement->is_prototyped) add("<unprototyped>");
  if (show_details && supplement->this_class) {
    add("this: ").name(supplement->this_class, iek_type);
    // The comma depends on whether something follows, be it a parameter or the ellipsis.
    if (supplement->param_types || supplement->has_ellipsis) add(", ");
  }
  for (const il_param_type* param = supplement->param_types; param; param = param->next) {
    add(qualifier_text(param->qualifiers));
    this->type(param->type, true);
    if (show_details && param->default_arg) add(" (= ").c_expr(param->default_arg).add(")");
    // For (int, ...) the last parameter has no next, but has_ellipsis still brings the comma, and
    // "..." follows after the loop.
    if (param->next || supplement->has_ellipsis) add(", ");
  }
  if (supplement->has_ellipsis) add("...");
  add(") ");
  if (show_details) add(qualifier_text(supplement->this_qualifiers));
  add("returning ");
  this->type(type->return_type, true);
}

// A base as the class holds it: by its place, or by that of a pointer to it.
void il_display::base_class(const il_base_class* base) {
  add("\n  [[ ").add(base->is_virtual ? "virtual " : "");
  // The access comes from the first derivation in the list; a base without derivations is shown
  // without one.
  if (base->derivations) add(kAccessNames[base->derivations->access]).add(" ");
  add("base class ");
  name(base->type, iek_type);
  if (base->is_optimized_empty) add(" (opt)");
  // A virtual base has no fixed place relative to the class, so the offset of the pointer to it is
  // shown, with the base that holds this pointer if there is one. The bracket opened in either
  // branch is closed below.
  if (base->is_virtual) {
    add(" (pointer offset = ").add(base->vbase_pointer_offset);
    if (base->vbase_pointer_holder) add(", in ").name(base->vbase_pointer_holder->type, iek_type);
  } else {
    add(" (offset = ").add(base->offset);
  }
  add(") ]]");
}

void il_display::field(const il_field* field) {
  add("\n  ");
  // C has no access, so nothing is written for it there.
  if (is_cplusplus()) add(kAccessNames[field->access]).add(" ");
  add("field \"").name(field, iek_field).add("\"");
  if (field->is_mutable) add(", mutable");
  add(", type = ");
  type(field->type, true);
  add(", offset = ").add(field->offset);
  // Joins the bit position to the byte offset: byte 4, bit 3, width 2 reads "offset = 4+3, size =
  // 2 bits".
  if (field->is_bit_field)
    add("+").add(field->bit_offset).add(", size = ").add(field->bit_size).add(field->bit_size == 1 ? " bit" : " bits");
}

// Writes the whole layout. The supplement may be null in a class that isn't complete, and the
// parts that can meet such a class test for it; a class with is_dynamic or has_virtual_bases set
// must have one.
void il_display::class_type(const il_type* type) {
  const il_class_type_supplement* supplement = type->class_supplement;
  add(class_kind_name(type->kind)).add(" ");
  if (show_details && supplement && supplement->original_kind != type->kind)             // since it was lowered
    add("[orig: ").add(class_kind_name(supplement->original_kind)).add("] ");
  name(type, iek_type);
  if (!supplement) add(" (missing class type supplement)");
  if (type->is_incomplete) add(" (undefined)");
  if (type->is_abstract) add(" (abstract)");
  if (supplement && supplement->anonymous_kind)
    add(supplement->anonymous_kind == 1 ? " (anonymous, var)" : " (anonymous, field)");
  add(" {");
  const il_base_class* bases = supplement ? supplement->base_classes : nullptr;
  // Writes the title in front of the first base that passes the filter and then empties it, so a
  // class with no such base gets no heading. The same list of bases is run through several times
  // with different filters.
  const auto list = [&](const char* title, auto is_listed, auto show) {
    for (const il_base_class* base = bases; base; base = base->next) {
      if (!is_listed(base)) continue;
      add(title);
      title = "";
      show(base);
    }
  };
  const auto show_base = [this](const il_base_class* base) { base_class(base); };
  // Direct bases come in two groups around the fields: those that aren't virtual before them, the
  // virtual ones after.
  list("", [](const il_base_class* base) { return base->is_direct && !base->is_virtual; }, show_base);
  for (const il_field* f = type->first_field; f; f = f->next) field(f);
  list("", [](const il_base_class* base) { return base->is_direct && base->is_virtual; }, show_base);
  if (type->is_dynamic) {
    add("\n  byte offset for virtual function table ptr = ").add(supplement->vtbl_pointer_offset);
    if (supplement->primary_base) add(", in ").name(supplement->primary_base->type, iek_type);
  }
  const auto show_place = [this](const il_base_class* base) {
    add("\n    ").name(base->type, iek_type).add(", at offset ").add(base->offset);
    if (base->is_virtual) add(", virtual");
    if (base->is_ambiguous) add(", ambig");
    const il_base_class_derivation* way = base->derivations;
    // The wording depends on the number of ways to the base. For two ways with the steps B, A and
    // C, A the line goes on ", paths = ==>B==>A; ==>C==>A", and a preferred way is marked behind
    // its last step.
    add(!way ? ", null derivation" : way->next ? ", paths = " : ", path = ");
    for (; way; way = way->next) {
      for (const il_derivation_step* step = way->path; step; step = step->next)
        add("==>").name(step->base_class->type, iek_type);
      if (way->is_preferred) add(" (pref'd)");
      if (way->next) add("; ");
    }
  };
  // The two lists overlap: a virtual base that is also indirect appears in both.
  list("\n  collected virtual base classes:", [](const il_base_class* base) { return base->is_virtual; }, show_place);
  list("\n  indirect base classes:", [](const il_base_class* base) { return !base->is_direct; }, show_place);
  if (show_details && supplement && supplement->class_scope) members(supplement);
  add("\n} : size = ").add(type->size).add(", alignment = ").add(type->alignment);
  // When such a class is itself a base, its virtual bases are placed by the complete object, so
  // its size without them is worth knowing too.
  if (type->has_virtual_bases)
    add("; w/o virtuals: size = ")
        .add(supplement->size_without_virtual_bases)
        .add(", alignment = ")
        .add(supplement->alignment_without_virtual_bases);
}

// What a class's objects don't hold.
void il_display::members(const il_class_type_supplement* supplement) {
  const il_scope* scope = supplement->class_scope;
  // Shared by variables and routines, which differ in the words around the quoted name.
  const auto member = [&](const source_corresp* entity, il_entry_kind kind, const char* what) {
    add(what).add(" \"").name(entity, kind).add("\" (").add(kLinkageNames[entity->linkage]).add(" linkage)");
  };
  if (scope->variables.first) add("\n  static data members:");
  for (const il_variable* v = scope->variables; v; v = v->next) {
    add("\n    ").add(kAccessNames[v->access]);
    member(v, iek_variable, " static data member");
    add(", sc_").add(kStorageNames[v->storage_class]).add(", type = ");
    type(v->type, true);
  }
  if (scope->routines.first)
    add("\n  member functions (highest virtual func number = ")
        .add(supplement->highest_virtual_function_number)
        .add("):");
  for (const il_routine* r = scope->routines; r; r = r->next) {
    add("\n    ").add(kAccessNames[r->access]);
    // Being static is read from the type: a member function without a this class has no object to
    // work on. The type can be a typedef, so references are skipped first.
    if (!skip_typerefs(r->type)->routine_supplement->this_class) add(" static");
    if (r->is_pure_virtual) add(" pure");
    if (r->is_virtual) add(" virtual (").add(r->virtual_function_number).add(")");
    member(r, iek_routine, " member function");
    add(r->is_inline ? ", inline" : "").add(", sc_").add(kStorageNames[r->storage_class]).add(", type = ");
    type(r->type, true);
  }
  if (scope->using_decls.first) add("\n  using decls:");
  for (const il_using_decl* u = scope->using_decls; u; u = u->next) {
    // The entity can be of any kind, so the common part with its name is found through
    // entity_kind.
    const source_corresp* entity = source_corresp_of_entry(u->entity, u->entity_kind);
    add("\n    ").add(kAccessNames[u->access]).add(" \"").add(entity ? entity->name : nullptr).add("\" = ");
    add(il_entry_kind_name(u->entity_kind)).add(" ").name(entity, u->entity_kind);
  }
}

// --- Expressions ---

void il_display::value(const char* label, const il_expr_node* expr, int indent) {
  // Writes the label on a line of its own and the tree two columns further in; without an
  // expression only the label appears.
  blanks(indent).add(label).add("\n");
  if (expr) expression(expr, indent + 2);
}

// A long sum nests in its first operands, so those aren't reached by recursion.
void il_display::expression(const il_expr_node* expr, int indent) {
  // Nodes still to be written, each with its indentation, the next one at the back.
  struct pending { const il_expr_node* expr; int indent; };
  std::vector<pending> rest{{expr, indent}};
  auto push_list = [&](const il_expr_node* first, int at) {
    size_t begin = rest.size();
    // Each insertion goes to the same place, so the list ends up reversed: a, b, c is stored as c,
    // b, a, and a is taken first. What was waiting before stays below and comes after all three.
    for (; first; first = first->next) rest.insert(rest.begin() + begin, {first, at});
  };
  while (!rest.empty()) {
    // Copied out before the pop, and needed after it: the cases below push onto the vector, which
    // may move its storage.
    auto [node, at] = rest.back();
    rest.pop_back();
    blanks(at);
    if (node->is_pack_expansion) add("[pack expansion] ");
    if (node->is_lvalue) add("[lvalue] ");
    // Ends the line, so each case that uses it must call it last, before anything below the node
    // is written.
    auto typed = [&](const char* label) { add(label).c_type(node->type).add("\n"); };
    switch (node->kind) {
      case enk_error: add("error node\n"); break;
      case enk_operation:
        add("operator: ").add(node->op == eok_last ? "last" : expr_operator_symbol(node->op));
        if (node->op == eok_vector_proj) add(node->vector_selector);
        typed(", result type: ");
        push_list(node->operands, at + 2);
        break;
      case enk_constant:
        add("constant: value = ");
        constant(node->constant);
        typed(", type: ");
        // Done by a direct call and not pushed, so that the source of the constant stands right
        // under it.
        if (node->constant->expr) value("from:", node->constant->expr, at + 2);
        break;
      case enk_variable: add("variable: name = ").name(node->variable, iek_variable); typed(", node type: "); break;
      case enk_field: add("field ").name(node->field, iek_field).add("\n"); break;
      case enk_temp_init:
        // The node that makes a temporary must have an initialisation; the one that reads it,
        // enk_reuse_value, goes through initialization, which accepts null.
        typed("temp init, result type: ");
        dynamic_init(node->dynamic_init, at + 2);
        break;
      case enk_object_lifetime:
        add("object lifetime:\n");
        rest.push_back({node->lifetime_expr, at + 2});
        break;
      case enk_sizeof:
        if (node->operand_is_type) {
          add("sizeof: type = ").c_type(node->type_operand).add("\n");
        } else {
          add("sizeof: expr =\n");
          rest.push_back({node->expr_operand, at + 2});
        }
        break;
      case enk_statement:
        add("statement\n");
        statements(node->statement, at + 2);
        break;
      case enk_reuse_value:
        add("reuse value, dynamic init with\n");
        initialization(node->dynamic_init, at + 2);
        break;
      case enk_routine: add("routine: ").add(node->routine->name ? node->routine->name : "<unnamed>").add("\n"); break;
      case enk_type_operand: add("type_operand: type = ").c_type(node->type_operand).add("\n"); break;
      case enk_builtin_operation:
        add("builtin operation: ").add(builtin_operation_name(node->builtin_operation_kind));
        typed(", result type: ");
        push_list(node->builtin_operands, at + 2);
        break;
      case enk_new_delete: {
        const il_new_delete_supplement& n = *node->new_delete;
        add(n.is_new ? "new: routine = " : "delete: routine = ").name(n.routine, iek_routine);
        add(", type = ").c_type(n.type).add("\n");
        // Arguments are written at once by recursion. Pushed, they would appear only after the
        // initialisation, which is written in the same step.
        for (const il_expr_node* argument = n.args; argument; argument = argument->next) expression(argument, at + 2);
        initialization(n.dynamic_init, at + 2);
        break;
      }
      case enk_gcnew:
        add("gcnew: type = ").c_type(node->gcnew->type).add("\n");
        if (node->gcnew->dimension_lengths) blanks(at + 2).add("dimension lengths:\n");
        // As with the arguments of new, recursion keeps the lengths ahead of the initialisation.
        for (const il_expr_node* length = node->gcnew->dimension_lengths; length; length = length->next)
          expression(length, at + 4);
        initialization(node->gcnew->dynamic_init, at + 2);
        break;
      case enk_throw:
        // Without a supplement there is no type or initialisation to show, only the rethrow.
        if (!node->throw_supplement) {
          add("rethrow\n");
          break;
        }
        add("throw: type = ").c_type(node->throw_supplement->type).add(", dynamic_init =\n");
        initialization(node->throw_supplement->dynamic_init, at + 2);
        break;
      case enk_condition:
        add("condition: ").scope(node->condition->scope);
        add("\n");
        initialization(node->condition->dynamic_init, at + 2);
        // Can be pushed, since nothing of this node is written after it; being on top, it comes
        // next.
        if (node->condition->expr) rest.push_back({node->condition->expr, at + 2});
        break;
      case enk_typeid:
        if (node->operand_is_type) {
          add("typeid: type = ").c_type(node->type_operand).add("\n");
        } else {
          add("typeid: expr =\n");
          rest.push_back({node->expr_operand, at + 2});
        }
        break;
      case enk_sizeof_pack: add("sizeof pack\n"); break;
      case enk_address_of_ellipsis: add("address of ellipsis\n"); break;
      case enk_result_of_overriding_function: add("result of overriding function\n"); break;
      default: add("<bad expr kind>\n"); break;
    }
  }
}

// Gives each element a line of its own, and nested aggregates a further indentation. The aggregate
// must not be null, though it may be empty, which writes nothing.
void il_display::aggregate(const il_constant* aggregate, int indent) {
  nesting_level guard;
  for (const il_constant* element = aggregate->first_element; element; element = element->next) {
    blanks(indent);
    if (element->kind == ck_designator) {
      constant(element);
      add("\n");
    } else if (element->kind == ck_aggregate) {
      add("aggregate (").c_type(element->type).add("):\n");
      this->aggregate(element, indent + 2);
    } else if (element->kind == ck_dynamic_init) {
      add("dynamic-init:\n");
      dynamic_init(element->dynamic_init, indent + 2);
    } else if (element->kind == ck_init_repeat && element->repeated_constant->kind == ck_aggregate) {
      // Only a repeated aggregate is opened up like this, once, with the count in front. Any other
      // repeated constant fits on one line and is left to the last branch.
      add(element->repeat_count).add(" repetitions of\n");
      this->aggregate(element->repeated_constant, indent + 2);
    } else {
      constant(element);
      add("\n");
    }
  }
}

void il_display::initialization(const il_dynamic_init* init, int indent) {
  // Stands in front of dynamic_init where a node may have no initialisation, as dynamic_init reads
  // its argument at once.
  if (init) dynamic_init(init, indent);
  else blanks(indent).add("<null dynamic init>\n");
}

// Ends the line, too.
void il_display::destruction(const il_dynamic_init* init, const char* before) {
  // A destructor that runs only when an exception passes is marked EH-dtor, so it isn't taken for
  // one at the normal end of the lifetime.
  if (init->destructor)
    add(before).add(init->destroys_on_exception_only ? "EH-dtor: " : "dtor: ").name(init->destructor, iek_routine);
  add("\n");
}

// Each kind must end its own line, either through destruction or with a line break; what lies
// below then starts with blanks.
void il_display::dynamic_init(const il_dynamic_init* init, int indent) {
  blanks(indent);
  if (init->variable) add("variable: \"").name(init->variable, iek_variable).add("\", ");
  switch (init->kind) {
    case dik_none: add("<none>"), destruction(init, "; "); break;
    case dik_zero: add("<zero>"), destruction(init, "; "); break;
    case dik_constant: constant(init->constant), destruction(init, "; "); break;
    case dik_expression: case dik_call_returning_class_via_cctor:
      // The short form puts the expression on the same line as C text; the tree form needs lines
      // of its own.
      if (!show_trees) {
        add("expression: ").c_expr(init->expr).add("\n");
        break;
      }
      add("expression:\n");
      expression(init->expr, indent + 2);
      break;
    case dik_nonconstant_aggregate:
      add("nonconstant aggregate:\n");
      aggregate(init->constant, indent + 2);
      break;
    case dik_bitwise_copy: add("<bitwise copy>"), destruction(init, "; "); break;
    case dik_constructor:
      add("ctor: ").add(init->is_value_init ? "(value initialization) " : "").name(init->constructor, iek_routine);
      // Ends the line of the constructor, so the arguments can follow below it.
      destruction(init, ", ");
      if (init->ctor_args) blanks(indent).add("ctor args =\n");
      for (const il_expr_node* argument = init->ctor_args; argument; argument = argument->next) {
        if (show_trees) expression(argument, indent + 2);
        else blanks(indent + 2).c_expr(argument).add("\n");
      }
      break;
    default: add("***BAD DYNAMIC INIT KIND***\n"); break;
  }
}

// --- Entities ---

void il_display::variable(const il_variable* variable, int indent) {
  blanks(indent).add("variable ").name(variable, iek_variable).add(": ").c_type(variable->type);
  add(", ").add(kStorageNames[variable->storage_class]);
  // Each case ends the line that was begun above. For initk_dynamic the initialisation follows on
  // lines of its own, if it is there.
  switch (variable->init_kind) {
    case initk_none: add("\n"); break;
    case initk_zero: add(", zero init\n"); break;
    case initk_local_static: add(", local static initialization\n"); break;
    case initk_static:
      add(", static init: ");
      constant(variable->initializer);
      add("\n");
      break;
    case initk_dynamic:
      add(", dynamic init:\n");
      if (variable->dynamic_initializer) dynamic_init(variable->dynamic_initializer, indent + 2);
      break;
  }
}

void il_display::routine(const il_routine* routine, int indent) {
  blanks(indent).add("function ").add(routine->name).add(": ").add(routine->is_kernel ? "kernel " : "");
  if (routine->storage_class == sc_static) add("static ");
  if (routine->is_inline) add("inline ");
  c_type(routine->type).add("\n");
  const il_scope* body = function_scope_of_routine(routine);
  // A routine without a scope is only declared, and its one line is complete.
  if (!body) return;
  for (const il_variable* parameter = body->parameters; parameter; parameter = parameter->next)
    blanks(indent + 2).add("parameter ").name(parameter, iek_variable).add(": ").c_type(parameter->type).add("\n");
  for (const il_constructor_init* init = body->constructor_inits; init; init = init->next) {
    blanks(indent + 2).add("initialises ");
    // A kind of 2 initialises a field; with any other kind the entry must have a base_class.
    if (init->kind == 2) name(init->field, iek_field);
    else c_type(init->base_class->type);
    add(":\n");
    if (init->dynamic_init) dynamic_init(init->dynamic_init, indent + 4);
  }
  locals(body, indent + 2);
  if (body->statement) statements(body->statement, indent + 2);
}

// A scope keeps its variables in two lists, and both have to be shown.
void il_display::locals(const il_scope* scope, int indent) {
  for (const il_variable* v = scope->variables; v; v = v->next) variable(v, indent);
  for (const il_variable* v = scope->variables_2; v; v = v->next) variable(v, indent);
}

void il_display::program(const il_header_record& header) { declarations(header.primary_scope, 0); }

void il_display::declarations(const il_scope* scope, int indent) {
  for (const il_type* t = scope->types; t; t = t->next) {
    // Leaves out types that have no place in the source, and those such as pointers and arrays,
    // which appear where they are used.
    if (!t->decl_position || !(is_tag(t) || t->kind == tk_typeref)) continue;
    // Marks where this type's text begins, because its lines can be moved to the right only once
    // they are written.
    const size_t start = text.size();
    blanks(indent).add("type ");
    if (t->kind == tk_typeref) name(t, iek_type).add(" = ").c_type(t->referenced_type);
    else type(t, t->kind == tk_integer);
    // The first enumerator is introduced by a colon and the others by commas: ": red = 0, green =
    // 1".
    for (const il_constant* e = t->kind == tk_integer ? t->enumerators : nullptr; e; e = e->next)
      add(e == t->enumerators ? ": " : ", ").name(e, iek_constant).add(" = ").add(std::to_string(e->integer_value));
    // class_type begins its lines with fixed margins and knows nothing of indent, so that many
    // blanks are put behind each line break. With indent 2, a field line that begins with two
    // blanks gets four. The last line break is added afterwards and so gets none.
    for (size_t end = text.find('\n', start); indent && end != std::string::npos; end = text.find('\n', end + 1))
      text.insert(end + 1, indent, ' ');
    add("\n");
    // In C++ a class has a scope of its own, whose types, static members and functions are then
    // listed one level further in.
    if (is_class_kind(t->kind) && t->class_supplement->class_scope && is_cplusplus())
      declarations(t->class_supplement->class_scope, indent + 2);
  }
  for (const il_variable* v = scope->variables; v; v = v->next)
    if (v->decl_position) variable(v, indent);
  // Built-in functions are left out even if they have a position.
  for (const il_routine* r = scope->routines; r; r = r->next)
    if (r->decl_position && !is_builtin_routine(r)) routine(r, indent);
  for (const il_namespace* n = scope->namespaces; n; n = n->next) {
    blanks(indent).add("namespace ").name(n, iek_namespace).add("\n");
    // An alias leads to the scope of another namespace, whose contents would be listed a second
    // time.
    if (!n->is_alias) declarations(n->scope, indent + 2);
  }
}

// --- Statements ---

void il_display::statement(const il_statement* s, int indent, const char* prefix) {
  // The kind is tested before it is used as an index, so a damaged statement is shown as bad
  // instead of reading past the table.
  blanks(indent).add(prefix).add(s->kind <= stmk_empty ? kStatementNames[s->kind] : "<bad stmt kind>");
  if (show_positions) add("-stmt");
  bool has_expr = s->expr != nullptr;
  // Without trees the expression goes on the statement's own line; with them it follows after the
  // line has ended.
  if (has_expr && !show_trees) add(" ").c_expr(s->expr);
  switch (s->kind) {
    case stmk_goto: case stmk_label:
      add(" ").name(s->label, iek_label);
      if (s->object_lifetime) add(", lifetime = ").lifetime_name(s->object_lifetime);
      break;
    case stmk_switch_case:
      // A switch case without a value is the default. One with an end of range reads like "1 ...
      // 5".
      if (!s->switch_case->case_value) {
        add(" (default)");
        break;
      }
      add(" ");
      constant(s->switch_case->case_value);
      if (s->switch_case->case_range_end) {
        add(" ... ");
        constant(s->switch_case->case_range_end);
      }
      break;
    default: break;
  }
  if (s->is_unreachable) add(" (unreachable)");
  position(", at ", s->position);
  position(" -- ", s->end_position);
  add("\n");
  if (has_expr && show_trees) return expression(s->expr, indent + 4);
  if (!has_expr) return;
  // With C text on the line, the statements inside a statement expression would go unseen, so the
  // tree is searched for them and they are written below.
  expr_walk_control statement_expressions;               // they say "<expression>" on the line
  statement_expressions.pre_expr_callback = [&](il_expr_node* node, expr_walk_control& walk) {
    if (node->kind != enk_statement) return;
    statements(node->statement, indent + 4, "({ ");
    // statements has already written what is inside, including further statement expressions;
    // going on into the node would write these again.
    walk.skip_children = true;
  };
  walk_expr_tree(s->expr, statement_expressions);
}

// Writes a list of statements and whatever is nested in each. The prefix goes before each
// statement of the list, not just the first.
void il_display::statements(const il_statement* first, int indent, const char* prefix) {
  nesting_level guard;
  for (const il_statement *s = first, *next; s; s = next) {
    // Read in advance because the case for if may send the loop to the else branch instead.
    next = s->next;
    statement(s, indent, prefix);
    int inner = indent + 2;
    switch (s->kind) {
      case stmk_if:
        if (s->body) statements(s->body, inner, "then ");
        else blanks(inner).add("then <null>\n");
        // With a statement after the if, the else branch needs a call of its own, so that the loop
        // can go on at the old indentation.
        if (s->else_statement && s->next) {
          statements(s->else_statement, inner, "else ");
        } else if (s->else_statement) {                  // a long chain of "else if" takes no more stack than one
          // As nothing follows the if, the loop itself moves on to the else branch and need not
          // come back. For if, else if, else starting at indent 0, the heads stand at 0, 2 and 4,
          // the latter two with "else ".
          next = s->else_statement;
          indent = inner;
          prefix = "else ";
        }
        break;
      case stmk_while: case stmk_end_test_while: case stmk_for_each: case stmk_switch:
        if (s->body) statements(s->body, inner);
        break;
      case stmk_for:
        // Variables of the loop come first, then its initial statement, increment and body. The
        // condition, being the statement's expr, has been handled by statement.
        if (s->for_loop->scope) locals(s->for_loop->scope, inner);
        if (s->for_loop->init_statement) statements(s->for_loop->init_statement, inner, "init ");
        if (s->for_loop->increment && show_trees) value("increment", s->for_loop->increment, inner);
        else if (s->for_loop->increment) blanks(inner).add("increment ").c_expr(s->for_loop->increment).add("\n");
        if (s->body) statements(s->body, inner);
        break;
      case stmk_block:
        // The block record and its scope are both optional; the body is shown whether or not there
        // are variables.
        if (s->block && s->block->scope) locals(s->block->scope, inner);
        if (s->body) statements(s->body, inner);
        break;
      case stmk_init: case stmk_return:
        // A return can carry an initialisation in place of an expression, as for an object built
        // directly in the result.
        if (s->dynamic_init) dynamic_init(s->dynamic_init, inner);
        break;
      case stmk_try_block:
        if (s->try_supplement->body) statements(s->try_supplement->body, inner);
        for (const il_handler* h = s->try_supplement->handlers; h; h = h->next) {
          // A handler without a parameter catches everything and is written as catch (...).
          blanks(inner).add(h->parameter ? "catch" : "catch (...)");
          position(", at ", h->position);
          add(":\n");
          if (h->parameter) variable(h->parameter, inner + 2);
          if (h->body) statements(h->body, inner + 2);
        }
        if (s->try_supplement->finally)
          blanks(inner).add("finally:\n").statements(s->try_supplement->finally, inner + 2);
        break;
      case stmk_microsoft_try: {
        const il_microsoft_try_supplement& t = *s->microsoft_try;
        if (t.body) statements(t.body, inner);
        // Both forms use one record, and the filter tells them apart: only __except has one.
        blanks(inner).add(t.except_filter ? "__except " : "__finally");
        if (t.except_filter) c_expr(t.except_filter);
        add("\n");
        if (t.handler_statement) statements(t.handler_statement, inner + 2);
        break;
      }
      case stmk_set_vla_size: value("size", s->vla_dimension->size_expr, inner); break;
      default: break;
    }
  }
}

// --- Scopes, lifetimes, files ---

void il_display::scope(const il_scope* scope) {
  if (!scope) {
    add("<null scope>");
    return;
  }
  // The number tells scopes of one kind apart; for functions, classes, enumerations and namespaces
  // the entity that owns the scope is added.
  add(scope_kind_name(scope->kind)).add(" scope ").add(std::to_string(scope->number));
  if (scope->kind == sck_function) add(" (").name(scope->assoc_routine, iek_routine).add(")");
  if (scope->kind == sck_class || scope->kind == sck_enum) add(" (").name(scope->assoc_type, iek_type).add(")");
  if (scope->kind == sck_namespace) add(" (").name(scope->assoc_namespace, iek_namespace).add(")");
}

void il_display::types_of(const il_scope* scope, int indent) {
  blanks(indent).add("Type list for ");
  this->scope(scope);
  add(":\n");
  // before starts as the first type itself, so no switch is reported there. After that, a line
  // marks each place where is_secondary differs between neighbours.
  for (const il_type *t = scope->types, *before = t; t; before = t, t = t->next) {
    if (prefix_of(t).is_secondary != prefix_of(before).is_secondary) add("***switch between translation units***\n");
    blanks(indent + 2);
    // The short form keeps one type to a line.
    type(t, true);
    add("\n");
  }
  for (const il_scope* nested = scope->nested_scopes; nested; nested = nested->next) types_of(nested, indent + 2);
}

il_display& il_display::lifetime_name(const il_object_lifetime* lifetime) {
  add(kLifetimeNames[lifetime->kind]).add(" [");
  // A scope is described in full. For anything else the entry kind is given, or "<unbound>" while
  // the lifetime isn't tied to an entry, and an expression gets a word on what it does.
  if (lifetime->assoc_kind == iek_scope) scope(static_cast<const il_scope*>(lifetime->assoc));
  else add(lifetime->assoc ? il_entry_kind_name(lifetime->assoc_kind) : "<unbound>");
  if (lifetime->assoc_kind == iek_expr_node) expression_summary(static_cast<const il_expr_node*>(lifetime->assoc));
  return add("]");
}

// Goes through nested enk_object_lifetime nodes first, because the node inside says what the
// expression is. Kinds not listed add nothing, leaving just the entry kind in front.
void il_display::expression_summary(const il_expr_node* expr) {
  while (expr->kind == enk_object_lifetime) expr = expr->lifetime_expr;
  switch (expr->kind) {
    case enk_operation: add(" (operator ").add(expr_operator_symbol(expr->op)).add(")"); break;
    case enk_new_delete: add(expr->new_delete->is_new ? " (new)" : " (delete)"); break;
    case enk_gcnew: add(" (gcnew)"); break;
    case enk_throw: add(" (throw)"); break;
    case enk_condition: add(" (condition)"); break;
    case enk_result_of_overriding_function: add(" (result of overriding function)"); break;
    default: break;
  }
}

void il_display::lifetime_stack(const il_object_lifetime* innermost) {
  add("object_lifetime_stack:").add(innermost ? "\n" : " <empty>\n");
  // Goes outwards through the parents, so the innermost lifetime is on top.
  for (; innermost; innermost = innermost->parent_lifetime) add("  ").lifetime_name(innermost).add("\n");
}

// Follows the order in which objects would be destroyed if control left all the lifetimes now. The
// lifetime must not be null, as its list is read before the loop.
void il_display::pending_destructions(const il_object_lifetime* lifetime) {
  add("pending destructions:\n");
  const il_dynamic_init* next = lifetime->destructions;
  // In an outer lifetime the list doesn't start at destructions but at the inner one's
  // pending_init, which is where the outer list stood for it. So pending_init has to be read
  // before lifetime moves to the parent.
  for (; lifetime; next = lifetime->pending_init, lifetime = lifetime->parent_lifetime) {
    add("  --for lifetime associated with ").lifetime_name(lifetime).add(next ? ":\n" : ": <none>\n");
    // At most ten for each lifetime. With twelve, the loop stops with next at the eleventh and the
    // dots follow; with exactly ten, next is null and there are none.
    for (int room = 10; next && room--; next = next->next_destruction) dynamic_init(next, 6);
    if (next) add("      ...\n");     // a trace shows them with each object that comes
  }
}

void il_display::lifetime(const il_object_lifetime* lifetime, int indent) {
  if (!lifetime) {
    add("null object lifetime\n");
    return;
  }
  blanks(indent).lifetime_name(lifetime).add("\n");
  // The lifetime's own destructions come before its children, each child being written with all
  // that lies below it.
  for (const il_dynamic_init* d = lifetime->destructions; d; d = d->next_destruction) dynamic_init(d, indent + 2);
  for (const il_object_lifetime* child = lifetime->child_lifetime; child; child = child->next)
    this->lifetime(child, indent + 2);
}

// Follows the tree of inclusions: each file is shown with its range of sequence numbers, and the
// files it includes are indented below it. An empty list writes nothing.
void il_display::source_files(const il_source_file* first, int indent) {
  for (const il_source_file* file = first; file; file = file->next) {
    blanks(indent).add("Source file seq. info for: ").add(file->file_name).add("\n");
    blanks(indent).add("First_seq: ").add(file->first_seq).add(", last_seq: ").add(file->last_seq).add("\n");
    blanks(indent).add("First_line_number: ").add(file->first_line_number).add("\n");
    source_files(file->included_files, indent + 2);
  }
}

// --- To the debug output ---

void db_write(const il_display& display) { fputs(display.text.c_str(), diag.debug_output_file); }

// The two flags are independent, so either list can be had alone; without debug tracing neither is
// looked at.
void db_scope_lists(const il_scope* scope) {
  if (!trace.debug_tracing) return;
  il_display lines;
  if (debug_flag_is_set("dump_type_lists")) lines.types_of(scope, 0);
  if (debug_flag_is_set("dump_lifetimes")) {
    lines.text += "Object lifetime for ";
    lines.scope(scope);
    lines.text += ":\n";
    lines.lifetime(scope->object_lifetime, 0);
  }
  db_write(lines);
}

// The marker lines are added to the text directly, so the whole dump is passed on in a single
// write.
void db_expression(const il_expr_node* expr) {
  il_display display;
  display.text = "*** start of expression ***\n";
  display.expression(expr, 0);
  display.text += "*** end of expression ***\n";
  db_write(display);
}

void db_statement(const il_statement* statement) {
  il_display display;
  // Adds "-stmt" to the statement names, and start and end positions where they are set.
  display.show_positions = true;
  display.statements(statement, 0);
  db_write(display);
}

void db_type(const il_type* type) {
  il_display display;
  // Brings in calling conventions, default arguments and the members of classes, which the listing
  // of a program leaves out unless asked.
  display.show_details = true;
  display.type(type);
  db_write(display);
}

void db_constant(const il_constant* constant) {
  il_display display;
  // Adds the position of a template parameter and the value behind an enumerator's name.
  display.show_details = true;
  display.constant(constant);
  db_write(display);
}

} // namespace fe
