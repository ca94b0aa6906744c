#pragma once

#include "sc/core/arena.h"
#include "sc/core/compiler.h"

namespace sc {

// A program as the client gave it, or said anew.
struct ILWords {
  const uint32_t* il;
  uint32_t count;
  bool hasFunctions = true;          // or may have some
  const uint32_t* places = nullptr;  // where each word stood behind the client's head, kMade: nowhere; null: here
  static constexpr uint32_t kMade = ~0u, kHead = 2;

  uint32_t PlaceOf(const uint32_t* at) const { return places ? places[at - il] : uint32_t(at - il - kHead); }
};

// One that is being said.
class ILText {
 public:
  explicit ILText(Arena* arena) : words_(arena), places_(arena) {}
  void PushBack(uint32_t word, uint32_t place = ILWords::kMade) { words_.PushBack(word), places_.PushBack(place); }
  void Copy(const ILWords& from, const uint32_t* begin, const uint32_t* end) {
    for (; begin != end; ++begin) PushBack(*begin, from.PlaceOf(begin));
  }
  void Copy(const ILText& from, uint32_t begin, uint32_t end) {
    for (; begin != end; ++begin) PushBack(from.words_[begin], from.places_[begin]);
  }
  uint32_t size() const { return words_.size(); }
  uint32_t& back() { return words_.back(); }
  ILWords Program() const { return {words_.begin(), words_.size(), true, places_.begin()}; }

 private:
  Vector<uint32_t> words_, places_;
};

// A program whose branches lead to labels, said with ifs and loops (branches.cpp). One without any stays as it is.
ILWords StructureBranches(const uint32_t* il, uint32_t count, Compiler* compiler);

// Calls through tables become switches over plain calls (function_tables.cpp).
ILWords ReplaceTableCalls(ILWords program, Compiler* compiler);

// Functions that call each other in a circle become many that don't (recursion.cpp).
ILWords UnrollRecursion(ILWords program, Compiler* compiler);

}  // namespace sc
