#include "resizer/ext/checksums.h"

#include <array>

#include "resizer/ext/group_descriptor.h"

namespace resizer::Ext {

namespace {

constexpr std::uint32_t crc32cPolynomial = 0x82F63B78;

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
  return reflectedCrc<crc32cPolynomial>(sum, bytes);
}

std::uint32_t checksumOf(const Superblock& super) {
  return crc32c(crc32cStart, bytesOf(super).first<offsetof(Superblock, checksum)>());
}

void keepChecksum(Superblock& super) {
  // A CRC can be run backwards. With zeros in the field, that shows the sum which would have to stand in front of it,
  // and the field makes up for the difference.
  constexpr std::size_t field = offsetof(Superblock, compressionAlgorithms);
  super.compressionAlgorithms = 0;
  const std::span<const std::byte> covered = bytesOf(super).first<offsetof(Superblock, checksum)>();
  std::uint32_t needed = super.checksum.value();
  for (std::size_t i = covered.size(); i-- > field;) {
    for (int bit = 0; bit < 8; ++bit) needed = needed >> 31 ? (needed ^ crc32cPolynomial) << 1 | 1 : needed << 1;
    needed ^= std::to_integer<std::uint32_t>(covered[i]);
  }
  super.compressionAlgorithms = needed ^ crc32c(crc32cStart, covered.first(field));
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
