/*
 * Turns offsets in a fork into positions on the volume, and reads or writes run by run, since
 * adjacent bytes of a fork may lie in different extents.
 */
#include "fsdrivers/hfsplus/fork.h"

namespace hfsplus {

Fork::Run Fork::MapRun(std::uint64_t offset) const {
  // With blocks of 4096 bytes, offset 5000 is 904 bytes into block 1. If that is block 11 of the
  // volume with one more behind it, the run starts at 45960 and has 7288 bytes.
  const Area area = extents.MapBlock(offset / blockSize_);
  const std::uint64_t skipped = offset % blockSize_;
  return {std::uint64_t{area.first} * blockSize_ + skipped, std::uint64_t{area.count} * blockSize_ - skipped};
}

void Fork::Read(std::uint64_t offset, std::span<std::byte> buffer) const {
  while (!buffer.empty()) {
    const Run run = MapRun(offset);
    const std::size_t length = std::min<std::uint64_t>(buffer.size(), run.length);
    driver_->ReadBytes(run.position, buffer.first(length));
    buffer = buffer.subspan(length);
    offset += length;
  }
}

void Fork::Write(std::uint64_t offset, std::span<const std::byte> data, std::uint64_t zeros) const {
  while (!data.empty() || zeros != 0) {
    const Run run = MapRun(offset);
    const std::size_t ofData = std::min<std::uint64_t>(data.size(), run.length);
    // Zeros follow the data, so they get what it leaves of the run.
    const std::uint64_t ofZeros = std::min(zeros, run.length - ofData);
    driver_->WriteBytes(run.position, data.first(ofData), ofZeros);
    data = data.subspan(ofData);
    zeros -= ofZeros;
    offset += ofData + ofZeros;
  }
}

}  // namespace hfsplus
