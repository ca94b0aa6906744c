// How users change what a message counts as, by its number or its tag.
#pragma once

namespace fe {

// Requests: 0 back to the default, 1 show once, else a severity. Both give true when there is no such message.
bool set_diagnostic_severity(int number, int request, bool also_default);
bool set_diagnostic_severity_by_tag(const char* tag, int request, bool also_default);

} // namespace fe
