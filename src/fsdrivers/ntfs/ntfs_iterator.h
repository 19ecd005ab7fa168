// Walks the names of an NTFS directory. Sizes and times are those of the index, which Windows lets fall behind.
#pragma once

#include "fsdrivers/ntfs/ntfs_directory.h"

namespace ntfs {

/// With its filter it passes over the volume's own files, and over DOS names that have a long one. When the directory
/// changes it finds its entry again by name; one that is gone is FileNotFound.
class NTFSIterator final : public FileSystemDriver::IteratorObject {
 public:
  /// Before the first entry.
  explicit NTFSIterator(NTFSDirectory& directory, bool filter = true);
  NTFSIterator(NTFSDirectory& directory, const IndexEntry& entry, bool filter = true);

  const NTFSDirectory& directory() const { return *directory_; }
  const IndexEntry& entry();
  /// Its entry is to be found again before the next use. Every change of the index has that effect.
  void Invalidate() { generation_.reset(); }
  void Revalidate();

  bool Next() override;
  the_identifier GetIdentifier() override { return the_identifier(GetName().c_str()); }
  Common::WString GetName() override { return nameOf(entry().key()); }
  std::uint64_t GetSize() override { return fields().dataSize.value(); }
  std::uint64_t GetAllocatedSize() override { return fields().allocatedSize.value(); }
  std::uint32_t GetType() override;
  std::uint64_t GetModificationTime() override { return toMilliseconds(fields().times.modification.value()); }
  std::uint64_t GetChangeTime() override { return toMilliseconds(fields().times.recordChange.value()); }
  std::uint64_t GetCreationTime() override { return toMilliseconds(fields().times.creation.value()); }
  std::uint64_t GetAccessTime() override { return toMilliseconds(fields().times.access.value()); }
  bool IsHidden() override { return fields().attributes.value() & FileAttribute::hidden; }
  std::uint64_t GetFileId() override { return entry().file().value(); }
  std::uint32_t GetWindowsAttributes() override;

  // These read the file's record
  std::uint64_t GetDataLocation() override;
  std::uint32_t GetLinkCount() override;
  Common::WString GetShortName() override;
  Common::WString GetLinkTarget() override;
  std::vector<std::byte> GetSecurity() override;
  std::vector<std::byte> GetReparseData() override;

 private:
  FileName fields() { return entry().fileName(); }
  FileRecordRef record();
  bool isListed(const IndexEntry& entry) const;
  void moveTo(ByteSpan key);

  const std::shared_ptr<NTFSDirectory> directory_;
  const bool filter_;
  IndexIterator cursor_;
  bool isOnEntry_ = false;
  std::optional<std::uint64_t> generation_;  // of the index, when the cursor was set
};

}  // namespace ntfs
