/*
 * Decides what is backed up of a catalog item, and in which order. CreateBackupObject looks the
 * item up by its id and picks one of four objects, whose constructor appends the parts right away;
 * their records are read later through the base class. All four begin with the attributes, and
 * appendRest adds the end they share.
 */
#include "fsdrivers/hfsplus/backup/backup_objects.h"

namespace hfsplus {

namespace {

/// What every item ends with.
template <class Object>
void appendRest(Object& object, HFSPlusDriver& driver, const CatalogRecord& item) {
  object.template Append<HFSPlusBackupFileTimes>(item);
  object.template Append<HFSPlusBackupFinderInfo>(item);
  if (!item.isFolder() && item.resourceFork.totalBlocks.value() != 0)
    object.template Append<HFSPlusBackupResourceFork>(driver, item);
  if (!driver.Has(HFSPlusMetadata::Part::attributesFile)) return;
  const auto list = driver.GetAttributesFile().ListAttributes(item.id.value());
  // The sequence throws FileInvalidRecord for an empty list, so an item without attributes must
  // not get one.
  if (!list.empty()) object.template Append<HFSPlusBackupAttributesSequence>(driver, item.id.value(), list);
}

// Reads the whole target at once. The size is checked against the longest allowed before the
// string is made, so a corrupt record can't ask for a huge buffer.
Common::WString readTarget(HFSPlusDriver& driver, const CatalogRecord& link, std::uint32_t flags) {
  const std::uint64_t size = link.dataFork.logicalSize.value();
  if (size == 0 || flags & FileSystemDriver::BackupFlags::NoFileData) throw FileInvalidRecord();
  if (size > HFSPlusBackupSymlinkTarget::longest) throw FileCorrupt();
  std::string target(size, '\0');
  driver.openFork(link.id.value(), ForkType::data, link.dataFork).Read(0, std::as_writable_bytes(std::span(target)));
  return Common::fromUtf8(target);
}

}  // namespace

HFSPlusFileBackupObject::HFSPlusFileBackupObject(HFSPlusDriver& driver, const CatalogRecord& file,
                                                 std::uint32_t flags) {
  Append<HFSPlusBackupAttributes>(file);
  // Goes by the blocks and not by the flags: with NoFileData the part is still appended, but its
  // extents array stays empty.
  if (file.dataFork.totalBlocks.value() != 0) Append<HFSPlusBackupDataFork>(driver, file, flags);
  Append<HFSPlusBackupPosixAttributes>(file);
  appendRest(*this, driver, file);
}

HFSPlusDirectoryBackupObject::HFSPlusDirectoryBackupObject(HFSPlusDriver& driver, const CatalogRecord& folder) {
  Append<HFSPlusBackupAttributes>(folder);
  Append<HFSPlusBackupPosixAttributes>(folder);
  appendRest(*this, driver, folder);
}

HFSPlusBackupSymlinkObject::HFSPlusBackupSymlinkObject(HFSPlusDriver& driver, const CatalogRecord& link,
                                                       std::uint32_t flags) {
  Append<HFSPlusBackupAttributes>(link);
  // The link's data goes in as its target, so there is no data fork part here.
  Append<HFSPlusBackupSymlinkTarget>(link, readTarget(driver, link, flags));
  appendRest(*this, driver, link);
}

HFSPlusBackupDeviceObject::HFSPlusBackupDeviceObject(HFSPlusDriver& driver, const CatalogRecord& device) {
  Append<HFSPlusBackupAttributes>(device);
  Append<HFSPlusBackupDeviceObjectContent>(device);
  appendRest(*this, driver, device);
}

// The first test that fits decides. A symbolic link that also has hard links is therefore saved as
// a file, with the target's text as its data. The entry ends with this call, so parts must take
// what they need from the record while they are constructed.
std::unique_ptr<FileSystemDriver::BackupObject> HFSPlusBackupObjectFactory::CreateBackupObject(
    std::uint32_t id, std::uint32_t flags) const {
  CatalogFile& catalog = driver_.GetCatalogFile();
  const CatalogEntry entry = catalog.GetRecordById(id);
  const CatalogRecord& item = entry.record;
  if (item.isFolder()) return std::make_unique<HFSPlusDirectoryBackupObject>(driver_, item);
  // What is behind a hard link is a file to everybody, whatever it holds.
  if (CatalogFile::IsHardLinkRecord(item) || catalog.isBehindLinks(entry.key))
    return std::make_unique<HFSPlusFileBackupObject>(driver_, catalog.ResolveHardLink(entry).record, flags);
  if (entryKindOf(item) == EntryKind::linkToFile)
    return std::make_unique<HFSPlusBackupSymlinkObject>(driver_, item, flags);
  if (CatalogFile::IsDeviceRecord(item)) return std::make_unique<HFSPlusBackupDeviceObject>(driver_, item);
  return std::make_unique<HFSPlusFileBackupObject>(driver_, item, flags);
}

}  // namespace hfsplus
