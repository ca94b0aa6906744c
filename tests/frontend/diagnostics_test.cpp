// What messages look like, and which are shown.
#include <cstdlib>

#include "fixture.h"
#include "frontend/base/exit.h"
#include "frontend/base/job.h"
#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/message_text.h"
#include "frontend/diagnostics/severity.h"
#include "frontend/driver/command_line.h"
#include "frontend/driver/run.h"
#include "frontend/il/source_file.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/symbols/symbol_entry.h"
#include "type_reader.h"

using namespace fe;

namespace {

// Checks what diagnostics look like, which are shown and how they end a run, by comparing captured
// output with exact strings. The constructor calls begin(), which starts a run and records two
// small sources; a test calls begin() again when it needs settings and counters fresh. Everything
// reported goes through output(), which points the diagnostic stream at memory and turns a
// front_end_exit into a stored code. text_of() and the lambdas in the tests then cut the wanted
// part out of that text.
struct Diagnostics : FrontEnd {
  Diagnostics() { begin(); }

  // A fresh run that has read "k.cl" and a system header "s.h".
  void begin() {
    // start() has to come first, because the settings and sources below belong to the run it
    // begins.
    start();
    // Marks the one-time line "Warnings being treated as errors" as already written; Severities
    // clears the flag to see that line.
    process.warnings_as_errors_announced = true;
    job.display_address_spaces = true;
    opt.primary_source_file_name = "k.cl";
    source("k.cl", "kernel void f(global int *p) {\n\tp[0] = x;\n}\n", 1, 3, false);
    source("s.h", "int s;\n", 10, 10, true);
  }

  void source(const char* name, const char* text, uint32_t first, uint32_t last, bool is_system) {
    il_source_file* file = record_start_of_source_file(nullptr, first, 1, name, name, name, {false, false, is_system});
    record_end_of_source_file(file, last);
    // The line shown beneath a message is taken from this text, found by file name; Layout erases
    // the entry to get a message without it.
    input_stack.texts[name] = std::make_unique<source_text>(source_text{text, false, false});
  }

  // What `reports` writes, and with which code it ends the run, when it does.
  template <class Reports> std::string output(Reports reports) {
    char* text = nullptr;
    size_t size = 0;
    FILE* captured = open_memstream(&text, &size);
    diag.error_output_file = captured;
    // Stays -1 when `reports` returns without ending the run.
    code = -1;
    try {
      reports();
    } catch (const front_end_exit& exit) {
      code = exit.code;
    }
    // `text` and `size` are only dependable once the memory stream is flushed or closed, so this
    // precedes building the string. The buffer then belongs to the caller and is freed below.
    fclose(captured);
    diag.error_output_file = stderr;
    std::string written(text, size);
    free(text);
    return written;
  }
  int code = -1;

  // The text of a message alone.
  std::string text_of(message_id m, std::initializer_list<diag_insert> inserts, source_position at = {2, 1}) {
    // Brief form puts the message on one line with no source line below it, which leaves only the
    // prefix and the newline to cut off.
    opt.brief_diagnostics = true;
    std::string written = output([&] { report(sev_error, m, &at, rm_complete, inserts); });
    opt.brief_diagnostics = false;
    // 7 is the length of "error: "; the extra 1 in the next line drops the final newline.
    size_t start = written.find("error: ") + 7;
    return written.substr(start, written.size() - start - 1);
  }
};

TEST_F(Diagnostics, Layout) {
  // Column 9 of "\tp[0] = x;" is the x, with the tab counted as one column. `nowhere` is all zero
  // and gives a message with a capital first letter and no file or line.
  const source_position at{2, 9}, nowhere{};
  // The tab is repeated in the caret line so that both lines stay aligned: the tab is column 1,
  // seven spaces cover 2 to 8, and the caret stands at 9.
  EXPECT_EQ(output([&] { error_at(msg_undefined_identifier, at, "x"); }),
            "\"k.cl\", line 2: error: identifier \"x\" is undefined\n  \tp[0] = x;\n  \t       ^\n\n");
  EXPECT_EQ(output([&] { warning_at(msg_useless_type_qualifiers, nowhere); }),
            "Warning: type qualifiers are meaningless in this declaration\n\n");
  // Behind the last line, and in a file that can't be shown.
  EXPECT_EQ(output([&] { error_at(msg_exp_rparen, {11, 1}); }), "At end of source: error: expected a \")\"\n\n");
  // With no source line to put a caret under, the column moves into the heading as "(col. 9)".
  input_stack.texts.erase("k.cl");
  EXPECT_EQ(output([&] { error_at(msg_exp_rparen, at); }), "\"k.cl\", line 2 (col. 9): error: expected a \")\"\n\n");

  begin();
  opt.display_error_number = true;
  // A soft error carries "-D" after its number; the hard error below has the same number without
  // it.
  EXPECT_EQ(output([&] {
              soft_error_at(msg_exp_rparen, {3, 1});
            }),
            "\"k.cl\", line 3: error #18-D: expected a \")\"\n  }\n  ^\n\n");
  opt.brief_diagnostics = true;
  EXPECT_EQ(output([&] {
              error_at(msg_exp_rparen, {3, 1});
            }),
            "\"k.cl\", line 3 (col. 1): error #18: expected a \")\"\n");

  // Several lines.
  begin();
  // One diagnostic made by three calls: the supplement is indented under the first line, and the
  // source line with its caret follows once, after both. The supplement adds nothing to the error
  // count, which is therefore 1.
  EXPECT_EQ(output([&] {
              diag_first_line(sev_error, msg_exp_rparen, at);
              diag_supplement(msg_undefined_identifier, "y");
              end_diagnostic();
            }),
            "\"k.cl\", line 2: error: expected a \")\"\n            identifier \"y\" is undefined\n  \tp[0] = x;\n  \t       ^\n\n");
  EXPECT_EQ(diag.error_count, 1u);
}

TEST_F(Diagnostics, LinesBreakAt79Columns) {
  const source_position at{3, 0};      // `"k.cl", line 3: error: ` takes 23 columns
  auto lines = [&](const std::string& word) {
    std::string written = output([&] { error_at(msg_undefined_identifier, at, word.c_str()); });
    // Cuts off the source line "}" and its caret, leaving only the wrapped message.
    return written.substr(0, written.find("\n  }"));
  };
  const std::string start = "\"k.cl\", line 3: error: identifier", margin(10, ' ');
  std::string w30(30, 'w'), w31(31, 'w'), w60(60, 'w'), w90(90, 'w');
  // 23 for the heading, 10 for "identifier", 33 for the space and quoted word, 3 for " is" and 10
  // for " undefined" make 79. One more w pushes the last word to the next line.
  EXPECT_EQ(lines(w30), start + " \"" + w30 + "\" is undefined");       // exactly 79
  EXPECT_EQ(lines(w31), start + " \"" + w31 + "\" is\n" + margin + "undefined");
  // The quoted word needs 62 columns and doesn't fit behind column 33, so it moves down whole;
  // continuation lines start after a margin of 10.
  EXPECT_EQ(lines(w60), start + "\n" + margin + "\"" + w60 + "\" is\n" + margin + "undefined");
  // Too long for any line: broken where the line ends.
  EXPECT_EQ(lines(w90), start + "\n" + margin + "\"" + std::string(68, 'w') + "\n" + margin + std::string(22, 'w') +
                            "\" is undefined");
  // Spaces inside an insert are places to break too: the second and third words share a line, 10 +
  // 31 + 1 + 31 columns wide.
  EXPECT_EQ(lines(w31 + " " + w31 + " " + w31),
            start + " \"" + w31 + "\n" + margin + w31 + " " + w31 + "\" is\n" + margin + "undefined");
  opt.wrap_diagnostics = false;
  EXPECT_EQ(lines(w90), start + " \"" + w90 + "\" is undefined");
}

TEST_F(Diagnostics, TypesAndNames) {
  auto entered = [&](symbol_kind kind, const char* name, auto link) {
    symbol_header* header;
    find_symbol(name, uint32_t(strlen(name)), header);
    symbol* s = alloc_symbol(kind, header, {1, 1});
    link(*s);
    if (source_corresp* entity = symbol_il_source_corresp(s)) link_entity_to_symbol(entity, s);
    return s;
  };
  auto variable = [&](const char* name, const char* type) {
    return entered(sk_variable, name, [&](symbol& s) {
      s.variable = alloc_variable(sc_extern);
      s.variable->type = TypeReader::read(type);
    });
  };
  auto tag = [&](symbol_kind kind, type_kind type) {
    return entered(kind, "S", [&](symbol& s) {
      s.type = alloc_type(type);
      // An enum is an integer type with this mark, so the kind of type alone doesn't tell it from
      // a plain integer.
      s.type->is_enum = type == tk_integer;
    });
  };
  symbol* function = entered(sk_routine, "f", [](symbol& s) {
    s.routine = alloc_routine();
    s.routine->type = TypeReader::read("int *(char, __global float4 *)");
  });
  symbol* parameter = variable("p", "int");
  // The symbol stays an sk_variable; having a param_type is what makes the message say
  // "parameter".
  parameter->variable->param_type = make_param_type(parameter->variable->type, {});

  const struct { symbol* entity; const char* text; } kinds[] = {
    {variable("v", "int"), "variable \"v\""}, {parameter, "parameter \"p\""}, {function, "function \"f\""},
    {entered(sk_type, "t", [](symbol& s) { s.type = alloc_type(tk_typeref); s.type->referenced_type = void_type(); }), "type \"t\""},
    {tag(sk_class_or_struct, tk_struct), "struct \"S\""}, {tag(sk_union, tk_union), "union \"S\""}, {tag(sk_enum, tk_integer), "enum \"S\""},
    {entered(sk_field, "m", [](symbol& s) { s.field = alloc_field(); }), "field \"m\""},
    {entered(sk_constant, "c", [](symbol& s) { s.constant = alloc_constant(ck_integer); }), "constant \"c\""},
    {entered(sk_label, "l", [](symbol& s) { s.label = alloc_label(); }), "label \"l\""},
    {entered(sk_macro, "M", [](symbol&) {}), "macro \"M\""}, {entered(sk_keyword, "if", [](symbol&) {}), "keyword \"if\""},
    {entered(sk_parameter, "q", [](symbol&) {}), "parameter \"q\""}, {entered(sk_undefined, "u", [](symbol&) {}), "\"u\""},
  };
  for (const auto& c : kinds)
    EXPECT_EQ(text_of(msg_already_defined_in_other_unit, {c.entity}),
              std::string(c.text) + " already defined in another translation unit");

  // Set so that the forms below show messages keep using the name "f" and not the link name.
  set_routine_link_name("__f_mangled", function->routine);
  // A digit picks the nth insert of its own kind, so %n2 is x although it is third in the list,
  // and %n3 gives nothing as there are two symbols. In %s4 the 4 is plain text. For symbols, o
  // leaves out the kind, d adds the place of declaration, p the parameters and f the full type; q
  // puts a string in quotes.
  const struct { const char *format, *text; } forms[] = {
    {"%n", "function \"f\""}, {"%no", "\"f\""}, {"%nod", "\"f\" (declared at line 1)"}, {"%nfd", "\"int *f(char, __global float4 *)\" (declared at line 1)"},
    {"%np", "function \"f(char, __global float4 *)\""}, {"%n2", "variable \"x\""}, {"%nf2", "\"int (*x)[2]\""}, {"%n3", ""},
    {"%t1, %t2 100%%", "\"int\", \"__local half *\" 100%"}, {"%sq2%s", "\"b\"a"}, {"%sfour", "afour"}, {"%s4", "a4"}, {"%p", "at line 1"}, {"%p2", "at line 1 of \"s.h\""}, {"%p3", ""}, {"%", "%"},
  };
  source_position here{1, 5}, elsewhere{10, 1};
  symbol* x = variable("x", "int (*)[2]");
  for (const auto& c : forms) {
    std::string text;
    // The last argument is where the message itself stands: %p names no file for a position in
    // "k.cl", but does for the one in "s.h".
    for (const message_piece& piece : expand_message(
             c.format,
             {"a", function, x, TypeReader::read("int"), TypeReader::read("__local half *"), "b", here, elsewhere},
             {2, 1}))
      text += piece.text;
    EXPECT_EQ(text, c.text) << c.format;
  }
}

TEST_F(Diagnostics, Severities) {
  const source_position at{2, 1}, in_system_header{10, 1};
  // Gives the severity word, found between the first two ": " of the output, or an empty string
  // when nothing was written.
  auto shown = [&](int sev, message_id m, const source_position& where) {
    std::string written = output([&] { diag_at(sev, m, where); });
    return written.empty() ? ""
                           : written.substr(written.find(": ") + 2,
                                            written.find(": ", written.find(": ") + 2) - written.find(": ") - 2);
  };
  const message_id m = msg_exp_rparen;
  EXPECT_EQ(shown(sev_remark, m, at), "");
  diag.min_reported_severity = sev_remark;
  EXPECT_EQ(shown(sev_remark, m, at), "remark");
  // Soft errors are dropped in system headers even with the threshold at remark; hard errors are
  // still shown.
  EXPECT_EQ(shown(sev_soft_error, m, in_system_header), "");
  EXPECT_EQ(shown(sev_error, m, in_system_header), "error");

  // The setters return false when they succeed. The last argument tells a command line setting
  // from a later one, which overrides it but can be undone.
  EXPECT_FALSE(set_diagnostic_severity_by_tag("exp_rparen", sev_remark, true));
  EXPECT_EQ(shown(sev_soft_error, m, at), "remark");
  EXPECT_EQ(shown(sev_error, m, at), "error");           // a hard error can't be lowered
  EXPECT_FALSE(diag_would_be_error(m, sev_soft_error));
  EXPECT_FALSE(set_diagnostic_severity(m, sev_none, false));
  EXPECT_EQ(shown(sev_warning, m, at), "");
  EXPECT_FALSE(set_diagnostic_severity(m, 0, false));    // back to what the command line said
  EXPECT_EQ(shown(sev_warning, m, at), "remark");
  // 1 asks for the message to be shown once only.
  EXPECT_FALSE(set_diagnostic_severity(m, 1, false));
  EXPECT_EQ(shown(sev_warning, m, at), "");              // it was shown before
  EXPECT_EQ(shown(sev_error, m, at), "error");
  // Reported as a warning, yet shown as an error without any severity having been set for it here.
  EXPECT_EQ(shown(sev_warning, msg_implicit_function_decl, at), "error");
  for (int number : {0, 2363, -1}) EXPECT_TRUE(set_diagnostic_severity(number, sev_error, true)) << number;
  EXPECT_FALSE(set_diagnostic_severity(msg_end - 1, sev_warning, false));  // the newest one
  // Tags are matched with their case, so "EXP_rparen" is unknown.
  for (const char* tag : {"EXP_rparen", "not_on_this_device", ""})
    EXPECT_TRUE(set_diagnostic_severity_by_tag(tag, sev_error, true)) << tag;

  begin();
  opt.warnings_are_errors = true;
  process.warnings_as_errors_announced = false;
  EXPECT_EQ(output([&] {
              warning_at(m, {3, 1});
            }),
            "Warnings being treated as errors\n\"k.cl\", line 3: error: expected a \")\"\n  }\n  ^\n\n");
  EXPECT_EQ(shown(sev_warning, m, at), "error");
  // Both warnings were turned into errors and are counted as such.
  EXPECT_EQ(diag.error_count, 2u);

  begin();                                               // in a template, what comes again isn't said, up to the limit
  diag.error_limit = 2;
  diag.contexts.push_back({nullptr, at});
  // Of five equal warnings three are counted: two repeats are left out, as many as error_limit.
  output([&] { for (int i = 0; i < 5; ++i) warning_at(m, at); });
  EXPECT_EQ(diag.warning_count, 3u);
}

TEST_F(Diagnostics, EndsOfTheRun) {
  const source_position at{3, 1};
  diag.error_limit = 2;
  // Only the exception thrown at the second error leaves this loop; output() catches it and keeps
  // its code.
  std::string written = output([&] { for (;;) error_at(msg_exp_rparen, at); });
  const std::string message = "\"k.cl\", line 3: error: expected a \")\"\n  }\n  ^\n\n";
  EXPECT_EQ(written,
            message + message +
                "Error limit reached.\n2 errors detected in the compilation of \"k.cl\".\nCompilation terminated.\n");
  EXPECT_EQ(code, 4);

  begin();
  EXPECT_EQ(output([&] { catastrophe_at(msg_out_of_memory, at, ""); }),
            "\"k.cl\", line 3: catastrophic error: out of memory\n  }\n  ^\n\n"
            "1 catastrophic error detected in the compilation of \"k.cl\".\nCompilation terminated.\n");
  // There is no begin() before this one, so the run is still inside its first catastrophe and the
  // second is taken for a loop. 39 is the length of the expected line.
  EXPECT_EQ(output([&] { catastrophe_at(msg_out_of_memory, at, ""); }).substr(0, 39),
            "Loop in catastrophic error processing.\n");
  begin();
  // Ends with "aborted" where a catastrophe says "terminated", but with the same code.
  EXPECT_EQ(output([] { internal_error("a bad record"); }),
            "Internal error: a bad record\n\n1 catastrophic error detected in the compilation of \"k.cl\".\nCompilation aborted.\n");
  EXPECT_EQ(code, 4);
}

TEST_F(Diagnostics, RawListing) {
  char* text = nullptr;
  size_t size = 0;
  job.raw_listing_file = open_memstream(&text, &size);
  // The returned text is dropped, since only the listing matters here.
  output([] {
    diag_first_line(sev_error, msg_exp_rparen, {2, 9});
    diag_supplement(msg_undefined_identifier, std::string(90, 'y').c_str());
    end_diagnostic();
    warning_at(msg_exp_rparen, {});
  });
  // Closing completes `text` and `size`. The pointer is cleared next so that nothing writes to the
  // closed stream later.
  fclose(job.raw_listing_file);
  job.raw_listing_file = nullptr;
  // Each line holds a severity letter, file, line, column and text. The supplement has a small
  // letter and repeats the position, the 90 letters aren't wrapped, and a message without a
  // position gets an empty name and zeros.
  EXPECT_EQ(std::string(text, size), "E \"k.cl\" 2 9 expected a \")\"\ne \"k.cl\" 2 9 identifier \"" +
                                         std::string(90, 'y') + "\" is undefined\nW \"\" 0 0 expected a \")\"\n");
  free(text);
}

} // namespace
