/*
 * Turns the tokens of a constant or type that depends on template parameters into a tree of
 * pattern_node, and compares two such trees. read() replays the tokens within a trial reading and
 * lets a tree_reader descend through them: expression() calls unary(), which calls primary() and
 * postfix(), and names go through name() and component(). These methods share the lexer's current
 * token and a failure flag that is tested at the end, so a tree comes back whole or as null.
 * same_pattern() then walks two finished trees side by side.
 */
#include "frontend/templates/pattern_tree.h"

#include <cstring>

#include "frontend/declarations/decl_specifiers.h"
#include "frontend/declarations/declaration.h"
#include "frontend/declarations/type_name.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/make_type.h"
#include "frontend/il/table_use.h"
#include "frontend/names/qualified_name.h"
#include "frontend/nesting.h"
#include "frontend/scopes/lookup.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/templates/instantiation_scope.h"
#include "frontend/templates/template_id.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

// Of two operators, the one with the larger number takes the operand between them.
int precedence_of(uint8_t operator_kind) {
  // Levels run from 14, the tightest, down to 1 for the comma. 0 means that no binary operator
  // stands here, which ends the loop in expression().
  switch (operator_kind) {
    case 39: return 14;  // ->*
    case 7:
    case 8:
    case 9: return 13;  // * / %
    case 5:
    case 6: return 12;  // + -
    case 26:
    case 27: return 11;  // << >>
    case 16:
    case 17:
    case 32:
    case 33: return 10;  // < > <= >=
    case 30:
    case 31: return 9;  // == !=
    case 44:
    case 45: return 8;  // <? >?
    case 11: return 7;  // &
    case 10: return 6;  // ^
    case 12: return 5;  // |
    case 34: return 4;  // &&
    case 35: return 3;  // ||
    case 43:
    case 15:
    case 18:
    case 19:
    case 20:
    case 21:
    case 22:
    case 23:
    case 24:
    case 25:
    case 28:
    case 29: return 2;  // ? and assignments, which begin on the right
    case 38: return 1;  // ,
    default: return 0;
  }
}

// A recursive descent reader for one tree. Its methods start with the first token of their
// construct current and, if they succeed, leave the token behind it current. After a failure they
// still return nodes, so the result counts only once whole_constant() or whole_type() has looked
// at has_failed_.
class tree_reader {
 public:
  pattern_node* whole_constant() {
    // Level 2 leaves out the comma operator: in "a, b" reading stops at the comma, and the test
    // for the end of the tokens then makes it a failure.
    pattern_node* tree = expression(2);
    if (lex.curr_token != tok_end_of_source) fail();
    return has_failed_ ? nullptr : tree;
  }

  // whole-type: 'decltype' in-parentheses | 'typename' name
  pattern_node* whole_type() {
    if (lex.curr_token != tok_typename) {  // decltype(x)
      pattern_node* node = make(pnk_decltype);
      get_token();
      // in_parentheses() takes the outer pair itself and doesn't note it in enclosed_. So
      // "decltype(x)" is of a name, while in "decltype((x))" the inner pair makes x the enclosed_
      // node and is_of_name stays false. In "decltype((x).y)" the selection is a new node around
      // x, so it counts as a name again.
      const pattern_node* of = node->operands = in_parentheses();
      node->is_of_name =
          of != enclosed_ && (of->kind == pnk_parameter || of->kind == pnk_member || of->kind == pnk_selection);
      return has_failed_ ? nullptr : node;
    }
    get_token();
    pattern_node* tree = name();
    return has_failed_ ? nullptr : tree;
  }

 private:
  static pattern_node* make(pattern_node_kind kind) {
    // The braces give the fields that a kind doesn't use their default values. same_pattern()
    // relies on this, as it compares the same fields whatever the kind is.
    auto* node = new (alloc_record(tr_pattern_node, sizeof(pattern_node))) pattern_node{};
    node->kind = kind;
    return node;
  }
  // Operands form a list through `next`. The link of `first` is overwritten, so a node can be an
  // operand of one parent at a time and must not bring a list of its own.
  static pattern_node* make(pattern_node_kind kind, pattern_node* first, pattern_node* second = nullptr) {
    pattern_node* node = make(kind);
    node->operands = first;
    if (first) first->next = second;
    return node;
  }
  pattern_node* of_type(il_type* type) {
    // A missing or erroneous type becomes a failure here, so callers can read ->type from the
    // result without a test.
    if (!type || is_error_type(type)) return fail();
    pattern_node* node = make(pnk_type);
    node->type = type;
    return node;
  }

  pattern_node* fail() {  // there is no tree for what comes here
    has_failed_ = true;
    // A node and not null, because callers go on using what they get, as in left->next->next or
    // of_type(...)->type. The flag is what discards the tree.
    return make(pnk_global);
  }
  void expect(token_kind token) {
    // On a mismatch reading goes on at the same token, so loops that rely on expect() to advance
    // must test has_failed_ too.
    if (!match_token(token)) fail();
  }

  // Behind "(". S<T> does, S<T>::x doesn't: only "typename" makes a type of it. "typename S<T>::x(3)" is a value.
  bool starts_type() {
    // Other tokens can be judged by the general test for declarations. A name has to be read first
    // to see what it stands for.
    if (lex.curr_token != tok_identifier && lex.curr_token != tok_colon_colon && lex.curr_token != tok_typename)
      return token_starts_declaration(dp_operand);
    // The tokens up to the matching ")" are taken out of the stream, tried on a copy and put back
    // at the end, so the caller finds the same current token as before the question.
    token_cache rest{};
    stop_token_set end{};
    end.counts[tok_rparen] = 1;
    cache_token_stream(rest, end);
    token_cache copy = copy_of_token_cache(rest);
    terminate_token_cache(copy);
    // A failure during the trial only means "not a type" and must not spoil the tree that is being
    // built, so the flag gets its old value back.
    const bool had_failed = has_failed_;
    bool is_type;
    {
      token_replay replay(copy);
      const bool is_typename = match_token(tok_typename);
      token_kind second;
      // A "(" behind the type makes it a value, as in "T(3)", unless "(*)" follows as in "T
      // (*)[3]". With "T*" no "(" follows and the answer is yes.
      is_type = (name()->kind == pnk_type || is_typename) &&
                (lex.curr_token != tok_lparen ||
                 (next_two_tokens(tok_star, second) == tok_star && second == tok_rparen));  // int (*)[3]
    }
    has_failed_ = had_failed;
    discard_token_cache(copy);
    rescan_cached_tokens(rest);
    return is_type;
  }

  static uint8_t operator_here() {
    // The number comes from the spelling, so "-" gives 6 in both "a - b" and "-a". The position
    // tells the reader which it is, and the number of operands tells same_pattern().
    return lex.curr_token == tok_identifier || lex.curr_token == tok_end_of_source
               ? uint8_t(0)
               : operator_kind_of_text(curr_token_text().c_str());
  }

  // in-parentheses: '(' expression ')'
  pattern_node* in_parentheses() {
    expect(tok_lparen);
    pattern_node* inner = expression(1);
    expect(tok_rparen);
    return inner;
  }

  // expression: unary (binary-operator expression | '?' expression ':' expression)*
  pattern_node* expression(int least) {
    // Precedence climbing: `least` is the weakest level that this call may take, 1 with the comma
    // operator and 2 without it. Weaker operators are left to the caller.
    nesting_level guard;
    pattern_node* left = unary();
    for (;;) {
      const uint8_t op = operator_here();
      const bool is_dot_star = lex.curr_token == tok_dot_star;
      // ".*" is recognized by its token and gets the level of "->*"; the code "ds" marks its node.
      const int precedence = is_dot_star ? 14 : precedence_of(op);
      if (has_failed_ || !precedence || precedence < least) return left;
      get_token();
      pattern_node* node = make(pnk_operation, left);
      node->operator_kind = op;
      if (is_dot_star) node->code = "ds";
      if (op == 43) {
        // Three operands in one list: condition, middle, last. The middle is bounded by ":" and
        // may hold a comma. The last is read at level 2, so "a ? b : c ? d : e" becomes a ? b : (c
        // ? d : e).
        left->next = expression(1);
        expect(tok_colon);
        left->next->next = expression(precedence);
      } else {
        // One level higher on the right groups to the left: in "a - b - c" the operand behind the
        // first "-" is read from level 13, stops at the second "-" (12), and the loop builds (a -
        // b) - c. Assignments stay at 2, so "a = b = c" becomes a = (b = c).
        left->next = expression(precedence == 2 ? 2 : precedence + 1);
      }
      left = node;
    }
  }

  // unary: size | '::'? new | '::'? 'delete' ('[' ']')? unary | (operator | '(' type-name ')') unary |
  //        'throw' expression? | (primary | in-parentheses) postfix
  pattern_node* unary() {
    nesting_level guard;
    const token_kind token = lex.curr_token;
    const uint8_t op = operator_here();
    if (token == tok_sizeof || token == tok_alignof) return size();
    if (token == tok_real || token == tok_imag) {
      get_token();
      pattern_node* node = make(pnk_operation, unary());
      // The codes are operator names of the Itanium C++ ABI. This one is a vendor operator: "v1"
      // for one operand, then the name with its length, 8 for __real__.
      node->code = token == tok_real ? "v18__real__" : "v18__imag__";
      return node;
    }
    if (match_token(tok_throw)) {
      const token_kind next = lex.curr_token;
      // These tokens can't begin an operand, so "throw" stands alone in front of them, as in "a ?
      // throw : b".
      const bool is_alone = next == tok_rparen || next == tok_comma || next == tok_colon || next == tok_end_of_source;
      pattern_node* node = make(pnk_operation, is_alone ? nullptr : expression(2));
      node->code = is_alone ? "tr" : "tw";
      return node;
    }
    // The token behind "::" must be looked at first, since "::x" is a name and its "::" has to
    // stay for name().
    const bool is_global = token == tok_colon_colon && (next_token() == tok_new || next_token() == tok_delete);
    if (is_global) get_token();
    if (lex.curr_token == tok_new) return new_object(is_global);
    if (lex.curr_token == tok_delete) {
      get_token();
      const bool is_array = match_token(tok_lbracket);
      if (is_array) expect(tok_rbracket);
      pattern_node* node = make(pnk_operation, unary());
      node->code = is_global ? is_array ? "gsda" : "gsdl" : is_array ? "da" : "dl";
      return node;
    }
    if (op == 5 || op == 6 || op == 7 || op == 11 || op == 13 || op == 14 || op == 36 || op == 37) {
      get_token();
      pattern_node* node = make(pnk_operation, unary());
      node->operator_kind = op;
      // "++a" and "a++" have the same operator number and one operand each; this flag keeps them
      // apart.
      node->is_prefix = op >= 36;
      return node;
    }
    if (token != tok_lparen) return postfix(primary());
    get_token();
    // Behind "(" comes either the type of a cast or an enclosed expression, and starts_type()
    // decides without consuming anything.
    if (!starts_type()) {
      pattern_node* inner = expression(1);
      expect(tok_rparen);
      // Remembered for whole_type(). If postfix() finds nothing more it returns this very node,
      // and that identity shows that the parentheses were around the whole operand.
      enclosed_ = inner;
      return postfix(inner);
    }
    pattern_node* node = make(pnk_cast);
    node->code = "cv";
    node->type = of_type(type_name())->type;
    expect(tok_rparen);
    node->operands = unary();
    return node;
  }

  // new: 'new' arguments? (type-specifiers | '(' type-name ')') ('[' expression ']')? arguments?
  pattern_node* new_object(bool is_global) {
    // The first operand is a call node with the placement arguments, present even if there are
    // none. An array bound and the initializer may follow. So "new T" and "new T()" differ: the
    // second has one more call node.
    pattern_node* node = make(pnk_new, make(pnk_call));
    get_token();
    bool is_enclosed = match_token(tok_lparen);
    // "(" may open placement arguments or the type. In "new (p) T" it isn't a type, so the
    // arguments are read to their ")", and another "(" may then enclose the type.
    if (is_enclosed && !starts_type()) {
      rest_of_arguments(node->operands);
      is_enclosed = match_token(tok_lparen);
    }
    node->type = of_type(is_enclosed ? type_name() : conversion_type_name())->type;
    if (is_enclosed) expect(tok_rparen);
    // Points to the slot for the next operand, so the initializer goes behind the bound if there
    // is one and takes its place if not.
    pattern_node** link = &node->operands->next;
    if (match_token(tok_lbracket)) {
      *link = make(pnk_bound, expression(1));
      link = &(*link)->next;
      expect(tok_rbracket);
    }
    node->code = is_global ? "gs" : "";
    if (lex.curr_token == tok_lparen) *link = arguments(make(pnk_call));
    return node;
  }

  // size: ('sizeof' | '__alignof__') (unary | '(' type-name ')') | 'sizeof' '...' '(' (type-name | expression) ')'
  pattern_node* size() {
    const bool is_sizeof = lex.curr_token == tok_sizeof;
    get_token();
    if (is_sizeof && match_token(tok_ellipsis)) {
      pattern_node* node = make(pnk_sizeof_pack);
      expect(tok_lparen);
      node->operands = starts_type() ? of_type(type_name()) : expression(1);
      expect(tok_rparen);
      return node;
    }
    pattern_node* node = make(is_sizeof ? pnk_sizeof : pnk_alignof);
    if (lex.curr_token != tok_lparen) return node->operands = unary(), node;
    get_token();
    // A type goes into `type` and an expression into `operands`, so that the two forms can't
    // compare equal.
    if (starts_type()) node->type = of_type(type_name())->type;
    else node->operands = expression(1);
    expect(tok_rparen);
    return node;
  }

  // arguments: '(' (expression '...'? (',' expression '...'?)*)? ')'
  pattern_node* arguments(pattern_node* to) {  // at "("
    get_token();
    return rest_of_arguments(to);
  }
  pattern_node* rest_of_arguments(pattern_node* to) {
    // New arguments go behind operands that are there already: in a call node the callee comes
    // first, in "f(a, b)" the list is f, a, b.
    pattern_node** link = &to->operands;
    while (*link) link = &(*link)->next;
    // The test for failure is needed to end the loop: a token that fits nothing isn't consumed,
    // and ")" might never be reached.
    while (!has_failed_ && lex.curr_token != tok_rparen) {
      *link = expression(2);
      (*link)->is_expansion = match_token(tok_ellipsis);
      link = &(*link)->next;
      if (lex.curr_token != tok_rparen) expect(tok_comma);
    }
    expect(tok_rparen);
    return to;
  }

  // postfix: (arguments | '[' expression ']' | ('.' | '->') 'template'? ('~' name | member | operator) | '++' | '--')*
  pattern_node* postfix(pattern_node* node) {
    while (!has_failed_) {
      const uint8_t op = operator_here();
      // "T(x)" with a type in front is a conversion, so the type moves into the cast node and the
      // operands are the arguments alone.
      if (lex.curr_token == tok_lparen && node->kind == pnk_type) {
        pattern_node* cast = make(pnk_cast);
        cast->type = node->type;
        cast->code = "cv";
        node = arguments(cast);
      } else if (lex.curr_token == tok_lparen) {
        node = arguments(make(pnk_call, node));
      } else if (lex.curr_token == tok_lbracket) {
        get_token();
        node = make(pnk_operation, node, expression(1));
        node->operator_kind = 42;
        expect(tok_rbracket);
      } else if (lex.curr_token == tok_dot || op == 40) {
        get_token();
        const bool is_template = match_token(tok_template), is_destructor = match_token(tok_tilde);
        // A single word behind "." or "->" is a member of the object and must not be looked up in
        // the scopes around the expression. member() takes it by name; a qualified name, an
        // operator or a destructor's type goes to name().
        const bool is_one_word = lex.curr_token == tok_identifier && next_token() != tok_colon_colon && !is_destructor;
        pattern_node* selected = is_one_word ? member(nullptr, is_template) : name();
        if (is_destructor && selected->kind != pnk_type) return fail();
        node = make(pnk_selection, node, selected);
        node->is_arrow = op == 40;
      } else if (op == 36 || op == 37) {
        get_token();
        node = make(pnk_operation, node);
        node->operator_kind = op;
      } else {
        break;
      }
    }
    return node;
  }

  // primary: 'this' | named-cast | 'typeid' '(' (type-name | expression) ')' | name | constant | type-name
  pattern_node* primary() {
    switch (lex.curr_token) {
      case tok_static_cast: return named_cast("sc");
      case tok_const_cast: return named_cast("cc");
      case tok_reinterpret_cast: return named_cast("rc");
      case tok_dynamic_cast: return named_cast("dc");
      case tok_typeid: {
        get_token();
        expect(tok_lparen);
        const bool is_of_type = starts_type();
        pattern_node* node = make(pnk_operation, is_of_type ? of_type(type_name()) : expression(1));
        node->code = is_of_type ? "ti" : "te";
        expect(tok_rparen);
        return node;
      }
      case tok_operator:
      case tok_identifier:
      case tok_colon_colon: return name();
      case tok_typename: return of_type(type_name_in_front_of_parenthesis());
      default: break;
    }
    if (lex.curr_token == tok_true || lex.curr_token == tok_false || lex.curr_token == tok_int_constant ||
        lex.curr_token == tok_char_constant || lex.curr_token == tok_float_constant) {
      pattern_node* node = make(pnk_constant);
      // Copied before get_token() moves on, as the lexer's constant belongs to the current token.
      node->constant = alloc_file_scope_constant(ck_integer);
      copy_constant_contents(&lex.curr_token_constant, node->constant);
      if (lex.curr_token == tok_true || lex.curr_token == tok_false) {
        // The value is written as an int, 1 or 0, and then gets the type bool.
        set_integer_constant(node->constant, lex.curr_token == tok_true, ik_int);
        node->constant->type = bool_type();
      }
      get_token();
      return node;
    }
    if (match_token(tok_this)) return make(pnk_this);
    if (match_token(tok_nullptr)) {
      pattern_node* node = make(pnk_constant);
      node->constant = alloc_file_scope_constant(ck_integer);
      make_zero_constant_of_type(standard_nullptr_type(), node->constant);
      return node;
    }
    if (begins_type(lex.curr_token)) return of_type(type_name_in_front_of_parenthesis());
    return fail();
  }

  // type-name-in-front-of-parenthesis: type-name
  // "unsigned(x)", "typename T::x(3)"
  static il_type* type_name_in_front_of_parenthesis() {
    // Only the tokens in front of "(" are replayed. Otherwise type_name() could take the
    // parentheses of "unsigned(x)" for a part of the type. The "(" is current afterwards, and
    // postfix() makes the cast.
    token_cache tokens{};
    while (lex.curr_token != tok_lparen && lex.curr_token != tok_end_of_source) {
      cache_curr_token(tokens);
      get_token();
    }
    terminate_token_cache(tokens);
    token_replay replay(tokens);
    return type_name();
  }

  // named-cast: cast-keyword '<' type-name '>' in-parentheses
  pattern_node* named_cast(const char* code) {
    get_token();
    pattern_node* node = make(pnk_cast);
    node->code = code;
    expect(tok_lt);
    // While the type is read, ">" has to end it. The count must be lowered again before anything
    // else is read.
    ++stop_count(tok_gt);
    node->type = type_name();
    --stop_count(tok_gt);
    expect(tok_gt);
    node->operands = in_parentheses();
    return node;
  }

  // --- Names. Behind a class that depends on parameters nothing is known ---

  static const symbol* meaning(const pattern_node* scope, const symbol_header* header) {
    if (!scope) return visible_symbol(header);
    // A class that doesn't depend on parameters can be searched at once, provided that it is
    // complete.
    if (scope->kind == pnk_type && !is_template_dependent_type(scope->type) && is_class_type(scope->type)) {
      il_type* known = skip_typerefs(scope->type);
      return is_incomplete_type(known) ? nullptr : find_class_member(known, header, lookup_state(0));
    }
    if (scope->kind != pnk_global && scope->kind != pnk_namespace) return nullptr;
    // The node of a leading "::" has no symbol, so the search gets a null namespace, which stands
    // for the global one.
    const il_namespace* space = scope->symbol ? resolve_namespace_alias(scope->symbol->assoc_namespace) : nullptr;
    const symbol* s = find_namespace_member(space, header, lookup_state(0));
    return s ? underlying_symbol(const_cast<symbol*>(s)) : nullptr;
  }

  // name: '::'? ('template'? component '::')* ('template'? component | operator)
  pattern_node* name() {
    // The scope of a component is its first operand, so "A::B::c" gives c with the operand B,
    // which has the operand A. A leading "::" is the outermost scope.
    pattern_node* scope = nullptr;
    if (match_token(tok_colon_colon)) scope = make(pnk_global);
    for (;;) {
      const bool is_template = match_token(tok_template);
      if (lex.curr_token == tok_operator) return operator_name(scope);
      if (lex.curr_token != tok_identifier) return fail();
      pattern_node* part = component(scope, is_template);
      if (has_failed_ || !match_token(tok_colon_colon)) return part;
      scope = part;
    }
  }

  // component: identifier (template-args '>')? | member
  pattern_node* component(pattern_node* scope, bool is_template) {
    const symbol_header* header = lex.curr_token_locator.header;
    const symbol* s = meaning(scope, header);
    if (s) s = underlying_symbol(const_cast<symbol*>(s));
    symbol* named = s ? template_named(const_cast<symbol*>(s)) : nullptr;
    // With its arguments the template names a type, which is stored in the node.
    // scan_template_id() stops at the closing ">", and it needs the position of the name, saved
    // before the lexer moves to "<".
    if (named && named->kind == sk_class_template && next_token() == tok_lt) {
      const source_position at = lex.curr_token_position;
      get_token();
      symbol* made = scan_template_id(named, at);
      if (!made) return fail();
      expect(tok_gt);
      pattern_node* node = of_type(made->type);
      node->operands = scope;
      node->name = header;
      return node;
    }
    pattern_node* node = nullptr;
    if (s && s->kind == sk_namespace) {
      node = make(pnk_namespace);
      node->symbol = s;
    } else if (s && is_type_name_kind(s->kind)) {
      node = of_type(s->type);
    } else if (s && s->kind == sk_constant) {
      node = make(pnk_constant);
      node->constant = s->constant;
      // The enumerator's constant has an integer type that refers to its enumeration. The pattern
      // needs the enumeration as its type, so a copy is changed and the symbol's own constant
      // stays as it is.
      il_type* type = s->constant->kind == ck_integer ? skip_typerefs(s->constant->type) : nullptr;
      if (type && type->kind == tk_integer && !type->is_enum && type->enum_type) {  // an enumerator
        node->constant = alloc_file_scope_constant(ck_integer);
        copy_constant_contents(s->constant, node->constant);
        node->constant->type = type->enum_type;
      }
    } else if (s && s->kind == sk_parameter) {
      // No symbol is stored: function parameters of two declarations have different symbols but
      // can still match by name.
      node = make(pnk_parameter);
    } else if (s && (s->kind == sk_variable || s->kind == sk_static_data_member || s->kind == sk_routine ||
                     (s->kind == sk_field && scope))) {
      node = make(s->kind == sk_routine ? pnk_function : pnk_variable);
      node->symbol = s;
    } else {
      return member(scope, is_template);
    }
    node->operands = scope;
    node->name = header;
    get_token();
    return node;
  }

  // member: identifier (template-args '>')?
  pattern_node* member(pattern_node* scope, bool is_template) {
    pattern_node* node = make(pnk_member, scope);
    node->name = lex.curr_token_locator.header;
    get_token();
    // Without "template" in front or a name marked as a template's, "<" is left alone, and
    // expression() reads it as less-than.
    if (lex.curr_token != tok_lt || !(is_template || node->name->names_template)) return node;
    node->has_args = true;
    node->args = scan_template_args();
    expect(tok_gt);
    return node;
  }

  pattern_node* operator_name(pattern_node* scope) {
    locator written{};
    pattern_node* node = make(pnk_member, scope);
    node->name = read_operator_name(written, nullptr);
    // Tells conversion operators apart, whose target type is a part of their name.
    node->type = written.conversion_type;
    get_token();
    return node->name ? node : fail();
  }

  // Set by fail() and kept to the end; starts_type() alone puts an earlier value back.
  bool has_failed_ = false;
  const pattern_node* enclosed_ = nullptr;  // the last expression that has parentheses of its own
};

// `whole` chooses the grammar. The result is null if the reader found no tree or if the trial
// itself has failed, for example in a type or a list of arguments that other functions read.
pattern_node* read(const token_cache& tokens, pattern_node* (tree_reader::*whole)()) {
  const token_replay replay(tokens);
  const trial_reading trial;
  tree_reader reader;
  pattern_node* tree = (reader.*whole)();
  return trial.has_failed() ? nullptr : tree;
}

}  // namespace

pattern_node* tree_of_constant(const token_cache& tokens) { return read(tokens, &tree_reader::whole_constant); }
pattern_node* tree_of_type(const token_cache& tokens) { return read(tokens, &tree_reader::whole_type); }

// Compares two lists of siblings and, through `operands`, everything below them. Names must agree
// as well as symbols and types.
bool same_pattern(const pattern_node* a, const pattern_node* b) {
  for (; a && b; a = a->next, b = b->next) {
    // A code may be null in one node and "" in another; both mean none, and strcmp() must not get
    // a null pointer.
    if (a->kind != b->kind || a->operator_kind != b->operator_kind || a->name != b->name || a->symbol != b->symbol ||
        a->is_arrow != b->is_arrow || a->is_prefix != b->is_prefix || a->is_of_name != b->is_of_name ||
        a->is_expansion != b->is_expansion || strcmp(a->code ? a->code : "", b->code ? b->code : ""))
      return false;
    // Equal pointers, two nulls included, settle it quickly. A type on one side alone is a
    // difference, and two types are compared by structure. Constants are treated likewise.
    if (a->type != b->type && (!a->type || !b->type || !f_identical_types(a->type, b->type))) return false;
    if (a->constant != b->constant && (!a->constant || !b->constant || !constants_are_equal(a->constant, b->constant)))
      return false;
    if (!equal_template_args(a->args, b->args) || !same_pattern(a->operands, b->operands)) return false;
  }
  // True if both lists ended together. For "f(a)" and "f(a, b)" one pointer still stands at b, so
  // they differ.
  return a == b;
}

}  // namespace fe
