// The nodes of which the firmware builds the way to a loader.
#pragma once

#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "common/guid.h"
#include "common/text.h"

namespace Uefi {

struct NodeKind {
  std::uint8_t type;
  std::uint8_t subtype;

  bool operator==(const NodeKind&) const = default;
};
inline constexpr NodeKind hardDriveNode{4, 1};
inline constexpr NodeKind filePathNode{4, 4};
inline constexpr NodeKind endNode{0x7F, 0xFF};

/// What every node begins with.
struct EfiDevicePath {
  NodeKind kind;
  boost::endian::little_uint16_buf_t length;  // with this header
};
static_assert(sizeof(EfiDevicePath) == 4);

/// What a hard-drive node holds behind its header.
struct HardDrivePath {
  enum Form : std::uint8_t { mbr = 1, gpt = 2 };

  boost::endian::little_uint32_buf_t partitionNumber;  // from 1
  boost::endian::little_uint64_buf_t start;            // in sectors
  boost::endian::little_uint64_buf_t size;
  std::array<std::byte, 16> signature;  // the disk's four bytes, or the partition's GUID
  std::uint8_t format;                  // a Form
  std::uint8_t signatureType;           // a Form, or 0 for none
};
static_assert(sizeof(HardDrivePath) == 38);

/// What a file-path node holds, there with a NUL behind it.
struct FileDevicePath {
  Common::WString path;
};

/// A node of any kind, held as its bytes so that it is written back as it was read.
struct CommonDevicePath {
  NodeKind kind;
  std::vector<std::byte> payload;
};

}  // namespace Uefi
