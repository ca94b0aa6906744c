// Which types of two units are the same? Each structure, enumeration and typedef of one unit is paired with the other's
// of that name, in the hope that they are alike. Where their members tell them apart, all pairs that counted on it go,
// too:
//
//     struct node { struct node *next; struct value v; };     alike, as long as both have the same struct value
#pragma once
#include <unordered_map>
#include <vector>
#include "frontend/il/type.h"

namespace fe {

class type_pairs {
 public:
  struct pair {
    il_type *type, *partner;
    bool is_refuted, differs;            // differs: by itself, not because of a named type that a member has
    std::vector<uint32_t> dependents;
  };

  void add(il_type* type, il_type* partner) { find_or_add(type, partner); }
  void decide();                         // compares all pairs, and those that turn up on the way
  const std::vector<pair>& all() const { return pairs_; }

 private:
  uint32_t find_or_add(il_type* type, il_type* partner);
  void refute(uint32_t first);
  bool are_alike(uint32_t which);
  bool are_classes_alike(const il_type* a, const il_type* b, uint32_t which);
  bool is_same(il_type* a, il_type* b, uint32_t which);

  std::vector<pair> pairs_;
  std::unordered_map<const il_type*, uint32_t> by_type_;
  bool differs_ = false;                 // the pair at hand
};

inline bool is_enumeration(const il_type* type) { return type->kind == tk_integer && type->is_enum; }
inline bool is_tag(const il_type* type) { return is_class_kind(type->kind) || is_enumeration(type); }
bool is_unnamed(const il_type* type);    // a structure or enumeration, by its source

} // namespace fe
