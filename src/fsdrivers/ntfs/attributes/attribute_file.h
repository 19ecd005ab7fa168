// An attribute as one of the program's files, for readers that know nothing of NTFS.
#pragma once

#include "common/file_object.h"
#include "fsdrivers/ntfs/attributes/attribute.h"

namespace ntfs {

/// As Attribute::Read. The whole sectors of a long read go straight into the buffer.
std::size_t ReadAttributeAligned(Attribute& attribute, std::uint64_t offset, std::span<std::byte> buffer);

/// The failures of the attribute are thrown, not kept.
class AttributeToRiFileWrapper final : public ri_file {
 public:
  explicit AttributeToRiFileWrapper(AttributeRef attribute) : attribute_(std::move(attribute)) {}

  void read(void* buffer, std::size_t size, std::size_t& done) override {
    done = ReadAttributeAligned(*attribute_, position_, {static_cast<std::byte*>(buffer), size});
    position_ += done;
  }
  std::uint64_t seek(std::uint64_t position) override { return position_ = position; }
  std::uint64_t seekRelative(std::int64_t distance) override { return position_ += distance; }
  std::uint64_t seekFromEnd(std::int64_t distance) override { return position_ = attribute_->GetSize() + distance; }

 private:
  const AttributeRef attribute_;
  std::uint64_t position_ = 0;
};

}  // namespace ntfs
