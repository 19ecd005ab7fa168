#include "fsdrivers/hfsplus/backup/backup_records.h"

#include "fsdrivers/hfsplus/volume_header.h"

namespace hfsplus {

namespace {

Bytes joined(std::initializer_list<std::span<const std::byte>> parts) {
  Bytes bytes;
  for (const auto part : parts) append(bytes, part);
  return bytes;
}

/// A mode that was never set is a plain file's or folder's.
std::uint32_t kindOf(const CatalogRecord& item) {
  const std::uint16_t type = item.permissions.type();
  const std::uint32_t kind = entryKindOf(item);
  const bool isFitting = kind == EntryKind::directory ? type == Permissions::folder
                                                      : kind != EntryKind::file || type == Permissions::regularFile;
  if (type != 0 && !isFitting) throw FileInvalidRecord();
  return kind;
}

Bytes targetRecord(const Common::WString& target) {
  const std::size_t size = target.size() * sizeof(char16_t);
  if (size == 0 || size > HFSPlusBackupSymlinkTarget::longest) throw FileInvalidRecord();
  Bytes record = joined({bytesOf(le16(static_cast<std::uint16_t>(size)))});
  for (const char16_t unit : target + u'\0') append(record, bytesOf(le16(unit)));
  return record;
}

Bytes headRecord(const std::string& name, std::uint64_t valueLength) {
  constexpr std::size_t longestName = 127;
  if (name.size() > longestName) throw FileInvalidRecord();
  const ExtendedAttributeHeader header{le16(static_cast<std::uint16_t>(name.size())), le64(valueLength)};
  const std::size_t withNul = name.empty() ? 0 : name.size() + 1;
  return joined({bytesOf(header), std::as_bytes(std::span(name.c_str(), withNul))});
}

}  // namespace

HFSPlusBackupRecord::HFSPlusBackupRecord(Kind recordKind, Bytes record) : record_(std::move(record)) {
  if (!record_.empty()) kind = recordKind;
  bufferSize = record_.size();
}

std::uint64_t HFSPlusBackupRecord::ReadRecord(std::span<std::byte> buffer) {
  if (buffer.size() < record_.size()) return 0;
  std::ranges::copy(record_, buffer.begin());
  kind = Kind::EndOfRecords;
  return record_.size();
}

HFSPlusBackupAttributes::HFSPlusBackupAttributes(const CatalogRecord& item)
    : HFSPlusBackupRecord(Kind::Attributes, joined({bytesOf(le32(item.isFolder() ? FileAttribute::directory : 0))})) {}

HFSPlusBackupFileTimes::HFSPlusBackupFileTimes(const CatalogRecord& item)
    : HFSPlusBackupRecord(
          Kind::FileTimes,
          joined({bytesOf(FileTimesRecord{le64(HFSDateToUnixMilliseconds(item.contentModDate.value())),
                                          le64(HFSDateToUnixMilliseconds(item.createDate.value()))})})) {}

HFSPlusBackupPosixAttributes::HFSPlusBackupPosixAttributes(const CatalogRecord& item, const Bytes& more)
    : HFSPlusBackupRecord(Kind::PosixAttributes,
                          joined({bytesOf(PosixAttributesRecord{
                                      le32(static_cast<std::uint32_t>(sizeof(PosixAttributesRecord) + more.size())),
                                      le32(kindOf(item)), le32(item.permissions.owner.value()),
                                      le32(item.permissions.group.value()), le32(item.permissions.mode.value())}),
                                  more})) {}

HFSPlusBackupSymlinkTarget::HFSPlusBackupSymlinkTarget(const CatalogRecord& link, const Common::WString& target)
    : HFSPlusBackupPosixAttributes(link, targetRecord(target)) {}

HFSPlusBackupDeviceObjectContent::HFSPlusBackupDeviceObjectContent(const CatalogRecord& device)
    : HFSPlusBackupPosixAttributes(device, joined({bytesOf(le32(device.permissions.special.value() >> 16)),
                                                   bytesOf(le32(device.permissions.special.value() & 0xFFFF))})) {}

HFSPlusBackupPosixExtendedAttributes::HFSPlusBackupPosixExtendedAttributes(const std::string& name,
                                                                           std::uint64_t valueLength)
    : HFSPlusBackupRecord(Kind::ExtendedAttributes, headRecord(name, valueLength)) {}

HFSPlusBackupFinderInfoContent::HFSPlusBackupFinderInfoContent(const CatalogRecord& item)
    : HFSPlusBackupRecord(Kind::ExtendedAttributes, joined({bytesOf(item.finder)})) {}

HFSPlusBackupInlineAttributeDataStream::HFSPlusBackupInlineAttributeDataStream(Bytes value)
    : HFSPlusBackupRecord(Kind::ExtendedAttributes, std::move(value)) {}

}  // namespace hfsplus
