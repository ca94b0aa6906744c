// Other programs of the host, such as an assembler.
#pragma once

#include <string>
#include <vector>

namespace host {

// Runs a program, whose path is the first word, and waits for it. The result is its exit code, or -1 if it couldn't
// start and -2 if a signal ended it; then `problem` says more.
//
// How the process treats its children is the host's business: it may ignore their ends, or have a thread that waits for
// all of them. This child's end is told to nobody but us.
int runProgram(const std::vector<std::string>& words, std::string& problem);

}  // namespace host
