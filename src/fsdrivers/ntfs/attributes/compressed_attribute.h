// A compressed or sparse value. We read it; emptying or unpacking it makes it a plain one, which can be written.
#pragma once

#include "fsdrivers/ntfs/attributes/nonres_attribute.h"

namespace ntfs {

class CompressedAttribute final : public NonresAttribute {
 public:
  static constexpr std::uint16_t flags = AttributeFlag::Compressed | AttributeFlag::Sparse;

  using NonresAttribute::NonresAttribute;

  SectorRun MapPosition(std::uint64_t offset) const override;
  std::vector<FileRange> GetAllocatedRanges(std::uint64_t offset, std::uint64_t length) const override;
  std::size_t Read(std::uint64_t offset, std::span<std::byte> buffer) override;
  std::size_t Write(std::uint64_t offset, ByteSpan data) override;
  std::uint64_t SetSize(std::uint64_t size) override;
  void Unpack() override;

 private:
  bool isPlain() const { return !(stored_->flags & flags); }
  std::uint64_t unitSize() const;
  std::optional<std::uint64_t> CollectUnitRuns(std::uint64_t start) const;
  void DecompressUnit(std::span<std::byte> unit, std::uint64_t start, std::uint64_t packedSize) const;

  // Small reads come back to the same unit.
  Bytes lastUnit_;
  std::optional<std::uint64_t> lastUnitStart_;
};

}  // namespace ntfs
