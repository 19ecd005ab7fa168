// A value that lies in clusters.
#pragma once

#include "fsdrivers/ntfs/attributes/attribute.h"

namespace ntfs {

struct Piece;

class NonresAttribute : public Attribute {
 public:
  /// So that no position in a value comes near the end of 64 bits.
  static constexpr std::uint64_t largestSize = std::uint64_t{1} << 62;

  using Attribute::Attribute;

  SectorRun MapPosition(std::uint64_t offset) const override;
  std::size_t Read(std::uint64_t offset, std::span<std::byte> buffer) override;
  std::size_t Write(std::uint64_t offset, ByteSpan data) override;
  std::uint64_t SetSize(std::uint64_t size) override;

  /// Walks the pieces in which the records tell its runs: null leads to the first, and follows the last.
  const Piece* NextExtent(const Piece* previous) const;

 protected:
  void RewriteChanges(ByteSpan value) override;
  /// What the clusters hold, whatever the sizes say.
  void ReadClusters(std::uint64_t offset, std::span<std::byte> buffer) const;
  /// Clears what lies behind the initialised size, and answers the rest of the buffer.
  std::span<std::byte> clearUninitialised(std::uint64_t offset, std::span<std::byte> buffer) const;
  /// What is no hole, in whole units of so many bytes.
  std::vector<FileRange> GetStoredRanges(std::uint64_t offset, std::uint64_t length, std::uint64_t unit) const;

 private:
  void WriteToClusters(std::uint64_t offset, ByteSpan data, std::uint64_t zeros);
  template <class Visit>
  void forEachExtent(std::uint64_t offset, std::uint64_t length, Visit visit) const;
};

}  // namespace ntfs
