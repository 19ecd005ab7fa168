#include "fdisk/mapper/plex_io.h"

#include <algorithm>

#include "fdisk/core_errors.h"

namespace Fdisk::DM {

Common::Error PlexIO::fail(PlexStatus status, Common::Site site) {
  status_.raise(status);
  return coreError(ErrorCode::plexFailed, site);
}

bool PlexIO::transfer(IoOp operation, std::uint32_t column, std::uint64_t first, void* buffer,
                      std::uint64_t count) const {
  const auto found = columns_.find(column);
  return found != columns_.end() && found->second->io(operation, first, buffer, count).ok();
}

Common::Error SimplePlexIO::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (!columns_.empty() && transfer(operation, columns_.begin()->first, first, buffer, count)) return {};
  return fail(PlexStatus::failed);
}

Common::Error Raid0PlexIO::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (count != 0 && (chunk_ == 0 || columns_.empty())) return fail(PlexStatus::failed);
  for (auto* bytes = static_cast<std::byte*>(buffer); count != 0;) {
    const std::uint64_t number = first / chunk_, row = first % chunk_, piece = std::min(chunk_ - row, count);
    const auto column = static_cast<std::uint32_t>(number % columns_.size());
    if (!columns_.contains(column)) return fail(PlexStatus::healthy);
    if (!transfer(operation, column, number / columns_.size() * chunk_ + row, bytes, piece)) {
      return fail(PlexStatus::failed);
    }
    first += piece;
    bytes += piece * sectorSize;
    count -= piece;
  }
  return {};
}

}  // namespace Fdisk::DM
