// What nobody uses leaves the program; what is used stays, with its body or members.
// RUN: %fe --il --diag_suppress=180 %s | FileCheck %s --implicit-check-not=unused
// RUN: %fe --il --diag_suppress=180 --no_remove_unneeded_entities %s | FileCheck %s --check-prefix=ALL

// ALL: type struct unused
struct unused { int x; };
typedef int unused_type;
enum { unused_a, unused_b };
static constant int unused_constant = 3;

// CHECK: type struct only_named (undefined)
struct only_named { int unused_member; };
// CHECK: type struct selected {
// CHECK-NEXT: field "x"
struct selected { int x; };
// CHECK: type struct counted {
struct counted { int x; };
// CHECK: type struct element {
struct element { int x; };
// CHECK: type struct in_row {
struct in_row { int x; };
// CHECK: type struct in_a_type {
struct in_a_type { int x; };
// CHECK: type struct in_own {
struct in_own { int x; };
// CHECK: type struct in_rows {
struct in_rows { int x; };
// CHECK: type struct in_list {
struct in_list { int x; };
// CHECK: type struct of_kernel {
struct of_kernel { int x; };
// CHECK: type struct copied {
struct copied { struct element e[2]; struct only_named *other; };

// CHECK: variable table:
constant int table[2] = {1, 2};

// ALL: function unused_function
static int unused_function(int x) { return x / 2; }
static int unused_declaration(int x);
static int unused_in_turn(int x) { return unused_function(x); }

// CHECK: function deeper:
// CHECK: return (2 * x)
static int deeper(int x);
// CHECK: function called:
static int called(int x) { return deeper(x); }
static int deeper(int x) { return 2 * x; }
// CHECK: function visible:
int visible(int x) { return x; }
int begins(struct in_row (*row)[2]) { return *row != 0; }
int is_there(struct in_a_type (*row)[2]) { return row != 0; }
int has_types(struct in_own *a, struct in_rows *b, struct in_list *c, struct of_list { struct in_list m; } *d) {
  struct own { struct in_own m; };
  typedef struct in_rows rows[2];
  return a != 0 && b != 0 && c != 0;
}

kernel void k(global int *p, global struct of_kernel *n, global struct selected *s, global struct counted *c) {
  struct copied local_copy;
  p[0] = called(s->x) + (c + 1 == c);
}
