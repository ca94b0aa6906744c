// Programs of the assembler language: what they calculate, and the shaders they make.
#include <random>

#include "random_cases.h"
#include "sc/executor.h"
#include "sc/families.h"
#include "sc/language_program.h"
#include "sc/target/hw_tables.h"

using namespace sc;
using sctest::Hex, sctest::Node, sctest::Nodes;
using Program = sctest::LanguageProgram;

namespace {

std::vector<tk4_register_write> Writes(std::initializer_list<tk4_register_write> writes) { return writes; }
// Writes each pair in hexadecimal with a space behind it, also behind the last, so expected
// strings have to end with a space.
std::string Text(const std::vector<tk4_register_write>& writes) {
  std::string text;
  char line[32];
  for (const auto& write : writes) snprintf(line, sizeof line, "(%X, %X) ", write.address, write.value), text += line;
  return text;
}

// ---- Values

TEST(Language, Values) {
  // One program evaluates the whole table in turn. A case that fails must leave it fit for the
  // next, and LanguageProgram::Try checks after each that the depth is back at 0.
  Program p;
  auto reg = [&](const char* name) { return tk4_named(p.tk, name); };
  auto part = [&](const char* name, int32_t which) { return p.New(tk4::SelectComponent, {reg(name), p.Int(which)}); };
  // `value` is the printed result or the message, since Program::Value returns either. Some rows
  // follow from a rule: a range has start, step and last element, so 5, 2, 1 gives 5 3 1. Shift
  // counts are taken modulo 32: 60 becomes 28, and 0xFFFFFFFF shifted right by 28 is 15, while 34
  // becomes 2, and -16 shifted by that is -4. INT32_MIN divided by -1 wraps round to itself with
  // remainder 0. If one element of an array is a float, all are printed as floats.
  const struct {
    Node expression;
    const char* value;
  } cases[] = {
      {p.New(tk4::Range, {p.Int(5), p.Int(2), p.Int(1)}), "[ 5 3 1 ]"},
      {p.New(tk4::Range, {p.Int(1), p.Int(3), p.Int(1)}), "1"},
      {p.New(tk4::Range, {p.Int(1), p.Int(0), p.Int(3)}), "*E,RANGEL: the step of a range has to be positive\n"},
      {p.New(tk4::OpenRange, {p.Int(1), p.Int(1)}), "*E,RANGEL: open-right ranges can be used only in slices\n"},
      {p.New(tk4::Index, {p.Ints({4, 5, 6, 7}), p.New(tk4::OpenRange, {p.Int(1), p.Int(2)})}), "[ 5 7 ]"},
      {p.New(tk4::Index, {p.Ints({4, 5}), p.Int(2)}), "*E,MAXIDX: array index/slice exceeds size\n"},
      {p.New(tk4::Index, {p.Ints({4, 5}), p.Int(-1)}), "*E,NEGIDX: array index/slice is negative\n"},
      {p.New(tk4::Index, {p.Ints({4, 5}), p.Float(0)}), "*E,NUMIDX: array index/slice must be numeric\n"},
      {p.New(tk4::Index, {reg("v3"), p.Ints({0, 2})}), "[ v3 v5 ]"},
      {p.New(tk4::Add, {p.Ints({1, 2, 3}), p.Float(0.5)}), "[ 1.500000 2.500000 3.500000 ]"},
      {p.New(tk4::Add, {p.Ints({1, 2, 3}), p.Ints({1, 2})}), "*E,ASZMIS: array sizes for operator arguments do not match\n"},
      {p.New(tk4::Add, {p.Int(1), reg("v3")}), "*E,ARITHT: arithmetics can be done only on floats or ints\n"},
      {p.New(tk4::Add, {p.Int(1), p.New(tk4::Call, {tk4_new_function(p.tk, tk4_no_clause, 0, p.New(tk4::Block, {}))})}), "*E,ARITHT: arithmetics can be done only on floats or ints\n"},
      {p.New(tk4::Divide, {p.Int(1), p.Int(0)}), "*E,DIVZER: integer division by zero\n"},
      {p.New(tk4::Divide, {p.Int(INT32_MIN), p.Int(-1)}), "-2147483648"},
      {p.New(tk4::Remainder, {p.Ints({INT32_MIN, 7, -7}), p.Ints({-1, -2, 2})}), "[ 0 1 -1 ]"},
      {p.New(tk4::Divide, {p.Float(1), p.Int(0)}), "inf"},
      {p.New(tk4::ShiftRight, {p.Int(-1), p.Int(60)}), "15"},
      {p.New(tk4::ShiftArithmetic, {p.Int(-16), p.Int(34)}), "-4"},
      {p.New(tk4::ShiftLeft, {p.Int(3), p.Float(1)}), "*E,NOPROM: bad type\n"},
      {p.New(tk4::Less, {p.Ints({1, 2, 3}), p.Int(2)}), "[ 1 0 0 ]"},
      {p.New(tk4::EitherTrue, {p.Ints({0, 2}), p.Int(0)}), "[ 0 1 ]"},
      {p.New(tk4::Not, {p.Ints({0, 2})}), "[ 1 0 ]"},
      {p.New(tk4::Invert, {p.Int(5)}), "-6"},
      {p.New(tk4::Bits, {p.Float(1)}), "1065353216"},
      {p.New(tk4::Maximum, {p.Int(3), p.Ints({1, 9})}), "[ 3 9 ]"},
      {p.New(tk4::Sum, {p.Ints({1, 2, 3})}), "6"},
      {p.New(tk4::Product, {p.Ints({})}), "1"},
      {p.New(tk4::MinimumOfAll, {p.Ints({})}), "0"},
      {p.New(tk4::MinimumOfAll, {p.Ints({4, -2, 3})}), "-2"},
      {p.New(tk4::AndAll, {p.Ints({3, 5})}), "1"},
      {p.New(tk4::AndAll, {p.Ints({2, 6})}), "0"},
      {p.New(tk4::Parity, {p.Ints({2, 0, 6, 1})}), "1"},
      {p.New(tk4::AllTrue, {p.Ints({2, 0})}), "0"},
      {p.New(tk4::Select, {p.Ints({1, 0}), p.Int(7), p.Float(2)}), "[ 7.000000 2.000000 ]"},
      {p.New(tk4::Concat, {p.Int(1), p.Ints({}), p.Float(2)}), "[ 1.000000 2.000000 ]"},
      {p.New(tk4::Concat, {}), "[ ]"},
      {p.New(tk4::MakeRegister, {tk4_reg::Scalar << 13, p.Ints({4, 5})}), "[ s4 s5 ]"},
      {p.New(tk4::MakeLabels, {p.Int(-1)}), "*E,BADLSZ: label array size has to be a nonnegative integer\n"},
      {reg("ASIC_LARGE_DS_READ"), "1"},
      {reg("ES"), "3"},
      {reg("WAITCNT_EXP_SHIFT"), "4"},
      {p.New(tk4::AsicConstant, {6u}), "0"},
      {p.New(tk4::Swizzle, {part("v1", 6), part("v2", 1)}), "v2"},
      {p.New(tk4::Swizzle, {reg("v1"), reg("v2")}), "*E,CSLICE: component slice resulted in more than 1 component\n"},
      // Functions for all programs
      {p.Call("len", {p.Ints({1, 2, 3})}), "3"},
      {p.Call("zeros", {p.Int(2)}), "[ 0 0 ]"},
      {p.Call("zeroes", {p.Int(1)}), "0"},
      {p.Call("ones", {p.Int(2)}), "[ 1 1 ]"},
      {p.Call("ones", {p.Int(2000000000)}), "*E,ASZMIS: an array can't have 2000000000 elements\n"},
      {p.Call("abs", {p.Ints({-5, 5})}), "[ 5 5 ]"},
      {p.Call("abs", {p.Float(-0.5)}), "0.500000"},
      {p.Call("abs", {tk4_text(p.tk, "x")}), "*E,BADTYP: abs() cannot be applied to this type\n"},
      {p.Call("sext", {p.Int(1)}), "*E,BADTYP: sign extend cannot be applied to this type\n"},
      {p.Call("expcnt", {p.Int(0)}), "3855"},                  // 0F0F
      {p.New(tk4::And, {p.Call("vmcnt", {p.Int(0)}), p.Call("lgkmcnt", {p.Int(0)})}), "112"},
      {p.Call("vmcnt", {p.Int(16)}), "*E,ERANGE: vmcnt() argument 0x10 is out of range (max 0xf)\n"},
      {p.Call("hwreg", {p.Int(3)}), "63491"},                  // F803
      {p.Call("hwreg", {p.Int(3), p.Int(4), p.Int(1)}), "259"},
      {p.Call("hwreg", {p.Int(3), p.Int(4), p.Int(0)}), "*E,ERANGE: hwreg() third argument 0x0 is out of range\n"},
      {p.Call("sendmsg", {p.Int(2), p.Int(1), p.Int(3)}), "786"},
      {p.Call("sendmsg", {p.Int(16)}), "*E,ERANGE: sendmsg() first argument 0x10 is out of range\n"},
      {p.Call("len"), "*E,FUNARG: argument 0 is not optional\n"},
      {p.Call("len", {p.Int(1), p.Int(1)}), "*E,FUNARG: too many arguments in call to function\n"},
      {p.Call("zeros", {p.Float(1)}), "*E,FUNARG: argument 0 has to be integer\n"},
      {p.Call("neg_lo", {p.Int(1)}), "*E,FUNARG: argument 0 has to be a register\n"},
      {p.Call("const", {reg("v1"), reg("v1")}), "*E,FUNARG: argument 1 has to be numeric\n"},
      {p.Call("nobody"), "*E,UNDEFV: function called before it is defined\n"},
      {p.Call("shader", {p.Int(1)}), "*E,BADTYP: shaders can be generated from clauses or closures\n"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.value, p.Value(c.expression));
  // Family 7 counts up to 63, where the table above stops at 15 for family 4. The two additional
  // bits stand apart from the lower four, at bits 14 and 15.
  Program newest(7);
  EXPECT_EQ("53119", newest.Value(newest.Call("vmcnt", {newest.Int(63)})));              // CF7F: all
}

// The bits that functions change in a register operand.
TEST(Language, OperandModifiers) {
  // Six bits that can be set together. SignExtend is left out of them, so sext has to show that it
  // adds its bit in both columns.
  constexpr uint32_t N = tk4_reg::Negate, A = tk4_reg::Absolute, NH = tk4_reg::NegateHigh, AH = tk4_reg::AbsoluteHigh,
                     L = tk4_reg::SelectLow, H = tk4_reg::SelectHigh;
  // The second column shows what a function removes. abs on a register with all six bits clears
  // both negations, as the sign no longer matters below an absolute value. neg_lo turns its own
  // bit off again, because two negations cancel out. The sel functions replace both selection
  // bits, so sel_hi_lo leaves neither.
  const struct {
    const char* function;
    uint32_t bits, flipped;                              // of a register, and of one with all of them
  } cases[] = {{"abs", A | AH, L | H | A | AH}, {"abs_lo", A, L | H | A | AH | NH}, {"abs_hi", AH, L | H | A | AH | N},
               {"neg_lo", N, L | H | A | AH | NH}, {"neg_hi", NH, L | H | A | AH | N}, {"sel_lo", L, L | N | A | NH | AH},
               {"sel_lo_lo", L, L | N | A | NH | AH}, {"sel_hi", H, H | N | A | NH | AH},
               {"sel_hi_hi", H, H | N | A | NH | AH}, {"sel_lo_hi", L | H, L | H | N | A | NH | AH},
               {"sel_hi_lo", 0, N | A | NH | AH}, {"sext", tk4_reg::SignExtend, tk4_reg::SignExtend | L | H | N | A | NH | AH}};
  for (const auto& c : cases) {
    Program p;
    // Both registers go into one call as an array: element 0 is the plain one, element 1 has all
    // six bits. That also shows that the functions work on each element.
    const uint32_t plain = tk4_reg(tk4_reg::Vector, 1).word, all = plain | L | H | N | A | NH | AH;
    Node value = nullptr;
    EXPECT_TRUE(tk4_run(p.context, p.Call(c.function, {p.New(tk4::Register, {plain, all})}), &value));
    EXPECT_EQ(plain | c.bits, (*value)[0].a) << c.function;
    EXPECT_EQ(plain | c.flipped, (*value)[1].a) << c.function;
  }
}

TEST(Language, Variables) {
  Program p;
  // Reads or, on the left of an assignment, writes elements of a variable.
  auto index = [&](uint32_t slot, Node at) { return p.New(tk4::Index, {p.Var(slot), at}); };
  // Elements are paired by position in the index: 7 goes to element 2 and 8 to element 0, while
  // element 1 keeps its 2.
  EXPECT_EQ("[ 8 2 7 ]", p.Result(0, {p.Set(0, p.Ints({1, 2, 3})),
                                      p.New(tk4::Assign, {index(0, p.Ints({2, 0})), p.Ints({7, 8})})}));
  // Whoever has read the array keeps what he read; so does the program, whose constants these are.
  Node array = p.Ints({1, 2, 3});
  EXPECT_EQ("[ 1 2 3 ]",
            p.Result(1, {p.Set(0, array), p.Set(1, p.Var(0)), p.New(tk4::Assign, {index(0, p.Int(0)), p.Int(9)})}));
  // The node of the constant itself must still begin with 1. Had the write reached it, a second
  // run of the same tree would start from 9.
  EXPECT_EQ(1u, (*array)[0].a);
  // To the end of the array, not of the variable
  EXPECT_EQ("[ 1 0 0 ]",
            p.Result(0, {p.Set(0, p.Ints({1, 2, 3})),
                         p.New(tk4::Assign, {index(0, p.New(tk4::OpenRange, {p.Int(1), p.Int(1)})), p.Int(0)})}));
  // A swap works because the right side is read completely before either variable is written.
  // Written one after the other, both would end as 2.
  EXPECT_EQ("[ 2 1 ]", p.Result(2, {p.Set(0, p.Int(1)), p.Set(1, p.Int(2)),
                                    p.New(tk4::Assign, {p.New(tk4::Concat, {p.Var(0), p.Var(1)}),
                                                        p.New(tk4::Concat, {p.Var(1), p.Var(0)})}),
                                    p.Set(2, p.New(tk4::Concat, {p.Var(0), p.Var(1)}))}));
  // One float makes floats of the whole array, so the untouched 2 is printed as 2.000000.
  EXPECT_EQ("[ 1.500000 2.000000 ]",
            p.Result(0, {p.Set(0, p.Ints({1, 2})), p.New(tk4::Assign, {index(0, p.Int(0)), p.Float(1.5)})}));
  // A selection can stand on the left too. The condition is 0, so the second choice, variable 1,
  // gets the 5 and variable 0 stays 1.
  Node either = p.New(tk4::Select, {p.Int(0), p.Var(0), p.Var(1)});
  EXPECT_EQ("[ 1 5 ]", p.Result(2, {p.Set(0, p.Int(1)), p.Set(1, p.Int(2)), p.New(tk4::Assign, {either, p.Int(5)}),
                                    p.Set(2, p.New(tk4::Concat, {p.Var(0), p.Var(1)}))}));
  // The old value is the result here, and the new one in the next check.
  EXPECT_EQ("5", p.Result(1, {p.Set(0, p.Int(5)), p.Set(1, p.New(tk4::PostIncrement, {p.Var(0)}))}));
  EXPECT_EQ("6", p.Result(1, {p.Set(0, p.Int(5)), p.Set(1, p.New(tk4::PreIncrement, {p.Var(0)}))}));
  // Each starts from 6 and applies 3: 6 << 3 is 48, 6 & 3 is 2, 6 ^ 3 is 5. The logical ones give
  // 0 or 1, and OneTrueWith gives 0 because both sides are true.
  const std::pair<uint32_t, const char*> compounds[] = {
      {tk4::AddTo, "9"}, {tk4::SubtractFrom, "3"}, {tk4::MultiplyBy, "18"}, {tk4::DivideBy, "2"}, {tk4::ShiftLeftBy, "48"},
      {tk4::ShiftRightBy, "0"}, {tk4::ShiftArithmeticBy, "0"}, {tk4::AndWith, "2"}, {tk4::OrWith, "7"}, {tk4::XorWith, "5"},
      {tk4::BothTrueWith, "1"}, {tk4::EitherTrueWith, "1"}, {tk4::OneTrueWith, "0"}, {tk4::MinimumWith, "3"},
      {tk4::MaximumWith, "6"}};
  for (const auto& [kind, value] : compounds)
    EXPECT_EQ(value, p.Result(0, {p.Set(0, p.Int(6)), p.New(kind, {p.Var(0), p.Int(3)})})) << kind;
  EXPECT_EQ("*E,UNDEFV: variable read before written\n", p.Result(0, {}));
  // Asking whether a variable is assigned isn't a read, so it gives 0 where the check above gets
  // an error.
  EXPECT_EQ("0", p.Result(1, {p.Set(1, p.New(tk4::IsAssigned, {p.Var(0)}))}));
  EXPECT_EQ("*E,LVALUE: lvalue expected\n", p.Result(0, {p.New(tk4::Assign, {p.Int(1), p.Int(2)})}));
  // Two places for three values is an error. Nothing is dropped or repeated to make them fit.
  EXPECT_EQ(
      "*E,ASZMIS: array sizes for assignment arguments do not match\n",
      p.Result(0, {p.Set(0, p.Ints({1, 2, 3})), p.New(tk4::Assign, {index(0, p.Ints({0, 1})), p.Ints({1, 2, 3})})}));
  // Writing an element needs an array to write into. The first assignment to a variable has to be
  // a whole value.
  EXPECT_EQ("*E,LSLICE: cannot obtain an lvalue slice of an unassigned variable\n",
            p.Result(0, {p.New(tk4::Assign, {index(0, p.Int(0)), p.Int(1)})}));
}

TEST(Language, StatementsAndCalls) {
  Program p;
  auto add = [&](uint32_t slot, Node value) { return p.New(tk4::AddTo, {p.Var(slot), value}); };
  auto less = [&](uint32_t slot, int32_t than) { return p.New(tk4::Less, {p.Var(slot), p.Int(than)}); };
  EXPECT_EQ("10", p.Result(0, {p.Set(0, p.Int(0)), p.New(tk4::While, {less(0, 10), add(0, p.Int(2))})}));
  // The body runs before the condition is looked at: 11 becomes 12 although the condition is true
  // from the start.
  EXPECT_EQ("12", p.Result(0, {p.Set(0, p.Int(11)), p.New(tk4::RepeatUntil, {add(0, p.Int(1)), p.Int(1)})}));
  // The items are start, condition, step and body. Variable 1 adds up 0 to 4, which is 10; a step
  // taken before the body would give 15.
  EXPECT_EQ("10", p.Result(1, {p.Set(1, p.Int(0)),
                               p.New(tk4::For, {p.Set(0, p.Int(0)), less(0, 5), add(0, p.Int(1)), add(1, p.Var(0))})}));
  EXPECT_EQ("60",
            p.Result(1, {p.Set(1, p.Int(0)), p.New(tk4::ForEach, {p.Var(0), p.Ints({10, 20, 30}), add(1, p.Var(0))})}));
  // NaN is not equal to zero and so counts as true, which selects the first branch.
  EXPECT_EQ("4", p.Result(0, {p.New(tk4::If, {p.Float(NAN), p.Set(0, p.Int(4)), p.Set(0, p.Int(5))})}));
  // The condition never becomes false, so only a return that leaves the loop as well as the
  // function lets this end.
  EXPECT_EQ("7", p.Result(0, {p.New(tk4::While, {p.Int(1), p.New(tk4::Return, {p.Int(7)})})}));
  EXPECT_EQ("*E,NOTCND: bad condition type\n", p.Result(0, {p.New(tk4::While, {tk4_named(p.tk, "v1"), p.Int(1)})}));

  const std::string nothing = "*E,NULLIN: invalid input can't be promoted\n";
  // A call of a function that returns nothing. Assignment, condition and index each have to reject
  // the missing value instead of reading it.
  Node empty = p.New(tk4::Call, {tk4_new_function(p.tk, tk4_no_clause, 0, p.New(tk4::Block, {}))});
  EXPECT_EQ(nothing, p.Result(0, {p.Set(0, empty)}));
  EXPECT_EQ(nothing, p.Result(0, {p.New(tk4::While, {empty, p.Int(1)})}));
  EXPECT_EQ(nothing, p.Result(0, {p.Set(0, p.New(tk4::Index, {empty, p.Int(1)}))}));

  // A function of one value runs for each of an array.
  Node doubles = tk4_new_function(p.tk, tk4_no_clause, 1, p.New(tk4::Return, {p.New(tk4::Add, {p.Var(0), p.Var(0)})}),
                                  {uint32_t(tk4_parameter::Integer)});
  EXPECT_EQ("[ 2 4 6 ]", p.Value(p.New(tk4::Call, {doubles, p.Ints({1, 2, 3})})));
  // With WholeArray the function runs once and sees three elements. Run for each element, len
  // would give 1 three times.
  Node whole = tk4_new_function(p.tk, tk4_no_clause, 1, p.New(tk4::Return, {p.Call("len", {p.Var(0)})}),
                                {uint32_t(tk4_parameter::WholeArray)});
  EXPECT_EQ("3", p.Value(p.New(tk4::Call, {whole, p.Ints({1, 2, 3})})));
  Node two =
      tk4_new_function(p.tk, tk4_no_clause, 2, p.New(tk4::Return, {p.New(tk4::Add, {p.Var(0), p.Var(1)})}), {0u, 0u});
  // A single value is used for each instance: 10 + 1 and 20 + 1. Only arrays of different sizes
  // are refused, as the next check shows.
  EXPECT_EQ("[ 11 21 ]", p.Value(p.New(tk4::Call, {two, p.Ints({10, 20}), p.Int(1)})));
  EXPECT_EQ("*E,VFCALL: vector function call arguments have to match array size\n",
            p.Value(p.New(tk4::Call, {two, p.Ints({10, 20}), p.Ints({1, 2, 3})})));
  // Two things are wrong in this call, the float and the sizes 2 and 3. The type of the argument
  // is reported, so types are checked before sizes.
  Node three = tk4_new_function(p.tk, tk4_no_clause, 3, p.Int(1), {0u, 0u, uint32_t(tk4_parameter::Integer)});
  EXPECT_EQ("*E,FUNARG: argument 2 has to be integer\n",
            p.Value(p.New(tk4::Call, {three, p.Ints({10, 20}), p.Ints({1, 2, 3}), p.Float(1)})));
  // Two instances with two elements each would have no clear place in the result, so each may
  // return just one.
  Node array = tk4_new_function(p.tk, tk4_no_clause, 1, p.New(tk4::Return, {p.Ints({1, 2})}), {0u});
  EXPECT_EQ("*E,VFCALL: vector function call has to return exactly one element per instance\n",
            p.Value(p.New(tk4::Call, {array, p.Ints({10, 20})})));

  // A closure keeps its arguments as they were.
  EXPECT_EQ("10",
            p.Result(2, {p.Set(0, p.Int(5)), p.Set(1, p.New(tk4::MakeClosure, {p.New(tk4::Call, {doubles, p.Var(0)})})),
                         p.Set(0, p.Int(1)), p.Set(2, p.New(tk4::Call, {p.Var(1)}))}));
  // A closure has its arguments already. Further ones in the call are an error even though
  // `doubles` would accept one.
  EXPECT_EQ("*E,CLSCAL: closure call parameters are not supported\n",
            p.Value(p.New(tk4::Call, {p.New(tk4::MakeClosure, {doubles}), p.Int(1)})));

  // Functions call each other before they are defined, and only once.
  Node later =
      p.New(tk4::Call, {tk4_new_function(p.tk, tk4_no_clause, 0, p.New(tk4::Return, {p.Call("twice", {p.Int(21)})}))});
  tk4_keep(p.tk, later), tk4_keep(p.tk, doubles);
  EXPECT_TRUE(tk4_define(p.context, "twice", doubles));
  // The name is looked up when the call runs, not when the tree is built, so a tree older than the
  // definition finds it: 21 + 21.
  EXPECT_EQ("42", p.Value(later));
  // Names of built-in functions are taken as well, and a second definition leaves the first in
  // place.
  EXPECT_FALSE(p.Try([&] { return tk4_define(p.context, "len", doubles); }));
  EXPECT_EQ("*E,REFUNC: function 'len' redeclared\n", p.error);

  // Each argument is followed by a space, also the last one before the line end. Program::Value
  // cuts that space off, but printing directly shows it.
  testing::internal::CaptureStdout();
  EXPECT_TRUE(
      tk4_run(p.context, p.New(tk4::Print, {p.Int(1), p.Float(2), tk4_text(p.tk, "three"),
                                            p.New(tk4::Concat, {tk4_named(p.tk, "v4"), tk4_named(p.tk, "off")})})));
  EXPECT_EQ("1 2.000000 three [ v4 off ] \n", testing::internal::GetCapturedStdout());
  // This is only a warning: the run succeeds, and the text still arrives in `error`, which holds
  // all that went to stderr.
  EXPECT_TRUE(p.Try([&] { return tk4_run(p.context, p.New(tk4::Add, {p.Int(1), p.Int(2)})); }));
  EXPECT_EQ("*W,SIDEFX: expression without side effects used as a statement\n", p.error);
}

// ---- Shaders

// The language writes eight instructions, which run ten times.
TEST(Language, LoopsInProgramAndCode) {
  // Runs on each family, because the same source has to be encoded and executed correctly for all
  // of them.
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    Program p(family);
    Node label = tk4_variable(p.tk, 0, tk4_labels);
    // The For loop is run by the language and leaves eight copies of the multiply-add in the code.
    // The label and the conditional branch form a second loop, which the chip runs until s0 is 10.
    Node body = p.New(tk4::Block,
                      {
                          p.Line("s_mov_b32 s0, 0"),
                          p.New(tk4::DefineLabels, {label}),
                          p.New(tk4::For, {p.Set(0, p.Int(0)), p.New(tk4::Less, {p.Var(0), p.Int(8)}),
                                           p.New(tk4::PreIncrement, {p.Var(0)}), p.Line("v_mad_u32_u24 v1, v1, 3, 1")}),
                          p.Line("s_add_u32 s0, s0, 1"),
                          p.Line("s_cmp_lg_u32 s0, 10"),
                          tk4_instruction(p.tk, "s_cbranch_scc1", {label}),
                          p.Line("s_endpgm"),
                      });
    // The last argument gives the function room for one label, which `label` refers to as slot 0.
    // It is counted apart from the variables.
    Node shader = tk4_make_shader(p.context, tk4_new_function(p.tk, tk4_code_clause, 1, body, {}, 1));
    ASSERT_TRUE(shader);
    sctest::Executor run(family, tk4_code_of(shader)->code);
    run.GiveZeros();
    // Two lanes with different starts show that lanes are calculated separately. Lane 0 begins
    // with 0, 1, 4, 13 and lane 5 with 5, 16, 49.
    run.waves[0].vector[1][0] = 0, run.waves[0].vector[1][5] = 5;
    EXPECT_EQ("", run.Run());
    // The result of 80 steps of 3x + 1, eight in each of ten rounds. The multiplication takes only
    // the low 24 bits of x, so the numbers can't grow beyond 50331646.
    EXPECT_EQ(37546528u, run.waves[0].vector[1][0]);
    EXPECT_EQ(10358629u, run.waves[0].vector[1][5]);
    // The count is the highest register used plus one: v1 makes two, although v0 is never touched,
    // and s0 makes one.
    EXPECT_EQ(2u, tk4_code_of(shader)->settings.vgpr_count);
    EXPECT_EQ(1u, tk4_code_of(shader)->settings.sgpr_count);
  }
}

// One branch goes to a function, which becomes code of its own, the other to a label inside of that.
TEST(Language, BranchesToFunctions) {
  for (uint32_t family : {1, 2, 4, 7})
    for (uint32_t to : {0, 1}) {
      Program p(family);
      Node label = tk4_variable(p.tk, 0, tk4_labels);
      // Parameter 0 is the caller's label, which is defined in here between the two moves.
      // Parameter 1 is the number for v1. A jump to the label therefore skips the write of v1.
      Node function = tk4_new_function(p.tk, tk4_code_clause, 2, p.New(tk4::Block, {
          tk4_instruction(p.tk, "v_mov_b32", {tk4_named(p.tk, "v1"), p.Var(1)}),
          p.New(tk4::DefineLabels, {p.Var(0)}), p.Line("v_mov_b32 v2, 2"), p.Line("s_endpgm")}), {0u, 0u});
      // The call is an operand of the branch and is not run in place. CallInstruction makes the
      // function's code the target.
      auto branch = [&] {
        Node call = p.New(tk4::Call, {function, label, p.Int(1)});
        return tk4_instruction(p.tk, "s_cbranch_scc1", {call}, {}, tk4::CallInstruction);
      };
      // With s0 = 0 the compare sets SCC, and the first branch enters the function at its start.
      // With s0 = 1 it falls through to the s_branch, which enters at the label.
      Node body = p.New(tk4::Block, {
          p.Line("s_cmp_eq_u32 s0, 0"),
          branch(),
          tk4_instruction(p.tk, "s_branch", {label}),
          branch()});                                   // that is the same code
      Node shader = tk4_make_shader(p.context, tk4_new_function(p.tk, tk4_code_clause, 0, body, {}, 1));
      ASSERT_TRUE(shader);
      // Four instructions here and three in the function make 7 words. If the second branch wrote
      // the function again, there would be 10.
      EXPECT_EQ(family == 2 ? 18u : 7u, tk4_code_of(shader)->code.size());
      sctest::Executor run(family, tk4_code_of(shader)->code);
      run.GiveZeros();
      run.waves[0].scalar[0] = to;
      EXPECT_EQ("", run.Run());
      // v1 gets its 1 only when the function was entered at the start, while v2 is written on both
      // ways.
      EXPECT_EQ(to ? 0u : 1u, run.waves[0].vector[1][0]);
      EXPECT_EQ(2u, run.waves[0].vector[2][0]);
    }
}

// A function that is called twice with the same arguments is written once.
TEST(Language, ManyFunctions) {
  Program p;
  constexpr uint32_t kFunctions = 8000;
  Node function = tk4_new_function(p.tk, tk4_code_clause, 1, tk4_instruction(p.tk, "s_nop", {p.Var(0)}), {0u});
  // The loop runs 16000 times, but the remainder gives only 8000 different arguments, each of them
  // twice.
  Node call = p.New(tk4::Call, {function, p.New(tk4::Remainder, {p.Var(0), p.Int(kFunctions)})});
  const tk4_finished_shader* shader = p.Make(p.New(tk4::For, {
      p.Set(0, p.Int(0)), p.New(tk4::Less, {p.Var(0), p.Int(2 * kFunctions)}), p.New(tk4::PreIncrement, {p.Var(0)}),
      tk4_instruction(p.tk, "s_branch", {call}, {}, tk4::CallInstruction)}));
  ASSERT_TRUE(shader) << p.error;
  // 16000 branches and 8000 functions of one instruction each make 24000 words. Functions written
  // for each call would make 32000.
  EXPECT_EQ(3 * kFunctions, shader->code.size());
  // The last branch is word 15999 and its function is word 23999. Branches count from the
  // instruction behind them, so the distance is 23999 - 15999 - 1 = 7999.
  EXPECT_EQ(0xBF820000 | (3 * kFunctions - 1 - (2 * kFunctions - 1) - 1), shader->code[2 * kFunctions - 1]);
}

TEST(Language, BranchesThatFail) {
  Program p;
  Node label = tk4_variable(p.tk, 0, tk4_labels);
  // Gives the words of the shader, or the message when there is none, so that good and bad
  // programs can be checked alike.
  auto make = [&](Nodes lines) {
    Node shader = nullptr;
    p.Try([&] {
      return (shader = tk4_make_shader(p.context,
                                       tk4_new_function(p.tk, tk4_code_clause, 1, p.New(tk4::Block, lines), {}, 1)));
    });
    return shader ? Hex(tk4_code_of(shader)->code) : p.error;
  };
  auto define = [&] { return p.New(tk4::DefineLabels, {label}); };
  auto branch = [&](Node to) { return tk4_instruction(p.tk, "s_branch", {to}, {}, tk4::CallInstruction); };
  // Distances count from the next instruction: a branch to itself is -1, stored as FFFF, and one
  // to the word behind it is 0.
  EXPECT_EQ("BF82FFFF", make({define(), branch(label)}));
  EXPECT_EQ("BF820000", make({branch(label), define()}));
  // In a later function's code, counted from there
  Node loop = tk4_new_function(p.tk, tk4_code_clause, 0,
                               p.New(tk4::Block, {p.Line("s_nop 0"), define(), branch(label)}), {}, 1);
  // The first branch skips one word, the s_nop 1, to reach the function. The label in there
  // follows s_nop 0, so the last branch again goes to itself, wherever the function is placed.
  EXPECT_EQ("BF820001 BF800001 BF800000 BF82FFFF", make({branch(loop), p.Line("s_nop 1")}));
  EXPECT_EQ("*E,NLABEL: label referenced but not defined\n", make({branch(label)}));
  EXPECT_EQ("*E,NLABEL: non-label used in a label definition\n", make({p.New(tk4::DefineLabels, {p.Int(1)})}));
  EXPECT_EQ("*E,LBLDEF: label redefined\n", make({define(), define()}));
  // A function without instructions has no place of its own that a branch could go to, so it is
  // refused.
  EXPECT_EQ("*E,SUBLEN: clause length cannot be 0\n", make({branch(p.Code(p.New(tk4::Block, {})))}));
  EXPECT_EQ("*E,CALLCT: bad clause type instantiated\n",
            make({branch(tk4_new_function(p.tk, tk4_no_clause, 0, p.Int(1)))}));
  // The 32768 instructions between branch and label are one more than a signed 16-bit distance can
  // hold, whose limit is 32767.
  EXPECT_EQ("*E,RELOCS: Target address too far away (32768 out of range).\n",
            make({branch(label),
                  p.New(tk4::For, {p.Set(0, p.Int(0)), p.New(tk4::Less, {p.Var(0), p.Int(32768)}),
                                   p.New(tk4::PreIncrement, {p.Var(0)}), p.Line("s_nop 0")}),
                  define()}));
  // Result runs the statements as an ordinary function and not while a shader is written, so there
  // is no code in which a label could stand.
  EXPECT_EQ("*E,CLAUSE: it's not possible to create labels outside a clause\n",
            p.Result(0, {p.New(tk4::DefineLabels, {p.New(tk4::MakeLabels, {p.Int(1)})})}));
  EXPECT_EQ("*E,CLCALL: cf/alu/fetch clauses cannot be called directly\n",
            p.Value(p.New(tk4::Call, {p.Code(p.Int(1))})));
  // The function has a clause type other than the code that calls it. Mixing the two is refused
  // even though a direct call is the right form here.
  EXPECT_EQ("*E,CLTYPE: clauses of different types (cf/alu/fetch) can't call each other\n",
            make({p.New(tk4::Call, {tk4_new_function(p.tk, tk4_clause_type(2), 0, p.Int(1))})}));
  // The same program has just failed many times. A plain shader still comes out complete, with no
  // labels or words left from before.
  EXPECT_EQ("BF810000", make({p.Line("s_endpgm")}));
}

TEST(Language, ChecksumAndCopies) {
  Program p;
  const tk4_finished_shader* shader = p.Make(p.New(tk4::Block, {p.Line("v_mov_b32 v2, v0"), p.Line("s_endpgm")}));
  ASSERT_TRUE(shader);
  EXPECT_EQ("7E040300 BF810000", Hex(shader->code));
  EXPECT_EQ(0x1B9DAE7CBB348CB1u, shader->checksum);
  // The two halves of the checksum combined by exclusive or: 1B9DAE7C ^ BB348CB1 = A0A922CD.
  EXPECT_EQ(0xA0A922CDu, shader->foldedChecksum);
  EXPECT_STREQ("GV", shader->asic->name);
  // An empty shader is allowed, and its checksum has all bits set.
  EXPECT_EQ(~uint64_t(0), p.Make(p.New(tk4::Block, {}))->checksum);

  // A shader can be made while another one is being written.
  Node inner = p.Call("shader", {p.Code(p.New(tk4::Block, {p.Line("v_mov_b32 v9, 0"), p.Line("s_endpgm")}))});
  // Making and printing the inner shader happens between two instructions of the outer one, so
  // each must have its own words and settings.
  Node both = p.New(tk4::Block, {p.Line("s_nop 1"), p.Set(0, inner), p.Line("s_nop 2"),
                                 p.New(tk4::Print, {p.Call("shader", {p.Var(0)})})});
  testing::internal::CaptureStdout();
  Node outer = tk4_make_shader(p.context, p.Code(both, 1));
  // v9 makes ten vector registers for the inner shader. None of them may be added to the outer
  // one, whose count is checked to be 0 below.
  EXPECT_EQ("NUM_SGPRS 0\nNUM_VGPRS 10\n@000000 7e120280 bf810000\n\n", testing::internal::GetCapturedStdout());
  ASSERT_TRUE(outer);
  EXPECT_EQ("BF800001 BF800002", Hex(tk4_code_of(outer)->code));
  EXPECT_EQ(0u, tk4_code_of(outer)->settings.vgpr_count);
}

// ---- Settings

struct Setting {
  // The function of the language that is called with `value` as its only argument.
  const char* name;
  int32_t value;
};

// A shader of that type, with an export if it needs one.
const tk4_finished_shader* MakeStage(Program& p, uint32_t type, const std::vector<Setting>& settings) {
  // The type comes first, then the settings in the order given, so a test can also set one twice.
  Nodes lines = {p.Call("type", {p.Int(type)})};
  for (const Setting& setting : settings) lines.push_back(p.Call(setting.name, {p.Int(setting.value)}));
  // Type 1 is refused without a position and at least one parameter, so both exports are added to
  // let the settings under test decide the outcome.
  if (type == 1)
    lines.push_back(p.Line("exp pos0, off, off, off, off")),
        lines.push_back(p.Line("exp param2, off, off, off, off done"));
  return p.Make(p.New(tk4::Block, lines));
}

TEST(Language, RegisterWrites) {
  // The counts 11 and 1000 are chosen not to fit the units in which registers hold them, so that
  // rounding shows.
  const std::vector<Setting> compute = {
      {"vgpr_count", 64}, {"sgpr_count", 11}, {"user_sgpr_count", 8}, {"tgid_x_en", 1}, {"alloc_lds", 1000}};
  Program galvor1(6), deverel(1), hestel(7);
  const tk4_finished_shader* shader = MakeStage(galvor1, 6, compute);
  ASSERT_TRUE(shader) << galvor1.error;
  EXPECT_EQ(Text(Writes({{0x2E0C, 0}, {0x2E0D, 0}, {0x2E12, 0x8F}, {0x2E13, 0x80090}})), Text(shader->registers));
  // A fresh context, so that all that is compared below can only have come from the register
  // values.
  tk4_context other(6);
  tk4_unpack_reg_stream(other, shader->registers, 6);
  const tk4_shader& s = other.shader;
  // 64, 8 and 1 come back unchanged. The others return as what the chip really provides: 11 scalar
  // registers become 18, and 1000 of local memory becomes 1024.
  EXPECT_EQ((std::vector<uint32_t>{64, 18, 8, 1, 1024}),
            (std::vector<uint32_t>{s.vgpr_count, s.sgpr_count, s.user_sgpr_count, s.tgid_en[0], s.alloc_lds}));
  shader = MakeStage(deverel, 6, compute);
  ASSERT_TRUE(shader);
  // The same settings give 0x4F on family 1 and 0x8F on family 6, so the value can't be shared
  // between families.
  EXPECT_EQ(0x4Fu, shader->registers[2].value);

  // The other types: what goes in comes back.
  const struct {
    uint32_t type;
    std::vector<Setting> settings;
    std::vector<uint32_t tk4_shader::*> members;
    const char* writes;
  } cases[] = {
      {0, {{"wave_cnt_en", 1}, {"alloc_lds", 64}, {"z_export_en", 1}, {"kill_used", 1}, {"mrtz_export_format", 3}},
       {&tk4_shader::wave_cnt_en, &tk4_shader::alloc_lds},
       "(2C08, 0) (2C09, 0) (2C0A, 0) (2C0B, 180) (A203, 41) (A08F, 0) (A1C4, 3) "},
      {1, {{"so_en", 1}, {"so_base2_en", 1}, {"oc_lds_en", 1}, {"dispatch_draw_en", 1}},
       {&tk4_shader::so_en, &tk4_shader::oc_lds_en, &tk4_shader::dispatch_draw_en},
       "(2C48, 0) (2C49, 0) (2C4A, 0) (2C4B, 1001480) (A1B1, 4) (A1B6, 3) "},
      {2, {{"scratch_en", 1}, {"ring_itemsize", 5}}, {&tk4_shader::scratch_en}, "(2C88, 0) (2C89, 0) (2C8A, 0) (2C8B, 1) "},
      {3, {{"oc_lds_en", 1}, {"trap_present", 1}}, {&tk4_shader::oc_lds_en, &tk4_shader::trap_present},
       "(2CC8, 0) (2CC9, 0) (2CCA, 0) (2CCB, C0) "},
      {4, {{"oc_lds_en", 1}, {"tg_size_en", 1}}, {&tk4_shader::oc_lds_en, &tk4_shader::tg_size_en},
       "(2D08, 0) (2D09, 0) (2D0A, 0) (2D0B, 180) "},
      {5, {{"alloc_lds", 128}}, {&tk4_shader::alloc_lds}, "(2D48, 0) (2D49, 0) (2D4A, 0) (2D4B, 100) "},
  };
  for (const auto& c : cases) {
    Program p(6);
    shader = MakeStage(p, c.type, c.settings);
    ASSERT_TRUE(shader) << c.type << p.error;
    EXPECT_EQ(c.writes, Text(shader->registers));
    tk4_context back(6);
    // Both start with a value that no register yields. If unpacking only set bits and never
    // cleared them, the 7 would remain and be seen.
    back.shader.so_en = back.shader.scratch_en = 7;
    tk4_unpack_reg_stream(back, shader->registers, c.type);
    for (auto member : c.members) EXPECT_EQ(shader->settings.*member, back.shader.*member) << c.type;
    // Only the case of type 1 turns these on. For the other types unpacking must leave exactly 0,
    // not the 7 from above.
    EXPECT_EQ(c.type == 1, back.shader.so_en);
    EXPECT_EQ(c.type == 1, back.shader.so_base_en[2]);
  }
  // Family 7 writes two registers for type 3 where family 6 writes four, and none for type 5.
  shader = MakeStage(hestel, 3, {{"oc_lds_en", 1}});
  ASSERT_TRUE(shader) << hestel.error;
  EXPECT_EQ("(2C84, 0) (2C85, 0) ", Text(shader->registers));
  shader = MakeStage(hestel, 5, {{"alloc_lds", 64}});
  ASSERT_TRUE(shader) << hestel.error;
  EXPECT_EQ("", Text(shader->registers));
}

// Each setting with a type that hasn't it.
TEST(Language, SettingsThatDontSuit) {
  // `message` is the whole text behind "*E,", so wording and punctuation are checked too. The
  // limits are tried one beyond what is allowed, such as 17 user registers on family 6 and 32 on
  // family 7.
  const struct {
    uint32_t family, type;
    std::vector<Setting> settings;
    const char* message;
  } cases[] = {
      {6, 1, {{"wave_cnt_en", 1}}, "SPIINP: non-PS shaders cannot set wave_cnt_en"},
      {6, 0, {{"wave_cnt_en", 2}}, "SPIINT: shader wave_cnt_en cannot be 2"},
      {7, 1, {{"load_collision_waveid", 1}}, "SPIINP: non-PS shaders cannot set load_collision_waveid"},
      {7, 1, {{"load_intrawave_collision", 1}}, "SPIINP: non-PS shaders cannot set load_intrawave_collision"},
      {6, 0, {{"dispatch_draw_en", 1}}, "SPIINP: non-VS shaders cannot set dispatch_draw_en"},
      {7, 0, {{"pc_base_en", 1}}, "SPIINP: non-VS shaders cannot set pc_base_en"},
      {6, 0, {{"so_en", 1}}, "SPIINP: non-VS shaders cannot set so_en"},
      {6, 0, {{"so_base0_en", 1}}, "SPIINP: non-VS shaders cannot set so_base0_en"},
      {6, 0, {{"so_base1_en", 1}}, "SPIINP: non-VS shaders cannot set so_base1_en"},
      {6, 0, {{"so_base2_en", 1}}, "SPIINP: non-VS shaders cannot set so_base2_en"},
      {6, 0, {{"so_base3_en", 1}}, "SPIINP: non-VS shaders cannot set so_base3_en"},
      {6, 2, {{"oc_lds_en", 1}}, "SPIINP: non-{VS,ES,HS} shaders cannot set oc_lds_en"},
      {7, 6, {{"oc_lds_en", 1}}, "SPIINP: :non-{VS,ES,GS,HS} shaders cannot set oc_lds_en"},
      {6, 0, {{"tg_size_en", 1}}, "SPIINP: non-{HS,CS} shaders cannot set tg_size_en"},
      {6, 0, {{"tidig_comp_cnt", 1}}, "SPIINP: non-CS shaders cannot set tidig_comp_cnt"},
      {6, 6, {{"tidig_comp_cnt", 3}}, "SPIINT: shader tidig_comp_cnt cannot be 3"},
      {6, 0, {{"tgid_x_en", 1}}, "SPIINP: non-CS shaders cannot set tgid_x_en"},
      {6, 0, {{"tgid_y_en", 1}}, "SPIINP: non-CS shaders cannot set tgid_y_en"},
      {6, 0, {{"tgid_z_en", 1}}, "SPIINP: non-CS shaders cannot set tgid_z_en"},
      {6, 1, {{"alloc_lds", 1}}, "SPIINP: non-{PS,LS,CS} shaders cannot set lds_size"},
      {6, 6, {{"alloc_lds", 65536}}, "SPIINP: shader alloc_lds cannot be 65536"},
      {6, 0, {{"trap_present", 2}}, "SPIINP: shader trap_present cannot be 2"},
      {6, 0, {{"scratch_en", -1}}, "SPIINP: shader scratch_en cannot be -1"},
      {6, 6, {{"user_sgpr_count", 17}}, "SPIINP: shader requests 17 user SGPRs, too many for SPI to load"},
      {7, 6, {{"user_sgpr_count", 32}}, "SPIINP: shader requests 32 user SGPRs, too many for SPI to load"},
      {6, 6, {{"ring_itemsize", 1}}, "RINGEG: only ES & GS can set ring sizes"},
      {6, 6, {{"z_export_en", 1}}, "EXTYPE: non-PS shaders don't support Z/color exports"},
      {6, 6, {{"sgpr_count", 1}, {"sgpr_count", 2}}, "DUPCNT: tried to set sgpr_count more than once, previous setting was 1, current setting is 2"},
      {6, 6, {{"vgpr_count", 1}, {"vgpr_count", 2}}, "DUPCNT: tried to set vgpr_count more than once, previous setting was 1, current setting is 2"},
      {6, 6, {{"svgpr_count", 1}, {"svgpr_count", 2}}, "DUPCNT: tried to set svgpr_count more than once, previous setting was 1, current setting is 2"},
      {6, 6, {{"type", 0}}, "RETYPE: shader type redefined"},
  };
  for (const auto& c : cases) {
    Program p(c.family);
    EXPECT_FALSE(MakeStage(p, c.type, c.settings)) << c.message;
    EXPECT_EQ(std::string("*E,") + c.message + "\n", p.error);
    // After the failure the same program makes a shader of type 6. That would end in "shader type
    // redefined" if the type of the failed one remained. It also tries the highest count of user
    // registers that is accepted: 31 or 16.
    EXPECT_TRUE(MakeStage(p, 6, {{"user_sgpr_count", IsaOf(c.family) == isa::Hestel ? 31 : 16}})) << p.error;
  }

  Program p(6);
  auto make = [&](Nodes lines) { return p.Make(p.New(tk4::Block, lines)) ? std::string() : p.error; };
  EXPECT_EQ("*E,EXTYPE: non-VS shaders don't support position/param exports\n",
            make({p.Call("type", {p.Int(6)}), p.Line("exp pos0, off, off, off, off")}));
  // No type is set here. The export of a parameter alone makes this a vertex shader, which then
  // lacks a position.
  EXPECT_EQ("*E,VSPARM: VS has to export position\n", make({p.Line("exp param0, off, off, off, off")}));
  EXPECT_EQ("*E,VSPARM: VS has to export at least one parameter\n", make({p.Line("exp pos0, off, off, off, off")}));
  EXPECT_EQ("*E,RINGEG: only GS can set vertex sizes\n",
            make({p.Call("type", {p.Int(6)}), p.Call("vertex_size", {p.Int(1), p.Int(4)})}));
  EXPECT_EQ("*E,VERTSZ: GS vertex size index has to be 0..3\n", make({p.Call("vertex_size", {p.Int(4), p.Int(4)})}));
  EXPECT_EQ("*E,BADTYP: asic() needs one of the Qxxx constants\n", make({p.Call("asic", {p.Int(1)})}));
  // The export to mrt0 has already settled what kind of shader this is, so set_vs comes too late.
  EXPECT_EQ("*E,SHTYPE: this shader has been already mapped to a different type\n",
            p.Value(p.Call("set_vs", {p.Code(p.Line("exp mrt0, v0, off, off, off"))})));
}

TEST(Language, EachSetting) {
  // `of` reaches the member that belongs to the name. A function that stored into a neighbouring
  // member would show here, and nowhere in its own message.
  const struct {
    const char* name;
    uint32_t& (*of)(tk4_shader&);
  } cases[] = {
#define SETTING(name) {#name, [](tk4_shader& s) -> uint32_t& { return s.name; }}
#define SETTING_OF(name, member) {#name, [](tk4_shader& s) -> uint32_t& { return s.member; }}
      SETTING(sgpr_count), SETTING(vgpr_count), SETTING(svgpr_count), SETTING(trap_present), SETTING(user_sgpr_count),
      SETTING(scratch_en), SETTING(dispatch_draw_en), SETTING(so_en), SETTING_OF(so_base0_en, so_base_en[0]),
      SETTING_OF(so_base1_en, so_base_en[1]), SETTING_OF(so_base2_en, so_base_en[2]),
      SETTING_OF(so_base3_en, so_base_en[3]), SETTING(pc_base_en), SETTING(oc_lds_en), SETTING(tg_size_en),
      SETTING(tidig_comp_cnt), SETTING_OF(tgid_x_en, tgid_en[0]), SETTING_OF(tgid_y_en, tgid_en[1]),
      SETTING_OF(tgid_z_en, tgid_en[2]), SETTING(wave_cnt_en), SETTING(ring_itemsize), SETTING(scratch_itemsize),
      SETTING(wave_size), SETTING(z_export_en), SETTING(stencil_test_export_en), SETTING(stencil_op_export_en),
      SETTING(mask_export_en), SETTING(covmask_export_en), SETTING(kill_used), SETTING(mrtz_export_format),
      SETTING(load_collision_waveid), SETTING(load_intrawave_collision), SETTING(pops_en), SETTING(pops_num_samples),
      SETTING(alloc_lds), SETTING(type),
#undef SETTING
#undef SETTING_OF
  };
  for (const auto& c : cases) {
    Program p(7);
    // Only the function runs and no shader is made. So 5 is accepted even for switches that allow
    // 0 or 1: such limits are checked when the shader is finished.
    EXPECT_TRUE(tk4_run(p.context, p.Call(c.name, {p.Int(5)}))) << c.name;
    EXPECT_EQ(5u, c.of(p.context.shader)) << c.name;
  }
  Program p;
  // The first argument picks the element, here the last of the four, and the second is its size.
  EXPECT_TRUE(tk4_run(p.context, p.Call("vertex_size", {p.Int(3), p.Int(9)})));
  EXPECT_EQ(9u, p.context.shader.vertex_size[3]);
}

// What remains of them is seen in the shader.
TEST(Language, SettingsAndConstants) {
  Program p;
  auto set = [&](const char* name, std::vector<int32_t> values) { return p.Call(name, Nodes{p.Int(values[0])}); };
  // The settings come in one shader, with the chip chosen first. Two exports go to the same target
  // with different components, so that their masks have to be joined.
  const tk4_finished_shader* shader = p.Make(
      p.New(tk4::Block,
            {p.Call("asic", {tk4_named(p.tk, "HESTEL")}), p.Call("group_size3d", {p.Int(8), p.Int(4), p.Int(2)}),
             set("scratch_itemsize", {3}), set("wave_size", {64}), set("svgpr_count", {5}), p.Call("barrier_after"),
             set("type", {0}), set("stencil_test_export_en", {1}), set("stencil_op_export_en", {1}),
             set("mask_export_en", {1}), set("covmask_export_en", {1}), set("pops_en", {1}),
             set("pops_num_samples", {5}), set("load_collision_waveid", {1}), set("load_intrawave_collision", {1}),
             p.Line("exp mrt2, v0, off, v1, off"), p.Line("exp mrt2, off, v0, off, off")}));
  ASSERT_TRUE(shader) << p.error;
  const tk4_shader& s = shader->settings;
  EXPECT_STREQ("HESTEL", shader->asic->name);
  // The last number is 3 although only mrt2 is written: the count reaches up to the highest
  // target, so 0 and 1 are included.
  EXPECT_EQ((std::vector<uint32_t>{8, 4, 2, 3, 64, 5, 3}),
            (std::vector<uint32_t>{s.group_size[0], s.group_size[1], s.group_size[2], s.scratch_itemsize, s.wave_size,
                                   s.svgpr_count, s.mrt_export_count}));
  EXPECT_TRUE(p.tk.barrierAfter);
  // The 700 is the joined mask of mrt2: components 0 and 2 give 5, component 1 gives 2, together
  // 7, moved by four bits for each of the two targets below.
  EXPECT_EQ("(2C08, 0) (2C09, 0) (2C0A, 0) (2C0B, 6000000) (A203, 510186) (A08F, 700) (A1C4, 0) ",
            Text(shader->registers));

  shader = p.Make(p.New(tk4::Block, {p.Call("group_size", {p.Int(64)}), p.Call("limit_threads", {p.Int(1)}),
                                     p.Call("compute_mode", {p.Int(1)})}));
  ASSERT_TRUE(shader);
  EXPECT_EQ(
      "*W,DEPRECATED: limit_threads does not do anything anymore\n*W,DEPRECATED: compute_mode does not do anything anymore\n",
      p.error);
  // group_size gives one dimension and the others are 1. The shader before had 2 here, so this
  // also shows that settings start anew with each shader.
  EXPECT_EQ(1u, shader->settings.group_size[2]);
  // Each function fixes the type of code that has none, and the first address shows which. 0x2C84
  // is what RegisterWrites expects for type 3 on family 7, matching the HESTEL chosen above, where
  // family 6 has 0x2CC8.
  for (const auto& [name, address] : {std::pair("set_ps", 0x2C08), {"set_gs", 0x2C88}, {"set_es", 0x2C84}}) {
    Node stage = nullptr;
    ASSERT_TRUE(tk4_run(p.context, p.Call(name, {p.Code(p.Line("s_endpgm"))}), &stage));
    EXPECT_EQ(uint32_t(address), tk4_code_of(stage)->registers[0].address);
  }

  // Constants: a value for each component that is named
  auto component = [&](uint32_t reg, uint32_t which) {
    return p.New(tk4::SelectComponent, {p.New(tk4::Register, {tk4_reg(tk4_reg::Vector, reg).word}), p.Int(which)});
  };
  // The middle one names no component. It must take neither a place nor a value.
  Node places = p.New(tk4::Concat, {component(0, 1), component(3, tk4_reg::Nothing), component(2, 3)});
  EXPECT_TRUE(p.Make(p.New(tk4::Block, {p.Call("const", {places, p.Ints({7, 8, 9})}),
                                        p.Call("kbuf", {p.Int(15), places, p.Ints({5, 6})})})));
  // A constant's place is four times the register plus the component. 7 goes to 0 * 4 + 1 = 1, the
  // unnamed component is passed over, and 8 goes to 2 * 4 + 3 = 11. The 9 is left over, which is
  // no error.
  EXPECT_EQ(7u, p.tk.code.constants[1]);
  EXPECT_EQ(8u, p.tk.code.constants[11]);
  // One more than the highest place written, not the number of constants given.
  EXPECT_EQ(12u, p.tk.code.constantCount);
  EXPECT_FALSE(p.tk.code.constantDefined[13]);
  // A buffer is as long as its highest place demands, and the gaps between 5 and 6 are filled with
  // zeros.
  EXPECT_EQ((std::vector<uint32_t>{0, 5, 0, 0, 0, 0, 0, 0, 0, 0, 0, 6}), p.tk.code.constantBuffers[15]);
  // Two components are named and one value is given. Too few is an error, while too many was
  // accepted above.
  EXPECT_EQ("*E,CONSTS: not enough constant values supplied\n", p.Value(p.Call("const", {places, p.Int(1)})));
  EXPECT_EQ("*E,CONSTS: only .xyzw components are allowed\n",
            p.Value(p.Call("const", {tk4_named(p.tk, "v1"), p.Int(1)})));
  EXPECT_EQ("*E,CONSTS: constant index out of range (256, accepted 0..255)\n",
            p.Value(p.Call("const", {component(256, 0), p.Int(1)})));
  EXPECT_EQ("*E,KBUFSZ: only 16 constant buffers are supported\n",
            p.Value(p.Call("kbuf", {p.Int(16), places, p.Int(1)})));
}

// The registers of system values, as programs name them.
TEST(Language, SystemValues) {
  // System values follow the user data in a fixed order, and one that is off takes no register. In
  // the first row user data fills s0 to s3, X is s4, and Z is s5 because Y is off. With a negative
  // `reg`, `otherwise` is the end of the message.
  const struct {
    uint32_t family, type;
    std::vector<Setting> settings;
    const char* name;
    int32_t reg;                                        // −1: it isn't there
    const char* otherwise;
  } cases[] = {
      {4, 6, {{"user_sgpr_count", 4}, {"tgid_x_en", 1}, {"tgid_z_en", 1}}, "s_tgid_z", 5, ""},
      {4, 6, {{"tgid_y_en", 1}}, "s_tgid_y", 0, ""},
      {4, 6, {}, "s_tgid_x", -1, "requires threadgroup ID X be enabled."},
      {4, 6, {{"user_sgpr_count", 4}, {"scratch_en", 1}, {"tg_size_en", 1}}, "s_scratch", 5, ""},
      {4, 6, {}, "s_scratch", -1, "requires scratch be enabled."},
      {4, 6, {{"tg_size_en", 1}}, "s_tg_size", 0, ""},
      {4, 6, {}, "s_tg_size", -1, "requires threadgroup size be enabled."},
      {4, 0, {{"wave_cnt_en", 1}, {"user_sgpr_count", 2}}, "s_wave_cnt", 3, ""},
      {4, 6, {}, "s_wave_cnt", -1, "requires wave count be enabled."},
      {4, 0, {{"user_sgpr_count", 2}}, "s_ps_state", 2, ""},
      {4, 2, {}, "s_vs_state", -1, "requires SO or offchip LDS be enabled."},
      {4, 1, {{"so_en", 1}}, "s_so_write_index", 1, ""},
      {4, 6, {}, "s_so_write_index", -1, "requires SO be enabled."},
      {4, 1, {{"so_en", 1}, {"so_base0_en", 1}, {"so_base3_en", 1}}, "s_so_base_offset3", 3, ""},
      {4, 6, {}, "s_so_base_offset1", -1, "requires SO base 1 be enabled."},
      {4, 3, {{"oc_lds_en", 1}}, "s_offchip_lds", 0, ""},
      {4, 3, {{"oc_lds_en", 1}}, "s_second_offchip_lds", 1, ""},
      {4, 3, {{"oc_lds_en", 1}}, "s_ring_offset", 2, ""},
      {4, 1, {{"oc_lds_en", 1}}, "s_second_offchip_lds", -1, "requires offchip LDS be enabled."},
      {4, 6, {}, "s_ring_offset", -1, "only available in GS and ES shaders."},
      {4, 2, {}, "s_gs_input", 1, ""},
      {4, 6, {}, "s_gs_input", -1, "only available in GS shaders."},
      {4, 4, {{"user_sgpr_count", 3}}, "s_tf_base", 3, ""},
      {4, 6, {}, "s_tf_base", -1, "only available in HS shaders."},
      // Behind all others, however often a setting changes
      {4, 1, {{"dispatch_draw_en", 1}, {"scratch_en", 1}, {"so_en", 1}, {"so_en", 1}}, "s_global_wave_id", 3, ""},
      {4, 6, {}, "s_global_wave_id", -1, "only available in VS shaders."},
      {1, 6, {}, "s_global_wave_id", -1, "not a named GPR."},
      {7, 4, {{"oc_lds_en", 1}, {"tg_size_en", 1}, {"scratch_en", 1}, {"user_sgpr_count", 1}}, "s_scratch", 5, ""},
      {7, 2, {{"oc_lds_en", 1}}, "s_offchip_lds", 2, ""},
  };
  for (const auto& c : cases) {
    Program p(c.family);
    Nodes lines = {p.Call("type", {p.Int(c.type)})};
    for (const Setting& setting : c.settings) lines.push_back(p.Call(setting.name, {p.Int(setting.value)}));
    // Moves the named register to s0, so that its number can be read from the source field of the
    // instruction.
    lines.push_back(tk4_instruction(p.tk, "s_mov_b32", {tk4_named(p.tk, "s0"), tk4_named(p.tk, c.name)}));
    if (c.type == 1)
      lines.push_back(p.Line("exp pos0, off, off, off, off")),
          lines.push_back(p.Line("exp param0, off, off, off, off"));
    const tk4_finished_shader* shader = p.Make(p.New(tk4::Block, lines));
    if (c.reg < 0) {
      // Operand 0 is the destination, so operand 1 is the system value.
      EXPECT_EQ(std::string("*E,GPRNAM: Operand 1 of instruction 's_mov_b32' ") + c.otherwise + "\n", p.error);
    } else if (shader) {
      // The instruction's low eight bits hold the number of the source register.
      EXPECT_EQ(uint32_t(c.reg), shader->code[0] & 255) << c.family << " " << c.name;
    } else {
      ADD_FAILURE() << c.name << " " << p.error;
    }
  }
  Program pair;
  // A name can be half of a pair. s_tgid_x is s4 behind four user registers, which together with
  // s5 makes the aligned pair that a 64-bit move needs.
  EXPECT_EQ("BE800104", pair.Words(pair.New(tk4::Block, {pair.Call("user_sgpr_count", {pair.Int(4)}),
                                                         pair.Call("tgid_x_en", {pair.Int(1)}),
                                                         pair.Line("s_mov_b64 s[0:1], [s_tgid_x,s5]")})));
  // User data that takes more registers than there are leaves none. Only a shader's type limits it.
  for (int32_t count : {1 << 17, -1}) {
    // Both counts put s_scratch far behind the last register. The -1 is kept as an unsigned
    // number, where adding to it could wrap round to a small register that looks valid.
    Program p(4);
    Nodes lines = {p.Call("user_sgpr_count", {p.Int(count)}), p.Call("scratch_en", {p.Int(1)})};
    lines.push_back(tk4_instruction(p.tk, "s_mov_b32", {tk4_named(p.tk, "s0"), tk4_named(p.tk, "s_scratch")}));
    EXPECT_FALSE(p.Make(p.New(tk4::Block, lines)));
    EXPECT_EQ("*E,BADALI: Operand 1 of instruction 's_mov_b32' exceeds the total number of SGPRs available (102 total "
              "SGPRs).\n",
              p.error);
  }
}

// ---- Messages and memory

TEST(Language, PlacesInTheSource) {
  Program p;
  auto& source = p.tk.source;
  // While `reading` is set, new nodes take their place from here. Lines count from 0, so 11 is
  // printed as 12 and the 12 below as 13.
  source.reading = true, source.file = "loop.tk4", source.line = 11;
  Node bad = p.New(tk4::Divide, {p.Int(1), p.Int(0)}), good = p.Int(1);
  // Nodes made at the same place share one position.
  EXPECT_EQ(bad->position, good->position);
  source.line = 12;
  Node program = p.New(tk4::Block, {p.Set(0, bad)});
  // The first run only warns and gives true, so the second one runs and fails. The warning has to
  // come first in the text.
  EXPECT_FALSE(p.Try([&] { return tk4_run(p.context, p.Int(1)) && tk4_run(p.context, p.New(tk4::Never, {})); }));
  EXPECT_EQ(0u, p.error.find("*W,SIDEFX (loop.tk4:13): ")) << p.error;
  source.reading = false;
  EXPECT_FALSE(p.Try([&] { return tk4_run(p.context, program); }));
  EXPECT_EQ("*E,DIVZER (loop.tk4:13): integer division by zero\n", p.error);

  // The chip is chosen before the source is read on.
  source.reading = true;
  // GV is already the chip of this program, and choosing it again changes nothing. Another chip,
  // as in the next check, is refused once source is being read.
  EXPECT_TRUE(p.Try([&] { return tk4_run(p.context, p.Call("asic", {tk4_named(p.tk, "GV")})); })) << p.error;
  EXPECT_FALSE(p.Try([&] { return tk4_run(p.context, p.Call("asic", {tk4_named(p.tk, "EK")})); }));
  EXPECT_NE(std::string::npos, p.error.find("Setting ASIC EK (was previously set to GV), this changes")) << p.error;
  // The name is accepted in small letters. The message still has GV as the previous chip, so the
  // failed attempt with EK left no trace.
  EXPECT_FALSE(p.Try([&] { return p.context.set_asic("hestel"); }));
  EXPECT_NE(std::string::npos, p.error.find("(loop.tk4:13): Setting ASIC HESTEL (was previously set to GV)")) << p.error;
  source.reading = false;

  // As errors, warnings leave no shader.
  p.tk.warningsAreErrors = true, p.tk.warnings = 0;
  // The function itself succeeds and only warns, but one counted warning is enough to hold the
  // shader back.
  EXPECT_FALSE(p.Make(p.Call("limit_threads", {p.Int(1)})));
  EXPECT_NE(std::string::npos, p.error.find("*E,WERROR: 1 warning encountered - treating warnings as errors.\n\n"))
      << p.error;
  // Without this, p would report its warning once more when it is destroyed at the end of the
  // test.
  p.tk.warningsAreErrors = false;
  testing::internal::CaptureStderr();
  {
    // The block ends the program's life while stderr is captured, since the warnings are reported
    // on destruction even if no shader was ever made.
    Program closed;
    closed.tk.warningsAreErrors = true, closed.tk.warnings = 2;
  }
  EXPECT_EQ("*E,WERROR: 2 warnings encountered - treating warnings as errors.\n\n",
            testing::internal::GetCapturedStderr());
}

// Arrays that nobody needs any more are gone; what a variable holds stays.
TEST(Language, Memory) {
  Program p;
  // What the program needs before any run, as the base for the comparison below.
  const uint32_t nodes = p.tk.heap.nodes;
  // Each of a million rounds replaces the array in variable 0 by a new one. The result shows that
  // the array in use is never collected by mistake.
  EXPECT_EQ("[ 1000001 1000002 1000003 ]",
            p.Result(0, {p.Set(0, p.Ints({1, 2, 3})), p.Set(1, p.Int(0)),
                         p.New(tk4::While, {p.New(tk4::Less, {p.Var(1), p.Int(1000000)}),
                                            p.New(tk4::Block, {p.New(tk4::AddTo, {p.Var(0), p.Int(1)}),
                                                               p.New(tk4::PreIncrement, {p.Var(1)})})})}));
  // If nothing were freed, a million rounds would leave at least a million nodes, twenty times the
  // margin.
  EXPECT_LT(p.tk.heap.nodes, nodes + 50000);
  // Large ones go at once, shaders among them.
  auto repeat = [&](Node value) {
    // Gives `value` to variable 0 in 99 rounds, as the counter is raised before it is compared
    // with 100. Each round drops the value of the round before, and the last statement drops the
    // final one.
    return p.Result(
        0, {p.Set(1, p.Int(0)),
            p.New(tk4::While, {p.New(tk4::Less, {p.New(tk4::PreIncrement, {p.Var(1)}), p.Int(100)}), p.Set(0, value)}),
            p.Set(0, p.Int(1))});
  };
  // An array has 1048576 elements. Even at four bytes each, 99 of them would take 415 MB, about
  // twice the limit, so old ones must go while the loop runs.
  EXPECT_EQ("1", repeat(p.Call("zeros", {p.Int(1 << 20)})));
  EXPECT_LT(p.tk.heap.bytes, 200u << 20);
  // A shader with a million instructions, 4 MB of code. Its memory has to count like that of
  // arrays, or the collector wouldn't notice how much is held.
  Node large =
      p.Call("shader", {p.Code(p.New(tk4::For, {p.Set(0, p.Int(0)), p.New(tk4::Less, {p.Var(0), p.Int(1000000)}),
                                                p.New(tk4::PreIncrement, {p.Var(0)}), p.Line("s_nop 0")}),
                               1)});
  Node shader = nullptr;
  ASSERT_TRUE(tk4_run(p.context, large, &shader));
  EXPECT_EQ("1", repeat(p.Call("shader", {shader})));
  EXPECT_LT(p.tk.heap.bytes, 200u << 20);
  // With no roots given, nothing counts as needed, so all must go and both counters return to 0.
  // The nodes this test still has pointers to may not be used afterwards.
  p.tk.heap.Collect({});
  EXPECT_EQ(0u, p.tk.heap.nodes);
  EXPECT_EQ(0u, p.tk.heap.bytes);
  // The table still refers to functions whose nodes have just been freed, so it is emptied before
  // p is destroyed.
  p.tk.functions.clear();
}

TEST(Language, TooDeep) {
  Program p;
  const std::string message = "*E,NESTED: statements, expressions or calls are nested too deeply\n";
  // A function that calls itself without end. The limit on depth has to stop it before the stack
  // runs out.
  Node forever = p.Call("forever");
  EXPECT_TRUE(
      tk4_define(p.context, "forever", tk4_new_function(p.tk, tk4_no_clause, 1, p.New(tk4::Return, {forever}))));
  EXPECT_EQ(message, p.Value(p.Call("forever")));
  Node sum = p.Int(1), parentheses = p.Int(1), closure = p.Code(p.Int(1));
  // The trees are built from the inside out by a plain loop, so building them needs no depth. Only
  // running them does.
  for (int i = 0; i < 100000; ++i) {
    sum = p.New(tk4::Add, {sum, p.Int(1)}), parentheses = p.New(tk4::Parentheses, {parentheses});
    closure = p.New(tk4::Closure, {p.New(tk4::Call, {closure})});
  }
  EXPECT_EQ(message, p.Value(sum));
  // Parentheses have a message of their own, unlike the other nested nodes.
  EXPECT_EQ("*E,NESTED: parentheses are nested too deeply\n", p.Value(parentheses));
  EXPECT_EQ(message, p.Value(p.New(tk4::Call, {closure})));
  // A block that contains itself, which no source text could produce. It is stopped by the same
  // limit.
  Node block = p.New(tk4::Block, {p.Int(0)});
  (*block)[0].node = block;
  EXPECT_EQ(message, p.Value(p.New(tk4::Call, {tk4_new_function(p.tk, tk4_no_clause, 0, block)})));
  // After all these failures the depth must be back at 0, or even this small sum would be refused.
  EXPECT_EQ("2", p.Value(p.New(tk4::Add, {p.Int(1), p.Int(1)})));
}

// Trees that make no sense: items that are missing, too many, of any kind, or the node itself. Loops are left out: they
// might be right, and never end.
TEST(Language, RandomTrees) {
  constexpr uint32_t kLoops[] = {tk4::While, tk4::RepeatUntil, tk4::For};
  for (uint32_t seed : RandomCases(1000)) {
    std::mt19937 random(seed);
    // A number from 0 to n - 1.
    auto any = [&](uint32_t n) { return uint32_t(random() % n); };
    Program p(1 + seed % 7);
    // Leaves to begin with: numbers, an array, variables, a label, texts, registers and functions,
    // so that the first random nodes already have items of different kinds.
    std::vector<Node> nodes = {p.Int(0),
                               p.Int(1),
                               p.Int(3),
                               p.Float(1),
                               p.Ints({1, 2}),
                               p.Var(0),
                               p.Var(1),
                               tk4_variable(p.tk, 0, tk4_labels),
                               tk4_text(p.tk, "v_mov_b32"),
                               tk4_text(p.tk, "clamp"),
                               tk4_named(p.tk, "v1"),
                               tk4_named(p.tk, "vcc"),
                               tk4_function_named(p.tk, "len"),
                               tk4_function_named(p.tk, "shader"),
                               tk4_function_named(p.tk, "const")};
    for (uint32_t i = 0; i < 40; ++i) {
      const bool isOperator = any(2);
      // Half of the kinds come from the 60 that start with Not, the others from the first 46, so
      // that statements are not crowded out by operators.
      const uint32_t kind = isOperator ? tk4::Not + any(60) : any(46);
      if (std::find(std::begin(kLoops), std::end(kLoops), kind) != std::end(kLoops)) continue;
      Nodes items;
      // None to four items, whatever the kind expects. Seven in eight are one of the last 25
      // nodes, which makes trees grow deep, and the rest are bare numbers where a node may be
      // expected.
      for (uint32_t n = any(5); n > 0; --n)
        items.push_back(any(8) ? tk4_item(nodes[nodes.size() - 1 - any(std::min<uint32_t>(nodes.size(), 25))], any(3))
                               : tk4_item(any(50)));
      nodes.push_back(p.New(kind, items));
      // About one node in thirty gets itself as first item, so that walks over the tree meet
      // cycles.
      if (!any(30) && nodes.back()->count) (*nodes.back())[0].node = nodes.back();
    }
    // Random trees may print, and that output would bury the test's own.
    testing::internal::CaptureStdout();
    p.Try([&] {
      for (uint32_t i = 0; i < 10; ++i) {
        Node body = nodes[nodes.size() - 1 - i];
        // The trees share nodes, and a run may collect what has no root. All nodes are therefore
        // entered again before each run, or later trees would hold freed ones.
        for (Node node : nodes) p.tk.heap.roots.push_back(node);
        // Results are ignored here and in the next line, as most trees fail. What counts is that
        // each run returns and that Try finds the depth at 0.
        tk4_run(p.context, body);
        tk4_make_shader(p.context, p.Code(body, 2));
      }
      return true;
    });
    testing::internal::GetCapturedStdout();
    // Whatever the nonsense did, the program must still be able to make an ordinary shader.
    EXPECT_TRUE(p.Make(p.Line("s_endpgm"))) << p.error;
  }
}

}  // namespace
