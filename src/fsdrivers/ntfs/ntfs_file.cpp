/*
 * Serves one open file by passing reads, writes and size changes to its unnamed data attribute,
 * which is looked up at first use and then kept. The same lookup settles whether the contents come
 * through a WOF reader, in which case reads go there and changes are refused. After a write
 * UpdateSizes() waits for Flush(), whereas SetSize() and rewrite() call it at once.
 */
#include "fsdrivers/ntfs/ntfs_file.h"

#include "fsdrivers/ntfs/attributes/attribute_file.h"
#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/reparse_point.h"
#include "fsdrivers/ntfs/wof/wof_file.h"
#include "platform/windows/rewrite_request.h"
#include "platform/windows/unpack_request.h"

namespace ntfs {

std::shared_ptr<NTFSFile> NTFSFile::Open(const NTFSFileObject& file) {
  // The driver is asked first, so that several opens of a file share one object and with it the
  // cached attribute and the written mark.
  std::shared_ptr<NTFSFile> open = file.driver().FindOpenObject(file.GetFileReference());
  if (!open) {
    open = std::make_shared<NTFSFile>(file);
    file.driver().RegisterOpenFile(open);
  }
  return open;
}

NTFSFile::~NTFSFile() { driver().UnregisterOpenFile(*this); }

Attribute& NTFSFile::EnsureDataAttribute() {
  if (!data_) {
    // WOF is settled before the reparse point is looked for, since a WOF file has one too and
    // would be refused. A throw leaves data_ null, so the next call checks again.
    isWof_ = IsWofFile(*record_);
    if (!isWof_ && record_->FindAttribute(AttributeType::ReparsePoint)) throw FileReparsePoint();
    data_ = record_->GetAttribute(AttributeType::Data);
  }
  return *data_;
}

Attribute& NTFSFile::writableData() {
  Attribute& data = EnsureDataAttribute();
  // isWof_ means something only after EnsureDataAttribute() has run.
  if (isWof_) throw FileReparsePoint();
  return data;
}

ri_file& NTFSFile::EnsureWofReader() {
  if (!wofReader_) wofReader_ = CreateWofReader(*record_);
  return *wofReader_;
}

std::uint64_t NTFSFile::GetSize() { return EnsureDataAttribute().GetSize(); }

SectorRun NTFSFile::MapOffset(std::uint64_t offset) {
  const SectorRun run = EnsureDataAttribute().MapPosition(offset);
  if (run.first == Attribute::noSector) throw FileEnd();
  return run;
}

std::vector<FileRange> NTFSFile::GetAllocationMap(std::uint64_t offset, std::uint64_t length) {
  return EnsureDataAttribute().GetAllocatedRanges(offset, length);
}

void NTFSFile::Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) {
  Attribute& data = EnsureDataAttribute();
  done += isWof_ ? ReadWofData(EnsureWofReader(), offset, buffer) : ReadAttributeAligned(data, offset, buffer);
}

void NTFSFile::Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done) {
  try {
    const std::size_t written = writableData().Write(offset, data);
    isWritten_ |= written > 0;
    done += written;
  } catch (const Common::Error& error) {
    if (error.code() != Common::ErrorCode::fileNoSpace) throw;  // else nothing has changed, and the write is short
  }
}

void NTFSFile::SetSize(std::uint64_t size) {
  // An unchanged size returns before writableData(), so it succeeds even on a WOF file, where
  // another size throws.
  if (size == GetSize()) return;
  Attribute& data = writableData();
  // Nobody could write the new contents, so the old ones stay.
  if (data.GetHeader().flags & AttributeFlag::Encrypted) throw FileNotSupported();
  data.SetSizeExactly(size);
  UpdateSizes();
}

void NTFSFile::SetTimes(const FileTimes& times) {
  // Called only for its throw, before the times are touched.
  writableData();
  NTFSFileObject::SetTimes(toTicks(times.modification), toTicks(times.creation), toTicks(times.access));
}

void NTFSFile::Flush() {
  if (!isWritten_) return;
  UpdateSizes();
  // Cleared last, so that if UpdateSizes() throws, the next flush tries again.
  isWritten_ = false;
}

void NTFSFile::unpack() {
  Attribute& data = writableData();
  const std::uint16_t before = data.GetHeader().flags;
  data.Unpack();
  if (data.GetHeader().flags != before) UpdateStorage();
}

void NTFSFile::rewrite(ByteSpan contents) {
  Attribute& data = writableData();
  data.Rewrite(contents);
  UpdateSizes();
}

void NTFSFile::Control(ControlRequest& request) {
  // Works on the record alone, so it also serves files whose reparse point EnsureDataAttribute()
  // refuses.
  if (requestAs<ReadAttributesRequest>(request)) return record_->ReadAllAttributes();
  if (requestAs<UnpackRequest>(request)) return unpack();
  if (auto* other = requestAs<RewriteRequest>(request)) return rewrite(other->contents);
  FileObject::Control(request);
}

std::unique_ptr<FileSystemDriver::BackupObject> NTFSFile::CreateBackupObject(std::uint32_t flags) {
  // A link is all there is to it. Any other reparse point stands for contents that we can't give.
  if (!(reparseTagOf(*record_) & ReparseTag::nameSurrogate)) EnsureDataAttribute();
  return NTFSFileObject::CreateBackupObject(flags);
}

std::unique_ptr<FileSystemDriver::RestoreObject> NTFSFile::CreateRestoreObject(std::uint32_t flags) {
  return NTFSFileObject::CreateRestoreObject(flags);
}

}  // namespace ntfs
