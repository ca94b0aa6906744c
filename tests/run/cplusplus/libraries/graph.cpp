#include <boost/graph/adjacency_list.hpp>
#include <boost/graph/dijkstra_shortest_paths.hpp>
extern "C" void test(int *o) { using namespace boost; typedef adjacency_list<vecS, vecS, directedS, no_property, property<edge_weight_t, int> > G; G g(4); add_edge(0, 1, 4, g); add_edge(0, 2, 1, g); add_edge(2, 1, 2, g); add_edge(1, 3, 5, g); std::vector<int> d(4); std::vector<G::vertex_descriptor> p(4); dijkstra_shortest_paths(g, 0, predecessor_map(&p[0]).distance_map(&d[0])); for (int i = 0; i < 4; ++i) o[i] = d[i] + p[i] * 10; }
