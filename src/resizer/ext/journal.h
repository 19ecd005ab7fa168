// The journal of ext3 and ext4 as it lies on the disk: a superblock and a ring of transactions, all big-endian.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>

namespace resizer::Ext {

using be16 = boost::endian::big_uint16_buf_t;
using be32 = boost::endian::big_uint32_buf_t;
using be64 = boost::endian::big_uint64_buf_t;

/// Opens each of the journal's own blocks. A logged block that begins like one is "escaped": it has zeros there.
struct JournalHeader {
  static constexpr std::uint32_t validMagic = 0xC03B3998;
  enum Type : std::uint32_t { descriptor = 1, commit, firstSuperblock, superblock, revoke };

  be32 magic, type;
  be32 sequence;  // of the transaction
};

struct JournalSuperblock {
  static constexpr std::uint32_t commitChecksums = 0x1;  // the one compatible feature
  enum Feature : std::uint32_t {
    revokes = 0x1,
    sixtyFourBit = 0x2,
    asynchronousCommit = 0x4,
    checksums2 = 0x8,
    checksums3 = 0x10
  };

  JournalHeader header;
  be32 blockSize, length;
  be32 first;            // of the ring
  be32 sequence, start;  // of the oldest transaction; start 0: there is none
  be32 error;
  be32 compatibleFeatures, features, readOnlyFeatures;  // these and the rest: not in a first superblock
  std::array<std::uint8_t, 16> id;
  be32 users;
  std::array<std::byte, 184> unused1;
  be32 checksum;
  std::array<std::byte, 768> unused2;

  bool isValid() const {
    return header.magic.value() == JournalHeader::validMagic &&
           (header.type.value() == JournalHeader::firstSuperblock || header.type.value() == JournalHeader::superblock);
  }
  bool has(Feature feature) const {
    return header.type.value() == JournalHeader::superblock && features.value() & feature;
  }
  /// With them, descriptors and lists of revoked blocks end in a checksum.
  bool hasChecksums() const { return has(checksums2) || has(checksums3); }
};
static_assert(sizeof(JournalSuperblock) == 1024 && offsetof(JournalSuperblock, checksum) == 252);

/// A descriptor has one for each logged block that follows it, as far as the features make it long. Unless sameId is
/// set, 16 bytes of identifier come behind it.
struct JournalTag {
  enum Flag : std::uint16_t { escaped = 1, sameId = 2, last = 8 };

  be32 homeLow;
  be16 checksum2, flags;
  be32 homeHigh;
  be32 checksum3;
};
static_assert(sizeof(JournalTag) == 16);

struct JournalCommit {
  static constexpr std::uint8_t crc32 = 1;

  JournalHeader header;
  std::uint8_t checksumType, checksumSize;  // with commitChecksums
  be16 unused;
  be32 checksum;
  std::array<std::byte, 28> otherChecksums;
  be64 time;  // in seconds since 1970; 0 in ext3
};
static_assert(sizeof(JournalCommit) == 56);

/// Followed by the numbers of blocks whose copies in this and earlier transactions no longer count.
struct JournalRevoke {
  JournalHeader header;
  be32 size;  // with this header
};

}  // namespace resizer::Ext
