// A position in a directory of a FAT volume.
#pragma once

#include "fsdrivers/fat/fat_directory.h"

class FATDriver::FATIterator final : public IteratorObject {
 public:
  FATIterator(std::shared_ptr<FATDirectory> directory, std::uint32_t index)
      : directory_(std::move(directory)), index_(index) {}

  /// Throws FileWrongKind for another directory than its own.
  std::uint32_t indexIn(const FATDirectory& directory) const;

  bool Next() override;
  the_identifier GetIdentifier() override;
  Common::WString GetName() override;
  /// Only beside a long name.
  Common::WString GetShortName() override;
  std::uint64_t GetSize() override { return entry().size.value(); }
  std::uint64_t GetAllocatedSize() override;
  std::uint32_t GetType() override { return entry().isDirectory() ? EntryKind::directory : EntryKind::file; }
  std::uint64_t GetModificationTime() override;
  std::uint64_t GetCreationTime() override;
  std::uint64_t GetAccessTime() override;
  bool IsHidden() override { return entry().attributes & FileAttribute::hidden; }
  std::uint32_t GetWindowsAttributes() override { return entry().attributes; }
  /// Where its entry stands, in bytes from the volume's start.
  std::uint64_t GetFileId() override { return directory_->slots().positionOf(index_); }
  std::uint64_t GetDataLocation() override;

 private:
  const resizer::Fat::DirectoryEntry& entry() const { return directory_->slots()[index_]; }

  const std::shared_ptr<FATDirectory> directory_;
  std::uint32_t index_;
};
