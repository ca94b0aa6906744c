/*
 * Links nine nodes into a list and a tree at once; both only borrow them. i * 5 % 9 gives 0 to 8
 * once each, so the set refuses none.
 */
#include <boost/intrusive/list.hpp>
#include <boost/intrusive/set.hpp>
using namespace boost::intrusive; struct N : list_base_hook<>, set_base_hook<> { int n; friend bool operator<(const N &a, const N &b) { return a.n < b.n; } };
extern "C" void test(int *o) { N n[9]; list<N> l; set<N> s; for (int i = 0; i < 9; ++i) { n[i].n = i * 5 % 9; l.push_front(n[i]); s.insert(n[i]); } o[0] = l.front().n; o[1] = l.size(); int k = 0; for (set<N>::iterator i = s.begin(); i != s.end(); ++i) k = k * 3 + i->n; o[2] = k; l.reverse(); o[3] = l.front().n * 10 + s.rbegin()->n; l.clear(); s.clear(); }
