// Builds a type from its C spelling, so that tests can be tables: "__global const float4*", "int (*[2])(char)".
#pragma once
#include <cstring>
#include <string>
#include <vector>

#include "frontend/il/alloc.h"
#include "frontend/il/make_type.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_size.h"

// Reads by recursive descent: specifiers() gives the base type and declarator() wraps it, with
// suffix() adding arrays and parameter lists. They share one reading position, so each call starts
// where the last one stopped.
class TypeReader {
 public:
  static fe::il_type* read(const char* text) {
    TypeReader reader(text);
    return reader.declarator(reader.specifiers());
  }

 private:
  explicit TypeReader(const char* text) : p_(text) {}

  // Skips spaces even when the token doesn't match, and moves past the token only when it does.
  bool take(const char* token) {
    while (*p_ == ' ') ++p_;
    size_t length = strlen(token);
    if (strncmp(p_, token, length)) return false;
    // A token that ends in a letter or digit has to be a whole word: "int" is refused at "int4",
    // which leaves it for the vector spelling.
    bool word = isalnum(static_cast<unsigned char>(token[length - 1]));
    if (word && (isalnum(static_cast<unsigned char>(p_[length])) || p_[length] == '_')) return false;
    p_ += length;
    return true;
  }

  fe::type_qualifier_set qualifiers() {
    using namespace fe;
    type_qualifier_set found = 0;
    // Goes round until a pass takes nothing, so qualifiers may stand in any order: in "volatile
    // const" the first pass finds only volatile and the second const.
    for (bool any = true; any;) {
      any = false;
      auto add = [&](const char* word, type_qualifier_set bits) { if (take(word)) found |= bits, any = true; };
      add("const", tq_const);
      add("volatile", tq_volatile);
      add("restrict", tq_restrict);
      for (int code = as_global; code <= as_autothis; ++code)
        add(address_space_table[code].keyword, address_space_qualifier(address_space_code(code)));
    }
    return found;
  }

  fe::il_type* scalar() {
    using namespace fe;
    if (take("struct")) return tag(tk_struct);
    if (take("union")) return tag(tk_union);
    if (take("enum")) {
      il_type* type = tag(tk_integer);
      type->is_enum = true;
      set_type_size(type);
      return type;
    }
    bool is_unsigned = take("unsigned"), is_signed = !is_unsigned && take("signed");
    struct { const char* name; integer_kind kind; } integers[] = {
        {"char", is_signed ? ik_signed_char : is_unsigned ? ik_unsigned_char : ik_char},
        {"short", is_unsigned ? ik_unsigned_short : ik_short},
        {"long", is_unsigned ? ik_unsigned_long : ik_long},
        {"int", is_unsigned ? ik_unsigned_int : ik_int},
        {"uchar", ik_unsigned_char}, {"ushort", ik_unsigned_short}, {"uint", ik_unsigned_int}, {"ulong", ik_unsigned_long}};
    for (auto& row : integers) if (vector_or_scalar(row.name, &row.kind, nullptr)) return result_;
    // A sign word with no integer name after it stands for int, so "unsigned" is unsigned int.
    if (is_unsigned || is_signed) return integer_type(is_unsigned ? ik_unsigned_int : ik_int);
    struct {
      const char* name;
      float_kind kind;
    } floats[] = {{"half", fk_half}, {"float", fk_float}, {"double", fk_double}};
    for (auto& row : floats) if (vector_or_scalar(row.name, nullptr, &row.kind)) return result_;
    if (take("bool")) return bool_type();
    if (take("void")) return void_type();
    ADD_FAILURE() << "no type at: " << p_;
    return error_type();
  }

  // Exactly one of i and f is non-null and picks the integer or the floating makers. The type
  // comes back in result_, which is set only when this returns true.
  bool vector_or_scalar(const char* name, const fe::integer_kind* i, const fe::float_kind* f) {
    using namespace fe;
    for (uint32_t count : {16u, 8u, 4u, 3u, 2u, 1u}) {
      std::string word = name + (count == 1 ? "" : std::to_string(count));
      if (!take(word.c_str())) continue;
      result_ = i ? count == 1 ? integer_type(*i) : integer_vector_type(*i, count)
                  : count == 1 ? float_type(*f) : float_vector_type(*f, count);
      return true;
    }
    return false;
  }

  fe::il_type* tag(fe::type_kind kind) {                 // a new type each time
    while (*p_ == ' ') ++p_;
    const char* start = p_;
    while (isalnum(static_cast<unsigned char>(*p_))) ++p_;
    fe::il_type* type = fe::alloc_type(kind);
    type->name = fe::copy_counted_string_to_il(true, start, p_ - start);
    return type;
  }

  fe::il_type* specifiers() {
    fe::type_qualifier_set found = qualifiers();
    fe::il_type* type = scalar();
    found |= qualifiers();
    return found ? fe::make_qualified_type(type, found) : type;
  }

  // An abstract declarator: what follows a "(" of its own applies last.
  fe::il_type* declarator(fe::il_type* type) {
    using namespace fe;
    while (take("*")) {
      type = make_pointer_type(type);
      // Qualifiers after a star belong to that pointer, not to its target.
      if (type_qualifier_set found = qualifiers()) type = make_qualified_type(type, found);
    }
    const char* inner = nullptr;
    while (*p_ == ' ') ++p_;
    // A parenthesis followed at once by a star or another parenthesis groups a declarator; any
    // other opens a parameter list, which suffix() reads.
    if (*p_ == '(' && (p_[1] == '*' || p_[1] == '(')) {
      inner = p_ + 1;
      for (int depth = 0; *p_; ++p_)
        if ((depth += (*p_ == '(') - (*p_ == ')')) == 0) break;
      ++p_;
    }
    type = suffix(type);
    if (!inner) return type;
    // In "int (*[2])(char)" the suffix has already made a routine from int; going back to the
    // group then puts the pointer and the array of 2 around it.
    const char* after = p_;
    p_ = inner;
    type = declarator(type);
    p_ = after;
    return type;
  }

  fe::il_type* suffix(fe::il_type* type) {
    using namespace fe;
    if (take("[")) {
      // Empty brackets convert no digits and give bound 0, the open array.
      uint64_t bound = strtoull(p_, const_cast<char**>(&p_), 10);
      take("]");
      // The suffix to the right is applied first, so "int[2][3]" is two arrays of three.
      return make_array_type(suffix(type), bound);
    }
    if (take("(")) {
      std::vector<il_type*> params;
      bool open = false, prototyped = true;
      // Empty parentheses make a routine without a prototype, "(void)" one with a prototype and no
      // parameters. Taking "void)" as one token leaves "(void*)" to be read as a parameter.
      if (take(")")) prototyped = false;
      else if (!take("void)"))
        do {
          if (take("...")) open = true;
          else params.push_back(declarator(specifiers()));
        } while (take(","));
      if (prototyped) take(")");
      il_type* routine = make_routine_type(type);
      for (il_type* param : params) append_param_type(routine, param);
      routine->routine_supplement->has_ellipsis = open;
      routine->routine_supplement->is_prototyped = prototyped;
      return routine;
    }
    return type;
  }

  const char* p_;
  fe::il_type* result_ = nullptr;
};
