// The data that makes a file or directory a link, on the file systems of Windows.
#pragma once

#include <boost/endian/buffers.hpp>
#include <optional>

#include "common/byte_view.h"
#include "common/text.h"

namespace ReparseTag {
inline constexpr std::uint32_t mountPoint = 0xA0000003, symbolicLink = 0xA000000C;
inline constexpr std::uint32_t systemImage = 0x80000009, wof = 0x80000017;
/// Set in the tag of everything that stands for another name.
inline constexpr std::uint32_t nameSurrogate = 0x20000000;
}  // namespace ReparseTag

struct ReparseHeader {
  boost::endian::little_uint32_buf_t tag;
  boost::endian::little_uint16_buf_t dataSize, unused;
};
static_assert(sizeof(ReparseHeader) == 8);

/// Follows the header of a link. Places count from the names' start; a symbolic link has a word of flags before that.
struct LinkNames {
  /// In front of each target that isn't relative.
  static constexpr Common::WStringView kernelPrefix = u"\\??\\";

  boost::endian::little_uint16_buf_t targetPlace, targetSize;
  boost::endian::little_uint16_buf_t shownPlace, shownSize;
};
static_assert(sizeof(LinkNames) == 8);

/// As a user would write it. Nothing for what is no link; damage is FileCorrupt.
std::optional<Common::WString> linkTargetIn(Common::ByteView reparseData);

/// One of EntryKind. The tag is 0 for an entry without reparse data.
std::uint32_t kindOfWindowsEntry(bool isDirectory, std::uint32_t reparseTag);
