#include "frontend/templates/default_argument.h"

#include <optional>

#include "frontend/declarations/declarator.h"
#include "frontend/expressions/full_expression.h"
#include "frontend/templates/instantiation_scope.h"
#include "frontend/templates/pattern.h"
#include "frontend/templates/state.h"

namespace fe {

// 1 < 2 opens no list of arguments, but n < 2 may.
static bool may_open_list(token_kind token, const cached_token* before) {
  return token == tok_lt && opens_template_arguments(before, tok_template);
}

// How many "<" are open behind these tokens, if `open` were before them?
static int32_t count_open(const cached_token* token, int32_t open) {
  const cached_token* before = nullptr;
  for (int32_t brackets = 0; token; before = token, token = token->next) {
    brackets += opens_bracket(token->kind) - closes_bracket(token->kind);
    if (!brackets) open += may_open_list(token->kind, before) - (open > 0 && token->kind == tok_gt);
  }
  return open;
}

// rest-of-list: token* '>'
// At a "," behind an open "<": takes the rest of a list of template arguments, whose template may be a member that
// follows later. False: there is none, for the next parameter has a default argument, too, or no ">" closes a list.
//
//     int f(int i = Pair<n, 3>::size, int j = 4);     ", 3>"
//     int g(int i = n < 3, bool b = 4 > n);           none
static bool cache_rest_of_list(token_cache& tokens) {
  token_cache rest{};
  for (int32_t open = 1; open > 0; get_token()) {
    const token_kind token = lex.curr_token;
    const bool names_operator = rest.last && rest.last->kind == tok_operator;
    const bool is_parameter =          // "T... rest" or "...", but not the "U..." of Pair<T, U...>
        (token == tok_assign && !names_operator) ||
        (token == tok_ellipsis && (next_token() == tok_identifier || next_token() == tok_rparen));
    if (is_parameter || token == tok_semicolon || token == tok_end_of_source || closes_bracket(token)) {
      rescan_cached_tokens(rest);
      return false;
    }
    open += may_open_list(token, rest.last) - (token == tok_gt && !names_operator) - 2 * (token == tok_shr);
    if (opens_bracket(token)) cache_token_stream_until_matching_token(rest);
    if (lex.curr_token != tok_end_of_source) cache_curr_token(rest);
  }
  tokens.last->next = rest.first;
  tokens.last = rest.last;
  return true;
}

// cached-default-argument: token*
void cache_default_argument(token_cache& tokens) {
  stop_token_set end{};
  end.counts[tok_comma] = end.counts[tok_rparen] = end.counts[tok_semicolon] = 1;
  const cached_token* last_list = nullptr;
  for (int32_t open = 0;; --open, last_list = tokens.last) {
    cache_token_stream(tokens, end);
    while (tokens.last && tokens.last->kind == tok_operator && lex.curr_token == tok_comma) {
      cache_curr_token(tokens);
      get_token();
      cache_token_stream(tokens, end);
    }
    open = count_open(last_list ? last_list->next : tokens.first, open);
    if (lex.curr_token != tok_comma || !open || !cache_rest_of_list(tokens)) break;
  }
  terminate_token_cache(tokens);
}

static void keep(il_param_type& param, const deferred_default_arg& value) {
  templates.default_args.push_back(value);
  param.deferred_default = &templates.default_args.back();
}

bool defer_default_argument(il_param_type& param) {
  if (!in_pattern() && !templates.function_being_declared) return false;
  token_cache tokens{};
  cache_default_argument(tokens);
  if (in_pattern()) discard_token_cache(tokens);
  else keep(param, {scopes.top().assoc_type, nullptr, templates.function_being_declared, templates.function_args, tokens, false});
  return true;
}

void defer_default_argument(il_param_type& param, il_type* function, il_type* class_type, const token_cache& tokens) {
  keep(param, {function, class_type, nullptr, nullptr, tokens, false});
}

// deferred-default-argument: assignment-expression
void read_deferred_default_argument(il_param_type& param, const il_routine* function) {
  deferred_default_arg* value = param.deferred_default;
  if (!value || param.default_arg) return;
  if (value->is_being_read || templates.have_no_end) return error_here(msg_recursive_default_arg);
  if (opt.pending_instantiations_limit >= 0 && templates.argument_depth >= uint32_t(opt.pending_instantiations_limit)) {
    templates.have_no_end = true;      // each may need several others
    return error_here(msg_recursive_default_arg);
  }
  ++templates.argument_depth;
  value->is_being_read = true;
  {
    std::optional<instantiation_context> context;
    if (function && function->is_template_instance)
      context.emplace(reads_for_errors_alone() ? nullptr : function->symbol, error_position);
    instantiation_scope scope;
    if (value->class_type) push_class_scopes(value->class_type);
    if (value->of) push_scopes_of_template(value->of->symbol);
    if (value->of && value->of->in_class && !value->of->symbol->is_class_member)         // a friend
      push_class_scopes(value->of->in_class);
    if (value->of) push_template_arguments(value->of->params, value->args);
    const parameters_in_front parameters(value->function, param);
    // Its friends let the function name what they keep to themselves.
    if (const symbol* s = function ? function->symbol : nullptr)
      declarators.declared_function = {s->header, s->is_class_member ? s->parent_class : nullptr,
                                       value->of ? value->of->pattern : function->type};
    token_replay tokens(value->tokens);
    param.default_arg = scan_lasting_expression(param.type);
    if (lex.curr_token != tok_end_of_source) error_here(msg_unexpected_end_of_default_arg);
  }
  value->is_being_read = false;
  --templates.argument_depth;
}

} // namespace fe
