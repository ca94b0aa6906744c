// Turns the encoded shader images of older binaries into ISA images: the shader compiler's output record
// with the code and tables behind it, as a compile would have stored them.
#pragma once

#include <string>

#include "gpu_backend/sc_image.h"
#include "vtc.h"

// Takes the first encoding whose machine is the target's chip. Empty: there is none, or the chip is too old
// for ISA images; then the old image stays in use.
std::string convertLegacyIsaImage(const ScImageReader& reader, const TargetInfo& target);
