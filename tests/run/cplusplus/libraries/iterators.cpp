/*
 * Sums and folds ranges that Boost's iterator adaptors make out of counters, an array of pointers
 * and a chain of nodes.
 */
#include <boost/iterator/transform_iterator.hpp>
#include <boost/iterator/filter_iterator.hpp>
#include <boost/iterator/counting_iterator.hpp>
#include <boost/iterator/indirect_iterator.hpp>
#include <boost/iterator/iterator_facade.hpp>
#include <boost/iterator/zip_iterator.hpp>
#include <numeric>
struct Sq { typedef int result_type; int operator()(int x) const { return x * x; } }; struct Odd { bool operator()(int x) const { return x & 1; } };
// Null is the end, so a default It closes any chain whose last n is 0.
struct Node { int v; Node *n; }; struct It : boost::iterator_facade<It, Node, boost::forward_traversal_tag> { Node *p; It(Node *q = 0) : p(q) { } friend class boost::iterator_core_access; void increment() { p = p->n; } bool equal(const It &o) const { return p == o.p; } Node &dereference() const { return *p; } };
// The filter also takes the end b, so that skipping stops there: 1, 3 and 5 add up to 9. The chain
// folds to 43.
extern "C" void test(int *o) { boost::counting_iterator<int> a(1), b(6); o[0] = std::accumulate(boost::make_transform_iterator(a, Sq()), boost::make_transform_iterator(b, Sq()), 0); o[1] = std::accumulate(boost::make_filter_iterator(Odd(), a, b), boost::make_filter_iterator(Odd(), b, b), 0); int x = 1, y = 5, *p[] = {&x, &y}; o[2] = std::accumulate(boost::make_indirect_iterator(p), boost::make_indirect_iterator(p + 2), 0); Node m = {3, 0}, n = {4, &m}; int s = 0; for (It i(&n), e; i != e; ++i) s = s * 10 + i->v; o[3] = s; }
