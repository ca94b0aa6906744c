/*
 * Computes with lists of types while compiling; only the results are stored at run time.
 */
#include <boost/mpl/size.hpp>
#include <boost/type_traits.hpp>
#include <boost/mpl/vector.hpp>
#include <boost/mpl/sort.hpp>
#include <boost/mpl/fold.hpp>
#include <boost/mpl/plus.hpp>
#include <boost/mpl/sizeof.hpp>
#include <boost/mpl/at.hpp>
#include <boost/mpl/transform.hpp>
#include <boost/mpl/less.hpp>
using namespace boost::mpl; typedef vector<int, char, double, short> V;
// Sorted by size, V begins with char and ends with double: on common platforms, 1 * 10 + 8 is 18.
extern "C" void test(int *o) { o[0] = fold<V, int_<0>, plus<_1, sizeof_<_2> > >::type::value; typedef sort<V, less<sizeof_<_1>, sizeof_<_2> > >::type S; o[1] = sizeof(at_c<S, 0>::type) * 10 + sizeof(at_c<S, 3>::type); o[2] = boost::mpl::size<V>::value; o[3] = sizeof(at_c<transform<V, boost::add_pointer<_1> >::type, 1>::type); }
