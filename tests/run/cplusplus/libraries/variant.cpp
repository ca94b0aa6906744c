/*
 * Visits a variant as each of its types in turn. w holds its own copy of the string, so it still
 * has "abc" after v becomes 1: 'b' + 1 is 99.
 */
#include <boost/variant.hpp>
#include <string>
struct Visit : boost::static_visitor<int> { int operator()(int i) const { return i; } int operator()(double d) const { return int(d * 10); } int operator()(const std::string &s) const { return int(s.size()) * 100; } };
extern "C" void test(int *o) { boost::variant<int, double, std::string> v = 3; o[0] = boost::apply_visitor(Visit(), v) + v.which(); v = 2.5; o[1] = boost::apply_visitor(Visit(), v); v = std::string("abc"); o[2] = boost::apply_visitor(Visit(), v); boost::variant<int, double, std::string> w = v; v = 1; o[3] = boost::get<std::string>(w)[1] + *boost::get<int>(&v); }
