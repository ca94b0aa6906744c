#!/usr/bin/env python3
"""Writes a SPIR kernel as the first LLVM with SPIR did: attributes in one word, metadata with the types of its operands,
pointers that say what loads and calls need to know, values by their own numbers.

    kernel void k(global float* p) { size_t i = get_global_id(0); p[i] = sqrt(p[i]); }"""
import struct
import sys


class Stream:
    def __init__(self):
        self.bits, self.count, self.width, self.blocks = 0, 0, 2, []

    def fixed(self, value, width):
        self.bits |= value << self.count
        self.count += width

    def vbr(self, value, width):
        more = 1 << (width - 1)
        while value >= more:
            self.fixed(value & (more - 1) | more, width)
            value >>= width - 1
        self.fixed(value, width)

    def align(self):
        self.count = (self.count + 31) // 32 * 32

    def block(self, number, width=4):
        self.fixed(1, self.width)
        self.vbr(number, 8)
        self.vbr(width, 4)
        self.align()
        self.blocks.append((self.width, self.count))
        self.width = width
        self.count += 32   # its length, once it's known

    def end(self):
        self.fixed(0, self.width)
        self.align()
        self.width, start = self.blocks.pop()
        self.bits |= (self.count - start - 32) // 32 << start

    def record(self, code, *values):
        self.fixed(3, self.width)
        self.vbr(code, 6)
        values = [ord(v) if isinstance(v, str) else v for v in values]
        self.vbr(len(values), 6)
        for value in values:
            self.vbr(value, 6)


s = Stream()
s.fixed(0xdec04342, 32)
s.block(8, 3)                                  # the module
s.record(1, 0)

s.block(9, 3)                                  # attributes: nounwind is bit 5
s.record(1, 0xffffffff, 1 << 5)
s.end()

TYPES = [(2,), (3,), (7, 32), (8, 1, 1), (21, 0, 0, 3), (21, 0, 2, 2), (21, 0, 1, 1), (8, 4, 0), (8, 5, 0), (8, 6, 0), (16,)]
VOID, FLOAT, I32, POINTER, _, _, _, KERNEL, QUERY, ROOT, METADATA = range(len(TYPES))
s.block(17)
s.record(1, len(TYPES))
for type in TYPES:
    s.record(*type)
s.end()

s.record(2, *"spir-unknown-unknown")
s.record(3, *"e-p:32:32:32-i64:64:64")
s.record(8, KERNEL, 76, 0, 0, 1, 0, 0, 0, 0, 0)        # 0: k
s.record(8, QUERY, 75, 1, 0, 1, 0, 0, 0, 0, 0)         # 1: get_global_id
s.record(8, ROOT, 75, 1, 0, 1, 0, 0, 0, 0, 0)          # 2: sqrt

s.block(11)                                    # constants
s.record(1, I32)
s.record(4, 0)                                         # 3: 0
s.record(4, 2)                                         # 4: 1
s.end()

s.block(15)                                    # metadata: strings, then nodes of (type, value)
for text in ["kernel_arg_addr_space", "kernel_arg_access_qual", "none", "kernel_arg_type", "float*", "kernel_arg_type_qual", ""]:
    s.record(1, *text)
s.record(8, METADATA, 0, I32, 4)                       # 7
s.record(8, METADATA, 1, METADATA, 2)
s.record(8, METADATA, 3, METADATA, 4)
s.record(8, METADATA, 5, METADATA, 6)
s.record(8, KERNEL, 0, METADATA, 7, METADATA, 8, METADATA, 9, METADATA, 10)
s.record(4, *"opencl.kernels")
s.record(10, 11)
s.end()

s.block(14)                                    # names
for number, name in enumerate(["k", "_Z13get_global_idj", "_Z4sqrtf"]):
    s.record(1, number, *name)
s.end()

s.block(12)                                    # k; 5: p
s.record(1, 1)
s.record(34, 1, 75 << 1, 1, 3)                         # 6: get_global_id(0)
s.record(4, 5, 6)                                      # 7: p + 6
s.record(20, 7, 3, 0)                                  # 8: a load
s.record(34, 1, 75 << 1, 2, 8)                         # 9: sqrt
s.record(24, 7, 9, 3, 0)                               # a store
s.record(10)
s.end()
s.end()
sys.stdout.buffer.write(s.bits.to_bytes((s.count + 7) // 8, "little"))
