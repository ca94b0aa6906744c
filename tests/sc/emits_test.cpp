// Random geometry programs that emit vertices in ifs and loops, for one stream or several. The test runs them itself, and
// so knows what lies in memory afterwards, stream by stream.
//
//     whileloop … if … emit_stream 1 … cut_stream 0 … endif … break … endloop          each vertex has the number of its
//                                                                                       emit, its primitive and instance
#include <gtest/gtest.h>

#include <random>

#include "random_cases.h"
#include "tools/drawing.h"

namespace {

// The numbers 0 to 15 lie four to a literal register, so 6 is l1.z. Text declares l0 to l3 and no
// more, which keeps value below 16; the largest number that Block draws is 4.
std::string Int(uint32_t value) { return "l" + std::to_string(value / 4) + "." + "xyzw"[value % 4]; }
std::string Name(const char* name, uint32_t number) { return name + std::to_string(number); }

// One tree of random statements with two readers: Text writes it as a shader, and Run walks it on
// the host and makes the vertices that the shader should leave behind. Whatever changes the
// meaning of a statement in one of them has to change it in the other too.
class EmittingProgram {
 public:
  // Half of the programs have no streams at all; the others get a mask from 1 to 15, where 5 means
  // streams 0 and 2. The body is made last, since Block already reads streams and draws from
  // random_.
  explicit EmittingProgram(std::mt19937& random)
      : streams(random() % 2 * (1 + random() % 15)), most(1 + random() % 20), instance_(random() % 8), random_(random) {
    // One to three corners choose points, lines or triangles in Text. Two streams may draw the
    // same register.
    for (uint32_t stream = 0; stream < 4; ++stream) corners[stream] = 1 + random() % 3, registers[stream] = 1 + random() % 3;
    body_ = Block(0);
  }

  const uint32_t streams;                        // a bit each; 0: the program tells none apart
  const uint32_t most;                           // vertices
  uint32_t corners[4], registers[4];             // of each stream's primitives; where its vertices have their numbers

  std::string Text(uint32_t instances) const {
    const char* const kTopologies[] = {"point_list", "line_strip", "triangle_strip"};
    std::string text = "il_gs_2_0\ndcl_input_primitive_point\n";
    for (uint32_t stream = 0; stream < 4; ++stream) {
      // Without a mask just stream 0 gets through, and then without a dcl_stream of its own.
      if (streams ? !(streams >> stream & 1) : stream) continue;
      if (streams) text += Name("dcl_stream ", stream) + "\n";
      text += std::string("dcl_output_topology_") + kTopologies[corners[stream] - 1] + "\n" + Name("dcl_output_generic o", registers[stream]) + "\n";
    }
    if (instance_ < 4) text += std::string("dcl_input_instanceid v[0][5].") + "xyzw"[instance_] + "\n";
    text += Name("dcl_num_instances ", instances) + "\n" + Name("dcl_max_output_vertex_count(", most) + ")\n";
    for (uint32_t i = 0; i < 16; i += 4)
      text += Name("dcl_literal l", i / 4) + Name(", ", i) + Name(", ", i + 1) + Name(", ", i + 2) + Name(", ", i + 3) + "\n";
    // r1.x is the number of the next vertex. It starts at 1, as State::next does in Run.
    return text + "mov r1.x, " + Int(1) + "\n" + Text(body_, 0) + "end\n";
  }

  // As each stream's buffer has them.
  void Run(uint32_t primitive, uint32_t instance, std::vector<float> (&buffers)[4]) const {
    State state = {primitive, instance, 1, 0, {}, {}, {}};
    Run(body_, 0, state);
    // Appends, so that calls for one primitive and instance after the other leave the buffers in
    // the order of the calls.
    for (uint32_t stream = 0; stream < 4; ++stream)
      buffers[stream].insert(buffers[stream].end(), state.buffers[stream].begin(), state.buffers[stream].end());
  }

 private:
  // The order counts: Block draws a kind below a limit and takes If to Loop as those with a block
  // inside. Break and Continue come last, where a smaller limit leaves them out. Run also returns
  // Emit for a block that ran to its end.
  enum Kind : uint32_t { Emit, Cut, EmitCut, If, IfElse, Loop, Break, Continue };
  // OfRound is last, so that a draw from the first two leaves it out where no loop has a round to
  // compare.
  enum Test : uint32_t { OfEmits, OfPrimitive, OfRound };
  struct Statement {
    Kind kind;
    uint32_t stream, test, number;               // rounds of a loop, or what a test compares with
    std::vector<Statement> first, second;
  };
  using Statements = std::vector<Statement>;
  // The count of emitted vertices is for all streams together, while each stream has its own
  // strip: the vertices since its last cut. Loops nest three deep at most, so four rounds are
  // enough.
  struct State {
    uint32_t primitive, instance, next, emitted;
    uint32_t rounds[4];
    std::vector<float> buffers[4], strips[4];
  };

  // Makes one to three statements and calls itself for the blocks inside them. At depth 3 just
  // Emit, Cut and EmitCut can be drawn, which ends the recursion.
  Statements Block(uint32_t depth, bool isInLoop = false) {
    Statements made;
    for (uint32_t i = 0, count = 1 + random_() % 3; i < count; ++i) {
      Statement next = {Kind(random_() % (depth == 3 ? If : isInLoop ? Continue + 1 : Break)), 0, 0, 0, {}, {}};
      // Draws again until the stream is in the mask. A mask that isn't zero has a bit among the
      // four, so a fitting stream exists.
      do next.stream = streams ? random_() % 4 : 0;
      while (streams && !(streams >> next.stream & 1));
      next.test = random_() % (isInLoop ? 3 : 2);
      // Emits and primitives are tested by a bit, 1, 2 or 4 for the first and 1 or 2 for the
      // second; a round is compared as a whole.
      next.number = next.test == OfEmits ? 1 << random_() % 3 : 1 + random_() % 2;
      if (next.kind == Loop) next.number = 1 + random_() % 3;
      // An if inside a loop passes isInLoop on, so a break may stand in it and leave the loop
      // around it.
      if (next.kind >= If && next.kind <= Loop) next.first = Block(depth + 1, isInLoop || next.kind == Loop);
      if (next.kind == IfElse) next.second = Block(depth + 1, isInLoop);
      made.push_back(next);
    }
    return made;
  }

  // Loops count in r10, r11, …
  std::string Text(const Statements& block, uint32_t loops) const {
    std::string text;
    for (const Statement& s : block) {
      // At nesting 1 a loop made here counts in r11, while a test of the round reads r10, the
      // counter of the loop around it.
      const std::string suffix = streams ? Name("_stream ", s.stream) + "\n" : "\n", own = Name("r", 10 + loops) + ".x",
                        test = (s.test == OfEmits      ? "iand r3.x, r1.x, "
                                : s.test == OfPrimitive ? "iand r3.x, vPrimIndex.x, "
                                                        : "ieq r3.x, " + Name("r", 9 + loops) + ".x, ") + Int(s.number) + "\n";
      const std::string output = Name("o", registers[s.stream]);
      // A vertex is its number, primitive and instance, turned into floats. r1.x goes up before
      // the emit, even if the vertex is one too many and gets dropped; Run counts in the same way.
      if (s.kind == Emit || s.kind == EmitCut)
        text += "itof r4.x, r1.x\nmov " + output + ".x, r4.x\nitof r4.x, vPrimIndex.x\nmov " + output + "._y, r4.x\nitof r4.x, " +
                (instance_ < 4 ? std::string("v[0][5].") + "xyzw"[instance_] : "vInstanceID.x") + "\nmov " + output +
                ".__z, r4.x\niadd r1.x, r1.x, " + Int(1) + "\n";
      switch (s.kind) {
        case Emit: text += "emit" + suffix; break;
        case Cut: text += "cut" + suffix; break;
        case EmitCut: text += "emit" + suffix + "cut" + suffix; break;
        case If: text += test + "if_logicalnz r3.x\n" + Text(s.first, loops) + "endif\n"; break;
        case IfElse: text += test + "if_logicalnz r3.x\n" + Text(s.first, loops) + "else\n" + Text(s.second, loops) + "endif\n"; break;
        // The counter goes up right behind the check and before the body, so a continue can't skip
        // it and the body sees rounds from 1. With two rounds the check meets 0, 1 and 2, and
        // leaves at 2.
        case Loop:
          text += "mov " + own + ", " + Int(0) + "\nwhileloop\nige r3.x, " + own + ", " + Int(s.number) +
                  "\nbreak_logicalnz r3.x\niadd " + own + ", " + own + ", " + Int(1) + "\n" + Text(s.first, loops + 1) + "endloop\n";
          break;
        case Break: text += test + "break_logicalnz r3.x\n"; break;
        case Continue: text += test + "continue_logicalnz r3.x\n"; break;
      }
    }
    return text;
  }

  // What has left the block early, or Emit.
  Kind Run(const Statements& block, uint32_t loops, State& state) const {
    for (const Statement& s : block) {
      // rounds[loops - 1] needs a loop around the statement; Block draws OfRound nowhere else.
      const bool holds = s.test == OfEmits       ? state.next & s.number
                         : s.test == OfPrimitive ? state.primitive & s.number
                                                 : state.rounds[loops - 1] == s.number;
      std::vector<float>& strip = state.strips[s.stream];
      Kind left = Emit;
      switch (s.kind) {
        case Emit: case EmitCut: {
          const uint32_t number = state.next++, n = corners[s.stream];
          // The limit holds for one instance of one primitive, over all its streams. Beyond it
          // vertices are dropped, but their numbers are used up.
          if (state.emitted < most) {
            ++state.emitted;
            strip.push_back(number);
            // Each vertex that completes a primitive writes all its corners again. With triangles
            // the fourth vertex of a strip makes the second one: its corners 0, 2, 1 are the
            // strip's entries 1, 3, 2.
            const uint32_t count = strip.size(), turns = n == 3 && count % 2 == 0;
            for (uint32_t i = 0; i < n && count >= n; ++i) {         // every second triangle goes round the other way
              const uint32_t corner = turns && i ? 3 - i : i;
              state.buffers[s.stream].insert(state.buffers[s.stream].end(), {strip[count - n + corner], float(state.primitive), float(state.instance)});
            }
          }
          if (s.kind == EmitCut) strip.clear();
          break;
        }
        case Cut: strip.clear(); break;
        // An If has an empty second block, so a test that fails needs no case of its own.
        case If: case IfElse: left = Run(holds ? s.first : s.second, loops, state); break;
        case Loop:
          // A Continue from the body has already ended the round, so the loop just goes on.
          // Neither it nor a Break is passed on to the block around the loop.
          for (state.rounds[loops] = 1; state.rounds[loops] <= s.number; ++state.rounds[loops])
            if (Run(s.first, loops + 1, state) == Break) break;
          break;
        case Break: case Continue:
          if (holds) return s.kind;
      }
      // Hands a break or continue from inside an if up to the loop that it belongs to.
      if (left != Emit) return left;
    }
    return Emit;
  }

  const uint32_t instance_;                      // the channel of an element that has its number; 4 …: no element has it
  std::mt19937& random_;
  Statements body_;
};

}  // namespace

TEST(Emits, Random) {
  for (uint32_t seed : RandomCases(60)) {
    // Program, settings and family are drawn from this one generator in turn. Another draw in
    // between changes the cases of all seeds.
    std::mt19937 random(seed);
    const EmittingProgram program(random);
    const uint32_t instances = 1 + random() % 2, primitives = 1 + random() % 4;
    Drawing::Settings settings;
    settings.level = random() % 2 * 2;
    settings.stageFlags = random() % 2 * SCStageFlagGsOnChip;
    settings.together = random() % 2;
    for (const char* name : {"DirectRoute", "MaxEmitControl", "SpreadLdsBanksGs"})
      if (random() % 4 == 0) settings.switches.TurnOn(name);
    for (uint32_t stream = 0; stream < 4; ++stream) {
      if (program.streams ? !(program.streams >> stream & 1) : stream) continue;
      settings.streamOut.push_back({program.registers[stream], 0, 0, stream, 7, stream, 0});
      // Three floats for each vertex, as many as Run writes.
      settings.streamOutStrides[stream] = 3;
    }
    const uint32_t family = 1 + random() % 7;
    // The outer shaders do next to nothing: one passes the position on, the other writes zeros.
    // What is compared comes from the geometry shader alone.
    const std::string text = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\nmov o0, v0\nend\n" + program.Text(instances) +
                             "il_ps_2_0\ndcl_output_generic o0\ndcl_literal l0, 0, 0, 0, 0\nmov o0, l0\nend\n",
                      where = "seed " + std::to_string(seed) + ", family " + std::to_string(family) + ", level " +
                              std::to_string(settings.level) + "\n" + text;
    std::vector<float> expected[4];
    // Instances run fastest: with two of them, i = 3 is instance 1 of primitive 1.
    for (uint32_t i = 0; i < primitives * instances; ++i) program.Run(i / instances, i % instances, expected);
    try {
      std::vector<Argument> arguments = {Argument("f32[" + std::to_string(4 * primitives) + "]:1")};
      Drawing drawing(family, text, settings);
      drawing.draw(arguments);
      // Streams that the program doesn't have are compared too; theirs must stay empty.
      for (uint32_t stream = 0; stream < 4; ++stream) EXPECT_EQ(expected[stream], drawing.streamOut[stream]) << where;
    } catch (const std::exception& problem) {
      ADD_FAILURE() << problem.what() << ", " << where;
    }
    if (HasFailure()) return;
  }
}
