#include "support/volume.h"

#include <atomic>
#include <cstring>
#include <stdexcept>

namespace {

/// mkntfs takes the serial number from the clock, and all that it makes within a second would pass for copies of one
/// another. Other tools count in smaller pieces of time, or draw their numbers.
void giveOwnSerialNumber(Volume& volume, std::vector<std::byte> bootSector) {
  static std::atomic<std::uint32_t> last = 0;
  constexpr std::size_t serialNumberAt = 72;
  const std::uint64_t copyAt = volume.sectors() - 1;
  const bool hasCopy = volume.sector(copyAt) == bootSector;
  const std::uint32_t number = ++last;
  std::memcpy(&bootSector[serialNumberAt], &number, sizeof number);
  volume.setSector(0, bootSector);
  if (hasCopy) volume.setSector(copyAt, bootSector);
}

}  // namespace

std::string runTool(const std::string& command) {
  // exfatprogs reads names in the locale's character set.
  std::string output = outputOf("export LC_ALL=C.UTF-8; ( " + command + " ) 2>&1; echo \" $?\"");
  const std::size_t status = output.rfind(' ');
  if (output.substr(status) != " 0\n") throw std::runtime_error(command + " failed:\n" + output);
  return output.substr(0, status);
}

bool hasTool(const std::string& name) { return !outputOf("command -v " + name).empty(); }

Volume::Volume(const std::string& command, std::uint64_t bytes, std::uint32_t sectorSize) : Volume(bytes, sectorSize) {
  run(command);
  const std::vector<std::byte> first = sector(0);
  if (std::memcmp(&first[3], "NTFS    ", 8) == 0) giveOwnSerialNumber(*this, first);
}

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
