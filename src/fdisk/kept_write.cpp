/*
 * Writes sectors, reads them back into the same aligned buffer and compares that with the caller's
 * bytes.
 */
#include "fdisk/kept_write.h"

#include <cstring>

#include "fdisk/buffer.h"
#include "fdisk/core_errors.h"

namespace Fdisk {

Common::Error writeKept(SimpleDisk& disk, std::uint64_t first, const std::byte* bytes, std::uint64_t count) {
  AlignedBuffer buffer(count * disk.sectorSize());
  std::memcpy(buffer.data(), bytes, buffer.size());
  Common::Error error = disk.io(IoOp::Write, first, buffer.data(), count);
  if (error.ok()) error = disk.readExactly(first, buffer.data(), count);
  const bool isKept = error.ok() && std::memcmp(buffer.data(), bytes, buffer.size()) == 0;
  // An I/O error goes out as it is; mbrTableNotWritten means both transfers succeeded but the
  // bytes differ.
  return error.failed() || isKept ? error : coreError(ErrorCode::mbrTableNotWritten);
}

}  // namespace Fdisk
