// A value that lies in its record, until it outgrows it.
#pragma once

#include "fsdrivers/ntfs/attributes/nonres_attribute.h"

namespace ntfs {

/// Any change of the file may move the value into clusters. From then on the delegate does the work.
class ResAttribute final : public Attribute {
 public:
  using Attribute::Attribute;

  SectorRun MapPosition(std::uint64_t offset) const override;
  std::size_t Read(std::uint64_t offset, std::span<std::byte> buffer) override;
  std::size_t Write(std::uint64_t offset, ByteSpan data) override;
  /// Keeps to the limits of its type.
  std::uint64_t SetSize(std::uint64_t size) override;
  // Its two ways. Both answer the size that was reached.
  std::uint64_t Shrink(std::uint64_t size);
  std::uint64_t Grow(std::uint64_t size);

 private:
  NonresAttribute delegate() const { return NonresAttribute(*record_, stored_); }
  const disk::AttributeDefinition& definition() const;
  void ResizeValue(std::uint64_t size);
};

}  // namespace ntfs
