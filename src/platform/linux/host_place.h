// Paths of the running system, resolved as a Windows caller expects it.
#pragma once

#include <memory>
#include <string>

#include "common/error.h"
#include "platform/linux/unique_fd.h"

/// An entry as its directory knows it. The entry itself need not exist.
struct HostEntry {
  UniqueFd parent;   // opened with O_PATH
  std::string name;  // "." for the root
  std::string path;
};

/// A directory's place: a path from the root of the whole system, or of one volume.
class HostPlace {
 public:
  /// The current directory, within the whole system.
  HostPlace();

  /// Resolves a name against this place. Names are found without regard to case where there is no exact match. Fails
  /// when the entry's directory doesn't exist.
  Common::Error find(const char16_t* name, HostEntry& out) const;
  /// The place of a directory that exists; within its volume when one is mounted there.
  Common::Error enter(const char16_t* name, HostPlace& out) const;
  /// Lives as long as this place, or anything that is opened from it. May be null.
  const std::shared_ptr<const void>& owner() const { return owner_; }
  void setOwner(std::shared_ptr<const void> owner) { owner_ = std::move(owner); }
  /// An open(2) of a path from this place's root. A descriptor that isn't open leaves the reason in errno.
  UniqueFd open(const std::string& path, int flags, unsigned mode = 0) const;

  const std::string& path() const { return path_; }
  bool isRoot() const { return path_ == "/"; }
  /// As the whole system knows it, with a "/" at its end.
  std::string fullPath() const;

 private:
  struct Volume;

  Common::Error findPath(std::string path, HostEntry& out) const;

  std::shared_ptr<const void> owner_;     // goes last
  std::shared_ptr<const Volume> volume_;  // null for the whole system
  std::string path_;                      // with a "/" at its end only for the root
};
