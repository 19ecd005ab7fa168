// The parts of a backup that are one record each, and known beforehand.
#pragma once

#include "fsdrivers/hfsplus/backup/backup_object.h"
#include "fsdrivers/hfsplus/btree/catalog_file.h"

namespace hfsplus {

/// An empty one is none.
class HFSPlusBackupRecord : public HFSPlusBackupedItem {
 public:
  std::uint64_t ReadRecord(std::span<std::byte> buffer) final;

 protected:
  HFSPlusBackupRecord(Kind recordKind, Bytes record);

 private:
  const Bytes record_;
};

struct HFSPlusBackupAttributes final : HFSPlusBackupRecord {
  static constexpr BackupMember member = BackupMember::attributes;
  explicit HFSPlusBackupAttributes(const CatalogRecord& item);
};

struct HFSPlusBackupFileTimes final : HFSPlusBackupRecord {
  static constexpr BackupMember member = BackupMember::fileTimes;
  explicit HFSPlusBackupFileTimes(const CatalogRecord& item);
};

struct HFSPlusBackupPosixAttributes : HFSPlusBackupRecord {
  static constexpr BackupMember member = BackupMember::posixAttributes;
  /// More of them follow.
  explicit HFSPlusBackupPosixAttributes(const CatalogRecord& item, const Bytes& more = {});
};

struct HFSPlusBackupSymlinkTarget final : HFSPlusBackupPosixAttributes {
  static constexpr BackupMember member = BackupMember::symlinkTarget;
  static constexpr std::size_t longest = 1024;  // in bytes
  HFSPlusBackupSymlinkTarget(const CatalogRecord& link, const Common::WString& target);
};

struct HFSPlusBackupDeviceObjectContent final : HFSPlusBackupPosixAttributes {
  static constexpr BackupMember member = BackupMember::deviceContent;
  explicit HFSPlusBackupDeviceObjectContent(const CatalogRecord& device);
};

/// The name of an extended attribute and the length of its value, which follows.
struct HFSPlusBackupPosixExtendedAttributes final : HFSPlusBackupRecord {
  static constexpr BackupMember member = BackupMember::extendedAttributeHead;
  HFSPlusBackupPosixExtendedAttributes(const std::string& name, std::uint64_t valueLength);
};

struct HFSPlusBackupFinderInfoContent final : HFSPlusBackupRecord {
  static constexpr BackupMember member = BackupMember::finderInfo;
  explicit HFSPlusBackupFinderInfoContent(const CatalogRecord& item);
};

/// A value that lies in the attribute's own record.
struct HFSPlusBackupInlineAttributeDataStream final : HFSPlusBackupRecord {
  static constexpr BackupMember member = BackupMember::inlineAttribute;
  explicit HFSPlusBackupInlineAttributeDataStream(Bytes value);
};

}  // namespace hfsplus
