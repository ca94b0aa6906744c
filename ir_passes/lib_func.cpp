/*
 * A table row gives a built-in function's name, the positions of the one or two parameters that
 * tell its overloads apart (the leads), and how the other parameters follow from them. Reading a
 * name, or describing a call by its types, fills a descriptor with just id, prefix and leads.
 * Writing goes back through the same row: makeParam derives the parameters one after another, for
 * the Itanium name as for the LLVM function type. The functions at the end use both to find or
 * declare the function in a module. The tables are tied together by position, so the order of
 * their rows matters.
 */
#include "ir_passes/lib_func.h"

#include <llvm/ADT/StringSwitch.h>
#include <llvm/ADT/Triple.h>
#include <llvm/IR/DerivedTypes.h>
#include <llvm/IR/Module.h>

#include <algorithm>

#include "common/object_types.h"
#include "common/rows_by_name.h"

using namespace llvm;

namespace {

// ---- The rules

// How a parameter's type follows from the lead at its position, or else the first lead.
enum Kind : uint8_t {
  // Has to stay the first, with value 0: a row that lists fewer than five kinds has its rest
  // filled with zeros, and mangle tests the first kind as a truth value.
  NoParam,
  Hidden,  // the function has it, but names and types end before it
  Event,
  Events,  // a pointer to one of them
  Image3d,
  Int,
  Float4,
  Int4,
  Sampler,
  Size,
  Uint,
  Uint4,
  Lead,
  Flags,        // the lead, an int whatever its sign: compilers differ in how they declare them
  ConstLead,
  VolatileLead,
  OtherMemory,  // const, in global memory when the lead is in local memory, and the other way round
  Coordinates,  // of the lead, an image
  // What the lead points to, as a value: float4 when the lead is a pointer to float4.
  Pointee,
  // An int vector as long as the lead: int4 for float4. A pointer stays a pointer.
  IntLike,
  UnsignedLike,
  UintLike,
  // The lead's element type in a vector of two, whatever the lead's own size. The four below do
  // the same for their sizes.
  Pointee2,
  Pointee3,
  Pointee4,
  Pointee8,
  Pointee16,
};

// Positions count from 1 so that 0 can mean "no lead"; the array of parameters counts from 0,
// hence the +1 and -1 wherever the two meet.
struct LibFuncRule {
  StringLiteral name;
  uint8_t leads[2];  // their positions, from 1; 0: none
  Kind parameters[5];

  unsigned leadCount() const { return (leads[0] != 0) + (leads[1] != 0); }
};

// The comma belongs to the macro, so rows can follow each other with nothing between them, both in
// the .def file and in kAlternatives.
#define LIB_FUNC(name, lead1, lead2, ...) {#name, {lead1, lead2}, {__VA_ARGS__}},
// Indexed by LibFunc. The enum is made from the same .def file with `none` in front, and the
// nameless row keeps its place here; without it every id would find its neighbour's rule.
constexpr LibFuncRule kRules[] = {
    {"", {}, {}},
#include "ir_passes/lib_func.def"
};

// Overloads with fewer leads: images read without a sampler, barriers without a scope.
constexpr LibFuncRule kAlternatives[] = {
    LIB_FUNC(read_imagef, 1, 0, Lead, Coordinates) LIB_FUNC(read_imagei, 1, 0, Lead, Coordinates)
        LIB_FUNC(read_imageui, 1, 0, Lead, Coordinates) LIB_FUNC(sub_group_barrier, 1, 0, Flags)
            LIB_FUNC(work_group_barrier, 1, 0, Flags)};
#undef LIB_FUNC

const LibFuncRule& mainRule(LibFunc id) { return kRules[unsigned(id)]; }

// Searched by name, as these rows have no ids of their own. Most functions have no second overload
// and give null.
const LibFuncRule* alternativeRule(LibFunc id) {
  for (const LibFuncRule& rule : kAlternatives)
    if (rule.name == mainRule(id).name) return &rule;
  return nullptr;
}

// The overload that has as many leads. Null: none.
const LibFuncRule* findLibFuncRule(const LibFuncDescriptor& f) {
  // Leads are counted by their types: one that parsing left out still has LF_NONE.
  const unsigned leads = (f.leads[0].type != LF_NONE) + (f.leads[1].type != LF_NONE);
  if (mainRule(f.id).leadCount() == leads) return &mainRule(f.id);
  const LibFuncRule* other = alternativeRule(f.id);
  return other && other->leadCount() == leads ? other : nullptr;
}

// Works out one parameter from its kind and the lead it follows. A result of type LF_NONE ends the
// list of parameters, which is why NoParam and Hidden are the same here.
LibFuncParam makeParam(Kind kind, LibFuncParam lead, bool is64Bit) {
  const auto pointee = [&](uint8_t size) { return LibFuncParam{lead.type, size, 0}; };
  switch (kind) {
    case NoParam:
    case Hidden: return {};
    case Event: return {LF_EVENT};
    case Events: return {LF_EVENT, 1, 1};
    case Image3d: return {LF_IMAGE3D};
    case Int: return {LF_I32};
    case Float4: return {LF_F32, 4};
    case Int4: return {LF_I32, 4};
    case Sampler: return {LF_SAMPLER};
    case Size: return {is64Bit ? LF_U64 : LF_U32};
    case Uint: return {LF_U32};
    case Uint4: return {LF_U32, 4};
    case Lead:
    case Flags: return lead;
    case ConstLead: lead.qualifiers |= LF_CONST; return lead;
    case VolatileLead: lead.qualifiers |= LF_VOLATILE; return lead;
    // The low digit of the qualifiers is the address space + 1, so 2 is global and 4 is local. A
    // pointer to global memory (2) becomes 4 | 16 = 20, const local. Other address spaces stay as
    // they are and get const.
    case OtherMemory: {
      const uint8_t space = lead.qualifiers & LF_SPACE_MASK;
      lead.qualifiers = (space == 2 ? 4 : space == 4 ? 2 : lead.qualifiers) | LF_CONST;
      return lead;
    }
    // One int for each dimension, and one more for the layer of an array: int2 for a 1D array.
    // Where that makes three, OpenCL takes an int4. A lead that is no image gives an int vector of
    // its own length.
    case Coordinates:
      switch (lead.type) {
        case LF_IMAGE1D:
        case LF_IMAGE1D_BUFFER: return {LF_I32};
        case LF_IMAGE1D_ARRAY:
        case LF_IMAGE2D:
        case LF_IMAGE2D_DEPTH: return {LF_I32, 2};
        case LF_IMAGE2D_ARRAY:
        case LF_IMAGE2D_ARRAY_DEPTH:
        case LF_IMAGE3D: return {LF_I32, 4};
        default: return {LF_I32, lead.vectorSize};
      }
    case Pointee: return pointee(lead.vectorSize);
    case IntLike: lead.type = LF_I32; return lead;
    // Setting both bits of the high digit turns signed, and floating point too, into unsigned of
    // the same width, since the low digit holds the size: LF_I32 0x23 and LF_F32 0x13 both become
    // LF_U32 0x33.
    case UnsignedLike: lead.type = LibFuncType(lead.type | 0x30); return lead;
    case UintLike: lead.type = LF_U32; return lead;
    case Pointee2: return pointee(2);
    case Pointee3: return pointee(3);
    case Pointee4: return pointee(4);
    case Pointee8: return pointee(8);
    case Pointee16: return pointee(16);
  }
  return {};
}

// Calls visit for each parameter of f, in order.
template <class Visit>
void forEachParam(const LibFuncDescriptor& f, const LibFuncRule& rule, bool is64Bit, Visit visit) {
  // The second lead is used just at its own position, the first everywhere else. With one lead,
  // leads[1] is 0 and i + 1 never equals it.
  for (unsigned i = 0; i < 5; ++i) {
    const LibFuncParam param = makeParam(rule.parameters[i], f.leads[i + 1 == rule.leads[1]], is64Bit);
    if (param.type == LF_NONE) return;
    visit(param);
  }
}

// ---- Words

constexpr struct {
  // Used both ways: reading takes the first row whose word the text begins with, writing looks a
  // row up by type. Every LibFuncType but LF_NONE needs a row, because mangle uses the row it
  // finds without a test.
  LibFuncType type;
  StringLiteral underscore, itanium;
} kTypes[] = {
    {LF_F16, "f16", "Dh"},
    {LF_F32, "f32", "f"},
    {LF_F64, "f64", "d"},
    {LF_I8, "i8", "c"},
    {LF_I16, "i16", "s"},
    {LF_I32, "i32", "i"},
    {LF_I64, "i64", "l"},
    {LF_U8, "u8", "h"},
    {LF_U16, "u16", "t"},
    {LF_U32, "u32", "j"},
    {LF_U64, "u64", "m"},
    // Longer names stand before those that they contain.
    {LF_IMAGE2D_ARRAY_DEPTH, "image2dad", "21ocl_image2darraydepth"},
    {LF_IMAGE2D_DEPTH, "image2dd", "16ocl_image2ddepth"},
    {LF_IMAGE1D_ARRAY, "image1da", "16ocl_image1darray"},
    {LF_IMAGE1D_BUFFER, "image1db", "17ocl_image1dbuffer"},
    {LF_IMAGE2D_ARRAY, "image2da", "16ocl_image2darray"},
    {LF_IMAGE1D, "image1d", "11ocl_image1d"},
    {LF_IMAGE2D, "image2d", "11ocl_image2d"},
    {LF_IMAGE3D, "image3d", "11ocl_image3d"},
    {LF_SAMPLER, "sampler", "11ocl_sampler"},
    {LF_EVENT, "event", "9ocl_event"},
    {LF_COUNTER32, "counter32", "P18opencl.counter32_t"},
    {LF_COUNTER64, "counter64", "P18opencl.counter64_t"},
};

// In the order of LibFuncPrefix: the index is the enum's value.
constexpr StringLiteral kPrefixes[] = {"", "native_", "half_", "hsail_", "zoril_", "qel_"};
// A letter's index + 1 is what the qualifiers hold: 'g' has index 1 and gives 2.
constexpr char kSpaces[] = "pgclrC";  // by address space; older names have "G" for "r"

// Stops at the first word that fits, so a word that begins another one must come after it.
bool consumeAny(StringRef& text, ArrayRef<StringRef> words) {
  return any_of(words, [&](StringRef word) { return text.consume_front(word); });
}

// Takes a vector size off the text, "4f32" giving 4 and leaving "f32". 1 means that there was none
// and the text is unchanged.
uint8_t consumeVectorSize(StringRef& text) {
  if (text.consume_front("16")) return 16;
  for (const char digit : {'2', '3', '4', '8'})
    if (text.consume_front(StringRef(&digit, 1))) return digit - '0';
  return 1;
}

// The names go in by the order of kRules, the empty one first, so that the row numbers in it are
// also indexes of kRules and values of LibFunc.
constexpr RowsByName kByName({
    "",
#define LIB_FUNC(name, ...) #name,
#include "ir_passes/lib_func.def"
#undef LIB_FUNC
});

// The longest name at the beginning of the text. The names are sorted: those that begin like the text are always
// neighbours, and fewer with each character.
LibFunc matchName(StringRef text) {
  const auto* first = kByName.rows.begin() + 1;  // the nameless one
  const auto* last = kByName.rows.end();
  LibFunc found = LibFunc::none;
  // With "sincos", the third character finds sin, and the sixth replaces it by sincos. A name that
  // ends at this character counts as '\0' at the next and so sorts before its longer neighbours:
  // if there is one, it is *first. What follows the name is left for the caller to judge.
  for (size_t i = 0; i < text.size() && first != last; ++i) {
    const auto at = [i](size_t row) { return i < kRules[row].name.size() ? kRules[row].name[i] : '\0'; };
    first = std::partition_point(first, last, [&](size_t row) { return at(row) < text[i]; });
    last = std::partition_point(first, last, [&](size_t row) { return at(row) == text[i]; });
    if (first != last && kRules[*first].name.size() == i + 1) found = LibFunc(*first);
  }
  return found;
}

// What may follow the names whose text counts: convert_float4_sat_rte, vload4, vstore_half4_rtz.
bool consumeSuffix(LibFunc id, StringRef& text) {
  const StringRef roundings[] = {"_rte", "_rtz", "_rtp", "_rtn"};
  if (id == LibFunc::convert) {
    // A conversion must name its type, the other parts may be missing: "_float4_sat_rte" loses
    // "_", "float", "4", "_sat" and "_rte" in this order.
    if (!text.consume_front("_")) return false;
    if (!consumeAny(text, {"char", "uchar", "short", "ushort", "int", "uint", "long", "ulong", "float", "double"}))
      return false;
    consumeVectorSize(text);
    text.consume_front("_sat");
    consumeAny(text, roundings);
    return true;
  }
  // For loads and stores the size is optional, so nothing here can fail. What is left over is seen
  // by the caller.
  consumeVectorSize(text);
  if (id == LibFunc::vstore_half || id == LibFunc::vstorea_half) consumeAny(text, roundings);
  return true;
}

}  // namespace

// ---- Reading

bool LibFuncDescriptor::parse(StringRef name) {
  *this = {};
  // The value returned is that of parseItanium; the assignment before the comma just notes the
  // encoding. When parsing fails, id, prefix or a lead may already be set, so they mean something
  // only after true.
  if (name.consume_front("_Z")) return encoding = Itanium, parseItanium(name);
  return name.consume_front("__") && parseUnderscore(name);
}

// Takes the prefix and the name off the text.
bool LibFuncDescriptor::parseName(StringRef& text) {
  // Starts at 1 because the empty prefix would fit every text and end the search.
  for (unsigned i = 1; i < std::size(kPrefixes); ++i)
    if (text.consume_front(kPrefixes[i])) {
      prefix = LibFuncPrefix(i);
      break;
    }
  id = matchName(text);
  if (id == LibFunc::none) return false;
  const StringRef start = text;
  text = text.drop_front(mainRule(id).name.size());
  // Relies on the .def file keeping the functions from convert to vstorea_half together: they are
  // the ones with a suffix.
  if (id < LibFunc::convert || id > LibFunc::vstorea_half) return true;
  if (!consumeSuffix(id, text)) return false;
  // The id alone can't give back "vload4", so the text from the name's start to the end of its
  // suffix is kept, without the prefix.
  nameText = start.drop_back(text.size()).str();
  return true;
}

// name, then "_" and a type for each lead: _4f32 is float4, _gi32 a pointer to an int in global memory.
bool LibFuncDescriptor::parseUnderscore(StringRef text) {
  if (!parseName(text)) return false;
  const LibFuncRule& rule = mainRule(id);
  const LibFuncRule* other = alternativeRule(id);
  // mangle keeps to the same rule and leaves the "__" off when there are no leads.
  if (!rule.leadCount()) return false;  // such a name is the plain one
  for (unsigned i = 0; i < 2 && rule.leads[i]; ++i) {
    LibFuncParam lead;
    // Reads one lead. "_g4f32" gives qualifiers 2 for 'g', then vector size 4, then LF_F32.
    const auto parseLead = [&] {
      if (!text.consume_front("_") || text.empty()) return false;
      if (const char* space = strchr(kSpaces, text[0] == 'G' ? 'r' : text[0])) {
        lead.qualifiers = space - kSpaces + 1;
        text = text.drop_front();
      }
      lead.vectorSize = consumeVectorSize(text);
      for (const auto& row : kTypes) {
        // For "s32", what follows the "s" is compared with "i32" without its first letter, and
        // then three characters are taken.
        const bool isSigned = row.type >= LF_I8 && row.type <= LF_I64;  // "s32" is another way to write "i32"
        if (!text.consume_front(row.underscore) &&
            !(isSigned && text.startswith("s") && text.drop_front().startswith(row.underscore.drop_front()) &&
              text.consume_front(text.take_front(row.underscore.size()))))
          continue;
        lead.type = row.type;
        return true;
      }
      return false;
    };
    // A missing lead is no error when the function's other overload has none at this position. It
    // stays LF_NONE, and findLibFuncRule later picks that overload by the count.
    if (!parseLead()) return other && !other->leads[i];
    leads[i] = lead;
  }
  return true;
}

// length, name, then every parameter up to the last lead.
bool LibFuncDescriptor::parseItanium(StringRef text) {
  unsigned length = 0;
  // consumeInteger returns true when it fails. A length of zero, or one beyond the end of the
  // text, is refused before the text is cut.
  if (text.consumeInteger(10, length) || !length || length > text.size()) return false;
  StringRef identifier = text.take_front(length);
  text = text.drop_front(length);
  if (!parseName(identifier) || !identifier.empty()) return false;

  const LibFuncRule& rule = mainRule(id);
  const LibFuncRule* other = alternativeRule(id);
  // Parameters after the last lead aren't read, since they follow from the leads. Those before it
  // must be, to get past them.
  const unsigned last = std::max(rule.leads[0], rule.leads[1]);
  LibFuncParam previous;
  for (unsigned position = 1; position <= last; ++position) {
    LibFuncParam param;
    // "PU3AS1f" gives qualifiers 1 for the pointer plus 1 for the address space, and LF_F32. K and
    // V are skipped, not stored: the rule says which parameters are const or volatile.
    const auto parseParam = [&] {
      if (text.consume_front("P")) {
        text.consume_front("K");
        text.consume_front("V");
        param.qualifiers = 1;
        if (text.startswith("U3AS") && text.size() > 4 && text[4] >= '1' && text[4] <= '5') {
          param.qualifiers += text[4] - '0';
          text = text.drop_front(5);
        }
      }
      if (text.consume_front("Dv")) {
        param.vectorSize = consumeVectorSize(text);
        if (param.vectorSize == 1 || !text.consume_front("_")) return false;
      } else if (text.consume_front("S_")) {
        param.type = previous.type;
        param.vectorSize = previous.vectorSize;
        return previous.type != LF_NONE;
      }
      for (const auto& row : kTypes)
        if (text.consume_front(row.itanium)) {
          param.type = row.type;
          return true;
        }
      return false;
    };
    // Accepted when all leads of the other overload stand before this position: they have been
    // read by then.
    if (!parseParam()) return other && std::max(other->leads[0], other->leads[1]) < position;
    for (unsigned i = 0; i < 2; ++i)
      if (rule.leads[i] == position) leads[i] = param;
    previous = param;
  }
  return true;
}

// Goes from the types of a call to the overload. Too few parameters for the last lead of the main
// rule means that the other overload is tried.
bool LibFuncDescriptor::describe(StringRef name, ArrayRef<LibFuncParam> parameters) {
  *this = {};
  if (!parseName(name) || !name.empty()) return false;
  const LibFuncRule* rule = &mainRule(id);
  if (std::max(rule->leads[0], rule->leads[1]) > parameters.size()) rule = alternativeRule(id);
  if (!rule || std::max(rule->leads[0], rule->leads[1]) > parameters.size()) return false;
  for (unsigned i = 0; i < 2; ++i) {
    if (!rule->leads[i]) continue;
    leads[i] = parameters[rule->leads[i] - 1];
    if (leads[i].type == LF_NONE) return false;
    // Makes flags given as uint lead to the same name as flags given as int.
    if (rule->parameters[rule->leads[i] - 1] == Flags) leads[i].type = LF_I32;
    // The search for a vector is for a single scalar lead. In smoothstep(float, float, float4) the
    // lead is a float, the third parameter is of kind Lead with the same element type, and so the
    // lead becomes float4. Two leads, vectors and pointers already say what is meant.
    if (rule->leadCount() > 1 || leads[i].vectorSize > 1 || leads[i].qualifiers) continue;
    for (unsigned k = 0; k < parameters.size() && k < 5; ++k)
      if (rule->parameters[k] == Lead && parameters[k].type == leads[i].type && !parameters[k].qualifiers)
        leads[i].vectorSize = std::max(leads[i].vectorSize, parameters[k].vectorSize);
  }
  return true;
}

// `parameter` counts from 0. After describe has widened the lead, this tells which scalar
// arguments have to become vectors: for the smoothstep above, the first two as well. Pointers to
// vectors don't count. The size of size_t has no effect, as it is a scalar.
bool LibFuncDescriptor::takesVector(unsigned parameter) const {
  const LibFuncRule* rule = findLibFuncRule(*this);
  if (!rule || parameter > 4) return false;
  const LibFuncParam param = makeParam(rule->parameters[parameter], leads[parameter + 1 == rule->leads[1]], false);
  return param.vectorSize > 1 && !param.qualifiers;
}

// ---- Writing

std::string LibFuncDescriptor::getName() const {
  // nameText goes before the id. Whoever changes the id of a parsed vload4 must clear it too, or
  // start from the constructor that takes `like`, which leaves it empty.
  if (id == LibFunc::none) return {};
  return (kPrefixes[unsigned(prefix)] + (nameText.empty() ? StringRef(mainRule(id).name) : StringRef(nameText))).str();
}

// The opposite of parse. An empty result also comes from leads whose number fits neither overload.
std::string LibFuncDescriptor::mangle(LibFuncMangleOptions options) const {
  const LibFuncRule* rule = findLibFuncRule(*this);
  if (id == LibFunc::none || !rule || encoding > Itanium) return {};
  const auto rowOf = [](LibFuncType type) {
    return find_if(kTypes, [&](const auto& row) { return row.type == type; });
  };
  const std::string name = getName();

  // A sqrt whose lead is float4 becomes "__sqrt_4f32"; a lead with qualifiers 2 and type LF_I32
  // adds "_gi32".
  if (encoding == Underscore) {
    std::string text = (rule->leadCount() ? "__" : "") + name;
    for (const LibFuncParam& lead : leads) {
      if (lead.type == LF_NONE) continue;
      text += '_';
      if (lead.qualifiers) text += kSpaces[(lead.qualifiers & LF_SPACE_MASK) - 1];
      if (lead.vectorSize > 1) text += std::to_string(lead.vectorSize);
      text += rowOf(lead.type)->underscore;
    }
    return text;
  }

  // The length covers the prefix: "_Z10native_sinf".
  std::string text = "_Z" + std::to_string(name.size()) + name;
  SmallVector<LibFuncParam, 4> known;  // what "S_" and "S0_" stand for
  forEachParam(*this, *rule, options.is64Bit, [&](const LibFuncParam& param) {
    if (param.qualifiers) {
      text += 'P';
      if (param.qualifiers & LF_CONST) text += 'K';
      if (param.qualifiers & LF_VOLATILE) text += 'V';
      const unsigned space = (param.qualifiers & LF_SPACE_MASK) - 1;
      if (options.hasAddressSpaces && space) text += "U3AS" + std::to_string(space);
    }
    // Compared without qualifiers, so a pointer to float4 after a float4 is written "PS_".
    const auto* seen = find_if(known, [&](const LibFuncParam& k) {
      return param.type == k.type && param.vectorSize == k.vectorSize;
    });
    if (seen != known.end()) {
      // The first known type is "S_", the second "S0_", the third "S1_", hence the -1.
      text += seen == known.begin() ? "S_" : "S" + std::to_string(seen - known.begin() - 1) + "_";
      return;
    }
    if (param.vectorSize > 1) text += "Dv" + std::to_string(param.vectorSize) + "_";
    text += rowOf(param.type)->itanium;
    // Itanium doesn't abbreviate its one-letter types, so just vectors and named types are
    // remembered. For float4, smoothstep becomes "_Z10smoothstepDv4_fS_S_".
    if (param.vectorSize > 1 || param.type >= LF_IMAGE1D_ARRAY) known.push_back(param);
  });
  // Itanium's mark for an empty parameter list. A function whose first parameter is hidden doesn't
  // get it.
  if (known.empty() && !rule->parameters[0]) text += 'v';
  return text;
}

// Counts hidden parameters too, as the search goes on to NoParam. It can therefore be more than
// the function type has, where Hidden ends the list.
unsigned LibFuncDescriptor::getNumArgs() const {
  const LibFuncRule* rule = findLibFuncRule(*this);
  if (!rule) return 0;
  return std::find(rule->parameters, std::end(rule->parameters), NoParam) - rule->parameters;
}

// ---- Functions

namespace {

Type* typeOf(const LibFuncParam& param, LLVMContext& context, LibFuncMangleOptions options) {
  const auto pointerTo = [&](StringRef name) {
    // Looked up first, because LLVM would give a second structure of that name a changed name, and
    // the types would no longer be equal.
    StructType* type = StructType::getTypeByName(context, name);
    return (type ? type : StructType::create(context, name))->getPointerTo();
  };
  Type* type = nullptr;
  switch (param.type) {
    case LF_NONE: return nullptr;
    case LF_F16: type = Type::getHalfTy(context); break;
    case LF_F32: type = Type::getFloatTy(context); break;
    case LF_F64: type = Type::getDoubleTy(context); break;
    case LF_SAMPLER: type = pointerTo("ocl_sampler"); break;
    case LF_EVENT: type = pointerTo("ocl_event"); break;
    default:
      // Images and counters share one opaque structure. For integers the low digit gives the
      // width: LF_I32 has 3, and 8 << 2 is 32.
      if (param.type >= LF_IMAGE1D_ARRAY) type = pointerTo("ocl_image");
      else type = Type::getIntNTy(context, 8u << ((param.type & 15) - 1));
  }
  if (param.vectorSize > 1) type = FixedVectorType::get(type, param.vectorSize);
  if (!param.qualifiers) return type;
  // Events and samplers are pointers already, so with qualifiers they become pointers to pointers.
  // Without address spaces in the target, all of these are in 0.
  return type->getPointerTo(options.hasAddressSpaces ? (param.qualifiers & LF_SPACE_MASK) - 1 : 0);
}

}  // namespace

FunctionType* LibFuncDescriptor::getFunctionType(Module& module, LibFuncMangleOptions options) const {
  const LibFuncRule* rule = findLibFuncRule(*this);
  if (id == LibFunc::none || !rule) return nullptr;
  SmallVector<Type*, 5> types;
  forEachParam(*this, *rule, options.is64Bit,
               [&](const LibFuncParam& param) { types.push_back(typeOf(param, module.getContext(), options)); });
  // The result takes the type of the first lead. That of sincos is a pointer, while the function
  // returns the value, so the pointer is taken off. Without leads there is no result type, and the
  // caller gets null.
  LibFuncParam result = leads[0];
  if (id == LibFunc::sincos) result.qualifiers = 0;
  Type* resultType = typeOf(result, module.getContext(), options);
  return resultType ? FunctionType::get(resultType, types, false) : nullptr;
}

// A structure that is neither an image nor a counter gives LF_NONE, which describe refuses as a
// lead.
static LibFuncType objectTypeOf(const StructType& type) {
  if (!type.hasName()) return LF_NONE;
  const std::string_view name = objectTypeName(type.getName());
  return StringSwitch<LibFuncType>({name.data(), name.size()})
      .Case("image1d_t", LF_IMAGE1D)
      .Case("image1d_array_t", LF_IMAGE1D_ARRAY)
      .Case("image1d_buffer_t", LF_IMAGE1D_BUFFER)
      .Case("image2d_t", LF_IMAGE2D)
      .Case("image2d_array_t", LF_IMAGE2D_ARRAY)
      .Case("image3d_t", LF_IMAGE3D)
      .Case("image2d_depth_t", LF_IMAGE2D_DEPTH)
      .Case("image2d_array_depth_t", LF_IMAGE2D_ARRAY_DEPTH)
      .Case("counter32_t", LF_COUNTER32)
      .Case("counter64_t", LF_COUNTER64)
      .Default(LF_NONE);
}

// LLVM's integers have no sign, so the caller has to say which it is.
LibFuncParam libFuncParamOf(Type* type, bool isUnsigned) {
  LibFuncParam param;
  if (type->isPointerTy()) {
    const unsigned space = type->getPointerAddressSpace();
    type = type->getNonOpaquePointerElementType();
    // Such a pointer is the object itself, not a pointer parameter: it gets no qualifiers, and its
    // address space is dropped.
    if (auto* structure = dyn_cast<StructType>(type)) return {objectTypeOf(*structure)};
    // sizeof counts the terminating zero, so the spaces 0 to 5 pass: those that have a letter.
    if (space >= sizeof kSpaces - 1) return {};
    param.qualifiers = space + 1;
  }
  if (auto* vector = dyn_cast<FixedVectorType>(type)) {
    if (vector->getNumElements() > 16) return {};
    param.vectorSize = vector->getNumElements();
    type = vector->getElementType();
  }
  // An i32 gives 0x20 + 5 - 2 = 0x23, LF_I32, or 0x33 when unsigned. i1 and odd widths leave
  // LF_NONE.
  if (type->isHalfTy()) param.type = LF_F16;
  else if (type->isFloatTy()) param.type = LF_F32;
  else if (type->isDoubleTy()) param.type = LF_F64;
  else if (type->isIntegerTy() && isPowerOf2_32(type->getIntegerBitWidth()) && type->getIntegerBitWidth() >= 8 &&
           type->getIntegerBitWidth() <= 64)
    param.type = LibFuncType((isUnsigned ? 0x30 : 0x20) + Log2_32(type->getIntegerBitWidth()) - 2);
  return param;
}

// On x86, 32 or 64 bits, all pointers are in address space 0 and the names don't mention one.
LibFuncMangleOptions getLibFuncMangleOptions(const Module& module) {
  return {module.getDataLayout().getPointerSize(0) == 8, !Triple(module.getTargetTriple()).isX86()};
}

// A mere declaration isn't enough here, and the body must have the hidden parameters as well,
// since getNumArgs counts them.
Function* getLibFunction(Module& module, const LibFuncDescriptor& descriptor) {
  Function* function = module.getFunction(descriptor.mangle(getLibFuncMangleOptions(module)));
  const bool fits = function && !function->isDeclaration() && !function->isVarArg() &&
                    function->arg_size() == descriptor.getNumArgs();
  return fits ? function : nullptr;
}

Function* getOrInsertLibFunction(Module& module, const LibFuncDescriptor& descriptor) {
  if (Function* function = getLibFunction(module, descriptor)) return function;
  const LibFuncMangleOptions options = getLibFuncMangleOptions(module);
  FunctionType* type = descriptor.getFunctionType(module, options);
  const std::string name = descriptor.mangle(options);
  if (!type || name.empty()) return nullptr;
  // Has to be asked before the next line, which creates the name.
  const bool isNew = !module.getNamedValue(name);
  auto* function = dyn_cast<Function>(module.getOrInsertFunction(name, type).getCallee());
  // With another type under that name, LLVM returns a cast of it, and a variable isn't a function
  // either: both end here.
  if (!function) return nullptr;
  // A function with a pointer may write through it, as sincos does, so it gets no attributes.
  // Images are pointers as well. A declaration that was there before keeps what it has.
  if (isNew && none_of(type->params(), [](Type* t) { return t->isPointerTy(); })) {
    function->addFnAttr(Attribute::NoUnwind);
    function->addFnAttr(descriptor.prefix == LibFuncPrefix::Hsail ? Attribute::ReadNone : Attribute::ReadOnly);
  }
  // Set on older declarations too. In LLVM a call whose convention differs from its function's is
  // undefined, so calls must take it over from the function.
  if (descriptor.encoding == LibFuncDescriptor::Itanium && options.hasAddressSpaces)
    function->setCallingConv(CallingConv::SPIR_FUNC);
  return function;
}
