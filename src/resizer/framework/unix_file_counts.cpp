/*
 * Counts a volume's files by type from their modes, and carries the totals to and from a
 * partition's processorValues. The table recorded links each slot to a member, so the constructor
 * and storeIn can't disagree about the order.
 */
#include "resizer/framework/unix_file_counts.h"

#include <sys/stat.h>

namespace resizer {

using Counts = UnixFileCounts;

/// In the order of a record's processorValues.
constexpr std::uint64_t Counts::*recorded[] = {&Counts::bytes,
                                               nullptr,
                                               nullptr,
                                               &Counts::files,
                                               &Counts::folders,
                                               &Counts::furtherLinks,
                                               &Counts::symbolicLinks,
                                               &Counts::blockDevices,
                                               &Counts::characterDevices,
                                               &Counts::sockets,
                                               &Counts::fifos};

UnixFileCounts::UnixFileCounts(const GenericPartitionInfo& info) {
  for (std::size_t i = 0; i < std::size(recorded); ++i) {
    if (recorded[i]) this->*recorded[i] = info.processorValues[i];
  }
}

void UnixFileCounts::storeIn(GenericPartitionInfo& info) const {
  for (std::size_t i = 0; i < std::size(recorded); ++i) {
    // Slots without a member keep what info already holds.
    if (recorded[i]) info.processorValues[i] = this->*recorded[i];
  }
}

void UnixFileCounts::add(std::uint16_t mode, std::uint64_t size, std::uint32_t links) {
  // A mode has one file type, so at most one counter of types rises per call.
  folders += S_ISDIR(mode);
  symbolicLinks += S_ISLNK(mode);
  blockDevices += S_ISBLK(mode);
  characterDevices += S_ISCHR(mode);
  sockets += S_ISSOCK(mode);
  fifos += S_ISFIFO(mode);
  // Sizes and further links count for regular files only.
  if (!S_ISREG(mode)) return;
  ++files;
  bytes += size;
  // Three links add 2 and one adds 0; without the comparison, 0 links would wrap around to a huge
  // number.
  furtherLinks += links - (links != 0);
}

}  // namespace resizer
