#include "resizer/ext/checksums.h"

#include <array>
#include <bit>

#include "resizer/ext/group_descriptor.h"

namespace resizer::Ext {

namespace {

/// A CRC that takes the lowest bit first. Boost's can't go on from a sum that was kept.
template <std::uint32_t polynomial>
std::uint32_t reflectedCrc(std::uint32_t sum, std::span<const std::byte> bytes) {
  static constexpr auto table = [] {
    std::array<std::uint32_t, 256> made{};
    for (std::uint32_t i = 0; i < made.size(); ++i) {
      made[i] = i;
      for (int bit = 0; bit < 8; ++bit) made[i] = made[i] >> 1 ^ (made[i] & 1 ? polynomial : 0);
    }
    return made;
  }();
  for (const std::byte byte : bytes) sum = table[(sum ^ std::to_integer<std::uint32_t>(byte)) & 0xFF] ^ sum >> 8;
  return sum;
}

}  // namespace

std::uint32_t crc32c(std::uint32_t sum, std::span<const std::byte> bytes) {
  return reflectedCrc<0x82F63B78>(sum, bytes);
}

std::uint32_t checksumOf(const Superblock& super) {
  return crc32c(crc32cStart, bytesOf(super).first<offsetof(Superblock, checksum)>());
}

void keepChecksum(Superblock& super) {
  // Each bit of the field flips the same bits of the checksum, whatever else there is.
  struct Flips {
    std::uint32_t field, sum;
  };
  std::array<Flips, 33> known{};  // by the highest bit of the sum
  const auto reduced = [&](Flips flips) {
    while (const std::uint32_t other = known[std::bit_width(flips.sum)].sum) {
      flips = {flips.field ^ known[std::bit_width(other)].field, flips.sum ^ other};
    }
    return flips;
  };
  const std::uint32_t field = super.compressionAlgorithms.value(), sum = checksumOf(super);
  for (std::uint32_t bit = 1; bit != 0; bit <<= 1) {
    super.compressionAlgorithms = field ^ bit;
    const Flips flips = reduced({bit, checksumOf(super) ^ sum});
    known[std::bit_width(flips.sum)] = flips;
  }
  super.compressionAlgorithms = field ^ reduced({0, sum ^ super.checksum.value()}).field;
}

std::uint16_t checksumOfDescriptor(const Superblock& super, std::uint32_t group,
                                   std::span<const std::byte> descriptor) {
  constexpr auto crc16 = reflectedCrc<0xA001>;
  constexpr std::size_t field = offsetof(GroupDescriptor, checksum);
  std::uint32_t sum = crc16(0xFFFF, bytesOf(super.volumeId));
  sum = crc16(sum, bytesOf(u32(group)));
  sum = crc16(sum, descriptor.first(field));
  return static_cast<std::uint16_t>(crc16(sum, descriptor.subspan(field + sizeof(u16))));
}

}  // namespace resizer::Ext
