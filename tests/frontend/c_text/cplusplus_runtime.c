// What C text of C++ calls at run time, for one thread. Its variables are ordinary ones here: they name the fields of
// the only state that there is.
#include "host/type_info.h"
#define __builtin_frame_address(level) 0 // its state lies in no function's frame, and is never over
#include "host/exceptions.c"

State only;
#if __SIZEOF_POINTER__ == 8
#define PLACES_OF_FIELDS "0", "8", "16", "20"
#else
#define PLACES_OF_FIELDS "0", "4", "8", "12"
#endif
#define NAMED(name, place) __asm__(".globl " name "\n.set " name ", only + " place)
#define ALL(top, caught, handler, region)    \
  NAMED("__curr_eh_stack_entry", top);       \
  NAMED("__caught_object_address", caught);  \
  NAMED("__catch_clause_number", handler);   \
  NAMED("__eh_curr_region", region)
#define EACH(places) ALL(places)
EACH(PLACES_OF_FIELDS);

const Host* ___zor_host;
void* __zor_thread(void) { return &only; }
void* __zor_get_builtin_fptr(int function) { return 0; }
__attribute__((constructor(101))) static void begin_program(void) { __zor_enter_thread(&only); }
void _main(void) {}                    // static objects are there before main
