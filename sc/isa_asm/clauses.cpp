// The code that a program writes, and how it becomes a shader.
//
// Instructions go to clauses. The first one is what the shader starts with; each closure that a branch goes to becomes
// another, written when all before it are. Then all lie in a row, and branches learn how far they go:
//
//     main:                   clause 0       s_branch f(3)       goes to clause 1
//     s_branch f(3)                          s_cbranch_scc0 L    …      clause 1, word 2
//     s_cbranch_scc0 L        clause 1       v_mov_b32 v0, 3
//                                            s_nop 0
//     f(x):                               L: s_endpgm
//     v_mov_b32 v0, x; …
#include <array>

#include "sc/isa_asm/language.h"

namespace sc {

namespace {

// From the lowest bit on.
uint64_t Checksum(const std::vector<uint32_t>& code) {
  // What eight single-bit steps of the CRC do to each value of a byte, worked out at compile time
  // so that the loop below takes a byte per step.
  constexpr auto kTable = [] {
    std::array<uint64_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
      uint64_t value = i;
      for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? 0xE060034000F0D50B : 0);
      table[i] = value;
    }
    return table;
  }();
  // Starting with all ones makes zero words at the beginning count; from a sum of zero they would
  // leave no trace.
  uint64_t sum = ~uint64_t(0);
  for (uint32_t word : code)
    for (int i = 0; i < 4; ++i, word >>= 8) sum = sum >> 8 ^ kTable[(sum ^ word) & 255];
  return sum;
}

// The clause that a closure becomes.
uint32_t InstanceOf(tk4_language& tk, tk4_node* closure) {
  // Equal closures share one clause: two branches to f(3) get the same number. A clause that
  // branches to its own closure thus finds itself and does not ask for another copy without end.
  tk4_code_state& code = tk.code;
  const tk4_node* call = closure->Get(0).node;
  uint64_t hash = 0;
  for (uint32_t i = 0; call && i < call->count; ++i) hash = 31 * hash + tk4_hash(call->items()[i].node);
  // The hash only narrows the search; different calls may share one, so the values are compared
  // before an instance is reused.
  const auto [from, to] = code.instancesByHash.equal_range(hash);
  for (auto same = from; same != to; ++same)
    if (tk4_values_equal(tk, code.instances[same->second].closure, closure)) return same->second;
  const tk4_node* function = call ? call->Get(0).node : nullptr;
  const tk4_node* definition = function && function->kind == tk4::Function ? function->Get(0).node : nullptr;
  // Whatever is not a function defined by the program counts as having no clause type, and the
  // next check then refuses it while a clause is open.
  const uint32_t type = definition && definition->kind == tk4::Definition ? definition->Get(4).a : tk4_no_clause;
  if (type != code.open) tk4_error(tk, "CALLCT", "bad clause type instantiated");
  // The size before the push is the index that the new instance is about to get.
  code.instancesByHash.emplace(hash, code.instances.size());
  code.instances.push_back({closure, type});
  return uint32_t(code.instances.size() - 1);
}

tk4_place PlaceOf(tk4_language& tk, const tk4_reference& reference) {
  tk4_code_state& code = tk.code;
  // Branches are resolved after all code is written, so the position of the branch is brought back
  // for the error messages.
  tk.source.current = reference.position;
  switch (reference.to) {
    // A plain number is a word counted from the start of the branch's own clause, not from the
    // branch.
    case tk4_reference::Place: return {reference.from.clause, reference.target};
    case tk4_reference::Label: {
      auto label = code.labels.find(reference.target);
      if (label == code.labels.end()) tk4_error(tk, "NLABEL", "label referenced but not defined");
      return label->second;
    }
    case tk4_reference::Instance: break;
  }
  const uint32_t clause = code.instances[reference.target].clause;
  if (clause >= code.clauses.size()) tk4_internal_error(tk, "INT028");
  // An empty clause has no first word; a branch to it would land on whatever comes next.
  if (code.clauses[clause].words.empty()) tk4_error(tk, "SUBLEN", "clause length cannot be 0");
  return {clause, 0};
}

tk4_node* Finish(tk4_language& tk) {
  tk4_code_state& code = tk.code;
  // Goes by index and asks for the size each time, because the calls can append to the list while
  // it is being walked.
  for (uint32_t i = 0; i < code.instances.size(); ++i) {      // they may need more of them
    // Noted before the call, which opens the clause with just this number at the end of the list.
    code.instances[i].clause = uint32_t(code.clauses.size());
    tk4_call(tk, code.instances[i].closure, 0, nullptr);
  }
  // Lets tk4_generate_shader see later that no shader is being written any more.
  code.generating = false;

  uint32_t size = 0;
  for (tk4_clause& clause : code.clauses)
    if (clause.type == tk4_code_clause) clause.offset = size, size += uint32_t(clause.words.size());
  for (const tk4_reference& reference : code.references) {
    const tk4_place to = PlaceOf(tk, reference);
    tk4_clause& from = code.clauses[reference.from.clause];
    const uint32_t target = code.clauses[to.clause].offset;
    if (target == ~0u) tk4_internal_error(tk, "INT031");
    // Counted in words from the one after the branch. In the example at the top, clause 0 has 2
    // words: s_branch at word 0 gets 2 + 0 - 0 - 1 = 1, and s_cbranch_scc0 at word 1 gets 2 + 2 -
    // 1 - 1 = 2.
    const int64_t distance =
        int64_t(target) + int32_t(to.word) - (int64_t(from.offset) + reference.from.word) - 1;
    // The distance has to survive the trip through 16 signed bits, so -32768 to 32767 words are
    // possible.
    if (distance != int16_t(distance))
      tk4_error(tk, "RELOCS", "Target address too far away (%lld out of range).", static_cast<long long>(distance));
    // The cast keeps the sign of a backward branch out of the upper half, where the opcode is. The
    // lower half must have been written as zero for the OR to work.
    from.words[reference.from.word] |= uint16_t(distance);
  }
  tk.source.current = -1;

  auto shader = std::make_unique<tk4_finished_shader>();
  shader->code.reserve(size);
  for (const tk4_clause& clause : code.clauses)
    if (clause.type == tk4_code_clause)
      shader->code.insert(shader->code.end(), clause.words.begin(), clause.words.end());
  shader->asic = tk.context.asic;
  shader->checksum = Checksum(shader->code);
  shader->foldedChecksum = uint32_t(shader->checksum ^ shader->checksum >> 32);
  tk4_shader& settings = tk.context.shader;
  // A type that the program gave with type() wins; guessing is for shaders without one.
  if (settings.type == tk4_no_type) settings.type = tk4_guess_shader_type(settings);
  shader->settings = settings;
  shader->settings.type = tk4_no_type;                        // until there are registers for one
  if (settings.type != tk4_no_type) tk4_pack_reg_stream(tk, settings.type, *shader);
  tk4_check_warnings(tk);
  return tk4_new_shader(tk, std::move(shader));
}

}  // namespace

void tk4_new_clause(tk4_language& tk, uint32_t type) {
  tk.code.clauses.push_back({type, {}});
  tk.code.open = type;
}

// Marks the word that will be written next. Labels are kept per shader and not per clause, so one
// clause can branch into another, and a name can be used once in the whole shader.
void tk4_define_label(tk4_language& tk, uint32_t label) {
  tk4_code_state& code = tk.code;
  if (!code.open) tk4_error(tk, "CLAUSE", "it's not possible to create labels outside a clause");
  const tk4_place here{uint32_t(code.clauses.size() - 1), uint32_t(code.clauses.back().words.size())};
  if (!code.labels.emplace(label, here).second) tk4_error(tk, "LBLDEF", "label redefined");
}

// Has to be called before the branch instruction is written, as it takes the next free word for
// the branch's own. False means that the value is no target, and nothing has been recorded.
bool tk4_note_branch(tk4_language& tk, tk4_node* target) {
  tk4_code_state& code = tk.code;
  tk4_reference reference{{uint32_t(code.clauses.size() - 1), uint32_t(code.clauses.back().words.size())},
                          tk4_reference::Place, 0, tk.source.current};
  if (!target || target->count != 1) return false;
  switch (target->kind) {
    case tk4::Integer: reference.target = (*target)[0].a; break;
    case tk4::Labels: reference.to = tk4_reference::Label, reference.target = (*target)[0].a; break;
    case tk4::Closure: reference.to = tk4_reference::Instance, reference.target = InstanceOf(tk, target); break;
    default: return false;
  }
  code.references.push_back(reference);
  return true;
}

// A shader that is made while another one is being written doesn't disturb that.
tk4_node* tk4_generate_shader(tk4_language& tk, tk4_node* value) {
  if (const tk4_finished_shader* finished = tk4_code_of(value))
    return tk4_new_shader(tk, std::make_unique<tk4_finished_shader>(*finished));
  if (!value || (value->kind != tk4::Function && value->kind != tk4::Closure))
    tk4_error(tk, "BADTYP", "shaders can be generated from clauses or closures");
  tk4_roots roots(tk.heap);
  roots.Push(value);
  tk4_code_state outer = std::move(tk.code);
  const tk4_shader outerSettings = tk.context.shader;
  // The closures of the outer shader are about to leave tk.code for a local variable, so they are
  // registered as roots for as long as the inner one is made.
  for (const tk4_instance& instance : outer.instances) roots.Push(instance.closure);

  tk.code = {};
  // Settings made before do not carry over to the new shader. The chip is not part of them and
  // stays selected.
  tk.context.shader = {};
  tk.code.generating = true;
  tk4_call(tk, value, 0, nullptr);
  tk4_node* shader = Finish(tk);
  // Without an outer shader there is nothing to return to, and the state of the shader just made
  // stays in place.
  if (outer.generating) {
    tk.code = std::move(outer);
    tk.context.shader = outerSettings;
  }
  return shader;
}

}  // namespace sc
