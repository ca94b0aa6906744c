// Doubly linked lists whose links lie in the members: instructions of a block, blocks of a graph, functions.
//
// Inserting and removing never allocates. A member that is taken out keeps its own links, so a loop may
// remove the member that it stands on:
//
//     for (SCInst* inst : block->insts)
//       if (IsDead(inst)) inst->Remove();
#pragma once

#include <stdint.h>

namespace sc {

struct DListNode {
  DListNode* prev = nullptr;
  DListNode* next = nullptr;

  void LinkAfter(DListNode* other) {
    prev = other;
    next = other->next;
    if (next) next->prev = this;
    other->next = this;
  }
  void LinkBefore(DListNode* other) {
    next = other;
    prev = other->prev;
    if (prev) prev->next = this;
    other->prev = this;
  }
  void Unlink() {
    if (prev) prev->next = next;
    if (next) next->prev = prev;
  }
  // Cuts the chain from this node to `last` out of its list and puts it after `position`.
  void MoveRangeAfter(DListNode* last, DListNode* position) {
    prev->next = last->next;
    last->next->prev = prev;
    last->next = position->next;
    position->next->prev = last;
    position->next = this;
    prev = position;
  }
};

// Asks for the memory that a walk will come to. Processors do that by themselves only where a walk touches each line:
// large objects that lie in order have a ReadAhead of their own.
inline void ReadAhead(const DListNode*) {}

template <int32_t distance, class T>   // in members; negative: for walks towards the front
void FetchAhead(const T* member) {
  for (uint32_t line = 0; line < sizeof(T); line += 64)
    __builtin_prefetch(reinterpret_cast<const char*>(member) + distance * int32_t(sizeof(T)) + line);
}

// T derives from DListNode. Head and tail are nodes that are no members; only their outer links are null.
template <class T>
class DList {
 public:
  DList() { Clear(); }
  DList(const DList&) = delete;
  DList& operator=(const DList&) = delete;

  // Members stay as they are.
  void Clear() {
    head_.next = &tail_;
    tail_.prev = &head_;
  }

  bool IsEmpty() const { return head_.next == &tail_; }
  bool HasExactlyOne() const { return !IsEmpty() && head_.next->next == &tail_; }
  uint32_t Count() const {
    uint32_t count = 0;
    for (const DListNode* n = head_.next; n != &tail_; n = n->next) ++count;
    return count;
  }

  T* First() const { return IsEmpty() ? nullptr : static_cast<T*>(head_.next); }
  T* Last() const { return IsEmpty() ? nullptr : static_cast<T*>(tail_.prev); }
  T* Next(const T* member) const { return member->next == &tail_ ? nullptr : static_cast<T*>(member->next); }
  T* Prev(const T* member) const { return member->prev == &head_ ? nullptr : static_cast<T*>(member->prev); }

  void Append(T* member) { member->LinkBefore(&tail_); }
  void Prepend(T* member) { member->LinkAfter(&head_); }
  // Moves all members of the other list behind this one's; the other list is empty then.
  void AppendList(DList& other) {
    if (other.IsEmpty()) return;
    other.head_.next->MoveRangeAfter(other.tail_.prev, tail_.prev);
  }

  class Iterator {
   public:
    explicit Iterator(DListNode* node) : node_(node) {}
    T* operator*() const { return ReadAhead(static_cast<T*>(node_)), static_cast<T*>(node_); }
    Iterator& operator++() { return node_ = node_->next, *this; }
    bool operator!=(const Iterator& other) const { return node_ != other.node_; }

   private:
    DListNode* node_;
  };
  Iterator begin() const { return Iterator(head_.next); }
  Iterator end() const { return Iterator(const_cast<DListNode*>(&tail_)); }

 private:
  DListNode head_, tail_;
};

// The next member of whatever list a node is in, or null. (The tail's own link is null.)
template <class T>
T* NextInList(const T* member) {
  return member->next && member->next->next ? static_cast<T*>(member->next) : nullptr;
}
template <class T>
T* PrevInList(const T* member) {
  return member->prev && member->prev->prev ? static_cast<T*>(member->prev) : nullptr;
}

}  // namespace sc
