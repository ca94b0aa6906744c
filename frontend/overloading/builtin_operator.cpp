#include "frontend/overloading/builtin_operator.h"

#include <algorithm>
#include <cstring>

#include "frontend/il/entity.h"
#include "frontend/il/make_type.h"
#include "frontend/il/stmt.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/overloading/display.h"
#include "frontend/overloading/user_conversion.h"
#include "frontend/types/promotion.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// What an operator takes, by letters: A numbers, a likewise but no enumeration, I integers, i likewise for what is
// changed, V vectors, W those of integers, D the distance beside a pointer, B what is true or false, E enumerations, P
// pointers, O those to objects, F those to functions, M those to members. "=": both operands become one type. "L" in
// front: the left one is changed.
struct signature_row { uint8_t operator_kind; const char *binary, *unary; };
constexpr signature_row kSignatures[] = {
    {5, "AA;OD;DO;=VV", "A;P;V"},    {6, "AA;OD;=OO;=VV", "A;V"},     {7, "AA;=VV", "O;F"},
    {8, "AA;=VV", ""},               {9, "II;=WW", ""},               {10, "II;=WW", ""},
    {11, "II;=WW", ""},              {12, "II;=WW", ""},              {13, "", "I;W"},
    {14, "", "B;V"},                 {16, "AA;=PP;=EE;=VV", ""},      {17, "AA;=PP;=EE;=VV", ""},
    {18, "LaA;OD;=VV", ""},          {19, "LaA;OD;=VV", ""},          {20, "LaA;=VV", ""},
    {21, "LaA;=VV", ""},             {22, "LiI;=WW", ""},             {23, "LiI;=WW", ""},
    {24, "LiI;=WW", ""},             {25, "LiI;=WW", ""},             {26, "II;=WW", ""},
    {27, "II;=WW", ""},              {28, "LiI;=WW", ""},             {29, "LiI;=WW", ""},
    {30, "AA;=PP;=MM;=EE;=VV", ""},  {31, "AA;=PP;=MM;=EE;=VV", ""},  {32, "AA;=PP;=EE;=VV", ""},
    {33, "AA;=PP;=EE;=VV", ""},      {34, "BB;=VV", ""},              {35, "BB;=VV", ""},
    {36, "", "La;O;V"},              {37, "", "La;O;V"},              {39, "=OM", ""},
    {42, "OD;DO", ""},               {43, "AA;=PP;=MM;=VV", ""},      {44, "AA;=PP;=EE;=VV", ""},
    {45, "AA;=PP;=EE;=VV", ""},
};

bool compares_size(uint8_t operator_kind) {              // <, >, <=, >=
  return operator_kind == 16 || operator_kind == 17 || operator_kind == 32 || operator_kind == 33;
}

// Old dialects compare other things by size.
const char* signature_of(const signature_row& row, bool is_binary) {
  if (compares_size(row.operator_kind) && opt.cfront_2_1_mode) return "AA;=PP;=MM";
  if (compares_size(row.operator_kind) && opt.microsoft_bugs && opt.microsoft_version < 1310) return "AA;=EE";
  return is_binary ? row.binary : row.unary;
}

// Scoped enumerations are no numbers: they are only compared with their like, or chosen from by switch ('S').
bool type_in_builtin_category(il_type* type, char letter) {
  if (is_scoped_enum_type(type)) return letter == 'S' || (letter == 'E' && opt.enum_overloading);
  il_type* pointee = is_pointer_type(type) ? skip_typerefs(type)->pointed_type : nullptr;
  switch (letter) {
    case 'A': return is_arithmetic_type(type);
    case 'a': return is_arithmetic_type(type) && !is_enum_type(type);
    case 'I': return is_integral_type(type);
    case 'i': return is_integral_type(type) && !is_enum_type(type);
    case 'V': return is_vector_type(type);
    case 'W': return is_vector_type(type) && is_integral_type(skip_typerefs(type)->element_type);
    case 'D': case 'S': return is_integral_type(type);
    case 'B':
      return is_arithmetic_type(type) || pointee || skip_typerefs(type)->kind == tk_ptr_to_member ||
             skip_typerefs(type)->kind == tk_nullptr;
    case 'E': return opt.enum_overloading && is_enum_type(type);
    case 'P': return pointee;
    case 'O': return pointee && !is_function_type(pointee) && !is_void_type(pointee);
    case 'F': return pointee && is_function_type(pointee);
    case 'M': return skip_typerefs(type)->kind == tk_ptr_to_member;
    default: return false;
  }
}

const char* category_name(char letter) {
  switch (letter) {
    case 'A':
    case 'a': return "arithmetic";
    case 'B': return "bool";
    case 'V':
    case 'W': return "vector";
    case 'P': return "pointer";
    case 'O': return "pointer-to-object";
    case 'F': return "pointer-to-function";
    case 'M': return "pointer-to-member";
    case 'E': return "enum";
    default: return "integer";
  }
}

il_type* result_of(const il_routine* conversion) {
  il_type* result = skip_typerefs(conversion->type)->return_type;
  return is_reference_type(result) ? skip_typerefs(result)->pointed_type : result;
}

il_type* value_of_result(const il_routine* conversion) {
  il_type* result = result_of(conversion);
  return is_array_type(result) ? make_pointer_to_pointee_type(result)
         : is_function_type(result) ? make_pointer_type(result) : rvalue_type_of(result);
}

// What is changed has to be an object: operator int &().
bool gives_changeable_object(const il_routine* conversion) {
  const il_type* result = skip_typerefs(conversion->type)->return_type;
  return is_lvalue_reference_type(result) && !(own_qualifiers(skip_typerefs(result)->pointed_type) & tq_const);
}

// The reference to a value of the type that the object converts to, so that it can be changed.
il_type* changeable_reference(const il_type* class_type, il_type* value) {
  for (const il_routine* conversion : conversion_functions(class_type))
    if (gives_changeable_object(conversion) && f_identical_types(value_of_result(conversion), value))
      return skip_typerefs(conversion->type)->return_type;
  return nullptr;
}

// The type of the category that the object converts to: of several the preferred one, else that of the function for
// objects with just these qualifiers. Null: there is none. `is_operand`: else only pointers to
// objects count, neither arrays nor functions.
il_type* type_of_conversion(const il_type* class_type, char letter, il_type* preferred, bool is_changed,
                            bool& is_ambiguous, bool is_operand = true) {
  enum { none, is_tolerated, adds_qualifiers, takes_object, is_preferred } best = none;
  il_type* chosen = nullptr;
  is_ambiguous = false;
  const type_qualifier_set given = object_qualifiers(class_type);
  for (const il_routine* conversion : conversion_functions(class_type)) {
    il_type* type = is_operand ? value_of_result(conversion) : rvalue_type_of(result_of(conversion));
    const il_routine_type_supplement& function = *skip_typerefs(conversion->type)->routine_supplement;
    const type_qualifier_set wanted = function.this_qualifiers;
    if (!reaches_object(function, class_type, true)) continue;
    const bool is_old = opt.cfront_2_1_mode && (given & ~wanted) == tq_const;
    if (!is_operand && type_in_builtin_category(type, 'F')) continue;
    if (!type_in_builtin_category(type, letter) || (given & ~wanted && !is_old)) continue;
    if (conversion->is_explicit_ctor && letter != 'B') continue;         // "!" and "&&" ask for what is true
    if (is_changed && !gives_changeable_object(conversion)) continue;
    const auto rank = is_old                                            ? is_tolerated
                      : preferred && f_identical_types(type, preferred) ? is_preferred
                      : given == (wanted & (tq_const | tq_volatile))    ? takes_object
                                                                        : adds_qualifiers;
    if (rank < best) continue;
    is_ambiguous = rank == best && (is_ambiguous || !f_identical_types(type, chosen));
    best = rank;
    chosen = type;
  }
  return chosen;
}

void report_ambiguous_conversion(operand& op, char letter) {
  if (diag_in_expr_enabled(sev_error, msg_ambiguous_conversion_to_builtin_type)) {
    diag_first_line(sev_error, msg_ambiguous_conversion_to_builtin_type, op.start_position, op.type);
    for (const il_routine* conversion : conversion_functions(op.type))
      if (type_in_builtin_category(value_of_result(conversion), letter) && !conversion->is_explicit_ctor)
        diag_supplement(msg_entity_with_type_item, conversion->symbol);
    end_diagnostic();
  }
  convert_operand_to_error(op);
}

// What two pointers both become: const Derived * and Base * are const Base *.
il_type* common_pointer(il_type* a, il_type* b) {
  if (!point_alike(a, b)) return nullptr;
  if (il_type* type = composite_pointer_type(a, b)) return type;
  il_type *to_a = pointee_of(a), *to_b = pointee_of(b);
  il_type* base = base_class_of_type(to_a, to_b) ? to_b : base_class_of_type(to_b, to_a) ? to_a : nullptr;
  type_qualifier_set both;
  const bool is_possible = base && merge_pointee_qualifiers(to_a, to_b, both);
  return is_possible ? make_pointer_type(make_qualified_type(skip_typerefs(base), both)) : nullptr;
}

class candidate_maker {
 public:
  candidate_maker(uint8_t operator_kind, const operand& left, const operand* right,
                  std::vector<candidate_function>& candidates)
      : operands_{&left, right}, candidates_(candidates), operator_kind_(operator_kind) {}

  void try_alternatives(const char* text) {
    is_left_changed_ = *text == 'L';
    if (is_left_changed_) ++text;
    if (is_left_changed_ && operands_[0]->state != os_lvalue && !is_class_type(operands_[0]->type)) return;
    for (; *text; text += *text == ';') {
      const bool corresponds = *text == '=';
      text += corresponds;
      if (!corresponds) try_match(text, nullptr);
      else if (*text != 'E' || !is_replaced_for_enumerations()) try_common_types(text);
      while (*text && *text != ';') ++text;
    }
  }

 private:
  // bool operator==(E, E);
  bool is_replaced_for_enumerations() const {
    return std::any_of(candidates_.begin(), candidates_.end(), [](const candidate_function& c) {
      if (!c.function || c.function->is_class_member || c.made_from) return false;
      const il_param_type* param = skip_typerefs(c.function->routine->type)->routine_supplement->param_types;
      while (param && is_enum_type(param->type)) param = param->next;
      return !param;
    });
  }

  // One candidate for each type that an operand proposes.
  void try_common_types(const char* letters) {
    std::vector<il_type*> tried;
    auto propose = [&](il_type* type, char letter) {
      if (!type_in_builtin_category(type, letter)) return;
      for (il_type* known : tried)
        if (f_identical_types(known, type)) return;
      tried.push_back(type);
      if (selects_member(letters)) try_objects(letters, type);
      else try_match(letters, type);
    };
    for (int i = selects_member(letters) ? 1 : 0; i < (is_left_changed_ ? 1 : 2); ++i) {
      if (!is_class_type(operands_[i]->type)) propose(type_of_value(*operands_[i]), letters[i]);
      else
        for (const il_routine* r : conversion_functions(operands_[i]->type))
          if (!is_left_changed_ || gives_changeable_object(r)) propose(value_of_result(r), letters[i]);
    }
    if (letters[0] != 'P' && letters[0] != 'O') return;
    for (size_t i = 0, count = tried.size(); i < count; ++i)             // const int * and volatile int *
      for (size_t j = 0; j < i; ++j)
        if (il_type* type = common_pointer(tried[i], tried[j])) propose(type, letters[0]);
    if (letters[0] != 'P') return;
    type_qualifier_set qualifiers = 0; // const char * and void * are both const void *
    bool has_void = false;
    for (const il_type* t : tried) {
      qualifiers |= own_qualifiers(skip_typerefs(t)->pointed_type);
      has_void |= is_void_type(skip_typerefs(t)->pointed_type);
    }
    if (has_void && qualifiers) propose(make_pointer_type(make_qualified_type(void_type(), qualifiers)), 'P');
  }

  // p->*m: the left one points to an object of the member's class.
  static bool selects_member(const char* letters) { return letters[0] == 'O' && letters[1] == 'M'; }

  // One candidate for each pointer that the left operand is, or converts to.
  void try_objects(const char* letters, il_type* member) {
    std::vector<il_type*> tried;
    const auto try_pointer = [&](il_type* pointer) {
      const il_type *object = pointee_of(pointer), *own = skip_typerefs(member)->member_class_type;
      if (!type_in_builtin_category(pointer, 'O') ||
          (skip_typerefs(object) != skip_typerefs(own) && !base_class_of_type(object, own)))
        return;
      for (il_type* known : tried)
        if (f_identical_types(known, pointer)) return;
      tried.push_back(pointer);
      try_match(letters, member, pointer);
    };
    if (!is_class_type(operands_[0]->type)) try_pointer(type_of_value(*operands_[0]));
    else for (const il_routine* r : conversion_functions(operands_[0]->type)) try_pointer(value_of_result(r));
  }

  void try_match(const char* letters, il_type* common, il_type* object = nullptr) {
    trace_overload("try_builtin_operands_match: considering %s", letters);
    candidate_function candidate{nullptr, letters, {}};
    candidate.operator_kind = operator_kind_;
    for (int i = 0; i < 2 && operands_[i]; ++i) {
      trace_overload(i ? "try_builtin_operands_match: operand 2" : "try_builtin_operands_match: operand 1");
      arg_match& match = candidate.matches.emplace_back();
      if (object && i == 0) determine_arg_match_level(*operands_[i], object, match);
      else if (common) determine_arg_match_level(*operands_[i], common, match);
      else if (is_class_type(operands_[i]->type)) match_object(i, letters[i], match);
      else match_value(*operands_[i], letters[i], match);
      if (common && in_cfront_mode() && is_integral_type(operands_[i]->type) && !is_integral_type(common))
        match.level = rank_old_null(match.level);
      if (match.level == ml_none) return;
      if (match.conversion.standard.drops_literal_const) return;         // s == "x" compares const char *
    }
    trace_overload("add_builtin_operator_to_candidate_functions_list: added");
    candidates_.push_back(std::move(candidate));
  }

  // "p == 0": of old, 0 was a pointer, but "p < 0" asked for none.
  match_level rank_old_null(match_level level) const {
    if (level == ml_none || (opt.cfront_3_0_mode && compares_size(operator_kind_))) return ml_none;
    return opt.cfront_2_1_mode ? ml_std_conversion : ml_exact;
  }

  void match_value(const operand& op, char letter, arg_match& match) const {
    il_type* type = type_of_value(op);
    if (!type_in_builtin_category(type, letter)) return;
    match.param_type = type;
    // So that a class's own operator [] wins, whichever integers it takes.
    const bool is_index = letter == 'D' && opt.special_subscript_cost && operator_kind_ == operator_kind_of_text("[]");
    match.level = opt.cfront_2_1_mode || is_index ? ml_std_conversion : ml_exact;
    if (is_index || opt.cfront_2_1_mode || (in_cfront_mode() && is_enum_type(type))) return;
    if (in_cfront_mode() && letter == 'D') letter = 'I';
    if (letter == 'B' && !is_bool_type(type)) {
      match.level = ml_std_conversion;
      match.makes_bool_of_pointer = !is_arithmetic_type(type);
    }
    if (letter == 'D') {
      il_type* distance = integer_type(target.ptrdiff_t_int_kind);
      if (!f_identical_types(type, distance))
        match.level = f_identical_types(promoted_type_of_operand(op), distance) ? ml_promotion : ml_std_conversion;
    }
    if ((letter == 'A' || letter == 'I') && !f_identical_types(promoted_type_of_operand(op), type) &&
        !(opt.microsoft_bugs && !is_enum_type(type)))
      match.level = ml_promotion;
  }

  // Of several conversions, the one to the other operand's type.
  void match_object(int i, char letter, arg_match& match) {
    bool is_ambiguous = false;
    il_type* other = operands_[!i] ? type_of_value(*operands_[!i]) : nullptr;
    const bool is_changed = is_left_changed_ && i == 0;
    il_type* chosen = letter == 'B'   ? bool_type()
                      : letter == 'D' ? integer_type(target.ptrdiff_t_int_kind)
                                      : type_of_conversion(operands_[i]->type, letter, other, is_changed, is_ambiguous);
    if (!chosen) return;
    match.param_type = is_ambiguous ? nullptr : chosen;
    match.level = ml_user_conversion;
    const conversion_occasion occasion = letter == 'B' ? co_condition : co_initialization;
    // A bool becomes an int, which what converts to a pointer doesn't.
    il_type* wanted = letter == 'B' ? chosen : is_bool_type(chosen) ? type_after_integral_promotion(chosen) : chosen;
    il_type* object = is_changed ? changeable_reference(operands_[i]->type, chosen) : nullptr;
    if (is_ambiguous) match.conversion.is_ambiguous = true;
    else if (!(object ? find_conversion_to_object(*operands_[i], object, occasion, match.conversion)
                      : find_user_conversion(*operands_[i], wanted, occasion, match.conversion)) &&
             !match.conversion.is_ambiguous)
      match.level = ml_none;
    else if (letter == 'D' && match.conversion.function &&
             !is_integral_type(value_of_result(match.conversion.function->routine)))
      match.level = ml_none;
    if ((letter == 'A' || letter == 'I') && match.conversion.standard_level == ml_exact && !f_identical_types(chosen, type_after_integral_promotion(chosen)))
      match.conversion.standard_level = ml_promotion;
  }

  const operand* operands_[2];
  std::vector<candidate_function>& candidates_;
  uint8_t operator_kind_;
  bool is_left_changed_ = false;
};

} // namespace

std::string builtin_operator_text(const candidate_function& chosen) {
  const char* name = opname_symbol_header(chosen.operator_kind)->name + strlen("operator");
  const std::string left = category_name(chosen.signature[0]);
  if (chosen.matches.size() == 1) return name + (" " + left);
  const std::string right = category_name(chosen.signature[1]);
  if (!strcmp(name, "[]")) return left + "[" + right + "]";
  if (!strcmp(name, "?")) return "expression ? " + left + " : " + right;
  return left + " " + name + " " + right;
}

void convert_for_builtin_operator(operand& op, const candidate_function& chosen, size_t index) {
  if (!is_class_type(op.type)) return;
  const arg_match& match = chosen.matches[index];
  if (!match.param_type) report_ambiguous_conversion(op, chosen.signature[index]);
  else if (match.conversion.is_ambiguous)
    report_missing_user_conversion(op, match.param_type, co_initialization, true);
  else if (chosen.signature[index] == 'D') prep_initializer_operand(op, match.param_type, msg_bad_initializer_type);
  else if (match.conversion.function) call_user_conversion(op, match.param_type, match.conversion);
}

void convert_object_to_builtin(operand& op, char category) {
  if (op.kind == ok_error || op.kind == ok_indefinite_function || !is_class_type(op.type)) return;
  bool is_ambiguous;
  il_type* type = type_of_conversion(op.type, category, nullptr, false, is_ambiguous, false);
  if (is_ambiguous) report_ambiguous_conversion(op, category);
  else if (type) prep_initializer_operand(op, type, msg_bad_initializer_type);
}

void add_builtin_operator_candidates(uint8_t operator_kind, const operand& left, const operand* right,
                                     std::vector<candidate_function>& candidates) {
  for (const signature_row& row : kSignatures)
    if (row.operator_kind == operator_kind)
      candidate_maker(operator_kind, left, right, candidates).try_alternatives(signature_of(row, right));
}

} // namespace fe
