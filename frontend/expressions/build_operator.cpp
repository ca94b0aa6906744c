#include "frontend/expressions/build_operator.h"

#include "frontend/base/settings.h"
#include "frontend/expressions/property.h"
#include "frontend/overloading/operator_function.h"

namespace fe {
namespace {

struct rule_tables {
  operator_rule *prefix[tok_last] = {}, *infix[tok_last] = {};

  constexpr rule_tables() {
    constexpr operator_rule* none = nullptr;
#define FE_PREFIX(token, scanner, rule) prefix[tok_##token] = rule;
#define FE_CPLUSPLUS(token, scanner)
#define FE_INFIX(token, level, grouping, scanner, rule) infix[tok_##token] = rule;
#include "frontend/expressions/operators.def"
#undef FE_PREFIX
#undef FE_CPLUSPLUS
#undef FE_INFIX
  }
};
constexpr rule_tables rules;

void build(const operator_use& use, operator_rule* rule, bool is_postfix) {
  if (is_cplusplus()) {
    if (use.left.kind == ok_property_ref) return build_operator_on_property(use, is_postfix);
    if (call_operator_function(use, is_postfix)) return;
  }
  rule(use);
}

} // namespace

void build_operator(const operator_use& use) { build(use, rules.infix[use.op], !use.right); }
void build_prefix_operator(const operator_use& use) { build(use, rules.prefix[use.op], false); }

} // namespace fe
