// What each pragma does when its time comes. pragmas.def says which function does which; they stand in
// declarations/pragma_handlers.cpp, as most of them act on declarations.
#pragma once
#include "frontend/lexer/pragma.h"

namespace fe {

struct pragma_target { void* entity; il_entry_kind kind; il_statement* statement; }; // all null: it stands alone

// A pragma's own tokens. Between begin and end they are all that get_token reads, looking ahead included; what was
// read before comes back with `end`, which whoever called the handler calls.
class pragma_tokens {
 public:
  void begin(const pending_pragma& pragma);
  void end();  // reports tokens left over, unless `quiet`
  bool quiet = false;
  source_position name_position{};     // of the last that was asked for

  // Skips what must come next, or reports it and is quiet from then on.
  bool require(token_kind kind, message_id missing, int sev = sev_error);
  bool require_name(std::string& name, message_id missing = msg_exp_identifier, int sev = sev_error);

 private:
  bool has_begun_ = false;
  current_token outer_token_;
  cached_token* outer_rescan_list_;
  std::vector<reusable_cache_entry> outer_caches_;
  bool outer_sources_pending_;
  pp_token outer_unread_;
  bool outer_has_unread_, outer_newline_, outer_expansion_, outer_hold_;
};

namespace pragma_handlers {

using function = void(const pending_pragma& pragma, const pragma_target& target, pragma_tokens& tokens);
function format_arguments, pack, ident, once, stdc, stdc_state, opencl, unroll, gcc, diagnostics, debug, macro_stack,
    map_region, comment, conform, include_alias, instantiation;

} // namespace pragma_handlers

} // namespace fe
