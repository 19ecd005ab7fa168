// One file of a WIM archive, and the stored files in it.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>

#include "fsdrivers/ntfs/wof/resource_reader.h"

namespace Wim {

struct ResourceHeader {
  static constexpr std::uint8_t compressed = 0x04;

  boost::endian::little_uint56_buf_t storedSize;
  std::uint8_t flags;
  boost::endian::little_uint64_buf_t offset;
  boost::endian::little_uint64_buf_t size;
};
static_assert(sizeof(ResourceHeader) == 24);

struct Header {
  static constexpr std::uint32_t compressed = 0x2, xpress = 0x20000 | 0x200000, lzx = 0x40000;

  std::array<char, 8> magic;  // "MSWIM"
  boost::endian::little_uint32_buf_t headerSize, version, flags, chunkSize;
  std::array<std::uint8_t, 16> guid;
  boost::endian::little_uint16_buf_t partNumber, partCount;
  boost::endian::little_uint32_buf_t imageCount;
  ResourceHeader lookupTable, xmlData;
  std::array<std::uint8_t, 112> rest;
};
static_assert(sizeof(Header) == 208);

struct ArchivePart {
  [[nodiscard]] static Common::Error open(std::shared_ptr<ri_file> file, std::shared_ptr<ArchivePart>& part);

  std::shared_ptr<ri_file> file;
  Header header;
};

bool isResourceInFile(const ResourceHeader& resource, std::uint64_t fileSize);
[[nodiscard]] Common::Error readArchiveHeader(ri_file& file, Header& header);
/// Leaves it empty for an archive that isn't compressed.
[[nodiscard]] Common::Error makeDecompressor(const Header& header,
                                             std::unique_ptr<ntfs::WofDecompressor>& decompressor);
[[nodiscard]] Common::Error openResource(std::shared_ptr<ri_file> part, const Header& header, std::uint64_t size,
                                         std::uint64_t storedSize, std::uint64_t offset,
                                         std::unique_ptr<ri_file>& file);

}  // namespace Wim
