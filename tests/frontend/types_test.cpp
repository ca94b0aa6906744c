/*
 * Checks how types are laid out, compared, promoted, rebuilt and shared. Most tests walk a table
 * of C spellings, turn each into a type with TypeReader and compare what the type functions say
 * with the row, printing the spelling when they differ. Some expectations compare pointers,
 * because equal derived types are meant to be one object; others compare structure with
 * f_identical_types. Tests that need another target, dialect or typedef set it up by hand before
 * the call that depends on it, and messages are checked by capturing stderr around a single call.
 */
#include "frontend/fixture.h"
#include "frontend/type_reader.h"

#include "frontend/base/settings.h"
#include "frontend/types/promotion.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_size.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

using namespace fe;

struct SizeCase { const char* type; uint64_t size; uint32_t alignment; };

// Sizes and alignments in bytes. A vector of three takes the room of four, so int3 is 16 and
// float3[2] is 32. Pointers are 4 bytes whatever space they point into. An open array has size 0
// but keeps the alignment of its element, as "long[]" shows with 0 and 8.
static const SizeCase kSizes[] = {
    {"char", 1, 1},        {"signed char", 1, 1}, {"uchar", 1, 1},       {"short", 2, 2},       {"ushort", 2, 2},
    {"int", 4, 4},         {"uint", 4, 4},        {"long", 8, 8},        {"ulong", 8, 8},       {"bool", 1, 1},
    {"half", 2, 2},        {"float", 4, 4},       {"double", 8, 8},      {"enum e", 4, 4},      {"void", 0, 1},
    {"char2", 2, 2},       {"char3", 4, 4},       {"char4", 4, 4},       {"char8", 8, 8},       {"char16", 16, 16},
    {"uchar2", 2, 2},      {"short2", 4, 4},      {"short3", 8, 8},      {"ushort16", 32, 32},  {"int2", 8, 8},
    {"int3", 16, 16},      {"int4", 16, 16},      {"uint8", 32, 32},     {"long3", 32, 32},     {"long16", 128, 128},
    {"half2", 4, 4},       {"half3", 8, 8},       {"half16", 32, 32},    {"float2", 8, 8},      {"float3", 16, 16},
    {"float4", 16, 16},    {"float8", 32, 32},    {"float16", 64, 64},   {"double2", 16, 16},   {"double3", 32, 32},
    {"double16", 128, 128},
    {"char*", 4, 4},       {"void*", 4, 4},       {"half*", 4, 4},       {"int**", 4, 4},       {"struct s*", 4, 4},
    {"__global int*", 4, 4}, {"__constant float4*", 4, 4}, {"__local char*", 4, 4}, {"__region int*", 4, 4}, {"__private long*", 4, 4},
    {"__global half*", 4, 4}, {"const int* const", 4, 4}, {"const volatile long", 8, 8}, {"const float3", 16, 16},
    {"int[3]", 12, 4},     {"int[2][3]", 24, 4},  {"char[5]", 5, 1},     {"float3[2]", 32, 16}, {"const short[4]", 8, 2},
    {"int*[4]", 16, 4},    {"int (*)[4]", 4, 4},  {"int (*)(char)", 4, 4}, {"int (*[2])(void)", 8, 4}, {"long[]", 0, 8},
    {"double[1000000]", 8000000, 8},
};

TEST_F(FrontEnd, SizesAndAlignments) {
  for (const SizeCase& c : kSizes) {
    // A qualified type is a typeref over the plain one, so rows such as "const float3" are
    // followed down to the type that is laid out.
    const il_type* type = skip_typerefs(TypeReader::read(c.type));
    EXPECT_EQ(type->size, c.size) << c.type;
    EXPECT_EQ(type->alignment, c.alignment) << c.type;
  }
}

TEST_F(FrontEnd, PointersFollowTheTarget) {
  // Has to come before the read, which is where the pointer type gets made. The same spelling is 4
  // bytes in kSizes.
  target.pointer = {8, 8};
  EXPECT_EQ(TypeReader::read("__global int*")->size, 8u);
}

TEST_F(FrontEnd, ArrayBeyondTheLargestObjectIsAnError) {
  testing::internal::CaptureStderr();
  // The bound is 2^62 - 1 elements of 8 bytes, nearly 2^65 bytes, so the product doesn't even fit
  // in 64 bits.
  il_type* type = make_array_type(integer_type(ik_long), ~uint64_t(0) / 4);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "Error: array is too large\n\n");
  EXPECT_EQ(type->kind, tk_error);
  EXPECT_EQ(make_array_type(type, 2)->kind, tk_array);   // no second message for what contains it
}

// Same: one type. Fits: C accepts one for the other. No: neither.
enum Relation { No, Fits, Same };
// A null composite means that the composite type isn't checked for the pair.
struct PairCase { const char *a, *b; Relation relation; const char* composite; };

// Qualifiers count below the top level of a parameter and in the target of a pointer. Against
// "int()" a prototype fits only if default promotion keeps its parameters: float would become
// double and char would become int, so those two rows are No.
static const PairCase kPairs[] = {
    {"int", "int", Same, "int"},
    {"int", "signed int", Same, "int"},
    {"char", "signed char", No, nullptr},
    {"int", "uint", No, nullptr},
    {"long", "long", Same, "long"},
    {"int", "long", No, nullptr},
    {"int", "float", No, nullptr},
    {"half", "float", No, nullptr},
    {"float", "double", No, nullptr},
    {"int", "const int", No, nullptr},
    {"const volatile int", "volatile const int", Same, "const volatile int"},
    {"enum e", "int", Fits, nullptr},
    {"enum e", "enum e", No, nullptr},                   // each "enum e" of these tables is another one
    {"struct s", "struct s", No, nullptr},
    {"bool", "uchar", No, nullptr},
    {"float4", "float4", Same, "float4"},
    {"float4", "float3", No, nullptr},                   // equal size, another count
    {"int4", "uint4", No, nullptr},
    {"int2", "long", No, nullptr},
    {"int*", "int*", Same, "int*"},
    {"int*", "const int*", No, nullptr},
    {"int*", "uint*", No, nullptr},
    {"enum e*", "int*", Fits, nullptr},
    {"__global int*", "__global int*", Same, "__global int*"},
    {"__global int*", "__local int*", No, nullptr},
    {"__global int*", "int*", No, nullptr},
    {"__constant int*", "const int*", No, nullptr},
    {"int[]", "int[10]", Fits, "int[10]"},
    {"int[10]", "int[]", Fits, "int[10]"},
    {"int[10]", "int[10]", Same, "int[10]"},
    {"int[10]", "int[11]", No, nullptr},
    {"int (*)[]", "int (*)[4]", Fits, "int (*)[4]"},
    {"const int[2]", "int[2]", No, nullptr},
    {"int(int)", "int(int)", Same, "int(int)"},
    {"int(int)", "long(int)", No, nullptr},
    {"int(int)", "int(int,int)", No, nullptr},
    {"int(int,...)", "int(int)", No, nullptr},
    {"int(int)", "int()", Fits, "int(int)"},             // a prototype whose types promotion leaves alone
    {"int(double)", "int()", Fits, "int(double)"},
    {"int(float)", "int()", No, nullptr},
    {"int(char)", "int()", No, nullptr},
    {"int(int[],int)", "int(int[3],int)", Fits, "int(int[3],int)"},
    {"int(const int)", "int(int)", Fits, "int(int)"},    // a parameter's own qualifiers don't count
    {"void(__global int*)", "void(__local int*)", No, nullptr},
    {"void (*)(int)", "void (*)(int)", Same, "void (*)(int)"},
};

TEST_F(FrontEnd, IdentityCompatibilityAndComposite) {
  for (const PairCase& c : kPairs) {
    il_type *a = TypeReader::read(c.a), *b = TypeReader::read(c.b);
    // Both relations must hold in either order. The swap also runs after the second round, so a
    // and b are back in table order when the composite is made; the open array has a row for each
    // order for that reason.
    for (int swapped = 0; swapped < 2; ++swapped, std::swap(a, b)) {
      EXPECT_EQ(f_identical_types(a, b), c.relation == Same) << c.a << " | " << c.b;
      // Identical types are compatible too, so both Same and Fits expect true here.
      EXPECT_EQ(f_types_are_compatible(a, b), c.relation != No) << c.a << " | " << c.b;
    }
    if (!c.composite) continue;
    EXPECT_TRUE(f_identical_types(composite_type(a, b), TypeReader::read(c.composite))) << c.a << " | " << c.b;
  }
}

// Which questions does a type answer with yes?
struct Question { const char* name; bool (*ask)(const il_type*); };
// The order matters: answers are joined in the order of this table, so each expected string has to
// list its words the same way.
static const Question kQuestions[] = {
    {"integral", is_integral_type}, {"enum", is_enum_type}, {"signed", is_signed_integral_type}, {"char", is_char_type},
    {"floating", is_floating_type}, {"arithmetic", is_arithmetic_type},
    {"scalar", is_arithmetic_or_pointer_type}, {"vector", is_vector_type}, {"pointer", is_pointer_type},
    {"void*", is_void_pointer_type}, {"array", is_array_type}, {"open", is_array_of_unspecified_bound},
    {"string", is_character_array_type}, {"class", is_class_type},
    {"volatile", is_volatile_or_has_volatile_class_type},
};

TEST_F(FrontEnd, TypesAnswerQuestions) {
  // A vector is neither arithmetic nor scalar, though its elements are. "void*" is answered only
  // for a plain void target, not for "__global void*". An array counts as volatile when its
  // elements are, and an enum is a signed integral type while bool is an unsigned one.
  struct { const char *type, *answers; } cases[] = {
      {"int", "integral signed arithmetic scalar"},
      {"const ulong", "integral arithmetic scalar"},
      {"uchar", "integral char arithmetic scalar"},
      {"bool", "integral arithmetic scalar"},
      {"enum e", "integral enum signed arithmetic scalar"},
      {"volatile half", "floating arithmetic scalar volatile"},
      {"float4", "vector"},
      {"void", ""},
      {"void*", "scalar pointer void*"},
      {"__global void*", "scalar pointer"},
      {"const char*", "scalar pointer"},
      {"volatile char[4]", "array string volatile"},
      {"float[2][3]", "array"},
      {"int[]", "array open"},
      {"struct s", "class"},
      {"int(int)", ""},
  };
  for (auto& c : cases) {
    std::string answers;
    for (const Question& q : kQuestions)
      if (q.ask(TypeReader::read(c.type))) answers.append(answers.empty() ? "" : " ").append(q.name);
    EXPECT_EQ(answers, c.answers) << c.type;
  }
}

TEST_F(FrontEnd, PartsOfTypesAreReplaced) {
  // Returns the replacement for a part, or null if nothing in it changed. The lambda captures
  // itself by reference so that it can hand itself on to the rebuild of a nested part, which is
  // how an int behind a pointer or inside a parameter is reached.
  rebuild_callback replace = [&](il_type* part) -> il_type* {
    // Comparing pointers is enough because integer_type() gives one shared object for a kind.
    if (part == integer_type(ik_int)) return integer_type(ik_long);
    il_type* rebuilt = rebuild_type_with_callback(part, replace);
    return rebuilt == part ? nullptr : rebuilt;
  };
  struct {
    const char *type, *rebuilt;
  } cases[] = {{"const int*", "const long*"},
               {"int4", "long4"},
               {"int[3]", "long[3]"},
               {"void (*)(char,int*)", "void (*)(char,long*)"}};
  for (auto& c : cases) {
    il_type* rebuilt = rebuild_type_with_callback(TypeReader::read(c.type), replace);
    EXPECT_TRUE(f_identical_types(rebuilt, TypeReader::read(c.rebuilt))) << c.type;
    // Sizes must follow the new parts: int4 grows from 16 bytes to 32, int[3] from 12 to 24.
    EXPECT_EQ(rebuilt->size, TypeReader::read(c.rebuilt)->size) << c.type;
  }
  // There is no int in this type, so the very same object has to come back, not an equal copy.
  il_type* untouched = TypeReader::read("float (*)(char)");
  EXPECT_EQ(rebuild_type_with_callback(untouched, replace), untouched);
}

TEST_F(FrontEnd, DerivedTypesAreSharedAndQualifiersJoin) {
  il_type* i = integer_type(ik_int);
  EXPECT_EQ(make_pointer_type(i), make_pointer_type(i));
  // The pointer mode is part of what makes a pointer type distinct, so the two aren't shared.
  EXPECT_NE(make_pointer_type(i), make_pointer_type(i, pm_64_bit));
  il_type* c = make_qualified_type(i, tq_const);
  // Adding a qualifier that is already there, or none at all, gives back the type it was given.
  EXPECT_EQ(make_qualified_type(c, tq_const), c);
  EXPECT_EQ(make_qualified_type(i, 0), i);
  il_type* cv = make_qualified_type(c, tq_volatile);
  EXPECT_EQ(cv->referenced_type, i);                     // one typeref, not two
  EXPECT_EQ(cv, make_qualified_type(i, tq_const | tq_volatile));
  il_type* global = make_qualified_type(i, address_space_qualifier(as_global));
  EXPECT_EQ(make_qualified_type(global, address_space_qualifier(as_local)), global); // the first space stands
  // Qualifiers on an array move to its elements: the result is still an array, of const int, and
  // not a typeref around one.
  il_type* array = make_qualified_type(make_array_type(i, 4), tq_const);
  EXPECT_EQ(array->kind, tk_array);
  EXPECT_EQ(array->element_type, c);
  EXPECT_EQ(array->size, 16u);
  // Built by hand, as the reader knows no typedef names. Qualifying it must look through the name
  // to the array and give the same type as const int[4].
  il_type* named = alloc_type(tk_typeref);               // typedef int named[4];
  named->referenced_type = make_array_type(i, 4);
  named->name = "named";
  EXPECT_TRUE(f_identical_types(make_qualified_type(named, tq_const), array));
  EXPECT_EQ(string_literal_type(5), string_literal_type(5));
  // A string literal is const and lives in the constant address space.
  EXPECT_EQ(type_qualifiers(string_literal_type(5), false), tq_const | address_space_qualifier(as_constant));
}

TEST_F(FrontEnd, Promotions) {
  // Small integers widen to int, as it holds all their values. As an argument float becomes
  // double, but half stays half, and vectors such as char2 are left alone by both promotions.
  struct { const char *type, *integral, *argument; } cases[] = {
      {"char", "int", "int"},     {"uchar", "int", "int"},     {"ushort", "int", "int"},    {"bool", "int", "int"},
      {"uint", "uint", "uint"},   {"long", "long", "long"},    {"char2", "char2", "char2"}, {"float", "float", "double"},
      {"half", "half", "half"},   {"double", "double", "double"}};
  for (auto& c : cases) {
    // Compares pointers, which works because the reader gives the shared type for an unqualified
    // scalar.
    EXPECT_EQ(type_after_integral_promotion(TypeReader::read(c.type)), TypeReader::read(c.integral)) << c.type;
    EXPECT_EQ(type_after_default_argument_promotion(TypeReader::read(c.type)), TypeReader::read(c.argument)) << c.type;
  }
  // Set after the loop, so that the table runs under the default dialect. Old C keeps the sign
  // instead of the value: uchar goes to uint here, to int above.
  opt.source_dialect = dialect_old_c;
  EXPECT_EQ(type_after_integral_promotion(TypeReader::read("uchar")), TypeReader::read("uint"));
}

TEST_F(FrontEnd, ArraysDecayToPointersToTheirElements) {
  // Only the outermost array is dropped, so float4[2][3] becomes a pointer to an array of three,
  // and the element's space and const stay on the target. A type that is already a pointer keeps
  // its target and loses just its own const.
  struct {
    const char *type, *pointer;
  } cases[] = {{"__global const int[4]", "__global const int*"},
               {"__local float4[2][3]", "__local float4 (*)[3]"},
               {"__constant char* const", "__constant char*"}};
  for (auto& c : cases)
    EXPECT_TRUE(f_identical_types(make_pointer_to_pointee_type(TypeReader::read(c.type)), TypeReader::read(c.pointer)))
        << c.type;
}

TEST_F(FrontEnd, AddressSpacesInclude) {
  auto q = [](address_space_code code) { return address_space_qualifier(code); };
  // No address space is included in the region space but not in the global one, and the relation
  // doesn't hold the other way round.
  EXPECT_TRUE(address_space_included_in(q(as_none), q(as_region)));
  EXPECT_FALSE(address_space_included_in(q(as_region), q(as_none)));
  EXPECT_FALSE(address_space_included_in(q(as_none), q(as_global)));
  // The question is whether the second type has a qualifier that the first lacks: const is missing
  // from the first in the next line, but not in this one.
  EXPECT_FALSE(qualifiers_not_included(TypeReader::read("__global const int"), TypeReader::read("__global int")));
  EXPECT_TRUE(qualifiers_not_included(TypeReader::read("__global int"), TypeReader::read("__global const int")));
  EXPECT_TRUE(qualifiers_not_included(TypeReader::read("int"), TypeReader::read("__local int")));
}

TEST_F(FrontEnd, OverloadsDifferInTheirParameters) {
  symbol_header* header;
  // Fills in header, which alloc_symbol needs for the new symbol.
  find_symbol("f", 1, header);
  symbol* existing = alloc_symbol(sk_routine, header, {1, 1});
  existing->routine = alloc_routine();
  existing->routine->type = TypeReader::read("int(__global int*,float)");
  // The return type alone doesn't tell overloads apart, hence false in the second row. The address
  // space behind a pointer, the number of parameters, an ellipsis or another parameter type each
  // do.
  struct {
    const char* type;
    bool distinguishable;
  } cases[] = {{"int(__global int*,float)", false},    {"float(__global int*,float)", false},
               {"int(__local int*,float)", true},      {"int(__global int*)", true},
               {"int(__global int*,float,...)", true}, {"int(__global int*,double)", true}};
  // One variable goes through all the calls and is checked once after the loop, so it is the last
  // number written that counts.
  message_id message = msg_unknown_error;
  for (auto& c : cases)
    EXPECT_EQ(overload_distinguishable(existing, TypeReader::read(c.type), message), c.distinguishable)
        << c.type;
  EXPECT_EQ(message, 314);
}

TEST_F(FrontEnd, UsesOfDeprecatedTypesAreReported) {
  il_type* named = alloc_type(tk_typeref);
  named->referenced_type = integer_type(ik_int);
  named->name = "old_int";
  named->is_deprecated = true;
  // A typedef of a deprecated typedef, itself not marked. Using it must stay silent, while a
  // pointer made straight from the deprecated one must be reported.
  il_type* outer = alloc_type(tk_typeref);
  outer->referenced_type = named;
  outer->name = "newer";
  testing::internal::CaptureStderr();
  check_type_for_deprecated_use(outer, {1, 1});          // reported where `newer` was declared
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  // Reading the captured text ended the first capture, so the second call needs one of its own.
  testing::internal::CaptureStderr();
  check_type_for_deprecated_use(make_pointer_type(named), {1, 1});
  EXPECT_NE(testing::internal::GetCapturedStderr().find("was declared deprecated"), std::string::npos);
}
