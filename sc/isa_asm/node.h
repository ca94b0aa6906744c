// What programs of the assembler language are made of, and what they compute with: nodes.
//
// A program is a tree of nodes, and so is each of its values. This one writes `v_mov_b32 v2, 1`, then ends:
//
//     tk4_new_node(tk, tk4::Block, {tk4_instruction(tk, "v_mov_b32", {tk4_named(tk, "v2"), tk4_int(tk, 1)}),
//                                   tk4_instruction(tk, "s_endpgm")});
//
// A value is an array: a node with one item for each element, a single one mostly.
#pragma once

#include <stdint.h>

#include <initializer_list>

namespace sc {

namespace tk4 {

// In brackets: what the items are.
enum Kind : uint32_t {
  // ---- Values. Each is an expression, too, and stands for itself
  Integer = 0,                 // [number …]. Its second word, if not 0: as an operand it has a word of its own, though
                               // one that is shorter would do. No calculation keeps that
  Float = 1,                   // [bits …]
  Text = 2,                    // [characters …]
  Register = 3,                // [tk4_reg word …]
  Function = 21,               // [definition …]
  List = 36,                   // [number …]: the argument of a modifier, such as formats
  Labels = 37,                 // [id …]
  Asic = 41,                   // [row of the chips' table]
  Closure = 44,                // [Call whose items are values …]
  Shader = 45,                 // [finished shader …]

  // ---- Definitions
  Definition = 11,             // [slots of variables, those of arguments first; slots of labels; Parameters; body;
                               //  tk4_clause_type]
  BuiltIn = 25,                // [number in tk4_language::natives]
  Parameters = 24,             // [tk4_parameter word …]

  // ---- Statements. Any other expression is one as well
  Block = 12,                  // [statement …]
  While = 13,                  // [condition; body]
  RepeatUntil = 14,            // [body; condition]
  If = 15,                     // [condition; then; else]
  For = 16,                    // [first; condition; step; body]
  ForEach = 17,                // [Variable; array; body]
  Return = 18,                 // [value]
  Print = 23,                  // [value …]
  Instruction = 30,            // [Characters; Operands; Modifiers]
  CallInstruction = 40,        // likewise; a call that is the first operand isn't run, but becomes code to branch to
  DefineLabels = 39,           // [labels]
  Parentheses = 286,           // [statement or expression]
  Operands = 29,               // [operand …]
  Modifiers = 28,              // [Modifier …]
  Modifier = 27,               // [Characters; value], or the name alone

  // ---- Expressions
  Variable = 9,                // [place …], see tk4_var_get
  Elements = 10,               // [Variable with the number of its element …]: what can be assigned to
  Pending = 20,                // of a value that no call has given a kind yet
  Range = 4,                   // [start; step; end]
  OpenRange = 5,               // [start; step]: to the last element of what is indexed
  Concat = 6,                  // [part …]
  MakeRegister = 7,            // [tk4_reg word; number]
  Never = 8,
  Swizzle = 19,                // [part …]
  Call = 22,                   // [function; argument …]
  SelectComponent = 31,        // … to 35, all alike. [register; component]
  LastSelectComponent = 35,
  MakeLabels = 38,             // [how many]
  AsicConstant = 42,           // [code]: see tk4_asic_constant
  MakeClosure = 43,            // [Call or function]

  // ---- Operators, by their operands
  Not = 256, Invert, Negate, Multiply, Divide, Remainder, Add, Subtract,
  ShiftLeft, ShiftRight, ShiftArithmetic,
  Less, Greater, LessEqual, GreaterEqual, Equal, Unequal,
  And, Or, Xor,                // of bits
  BothTrue, EitherTrue, OneTrue,
  Select,                      // a ? b : c
  PostDecrement, PostIncrement, PreDecrement, PreIncrement,
  Assign,
  Index,                       // a[b]
  Sum = 287, Product, OrAll, AndAll, XorAll, AnyTrue, AllTrue, Parity, MinimumOfAll, MaximumOfAll,
  AddTo = 297, SubtractFrom, MultiplyBy, DivideBy, ShiftLeftBy, ShiftRightBy, ShiftArithmeticBy, AndWith, OrWith,
  XorWith, BothTrueWith, EitherTrueWith, OneTrueWith, MinimumWith, MaximumWith,
  Minimum = 312, Maximum, IsAssigned, Bits,

  // ---- What items refer to, and no expression is
  Characters = 1000,           // a text
  ShaderRecord
};

}  // namespace tk4

struct tk4_node;
struct tk4_finished_shader;

struct tk4_item {
  tk4_node* node = nullptr;
  uint32_t a = 0, b = 0;

  tk4_item() = default;
  tk4_item(tk4_node* n, uint32_t second = 0) : node(n), b(second) {}
  tk4_item(uint32_t value, uint32_t second = 0) : a(value), b(second) {}
  tk4_item(int32_t value) : a(value) {}

  int32_t integer() const { return int32_t(a); }
  float number() const;
};

// The items follow the node.
struct tk4_node {
  tk4_node* next;              // in the heap: the one made before
  uint32_t kind;
  int32_t position;            // in the source: see tk4_note_position
  uint32_t count;
  uint32_t bytes : 30;         // that follow it
  uint32_t marked : 1;
  uint32_t changeable : 1;     // nobody but a variable has seen it since it was made: see tk4_var_change

  tk4_item* items() { return reinterpret_cast<tk4_item*>(this + 1); }
  const tk4_item* items() const { return reinterpret_cast<const tk4_item*>(this + 1); }
  tk4_item& operator[](uint32_t i) { return items()[i]; }
  // One that the node lacks is empty.
  tk4_item Get(uint32_t i) const { return i < count ? items()[i] : tk4_item(); }

  const char* characters() const { return reinterpret_cast<const char*>(this + 1); }
  // Its characters, or those of its first item; never null.
  const char* text() const;
};

// A register operand, or what can stand in its place.
struct tk4_reg {
  enum Class : uint32_t {
    Vector = 0,
    Off = 2,                   // nothing: an export's channel, an address that isn't there
    Role = 3,                  // the scalar register that holds a system value, such as s_tgid_x
    Parameter = 4,             // of an interpolation: p10, p20, p0
    Named = 5,                 // a special register or a constant, by its code in machine code
    Scalar = 6,
    Target = 7,                // of an export; attribute
  };
  enum TargetKind : uint32_t { Color, Depth, Position, ExportedParameter, Attribute = 5, Null };
  enum : uint32_t {
    Whole = 4,                 // the component of a register of which none is chosen
    Nothing = 6,               // of a place in a swizzle that chooses nothing
    Negate = 1 << 19, Absolute = 1 << 20, SignExtend = 1 << 21,
    NegateHigh = 1 << 22, AbsoluteHigh = 1 << 23, SelectHigh = 1 << 24, SelectLow = 1 << 25,
  };

  uint32_t word;

  explicit tk4_reg(uint32_t w) : word(w) {}
  tk4_reg(Class c, uint32_t number, uint32_t component = Whole) : word(number | component << 10 | c << 13) {}

  uint32_t number() const { return word & 0x3FF; }
  uint32_t component() const { return word >> 10 & 7; }
  uint32_t itsClass() const { return word >> 13 & 15; }
  uint32_t target() const { return word >> 7 & 7; }        // and parameter
  uint32_t index() const { return word & 0x7F; }           // of a target or attribute
};

// What a function takes.
namespace tk4_parameter {
enum : uint32_t {
  Any = 0, Numeric = 1 << 24, Register = 2 << 24, OtherRegister = 3 << 24, Callable = 4 << 24, Integer = 5 << 24,
  TypeMask = 7 << 24,
  Optional = 1u << 30,
  WholeArray = 1u << 31,       // the function isn't called for each element
};
}  // namespace tk4_parameter

// Functions that write code are called while a shader is made, and only by their like. There can be other types than
// code, but a shader doesn't contain them.
enum tk4_clause_type : uint32_t { tk4_no_clause = 0, tk4_code_clause = 1 };

}  // namespace sc
