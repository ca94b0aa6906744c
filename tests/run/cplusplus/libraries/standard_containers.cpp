/*
 * Fills the standard containers with small patterns and folds contents and sizes into four
 * numbers.
 */
#include <map>
#include <string>
#include <set>
#include <list>
#include <deque>
#include <bitset>
#include <queue>
extern "C" void test(int *o) {
  // A letter is appended before each store, so "b" alone never becomes a key and erasing it later
  // removes nothing: 20 entries stay.
  std::map<std::string, int> m; std::string s = "a"; for (int i = 0; i < 20; ++i) { s += char('a' + i * 7 % 26); m[s] = i; if (i % 3 == 0) s = "b"; }
  int k = 0; for (std::map<std::string, int>::iterator i = m.begin(); i != m.end(); ++i) k = k * 3 + i->second; o[0] = k; m.erase("b"); o[1] = m.size();
  std::set<int> t; std::list<int> l; std::deque<int> d; std::priority_queue<int> q; std::bitset<40> b;
  for (int i = 0; i < 30; ++i) { t.insert(i * i % 17); l.push_front(i); d.push_back(i); d.push_front(-i); q.push(i * 5 % 13); b.set(i * i % 40); }
  l.sort(); l.reverse(); o[2] = t.size() * 100 + l.front(); o[3] = d[5] + q.top() * 100 + b.count() * 10000;
}
