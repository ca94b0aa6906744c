#include <boost/function.hpp>
static int twice(int x) { return x * 2; } struct Add { int n; int operator()(int x) const { return x + n; } };
extern "C" void test(int *o) { boost::function<int(int)> f = twice; o[0] = f(21); Add a = {5}; f = a; o[1] = f(1); boost::function<int(int)> g = f; f.clear(); o[2] = f.empty() + g(7) * 10; o[3] = bool(g); }
