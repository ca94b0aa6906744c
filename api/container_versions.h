// Program binaries of four container versions, turned into one another.
//
//     1, 2   the older format: e_machine holds a code for the chip, symbols have the older names, kernels'
//            metadata is IL text and their code an encoded shader image. 2 has an ELF type, 1 has none.
//     3, 4   the current format. 3 remembers that the binary was an older one.
#pragma once

#include "vtc.h"

// Brings a container of version 1 or 2 to version 3 or 4. What can't be converted stays as it is.
void upgradeContainer(BinaryContainer& container, uint32_t version);

// A copy of the binary in any version, 1 to 4. Null: an unknown version, or no memory.
BinaryHandle* createFromBinary(BinaryHandle* source, uint32_t version);
