// A position in a ReFS directory. An entry's row holds all there is to know of a file, its table of attributes too.
#pragma once

#include "fsdrivers/refs/refs_file.h"

class ReFSDriver::ReFSIterator final : public IteratorObject {
 public:
  /// Stands in front of the first entry.
  ReFSIterator(ReFSDriver& driver, TableCursor directory) : driver_(driver), cursor_(std::move(directory)) {}

  bool Next() override;
  /// Throws FileNotFound.
  void SeekName(const Common::WString& name);
  // Both throw FileWrongKind.
  std::shared_ptr<ReFSFile> OpenCurrentFile() const;
  std::uint64_t GetSubdirectoryId() const;

  the_identifier GetIdentifier() override { return the_identifier(GetName().c_str()); }
  Common::WString GetName() override;
  std::uint64_t GetSize() override { return metadata().size.value(); }
  std::uint64_t GetAllocatedSize() override { return metadata().allocatedSize.value(); }
  std::uint32_t GetType() override;
  std::uint64_t GetModificationTime() override { return TimeOf(&Times::modification); }
  std::uint64_t GetChangeTime() override { return TimeOf(&Times::change); }
  std::uint64_t GetCreationTime() override { return TimeOf(&Times::creation); }
  std::uint64_t GetAccessTime() override { return TimeOf(&Times::access); }
  bool IsHidden() override { return GetWindowsAttributes() & FileAttribute::hidden; }
  std::uint64_t GetFileId() override;
  std::uint64_t GetDataLocation() override { return OpenCurrentFile()->GetFirstSector(); }
  std::uint32_t GetWindowsAttributes() override { return metadata().attributes.value(); }
  Common::WString GetLinkTarget() override;

 private:
  using Times = resizer::Refs::Times;

  bool HasType(std::uint16_t entryType) const;
  /// Also of a subdirectory. All zeros for an entry without any.
  resizer::Refs::FileMetadata metadata() const;
  std::uint64_t TimeOf(resizer::Refs::u64 Times::*time) const;
  std::uint32_t GetReparseTag() const;
  TableCursor OpenFileTable() const { return cursor_.Embedded(row_.value()); }

  ReFSDriver& driver_;
  TableCursor cursor_;
  std::optional<resizer::Refs::Row> row_;
};
