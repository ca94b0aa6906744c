// The functions that every program can call: values, modifiers of operands, special operands, shaders, and the settings
// of the shader that is being made. One row each, at the end.
//
//     s_waitcnt vmcnt(0) & lgkmcnt(0)        each waits for nothing but its own counter, so `&` waits for both
#include "sc/isa_asm/language.h"

namespace sc {

namespace {

using Arguments = tk4_node* const*;
using tk4::Float, tk4::Integer, tk4::Register;

// An argument that was left out is a null node and an empty array has no first item; both read as
// 0 here instead of being dereferenced.
int32_t FirstOf(const tk4_node* value) { return value && value->count ? value->items()[0].integer() : 0; }

// ---- Values

tk4_node* Length(tk4_language& tk, Arguments arguments, uint32_t) { return tk4_int(tk, arguments[0]->count); }

// zeros(3) gives {0, 0, 0} and ones(3) gives {1, 1, 1}; the table row supplies the filler, so a
// new constant array needs just another row.
tk4_node* Fill(tk4_language& tk, Arguments arguments, uint32_t with) {
  tk4_node* array = tk4_array(tk, Integer, FirstOf(arguments[0]));
  for (uint32_t i = 0; i < array->count; ++i) (*array)[i] = with;
  return array;
}

// ---- Modifiers of register operands: bits that are cleared, set and changed

struct OperandModifier {
  const char* error;
  // Applied in this order, so a bit that is both cleared and set ends up set, and flip acts on the
  // result of the two.
  uint32_t clear, set, flip;
};
// The rows of kBuiltIns choose an entry by its position, so inserting or moving one here means
// renumbering there. SelectLow and SelectHigh are independent bits that give four states: low
// alone is sel_lo, high alone is sel_hi, both together are sel_lo_hi, and neither is sel_hi_lo.
constexpr OperandModifier kOperandModifiers[] = {
    {"abs() cannot be applied to this type", tk4_reg::Negate | tk4_reg::NegateHigh,
     tk4_reg::Absolute | tk4_reg::AbsoluteHigh, 0},
    {"abs_lo() cannot be applied to this type", tk4_reg::Negate, tk4_reg::Absolute, 0},
    {"abs_hi() cannot be applied to this type", tk4_reg::NegateHigh, tk4_reg::AbsoluteHigh, 0},
    {"neg_lo() cannot be applied to this type", 0, 0, tk4_reg::Negate},
    {"neg_hi() cannot be applied to this type", 0, 0, tk4_reg::NegateHigh},
    {"sel_lo() cannot be applied to this type", tk4_reg::SelectHigh, tk4_reg::SelectLow, 0},
    {"sel_hi() cannot be applied to this type", tk4_reg::SelectLow, tk4_reg::SelectHigh, 0},
    {"sel_lo_hi() cannot be applied to this type", 0, tk4_reg::SelectLow | tk4_reg::SelectHigh, 0},
    {"sel_hi_lo() cannot be applied to this type", tk4_reg::SelectLow | tk4_reg::SelectHigh, 0, 0},
    {"sign extend cannot be applied to this type", 0, tk4_reg::SignExtend, 0},
};

// Works on the first item of the argument and returns a new node, so the operand that was passed
// in keeps its bits. Numbers are accepted for abs() alone (row 0); every other modifier needs a
// register.
tk4_node* ModifyOperand(tk4_language& tk, Arguments arguments, uint32_t which) {
  const OperandModifier& modifier = kOperandModifiers[which];
  const tk4_node* value = arguments[0];
  const tk4_item item = value->Get(0);
  // The negation is done on the unsigned bits, where -2147483648 wraps around to itself; negating
  // the signed number would overflow.
  if (which == 0 && value->kind == Integer)
    return tk4_int(tk, item.integer() < 0 ? int32_t(0 - item.a) : item.integer());
  // Clearing the top bit is all that abs needs for a float: 0xBF800000 (-1.0) becomes 0x3F800000
  // (1.0).
  if (which == 0 && value->kind == Float) return tk4_one(tk, Float, item.a & ~(1u << 31));
  // The rows for abs and sext accept any argument, so a wrong type gets as far as this check and
  // is reported with the text of its own row.
  if (value->kind != Register) tk4_error(tk, "BADTYP", "%s", modifier.error);
  // Because neg flips its bit, neg_lo(neg_lo(v0)) is v0 again. Because abs clears the negation,
  // abs(-v0) is |v0|, while a negation applied after abs stays and gives -|v0|.
  return tk4_one(tk, Register, ((item.a & ~modifier.clear) | modifier.set) ^ modifier.flip);
}

// ---- Operands that are packed into a constant

uint32_t WidthOf(const tk4_language& tk, fld::Field field) {
  // Widths depend on the family of the selected chip, so the ranges checked below change with
  // asic(); a call is checked against the chip that is current when it runs.
  return HwWidth(tk.context.asic->family, field);
}
uint32_t Put(const tk4_language& tk, fld::Field field, uint32_t value) {
  return uint32_t(HwPut(tk.context.asic->family, field, value));
}

// Builds a whole wait operand for one counter. The other counters get all ones, which is the
// neutral value for `&`: combining two such words leaves each count as it was given.
tk4_node* WaitFor(tk4_language& tk, Arguments arguments, uint32_t field) {
  const char* name = field == fld::WAITS_vmcnt ? "vmcnt" : field == fld::WAITS_expcnt ? "expcnt" : "lgkmcnt";
  // The count is unsigned from here on, so a negative argument turns into a huge number and fails
  // the range check.
  const uint32_t count = FirstOf(arguments[0]), low = WidthOf(tk, fld::Field(field));
  // The count for vmcnt is split over two fields, and its range is that of both together. With
  // widths of 4 and 2 there are 6 bits, so the maximum is 0x3f.
  const uint32_t bits = low + (field == fld::WAITS_vmcnt ? WidthOf(tk, fld::WAITS_vmcnt_hi) : 0);
  if (count >> bits)
    tk4_error(tk, "ERANGE", "%s() argument 0x%x is out of range (max 0x%x)", name, count, (1u << bits) - 1);
  uint32_t word = 0;
  // The high part of vmcnt must stay zero when vmcnt itself is asked for: the count is ORed in
  // afterwards, and that could not clear ones that are already there.
  for (fld::Field other : {fld::WAITS_vmcnt, fld::WAITS_vmcnt_hi, fld::WAITS_expcnt, fld::WAITS_lgkmcnt})
    if (other != field && (field != fld::WAITS_vmcnt || other != fld::WAITS_vmcnt_hi)) word |= Put(tk, other, ~0u);
  word |= Put(tk, fld::Field(field), count);
  // The bits that did not fit into the low field go here. With a low field of 4 bits, vmcnt(35)
  // puts 3 into the low field and 2 into the high one.
  if (field == fld::WAITS_vmcnt) word |= Put(tk, fld::WAITS_vmcnt_hi, count >> low);
  return tk4_int(tk, word);
}

// The numbers of one call; those left out are absent.
tk4_node* Pack(tk4_language& tk, Arguments arguments, const char* name, const fld::Field (&fields)[3], uint32_t word) {
  constexpr const char* kPlaces[] = {"first", "second", "third"};
  // Stops at the first argument that is absent; the fields from there on keep what the starting
  // word holds.
  for (uint32_t i = 0; i < 3 && arguments[i]; ++i) {
    const bool isSize = fields[i] == fld::HWREG_size;
    // A size is stored less one, so 32 is written as 31. A size of 0 wraps to 0xFFFFFFFF and is
    // rejected by the range check, as negative arguments are. The message still shows the number
    // that the program gave.
    const uint32_t value = FirstOf(arguments[i]), field = value - isSize;
    if (field >> WidthOf(tk, fields[i]))
      tk4_error(tk, "ERANGE", "%s() %s argument 0x%x is out of range", name, kPlaces[i], value);
    // The field is emptied first since the starting word may have ones in it, as the size of
    // hwreg() does.
    word = (word & ~Put(tk, fields[i], ~0u)) | Put(tk, fields[i], field);
  }
  return tk4_int(tk, word);
}
tk4_node* RegisterPart(tk4_language& tk, Arguments arguments, uint32_t) {
  // All ones is the largest size that the field can hold, and is what a call without a third
  // argument gets: with a field of 5 bits that is 31, which stands for 32 bits.
  return Pack(tk, arguments, "hwreg", {fld::HWREG_id, fld::HWREG_offset, fld::HWREG_size},
              Put(tk, fld::HWREG_size, ~0u));
}
tk4_node* Message(tk4_language& tk, Arguments arguments, uint32_t) {
  return Pack(tk, arguments, "sendmsg", {fld::MESSAGE_id, fld::MESSAGE_gs_op, fld::MESSAGE_stream}, 0);
}

// ---- Constants that go with the shader

// For each component c[i].x that is named, the next value.
template <class Store>
void SetConstants(tk4_language& tk, const tk4_node* places, const tk4_node* values, Store store) {
  // Counts values and not places: a place without a component is skipped and uses up no value. Too
  // few values are an error, values left over are ignored.
  uint32_t next = 0;
  for (uint32_t i = 0; i < places->count; ++i) {
    const tk4_reg place(places->items()[i].a);
    if (place.component() == tk4_reg::Nothing) continue;
    if (place.component() > 3) tk4_error(tk, "CONSTS", "only .xyzw components are allowed");
    if (place.number() > 255)
      tk4_error(tk, "CONSTS", "constant index out of range (%u, accepted 0..255)", place.number());
    if (next == values->count) tk4_error(tk, "CONSTS", "not enough constant values supplied");
    // Constants are numbered by component, four to a register: c[2].y is 4 * 2 + 1 = 9. With the
    // checks above the index is at most 4 * 255 + 3 = 1023.
    store(4 * place.number() + place.component(), values->items()[next++].a);
  }
}

// Writes to tk.code, which tk4_generate_shader replaces for each shader it generates, so the
// constants belong to the shader whose code is being written at the time of the call.
tk4_node* SetConstant(tk4_language& tk, Arguments arguments, uint32_t) {
  SetConstants(tk, arguments[0], arguments[1], [&](uint32_t index, uint32_t value) {
    tk.code.constants[index] = value;
    tk.code.constantDefined[index] = true;
    // One past the highest index that was set, not the number of constants: setting c[5].x alone
    // gives 21. constantDefined tells which of those were really given.
    tk.code.constantCount = std::max(tk.code.constantCount, index + 1);
  });
  return nullptr;
}

tk4_node* SetConstantBuffer(tk4_language& tk, Arguments arguments, uint32_t) {
  const uint32_t buffer = FirstOf(arguments[0]);
  // The number is unsigned, so this rejects negative buffers too.
  if (buffer > 15) tk4_error(tk, "KBUFSZ", "only 16 constant buffers are supported");
  SetConstants(tk, arguments[1], arguments[2], [&](uint32_t index, uint32_t value) {
    std::vector<uint32_t>& words = tk.code.constantBuffers[buffer];
    // Grows to whole registers of four words: index 5 makes 8 words, since (5 | 3) + 1 = 8. Words
    // that are added but not set are zero.
    if (words.size() <= index) words.resize((index | 3) + 1);
    words[index] = value;
  });
  return nullptr;
}

// ---- Shaders

tk4_node* MakeShader(tk4_language& tk, Arguments arguments, uint32_t) { return tk4_generate_shader(tk, arguments[0]); }

// The row gives the type, whatever the program said with type(); the registers are packed anew for
// it.
tk4_node* MakeShaderOfType(tk4_language& tk, Arguments arguments, uint32_t type) {
  tk4_node* shader = tk4_generate_shader(tk, arguments[0]);
  // Writing through the const is possible because tk4_generate_shader returns a shader of its own,
  // even for an argument that is finished already: that one is copied, and so stays unchanged.
  tk4_pack_reg_stream(tk, type, const_cast<tk4_finished_shader&>(*tk4_code_of(shader)));
  return shader;
}

// ---- Settings of the shader

struct Setting {
  const char* name;
  // A function instead of a pointer to member, because some settings are single elements of an
  // array, and a pointer to member cannot name these.
  uint32_t& (*of)(tk4_shader&);
  bool movesRegisters;           // the chip puts system values elsewhere
};
// The name serves both as the member and, as a string, as the function that programs call;
// renaming the member would therefore change the language.
#define SETTING(name, moves) {#name, [](tk4_shader& s) -> uint32_t& { return s.name; }, moves}
#define SETTING_OF(name, member, moves) {#name, [](tk4_shader& s) -> uint32_t& { return s.member; }, moves}
// The order is free: tk4_register_builtins takes name and index from the same row.
constexpr Setting kSettings[] = {
    SETTING(trap_present, false), SETTING(tidig_comp_cnt, false), SETTING(wave_size, false),
    SETTING(ring_itemsize, false), SETTING(scratch_itemsize, false), SETTING(z_export_en, false),
    SETTING(stencil_test_export_en, false), SETTING(stencil_op_export_en, false), SETTING(mask_export_en, false),
    SETTING(covmask_export_en, false), SETTING(kill_used, false), SETTING(mrtz_export_format, false),
    SETTING(load_collision_waveid, false), SETTING(load_intrawave_collision, false), SETTING(pops_en, false),
    SETTING(pops_num_samples, false), SETTING(alloc_lds, false),
    SETTING(user_sgpr_count, true), SETTING(scratch_en, true), SETTING(dispatch_draw_en, true), SETTING(so_en, true),
    SETTING_OF(so_base0_en, so_base_en[0], true), SETTING_OF(so_base1_en, so_base_en[1], true),
    SETTING_OF(so_base2_en, so_base_en[2], true), SETTING_OF(so_base3_en, so_base_en[3], true),
    SETTING(pc_base_en, true), SETTING(oc_lds_en, true), SETTING(tg_size_en, true),
    SETTING_OF(tgid_x_en, tgid_en[0], true), SETTING_OF(tgid_y_en, tgid_en[1], true),
    SETTING_OF(tgid_z_en, tgid_en[2], true), SETTING(wave_cnt_en, true),
};
#undef SETTING
#undef SETTING_OF

// A setting may be given repeatedly, and the last one counts. The value is stored as it comes,
// without a range check.
tk4_node* Set(tk4_language& tk, Arguments arguments, uint32_t which) {
  kSettings[which].of(tk.context.shader) = FirstOf(arguments[0]);
  // Has to follow the assignment, since the names are worked out from the context that holds the
  // new value.
  if (kSettings[which].movesRegisters) tk4_update_sgpr_names(tk.context);
  return nullptr;
}

struct Count {
  const char* name;
  uint32_t tk4_shader::*value;
  // Kept apart from the value so that a count of 0 is also recognized as given.
  bool tk4_shader::*given;
};
constexpr Count kCounts[] = {{"sgpr_count", &tk4_shader::sgpr_count, &tk4_shader::sgprs_given},
                             {"vgpr_count", &tk4_shader::vgpr_count, &tk4_shader::vgprs_given},
                             {"svgpr_count", &tk4_shader::svgpr_count, &tk4_shader::svgprs_given}};

// Unlike the other settings, a count may be given once per shader; even repeating the same number
// is an error. The flags start afresh with the settings that tk4_generate_shader resets.
tk4_node* SetCount(tk4_language& tk, Arguments arguments, uint32_t which) {
  const Count& count = kCounts[which];
  tk4_shader& shader = tk.context.shader;
  const uint32_t value = FirstOf(arguments[0]);
  if (shader.*count.given)
    tk4_error(tk, "DUPCNT", "tried to set %s more than once, previous setting was %d, current setting is %d",
              count.name, int32_t(shader.*count.value), int32_t(value));
  shader.*count.value = value;
  shader.*count.given = true;
  return nullptr;
}

tk4_node* SetVertexSize(tk4_language& tk, Arguments arguments, uint32_t) {
  const uint32_t stream = FirstOf(arguments[0]);
  if (stream > 3) tk4_error(tk, "VERTSZ", "GS vertex size index has to be 0..3");
  tk.context.shader.vertex_size[stream] = FirstOf(arguments[1]);
  return nullptr;
}

tk4_node* SetGroupSize(tk4_language& tk, Arguments arguments, uint32_t dimensions) {
  // Dimensions that the call does not have become 1, and their arguments are not read:
  // group_size(64) gives 64, 1, 1.
  for (uint32_t i = 0; i < 3; ++i) tk.context.shader.group_size[i] = i < dimensions ? FirstOf(arguments[i]) : 1;
  return nullptr;
}

tk4_node* SetAsic(tk4_language& tk, Arguments arguments, uint32_t) {
  // The row accepts any argument so that a plain number gets this message, which says what is
  // wanted.
  if (arguments[0]->kind != tk4::Asic) tk4_error(tk, "BADTYP", "asic() needs one of the Qxxx constants");
  tk4_select_asic(tk, FirstOf(arguments[0]));
  return nullptr;
}

tk4_node* SetType(tk4_language& tk, Arguments arguments, uint32_t) {
  const uint32_t type = FirstOf(arguments[0]);
  uint32_t& current = tk.context.shader.type;
  if (type > 8) tk4_error(tk, "BADTYP", "there is no shader type %d", FirstOf(arguments[0]));
  // Naming the same type again is allowed; only a change from one type to another is refused.
  if (current != tk4_no_type && current != type) tk4_error(tk, "RETYPE", "shader type redefined");
  current = type;
  tk4_update_sgpr_names(tk.context);
  return nullptr;
}

// The argument is still required and has to be an integer, as the rows say, but its value is not
// looked at.
tk4_node* WarnOfNoEffect(tk4_language& tk, Arguments, uint32_t which) {
  tk4_warning(tk, "DEPRECATED", "%s does not do anything anymore", which ? "compute_mode" : "limit_threads");
  return nullptr;
}

// Emits nothing by itself; it leaves a flag in the language state.
tk4_node* SetBarrierAfter(tk4_language& tk, Arguments, uint32_t) {
  tk.barrierAfter = true;
  return nullptr;
}

// ---- The table

using namespace tk4_parameter;
// Qualified because the plain names Integer and Register are the kinds of nodes brought in at the
// top, not the kinds of parameters.
constexpr uint32_t kInt = tk4_parameter::Integer, kMaybeInt = kInt | Optional, kReg = tk4_parameter::Register;

struct BuiltIn {
  const char* name;
  tk4_handler run;
  // Handed to the handler, which gives it its meaning: a position in kOperandModifiers, a field, a
  // shader type, a filler or a number of dimensions.
  uint32_t which;
  std::initializer_list<uint32_t> parameters;
};
const BuiltIn kBuiltIns[] = {
    {"len", Length, 0, {Any | WholeArray}},
    {"zeros", Fill, 0, {kInt}},
    {"zeroes", Fill, 0, {kInt}},
    {"ones", Fill, 1, {kInt}},
    {"abs", ModifyOperand, 0, {Any}},
    {"abs_lo", ModifyOperand, 1, {kReg}},
    {"abs_hi", ModifyOperand, 2, {kReg}},
    {"neg_lo", ModifyOperand, 3, {kReg}},
    {"neg_hi", ModifyOperand, 4, {kReg}},
    {"sel_lo", ModifyOperand, 5, {kReg}},
    {"sel_hi", ModifyOperand, 6, {kReg}},
    {"sel_lo_lo", ModifyOperand, 5, {kReg}},
    {"sel_lo_hi", ModifyOperand, 7, {kReg}},
    {"sel_hi_lo", ModifyOperand, 8, {kReg}},
    {"sel_hi_hi", ModifyOperand, 6, {kReg}},
    {"sext", ModifyOperand, 9, {Any}},
    {"vmcnt", WaitFor, fld::WAITS_vmcnt, {kInt}},
    {"expcnt", WaitFor, fld::WAITS_expcnt, {kInt}},
    {"lgkmcnt", WaitFor, fld::WAITS_lgkmcnt, {kInt}},
    {"hwreg", RegisterPart, 0, {kInt, kMaybeInt, kMaybeInt}},
    {"sendmsg", Message, 0, {kInt, kMaybeInt, kMaybeInt}},
    {"shader", MakeShader, 0, {Any}},
    {"set_ps", MakeShaderOfType, 0, {Any}},
    {"set_vs", MakeShaderOfType, 1, {Any}},
    {"set_gs", MakeShaderOfType, 2, {Any}},
    {"set_es", MakeShaderOfType, 3, {Any}},
    {"const", SetConstant, 0, {kReg | WholeArray, Numeric | WholeArray}},
    {"kbuf", SetConstantBuffer, 0, {kInt, kReg | WholeArray, Numeric | WholeArray}},
    {"vertex_size", SetVertexSize, 0, {kInt, kInt}},
    {"group_size", SetGroupSize, 1, {kInt}},
    {"group_size3d", SetGroupSize, 3, {kInt, kInt, kInt}},
    {"asic", SetAsic, 0, {Any}},
    {"type", SetType, 0, {kInt}},
    {"limit_threads", WarnOfNoEffect, 0, {kInt}},
    {"compute_mode", WarnOfNoEffect, 1, {kInt}},
    {"barrier_after", SetBarrierAfter, 0, {}},
};

}  // namespace

// The same node from the first mention of a name on: what refers to a function sees when it gets defined.
tk4_node* tk4_function_named(tk4_language& tk, const char* name) {
  // A reference to the entry in the map, so that the assignment below also stores the new node
  // there.
  tk4_node*& function = tk.functions[name];
  if (!function) function = tk4_one(tk, tk4::Function, nullptr);
  return function;
}

void tk4_register_function(tk4_language& tk, const char* name, tk4_node* definition) {
  tk4_node* function = tk4_function_named(tk, name);
  // A function with no definition yet holds null here. Built-in functions go through the same
  // check, so a program cannot redefine one that is registered.
  if ((*function)[0].node) tk4_error(tk, "REFUNC", "function '%s' redeclared", name);
  (*function)[0] = definition;
}

// The node holds the position in tk.natives and not an address, so it stays right when the list
// grows. The native has to be added first, as its position is taken from the new size.
void tk4_define_native(tk4_language& tk, const char* name, tk4_native native) {
  tk.natives.push_back(std::move(native));
  tk4_register_function(tk, name, tk4_one(tk, tk4::BuiltIn, uint32_t(tk.natives.size() - 1)));
}

// The three tables share one set of names; a name that appears in two of them would end in the
// REFUNC error.
void tk4_register_builtins(tk4_language& tk) {
  for (const BuiltIn& row : kBuiltIns) tk4_define_native(tk, row.name, {row.run, row.which, row.parameters});
  for (uint32_t i = 0; i < std::size(kSettings); ++i) tk4_define_native(tk, kSettings[i].name, {Set, i, {kInt}});
  for (uint32_t i = 0; i < std::size(kCounts); ++i) tk4_define_native(tk, kCounts[i].name, {SetCount, i, {kInt}});
}

}  // namespace sc
