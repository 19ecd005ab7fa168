// The bytes of a GPT: a header and an array of entries, kept twice.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "common/guid.h"
#include "fdisk/simple_disk.h"

namespace Fdisk::Format {

struct GptHeader {
  std::array<char, 8> signature;  // "EFI PART"
  boost::endian::little_uint32_buf_t revision;
  boost::endian::little_uint32_buf_t headerSize;
  boost::endian::little_uint32_buf_t headerCrc;  // over headerSize bytes, itself taken as 0
  boost::endian::little_uint32_buf_t reserved;
  boost::endian::little_uint64_buf_t ownSector;
  boost::endian::little_uint64_buf_t otherSector;
  boost::endian::little_uint64_buf_t firstUsable;
  boost::endian::little_uint64_buf_t lastUsable;
  Common::Guid diskGuid;
  boost::endian::little_uint64_buf_t arraySector;
  boost::endian::little_uint32_buf_t entryCount;
  boost::endian::little_uint32_buf_t entrySize;
  boost::endian::little_uint32_buf_t arrayCrc;
};
static_assert(sizeof(GptHeader) == 92);

struct GptEntry {
  Common::Guid type;  // zero: unused
  Common::Guid unique;
  boost::endian::little_uint64_buf_t first;
  boost::endian::little_uint64_buf_t last;  // inclusive
  boost::endian::little_uint64_buf_t attributes;
  std::array<boost::endian::little_uint16_buf_t, 36> name;
};
static_assert(sizeof(GptEntry) == 128);

}  // namespace Fdisk::Format
