// The text of -h: every option that is neither internal nor retired, in the order of the table.

#include "common/build_options.h"

namespace {

const char kHeader[] =
    "Option Summary:\n"
    "\tUse those options in clBuildProgram() directly in the OpenCL host application or\n"
    "\tduring runtime by setting environment variables : ZOR_OCL_BUILD_OPTIONS and \n"
    "\tZOR_OCL_BUILD_OPTIONS_APPEND. ZOR_OCL_BUILD_OPTIONS will override the options\n"
    "\tused in the host application, whereas ZOR_OCL_BUILD_OPTIONS_APPEND appends to\n"
    "\tthe options. For example, assume '-cl-opt-disable' is used in the host application,\n"
    "\tand with\n"
    "\t\tset ZOR_OCL_BUILD_OPTIONS=-O\n"
    "\tit will override '-cl-opt-disable' with '-O';  with\n"
    "\t\tset ZOR_OCL_BUILD_OPTIONS_APPEND=-g\n"
    "\tit will append '-g' to '-cl-opt-disable' (ie '-cl-opt-disable -g').\n"
    "\n"
    "\tThose environment variables are useful for changing build options without changing\n"
    "\tand re-building (compiling) the host application.\n"
    "\n"
    "OPTIONS:\n";

// How a value is written behind the name: "=<value>", "[<0-9 | a-z>]", " dir".
std::string valueForm(Option option, const OptionDescriptor& row) {
  if (option == Option::D) return " name[=<definition>]";
  if (option == Option::I) return " dir";
  if (row.flags & OPT_NOVALUE) return "";

  std::string form;
  const bool equals = row.flags & OPT_EQUALS, spaced = row.flags & OPT_SPACED;
  if (row.flags & OPT_JOINED)
    form = equals && spaced ? "[ |=]" : equals ? "[=]" : spaced ? "[ ]" : "";
  else
    form = equals && spaced ? "{ |=}" : equals ? "=" : spaced ? " " : "";
  switch (row.type) {
    case OptionType::Bool: form += "0|1"; break;
    case OptionType::Int:
    case OptionType::Uint: form += "<number>"; break;
    case OptionType::Char: form += "<0-9 | a-z>"; break;
    case OptionType::String: form += option == Option::saveTemps ? "<prefix>" : "<value>"; break;
  }
  return row.flags & OPT_VALUE ? form : "[" + form + "]";
}

std::string writtenForm(Option option, const OptionDescriptor& row) {
  if (row.flags & OPT_F_FORM) return std::string("-f[no-]") + row.name;
  if (row.flags & OPT_M_FORM) return std::string("-m[no-]") + row.name;
  const std::string value = valueForm(option, row);
  std::string form = "-" + (row.name + value);
  if (row.alternate) form += "  --" + (row.alternate + value);
  return form;
}

}  // namespace

std::string optionHelp() {
  std::string text = kHeader;
  for (unsigned i = 0; i < unsigned(Option::count); ++i) {
    const OptionDescriptor& row = kOptions[i];
    if (row.flags & (OPT_INTERNAL | OPT_RETIRED)) continue;
    text += "\t" + writtenForm(Option(i), row) + "\n\t    " + row.help + "\n\n";
  }
  return text;
}
