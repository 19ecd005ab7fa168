/*
 * Turns a file's forks and extended attributes into parts of a backup. The extents arrays read a
 * fork piece by piece as records are asked for, while the other classes put their parts together
 * on construction. An extended attribute announces its size ahead of its value, so for forks and
 * inline values both come from the same logical size or buffer.
 */
#include "fsdrivers/hfsplus/backup/backup_forks.h"

namespace hfsplus {

namespace {

bool isLeftOut(std::uint32_t flags) { return flags & FileSystemDriver::BackupFlags::NoFileData; }

// Reports FileCorrupt from the opening as FileInvalidRecord, with the first error kept as its
// cause. Other errors pass through unchanged.
Fork openFork(HFSPlusDriver& driver, const CatalogRecord& file, ForkType type) {
  try {
    return driver.openFork(file.id.value(), type, file.fork(type));
  } catch (const FileCorrupt& error) {
    throw FileInvalidRecord().setCause(error);
  }
}

}  // namespace

// For an empty fork the kind stays as the base class set it and the buffer size is 0; neither the
// block size nor the extents are checked.
HFSPlusBackupExtentsArray::HFSPlusBackupExtentsArray(Kind recordKind, Fork fork, std::uint64_t logicalSize)
    : fork_(std::move(fork)), logicalSize_(logicalSize) {
  constexpr std::uint64_t largestRecord = 65536;
  bufferSize = 0;
  if (logicalSize == 0) return;
  // Records hold whole blocks, so the block size must divide 65536: 4096 does, 131072 doesn't. A
  // logical size beyond the allocated one would lead ReadRecord past the last extent.
  if (largestRecord % fork_.blockSize() != 0 || logicalSize > fork_.allocatedSize()) throw FileInvalidRecord();
  kind = recordKind;
  bufferSize = std::min(fork_.allocatedSize(), largestRecord);
  bufferAlignment = fork_.blockSize();
}

// A buffer below bufferSize gets 0, and the position stays. Otherwise the nearest limit ends the
// record: a fork of 100000 bytes in extents of 20480 and 81920 gives records of 20480, 65536 and
// 13984.
std::uint64_t HFSPlusBackupExtentsArray::ReadRecord(std::span<std::byte> buffer) {
  if (buffer.size() < bufferSize) return 0;
  const std::uint64_t length = std::min({bufferSize, fork_.MapRun(position_).count, logicalSize_ - position_});
  fork_.Read(position_, buffer.first(length));
  position_ += length;
  // Set along with the last record, so that the object that holds this part can move on to the
  // next without an empty read.
  if (position_ == logicalSize_) kind = Kind::EndOfRecords;
  return length;
}

// Without file data the fork in the catalog isn't opened at all; an empty one with size 0 takes
// its place.
HFSPlusBackupDataForkExtentsArray::HFSPlusBackupDataForkExtentsArray(HFSPlusDriver& driver, const CatalogRecord& file,
                                                                     std::uint32_t flags)
    : HFSPlusBackupExtentsArray(
          Kind::RawData,
          isLeftOut(flags) ? Fork(driver, driver.blockSize(), {}) : openFork(driver, file, ForkType::data),
          isLeftOut(flags) ? 0 : file.dataFork.logicalSize.value()) {}

HFSPlusBackupResourceForkExtentsArray::HFSPlusBackupResourceForkExtentsArray(HFSPlusDriver& driver,
                                                                             const CatalogRecord& file)
    : HFSPlusBackupExtentsArray(Kind::ExtendedAttributes, openFork(driver, file, ForkType::resource),
                                file.resourceFork.logicalSize.value()) {}

// The extents are looked up in the attributes file by id and name, while the size is the one the
// caller has already announced.
HFSPlusBackupAttributeForkDataExtentsArray::HFSPlusBackupAttributeForkDataExtentsArray(HFSPlusDriver& driver,
                                                                                       std::uint32_t id,
                                                                                       const HFSPlusString& name,
                                                                                       std::uint64_t logicalSize)
    : HFSPlusBackupExtentsArray(Kind::ExtendedAttributes,
                                {driver, driver.blockSize(), driver.GetAttributesFile().ReadAttributeExtents(id, name)},
                                logicalSize) {}

HFSPlusBackupDataFork::HFSPlusBackupDataFork(HFSPlusDriver& driver, const CatalogRecord& file, std::uint32_t flags) {
  Append<HFSPlusBackupDataForkExtentsArray>(driver, file, flags);
}

HFSPlusBackupFinderInfo::HFSPlusBackupFinderInfo(const CatalogRecord& item) {
  Append<HFSPlusBackupPosixExtendedAttributes>("com.apple.FinderInfo", sizeof item.finder);
  Append<HFSPlusBackupFinderInfoContent>(item);
}

HFSPlusBackupResourceFork::HFSPlusBackupResourceFork(HFSPlusDriver& driver, const CatalogRecord& file) {
  Append<HFSPlusBackupPosixExtendedAttributes>("com.apple.ResourceFork", file.resourceFork.logicalSize.value());
  Append<HFSPlusBackupResourceForkExtentsArray>(driver, file);
}

HFSPlusBackupInlineAttributeData::HFSPlusBackupInlineAttributeData(HFSPlusDriver& driver, std::uint32_t id,
                                                                   const HFSPlusString& name) {
  // Read before anything is appended, because its size goes ahead of it. That size has to be taken
  // before the move below.
  Bytes value = driver.GetAttributesFile().GetInlineAttributeData(id, name);
  Append<HFSPlusBackupPosixExtendedAttributes>(Common::toUtf8(name.units()), value.size());
  Append<HFSPlusBackupInlineAttributeDataStream>(std::move(value));
}

HFSPlusBackupAttributeDataFork::HFSPlusBackupAttributeDataFork(HFSPlusDriver& driver, std::uint32_t id,
                                                               const HFSPlusString& name) {
  try {
    // Looked up before the first Append, so that FileNotFound from here leaves no name without a
    // value.
    const std::uint64_t size = driver.GetAttributesFile().GetAttributeForkData(id, name).logicalSize.value();
    Append<HFSPlusBackupPosixExtendedAttributes>(Common::toUtf8(name.units()), size);
    Append<HFSPlusBackupAttributeForkDataExtentsArray>(driver, id, name, size);
  } catch (const FileNotFound&) {
  }
}

// Each entry of the list adds exactly one part or throws, so the allocator is given the length of
// the list.
HFSPlusBackupAttributesSequence::HFSPlusBackupAttributesSequence(HFSPlusDriver& driver, std::uint32_t id,
                                                                 const std::vector<AttributeNameAndTypePair>& list)
    : HFSPlusBackupObject(list.size()) {
  if (!driver.Has(HFSPlusMetadata::Part::attributesFile) || list.empty()) throw FileInvalidRecord();
  for (const auto& [type, name] : list) {
    switch (type) {
      case AttributeRecordStart::inlineData:
        Append<HFSPlusBackupInlineAttributeData>(driver, id, name);
        break;
      case AttributeRecordStart::forkData:
        Append<HFSPlusBackupAttributeDataFork>(driver, id, name);
        break;
      default:
        // Another type fails the whole object, so that no attribute is left out unnoticed.
        throw FileInvalidRecord();
    }
  }
}

}  // namespace hfsplus
