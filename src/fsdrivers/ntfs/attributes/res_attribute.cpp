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

const disk::AttributeDefinition& ResAttribute::definition() const {
  return driver().attributeDefinitions().Get(stored_->type);
}

/// Or moves it out as it is, when no record could hold so much.
void ResAttribute::ResizeValue(std::uint64_t size) {
  // Windows would take our plain bytes for encrypted ones. On a folder's index the flag is only meant for its new
  // files.
  if (stored_->type == AttributeType::Data && stored_->flags & AttributeFlag::Encrypted && size > 0) {
    throw FileNotSupported();
  }
  size = std::min(size, std::max(definition().maximumSize.value(), GetSize()));
  if (record_->CanBeResident(*stored_, size)) {
    record_->editor().ResizeRecord(*stored_, size);
  } else {
    record_->editor().MakeNonResidentHeader(*stored_);
  }
}

std::uint64_t ResAttribute::Shrink(std::uint64_t size) {
  if (!stored_->isResident) return delegate().SetSize(size);
  record_->Change([&] { ResizeValue(std::min(std::max(size, definition().minimumSize.value()), GetSize())); });
  return GetSize();
}

std::uint64_t ResAttribute::Grow(std::uint64_t size) {
  record_->Change([&] {
    if (stored_->isResident) ResizeValue(size);
    if (!stored_->isResident) delegate().SetSize(size);
  });
  return GetSize();
}

std::uint64_t ResAttribute::SetSize(std::uint64_t size) {
  if (size == GetSize()) return size;
  return size < GetSize() ? Shrink(size) : Grow(size);
}

std::size_t ResAttribute::Write(std::uint64_t offset, ByteSpan data) {
  if (!stored_->isResident) return delegate().Write(offset, data);
  if (data.empty()) return 0;
  if (offset > NonresAttribute::largestSize) throw FileBadPosition();
  std::size_t written = 0;
  record_->Change([&] {
    ResizeValue(std::max(offset + data.size(), GetSize()));
    if (!stored_->isResident) {
      written = delegate().Write(offset, data);
    } else if (offset < GetSize()) {
      written = std::min<std::uint64_t>(data.size(), GetSize() - offset);
      std::memcpy(&record_->editor().Edit(*stored_).value[offset], data.data(), written);
    }
  });
  return written;
}

}  // namespace ntfs
