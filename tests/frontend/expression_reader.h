// Reads one expression as a program would hold it in a function, with variables of any type:
//
//     ExpressionReader reader({"--march=gpu"});
//     reader.declare("global int*", "p");
//     reader.read("p[1] + 1L");         reader.type "long", reader.text "...", reader.messages "516 ..."
#pragma once
#include <string>
#include <vector>

#include "fixture.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/driver/command_line.h"
#include "frontend/base/exit.h"
#include "frontend/base/job.h"
#include "frontend/driver/trans_unit.h"
#include "frontend/expressions/full_expression.h"
#include "frontend/il/source_file.h"
#include "frontend/il/text.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/lexer.h"
#include "frontend/operands/conversion.h"
#include "frontend/symbols/symbol_entry.h"
#include "type_reader.h"

class ExpressionReader {
 public:
  explicit ExpressionReader(std::vector<const char*> options = {}) {
    using namespace fe;
    reset_run_state();
    std::vector<const char*> arguments{"fe", "--display_error_number"};
    arguments.insert(arguments.end(), options.begin(), options.end());
    arguments.push_back("t.cl");
    process_command_line(int(arguments.size()), arguments.data());
    opt.wrap_diagnostics = false;
    job.display_address_spaces = true;
    derive_target_configuration();
    trans_unit_init();
    il_routine* routine = alloc_routine();
    routine->name = "f";
    routine->type = make_routine_type(void_type());
    scope_opening opening{sck_function};
    opening.routine = routine;
    push_scope(opening);
  }
  ~ExpressionReader() { fe::reset_run_state(); }

  fe::il_variable* declare(const char* type, const char* name, bool at_file_scope = false) {
    using namespace fe;
    il_variable* variable = make_variable(TypeReader::read(type), at_file_scope ? sc_static : sc_auto, scopes.scope_depth);
    variable->name = name;
    symbol* s = full_enter_symbol(name, uint32_t(strlen(name)), sk_variable, at_file_scope ? 0 : scopes.scope_depth);
    s->variable = variable;
    variable->symbol = s;
    s->value_set = true;
    return variable;
  }

  // Everything up to the end of the text, in a context of the kind that is wanted.
  void read(const std::string& source, fe::expr_kind kind = fe::ek_normal) {
    run(source, [&] {
      fe::full_expr_context context(kind);
      fe::scan_expr(op);
      fe::convert_operand_value(op);
      op.references = nullptr;
    });
    describe();
  }
  void read_constant(const std::string& source) {        // as the bound of an array
    run(source, [&] {
      fe::il_constant constant{};
      fe::scan_integral_constant_expression(constant);
      fe::make_operand_from_constant(&constant, op);
    });
    describe();
  }

  template <class Scan> void run(const std::string& source, const Scan& scan) {
    using namespace fe;
    texts_.push_back(std::make_unique<source_text>(source_text{source + "\n", false, false}));
    source_text& text = *texts_.back();
    input_stack_entry entry{};
    entry.text = &text;
    entry.next_line = text.content.data();
    entry.source_file = entry.current_source_file =
        record_start_of_source_file(nullptr, fe::scan.seq_number_last_read + 1, 1, "t.cl", "t.cl", "t.cl", {});
    entry.history = &input_stack.histories["t.cl"];
    input_stack.files.clear();
    input_stack.files.push_back(entry);
    fe::scan.cursor = "\n";
    fe::scan.after_end_of_all_source = false;
    testing::internal::CaptureStderr();
    exit_code = 0;
    try {
      get_token();
      scan();
    } catch (const front_end_exit& exit) {
      exit_code = exit.code;
    }
    rest = lex.curr_token == tok_end_of_source ? "" : curr_token_text();
    output = testing::internal::GetCapturedStderr();
    messages.clear();                                    // "error 516, warning 61"
    for (size_t at = 0; (at = output.find('#', at)) != std::string::npos; ++at) {
      size_t line = output.rfind('\n', at);
      line = line == std::string::npos ? 0 : line + 1;
      const char* sev = output.find(": error", line) < at ? "error " : output.find(": remark", line) < at ? "remark " : "warning ";
      messages += (messages.empty() ? "" : ", ") + std::string(sev) + std::to_string(atoi(output.c_str() + at + 1));
    }
  }

  fe::operand op;
  std::string type, text, messages, output, rest;
  int exit_code = 0;

 private:
  void describe() {
    using namespace fe;
    text_output_control type_text, value_text;
    type_to_text(op.type, type_text);
    type = op.kind == ok_error ? "error" : type_text.text;
    value_text.debug_form = true;
    if (op.kind == ok_constant) constant_to_text(&op.constant, false, value_text);
    if (op.kind == ok_expression) expr_to_text(op.expr, value_text);
    text = value_text.text;
  }

  std::vector<std::unique_ptr<fe::source_text>> texts_;
};
