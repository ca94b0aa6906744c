/* In old C, and with --svr4, a field that only one structure has is found through any pointer and in any object.
RUN: %fe --opencl=0 --old_c --no_wrap_diagnostics --il %s 2> %t | FileCheck %s && FileCheck %s --check-prefix=SAYS < %t
RUN: %fe --opencl=0 --no_gcc --c89 --svr4 --il %s 2> /dev/null | FileCheck %s
RUN: ! %fe --opencl=0 %s > /dev/null 2>&1
CHECK: function first
CHECK: return {{.*}}->next->value
CHECK: function second
CHECK: return {{.*}}->next
SAYS: line 15: warning: pointer does not point to struct or union
SAYS: line 16: warning: left operand is not a struct or union containing
*/
struct list { int value; struct list *next; };
struct other { int value; char text[12]; };
struct other o;
int first(p) int *p; { return p->next->value; }
int second() { return o.next != 0; }
