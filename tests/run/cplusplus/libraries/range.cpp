/*
 * Sorts a shuffled vector and reads it through lazy adaptors, which copy no elements. i * 5 % 12
 * gives 0 to 11 once each, so v[4] is 4 after sorting.
 */
#include <boost/range/adaptor/filtered.hpp>
#include <boost/range/adaptor/reversed.hpp>
#include <boost/range/adaptor/transformed.hpp>
#include <boost/range/algorithm.hpp>
#include <boost/range/numeric.hpp>
#include <vector>
static bool odd(int x) { return x & 1; } struct Square { typedef int result_type; int operator()(int x) const { return x * x; } };
extern "C" void test(int *o) { using namespace boost::adaptors; std::vector<int> v; for (int i = 0; i < 12; ++i) v.push_back(i * 5 % 12); boost::sort(v); o[0] = v[4]; o[1] = boost::accumulate(v | filtered(odd) | transformed(Square()), 0); o[2] = boost::count_if(v, odd); o[3] = *boost::max_element(v | reversed); }
