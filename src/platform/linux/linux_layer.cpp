/*
 * Answers the program's Windows calls from Linux: statvfs and ioctl for volumes, /proc for mounts
 * and processes, and other programs for links and restarts. Callers reach it through
 * LayerNT::instance(), which gives the one LinuxLayer unless a Replace object has put another
 * layer before it. The helpers at the top read settings files, the udev database and the mount
 * table, and return empty text when they find nothing.
 */
#include "platform/linux/linux_layer.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <mntent.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "common/error.h"
#include "platform/linux/programs.h"
#include "platform/linux/unique_fd.h"

namespace {

using Common::WString;
using Common::WStringView;

/// Win32 error numbers that have no errno.
constexpr std::uint32_t invalidParameter = 87, notSupported = 50, unrecognizedVolume = 1005;

// Null while the LinuxLayer itself is in use. The pointer is borrowed, so the other layer must
// outlive its Replace.
std::atomic<Windows::LayerNT*> replacement{nullptr};

std::uint32_t lastError() { return Common::errnoToWin32(errno); }

/// The text after "KEY=" in a file of such lines; empty when there is none.
std::string readSetting(const std::string& path, std::string_view key) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    // The sign must follow the key at once, so the key "NAME" doesn't match a line "NAMES=x".
    if (line.starts_with(key) && line.substr(key.size(), 1) == "=") return line.substr(key.size() + 1);
  }
  return {};
}

/// udev writes what isn't a plain character as "\x20".
std::string decodeUdev(std::string_view text) {
  std::string out;
  while (!text.empty()) {
    if (text.size() >= 4 && text.starts_with("\\x")) {
      // "My\x20Disk" becomes "My Disk". Each code stands for one byte, so a UTF-8 letter may take
      // several.
      out += static_cast<char>(std::strtoul(std::string(text.substr(2, 2)).c_str(), nullptr, 16));
      text.remove_prefix(4);
    } else {
      out += text[0];
      text.remove_prefix(1);
    }
  }
  return out;
}

// The file system is asked first. Where it doesn't support that, the label comes from udev's
// record of the block device, found by its numbers, as in "b8:1".
std::string readLabel(const std::string& mountPoint) {
  const UniqueFd directory(open(mountPoint.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  char label[FSLABEL_MAX] = {};
  if (ioctl(directory.get(), FS_IOC_GETFSLABEL, label) == 0) return {label, strnlen(label, sizeof label)};
  struct stat status {};
  if (fstat(directory.get(), &status) != 0) return {};
  const std::string device = std::to_string(major(status.st_dev)) + ':' + std::to_string(minor(status.st_dev));
  return decodeUdev(readSetting("/run/udev/data/b" + device, "E:ID_FS_LABEL_ENC"));
}

/// The type of the disk's file system that is mounted at the path; empty when there is none.
std::string readFileSystemType(const std::string& mountPoint) {
  const std::unique_ptr<FILE, int (*)(FILE*)> mounts(setmntent("/proc/thread-self/mounts", "re"), endmntent);
  if (!mounts) return {};
  std::string type;
  char texts[16384];
  // The whole table is read, since a later mount at the same path must win. If that one isn't on a
  // device below /dev, the type becomes empty again.
  for (mntent entry{}; getmntent_r(mounts.get(), &entry, texts, sizeof texts);) {
    // The last one hides those before it.
    if (entry.mnt_dir == mountPoint) type = std::strncmp(entry.mnt_fsname, "/dev/", 5) == 0 ? entry.mnt_type : "";
  }
  return type;
}

}  // namespace

Windows::LayerNT& Windows::LayerNT::instance() {
  static LinuxLayer layer;
  LayerNT* other = replacement;
  return other ? *other : layer;
}

// The former layer is kept, so replacements can be nested, provided that they end in the reverse
// order.
Windows::LayerNT::Replace::Replace(LayerNT& layer) : previous_(replacement.exchange(&layer)) {}
Windows::LayerNT::Replace::~Replace() { replacement = previous_; }

std::uint32_t LinuxLayer::GetDiskFreeSpaceExW(const char16_t* path, std::uint64_t& available, std::uint64_t& total,
                                              std::uint64_t& free) {
  struct statvfs status {};
  if (statvfs(Common::toUtf8(path).c_str(), &status) != 0) return lastError();
  // statvfs counts blocks in units of f_frsize, not f_bsize. With 4096 and 1000 blocks the total
  // is 4096000 bytes. f_bavail leaves out what is reserved for root, so available can be less than
  // free.
  const std::uint64_t block = status.f_frsize;
  available = block * status.f_bavail;
  total = block * status.f_blocks;
  free = block * status.f_bfree;
  return 0;
}

std::uint32_t LinuxLayer::GetVolumeInformationW(const char16_t* path, Windows::VolumeInformation& out) {
  std::error_code ignored;
  // The mount table holds real paths, so links and a "/" at the end must go before the comparison.
  // A path that can't be resolved gives empty text, which matches no mount and ends in
  // unrecognizedVolume, as does a directory that isn't itself a mount point.
  const std::string mountPoint = std::filesystem::canonical(Common::toUtf8(path), ignored);
  const std::string type = readFileSystemType(mountPoint);
  if (type.empty()) return unrecognizedVolume;
  out.fileSystem = Common::fromUtf8(type);
  out.label = Common::fromUtf8(readLabel(mountPoint));
  return 0;
}

std::uint32_t LinuxLayer::SetVolumeLabelW(const char16_t* path, const char16_t* label) {
  const std::string narrow = Common::toUtf8(label);
  // The limit counts UTF-8 bytes, not characters, and one byte of the buffer must stay for the
  // closing null.
  if (narrow.size() >= FSLABEL_MAX) return invalidParameter;
  char buffer[FSLABEL_MAX] = {};
  std::copy(narrow.begin(), narrow.end(), buffer);
  const UniqueFd directory(open(Common::toUtf8(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return directory.isOpen() && ioctl(directory.get(), FS_IOC_SETFSLABEL, buffer) == 0 ? 0 : lastError();
}

WString LinuxLayer::ExpandEnvironmentStringsW(WStringView text) {
  WString out;
  while (!text.empty()) {
    // In "100%%HOME%" the first pair encloses no name, so "100%" is copied and the search goes on
    // from the second sign, which now opens "%HOME%". An unknown name stays in the text with its
    // signs.
    const std::size_t first = text.find(u'%');
    const std::size_t second = first == WStringView::npos ? first : text.find(u'%', first + 1);
    if (second == WStringView::npos) break;
    const char* value = std::getenv(Common::toUtf8(text.substr(first + 1, second - first - 1)).c_str());
    if (value)
      out.append(text.substr(0, first)).append(Common::fromUtf8(value));
    else
      out.append(text.substr(0, second));  // the second sign may begin a name that exists
    text.remove_prefix(value ? second + 1 : second);
  }
  return out.append(text);
}

// Only links of these kinds are opened. A plain path or a program's name answers notSupported.
std::uint32_t LinuxLayer::ShellExecuteW(const char16_t* link) {
  const std::string narrow = Common::toUtf8(link);
  for (const char* scheme : {"http:", "https:", "mailto:", "file:"}) {
    if (narrow.starts_with(scheme)) return startAsDesktopUser({"xdg-open", narrow});
  }
  return notSupported;
}

std::uint32_t LinuxLayer::restartComputer(bool force) {
  // Without the option, systemctl may refuse while a program holds an inhibitor lock.
  return force ? runProgram({"systemctl", "reboot", "--ignore-inhibitors"}) : runProgram({"systemctl", "reboot"});
}

WString LinuxLayer::processName(std::uint32_t processId) {
  const std::string folder = "/proc/" + std::to_string(processId);
  std::string name;
  std::getline(std::ifstream(folder + "/comm"), name);
  // The kernel cuts the name after 15 bytes. The program's file has all of it, unless an interpreter runs a script.
  std::error_code ignored;
  // The link can't be read for a process that has ended, or without rights to it. program is then
  // empty and the kernel's name stands.
  const std::string program = std::filesystem::read_symlink(folder + "/exe", ignored).filename();
  // "systemd-resolve" has 15 bytes and begins the file name "systemd-resolved", so the longer one
  // is taken. A shorter name was never cut.
  return Common::fromUtf8(program.starts_with(name) && name.size() == 15 ? program : name);
}

WString LinuxLayer::computerDisplayName() {
  std::string name = readSetting("/etc/machine-info", "PRETTY_HOSTNAME");
  // The value may be in quotes, as in a shell. The last character is dropped along with the first
  // without being compared to it.
  if (name.size() >= 2 && (name[0] == '"' || name[0] == '\'')) name = name.substr(1, name.size() - 2);
  if (name.empty()) {
    char host[256] = {};
    // The last byte is held back, so the text ends in a null even if the host's name is cut.
    gethostname(host, sizeof host - 1);
    name = host;
  }
  return Common::fromUtf8(name);
}

bool LinuxLayer::enablePrivilege(const char* name) {
  // Everybody may read the firmware's variables, and the kernel itself refuses a write.
  if (std::string_view(name) == "SeSystemEnvironmentPrivilege") return true;
  constexpr std::string_view ofRoot[] = {"SeShutdownPrivilege", "SeBackupPrivilege", "SeDebugPrivilege"};
  // For root these three are granted. Any other name is refused, whoever asks.
  return geteuid() == 0 && std::find(std::begin(ofRoot), std::end(ofRoot), name) != std::end(ofRoot);
}
