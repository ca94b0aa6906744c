/*
 * Keeps the same elements in two indexes, ordered by a and hashed by b. 7 and 23 share no factor,
 * so all 20 values of a differ and the unique index refuses none.
 */
#include <boost/multi_index_container.hpp>
#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index/hashed_index.hpp>
#include <boost/multi_index/member.hpp>
using namespace boost::multi_index; struct P { int a, b; P(int a, int b) : a(a), b(b) { } };
typedef multi_index_container<P, indexed_by<ordered_unique<member<P, int, &P::a> >, hashed_non_unique<member<P, int, &P::b> > > > C;
extern "C" void test(int *o) { C c; for (int i = 0; i < 20; ++i) c.insert(P(i * 7 % 23, i % 4)); o[0] = c.size(); o[1] = c.begin()->b; o[2] = c.get<1>().count(2); c.erase(c.begin()); int s = 0; for (C::iterator i = c.begin(); i != c.end(); ++i) s = s * 3 + i->a; o[3] = s; }
