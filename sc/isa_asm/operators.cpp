// What operators make of their operands. Values are arrays: one with a single element goes with every element of the
// others, which must have the same number.
//
//     [1, 2, 3] + 10 = [11, 12, 13]          v0[2] = v2          [5 ... 1 by 2] = [5, 3, 1]
//
// Nothing is collected meanwhile, but in calls: those have their operands rooted.
#include <algorithm>

#include "sc/isa_asm/language.h"

namespace sc {

namespace {

using namespace tk4;

// Copies the bytes, since a value's items hold a float as its 32-bit pattern in a: 1.0 becomes
// 0x3F800000.
uint32_t BitsOf(float value) {
  uint32_t bits;
  memcpy(&bits, &value, sizeof bits);
  return bits;
}

// A null node counts as no number, so callers may ask before they have checked for one.
bool IsNumber(const tk4_node* node) { return node && (node->kind == Integer || node->kind == Float); }

void CheckNumber(tk4_language& tk, const tk4_node* node) {
  if (!IsNumber(node)) tk4_error(tk, "ARITHT", "arithmetics can be done only on floats or ints");
}

// A single element is repeated for every i. Otherwise i isn't checked here: callers take their
// bound from CommonCount, which also gives 0 for an empty operand, so that nothing is read from
// it.
const tk4_item& At(const tk4_node* node, uint32_t i) { return node->items()[node->count == 1 ? 0 : i]; }

// 0.0 and −0.0 are false, what is no number is true.
bool IsTrue(const tk4_node* node, const tk4_item& item) {
  return node->kind == Float ? !(item.number() == 0) : item.a != 0;
}

// The operands must not be null. Counts of 1, 4 and 1 give 4, while 4 and 3 are an error. An empty
// array counts as an array, so 0 and 1 give 0, and 0 and 4 don't match.
uint32_t CommonCount(tk4_language& tk, std::initializer_list<const tk4_node*> operands, const char* what) {
  const tk4_node* array = nullptr;
  for (const tk4_node* operand : operands) {
    if (operand->count == 1) continue;
    if (array && array->count != operand->count) tk4_error(tk, "ASZMIS", "array sizes for %s do not match", what);
    array = operand;
  }
  return array ? array->count : 1;
}

// ---- Two operands

int32_t Calculate(tk4_language& tk, uint32_t kind, int32_t a, int32_t b) {
  // Sums, differences and products are made unsigned, as signed overflow is undefined in C++. They
  // wrap: 0x7FFFFFFF + 1 gives the smallest integer.
  const uint32_t x = a, y = b;
  switch (kind) {
    case Multiply: return int32_t(x * y);
    case Add: return int32_t(x + y);
    case Subtract: return int32_t(x - y);
    case Minimum: return std::min(a, b);
    case Maximum: return std::max(a, b);
    case Divide: case Remainder:
      // This has to come before the division, and relies on tk4_error not returning.
      if (!b) tk4_error(tk, "DIVZER", "integer division by zero");
      if (b == -1) return kind == Divide ? int32_t(0 - x) : 0;      // the host can't divide the smallest one by it
      return kind == Divide ? a / b : a % b;
    // Only the low five bits of the amount count, so a shift by 33 is one by 1. Shifting by 32 or
    // more would be undefined here.
    case ShiftLeft: return int32_t(x << (y & 31));
    case ShiftRight: return int32_t(x >> (y & 31));
    // Copies of the sign come in from the left: −8 by 1 gives −4, where ShiftRight gives
    // 0x7FFFFFFC.
    case ShiftArithmetic: return a >> (y & 31);
    case And: return a & b;
    case Or: return a | b;
    case Xor: return a ^ b;
  }
  tk4_internal_error(tk, "INT005");
}

// Unlike with integers, dividing by zero is no error but gives an infinity or a NaN. Minimum and
// Maximum give b when either operand is a NaN, as the comparison fails then.
float Calculate(tk4_language& tk, uint32_t kind, float a, float b) {
  switch (kind) {
    case Multiply: return a * b;
    case Divide: return a / b;
    case Add: return a + b;
    case Subtract: return a - b;
    case Minimum: return a < b ? a : b;
    case Maximum: return a > b ? a : b;
  }
  // The kinds for integers alone don't get here from ApplyToTwo, which promotes their operands to
  // Integer first.
  tk4_internal_error(tk, "INT005");
}

// Gives the same rules to both types. A NaN is unequal to everything, itself included, and counts
// as true in the logical kinds; −0.0 counts as false.
template <class T>
bool Compare(uint32_t kind, T a, T b) {
  switch (kind) {
    case Less: return a < b;
    case Greater: return a > b;
    case LessEqual: return a <= b;
    case GreaterEqual: return a >= b;
    case Equal: return a == b;
    case Unequal: return a != b;
    case BothTrue: return a != 0 && b != 0;
    case EitherTrue: return a != 0 || b != 0;
    // What remains is OneTrue: exactly one of the two is true.
    default: return (a != 0) != (b != 0);
  }
}

// Depends on the order of the enumerators: the bitwise kinds And to Xor lie inside the range from
// Less to OneTrue and have to be cut out again.
bool IsComparison(uint32_t kind) { return kind >= Less && kind <= OneTrue && !(kind >= And && kind <= Xor); }
bool IsForIntegers(uint32_t kind) {
  return kind == Remainder || (kind >= ShiftLeft && kind <= ShiftArithmetic) || (kind >= And && kind <= Xor);
}

// Brings both operands to one type, then works element by element. The result is a new array, so
// the operands keep their values, which Change needs for the postfix forms.
tk4_node* ApplyToTwo(tk4_language& tk, uint32_t kind, tk4_node* a, tk4_node* b) {
  uint32_t type = Integer;
  if (!IsForIntegers(kind)) {
    // CheckNumber raises the error for a null b here, before b->kind is read.
    if (!b) CheckNumber(tk, b);
    // An operand that isn't Integer decides the type, b before a: in 1 + 2.5 it is Float, and the
    // 1 is promoted to give 3.5. A null a is chosen only if b is Integer, and is refused by the
    // check.
    const tk4_node* decides = b->kind != Integer ? b : a;
    CheckNumber(tk, decides);
    type = decides->kind;
  }
  a = tk4_promote(tk, type, a);
  b = tk4_promote(tk, type, b);
  const uint32_t count = CommonCount(tk, {a, b}, "operator arguments");
  const bool compares = IsComparison(kind);
  // Comparisons give integers 0 or 1 even when they compare floats.
  tk4_node* result = tk4_array(tk, compares ? uint32_t(Integer) : type, count);
  for (uint32_t i = 0; i < count; ++i) {
    const tk4_item &x = At(a, i), &y = At(b, i);
    uint32_t& to = (*result)[i].a;
    if (type == Float) to = compares ? Compare(kind, x.number(), y.number())
                                     : BitsOf(Calculate(tk, kind, x.number(), y.number()));
    else to = compares ? Compare(kind, x.integer(), y.integer()) : Calculate(tk, kind, x.integer(), y.integer());
  }
  return result;
}

// ---- One operand

tk4_node* ApplyToOne(tk4_language& tk, uint32_t kind, tk4_node* a) {
  if (kind == Invert) a = tk4_promote(tk, Integer, a);
  // A register can be negated though it is no number, so this has to be known before CheckNumber
  // would refuse it.
  const bool reg = kind == Negate && a && a->kind == Register;
  if (!reg) CheckNumber(tk, a);
  tk4_node* result = tk4_array(tk, kind == Negate ? a->kind : uint32_t(Integer), a->count);
  for (uint32_t i = 0; i < a->count; ++i) {
    const tk4_item& x = a->items()[i];
    uint32_t& to = (*result)[i].a;
    switch (kind) {
      case Invert: to = ~x.a; break;
      case Not: to = !IsTrue(a, x); break;
      // Gives the pattern of a float as an integer, without conversion: 1.0 becomes 0x3F800000.
      case Bits: to = x.a; break;
      default:
        // Flipping bits lets a second negation undo the first, on registers and floats alike, and
        // turns 0.0 into −0.0. Integers are subtracted unsigned, so the smallest one stays as it
        // is.
        to = reg ? x.a ^ (tk4_reg::Negate | tk4_reg::NegateHigh) : a->kind == Float ? x.a ^ 1u << 31 : 0 - x.a;
    }
  }
  return result;
}

// All elements become one.
tk4_node* Reduce(tk4_language& tk, uint32_t kind, tk4_node* a) {
  if (kind >= OrAll && kind <= XorAll) a = tk4_promote(tk, Integer, a);
  else CheckNumber(tk, a);
  uint32_t operation;
  switch (kind) {
    case Sum: operation = Add; break;
    case Product: operation = Multiply; break;
    case MinimumOfAll: operation = Minimum; break;
    case MaximumOfAll: operation = Maximum; break;
    case OrAll: operation = Or; break;
    case AndAll: operation = And; break;
    case XorAll: operation = Xor; break;
    default: {
      // Over an empty array AllTrue is true and the other two are false. The last of them flips
      // with every true element, so it tells whether their number is odd: three true ones give
      // true, two give false.
      bool truth = kind == AllTrue;
      for (uint32_t i = 0; i < a->count; ++i) {
        const bool element = IsTrue(a, a->items()[i]);
        truth = kind == AnyTrue ? truth | element : kind == AllTrue ? truth & element : truth != element;
      }
      return tk4_int(tk, truth);
    }
  }
  // The smallest and largest start from element 0, and the loops then from index 1, as the bool
  // becomes 0 or 1. An empty array has no such element, and its minimum and maximum are 0.
  const bool first = (kind == MinimumOfAll || kind == MaximumOfAll) && a->count;
  if (a->kind == Integer) {
    int32_t all = first ? (*a)[0].integer() : kind == Product || kind == AndAll;
    for (uint32_t i = first; i < a->count; ++i) all = Calculate(tk, operation, all, (*a)[i].integer());
    return tk4_int(tk, all);
  }
  // What is no number is passed over, but as the first.
  float all = first ? (*a)[0].number() : kind == Product;
  for (uint32_t i = first; i < a->count; ++i) {
    const float x = (*a)[i].number();
    // Calculate isn't used here because it would return its second argument for a NaN, and so let
    // x replace the result so far. Written this way a NaN fails the comparison and all is kept.
    if (kind == MinimumOfAll) all = x < all ? x : all;
    else if (kind == MaximumOfAll) all = x > all ? x : all;
    else all = Calculate(tk, operation, all, x);
  }
  return tk4_float(tk, all);
}

// ---- Arrays

tk4_node* MakeSelection(tk4_language& tk, tk4_node* a, tk4_node* b, tk4_node* c) {
  CheckNumber(tk, a);
  // If both choices are plain variables the result stays a Variable, so that with a single
  // condition tk4_assign can still replace the chosen one as a whole.
  const bool variables = b && c && b->kind == Variable && c->kind == Variable && b->count == 1;
  uint32_t kind = Variable;
  if (!variables) {
    // The kind of c decides unless it is Integer, then that of b. Both are promoted to it, as an
    // array has a single kind.
    kind = c && c->kind != Integer ? c->kind : b ? b->kind : uint32_t(Integer);
    // A variable beside something else is taken apart into its elements, which can be mixed one by
    // one.
    if (kind == Variable) kind = Elements;
    b = tk4_promote(tk, kind, b);
    c = tk4_promote(tk, kind, c);
  }
  const uint32_t count = CommonCount(tk, {a, b, c}, "operator arguments");
  tk4_node* result = tk4_array(tk, kind, count);
  // The choice is made for each element separately: [1, 0] with [5, 6] and [7, 8] gives [5, 8].
  for (uint32_t i = 0; i < count; ++i) (*result)[i] = At(IsTrue(a, At(a, i)) ? b : c, i);
  return result;
}

tk4_node* MakeSlice(tk4_language& tk, tk4_node* a, const tk4_node* b) {
  if (!b || b->kind != Integer) tk4_error(tk, "NUMIDX", "array index/slice must be numeric");
  // Called for its error alone: a is used right after, so this must not return for null.
  if (!a) tk4_promote(tk, Integer, a);
  // Elements refer to their variable and index, which lets a slice of a variable stand as the
  // target of an assignment.
  if (a->kind == Variable) a = tk4_promote(tk, Elements, a);
  tk4_node* result = tk4_array(tk, a->kind, b->count);
  for (uint32_t i = 0; i < b->count; ++i) {
    const int32_t index = b->items()[i].integer();
    if (index < 0) tk4_error(tk, "NEGIDX", "array index/slice is negative");
    // A single register is the base to count from rather than an array of one: index 3 on v4 gives
    // v7. With several registers the index picks one of them.
    const bool registers = a->kind == Register && a->count == 1;
    // The number must stay within its ten bits, or adding the index would carry into the
    // component, which begins at bit 10. The sum is 64 bits wide, so a large index can't wrap past
    // the check.
    if (registers ? tk4_reg((*a)[0].a).number() + uint64_t(index) > 0x3FF : uint32_t(index) >= a->count)
      tk4_error(tk, "MAXIDX", "array index/slice exceeds size");
    (*result)[i] = registers ? tk4_item((*a)[0].a + index) : (*a)[index];
  }
  return result;
}

// Both ends are included if the step meets them: 0 to 7 by 3 has 7 / 3 + 1 = 3 elements, 0, 3 and
// 6. The direction follows from the ends, so the step is positive for falling ranges too. 64 bits
// hold the distance between any two integers.
tk4_node* MakeRange(tk4_language& tk, const tk4_node* start, const tk4_node* step, const tk4_node* end,
                    int64_t openEnd) {
  auto value = [&](const tk4_node* node) {
    if (!node || node->kind != Integer || node->count != 1)
      tk4_error(tk, "RANGEL", "ranges can be defined only over integers");
    return int64_t(node->items()[0].integer());
  };
  const int64_t first = value(start), distance = value(step);
  // A null end means an open range, and tk4_apply passes −2 for one outside a slice. An empty
  // slice gives −1, which is let through here.
  if (!end && openEnd < -1) tk4_error(tk, "RANGEL", "open-right ranges can be used only in slices");
  const int64_t last = end ? value(end) : openEnd;
  // Has to precede the division below, which a step of zero would break.
  if (distance <= 0) tk4_error(tk, "RANGEL", "the step of a range has to be positive");
  const bool up = first <= last;
  tk4_node* result = tk4_array(tk, Integer, (up ? last - first : first - last) / distance + 1);
  for (uint32_t i = 0; i < result->count; ++i)
    (*result)[i] = int32_t(up ? first + i * distance : first - i * distance);
  return result;
}

tk4_node* Concatenate(tk4_language& tk, const tk4_roots& parts) {
  // The last part that isn't Integer decides the kind, and promotion has to bring the others to
  // it. Without parts the result is an empty Integer array.
  uint32_t kind = Integer;
  for (uint32_t i = 0; i < parts.size(); ++i) {
    if (!parts[i]) tk4_promote(tk, Integer, nullptr);
    if (parts[i]->kind != Integer) kind = parts[i]->kind;
  }
  if (kind == Variable) kind = Elements;
  // The promoted nodes are held by plain pointers and not rooted, which works only as long as
  // nothing is collected before they are copied.
  std::vector<const tk4_node*> promoted;
  int64_t size = 0;
  for (uint32_t i = 0; i < parts.size(); ++i) {
    promoted.push_back(tk4_promote(tk, kind, parts[i]));
    size += promoted.back()->count;
  }
  tk4_node* result = tk4_array(tk, kind, size);
  tk4_item* to = result->items();
  for (const tk4_node* part : promoted) to = std::copy(part->items(), part->items() + part->count, to);
  return result;
}

// ---- Registers

// Each part may choose one component of the result: v0.x___ and v4._y__ make a place, the second one's y.
tk4_node* AssembleSwizzle(tk4_language& tk, const tk4_roots& parts) {
  const tk4_node* array = nullptr;
  for (uint32_t i = 0; i < parts.size(); ++i) {
    const tk4_node* part = tk4_promote(tk, Register, parts[i]);
    if (part->count == 1) continue;
    if (array && array->count != part->count) tk4_error(tk, "ASZMIS", "array sizes for swizzle do not match");
    array = part;
  }
  tk4_node* result = tk4_array(tk, Register, array ? array->count : 1);
  for (uint32_t j = 0; j < result->count; ++j) {
    bool chosen = false;
    for (uint32_t i = 0; i < parts.size(); ++i) {
      const uint32_t word = At(parts[i], j).a;
      // A part that has no component at this place leaves it to the others, so their order doesn't
      // matter.
      if (tk4_reg(word).component() == tk4_reg::Nothing) continue;
      // Two parts that both choose a component for the same element contradict each other.
      if (chosen) tk4_error(tk, "CSLICE", "component slice resulted in more than 1 component");
      chosen = true;
      (*result)[j] = word;
    }
  }
  return result;
}

// The component lies in the three bits from bit 10. Only these are replaced, so the number below
// and the flags above stay: choosing component 2 puts in 0x800.
tk4_node* ChooseComponent(tk4_language& tk, tk4_node* a, tk4_node* b) {
  a = tk4_promote(tk, Register, a);
  b = tk4_promote(tk, Integer, b);
  tk4_node* result = tk4_array(tk, Register, CommonCount(tk, {a, b}, "swizzle"));
  for (uint32_t i = 0; i < result->count; ++i)
    (*result)[i] = (At(a, i).a & ~(7u << 10)) | (b->count ? (*b)[0].a & 7 : 0) << 10;
  return result;
}

// ---- Variables

constexpr uint32_t kOfCompound[] = {Add, Subtract, Multiply, Divide, ShiftLeft, ShiftRight, ShiftArithmetic, And, Or,
                                    Xor, BothTrue, EitherTrue, OneTrue, Minimum, Maximum};

tk4_node* Change(tk4_language& tk, uint32_t kind, tk4_node* target, tk4_node* by) {
  tk4_node* before = tk4_read_lvalue(tk, target);
  // Depends on the four increments and decrements having the lowest kinds of those that come here.
  // The others index kOfCompound from AddTo on, so its order has to be that of the enumerators.
  const bool increments = kind <= PreIncrement;
  uint32_t operation;
  if (increments) operation = kind == PostIncrement || kind == PreIncrement ? Add : Subtract;
  else operation = kOfCompound[kind - AddTo];
  // The integer 1 is promoted if the old value is a float, so 1.5 becomes 2.5. In the same way an
  // integer variable becomes Float by adding 0.5.
  tk4_node* after = ApplyToTwo(tk, operation, before, increments ? tk4_int(tk, 1) : by);
  tk4_assign(tk, target, after);
  return kind == PostIncrement || kind == PostDecrement ? before : after;
}

}  // namespace

tk4_node* tk4_assign(tk4_language& tk, tk4_node* target, tk4_node* value) {
  if (!value) tk4_promote(tk, Integer, value);
  if (target && target->kind == Variable) {
    // A whole variable takes the value with its kind and count, whatever it held before.
    tk4_var_set(tk, target->Get(0), value);
    return value;
  }
  if (!target || target->kind != Elements) tk4_internal_error(tk, "INT007");
  // A single value goes to every element of the target.
  if (value->count != 1 && value->count != target->count)
    tk4_error(tk, "ASZMIS", "array sizes for assignment arguments do not match");
  const tk4_node* variable = nullptr;
  tk4_node* array = nullptr;
  for (uint32_t i = 0; i < target->count; ++i) {
    const tk4_item& element = (*target)[i];
    if (!element.node) tk4_internal_error(tk, "INT007");
    // The array is fetched again only when the variable differs from that of the element before;
    // starting from null makes the first element fetch it.
    if (element.node != variable) array = tk4_var_change(tk, element.node->Get(0)), variable = element.node;
    // The index is checked against the array as it is at the time of the assignment.
    if (element.b >= array->count) tk4_error(tk, "MAXIDX", "array index/slice exceeds size");
    if (array->kind != value->kind) {
      // An array has one kind: integers become floats, among which they are to stand.
      const bool mixes = IsNumber(array) && IsNumber(value);
      if (!mixes) tk4_error(tk, "LVTYPE", "l-value elements have to share common type");
      if (value->kind == Integer) {
        // The promoted value replaces the old one for the remaining elements and as the result:
        // storing 3 into [1.5, 2.5] stores and returns 3.0.
        value = tk4_promote(tk, Float, value);
      } else {
        // The whole array is converted in place before its kind changes, as one kind applies to
        // all its items: storing 0.5 into the first of [1, 2] gives [0.5, 2.0].
        for (uint32_t j = 0; j < array->count; ++j) (*array)[j].a = BitsOf(float((*array)[j].integer()));
        array->kind = Float;
      }
    }
    (*array)[element.b] = At(value, i);
  }
  return value;
}

// One true element is enough, so an empty array is false. Registers and other kinds are refused.
bool tk4_is_true(tk4_language& tk, const tk4_node* value) {
  if (!value) tk4_promote(tk, Integer, nullptr);
  if (!IsNumber(value)) tk4_error(tk, "NOTCND", "bad condition type");
  for (uint32_t i = 0; i < value->count; ++i)
    if (IsTrue(value, value->items()[i])) return true;
  return false;
}

// Chooses the operation by the node's kind; the operands are already evaluated. The ranges tested
// before the switch rely on the enumerators between their ends belonging together.
tk4_node* tk4_apply(tk4_language& tk, const tk4_node* node, const tk4_roots& operands, int64_t sliceLength) {
  tk4_node *a = operands[0], *b = operands[1], *c = operands[2];
  const uint32_t kind = node->kind;
  if (kind >= SelectComponent && kind <= LastSelectComponent) return ChooseComponent(tk, a, b);
  if (kind >= AddTo && kind <= MaximumWith) return Change(tk, kind, a, b);
  if (kind >= Sum && kind <= MaximumOfAll) return Reduce(tk, kind, a);
  switch (kind) {
    case Not: case Invert: case Negate: case Bits: return ApplyToOne(tk, kind, a);
    case Multiply: case Divide: case Remainder: case Add: case Subtract: case ShiftLeft: case ShiftRight:
    case ShiftArithmetic: case Less: case Greater: case LessEqual: case GreaterEqual: case Equal: case Unequal:
    case And: case Or: case Xor: case BothTrue: case EitherTrue: case OneTrue: case Minimum: case Maximum:
      return ApplyToTwo(tk, kind, a, b);
    case Select: return MakeSelection(tk, a, b, c);
    case PostDecrement: case PostIncrement: case PreDecrement: case PreIncrement: return Change(tk, kind, a, nullptr);
    case Assign: return tk4_assign(tk, a, b);
    case Index: return MakeSlice(tk, a, b);
    case Range:
      // Must be refused here, as MakeRange would take the null end for an open range.
      if (!c) tk4_error(tk, "RANGEL", "ranges can be defined only over integers");
      return MakeRange(tk, a, b, c, 0);
    // The last index is one less than the length of what is sliced: with 4 elements, an open range
    // from 1 is 1, 2, 3. A negative length says that there is no slice.
    case OpenRange: return MakeRange(tk, a, b, nullptr, sliceLength < 0 ? -2 : sliceLength - 1);
    case Concat: return Concatenate(tk, operands);
    // Each integer gives one register: its low ten bits are the number, the node's first item adds
    // the bits that are common to them, and the component is Whole.
    case MakeRegister: {
      b = tk4_promote(tk, Integer, b);
      tk4_node* result = tk4_array(tk, Register, b->count);
      for (uint32_t i = 0; i < b->count; ++i)
        (*result)[i] = ((*b)[i].a & 0x3FF) | node->Get(0).a | tk4_reg::Whole << 10;
      return result;
    }
    case Swizzle: return AssembleSwizzle(tk, operands);
    case Call: {
      // Operand 0 is what is called, the rest are its arguments. As above, the promotion of null
      // serves for its error.
      if (!a) tk4_promote(tk, Function, a);
      std::vector<tk4_node*> arguments;
      for (uint32_t i = 1; i < operands.size(); ++i) arguments.push_back(operands[i]);
      return tk4_call(tk, a, uint32_t(arguments.size()), arguments.data());
    }
    case MakeLabels:
      // Zero is allowed and asks for no labels.
      if (!a || a->kind != Integer || a->count != 1 || (*a)[0].integer() < 0)
        tk4_error(tk, "BADLSZ", "label array size has to be a nonnegative integer");
      return tk4_new_labels(tk, (*a)[0].integer());
  }
  tk4_internal_error(tk, "INT006");
}

}  // namespace sc
