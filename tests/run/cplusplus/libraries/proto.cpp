/*
 * Builds expression trees from placeholders and evaluates them in two ways: by a context that
 * looks values up, and by a grammar whose rules carry transforms.
 */
#include <boost/proto/core.hpp>
#include <boost/proto/context.hpp>
#include <boost/proto/transform.hpp>
#include <boost/mpl/int.hpp>
namespace proto = boost::proto; template <int I> struct ph { }; proto::terminal<ph<0> >::type const a1 = {{}}; proto::terminal<ph<1> >::type const a2 = {{}};
struct ctx : proto::callable_context<const ctx> { typedef int result_type; int v[2]; template <int I> int operator()(proto::tag::terminal, ph<I>) const { return v[I]; } };
// In a1 + 5 with state 7, a1 becomes the state and 5 itself, so 12. No rule matches ph<1>.
struct Calc : proto::or_<proto::when<proto::terminal<ph<0> >, proto::_state>, proto::when<proto::terminal<int>, proto::_value>, proto::when<proto::plus<Calc, Calc>, proto::_default<Calc> > > { };
extern "C" void test(int *o) { ctx c; c.v[0] = 3; c.v[1] = 4; o[0] = proto::eval(a1 + a2 * 2, c); o[1] = proto::eval((a2 - a1) * a2 + 10, c); o[2] = Calc()(a1 + 5, 7); o[3] = proto::matches<proto::terminal<ph<0> >::type, Calc>::value + 2 * proto::matches<proto::terminal<ph<1> >::type, Calc>::value; }
