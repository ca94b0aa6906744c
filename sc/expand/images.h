// Accesses of images, and of memory in formats, that the chip has in another form.
// Rows of the early and the late stage.
#pragma once

#include "sc/expand/expander.h"

namespace sc {

// Early.
void ExpandImage(Expander& e, SCInst* inst);              // 1D images that are 2D ones, data of 16 bits
void ExpandBufferForm(Expander& e, SCInst* inst);         // data of 16 bits, addresses of 64, an index with the lane's number

// Late.
void ExpandImageDescriptors(Expander& e, SCInst* inst);   // they reach scalar registers, with the fields that the chip wants
void ExpandDescriptorField(Expander& e, SCInst* inst);    // DESCRIPTOR_BFE

// Source i of an access is a descriptor, its address or its place in a table (source `table`): it becomes the
// descriptor itself, of that many bytes, in scalar registers. Lanes with different ones take turns.
void LoadDescriptor(Expander& e, SCInst* inst, int32_t i, int32_t table, uint32_t bytes);

}  // namespace sc
