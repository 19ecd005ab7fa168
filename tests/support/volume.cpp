#include "support/volume.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <stdexcept>

#include "common/error_codes.h"

namespace {

// Users without root's rights don't have these folders in their path, but the tools work on files for them as well.
const std::string toolPath = "PATH=\"$PATH:/usr/sbin:/sbin\"; ";

}  // namespace

std::string runTool(const std::string& command) {
  const std::string shell = toolPath + "LC_ALL=C.UTF-8; export PATH LC_ALL; { " + command + "; } 2>&1";
  FILE* pipe = popen(shell.c_str(), "r");
  if (!pipe) throw std::runtime_error("no shell for: " + command);
  std::string output;
  std::array<char, 4096> part;
  while (const std::size_t n = fread(part.data(), 1, part.size(), pipe)) output.append(part.data(), n);
  if (pclose(pipe) != 0) throw std::runtime_error(command + " failed:\n" + output);
  return output;
}

bool hasTool(const std::string& name) {
  const std::string command = toolPath + "command -v " + name + " >/dev/null 2>&1";
  return std::system(command.c_str()) == 0;
}

Volume::Volume(std::uint64_t bytes, std::uint32_t sectorSize) {
  std::string name = (std::filesystem::temp_directory_path() / "salvadex-volume-XXXXXX").string();
  file_ = mkstemp(name.data());
  if (file_ < 0 || ftruncate(file_, static_cast<off_t>(bytes)) != 0) throw std::runtime_error("cannot make " + name);
  path_ = name;
  sectorSize_ = sectorSize;
  lastSector_ = bytes / sectorSize - 1;
  geometry_ = Fdisk::AdvancedLocus(63, 254, lastSector_);
}

Volume::~Volume() {
  close(file_);
  std::error_code ignored;
  std::filesystem::remove(path_, ignored);
}

Common::Error Volume::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (operation == IoOp::Invalidate) return {};
  if (first > lastSector_ || count > lastSector_ + 1 - first) {
    return Common::ErrorRecord::create(Common::ErrorCode::filePosition);
  }
  const auto bytes = static_cast<ssize_t>(count * sectorSize_);
  const auto place = static_cast<off_t>(first * sectorSize_);
  const ssize_t done = operation == IoOp::Read ? pread(file_, buffer, static_cast<std::size_t>(bytes), place)
                                               : pwrite(file_, buffer, static_cast<std::size_t>(bytes), place);
  return done == bytes ? Common::Error() : Common::ErrorRecord::createSystemStatus(Common::errnoToWin32(errno));
}

std::uint64_t Volume::nextWritten(std::uint64_t sector) {
  const off_t found = lseek(file_, static_cast<off_t>(sector * sectorSize_), SEEK_DATA);
  if (found < 0) return errno == ENXIO ? lastSector_ + 1 : sector;
  return std::max(sector, static_cast<std::uint64_t>(found) / sectorSize_);
}

std::string Volume::run(const std::string& command) const {
  std::string full = command;
  const std::size_t place = full.find("{}");
  if (place == std::string::npos) {
    full += " " + path_.string();
  } else {
    full.replace(place, 2, path_.string());
  }
  return runTool(full);
}
