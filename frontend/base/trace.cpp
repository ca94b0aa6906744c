#include "frontend/base/trace.h"

#include <algorithm>
#include <cstring>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/text.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/type_test.h"
#include "platform/numbers.h"

namespace fe {
namespace {

template <class... T>
void print(const char* format, T... values) {
  fprintf(diag.debug_output_file, format, values...);
  fflush(diag.debug_output_file);
}

template <class F>
const debug_request* newest(F matches) {
  auto& requests = trace.debug_requests;
  auto found = std::find_if(requests.rbegin(), requests.rend(), matches);
  return found == requests.rend() ? nullptr : &*found;
}

} // namespace

void debug_enter(int32_t level, const char* name) {
  int32_t saved = trace.debug_level;
  const debug_request* request =
      newest([&](const debug_request& r) { return r.action <= debug_request::lower_level && r.name == name; });
  bool printed = request ? !request->quiet : trace.debug_level >= level;
  if (request) {
    if (request->action == debug_request::set_level) trace.debug_level = request->level;
    else trace.debug_level += request->action == debug_request::raise_level ? request->level : -request->level;
    if (printed) print("==> %s (debug level changed from %d to %d)\n", name, saved, trace.debug_level);
  } else if (printed) {
    print("==> %s\n", name);
  }
  trace.debug_trace_stack.push_back({name, saved, printed});
}

void debug_exit() {
  trace_state::entry entry = trace.debug_trace_stack.back();
  trace.debug_trace_stack.pop_back();
  if (entry.printed) {
    if (trace.debug_level == entry.saved_level) print("<== %s\n", entry.name);
    else print("<== %s (debug level changed from %d to %d)\n", entry.name, trace.debug_level, entry.saved_level);
  }
  trace.debug_level = entry.saved_level;
}

bool debug_flag_is_set(const char* name) {
  return newest([&](const debug_request& r) { return r.action == debug_request::flag && r.name == name; });
}

bool debug_entity_requested(const void* entity, uint8_t entity_kind) {
  source_corresp* names = source_corresp_of_entry(const_cast<void*>(entity), il_entry_kind(entity_kind));
  if (!names || !names->name || !newest([](const debug_request& r) { return r.action == debug_request::entity_name; }))
    return false;
  text_output_control out;
  entity_name_to_text(names, il_entry_kind(entity_kind), out);
  std::string name = out.text;         // a routine answers to f and to f(int)
  if (entity_kind == iek_routine) param_list_to_text(skip_typerefs(static_cast<const il_routine*>(entity)->type), out);
  return newest([&](const debug_request& r) {
    const char* wanted = r.name.c_str() + (r.name.compare(0, 2, "[]") == 0 ? 2 : 0); // "[]": of the primary source
    return r.action == debug_request::entity_name && (wanted == name || wanted == out.text);
  });
}

bool debug_flag_is_set_for_entity(const char* flag, const void* entity, uint8_t entity_kind) {
  auto any = [](debug_request::action_kind action) {
    return newest([=](const debug_request& r) { return r.action == action; });
  };
  if (!any(debug_request::flag)) return debug_entity_requested(entity, entity_kind);
  return debug_flag_is_set(flag) && (!any(debug_request::entity_name) || debug_entity_requested(entity, entity_kind));
}

bool debug_flag_is_set_for_symbol(const char* flag, const symbol* s) {
  if (s->kind == sk_overloaded_function) {
    for (const symbol* member = s->overloads; member; member = member->next_in_scope)
      if (debug_flag_is_set_for_symbol(flag, member)) return true;
    return false;
  }
  il_entry_kind kind;
  void* entity = symbol_il_entity(s, kind);
  return entity && trace.debug_tracing && debug_flag_is_set_for_entity(flag, entity, kind);
}

void add_debug_entity_request(const char* name) {
  trace.debug_tracing = true;
  trace.debug_requests.push_back({debug_request::entity_name, name, 0, false});
}

bool proc_debug_option(const char* text) {
  auto& requests = trace.debug_requests;
  trace.debug_tracing = true;
  if (*text >= '0' && *text <= '9') {
    trace.debug_level = readInt32(text, nullptr, 10);
    return false;
  }
  bool list = false;
  auto scan_name = [&](std::string& name) {
    auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    const char* start = text;
    if (!is_letter(*text)) return false;
    while (is_letter(*text) || *text == '_' || (*text >= '0' && *text <= '9')) ++text;
    name.assign(start, text);
    list |= name == "proc_debug_option";
    return true;
  };
  for (std::string name;; ++text) {
    if (*text == '-' || *text == '#') {
      bool remove = *text++ == '#';
      if (!scan_name(name)) return true;
      if (!remove) requests.push_back({debug_request::flag, name, 0, false});
      else if (const debug_request* old =
                   newest([&](const debug_request& r) { return r.action == debug_request::flag && r.name == name; }))
        requests.erase(requests.begin() + (old - requests.data()));
    } else {
      std::vector<std::string> names;
      do {
        if (!names.empty()) ++text;
        if (!scan_name(name)) return true;
        names.push_back(name);
      } while (*text == ',');
      debug_request request{debug_request::set_level, "", 0, false};
      if (*text == '+' || *text == '-')
        request.action = *text++ == '+' ? debug_request::raise_level : debug_request::lower_level;
      if (*text++ != '=' || *text < '0' || *text > '9') return true;
      char* end;
      request.level = readInt32(text, &end, 10);
      text = end;
      if (*text == '!') {
        request.quiet = true;
        ++text;
      }
      for (std::string& n : names) {
        request.name = std::move(n);
        requests.push_back(request);
      }
    }
    if (*text != ',') break;
  }
  if (*text) return true;
  if (list)
    for (auto r = requests.rbegin(); r != requests.rend(); ++r)
      print("debug request for: %s\naction=%d,  level=%d\n", r->name.c_str(), r->action, r->level);
  return false;
}

} // namespace fe
