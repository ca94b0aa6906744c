// The collected heap. Nodes refer to each other by their items alone, so marking needs to know nothing of kinds, and
// it keeps a list of what is still to be marked: a program may be nested as deeply as its builder likes.
//
// Each collection looks at all that is alive. It waits until as much again has been made, so a program of a million
// instructions isn't gone through every thousand of them; nor does it wait for long when values are large.
#include <stdlib.h>

#include <new>
#include <utility>

#include "sc/isa_asm/language.h"
#include "sc/isa_asm/program.h"

namespace sc {

namespace {

constexpr uint32_t kSteps = 1024;
constexpr uint64_t kMuch = 64 << 20;

// Memory of small nodes is kept for the next ones; not where a sanitizer wants to see who uses it too late.
#ifdef __SANITIZE_ADDRESS__
constexpr bool kKeeps = false;
#else
constexpr bool kKeeps = true;
#endif

// The item of a ShaderRecord: what the node owns.
tk4_finished_shader*& Record(tk4_node* node) { return *reinterpret_cast<tk4_finished_shader**>(node + 1); }

}  // namespace

tk4_heap::~tk4_heap() {
  while (tk4_node* node = newest_) {
    newest_ = node->next;
    Free(node);
  }
  for (tk4_node* node : kept_)
    while (node) free(std::exchange(node, node->next));
}

void tk4_heap::Free(tk4_node* node) {
  if (node->kind == tk4::ShaderRecord) delete Record(node);
  const uint32_t size = node->bytes / sizeof(tk4_item);
  if (!kKeeps || size >= std::size(kept_) || node->bytes % sizeof(tk4_item)) return free(node);
  node->next = kept_[size];
  kept_[size] = node;
}

tk4_node* tk4_heap::Alloc(uint32_t kind, uint64_t count, uint64_t size) {
  tk4_node* node = nullptr;
  const uint64_t items = size / sizeof(tk4_item);
  if (items < std::size(kept_) && size % sizeof(tk4_item) == 0 && kept_[items]) {
    node = kept_[items];
    kept_[items] = node->next;
    memset(static_cast<void*>(node), 0, sizeof(tk4_node) + size);
  } else {
    node = size >> 30 ? nullptr : static_cast<tk4_node*>(calloc(1, sizeof(tk4_node) + size));
    if (!node) throw std::bad_alloc();
  }
  node->next = newest_;
  node->kind = kind;
  node->count = uint32_t(count);
  node->bytes = uint32_t(size);
  newest_ = node;
  ++nodes;
  bytes += sizeof(tk4_node) + size;
  return node;
}

bool tk4_heap::Step() {
  if (!bytesLeft_) bytesLeft_ = bytes;     // the first program, which has just been built
  return bytes >= 2 * bytesLeft_ + (++steps_ >= kSteps ? 0 : kMuch);
}

uint64_t tk4_heap::SizeOf(tk4_node* node) {
  return sizeof(tk4_node) + node->bytes + (node->kind == tk4::ShaderRecord ? 4 * Record(node)->code.capacity() : 0);
}

void tk4_heap::Mark(tk4_node* node) {
  if (!node || node->marked) return;
  node->marked = true;
  toMark_.push_back(node);
}

void tk4_heap::Collect(const std::vector<tk4_node*>& others) {
  steps_ = 0;
  for (const std::vector<tk4_node*>* from : {static_cast<const std::vector<tk4_node*>*>(&roots), &others})
    for (tk4_node* node : *from) Mark(node);
  while (!toMark_.empty()) {
    const tk4_node* node = toMark_.back();
    toMark_.pop_back();
    for (uint32_t i = 0; i < node->count; ++i) Mark(node->items()[i].node);
  }

  tk4_node** link = &newest_;
  while (tk4_node* node = *link) {
    if (node->marked) {
      node->marked = false;
      link = &node->next;
    } else {
      *link = node->next;
      --nodes;
      bytes -= SizeOf(node);
      Free(node);
    }
  }
  bytesLeft_ = bytes;
}

// ---- Nodes with something else than items

tk4_node* tk4_name(tk4_language& tk, const char* characters) {
  const size_t size = strlen(characters) + 1;
  tk4_node* name = tk.heap.Alloc(tk4::Characters, 0, size);
  memcpy(name + 1, characters, size);
  return name;
}
tk4_node* tk4_text(tk4_language& tk, const char* characters) {
  return tk4_one(tk, tk4::Text, tk4_name(tk, characters));
}

const char* tk4_node::text() const {
  const tk4_node* node = this;
  for (int i = 0; i < 2 && node && node->kind != tk4::Characters; ++i) node = node->Get(0).node;
  return node && node->kind == tk4::Characters ? node->characters() : "";
}

tk4_node* tk4_new_shader(tk4_language& tk, std::unique_ptr<tk4_finished_shader> shader) {
  tk4_node* storage = tk.heap.Alloc(tk4::ShaderRecord, 0, sizeof(tk4_finished_shader*));
  Record(storage) = shader.release();
  tk.heap.bytes += tk4_heap::SizeOf(storage) - sizeof(tk4_node) - storage->bytes;
  return tk4_one(tk, tk4::Shader, storage);
}

const tk4_finished_shader* tk4_code_of(const tk4_node* shader) {
  tk4_node* storage = shader && shader->kind == tk4::Shader ? shader->Get(0).node : nullptr;
  return storage && storage->kind == tk4::ShaderRecord ? Record(storage) : nullptr;
}

}  // namespace sc
