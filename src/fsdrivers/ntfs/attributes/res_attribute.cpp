#include "fsdrivers/ntfs/attributes/res_attribute.h"

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

SectorRun ResAttribute::MapPosition(std::uint64_t offset) const {
  if (stored_->isResident) throw FileNotSupported();
  return delegate().MapPosition(offset);
}

std::size_t ResAttribute::Read(std::uint64_t offset, std::span<std::byte> buffer) {
  if (!stored_->isResident) return delegate().Read(offset, buffer);
  buffer = clip(offset, buffer);
  if (!buffer.empty()) std::memcpy(buffer.data(), &stored_->value[offset], buffer.size());
  return buffer.size();
}

/// Resizes the value, or moves it out as it is when no record could hold so much.
void ResAttribute::PrepareSize(std::uint64_t size) {
  // Windows would take our plain bytes for encrypted ones.
  if (stored_->flags & AttributeFlag::Encrypted && size > 0) throw FileNotSupported();
  const disk::AttributeDefinition& definition = driver().attributeDefinitions().Get(stored_->type);
  if (size < GetSize()) size = std::min(std::max(size, definition.minimumSize.value()), GetSize());
  if (size > GetSize()) size = std::max(std::min(size, definition.maximumSize.value()), GetSize());
  if (record_->CanBeResident(*stored_, size)) {
    record_->Edit(*stored_).value.resize(size);
  } else {
    record_->MakeNonResident(*stored_);
  }
}

std::uint64_t ResAttribute::SetSize(std::uint64_t size) {
  if (size == GetSize()) return size;
  record_->Change([&] {
    if (stored_->isResident) PrepareSize(size);
    if (!stored_->isResident) delegate().SetSize(size);
  });
  return GetSize();
}

std::size_t ResAttribute::Write(std::uint64_t offset, ByteSpan data) {
  if (!stored_->isResident) return delegate().Write(offset, data);
  if (data.empty()) return 0;
  if (offset > NonresAttribute::largestSize) throw FileBadPosition();
  std::size_t written = 0;
  record_->Change([&] {
    PrepareSize(std::max(offset + data.size(), GetSize()));
    if (!stored_->isResident) {
      written = delegate().Write(offset, data);
    } else if (offset < GetSize()) {
      written = std::min<std::uint64_t>(data.size(), GetSize() - offset);
      std::memcpy(&record_->Edit(*stored_).value[offset], data.data(), written);
    }
  });
  return written;
}

}  // namespace ntfs
