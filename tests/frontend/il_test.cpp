#include "frontend/fixture.h"
#include "frontend/type_reader.h"

#include "frontend/base/settings.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/operation.h"
#include "frontend/il/source_file.h"
#include "frontend/il/walk.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_walk.h"

using namespace fe;

TEST_F(FrontEnd, RegionsGiveTheirMemoryBack) {
  uint32_t at_start = regions.system_bytes;
  // Many small bodies share blocks: a finished one leaves its tail to the next.
  std::vector<int32_t> bodies;
  for (int i = 0; i < 1000; ++i) {
    int32_t region = new_memory_region();
    for (int j = 0; j < 10; ++j) memset(alloc_in_region(region, 50), 0xff, 50);
    check_for_done_with_memory_region(region);
    if (i % 3 == 0) memset(alloc_in_region(region, 100), 0xff, 100);        // a late addition
    bodies.push_back(region);
  }
  EXPECT_LT(regions.system_bytes - at_start, 4u << 20);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(alloc_in_region(bodies[5], 1)) % 8, 0u);
  memset(alloc_in_region(bodies[6], 100000), 0xff, 100000);                 // more than a block
  for (size_t i = 0; i < bodies.size(); i += 2) free_memory_region(bodies[i]);
  for (size_t i = 1; i < bodies.size(); i += 2) free_memory_region(bodies[i]);
  EXPECT_EQ(regions.system_bytes, at_start);
  EXPECT_EQ(regions.reusable_blocks_list, nullptr);
}

TEST_F(FrontEnd, RecordsKnowWhereTheyLie) {
  il_variable* lasting = alloc_variable(sc_static);
  il_routine* routine = open_function("f");
  il_expr_node* node = make_integer_operand(1, ik_int);
  EXPECT_TRUE(prefix_of(lasting).is_file_scope);
  EXPECT_TRUE(prefix_of(alloc_variable(sc_static)).is_file_scope);
  EXPECT_FALSE(prefix_of(alloc_variable(sc_auto)).is_file_scope);
  EXPECT_FALSE(prefix_of(node).is_file_scope);
  EXPECT_TRUE(prefix_of(node->constant).is_file_scope);  // shared with other functions
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  EXPECT_EQ(saved, routine->body_region);
  EXPECT_TRUE(prefix_of(alloc_expr_node(enk_error)).is_file_scope);
  switch_to_il_region(saved);
  EXPECT_EQ(il.curr_il_region, routine->body_region);
  close_function();
}

TEST_F(FrontEnd, EqualConstantsAreShared) {
  il_constant c{};
  set_integer_constant(&c, 5, ik_int);
  il_constant* shared = shareable_constant(&c);
  EXPECT_EQ(shareable_constant(&c), shared);
  set_integer_constant(&c, 5, ik_long);
  EXPECT_NE(shareable_constant(&c), shared);
  EXPECT_FALSE(constants_are_equal(&c, shared));

  auto address_of = [&](il_constant* object) {
    make_constant_address_constant(object, &c);
    return shareable_constant(&c);
  };
  open_function("f");
  il_constant* local = alloc_constant(ck_aggregate);
  local->type = integer_type(ik_int);
  il_constant* address = address_of(local);
  EXPECT_EQ(address_of(local), address);
  EXPECT_FALSE(prefix_of(address).is_file_scope);        // nothing lasting may point into a body
  set_integer_constant(&c, 5, ik_int);
  EXPECT_EQ(shareable_constant(&c), shared);
  close_function();

  auto string = [&](const char* text) {
    init_constant(&c, ck_string);
    c.string_length = strlen(text) + 1;
    c.string_text = text;
    c.type = string_literal_type(c.string_length);
    return shareable_constant(&c);
  };
  il_constant* ab = string("ab");
  EXPECT_EQ(string("ab"), ab);
  EXPECT_NE(string("ac"), ab);
  opt.source_dialect = dialect_old_c;                    // its programs may write to their strings
  EXPECT_NE(string("ab"), string("ab"));
  expand_string_constant(&c);
  EXPECT_EQ(c.first_element->integer_value, 'a');
  EXPECT_EQ(c.first_element->next->next, c.last_element);
  EXPECT_EQ(c.last_element->integer_value, 0);
}

TEST_F(FrontEnd, ImplicitOperationsUndoThemselves) {
  open_function("f");
  il_variable* v = make_variable(integer_type(ik_int), sc_auto, scopes.decl_scope_index);
  il_expr_node* lvalue = make_variable_lvalue_operand(v);
  il_expr_node* address = make_address_of_operation(lvalue);
  EXPECT_TRUE(v->is_address_taken);
  EXPECT_EQ(address->type, make_pointer_type(v->type));
  EXPECT_EQ(make_indirection_operation(address), lvalue);
  EXPECT_EQ(make_cast_if_needed(lvalue, v->type), lvalue);
  EXPECT_EQ(make_cast_if_needed(lvalue, integer_type(ik_long))->op, eok_cast);
  EXPECT_EQ(make_indirection_operation(make_variable_operand(v))->type, error_type());

  il_expr_node* comma = make_comma_operation(make_integer_operand(1, ik_int), make_variable_lvalue_operand(v));
  EXPECT_TRUE(comma->is_lvalue);
  EXPECT_TRUE(comma->operands->is_value_discarded);
  EXPECT_FALSE(walk_expr_for_side_effects(comma));
  il_expr_node* increment = make_operation(eok_post_incr, v->type, make_variable_lvalue_operand(v));
  EXPECT_TRUE(walk_expr_for_side_effects(make_comma_operation(increment, make_integer_operand(2, ik_int))));
  v->type = make_qualified_type(v->type, tq_volatile);
  EXPECT_TRUE(walk_expr_for_side_effects(make_variable_operand(v)));
  close_function();
}

TEST_F(FrontEnd, FieldsTakeTheObjectsQualifiers) {
  il_type* structure = alloc_type(tk_struct);
  il_field* field = alloc_field();
  field->type = integer_type(ik_int);
  structure->first_field = field;
  il_variable* v =
      make_variable(make_qualified_type(structure, tq_const | address_space_qualifier(as_constant)), sc_static, 0);
  il_expr_node* selection = make_field_selection(make_variable_lvalue_operand(v), field);
  EXPECT_EQ(selection->op, eok_dot_field);
  EXPECT_TRUE(f_identical_types(selection->type, TypeReader::read("__constant const int")));
  selection = make_field_selection(make_variable_address_operand(v), field);
  EXPECT_EQ(selection->op, eok_points_to_field);
  EXPECT_TRUE(f_identical_types(selection->type, TypeReader::read("__constant const int")));
}

// struct { struct { union { int a; }; }; } s: the names of the unnamed members are filled in, outermost first.
TEST_F(FrontEnd, MembersOfAnonymousUnionsAreReachedThroughThem) {
  auto member = [](il_type* type, symbol* parent) {
    il_field* field = alloc_field();
    field->type = type;
    symbol* s = alloc_symbol(sk_field, unnamed_field_symbol_header(), null_source_position);
    s->field = field;
    s->anonymous_parent = parent;
    field->symbol = s;
    return field;
  };
  il_field* outer = member(alloc_type(tk_struct), nullptr);
  il_field* inner = member(alloc_type(tk_union), outer->symbol);
  il_field* a = member(integer_type(ik_int), inner->symbol);
  il_variable* s = make_variable(make_qualified_type(alloc_type(tk_struct), tq_const), sc_static, 0);
  il_expr_node* node = make_field_selection_through_anonymous_unions(make_variable_address_operand(s), a);
  EXPECT_EQ(node->type, make_qualified_type(a->type, tq_const));
  for (const il_field* field : {a, inner, outer}) {
    EXPECT_EQ(node->op, field == outer ? eok_points_to_field : eok_dot_field);
    EXPECT_EQ(node->operands->next->field, field);
    EXPECT_TRUE(node->is_lvalue);
    node = node->operands;
  }
  EXPECT_EQ(node->op, eok_address_of);
}

TEST_F(FrontEnd, ScopesListTheirEntities) {
  il_type* i = integer_type(ik_int);
  il_scope* file = il.header.primary_scope;
  il_variable* global = make_variable(i, sc_extern, 0);
  EXPECT_EQ(file->variables.first, global);

  il_routine* f = open_function("f");
  il_scope* body = function_scope_of_routine(f);
  push_scope({sck_block});
  auto named = [&](const char* name, storage_class storage) {
    il_variable* v = make_variable(i, storage, scopes.decl_scope_index);
    v->name = name;
    return v;
  };
  il_variable* a = named("a", sc_auto);
  il_variable* unnamed = make_unnamed_variable(i, false);
  il_variable* second_unnamed = make_unnamed_variable(i, false);
  il_scope* block = scopes.top().il_scope;
  EXPECT_EQ(block->kind, sck_block);
  EXPECT_EQ(block->parent, body);
  EXPECT_EQ(block->variables_2.first, unnamed);          // the unnamed ones lead
  EXPECT_EQ(unnamed->next, second_unnamed);
  EXPECT_EQ(second_unnamed->next, a);
  EXPECT_EQ(block->variables_2.last, a);
  EXPECT_EQ(a->parent_scope, block);

  il_variable* counter = named("counter", sc_static);    // lives on when the body is freed
  EXPECT_EQ(counter->parent_scope, nullptr);
  EXPECT_EQ(local_scope_of(counter), block);
  il_constant *constant, *zero = make_integer_operand(0, ik_int)->constant;
  il_dynamic_init* dynamic;
  make_local_static_variable_init(counter, block, zero, nullptr);
  EXPECT_EQ(get_variable_initializer(counter, nullptr, constant, dynamic), initk_static);
  EXPECT_EQ(constant, zero);

  il_type* vla = alloc_type(tk_array);                   // a copied array type has the bound of the first
  vla->element_type = i;
  vla->is_vla = vla->bound_is_expr = true;
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  il_vla_dimension* dimension = make_vla_dimension(vla, make_variable_operand(a), true, {1, 1});
  EXPECT_FALSE(prefix_of(dimension).is_file_scope);
  il_type* qualified = make_qualified_type(vla, tq_const);
  switch_to_il_region(saved);
  EXPECT_EQ(vla_dimension_of_type(qualified), dimension);
  pop_scope();
  close_function();

  uint32_t orphans = 0;
  for (void* t = il.orphaned_file_scope_il_entries[iek_type].first; t; t = prefix_of(t).fs_orphan_ptr) ++orphans;
  EXPECT_EQ(orphans, 2u);                                // int and void
}

// a.c includes b.h in its third line; a #line in b.h calls the rest z.c from line 100.
TEST_F(FrontEnd, SequenceNumbersMapToFilesAndLines) {
  il_source_file* a = record_start_of_source_file(nullptr, 1, 1, "a.c", "/s/a.c", nullptr, {});
  il_source_file* b = record_start_of_source_file(a, 4, 1, "b.h", "/s/b.h", nullptr, {false, false, true});
  il_source_file* z = record_start_of_source_file(b, 6, 100, "z.c", nullptr, nullptr, {});
  record_end_of_source_file(z, 8);
  record_end_of_source_file(b, 8);
  add_seq_number_lookup_entry(a, 9, 4);
  record_end_of_source_file(a, 10);
  struct {
    uint32_t seq;
    const char* file;
    uint32_t line;
    const char* physical;
    uint32_t physical_line;
    bool at_end;
  } cases[] = {{1, "a.c", 1, "a.c", 1, false}, {3, "a.c", 3, "a.c", 3, false},   {4, "b.h", 1, "b.h", 1, false},
               {5, "b.h", 2, "b.h", 2, false}, {6, "z.c", 100, "b.h", 3, false}, {8, "z.c", 102, "b.h", 5, false},
               {9, "a.c", 4, "a.c", 4, false}, {10, "a.c", 5, "a.c", 5, false},  {11, "a.c", 5, "a.c", 5, true}};
  for (int pass = 0; pass < 2; ++pass)                   // also with the last conversion remembered
    for (auto& c : cases) {
      source_line logical = source_file_for_seq(c.seq), physical = source_file_for_seq(c.seq, true);
      EXPECT_STREQ(logical.file->file_name, c.file) << c.seq;
      EXPECT_EQ(logical.line, c.line) << c.seq;
      EXPECT_EQ(logical.at_end_of_source, c.at_end) << c.seq;
      EXPECT_STREQ(physical.file->file_name, c.physical) << c.seq;
      EXPECT_EQ(physical.line, c.physical_line) << c.seq;
    }
  EXPECT_EQ(source_file_for_seq(0).file, nullptr);
  EXPECT_EQ(source_file_for_seq(12).file, nullptr);
  EXPECT_TRUE(seq_is_in_system_header(5));
  EXPECT_FALSE(seq_is_in_system_header(9));
}

TEST_F(FrontEnd, SymbolsShareTheHeaderOfTheirName) {
  symbol_header *x, *again, *other;
  EXPECT_EQ(find_symbol("x", 1, x), nullptr);
  symbol* s = alloc_symbol(sk_variable, x, {3, 4});
  x->symbols = s;
  EXPECT_EQ(find_symbol("x", 1, again), s);
  EXPECT_EQ(again, x);
  // Alike but for one character, and enough of them that the table grows.
  find_symbol("abc______xy______123", 20, x);
  find_symbol("abc__!___xy______123", 20, other);
  EXPECT_NE(x, other);
  for (int i = 0; i < 40000; ++i) {
    std::string name = "abc" + std::to_string(i) + "xyz";
    find_symbol(name.c_str(), uint32_t(name.size()), other);
  }
  EXPECT_EQ(find_symbol("abc______xy______123", 20, again), nullptr);
  EXPECT_EQ(again, x);
  EXPECT_STREQ(opname_symbol_header(5)->name, "operator+");
  EXPECT_STREQ(opname_symbol_header(1)->name, "operator new");

  il_variable* v = alloc_variable(sc_static);
  link_entity_to_symbol(v, s);
  EXPECT_STREQ(v->name, "x");
  EXPECT_EQ(v->decl_position, (source_position{3, 4}));
  il_routine* f = alloc_routine();
  f->name = "f";
  set_routine_link_name("f", f);
  EXPECT_EQ(f->alt_name, nullptr);
  set_routine_link_name("__f_i32", f);
  EXPECT_STREQ(f->alt_name, "f");
  EXPECT_STREQ(f->name, "__f_i32");
}

TEST_F(FrontEnd, HashTablesGrow) {
  struct pair { uint32_t key, value; };
  for (int32_t region : {-1, 0}) {
    hash_table* table = alloc_hash_table(
        region, 5, [](const void* key) { return *static_cast<const uint32_t*>(key) & ~3u; },
        [](const void* value, const void* key) {
          return static_cast<const pair*>(value)->key == *static_cast<const uint32_t*>(key);
        });
    std::vector<pair> pairs(1000);
    for (uint32_t i = 0; i < 1000; ++i) {
      pairs[i] = {i, i * i};
      EXPECT_EQ(hash_table_lookup(table, &i, false), nullptr);
      *hash_table_lookup(table, &i, true) = &pairs[i];
    }
    for (uint32_t i = 0; i < 1000; ++i)
      EXPECT_EQ(static_cast<pair*>(*hash_table_lookup(table, &i, false))->value, i * i);
  }
}

TEST_F(FrontEnd, EveryRunStartsFresh) {
  integer_type(ik_int);
  open_function("f");
  opt.opencl_level = 0;
  symbol_header* header;
  find_symbol("x", 1, header);
  header->operator_kind = 1;
  uint32_t bytes = 0;
  for (int run = 0; run < 1000; ++run) {
    start();
    EXPECT_EQ(opt.opencl_level, 3u);
    find_symbol("x", 1, header);
    EXPECT_EQ(header->operator_kind, 0);
    header->operator_kind = 1;
    for (int i = 0; i < 100; ++i) make_integer_operand(i, ik_int);
    free_general(alloc_general(10), 10);
    alloc_general(1000);
    open_function("f");
    if (run == 0) bytes = regions.system_bytes;
    EXPECT_EQ(regions.system_bytes, bytes);
  }
}

TEST_F(FrontEnd, WalksVisitEveryNodeOnce) {
  il_variable *x = alloc_variable(sc_static), *a = alloc_variable(sc_static);
  x->type = integer_type(ik_int);
  a->type = make_array_type(x->type, 4);
  // (x + 1) * a[x], a node's name when it is entered, ";" when it is left
  auto value = [&] { return make_variable_operand(x); };
  auto pair = [](il_expr_node* left, il_expr_node* right) { left->next = right; return left; };
  il_expr_node* decay = make_operation(eok_array_to_pointer, make_pointer_type(x->type), make_variable_lvalue_operand(a));
  il_expr_node* element = make_lvalue_operation(eok_subscript, x->type, pair(decay, value()));
  il_expr_node* sum = make_operation(eok_add, x->type, pair(value(), make_integer_operand(1, ik_int)));
  il_expr_node* product = make_operation(eok_multiply, x->type, pair(sum, element));
  std::string order;
  expr_walk_control control;
  auto record = [&](il_expr_node* node, expr_walk_control&) {
    order += node->kind == enk_operation ? expr_operator_symbol(node->op) : node->kind == enk_constant ? "1" : node->variable == x ? "x" : "a";
  };
  control.pre_expr_callback = record;
  control.post_expr_callback = [&](il_expr_node*, expr_walk_control&) { order += ';'; };
  walk_expr_tree(product, control);
  EXPECT_EQ(order, "*+x;1;;[]array-decaya;;x;;;");

  // A long sum needs no stack; a callback can end the walk or keep it out of an operand.
  il_expr_node* long_sum = value();
  for (int i = 0; i < 200000; ++i) long_sum = make_operation(eok_add, x->type, pair(long_sum, value()));
  EXPECT_FALSE(walk_expr_for_side_effects(long_sum));
  int count = 0;
  expr_walk_control stopping;
  stopping.pre_expr_callback = [&](il_expr_node* node, expr_walk_control& walk) {
    walk.terminate = ++count == 10;
    walk.skip_children = node == long_sum->operands;
  };
  walk_expr_tree(long_sum, stopping);
  EXPECT_EQ(count, 3);
}
