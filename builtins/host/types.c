// typeid and dynamic_cast.
#include "host/type_info.h"

typedef struct {                       // the first one of a class's table of virtual functions
  short adjustment, number;
  const TypeInfo* type;
} TableEntry;

_Bool __eq__Q2_3std9type_infoCFRCQ2_3std9type_info(const TypeInfo* a, const TypeInfo* b) { return isSame(a, b); }
_Bool __ne__Q2_3std9type_infoCFRCQ2_3std9type_info(const TypeInfo* a, const TypeInfo* b) { return !isSame(a, b); }
const char* name__Q2_3std9type_infoCFv(const TypeInfo* type) { return type->name; }

// The objects of a type inside another: how many, and the last one. `object`, when given, must lie in them.
typedef struct { const TypeInfo* wanted; const char* object; const TypeInfo* objectType; char* found; unsigned count; } search;

static _Bool contains(char* whole, const TypeInfo* type, const search* s);
static void findParts(char* whole, const TypeInfo* type, _Bool isPublic, search* s) {
  if (isSame(type, s->wanted)) {
    if (isPublic && whole != s->found && (!s->object || contains(whole, type, s))) {
      s->found = whole;
      ++s->count;
    }
    return;
  }
  for (const BaseClass* b = type->bases; b; b = nextBase(b))
    if (b->flags & DIRECT)
      findParts(placeOfBase(whole, b), b->type, isPublic && (b->flags & PUBLIC), s);
}
static _Bool contains(char* whole, const TypeInfo* type, const search* s) {
  if (isSame(type, s->objectType)) return whole == s->object;
  for (const BaseClass* b = type->bases; b; b = nextBase(b))
    if (b->flags & DIRECT && b->flags & PUBLIC && contains(placeOfBase(whole, b), b->type, s)) return 1;
  return 0;
}

void* __dynamic_cast(void* object, const TableEntry* table, const TypeInfo* wanted, void* source,
                     const TypeInfo* sourceType) {
  char* whole = (char*)source - table->adjustment;
  if (!wanted) return whole;
  search around = {wanted, (const char*)source, sourceType, 0, 0};
  findParts(whole, table->type, 1, &around);
  if (around.count) return around.count == 1 ? around.found : 0;
  search anywhere = {wanted, 0, 0, 0, 0};
  findParts(whole, table->type, 1, &anywhere);
  return anywhere.count == 1 ? anywhere.found : 0;
}
void* __dynamic_cast_ref(void* object, const TableEntry* table, const TypeInfo* wanted, void* source,
                         const TypeInfo* sourceType) {
  void* result = __dynamic_cast(object, table, wanted, source, sourceType);
  if (!result) __builtin_trap();       // nobody can catch a bad_cast
  return result;
}
