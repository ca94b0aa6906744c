// Members of class templates that are defined outside.
//
//     template <class T> struct A { void f(); static int x; };
//     template <class T> void A<T>::f() { ... }
//     template <class T> int A<T>::x = 1;
//
// These are kept with their class template by the name of the member. When an instance needs its f, they are read as
// ordinary definitions, with T bound to what it is there: "void A<int>::f() { ... }".
#pragma once
#include "frontend/templates/template_info.h"

namespace fe {

// False: the declaration names no member of a class template.
bool keep_outside_member(std::vector<template_params>& headers, token_cache tokens);

// Reads what defines the function, variable, class or template. False: nothing does.
bool read_outside_definition(const symbol* member);
bool is_defined_outside(const symbol* member, const source_position& last);    // in front of that
bool is_defined_inline(const symbol* member);            // "template <class T> inline void A<T>::f() { ... }"
// int A<T>::x[] = {1, 2}; tells the size of int A<T>::x[], and const int A<T>::n = 3; the value of the constant n.
void complete_static_member(const symbol* member);
void read_outside_specializations(template_symbol_supplement& of);       // of a member template
// Of "template <class U> struct A<U>::B { ... }"; null: the class isn't defined outside of a template.
const std::vector<template_params>* headers_of_member_class(const symbol* member_class);
bool is_wanted_definition(const symbol* member);         // other functions of its name are passed over

} // namespace fe
