// fe [options] file [--then [options] file]...
//
// Runs the front end on its arguments. "--then" separates runs that follow each other in this process;
// the last one's result is the program's.
//
// fe --builtins [options]     lists the built-in functions: name, external name, type
#include <cstdlib>
#include <cstring>
#include <vector>
#include <unistd.h>

#include "frontend/driver/run.h"
#include "frontend/opencl/builtin.h"

static const char* empty_source() {
  static char name[] = "/tmp/fe-XXXXXX";
  close(mkstemp(name));
  atexit([] { unlink(name); });
  return name;
}

int main(int argc, char** argv) {
  fe::run_request request;
  std::vector<const char*> arguments{argv[0]};
  int result = 0;
  for (int i = 1; i <= argc; ++i) {
    if (i < argc && !strcmp(argv[i], "--builtins")) {
      request.back_end = [](void*) { fe::list_opencl_builtins(stdout); };
    } else if (i < argc && strcmp(argv[i], "--then") != 0) {
      arguments.push_back(argv[i]);
    } else {
      if (request.back_end) arguments.push_back(empty_source());
      result = fe::fe_run_compilation_guarded(int(arguments.size()), arguments.data(), request);
      arguments.resize(1);
    }
  }
  return result;
}
