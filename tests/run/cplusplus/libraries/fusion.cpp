#include <boost/fusion/include/vector.hpp>
#include <boost/fusion/include/for_each.hpp>
#include <boost/fusion/include/at_c.hpp>
#include <boost/fusion/include/fold.hpp>
struct Sum { typedef int result_type; template <class T> int operator()(int s, const T &t) const { return s * 3 + int(t); } };
extern "C" void test(int *o) { boost::fusion::vector<int, char, double> v(1, 'a', 7.5); o[0] = boost::fusion::at_c<1>(v); o[1] = boost::fusion::fold(v, 2, Sum()); boost::fusion::at_c<0>(v) = 9; o[2] = boost::fusion::size(v) * 10 + boost::fusion::at_c<0>(v); o[3] = 1; }
