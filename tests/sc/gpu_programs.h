// The programs of tests/run/gpu that are IL text, as their first line for the tools runs them. Some need a shell for that:
// they have no arguments here.
#pragma once

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

namespace sctest {

struct Program {
  std::string name, il, options;
  std::array<uint32_t, 3> global = {1, 1, 1}, local = {1, 1, 1};
  std::vector<std::string> arguments;
  bool isComplete = true;
};

inline std::vector<Program> ReadPrograms(const std::string& folder) {
  std::vector<Program> programs;
  std::vector<std::string> names;
  for (const auto& file : std::filesystem::directory_iterator(folder))
    if (file.path().extension() == ".il") names.push_back(file.path().filename());
  // A directory is listed in no particular order; sorting makes the programs come in the same one
  // everywhere.
  std::sort(names.begin(), names.end());
  for (const std::string& name : names) {
    std::stringstream text;
    text << std::ifstream(folder + "/" + name).rdbuf();
    Program program = {name, text.str()};
    const size_t start = program.il.find("RUN: %run -t gpus"), end = program.il.find(" | ", start);
    // The "$" stands in for a missing command, so that the next line marks the program as
    // incomplete. Quotes and variables do the same, and then no options are read.
    const std::string command = start == std::string::npos ? "$" : program.il.substr(start, end - start);
    program.isComplete = command.find_first_of("'$") == std::string::npos;
    std::istringstream words(command);
    std::string word;
    for (bool isArgument = false; program.isComplete && words >> word;) {
      if (isArgument) program.arguments.push_back(word);
      else if (word == "-g") words >> program.global[0];
      else if (word == "-l") words >> program.local[0];
      else if (word == "-o") words >> program.options;
      // Set after the tests above, so "%s" itself is no argument but the words behind it are: "-g
      // 64 %s u32[4]:0" gives a global size of 64 and one argument. Words that match nothing, like
      // "-t", are passed over.
      isArgument |= word == "%s";
    }
    programs.push_back(program);
  }
  return programs;
}

}  // namespace sctest
