#include "frontend/il/verify.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "frontend/diagnostics/report.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/il_state.h"
#include "frontend/il/region.h"
#include "frontend/il/text.h"
#include "frontend/il/tree_walk.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// --- Operands: each function is named in operators.def and says whether its promise holds ---

bool same_type(il_type* a, il_type* b) {
  return is_error_type(a) || is_error_type(b) || f_identical_types(a, b, idf_ignore_qualifiers);
}
bool same_type(const il_expr_node* a, const il_expr_node* b) { return same_type(a->type, b->type); }

il_type* pointed_type_of(const il_expr_node* pointer) {
  il_type* type = skip_typerefs(pointer->type);
  return type->kind == tk_pointer ? type->pointed_type : nullptr;
}

bool has_operands(const il_expr_node* node, int count) {
  const il_expr_node* operand = node->operands;
  for (; operand && count; --count) operand = operand->next;
  return !operand && !count;
}

struct operand_promises {
  static bool any(const il_expr_node*) { return true; }
  static bool one(const il_expr_node* node) { return has_operands(node, 1); }
  static bool two(const il_expr_node* node) { return has_operands(node, 2); }
  static bool same(const il_expr_node* node) { return one(node) && same_type(node, node->operands); }
  static bool object(const il_expr_node* node) { return same(node) && node->operands->is_lvalue; }
  static bool same_two(const il_expr_node* node) {
    return two(node) && same_type(node, node->operands) && same_type(node, node->operands->next);
  }
  static bool product(const il_expr_node* node) {          // a factor of i needs no conversion: 2.0f * 1.0fi
    if (!two(node)) return false;
    il_type *a = skip_typerefs(node->operands->type), *b = skip_typerefs(node->operands->next->type);
    if (!is_imaginary_type(a) && !is_imaginary_type(b)) return same_two(node);
    return a->float_kind == b->float_kind && is_imaginary_type(node->type) == (a->kind != b->kind);
  }
  static bool comparison(const il_expr_node* node) {
    return two(node) && same_type(node->operands, node->operands->next);
  }
  static bool shift(const il_expr_node* node) { return two(node) && same_type(node, node->operands); }
  static bool last(const il_expr_node* node) { return two(node) && same_type(node, node->operands->next); }
  static bool assignment(const il_expr_node* node) { return same_two(node) && node->operands->is_lvalue; }
  static bool update(const il_expr_node* node) {
    return two(node) && same_type(node, node->operands) && node->operands->is_lvalue;
  }
  static bool choice(const il_expr_node* node) {
    const auto fits = [&](const il_expr_node* arm) { return arm->kind == enk_throw || same_type(node, arm); };
    return has_operands(node, 3) && fits(node->operands->next) && fits(node->operands->next->next);
  }

  // Pointers. They come first, also in "1 + p".
  static bool address(const il_expr_node* node) {
    return one(node) && pointed_type_of(node) && node->operands->is_lvalue;
  }
  static bool reference(const il_expr_node* node) { return one(node) && is_reference_type(node->type); }
  static bool pointee(const il_expr_node* node) { return one(node) && pointed_type_of(node->operands); }
  static bool elements(const il_expr_node* node) {
    return one(node) && is_pointer_type(node->type) && is_array_type(node->operands->type);
  }
  static bool offset(const il_expr_node* node) { return two(node) && same_type(node, node->operands); }
  static bool difference(const il_expr_node* node) {
    return two(node) && is_pointer_type(node->operands->type) && is_pointer_type(node->operands->next->type);
  }
  static bool subscript(const il_expr_node* node) { return two(node) && is_pointer_type(node->operands->type); }
  static bool selection(const il_expr_node* node) {
    if (!two(node) || node->operands->next->kind != enk_field) return false;
    il_type* object = node->op == eok_dot_field ? node->operands->type : pointed_type_of(node->operands);
    return object && is_class_type(object);
  }
  static bool call(const il_expr_node* node) {
    il_type* function = node->operands ? pointed_type_of(node->operands) : nullptr;
    if (!function || !is_function_type(function)) return false;
    const il_routine_type_supplement* promised = skip_typerefs(function)->routine_supplement;
    const il_expr_node* argument = node->operands->next;
    for (const il_param_type* param = promised->param_types; param; param = param->next, argument = argument->next)
      if (!argument || !same_type(argument->type, param->type)) return !promised->is_prototyped;
    return !argument || promised->has_ellipsis || !promised->is_prototyped;
  }
};

struct operator_row { bool (*promise)(const il_expr_node*); bool cplusplus_only; };
constexpr bool C = false, CPP = true;
constexpr operator_row kOperators[] = {
#define FE_OPERATOR(value, name, symbol, operands, language) {operand_promises::operands, language},
#include "frontend/il/operators.def"
#undef FE_OPERATOR
};

// --- What only C++ has ---

// A kernel's variables in local memory stay what the parser makes of them: references to what its caller reserves.
bool is_kernel_variable_type(const il_type* reference) {
  address_space_code space = address_space_of(type_qualifiers(reference->pointed_type, false));
  return space == as_local || space == as_region;
}

bool is_cplusplus_only(const il_type* type) {
  switch (type->kind) {
    case tk_pointer: return type->is_reference && !is_kernel_variable_type(type);
    case tk_class: case tk_struct: case tk_union: return type->class_supplement->base_classes;
    case tk_ptr_to_member: case tk_template_param: case tk_nullptr: return true;
    default: return false;
  }
}

bool is_cplusplus_only(const il_expr_node* node) {
  switch (node->kind) {
    case enk_operation: return kOperators[node->op].cplusplus_only;
    case enk_new_delete: case enk_gcnew: case enk_throw: case enk_condition: case enk_typeid:
    case enk_sizeof_pack: case enk_result_of_overriding_function:
      return true;
    default: return false;
  }
}

bool is_cplusplus_only(void* entry, il_entry_kind kind) {
  switch (kind) {
    case iek_type: return is_cplusplus_only(static_cast<il_type*>(entry));
    case iek_expr_node: return is_cplusplus_only(static_cast<il_expr_node*>(entry));
    case iek_constant: {
      constant_kind constant = static_cast<il_constant*>(entry)->kind;
      return constant == ck_ptr_to_member || constant == ck_template_param;
    }
    case iek_statement: {
      statement_kind statement = static_cast<il_statement*>(entry)->kind;
      return statement == stmk_for_each || statement == stmk_try_block;
    }
    case iek_dynamic_init: return static_cast<il_dynamic_init*>(entry)->kind == dik_constructor;
    case iek_namespace: case iek_using_decl: case iek_base_class: case iek_constructor_init: return true;
    default: return false;
  }
}

// --- The check ---

struct record_shape {
  size_t size = 0;
  ptrdiff_t next = -1;                 // where its own `next` lies; it belongs to the list that it is in
};

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"      // it works for all that has a single base
template <class Record> constexpr record_shape shape_of(decltype(Record::next)*) {
  return {sizeof(Record), offsetof(Record, next)};
}
#pragma GCC diagnostic pop
template <class Record> constexpr record_shape shape_of(...) { return {sizeof(Record)}; }

struct record_shapes {
  record_shape of_kind[iek_last];
  constexpr record_shapes() : of_kind() {
#define FE_EACH(name) of_kind[iek_##name] = shape_of<il_##name>(nullptr);
#include "frontend/il/each_record.def"
  }
};
constexpr record_shapes kRecordShapes;

class verifier {
 public:
  explicit verifier(il_form form) : form_(form) {
    control_.filter_callback = [this](void* entry, il_entry_kind kind) { return !enter(entry, kind); };
  }

  il_fault run() {
    append_pointers_of(il.header, pointers_);
    check_pointers(il.header.primary_scope, iek_scope);
    if (fault_.what.empty()) walk_file_scope_il(control_);
    for (size_t region = 2; region < regions.table.size(); ++region) {
      const il_scope* body = regions.table[region].scope;
      if (!body) continue;
      result_ = skip_typerefs(body->assoc_routine->type)->return_type;
      if (!takes_what_its_type_says(body)) fail(body->assoc_routine, iek_routine, "has other parameters than its type");
      walk_routine_scope_il(region, control_);
    }
    for (const reference& r : references_)
      if (!owned_.count(r.to)) fail(r.from, r.from_kind, "names a " + text(r.kind) + " that is in no list");
    if (fault_.what.empty())
      for (void* entry : in_order_) check_table(entry, owned_[entry]);
    return fault_;
  }

 private:
  static bool takes_what_its_type_says(const il_scope* body) {
    const il_routine_type_supplement& type = *skip_typerefs(body->assoc_routine->type)->routine_supplement;
    const il_param_type* expected = type.param_types;
    const il_variable* parameter = body->parameters;
    for (; expected && parameter; expected = expected->next) parameter = parameter->next;
    return (!expected && !parameter) || !type.is_prototyped;
  }

  struct reference { void* to; il_entry_kind kind; void* from; il_entry_kind from_kind; };

  static std::string text(il_entry_kind kind) { return il_entry_kind_name(kind); }

  void fail(void* entry, il_entry_kind kind, const std::string& what) {
    if (!fault_.what.empty()) return;
    text_output_control out;
    out.debug_form = true;
    if (kind == iek_expr_node) {
      auto* node = static_cast<il_expr_node*>(entry);
      fault_.at = node->operator_position ? node->operator_position : node->start_position;
      expr_to_text(node, out);
    } else if (kind == iek_statement) {
      fault_.at = static_cast<il_statement*>(entry)->position;
    } else if (kind == iek_type) {
      type_to_text(static_cast<il_type*>(entry), out);
    } else if (source_corresp* named = source_corresp_of_entry(entry, kind)) {
      fault_.at = named->decl_position;
      entry_name_to_text(named, kind, out);
    }
    fault_.what = text(kind) + " \"" + out.text + "\" " + what;
  }

  // False: it was seen before.
  bool enter(void* entry, il_entry_kind kind) {
    if (!fault_.what.empty()) return false;
    auto [known, is_new] = owned_.emplace(entry, kind);
    if (known->second != kind) fail(entry, kind, "is a " + text(known->second) + " elsewhere");
    if (!is_new) return false;
    if (kind == iek_base_class_derivation && !static_cast<il_base_class_derivation*>(entry)->is_direct)
      return false;                    // each class copies the ways to all bases of its bases: by far the most records
    in_order_.push_back(entry);
    pointers_.clear();
    append_pointers_of(entry, kind, pointers_);
    check_pointers(entry, kind);
    if (form_ == il_form::lowered && is_cplusplus_only(entry, kind)) fail(entry, kind, "should have been lowered");
    if (kind == iek_expr_node) check_expr(static_cast<il_expr_node*>(entry));
    if (kind == iek_statement) check_statement(static_cast<il_statement*>(entry));
    return fault_.what.empty();
  }

  void check_pointers(void* entry, il_entry_kind kind) {
    void* last = nullptr;
    for (const il_pointer& pointer : pointers_) {
      void* to = *pointer.place;
      switch (pointer.how) {
        case il_pointer::REF:
          if (to) references_.push_back({to, pointer.kind, entry, kind});
          break;
        case il_pointer::LIST: last = check_list(pointer, entry, kind); break;
        case il_pointer::LIST_END:
          if (to != last) fail(entry, kind, "has a list of " + text(pointer.kind) + "s with a wrong end");
          continue;
        case il_pointer::WALK: break;
        default: continue;
      }
      if (to && prefix_of(entry).is_file_scope && !prefix_of(to).is_file_scope)
        fail(entry, kind, "lasts, but points to a " + text(pointer.kind) + " in a function's body");
    }
  }

  // An element has one link, so it can be in one list only, once. Copies of a record share its lists.
  void* check_list(const il_pointer& list, void* entry, il_entry_kind kind) {
    void* first = *list.place;
    if (!first) return nullptr;
    auto [known, is_new] = lists_.emplace(list.link(first), nullptr);
    if (!is_new) return known->second;
    void* last = first;
    while (void* next = *list.link(last)) {
      if (!links_.insert(list.link(next)).second || lists_.count(list.link(next))) {
        fail(entry, kind, "lists a " + text(list.kind) + " that is in a list already");
        break;
      }
      last = next;
    }
    return lists_[list.link(first)] = last;
  }

  // Whatever looks like a pointer to a record is one, and the table has to know it. Of 32 bits, numbers look so, too.
  void check_table(void* entry, il_entry_kind kind) {
    if (sizeof(void*) < 8) return;
    pointers_.clear();
    append_pointers_of(entry, kind, pointers_);
    auto* words = static_cast<void**>(entry);
    const record_shape& shape = kRecordShapes.of_kind[kind];
    for (size_t i = 0; i < shape.size / sizeof(void*); ++i) {
      if (!words[i] || ptrdiff_t(i * sizeof(void*)) == shape.next || !owned_.count(words[i])) continue;
      auto is_here = [&](const il_pointer& pointer) { return pointer.place == words + i; };
      if (std::none_of(pointers_.begin(), pointers_.end(), is_here))
        fail(entry, kind, "has a pointer to a " + text(owned_[words[i]]) + " at byte " +
                              std::to_string(i * sizeof(void*)) + ", of which fields.def doesn't know");
    }
  }

  void check_expr(il_expr_node* node) {
    if (!node->type) return fail(node, iek_expr_node, "has no type");
    if (node->kind != enk_operation || kOperators[node->op].promise(node)) return;
    text_output_control types;
    type_to_text(node->type, types);
    types.text += " from";
    for (const il_expr_node* operand = node->operands; operand; operand = operand->next) {
      types.text += operand == node->operands ? " " : ", ";
      type_to_text(operand->type, types);
    }
    fail(node, iek_expr_node, "doesn't fit its operands: " + types.text);
  }

  void check_statement(il_statement* s) {
    auto is_condition = [&] { return s->expr && is_arithmetic_or_pointer_type(s->expr->type); };
    bool holds = true;
    switch (s->kind) {
      case stmk_expr: holds = s->expr; break;
      case stmk_if: case stmk_while: case stmk_end_test_while: holds = is_condition(); break;
      case stmk_for: holds = !s->expr || is_condition(); break;
      case stmk_switch: holds = s->expr && is_integral_type(s->expr->type); break;
      case stmk_return: holds = !s->expr || same_type(s->expr->type, result_); break;
      case stmk_goto: holds = s->label && s->label->is_defined; break;
      default: break;
    }
    if (!holds) fail(s, iek_statement, "has the wrong expression or label");
  }

  il_form form_;
  il_type* result_ = nullptr;          // of the function at hand
  il_walk_control control_;
  il_fault fault_{};
  std::unordered_map<void*, il_entry_kind> owned_;         // every record that the walks reach
  std::vector<void*> in_order_;        // the same
  std::unordered_map<void**, void*> lists_; // by the link of the first element: the last one
  std::unordered_set<void**> links_;   // of the others
  std::vector<reference> references_;
  std::vector<il_pointer> pointers_;   // of the entry at hand
};

} // namespace

il_fault find_il_fault(il_form form) { return verifier(form).run(); }

// Test programs define it, and so have the IL checked in every run that they make.
extern "C" const char vtc_check_every_step __attribute__((weak, visibility("default")));

void check_il(il_form form) {
  if (!&vtc_check_every_step) return;
  il_fault fault = find_il_fault(form);
  if (fault.what.empty()) return;
  error_position = fault.at;
  internal_error(((form == il_form::parsed ? "parsed program: " : "lowered program: ") + fault.what).c_str());
}

} // namespace fe
