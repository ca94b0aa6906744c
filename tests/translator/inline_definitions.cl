// C99: "inline" alone defines a function for this unit. One declaration that says less, or "extern", gives it to all.
// RUN: %ir --opencl=0 --march=x86-64 %s | grep ^define | FileCheck %s
// CHECK-NOT:  @own
// CHECK:      define i32 @declared_before()
// CHECK-NEXT: define i32 @declared_behind()
// CHECK-NEXT: define i32 @is_extern()
// CHECK-NOT:  @own
inline int own(void) { return 1; }
inline int own_twice(void);
inline int own_twice(void) { return 2; }
int declared_before(void);
inline int declared_before(void) { return 3; }
inline int declared_behind(void) { return 4; }
extern int declared_behind(void);
extern inline int is_extern(void) { return own() + own_twice(); }
