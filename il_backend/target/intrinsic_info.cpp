#include "il_backend/target/intrinsic_info.h"

#include <llvm/ADT/Twine.h>
#include <llvm/IR/Intrinsics.h>

#include "common/rows_by_name.h"

using namespace llvm;

namespace {

constexpr unsigned kFirst = Intrinsic::num_intrinsics;
const ZORILIntrinsicInfo::Row kRows[] = {
#define ZORIL_INTRINSIC(...) {__VA_ARGS__},
#include "il_backend/target/intrinsics.def"
#undef ZORIL_INTRINSIC
};

constexpr RowsByName kByName({
#define ZORIL_INTRINSIC(name, ...) name,
#include "il_backend/target/intrinsics.def"
#undef ZORIL_INTRINSIC
});
constexpr RowsByName kByBuiltin({
#define ZORIL_INTRINSIC(name, builtin, ...) builtin,
#include "il_backend/target/intrinsics.def"
#undef ZORIL_INTRINSIC
});

unsigned idOfRow(size_t row) { return row < std::size(kRows) ? kFirst + unsigned(row) : 0; }
unsigned idOfBuiltin(StringRef name) {
  return idOfRow(kByBuiltin.find(name, [](size_t row) { return kRows[row].builtin; }));
}

// What stands behind the last '_' of a built-in function's name, if it is a type: "_v4f32".
size_t typeSuffixLength(StringRef name) {
  const size_t at = name.rfind('_');
  if (at == StringRef::npos) return 0;
  const StringRef suffix = name.drop_front(at);
  for (const char* type : {"i32", "u32", "i64", "u64", "f32", "f64", "i8", "u8"})
    if (suffix.contains(type)) return suffix.size();
  return 0;
}

}  // namespace

const ZORILIntrinsicInfo::Row* ZORILIntrinsicInfo::rowOf(unsigned id) {
  return id >= kFirst && id - kFirst < std::size(kRows) ? &kRows[id - kFirst] : nullptr;
}
unsigned ZORILIntrinsicInfo::idOf(StringRef name) {
  return idOfRow(kByName.find(name, [](size_t row) { return kRows[row].name; }));
}

std::string ZORILIntrinsicInfo::getName(unsigned id, Type**, unsigned) const {
  const Row* row = rowOf(id);
  return row ? ("llvm.ZORIL." + row->name).str() : "";
}

unsigned ZORILIntrinsicInfo::lookupName(const char* text, unsigned length) const {
  const StringRef name(text, length);
  if (length >= 6 && name[5] == 'Z' && name.drop_front(5).startswith("ZORIL.")) {
    // A short name takes a longer one for itself and a type.
    const StringRef rest = name.drop_front(11);
    for (size_t dot = rest.find('.'); dot != StringRef::npos; dot = rest.find('.', dot + 1))
      if (const unsigned id = idOf(rest.take_front(dot)); id && isOverloaded(id)) return id;
    if (const unsigned id = idOf(rest); id && !isOverloaded(id)) return id;
  }
  if (name == "__atomic_inc_counter32") return idOf("append.alloc.i32");
  if (name == "__atomic_dec_counter32") return idOf("append.consume.i32");
  if (name.startswith("__atom"))
    return idOfBuiltin(name.startswith("__atomic") ? name.str() : ("__atomic" + name.drop_front(6)).str());
  if (const size_t suffix = typeSuffixLength(name)) return idOfBuiltin(name.drop_back(suffix));
  for (const char* element : {"f16", "i16", "u16"})
    for (const char* width : {"v2", "v4"})
      if (name.endswith(std::string(width) + element)) return idOfBuiltin((name.drop_back(5) + element).str());
  return idOfBuiltin(name);
}

bool ZORILIntrinsicInfo::isOverloaded(unsigned id) const {
  const Row* row = rowOf(id);
  return row && row->isOverloaded;
}

// Nobody knows an intrinsic's types but its callers.
Function* ZORILIntrinsicInfo::getDeclaration(Module*, unsigned, Type**, unsigned) const { return nullptr; }
