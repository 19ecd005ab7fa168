// Where on its disk a byte of a file lies, for loaders that know no file system.
#pragma once

#include "boot/views/views.h"

namespace kel {

/// The bases are the disk's sectors at which the partition and its clusters begin, and the position is one at which a
/// sector begins. A failure leaves the sector alone.
[[nodiscard]] Common::Error fileSector(std::uint64_t partitionBase, std::uint64_t dataAreaBase, ri_file& file,
                                       std::uint64_t position, std::uint64_t& sector);
/// For any position.
[[nodiscard]] Common::Error fileSectorOnPartition(const partition_info& partition, ri_file& file,
                                                  std::uint64_t position, std::uint64_t& sector);

}  // namespace kel
