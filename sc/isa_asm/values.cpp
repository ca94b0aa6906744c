// Values and the variables that hold them. A value never changes once anyone else may see it: variables share theirs
// with whoever reads them, and copy it when an element is to be changed.
#include <cmath>
#include <cstdio>

#include "sc/isa_asm/language.h"

namespace sc {

namespace {

// tk4_array takes exactly this many, 16777216, and refuses more; the two forms of tk4_new_node go
// straight to NewNode and aren't held to it.
constexpr int64_t kMostElements = 1 << 24;

tk4_node* NewNode(tk4_language& tk, uint32_t kind, uint64_t count) {
  tk4_node* node = tk.heap.Alloc(kind, count, count * sizeof(tk4_item));
  node->position = tk4_note_position(tk);
  return node;
}

// The low 28 bits of an address are the slot's number, the bits above tell the scope. Globals
// count from the first slot of tk.variables, locals and labels from the start of the current
// frame: with start 40, local 3 is slot 43 and global 3 is slot 3. Null means beyond the slots;
// callers turn it into an internal error.
tk4_node** Slot(tk4_language& tk, uint32_t address) {
  const bool global = address & tk4_global, label = !global && address & tk4_labels;
  tk4_frames& frames = label ? tk.labelVariables : tk.variables;
  const uint64_t slot = uint64_t(address & ((1u << 28) - 1)) + (global ? 0 : frames.start);
  return slot < frames.slots.size() ? &frames.slots[slot] : nullptr;
}

bool IsGlobalOrLocal(uint32_t address) { return address & tk4_global || !(address & tk4_labels); }

}  // namespace

float tk4_item::number() const {
  float value;
  memcpy(&value, &a, sizeof value);
  return value;
}

// ---- Making nodes

tk4_node* tk4_array(tk4_language& tk, uint32_t kind, int64_t count) {
  // count is signed and wide, so that a negative one is still recognised here instead of becoming
  // a huge size. tk4_error doesn't return.
  if (count < 0 || count > kMostElements)
    tk4_error(tk, "ASZMIS", "an array can't have %lld elements", static_cast<long long>(count));
  return NewNode(tk, kind, count);
}

tk4_node* tk4_new_node(tk4_language& tk, uint32_t kind, const std::vector<tk4_item>& items) {
  tk4_node* node = NewNode(tk, kind, items.size());
  std::copy(items.begin(), items.end(), node->items());
  return node;
}
tk4_node* tk4_new_node(tk4_language& tk, uint32_t kind, std::initializer_list<tk4_item> items) {
  tk4_node* node = NewNode(tk, kind, items.size());
  std::copy(items.begin(), items.end(), node->items());
  return node;
}
tk4_node* tk4_one(tk4_language& tk, uint32_t kind, tk4_item item) { return tk4_new_node(tk, kind, {item}); }
tk4_node* tk4_int(tk4_language& tk, int32_t value) { return tk4_one(tk, tk4::Integer, value); }
tk4_node* tk4_float(tk4_language& tk, float value) {
  uint32_t bits;
  memcpy(&bits, &value, sizeof bits);
  // The bits go into the item, not the converted value: 0.5 is kept as 0x3F000000, which number()
  // reads back.
  return tk4_one(tk, tk4::Float, bits);
}

tk4_node* tk4_register(tk4_language& tk, tk4_reg first, uint32_t count) {
  tk4_node* node = tk4_array(tk, tk4::Register, count);
  // One item per register, each a whole register word with its class, so that tk4_print_value can
  // make a tk4_reg of an item by itself.
  for (uint32_t i = 0; i < count; ++i) (*node)[i] = first.word + i;
  return node;
}

tk4_node* tk4_variable(tk4_language& tk, uint32_t slot, tk4_scope scope) {
  // Slot takes the number and the scope apart again, so slot must stay below 1 << 28, or it runs
  // into the scope's bits.
  return tk4_one(tk, tk4::Variable, slot | scope);
}

tk4_node* tk4_instruction(tk4_language& tk, const char* name, const std::vector<tk4_item>& operands,
                          const std::vector<tk4_mod>& modifiers, uint32_t kind) {
  std::vector<tk4_item> list;
  for (const tk4_mod& modifier : modifiers) {
    std::vector<tk4_item> items = {tk4_name(tk, modifier.name)};
    if (modifier.value) items.push_back(modifier.value);
    list.push_back(tk4_new_node(tk, tk4::Modifier, items));
  }
  return tk4_new_node(tk, kind, {tk4_name(tk, name), tk4_new_node(tk, tk4::Operands, operands),
                                 tk4_new_node(tk, tk4::Modifiers, list)});
}

tk4_node* tk4_new_function(tk4_language& tk, tk4_clause_type type, uint32_t variables, tk4_node* body,
                           const std::vector<tk4_item>& parameters, uint32_t labels) {
  tk4_node* definition = tk4_new_node(
      tk, tk4::Definition, {variables, labels, tk4_new_node(tk, tk4::Parameters, parameters), body, uint32_t(type)});
  // The Function node points to its definition, and tk4_values_equal compares that pointer: two
  // functions of the same text made by two calls are different.
  return tk4_one(tk, tk4::Function, definition);
}

tk4_node* tk4_new_labels(tk4_language& tk, int64_t count) {
  tk4_node* labels = tk4_array(tk, tk4::Labels, count);
  for (uint32_t i = 0; i < labels->count; ++i) (*labels)[i] = tk.nextLabel++;
  return labels;
}

void tk4_keep(tk4_language& tk, tk4_node* node) { tk.heap.roots.push_back(node); }

// ---- Variables

tk4_node* tk4_var_get(tk4_language& tk, const tk4_item& variable) {
  tk4_node** slot = Slot(tk, variable.a);
  if (!slot) tk4_internal_error(tk, IsGlobalOrLocal(variable.a) ? "INT009" : "INT022");
  // The caller now holds the same node as the variable, so it may no longer be changed in place;
  // the next tk4_var_change makes a copy. An unassigned variable gives null, which callers must
  // expect.
  if (*slot) (*slot)->changeable = false;
  return *slot;
}

// Stores the node itself, not a copy, and leaves its changeable mark alone. A node that comes
// marked will be written in place by tk4_var_change, so nobody else may hold it. Null makes the
// variable unassigned again.
void tk4_var_set(tk4_language& tk, const tk4_item& variable, tk4_node* value) {
  tk4_node** slot = Slot(tk, variable.a);
  if (!slot) tk4_internal_error(tk, IsGlobalOrLocal(variable.a) ? "INT010" : "INT023");
  *slot = value;
}

tk4_node* tk4_var_change(tk4_language& tk, const tk4_item& variable) {
  tk4_node** slot = Slot(tk, variable.a);
  if (!slot) tk4_internal_error(tk, IsGlobalOrLocal(variable.a) ? "INT010" : "INT023");
  if (!*slot) tk4_error(tk, "UNDEFV", "variable read before written");
  // Only the first change after a read copies: setting x[0], x[1] and x[2] in a row makes one copy
  // at most. Don't keep the returned node across a tk4_var_get of the same variable, for then the
  // reader sees later writes.
  if (!(*slot)->changeable) {
    tk4_node* copy = tk4_array(tk, (*slot)->kind, (*slot)->count);
    std::copy((*slot)->items(), (*slot)->items() + copy->count, copy->items());
    copy->changeable = true;
    *slot = copy;
  }
  return *slot;
}

// ---- Conversions

tk4_node* tk4_promote(tk4_language& tk, uint32_t kind, tk4_node* node) {
  if (!node) tk4_error(tk, "NULLIN", "invalid input can't be promoted");
  // The same node comes back, not a copy, so callers mustn't write into the result.
  if (node->kind == kind) return node;
  switch (kind) {
    case tk4::Float: {
      if (node->kind != tk4::Integer) tk4_error(tk, "NFLOAT", "cannot promote to float");
      tk4_node* floats = tk4_array(tk, tk4::Float, node->count);
      for (uint32_t i = 0; i < node->count; ++i) {
        const float value = float((*node)[i].integer());
        memcpy(&(*floats)[i].a, &value, sizeof value);
      }
      return floats;
    }
    case tk4::Elements: {
      if (node->kind != tk4::Variable) tk4_error(tk, "NOTVAR", "cannot promote to variable-elements");
      const tk4_node* value = tk4_var_get(tk, node->Get(0));
      if (!value) tk4_error(tk, "LSLICE", "cannot obtain an lvalue slice of an unassigned variable");
      tk4_node* elements = tk4_array(tk, tk4::Elements, value->count);
      // An element is the variable's node and an index, not a value; tk4_read_lvalue looks the
      // value up when it is needed.
      for (uint32_t i = 0; i < value->count; ++i) (*elements)[i] = tk4_item(node, i);
      return elements;
    }
  }
  tk4_error(tk, "NOPROM", "bad type");
}

// What stands in the variable or the elements that could be assigned to.
tk4_node* tk4_read_lvalue(tk4_language& tk, const tk4_node* node) {
  if (node && node->kind == tk4::Variable) {
    if (tk4_node* value = tk4_var_get(tk, node->Get(0))) return value;
    tk4_error(tk, "UNDEFV", "variable read before written");
  }
  if (!node || node->kind != tk4::Elements) tk4_internal_error(tk, "INT016");
  tk4_node* result = tk4_array(tk, tk4::Integer, node->count);
  bool floats = false;
  // The first pass copies the items and learns whether there is a float; the second runs only then
  // and copies again, converting. For an integer 1 beside a float 2.5 the result is 1.0 and 2.5;
  // integers alone stay as they are.
  for (uint32_t pass = 0; pass < 2; ++pass) {         // elements of integers become floats if any other is one
    for (uint32_t i = 0; i < node->count; ++i) {
      const tk4_item& element = node->items()[i];
      const tk4_node* value = element.node ? tk4_var_get(tk, element.node->Get(0)) : nullptr;
      if (!value) tk4_error(tk, "UNDEFV", "variable read before written");
      // Checked at each read, because the variable may have been given a shorter array since its
      // elements were listed.
      if (element.b >= value->count) tk4_error(tk, "MAXIDX", "array index/slice exceeds size");
      const bool numbers = value->kind == tk4::Integer || value->kind == tk4::Float;
      if (!i && !pass) result->kind = value->kind;
      // The first element sets the kind. The others must have it too, except that integers and
      // floats go together; a register beside an integer is an error.
      const bool mixes = numbers && (result->kind == tk4::Integer || result->kind == tk4::Float);
      if (value->kind != result->kind && !mixes)
        tk4_error(tk, "LVTYPE", "l-value elements have to share common type");
      floats |= value->kind == tk4::Float;
      (*result)[i] = value->items()[element.b];
      if (pass && value->kind == tk4::Integer) {
        const float number = float(value->items()[element.b].integer());
        memcpy(&(*result)[i].a, &number, sizeof number);
      }
    }
    if (!floats) break;
    result->kind = tk4::Float;
  }
  return result;
}

// Closures with equal arguments are the same code.
bool tk4_values_equal(tk4_language& tk, const tk4_node* a, const tk4_node* b) {
  if (a == b) return true;
  if (!a || !b || a->kind != b->kind || a->count != b->count) return false;
  tk4_level level(tk);
  for (uint32_t i = 0; i < a->count; ++i) {
    const tk4_item &x = a->items()[i], &y = b->items()[i];
    switch (a->kind) {
      case tk4::Integer: case tk4::Register: case tk4::List: case tk4::Labels: case tk4::Asic:
        if (x.a != y.a) return false;
        break;
      case tk4::Function:
        if (x.node != y.node) return false;
        break;
      case tk4::Float:
        // Compared as numbers, not bits: 0.0 equals -0.0, and a NaN equals nothing, except where
        // both sides are the same node.
        if (!(x.number() == y.number())) return false;
        break;
      case tk4::Text:
        if (!x.node || !y.node || strcmp(x.node->text(), y.node->text())) return false;
        break;
      case tk4::Closure: case tk4::Call:
        if (!tk4_values_equal(tk, x.node, y.node)) return false;
        break;
      case tk4::Shader: return false;
      default: tk4_internal_error(tk, "INT027");
    }
  }
  return true;
}

// Of what it doesn't look at, few closures differ in nothing else.
uint64_t tk4_hash(const tk4_node* value) {
  if (!value) return 0;
  // Values that tk4_values_equal finds equal must get the same hash. Floats add nothing beyond
  // their kind, so float values of whatever count hash alike and are told apart by the comparison.
  uint64_t hash = value->kind;
  auto add = [&hash](uint64_t more) { hash = (hash ^ more) * 0x9E3779B97F4A7C15, hash ^= hash >> 32; };
  for (uint32_t i = 0; i < value->count; ++i) {
    const tk4_item& item = value->items()[i];
    if (value->kind == tk4::Function) add(uintptr_t(item.node));
    else if (value->kind != tk4::Float) add(item.a);      // 0.0 is −0.0
  }
  return hash;
}

// ---- Printing

void tk4_print_value(tk4_language& tk, const tk4_node* node, std::string& out) {
  if (!node) tk4_error(tk, "NULLIN", "there is no value to print");
  char text[64];
  if (node->count != 1) out += "[ ";
  for (uint32_t i = 0; i < node->count; ++i) {
    const tk4_item& item = node->items()[i];
    // Some cases write to out themselves; without this, the text of the item before would be added
    // a second time below.
    text[0] = 0;
    switch (node->kind) {
      case tk4::Integer: snprintf(text, sizeof text, "%d ", item.integer()); break;
      case tk4::Float: snprintf(text, sizeof text, "%f ", item.number()); break;
      case tk4::Text: (out += item.node ? item.node->text() : "") += ' '; break;
      case tk4::Labels: snprintf(text, sizeof text, "<@%u> ", item.a); break;
      case tk4::Register: {
        const tk4_reg reg(item.a);
        const char* file = reg.itsClass() == tk4_reg::Vector ? "v" : reg.itsClass() == tk4_reg::Scalar ? "s" : nullptr;
        if (file) snprintf(text, sizeof text, "%s%u ", file, reg.number());
        else out += reg.itsClass() == tk4_reg::Off ? "off " : "??? ";
        break;
      }
      case tk4::Shader: {
        const tk4_finished_shader* shader = tk4_code_of(node);
        if (!shader) break;
        snprintf(text, sizeof text, "NUM_SGPRS %d\nNUM_VGPRS %d\n", shader->settings.sgpr_count,
                 shader->settings.vgpr_count);
        out += text;
        for (uint32_t at = 0; at < shader->code.size(); at += 2) {
          const uint32_t second = at + 1 < shader->code.size() ? shader->code[at + 1] : 0;
          snprintf(text, sizeof text, "@%06x %08x %08x\n", at, shader->code[at], second);
          out += text;
        }
        for (const tk4_register_write& write : shader->registers) {
          snprintf(text, sizeof text, "REG_WRITE %04X %08X\n", write.address, write.value);
          out += text;
        }
        // text still holds the last line printed, which would otherwise appear twice.
        text[0] = 0;
        break;
      }
      default: snprintf(text, sizeof text, "<?%u> ", node->kind);
    }
    out += text;
  }
  if (node->count != 1) out += "] ";
}

}  // namespace sc
