// fe [options] file [--then [options] file]...
//
// Runs the front end on its arguments. "--then" separates runs that follow each other in this process;
// the last one's result is the program's.
//
// fe --builtins [options]     lists the built-in functions: name, external name, type
// fe --il [options] file      prints the program as the translator gets it, a line for each statement
// fe --il-tree [options] file ... and a line for each node of an expression, with its type
// fe --il-read, --il-read-tree    ... as it was read: with classes, references and lifetimes
// fe --c-text [options] file  prints the program as C text, or as C++ when it is one of OpenCL; -o names a file for it
//
// --with OTHER                also reads another source, and takes from it what the first one needs; may be repeated
//
// A program whose intermediate language isn't sound is an internal error: the result is 4.
#include <cstdlib>
#include <cstring>
#include <vector>
#include <unistd.h>

#include "frontend/c_text/c_gen.h"
#include "frontend/driver/run.h"
#include "frontend/il/display.h"
#include "frontend/il/il_state.h"
#include "frontend/opencl/builtin.h"

static void print_il(bool trees) {
  fe::il_display display;
  display.show_trees = trees;
  display.program(fe::il.header);
  fputs(display.text.c_str(), stdout);
}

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
  bool lists_builtins = false;
  for (int i = 1; i <= argc; ++i) {
    if (i < argc && !strcmp(argv[i], "--builtins")) {
      request.back_end = [](void*) { fe::list_opencl_builtins(stdout); };
      lists_builtins = true;
      arguments.push_back("--no_remove_unneeded_entities");
    } else if (i < argc && !strcmp(argv[i], "--il")) {
      request.back_end = [](void*) { print_il(false); };
    } else if (i < argc && !strcmp(argv[i], "--il-tree")) {
      request.back_end = [](void*) { print_il(true); };
    } else if (i < argc && !strcmp(argv[i], "--c-text")) {
      request.back_end = fe::c_gen_back_end;
    } else if (i < argc && !strncmp(argv[i], "--il-read", 9)) {
      if (argv[i][9]) request.parsed = [](void*) { print_il(true); };
      else request.parsed = [](void*) { print_il(false); };
      arguments.push_back("--no_code_gen");
    } else if (i + 1 < argc && !strcmp(argv[i], "--with")) {
      request.other_sources.push_back(argv[++i]);
    } else if (i < argc && strcmp(argv[i], "--then") != 0) {
      arguments.push_back(argv[i]);
    } else {
      if (lists_builtins) arguments.push_back(empty_source());
      result = fe::fe_run_compilation_guarded(int(arguments.size()), arguments.data(), request);
      arguments.resize(1);
    }
  }
  return result;
}
