/*
 * Shows directories of the running system through the directory interface, with UTF-16 names
 * outside and UTF-8 paths inside. HostPlace first turns a name into a path, or into a parent
 * descriptor and an entry name, and the system calls then work on these. Most changes to entries
 * go through change, which turns a failed call into the directory's error. Listings and lookups
 * hand out a HostIterator, which examines an entry only when it gets there. Where one file
 * replaces another, renameOver fixes the order in which the changes reach the disk.
 */
#include "platform/windows/winnt_dir.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/limits.h>
#include <linux/msdos_fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <vector>

#include "common/error_codes.h"
#include "platform/linux/host_place.h"
#include "platform/linux/win32_file.h"
#include "platform/windows/directory_requests.h"
#include "platform/windows/layer.h"
#include "platform/windows/replace_contents_request.h"

namespace {

using Common::ErrorRecord;
using Common::WString;
namespace ErrorCode = Common::ErrorCode;

// Walks over names that were collected beforehand and holds the status of the present one. The end
// is an error, fileEnd, after which the status is all zero and the name null.
class HostIterator final : public i_dir::iterator {
 public:
  HostIterator(HostPlace place, std::string directory, std::vector<std::string> names)
      : place_(std::move(place)), directory_(std::move(directory)), names_(std::move(names)) {
    // The iterator stands on its first entry at once; without names it starts at the end.
    load();
  }

  void next() override {
    if (hasError()) return;
    ++index_;
    load();
  }
  std::unique_ptr<the_identifier> identifier() override { return std::make_unique<the_identifier>(name()); }
  // The pointer holds until next, which loads another name into the same string.
  const char16_t* name() override { return hasError() ? nullptr : name_.c_str(); }
  std::uint64_t size() override { return S_ISREG(status_.stx_mode) ? status_.stx_size : 0; }
  // The kernel counts these blocks in units of 512 bytes, whatever the file system's block size: 8
  // blocks are 4096 bytes.
  std::uint64_t allocatedSize() override { return status_.stx_blocks * 512; }
  std::uint32_t type() override;
  std::uint64_t modificationTime() override { return milliseconds(status_.stx_mtime); }
  std::uint64_t changeTime() override { return milliseconds(status_.stx_ctime); }
  std::uint64_t creationTime() override { return milliseconds(status_.stx_btime); }
  std::uint64_t accessTime() override { return milliseconds(status_.stx_atime); }
  std::uint32_t attributes() override {
    if (hasError()) return FileAttribute::unknown;
    // Read-only means that nobody has the right to write: 0444 is, 0644 isn't.
    return (status_.stx_mode & 0222 ? 0 : FileAttribute::readOnly) | (isHidden() ? FileAttribute::hidden : 0) |
           (S_ISDIR(status_.stx_mode) ? FileAttribute::directory : 0);
  }
  std::uint32_t mode() override { return status_.stx_mode & 07777; }
  bool isHidden() override { return name_.starts_with(u'.'); }
  std::uint32_t uid() override { return status_.stx_uid; }
  std::uint32_t gid() override { return status_.stx_gid; }
  std::uint32_t linkCount() override { return status_.stx_nlink; }
  std::uint32_t deviceMajor() override { return status_.stx_rdev_major; }
  std::uint32_t deviceMinor() override { return status_.stx_rdev_minor; }
  std::uint64_t fileId() override { return status_.stx_ino; }
  const char16_t* linkTarget() override;

 private:
  static std::uint64_t milliseconds(const statx_timestamp& time) {
    // Times before 1970 become 0, since the result has no sign. 1 second and 500000000 nanoseconds
    // give 1500.
    return time.tv_sec < 0 ? 0 : static_cast<std::uint64_t>(time.tv_sec) * 1000 + time.tv_nsec / 1000000;
  }
  // The root is left out in front of the slash, so that "/" and "etc" give "/etc" and not "//etc".
  std::string entryPath() const { return (directory_ == "/" ? "" : directory_) + "/" + names_[index_]; }
  void load();

  HostPlace place_;
  std::string directory_;
  std::vector<std::string> names_;
  std::size_t index_ = 0;
  WString name_, linkTarget_;
  struct statx status_ {};
};

// Stops at the first entry from index_ on that can still be examined. next relies on this to pass
// over those that have vanished.
void HostIterator::load() {
  for (; index_ < names_.size(); ++index_) {
    // O_PATH needs no right to read the entry and doesn't set off a device's or FIFO's open. With
    // O_NOFOLLOW a link is examined itself, not its target.
    const UniqueFd entry = place_.open(entryPath(), O_PATH | O_NOFOLLOW);
    if (!entry.isOpen() || statx(entry.get(), "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &status_) != 0) {
      continue;  // removed since it was listed
    }
    // The root's entry for itself gets the name "/", by which type recognises it.
    name_ = Common::fromUtf8(entryPath() == "/." ? "/" : names_[index_]);
    return;
  }
  // The old entry's values must not show through after the end.
  status_ = {};
  setError(ErrorRecord::create(ErrorCode::fileEnd));
}

std::uint32_t HostIterator::type() {
  if (hasError()) return 0;
  if (name_ == u"/") return EntryKind::fixedRoot;
  switch (status_.stx_mode & S_IFMT) {
    case S_IFDIR:
      return EntryKind::directory;
    case S_IFCHR:
      return EntryKind::characterDevice;
    case S_IFBLK:
      return EntryKind::blockDevice;
    case S_IFIFO:
      return EntryKind::fifo;
    case S_IFSOCK:
      return EntryKind::socket;
    case S_IFLNK:
      // Opened this time with links followed: success means that the target is a directory. A link
      // whose target is missing counts as one to a file.
      return place_.open(entryPath(), O_PATH | O_DIRECTORY).isOpen() ? EntryKind::linkToDirectory
                                                                     : EntryKind::linkToFile;
    default:
      return EntryKind::file;
  }
}

const char16_t* HostIterator::linkTarget() {
  if (hasError() || !S_ISLNK(status_.stx_mode)) return nullptr;
  const UniqueFd link = place_.open(entryPath(), O_PATH | O_NOFOLLOW);
  char target[4096];
  // The empty path makes the call read the link behind the descriptor. The kernel adds no final
  // zero, so the length is passed on.
  const ssize_t length = readlinkat(link.get(), "", target, sizeof target);
  if (length < 0) return nullptr;
  linkTarget_ = Common::fromUtf8({target, static_cast<std::size_t>(length)});
  return linkTarget_.c_str();
}

const char16_t* nameOf(const file_identifier* id) {
  // A null id and an id of another kind both give the empty name.
  const auto* known = dynamic_cast<const the_identifier*>(id);
  return known ? known->name() : u"";
}

const char16_t* nameOf(i_dir::iterator* entry) { return entry && entry->name() ? entry->name() : u""; }

// These answer as system calls do.

int copyExtendedAttributes(int from, int to) {
  // These are the kernel's limits for a list and for a value, so no call is needed to ask for the
  // sizes.
  std::vector<char> names(XATTR_LIST_MAX), value(XATTR_SIZE_MAX), given(XATTR_SIZE_MAX);
  const ssize_t length = flistxattr(from, names.data(), names.size());
  // A file system without extended attributes has nothing to copy, which is no failure.
  if (length < 0) return errno == ENOTSUP ? 0 : -1;
  // The list is a row of names, each ended by a zero. With "user.a" and "user.b" it is 14 bytes
  // long, and the second name starts at byte 7.
  for (const char* name = names.data(); name < names.data() + length; name += std::strlen(name) + 1) {
    const ssize_t size = fgetxattr(from, name, value.data(), value.size());
    if (size < 0) return -1;
    // A label that the mount gives all its files can't be set.
    const bool isGiven = fgetxattr(to, name, given.data(), given.size()) == size &&
                         std::equal(value.begin(), value.begin() + size, given.begin());
    if (!isGiven && fsetxattr(to, name, value.data(), static_cast<std::size_t>(size), 0) != 0) return -1;
  }
  return 0;
}

/// What Windows knows of a file, where the volume's driver tells. These are in no list.
int copyWindowsAttributes(int from, int to) {
  std::vector<char> rights(XATTR_SIZE_MAX);
  for (const char* name : {"system.ntfs_acl", "system.ntfs_security"}) {  // as ntfs-3g and the kernel call them
    const ssize_t size = fgetxattr(from, name, rights.data(), rights.size());
    // An absent or empty value is passed over, since most drivers don't know these names. Only a
    // failure to set one counts.
    if (size > 0 && fsetxattr(to, name, rights.data(), static_cast<std::size_t>(size), 0) != 0) return -1;
  }
  std::uint32_t attributes = 0;
  if (fgetxattr(from, "system.ntfs_attrib", &attributes, sizeof attributes) == sizeof attributes) {
    // Just these four are carried over; other bits of the source are dropped.
    attributes &= FileAttribute::readOnly | FileAttribute::hidden | FileAttribute::system | FileAttribute::archive;
    return fsetxattr(to, "system.ntfs_attrib", &attributes, sizeof attributes, 0);
  }
  // What isn't on a FAT refuses the first call, and the answer is then 0, for there is nothing to
  // copy.
  return ioctl(from, FAT_IOCTL_GET_ATTRIBUTES, &attributes) == 0 ? ioctl(to, FAT_IOCTL_SET_ATTRIBUTES, &attributes) : 0;
}

/// Puts a file in the place of another. A FAT keeps the place of a file's data with its name, and the disk gets names
/// in any order. Were the power cut while both of this file's are there, removing one would take the data from the
/// other: the old name goes first. What the other file had is free once nobody holds that, so it is held until the end.
int renameOver(int from, const char* source, int to, const char* name) {
  // Holds the replaced file until the function returns. It isn't checked, since there may be none.
  const UniqueFd old(openat(to, name, O_PATH | O_NOFOLLOW | O_CLOEXEC));
  // Opened before the rename because it is needed for fsync afterwards, when the source name is
  // gone.
  const UniqueFd file(openat(from, source, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  const UniqueFd folder(openat(from, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!file.isOpen() || !folder.isOpen() || renameat(from, source, to, name) != 0) return -1;
  // The source's directory is written first, which brings the removal of the old name to the disk,
  // and the file second. A failure here comes after the rename, so the name already leads to the
  // new contents.
  const int removed = fsync(folder.get()), renamed = fsync(file.get());
  return removed != 0 ? removed : renamed;
}

// Gives the new file the owner, mode and attributes of the old one and then moves it over that.
// All this happens before the rename, so a failure up to there leaves the old file in place under
// its name.
int replaceContents(int directory, const char* name, const char* source) {
  constexpr int flags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  // O_NONBLOCK keeps the open from hanging should one of the names be a FIFO.
  const UniqueFd old(openat(directory, name, flags)), fresh(openat(directory, source, flags));
  struct stat wanted {
  }, given{};
  if (!old.isOpen() || !fresh.isOpen() || fstat(old.get(), &wanted) != 0 || fstat(fresh.get(), &given) != 0) return -1;
  // A FAT refuses both calls, and gives all its files the same.
  const bool isOwned = given.st_uid == wanted.st_uid && given.st_gid == wanted.st_gid;
  if (!isOwned && fchown(fresh.get(), wanted.st_uid, wanted.st_gid) != 0) return -1;
  if (given.st_mode != wanted.st_mode && fchmod(fresh.get(), wanted.st_mode & 07777) != 0) return -1;
  if (copyExtendedAttributes(old.get(), fresh.get()) != 0 || copyWindowsAttributes(old.get(), fresh.get()) != 0 ||
      fsync(fresh.get()) != 0) {
    return -1;
  }
  return renameOver(directory, source, directory, name);
}

bool isFile(const HostEntry& entry) {
  struct stat status {};
  // A link isn't followed and so is no file here, even if it leads to one. A missing entry isn't
  // one either.
  return fstatat(entry.parent.get(), entry.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(status.st_mode);
}

}  // namespace

winnt_dir::winnt_dir() : winnt_dir(HostPlace()) {}
winnt_dir::winnt_dir(const HostPlace& place) : place_(std::make_unique<HostPlace>(place)) {
  // The UTF-16 path serves the calls to LayerNT and the comparison in relation.
  path_ = Common::fromUtf8(place.fullPath());
}
winnt_dir::~winnt_dir() = default;

std::unique_ptr<rio_file> winnt_dir::open(const char16_t* name, int flags, bool shared) {
  HostEntry entry;
  setError(place_->find(name, entry));
  if (hasError()) return nullptr;
  // Looked at before it is opened: opening a device of a foreign disk may already do something, a FIFO may never
  // return.
  struct stat status {};
  // O_PATH looks without really opening. If there is no such file, the check fails quietly and the
  // open below creates it or reports the error.
  if (fstat(place_->open(entry.path, O_PATH).get(), &status) == 0 && !S_ISREG(status.st_mode)) {
    setError(ErrorRecord::create(ErrorCode::fileWrongKind));
    return nullptr;
  }
  const unsigned mode = flags & O_CREAT ? 0666 : 0;
  UniqueFd file = place_->open(entry.path, flags, mode);
  // Some file systems refuse O_DIRECT with EINVAL; the file is then opened with buffering instead.
  if (!file.isOpen() && errno == EINVAL && (flags & O_DIRECT)) file = place_->open(entry.path, flags & ~O_DIRECT, mode);
  if (!file.isOpen()) {
    setError(hostFileError(errno, ErrorCode::fileWrongKind));
  } else if (!shared && (flags & O_ACCMODE) != O_RDONLY) {
    // Only a writer that doesn't share asks for the lock. Errors other than EWOULDBLOCK are passed
    // over, so a file system without locks doesn't prevent opening.
    const bool isTaken = flock(file.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    // Its last holder may just have put another file in its place.
    struct stat opened {};
    // The name is looked up again after locking. If it now leads to another inode, the lock is on
    // a file that was replaced between open and flock.
    const bool isReplaced = fstat(file.get(), &opened) == 0 &&
                            fstat(place_->open(entry.path, O_PATH).get(), &status) == 0 &&
                            opened.st_ino != status.st_ino;
    // Both cases are reported as a sharing conflict. The descriptor is closed on return, and the
    // lock goes with it.
    if (isTaken || isReplaced) setError(hostFileError(EWOULDBLOCK, ErrorCode::fileSharing));
  }
  return hasError() ? nullptr : std::make_unique<win32_file>(std::move(file), place_->owner());
}

i_dir::In winnt_dir::openReadById(const file_identifier* id, bool shared) { return openRead(nameOf(id), shared); }
i_dir::In winnt_dir::openReadAt(iterator* entry, bool shared) { return openRead(nameOf(entry), shared); }
i_dir::In winnt_dir::openRead(const char16_t* name, bool shared) { return open(name, O_RDONLY, shared); }

rio_dir::Both winnt_dir::openReadWriteById(const file_identifier* id, bool shared) {
  return openReadWrite(nameOf(id), shared);
}
rio_dir::Both winnt_dir::openReadWriteAt(iterator* entry, bool shared) { return openReadWrite(nameOf(entry), shared); }
rio_dir::Both winnt_dir::openReadWrite(const char16_t* name, bool shared) { return open(name, O_RDWR, shared); }

rio_dir::Both winnt_dir::create(const char16_t* name, bool shared) {
  // Emptied only once it is ours.
  Both file = open(name, O_RDWR | O_CREAT, shared);
  if (!file) return nullptr;
  file->setSize(0);
  // The caller gets no file to ask after a failure, so the error moves to the directory.
  setError(file->takeError());
  return hasError() ? nullptr : std::move(file);
}

std::unique_ptr<rio_file> winnt_dir::openUnbuffered(const char16_t* name, int disposition, bool shared) {
  // openExisting fails when the file is missing. Other dispositions create it, and just
  // createOrTruncate empties one that was there.
  const int create = disposition == openExisting ? 0 : O_CREAT;
  Both file = open(name, O_RDWR | O_DIRECT | create, shared);
  if (!file || disposition != createOrTruncate) return file;
  file->setSize(0);
  setError(file->takeError());
  return hasError() ? nullptr : std::move(file);
}

i_dir::Dir winnt_dir::openDirAt(iterator* entry) { return openDir(nameOf(entry)); }

i_dir::Dir winnt_dir::openDir(const char16_t* name) { return openDirKeeping(name, place_->owner()); }

i_dir::Dir winnt_dir::openDirKeeping(const char16_t* name, std::shared_ptr<const void> owner) {
  HostPlace place;
  setError(place_->enter(name, place));
  // The new directory holds the owner too, and passes it on to the files and directories opened
  // through it.
  place.setOwner(std::move(owner));
  return hasError() ? nullptr : Dir(new winnt_dir(place));
}

// Moves path on to its last part and opens what stands before it. For "a/b/c.txt" it opens "a/b/"
// and leaves "c.txt".
i_dir::Dir winnt_dir::openParentDir(const char16_t*& path) {
  const std::size_t last = Common::WStringView(path).find_last_of(u"/\\");
  // Without a separator the entry lies in this directory, and path stays as it is.
  if (last == Common::WStringView::npos) return openSelf();
  Dir parent = openDir(WString(path, last + 1).c_str());
  // On failure the caller's path is left whole.
  if (parent) path += last + 1;
  return parent;
}

i_dir::Iter winnt_dir::findById(const file_identifier* id) { return findByName(nameOf(id)); }

i_dir::Iter winnt_dir::findByName(const char16_t* name) {
  HostEntry entry;
  setError(place_->find(name, entry));
  if (hasError()) return nullptr;
  // "/etc/fstab" gives "/etc". For "/etc" the last slash is at 0, and the minimum of 1 keeps the
  // "/".
  const std::string directory = entry.path.substr(0, std::max<std::size_t>(entry.path.rfind('/'), 1));
  auto found = std::make_unique<HostIterator>(*place_, directory, std::vector{entry.name});
  if (!found->hasError()) return found;
  // The iterator of a single name ends at once if the entry can't be examined. Its fileEnd would
  // mislead here, so it becomes fileNotFound.
  setError(ErrorRecord::create(ErrorCode::fileNotFound));
  return nullptr;
}

i_dir::Iter winnt_dir::selfEntry() { return findByName(u"."); }

i_dir::Iter winnt_dir::list() {
  takeError();
  // release hands the descriptor over to the stream, and closedir closes both.
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(
      fdopendir(place_->open(place_->path(), O_RDONLY | O_DIRECTORY).release()), closedir);
  if (!entries) {
    setError(hostFileError(errno, ErrorCode::fileReadFailed));
    return nullptr;
  }
  std::vector<std::string> names;
  // readdir gives null at the end as well as on failure. Only errno tells them apart, so it must
  // be 0 beforehand.
  errno = 0;
  while (const dirent* entry = readdir(entries.get())) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
  }
  if (errno != 0) {
    setError(hostFileError(errno, ErrorCode::fileReadFailed));
    return nullptr;
  }
  // The kernel lists in no fixed order; sorting by bytes makes listings repeatable.
  std::sort(names.begin(), names.end());
  return std::make_unique<HostIterator>(*place_, place_->path(), std::move(names));
}

int winnt_dir::relation(i_dir* other) {
  const auto* known = dynamic_cast<winnt_dir*>(other);
  if (!known) return unrelated;
  struct stat mine {
  }, theirs{};
  const auto identify = [](const HostPlace& place, struct stat& out) {
    return fstat(place.open(place.path(), O_PATH | O_DIRECTORY).get(), &out) == 0;
  };
  // A directory on another device is unrelated, even if it is mounted somewhere below this one.
  if (!identify(*place_, mine) || !identify(*known->place_, theirs) || mine.st_dev != theirs.st_dev) return unrelated;
  // Device and inode together identify a directory, whatever path led to it.
  if (mine.st_ino == theirs.st_ino) return same;
  return known->path_.starts_with(path_) ? otherIsBelow : unrelated;
}

int winnt_dir::compareIds(const file_identifier* first, const file_identifier* second) {
  // Compares code units, so upper and lower case differ.
  return WString(nameOf(first)).compare(nameOf(second));
}

void winnt_dir::sizes(std::uint64_t& total, std::uint64_t& free, std::uint64_t& available) {
  takeError();
  // The results are 0 if the call fails.
  total = free = available = 0;
  struct statvfs status {};
  if (fstatvfs(place_->open(place_->path(), O_PATH | O_DIRECTORY).get(), &status) != 0) {
    return setError(hostFileError(errno, ErrorCode::fileReadFailed));
  }
  // The counts are in units of f_frsize, not of f_bsize: 1000000 units of 4096 are 4096000000
  // bytes. Widening before the product keeps it from overflowing 32 bits.
  total = status.f_frsize * std::uint64_t{status.f_blocks};
  free = status.f_frsize * std::uint64_t{status.f_bfree};
  // Without the blocks reserved for privileged users, so it can be less than free.
  available = status.f_frsize * std::uint64_t{status.f_bavail};
}

void winnt_dir::label(char16_t* buffer, std::size_t capacity) {
  takeError();
  // The buffer holds an empty string even if the query fails; with a capacity of 0 it isn't
  // touched.
  if (capacity != 0) *buffer = 0;
  Windows::VolumeInformation volume;
  const std::uint32_t status = Windows::LayerNT::instance().GetVolumeInformationW(path_.c_str(), volume);
  if (status != 0) {
    const std::uint32_t code = Common::win32ToFileError(status, ErrorCode::fileReadFailed);
    return setError(ErrorRecord::create(code).addWin32Error(status));
  }
  if (capacity == 0) return;
  // One place is kept for the final zero: with a capacity of 5, "SYSTEM" becomes "SYST".
  const std::size_t length = std::min(volume.label.size(), capacity - 1);
  std::copy_n(volume.label.data(), length, buffer);
  buffer[length] = 0;
}

/// Changes an entry through its directory; the change answers as system calls do.
template <class Change>
void winnt_dir::change(const char16_t* name, Change change) {
  HostEntry entry;
  // The change isn't tried when the name can't be resolved. Otherwise it gets the parent's
  // descriptor and the bare entry name, and must leave its error in errno.
  setError(place_->find(name, entry));
  if (!hasError() && change(entry.parent.get(), entry.name.c_str()) != 0) {
    setError(hostFileError(errno, ErrorCode::fileWriteFailed));
  }
}

void winnt_dir::removeFile(const char16_t* name) {
  // Without AT_REMOVEDIR the call refuses directories, which are left to removeDir.
  change(name, [](int parent, const char* entry) { return unlinkat(parent, entry, 0); });
}

void winnt_dir::makeDir(const char16_t* name) {
  // The process's umask takes its bits away from 0777.
  change(name, [](int parent, const char* entry) { return mkdirat(parent, entry, 0777); });
}

void winnt_dir::removeDir(const char16_t* name) {
  change(name, [](int parent, const char* entry) { return unlinkat(parent, entry, AT_REMOVEDIR); });
}

void winnt_dir::rename(const char16_t* from, const char16_t* to) {
  HostEntry source, target;
  setError(place_->find(from, source));
  if (!hasError()) setError(place_->find(to, target));
  if (hasError()) return;
  if (target.path == source.path) {
    // The same name, perhaps in other letters.
    const std::string name = Common::toUtf8(to);
    // The entry's own name would make this a rename to itself. The spelling asked for is taken
    // instead, so that "readme" can become "README"; from "a/README" just the last part is used.
    target.name = name.substr(name.find_last_of("/\\") + 1);
  }
  // Between two regular files the order of the disk writes matters, and renameOver sees to it.
  // Directories, links and targets that don't exist yet take the plain call.
  const auto rename = isFile(source) && isFile(target) ? renameOver : renameat;
  if (rename(source.parent.get(), source.name.c_str(), target.parent.get(), target.name.c_str()) != 0) {
    setError(hostFileError(errno, ErrorCode::fileWriteFailed));
  }
}

void winnt_dir::createHardLink(const char16_t* name, const char16_t* existing) {
  HostEntry source;
  setError(place_->find(existing, source));
  if (hasError()) return;
  change(name, [&](int parent, const char* entry) {
    // With flags of 0 a symbolic link is linked itself, not the file it leads to.
    return linkat(source.parent.get(), source.name.c_str(), parent, entry, 0);
  });
}

void winnt_dir::createLink(const char16_t* name, const char16_t* target) {
  // The target is stored as given and not looked up. It may be missing, and a relative one counts
  // from the link's directory.
  change(name, [&](int parent, const char* entry) { return symlinkat(Common::toUtf8(target).c_str(), parent, entry); });
}

void winnt_dir::setMode(const char16_t* name, std::uint32_t mode) {
  change(name,
         [&](int parent, const char* entry) { return fchmodat(parent, entry, mode & 07777, AT_SYMLINK_NOFOLLOW); });
}

void winnt_dir::setOwner(const char16_t* name, std::uint32_t uid, std::uint32_t gid) {
  // For a symbolic link the link's own owner changes, not its target's.
  change(name, [&](int parent, const char* entry) { return fchownat(parent, entry, uid, gid, AT_SYMLINK_NOFOLLOW); });
}

/// Drivers of NTFS show it as an attribute of the entry.
void winnt_dir::readReparseData(ReparseDataRequest& request) {
  request.length = 0;
  HostEntry entry;
  setError(place_->find(request.name.c_str(), entry));
  if (hasError()) return;
  // lgetxattr takes a path but no directory descriptor. The detour through /proc, such as
  // "/proc/self/fd/7/name", still starts from the parent that was found.
  const std::string path = "/proc/self/fd/" + std::to_string(entry.parent.get()) + "/" + entry.name;
  const ssize_t length =
      lgetxattr(path.c_str(), "system.ntfs_reparse_data", request.buffer.data(), request.buffer.size());
  // Without a buffer the call succeeds, and tells how much there would be.
  if (length < 0 || static_cast<std::size_t>(length) > request.buffer.size()) {
    // A size above the buffer's is answered like the kernel's own ERANGE, and request.length stays
    // 0.
    return setError(hostFileError(length < 0 ? errno : ERANGE, ErrorCode::fileReadFailed));
  }
  request.length = static_cast<std::uint32_t>(length);
}

void winnt_dir::control(ControlRequest& request) {
  // An error from an earlier call is dropped, so the object afterwards tells of this request
  // alone.
  takeError();
  if (requestAs<WriteBackRequest>(request)) {
    // Writes back the whole file system that holds the directory, not just its own entries.
    if (syncfs(place_->open(place_->path(), O_RDONLY | O_DIRECTORY).get()) != 0) {
      setError(hostFileError(errno, ErrorCode::fileWriteFailed));
    }
  } else if (auto* name = requestAs<FileSystemNameRequest>(request)) {
    Windows::VolumeInformation volume;
    Windows::LayerNT::instance().GetVolumeInformationW(path_.c_str(), volume);
    // A mount that is attached nowhere has no path of its own: its link in /proc reads "/". We mount only ext so.
    name->name = path_.starts_with(u"/proc/self/fd/") ? u"ext4" : volume.fileSystem;
  } else if (auto* holder = requestAs<HolderRequest>(request)) {
    setError(locateDevice(place_->open(place_->path(), O_PATH), *holder));
  } else if (auto* unbuffered = requestAs<UnbufferedDirRequest>(request)) {
    // The directory answers with itself, since openUnbuffered is one of its own methods.
    unbuffered->directory = this;
  } else if (auto* backup = requestAs<OpenForBackupRequest>(request)) {
    backup->file = openRead(backup->path.c_str(), backup->shared);
  } else if (auto* reparse = requestAs<ReparseDataRequest>(request)) {
    readReparseData(*reparse);
  } else if (auto* replace = requestAs<ReplaceContentsRequest>(request)) {
    const std::string source = Common::toUtf8(replace->source);
    // The source is opened in the same parent directory as the file it replaces, so it has to be a
    // bare name.
    if (source.find('/') != source.npos) return setError(ErrorRecord::create(ErrorCode::fileBadName));
    change(replace->name.c_str(),
           [&](int parent, const char* entry) { return replaceContents(parent, entry, source.c_str()); });
  } else {
    setError(ErrorRecord::create(ErrorCode::fileNotSupported));
  }
}
