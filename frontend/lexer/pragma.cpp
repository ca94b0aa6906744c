#include "frontend/lexer/pragma.h"

#include <cstring>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/driver/command_line.h"
#include "frontend/lexer/directive.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pp_output.h"
#include "frontend/opencl/extension.h"

namespace fe {

bool scan_pragma_operator() { return false; }

void pragma_directive(const source_position& at) {
  pp_token t;
  next_raw_token(t);
  if (t.kind == tok_identifier && !strcmp(t.header->name, "once") && input_stack.top().is_include) {
    input_stack.top().guard_state = igs_once;
    input_stack.top().history->is_once = true;
  }
  resume_output_at(scan.line_start);
  skip_rest_of_directive();
}

} // namespace fe
