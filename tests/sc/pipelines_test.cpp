// Random programs of all stages, one behind the other. The test computes the same picture itself, with doubles:
//
//     vertices ─▶ [hull ─▶ domain] ─▶ [geometry] ─▶ pixels        each: a few additions, products, minima and maxima of
//                                                                 random channels of what the stage in front has, also
//                                                                 over all lanes of a wave; and jumps around them
//
// One register goes through all of them unchanged. Its channels mean different things, such as distances to planes, and
// pixels read each in a way of its own.
//
// Whatever way the vertices take, on the chip or through memory, compiled alone or in pairs, it is the same picture.
#include <unistd.h>

#include <array>
#include <cmath>
#include <random>
#include <sstream>

#include "random_cases.h"
#include "sc/judge.h"
#include "sc/random_il.h"
#include "sc/target/target_constants.h"
#include "tools/drawing.h"

namespace {

using Vec = std::array<double, 4>;
using Lanes = std::vector<std::vector<Vec>>;     // what each lane of a wave reads

// Straight code over its inputs. It can say itself as IL, and run.
class Code {
 public:
  // Registers are numbered in one row: the inputs first, then the result of each step. Step i
  // draws from the numbers below inputs + i, so it can't read a result that isn't there yet.
  Code(std::mt19937& random, uint32_t inputs, uint32_t length) : inputs_(inputs) {
    for (uint32_t i = 0; i < length; ++i) {
      Step step = {uint32_t(random() % Kinds), {}};
      for (Source& source : step.sources) {
        source = {uint32_t(random() % (inputs + i)), {}, random() % 4 == 0};
        const bool isOne = random() % 2;
        // With isOne the first channel is drawn and the other three copy it, as in r10.yyyy;
        // otherwise all four are drawn apart.
        for (uint32_t& c : source.channels) c = isOne && &c != source.channels ? source.channels[0] : random() % 4;
      }
      // Every kind reads its first source, so the chain from step to step also holds through the
      // wave operations, which read nothing else. Step 0 has no step before it and keeps what it
      // drew.
      if (i) step.sources[0].reg = inputs + i - 1;         // nothing is for nothing
      steps_.push_back(step);
    }
  }

  // Into the registers from r10 on; the last one has the result.
  std::string text(const std::vector<std::string>& names) const {
    // Indexed by Kind, so both must keep the same order.
    const char* const kNames[] = {"add", "mul", "mad", "min", "max", "wave_fmin", "wave_fmax"};
    std::string text;
    for (uint32_t i = 0; i < steps_.size(); ++i) {
      text += std::string(kNames[steps_[i].kind]) + " " + reg(i);
      // Mad has to be asked for first, for it stands below WaveMin too. The other kinds below
      // WaveMin take two operands, the wave operations one.
      for (uint32_t k = 0; k < (steps_[i].kind == Mad ? 3 : steps_[i].kind < WaveMin ? 2 : 1); ++k) {
        const Source& source = steps_[i].sources[k];
        text += ", " + (source.reg < inputs_ ? names[source.reg] : reg(source.reg - inputs_)) + ".";
        for (uint32_t c : source.channels) text += "xyzw"[c];
        if (source.negates) text += "_neg(xyzw)";
      }
      text += "\n";
    }
    return text;
  }
  // Needs at least one step: with none, the index would wrap around.
  std::string result() const { return reg(steps_.size() - 1); }

  // Takes its own copy of the lanes, because each step appends its result to the values of each
  // lane. That way source.reg is the right index here, just as it is the right register in text().
  std::vector<Vec> run(Lanes lanes) const {
    for (const Step& step : steps_) {
      Vec least, most;
      least.fill(INFINITY), most.fill(-INFINITY);
      for (std::vector<Vec>& values : lanes) {
        Vec result;
        for (uint32_t c = 0; c < 4; ++c) {
          double s[3];
          // All three sources are read whatever the kind is. Those that the kind doesn't use were
          // drawn from the same range, so the index is valid for them as well.
          for (uint32_t k = 0; k < 3; ++k) {
            const Source& source = step.sources[k];
            s[k] = values[source.reg][source.channels[c]] * (source.negates ? -1 : 1);
          }
          // A wave operation only hands on its lane's own value here, since its result isn't known
          // before the last lane has been seen.
          result[c] = step.kind == Add ? s[0] + s[1] : step.kind == Mul ? s[0] * s[1] : step.kind == Mad ? s[0] * s[1] + s[2]
                      : step.kind == Min ? std::min(s[0], s[1]) : step.kind == Max ? std::max(s[0], s[1]) : s[0];
          least[c] = std::min(least[c], result[c]), most[c] = std::max(most[c], result[c]);
        }
        values.push_back(result);
      }
      // Now least and most cover all lanes, and replace what was appended above. A lane that is
      // there twice changes neither of them, as it would change a sum.
      for (std::vector<Vec>& values : lanes)
        if (step.kind >= WaveMin) values.back() = step.kind == WaveMin ? least : most;
    }
    std::vector<Vec> results;
    for (const std::vector<Vec>& values : lanes) results.push_back(values.back());
    return results;
  }

 private:
  // The order matters: text() and run() take everything from WaveMin on as a wave operation, and
  // the table of names follows it. Kinds is their count.
  enum Kind : uint32_t { Add, Mul, Mad, Min, Max, WaveMin, WaveMax, Kinds };
  struct Source {
    uint32_t reg, channels[4];
    bool negates;
  };
  struct Step {
    uint32_t kind;
    Source sources[3];
  };
  static std::string reg(uint32_t i) { return "r" + std::to_string(10 + i); }
  uint32_t inputs_;
  std::vector<Step> steps_;
};

// One code or the other, as each lane's condition says. Lanes that go the same way run it together.
class Choice {
 public:
  // Members are made in the order of their declaration, so the form is drawn first, then the two
  // codes. Another order would give other programs for the same seeds.
  Choice(std::mt19937& random, uint32_t inputs, uint32_t length)
      : form_(Form(random() % Forms)), first_(random, inputs, length), second_(random, inputs, length) {}

  // From the condition in r9.x to r8, with two labels. Results stay small, for stages may square them.
  std::string text(const std::vector<std::string>& names, uint32_t label = 1) const {
    // Keeps each channel within -8 and 8, as run() does. The program around it must declare l8,
    // which LIMIT does.
    return ways(names, label) + "min r8, r8, l8\nmax r8, r8, l8_neg(xyzw)\n";
  }
  // Must stay equal to the literal in LIMIT, or the expected picture is clamped differently from
  // the drawn one.
  static constexpr double kMost = 8;             // in l8

  // Needs one condition for each lane. Each way gets a run over its own lanes alone, because a
  // wave operation sees just the lanes that are active in that branch.
  std::vector<Vec> run(const Lanes& lanes, const std::vector<bool>& conditions) const {
    std::vector<Vec> results(lanes.size());
    for (bool way : {false, true}) {
      Lanes own;
      std::vector<uint32_t> places;
      // Plain runs the first code for all lanes and the second for none. Overwrites runs the
      // second for all, then the first where the condition holds. The other forms split the lanes:
      // with conditions 1, 0, 1, lanes 0 and 2 run the first code, lane 1 the second.
      for (uint32_t i = 0; i < lanes.size(); ++i)
        if (form_ == Plain ? way : conditions[i] == way || (form_ == Overwrites && !way))
          own.push_back(lanes[i]), places.push_back(i);
      const std::vector<Vec> made = (way ? first_ : second_).run(own);
      // The way for false is done first, so with Overwrites the results of the first code replace
      // those of the second, as in the program.
      for (uint32_t i = 0; i < places.size(); ++i) results[places[i]] = made[i];
    }
    for (Vec& result : results)
      for (double& value : result) value = std::max(std::min(value, kMost), -kMost);
    return results;
  }

 private:
  // Uses label and label + 1, if any. Two choices in one program therefore need numbers that are
  // at least two apart.
  std::string ways(const std::vector<std::string>& names, uint32_t label) const {
    const auto way = [&names](const Code& code) { return code.text(names) + "mov r8, " + code.result() + "\n"; };
    const std::string first = way(first_), second = way(second_), one = std::to_string(label), other = std::to_string(label + 1);
    switch (form_) {
      case Plain: return first;
      case Else: return "if_logicalnz r9.x\n" + first + "else\n" + second + "endif\n";
      case Overwrites: return second + "if_logicalnz r9.x\n" + first + "endif\n";
      // Both paths end in a break, so the body runs once for each lane. Lanes with the condition
      // leave first, and the second code runs with the rest.
      case Loop: return "whileloop\nif_logicalnz r9.x\n" + first + "break\nendif\n" + second + "break\nendloop\n";
      // A condition that holds is any value but zero, so it ends up in the default case.
      case Switch: return "switch r9.x\ncase 0\n" + second + "break\ndefault\n" + first + "break\nendswitch\n";
      default:
        // Lanes without the condition fall through to the second code and then jump over the
        // first.
        return "branch_logicalnz r9.x, " + one + "\n" + second + "branch " + other + "\nlabel " + one + "\n" + first +
               "label " + other + "\n";
    }
  }

  enum Form : uint32_t { Plain, Else, Overwrites, Loop, Switch, Labels, Forms };
  Form form_;
  Code first_, second_;
};

struct Corner {
  Vec position, first, second, third;            // o0 to o3 of each stage
  uint32_t primitive;                            // that the chip has made it for
};
using Triangle = std::array<Corner, 3>;

// A plain weighted sum. The weights needn't be positive: corners of quads can have a negative one.
Vec Mix(const Vec& a, const Vec& b, const Vec& c, const double (&weights)[3]) {
  Vec sum;
  for (uint32_t i = 0; i < 4; ++i) sum[i] = a[i] * weights[0] + b[i] * weights[1] + c[i] * weights[2];
  return sum;
}

// ---- Stages: each writes its program, and does what it says.

#define LIMIT "dcl_literal l8, 8.0, 8.0, 8.0, 8.0\n"
// Leaves out o3, whose channels Meanings::Declare() declares one by one.
constexpr const char* kOutputs = LIMIT "dcl_output_position o0\ndcl_output_generic o1\ndcl_output_generic o2\n";

// Channels whose bit is clear become an underscore: "o3" with bits 5 gives o3.x_z_.
std::string Masked(const std::string& reg, uint32_t bits) {
  std::string text = reg + ".";
  for (uint32_t c = 0; c < 4; ++c) text += bits >> c & 1 ? "xyzw"[c] : '_';
  return text;
}

// What the channels of o3 mean to the program in front of the pixels. Each is declared alone, in any order.
struct Meanings {
  // The order is used in comparisons: those up to Cull may be in several channels, and those above
  // it in one at most. Primitive is last, so that a draw below it leaves it out. The names in
  // Declare() follow the same order.
  enum Meaning : uint32_t { Generic, Clip, Cull, Layer, Viewport, Primitive, Count };
  Meaning of[4];
  bool isWritten[4];

  Meanings(std::mt19937& random, bool knowsPrimitive) {
    uint32_t seen = 0;
    for (uint32_t c = 0; c < 4; ++c) {
      of[c] = Meaning(random() % (knowsPrimitive ? Count : Primitive));
      // Draws of Layer, Layer, Clip, Clip become Layer, Generic, Clip, Clip.
      if (of[c] > Cull && seen >> of[c] & 1) of[c] = Generic;        // others can be in one channel alone
      seen |= 1 << of[c];
      // About a quarter of the distances is declared but not written. Such a channel must neither
      // clip nor cull in the expected picture, and pixels must not read it as a distance.
      isWritten[c] = (of[c] != Clip && of[c] != Cull) || random() % 4;
    }
  }

  // Programs in front of others have none, and hand on all channels as they come.
  static std::string Declare(std::mt19937& random, const Meanings* own) {
    const char* const kNames[] = {"generic", "clipdistance", "culldistance", "rendertarget_array_index", "viewport_array_index", "primitiveid"};
    uint32_t order[4] = {0, 1, 2, 3};
    std::shuffle(std::begin(order), std::end(order), random);
    // The zero that Store() writes to the layer and the viewport, so everything is drawn into the
    // first of each.
    std::string text = "dcl_literal l7, 0, 0, 0, 0\n";
    for (uint32_t c : order) text += std::string("dcl_output_") + kNames[own ? own->of[c] : Generic] + " " + Masked("o3", 1 << c) + "\n";
    return text;
  }
  // A stage that isn't the last one before the pixels passes null and copies o3 whole. The operand
  // for the primitive is needed only if some channel has that meaning.
  static std::string Store(const Meanings* own, const std::string& source, const std::string& primitive = "") {
    return own ? own->Store(source, primitive) : "mov o3, " + source + "\n";
  }

 private:
  std::string Store(const std::string& source, const std::string& primitive) const {
    uint32_t plain = 0;
    std::string text;
    for (uint32_t c = 0; c < 4; ++c) {
      if (isWritten[c] && of[c] <= Cull) plain |= 1 << c;
      const std::string own = "mov " + Masked("o3", 1 << c) + ", ";
      if (of[c] == Primitive) text += own + primitive + "\n";
      else if (of[c] > Cull) text += own + "l7.x\n";
    }
    // If the channels are Generic, an unwritten Clip, Layer and Primitive, this gives one mov to
    // o3.x___ from the source, one to o3.__z_ from l7.x and one to o3.___w from the primitive.
    return (plain ? "mov " + Masked("o3", plain) + ", " + source + "\n" : "") + text;
  }
};

std::string Literal(uint32_t number, double value) {
  return "dcl_literal l" + std::to_string(number) + ", " + std::to_string(value) + ", 0, 0, 0\n";
}

// Replaces the corners by what the program puts out, so the next stage finds its inputs in the
// same place. All vertices count as one wave; there are nine at most.
std::string VertexStage(std::mt19937& random, std::vector<Triangle>& triangles, const Meanings* meanings) {
  const Choice first(random, 2, 3), second(random, 2, 4);
  // Lies halfway between two eighths, from -0.9375 to 0.9375, while the values compared with it
  // are whole eighths. So no vertex is ever equal to the limit.
  const double limit = (random() % 16) / 8.0 - 0.9375;
  // From 4 on, no channel is the vertex's own and v2 is read as it comes from its buffer.
  const uint32_t number = random() % 8;          // the channel of v2 that is the vertex's own
  Lanes lanes;
  std::vector<bool> conditions;
  for (const Triangle& triangle : triangles)
    for (const Corner& corner : triangle) lanes.push_back({corner.position, corner.first}), conditions.push_back(corner.first[0] < limit);
  const std::vector<Vec> made[2] = {first.run(lanes, conditions), second.run(lanes, conditions)};
  // The lanes were copied before, so overwriting corners here doesn't disturb what either code has
  // read. The index i runs over the vertices of all triangles, which is also the vertex's number
  // on the chip.
  for (uint32_t i = 0; i < lanes.size(); ++i) {
    Corner& corner = triangles[i / 3][i % 3];
    corner.first = made[0][i], corner.second = made[1][i];
    if (number < 4) corner.third[number] = i;
  }
  const std::vector<std::string> names = {"v0", "v1"};
  const std::string own = "xyzw"[number % 4] + std::string("\n");
  std::string third = "dcl_input_generic " + Masked("v2", number < 4 ? 15 & ~(1 << number) : 15) + "\n";
  // That channel of v2 holds an integer, while all others are floats. It is copied with the rest
  // and then converted in r7, to be interpolated like them.
  if (number < 4) third += "dcl_input_vertexid " + Masked("v2", 1 << number) + "\nmov r7, v2\nitof r7." + own.substr(0, 1) + ", v2." + own;
  else third += "mov r7, v2\n";
  // The condition in r9.x is computed once for both choices. That works because their codes write
  // r8 and registers from r10 on, and the labels 1 and 3 keep their jumps apart.
  return "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\n" + std::string(kOutputs) + Meanings::Declare(random, meanings) + third +
         Meanings::Store(meanings, "r7") + Literal(9, limit) +
         "lt r9.x, v1.x, l9.x\nmov o0, v0\n" + first.text(names) + "mov o1, r8\n" + second.text(names, 3) + "mov o2, r8\nend\n";
}

// What the edges and the inside of each patch ask for, in registers of their own: some phase declares and writes each.
class Factors {
 public:
  // Domain 1 is the triangle, 2 the quad. Edges begin at o0 or o10 and take up to four registers,
  // the inside begins at o8 and takes up to two, so they never overlap, and o5 stays free for the
  // join phase.
  Factors(std::mt19937& random, uint32_t patches) : domain_(1 + random() % 2), first_{uint32_t(random() % 2 ? 0 : 10), 8} {
    const float all = 1 + random() % 2;
    for (float& factor : factors_) factor = random() % 2 ? all : 1 + random() % 3;
    constexpr uint32_t kLanes = 64;              // the test runs one wave
    // The wave operations of the domain program are computed over all corners of all patches. If
    // these were spread over two waves, the expected minima and maxima would be wrong, so the
    // factors are replaced by smaller or even ones.
    if (corners().size() * patches > kLanes) std::fill(std::begin(factors_), std::end(factors_), domain_ == 1 ? all : 1);
  }
  // Pairs of u and v; PatchStages() takes three in a row as one triangle.
  std::vector<std::array<float, 2>> corners() const { return PartsOfPatch(domain_, factors_); }

  std::string Declare() const {
    std::string text = domain_ == 1 ? "dcl_ts_domain_tri\n" : "dcl_ts_domain_quad\n";
    // Literals l20 to l25 hold the edges first and then the inside. Triangles use only the first
    // four.
    for (uint32_t i = 0; i < 6; ++i) text += "dcl_literal l" + std::to_string(20 + i) + ", " + std::to_string(factors_[i]) + ", 0, 0, 0\n";
    return text;
  }
  std::string Phases(std::mt19937& random) const {
    uint32_t order[6] = {0, 1, 2, 3, 4, 5};
    // A triangle has 3 edges and 1 factor inside, a quad 4 and 2: together 4 or 6.
    const uint32_t count = 2 + 2 * domain_, edges = 2 + domain_;
    std::shuffle(order, order + count, random);
    std::string declared[2], written[2];
    for (uint32_t i = 0; i < count; ++i) {
      const uint32_t own = order[i], phase = random() % 2, isInside = own >= edges;
      // For a quad, own = 5 is the second factor inside: 8 + 5 - 4 gives o9.
      const std::string to = "o" + std::to_string(first_[isInside] + own - isInside * edges) + ".x";
      for (uint32_t other = 0; other < 2; ++other)         // perhaps both declare it
        if (other == phase || random() % 4 == 0)
          declared[other] += std::string("dcl_output_") + (isInside ? "inside" : "edge") + "_tessfactor " + to + "\n";
      // Exactly one of the two phases writes each factor, whoever else declares it. A phase may
      // end up with nothing to do.
      written[phase] += "mov " + to + ", l" + std::to_string(20 + own) + ".x\n";
    }
    return "hs_fork_phase 1\n" + declared[0] + written[0] + "endphase\nhs_fork_phase 1\n" + declared[1] + written[1] + "endphase\n";
  }

 private:
  uint32_t domain_, first_[2];                   // triangles or quads; registers of the edges and of the inside
  float factors_[6];
};

// The control point that returns early keeps what came in.
std::string PatchStages(std::mt19937& random, std::vector<Triangle>& triangles, const Meanings* meanings) {
  const std::string further = random() % 4 ? "" : "o" + std::to_string(4 + random() % 28);       // nobody reads it
  const Choice point(random, 2, 3), constant(random, 2, 2), last(random, 3, 3);
  // With early = 3 no control point returns early. With first = 0 no patch meets the condition of
  // the join phase, with 3 each does.
  const uint32_t early = random() % 4, chosen = random() % 3, first = random() % 4;
  const Factors factors(random, triangles.size());
  const double limit = random() % 2 ? 0.25 : 0.75;
  Lanes lanes;
  std::vector<bool> conditions;
  // The control points as the hull program puts them out; the original ones are still needed as
  // its inputs.
  std::vector<Triangle> points = triangles;
  for (const Triangle& patch : triangles)
    for (uint32_t i = 0; i < 3; ++i)
      if (i != early) lanes.push_back({patch[i].first, patch[i].second}), conditions.push_back(i == chosen);
  // The point that returns early has no lane here, because it is no longer active when the wave
  // operations run.
  std::vector<Vec> made = point.run(lanes, conditions);
  // Here next counts only the lanes that ran, so it falls behind i after each point that returned
  // early.
  for (uint32_t i = 0, next = 0; i < 3 * points.size(); ++i)
    if (i % 3 != early) points[i / 3][i % 3].second = made[next++];
  lanes.clear(), conditions.clear();
  // One lane for each patch. It reads what the control points put out, not what came in, just as
  // the join phase reads vocp.
  for (uint32_t i = 0; i < points.size(); ++i)
    lanes.push_back({points[i][1].first, points[i][2].second}), conditions.push_back(i < first);
  const std::vector<Vec> constants = constant.run(lanes, conditions);
  lanes.clear(), conditions.clear();
  std::vector<Triangle> more;
  for (uint32_t patch = 0; patch < points.size(); ++patch) {
    const Triangle& own = points[patch];
    uint32_t next = 0;
    for (const auto& [u, v] : factors.corners()) {
      // In a quad, u and v can both be 1, and the weights are then 1, 1 and -1. The sum is still
      // 1, so the patch goes on flat beyond the edge between the first two points.
      const double weights[3] = {u, v, 1.0 - u - v};
      if (next % 3 == 0) more.emplace_back();
      Corner& corner = more.back()[next++ % 3];
      corner.position = Mix(own[0].position, own[1].position, own[2].position, weights);
      corner.first = Mix(own[0].first, own[1].first, own[2].first, weights);
      corner.third = Mix(own[0].third, own[1].third, own[2].third, weights);
      // All triangles of a patch have the number of the patch, which is what the domain program
      // reads as vPrimIndex.
      corner.primitive = patch;
      // In the order of the names given to the last choice: r2, vpc[5] and vicp[1][2].
      lanes.push_back({corner.first, constants[patch], own[1].second}), conditions.push_back(u < limit);
    }
  }
  made = last.run(lanes, conditions);
  for (uint32_t i = 0; i < made.size(); ++i) more[i / 3][i % 3].second = made[i];
  triangles = more;
  // All four outputs are copied before ret_dyn, so the point that leaves there has complete ones.
  // The others go on and overwrite o2.
  std::string text = "il_hs_2_0\n" LIMIT "dcl_num_icp 3\ndcl_num_ocp 3\ndcl_ts_partition_integer\n"
                     "dcl_ts_output_primitive_triangle_cw\n" + factors.Declare() + "dcl_literal l1, " + std::to_string(early) + ", " + std::to_string(chosen) + ", " + std::to_string(first) +
                     ", 0\nhs_cp_phase\ndcl_output_generic o0\n"
                     "dcl_output_generic o1\ndcl_output_generic o2\n" + Meanings::Declare(random, nullptr) +
                     (further.empty() ? "" : "dcl_output_generic " + further + "\nmov " + further + ", l8\n") +
                     "mov r0.x, vOutputControlPointID.x\nmov o3, vicp[r0.x][3]\nmov o0, vicp[r0.x][0]\n"
                     "mov o1, vicp[r0.x][1]\nmov o2, vicp[r0.x][2]\nieq r1.x, r0.x, l1.x\nif_logicalnz r1.x\nret_dyn\nendif\n"
                     "ieq r9.x, r0.x, l1.y\n" + point.text({"vicp[r0.x][1]", "vicp[r0.x][2]"}) +
                     "mov o2, r8\nendphase\n" + factors.Phases(random);
  // This choice is in the same program as the one of the control points, which has labels 1 and 2,
  // so it starts at 3. The domain program is a new one and can start at 1 again.
  text += "hs_join_phase 1\ndcl_output_generic o5\nilt r9.x, vPrimIndex.x, l1.z\n" +
          constant.text({"vocp[1][1]", "vocp[2][2]"}, 3) + "mov o5, r8\nendphase\nend\nil_ds_2_0\n" + kOutputs + Meanings::Declare(random, meanings) + Literal(9, limit) +
          "mov r0, vDomain\n";
  // Element 2 isn't interpolated: the last choice reads it directly from the second control point,
  // and o2 gets a new value. Position, first and third go to r1, r2 and r4.
  for (uint32_t i : {0, 1, 3}) {
    const std::string to = "r" + std::to_string(1 + i), element = "][" + std::to_string(i) + "]";
    text += "mul " + to + ", vicp[0" + element + ", r0.xxxx\nmad " + to + ", vicp[1" + element + ", r0.yyyy, " + to + "\nmad " +
            to + ", vicp[2" + element + ", r0.zzzz, " + to + "\n";
  }
  return text + Meanings::Store(meanings, "r4", "vPrimIndex.x") + "mov o0, r1\nmov o1, r2\nlt r9.x, r0.x, l9.x\n" + last.text({"r2", "vpc[5]", "vicp[1][2]"}) + "mov o2, r8\nend\n";
}

// Each triangle, and a smaller one.
std::string GeometryStage(std::mt19937& random, std::vector<Triangle>& triangles, const Meanings& meanings) {
  const Choice code(random, 3, 3);
  std::vector<bool> isOdd;
  for (uint32_t i = 0; i < triangles.size(); ++i) isOdd.push_back(i & 1);
  // Two for each incoming triangle, in the order they are emitted. The order counts, for later
  // triangles cover earlier ones.
  std::vector<Triangle> made(2 * triangles.size());
  std::string text = "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                     "dcl_max_output_vertex_count(6)\n" + std::string(kOutputs) + Meanings::Declare(random, &meanings) +
                     "dcl_literal l0, 0.5, 0.5, 1.0, 1.0\ndcl_literal l1, 1, 0, 0, 0\niand r9.x, vPrimIndex.x, l1.x\n";
  for (uint32_t i = 0; i < 6; ++i) {
    auto name = [&](uint32_t corner, uint32_t element) {
      return "v[" + std::to_string(corner % 3) + "][" + std::to_string(element) + "]";
    };
    // Without it, the six vertices would be one strip of four triangles.
    if (i == 3) text += "cut\n";
    // The same code appears six times in one program, so each copy gets two labels of its own,
    // from 1 to 12.
    text += Meanings::Store(&meanings, name(i, 3), "vPrimIndex.x") + (i < 3 ? "mov o0, " + name(i, 0) : "mul o0, " + name(i, 0) + ", l0") + "\n" +
            code.text({name(i, 1), name(i + 1, 2), name(i + 2, 1)}, 1 + 2 * i) + "mov o1, r8\nmov o2, " + name(i + 1, 1) +
            "\nemit\n";
    // Must match the three names above: first of this corner, second of the next, first of the one
    // after it.
    Lanes lanes;
    for (const Triangle& own : triangles)
      lanes.push_back({own[i % 3].first, own[(i + 1) % 3].second, own[(i + 2) % 3].first});
    const std::vector<Vec> results = code.run(lanes, isOdd);
    for (uint32_t k = 0; k < triangles.size(); ++k) {
      // Triangle k = 1 and vertex i = 4 give made[3][1], the second corner of its smaller copy.
      Corner& next = made[2 * k + i / 3][i % 3];
      next = triangles[k][i % 3];
      next.first = results[k], next.second = triangles[k][(i + 1) % 3].first, next.primitive = k;
      // Halves x and y but not w, as the product with l0 does, which shrinks the triangle towards
      // the middle of the screen.
      for (uint32_t c = 0; c < 2 && i >= 3; ++c) next.position[c] /= 2;
    }
  }
  triangles = made;
  return text + "end\n";
}

constexpr uint32_t kSize = 6;
struct Pixel {
  bool isDrawn;
  Vec colors[2];
};
using Picture = std::vector<Pixel>;              // empty: an edge meets a pixel's middle, and nobody knows what rounding does

// How a channel of an input is read: by its mode, or as something else that the chip knows of the pixel.
struct Reading {
  const char* name;
  // The first three index the table of weights in PixelStage(), so they have to stay in front.
  enum Way : uint32_t { Perspective, FirstCorner, Even, Side, Primitive } way;
};
constexpr Reading kReadings[] = {{"generic_interp(linear)", Reading::Perspective},
                                 {"generic_interp(linear_centroid)", Reading::Perspective},
                                 {"generic_interp(constant)", Reading::FirstCorner},
                                 {"generic_interp(linear_noperspective)", Reading::Even},
                                 {"generic_interp(linear_noperspective_centroid)", Reading::Even},
                                 {"isfrontface", Reading::Side},
                                 {"primitiveid", Reading::Primitive}};
// The entries of kReadings that interpolate come first; the two after them are the side and the
// primitive.
constexpr uint32_t kModes = 5;

// Sixteen quads share a wave, as they come.
std::string PixelStage(std::mt19937& random, const std::vector<Triangle>& triangles, const Meanings& meanings, bool asksForPrimitive,
                       bool hasBacks, Picture& picture) {
  const Choice code(random, 2, 3);
  // The picture has six columns, so 6 and 7 leave none out.
  const uint32_t column = random() % 8, limit = random() % kSize;    // the column is left out
  const bool isAlike = random() % 2;                     // the channels of v1, and those of v2
  Reading readings[3][4];
  for (uint32_t i = 0; i < 12; ++i) {
    Reading& own = readings[i / 4][i % 4];
    own = i < 8 && i % 4 && isAlike ? readings[i / 4][0] : kReadings[random() % kModes];
    if (i < 8) continue;
    const Meanings::Meaning meaning = meanings.of[i % 4];
    // A channel with another meaning isn't read as a generic one. Unless it turns out to be a
    // distance below, it becomes the side, or the primitive if pixels may ask for that.
    if (meaning != Meanings::Generic) own = kReadings[kModes + (asksForPrimitive && random() % 2)];
    if (meaning == Meanings::Primitive) own = kReadings[kModes + 1];
    const bool isDistance = meaning == Meanings::Clip || meaning == Meanings::Cull;
    if (isDistance && meanings.isWritten[i % 4] && random() % 2)
      own = {meaning == Meanings::Clip ? "clipdistance" : "culldistance", Reading::Perspective};
  }
  picture.assign(kSize * kSize, {});
  Lanes lanes;
  std::vector<bool> conditions;
  std::vector<uint32_t> places;
  uint32_t quads = 0;
  bool isClear = true;
  auto flush = [&] {
    const std::vector<Vec> colors = code.run(lanes, conditions);
    // If two triangles cover a pixel within one wave, it has two lanes. The later one is written
    // last and wins, as on the screen.
    for (uint32_t i = 0; i < places.size(); ++i) picture[places[i]].colors[0] = colors[i];
    lanes.clear(), conditions.clear(), places.clear(), quads = 0;
  };
  for (const Triangle& t : triangles) {
    bool isCulled = false;
    // One written cull distance that is negative at all three corners drops the whole triangle. If
    // it is negative at only one or two, nothing happens, unlike with clip distances.
    for (uint32_t c = 0; c < 4; ++c)
      isCulled |= meanings.of[c] == Meanings::Cull && meanings.isWritten[c] && t[0].third[c] < 0 && t[1].third[c] < 0 && t[2].third[c] < 0;
    for (uint32_t quad = 0; quad < kSize * kSize / 4 && !isCulled; ++quad) {
      bool isThere = false;
      for (uint32_t lane = 0; lane < 4; ++lane) {
        // Three quads make a row: quad 4 begins at column 2 and row 2, and its lane 3 is the pixel
        // in column 3 and row 3.
        const uint32_t own = quad % (kSize / 2) * 2 + lane % 2, row = quad / (kSize / 2) * 2 + lane / 2;
        // The middle of the pixel, from -1 to 1, with y pointing up: column 0 is at about -0.833,
        // row 0 at 0.833.
        const double x = 2 * (own + 0.5) / kSize - 1, y = 1 - 2 * (row + 0.5) / kSize;
        double at[3][2], weights[3], bent[3], sum = 0;
        for (uint32_t k = 0; k < 3; ++k)
          for (uint32_t c : {0, 1}) at[k][c] = t[k].position[c] / t[k].position[3];
        // Twice the signed area of a, b and the point. It is positive if they go counterclockwise.
        const auto area = [](const double (&a)[2], const double (&b)[2], double px, double py) {
          return (b[0] - a[0]) * (py - a[1]) - (b[1] - a[1]) * (px - a[0]);
        };
        const double all = area(at[0], at[1], at[2][0], at[2][1]);
        bool isInside = hasBacks ? all != 0 : all > 0;
        constexpr double kUnclear = 1e-6;
        for (uint32_t k = 0; k < 3; ++k) {
          // Dividing by the whole area cancels its sign, so the weights are positive inside a
          // triangle of either side.
          weights[k] = area(at[(k + 1) % 3], at[(k + 2) % 3], x, y) / all;
          isInside &= weights[k] > 0;
          isClear &= fabs(weights[k]) > kUnclear;
          // Weights with perspective: each is divided by its corner's w, then all by their sum.
          // Weights of 0.5, 0.5 and 0 with w of 1, 1.5 and 1 become 0.6, 0.4 and 0.
          sum += bent[k] = weights[k] / t[k].position[3];
        }
        for (double& weight : bent) weight /= sum;
        const Vec distances = Mix(t[0].third, t[1].third, t[2].third, bent);
        for (uint32_t c = 0; c < 4; ++c) {
          if (meanings.of[c] != Meanings::Clip || !meanings.isWritten[c]) continue;
          isInside &= distances[c] >= 0;
          isClear &= fabs(distances[c]) > kUnclear;
        }
        // Counted before the column is left out: a quad takes its place in the wave even if the
        // program then discards its pixels.
        isThere |= isInside;
        // Discarded pixels get no lane, because the program discards them before its wave
        // operations.
        if (!isInside || own == column) continue;
        const double ways[3][3] = {{bent[0], bent[1], bent[2]}, {1, 0, 0}, {weights[0], weights[1], weights[2]}};
        Vec read[3];
        for (uint32_t i = 0; i < 12; ++i) {
          const uint32_t c = i % 4;
          const Reading::Way way = readings[i / 4][c].way;
          const auto has = [&](const Corner& corner) { return (i < 4 ? corner.first : i < 8 ? corner.second : corner.third)[c]; };
          read[i / 4][c] = way == Reading::Side        ? (all > 0 ? 1 : -1)
                           : way == Reading::Primitive ? t[0].primitive
                                                       : has(t[0]) * ways[way][0] + has(t[1]) * ways[way][1] + has(t[2]) * ways[way][2];
        }
        lanes.push_back({read[0], read[1]});
        conditions.push_back(own < limit), places.push_back(row * kSize + own);
        // The second color is known at once, while flush() fills in the first when the wave is
        // complete. A later triangle replaces the pixel of an earlier one.
        picture[places.back()] = {true, {{}, read[2]}};
      }
      quads += isThere;
      // Sixteen quads of four lanes fill a wave of 64.
      if (quads == 16) flush();
    }
  }
  flush();
  if (!isClear) picture.clear();
  std::string text = "il_ps_2_0\n" LIMIT, numbers;
  for (uint32_t i = 0; i < 12; ++i) {
    const std::string reg = "v" + std::to_string(1 + i / 4), channel(1, "xyzw"[i % 4]);
    text += std::string("dcl_input_") + readings[i / 4][i % 4].name + " " + Masked(reg, 1 << i % 4) + "\n";
    // The primitive arrives as an integer and must become a float before it is written out. Only
    // channels of v3 can be read this way, so r7 is the only register to convert.
    if (readings[i / 4][i % 4].way == Reading::Primitive) numbers += "itof r7." + channel + ", r7." + channel + "\n";
  }
  // One program in four reads v3 through an index: r6.x is 1, and 1 + 2 gives v3.
  const std::string third = random() % 4 ? "mov r7, v3\n" : "dcl_literal l6, 1, 0, 0, 0\nmov r6.x, l6.x\nmov r7, v[r6.x+2]\n";
  // vWinCoord.x is the middle of the pixel, hence column 2 is compared with 2.5. A limit of 2.0
  // holds for columns 0 and 1, as own < limit does.
  return text + "dcl_output_generic o0\ndcl_output_generic o1\ndcl_literal l0, " + std::to_string(column) + ".5, " + std::to_string(limit) +
         ".0, 0, 0\neq r0.x, vWinCoord.x, l0.x\ndiscard_logicalnz r0.x\n" + third + numbers + "mov o1, r7\nlt r9.x, vWinCoord.x, l0.y\n" +
         code.text({"v1", "v2"}) + "mov o0, r8\nend\n";
}

void DrawAndCompare(uint32_t seed, const sc::PipelineStep* steps = nullptr, const std::string& moved = "") {
  std::mt19937 random(seed);
  std::vector<Triangle> triangles(1 + random() % 3);
  std::string buffers[3] = {"f32[]:", "f32[]:", "f32[]:"};
  for (Triangle& triangle : triangles)
    for (Corner& corner : triangle) {
      const double w = 1 + random() % 3 * 0.25;       // quads add and subtract them
      // Thousandths times quarters need five decimals at most, so the six that std::to_string
      // writes lose nothing. Dividing by w gives x and y from -2 to 2, so corners may lie off the
      // screen.
      corner = {{(random() % 4001 / 1000.0 - 2) * w, (random() % 4001 / 1000.0 - 2) * w, 0.5 * w, w}, {}, {}, {}, uint32_t(&triangle - triangles.data())};
      for (double& value : corner.first) value = random() % 17 / 8.0 - 1;
      for (double& value : corner.third) value = random() % 17 / 8.0 - 0.5;
      // This must happen before VertexStage() replaces the corners by its outputs.
      for (const auto& [buffer, values] : {std::pair{0, corner.position}, {1, corner.first}, {2, corner.third}})
        for (double value : values) buffers[buffer] += std::to_string(value) + ",";
    }
  for (std::string& buffer : buffers) buffer.pop_back();
  const bool hasHull = random() % 2, hasGeometry = random() % 2;
  const Meanings meanings(random, hasHull || hasGeometry);
  const bool asksForPrimitive = !hasGeometry && std::count(meanings.of, meanings.of + 4, Meanings::Primitive) == 0 && random() % 2;
  // From here on, the stages must be called in the order of the pipeline, since each takes the
  // triangles that the one before has left. Only the last one before the pixels gets the meanings.
  std::string text = VertexStage(random, triangles, hasHull || hasGeometry ? nullptr : &meanings);
  if (hasHull) text += PatchStages(random, triangles, hasGeometry ? nullptr : &meanings);
  if (hasGeometry) text += GeometryStage(random, triangles, meanings);
  Picture expected;
  const uint32_t family = 1 + random() % 7;
  // What can't be seen, before the chip gets it. Only domain programs then know their primitive.
  const bool merges = sc::SCTargetConstants(family).SupportsMergedStages();
  // Has to be decided before PixelStage(), which then expects no triangle that shows its back.
  const bool rejects = merges && !hasGeometry && (hasHull || !asksForPrimitive) && random() % 3 == 0;
  text += PixelStage(random, triangles, meanings, asksForPrimitive, !rejects, expected);

  Drawing::Settings settings;
  settings.steps = steps;
  settings.width = settings.height = kSize;
  settings.level = random() % 2 * 2;
  constexpr uint32_t kPatches[3] = {0, SCStageFlagOffChipLds, SCStageFlagOffChipLds2};
  settings.stageFlags = kPatches[random() % 3] | random() % 2 * SCStageFlagGsOnChip | asksForPrimitive * SCStageFlagPrimitiveId;
  settings.together = random() % 2;
  if (rejects) settings.words = {{3687, 1}, {3701, 3 * 16 * 256}};
  if ((merges || !(hasHull || hasGeometry)) && random() % 4 == 0) settings.stageFlags |= SCStageFlagParamSlots;
  if (random() % 3 == 0)  // few registers, perhaps with local memory for what doesn't fit
    settings.wordsOf["ps"] = {{2, 32 + random() % 16}, {7, random() % 2 * (64u << random() % 8)}};
  if (text.find("\nbranch") == text.npos && random() % 3) settings.switches.TurnOn("DirectRoute");   // which has none
  // Collects the switches and words of this case for the message, so that it can be drawn again by
  // itself.
  std::string asked;
  for (const char* name : {"HsFindPassThrough", "HsPointCountFromUserData", "HsRemoveTessFactorWrites",
                           "HsSkipCulledPatches", "IdsFromFetchShader", "KnownPatchInfo", "MaxEmitControl",
                           "MINIMIZE_VGPRS", "NullWaveWorkaround", "SpreadLdsBanksGs", "SpreadLdsBanksTess"})
    if (random() % 4 == 0) settings.switches.TurnOn(name), asked += std::string(" ") + name;
  // Repeats settings.words from above, 3 * 16 * 256 being 12288. Both must change together.
  if (rejects) asked += " -d 3687=1,3701=12288";
  for (const auto& [word, value] : settings.wordsOf["ps"]) asked += " -d ps:" + std::to_string(word) + "=" + std::to_string(value);
  const std::string where = "seed " + std::to_string(seed) + ", family " + std::to_string(family) + ", level " +
                            std::to_string(settings.level) + ", flags " + std::to_string(settings.stageFlags) + asked + moved + ", " + buffers[0] +
                            " " + buffers[1] + " " + buffers[2];
  std::string picture;
  try {
    std::vector<Argument> arguments = {Argument(buffers[0]), Argument(buffers[1]), Argument(buffers[2])};
    picture = Drawing(family, text, settings).draw(arguments);
  } catch (const std::exception& problem) {
    ADD_FAILURE() << where << ": " << problem.what() << "\n" << text;
    return;
  }
  // The program was still compiled and run, so a problem there is reported even if the picture
  // can't be compared.
  if (expected.empty()) return;
  std::istringstream words(picture);
  std::string word;
  for (uint32_t target = 0; target < 2; ++target) {
    words >> word;                                       // its name, or that there is no pixel
    for (uint32_t i = 0; i < kSize * kSize; ++i) {
      // A pixel that isn't drawn is a single "-", and a picture without any pixel is one line of
      // its own. The word is read first in either case, so that the stream stays in step with i.
      const bool isDrawn = words >> word && word != "-" && picture != "no pixel\n";
      ASSERT_EQ(expected[i].isDrawn, isDrawn) << where << ", pixel " << i << "\n" << picture << text;
      const char* at = word.c_str();
      for (uint32_t c = 0; c < 4 && isDrawn; ++c) {
        char* end;
        const double value = strtod(at, &end), right = expected[i].colors[target][c];
        // The tolerance grows with the value: 0.001 near 0 and 0.009 at 8.
        ASSERT_NEAR(right, value, 1e-3 * (1 + fabs(right))) << where << ", pixel " << i << ", target " << target << "\n" << picture << text;
        // Skips the one character between two channels.
        at = end + 1;
      }
    }
  }
}

}  // namespace

TEST(Pipelines, Random) {
  for (uint32_t seed : RandomCases(40)) DrawAndCompare(seed);
}

TEST(Pipelines, RandomWithMovedSteps) {
  for (uint32_t seed : RandomCases(30)) {
    // Has to live until the drawing is done, as only a pointer to its steps is passed on.
    const sctest::MovedStep moved(seed);
    DrawAndCompare(seed, moved.steps.data(), ", MOVE=\"" + moved.what + '"');
  }
}

// Of two programs that run as one, the first goes on to the second only by a step of its own.
TEST(Pipelines, NeedTheStepBetweenTheHalves) {
  constexpr uint32_t kMerged = 1;
  const sctest::Steps without = sctest::StepsWithout({"go on to the second half"});
  // Shows that this seed passes with all steps, so a failure below comes from the step that is
  // left out.
  DrawAndCompare(kMerged);
  // Runs in a process of its own, where a failed expectation becomes the exit status 1. A crash
  // gives a status other than zero as well, and counts too.
  EXPECT_EXIT((DrawAndCompare(kMerged, without.data()), _exit(HasFailure())), [](int status) { return status != 0; }, "");
}
