/*
 * Sums i under 31 keys: key 5 gets 14 + 45. The last sum doesn't depend on iteration order.
 */
#include <boost/unordered_map.hpp>
extern "C" void test(int *o) { boost::unordered_map<int, int> m; for (int i = 0; i < 50; ++i) m[i * 7 % 31] += i; o[0] = m.size(); o[1] = m[5]; m.erase(5); o[2] = m.count(5) + m.size() * 10; int s = 0; for (boost::unordered_map<int, int>::iterator i = m.begin(); i != m.end(); ++i) s += i->first * i->second; o[3] = s; }
