/*
 * Opens an attribute as the class that fits its storage, and builds the common operations on the
 * virtual Read, Write and SetSize. Those may stop short; the exact variants turn that into an
 * exception. Steps that must hold together run inside the record's Change, which can be nested and
 * which an exception makes undo them. The stored state is const here, and edits go through the
 * record's editor.
 */
#include "fsdrivers/ntfs/attributes/attribute.h"

#include "fsdrivers/ntfs/attributes/compressed_attribute.h"
#include "fsdrivers/ntfs/attributes/encrypted_attribute.h"
#include "fsdrivers/ntfs/attributes/res_attribute.h"
#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

std::optional<WritePhase> phaseOf(std::uint64_t record, AttributeType type) {
  // The first match wins, so a Bitmap attribute goes with the allocation even in a record up to
  // MirrorFile.
  if (type == AttributeType::Bitmap || record == disk::BitmapFile) return WritePhase::allocation;
  if (type == AttributeType::AttributeList || record <= disk::MirrorFile) return WritePhase::records;
  if (type == AttributeType::IndexAllocation) return WritePhase::names;
  return std::nullopt;
}

}  // namespace

AttributeRef Attribute::Create(BaseFileRecord& record, std::shared_ptr<const StoredAttribute> stored) {
  const std::uint16_t flags = stored->flags;
  // The order matters: a resident value is opened as one whatever its flags, and an encrypted one
  // as encrypted even if it has a compression flag too.
  if (stored->isResident) return std::make_unique<ResAttribute>(record, std::move(stored));
  if (flags & AttributeFlag::Encrypted) return std::make_unique<EncryptedAttribute>(record, std::move(stored));
  if (flags & CompressedAttribute::flags) return std::make_unique<CompressedAttribute>(record, std::move(stored));
  return std::make_unique<NonresAttribute>(record, std::move(stored));
}

// phase_ is taken from stored_, as the parameter has been moved from by then. stored_ must
// therefore stay declared before phase_.
Attribute::Attribute(BaseFileRecord& record, std::shared_ptr<const StoredAttribute> stored)
    : record_(record.shared_from_this()), stored_(std::move(stored)), phase_(phaseOf(record.number(), stored_->type)) {
  // Just the base is built at this point, so a virtual call from the record wouldn't reach a
  // derived class yet.
  record.OpenAttribute(*this);
}

Attribute::~Attribute() { record_->ReleaseAttribute(*this); }

NTFSDriver& Attribute::driver() const { return record_->driver(); }
std::uint32_t Attribute::GetBlockSize() const { return driver().geometry().sectorSize; }
std::uint32_t Attribute::GetClusterSize() const { return driver().geometry().clusterSize(); }

std::uint64_t Attribute::GetAllocatedSize() const {
  // Clusters are counted to the end of the run list, holes included.
  return stored_->isResident ? roundUp(GetSize(), alignment) : stored_->runs.EndVcn() * GetClusterSize();
}

std::uint64_t Attribute::GetFirstSector() const {
  // Holes in front are passed over: a hole and then cluster 100, at 8 sectors a cluster, give 800.
  const auto run = std::ranges::find(stored_->runs, false, &Run::isHole);
  return run == stored_->runs.end() ? 0 : run->cluster * driver().geometry().clusterSectors;
}

std::vector<FileRange> Attribute::GetAllocatedRanges(std::uint64_t offset, std::uint64_t length) const {
  // An offset right at the end still gives one range, of length 0.
  if (offset > GetSize()) return {};
  return {{offset, std::min(length, GetSize() - offset)}};
}

std::span<std::byte> Attribute::clip(std::uint64_t offset, std::span<std::byte> buffer) const {
  // Compared first, since the unsigned subtraction would wrap past the end. With a value of 100
  // bytes, a buffer of 20 at offset 90 is cut to 10.
  return buffer.first(offset < GetSize() ? std::min<std::uint64_t>(buffer.size(), GetSize() - offset) : 0);
}

std::size_t Attribute::ReadDirect(std::uint64_t offset, std::span<std::byte> buffer) {
  if (offset % GetBlockSize() || buffer.size() % GetBlockSize()) throw FileReadFailed();
  return Read(offset, buffer);
}

std::size_t Attribute::WriteDirect(std::uint64_t offset, ByteSpan data) {
  if (offset % GetBlockSize() || data.size() % GetBlockSize()) throw FileWriteFailed();
  return Write(offset, data);
}

std::size_t Attribute::ReadRaw(std::uint64_t, std::span<std::byte>) { throw FileNotSupported(); }

void Attribute::ReadExactly(std::uint64_t offset, std::span<std::byte> buffer) {
  if (Read(offset, buffer) != buffer.size()) throw FileCorrupt();
}

Bytes Attribute::ReadAll(std::uint64_t largest) {
  // Comes before the allocation, so a damaged size can't claim more memory than the caller allows.
  if (GetSize() > largest) throw FileCorrupt();
  Bytes value(GetSize());
  ReadExactly(0, value);
  return value;
}

void Attribute::WriteExactly(std::uint64_t offset, ByteSpan data) {
  const auto write = [&] {
    if (Write(offset, data) != data.size()) throw FileDiskFull();
  };
  // Only a growth can come short, and must then be undone.
  offset + data.size() > GetSize() ? record_->Change(write) : write();
}

std::uint64_t Attribute::SetSize(std::uint64_t size, bool allowMove) {
  if (size == GetSize()) return size;
  record_->Change([&] {
    const bool wasResident = stored_->isResident;
    // With &= this can withdraw the permission, but can't give it back within an outer change that
    // has withdrawn it.
    record_->editor().allowMove &= allowMove;
    SetSize(size);
    // A switch between the record and clusters counts as a move too, and the exception undoes it.
    if (!allowMove && wasResident != stored_->isResident) throw FileDiskFull();
  });
  return GetSize();
}

void Attribute::SetSizeExactly(std::uint64_t size) {
  if (size == GetSize()) return;
  record_->Change([&] {
    if (SetSize(size) != size) throw FileDiskFull();
  });
}

void Attribute::Assign(ByteSpan value) {
  // One change around both steps, so a write that fails takes the new size back as well.
  record_->Change([&] {
    SetSizeExactly(value.size());
    WriteExactly(0, value);
  });
}

void Attribute::Rewrite(ByteSpan value) {
  try {
    record_->Change([&] {
      record_->editor().inOneStep = true;
      // Emptied first, so that the write is a growth and doesn't go over the old clusters in
      // place.
      SetSizeExactly(0);
      WriteExactly(0, value);
    });
  } catch (const Common::Error& error) {
    // The change is undone by now and the old value is back. A full volume alone leads on to
    // RewriteChanges, which throws FileDiskFull unless a derived class overrides it.
    if (error.code() != Common::ErrorCode::fileNoSpace) throw;
    RewriteChanges(value);
  }
}

void Attribute::SetIndexed() {
  record_->Change([&] { record_->editor().Edit(*stored_).isIndexed = true; });
}

}  // namespace ntfs
