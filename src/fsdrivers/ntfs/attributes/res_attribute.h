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

 private:
  NonresAttribute delegate() const { return NonresAttribute(*record_, stored_); }
  void PrepareSize(std::uint64_t size);
};

}  // namespace ntfs
