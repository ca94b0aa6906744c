// What C++ programs know of their types at run time. The front end lays these records out: lowering/type_info.cpp.
#pragma once

typedef struct BaseClass BaseClass;
typedef struct TypeInfo {
  const void* functions;
  const char* name;
  const char* id;                      // the same in all files that know the type
  const BaseClass* bases;              // null, or up to the one with LAST_BASE
} TypeInfo;

// The offset of a virtual base leads to a pointer to it.
enum { VIRTUAL = 1, LAST_BASE = 2, PUBLIC = 4, AMBIGUOUS = 8, DIRECT = 16 };
struct BaseClass {
  const TypeInfo* type;
  int offset;
  unsigned char flags;
};

static inline const BaseClass* nextBase(const BaseClass* b) { return b->flags & LAST_BASE ? 0 : b + 1; }

static inline char* placeOfBase(char* object, const BaseClass* b) {
  return b->flags & VIRTUAL ? *(char**)(object + b->offset) : object + b->offset;
}

static inline const void* identity(const TypeInfo* type) { return type->id ? (const void*)type->id : type; }
static inline int isSame(const TypeInfo* a, const TypeInfo* b) { return identity(a) == identity(b); }
