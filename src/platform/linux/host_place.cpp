/*
 * Resolves names written the Windows way against a directory of the running system or of one
 * mounted volume. find() turns the name into UTF-8, takes off its prefixes, joins it to path_ as
 * text and hands it to findPath(), which opens the parent directory and settles the letter case.
 * enter() builds on find(): when the directory it finds is the root of a mount, it starts a new
 * Volume, and paths then count from there. The paths are opened by open(), which keeps to the
 * volume's root when there is one.
 */
#include "platform/linux/host_place.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <cerrno>
#include <filesystem>

#include "common/error_codes.h"
#include "platform/linux/disks/sysfs.h"
#include "platform/linux/win32_file.h"

namespace {

using Common::WString;
namespace ErrorCode = Common::ErrorCode;

constexpr std::string_view extendedPrefix = "\\\\?\\";
constexpr std::string_view devicePrefix = "GLOBALROOT";  // before a device, whose volume is meant

constexpr int asPlace = O_PATH | O_DIRECTORY;

/// Joins a name to a path as text: "." and ".." are taken out, links are not looked at.
std::string joinPath(std::string path, std::string_view name) {
  // A leading separator of either kind drops the old path, so the name counts from the root.
  if (name.find_first_of("/\\") == 0) path = "/";
  while (!name.empty()) {
    const std::string_view component = name.substr(0, name.find_first_of("/\\"));
    name.remove_prefix(std::min(component.size() + 1, name.size()));
    if (component.empty() || component == ".") continue;
    if (component == "..") {
      // "/a/b" becomes "/a" here, and "/a" becomes "/". The minimum of 1 keeps the root's slash,
      // so ".." can't climb above the root.
      path.resize(std::max<std::size_t>(path.rfind('/'), 1));
    } else {
      if (path != "/") path += '/';
      path += component;
    }
  }
  return path;
}

WString fold(std::string_view name) {
  WString wide = Common::fromUtf8(name);
  Common::toUpper(wide);
  return wide;
}

/// The directory's entry of this name in other letters; empty when there is none.
std::string findOtherCase(UniqueFd directory, const std::string& name) {
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(fdopendir(directory.get()), closedir);
  if (!entries) return {};
  // closedir() now owns the descriptor, and without this it would be closed twice.
  directory.release();
  const WString wanted = fold(name);
  while (const dirent* entry = readdir(entries.get())) {
    // Where several entries differ only in case, the first in the directory's own order wins, and
    // that order isn't sorted.
    if (fold(entry->d_name) == wanted) return entry->d_name;
  }
  return {};
}

bool exists(const UniqueFd& directory, const std::string& name) {
  struct stat status {};
  // A link counts as existing even when its target doesn't.
  return fstatat(directory.get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
}

bool isMountRoot(const UniqueFd& directory) {
  struct statx status {};
  return statx(directory.get(), "", AT_EMPTY_PATH, 0, &status) == 0 && (status.stx_attributes & STATX_ATTR_MOUNT_ROOT);
}

}  // namespace

// What places within one mounted volume share. It isn't changed once enter() has handed it out.
struct HostPlace::Volume {
  UniqueFd root;
  std::string mountPoint;
  std::uint64_t resolve = 0;  // how openat2 stays inside it
};

HostPlace::HostPlace() {
  std::error_code failed;
  path_ = std::filesystem::current_path(failed).string();
  if (failed) path_ = "/";
}

// A path_ of "/docs" in a volume mounted at "/mnt/usb" gives "/mnt/usb/docs/". A mount point of
// "/" is left out, or the result would begin with two slashes.
std::string HostPlace::fullPath() const {
  const std::string path = volume_ && volume_->mountPoint != "/" ? volume_->mountPoint + path_ : path_;
  return path.ends_with('/') ? path : path + '/';
}

// The path must begin with "/". In a volume that slash is cut off, since openat2 starts from the
// root descriptor, and the root itself becomes ".".
UniqueFd HostPlace::open(const std::string& path, int flags, unsigned mode) const {
  if (!volume_) return UniqueFd(::open(path.c_str(), flags | O_CLOEXEC, mode));
  open_how how{};
  how.flags = static_cast<std::uint64_t>(flags | O_CLOEXEC);
  // openat2 refuses a mode other than 0 unless the flags create a file.
  how.mode = mode;
  how.resolve = volume_->resolve;
  const char* relative = path == "/" ? "." : path.c_str() + 1;
  long descriptor;
  do {
    descriptor = syscall(SYS_openat2, volume_->root.get(), relative, &how, sizeof how);
  } while (descriptor < 0 && (errno == EAGAIN || errno == EINTR));  // EAGAIN: something was renamed meanwhile
  return UniqueFd(static_cast<int>(descriptor));
}

// The spelling given is tried first. If the parent isn't found, it is resolved by the same method,
// one level up each time and at most to "/": for "/Docs/Sub/x" with "/docs/sub" on the disk,
// "/Docs" is corrected first, then "Sub", then "x".
Common::Error HostPlace::findPath(std::string path, HostEntry& out) const {
  const std::size_t slash = path.rfind('/');
  std::string parentPath = path.substr(0, std::max<std::size_t>(slash, 1));
  out.name = path == "/" ? "." : path.substr(slash + 1);
  out.parent = open(parentPath, asPlace);
  if (!out.parent.isOpen() && errno == ENOENT && parentPath != "/") {
    HostEntry parent;
    if (Common::Error error = findPath(parentPath, parent); error.failed()) return error;
    parentPath = parent.path;
    out.parent = open(parentPath, asPlace);
  }
  if (!out.parent.isOpen()) return hostFileError(errno, ErrorCode::fileNotFound);
  if (!exists(out.parent, out.name)) {
    // The directory is opened a second time because an O_PATH descriptor can't be used to list
    // entries. With no match the name stays as given and the call still succeeds, so a caller can
    // create the entry.
    const std::string other = findOtherCase(open(parentPath, O_RDONLY | O_DIRECTORY), out.name);
    if (!other.empty()) out.name = other;
  }
  out.path = path == "/" ? path : joinPath(parentPath, out.name);
  return {};
}

Common::Error HostPlace::find(const char16_t* name, HostEntry& out) const {
  std::string narrow;
  if (!Common::wideToUtf8(narrow, name)) return Common::ErrorRecord::create(ErrorCode::fileBadName);
  if (narrow.starts_with(extendedPrefix)) narrow.erase(0, extendedPrefix.size());
  if (narrow.starts_with(devicePrefix)) {
    const std::uint64_t device = vx::blockDeviceNumber(narrow.substr(devicePrefix.size()));
    const auto points = vx::mountPointsOf(device, vx::readMounts());
    // An unknown device and one that is mounted nowhere both leave an empty name, which is refused
    // below.
    narrow = device == 0 || points.empty() ? "" : points.front();
  }
  // There are no drives here.
  const bool hasDrive =
      narrow.size() >= 2 && narrow[1] == ':' && (narrow.size() == 2 || narrow[2] == '\\' || narrow[2] == '/');
  // "C:", "C:\x" and "C:/x" are refused, but "a:b" passes, as a colon may stand in a Linux file
  // name.
  if (narrow.empty() || hasDrive) return Common::ErrorRecord::create(ErrorCode::fileWrongKind);
  return findPath(joinPath(path_, narrow), out);
}

// Nothing in out changes on failure. On success its owner_ stays what it was, so the caller sets
// that itself.
Common::Error HostPlace::enter(const char16_t* name, HostPlace& out) const {
  HostEntry entry;
  if (Common::Error error = find(name, entry); error.failed()) return error;
  UniqueFd directory = open(entry.path, asPlace);
  if (!directory.isOpen()) return hostFileError(errno, ErrorCode::fileNotFound);

  // The volume's own root is a mount root too. Without this test, entering it again would make a
  // volume within the volume, with "/" as its mount point.
  const bool isThisVolume = volume_ && entry.path == "/";
  if (!isThisVolume && isMountRoot(directory)) {
    auto volume = std::make_shared<Volume>();
    volume->mountPoint = entry.path;  // a volume shows no mounts, so this is the whole system
    // Absolute links and ".." inside the volume then resolve against its root, not the system's.
    volume->resolve = RESOLVE_IN_ROOT | RESOLVE_NO_MAGICLINKS;
    // The clone isn't recursive, so other mounts below are absent from it and the directories they
    // cover can be seen.
    volume->root.reset(open_tree(directory.get(), "", OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | AT_EMPTY_PATH));
    if (!volume->root.isOpen()) {
      // Without the right to that, what is mounted inside can only be refused.
      volume->root = std::move(directory);
      volume->resolve |= RESOLVE_NO_XDEV;
    }
    out.volume_ = std::move(volume);
    out.path_ = "/";
  } else {
    out.volume_ = volume_;
    out.path_ = entry.path;
  }
  return {};
}
