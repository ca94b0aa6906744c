// The vocabulary of the IL: opcode words of the text, modifiers, register prefixes, and one row for
// each opcode of the binary tokens. All of it is constant data, made from the .def files beside this
// header; add a word or an opcode there.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>
#include "sc/il/token_class.h"

namespace sc::il {

// ---- Modifiers ----

using ModifierSet = uint64_t;      // one bit for each modifier word, or for each group of rival words

namespace mod {                    // mod::_id, mod::_cached, ...
#define XLT_MODIFIER(word, bit) constexpr ModifierSet word = ModifierSet(1) << bit;
#include "sc/il/modifiers.def"
#undef XLT_MODIFIER
constexpr ModifierSet _cmpval = ModifierSet(1) << 11;   // only `cmp` has the field; its word isn't checked
}

// Where they stand in the extended word that accesses have.
enum class AccessForm : uint8_t { Image, Uav, Srv };
struct AccessModifier {
  std::string_view word;
  TokenClass       token;
  int8_t           bits[3];        // by AccessForm: the first one; -1: none
  bool             isFlag;
};
constexpr AccessModifier kAccessModifiers[] = {
#define XLT_FLAG(word, token, image, uav, srv) {#word, token, {image, uav, srv}, true},
#define XLT_PLACED(word, token, image, uav, srv) {#word, token, {image, uav, srv}, false},
#include "sc/il/access_modifiers.def"
#undef XLT_FLAG
#undef XLT_PLACED
};
constexpr int FirstBit(TokenClass token, AccessForm access) {
  for (const AccessModifier& modifier : kAccessModifiers)
    if (modifier.token == token) return modifier.bits[int(access)];
  return -1;
}
constexpr uint32_t FlagOf(TokenClass token, AccessForm access) { return 1u << FirstBit(token, access); }

// ---- Opcode words of the text ----

struct OpcodeWord {
  std::string_view name;           // ends with a NUL
  uint32_t    il_token;            // IL opcode in bits 0-15, control bits that the word fixes above
  TokenClass  parser_class;
  ModifierSet required;
  ModifierSet allowed;
};

constexpr size_t kOpcodeWords = 0
#define XLT_OPCODE(name, token, cls, group) + 1
#include "sc/il/opcode_words.def"
#undef XLT_OPCODE
    ;
extern const OpcodeWord xlt_opcode_table[kOpcodeWords];

// ---- Opcodes of the binary tokens ----

enum IlOpcode : uint32_t {                  // IL_mov, IL_uav_raw_load, ...
#define IL_OPCODE(value, name, ...) IL_##name = value,
#include "sc/il/opcodes.def"
#undef IL_OPCODE
  kOpcodeCount
};

// Which words follow the opcode token, before the operands; layout.h reads them.
enum class Layout : uint8_t {
  None,              // no such opcode
  Plain,             // extended words as bits 31 and 30 of the token say
  Bare,              // none: the token's high bits are control bits
  Uav, Srv, Image, SampleInfo, BufferInfo,
  Comment, ConstantBuffer, Counted, List, MacroCall, SetDescriptor, Vertices,
};

enum OpcodeProperty : uint32_t {
  FETCH4   = 1 << 0,  PACKED = 1 << 1,                       // image reads that gather; packed results
  RAW      = 1 << 2,  STRUCT = 1 << 3,   TYPED   = 1 << 4,   // UAV loads and stores
  ATOMIC   = 1 << 5,  FATOMIC = 1 << 6,                      // UAV atomics, and those on floats
  CACHE    = 1 << 7,  ALIGN  = 1 << 8,   A16     = 1 << 9,   // take "_cached" and its kind, "_aligned", ...
  D16      = 1 << 10, G16    = 1 << 11,  SCAN    = 1 << 12,  // SCAN: a scan over the wave, takes "_inclusive"
  NOEXPAND = 1 << 13,                                        // refused in programs with macros
  DECLARATION = 1 << 14,                                     // does nothing where it stands, but holds for the function
  WRITES   = 1 << 15,                                        // changes memory that others see, the group's too
  CALL     = 1 << 16,                                        // of the function that its word names, if its condition holds
};

enum class Value : char { None = '-', Float = 'f', Double = 'd', Half = 'h', Int = 'i', Short = 's', Long = 'l' };

struct OpcodeRow {
  std::string_view name;           // ends with a NUL
  Layout      layout;
  uint8_t     dsts, srcs, data;    // operands of the plain form, and the data words after them
  int8_t      depthBefore, depthAfter;
  char        gives, takes[4];
  uint32_t    properties;
};

struct OpcodeTable {
  OpcodeRow rows[kOpcodeCount];
  uint16_t  words[kOpcodeCount];   // row of xlt_opcode_table + 1
};
extern const OpcodeTable kOpcodeTable;

// The row of an opcode; one without a layout for numbers that name none.
inline const OpcodeRow& GetOpcodeRow(uint32_t opcode) { return kOpcodeTable.rows[opcode < kOpcodeCount ? opcode : 0]; }
inline Value ResultOf(uint32_t opcode) { return Value(GetOpcodeRow(opcode).gives); }
inline Value SourceOf(uint32_t opcode, uint32_t i) {
  const char* takes = GetOpcodeRow(opcode).takes;
  while (i && takes[1]) ++takes, --i;
  return Value(*takes);
}
inline bool HasProperty(uint32_t opcode, uint32_t any) { return (GetOpcodeRow(opcode).properties & any) != 0; }

// The row of xlt_opcode_table whose whole token is this opcode (the last one where words share it), or -1.
inline int OpcodeWordOf(uint32_t opcode) { return opcode < kOpcodeCount ? kOpcodeTable.words[opcode] - 1 : -1; }

inline bool IsFetch4Opcode(uint32_t opcode)         { return HasProperty(opcode, FETCH4); }
inline bool IsPackedFetchOpcode(uint32_t opcode)    { return HasProperty(opcode, PACKED); }
inline bool IsUavStructOpcode(uint32_t opcode)      { return HasProperty(opcode, STRUCT); }
inline bool IsUavTypedOpcode(uint32_t opcode)       { return HasProperty(opcode, TYPED); }
inline bool IsUavRawOrStructOpcode(uint32_t opcode) { return HasProperty(opcode, RAW | STRUCT); }
inline bool IsUavLoadStoreOpcode(uint32_t opcode)   { return HasProperty(opcode, RAW | STRUCT | TYPED); }
inline bool IsUavOpcode(uint32_t token)             { return GetOpcodeRow(token & 0xffff).layout == Layout::Uav; }

}  // namespace sc::il
