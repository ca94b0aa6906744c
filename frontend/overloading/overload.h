// Overload resolution: which function of a set a call means.
//
// Each argument is matched against the parameter of each function. A function that some argument doesn't fit is out.
// Of the others the call means the one that no other beats on any argument, and that beats each other on some:
//
//     sin(float), sin(double), …     sin(f) of a float:   exact, promotion, …         the first
//                                    sin(1):              conversion, conversion, …   ambiguous
#pragma once
#include <vector>
#include "frontend/operands/conversion_test.h"

namespace fe {

enum match_level : uint8_t {
  ml_exact, ml_promotion, ml_std_conversion, ml_user_conversion, ml_ellipsis, ml_error, ml_none
};

struct arg_match {
  match_level level = ml_none;
  bool is_below_enum = false;          // of an enumeration, to the type that it was given: the best promotion
  bool fills_vector = false;           // with a scalar: worse than any other conversion
  match_level element_level = ml_none; // then, in C++: how well the scalar fits an element
  bool makes_bool_of_pointer = false;  // likewise, in C++
  bool makes_complex = false;          // of a real number, or the other way round: likewise
  bool needs_copy = false;             // of the function or of the value, for an object in another memory
  bool is_object = false;              // whose member is called
  bool drops_qualifiers = false;       // old dialects copy a const int for an int &
  il_type* param_type = nullptr;       // null behind the last parameter
  user_conversion_info conversion{};   // to be applied when the function is chosen
};

struct candidate_function {
  symbol* function;                    // null: a built-in operator
  const char* signature;               // which one that is, by the kinds of its operands: "AA" takes two numbers
  std::vector<arg_match> matches;      // of the object whose member it is, then of each argument
  bool in_running = true;              // on every argument so far, none was better
  bool best_somewhere = false;
  bool is_tolerated = false;           // for want of a better one: C forbids a conversion that the call needs
  symbol* made_from = nullptr;         // a function template: others are better when all else is equal
  size_t argument_count = 0;
  uint8_t operator_kind = 0;           // of a built-in operator
  symbol* conversion = nullptr;        // no function: what this one makes of the object is called
};

// Where there are too many or too few arguments, it doesn't matter what the parameters' classes are.
bool takes_as_many(const il_routine_type_supplement& function, const arg_operand_list& arguments);

void determine_arg_match_level(const operand& argument, il_type* param_type, arg_match& match, // `match` is a new one
                               conversion_occasion occasion = co_initialization);
// S s(x); what S(const S &) takes may come from an explicit conversion function, too.
conversion_occasion occasion_of_arguments(const il_routine* function, const arg_operand_list& arguments);
uint8_t rank_in_level(const arg_match& match);                   // less is better
int compare_arg_matches(const arg_match& a, const arg_match& b); // 1: a is better, -1: b is, 0: neither

// struct S { S(const S &); template<class T> S(T &); }; In Microsoft's dialect the first one copies also what isn't
// const: of it and a template's instance, the levels alone tell which one is better.
bool is_copied_by_microsoft(const symbol* function, const symbol* instance);
int compare_levels(const arg_match& a, const arg_match& b);
// Which parameter promises less about its argument? With --late_tiebreaker that counts when all else is equal.
int compare_added_qualifiers(const arg_match& a, const arg_match& b);

// What a call is made of, beside the functions.
struct call_arguments {
  il_type* object_type;                // of the object whose member is called; null: none
  const arg_operand_list& list;
  const std::vector<symbol*>* associated = nullptr; // further sets, which they are looked up in
  bool has_fixed_name = true;          // no parameter of a template is in f<...>
  bool finds_friends = true;           // that only their class declares
  bool* is_kept_by_object = nullptr;   // set when a function fits, but for what the object's type says: const
  // Functions declared behind it aren't seen: by a template, without its arguments.
  source_position last = last_source_position;
};

type_qualifier_set object_qualifiers(const il_type* object); // const and volatile, as member functions ask for them
// Does `this` reach where the object lies? `has_copies`: a function that names no memory gets a copy for any.
bool reaches_object(const il_routine_type_supplement& function, const il_type* object, bool has_copies);

// Adds those functions of the set, or the one function, that the arguments fit.
void add_candidate_functions(symbol* set, const call_arguments& arguments, std::vector<candidate_function>& candidates);

// What a template calls is found where it is defined. Only the namespaces of its arguments are asked again.
bool sees_earlier_functions_alone();

// Adds those that fit a call by name alone at `position`. `set`: what the name means there; null: nothing.
void add_functions_named(symbol* set, const call_arguments& arguments, const source_position& position,
                         std::vector<candidate_function>& candidates);

// Those that C forbids count only where nothing else fits.
void drop_tolerated_candidates(std::vector<candidate_function>& candidates, bool is_something_else = false);

// The one that fits best; null: none or several. Then best_somewhere tells which ones a message should name, and
// error_involved that something else is wrong, and said.
candidate_function* select_best_candidate_functions(std::vector<candidate_function>& candidates, bool& error_involved);
void list_candidate_functions(const std::vector<candidate_function>& candidates); // below the message at hand

// The function of the set that the arguments select. Null: none or several, which is reported at `position`.
struct overload_messages { message_id none, ambiguous; };
symbol* select_overloaded_function(symbol* set, const call_arguments& arguments, const source_position& position,
                                   overload_messages messages = {msg_no_matching_function,
                                                                 msg_ambiguous_function_call});

// a(1): operator() of the object (`set`, may be null), or what one of its conversion functions gives: then that one is
// in `conversion`.
symbol* select_function_of_object(symbol* set, const call_arguments& arguments, const source_position& position,
                                  symbol*& conversion);

} // namespace fe
