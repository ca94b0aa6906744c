// Random IL programs: made as a tree, said as IL text, and run here to know what they must leave in memory. They compute,
// branch, loop, switch, call functions that return early, and use a private array, local memory, a buffer and its atomics.
//
// In some, the lanes of a wave ask each other, write each other's registers and are counted. So here, too, those run
// together that are at the same statement. Others have more private memory: a second array, and a buffer for each lane
// whose bytes, halves and dwords they change. Others compute with registers that nobody has written, and throw it away.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <limits>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace random_il {

// Source indices below kMostRegisters mean registers, and those from 60 to 63 mean the rows of
// kLiterals, so kMostRegisters must stay at or above the register count that Program is given. It
// also sizes the arrays of Machine and of Order.
constexpr uint32_t kRegisters = 6, kMostRegisters = 60;
constexpr uint32_t kArray = 8, kWords = 16;                       // of the array x0, of local memory and of the buffer
constexpr uint32_t kOwnRows = 4, kOwnBytes = 32;                  // of the array x1, and of the lane's own buffer
constexpr uint32_t kResult = kWords + 4 * kRegisters;             // dwords of the buffer: then come the registers
constexpr uint32_t kLanes = 34;                                   // that each wave has
// The IL text names these values directly, so changing one changes what the programs do. l0.z = 2
// turns dword numbers into byte addresses; l0.w = 3, l1.y = 7 and l1.z = 15 mask indices of x2, x0
// and the 16 words; l2.w = 64 is the bytes of local memory that one work-item has. The four rows
// also fit the mask 3 of ConstantLoad.
constexpr uint32_t kLiterals[4][4] = {
    {0, 1, 2, 3}, {4, 7, 15, 255}, {16, 5, 0x9E3779B9, 64}, {0x1000001, 0xFFFFFFFB, 0x80000000, 0x12345678}};
// Whoever runs a text made with `reads` or `differ` must put these four dwords in the constant
// buffer, because Compute takes the same numbers straight from kLiterals.
constexpr const uint32_t* kValues = kLiterals[2];
constexpr uint32_t kCounters = 4;                                 // in local memory, behind what the lanes have there

// All that one lane can change. Local memory and the buffer are here too, since in the IL text
// each work-item has a part of its own in both; only the counters and the order of lanes belong to
// Wave.
struct Machine {
  uint32_t r[kMostRegisters][4];
  uint32_t x[kArray][4] = {};
  uint32_t y[kOwnRows][4] = {};
  uint8_t own[kOwnBytes] = {};
  // The first kWords dwords of `memory` are the targets of the atomics; Report then puts the
  // registers behind them. It has room for kMostRegisters, but Compute hands out just the first
  // result() dwords.
  uint32_t lds[kWords] = {}, memory[kWords + 4 * kMostRegisters] = {};
  uint32_t known;                                                  // r23: lanes that are off have it, too
  uint32_t shared = 0;                                             // wv0
  uint32_t given;                                                  // r29.x, of lanes for which r29.y isn't 0
  bool has = false;
};
// Lanes that have parted run in any order until they meet again. Whoever reaches for what another lane has, or counts,
// mustn't do it in between if the other lanes use that, too: then no result is the right one.
class Order {
 public:
  // The lanes run a statement together: each of them knows all that the others have done so far.
  void Meet(uint64_t lanes) {
    // Each lane keeps a clock for every lane. Meeting takes the latest time of each clock, then
    // moves on the clocks of those that met. If lanes 0 and 1 come with {3, 1} and {2, 4}, the
    // maximum is {3, 4}, and both leave with {4, 5}.
    uint32_t all[64] = {};
    for (uint64_t left = lanes; left; left &= left - 1)
      for (uint32_t i = 0; i < 64; ++i) all[i] = std::max(all[i], known_[__builtin_ctzll(left)][i]);
    // The clocks tick after the maximum is complete and before it is copied. So lanes that run
    // this statement together know each other's new time, while a lane that is elsewhere doesn't
    // know it until it meets one that does.
    for (uint64_t left = lanes; left; left &= left - 1) ++all[__builtin_ctzll(left)];
    for (uint64_t left = lanes; left; left &= left - 1) std::copy(all, all + 64, known_[__builtin_ctzll(left)]);
  }
  // False: it depends on the order what the lane finds there, or leaves.
  bool Use(uint32_t lane, uint32_t reg) {
    // The use is booked at the lane's present time, so that a later Reach by a lane that hasn't
    // met this one since is found out.
    used_[lane][reg] = known_[lane][lane];
    return Knows(lane, reached_[lane][reg]);
  }
  // Both earlier events must be known to `by`: the owner's last use and the last reach from
  // outside. They are looked up before reached_ is overwritten. One remembered reach is enough:
  // while the answers are true, whoever knows the last one knows those before it, because Meet
  // passes on whole rows of clocks.
  bool Reach(uint32_t by, uint32_t lane, uint32_t reg) {
    const bool isSure = Knows(by, {lane, used_[lane][reg]}) && Knows(by, reached_[lane][reg]);
    reached_[lane][reg] = {by, known_[by][by]};
    return isSure;
  }

  // The wave register and the counters are tracked like further registers, behind the real ones:
  // 60 is the wave register, 61 to 64 are the counters. IsSure books the counters under lane 0, as
  // they belong to the whole wave.
  static constexpr uint32_t kWaveRegister = kMostRegisters, kFirstCounter = kWaveRegister + 1;

 private:
  struct Event {
    uint32_t lane, time;
  };
  // An event of time 0 is known to everybody, since clocks begin at 0. That makes the empty
  // entries of used_ and reached_ mean that nothing has happened yet.
  bool Knows(uint32_t lane, Event event) const { return known_[lane][event.lane] >= event.time; }

  uint32_t known_[64][64] = {};                                    // by lane: how far it knows each of them
  uint32_t used_[64][kFirstCounter + kCounters] = {};
  Event reached_[64][kFirstCounter + kCounters] = {};              // by another lane
};

struct Wave {
  std::vector<Machine> lanes;
  uint32_t counters[kCounters] = {};
  // A budget that the whole wave shares, taken down by one for each statement that a group of
  // lanes runs together. Zero means that the run was given up, either because it took too long or
  // because IsSure said no; Compute reports both as `ends` being false.
  uint32_t left = 20000;                                           // statements
  Order* order = nullptr;                                          // when lanes ask each other
};

// The values are used as numbers: they index Ways and the words of kPlain, and MakeStatement draws
// a jump as Break + Random(3). Next must stay 0 and the three jumps must follow it.
enum Flow { Next, Break, Continue, Return };
struct Ways {                                                      // the lanes that go each way
  uint64_t lanes[4] = {};
  uint64_t& operator[](int flow) { return lanes[flow]; }
  // The sets are bit masks with one bit for each lane. A lane goes one way at a time, so joining
  // the sets with a bitwise or loses nothing.
  void Add(const Ways& others) {
    for (int flow = Next; flow <= Return; ++flow) lanes[flow] |= others.lanes[flow];
  }
};

struct Statement {
  // The order matters. Kinds up to Unwritten, except Float, may get a literal as a source, and
  // those behind it say their sources through Scalar, which knows registers only. MakeStatement
  // draws the wave's kinds as Joined + Random(8) in the main program and Joined + Random(6) in
  // functions, which leaves out the last two.
  enum Kind { Assign, Float, Wide, Half, Sums, Unwritten, Give, Take, If, Loop, Switch, Jump, Call,
              ArrayStore, ArrayLoad, ConstantLoad, LdsStore, LdsLoad, Atomic, Report,
              Own,                                                 // private memory, through the last fields
              Joined, ReadLane, Receive, WriteLane, WaveRegister, Count,       // of the wave,
              ReadAnyLane, ReceiveFromAll } kind;                              // main program only
  // What `op` means depends on the kind: an index into a table of operations, the number of a loop
  // or function, a Flow for a jump, the bytes of an Own access, or three base-3 digits for Sums.
  // It must stay right behind `kind`, because {Statement::Jump, Break} fills the two by position.
  uint32_t op = 0, dst = 0, mask = 15;
  bool conditional = false;                                        // a jump: only when source 0 isn't 0
  uint32_t src[3] = {}, swizzle[3][4] = {};                        // registers; from kMostRegisters on literals
  uint32_t minus[3] = {};                                          // of operations: the channels that have one
  std::vector<std::vector<Statement>> bodies;                      // then, else; cases
  std::vector<int> labels;                                         // of cases; -1: default
  enum Change { Load, Store, Sum } change = Load;
  // For Own, 0 to 31 lie in the buffer and 32 to 95 in x1. The wave's kinds use the same field for
  // a lane's number or, in Count, for a counter.
  uint32_t place = 0;                                              // a byte of the own buffer, or of x1 behind it
  bool isVariable = false;                                         // source 0 is added to the place
};
using Body = std::vector<Statement>;

// One operation on one channel: the IL name for the text and the same arithmetic for Compute.
// Unused sources are passed to f all the same, so every f takes three.
struct Op {
  const char* name;
  int sources;
  uint32_t (*f)(uint32_t, uint32_t, uint32_t);
  bool copies = false;                                             // a minus turns the bit of a float's sign
};
// What has no result gives the nearest number that there is.
template <class T>
T Divide(T a, T b, bool remainder) {
  constexpr T kMost = std::numeric_limits<T>::max(), kLeast = std::numeric_limits<T>::min();
  // Division by zero gives the same for quotient and remainder: 7 / 0 is 0xFFFFFFFF unsigned and
  // 0x7FFFFFFF signed, and -7 / 0 is 0x80000000.
  if (!b) return a < 0 ? kLeast : kMost;
  // kLeast is 0 for unsigned types, so they skip this line and a divisor of all ones is divided by
  // as usual. For signed ones it keeps C++ from computing kLeast / -1, which overflows: that gives
  // 0x7FFFFFFF in 32 bits, but stays the least number in 64 bits. The remainder by -1 is 0.
  if (kLeast && b == T(-1)) return remainder ? 0 : a != kLeast ? -a : sizeof(T) == 8 ? kLeast : kMost;
  return remainder ? a % b : a / b;
}

// Sums and products are computed unsigned so that they wrap, and values are cast to signed only
// where the sign matters. Comparisons give all ones or 0. Shifts take the low five bits of the
// count, so 33 shifts by 1. A seed picks operations by index, so a new or moved entry changes the
// programs that seeds stand for.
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
    {"cmov_logical", 3, [](uint32_t a, uint32_t b, uint32_t c) { return a ? b : c; }, true},
    {"imad", 3, [](uint32_t a, uint32_t b, uint32_t c) { return a * b + c; }},
    {"mov", 1, [](uint32_t a, uint32_t, uint32_t) { return a; }, true},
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
// The pair's first channel is the lower half. As in kOps, the count of a shift is masked, here
// with 63, so that C++ never sees a shift by 64 or more.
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

// Over the lanes that run: of all, or of those below the own one.
struct WaveOp {
  const char* name;
  // The start value of the fold, and what a scan gives to the first lane that runs. For imax it is
  // the least signed number in 32 bits, for the minima it is all ones. Join cuts narrow results to
  // 32 bits after each step, so overflow wraps.
  uint64_t neutral;
  uint64_t (*f)(uint64_t, uint64_t);
  bool wide = false;                                               // on pairs of channels
};
constexpr WaveOp kWaveOps[] = {
    {"iadd", 0, [](uint64_t a, uint64_t b) { return a + b; }},
    {"umin", ~0u, [](uint64_t a, uint64_t b) { return a < b ? a : b; }},
    {"imax", 0x80000000, [](uint64_t a, uint64_t b) { return int32_t(a) > int32_t(b) ? a : b; }},
    {"ixor", 0, [](uint64_t a, uint64_t b) { return a ^ b; }},
    {"imul", 1, [](uint64_t a, uint64_t b) { return a * b; }},
    {"i64add", 0, [](uint64_t a, uint64_t b) { return a + b; }, true},
    {"u64min", ~uint64_t(0), [](uint64_t a, uint64_t b) { return a < b ? a : b; }, true},
};

// The constructor makes functions and main program as trees from the seed. Text and StageText
// write the same trees as IL, and Compute runs them on a Wave. Each kind of statement therefore
// has two sides that must agree: Say with its helpers, and Run with Join and AskLanes. The start
// values have two sides as well, in the opening lines of the texts and in Compute. A change on one
// side alone makes correct executors look wrong.
class Program {
 public:
  // `asksLanes`: lanes of a wave ask each other. Without `shares`, it uses no memory that others see: for vertex and pixel
  // programs. `owns`: there is more private memory.
  // `leavesUnwritten`: it computes with registers that nobody has written. In the executor, these must be zero.
  explicit Program(uint32_t seed, uint32_t registers = kRegisters, bool asksLanes = false, bool shares = true,
                   bool owns = false, bool leavesUnwritten = false)
      : random_(seed), signs_(seed), registers_(registers), variant_(seed / 11 % 3),
        asksLanes_(asksLanes), shares_(shares), owns_(owns), leavesUnwritten_(leavesUnwritten) {
    // The member itself counts here, because MakeStatement lets a body call only functions below
    // functionsMade_. Function 0 calls none, function 2 may call 0 and 1, and so there is no
    // recursion. The main program, made last, can call all three.
    for (functionsMade_ = 0; functionsMade_ < 3; ++functionsMade_)
      functions_.push_back(MakeBody({2, false, false, false}));
    main_ = MakeBody({3, false, false, true});
  }

  // With `reads`, what all depends on is kValues, read from cb1[1]: no one can compute it beforehand. `buffer`: where it lies
  // in the UAV. In a group of several work-items, each adds its number to the first values of some registers and has a part of
  // its own in the buffer, of result() + 1 dwords, and in local memory. In the end it stores there its neighbour's r0.x, too.
  std::string Text(bool reads, uint32_t buffer = 0, uint32_t groupSize = 1) {
    const std::string group = std::to_string(groupSize);
    // Local memory has 64 bytes for each work-item and behind them 16 bytes of counters for each
    // wave of 64 that was begun. A group of 100 gets 6400 + 32 = 6432 bytes.
    text_ = "il_cs_2_0\ndcl_num_thread_per_group " + group + "\ndcl_raw_uav_id(0)\ndcl_lds_id(1) " +
            std::to_string(64 * groupSize + 4 * kCounters * ((groupSize + 63) / 64)) + "\ndcl_cb cb1[2]\n";
    DeclareArrayAndLiterals();
    // The stride, the length 32 and the four rows are written out, so they must be changed
    // together with kOwnBytes and kOwnRows.
    if (owns_) Line("dcl_typeless_uav_id(8)_stride(4)_length(32)_access(private)\ndcl_indexed_temp_array x1[4]");
    // r20 holds kValues only for the next few lines. Later it is the scratch register for
    // addresses and conditions, so everything that needs these values has to come before the
    // counters and memory are cleared.
    Line(reads ? "mov r20, cb1[1]" : "mov r20, l2");
    // The swizzle l0.yzxw is 1, 2, 0, 3, the same as `k` in Compute. Channel z of a register thus
    // begins as its literal alone, and the others have a multiple of 0x9E3779B9 added.
    for (uint32_t i = 0; i < registers_; ++i)
      Line("imad " + Register(i) + ", l0.yzxw, r20.z, l" + std::to_string(i % 3));
    Line("mov r24.x, " + Number(buffer) + "\nmov r24._y, l0.x");     // places of buffer and local memory
    if (groupSize > 1) {
      for (uint32_t i = 0; i < registers_; ++i)
        if (Differs(i)) Line("iadd " + Register(i) + ", " + Register(i) + ", vAbsTidFlat.x");
      // Addresses are in bytes. With six registers result() is 40, so each work-item's part of the
      // buffer is 4 * 41 = 164 bytes, the last dword being for the neighbour's value. In local
      // memory the parts are 64 bytes apart.
      Line("imad r24.x, vAbsTidFlat.x, " + Number(4 * (result() + 1)) + ", r24.x\nimul r24._y, vTidInGrpFlat.x, l2.w");
    }
    // r29.y says whether r29.x was given, like `has` in Machine. It must be 0 at first, or Take
    // would read a value that nobody gave.
    Line("mov r29._y, l0.x");
    // 16 & 8 is 0, but with `reads` this is known only when the program runs. So the computations
    // with unwritten registers, which cmov_logical throws away because of this zero, can't be
    // dropped beforehand.
    if (leavesUnwritten_) Line("iand r26.x, r20.x, " + Number(8));    // 0
    if (asksLanes_) {
      // r23.x gets the work-item's number times 0x9E3779B9 plus 7, as `known` does in Compute. It
      // is set while all lanes run and not written again, so lanes that are off later can still be
      // asked for it.
      Line("dcl_wavesize 64\ndcl_wv wv0\ninitwv wv0.x, l0.x\nimad r23.x, vAbsTidFlat.x, l2.z, l1.y");
      // With a single wave the counters lie at a fixed dword, 16 times the group's size. With more
      // waves that place depends on the wave; 0 then tells Say to compute the address from r25.x.
      // A real place is never 0, as the work-items' words come first.
      firstCounter_ = groupSize <= 64 ? kWords * groupSize : 0;
      Line("ushr r25.x, vTidInGrpFlat.x, " + Number(6));             // the wave's own counters
      // r25.x counts dwords and r25.y the bytes of the same place. In a group of 128, work-item 70
      // is in wave 1, so r25.x is 4 + 2048 = 2052 and r25.y is 8208.
      Line("imad r25.x, r25.x, l1.x, " + Number(kWords * groupSize) + "\nishl r25._y, r25.x, l0.z");
      for (uint32_t i = 0; i < kCounters; ++i)
        Line("iadd r20.x, r25.y, " + Number(4 * i) + "\nlds_store_id(1) r20.x, l0.x");
    }
    for (uint32_t i = 0; i < kArray; ++i) Line("mov x0[" + std::to_string(i) + "], l0.x");
    for (uint32_t i = 0; i < kOwnRows && owns_; ++i) Line("mov x1[" + std::to_string(i) + "], l0.x");
    for (uint32_t i = 0; i < kOwnBytes && owns_; i += 16) Line("uav_raw_store_id(8) mem0, " + Number(i) + ", l0.xxxx");
    // Private arrays and local memory are cleared here because Machine begins with zeros. The
    // buffer isn't: the caller has to hand over a part whose first kWords dwords are 0, or the
    // atomics give other results than Compute.
    for (uint32_t i = 0; i < kWords; ++i) Line("iadd r20.x, r24.y, " + Number(4 * i) + "\nlds_store_id(1) r20.x, l0.x");
    Say(main_);
    if (groupSize > 1) {
      // Flipping the bit 64 of the address pairs work-items 0 and 1, 2 and 3, and so on, so the
      // group's size must be even. The fence makes each wait until its neighbour has stored. The
      // store overwrites the lane's own first word, which is why this comes after the main
      // program.
      Line("lds_store_id(1) r24.y, r0.x\nfence_threads_lds\nixor r20.x, r24.y, l2.w\nlds_load_id(1) r21.x, r20.x");
      Line("iadd r20.x, r24.x, " + Number(4 * result()) + "\nuav_raw_store_id(0) mem0.x, r20.x, r21.x");
    }
    SayEnd();
    return text_;
  }

  // As a program of any stage: the registers are its outputs from `firstOutput` on. `begin` stands in front. When it leaves
  // the lane's own number in r40.x, lanes differ, and that is one more output; kValues is then read from cb0[0].
  std::string StageText(const std::string& header, const std::string& begin, uint32_t firstOutput, bool differ = false) {
    // Only arrays, registers and outputs are set up here. The program must have been made with
    // `shares` false, so that Report writes outputs, and without the other three flags, whose
    // registers and memory are prepared in Text alone.
    text_ = header + "\n";
    DeclareArrayAndLiterals();
    for (uint32_t i = 0; i < registers_ + differ; ++i) Line("dcl_output_generic o" + std::to_string(firstOutput + i));
    // `begin` is joined directly to the next instruction, so it has to be empty or end with a line
    // break.
    Line(begin + (differ ? "mov r20, cb0[0]" : "mov r20, l2") + "\nmov r29._y, l0.x");
    if (differ) Line("mov o" + std::to_string(firstOutput + registers_) + ", r40.x");
    firstOutput_ = firstOutput;
    for (uint32_t i = 0; i < registers_; ++i) {
      Line("imad " + Register(i) + ", l0.yzxw, r20.z, l" + std::to_string(i % 3));
      // The lane's number plays the part of `workItem` in Compute. r40.x is read for the last time
      // here; after that a loop's counter may take the register.
      if (differ && Differs(i)) Line("iadd " + Register(i) + ", " + Register(i) + ", r40.x");
      Line("mov o" + std::to_string(firstOutput + i) + ", l0.x");
    }
    for (uint32_t i = 0; i < kArray; ++i) Line("mov x0[" + std::to_string(i) + "], l0.x");
    Say(main_);
    SayEnd();
    return text_;
  }

 private:
  void DeclareArrayAndLiterals() {
    // x2 is a copy of the literals that can be indexed at run time, for ConstantLoad. The 8 of x0
    // is kArray written out.
    text_ += "dcl_indexed_temp_array x0[8]\ndcl_indexed_temp_array x2[" + std::to_string(std::size(kLiterals)) + "]\n";
    for (uint32_t i = 0; i < std::size(kLiterals); ++i) {
      text_ += "dcl_literal l" + std::to_string(i);
      for (uint32_t value : kLiterals[i]) text_ += ", " + std::to_string(value);
      text_ += "\n";
    }
    for (uint32_t i = 0; i < std::size(kLiterals); ++i)
      text_ += "mov x2[" + std::to_string(i) + "], l" + std::to_string(i) + "\n";
  }
  void SayEnd() {
    Line("endmain");
    // Functions are numbered from 1 in IL and from 0 in functions_, so Call adds 1 as well. The
    // `ret` at the end is for lanes that didn't return early.
    for (uint32_t f = 0; f < functions_.size(); ++f) {
      Line("func " + std::to_string(f + 1));
      Say(functions_[f]);
      Line("ret\nendfunc");
    }
    Line("end");
  }

 public:
  uint32_t result() const { return kWords + 4 * registers_; }      // dwords of the buffer

  // The buffer in the end; with several lanes of a wave, that of each one. `ends` is false when the program runs too
  // long, or its results depend on the order in which its lanes run.
  std::vector<uint32_t> Compute(bool* ends, uint32_t workItem = 0, uint32_t lanes = 1) const {
    Wave wave;
    const auto& l = kLiterals;
    static constexpr uint32_t k[4] = {1, 2, 0, 3};
    // A program made with asksLanes needs at least kLanes lanes here: ReadAnyLane and WaveRegister
    // use lane numbers up to 33 as an index without looking at the size. No more than 64 lanes fit
    // the masks.
    wave.lanes.resize(lanes);
    for (Machine& m : wave.lanes) {
      // The same start values as the imad in Text and StageText: register 1 has 1 * 0x9E3779B9 + 4
      // in x and plain 15 in z, plus the work-item's number if Differs says so.
      for (uint32_t i = 0; i < registers_; ++i)
        for (uint32_t c = 0; c < 4; ++c) m.r[i][c] = k[c] * l[2][2] + l[i % 3][c] + (Differs(i) ? workItem : 0);
      m.known = workItem++ * l[2][2] + l[1][1];
    }
    const std::unique_ptr<Order> order(asksLanes_ ? new Order() : nullptr);
    wave.order = order.get();
    // The mask has one bit for each lane. `lanes` must not be 0, since a shift by 64 is undefined.
    Run(main_, wave, ~uint64_t(0) >> (64 - lanes));
    *ends = wave.left;
    std::vector<uint32_t> buffers;
    // The lanes' parts follow one another, so lane i begins at i * result(). The neighbour's dword
    // that Text stores for groups isn't among them.
    for (const Machine& m : wave.lanes) buffers.insert(buffers.end(), m.memory, m.memory + result());
    return buffers;
  }

 private:
  struct Place {
    // How many levels of if, loop and switch may still be nested below. It is 3 for the main
    // program and 2 for functions, and it is what makes the random tree end.
    uint32_t depth;
    bool inLoop, inSwitch, isMain;
  };
  // Whether work-items begin with different values there.
  bool Differs(uint32_t i) const { return variant_ == 0 || (variant_ == 1 ? i % 2 : i == 1); }
  // The modulo is used instead of a standard distribution, whose results differ between libraries,
  // so a seed means the same program everywhere. `below` must not be 0. One more or one fewer call
  // changes everything that is made after it.
  uint32_t Random(uint32_t below) { return random_() % below; }

  // ---- Making

  Body MakeBody(Place place) {
    Body body;
    for (uint32_t i = 2 + Random(4); i; --i) body.push_back(MakeStatement(place));
    // Nested bodies have a smaller depth, so the main body alone gets a Report, as its last
    // statement.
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
    if (asksLanes_ && !Random(6)) {
      s.kind = Statement::Kind(Statement::Joined + Random(place.isMain ? 8 : 6));
      // For Joined, the lowest bit says whether it is a scan and the rest is the index into
      // kWaveOps. Count and WaveRegister take the same number modulo 2 and 5.
      s.op = Random(2 * std::size(kWaveOps));
      s.place = Random(kLanes) + 64 * Random(3);                   // a lane: they count modulo 64
      s.isVariable = Random(2);
      // Wide operations write whole pairs: a mask that leaves 1 modulo 3 becomes xy, one that
      // leaves 2 becomes zw, and the others become all four. For example, 7 gives 3 and 8 gives
      // 12.
      if (s.kind == Statement::Joined && kWaveOps[s.op / 2].wide) s.mask = s.mask % 3 ? 3 << 2 * (s.mask % 3 - 1) : 15;
      return s;
    }
    if (owns_ && !Random(3)) {
      s.kind = Statement::Own;
      s.change = Statement::Change(Random(3));
      s.op = 1 << Random(3);                                       // bytes
      s.place = Random(kOwnBytes + 16 * kOwnRows);
      s.isVariable = !Random(4);
      return s;
    }
    const uint32_t what = Random(20);
    Place inner = place;
    // At depth 0 this wraps around, but `inner` isn't used then, since each kind with bodies asks
    // for place.depth first. The numbers below 6 make jumps in that case.
    --inner.depth;
    if (place.depth && what < 3) {
      s.kind = Statement::If;
      s.bodies.push_back(MakeBody(inner));
      if (Random(2)) s.bodies.push_back(MakeBody(inner));
    } else if (place.depth && what < 5) {
      s.kind = Statement::Loop;
      // Each loop of the whole program, functions included, gets its own number and with it its
      // own counter register. Otherwise a loop in a called function would spoil the counter of the
      // loop that calls it.
      s.op = loops_++;
      inner.inLoop = true, inner.inSwitch = false;
      s.bodies.push_back(MakeBody(inner));
    } else if (place.depth && what < 6) {
      s.kind = Statement::Switch;
      // inLoop is kept from outside, so a `continue` in a case may go on with the loop around the
      // switch.
      inner.inSwitch = true;
      const int defaultAt = int(Random(5));
      for (int i = 0; i < 4; ++i) {
        // Case 0 is never left out, so there is at least one body. A value whose case is missing,
        // or was made the default, goes to the default if there is one. defaultAt can be 4 or hit
        // a missing case, and then there is none.
        if (i && !Random(4)) continue;
        s.labels.push_back(i == defaultAt ? -1 : i);
        s.bodies.push_back(MakeBody(inner));
        if (Random(3)) s.bodies.back().push_back({Statement::Jump, Break});
      }
    } else if (what < 8) {
      s.kind = Statement::Jump;
      s.conditional = Random(4);
      s.op = Break + Random(3);
      // A jump that has nowhere to go becomes a return. In the main program a return becomes an
      // iadd instead, because Report and what Text puts after it must be reached by all lanes.
      if (s.op == Break && !place.inLoop && !place.inSwitch) s.op = Return;
      if (s.op == Continue && !place.inLoop) s.op = Return;
      if (s.op == Return && place.isMain) s.kind = Statement::Assign, s.op = 0;
    } else if (functionsMade_ && what < 9) {
      s.kind = Statement::Call;
      s.op = Random(functionsMade_);
    } else {
      static constexpr Statement::Kind kOthers[] = {Statement::ArrayStore, Statement::ArrayLoad, Statement::LdsStore,
                                                    Statement::LdsLoad, Statement::Atomic, Statement::Float,
                                                    Statement::Wide, Statement::Half, Statement::Sums,
                                                    Statement::ConstantLoad, Statement::Give, Statement::Take,
                                                    Statement::Unwritten};
      // Unwritten is last in the list, so it can be drawn only when leavesUnwritten_ adds 1 to the
      // range.
      s.kind = what < 14 ? kOthers[Random(12 + leavesUnwritten_)] : Statement::Assign;
      const bool isShared = s.kind == Statement::LdsStore || s.kind == Statement::LdsLoad || s.kind == Statement::Atomic;
      if (isShared && !shares_) s.kind = Statement::ArrayLoad;
      if (s.kind <= Statement::Unwritten && s.kind != Statement::Float && !Random(3))
        s.src[Random(3)] = kMostRegisters + Random(std::size(kLiterals));
      s.op = Random(s.kind == Statement::Wide   ? std::size(kWideOps)
                    : s.kind == Statement::Half ? std::size(kHalfOps)
                    : s.kind == Statement::Sums ? 27
                                                : std::size(kOps));
      if (s.kind == Statement::Wide) s.mask = s.mask % 3 ? 3 << 2 * (s.mask % 3 - 1) : 15;
      // A minus is drawn for one source in six, from an engine of its own, so that signs don't
      // shift what random_ makes. A wide number is negated as a whole, hence 15; the others get
      // one for a random set of channels. cmov_logical is left out, though it copies, too.
      if (s.kind == Statement::Wide || s.kind == Statement::Half ||
          (s.kind == Statement::Assign && (!kOps[s.op].copies || kOps[s.op].sources == 1)))
        for (uint32_t& minus : s.minus) minus = signs_() % 6 ? 0 : s.kind == Statement::Wide ? 15 : 1 + signs_() % 15;
    }
    return s;
  }

  // ---- Saying

  void Line(const std::string& line) { text_ += line + "\n"; }
  // The declaration is written at once, while the caller is still building its line, so it stands
  // in front of the instruction that uses it. The name comes from the value: 64 is l164. Declaring
  // a number again therefore repeats the same contents.
  std::string Number(uint32_t value) {                             // declares a literal for it
    const std::string name = "l" + std::to_string(100 + value);
    Line("dcl_literal " + name + ", " + std::to_string(value) + ", 0, 0, 0");
    return name + ".x";
  }
  // From the seventh on, registers are called r206, r207 and so on, which keeps them off the
  // helpers r20 to r29 and the loop counters from r30.
  static std::string Register(uint32_t i) { return "r" + std::to_string(i < kRegisters ? i : 200 + i); }
  static std::string Source(const Statement& s, int i) {
    const bool isLiteral = s.src[i] >= kMostRegisters;
    std::string text = (isLiteral ? "l" + std::to_string(s.src[i] - kMostRegisters) : Register(s.src[i])) + ".";
    for (uint32_t select : s.swizzle[i]) text += "xyzw"[select];
    if (s.minus[i]) text += "_neg(";
    for (uint32_t c = 0; c < 4; ++c)
      if (s.minus[i] >> c & 1) text += "xyzw"[c];
    return text + (s.minus[i] ? ")" : "");
  }
  // The row is the source modulo 4, whether it means a register or a literal, so Sums gets
  // constants in any case. LiteralValue must pick the same row and channel.
  static std::string Literal(const Statement& s, int i, uint32_t c) {
    return "l" + std::to_string(s.src[i] % std::size(kLiterals)) + "." + "xyzw"[s.swizzle[i][c]];
  }
  static uint32_t LiteralValue(const Statement& s, int i, uint32_t c) {
    return kLiterals[s.src[i] % std::size(kLiterals)][s.swizzle[i][c]];
  }
  static std::string Scalar(const Statement& s, int i) { return Register(s.src[i]) + "." + "xyzw"[s.swizzle[i][0]]; }
  // Channels that aren't written are said as an underscore: mask 5 of register 3 gives r3.x_z_.
  // Array accesses take over the part from the dot on.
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
        // The result is a * (b + 1) * b * 2^c, with a and b up to 255 and c up to 7. The product
        // is at most 255 * 256 * 255 = 16646400, below 2^24, so floats hold it exactly; shifted by
        // 7 it still fits 32 bits. That is why Run can check it with integers.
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
      case Statement::Sums:
        Line("mov r21, " + Source(s, 0));
        // Each base-3 digit of op, lowest first, picks one of three steps: 0 multiplies and adds,
        // 1 adds and multiplies, 2 xors and multiplies. op 5 has the digits 2, 1, 0. r21 carries
        // the value, so the destination is written once at the end.
        for (uint32_t step = 0, what = s.op; step < 3; ++step, what /= 3) {
          const std::string factor = Literal(s, 1, step), summand = Literal(s, 2, step);
          if (what % 3 == 1) Line("iadd r21, r21, " + summand + "\nimul r21, r21, " + factor);
          else if (what % 3) Line("ixor r21, r21, " + summand + "\nimul r21, r21, " + factor);
          else Line("imad r21, r21, " + factor + ", " + summand);
        }
        return Line("mov " + Destination(s) + ", r21");
      case Statement::Unwritten: {                                 // r27 never is, r28 in parts
        const std::string to = "r28" + Destination(s).substr(Destination(s).find('.'));
        const Op &half = kHalfOps[s.op % std::size(kHalfOps)], &op = s.swizzle[2][3] % 2 ? half : kOps[s.op];
        std::string line = op.name + (" " + to);
        // A swizzle that begins with 2 or 3 picks r27 or r28 instead of the real source, so about
        // half the sources are unwritten ones. Since r26.x is 0, the last instruction puts back
        // the destination's old value, and Run has nothing to do for this kind.
        for (int i = 0; i < op.sources; ++i)
          line += ", " + (s.swizzle[i][0] < 2 ? Source(s, i) : "r2" + std::to_string(5 + s.swizzle[i][0]) + ".xyzw");
        Line(line);
        return Line("cmov_logical " + Destination(s) + ", r26.x, r28, " + Register(s.dst));
      }
      case Statement::Give:
        return Line("if_logicalnz " + Scalar(s, 0) + "\nmov r29.x, " + Scalar(s, 1) + "\nmov r29._y, l0.y\nendif");
      case Statement::Take: return Line("if_logicalnz r29.y\nmov " + Destination(s) + ", r29.x\nendif");
      case Statement::If:
        Line("if_logicalnz " + Scalar(s, 0));
        Say(s.bodies[0]);
        if (s.bodies.size() > 1) Line("else"), Say(s.bodies[1]);
        return Line("endif");
      case Statement::Loop: {
        const std::string counter = "r" + std::to_string(30 + s.op) + ".x";
        // The counter is tested and raised before the body, so a `continue` can't skip it. The
        // loop ends after three turns, as the one in Run does.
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
        // The mask of the destination chooses the channels of the element. In a load it is the
        // swizzle of source 1 that is applied to the element, while its register isn't read.
        return Line("mov x0[r20.x]" + Destination(s).substr(Destination(s).find('.')) + ", " + Source(s, 1));
      case Statement::ArrayLoad:
        Line("iand r20.x, " + Scalar(s, 0) + ", l1.y");
        return Line("mov " + Destination(s) + ", x0[r20.x]" + Source(s, 1).substr(Source(s, 1).find('.')));
      case Statement::ConstantLoad:
        Line("iand r20.x, " + Scalar(s, 0) + ", l0.w");
        return Line("mov " + Destination(s) + ", x2[r20.x]" + Source(s, 1).substr(Source(s, 1).find('.')));
      case Statement::LdsStore: return Line(address + "\niadd r20.x, r20.x, r24.y\nlds_store_id(1) r20.x, " + Scalar(s, 1));
      case Statement::LdsLoad: return Line(address + "\niadd r20.x, r20.x, r24.y\nlds_load_id(1) r21.x, r20.x\nmov " + Destination(s) + ", r21.x");
      case Statement::Atomic:
        Line(address + "\niadd r20.x, r20.x, r24.x");
        Line("uav_read_add_id(0) r21.x, r20.x, " + Scalar(s, 1));
        return Line("mov " + Destination(s) + ", r21.x");
      case Statement::Own: return SayOwn(s);
      case Statement::Joined:
        return Line((s.op % 2 ? "wave_scan_" : "wave_") + std::string(kWaveOps[s.op / 2].name) + " " + Destination(s) + ", " + Source(s, 0));
      case Statement::ReadLane:                                    // the first one that runs
        Line("lane_id r20.x\nreadfirstlane r20.x, r20.x\nreadlane r21.x, " + Scalar(s, 0) + ", r20.x");
        return Line("mov " + Destination(s) + ", r21.x");
      case Statement::WriteLane:
        return Line("writelane " + Register(s.dst) + ".x, " + Scalar(s, 0) + ", " +
                    (s.isVariable ? Scalar(s, 1) : Number(s.place)));
      case Statement::WaveRegister:
        switch (s.op % 5) {
          case 0: return Line("readfirstlane r20.x, " + Scalar(s, 0) + "\ninitwv wv0.x, r20.x");
          case 1: return Line("setwv wv0.x, " + Scalar(s, 0));
          case 2: return Line("writelane wv0.x, " + Scalar(s, 0) + ", " + Number(s.place));
          case 3: Line("readlane r21.x, wv0.x, " + Number(s.place)); break;
          default: Line("getwv r21.x, wv0.x");
        }
        return Line("mov " + Destination(s) + ", r21.x");
      case Statement::Count:
        // lds_append and lds_consume are addressed in dwords here, unlike the loads and stores.
        // With several waves the place is r25.x plus the counter's number; with one wave it is a
        // literal, or r25.x itself for counter 0.
        if (!firstCounter_) Line("iadd r20.x, r25.x, " + Number(CounterOf(s)));
        Line(std::string(s.op % 2 ? "lds_append" : "lds_consume") + " r21.x, " +
             (!firstCounter_ ? "r20.x" : s.isVariable ? "r25.x" : Number(firstCounter_ + CounterOf(s))));
        return Line("mov " + Destination(s) + ", r21.x");
      case Statement::ReadAnyLane:
        return Line("readlane r21.x, r23.x, " + Number(s.place) + "\nmov " + Destination(s) + ", r21.x");
      case Statement::Receive:
        // Lane numbers from registers are brought into 0 to 33. The last operand, bit 0 of source
        // 2, makes a lane take source 1 instead of what it asked for; AskLanes decides the same in
        // `gets`.
        Line("iand r20.x, " + Scalar(s, 1) + ", " + Number(63) + "\numin r20.x, r20.x, " + Number(kLanes - 1) + "\niand r22.x, " + Scalar(s, 2) + ", l0.y");
        Line("receivelane r21, " + (s.isVariable ? "r20.xxxx" : Source(s, 0)) + ", r20.x, " + Source(s, 1) + ", r22.x");
        return Line("mov " + Destination(s) + ", r21");
      case Statement::ReceiveFromAll:
        Line("iand r20.x, " + Scalar(s, 1) + ", l1.z\nreceivelane_wave r21, r23.x, r20.x, r23.x, l0.x");
        return Line("mov " + Destination(s) + ", r21");
      case Statement::Report:
        for (uint32_t i = 0; i < registers_ && !shares_; ++i) Line("mov o" + std::to_string(firstOutput_ + i) + ", " + Register(i));
        // Register i goes to byte 4 * (16 + 4 * i) of the work-item's part, so r1 is at 80.
        for (uint32_t i = 0; i < registers_ && shares_; ++i)
          Line("iadd r20.x, r24.x, " + Number(4 * (kWords + 4 * i)) + "\nuav_raw_store_id(0) mem0, r20.x, " + Register(i));
        return;
    }
  }

  void SayOwn(const Statement& s) {
    const bool inArray = s.place >= kOwnBytes;
    std::string element;
    if (inArray) {
      // Places 32 to 95 reach rows 2, 3, 0, 1 in that order. Place 84, for instance, is row 84 /
      // 16 % 4 = 1 and channel 84 / 4 % 4 = 1, that is x1[1].y.
      const std::string row = std::to_string(s.place / 16 % kOwnRows);
      if (s.isVariable) Line("iadd r20.x, " + Scalar(s, 0) + ", " + Number(s.place / 16) + "\niand r20.x, r20.x, l0.w");
      element = (s.isVariable ? "x1[r20.x]." : "x1[" + row + "].") + "xyzw"[s.place / 4 % 4];
    } else if (s.isVariable) {
      // The mask kOwnBytes - op wraps the address and aligns it at once: for halves it is 30, for
      // dwords 28. A fixed place is aligned to the same byte with & -op.
      Line("iadd r20.x, " + Scalar(s, 0) + ", " + Number(s.place) + "\niand r20.x, r20.x, " + Number(kOwnBytes - s.op));
    } else {
      Line("mov r20.x, " + Number(s.place & -s.op));
    }
    // Indexed by the size in bytes. Bytes are loaded without a sign and halves with one, and Run
    // must extend them in the same way.
    static const char *kLoads[] = {"", "ubyte", "short", "", "raw"}, *kStores[] = {"", "byte", "short", "", "raw"};
    if (s.change != Statement::Store)
      Line(inArray ? "mov r21.x, " + element : "uav_" + std::string(kLoads[s.op]) + "_load_id(8) r21.x, r20.x");
    if (s.change == Statement::Load) return Line("mov " + Destination(s) + ", r21.x");
    // A sum takes what was just loaded into r21.x, a store replaces it. Neither changes the
    // destination register.
    Line((s.change == Statement::Sum ? "iadd r21.x, r21.x, " : "mov r21.x, ") + Scalar(s, 1));
    Line(inArray ? "mov " + element + ", r21.x" : "uav_" + std::string(kStores[s.op]) + "_store_id(8) mem0.x, r20.x, r21.x");
  }

  // ---- Computing

  Ways Run(const Body& body, Wave& wave, uint64_t lanes) const {
    // Lanes that break, continue or return are put aside in `all` and miss the rest of the body;
    // only those that came through a statement run the next one. When the budget is gone, a
    // statement returns no lanes at all, so every body around it stops, too.
    Ways all;
    for (const Statement& s : body) {
      if (!lanes) break;
      Ways ways = Run(s, wave, lanes);
      lanes = ways[Next], ways[Next] = 0;
      all.Add(ways);
    }
    all[Next] = lanes;
    return all;
  }

  template <class AnyWave, class F>
  static void ForEach(AnyWave& wave, uint64_t lanes, F visit) {
    for (uint32_t i = 0; i < wave.lanes.size(); ++i)
      if (lanes >> i & 1) visit(wave.lanes[i], i);
  }

  Ways Run(const Statement& s, Wave& wave, uint64_t lanes) const {
    Ways ways;
    // The first test keeps the budget from wrapping below zero once it is spent. From here on
    // `lanes` isn't empty, as Run of a body stops before that, so looking for the first lane is
    // well defined.
    if (!wave.left || !--wave.left) return ways;
    // This comes before the statement has any effect and happens once for each, because IsSure
    // also books the uses and moves the clocks.
    if (wave.order && !IsSure(s, wave, lanes)) return wave.left = 0, ways;
    // Lanes by what source 0 says.
    auto where = [&](auto holds) {
      uint64_t found = 0;
      ForEach(wave, lanes, [&](const Machine& m, uint32_t i) { found |= uint64_t(holds(m.r[s.src[0]][s.swizzle[0][0]])) << i; });
      return found;
    };
    switch (s.kind) {
      case Statement::If: {
        const uint64_t then = where([](uint32_t x) { return x != 0; });
        ways = Run(s.bodies[0], wave, then);
        if (s.bodies.size() > 1) ways.Add(Run(s.bodies[1], wave, lanes & ~then));
        else ways[Next] |= lanes & ~then;
        return ways;
      }
      case Statement::Loop:
        for (int i = 0; i < 3 && lanes; ++i) {
          Ways turn = Run(s.bodies[0], wave, lanes);
          // Lanes that continue join those that reached the end of the body for the next turn.
          // Those that broke off go on behind the loop, but those that return leave the statements
          // around it as well.
          lanes = turn[Next] | turn[Continue];
          ways[Next] |= turn[Break], ways[Return] |= turn[Return];
        }
        ways[Next] |= lanes;
        return ways;
      case Statement::Switch: {                                    // lanes that fall into a case run apart from its own
        uint64_t left = lanes;                                     // for the default
        std::vector<uint64_t> begin(s.bodies.size());
        // The default's label -1 never equals x & 3, so its `begin` stays empty, and `left` ends
        // up as the lanes that no case takes.
        for (size_t i = 0; i < s.bodies.size(); ++i) left &= ~(begin[i] = where([&](uint32_t x) { return int(x & 3) == s.labels[i]; }));
        for (size_t first = 0; first < s.bodies.size(); ++first) {
          uint64_t running = s.labels[first] < 0 ? left : begin[first];
          // Lanes enter at their own case and run on through the following bodies until they jump.
          // Break ends here and counts as Next; Continue and Return are handed to the loop or
          // function outside.
          for (size_t i = first; i < s.bodies.size() && running; ++i) {
            Ways turn = Run(s.bodies[i], wave, running);
            running = turn[Next];
            ways[Next] |= turn[Break], ways[Continue] |= turn[Continue], ways[Return] |= turn[Return];
          }
          ways[Next] |= running;
        }
        if (std::find(s.labels.begin(), s.labels.end(), -1) == s.labels.end()) ways[Next] |= left;
        return ways;
      }
      case Statement::Jump:
        ways[s.op] = s.conditional ? where([](uint32_t x) { return x != 0; }) : lanes;
        ways[Next] = lanes & ~ways[s.op];
        return ways;
      // The ways are dropped on purpose: a return ends just the function, and all lanes that
      // called go on behind the call. If the budget ran out inside, the check at the end keeps
      // them from doing so.
      case Statement::Call: Run(functions_[s.op], wave, lanes); break;
      case Statement::Joined: Join(s, wave, lanes); break;
      case Statement::ReadLane: case Statement::Receive: case Statement::ReadAnyLane: case Statement::ReceiveFromAll:
        AskLanes(s, wave, lanes);
        break;
      case Statement::WriteLane: {                                 // as the first lane says
        const uint32_t first = __builtin_ctzll(lanes), lane = NamedLane(s, wave, first);
        // The written lane needn't be running. A register can name lanes up to 63, and one that
        // the wave doesn't have is ignored.
        if (lane < wave.lanes.size()) wave.lanes[lane].r[s.dst][0] = wave.lanes[first].r[s.src[0]][s.swizzle[0][0]];
        break;
      }
      case Statement::WaveRegister: {
        const uint32_t value = wave.lanes[__builtin_ctzll(lanes)].r[s.src[0]][s.swizzle[0][0]], lane = s.place & 63;
        // Case 0 sets all lanes, even those that are off; case 1 sets the running ones, case 2 the
        // named one. Cases 3 and 4 read, from the named lane and from the own one.
        for (Machine& m : wave.lanes)
          if (s.op % 5 == 0) m.shared = value;
        if (s.op % 5 == 2) wave.lanes[lane].shared = value;
        ForEach(wave, lanes, [&](Machine& m, uint32_t) {
          if (s.op % 5 == 1) m.shared = m.r[s.src[0]][s.swizzle[0][0]];
          if (s.op % 5 > 2) Write(s, m, [&](uint32_t) { return s.op % 5 == 3 ? wave.lanes[lane].shared : m.shared; });
        });
        break;
      }
      case Statement::Count: {
        uint32_t& counter = wave.counters[CounterOf(s)];
        ForEach(wave, lanes, [&](Machine& m, uint32_t) { Write(s, m, [&](uint32_t) { return counter; }); });
        // Every running lane gets the value from before, then the counter moves by the number of
        // lanes that run. It wraps: 34 lanes that consume from 0 leave 0xFFFFFFDE.
        counter += (s.op % 2 ? 1 : -1) * __builtin_popcountll(lanes);
        break;
      }
      default: ForEach(wave, lanes, [&](Machine& m, uint32_t) { Run(s, m); });
    }
    if (wave.left) ways[Next] = lanes;
    return ways;
  }

  // Whether it doesn't matter which of the lanes run first that have parted.
  bool IsSure(const Statement& s, const Wave& wave, uint64_t lanes) const {
    Order& order = *wave.order;
    const uint32_t first = __builtin_ctzll(lanes);
    bool isSure = true;
    // Meeting comes first, so that the uses below get the new time. Lanes that run this statement
    // together know it and can't be in each other's way.
    order.Meet(lanes);
    ForEach(wave, lanes, [&](const Machine&, uint32_t lane) {
      // Registers count as used if they are the destination or any of the three sources, even
      // where the kind reads fewer. This may refuse a program that would be fine, but doesn't let
      // a doubtful one through. The &= has no short cut, so every use is booked.
      for (uint32_t reg = 0; reg < registers_; ++reg)
        if (s.kind == Statement::Report || reg == s.dst || std::find(s.src, s.src + 3, reg) != s.src + 3)
          isSure &= order.Use(lane, reg);
      if (s.kind == Statement::WaveRegister) isSure &= order.Use(lane, Order::kWaveRegister);
    });
    if (s.kind == Statement::Count) return isSure & order.Reach(first, 0, Order::kFirstCounter + CounterOf(s));
    // Only writes to other lanes and the wave register need this. ReadLane, Receive and Joined ask
    // lanes that run along and have just met, and the two that may ask lanes that are off read
    // `known`, which doesn't change during the run.
    for (uint32_t lane = 0; lane < wave.lanes.size(); ++lane) {
      const bool isNamed = lane == NamedLane(s, wave, first);
      if (s.kind == Statement::WriteLane && isNamed) isSure &= order.Reach(first, lane, s.dst);
      if (s.kind == Statement::WaveRegister && (s.op % 5 == 0 || (isNamed && (s.op % 5 == 2 || s.op % 5 == 3))))
        isSure &= order.Reach(first, lane, Order::kWaveRegister);
    }
    return isSure;
  }
  static uint32_t CounterOf(const Statement& s) { return s.isVariable ? 0 : s.place % kCounters; }
  // A register is read in the first running lane, as writelane takes one lane number for all.
  // Everything is cut to 0 to 63, so a place like 33 + 128 names lane 33.
  static uint32_t NamedLane(const Statement& s, const Wave& wave, uint32_t first) {
    const bool inRegister = s.kind == Statement::WriteLane && s.isVariable;
    return (inRegister ? wave.lanes[first].r[s.src[1]][s.swizzle[1][0]] : s.place) & 63;
  }

  // Values are computed while the destination is being written, so callers must hand over copies
  // of the sources: the destination may be one of them.
  template <class F>
  static void Write(const Statement& s, Machine& m, F value) {
    for (uint32_t c = 0; c < 4; ++c)
      if (s.mask >> c & 1) m.r[s.dst][c] = value(c);
  }

  void Join(const Statement& s, Wave& wave, uint64_t lanes) const {
    const WaveOp& op = kWaveOps[s.op / 2];
    // The channels are done one after another, and the destination may also be the source. Without
    // the copy, channel y could read what was just written to x.
    Wave before = wave;
    for (uint32_t c = 0; c < 4; ++c) {
      if (!(s.mask >> c & 1)) continue;
      const uint32_t first = op.wide ? c & 2 : c;
      uint64_t all = op.neutral, below[64];
      ForEach(before, lanes, [&](const Machine& m, uint32_t i) {
        auto source = [&](uint32_t channel) { return uint64_t(m.r[s.src[0]][s.swizzle[0][channel]]); };
        // Taken before the lane's own value is added. If lanes 0, 2 and 5 run with 3, 4 and 5, an
        // iadd scan gives them 0, 3 and 7, and the plain form gives 12 to all three.
        below[i] = all;
        all = op.wide ? op.f(all, source(first) | source(first + 1) << 32) : uint32_t(op.f(all, source(c)));
      });
      // In wide operations, channel z or w takes the half of the pair that begins at z; for narrow
      // ones `first` is c, and the shift is 0.
      ForEach(wave, lanes, [&](Machine& m, uint32_t i) { m.r[s.dst][c] = (s.op % 2 ? below[i] : all) >> 32 * (c - first); });
    }
  }

  void AskLanes(const Statement& s, Wave& wave, uint64_t lanes) const {
    const Wave before = wave;
    ForEach(wave, lanes, [&](Machine& m, uint32_t i) {
      const Machine& own = before.lanes[i];
      auto source = [&](const Machine& from, uint32_t j, uint32_t c) { return from.r[s.src[j]][s.swizzle[j][c]]; };
      const uint32_t asked = std::min(source(own, 1, 0) & 63, kLanes - 1);
      // The lane that is asked must be running, too. The short circuit of the shift test also
      // makes sure that before.lanes is read only for lanes that exist.
      const bool gets = lanes >> asked & 1 && !(source(own, 2, 0) & 1);
      Write(s, m, [&](uint32_t c) {
        switch (s.kind) {
          case Statement::ReadLane: return source(before.lanes[__builtin_ctzll(lanes)], 0, 0);
          case Statement::ReadAnyLane: return before.lanes[s.place & 63].known;
          case Statement::ReceiveFromAll: return before.lanes[source(own, 1, 0) & 15].known;
          default:
            if (!gets) return source(own, 1, c);
            // What is sent here is r20.x, the number of the lane that the sender itself asks, so
            // it is computed from the sender's source 1.
            if (s.isVariable) return std::min(source(before.lanes[asked], 1, 0) & 63, kLanes - 1);
            return source(before.lanes[asked], 0, c);
        }
      });
    });
  }

  // What concerns one lane alone.
  void Run(const Statement& s, Machine& m) const {
    uint32_t a[3][4];
    // Sources are copied with their swizzles before anything is written, so a destination that is
    // also a source does no harm. Indices from 60 on take a row of kLiterals.
    for (int i = 0; i < 3; ++i)
      for (int c = 0; c < 4; ++c)
        a[i][c] = (s.src[i] < kMostRegisters ? m.r[s.src[i]] : kLiterals[s.src[i] - kMostRegisters])[s.swizzle[i][c]];
    // For mov, a minus on 1 gives 0x80000001; for integer operations it gives 0xFFFFFFFF. Wide is
    // left out of the loop, because its minus needs the borrow between both halves.
    const bool turnsSigns = s.kind == Statement::Assign && kOps[s.op].copies;
    for (int i = 0; i < 3 && s.kind != Statement::Wide; ++i)
      for (int c = 0; c < 4; ++c)
        if (s.minus[i] >> c & 1) a[i][c] = turnsSigns ? a[i][c] ^ 0x80000000 : 0 - a[i][c];
    auto write = [&](auto value) { Write(s, m, value); };
    const uint32_t word = a[0][0] & 15;
    switch (s.kind) {
      case Statement::Assign: write([&](uint32_t c) { return kOps[s.op].f(a[0][c], a[1][c], a[2][c]); }); break;
      case Statement::Float:
        write([&](uint32_t c) { return (a[0][c] & 255) * ((a[1][c] & 255) + 1) * (a[1][c] & 255) << (a[2][c] & 7); });
        break;
      case Statement::Sums:
        for (uint32_t step = 0, what = s.op; step < 3; ++step, what /= 3)
          for (uint32_t& x : a[0]) {
            const uint32_t factor = LiteralValue(s, 1, step), summand = LiteralValue(s, 2, step);
            x = what % 3 == 0 ? x * factor + summand : (what % 3 == 1 ? x + summand : x ^ summand) * factor;
          }
        write([&](uint32_t c) { return a[0][c]; });
        break;
      case Statement::Wide: {
        const auto pair = [&](int i) {
          const uint64_t value = a[i][0] | uint64_t(a[i][1]) << 32;
          return s.minus[i] ? 0 - value : value;
        };
        const uint64_t result = kWideOps[s.op].f(pair(0), pair(1));
        // Channels x and z get the lower half, y and w the upper one, so a mask of all four writes
        // the result twice.
        write([&](uint32_t c) { return uint32_t(result >> 32 * (c & 1)); });
        break;
      }
      // The mask clears what the 32-bit arithmetic left above the half. The lower 16 bits of sums,
      // products and negations don't depend on the upper ones, so computing in 32 bits does no
      // harm.
      case Statement::Half: write([&](uint32_t c) { return kHalfOps[s.op].f(a[0][c], a[1][c], a[2][c]) & 0xFFFF; }); break;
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
      case Statement::Give:
        if (a[0][0]) m.given = a[1][0], m.has = true;
        break;
      case Statement::Take:
        if (m.has) write([&](uint32_t) { return m.given; });
        break;
      case Statement::ConstantLoad:
        write([&](uint32_t c) { return kLiterals[a[0][0] & 3][s.swizzle[1][c]]; });
        break;
      case Statement::Own: {
        const uint32_t added = s.isVariable ? a[0][0] : 0, size = s.place < kOwnBytes ? s.op : 4;
        // The same masks as in SayOwn: with size 2 and an address of 33, 33 & 30 is 0. The sum may
        // overflow, which doesn't matter, since 32 divides 2^32.
        void* at = s.place < kOwnBytes ? static_cast<void*>(m.own + ((s.place + added) & (kOwnBytes - size)))
                                       : &m.y[(s.place / 16 + added) % kOwnRows][s.place / 4 % 4];
        uint32_t value = 0;
        // The bytes land in the low end of `value`, which takes a little-endian host. The zero
        // before it extends bytes, and the next line extends halves by their sign: 0xFFFE is
        // loaded as 0xFFFFFFFE.
        memcpy(&value, at, size);
        if (size == 2) value = int16_t(value);
        if (s.change == Statement::Load) write([&](uint32_t) { return value; });
        // The load has used the old value by now. A sum is made in 32 bits, and the store keeps
        // only its lowest `size` bytes.
        value = a[1][0] + (s.change == Statement::Sum ? value : 0);
        if (s.change != Statement::Load) memcpy(at, &value, size);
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
      default: break;
    }
  }

  // Both engines start from the same seed but are drawn from separately.
  std::mt19937 random_, signs_;
  // firstOutput_ and firstCounter_ are set by StageText and Text for the use of Say. Like text_,
  // they belong to the text that was asked for last; Compute doesn't read them.
  uint32_t registers_, variant_, firstOutput_ = 0, firstCounter_ = 0;
  bool asksLanes_, shares_, owns_, leavesUnwritten_;
  std::vector<Body> functions_;
  uint32_t functionsMade_ = 0, loops_ = 0;
  Body main_;
  std::string text_;
};

}  // namespace random_il
