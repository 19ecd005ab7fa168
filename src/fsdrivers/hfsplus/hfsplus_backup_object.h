// A file, folder, link or device as the records of a backup. Its Finder information and its resource fork go as
// extended attributes, under the names that macOS shows them by.
#pragma once

#include <deque>

#include "fsdrivers/framework/backup_object.h"
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

class HFSPlusBackupObject final : public FileSystemDriver::BackupObject {
 public:
  /// Not a hard link, but the file behind it.
  HFSPlusBackupObject(HFSPlusDriver& driver, const CatalogEntry& entry, std::uint32_t flags);

  std::uint64_t ReadRecord(std::span<std::byte> buffer) override;

 private:
  using Kind = FileSystemDriver::BackupRecordKind;

  /// One record, or a fork that gives as many as it needs.
  struct HFSPlusBackupedItem {
    Kind kind;
    Bytes record;
    std::optional<Fork> fork = {};
    std::uint64_t offset = 0, size = 0;
  };

  void Append(Kind recordKind, std::span<const std::byte> record);
  void appendFork(Kind recordKind, Fork fork, std::uint64_t size);
  void appendPosixAttributes(const CatalogEntry& entry);
  void appendAttributeHead(const std::string& name, std::uint64_t size);
  void appendAttributes(AttributesFile& attributes, std::uint32_t id);
  void announce();

  HFSPlusDriver& driver_;
  std::deque<HFSPlusBackupedItem> items_;
};

}  // namespace hfsplus
