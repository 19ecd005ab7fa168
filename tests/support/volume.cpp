#include "support/volume.h"

#include <stdexcept>

std::string runTool(const std::string& command) {
  // exfatprogs reads names in the locale's character set.
  std::string output = outputOf("export LC_ALL=C.UTF-8; ( " + command + " ) 2>&1; echo \" $?\"");
  const std::size_t status = output.rfind(' ');
  if (output.substr(status) != " 0\n") throw std::runtime_error(command + " failed:\n" + output);
  return output.substr(0, status);
}

bool hasTool(const std::string& name) { return !outputOf("command -v " + name).empty(); }

std::string Volume::run(const std::string& command) const {
  std::string full = command;
  const std::size_t place = full.find("{}");
  if (place == std::string::npos) {
    full += " " + path();
  } else {
    full.replace(place, 2, path());
  }
  return runTool(full);
}
