#include "platform/windows/hive/format.h"

#include "common/byte_view.h"

namespace Fdisk::HiveFormat {

std::uint32_t BaseBlock::computeChecksum() const {
  const Common::ByteView bytes(this, sizeof *this - sizeof checksum);
  std::uint32_t sum = 0;
  for (std::size_t place = 0; place < bytes.size(); place += 4) sum ^= bytes.at<little_uint32_buf_t>(place)->value();
  // The format has no sum of 0 or of all ones.
  return sum == 0 ? 1 : sum == 0xFFFFFFFF ? 0xFFFFFFFE : sum;
}

bool BaseBlock::isValid() const { return is(signature, "regf") && checksum.value() == computeChecksum(); }

}  // namespace Fdisk::HiveFormat
