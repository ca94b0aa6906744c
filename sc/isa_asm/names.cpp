// What names mean on a chip, and the entries of the toolkit.
//
// Names are those of listings, from the tables of sc/target: so whatever is listed can be written. Programs look
// instructions up each time they run one, all other names once, when their tree is built.
#include <string.h>
#include <strings.h>

#include <cstdio>
#include <new>

#include "sc/isa_asm/language.h"

namespace sc {

namespace {

// ---- Names

struct Numbered {
  const char* name;
  tk4_reg::Class itsClass;
  // A number is valid from 0 to count - 1, and first is added to it: v255 is a register, v256
  // isn't.
  uint32_t first, count;
};
// The kind lies above the seven bits of the index, where tk4_reg::target() and index() look for
// them. So param3 is 3 * 128 + 3 = 387, which gives target 3 and index 3 again.
constexpr uint32_t Target(tk4_reg::TargetKind kind) { return kind << 7; }
constexpr Numbered kNumbered[] = {
    {"v", tk4_reg::Vector, 0, 256},
    {"s", tk4_reg::Scalar, 0, 104},
    {"mrt", tk4_reg::Target, Target(tk4_reg::Color), 8},
    {"pos", tk4_reg::Target, Target(tk4_reg::Position), 4},
    {"param", tk4_reg::Target, Target(tk4_reg::ExportedParameter), 32},
    {"attr", tk4_reg::Target, Target(tk4_reg::Attribute), 64},
};

struct Single {
  const char* name;
  tk4_reg::Class itsClass;
  uint32_t number;
};
// For Parameter the number has the same form as a target's: p0 is 2 << 7, and target() gives 2.
// The number of a Role is a case of ResolveRole in operands.cpp, so both must change together;
// s_vs_state and s_ps_state share one.
constexpr Single kSingles[] = {
    {"off", tk4_reg::Off, 0},
    {"p10", tk4_reg::Parameter, 0 << 7},
    {"p20", tk4_reg::Parameter, 1 << 7},
    {"p0", tk4_reg::Parameter, 2 << 7},
    {"mrtz", tk4_reg::Target, Target(tk4_reg::Depth)},
    {"null", tk4_reg::Target, Target(tk4_reg::Null)},
    // Where the chip puts what a setting asks for
    {"s_scratch", tk4_reg::Role, 1},
    {"s_vs_state", tk4_reg::Role, 2},
    {"s_ps_state", tk4_reg::Role, 2},
    {"s_so_write_index", tk4_reg::Role, 3},
    {"s_so_base_offset0", tk4_reg::Role, 4},
    {"s_so_base_offset1", tk4_reg::Role, 5},
    {"s_so_base_offset2", tk4_reg::Role, 6},
    {"s_so_base_offset3", tk4_reg::Role, 7},
    {"s_offchip_lds", tk4_reg::Role, 8},
    {"s_second_offchip_lds", tk4_reg::Role, 9},
    {"s_ring_offset", tk4_reg::Role, 10},
    {"s_gs_input", tk4_reg::Role, 11},
    {"s_tg_size", tk4_reg::Role, 12},
    {"s_tf_base", tk4_reg::Role, 13},
    {"s_tgid_x", tk4_reg::Role, 14},
    {"s_tgid_y", tk4_reg::Role, 15},
    {"s_tgid_z", tk4_reg::Role, 16},
    {"s_wave_cnt", tk4_reg::Role, 17},
    {"s_global_wave_id", tk4_reg::Role, 18},
};

struct NamedNumber {
  const char* name;
  uint32_t code;
};
// Codes below 8 are columns of kConstants. Those from 0x8100 on have their value in the low byte
// and are the same on each chip: HS is 0x8104, so 4.
constexpr NamedNumber kAsicConstants[] = {
    {"ASIC_THREAD_SIZE", 1}, {"ASIC_FED_INSTRUCTIONS", 2}, {"ASIC_LEGACY_LOG", 3}, {"ASIC_LARGE_DS_READ", 4},
    {"ASIC_32BANK_LDS", 5}, {"ASIC_DEEP_LEARNING", 7},
    {"PS", 0x8100}, {"VS", 0x8101}, {"GS", 0x8102}, {"ES", 0x8103}, {"HS", 0x8104}, {"LS", 0x8105},
};
// By row of the chips, then by code.
constexpr uint8_t kConstants[][8] = {{0, 64, 1, 0, 0, 0, 0, 0},
                                     {0, 64, 0, 0, 0, 1, 0, 0},
                                     {0, 64, 0, 0, 1, 1, 0, 0},
                                     {0, 64, 0, 1, 1, 0, 0, 0},
                                     {0, 64, 0, 0, 1, 1, 0, 0}};

// NAME_SIZE and NAME_SHIFT: where packed operands have their parts.
constexpr NamedNumber kOperandFields[] = {
    {"WAITCNT_VM", fld::WAITS_vmcnt}, {"WAITCNT_VM_HI", fld::WAITS_vmcnt_hi}, {"WAITCNT_EXP", fld::WAITS_expcnt},
    {"WAITCNT_LGKM", fld::WAITS_lgkmcnt}, {"HWREG_ID", fld::HWREG_id}, {"HWREG_OFFSET", fld::HWREG_offset},
    {"HWREG_SIZE", fld::HWREG_size}, {"SENDMSG_MSG", fld::MESSAGE_id}, {"SENDMSG_GSOP", fld::MESSAGE_gs_op},
    {"SENDMSG_STREAMID", fld::MESSAGE_stream}};

// The code that the chip has under this name; -1: none.
int32_t CodeOf(const tk4_language& tk, HwNameKind kind, const char* name) {
  // Codes without a name give null and are passed over. The comparison is exact, case included,
  // and if two codes had one name, the lower would win.
  for (uint32_t code = 0; code < 256; ++code)
    if (const char* its = HwName(tk.context.asic->family, kind, code); its && !strcmp(its, name)) return code;
  return -1;
}

// The context must point into tk4_asics. The row is an index into kConstants too, so both tables
// need the same order of chips.
uint32_t RowOf(const tk4_context& context) { return uint32_t(context.asic - tk4_asics); }

// Runs something that may fail. A failure leaves the chip and the shader's settings as they were before. Programs don't
// call entries.
template <class Run>
bool Enter(tk4_language& tk, Run run) {
  // Taken before the run, to undo what a failure leaves half done: roots pushed by a run that was
  // cut short, a chip selected, settings changed.
  const size_t roots = tk.heap.roots.size();
  const tk4_asic* asic = tk.context.asic;
  const tk4_shader shader = tk.context.shader;
  bool done = false;
  try {
    run();
    done = true;
  } catch (const tk4_failure&) {
  } catch (const std::bad_alloc&) {
    // A tk4_failure has been reported where it was thrown, but this one hasn't.
    fprintf(stderr, "*E,NOMEM: out of memory\n");
  }
  if (!done) {
    tk.context.asic = asic;
    tk.context.shader = shader;
    tk.code = {};
  }
  // From here on for success and failure alike: the next entry must find no open clause, no
  // variables and no pending return. A result held in returned has to be fetched inside run, since
  // it is cleared here.
  tk.heap.roots.resize(roots);
  tk.depth = 0;
  tk.variables = tk.labelVariables = {};
  tk.code.open = tk4_no_clause;
  tk.code.generating = tk.returning = false;
  tk.returned = nullptr;
  tk.source.current = -1;
  return done;
}

}  // namespace

// Codes that are neither a stage nor a column of the table give 0.
int32_t tk4_asic_constant(const tk4_context& context, uint32_t code) {
  if (code >= 0x8100 && code < 0x8400) return code & 0xFF;
  return code < 8 ? kConstants[RowOf(context)][code] : 0;
}

void tk4_select_asic(tk4_language& tk, uint32_t row) {
  if (row >= std::size(tk4_asics)) tk4_internal_error(tk, "INTERR");
  const tk4_asic* asic = tk4_asics + row;
  // Names are resolved for the selected chip as the tree is built, so another chip would leave
  // earlier nodes with the wrong codes. To name the same chip again, or the first one, is allowed
  // even while reading.
  if (tk.source.reading && tk.asicSelected && asic != tk.context.asic)
    tk4_error(tk, "INTERR",
              "Setting ASIC %s (was previously set to %s), this changes the backend after we have already started "
              "parsing the shader, not currently supported by tk4, sorry.",
              asic->name, tk.context.asic->name);
  tk.context.asic = asic;
  tk.asicSelected = true;
}

// Gives a new node for the name, or null if nothing has it. The tables are tried in a fixed order
// and the first match wins, so a name added to an early table hides the same name in a later one.
tk4_node* tk4_named(tk4_language& tk, const char* name) {
  auto reg = [&](tk4_reg::Class itsClass, uint32_t number) {
    return tk4_one(tk, tk4::Register, tk4_reg(itsClass, number).word);
  };
  for (const Single& row : kSingles)
    if (!strcmp(row.name, name)) return reg(row.itsClass, row.number);
  for (const Numbered& row : kNumbered) {
    const size_t letters = strlen(row.name);
    char* end = nullptr;
    // The digit test comes before strtoul, which would also accept blanks and a sign. It also
    // keeps names such as s_scratch from being taken for a numbered s register.
    if (strncmp(row.name, name, letters) || name[letters] < '0' || name[letters] > '9') continue;
    const unsigned long number = strtoul(name + letters, &end, 10);
    // Neither v1x nor v300 passes here; they are looked up in the other tables and end as null. A
    // number too long for strtoul becomes its largest value, which no count admits.
    if (!*end && number < row.count) return reg(row.itsClass, row.first + uint32_t(number));
  }
  // A pair is noted by the code where it begins. How many registers it stands for is settled only
  // when an instruction takes it, in tk4_assembler::Named.
  for (HwNameKind kind : {HwNameKind::RegisterPair, HwNameKind::Register, HwNameKind::Constant})
    if (int32_t code = CodeOf(tk, kind, name); code >= 0 && code != 255) return reg(tk4_reg::Named, code);
  // These become plain integers, so a program can calculate with them, for example shift and
  // combine them into a packed operand.
  for (HwNameKind kind : {HwNameKind::HwRegister, HwNameKind::Message, HwNameKind::GsOperation})
    if (int32_t code = CodeOf(tk, kind, name); code >= 0) return tk4_int(tk, code);
  for (uint32_t row = 0; row < std::size(tk4_asics); ++row)
    if (!strcmp(tk4_asics[row].name, name)) return tk4_one(tk, tk4::Asic, row);
  for (const NamedNumber& row : kAsicConstants)
    if (!strcmp(row.name, name)) return tk4_one(tk, tk4::AsicConstant, row.code);
  for (const NamedNumber& row : kOperandFields) {
    const size_t letters = strlen(row.name);
    // One name can begin another: WAITCNT_VM_HI_SIZE matches WAITCNT_VM first, but the rest,
    // _HI_SIZE, is neither ending, and the loop goes on to the row of WAITCNT_VM_HI.
    if (strncmp(row.name, name, letters)) continue;
    const fld::Field field = fld::Field(row.code);
    if (!strcmp(name + letters, "_SIZE")) return tk4_int(tk, HwWidth(tk.context.asic->family, field));
    if (!strcmp(name + letters, "_SHIFT")) return tk4_int(tk, HwFirstBit(tk.context.asic->family, field));
  }
  return nullptr;
}

tk4_node* tk4_format_named(tk4_language& tk, const char* name) {
  // Marks a number format, so that it can be told from a data format with the same code. Codes are
  // below 256 and leave these bits free.
  constexpr uint32_t kNumberFormat = 3 << 16;
  if (int32_t code = CodeOf(tk, HwNameKind::DataFormat, name); code >= 0) return tk4_int(tk, code);
  if (int32_t code = CodeOf(tk, HwNameKind::NumberFormat, name); code >= 0) return tk4_int(tk, code | kNumberFormat);
  return nullptr;
}

// ---- Contexts and entries

tk4_language::tk4_language(tk4_context& c) : context(c) {
  instructions.reserve(hw::Count);
  // Entry 0 is left out, and hidden instructions can't be written by name.
  for (uint32_t i = 1; i < hw::Count; ++i)
    if (!kHwInsts[i].hidden) instructions.emplace(kHwInsts[i].name, hw::Inst(i));
  tk4_register_builtins(*this);
}

tk4_language& tk4_context::language() {
  if (!language_) language_.reset(new tk4_language(*this));
  return *language_;
}

// Like a program's asic(): once a source is being read, it is too late for another chip.
bool tk4_context::set_asic(const char* name) {
  tk4_language& tk = language();
  return Enter(tk, [&] {
    // Upper and lower case are alike here, while tk4_named wants the exact name. The return leaves
    // the lambda, so the error below is reached only if no row matches.
    for (uint32_t row = 0; row < std::size(tk4_asics); ++row)
      if (!strcasecmp(tk4_asics[row].name, name)) return tk4_select_asic(tk, row);
    tk4_error(tk, "TKASIC", "unknown ASIC '%s' specified", name);
  });
}

tk4_node* tk4_make_shader(tk4_context& context, tk4_node* value) {
  tk4_language& tk = context.language();
  tk4_node* shader = nullptr;
  // After a failure the result is null, since the assignment wasn't reached.
  Enter(tk, [&] { shader = tk4_generate_shader(tk, value); });
  return shader;
}

bool tk4_run(tk4_context& context, tk4_node* statement, tk4_node** value) {
  tk4_language& tk = context.language();
  return Enter(tk, [&] {
    tk4_roots roots(tk.heap);
    // The tree is kept as a root while it runs, as its nodes must outlive whatever the run
    // allocates.
    roots.Push(statement);
    tk4_node* result = tk4_exec_stmt(tk, statement);
    // Read before Enter clears both fields. A statement that ended in a return gives the returned
    // value, any other its own result; on failure the caller's value isn't touched.
    if (value) *value = tk.returning ? tk.returned : result;
  });
}

bool tk4_define(tk4_context& context, const char* name, tk4_node* function) {
  tk4_language& tk = context.language();
  return Enter(tk, [&] {
    // Only the first definition gets the name, even if the array holds more.
    if (!function || function->kind != tk4::Function || !function->count) tk4_internal_error(tk, "INT011");
    tk4_register_function(tk, name, (*function)[0].node);
  });
}

}  // namespace sc
