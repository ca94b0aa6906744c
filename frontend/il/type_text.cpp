// Types and names as text.
//
// Typedefs are written by name. One exception: a name for an OpenCL vector is written as the vector,
// "float4", since that says more.
#include <algorithm>
#include <cctype>
#include <cstdio>
#include <sstream>
#include <vector>

#include "frontend/base/job.h"
#include "frontend/base/settings.h"
#include "frontend/il/entity.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/sized_type.h"
#include "frontend/il/stmt.h"
#include "frontend/il/text.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// A type as it is written: behind the qualifiers and the typedefs that don't show.
struct written_type {
  // Either a type that is no tk_typeref, or the typedef at which the constructor stopped, which is
  // then written by its name.
  const il_type* type;
  type_qualifier_set qualifiers = 0;
  // Counted, not just flagged, because the attribute is written once for each level that was
  // passed.
  uint32_t may_alias = 0;              // levels with that attribute
  bool is_w64 = false;

  written_type(const il_type* t, const text_output_control& out) : type(t) {
    for (; type->kind == tk_typeref; type = type->referenced_type) {
      // A named typedef ends the walk before its own fields are merged, since its name already
      // says them. It's passed when the caller wants typedefs expanded, when it names a vector and
      // doesn't begin with an underscore, or when it's a member of a template's instance and the
      // caller hides those.
      if (type->name && !out.expand_typedefs && !(is_vector_type(type) && *type->name != '_') &&
          !(out.hides_typedefs_of_instances && is_member_of_instance(type)))
        break;
      qualifiers |= type->qualifiers;
      may_alias += type->may_alias;
      is_w64 |= type->is_w64;
    }
    // An array has no qualifiers of its own, so "const A" has lost its typedef by now and must be
    // looked up from the array.
    if (type->kind == tk_array && !out.expand_typedefs) find_array_typedef();
  }

  // Climbs out of nested classes until one is an instance. The loop also ends at a scope that is
  // no class, or at null, and then the answer is false.
  static bool is_member_of_instance(const il_type* type) {
    const il_scope* in = type->parent_scope;
    while (in && in->kind == sck_class && !in->assoc_type->is_template_instance) in = in->assoc_type->parent_scope;
    return in && in->kind == sck_class;
  }

  // `const A`, where A names an array, is an array of const elements that remembers the name.
  void find_array_typedef() {
    // For "typedef int A[3]", the type "const A" is an array of const int whose list leads back to
    // A. What the elements have beyond those of A is const, so the result is written "const A".
    // Qualifiers that the typedef already has aren't written a second time. The first named
    // typedef in the list is taken.
    auto of_elements = [](const il_type* t) { return type_qualifiers(innermost_array_element_type(t), false); };
    for (const il_based_type_list_member* member = type->based_types; member; member = member->next) {
      if (member->derivation_kind != dk_qualified_array || member->type->kind != tk_typeref || !member->type->name)
        continue;
      qualifiers |= of_elements(type) & ~of_elements(member->type);
      type = member->type;
      return;
    }
  }

  void may_alias_to_text(text_output_control& out) const {
    for (uint32_t i = 0; i < may_alias; ++i) out.text += " __attribute((__may_alias__))";
  }
};

bool is_closure(const il_type* type) {
  return is_class_kind(type->kind) && type->class_supplement && type->class_supplement->is_lambda_closure;
}

void tag_type_to_text(const il_type* type, text_output_control& out) {
  // A closure counts as named because entry_name_to_text writes "lambda []..." for it. In debug
  // form it doesn't, so the keyword has to stand before "<unnamed@...>". C always needs the
  // keyword.
  const bool has_name = (type->name && !type->prints_as_unnamed) || (is_closure(type) && !out.debug_form);
  if (!is_cplusplus() || !has_name)
    out.text += type->kind == tk_integer  ? "enum "
                : type->kind == tk_class  ? "class "
                : type->kind == tk_struct ? "struct "
                                          : "union ";
  entity_name_to_text(type, iek_type, out);
}

// "unsigned __int64"
void sized_type_to_text(const il_type* type, text_output_control& out) {
  // The table has one signed kind per width, in column 0, and the unsigned one in column 1. An
  // explicit signed char is mapped to the entry for 8 bits first, or the search could miss it.
  const integer_kind kind =
      type->integer_kind == ik_signed_char ? target.int_kind_of_bits[0][0] : type->integer_kind;
  // Row 0 is 8 bits and each further row doubles that: a kind found in row 2 gives 8 << 2,
  // "__int32". The search stops at row 3 without comparing, so what isn't in the first three rows
  // is written as 64 bits.
  int row = 0;
  while (row < 3 && target.int_kind_of_bits[row][0] != kind && target.int_kind_of_bits[row][1] != kind) ++row;
  if (target.int_kind_of_bits[row][1] == kind) out.text += "unsigned ";
  else if (type->is_explicitly_signed) out.text += "signed ";
  out.text += "__int" + std::to_string(8 << row);
}

void integer_type_to_text(const il_type* type, text_output_control& out) {
  // The flags are asked before the kind, because enumerations, wchar_t, bool and the like also
  // have an integer_kind, which would otherwise be written in their place.
  if (type->is_enum) return tag_type_to_text(type, out);
  if (type->is_wchar_t) {
    out.text += opt.microsoft_mode && opt.microsoft_version >= 1300 ? "__wchar_t" : "wchar_t";
  } else if (type->is_char16_t || type->is_char32_t) {
    out.text += type->is_char16_t ? "char16_t" : "char32_t";
  } else if (type->is_bool) {
    out.text += out.c99_form ? "_Bool" : "bool";
  } else if (is_sized_type(type)) {
    sized_type_to_text(type, out);
  } else if (out.kr_c_form && (type->integer_kind == ik_signed_char ||
                               (type->integer_kind == ik_unsigned_char && !target.plain_char_is_signed))) {
    out.text += "char";
  } else {
    // integer_kind_name answers "char" for signed char as well, so this word is what tells the two
    // apart.
    if (type->is_explicitly_signed && !out.kr_c_form) out.text += "signed ";
    const std::string name = integer_kind_name(type->integer_kind);
    // Turns the short names into standard ones: "uchar" becomes "unsigned char". The test of the
    // second letter spares "unsigned long long", which is spelled out already and would lose its
    // first letter.
    if (out.spell_types && name[0] == 'u' && name[1] != 'n') out.text += "unsigned " + name.substr(1);
    else out.text += name;
  }
}

// What depends on parameters is known by its words, "typename A < T , N + 1 > :: type". Readers are shown names, and
// what "sizeof" and its like say of names: "A<T, <expression>>::type".
class pattern_words {
 public:
  explicit pattern_words(const char* text) {
    // Words are split at white space alone, so brackets, commas and operators are recognized only
    // where the text has spaces around them.
    std::istringstream stream(text);
    for (std::string word; stream >> word;) words_.push_back(word);
  }
  std::string text() const { return text_of(0, words_.size()); }

 private:
  // Writes the words from i up to, not including, end. A word that can't be shown as part of a
  // name makes the whole span "<expression>". As arguments and operands are spans of their own,
  // the damage stays inside them: in "A < T , N + 1 >" the plus replaces the second argument and
  // leaves "A<T, ".
  std::string text_of(size_t i, size_t end) const {
    static const std::string kUnknown = "<expression>";
    std::string text;
    for (; i < end; ++i) {
      const std::string& word = words_[i];
      if (word == "typename" || word == "template") continue;
      // Whether the text so far ends in a pointer or reference sign. Then a further sign follows
      // without a space, as in "T **", and so does a qualifier, as in "T *const".
      const bool is_pointer = !text.empty() && (text.back() == '*' || text.back() == '&');
      if (word == "(" || word == "<") {
        // The index of the matching bracket. When it equals end, the bracket isn't closed within
        // this span, and nothing sensible can be written. Behind "(" there are two readable cases:
        // an empty pair after some text, and the operand of sizeof and its like, where "sizeof ...
        // ( T )" is recognized by looking one word further back.
        const size_t close = closing(i, end);
        if (close == end) return kUnknown;
        if (word == "<") text += '<' + list_of(i + 1, close) + '>';
        else if (close == i + 1 && !text.empty()) text += "()";
        else if (i && takes_operand(words_[words_[i - 1] == "..." && i > 1 ? i - 2 : i - 1]))
          text += '(' + text_of(i + 1, close) + ')';
        else return kUnknown;
        // The group has been written by the nested call; the loop's increment then steps past its
        // closing bracket.
        i = close;
      } else if (word == "::" || word == "...") {
        text += word;
      } else if (word == "*" || word == "&" || word == "&&") {
        // With nothing before it the sign is an operator, such as a dereference, and not part of a
        // type.
        if (text.empty()) return kUnknown;
        text += (is_pointer ? "" : " ") + word;
      } else if (!is_part_of_name(word[0]) || (is_pointer && word != "const" && word != "volatile")) {
        return kUnknown;
      } else {
        if (!text.empty() && !is_pointer && text.back() != ':') text += ' ';
        text += word == "__ALIGNOF__" ? name_of_alignof() : word;
      }
    }
    return text;
  }

  static std::string name_of_alignof() {
    return opt.microsoft_mode ? "__alignof" : opt.gnu_c_mode || opt.gnu_cplusplus_mode ? "__alignof__" : "__ALIGNOF__";
  }

  // Splits at the commas of this level and gives each piece to text_of. The loop runs to end
  // inclusively so that the last argument, which no comma follows, is written too; an empty list
  // gives an empty text, hence "A<>".
  std::string list_of(size_t i, size_t end) const {
    std::string text;
    for (size_t first = i; i <= end; ++i) {
      // Jumps over a nested group so that its commas don't split this list. The limit end - 1 is
      // for a group that isn't closed: the increment then lands on end, and the last argument is
      // still written.
      if (i < end && (words_[i] == "(" || words_[i] == "<")) i = std::min(closing(i, end), end - 1);
      if (i < end && words_[i] != ",") continue;
      text += (text.empty() ? "" : ", ") + text_of(first, i);
      first = i + 1;
    }
    return text;
  }

  // Must be called with i at an opening bracket; at another word the depth is 0 at once and i
  // itself comes back. Returns end if the bracket stays open. Round and angle brackets share one
  // depth.
  size_t closing(size_t i, size_t end) const {
    for (int depth = 0; i < end; ++i) {
      const std::string& word = words_[i];
      depth += (word == "(" || word == "<") - (word == ")" || word == ">");
      if (!depth) break;
    }
    return i;
  }

  // The cast keeps bytes above 127 from reaching isalnum as negative numbers, for which its
  // behavior is undefined.
  static bool is_part_of_name(char c) { return isalnum(uint8_t(c)) || c == '_'; }
  static bool takes_operand(const std::string& word) {
    for (const char* one :
         {"sizeof", "decltype", "typeid", "__typeof__", "__ALIGNOF__", "__underlying_type", "__uuidof"})
      if (word == one) return true;
    return false;
  }

  std::vector<std::string> words_;
};

// A type that has no declarator part.
void base_type_to_text(const il_type* type, text_output_control& out) {
  switch (type->kind) {
    case tk_error: out.text += "<error-type>"; break;
    case tk_void: out.text += "void"; break;
    case tk_unknown: out.text += "<unknown-type>"; break;
    case tk_nullptr: out.text += "std::nullptr_t"; break;
    case tk_integer: integer_type_to_text(type, out); break;
    case tk_float: out.text += float_kind_name(type->float_kind); break;
    case tk_imaginary: out.text.append(float_kind_name(type->float_kind)) += " _Imaginary"; break;
    case tk_complex:
      out.text.append(float_kind_name(type->float_kind)) +=
          opt.gnu_c_mode || opt.gnu_cplusplus_mode ? " __complex__" : " _Complex";
      break;
    case tk_class: case tk_struct: case tk_union: tag_type_to_text(type, out); break;
    case tk_typeref: entity_name_to_text(type, iek_type, out); break;
    case tk_vector:
      // The element's short name and the count make the OpenCL name: unsigned int with 4 elements
      // gives "uint" and "4". Typedefs of the element are skipped, or their names would get the
      // number.
      base_type_to_text(skip_typerefs(type->element_type), out);
      out.text += std::to_string(type->element_count);
      break;
    case tk_template_param:
      if (type->template_param_kind == tpk_text) pattern_to_text(type->name, out);
      else out.text += type->name ? type->name : "<unnamed>";
      break;
    default: if (out.debug_form) out.text += "**BAD-TYPE-KIND**";
  }
}

void array_bound_to_text(const il_type* array, text_output_control& out) {
  out.text += '[';
  // Written inside the brackets and before the bound, as C has it for parameters: "[const 5]".
  if (array->param_array_qualifiers) qualifiers_to_text(array->param_array_qualifiers, true, out);
  if (array->is_vla) {
    const il_vla_dimension* dimension = array->has_vla_dimension ? vla_dimension_of_type(array) : nullptr;
    if (!array->has_vla_dimension) out.text += '*';
    else if (dimension && dimension->size_expr) expr_to_text(dimension->size_expr, out);
    else out.text += "<expr>";
  } else if (array->bound_is_expr) {
    expr_to_text(array->array_bound_expr, out);
  } else if (array->bound_is_dependent_constant) {
    // An ordinary bound of 0 that wasn't written falls through all branches and leaves "[]"; a
    // written one gives "[0]".
    constant_to_text(array->array_bound_dependent, false, out);
  } else if (array->array_bound || array->bound_was_written) {
    out.text += std::to_string(array->array_bound);
  }
  out.text += ']';
}

// "auto (int)->int". Who wants typedefs expanded compares types, and this one is "int (int)", too.
bool has_trailing_result(const il_type* routine, const text_output_control& out) {
  return routine->routine_supplement->has_trailing_result && !out.expand_typedefs;
}

// The functions that write prefix, suffix and parameter list all ask this, and have to agree: the
// return type is left out in front and written behind "->" instead.
bool belongs_to_closure(const il_type* type) {
  const il_type* of = type->kind == tk_routine ? type->routine_supplement->this_class : nullptr;
  return of && is_closure(of);
}

// "lambda [](int)->int"; false: the class is no closure's.
bool lambda_class_name_to_text(const il_type* type, text_output_control& out) {
  if (!is_closure(type)) return false;
  out.text += "lambda []";
  const il_scope* members = type->class_supplement->class_scope;
  // The first routine in the class scope supplies parameters and result. Its prefix is empty for a
  // closure, so the parameter list directly follows "lambda []".
  if (members && members->routines.first) type_to_text(members->routines->type, out);
  return true;
}

void scope_qualifier_to_text(const il_scope* scope, text_output_control& out) {
  if (!scope) return;
  if (scope->kind == sck_namespace) {
    const il_namespace* inside = scope->assoc_namespace;
    // The outer scopes are written first, by recursion, which ends at a scope that is neither
    // namespace, class nor enumeration. An alias is written without what encloses it.
    if (!inside->is_alias && inside->parent_scope && inside->parent_scope->kind == sck_namespace)
      scope_qualifier_to_text(inside->parent_scope, out);
    entry_name_to_text(inside, iek_namespace, out);
  } else if (scope->kind == sck_class || scope->kind == sck_enum) {
    const il_type* type = scope->assoc_type;
    scope_qualifier_to_text(type->parent_scope, out);
    // Members of an anonymous class are named as if they were in the enclosing scope. That scope
    // and its "::" are already written, so a member x of an anonymous union in N::S is "N::S::x".
    if (scope->kind == sck_class && type->class_supplement && type->class_supplement->anonymous_kind) return;
    entry_name_to_text(type, iek_type, out);
  } else {
    return;
  }
  out.text += "::";
}

} // namespace

void pointer_modifiers_to_text(uint32_t modifiers, bool trailing_space, text_output_control& out) {
  static constexpr const char* kNames[] = {"__ptr32", "__ptr64", "__sptr", "__uptr"};
  for (uint32_t bit = 0; bit < std::size(kNames); ++bit) {
    if (!(modifiers & 1u << bit)) continue;
    // Clearing each bit as it's written lets the rest tell whether a space is due: 5 gives
    // "__ptr32", a space, since 4 remains, and "__sptr".
    modifiers &= ~(1u << bit);
    out.text += kNames[bit];
    if (modifiers || trailing_space) out.text += ' ';
  }
}

// --- Types ---

void pattern_to_text(const char* words, text_output_control& out) {
  // Texts that are compared keep all words. In the readers' form, different expressions would both
  // become "<expression>" and different types would look the same.
  const bool is_compared = out.expand_typedefs;
  out.text += is_compared || out.debug_form ? words : pattern_words(words).text();
}

const char* integer_kind_name(integer_kind kind) {
  // The kind that plain char has on this target is "char", so on a target with unsigned plain char
  // ik_unsigned_char isn't "uchar".
  if (kind == (target.plain_char_is_signed ? ik_signed_char : ik_unsigned_char)) return "char";
  switch (kind) {
    case ik_char: case ik_signed_char: return "char";
    case ik_unsigned_char: return "uchar";
    case ik_short: return "short";
    case ik_unsigned_short: return "ushort";
    case ik_int: return "int";
    case ik_unsigned_int: return "uint";
    case ik_long: return "long";
    case ik_unsigned_long: return "ulong";
    // The names of vector types are built from these too, so in OpenCL the 64-bit vectors come out
    // as "long4" and not "long long4".
    case ik_long_long: return opt.opencl_level ? "long" : "long long";
    case ik_unsigned_long_long: return opt.opencl_level ? "ulong" : "unsigned long long";
    case ik_none: break;
  }
  return "**BAD-INT-KIND**";
}

const char* float_kind_name(float_kind kind) {
  static constexpr const char* kNames[] = {"half", "float", "double", "ldouble"};
  return kind < std::size(kNames) ? kNames[kind] : "**BAD-FLOAT-KIND**";
}

const char* calling_convention_name(calling_convention convention) {
  // In the order of calling_convention, which is the index. Each name brings its own trailing
  // space, and the default one is empty, so callers append the result as it is.
  static constexpr const char* kNames[] = {"",           "__cdecl ",       "__fastcall ", "__stdcall ", "__thiscall ",
                                           "__clrcall ", "CL_KERNEL_CALL "};
  return kNames[convention];
}

void qualifiers_to_text(type_qualifier_set qualifiers, bool trailing_space, text_output_control& out) {
  if (out.kr_c_form) return;
  bool any = false;
  auto write = [&](const char* word) {
    if (any) out.text += ' ';
    out.text += word;
    any = true;
  };
  if (qualifiers & tq_const) write("const");
  if (qualifiers & tq_volatile) write("volatile");
  if (qualifiers & tq_restrict) write(opt.gnu_c_mode || opt.gnu_cplusplus_mode ? "__restrict__" : "restrict");
  if (qualifiers & tq_unaligned) write("__unaligned");
  if (qualifiers & tq_near) write(opt.microsoft_mode ? "__near" : "near");
  if (qualifiers & tq_far) write(opt.microsoft_mode ? "__far" : "far");
  if (address_space_code space = address_space_of(qualifiers); space && job.display_address_spaces)
    write(address_space_table[space].keyword);
  // The space depends on a word having been written, so callers can ask for it without looking at
  // the set first.
  if (any && trailing_space) out.text += ' ';
}

void type_to_text(const il_type* type, text_output_control& out) {
  if (!type) {
    out.text += "<null-type>";
    return;
  }
  // A declarator encloses the name, so a type is written in two halves. For a pointer to an array
  // of 3 int the prefix gives "int (*" and the suffix ")[3]". Callers with a name put it between
  // the two calls.
  type_prefix_to_text(type, false, false, 0, out);
  type_suffix_to_text(type, false, out);
}

void type_prefix_to_text(const il_type* type, bool parenthesize, bool trailing_space,
                         type_qualifier_set extra_qualifiers, text_output_control& out) {
  if (!type) {
    out.text += out.debug_form ? "**NULL-TYPE-POINTER**" : "<something>";
    return;
  }
  written_type t(type, out);
  type_qualifier_set qualifiers = t.qualifiers | extra_qualifiers;
  // Such an image is written by its OpenCL name alone, and type_suffix_to_text leaves it out by
  // the same test.
  if (opencl_image_access_kind(type)) {
    entity_name_to_text(skip_to_opencl_type_name(type), iek_type, out);
    if (trailing_space) out.text += ' ';
    return;
  }
  type_qualifier_set memory = qualifiers & (tq_near | tq_far);                   // "const int __far *"
  // The qualifiers of an array belong to its elements. They stay in one set here, near and far
  // included, and go down as extra_qualifiers to the element, which puts them in their places.
  if (t.type->kind == tk_array) memory = 0;
  qualifiers &= ~memory;
  const bool more_follows = trailing_space || memory;
  switch (t.type->kind) {
    case tk_pointer:
      // Asks for parentheses in case the pointed type is a function or array, since "int *[3]"
      // would be an array of pointers. Other kinds ignore the request.
      type_prefix_to_text(t.type->pointed_type, true, true, 0, out);
      if (t.type->based_variable) out.text += std::string("__based(") + t.type->based_variable->name + ") ";
      // The rvalue flag is tested first, so it decides when both flags are set.
      out.text += t.type->is_rvalue_reference ? "&&" : t.type->is_reference ? "&" : "*";
      if (t.is_w64) out.text += more_follows || qualifiers || t.type->pointer_modifier ? "__w64 " : "__w64";
      pointer_modifiers_to_text(t.type->pointer_modifier, more_follows || qualifiers, out);
      qualifiers_to_text(qualifiers, more_follows, out);
      break;
    case tk_routine:
      if (has_trailing_result(t.type, out)) out.text += "auto ";
      else if (!belongs_to_closure(t.type)) type_prefix_to_text(t.type->return_type, false, true, 0, out);
      // The parenthesis opened here is closed by type_suffix_to_text through close_pending.
      // Qualifiers and calling convention go inside it, in front of the star: "int (__stdcall
      // *)(int)".
      if (parenthesize) out.text += '(';
      qualifiers_to_text(qualifiers, true, out);
      if (t.type->routine_supplement->calling_convention_is_explicit)
        out.text += calling_convention_name(t.type->routine_supplement->calling_convention);
      break;
    case tk_array:
      type_prefix_to_text(t.type->element_type, false, true, qualifiers, out);
      if (parenthesize) out.text += '(';
      break;
    case tk_ptr_to_member:
      type_prefix_to_text(t.type->member_type, true, true, 0, out);
      if (t.type->member_class_type) base_type_to_text(skip_typerefs(t.type->member_class_type), out);
      out.text += "::*";                                 // without a class after an error
      qualifiers_to_text(qualifiers, more_follows, out);
      break;
    default:
      qualifiers_to_text(qualifiers, true, out);
      base_type_to_text(t.type, out);
      t.may_alias_to_text(out);
      if (t.is_w64) out.text += " __w64";
      if (more_follows) out.text += ' ';
  }
  qualifiers_to_text(memory, trailing_space, out);
}

void type_suffix_to_text(const il_type* type, bool close_pending, text_output_control& out) {
  if (!type || opencl_image_access_kind(type)) return;
  // Must be built with the same settings as in the prefix. If out changed between the two calls,
  // one could stop at a typedef and the other go on to the array behind it, and the parentheses
  // wouldn't match.
  written_type t(type, out);
  // A pointer has no suffix of its own, but what it points to may have one, and then has an open
  // parenthesis to close.
  if (t.type->kind == tk_pointer) return type_suffix_to_text(t.type->pointed_type, true, out);
  if (t.type->kind == tk_ptr_to_member) return type_suffix_to_text(t.type->member_type, true, out);
  if (t.type->kind != tk_routine && t.type->kind != tk_array) return;
  if (close_pending) out.text += ')';
  if (t.type->kind == tk_routine) param_list_to_text(t.type, out);
  else array_bound_to_text(t.type, out);
  t.may_alias_to_text(out);
  // param_list_to_text has written the whole result type behind "->" in these two cases; going on
  // would write its suffix twice.
  if (belongs_to_closure(t.type) || (t.type->kind == tk_routine && has_trailing_result(t.type, out))) return;
  // The result or element may have a second half as well: a function of int that returns a pointer
  // to int[3] is "int (*(int))[3]", and for int[2][3] this adds the "[3]".
  type_suffix_to_text(t.type->kind == tk_routine ? t.type->return_type : t.type->element_type, false, out);
}

// "(int)", "(int) C", "(int) const", of a closure "(int) mutable->long"
void param_list_to_text(const il_type* routine_type, text_output_control& out) {
  const il_routine_type_supplement& routine = *routine_type->routine_supplement;
  out.text += '(';
  if (routine.is_prototyped || is_cplusplus()) {
    // An empty list means "no parameters" in C++, but in C that has to be written "void". A C
    // function without a prototype skips this block and stays "()".
    if (!routine.param_types) out.text += routine.has_ellipsis ? "..." : is_cplusplus() ? "" : "void";
    for (const il_param_type* param = routine.param_types; param; param = param->next) {
      if (param->is_pack_expansion) out.text += "... ";
      type_to_text(param->type, out);
      if (param->is_pack) out.text += "...";
      if (param->next || routine.has_ellipsis) out.text += ", ";
      if (!param->next && routine.has_ellipsis) out.text += "...";
    }
  }
  out.text += ')';
  if (is_cplusplus() && routine.linkage == lk_c && !routine.this_class) out.text += " C";
  const bool is_of_closure = belongs_to_closure(routine_type);
  if (is_of_closure) {
    // The call operator of a closure is const unless the lambda was declared mutable, so it's the
    // missing const that is written.
    if (!(routine.this_qualifiers & tq_const)) out.text += " mutable";
  } else if (routine.this_qualifiers) {
    out.text += ' ';
    qualifiers_to_text(routine.this_qualifiers, false, out);
  }
  if (!is_of_closure && !has_trailing_result(routine_type, out)) return;
  out.text += "->";
  type_to_text(routine_type->return_type, out);
}

// --- Names ---

void entity_name_to_text(const source_corresp* entity, il_entry_kind kind, text_output_control& out) {
  if (is_cplusplus()) scope_qualifier_to_text(entity->parent_scope, out);
  entry_name_to_text(entity, kind, out);
}

// Its class or namespace may be gone from the program while some class is still told by it.
static void template_name_to_text(const il_template& named, text_output_control& out) {
  scope_qualifier_to_text(home_of_symbol(named.symbol), out);
  entry_name_to_text(&named, iek_template, out);
}

// A name that doubles with each level would never end.
constexpr size_t kLongestTypeText = 10000;

void template_args_to_text(const il_template_arg* args, const il_template_arg* end, text_output_control& out) {
  // Writes from args up to end, which isn't included; null means the whole list. Another end has
  // to lie on this list, or the loop would run past its last element.
  for (const il_template_arg* arg = args; arg != end; arg = arg->next) {
    if (arg != args) out.text += ", ";
    // Tested before each argument and against all of the text, also what stood there before the
    // call. Nested lists each stop by themselves, while the callers still write their closing
    // brackets.
    if (out.text.size() > kLongestTypeText) {
      out.text += "...";
      break;
    }
    if (arg->kind == tak_type) type_to_text(arg->type, out);
    else if (arg->kind == tak_nontype) template_constant_to_text(arg->constant, out);
    else if (arg->kind == tak_template) template_name_to_text(*arg->assoc_template, out);
    if (arg->is_pack_expansion) out.text += "...";
  }
}

void entry_name_to_text(const source_corresp* entity, il_entry_kind kind, text_output_control& out) {
  // Null stands for an entity without a printable name. With has_external_name set, the name to
  // show is in alt_name.
  const char* name = entity->prints_as_unnamed || !entity->name ? nullptr
                     : entity->has_external_name                ? entity->alt_name
                                                                : entity->name;
  // A conversion function is named by its result, "operator int", whatever its name field holds.
  // Typedefs around the function type are skipped to reach return_type.
  if (kind == iek_routine && static_cast<const il_routine*>(entity)->special_kind == sfk_conversion) {
    out.text += "operator ";
    type_to_text(skip_typerefs(static_cast<const il_routine*>(entity)->type)->return_type, out);
  } else if (name) {
    out.text += name;
  } else if (kind == iek_type && !out.debug_form &&
             lambda_class_name_to_text(static_cast<const il_type*>(entity), out)) {
  } else {
    out.text += "<unnamed";
    char address[24];
    // The address tells unnamed entities apart in debug output; otherwise it's formatted but not
    // written.
    snprintf(address, sizeof address, "@%lx", reinterpret_cast<unsigned long>(entity));
    if (out.debug_form) out.text += address;
    out.text += '>';
  }
  if (is_cplusplus() && kind == iek_type) {
    auto* type = static_cast<const il_type*>(entity);
    // Arguments follow the bare name of an instance: "Box" becomes "Box<int>". A typedef of an
    // instance is no class kind and gets none.
    if (is_class_kind(type->kind) && type->class_supplement && type->class_supplement->template_args) {
      out.text += '<';
      template_args_to_text(type->class_supplement->template_args, nullptr, out);
      out.text += '>';
    }
  }
}

} // namespace fe
