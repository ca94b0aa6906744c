// Calls of a function that the client chooses when the program starts: for each use of an interface it names a table,
// and the call says which function of the table it wants.
//
//     dcl_function_table_id(0) = {10, 11}        switch cb4098[2 + r0.x]
//     dcl_function_table_id(1) = {20, 21}          case 0  call 11  break
//     dcl_interface_ptr_id(2)… = {0, 1}            case 1  call 21  break
//     fcall_id(2) r0.x, 1                        endswitch
#include "sc/core/hash_table.h"
#include "sc/decode/branches.h"
#include "sc/decode/instruction.h"
#include "sc/target/hw_limits.h"

namespace sc {

using namespace il;

namespace {

constexpr uint32_t kRegister = RegisterTypeBits(reg::r) | 64998, kLiterals = RegisterTypeBits(reg::l) | 40000;
constexpr uint64_t kMostCalls = 1 << 16;

struct Numbers {
  const uint32_t* first;
  uint32_t count;
};

}  // namespace

ILWords ReplaceTableCalls(ILWords program, Compiler* compiler) {
  Arena* arena = compiler->compileArena();
  HashMap<uint32_t, Numbers*, IntTraits> tables(arena, 16), interfaces(arena, 16);
  auto find = [&](const auto& map, uint32_t id) {
    const Numbers* found = map.Lookup(id);
    if (!found) compiler->FatalError(SCFatalProgram);
    return *found;
  };
  const uint32_t *begin = program.il + 2, *end = program.il + program.count;
  const auto forEach = [&](auto&& act) {
    for (const uint32_t *at = begin, *after; at != end; at = after) {
      after = SkipInstruction(at, end);
      act(at, after);
    }
  };

  auto& code = *new (arena) ILText(arena);
  const auto add = [&](std::initializer_list<uint32_t> words) {
    for (uint32_t word : words) code.PushBack(word);
  };
  add({program.il[0], program.il[1]});
  forEach([&](const uint32_t* at, const uint32_t* after) {
    const uint32_t opcode = OpcodeOf(*at), id = ControlOf(*at);
    constexpr uint32_t kInterfaces = 0x1FFF;  // another bit tells whether the client may change its mind
    if (opcode == IL_dcl_function_table) tables.SetPair(id, new (arena) Numbers{at + 2, uint32_t(after - at - 2)});
    if (opcode == IL_dcl_interface_ptr)
      interfaces.SetPair(id & kInterfaces, new (arena) Numbers{at + 4, uint32_t(after - at - 4)});
    if (opcode == IL_fcall) add({IL_dcl_literal, kLiterals + id, id, id, id, id});
  });

  uint64_t calls = 0;
  forEach([&](const uint32_t* at, const uint32_t* after) {
    if (OpcodeOf(*at) != IL_fcall) return code.Copy(program, at, after);
    const uint32_t id = ControlOf(*at), slot = after[-1];
    constexpr uint32_t kByRegister = uint32_t(Relative::Register) << 23;
    code.PushBack(IL_iadd, program.PlaceOf(at));
    add({kRegister, kLiterals + id});
    while (++at != after - 1) code.PushBack(*at);
    add({IL_mov, kRegister, RegisterTypeBits(reg::cb) | kByRegister | HwLimits::GetInterfaceConstBufferId, kRegister});
    add({IL_switch, kRegister});
    const Numbers choice = find(interfaces, id);
    if ((calls += choice.count) > kMostCalls) compiler->FatalError(SCFatalProgram);
    for (uint32_t i = 0; i < choice.count; ++i) {
      const Numbers functions = find(tables, choice.first[i]);
      if (slot >= functions.count) compiler->FatalError(SCFatalProgram);
      add({IL_case, choice.first[i], IL_call, functions.first[slot], IL_break});
    }
    add({IL_endswitch});
  });
  return code.Program();
}

}  // namespace sc
