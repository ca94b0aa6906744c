#include "frontend/driver/version.h"

#include "frontend/diagnostics/diag_state.h"

namespace fe {

void write_version() {
  fprintf(diag.error_output_file, "Tav C/C++ Front End, version %s (%s %s)\n", front_end_version, __DATE__, __TIME__);
  fprintf(diag.error_output_file, "Compiles OpenCL C, C and C++.\n\n");
}

void write_configuration() {
  static const char kListing[] =
#include "frontend/driver/configuration.inc"
  ;
  fprintf(diag.error_output_file,
          "/* Configuration data for Tav C/C++ Front End */\n/* version %s, built on %s at %s. */\n\n",
          front_end_version, __DATE__, __TIME__);
  fputs(kListing, diag.error_output_file);
}

} // namespace fe
