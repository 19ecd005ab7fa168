#include "fdisk/mapper/plex_io.h"

#include <algorithm>
#include <cstring>

#include "fdisk/core_errors.h"

namespace Fdisk::DM {

namespace {

constexpr std::uint64_t largestRequest = (1 << 20) / sectorSize;

}  // namespace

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

/// So many sectors are transferred together; 0: chunk by chunk.
std::uint64_t Raid0PlexIO::wholeStripes(std::uint64_t first, std::uint64_t count) const {
  const std::uint64_t atOnce = largestRequest / chunk_;
  if (atOnce < 2) return 0;
  const std::uint64_t stripe = chunk_ * columns_.size();
  return first % stripe == 0 && count >= 2 * stripe ? std::min(count / stripe, atOnce) * stripe : 0;
}

/// With one request for each column: a disk may take as long for each request as for all of its data.
bool Raid0PlexIO::transferStripes(IoOp operation, std::uint64_t first, std::byte* bytes, std::uint64_t count) {
  const std::scoped_lock turn(mutex_);
  if (!ofColumn_) ofColumn_.emplace(largestRequest * sectorSize);
  const std::size_t chunkSize = chunk_ * sectorSize, size = count / columns_.size() * sectorSize;
  for (std::uint32_t column = 0; column < columns_.size(); ++column) {
    const auto copyChunks = [&](bool isRead) {
      std::byte* chunk = bytes + column * chunkSize;
      for (std::size_t place = 0; place < size; place += chunkSize, chunk += chunkSize * columns_.size()) {
        std::byte* const own = ofColumn_->data() + place;
        std::memcpy(isRead ? chunk : own, isRead ? own : chunk, chunkSize);
      }
    };
    if (operation == IoOp::Write) copyChunks(false);
    if (!transfer(operation, column, first / columns_.size(), ofColumn_->data(), size / sectorSize)) return false;
    if (operation == IoOp::Read) copyChunks(true);
  }
  return true;
}

Common::Error Raid0PlexIO::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (count != 0 && (chunk_ == 0 || columns_.empty())) return fail(PlexStatus::failed);
  for (auto* bytes = static_cast<std::byte*>(buffer); count != 0;) {
    const std::uint64_t whole = operation == IoOp::Invalidate ? 0 : wholeStripes(first, count);
    if (whole != 0 && transferStripes(operation, first, bytes, whole)) {
      first += whole;
      bytes += whole * sectorSize;
      count -= whole;
      continue;
    }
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
