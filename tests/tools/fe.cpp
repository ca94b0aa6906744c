// fe [options] file [--then [options] file]...
//
// Runs the front end on its arguments. "--then" separates runs that follow each other in this process;
// the last one's result is the program's.
#include <cstring>
#include <vector>

#include "frontend/driver/run.h"

int main(int argc, char** argv) {
  std::vector<const char*> arguments{argv[0]};
  int result = 0;
  for (int i = 1; i <= argc; ++i) {
    if (i < argc && strcmp(argv[i], "--then") != 0) {
      arguments.push_back(argv[i]);
      continue;
    }
    result = fe::fe_run_compilation_guarded(int(arguments.size()), arguments.data());
    arguments.resize(1);
  }
  return result;
}
