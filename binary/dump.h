// Everything that a container knows about its binary, as text: a debugging aid with a fixed layout.
#pragma once

#include <iosfwd>

class BinaryContainer;

void dumpBinary(BinaryContainer& container, std::ostream& out);
