/*
 * Turns one catalog entry into a queue of backup records, which the caller then fetches one by
 * one. The constructor settles the whole order, but reads only small values into memory; forks are
 * queued as they are and read piece by piece. The kind and size of the next record are always
 * announced beforehand, so that the caller can bring a large enough buffer. Each extended
 * attribute is a head with name and size, followed by its value.
 */
#include "fsdrivers/hfsplus/hfsplus_backup_object.h"

#include "fsdrivers/hfsplus/hfsplus_file.h"

namespace hfsplus {

namespace {

constexpr std::uint64_t largestRecord = 65536;
constexpr std::size_t longestAttributeName = 127, longestTarget = 1024;

}  // namespace

HFSPlusBackupObject::HFSPlusBackupObject(HFSPlusDriver& driver, const CatalogEntry& entry, std::uint32_t flags)
    : driver_(driver) {
  const CatalogRecord& record = entry.record;
  const auto appendOwnFork = [&](Kind recordKind, ForkType type) {
    appendFork(recordKind, driver.openFork(entry.id(), type, record.fork(type)), record.fork(type).logicalSize.value());
  };
  Append(Kind::Attributes, bytesOf(le32(record.isFolder() ? FileAttribute::directory : 0)));
  // Links and devices have no data of their own to give: a link's target goes with the POSIX
  // attributes.
  if (GetItemKind(record) == EntryKind::file && !(flags & FileSystemDriver::BackupFlags::NoFileData)) {
    appendOwnFork(Kind::RawData, ForkType::data);
  }
  appendPosixAttributes(entry);
  Append(Kind::FileTimes, bytesOf(FileTimesRecord{le64(HFSDateToUnixMilliseconds(record.contentModDate.value())),
                                                  le64(HFSDateToUnixMilliseconds(record.createDate.value()))}));
  appendAttributeHead("com.apple.FinderInfo", sizeof record.finder);
  Append(Kind::ExtendedAttributes, bytesOf(record.finder));
  if (record.resourceFork.totalBlocks.value() != 0) {
    appendAttributeHead("com.apple.ResourceFork", record.resourceFork.logicalSize.value());
    appendOwnFork(Kind::ExtendedAttributes, ForkType::resource);
  }
  if (AttributesFile* attributes = driver.attributes()) appendAttributes(*attributes, entry.id());
  // Must come after everything is queued, as it describes the first item.
  announce();
}

void HFSPlusBackupObject::Append(Kind recordKind, std::span<const std::byte> record) {
  // An empty value leaves no record, so the head with size 0 stands alone.
  if (!record.empty()) items_.push_back({recordKind, {record.begin(), record.end()}});
}

void HFSPlusBackupObject::appendFork(Kind recordKind, Fork fork, std::uint64_t size) {
  // Refused here, before a record is given out, since reading past the last block would fail
  // halfway.
  if (size > fork.allocatedSize()) throw FileInvalidRecord();
  if (size != 0) items_.push_back({recordKind, {}, std::move(fork), 0, size});
}

void HFSPlusBackupObject::appendPosixAttributes(const CatalogEntry& entry) {
  const Permissions& permissions = entry.record.permissions;
  const std::uint32_t entryKind = GetItemKind(entry.record);
  // Leaves room for the fixed part, which holds the total size and can be filled in only when the
  // rest is there.
  Bytes record(sizeof(PosixAttributesRecord));
  if (entryKind == EntryKind::linkToFile) {
    const Common::WString target = HFSPlusFileObject(driver_, entry).readTarget();
    if (target.size() > longestTarget) throw FileInvalidRecord();
    // The length is in bytes and leaves out the closing zero: 5 units give 10, with 12 bytes
    // behind it.
    append(record, bytesOf(le16(static_cast<std::uint16_t>(target.size() * sizeof(le16)))));
    for (const char16_t unit : target + u'\0') append(record, bytesOf(le16(unit)));
  } else if (IsDeviceRecord(entry.record)) {
    // The upper and the lower half go separately: 0x00030005 becomes 3 and 5.
    append(record, bytesOf(le32(permissions.special.value() >> 16)));
    append(record, bytesOf(le32(permissions.special.value() & 0xFFFF)));
  }
  const PosixAttributesRecord start{le32(static_cast<std::uint32_t>(record.size())), le32(entryKind),
                                    le32(permissions.owner.value()), le32(permissions.group.value()),
                                    le32(permissions.mode.value())};
  std::ranges::copy(bytesOf(start), record.begin());
  Append(Kind::PosixAttributes, record);
}

void HFSPlusBackupObject::appendAttributeHead(const std::string& name, std::uint64_t size) {
  if (name.size() > longestAttributeName) throw FileInvalidRecord();
  Bytes head;
  // The name's length doesn't count the zero that is stored behind it.
  append(head, bytesOf(ExtendedAttributeHeader{le16(static_cast<std::uint16_t>(name.size())), le64(size)}));
  if (!name.empty()) append(head, std::as_bytes(std::span(name.c_str(), name.size() + 1)));
  Append(Kind::ExtendedAttributes, head);
}

void HFSPlusBackupObject::appendAttributes(AttributesFile& attributes, std::uint32_t id) {
  for (const auto& [type, name] : attributes.ListAttributes(id)) {
    if (type == AttributeRecordStart::inlineData) {
      const Bytes value = attributes.GetInlineAttributeData(id, name);
      appendAttributeHead(Common::toUtf8(name.units()), value.size());
      Append(Kind::ExtendedAttributes, value);
    } else if (type == AttributeRecordStart::forkData) {
      const std::uint64_t size = attributes.GetAttributeForkData(id, name).logicalSize.value();
      appendAttributeHead(Common::toUtf8(name.units()), size);
      appendFork(Kind::ExtendedAttributes, {driver_, driver_.blockSize(), attributes.ReadAttributeExtents(id, name)},
                 size);
    } else {
      throw FileInvalidRecord();
    }
  }
}

/// No record of a fork passes the end of an extent.
void HFSPlusBackupObject::announce() {
  kind = items_.empty() ? Kind::EndOfRecords : items_.front().kind;
  // bufferSize keeps its old value here, so ReadRecord looks at the queue first.
  if (items_.empty()) return;
  const HFSPlusBackupedItem& item = items_.front();
  // A fork of 200000 bytes in one extent gives three records of 65536 bytes and one of 3392.
  bufferSize = item.fork ? std::min({largestRecord, item.size - item.offset, item.fork->MapRun(item.offset).length})
                         : item.record.size();
}

std::uint64_t HFSPlusBackupObject::ReadRecord(std::span<std::byte> buffer) {
  // With too small a buffer the item stays, and the call can be repeated with a larger one.
  if (items_.empty() || buffer.size() < bufferSize) return 0;
  // Kept, because announce sets bufferSize for the next record.
  const std::uint64_t length = bufferSize;
  HFSPlusBackupedItem& item = items_.front();
  if (item.fork) item.fork->Read(item.offset, buffer.first(length));
  // Copies nothing for a fork, whose record is empty.
  std::ranges::copy(item.record, buffer.begin());
  item.offset += length;
  // An item without a fork has size 0 and goes at once; a fork stays until its offset reaches its
  // size.
  if (item.offset >= item.size) items_.pop_front();
  announce();
  return length;
}

}  // namespace hfsplus
