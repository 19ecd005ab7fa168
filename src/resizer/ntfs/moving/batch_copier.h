// The way of the data through memory. It is read in units: the smaller of the two volumes' clusters.
#pragma once

#include "resizer/framework/fs_processor.h"
#include "resizer/ntfs/geometry.h"

namespace resizer::Ntfs {

class BatchCopier {
 public:
  /// Stands for a unit of zeros.
  static constexpr std::uint64_t zeros = ~std::uint64_t{0};
  /// Gets each cluster of the destination before it is written.
  using Rewrite = std::function<void(std::uint64_t cluster, std::span<std::byte>)>;

  /// The structures are those clusters of the source that the user can't give up when they are unreadable.
  BatchCopier(const FSProcessor& source, FSProcessor& destination, std::uint32_t sectorSize, const Bitmap& structures,
              Rewrite rewrite);

  const FSProcessor& source() const { return source_; }
  FSProcessor& destination() const { return destination_; }

  /// Fills the buffer with what these clusters of the destination are to hold.
  void PrepareCopyBatch(std::span<const std::uint64_t> units, std::span<const std::uint64_t> clusters,
                        std::byte* buffer) const;

 private:
  Content contentOf(std::uint64_t unit) const;

  const FSProcessor& source_;
  FSProcessor& destination_;
  const std::size_t unitSize_, unitSectors_, sourceScale_;
  const Bitmap& structures_;
  const Rewrite rewrite_;
};

}  // namespace resizer::Ntfs
