/*
 * Reads, writes and lists firmware variables as files of a folder, and wraps the kernel's SMBIOS
 * table in the header that Windows puts before it. The folders come from current(), which takes
 * them from the environment or from /sys; without a folder of variables their methods answer
 * notImplemented. Inside, the helpers report an errno, which statusOf() turns into an NtStatus at
 * the end of each public method. A write first lifts the file's immutable flag through Mutable,
 * which puts it back when the method returns.
 */
#include "platform/linux/host_firmware.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/vfs.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <set>

#include "common/byte_view.h"
#include "common/number.h"
#include "platform/linux/unique_fd.h"
#include "platform/windows/layer.h"

namespace {

namespace NtStatus = Windows::NtStatus;
using Bytes = std::vector<std::byte>;

// The vendor of the variables that UEFI itself defines, in lower case as in the file names and
// with the hyphen before it.
constexpr std::string_view globalSuffix = "-8be4df61-93ca-11d2-aa0d-00e098032b8c";

std::uint32_t statusOf(int number) {
  switch (number) {
    case 0:
      return NtStatus::success;
    case ENOENT:
      return NtStatus::variableNotFound;
    case ENOSPC:
      return NtStatus::noRoomForVariables;
    case EACCES:
    case EPERM:
    case EROFS:
      return NtStatus::accessDenied;
    default:
      return NtStatus::unsuccessful;
  }
}

bool isEfivarfs(const std::string& path) {
  // The width and sign of f_type differ between machines; cut to 32 bits it compares equal to the
  // magic number on all of them.
  struct statfs status {};
  return statfs(path.c_str(), &status) == 0 && static_cast<std::uint32_t>(status.f_type) == EFIVARFS_MAGIC;
}

/// Answers an errno. The kernel's files don't always know their size beforehand.
int readFile(const std::string& path, Bytes& out) {
  const UniqueFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file.isOpen()) return errno;
  std::array<std::byte, 4096> part;
  for (;;) {
    const ssize_t count = ::read(file.get(), part.data(), part.size());
    if (count == 0) return 0;
    // An interrupted read passes both tests and is tried again.
    if (count < 0 && errno != EINTR) return errno;
    if (count > 0) out.insert(out.end(), part.begin(), part.begin() + count);
  }
}

/// The kernel makes most variables immutable, so that no "rm -r" ruins the machine. This lifts that while it lives.
class Mutable {
 public:
  explicit Mutable(const std::string& path) : file_(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
    // A file that is missing or has no such flags leaves 0, which turns both calls of setFlags()
    // into nothing.
    if (!file_.isOpen() || ioctl(file_.get(), FS_IOC_GETFLAGS, &flags_) != 0) flags_ = 0;
    setFlags(flags_ & ~FS_IMMUTABLE_FL);
  }
  ~Mutable() { setFlags(flags_); }
  bool exists() const { return file_.isOpen(); }

 private:
  void setFlags(int flags) {
    // Asks for the flags found at first, not the new ones, so the destructor restores the flag
    // only where it was set before.
    if (flags_ & FS_IMMUTABLE_FL) ioctl(file_.get(), FS_IOC_SETFLAGS, &flags);
  }

  UniqueFd file_;
  int flags_ = 0;
};

/// The firmware takes one write as the whole new value. An ordinary file has to be cut afterwards.
int writeVariable(const std::string& path, const Bytes& contents) {
  const UniqueFd file(open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
  if (!file.isOpen()) return errno;
  // Must stay a single call, as a second one would replace the value instead of continuing it.
  const ssize_t count = ::write(file.get(), contents.data(), contents.size());
  if (count < 0) return errno;
  if (static_cast<std::size_t>(count) != contents.size()) return ENOSPC;
  // If 12 bytes replace 20 in an ordinary file, the last 8 of the old value are still there and
  // are cut off.
  return isEfivarfs(path) || ftruncate(file.get(), count) == 0 ? 0 : errno;
}

const char* givenFolder() {
  const char* folder = std::getenv("SALVADEX_FIRMWARE");
  // A variable that is set but empty counts as not set.
  return folder && *folder ? folder : nullptr;
}

}  // namespace

HostFirmware HostFirmware::current() {
  if (const char* folder = givenFolder()) return HostFirmware(folder);
  if (std::getenv("SALVADEX_DISKS")) return HostFirmware("");
  // Where nothing is mounted on it the folder is empty, and would look like a firmware without entries.
  const std::string variables = "/sys/firmware/efi/efivars";
  return HostFirmware(isEfivarfs(variables) ? variables : "", "/sys/firmware/dmi/tables");
}

bool HostFirmware::isGiven() { return givenFolder() != nullptr; }

bool HostFirmware::hasVariables() const {
  std::error_code ignored;
  // An empty name is no directory either. With the error code given, a failure answers false
  // instead of throwing.
  return std::filesystem::is_directory(variables_, ignored);
}

std::string HostFirmware::pathOf(Common::WStringView name, const Common::Guid& vendor) const {
  Common::WString guid = Common::fromUtf8(vendor.toString());
  Common::toLower(guid);
  std::string file = Common::toUtf8(name) + '-' + Common::toUtf8(guid);
  std::replace(file.begin(), file.end(), '/', '!');  // as the kernel does
  return variables_ + '/' + file;
}

std::uint32_t HostFirmware::read(Common::WStringView name, const Common::Guid& vendor, Bytes& data,
                                 std::uint32_t& attributes) const {
  if (!hasVariables()) return NtStatus::notImplemented;
  Bytes contents;
  // A missing file becomes variableNotFound here.
  if (const int failure = readFile(pathOf(name, vendor), contents)) return statusOf(failure);
  // An empty file is what a write leaves that the firmware refused.
  if (contents.size() <= sizeof attributes) return NtStatus::variableNotFound;
  attributes = *Common::ByteView(contents).at<std::uint32_t>(0);
  data.assign(contents.begin() + sizeof attributes, contents.end());
  return NtStatus::success;
}

std::uint32_t HostFirmware::write(Common::WStringView name, const Common::Guid& vendor, std::span<const std::byte> data,
                                  std::uint32_t attributes) const {
  if (!hasVariables()) return NtStatus::notImplemented;
  const std::string path = pathOf(name, vendor);
  // Has to come before the deletion or the write, which an immutable file would refuse. It also
  // remembers whether the file was there beforehand.
  const Mutable variable(path);
  if (data.empty()) return statusOf(unlink(path.c_str()) == 0 ? 0 : errno);

  Bytes contents(sizeof attributes + data.size());
  // Attributes and data go into one buffer, because the firmware needs them in the same write.
  std::memcpy(contents.data(), &attributes, sizeof attributes);
  std::copy(data.begin(), data.end(), contents.begin() + sizeof attributes);
  const int failure = writeVariable(path, contents);
  // A refused write may leave a file that it has just created, which would look like a variable.
  // One that existed before is kept.
  if (failure && !variable.exists()) unlink(path.c_str());
  return statusOf(failure);
}

std::uint32_t HostFirmware::listBootEntries(std::vector<std::uint16_t>& numbers) const {
  if (!hasVariables()) return NtStatus::notImplemented;
  constexpr std::string_view prefix = "Boot";
  constexpr std::size_t digits = 4;
  std::set<std::uint16_t> found;
  std::error_code failure;
  for (std::filesystem::directory_iterator file(variables_, failure), end; file != end; file.increment(failure)) {
    const std::string name = file->path().filename();
    // Only names of 4 + 4 + 37 = 45 characters go on, so substr() below takes exactly the four
    // digits. "BootOrder" is too long; "BootNext" fits, but "Next" is no hexadecimal number.
    if (name.size() != prefix.size() + digits + globalSuffix.size()) continue;
    std::uint64_t number = 0;
    if (name.starts_with(prefix) && name.ends_with(globalSuffix) &&
        Common::parseNumber(number, name.substr(prefix.size(), digits).c_str(), 16)) {
      found.insert(static_cast<std::uint16_t>(number));
    }
  }
  // The set has put them in ascending order, whatever the folder's order was. After a failure the
  // numbers found until then are still handed over.
  numbers.assign(found.begin(), found.end());
  return statusOf(failure.value());
}

Bytes HostFirmware::readSmbios() const {
  Bytes table, entryPoint;
  if (tables_.empty() || readFile(tables_ + "/DMI", table) != 0 || table.empty()) return {};
  readFile(tables_ + "/smbios_entry_point", entryPoint);
  // The version follows the anchor ("_SM_" or "_SM3_"), a checksum and a length.
  const Common::ByteView entry(entryPoint);
  // In "_SM_" the character at 3 is the underscore, so the version is at 4 + 1 + 1 = 6; in "_SM3_"
  // it is the 3, and the version is at 5 + 1 + 1 = 7. Without an entry point the version becomes
  // 0.0.
  const std::size_t versionAt = entry.at<char>(3) == '3' ? 7 : 6;

  const auto length = static_cast<std::uint32_t>(table.size());
  // Windows' header: major and minor version at 1 and 2, the table's length at 4. The length
  // leaves out the header itself, so a table of 1000 bytes is returned as 1008 with 1000 written
  // there.
  std::array<std::byte, 8> header{};
  header[1] = entry.at<std::byte>(versionAt).value_or(std::byte{});
  header[2] = entry.at<std::byte>(versionAt + 1).value_or(std::byte{});
  std::memcpy(&header[4], &length, sizeof length);
  table.insert(table.begin(), header.begin(), header.end());
  return table;
}
