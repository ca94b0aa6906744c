// Runs, files, file names and the trace.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>

#include "fixture.h"
#include "frontend/base/exit.h"
#include "frontend/base/file_name.h"
#include "frontend/base/host_file.h"
#include "frontend/base/job.h"
#include "frontend/base/printable.h"
#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/driver/run.h"

using namespace fe;

namespace {

// Drives whole compilations inside the test process and compares exit codes and output, then
// checks the parts below them: opening host files, names and include directories, printable text
// and encodings, and the trace. run() puts the program name before the arguments and returns the
// code with all of stdout followed by all of stderr, so the order between the two streams is lost.
// The tests built on FrontEnd skip the command line and set the shared opt, job, host_files and
// file_names themselves before calling a function.
std::pair<int, std::string> run(std::vector<const char*> arguments) {
  arguments.insert(arguments.begin(), "fe");
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  int code = fe_run_compilation_guarded(int(arguments.size()), arguments.data());
  std::string output = testing::internal::GetCapturedStdout();
  return {code, output + testing::internal::GetCapturedStderr()};
}

TEST(Run, ThousandRunsInOneProcess) {
  std::string source = "/tmp/fe_driver_" + std::to_string(getpid()) + ".cl";
  // The temporary stream is closed at the end of this statement, so the file is complete before
  // the first run. The missing header and the open #if give the runs errors to recover from.
  std::ofstream(source) << "#define F(a, b) a + b\nint x = F(F(1, 2), X);\n#if 1\n#include <nowhere.h>\n";
  const std::vector<std::vector<const char*>> lines = {
    {}, {"--version"}, {"--c++", "--no_rtti", "/nowhere.cl"}, {"--rtti", "k.cl"}, {"--strict", "-Ix", "--gcc", "k.cl"},
    {"--opencl=2", "k.cl"}, {"--dependencies", "-DX", source.c_str()}, {"--output=/dev/null/x", "-P", source.c_str()}, {source.c_str()}, {"--db_ocl=f=3,-g", "/nowhere.cl"}, {"--error_limit=1", "--timing", "/nowhere.cl"},
  };
  std::vector<std::pair<int, std::string>> alone;
  // Each command line runs once to record its result. This also gets allocations that last for the
  // process done before memory is measured.
  for (const auto& line : lines) alone.push_back(run(line));
  EXPECT_EQ(alone[0].first, 4);
  EXPECT_EQ(alone[1].first, 0);
  EXPECT_EQ(alone[2].second, "Catastrophic error: cannot open source file \"/nowhere.cl\"\n\n"
                             "1 catastrophic error detected in the compilation of \"/nowhere.cl\".\nCompilation terminated.\n");

  size_t memory = mallinfo2().uordblks;
  for (size_t i = 0; i < 1000; ++i) {
    size_t line = (i * 5 + i / 7) % lines.size();
    ASSERT_EQ(run(lines[line]), alone[line]) << "run " << i;
  }
  // The slack is for all 1000 runs together, so even five bytes lost in each would exceed it.
  EXPECT_LE(mallinfo2().uordblks, memory + 4096);
  unlink(source.c_str());
}

// Nobody writes to it: opening it would wait for ever.
TEST(Run, Pipe) {
  std::string pipe = "/tmp/fe_pipe_" + std::to_string(getpid());
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // Without wrapping, the phrase looked for below can't be split over two lines by a long pipe
  // name.
  const auto [code, output] = run({"--no_wrap_diagnostics", pipe.c_str()});
  unlink(pipe.c_str());
  EXPECT_EQ(code, 4);
  EXPECT_NE(output.find("not a regular file"), output.npos) << output;
}

// What doesn't fit the output is told with its reason, and the next run has an output again.
TEST(Run, FullOutput) {
  std::string source = "/tmp/fe_full_" + std::to_string(getpid()) + ".cl";
  std::ofstream(source) << "int a;\n";
  // Text still buffered must go to the real stdout before its descriptor is replaced.
  fflush(stdout);
  // Keeps a copy of the real stdout to put back later. Writing to /dev/full fails with "No space
  // left on device".
  int output = dup(STDOUT_FILENO), full = open("/dev/full", O_WRONLY);
  dup2(full, STDOUT_FILENO);
  const char* arguments[] = {"fe", "-P", source.c_str()};
  // run() can't be used here: it captures stdout too, which would take the place of /dev/full.
  testing::internal::CaptureStderr();
  int code = fe_run_compilation_guarded(3, arguments);
  std::string messages = testing::internal::GetCapturedStderr();
  // Put back before the checks, so that their failures can be seen.
  dup2(output, STDOUT_FILENO);
  close(full);
  close(output);
  EXPECT_EQ(code, 4);
  // Compared only up to the start of the system's own reason.
  EXPECT_EQ(messages.substr(0, 72), "Catastrophic error: error while writing preprocessing output file: No sp");
  EXPECT_EQ(run({"-P", source.c_str()}), std::make_pair(0, std::string("int a;\n")));
  unlink(source.c_str());
}

// Messages may go to a file before the source is opened, but not over it.
TEST(Run, MessagesForTheSourceItself) {
  const std::string source = "/tmp/fe_own_" + std::to_string(getpid()) + ".cl", option = "--error_output=" + source;
  std::ofstream(source) << "int a;\n";
  EXPECT_EQ(run({option.c_str(), source.c_str()}).first, 4);
  // Printing the source again shows that it still has its contents; had it been opened for
  // messages, it would be empty.
  EXPECT_EQ(run({"-P", source.c_str()}), std::make_pair(0, std::string("int a;\n")));
  unlink(source.c_str());
}

struct HostFiles : FrontEnd {};

TEST_F(HostFiles, ReasonsForAFailedOpen) {
  const struct { const char *name, *mode; int problems; } cases[] = {
    {"", "rb", file_open_status::invalid_name}, {"/nowhere", "rb", file_open_status::not_found},
    {"/tmp", "rb", file_open_status::directory}, {"/tmp", "wb", file_open_status::directory},
    {"/dev/null", "rb", file_open_status::not_regular}, {"/nowhere/y", "wb", file_open_status::not_found},
  };
  for (const auto& c : cases) {
    file_open_status status;
    EXPECT_EQ(open_file_with_status(c.name, c.mode, status), nullptr) << c.name;
    EXPECT_EQ(status.problems, c.problems) << c.name;
  }
  // Nothing here creates this file: the output is refused because its name equals that of the
  // source.
  opt.primary_source_file_name = "/tmp/fe_driver_source";
  file_open_status status;
  EXPECT_EQ(open_output_file("/tmp/fe_driver_source", true, status), nullptr);
  EXPECT_EQ(status.problems, file_open_status::invalid_name);

  char source[] = "/tmp/fe_driver_XXXXXX";
  // mkstemp writes the final name into the array, which is why it isn't a string constant, and
  // returns an open descriptor that isn't needed.
  close(mkstemp(source));
  opt.primary_source_file_name = source;
  // Gives "/tmp/./fe_driver_...", another spelling of the same file, which must be refused as
  // well.
  EXPECT_EQ(open_output_file((std::string("/tmp/.") + strrchr(source, '/')).c_str(), true, status), nullptr);
  EXPECT_EQ(status.problems, file_open_status::invalid_name);
  unlink(source);
}

TEST_F(HostFiles, Names) {
  // Fixed here so that the results don't depend on where the test is started.
  host_files.current_directory_name = "/work/dir";
  const struct { const char *name, *normal; } normal[] = {
    {"../inc/./a.h", "/work/inc/a.h"}, {"/..//a/", "/a"}, {"..", "/work"}, {"../../../..", "/"}, {"a/b/../../c", "/work/dir/c"}, {"", "/work/dir"},
  };
  for (const auto& c : normal) EXPECT_EQ(normalize_file_name(c.name), c.normal) << c.name;
  // With true the name stays relative: "a/.." cancels out, while the leading ".." steps are kept.
  EXPECT_EQ(normalize_file_name("../a/../../b", true), "../../b");
  // The directory is dropped and the suffix replaced. The dot in "dir.x" is not taken for the
  // start of a suffix, as the next case shows.
  EXPECT_EQ(derive_file_name("dir.x/src.cl", ".pch"), "src.pch");
  EXPECT_EQ(derive_file_name("dir.x/src", ".pch"), "src.pch");
  // 304 characters are cut to 255, the usual limit for a file name on Linux.
  EXPECT_EQ(derive_file_name(std::string(300, 'a').c_str(), ".pch").size(), 255u);
  // Compares pointers: one directory has one stored name.
  EXPECT_EQ(intern_dir_name("a/b.h"), intern_dir_name("a/c.h"));
  EXPECT_STREQ(intern_dir_name("a/b.h"), "a/");
  // A CRC can be continued by passing in the previous one; the result is the well-known CRC-32
  // check value of "123456789".
  EXPECT_EQ(crc32_of_string("6789", crc32_of_string("12345")), 0xcbf43926u);
  opt.primary_source_file_name = "dir/k.cl";
  // Made of the length of "k.cl", the name with its dot replaced, and the given id. The longer id
  // below is replaced by its CRC in hexadecimal.
  EXPECT_STREQ(make_module_id("abc"), "_4_k_cl_abc");
  // The id is kept in file_names, so it is emptied before another is asked for.
  file_names.module_id.clear();
  EXPECT_STREQ(make_module_id("123456789"), "_4_k_cl_cbf43926");
  const std::string source = "123456789";                  // in no file
  job.source = &source;
  file_names.module_id.clear();
  // A source held in memory has no file name: the length is 0, the name part is empty and the CRC
  // is that of the text.
  EXPECT_STREQ(make_module_id(), "_0__cbf43926");
}

TEST_F(HostFiles, IncludeDirectories) {
  auto names = [] {
    std::string all;
    for (const include_dir& dir : file_names.include_search_list)
      all += std::string(dir.name) + (dir.is_system ? "* " : " ");
    return all;
  };
  for (const char* name : {"a", "/usr/include/", "b"}) add_include_search_dir(name, false);
  add_default_include_dir();
  // Starts at the user's "/usr/include/", the very entry that is removed as a duplicate of the
  // system directory. The start then has to move on to "b", or it would refer to an entry no
  // longer in the list.
  file_names.angle_bracket_search_start = std::next(file_names.include_search_list.begin());
  testing::internal::CaptureStderr();
  remove_duplicate_include_dirs();
  EXPECT_NE(testing::internal::GetCapturedStderr().find("specified as both"), std::string::npos);
  EXPECT_EQ(names(), "a b /usr/include* ");
  EXPECT_STREQ(file_names.angle_bracket_search_start->name, "b");

  file_names.include_search_list.push_front({"src/", false});
  // Without stacking, the new directory takes the place of "src/" at the front, and the pop puts
  // the given name back. With stacking, the push below keeps "src/" behind it and the pop only
  // removes the front.
  push_primary_include_search_dir("inc/", true);
  EXPECT_EQ(names(), "inc/* a b /usr/include* ");
  pop_primary_include_search_dir("src/", false);
  opt.stack_referenced_include_directories = true;
  push_primary_include_search_dir("inc/", false);
  EXPECT_EQ(names(), "inc/ src/ a b /usr/include* ");
  pop_primary_include_search_dir("src/", false);
  EXPECT_EQ(names(), "src/ a b /usr/include* ");
}

TEST(Printable, EscapesAndEncodings) {
  // By default control characters and bytes above ASCII are escaped, with quotes and backslashes
  // left alone; escape_quotes does the reverse for the newline, quote and backslash below.
  EXPECT_EQ(printable_string("a\n\"\x01\xff\\"), "a\\n\"\\001\\377\\");
  EXPECT_EQ(printable_string("a\n\"\\", escape_quotes), "a\n\\\"\\\\");
  // The first and last characters of the different UTF-8 lengths. 0x110000 lies behind the last
  // code point and gives no bytes.
  const struct { uint32_t character; const char* bytes; } utf8[] = {
    {0x7f, "\x7f"}, {0x80, "\xc2\x80"}, {0x7ff, "\xdf\xbf"}, {0x800, "\xe0\xa0\x80"}, {0xffff, "\xef\xbf\xbf"}, {0x10ffff, "\xf4\x8f\xbf\xbf"}, {0x110000, ""},
  };
  for (const auto& c : utf8) {
    char bytes[4];
    // The bytes aren't terminated by a zero, so the returned length sets the end of the string.
    EXPECT_EQ(std::string(bytes, utf8_encode_code_point(c.character, bytes)), c.bytes);
  }
  uint16_t units[2];
  EXPECT_EQ(utf16_encode_code_point(0xffff, units), 1);
  EXPECT_EQ(utf16_encode_code_point(0x10ffff, units), 2);
  // 0x10ffff less 0x10000 is 0xfffff; its upper and lower ten bits, 0x3ff each, are added to
  // 0xd800 and 0xdc00.
  EXPECT_EQ(units[0], 0xdbff);
  EXPECT_EQ(units[1], 0xdfff);
  EXPECT_EQ(utf16_encode_code_point(0x110000, units), 0);
  // The first byte is the lowest: 'a' is 0x61 and 'b' is 0x62.
  EXPECT_EQ(bytes_to_target_int("ab", 2), 0x6261u);
}

struct Trace : FrontEnd {
  std::string traced_calls(const char* option) {
    start();
    testing::internal::CaptureStderr();
    // True means that the option was refused.
    failed = proc_debug_option(option);
    {
      // The inner block makes both destructors run, `inner` first, before the captured text is
      // fetched.
      traced outer(3, "outer");
      traced inner(5, "inner");
    }
    return testing::internal::GetCapturedStderr();
  }
  bool failed = false;
};

TEST_F(Trace, Options) {
  // Level 3 shows `outer` but not `inner`, which needs 5. Behind a leading number "-x" sets
  // nothing, unlike behind a request for a function.
  EXPECT_EQ(traced_calls("3,-x"), "==> outer\n<== outer\n");
  EXPECT_FALSE(debug_flag_is_set("x"));
  // Entering `outer` raises the level to 5, which lets `inner` show, and leaving it restores 0.
  EXPECT_EQ(traced_calls("outer=5,-x"), "==> outer (debug level changed from 0 to 5)\n==> inner\n<== inner\n"
                                        "<== outer (debug level changed from 5 to 0)\n");
  EXPECT_TRUE(debug_flag_is_set("x"));
  // The "!" changes the level without showing `outer` itself, and "#x" clears the flag that "-x"
  // has just set.
  EXPECT_EQ(traced_calls("outer+=5!,-x,#x"), "==> inner\n<== inner\n");
  EXPECT_FALSE(debug_flag_is_set("x"));
  // Requests are listed with the latest first; the comparison stops within the second one.
  EXPECT_EQ(traced_calls("outer,inner-=1,-proc_debug_option").substr(0, 83),
            "debug request for: proc_debug_option\naction=4,  level=0\ndebug request for: inner\nac");
  for (const char* wrong : {"a", "a,b", "a=", "a+1", "-", "a=1,", "a=1 b", "+"}) {
    traced_calls(wrong);
    EXPECT_TRUE(failed) << wrong;
  }
}

TEST_F(Trace, OfAProgram) {
  std::string source = "/tmp/fe_trace_" + std::to_string(getpid()) + ".cl";
  std::ofstream(source) << "struct s { int a; };\n/*VARARGS 2*/ int g(struct s *p) { return \\\n p->a; }\n"
                           "#pragma db_opt -needed_flags\n";
  const struct { const char *option, *line; } cases[] = {
      {"1", "seq = 2\n/*VARARGS 2*/ int g(struct s *p) { return  p->a; }\n"},
      {"4", "line splice: seq = 3\n"},
      {"4", "lint VARARGS comment, count = 2\n"},
      {"4", ", curr_routine = \"g\"\n"},
      {"4", ", class = \"struct s\"\n"},
      {"-x", "Setting keep_in_il on type struct s\n"},  // by the pragma
      {"-dump_type_lists", "Type list for file scope 0:\n"},
      {"-dump_lifetimes", "Object lifetime for function scope 2 (g):\n"},
  };
  for (const auto& c : cases) {
    // The temporary option string lives until the end of this statement, so its pointer stays
    // valid during the run.
    std::string output = run({("--db_ocl=" + std::string(c.option)).c_str(), source.c_str()}).second;
    EXPECT_NE(output.find(c.line), std::string::npos) << c.option << ": " << c.line << output.substr(0, 2000);
  }
  EXPECT_NE(run({source.c_str()}).second.find("debug option must be specified"), std::string::npos);
  unlink(source.c_str());
}

TEST_F(Trace, Entities) {
  il_routine* routine = open_function("wanted");
  EXPECT_FALSE(debug_entity_requested(routine, iek_routine));
  add_debug_entity_request("wanted");
  // No "dump" flag is set yet, but while there are no flags at all a request for the entity is
  // enough. Once "-other" is given, "dump" has to be named as well.
  EXPECT_TRUE(debug_flag_is_set_for_entity("dump", routine, iek_routine));
  proc_debug_option("-other");
  EXPECT_FALSE(debug_flag_is_set_for_entity("dump", routine, iek_routine));
  proc_debug_option("-dump");
  EXPECT_TRUE(debug_flag_is_set_for_entity("dump", routine, iek_routine));

  // A new run drops the earlier requests and flags.
  start();
  routine = open_function("f");
  // A request with parameters must match the function's type; this one takes none, so only
  // "f(void)" does.
  add_debug_entity_request("f(int)");
  EXPECT_FALSE(debug_entity_requested(routine, iek_routine));
  add_debug_entity_request("f(void)");
  EXPECT_TRUE(debug_entity_requested(routine, iek_routine));
}

} // namespace
