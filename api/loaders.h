// A compiler's seven loaders: the tables of functions through which the driver reaches each phase.
#pragma once

#include "vtc.h"

// Fills the loaders with the built-in functions, and with those of the phase libraries that the options
// name. False: a library refused; emptyLoaders clears up. The five phases' own built-in slots come later,
// with setupPhaseDefaults.
bool fillLoaders(CompilerHandle& compiler, const CompilerOptions* options);

// Takes leave of the phase libraries and frees what the loaders hold. Loaders that were never filled are
// passed over.
void emptyLoaders(CompilerHandle& compiler);
