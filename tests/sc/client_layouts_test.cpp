// Random programs for clients with wishes of their own about user data. Each computes what it does for the usual client.
//
// Some lay it out themselves, in ranges of descriptors:
//
//     range 7 has the UAVs 5 and 6      in registers or in a table, as descriptors or addresses, known beforehand or not
//     uav_raw_load_ext_id(7) r1, r0.x, r2.x      r2.x: a literal, a register, or another one for each lane
//
// Others leave the layout to the compiler, but allow only some forms; and some of them then give it back as their own.
#include <set>

#include "random_cases.h"
#include "sc/compile_il.h"
#include "sc/executor.h"
#include "sc/il_translation.h"
#include "sc/image_model.h"

using namespace sc;

namespace {

// User data elements carry these numbers as their class, both those the compiler hands out and
// those the test writes, so they must equal the compiler's. The lookup of values in RunInOwnLayout
// uses them as keys.
enum DataClass : uint32_t {
  Resource = 0,
  Sampler = 1,
  ConstBuffer = 2,
  Uav = 4,
  ResourceTable = 17,
  SamplerTable = 19,
  ConstBufferTable = 20,
  UavTable = 23,
  GlobalTable = 24,
  InternalResourceTable = 18,
  ExtendedUserData = 25,
  IndirectResource = 26,
  IndirectInternalResource = 27,
  IndirectUav = 28,
  GdsCounters = 7
};
// Joins a class of descriptors to the class of its table and to that of a pointer to this table.
// The zeros for samplers and constant buffers are the number of Resource, so their pointers land
// under resource slot 0. No range takes that slot, since range numbers begin at 1.
constexpr struct {
  uint32_t dataClass, table, indirect, dwords;  // of a descriptor in the table
} kTablesOf[] = {{Resource, ResourceTable, IndirectResource, 8},
                 {Sampler, SamplerTable, 0, 4},
                 {ConstBuffer, ConstBufferTable, 0, 4},
                 {Uav, UavTable, IndirectUav, 8}};

// The choices lie within the 0x1000 bytes of UAV 0, behind the results: eight lanes with 16 bytes
// each fill the first 128 bytes, and from 0x800 on there is room for 512 choices. kLanes has to
// agree with the group size in the program's text.
constexpr uint32_t kLanes = 8, kOutput = 0x10000, kChoices = kOutput + 0x800, kBuffers = 0x20000, kBufferBytes = 256,
                   kFormat = 0x24FAC;
// A slot is at most 2048 + 1999 + 15 + 2 = 4064: the largest first index, the largest range number
// and the third descriptor.
constexpr uint32_t kMostSlots = 4096;
// A table of 4096 slots with 32 bytes each takes 128 KB of its 1 MB. Tables and code share the
// upper address word 7, as adding 15 << 28 doesn't carry into it; pointers of 32 bits depend on
// that.
constexpr uint64_t kTables = uint64_t(7) << 32, kTableRoom = 1 << 20, kCode = kTables + (uint64_t(15) << 28);

using Words = std::vector<uint32_t>;

// Descriptors are kept with all their words, which the compiler's own layout receives. The
// client's layout passes only the first stride words of each: 2 for an address, 4 for a usual
// descriptor, 8 for an image or for a buffer followed by the descriptor of its counter.
struct Range {
  uint32_t dataClass, number, first, stride;  // dwords
  bool isImage, isKnown;
  std::vector<Words> descriptors;
  // The index is then open until the program runs, so even a range with known descriptors must
  // have its real words in registers or a table.
  bool needsPlace = false;  // a register chooses
  bool counts = false, isStructured = false;
  Words counters;  // their addresses: of UAVs that have them
};

// In the compiler's own layout, number and index together name a descriptor, of constant buffers the index alone.
uint32_t SlotOf(const Range& range, uint32_t i) {
  // Range 7 with first index 5 has the slots 12 and 13 for two UAVs, but 5 and 6 for two constant
  // buffers.
  return (range.dataClass == ConstBuffer ? 0 : range.number) + range.first + i;
}

// One seed gives one program, together with the ranges it uses and the indices it will read.
// Launch turns these into memory, and the Run functions below turn the ranges into user data.
class Program {
 public:
  // All ranges exist before the first access is written, so references to them stay valid while
  // the code is made. Each lane folds what it reads into r9 and stores r9 at the end, which makes
  // a wrong descriptor visible in the output.
  explicit Program(uint32_t seed) : random_(seed) {
    ranges.push_back({Uav, 0, 0, 4, false, false, {{kOutput, 0, 0x1000, kFormat}}});
    slots_.insert({Uav, 0});
    // Between two and six tries; AddRange gives up on a clash, so there may be fewer ranges, or
    // none beside UAV 0.
    for (uint32_t i = 2 + Below(5); i--;) AddRange();
    // r0.x is the byte address of the lane's own 16 bytes: lane 3 has 48.
    Say("imul r0.x, vTidInGrpFlat.x, " + Literal({16}));
    // r1.x stays below 4, so it serves as a coordinate in the images, an index of a structure and
    // a row of a constant buffer.
    Say("iand r1.x, vTidInGrpFlat.x, " + Literal({3}));
    Say("mov r1, r1.x000");
    // r2 needs a value from the start, because some accesses write r2.x alone while the mixing
    // reads all of r2.
    Say("mov r9, r0.x\nmov r2, r9");
    for (uint32_t i = 3 + Below(8); i--;) {
      // One step in four runs for some lanes only: the mask 1 picks the odd lanes, the mask 6 all
      // but lanes 0 and 1.
      const bool isPart = !Below(4);
      if (isPart) Say("iand r3.x, vTidInGrpFlat.x, " + Literal({1 + Below(7)}) + "\nif_logicalnz r3.x");
      for (uint32_t k = 1 + Below(2); k--;) Access();
      if (isPart) Say("endif");
    }
    Say("uav_raw_store_id(0) mem0, r0.x, r9");
    // Declarations were gathered in literals_ while the code was made, so that they can stand in
    // front of it here. UAV 0 is declared by hand, as it doesn't come from AddRange.
    text = "il_cs_2_0\ndcl_num_thread_per_group 8\ndcl_raw_uav_id(0)\n" + literals_ + code_ + "endmain\nend\n";
  }

  std::vector<Range> ranges;
  // Indices that the program loads from UAV 0 when it runs, so the compiler can't know them.
  // Launch writes them to kChoices in this order.
  Words choices;
  std::string text;

 private:
  // n must not be zero; Access returns before it could ask for one of no ranges.
  uint32_t Below(uint32_t n) { return random_() % n; }
  void Say(const std::string& line) { code_ += line + "\n"; }
  // Every call declares a new literal, and the name comes back with .x, ready to be a scalar
  // operand. Words left out are zero, so an empty list gives the operand 0.
  std::string Literal(std::array<uint32_t, 4> words) {
    const std::string name = "l" + std::to_string(literalCount_++);
    literals_ += "dcl_literal " + name;
    for (uint32_t i = 0; i < 4; ++i) literals_ += ", " + std::to_string(words[i]);
    literals_ += "\n";
    return name + ".x";
  }

  // Adds a range, or nothing if its number or one of its slots is taken. UAVs and resources are
  // twice as likely as constant buffers or samplers.
  void AddRange() {
    constexpr uint32_t kKinds[] = {Uav, Uav, Resource, Resource, ConstBuffer, Sampler};
    Range range = {kKinds[Below(std::size(kKinds))],
                   1 + Below(15),
                   Below(2) ? Below(12) : kMostSlots / 2 + Below(2000),
                   4,
                   false,
                   !Below(3),
                   {}};
    // Makes the first slot equal to the range's number, which Access needs to name a descriptor
    // without an index: number 3 gets first index 0, or 3 for a constant buffer.
    if (!Below(3)) range.first = range.dataClass == ConstBuffer ? range.number : 0;
    // A second range of this class and number would declare the same id twice.
    for (const Range& other : ranges)
      if (other.dataClass == range.dataClass && other.number == range.number) return;
    const uint32_t count = Below(3) ? 1 + Below(3) : 1;
    // Looks at every slot before any is entered below, so a range that is given up leaves no trace
    // in slots_.
    for (uint32_t i = 0; i < count; ++i)
      if (slots_.count({range.dataClass, SlotOf(range, i)})) return;
    range.isImage = (range.dataClass == Uav || range.dataClass == Resource) && !Below(3);
    // Image, counting and structured exclude each other, and Access relies on that when it picks
    // an instruction.
    range.counts = range.dataClass == Uav && !range.isImage && !Below(3);
    range.isStructured =
        (range.dataClass == Uav || range.dataClass == Resource) && !range.isImage && !range.counts && !Below(3);
    // Images need 8 dwords; half of the counting UAVs take 8 as well, for a second descriptor. Of
    // the rest, samplers have 4, and the others are bare addresses of 2 dwords in one case out of
    // three.
    range.stride = range.isImage || (range.counts && Below(2)) ? 8 : range.dataClass == Sampler || Below(3) ? 4 : 2;
    for (uint32_t i = 0; i < count; ++i) {
      slots_.insert({range.dataClass, SlotOf(range, i)});
      if (range.dataClass == Sampler) {
        range.descriptors.push_back({sctest::ImageModel::ClampToEdge | Below(2) * sctest::ImageModel::Linear, 0, 0, 0});
        continue;
      }
      const uint32_t address = kBuffers + kBufferBytes * buffers++;
      // With 8 dwords the counter has a descriptor and a buffer of its own. Otherwise it is the
      // first word at the UAV's own address, and Access then touches that UAV only through its
      // counter.
      if (range.counts) range.counters.push_back(range.stride == 8 ? kBuffers + kBufferBytes * buffers++ : address);
      if (range.isImage) range.descriptors.push_back({address, 0, 4, 4 | sctest::ImageModel::kIsImage, 1, 2, 0, 0});
      else if (range.dataClass == ConstBuffer) range.descriptors.push_back({address, 16 << 16, 0x1000, 0x74FAC});
      else
        range.descriptors.push_back(
            {address, range.isStructured ? 16u << 16 : 0, range.stride == 2 ? ~0u : kBufferBytes, kFormat});
      // Four words of the buffer and four of the counter make up the stride of 8.
      if (range.stride == 8 && range.counts) {
        const Words counter = {range.counters.back(), 0, 4, kFormat};
        range.descriptors.back().insert(range.descriptors.back().end(), counter.begin(), counter.end());
      }
    }
    const std::string id = "(" + std::to_string(range.number) + ")";
    if (range.isStructured)
      literals_ += (range.dataClass == Uav ? "dcl_struct_uav_id" : "dcl_struct_srv_id") + id + " 16\n";
    else if (range.dataClass == Uav)
      literals_ += range.isImage ? "dcl_uav_id" + id + "_type(2d)_fmtx(uint)\n" : "dcl_raw_uav_id" + id + "\n";
    else if (range.dataClass == Resource)
      literals_ += range.isImage ? "dcl_resource_id" + id + "_type(2d)_fmtx(uint)_fmty(uint)_fmtz(uint)_fmtw(uint)\n"
                                 : "dcl_raw_srv_id" + id + "\n";
    // Reached only by ranges whose slots are entered and whose declaration is written.
    ranges.push_back(range);
  }

  // What names one of the range's descriptors, or one for each lane.
  std::string Choose(Range& range, std::string* modifiers = nullptr, const char* modifier = "_non_uniform_res_idx") {
    // Draws a new index at each call, within the range, so no program reaches past its
    // descriptors.
    const auto any = [&] { return range.first + Below(range.descriptors.size()); };
    // A literal, one loaded index for all lanes, or one for each lane. The last needs an
    // instruction that can be marked for it; a caller that passes no modifiers gets a single
    // loaded index instead.
    const uint32_t way = Below(3);
    if (way == 0) return Literal({any()});
    range.needsPlace = true;
    // Registers from r10 on are used once each, clear of r0 to r9, which hold the program's own
    // values.
    const std::string reg = "r" + std::to_string(10 + chosen_++);
    // Byte offset in UAV 0 of the choice that is added next: with two choices there already, 0x800
    // + 8 = 0x808.
    const uint32_t place = kChoices - kOutput + 4 * choices.size();
    if (way == 1 || !modifiers) {
      choices.push_back(any());
      Say("uav_raw_load_id(0) " + reg + ".x, " + Literal({place}));
    } else {
      for (uint32_t i = 0; i < kLanes; ++i) choices.push_back(any());
      // r0.x is 16 times the lane, so shifting by 2 gives 4 bytes for each: lane 3 reads the word
      // 12 bytes behind the first of the eight.
      Say("ishr " + reg + ".x, r0.x, " + Literal({2}) + "\niadd " + reg + ".x, " + reg + ".x, " + Literal({place}));
      Say("uav_raw_load_id(0) " + reg + ".x, " + reg + ".x");
      *modifiers += modifier;
    }
    return reg + ".x";
  }
  // The first range of the class, or null if the program has none.
  Range* Find(uint32_t dataClass) {
    for (Range& range : ranges)
      if (range.dataClass == dataClass) return &range;
    return nullptr;
  }

  // Writes one access to a random range. Those with a result leave it in r2 and mix it into r9;
  // stores return before that, as they have none.
  void Access() {
    if (ranges.size() == 1) return;
    // Counts from 1, so the output in UAV 0 is never picked.
    Range& range = ranges[1 + Below(ranges.size() - 1)];
    const std::string id = "(" + std::to_string(range.number) + ")";
    std::string may;
    // Samplers do nothing alone; a sample from an image looks for one.
    if (range.dataClass == Sampler) return;
    // The first one can be named without an index, where both layouts have the same number for it.
    if (SlotOf(range, 0) == range.number && !range.counts && Below(2)) {
      // Keeps real words in the client's layout for a known image that is named this way, where
      // the place would otherwise be filled with 0xBAD.
      range.needsPlace |= range.isKnown && range.isImage;
      if (range.dataClass == ConstBuffer)
        Say("mov r2, cb" + std::to_string(range.number) + "[" + std::to_string(Below(16)) + "]");
      else if (range.isStructured) Say((range.dataClass == Uav ? "uav" : "srv") + ("_struct_load_id" + id) + " r2, r1");
      else if (range.dataClass == Uav && range.isImage) Say("uav_load_id" + id + " r2, r1");
      else if (range.dataClass == Uav) Say("uav_raw_load_id" + id + " r2, r0.x");
      else if (range.isImage) Say("load_resource" + id + " r2, r1");
      else Say((Below(2) ? "srv_raw_load_id" + id + " r2, r0.x" : "bufinfo_resource" + id + " r2"));
      return Say("imul r9, r9, " + Literal({5}) + "\nixor r9, r9, r2");
    }
    if (range.dataClass == ConstBuffer) {
      const uint32_t row = Below(16), index = range.first + Below(range.descriptors.size());
      std::string buffer = std::to_string(index);
      if (Below(2)) {
        const std::string chosen = Choose(range);
        // Only a register is taken over from Choose; for a literal, which starts with l, the plain
        // number drawn above stays.
        buffer = chosen[0] == 'r' ? chosen + "+0" : buffer;
      }
      // A buffer has 16 rows of 16 bytes. r1.x is at most 3 and the offset at most 7, so row 10 is
      // the last one reached through a register.
      const std::string element = Below(2) ? std::to_string(row) : "r1.x+" + std::to_string(row % 8);
      Say("mov r2, cbr" + std::to_string(range.number) + "[" + buffer + "][" + element + "]");
    } else if (range.isImage) {
      const uint32_t what = Below(3);
      const std::string chosen = Choose(range, &may);
      if (what == 0) {
        Say("resinfo_ext_resource" + id + "_resourcetype(2d)" + (range.dataClass == Uav ? "_uav" : "") + "_uint" + may +
            " r2, " + Literal({}) + ", " + chosen + ", " + chosen);
      } else if (range.dataClass == Uav) {
        const std::string type = "_ext_id" + id + "_type(2d)_fmt(uint)" + may;
        if (what == 1) return Say("uav_store" + type + " r1, r9, " + chosen);
        // Without a sampler in the program this falls through to a plain load.
        Say("uav_load" + type + " r2, r1, " + chosen);
      } else if (Range* samplers = what == 1 ? Find(Sampler) : nullptr) {
        const std::string sampler = Choose(*samplers, &may, "_non_uniform_sam_idx");
        // The sample takes its coordinates as floats, so r2 holds them for a moment before the
        // result replaces them.
        Say("itof r2, r1\nsample_l_ext_resource" + id + "_sampler(" + std::to_string(samplers->number) +
            ")_resourcetype(2d)_coordtype(unnormalized)" + may + " r2, r2, " + Literal({}) + ", " + chosen + ", " +
            sampler);
      } else {
        Say("load_ext_resource" + id + "_resourcetype(2d)" + may + " r2, r1, " + chosen + ", " + chosen);
      }
    } else if (range.counts && (range.stride != 8 || Below(2))) {
      Say("append_buf_alloc_ext_id" + id + " r2.x, " + Choose(range));
    } else if (range.isStructured && range.stride == 4 && Below(2)) {  // the same descriptor, as that of a typed buffer
      // Declarators are evaluated from left to right, so Choose has added its modifier to may
      // before form copies it.
      const std::string chosen = Choose(range, &may), form = "_ext_id" + id + "_type(buffer)_fmt(uint)" + may;
      if (range.dataClass == Resource)
        Say("load_ext_resource" + id + "_resourcetype(buffer)" + may + " r2, r1, " + chosen + ", " + chosen);
      else if (Below(2)) Say("uav_load" + form + " r2, r1, " + chosen);
      else return Say("uav_store_mask" + form + " mem0.x_z_, r1, r9, " + chosen);
    } else if (range.isStructured) {
      const std::string chosen = Choose(range, &may), form = "_ext_id" + id + "_stride(16)" + may;
      // Resources can't be stored to or counted up, so for them only the load is left.
      const uint32_t what = range.dataClass == Uav ? Below(3) : 3;
      if (what == 0) return Say("uav_struct_store" + form + " mem0._yz_, r1, r9, " + chosen);
      if (what == 1) Say("uav_read_add" + form + "_view(struct) r2, r1, r9.y, " + chosen);
      else Say((what == 2 ? "uav" : "srv") + ("_struct_load" + form) + " r2, r1, " + chosen);
    } else {
      const uint32_t what = Below(4);
      const std::string chosen = Choose(range, &may);
      const bool isUav = range.dataClass == Uav;
      if (what == 0) Say("bufinfo_ext_resource" + id + (isUav ? "_uav" : "") + may + " r2, " + chosen + ", " + chosen);
      else if (!isUav) Say("srv_raw_load_ext_id" + id + may + " r2, r0.x, " + chosen);
      else if (what == 1) Say("uav_raw_load_ext_id" + id + may + " r2, r0.x, " + chosen);
      else if (what == 2) return Say("uav_raw_store_ext_id" + id + may + " mem0.xy, r0.x, r9, " + chosen);
      else Say("uav_read_add_ext_id" + id + "_view(raw)" + may + " r2.x, r0.x, r9.y, " + chosen);
    }
    // Multiplying by 5 before the xor makes the order of accesses matter, so two swapped results
    // don't cancel out.
    Say("imul r9, r9, " + Literal({5}) + "\nixor r9, r9, r2");
  }

  std::mt19937 random_;
  // Pairs of class and slot that are taken, in the compiler's numbering.
  std::set<std::pair<uint32_t, uint32_t>> slots_;
  std::string literals_, code_;
  uint32_t literalCount_ = 0, chosen_ = 0;

 public:
  // Buffers of kBufferBytes handed out so far, for data and counters alike. Launch maps and fills
  // as many.
  uint32_t buffers = 0;
};

// One program on one family and level: first compiled, then given user data, then run, then
// compared. It refers to the program, which has to outlive it.
struct Launch {
  const Program& program;
  uint32_t family, level;
  sctest::IlCompile compile;
  uint32_t registers[128] = {};
  bool countsInGds = false;
  sctest::GpuMemory memory;

  // The generator has a fixed seed, so all launches of a program begin with equal memory and any
  // difference at the end comes from the compiled code.
  Launch(const Program& program, uint32_t family, uint32_t level) : program(program), family(family), level(level) {
    memory.Map(kOutput, 0x1000);
    for (uint32_t i = 0; i < program.choices.size(); ++i) memory.Word(kChoices + 4 * i) = program.choices[i];
    memory.Map(kBuffers, program.buffers * kBufferBytes);
    std::mt19937 random(7);
    for (uint32_t i = 0; i < program.buffers * kBufferBytes; i += 4) memory.Word(kBuffers + i) = random();
  }

  // Empty, or what is wrong.
  std::string Compile(const IlTranslation& il) {
    const uint32_t error = compile.Run(family, il.words, level);
    return error ? "error " + std::to_string(error) + " in " + compile.step + compile.client.printed : "";
  }
  // Lends the memory to the machine and takes it back after the run, for DifferenceTo to read.
  std::string Execute() {
    sctest::Executor machine(family, compile.client.code);
    machine.memory = std::move(memory);
    machine.codeAddress = kCode;
    // Visits each counter twice over: its word in memory and the GDS word at four times its slot.
    const auto eachCounter = [&](auto visit) {
      for (const Range& range : program.ranges)
        for (uint32_t i = 0; i < range.counters.size(); ++i)
          visit(machine.memory.Word(range.counters[i]), reinterpret_cast<uint32_t&>(machine.gds[4 * SlotOf(range, i)]));
    };
    eachCounter([](uint32_t& own, uint32_t& shared) { shared = own; });
    auto& wave = machine.waves[0];
    std::copy(std::begin(registers), std::end(registers), wave.scalar);
    for (uint32_t lane = 0; lane < sctest::Executor::kLanes; ++lane) wave.vector[0][lane] = lane;
    // Must follow the copy of the registers, which covers all 128 and would overwrite the
    // execution mask. Eight lanes give 0xFF.
    wave.scalar[126] = (1 << kLanes) - 1, wave.scalar[127] = 0;
    const std::string problem = machine.Run();
    // Brings the counts to where the client's layout leaves them, so both can be compared as plain
    // memory.
    if (countsInGds) eachCounter([](uint32_t& own, uint32_t& shared) { own = shared; });
    memory = std::move(machine.memory);
    return problem;
  }
  // Covers output, choices and buffers, and skips addresses in between that aren't mapped. Words
  // are counted from kOutput, so the buffers begin at word 16384.
  std::string DifferenceTo(const Launch& other) {
    for (uint32_t i = 0; i < program.buffers * kBufferBytes + kBuffers - kOutput; i += 4) {
      if (!memory.At(kOutput + i, 4) || memory.Word(kOutput + i) == const_cast<Launch&>(other).memory.Word(kOutput + i))
        continue;
      return "word " + std::to_string(i / 4) + " is " + std::to_string(memory.Word(kOutput + i)) + ", not " +
             std::to_string(const_cast<Launch&>(other).memory.Word(kOutput + i));
    }
    return "";
  }
};

// What the client allows where the compiler lays out the user data.
struct Wishes {
  // The defaults describe the usual client, whose results the others are measured against.
  uint32_t flags = SCLaunchImmediateSupport | SCLaunchSrdTableSupport;
  uint32_t registers = 16, tableBytes = 0, firstInternal = 0;
  bool givesBack = false;  // … the layout, as its own

  Wishes() = default;
  explicit Wishes(uint32_t seed) {
    std::mt19937 random(seed);
    const auto below = [&](uint32_t n) { return uint32_t(random() % n); };
    flags = below(16) | 4 << below(2);  // forms in the registers, and in the extended table
    // Bit 1 or bit 3 must be set: the flags 5 become 13.
    if (!(flags & 10)) flags |= 8;      // some programs need tables
    if (below(2)) flags |= SCLaunchUserDataDwordPtr;
    for (uint32_t flag :
         {SCLaunchIndirectResource, SCLaunchIndirectIntResource, SCLaunchIndirectUav, SCLaunchSevenDwordImageSrd})
      if (!below(4)) flags |= flag;
    // With an extended table fewer registers may do: 6 to 11, otherwise 11 to 16.
    registers = below(2) ? (flags & SCLaunchSrdTableSupportExt ? 6 : 11) + below(6) : 16;
    tableBytes = 4 * (40 + below(100));
    firstInternal = below(2) ? 1 + below(15) : 0;
    givesBack = below(2);
  }
};

// Compiles first, then reads from the returned elements where each value belongs, fills registers
// and tables accordingly, and runs.
std::string RunInOwnLayout(Launch* run, const IlTranslation& il, const Wishes& wishes = {}) {
  SCShaderDescription& stage = run->compile.description[0];
  stage.launchModeFlags = wishes.flags;
  stage.numUserDataAvailable = wishes.registers;
  std::vector<UserDataElement> extended(64);
  stage.extUserElements = extended.data();
  stage.extUserElementCount = wishes.tableBytes ? extended.size() : 0, stage.extUserDataSize = wishes.tableBytes;
  stage.tableSlots[0] = wishes.firstInternal;
  // All tables here lie below the same upper word, so a pointer of 32 bits is enough to find them.
  stage.word(62) = kTables >> 32;
  std::string problem = run->Compile(il);
  if (!problem.empty()) return problem;
  // Shrinking leaves the storage where it is, so the stage's pointer still holds if the layout is
  // given back.
  extended.resize(run->compile.output.extUserElementCount);
  if (wishes.givesBack) {
    // The low four bits, which chose the forms, give way to the flag for a layout that the client
    // brings along.
    stage.launchModeFlags = (wishes.flags & ~15u) | SCLaunchExternalInterface;
    stage.userElementCapacity = run->compile.elements.size(), stage.extUserElementCount = extended.size();
    problem = run->Compile(il);
    if (!problem.empty()) return "given back: " + problem;
  }

  std::map<std::pair<uint32_t, uint32_t>, Words> values = {{{GdsCounters, 0}, {0x8000}}};
  run->countsInGds = true;
  const auto address = [](uint64_t place) { return Words{uint32_t(place), uint32_t(place >> 32)}; };
  // Stops at the shorter of the two lengths: an image of 8 words loses its last one in a slot of
  // 28 bytes.
  const auto write = [&](uint64_t place, const Words& words, uint32_t bytes) {
    for (uint32_t i = 0; i < words.size() && 4 * i < bytes; ++i) run->memory.Word(place + 4 * i) = words[i];
  };
  // Makes a table and, for indirect classes, an 8-byte pointer to it, and enters both addresses as
  // values that an element may ask for.
  const auto addTable = [&](uint32_t dataClass, uint32_t indirect) {
    const uint64_t table = kTables + dataClass * kTableRoom, pointer = kTables + indirect * kTableRoom;
    values[{dataClass, 0}] = address(table), values[{indirect, 0}] = address(pointer);
    run->memory.Map(table, 32 * kMostSlots);
    run->memory.Map(pointer, 8);
    write(pointer, address(table), 8);
    return table;
  };
  const uint64_t internal = addTable(InternalResourceTable, IndirectInternalResource);
  for (const auto& row : kTablesOf) {
    const uint64_t table = addTable(row.table, row.indirect);
    const uint32_t bytes = 4 * (row.dwords == 8 && wishes.flags & SCLaunchSevenDwordImageSrd ? 7 : row.dwords);
    for (const Range& range : run->program.ranges)
      for (uint32_t i = 0; i < range.descriptors.size() && range.dataClass == row.dataClass; ++i) {
        const uint32_t slot = SlotOf(range, i);
        values[{row.dataClass, slot}] = range.descriptors[i];
        write(table + bytes * slot, range.descriptors[i], bytes);
        // The internal table starts at firstInternal: with 5 there, slot 9 becomes entry 4, and
        // slots below 5 are left out.
        if (row.dataClass == Resource && slot >= wishes.firstInternal)
          write(internal + bytes * (slot - wishes.firstInternal), range.descriptors[i], bytes);
      }
  }
  constexpr uint64_t kExtension = kTables + 40 * kTableRoom;
  run->memory.Map(kExtension, 0x1000);
  values[{ExtendedUserData, 1}] = address(kExtension);
  for (const std::vector<UserDataElement>* elements : {&run->compile.elements, &extended})
    for (const UserDataElement& element : *elements) {
      // The upper byte of an id isn't part of the slot, so it is cut off for the lookup.
      const auto value = values.find({element.dataClass, element.id & 0xFFFFFF});
      if (value == values.end()) return "it wants class " + std::to_string(element.dataClass);
      // An element may ask for less than the value has, such as the low half of an address.
      for (uint32_t i = 0; i < std::min<uint32_t>(element.count(), value->second.size()); ++i)
        (element.table() ? run->memory.Word(kExtension + 4 * (element.start + i)) : run->registers[element.start + i]) =
            value->second[i];
    }
  return run->Execute();
}

// Ranges lie in registers, or in two tables, of which the first may have the address of the second.
std::string RunInClientsLayout(Launch* run, const IlTranslation& il, uint32_t seed, const Launch& own) {
  std::mt19937 random(seed);
  const auto below = [&](uint32_t n) { return uint32_t(random() % n); };
  SCShaderDescription& stage = run->compile.description[0];
  stage.launchModeFlags = SCLaunchExternalLogicalBinding;
  // In the last two cases the upper word is 7 for tables and code alike, so either source gives
  // the right address.
  const uint32_t pointers = below(3);  // of 64 bits, or of 32 bits, beside a known word or the code
  if (pointers) stage.launchModeFlags |= SCLaunchUserDataDwordPtr;
  if (pointers == 1) stage.word(62) = kTables >> 32;
  if (pointers == 2) run->compile.named.TurnOn("USE_GETPC_FOR_HIGH_32_BITS_OF_32_BIT_POINTER");
  // The next free dword in the registers and in each table. Random starts and the gaps that place
  // leaves catch a compiler that assumes a dense layout.
  uint32_t next[3] = {below(3), below(9), below(9)}, elements = 0;
  constexpr uint64_t kPlaces[3] = {0, kTables, kTables + 0x1000};
  for (uint64_t table : {kPlaces[1], kPlaces[2]}) run->memory.Map(table, 0x1000);
  const auto place = [&](uint32_t dataClass, uint32_t id, uint32_t table, const Words& words, uint32_t range) {
    const uint32_t start = next[table];
    run->compile.elements[elements++] = {dataClass, id, start, uint32_t(words.size()) | table << 24, int32_t(range)};
    for (uint32_t i = 0; i < words.size(); ++i)
      (table ? run->memory.Word(kPlaces[table] + 4 * (start + i)) : run->registers[start + i]) = words[i];
    next[table] += words.size() + below(3);
  };
  // The addresses go first, while registers are sure to be free: even with the widest gaps they
  // end by dword 10 of 16.
  for (uint32_t table : {1, 2}) {
    Words address = {uint32_t(kPlaces[table]), uint32_t(kPlaces[table] >> 32)};
    if (pointers) address.pop_back();
    place(ExtendedUserData, table, table == 2 && below(2), address, 0);
  }
  // The stage gets pointers to these words, so they have to live until the compile is done.
  std::vector<Words> knownWords;
  std::vector<SCStaticDescriptor> known;
  knownWords.reserve(run->program.ranges.size());
  for (const Range& range : run->program.ranges) {
    Words words;
    for (const Words& descriptor : range.descriptors)
      words.insert(words.end(), descriptor.begin(), descriptor.begin() + range.stride);
    if (range.isKnown) {
      knownWords.emplace_back();
      for (const Words& descriptor : range.descriptors)
        knownWords.back().insert(knownWords.back().end(), descriptor.begin(), descriptor.end());
      known.push_back({range.dataClass, range.number, knownWords.back().data()});
      // No register chooses here, so the compiler should need only the known words. If it reads
      // the place after all, 0xBAD spoils the result.
      if (!range.needsPlace) std::fill(words.begin(), words.end(), 0xBAD);
    }
    // Registers are used only if the whole range fits and the coin allows it; otherwise one of the
    // two tables takes it.
    const uint32_t table = next[0] + words.size() > stage.numUserDataAvailable || below(2) ? 1 + below(2) : 0;
    // The id carries the first index and, from bit 24 on, the stride less one: index 5 with 8
    // dwords is 0x07000005.
    place(range.dataClass, range.first | (range.stride - 1) << 24, table, words, range.number);
  }
  stage.userElementCapacity = elements;
  stage.staticDescriptorCount = known.size();
  stage.staticDescriptors = known.data();
  std::string problem = run->Compile(il);
  if (problem.empty()) problem = run->Execute();
  return problem.empty() ? run->DifferenceTo(own) : problem;
}

// The reference is compiled at level 0 in the compiler's layout. The client's launches at levels 0
// and 2 must leave the same memory.
TEST(ClientLayouts, RandomRanges) {
  for (uint32_t seed : RandomCases(300)) {
    const Program program(seed);
    const IlTranslation il(program.text);
    ASSERT_TRUE(il.good) << "seed " << seed << "\n" << il.messages << program.text;
    const uint32_t family = 1 + seed % 7;
    Launch own(program, family, 0);
    ASSERT_EQ("", RunInOwnLayout(&own, il)) << "seed " << seed << "\n" << program.text;
    for (uint32_t level : {0, 2}) {
      Launch client(program, family, level);
      EXPECT_EQ("", RunInClientsLayout(&client, il, seed, own)) << "seed " << seed << " level " << level << "\n"
                                                                << program.text;
    }
  }
}

// Here both sides use the compiler's layout, so a difference comes from the wishes or the level.
TEST(ClientLayouts, RandomWishes) {
  for (uint32_t seed : RandomCases(300)) {
    const Program program(seed);
    const IlTranslation il(program.text);
    const uint32_t family = 1 + seed % 7;
    Launch usual(program, family, 0);
    ASSERT_EQ("", RunInOwnLayout(&usual, il)) << "seed " << seed << "\n" << program.text;
    for (uint32_t level : {0, 2}) {
      Launch other(program, family, level);
      std::string problem = RunInOwnLayout(&other, il, Wishes(seed));
      if (problem.empty()) problem = other.DifferenceTo(usual);
      EXPECT_EQ("", problem) << "seed " << seed << " level " << level << "\n" << program.text;
    }
  }
}

}  // namespace
