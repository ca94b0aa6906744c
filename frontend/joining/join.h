// Several translation units as one program. The first one is the primary; the others lend it what it needs.
//
//     a.c:  int f(int);  int run(void) { return f(4); }         the joined program: run, f, twice
//     b.c:  static int twice(int x) { return 2 * x; }
//           int f(int x) { return twice(x); }
//           int other(void) { return 0; }                       nobody needs it
//
// Each unit was read by itself, and has its own records even of what all of them declare. So first we find out which
// entities correspond, then the records of the other unit become the primary's, where they lie; only their pointers
// change: to one of two records that mean the same.
//
//     functions, variables      those that linkers know by the same name
//     structures, enumerations  those of one name and with the same members; likewise typedefs
//     namespaces, classes       of C++: those of one name, and what they hold follows these rules, too
//     anything else             stays apart, under a generated name when its own is taken
#pragma once
#include <memory>
#include <vector>
#include "frontend/il/il_state.h"

namespace fe {

class unit_joiner {
 public:
  explicit unit_joiner(const std::vector<il_template*>& templates);  // the current unit is the primary
  ~unit_joiner();
  // Takes over another unit's program, whose function bodies lie in the given regions. What can't be true of one
  // program is reported as an error. Templates stay where they are, but nothing else has their names.
  void join(const il_state& other, const std::vector<int32_t>& bodies, const std::vector<il_template*>& templates);
  // Behind the last one. void f(S = S()); is there once now, and so is what ends the object.
  void finish();

 private:
  std::unique_ptr<class joined_names> names_;
};

} // namespace fe
