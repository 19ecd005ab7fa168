// Positions in an ext directory. They read an entry's inode only when they are asked what the entry doesn't say.
#pragma once

#include "fsdrivers/ext/directory_entries.h"

namespace extfs {

/// What an identifier carries: the name as it is stored, which need not be UTF-8, and where to look first.
struct IdentifierKey {
  std::uint32_t block;  // of the directory
  std::string name;

  /// Throws FileWrongKind for an identifier that has none.
  static IdentifierKey of(const the_identifier& identifier);
  the_identifier identifier() const;
};

/// Stands on an entry that was searched for, and doesn't move.
class ExtfsBaseIterator : public FileSystemDriver::IteratorObject {
 public:
  ExtfsBaseIterator(ExtfsDriver& driver, std::uint64_t directoryId, Entry entry)
      : entry_(std::move(entry)), driver_(driver), directoryId_(directoryId) {}

  std::uint64_t directoryId() const { return directoryId_; }
  bool Next() override { throw FileNotSupported(); }

  the_identifier GetIdentifier() override;
  Common::WString GetName() override { return Common::fromUtf8(entry_.name); }
  std::uint32_t GetType() override { return entry_.kind != unknownKind ? entry_.kind : inode()->GetKind(); }
  bool IsHidden() override { return entry_.name.starts_with('.'); }
  std::uint64_t GetFileId() override { return entry_.inode; }

  std::uint64_t GetSize() override { return inode()->ReadSizeField(); }
  std::uint64_t GetAllocatedSize() override { return inode()->GetAllocatedBytes(); }
  std::uint64_t GetModificationTime() override { return inode()->GetModificationTimeMs(); }
  std::uint64_t GetChangeTime() override { return inode()->GetChangeTimeMs(); }
  std::uint64_t GetCreationTime() override { return inode()->GetCreationTimeMs(); }
  std::uint64_t GetAccessTime() override { return inode()->GetAccessTimeMs(); }
  std::uint64_t GetDataLocation() override { return inode()->GetFirstDataSector(); }
  std::uint32_t GetPosixMode() override { return inode()->GetMode() & Ext::Inode::permissionMask; }
  std::uint32_t GetLinkCount() override;
  std::uint32_t GetUid() override { return inode()->GetOwnerUid(); }
  std::uint32_t GetGid() override { return inode()->GetOwnerGid(); }
  std::uint32_t GetDeviceMajor() override { return inode()->GetDeviceMajorNumber(); }
  std::uint32_t GetDeviceMinor() override { return inode()->GetDeviceMinorNumber(); }
  Common::WString GetLinkTarget() override { return Common::fromUtf8(inode()->GetSymlinkTarget()); }

 protected:
  Entry entry_;

 private:
  /// Not kept: the file could not be removed then.
  InodePtr inode() const;

  ExtfsDriver& driver_;
  const std::uint64_t directoryId_;
};

class ExtfsIterator final : public ExtfsBaseIterator {
 public:
  ExtfsIterator(ExtfsDriver& driver, std::uint64_t directoryId, Entry entry, DirectoryEntries entries)
      : ExtfsBaseIterator(driver, directoryId, std::move(entry)), entries_(std::move(entries)) {}

  bool Next() override;

 private:
  const DirectoryEntries entries_;
};

}  // namespace extfs
