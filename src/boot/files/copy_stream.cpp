#include "boot/files/copy_stream.h"

#include <algorithm>
#include <vector>

#include "common/error_codes.h"

Common::Error copyStream(i_file* source, o_file* target, std::uint64_t& copied, std::uint64_t chunkSize) {
  copied = 0;
  if (!source) return Common::ErrorRecord::create(Common::ErrorCode::fileReadFailed);
  if (!target) return Common::ErrorRecord::create(Common::ErrorCode::fileWriteFailed);
  std::vector<std::byte> chunk(std::max<std::uint64_t>(chunkSize, 1));  // a read of nothing would pass for the end
  for (;;) {
    std::size_t count = 0;
    source->read(chunk.data(), chunk.size(), count);
    if (source->hasError() || count == 0) return source->takeError();
    target->writeAll(chunk.data(), count);
    if (target->hasError()) return target->takeError();
    copied += count;
  }
}

Common::Error copyStreamAll(i_file* source, o_file* target, std::uint64_t chunkSize) {
  std::uint64_t copied;
  return copyStream(source, target, copied, chunkSize);
}
