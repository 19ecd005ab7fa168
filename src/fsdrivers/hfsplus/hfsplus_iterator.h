// A position in a folder, as listings see it.
#pragma once

#include "fsdrivers/hfsplus/hfsplus_directory_content.h"
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

/// A hard link answers with the facts of its file, but for its name and id. One whose file is gone has only its own, so
/// that it doesn't end the listing.
class HFSPlusIteratorObject final : public FileSystemDriver::IteratorObject {
 public:
  HFSPlusIteratorObject(HFSPlusDriver& driver, HFSPlusDirectoryItemsIterator items)
      : driver_(driver), items_(std::move(items)) {}

  const CatalogFileKey& key() const { return items_.GetCurrentKey(); }
  /// Passes over what no listing shows.
  bool Next() override;

  the_identifier GetIdentifier() override;
  Common::WString GetName() override { return items_.GetName().ToWideString(); }
  std::uint64_t GetFileId() override { return items_.current().id(); }
  std::uint32_t GetType() override { return entryKindOf(record()); }
  bool IsHidden() override;

  std::uint64_t GetSize() override { return record().dataFork.logicalSize.value(); }
  std::uint64_t GetAllocatedSize() override {
    return std::uint64_t{record().dataFork.totalBlocks.value()} * driver_.blockSize();
  }
  std::uint64_t GetDataLocation() override {
    return driver_.BlocksToSectors(record().dataFork.extents[0].startBlock.value());
  }
  std::uint64_t GetModificationTime() override { return HFSDateToUnixMilliseconds(record().contentModDate.value()); }
  std::uint64_t GetChangeTime() override { return HFSDateToUnixMilliseconds(record().attributeModDate.value()); }
  std::uint64_t GetCreationTime() override { return HFSDateToUnixMilliseconds(record().createDate.value()); }
  std::uint64_t GetAccessTime() override { return HFSDateToUnixMilliseconds(record().accessDate.value()); }
  std::uint32_t GetPosixMode() override { return record().permissions.mode.value(); }
  std::uint32_t GetUid() override { return record().permissions.owner.value(); }
  std::uint32_t GetGid() override { return record().permissions.group.value(); }
  std::uint32_t GetLinkCount() override;
  std::uint32_t GetDeviceMajor() override { return deviceNumbers() >> 16; }
  std::uint32_t GetDeviceMinor() override { return deviceNumbers() & 0xFFFF; }
  Common::WString GetLinkTarget() override;
  /// Its permissions, as they lie on the disk.
  std::vector<std::byte> GetSecurity() override;

 private:
  const CatalogEntry& file();
  const CatalogRecord& record() { return file().record; }
  std::uint32_t deviceNumbers();

  HFSPlusDriver& driver_;
  HFSPlusDirectoryItemsIterator items_;
  std::optional<CatalogEntry> file_;  // of a hard link, once it was asked for
};

}  // namespace hfsplus
