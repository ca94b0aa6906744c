#include "frontend/templates/definition_check.h"

#include <utility>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/make_type.h"
#include "frontend/il/source_file.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/templates/class_template.h"
#include "frontend/templates/template_id.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

// False: a parameter is a template, for which nothing can stand.
bool make_arguments(const template_params& params, il_list<il_template_arg>& args) {
  for (const template_param& param : params) {
    if (param.kind == sk_class_template) return false;
    il_template_arg* arg = alloc_template_arg(param.kind == sk_type ? tak_type : tak_nontype);
    if (param.kind == sk_type) arg->type = error_type();
    else arg->constant = make_error_constant_in_file_scope();
    args.append(arg);
  }
  return true;
}

} // namespace

bool reads_for_errors_alone(const il_type* class_type) {
  const template_instance* instance = instance_around(class_type);
  return instance && instance->is_check;
}

bool depends_on_error(il_type* type) {
  if (type_contains_error(type)) return true;
  const bool is_checking = !diag.contexts.empty() && !diag.contexts[0].entity;
  return is_checking && traverse_type_tree(
                            type,
                            [](il_type* t, bool& stop) {
                              stop = is_class_kind(t->kind);
                              return stop && t->symbol && reads_for_errors_alone(t);
                            },
                            twf_return | twf_params | twf_this_class | twf_skip_typerefs);
}

void check_definition(template_symbol_supplement& of) {
  if (!opt.parse_templates || scopes.instantiation_context >= 0 || seq_is_in_system_header(of.position.seq)) return;
  il_list<il_template_arg> args{}, source_args{};
  template_symbol_supplement& primary = of.primary ? *of.primary : of;
  if (!make_arguments(primary.params, args) || !make_arguments(of.params, source_args)) return;
  const int shown = std::exchange(diag.min_reported_severity, sev_soft_error);
  template_instance& instance = make_template_class(primary, args.first);
  instance.instance_symbol->type->class_supplement->template_args =      // what messages call it
      of.primary ? of.pattern_args : own_parameters_as_args(of.params);
  instance.source = &of;
  instance.source_args = source_args.first;
  instance.is_check = true;
  read_class_instance(instance);
  of.checked_class = instance.instance_symbol->type;
  diag.min_reported_severity = shown;
}

} // namespace fe
