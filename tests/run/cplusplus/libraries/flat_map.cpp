#include <boost/container/flat_map.hpp>
extern "C" void test(int *o) { boost::container::flat_map<int, int> m; for (int i = 0; i < 30; ++i) m[i * 11 % 17] += i; o[0] = m.size(); o[1] = m[4]; m.erase(4); o[2] = m.begin()->second; o[3] = m.lower_bound(4)->first; }
