// Names. The intermediate language knows what every name means; in the text, a compiler looks names up again:
//
//     int x; int f(int x) { return ::x; }        after inlining, say: a local variable hides what is meant
//
// So nothing hides anything. What the linker sees keeps its name, then come the other entities of the file scope, and
// local variables get names that are neither there nor in a block around them.
#include <algorithm>
#include <cstring>

#include "frontend/c_text/state.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {

// What C takes for a keyword, GNU's and Microsoft's C among them.
constexpr const char* kCKeywords[] = {
    "asm",  "auto", "break",  "case",     "char",     "const",  "continue", "default", "do",     "double",
    "else", "enum", "extern", "float",    "for",      "fortran", "goto",    "if",      "inline", "int",
    "long", "pascal", "register", "restrict", "return", "short", "signed",  "sizeof",  "static", "struct",
    "switch", "typedef", "union", "unix", "unsigned", "void",   "volatile", "while"};
constexpr const char* kCplusplusKeywords[] = {
    "alignas", "alignof", "and", "and_eq", "bitand", "bitor", "bool", "catch", "char16_t", "char32_t", "class", "compl",
    "const_cast", "constexpr", "decltype", "delete", "dynamic_cast", "explicit", "export", "false", "friend", "mutable",
    "namespace", "new", "noexcept", "not", "not_eq", "nullptr", "operator", "or", "or_eq", "private", "protected",
    "public", "reinterpret_cast", "static_assert", "static_cast", "template", "this", "thread_local", "throw", "true",
    "try", "typeid", "typename", "using", "virtual", "wchar_t", "xor", "xor_eq"};

template <class Table> static bool contains(const Table& table, const std::string& name) {
  return std::binary_search(std::begin(table), std::end(table), name.c_str(),
                            [](const char* a, const char* b) { return strcmp(a, b) < 0; });
}

bool c_gen_state::is_keyword(const std::string& name) const {
  return contains(kCKeywords, name) || (!is_c && contains(kCplusplusKeywords, name));
}

std::string c_gen_state::without_keyword(const std::string& name) const {
  if (const size_t number = name.find_first_of("#."); number != name.npos)    // a parameter of a pack: "t#1"; own.sin
    return name.substr(0, number) + "__" + name.substr(number + 1);
  return is_keyword(name) ? "__x" + name : name;
}

std::string c_gen_state::generated_name(const void* entity) {
  return "__T" + std::to_string(numbers.try_emplace(entity, uint32_t(numbers.size() + 1)).first->second);
}

void c_gen_state::claim_name(const source_corresp* entity, const std::string& name) {
  if (!file_names.insert(name).second) given_names[entity] = generated_name(entity);
  else if (!entity->name || name != entity->name) given_names[entity] = name;
}

std::string c_gen_state::entity_name(const source_corresp* entity) {
  for (const auto* names : {&local_names, &given_names})
    if (auto known = names->find(entity); known != names->end()) return known->second;
  return entity->name ? without_keyword(entity->name) : generated_name(entity);
}

std::string c_gen_state::member_name(const il_field* field) {
  return field->name ? without_keyword(field->name) : generated_name(field);
}

// --- The file scope ---

static bool has_linkage(storage_class storage) { return storage == sc_extern || storage == sc_unspecified; }

void c_gen_state::claim_file_scope_names(il_scope* file_scope) {
  file_names = {"memcpy", "memset"};                     // which the text calls
  const auto claim = [&](const source_corresp* entity, const std::string& suffix = "") {
    if (entity->name) claim_name(entity, without_keyword(entity->name + suffix));
  };
  std::unordered_map<std::string_view, il_type*> functions;
  for (const bool is_external : {true, false}) {
    for (il_routine* r = file_scope->routines; r; r = r->next)
      if (has_linkage(r->storage_class) == is_external) {
        if (!is_external || !r->name) {
          claim(r);
          continue;
        }
        file_names.insert(r->name);
        // Declared twice, it is the same function. But overloads can share one, too.
        il_type* first = functions.try_emplace(r->name, r->type).first->second;
        if (is_cplusplus() && !f_types_are_compatible(r->type, first)) given_names[r] = generated_name(r);
      }
    for (il_variable* v = file_scope->variables; v; v = v->next)
      if (has_linkage(v->storage_class) == is_external) {
        if (is_external && v->name) file_names.insert(v->name);
        else claim(v);
      }
  }
  // Tags have names of their own in C, but one table for all of them serves, too.
  std::unordered_set<std::string> ordinary_names;
  const auto claim_type = [&](const il_type* type, const std::string& suffix) {
    const bool is_enum = type->kind == tk_integer && type->is_enum;
    if (is_class_kind(type->kind) || is_enum) {
      if (!type->name) generated_name(type);
      else if (std::string name = without_keyword(type->name + suffix); !tag_names.insert(name).second)
        given_names[type] = generated_name(type);
      else if (!suffix.empty()) given_names[type] = name;
      if (is_enum)
        for (const il_constant* e = type->enumerators; e; e = e->next) claim(e, suffix);
    } else if (type->kind == tk_typeref && type->name && !type->is_opencl_type_name) {
      claim(type, suffix);
      named_typedefs.insert(type);
    }
  };
  for (il_type* type = file_scope->types; type; type = type->next) claim_type(type, "");
  for (const auto& [type, suffix] : hoisted_types) claim_type(type, suffix);
  for (const auto& [variable, suffix] : hoisted_variables) claim(variable, variable->has_external_name ? "" : suffix);
}

// --- Functions ---

void c_gen_state::add_local_name(const il_variable* variable) {
  if (variable->storage_class == sc_extern) return;
  if (!variable->name) {
    local_names[variable] = generated_name(variable);
    return;
  }
  const std::string own = without_keyword(variable->name);
  std::string name = own;
  for (uint32_t n = 1; file_names.count(name) || !visible_names.insert(name).second; ++n)
    name = own + "__" + std::to_string(n);
  local_names[variable] = name;
}

// Only the function itself knows its labels.
static bool names_label(const il_constant* value) {
  if (value->kind == ck_address) return value->address_base_kind == abk_label;
  if (value->kind == ck_label_difference) return true;
  if (value->kind == ck_init_repeat) return names_label(value->repeated_constant);
  const il_constant* element = value->kind == ck_aggregate ? value->first_element : nullptr;
  while (element && !names_label(element)) element = element->next;
  return element;
}

// In programs that were C++, other functions destroy static objects, and handlers set what belongs to their block.
bool c_gen_state::is_of_function(const il_variable* variable) {
  return is_cplusplus() && (variable->storage_class == sc_auto || variable->storage_class == sc_register);
}
bool c_gen_state::is_of_file(const il_variable* local) {
  return is_cplusplus() && !is_of_function(local) &&
         !(local->init_kind == initk_static && names_label(local->initializer));
}

void c_gen_state::open_names(const il_scope* scope) {
  for (const il_variable* v = scope->variables; v; v = v->next)
    if (!is_of_file(v)) add_local_name(v);
  for (const il_variable* v = scope->variables_2; v; v = v->next)
    if (!is_of_function(v)) add_local_name(v);
}

void c_gen_state::close_names(const il_scope* scope) {
  const auto remove = [&](const il_variable* variable) {
    auto known = local_names.find(variable);
    if (known != local_names.end() && !is_of_function(variable)) visible_names.erase(known->second);
  };
  for (const il_variable* v = scope->variables; v; v = v->next) remove(v);
  for (const il_variable* v = scope->variables_2; v; v = v->next) remove(v);
}

// Functions that were inlined bring labels of the same name.
std::string c_gen_state::label_name(const il_label* label) {
  std::string& name = local_names[label];
  if (name.empty()) {
    name = label->name ? without_keyword(label->name) : generated_name(label);
    if (!label_names.insert(name).second) name = generated_name(label);
  }
  return name;
}

} // namespace fe
