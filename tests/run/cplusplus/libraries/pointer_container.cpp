/*
 * The vector owns its objects, and pop_back deletes one through the virtual destructor. The full
 * buffer drops its oldest, leaving 2, 3, 4.
 */
#include <boost/ptr_container/ptr_vector.hpp>
#include <boost/circular_buffer.hpp>
struct B { virtual int f() const { return 1; } virtual ~B() { } }; struct D : B { int f() const { return 5; } };
extern "C" void test(int *o) { boost::ptr_vector<B> v; v.push_back(new B); v.push_back(new D); o[0] = v[0].f() + v.back().f() * 10; boost::circular_buffer<int> c(3); for (int i = 0; i < 5; ++i) c.push_back(i); o[1] = c[0] * 10 + c.back(); o[2] = c.size(); v.pop_back(); o[3] = v.size(); }
