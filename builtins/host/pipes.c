// Pipes: a ring of packets, which include/vtc.h describes. Packets are reserved, copied and committed; a single read or
// write does all three. Those behind a reservation that isn't committed yet wait for it:
//
//     writesReserved           ----A----|--B--|          B is committed, A isn't:
//     writesDone    counts B                              readers see neither
//     readable      ^
//
// All counters go round at a multiple of the ring's length, so each is also a place in it.
#include "host/work_items.h"

typedef struct {
  uint maxPackets;
  uint writesReserved, writesDone, readable;
  uint readsReserved, readsDone, writable;   // writable: places whose packets have been read
  uint unused[25];
  char packets[];
} Pipe;
typedef GLOBAL Pipe* PipePointer;
typedef GLOBAL char* Reservation;            // its first place, from 1 on; null: none

static uint around(PipePointer p) { return ~0u / p->maxPackets / 2 * 2 * p->maxPackets; }
static uint plus(PipePointer p, uint a, uint n) { return a >= around(p) - n ? a - (around(p) - n) : a + n; }
static uint distance(PipePointer p, uint from, uint to) { return to >= from ? to - from : to + (around(p) - from); }
// How many packets the reservation that begins there has: numbers behind the packets.
static GLOBAL uint* countAt(PipePointer p, uint place, uint size) {
  return (GLOBAL uint*)(p->packets + ((size_t)p->maxPackets * size + 3) / 4 * 4) + place;
}

static uint load(GLOBAL uint* x) { return *(volatile GLOBAL uint*)x; }
static int replace(GLOBAL uint* x, uint* known, uint new) {  // else the known value is what stands there now
  const uint found = __sync_val_compare_and_swap(x, *known, new);
  const int done = found == *known;
  *known = found;
  return done;
}

static Reservation reserve(PipePointer p, uint n, uint size, int writes) {
  if (p->maxPackets - 1 >= 1u << 30 || !n || n > p->maxPackets) return 0;
  GLOBAL uint* const reserved = writes ? &p->writesReserved : &p->readsReserved;
  uint first = load(reserved);
  do {
    const uint available = writes ? p->maxPackets - distance(p, load(&p->writable), first) : distance(p, first, load(&p->readable));
    if (n > available) return 0;
  } while (!replace(reserved, &first, plus(p, first, n)));
  const uint place = first % p->maxPackets;
  *countAt(p, place, size) = n;
  return (Reservation)(size_t)(place + 1);
}

static void commit(PipePointer p, Reservation id, uint size, int writes) {
  if (!id) return;
  GLOBAL uint* const reserved = writes ? &p->writesReserved : &p->readsReserved;
  GLOBAL uint* const done = writes ? &p->writesDone : &p->readsDone;
  GLOBAL uint* const free = writes ? &p->readable : &p->writable;
  const uint n = *countAt(p, (uint)(size_t)id - 1, size);
  uint before = load(done);
  while (!replace(done, &before, plus(p, before, n))) {}
  // Nothing is open: all up to here is for the other side, unless somebody found more meanwhile.
  const uint all = load(done);
  if (load(reserved) != all) return;
  uint known = load(free);
  while (distance(p, known, all) <= p->maxPackets && !replace(free, &known, all)) {}
}

// 0, or -1: the packet isn't there.
static int transfer(PipePointer p, Reservation id, uint index, char* data, uint size, int writes) {
  if (!id || index >= *countAt(p, (uint)(size_t)id - 1, size)) return -1;
  GLOBAL char* packet = p->packets + (size_t)(((uint)(size_t)id - 1 + (ulong)index) % p->maxPackets) * size;
  for (uint i = 0; i < size; ++i)
    if (writes) packet[i] = data[i];
    else data[i] = packet[i];
  return 0;
}

static int transferOne(PipePointer p, char* data, uint size, int writes) {
  const Reservation id = reserve(p, 1, size, writes);
  const int result = transfer(p, id, 0, data, size, writes);
  commit(p, id, size, writes);
  return result;
}

// All work-items of the group get the same reservation, or commit it once.
static Reservation reserveForGroup(PipePointer p, uint n, uint size, int writes) {
  if (!idInGroup()) groupSlot()->address = (void*)reserve(p, n, size, writes);
  barrier(3);
  const Reservation id = (Reservation)((GroupSlot volatile LOCAL*)groupSlot())->address;
  barrier(3);
  return id;
}
static void commitForGroup(PipePointer p, Reservation id, uint size, int writes) {
  barrier(3);
  if (!idInGroup()) commit(p, id, size, writes);
  barrier(3);
}

char is_valid_reserve_id(Reservation id) { return id != 0; }

// Each size of a packet has its own functions; those of structures are told it.
#define DIRECTION(way, writes, name, size, kind)                                                                       \
  int __##way##_pipe_internal_##name(PipePointer p, char* data TRANSFER_##kind) { return transferOne(p, data, size, writes); } \
  int __##way##_pipe_reserved_internal_##name(PipePointer p, Reservation id, uint index, char* data TRANSFER_##kind) { \
    return transfer(p, id, index, data, size, writes);                                                                 \
  }                                                                                                                    \
  Reservation __reserve_##way##_pipe_internal_##name(PipePointer p, uint n SIZE_##kind) {                              \
    return reserve(p, n, size, writes);                                                                                \
  }                                                                                                                    \
  Reservation __work_group_reserve_##way##_pipe_internal_##name(PipePointer p, uint n SIZE_##kind) {                   \
    return reserveForGroup(p, n, size, writes);                                                                        \
  }                                                                                                                    \
  Reservation __sub_group_reserve_##way##_pipe_internal_##name(PipePointer p, uint n SIZE_##kind) {                    \
    return reserveForGroup(p, n, size, writes);                                                                        \
  }                                                                                                                    \
  void __commit_##way##_pipe_internal_##name(PipePointer p, Reservation id SIZE_##kind) { commit(p, id, size, writes); } \
  void __work_group_commit_##way##_pipe_internal_##name(PipePointer p, Reservation id SIZE_##kind) {                   \
    commitForGroup(p, id, size, writes);                                                                               \
  }                                                                                                                    \
  void __sub_group_commit_##way##_pipe_internal_##name(PipePointer p, Reservation id SIZE_##kind) {                    \
    commitForGroup(p, id, size, writes);                                                                               \
  }
#define PACKET(name, size, kind)                                                                                       \
  DIRECTION(read, 0, name, size, kind)                                                                                 \
  DIRECTION(write, 1, name, size, kind)                                                                                \
  uint __get_pipe_num_packets_internal_##name(PipePointer p SIZE_##kind) {                                             \
    return p->maxPackets ? distance(p, load(&p->readsReserved), load(&p->readable)) : 0;                               \
  }                                                                                                                    \
  uint __get_pipe_max_packets_internal_##name(PipePointer p SIZE_##kind) { return p->maxPackets; }
#define SIZE_fixed
#define TRANSFER_fixed
#define SIZE_user , uint packetSize
#define TRANSFER_user , uint packetSize, uint alignment
#define FIXED(size) PACKET(size, size, fixed)
FIXED(1) FIXED(2) FIXED(3) FIXED(4) FIXED(6) FIXED(8) FIXED(12) FIXED(16) FIXED(24) FIXED(32) FIXED(48) FIXED(64) FIXED(128)
PACKET(user, packetSize, user)
