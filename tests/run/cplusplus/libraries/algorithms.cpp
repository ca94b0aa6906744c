#include <vector>
#include <algorithm>
extern "C" void test(int *o) {
  std::vector<int> v; for (int i = 0; i < 20; ++i) v.push_back(i * 7 % 11);
  std::sort(v.begin(), v.end()); o[0] = v[3]; o[1] = std::count(v.begin(), v.end(), 4); v.erase(v.begin() + 2, v.begin() + 5); o[2] = v.size(); o[3] = v[2];
}
