#include <boost/heap/fibonacci_heap.hpp>
#include <boost/heap/binomial_heap.hpp>
extern "C" void test(int *o) { boost::heap::fibonacci_heap<int> h; h.push(3); boost::heap::fibonacci_heap<int>::handle_type x = h.push(9); h.push(5); o[0] = h.top(); h.decrease(x, 1); o[1] = h.top(); h.pop(); o[2] = h.top() + h.size() * 10; boost::heap::binomial_heap<int> b; b.push(4); b.push(8); o[3] = b.top(); }
