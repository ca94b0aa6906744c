// What the parser and the translator both ask about assembly: its registers, and its operands by name.
#pragma once
#include <string>
#include "frontend/il/stmt.h"

namespace fe {

// A register's code, as records hold it: "ax", "eax" and "0" have the same.
enum asm_register : uint8_t { reg_none = 0, reg_bp = 8, reg_sp = 9, reg_flags = 50 };
uint8_t asm_register_code(const char* name);             // reg_none: there is no such register
const char* asm_register_name(uint8_t code);             // the usual one, "ax"

// The letters that let an operand be in a register; arrays are pointers there.
constexpr char kAsmRegisterLetters[] = "rgXqQRabcdSDAtufxyYlk";

// The number by which a text means the operand [name]; -1: there is none.
int asm_operand_number(const il_asm_entry* entry, const std::string& name);

} // namespace fe
