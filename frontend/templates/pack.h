// Packs: what "..." stands for in an instance.
//
//     template <class... T> void f(T... t) { g(h(t)...); }        T: int, char
//
// The elements of T are called T#0 and T#1 in the instance. A list that holds an expansion is read as if it had been
// written out: "int t#0, char t#1" and "g(h(t#0), h(t#1))".
#pragma once
#include "frontend/templates/template_info.h"

namespace fe {

// At an element of a list: the tokens of an expansion are replaced. False: no element is left, and the list ends here.
// `end`: where it ends, besides closing brackets.
bool expand_packs(token_kind end = tok_rparen);
bool expands_packs();                    // is an instance being read?

// At the "(" in front of one value: `int i(t...)` and `int(t...)` take a single element, or none.
bool expand_pack_to_one();               // false: "()" is left

// Of a template's declaration: what names a pack has to be expanded, and what is expanded has to name one.
void check_packs(const std::vector<template_params>& headers, const token_cache& tokens);

symbol_header* pack_element_name(const symbol_header* pack, uint32_t index);
uint32_t pack_length(const symbol_header* pack);         // in the current instance

} // namespace fe
