/*
 * Hands out an inode as a series of records, one for a call of ReadRecord. Announce publishes in
 * kind, bufferSize and bufferAlignment what comes next, and the caller brings a buffer of at least
 * that size. After a record is written, Advance picks the next kind from the current one and from
 * how far the data has been read. Data goes out run by run, with offset_ and runEnd_ keeping the
 * place between calls.
 */
#include "fsdrivers/ext/ext_backup_object.h"

#include "fsdrivers/ext/ext_driver.h"
#include "fsdrivers/ext/extended_attributes.h"
#include "resizer/ext/checksums.h"

namespace extfs {

using Ext::u32;
using u64 = boost::endian::little_uint64_buf_t;

namespace {

constexpr std::uint64_t largeRecord = 256 << 10;
constexpr std::uint64_t sparseHeaderSize = sizeof(Win32StreamHeader) + sizeof(u64);
constexpr std::uint32_t sparseAttribute = 8;

}  // namespace

/// Fills the caller's buffer from its start.
class ExtfsBackupObject::Record {
 public:
  explicit Record(std::span<std::byte> buffer) : buffer_(buffer) {}

  std::size_t size() const { return size_; }
  std::span<std::byte> take(std::size_t count) {
    // size_ is at most the buffer's size, so this subtraction can't wrap, whereas adding count to
    // size_ could.
    if (count > buffer_.size() - size_) throw FileCorrupt();
    size_ += count;
    return buffer_.subspan(size_ - count, count);
  }
  void putBytes(std::span<const std::byte> bytes) { std::ranges::copy(bytes, take(bytes.size()).begin()); }
  template <class T>
  void put(const T& structure) {
    putBytes(Ext::bytesOf(structure));
  }

 private:
  std::span<std::byte> buffer_;
  std::size_t size_ = 0;
};

ExtfsBackupObject::ExtfsBackupObject(ExtfsDriver& driver, InodePtr inode, std::uint32_t flags)
    : driver_(driver), inode_(std::move(inode)), flags_(flags) {
  Announce(Kind::Attributes, sizeof(u32));
}

void ExtfsBackupObject::Announce(Kind next, std::uint64_t size) {
  kind = next;
  bufferSize = size;
  bufferAlignment = next == Kind::Win32Stream ? driver_.GetBlockSize() : 1;
}

void ExtfsBackupObject::Advance() {
  // True again after a data record until offset_ reaches the size, so Win32Stream repeats. An
  // empty file, a link or a directory goes straight on to the times.
  const bool hasData = inode_->GetKind() == EntryKind::file && offset_ < inode_->ReadSizeField() &&
                       !(flags_ & FileSystemDriver::BackupFlags::NoFileData);
  if (kind == Kind::Attributes) return Announce(Kind::PosixAttributes, largeRecord);
  if (kind == Kind::PosixAttributes && hasExtendedAttributes(*inode_)) {
    return Announce(Kind::ExtendedAttributes, largeRecord);
  }
  if (kind == Kind::InodeFlags) return Announce(Kind::EndOfRecords, 0);
  if (kind == Kind::FileTimes) return Announce(Kind::InodeFlags, sizeof(u32));
  if (hasData) return Announce(Kind::Win32Stream, sparseHeaderSize + largeRecord);
  Announce(Kind::FileTimes, sizeof(FileTimesRecord));
}

std::uint64_t ExtfsBackupObject::ReadRecord(std::span<std::byte> buffer) {
  // Nothing has moved yet, so the caller can try again with a larger buffer.
  if (buffer.size() < bufferSize) return 0;
  Record record(buffer);
  switch (kind) {
    case Kind::Attributes:
      record.put(u32(inode_->IsDirectory() ? FileAttribute::directory : 0));
      break;
    case Kind::PosixAttributes:
      PutPosixProperties(record);
      break;
    case Kind::ExtendedAttributes:
      PutExtendedAttributes(record);
      break;
    case Kind::Win32Stream:
      PutData(record);
      break;
    case Kind::FileTimes:
      record.put(FileTimesRecord{u64(inode_->GetModificationTimeMs()), u64(inode_->GetCreationTimeMs())});
      break;
    case Kind::InodeFlags:
      record.put(u32(inode_->GetFlags()));
      break;
    default:
      throw FileCorrupt();
  }
  Advance();
  return record.size();
}

void ExtfsBackupObject::PutPosixProperties(Record& record) {
  const std::uint32_t entryKind = inode_->GetKind();
  // Reserved first and filled last, because the header holds the size of the whole record,
  // including a device's numbers or a link's target.
  const std::span<std::byte> start = record.take(sizeof(PosixAttributesRecord));
  if (isDevice(entryKind)) {
    record.put(u32(inode_->GetDeviceMajorNumber()));
    record.put(u32(inode_->GetDeviceMinorNumber()));
  } else if (entryKind == EntryKind::linkToFile) {
    constexpr std::size_t longestTarget = 65534;
    // With its closing zero the longest target has 65535 units. The stored length leaves that zero
    // out.
    const Common::WString target = Common::fromUtf8(inode_->GetSymlinkTarget()).substr(0, longestTarget);
    record.put(Ext::u16(static_cast<std::uint16_t>(target.size())));
    for (const char16_t unit : target + u'\0') record.put(Ext::u16(unit));
  }
  Record(start).put(PosixAttributesRecord{u32(static_cast<std::uint32_t>(record.size())), u32(entryKind),
                                          u32(inode_->GetOwnerUid()), u32(inode_->GetOwnerGid()),
                                          u32(inode_->GetMode() & Ext::Inode::permissionMask)});
}

void ExtfsBackupObject::PutExtendedAttributes(Record& record) {
  for (const ExtendedAttribute& attribute : readExtendedAttributes(driver_, *inode_)) {
    // The name goes out with its closing zero, which the length counts: 7 for "user.a".
    const std::span name(attribute.name.c_str(), attribute.name.size() + 1);
    record.put(ExtendedAttributeHeader{Ext::u16(static_cast<std::uint16_t>(name.size())), u64(attribute.value.size())});
    record.putBytes(std::as_bytes(name));
    record.putBytes(attribute.value);
  }
}

std::uint64_t ExtfsBackupObject::Skip(std::uint64_t offset, bool areStored) {
  const std::uint64_t blockSize = driver_.layout().blockSize, size = inode_->ReadSizeField();
  for (std::uint64_t runs = 0; offset < size; ++runs) {
    const Mapping run = inode_->MapBlock(offset / blockSize);
    if (run.block.has_value() != areStored) return offset;
    // A run of length 0 would leave the offset where it is; the count ends such a loop.
    if (runs > 2 * driver_.layout().blockCount) throw FileCorrupt();
    offset += run.length * blockSize;
  }
  return size;
}

/// A file that ends in a hole ends with an empty run, which tells its size.
void ExtfsBackupObject::BeginRun(Record& record) {
  offset_ = Skip(offset_, false);
  runEnd_ = Skip(offset_, true);
  const std::uint64_t length = runEnd_ - offset_;
  // A file without holes is one plain stream. Otherwise a run carries its offset, which its size
  // includes: a 20480-byte file with a hole of 8192 in front gives offset 8192 and size 12288 + 8.
  if (length == inode_->ReadSizeField()) {
    return record.put(Win32StreamHeader{u32(Win32StreamHeader::data), u32(0), u64(length), u32(0)});
  }
  record.put(
      Win32StreamHeader{u32(Win32StreamHeader::sparseBlock), u32(sparseAttribute), u64(sizeof(u64) + length), u32(0)});
  record.put(u64(offset_));
}

void ExtfsBackupObject::PutData(Record& record) {
  // A header opens a run, not each record: 600 KiB go out as 256, 256 and 88, with the header
  // before the first part.
  if (offset_ == runEnd_) BeginRun(record);
  std::size_t done = 0;
  inode_->ReadData(record.take(std::min(runEnd_ - offset_, largeRecord)), offset_, done);
  offset_ += done;
}

}  // namespace extfs
