/*
 * Keeps a linked list of debug entries for each instruction id, newest first, with nodes in the
 * arena. New and copied entries all pass through AddEntry, which drops exact duplicates, so
 * repeating a copy adds nothing. Renumber carries whole lists over to new ids, and
 * AddCodeLocations joins entries with chip registers in `code`.
 */
#include "sc/core/dbg_map.h"

namespace sc {

void DbgMap::AddEntry(uint32_t id, const DbgMapInput& entry) {
  // Comparing bytes works because four int32_t fields leave no padding.
  for (const Node* known = First(id); known; known = known->next)
    if (!memcmp(&known->entry, &entry, sizeof entry)) return;
  Node*& first = entries_.At(id);
  first = new (entries_.arena()) Node{entry, first};
}

void DbgMap::CopyEntries(uint32_t from, uint32_t to, bool move) {
  const Node* node = First(from);
  if (!node || from == to) return;
  // Only the head is cleared; `node` still holds the chain.
  if (move) entries_[from] = nullptr;
  for (; node; node = node->next) AddEntry(to, node->entry);
}

void DbgMap::CopyEntriesFrom(const DbgMap& other, uint32_t from, uint32_t to, int32_t channel, int32_t part) {
  for (const Node* node = other.First(from); node; node = node->next)
    if (node->entry.part == channel) AddEntry(to, {node->entry.reg, part, node->entry.channel, node->entry.location});
}

void DbgMap::CopyEntriesForPart(uint32_t from, uint32_t to, int32_t part, int32_t source) {
  for (const Node* node = First(from); node; node = node->next)
    if (node->entry.part == part) AddEntry(to, {node->entry.reg, source, node->entry.channel, node->entry.location});
}

void DbgMap::Renumber(const Vector<int32_t>& newIds) {
  Vector<Node*> entries(entries_.arena());
  for (uint32_t id = 0; id < entries_.size() && id < newIds.size(); ++id)
    if (entries_[id] && newIds[id] >= 0) entries.At(newIds[id]) = entries_[id];
  entries_ = entries;
}

void DbgMap::AddCodeLocations(uint32_t id, const DbgCodeLocation& location, int32_t count) {
  for (const Node* node = First(id); node; node = node->next) {
    if (node->entry.part >= count) continue;
    code.PushBack({node->entry, location});
    // Part 2 of a result that begins at register 8 lies in register 10.
    code.back().location.reg += node->entry.part;
  }
}

}  // namespace sc
