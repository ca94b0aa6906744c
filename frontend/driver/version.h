// What the front end says about itself.
#pragma once

namespace fe {

inline constexpr const char* front_end_version = "4.4";

void write_version();                  // --version
void write_configuration();            // --dump_configuration

} // namespace fe
