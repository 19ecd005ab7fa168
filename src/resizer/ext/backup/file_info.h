// An ext file as the caller of a backup sees it. Its inode is read only if something asks for it.
#pragma once

#include "resizer/ext/backup/traversal.h"

namespace resizer::Ext {

// Holds references, so the traversal and the pending inode must outlive it. An inode loaded for
// one question stays in pending_ and serves the next.
class FileInfo : public BackupFileInfo {
 public:
  FileInfo(Traversal& traversal, PendingInode& pending) : traversal_(traversal), pending_(pending) {}

  /// The answers were zeros then.
  const Common::Error& loadingError() const { return loadingError_; }

  void next() override;
  std::unique_ptr<the_identifier> identifier() override { return nullptr; }
  // For /home/a the last slash is at 5 and the name starts at 6. Without a slash rfind gives npos,
  // and adding 1 wraps to 0, so the name is the whole path.
  const char16_t* name() override { return fullPath() + pending_.path.rfind(u'/') + 1; }
  const char16_t* fullPath() override { return pending_.path.c_str(); }
  bool isHidden() override { return name()[0] == u'.'; }
  // The index counts from 0, ext's inode numbers from 1.
  std::uint64_t fileId() override { return pending_.index + 1; }
  std::uint64_t cookie() override { return traversal_.cookie(); }

  std::uint32_t type() override;
  std::uint64_t size() override { return inode().size(); }
  /// In sectors.
  std::uint64_t allocatedSize() override;
  std::uint64_t modificationTime() override { return milliseconds(inode().modificationTime); }
  std::uint64_t changeTime() override { return milliseconds(inode().changeTime); }
  std::uint64_t accessTime() override { return milliseconds(inode().accessTime); }
  std::uint32_t mode() override { return inode().mode.value(); }
  std::uint32_t uid() override { return inode().owner(); }
  std::uint32_t gid() override { return inode().group(); }
  std::uint32_t linkCount() override { return inode().links.value(); }
  std::uint32_t deviceMajor() override { return inode().deviceMajor(); }
  std::uint32_t deviceMinor() override { return inode().deviceMinor(); }

 private:
  // Widened before the product, as 1700000000 seconds already make 1700000000000, far beyond 32
  // bits.
  static std::uint64_t milliseconds(const u32& seconds) { return std::uint64_t{seconds.value()} * 1000; }
  Inode inode();
  void note(Common::Error error);

  Traversal& traversal_;
  PendingInode& pending_;
  // Once this is set, inode() loads nothing more.
  Common::Error loadingError_;
};

}  // namespace resizer::Ext
