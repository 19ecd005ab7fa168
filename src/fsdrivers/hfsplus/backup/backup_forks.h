// The parts of a backup that carry the bytes of a file: its forks and extended attributes.
#pragma once

#include "fsdrivers/hfsplus/backup/backup_records.h"
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

/// A fork, in records of whole blocks. None passes the end of an extent, and the last one ends with the fork.
class HFSPlusBackupExtentsArray : public HFSPlusBackupedItem {
 public:
  std::uint64_t ReadRecord(std::span<std::byte> buffer) final;

 protected:
  HFSPlusBackupExtentsArray(Kind recordKind, Fork fork, std::uint64_t logicalSize);

 private:
  const Fork fork_;
  const std::uint64_t logicalSize_;
  std::uint64_t position_ = 0;
};

struct HFSPlusBackupDataForkExtentsArray final : HFSPlusBackupExtentsArray {
  static constexpr BackupMember member = BackupMember::dataFork;
  /// Nothing for BackupFlags::NoFileData.
  HFSPlusBackupDataForkExtentsArray(HFSPlusDriver& driver, const CatalogRecord& file, std::uint32_t flags);
};

struct HFSPlusBackupResourceForkExtentsArray final : HFSPlusBackupExtentsArray {
  static constexpr BackupMember member = BackupMember::resourceFork;
  HFSPlusBackupResourceForkExtentsArray(HFSPlusDriver& driver, const CatalogRecord& file);
};

struct HFSPlusBackupAttributeForkDataExtentsArray final : HFSPlusBackupExtentsArray {
  static constexpr BackupMember member = BackupMember::attributeFork;
  HFSPlusBackupAttributeForkDataExtentsArray(HFSPlusDriver& driver, std::uint32_t id, const HFSPlusString& name,
                                             std::uint64_t logicalSize);
};

using DataForkAggregate = Aggregate<HFSPlusBackupDataForkExtentsArray>;
struct HFSPlusBackupDataFork final : HFSPlusBackupObject<DataForkAggregate> {
  static constexpr BackupMember member = BackupMember::dataFork;
  HFSPlusBackupDataFork(HFSPlusDriver& driver, const CatalogRecord& file, std::uint32_t flags);
};

// All that follows goes as extended attributes: each is its name and then its value.

using FinderInfoAggregate = Aggregate<HFSPlusBackupPosixExtendedAttributes, HFSPlusBackupFinderInfoContent>;
struct HFSPlusBackupFinderInfo final : HFSPlusBackupObject<FinderInfoAggregate> {
  static constexpr BackupMember member = BackupMember::finderInfo;
  explicit HFSPlusBackupFinderInfo(const CatalogRecord& item);
};

using ResourceForkAggregate = Aggregate<HFSPlusBackupPosixExtendedAttributes, HFSPlusBackupResourceForkExtentsArray>;
struct HFSPlusBackupResourceFork final : HFSPlusBackupObject<ResourceForkAggregate> {
  static constexpr BackupMember member = BackupMember::resourceFork;
  HFSPlusBackupResourceFork(HFSPlusDriver& driver, const CatalogRecord& file);
};

using InlineAttributeDataAggregate =
    Aggregate<HFSPlusBackupPosixExtendedAttributes, HFSPlusBackupInlineAttributeDataStream>;
struct HFSPlusBackupInlineAttributeData final : HFSPlusBackupObject<InlineAttributeDataAggregate> {
  static constexpr BackupMember member = BackupMember::inlineAttribute;
  HFSPlusBackupInlineAttributeData(HFSPlusDriver& driver, std::uint32_t id, const HFSPlusString& name);
};

using AttributeDataForkAggregate =
    Aggregate<HFSPlusBackupPosixExtendedAttributes, HFSPlusBackupAttributeForkDataExtentsArray>;
/// One that isn't there is passed over.
struct HFSPlusBackupAttributeDataFork final : HFSPlusBackupObject<AttributeDataForkAggregate> {
  static constexpr BackupMember member = BackupMember::attributeFork;
  HFSPlusBackupAttributeDataFork(HFSPlusDriver& driver, std::uint32_t id, const HFSPlusString& name);
};

using AttributesAggregate = Aggregate<HFSPlusBackupInlineAttributeData, HFSPlusBackupAttributeDataFork>;
/// All that the attributes file has of a file or folder.
struct HFSPlusBackupAttributesSequence final
    : HFSPlusBackupObject<AttributesAggregate, SequenceMemoryAllocator<AttributesAggregate>> {
  static constexpr BackupMember member = BackupMember::attributesSequence;
  HFSPlusBackupAttributesSequence(HFSPlusDriver& driver, std::uint32_t id,
                                  const std::vector<AttributeNameAndTypePair>& list);
};

}  // namespace hfsplus
