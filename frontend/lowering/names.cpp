// Names that C can tell apart. A function's says where it belongs and what it takes:
//
//     int f(int, int, int)         f__FiN21         N21: two more like the first one
//     int N::f(int)                f__1NFi
//     int Vec::g(int) const        g__3VecCFi
//     N::Vec::Vec(const A<int> &)  __ct__Q2_1N3VecFRC10A__tm__2_i
#include <algorithm>
#include <cctype>
#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "frontend/base/file_name.h"
#include "frontend/base/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/entity_list.h"
#include "frontend/lowering/cplusplus.h"
#include "frontend/lowering/linkage.h"
#include "frontend/lowering/state.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

const char* source_name(const source_corresp* entity) {
  const char* name = entity->alt_name ? entity->alt_name : entity->name;
  return name && *name != '<' ? name : "";              // "<unnamed>"
}

std::string with_length(const std::string& text) { return std::to_string(text.size()) + text; }

const char* const kIntegerCodes[] = {"c", "Sc", "Uc", "s", "Us", "i", "Ui", "l", "Ul", "L", "UL"};
const char* const kFloatCodes[] = {"h", "f", "d", "r"};

struct operator_code_row { uint8_t kind; const char *binary, *unary; };
constexpr operator_code_row kOperatorCodes[] = {
#define FE_OPERATOR_NAME(kind, symbol, binary, unary) {kind, binary, unary},
#include "frontend/symbols/operator_names.def"
#undef FE_OPERATOR_NAME
};

// --- Types ---

std::string routine_code(const il_routine* routine);
std::string class_code(const il_type* type);

std::string qualifier_code(type_qualifier_set q) {
  std::string text;
  if (q & tq_const) text += "C";
  if (q & tq_volatile) text += "V";
  switch (address_space_of(q)) {
    case as_global: return text + "ag";
    case as_constant: return text + "ac";
    case as_local: return text + "al";
    case as_region: return text + "ar";
    default: return text;
  }
}

std::string parameter_codes(const il_type* routine_type) {
  std::vector<il_type*> types;
  for (const il_param_type* p = routine_type->routine_supplement->param_types; p; p = p->next) types.push_back(p->type);
  std::string text;
  for (size_t i = 0; i < types.size(); ++i) {
    size_t same = 0;
    while (same < std::min<size_t>(i, 9) && !f_identical_types(types[same], types[i])) ++same;
    if (same == std::min<size_t>(i, 9)) {
      text += type_code(types[i]);
      continue;
    }
    size_t run = 1;
    while (run < 9 && i + run < types.size() && f_identical_types(types[i], types[i + run])) ++run;
    text += run == 1 ? "T" : "N" + std::to_string(run);
    text += std::to_string(same + 1);
    i += run - 1;
  }
  if (types.empty()) text = "v";
  return routine_type->routine_supplement->has_ellipsis ? text + "e" : text;
}

std::string object_code(const il_type* routine_type) {
  const il_routine_type_supplement& supplement = *routine_type->routine_supplement;
  return supplement.this_class ? qualifier_code(supplement.this_qualifiers) : "S";
}

std::string unqualified_type_code(const il_type* type) {
  switch (type->kind) {
    case tk_void: return "v";
    case tk_integer:
      if (type->is_enum) return class_code(type);
      if (type->is_wchar_t) return "w";
      if (type->is_char16_t) return "g";
      if (type->is_char32_t) return "k";
      if (type->is_bool) return "b";
      if (type->is_microsoft_sized)
        return (kIntegerCodes[type->integer_kind][0] == 'U' ? "Um" : "m") + std::to_string(type->size);
      return kIntegerCodes[type->integer_kind];
    case tk_float: return kFloatCodes[type->float_kind];
    case tk_complex: return std::string("x") + kFloatCodes[type->float_kind];
    case tk_imaginary: return std::string("j") + kFloatCodes[type->float_kind];
    case tk_pointer:
      return (!type->is_reference ? "P" : type->is_rvalue_reference ? "E" : "R") + type_code(type->pointed_type);
    case tk_routine: return "F" + parameter_codes(type) + "_" + type_code(type->return_type);
    case tk_array:
      return "A" + std::to_string(type->bound_is_expr ? 0 : type->array_bound) + "_" + type_code(type->element_type);
    case tk_vector: return "a" + std::to_string(type->element_count) + "_" + type_code(type->element_type);
    case tk_class: case tk_struct: case tk_union: return class_code(type);
    case tk_ptr_to_member: {
      const il_type* member = skip_typerefs(type->member_type);
      return "M" + class_code(type->member_class_type) + (member->kind == tk_routine ? object_code(member) : "") +
             type_code(type->member_type);
    }
    case tk_nullptr: return "n";
    default: return "?";
  }
}

} // namespace

std::string type_code(const il_type* type) {
  type_qualifier_set qualifiers = 0;
  for (; type->kind == tk_typeref; type = type->referenced_type) qualifiers |= type->qualifiers;
  return qualifier_code(qualifiers) + unqualified_type_code(type);
}

const char* tag_name(const il_type* type) {
  if (const char* name = source_name(type); *name) return name;
  const std::string name = (is_class_kind(type->kind) ? "__C" : "__E") + std::to_string(++lowering.unnamed_types);
  return const_cast<il_type*>(type)->name = copy_string_to_il(true, name.c_str());
}

namespace {

// --- Template arguments ---

std::string value_code(const il_constant* value) {
  if (value->kind == ck_address) {
    const auto* target = static_cast<const source_corresp*>(value->address_target);
    const bool is_named = value->address_base_kind == abk_variable || value->address_base_kind == abk_routine;
    return with_length(is_named ? source_name(target) : "?");
  }
  std::string digits = value->kind == ck_integer ? std::to_string(value->integer_value)
                       : value->kind == ck_float ? std::to_string(value->float_value)
                                                 : "0";
  for (char& c : digits) c = c == '-' ? 'n' : c == '.' ? 'd' : c == '+' ? 'p' : c;
  const std::string length = std::to_string(digits.size());
  return "C" + type_code(value->type) + "L" +
         (opt.distinct_template_signatures ? "_" + length + "_" : digits.size() > 9 ? length + "_" : length) + digits;
}

std::string template_argument_codes(const il_template_arg* first) {
  if (!first) return "";
  std::string text = "_";
  for (const il_template_arg* a = first; a; a = a->next) {
    if (a->kind == tak_type) text += type_code(a->type);
    if (a->kind == tak_nontype && a->constant) text += "X" + value_code(a->constant);
    if (a->kind == tak_template) text += with_length(source_name(a->assoc_template));
  }
  return (opt.distinct_template_signatures ? "__tm__" : "__pt__") + with_length(text);
}

// --- Where something belongs ---

std::string type_component(const il_type* type) {
  std::string text = tag_name(type);
  if (is_class_kind(type->kind)) text += template_argument_codes(type->class_supplement->template_args);
  if (type->is_local && !type->is_class_member) {
    const il_scope* scope = local_scope_of(type);
    text += "__L" + std::to_string(scope ? scope->number : 0);
    if (type->enclosing_routine) text += "__" + routine_code(type->enclosing_routine);
  }
  return with_length(text);
}

std::string namespace_component(const il_namespace* space) {
  const char* name = source_name(space);
  return with_length(*name ? name : std::string("__N") + make_module_id());
}

// The enclosing classes and namespaces, the outermost one last.
void add_outer_components(const source_corresp* entity, std::vector<std::string>& components) {
  const il_scope* scope = entity->parent_scope;
  if (!scope) return;
  if (scope->kind == sck_class || (scope->kind == sck_enum && scope->assoc_type)) {
    components.push_back(type_component(scope->assoc_type));
    if (!scope->assoc_type->is_local || scope->assoc_type->is_class_member)
      add_outer_components(scope->assoc_type, components);
  } else if (scope->kind == sck_namespace) {
    components.push_back(namespace_component(scope->assoc_namespace));
    add_outer_components(scope->assoc_namespace, components);
  }
}

std::string joined(const std::vector<std::string>& components) {
  std::string text;
  if (components.size() > 1) text = "Q" + std::to_string(components.size()) + "_";
  for (size_t i = components.size(); i-- > 0;) text += components[i];
  return text;
}

std::string qualification(const source_corresp* entity) {
  std::vector<std::string> components;
  add_outer_components(entity, components);
  return joined(components);
}

// P<T, T> twice as long as T, and that forty times: such a code is a number made of it.
std::string shortened(const std::string& code) {
  uint64_t hash = 0xcbf29ce484222325;
  for (const char c : code) hash = (hash ^ uint8_t(c)) * 0x100000001b3;
  char digits[17];
  snprintf(digits, sizeof digits, "%016" PRIx64, hash);
  return with_length(std::string("__H") + digits);
}

std::string class_code(const il_type* type) {
  constexpr size_t kLongest = 10000;
  type = skip_typerefs(type);
  if (const auto known = lowering.shortened_codes.find(type); known != lowering.shortened_codes.end())
    return known->second;
  std::vector<std::string> components{type_component(type)};
  add_outer_components(type, components);
  const std::string code = joined(components);
  return code.size() > kLongest ? lowering.shortened_codes[type] = shortened(code) : code;
}

// --- Functions ---

std::string own_component(const il_routine* routine) {
  const il_type* type = skip_typerefs(routine->type);
  switch (routine->special_kind) {
    case sfk_constructor: return "__ct";
    case sfk_destructor: return "__dt";
    case sfk_conversion: return "__op" + type_code(type->return_type);
    case sfk_operator: {
      const il_param_type* params = type->routine_supplement->param_types;
      const bool is_unary = type->routine_supplement->this_class ? !params : !params || !params->next;
      for (const operator_code_row& row : kOperatorCodes)
        if (row.kind == routine->operator_kind) return std::string("__") + (is_unary ? row.unary : row.binary);
      return "__" + std::to_string(routine->operator_kind);
    }
    default: return source_name(routine);
  }
}

std::string routine_code(const il_routine* routine) {
  const il_type* type = skip_typerefs(routine->type);
  const std::string arguments = template_argument_codes(routine->template_args);
  std::string text = own_component(routine) + arguments + "__" + qualification(routine);
  if (routine->is_class_member) text += object_code(type);
  text += "F" + parameter_codes(type);
  const bool has_result = routine->special_kind != sfk_constructor && routine->special_kind != sfk_destructor &&
                          routine->special_kind != sfk_conversion;
  if (!arguments.empty() && opt.distinct_template_signatures && has_result) text += "_" + type_code(type->return_type);
  return text;
}

// --- Long names. A part with its length that was there before is the place where: "5First" ... "J13J" ---

std::string compressed(const std::string& name) {
  constexpr size_t kLong = 59, kShortestPart = 4;
  if (name.size() < kLong) return name;
  std::unordered_map<std::string_view, size_t> known;
  std::string text = "__CPR" + std::to_string(name.size()) + "__";
  for (size_t i = 0; i < name.size();) {
    size_t end = i;
    uint64_t length = 0;
    for (; end < name.size() && isdigit(uint8_t(name[end])); ++end)
      length = std::min<uint64_t>(length * 10 + uint64_t(name[end] - '0'), ~0u);
    if (end == i) {
      if (name[i] == 'J') text += 'J';
      text += name[i++];
      continue;
    }
    if (length >= kShortestPart && length <= name.size() - end) {
      const std::string_view part(name.data() + i, end - i + length);
      const auto [place, is_new] = known.emplace(part, i);
      if (!is_new) {
        text += "J" + std::to_string(place->second) + "J";
        i += part.size();
        continue;
      }
    }
    text.append(name, i, end - i);
    i = end;
  }
  return text.size() < name.size() ? text : name;
}

bool keeps_its_name(const il_routine* r) {
  const bool is_main = r->name && !strcmp(r->name, "main") && (!r->parent_scope || r->parent_scope->kind == sck_file);
  return r->has_external_name || r->linkage == lk_c || r->is_kernel || is_main || is_builtin_routine(r);
}

} // namespace

std::string qualified_name(const source_corresp* entity) {
  const std::string outer = qualification(entity);
  return outer.empty() ? source_name(entity) : source_name(entity) + ("__" + outer);
}

namespace {

// --- The names of a whole program. All are made before the first is set: one can hold another ---

struct renaming { source_corresp* entity; std::string name; };

class naming {
 public:
  void scope(il_scope* scope) {
    const bool is_outermost = scope->kind == sck_file;
    for (il_routine* r = scope->routines; r; r = r->next)
      if (!keeps_its_name(r)) renamings_.push_back({r, routine_code(r)});
    for (il_variable* v = scope->variables; v && !is_outermost; v = v->next)
      if (v->name && v->linkage != lk_c && !v->has_external_name)
        renamings_.push_back({v, qualified_name(v)});
    types(scope->types);
    for (il_namespace* space = scope->namespaces; space; space = space->next)
      if (!space->is_alias) this->scope(space->scope);
  }

  void types(il_type* first) {
    for (il_type* type = first; type; type = type->next) {
      const bool is_class = is_class_kind(type->kind), is_enum = type->kind == tk_integer && type->is_enum;
      if (!is_class && !is_enum) continue;
      std::vector<std::string> outer;
      add_outer_components(type, outer);
      if (!outer.empty() || !type->name || (is_class && type->class_supplement->template_args))
        renamings_.push_back({type, "__" + class_code(type)});
      if (is_class && type->class_supplement->class_scope) scope(type->class_supplement->class_scope);
    }
  }

  void local_types(il_scope* body) {
    types(body->types);
    for (il_scope* nested = body->nested_scopes; nested; nested = nested->next) local_types(nested);
  }

  void finish() {
    for (const renaming& r : renamings_) {
      if (!r.entity->alt_name) r.entity->alt_name = r.entity->name;
      r.entity->name = copy_string_to_il(true, compressed(r.name).c_str());
      r.entity->has_external_name = true;
    }
  }

 private:
  std::vector<renaming> renamings_;
};

} // namespace

std::string linker_name(const source_corresp* entity, il_entry_kind kind) {
  if (kind == iek_routine) {
    const auto* routine = static_cast<const il_routine*>(entity);
    return keeps_its_name(routine) ? routine->name : routine_code(routine);
  }
  if (kind == iek_variable && (entity->linkage == lk_c || entity->has_external_name)) return entity->name;
  const auto* type = kind == iek_type ? static_cast<const il_type*>(entity) : nullptr;
  return type && type->kind != tk_typeref ? class_code(type) : qualified_name(entity);
}

void name_entities(il_scope* file_scope) {
  naming names;
  names.scope(file_scope);
  for_each_body([&](il_scope* body) { names.local_types(body); });
  names.finish();
}

} // namespace fe
