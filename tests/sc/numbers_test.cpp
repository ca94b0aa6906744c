// The table of numbered questions names what exists: this file compiles only then.
#include "sc/core/region.h"
#include "sc/core/shader_info.h"
#include "sc/target/hw_limits.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

template <auto...>
struct Exists {};
#define SC_NUMBERED(owner, number, name) using owner##_##name = Exists<&owner::name>;
#include "sc/core/numbers.def"
#undef SC_NUMBERED

}  // namespace
}  // namespace sc
