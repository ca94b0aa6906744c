// Random IL programs: made as a tree, said as IL text, and run here to know what they must leave in memory. They compute,
// branch, loop, switch, call functions that return early, and use a private array, local memory, a buffer and its atomics.
#pragma once

#include <cstdint>
#include <iterator>
#include <limits>
#include <random>
#include <string>
#include <vector>

namespace random_il {

constexpr uint32_t kRegisters = 6, kMostRegisters = 60;
constexpr uint32_t kArray = 8, kWords = 16;                       // of the array x0, of local memory and of the buffer
constexpr uint32_t kResult = kWords + 4 * kRegisters;             // dwords of the buffer: then come the registers
constexpr uint32_t kValues[4] = {16, 5, 0x9E3779B9, 64};

struct Machine {
  uint32_t r[kMostRegisters][4];
  uint32_t x[kArray][4] = {};
  uint32_t lds[kWords] = {}, memory[kWords + 4 * kMostRegisters] = {};
  uint32_t left = 20000;                                           // statements
};

enum Flow { Next, Break, Continue, Return };

struct Statement {
  enum Kind { Assign, Float, Wide, Half, If, Loop, Switch, Jump, Call, ArrayStore, ArrayLoad, LdsStore, LdsLoad, Atomic, Report } kind;
  uint32_t op = 0, dst = 0, mask = 15;
  bool conditional = false;                                        // a jump: only when source 0 isn't 0
  uint32_t src[3] = {}, swizzle[3][4] = {};
  std::vector<std::vector<Statement>> bodies;                      // then, else; cases
  std::vector<int> labels;                                         // of cases; -1: default
};
using Body = std::vector<Statement>;

struct Op {
  const char* name;
  int sources;
  uint32_t (*f)(uint32_t, uint32_t, uint32_t);
};
// What has no result gives the nearest number that there is.
template <class T>
T Divide(T a, T b, bool remainder) {
  constexpr T kMost = std::numeric_limits<T>::max(), kLeast = std::numeric_limits<T>::min();
  if (!b) return a < 0 ? kLeast : kMost;
  if (kLeast && b == T(-1)) return remainder ? 0 : a != kLeast ? -a : sizeof(T) == 8 ? kLeast : kMost;
  return remainder ? a % b : a / b;
}

constexpr Op kOps[] = {
    {"iadd", 2, [](uint32_t a, uint32_t b, uint32_t) { return a + b; }},
    {"ixor", 2, [](uint32_t a, uint32_t b, uint32_t) { return a ^ b; }},
    {"iand", 2, [](uint32_t a, uint32_t b, uint32_t) { return a & b; }},
    {"ishl", 2, [](uint32_t a, uint32_t b, uint32_t) { return a << (b & 31); }},
    {"imul", 2, [](uint32_t a, uint32_t b, uint32_t) { return a * b; }},
    {"imax", 2, [](uint32_t a, uint32_t b, uint32_t) { return int32_t(a) > int32_t(b) ? a : b; }},
    {"umin", 2, [](uint32_t a, uint32_t b, uint32_t) { return a < b ? a : b; }},
    {"ilt", 2, [](uint32_t a, uint32_t b, uint32_t) { return int32_t(a) < int32_t(b) ? ~0u : 0; }},
    {"ieq", 2, [](uint32_t a, uint32_t b, uint32_t) { return a == b ? ~0u : 0; }},
    {"cmov_logical", 3, [](uint32_t a, uint32_t b, uint32_t c) { return a ? b : c; }},
    {"imad", 3, [](uint32_t a, uint32_t b, uint32_t c) { return a * b + c; }},
    {"mov", 1, [](uint32_t a, uint32_t, uint32_t) { return a; }},
    {"inegate", 1, [](uint32_t a, uint32_t, uint32_t) { return 0 - a; }},
    {"udiv", 2, [](uint32_t a, uint32_t b, uint32_t) { return Divide(a, b, false); }},
    {"umod", 2, [](uint32_t a, uint32_t b, uint32_t) { return Divide(a, b, true); }},
    {"idiv", 2, [](uint32_t a, uint32_t b, uint32_t) { return uint32_t(Divide(int32_t(a), int32_t(b), false)); }},
    {"imod", 2, [](uint32_t a, uint32_t b, uint32_t) { return uint32_t(Divide(int32_t(a), int32_t(b), true)); }},
};

// On the sources' first two channels.
struct WideOp {
  const char* name;
  uint64_t (*f)(uint64_t, uint64_t);
};
constexpr WideOp kWideOps[] = {
    {"i64add", [](uint64_t a, uint64_t b) { return a + b; }},
    {"i64sub", [](uint64_t a, uint64_t b) { return a - b; }},
    {"i64mul", [](uint64_t a, uint64_t b) { return a * b; }},
    {"i64max", [](uint64_t a, uint64_t b) { return int64_t(a) > int64_t(b) ? a : b; }},
    {"u64min", [](uint64_t a, uint64_t b) { return a < b ? a : b; }},
    {"i64shl", [](uint64_t a, uint64_t b) { return a << (b & 63); }},
    {"u64shr", [](uint64_t a, uint64_t b) { return a >> (b & 63); }},
    {"u64div", [](uint64_t a, uint64_t b) { return Divide(a, b, false); }},
    {"u64mod", [](uint64_t a, uint64_t b) { return Divide(a, b, true); }},
    {"i64div", [](uint64_t a, uint64_t b) { return uint64_t(Divide(int64_t(a), int64_t(b), false)); }},
    {"i64mod", [](uint64_t a, uint64_t b) { return uint64_t(Divide(int64_t(a), int64_t(b), true)); }},
};
// On the lower halves; the upper ones are clear.
constexpr Op kHalfOps[] = {
    {"i16add", 2, [](uint32_t a, uint32_t b, uint32_t) { return a + b; }},
    {"i16sub", 2, [](uint32_t a, uint32_t b, uint32_t) { return a - b; }},
    {"u16mul", 2, [](uint32_t a, uint32_t b, uint32_t) { return a * b; }},
    {"i16max", 2, [](uint32_t a, uint32_t b, uint32_t) { return int16_t(a) > int16_t(b) ? a : b; }},
    {"u16min", 2, [](uint32_t a, uint32_t b, uint32_t) { return uint16_t(a) < uint16_t(b) ? a : b; }},
    {"i16shl", 2, [](uint32_t a, uint32_t b, uint32_t) { return a << (b & 15); }},
    {"i16mad", 3, [](uint32_t a, uint32_t b, uint32_t c) { return a * b + c; }},
    {"u16mad", 3, [](uint32_t a, uint32_t b, uint32_t c) { return a * b + c; }},
    {"u16div", 2, [](uint32_t a, uint32_t b, uint32_t) { return uint32_t(Divide(uint16_t(a), uint16_t(b), false)); }},
    {"i16mod", 2, [](uint32_t a, uint32_t b, uint32_t) { return uint32_t(Divide(int16_t(a), int16_t(b), true)); }},
};

class Program {
 public:
  explicit Program(uint32_t seed, uint32_t registers = kRegisters) : random_(seed), registers_(registers), variant_(seed / 11 % 3) {
    for (functionsMade_ = 0; functionsMade_ < 3; ++functionsMade_)
      functions_.push_back(MakeBody({2, false, false, false}));
    main_ = MakeBody({3, false, false, true});
  }

  // With `reads`, what all depends on is kValues, read from cb1[1]: no one can compute it beforehand. `buffer`: where it lies
  // in the UAV. In a group of several work-items, each adds its number to the first values of some registers and has a part of
  // its own in the buffer, of result() + 1 dwords, and in local memory. In the end it stores there its neighbour's r0.x, too.
  std::string Text(bool reads, uint32_t buffer = 0, uint32_t groupSize = 1) {
    const std::string group = std::to_string(groupSize);
    text_ = "il_cs_2_0\ndcl_num_thread_per_group " + group + "\ndcl_raw_uav_id(0)\ndcl_lds_id(1) " +
            std::to_string(64 * groupSize) + "\ndcl_indexed_temp_array x0[8]\n"
            "dcl_literal l0, 0, 1, 2, 3\ndcl_literal l1, 4, 7, 15, 255\ndcl_literal l2, 16, 5, 0x9E3779B9, 64\n"
            "dcl_cb cb1[2]\n";
    Line(reads ? "mov r20, cb1[1]" : "mov r20, l2");
    for (uint32_t i = 0; i < registers_; ++i)
      Line("imad " + Register(i) + ", l0.yzxw, r20.z, l" + std::to_string(i % 3));
    Line("mov r24.x, " + Number(buffer) + "\nmov r24._y, l0.x");     // places of buffer and local memory
    if (groupSize > 1) {
      for (uint32_t i = 0; i < registers_; ++i)
        if (Differs(i)) Line("iadd " + Register(i) + ", " + Register(i) + ", vAbsTidFlat.x");
      Line("imad r24.x, vAbsTidFlat.x, " + Number(4 * (result() + 1)) + ", r24.x\nimul r24._y, vTidInGrpFlat.x, l2.w");
    }
    for (uint32_t i = 0; i < kArray; ++i) Line("mov x0[" + std::to_string(i) + "], l0.x");
    for (uint32_t i = 0; i < kWords; ++i) Line("iadd r20.x, r24.y, " + Number(4 * i) + "\nlds_store_id(1) r20.x, l0.x");
    Say(main_);
    if (groupSize > 1) {
      Line("lds_store_id(1) r24.y, r0.x\nfence_threads_lds\nixor r20.x, r24.y, l2.w\nlds_load_id(1) r21.x, r20.x");
      Line("iadd r20.x, r24.x, " + Number(4 * result()) + "\nuav_raw_store_id(0) mem0.x, r20.x, r21.x");
    }
    Line("endmain");
    for (uint32_t f = 0; f < functions_.size(); ++f) {
      Line("func " + std::to_string(f + 1));
      Say(functions_[f]);
      Line("ret\nendfunc");
    }
    Line("end");
    return text_;
  }

  uint32_t result() const { return kWords + 4 * registers_; }      // dwords of the buffer

  // The buffer in the end. Each return of the main program writes the registers there first.
  std::vector<uint32_t> Compute(bool* ends, uint32_t workItem = 0) const {
    Machine m;
    static constexpr uint32_t l[3][4] = {{0, 1, 2, 3}, {4, 7, 15, 255}, {16, 5, 0x9E3779B9, 64}};
    static constexpr uint32_t k[4] = {1, 2, 0, 3};
    for (uint32_t i = 0; i < registers_; ++i)
      for (uint32_t c = 0; c < 4; ++c) m.r[i][c] = k[c] * l[2][2] + l[i % 3][c] + (Differs(i) ? workItem : 0);
    Run(main_, m);
    *ends = m.left;
    return {m.memory, m.memory + result()};
  }

 private:
  struct Place {
    uint32_t depth;
    bool inLoop, inSwitch, isMain;
  };
  // Whether work-items begin with different values there.
  bool Differs(uint32_t i) const { return variant_ == 0 || (variant_ == 1 ? i % 2 : i == 1); }
  uint32_t Random(uint32_t below) { return random_() % below; }

  // ---- Making

  Body MakeBody(Place place) {
    Body body;
    for (uint32_t i = 2 + Random(4); i; --i) body.push_back(MakeStatement(place));
    if (place.isMain && place.depth == 3) body.push_back({Statement::Report});
    return body;
  }

  Statement MakeStatement(Place place) {
    Statement s = {};
    s.dst = Random(registers_);
    s.mask = 1 + Random(15);
    for (int i = 0; i < 3; ++i) {
      s.src[i] = Random(registers_);
      for (uint32_t& select : s.swizzle[i]) select = Random(4);
    }
    const uint32_t what = Random(20);
    Place inner = place;
    --inner.depth;
    if (place.depth && what < 3) {
      s.kind = Statement::If;
      s.bodies.push_back(MakeBody(inner));
      if (Random(2)) s.bodies.push_back(MakeBody(inner));
    } else if (place.depth && what < 5) {
      s.kind = Statement::Loop;
      s.op = loops_++;
      inner.inLoop = true, inner.inSwitch = false;
      s.bodies.push_back(MakeBody(inner));
    } else if (place.depth && what < 6) {
      s.kind = Statement::Switch;
      inner.inSwitch = true;
      const int defaultAt = int(Random(5));
      for (int i = 0; i < 4; ++i) {
        if (i && !Random(4)) continue;
        s.labels.push_back(i == defaultAt ? -1 : i);
        s.bodies.push_back(MakeBody(inner));
        if (Random(3)) s.bodies.back().push_back({Statement::Jump, Break});
      }
    } else if (what < 8) {
      s.kind = Statement::Jump;
      s.conditional = Random(4);
      s.op = Break + Random(3);
      if (s.op == Break && !place.inLoop && !place.inSwitch) s.op = Return;
      if (s.op == Continue && !place.inLoop) s.op = Return;
      if (s.op == Return && place.isMain) s.kind = Statement::Assign, s.op = 0;
    } else if (functionsMade_ && what < 9) {
      s.kind = Statement::Call;
      s.op = Random(functionsMade_);
    } else {
      static constexpr Statement::Kind kOthers[] = {Statement::ArrayStore, Statement::ArrayLoad, Statement::LdsStore,
                                                    Statement::LdsLoad, Statement::Atomic, Statement::Float,
                                                    Statement::Wide, Statement::Half};
      s.kind = what < 14 ? kOthers[Random(8)] : Statement::Assign;
      s.op = Random(s.kind == Statement::Wide ? std::size(kWideOps) : s.kind == Statement::Half ? std::size(kHalfOps) : std::size(kOps));
      if (s.kind == Statement::Wide) s.mask = s.mask % 3 ? 3 << 2 * (s.mask % 3 - 1) : 15;
    }
    return s;
  }

  // ---- Saying

  void Line(const std::string& line) { text_ += line + "\n"; }
  std::string Number(uint32_t value) {                             // declares a literal for it
    const std::string name = "l" + std::to_string(100 + value);
    Line("dcl_literal " + name + ", " + std::to_string(value) + ", 0, 0, 0");
    return name + ".x";
  }
  static std::string Register(uint32_t i) { return "r" + std::to_string(i < kRegisters ? i : 200 + i); }
  static std::string Source(const Statement& s, int i) {
    std::string text = Register(s.src[i]) + ".";
    for (uint32_t select : s.swizzle[i]) text += "xyzw"[select];
    return text;
  }
  static std::string Scalar(const Statement& s, int i) { return Register(s.src[i]) + "." + "xyzw"[s.swizzle[i][0]]; }
  static std::string Destination(const Statement& s) {
    std::string text = Register(s.dst) + ".";
    for (uint32_t c = 0; c < 4; ++c) text += s.mask >> c & 1 ? "xyzw"[c] : '_';
    return text;
  }

  void Say(const Body& body) {
    for (const Statement& s : body) Say(s);
  }

  void Say(const Statement& s) {
    const std::string address = "iand r20.x, " + Scalar(s, 0) + ", l1.z\nishl r20.x, r20.x, l0.z";
    switch (s.kind) {
      case Statement::Assign: {
        std::string line = kOps[s.op].name + (" " + Destination(s));
        for (int i = 0; i < kOps[s.op].sources; ++i) line += ", " + Source(s, i);
        return Line(line);
      }
      case Statement::Float:
        Line("iand r21, " + Source(s, 0) + ", l1.w\nutof r21, r21\niand r22, " + Source(s, 1) + ", l1.w\nutof r22, r22");
        Line("mad r21, r21, r22, r21\nmul r21, r21, r22_abs");
        Line("iand r22, " + Source(s, 2) + ", l1.y\nutof r22, r22\nexp_vec r22, r22\nmul r21, r21, r22");
        return Line("ftou " + Destination(s) + ", r21");
      case Statement::Wide: return Line(kWideOps[s.op].name + (" " + Destination(s)) + ", " + Source(s, 0) + ", " + Source(s, 1));
      case Statement::Half: {
        std::string line = kHalfOps[s.op].name + (" " + Destination(s));
        for (int i = 0; i < kHalfOps[s.op].sources; ++i) line += ", " + Source(s, i);
        return Line(line);
      }
      case Statement::If:
        Line("if_logicalnz " + Scalar(s, 0));
        Say(s.bodies[0]);
        if (s.bodies.size() > 1) Line("else"), Say(s.bodies[1]);
        return Line("endif");
      case Statement::Loop: {
        const std::string counter = "r" + std::to_string(30 + s.op) + ".x";
        Line("mov " + counter + ", l0.x\nwhileloop\nige r20.x, " + counter + ", l0.w\nbreak_logicalnz r20.x");
        Line("iadd " + counter + ", " + counter + ", l0.y");
        Say(s.bodies[0]);
        return Line("endloop");
      }
      case Statement::Switch:
        Line("iand r20.x, " + Scalar(s, 0) + ", l0.w\nswitch r20.x");
        for (size_t i = 0; i < s.bodies.size(); ++i) {
          Line(s.labels[i] < 0 ? "default" : "case " + std::to_string(s.labels[i]));
          Say(s.bodies[i]);
        }
        return Line("endswitch");
      case Statement::Jump: {
        static const char* kPlain[] = {"", "break", "continue", "ret"};
        return Line(std::string(kPlain[s.op]) + (s.conditional ? "_logicalnz " + Scalar(s, 0) : ""));
      }
      case Statement::Call: return Line("call " + std::to_string(s.op + 1));
      case Statement::ArrayStore:
        Line("iand r20.x, " + Scalar(s, 0) + ", l1.y");
        return Line("mov x0[r20.x]" + Destination(s).substr(Destination(s).find('.')) + ", " + Source(s, 1));
      case Statement::ArrayLoad:
        Line("iand r20.x, " + Scalar(s, 0) + ", l1.y");
        return Line("mov " + Destination(s) + ", x0[r20.x]" + Source(s, 1).substr(Source(s, 1).find('.')));
      case Statement::LdsStore: return Line(address + "\niadd r20.x, r20.x, r24.y\nlds_store_id(1) r20.x, " + Scalar(s, 1));
      case Statement::LdsLoad: return Line(address + "\niadd r20.x, r20.x, r24.y\nlds_load_id(1) r21.x, r20.x\nmov " + Destination(s) + ", r21.x");
      case Statement::Atomic:
        Line(address + "\niadd r20.x, r20.x, r24.x");
        Line("uav_read_add_id(0) r21.x, r20.x, " + Scalar(s, 1));
        return Line("mov " + Destination(s) + ", r21.x");
      case Statement::Report:
        for (uint32_t i = 0; i < registers_; ++i)
          Line("iadd r20.x, r24.x, " + Number(4 * (kWords + 4 * i)) + "\nuav_raw_store_id(0) mem0, r20.x, " + Register(i));
        return;
    }
  }

  // ---- Computing

  Flow Run(const Body& body, Machine& m) const {
    for (const Statement& s : body)
      if (const Flow flow = Run(s, m)) return flow;
    return Next;
  }

  Flow Run(const Statement& s, Machine& m) const {
    if (!m.left || !--m.left) return Return;
    uint32_t a[3][4];
    for (int i = 0; i < 3; ++i)
      for (int c = 0; c < 4; ++c) a[i][c] = m.r[s.src[i]][s.swizzle[i][c]];
    auto write = [&](auto value) {
      for (uint32_t c = 0; c < 4; ++c)
        if (s.mask >> c & 1) m.r[s.dst][c] = value(c);
    };
    const uint32_t word = a[0][0] & 15;
    switch (s.kind) {
      case Statement::Assign: write([&](uint32_t c) { return kOps[s.op].f(a[0][c], a[1][c], a[2][c]); }); break;
      case Statement::Float:
        write([&](uint32_t c) { return (a[0][c] & 255) * ((a[1][c] & 255) + 1) * (a[1][c] & 255) << (a[2][c] & 7); });
        break;
      case Statement::Wide: {
        const auto pair = [&a](int i) { return a[i][0] | uint64_t(a[i][1]) << 32; };
        const uint64_t result = kWideOps[s.op].f(pair(0), pair(1));
        write([&](uint32_t c) { return uint32_t(result >> 32 * (c & 1)); });
        break;
      }
      case Statement::Half: write([&](uint32_t c) { return kHalfOps[s.op].f(a[0][c], a[1][c], a[2][c]) & 0xFFFF; }); break;
      case Statement::If:
        if (a[0][0]) return Run(s.bodies[0], m);
        return s.bodies.size() > 1 ? Run(s.bodies[1], m) : Next;
      case Statement::Loop:
        for (int i = 0; i < 3; ++i) {
          const Flow flow = Run(s.bodies[0], m);
          if (flow == Return) return Return;
          if (flow == Break) break;
        }
        break;
      case Statement::Switch: {
        size_t at = 0;
        while (at < s.labels.size() && s.labels[at] != int(a[0][0] & 3)) ++at;
        if (at == s.labels.size())
          for (at = 0; at < s.labels.size() && s.labels[at] != -1;) ++at;
        for (; at < s.bodies.size(); ++at) {
          const Flow flow = Run(s.bodies[at], m);
          if (flow == Break) break;
          if (flow) return flow;
        }
        break;
      }
      case Statement::Jump: return !s.conditional || a[0][0] ? Flow(s.op) : Next;
      case Statement::Call: Run(functions_[s.op], m); return m.left ? Next : Return;
      case Statement::ArrayStore:
        for (uint32_t c = 0; c < 4; ++c)
          if (s.mask >> c & 1) m.x[a[0][0] & 7][c] = a[1][c];
        break;
      case Statement::ArrayLoad: {
        uint32_t element[4];
        std::copy(m.x[a[0][0] & 7], m.x[a[0][0] & 7] + 4, element);
        write([&](uint32_t c) { return element[s.swizzle[1][c]]; });
        break;
      }
      case Statement::LdsStore: m.lds[word] = a[1][0]; break;
      case Statement::LdsLoad: write([&](uint32_t) { return m.lds[word]; }); break;
      case Statement::Atomic: {
        const uint32_t old = m.memory[word];
        m.memory[word] += a[1][0];
        write([&](uint32_t) { return old; });
        break;
      }
      case Statement::Report:
        for (uint32_t i = 0; i < registers_; ++i) std::copy(m.r[i], m.r[i] + 4, m.memory + kWords + 4 * i);
        break;
    }
    return Next;
  }

  std::mt19937 random_;
  uint32_t registers_, variant_;
  std::vector<Body> functions_;
  uint32_t functionsMade_ = 0, loops_ = 0;
  Body main_;
  std::string text_;
};

}  // namespace random_il
