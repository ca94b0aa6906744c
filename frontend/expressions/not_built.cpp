// Operators whose scanners are still to be written. Each reports itself; whoever writes one takes its line out.
#include "frontend/expressions/expression.h"

namespace fe {

#define FE_NOT_BUILT(scanner, what)       \
  void scanner(operand& op, uint32_t) {   \
    not_supported(what);                  \
    get_token();                          \
    init_error_operand(op);               \
  }
FE_NOT_BUILT(scan_va_start_operator, "va_start")
FE_NOT_BUILT(scan_va_arg_operator, "va_arg")
FE_NOT_BUILT(scan_va_end_operator, "va_end")
FE_NOT_BUILT(scan_va_copy_operator, "va_copy")
#undef FE_NOT_BUILT

} // namespace fe
