// Pipes. The front end declares their functions for each type of packet; the built-in library has one for each size:
//
//     __read_pipe_gi32(p, &x)                 __read_pipe_internal_4(p, &x)
//     __read_pipe_gf32(p, id, index, &x)      __read_pipe_reserved_internal_4(p, id, index, &x)
//     a packet that is a structure            __read_pipe_internal_user(p, &x, size, alignment)
#include "frontend/types/type_test.h"
#include "translator/expr_translator.h"

using namespace fe;

static const llvm::StringRef kPipeFunctions[] = {
    "__read_pipe", "__write_pipe",
    "__reserve_read_pipe", "__reserve_write_pipe", "__commit_read_pipe", "__commit_write_pipe",
    "__work_group_reserve_read_pipe", "__work_group_reserve_write_pipe",
    "__work_group_commit_read_pipe", "__work_group_commit_write_pipe",
    "__sub_group_reserve_read_pipe", "__sub_group_reserve_write_pipe",
    "__sub_group_commit_read_pipe", "__sub_group_commit_write_pipe",
    "__get_pipe_num_packets", "__get_pipe_max_packets",
};

// Bytes of the packet that a type code stands for: 12 for "g3f32". 0: no such code.
static unsigned packetSize(llvm::StringRef code) {
  unsigned count = 1, bits;
  if (!code.consume_front("g")) return 0;
  if (llvm::isDigit(code.front()) && code.consumeInteger(10, count)) return 0;
  const char letter = code.front();
  const bool known = (letter == 'i' || letter == 'u' || letter == 'f') && !code.drop_front().getAsInteger(10, bits);
  return known ? count * bits / 8 : 0;
}

T2lExprTranslator::BuiltinResult T2lExprTranslator::pipeCall(const il_routine* routine, const il_expr_node* arguments) {
  const auto [function, code] = llvm::StringRef(routine->name).rsplit('_');
  if (!llvm::is_contained(kPipeFunctions, function)) return {};
  const bool isTransfer = function == "__read_pipe" || function == "__write_pipe";
  const bool isStruct = llvm::StringRef(routine->name).contains("struct");
  const unsigned size = isStruct ? 0 : packetSize(code);
  if (!isStruct && !size) return {};

  llvm::SmallVector<llvm::Value*, 6> values;
  for (const il_expr_node* a = arguments; a; a = a->next) values.push_back(argumentValue(a));
  const bool isReserved = isTransfer && values.size() >= 3;
  std::string name = function.str() + (isReserved ? "_reserved" : "") + "_internal_";
  name += isStruct ? "user" : std::to_string(size);
  if (isStruct) {
    const il_type* packet = skip_typerefs(arguments->type);
    if (packet->kind == tk_pointer) packet = skip_typerefs(packet->pointed_type);
    values.push_back(builder.irBuilder.getInt32(uint32_t(packet->size)));
    if (isTransfer) values.push_back(builder.irBuilder.getInt32(alignmentOf(packet)));
  }
  llvm::SmallVector<llvm::Type*, 6> types;
  for (llvm::Value* value : values) types.push_back(value->getType());
  llvm::Type* result = translator.typeConverter.getLLVMType(skip_typerefs(routine->type)->return_type);
  auto* type = llvm::FunctionType::get(result, types, false);
  return callFunction(translator.declareNamedFunction(type, name), type, values, nullptr);
}
