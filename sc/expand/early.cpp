// Expansions that come before memory has addresses.
#include "sc/expand/expander.h"

namespace sc {
namespace {

constexpr ExpansionTable kEarly;

}  // namespace

void ExpandEarly(Compiler* compiler) { Expander(compiler, kEarly).Run(); }

}  // namespace sc
