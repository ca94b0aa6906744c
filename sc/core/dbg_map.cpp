#include "sc/core/dbg_map.h"

#include "sc/core/inline_vector.h"

namespace sc {
namespace {

constexpr int32_t kParts[] = {1, 1, 2, 4};   // of a value, by kind

// The chosen entries of an id, last one first: the order in which copies are added. They are gathered before
// any is, since the new id may be the old one.
struct Gathered : InlineVector<DbgMapInput, 16> {
  template <class Entries, class Choose>
  Gathered(const Entries& entries, int32_t id, Choose chosen) {
    auto range = entries.equal_range(id);
    for (auto i = range.second; i != range.first;) {
      if (!chosen((--i)->second)) continue;
      Resize(size() + 1, entries.get_allocator().arena);
      (*this)[size() - 1] = i->second;
    }
  }
};

}  // namespace

bool DbgMap::AddEntry(int32_t id, int32_t kind, int32_t reg, int32_t channel, int32_t location) {
  if (!enabled_) return false;
  entries_.insert({id, {kind, reg, 0, channel, location}});
  return true;
}

bool DbgMap::CopyEntries(int32_t from, int32_t to, bool move) {
  if (!HasEntries(from)) return false;
  Gathered found(entries_, from, [](const DbgMapInput&) { return true; });
  if (move) entries_.erase(from);
  for (const DbgMapInput& entry : found) entries_.insert({to, entry});
  return true;
}

bool DbgMap::CopyEntriesFrom(const DbgMap& other, int32_t from, int32_t to, int32_t channel) {
  if (!enabled_) return false;
  bool any = false;
  auto range = other.entries_.equal_range(from);
  for (auto i = range.first; i != range.second; ++i) {
    if (channel >= 0 && i->second.channel != channel) continue;
    entries_.insert({to, i->second});
    any = true;
  }
  return any;
}

bool DbgMap::CopyEntriesForPart(int32_t from, int32_t to, int32_t part) {
  if (!enabled_) return false;
  auto covers = [part](const DbgMapInput& e) { return e.kind >= 0 && e.kind < 4 && part < kParts[e.kind]; };
  Gathered found(entries_, from, covers);
  for (DbgMapInput entry : found) {
    if (entry.kind >= 2) entry.part = part;
    entries_.insert({to, entry});
  }
  return found.size() != 0;
}

bool DbgMap::SplitEntries(int32_t from, int32_t low, int32_t high) {
  if (!enabled_) return false;
  Gathered found(entries_, from, [](const DbgMapInput& entry) { return entry.kind == 2; });
  if (!found.size()) return false;
  entries_.erase(from);
  for (DbgMapInput entry : found) {
    entry.part = 0;
    entries_.insert({low, entry});
    entry.part = 1;
    entries_.insert({high, entry});
  }
  return true;
}

bool DbgMap::RemoveMaskedEntries(int32_t id, const uint8_t (&mask)[4], uint8_t marker) {
  if (!enabled_) return false;
  bool any = false;
  auto range = entries_.equal_range(id);
  for (auto i = range.first; i != range.second;) {
    bool masked = mask[i->second.channel & 3] == marker;
    i = masked ? entries_.erase(i) : std::next(i);
    any |= masked;
  }
  return any;
}

void DbgMap::Renumber(const Vector<int32_t>& newIds) {
  if (entries_.empty()) return;
  Multimap<DbgMapInput> renumbered(entries_.get_allocator().arena);
  for (const auto& [id, entry] : entries_)
    if (uint32_t(id) < newIds.size() && newIds[id] >= 0) renumbered.insert({newIds[id], entry});
  entries_.swap(renumbered);
}

bool DbgMap::AddCodeLocations(int32_t id, DbgCodeLocation location, int32_t count) {
  if (!HasEntries(id)) return false;
  DbgMapInput entry = entries_.lower_bound(id)->second;
  for (; count > 0; --count, ++location.reg) {
    code_.insert({entry.location, {entry, location}});
    if (entry.kind < 4) ++entry.part;
  }
  return true;
}

}  // namespace sc
