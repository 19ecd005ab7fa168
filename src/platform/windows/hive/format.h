// The bytes of a hive file: a base block of 4096 bytes, then bins of cells. Offsets count from the first bin.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Fdisk::HiveFormat {

using boost::endian::little_int32_buf_t;
using boost::endian::little_uint16_buf_t;
using boost::endian::little_uint32_buf_t;
using boost::endian::little_uint64_buf_t;

inline constexpr std::uint32_t pageSize = 4096;  // of the base block and of every bin a multiple
inline constexpr std::uint32_t noCell = 0xFFFFFFFF;

/// Data longer than this lies in several cells since version 1.4.
inline constexpr std::uint32_t largestPlainValue = 16344;

template <std::size_t N>
using Signature = std::array<char, N>;
template <std::size_t N>
bool is(const Signature<N>& signature, std::string_view text) {
  return std::string_view(signature.data(), N) == text;
}

namespace FileType {
inline constexpr std::uint32_t hive = 0;
inline constexpr std::uint32_t logOfEntries = 6;  // older logs have 1 or 2
}  // namespace FileType

/// The one flag of a base block that log entries carry too.
inline constexpr std::uint32_t hasTransactions = 1;

/// The numbers differ while a change is being written.
struct BaseBlock {
  Signature<4> signature;  // "regf"
  little_uint32_buf_t primarySequence;
  little_uint32_buf_t secondarySequence;
  little_uint64_buf_t written;  // in 100 ns since 1601
  little_uint32_buf_t major;
  little_uint32_buf_t minor;
  little_uint32_buf_t fileType;
  little_uint32_buf_t fileFormat;
  little_uint32_buf_t rootCell;
  little_uint32_buf_t binsSize;
  little_uint32_buf_t clustering;
  std::array<little_uint16_buf_t, 32> fileName;
  std::array<std::byte, 32> transactionIds;
  little_uint32_buf_t flags;
  std::array<std::byte, 360> reserved;
  little_uint32_buf_t checksum;

  std::uint32_t computeChecksum() const;
  bool isValid() const;
  bool isClean() const { return primarySequence.value() == secondarySequence.value(); }
};
static_assert(sizeof(BaseBlock) == 512);

struct BinHeader {
  Signature<4> signature;  // "hbin"
  little_uint32_buf_t offset;
  little_uint32_buf_t size;
  little_uint64_buf_t reserved;
  little_uint64_buf_t written;
  little_uint32_buf_t spare;
};
static_assert(sizeof(BinHeader) == 32);

/// A log since Windows 8.1 has these behind a base block.
struct LogEntry {
  Signature<4> signature;  // "HvLE"
  little_uint32_buf_t size;
  little_uint32_buf_t flags;
  little_uint32_buf_t sequence;
  little_uint32_buf_t binsSize;
  little_uint32_buf_t pageCount;
  little_uint64_buf_t contentsHash;  // of what follows this header
  little_uint64_buf_t headerHash;    // of the fields above
};
static_assert(sizeof(LogEntry) == 40);

/// In front of the pages, in their order.
struct PageReference {
  little_uint32_buf_t offset;  // in the bins
  little_uint32_buf_t size;
};
static_assert(sizeof(PageReference) == 8);

/// A cell begins with its size, negative while it is in use. The records below stand behind that.
struct KeyNode {
  Signature<2> signature;  // "nk"
  little_uint16_buf_t flags;
  little_uint64_buf_t written;
  little_uint32_buf_t access;
  little_uint32_buf_t parent;
  little_uint32_buf_t subkeyCount;
  little_uint32_buf_t volatileSubkeyCount;  // these are never on a disk
  little_uint32_buf_t subkeyList;
  little_uint32_buf_t volatileSubkeyList;
  little_uint32_buf_t valueCount;
  little_uint32_buf_t valueList;
  little_uint32_buf_t security;
  little_uint32_buf_t className;
  std::array<little_uint32_buf_t, 4> longest;
  little_uint32_buf_t work;
  little_uint16_buf_t nameLength;
  little_uint16_buf_t classNameLength;
};
static_assert(sizeof(KeyNode) == 76);

struct ValueRecord {
  Signature<2> signature;  // "vk"
  little_uint16_buf_t nameLength;
  little_uint32_buf_t dataSize;  // with the highest bit the data stands in the next field
  little_uint32_buf_t data;
  little_uint32_buf_t type;
  little_uint16_buf_t flags;
  little_uint16_buf_t spare;
};
static_assert(sizeof(ValueRecord) == 20);

/// In front of the offsets of subkeys ("li"), of pairs of offset and hash ("lf", "lh"), or of further lists ("ri").
struct ListHeader {
  Signature<2> signature;
  little_uint16_buf_t count;
};
static_assert(sizeof(ListHeader) == 4);

/// Data in several cells.
struct BigData {
  Signature<2> signature;  // "db"
  little_uint16_buf_t count;
  little_uint32_buf_t list;
};
static_assert(sizeof(BigData) == 8);

/// Shared by all keys with the same rights.
struct SecurityRecord {
  Signature<2> signature;  // "sk"
  little_uint16_buf_t reserved;
  little_uint32_buf_t next;
  little_uint32_buf_t previous;
  little_uint32_buf_t references;
  little_uint32_buf_t size;
};
static_assert(sizeof(SecurityRecord) == 20);

}  // namespace Fdisk::HiveFormat
