// The data that makes a file or directory a link, or hands it to some other part of Windows.
#pragma once

#include "fsdrivers/ntfs/format.h"

namespace ntfs {

class BaseFileRecord;

namespace ReparseTag {
inline constexpr std::uint32_t mountPoint = 0xA0000003, symbolicLink = 0xA000000C;
inline constexpr std::uint32_t systemImage = 0x80000009, wof = 0x80000017;
/// Set in the tag of everything that stands for another name.
inline constexpr std::uint32_t nameSurrogate = 0x20000000;
}  // namespace ReparseTag

struct ReparseHeader {
  u32 tag;
  u16 dataSize;
  u16 unused;
};
static_assert(sizeof(ReparseHeader) == 8);

/// With its header.
constexpr std::size_t largestReparseData = 16 << 10;

/// 0 for a file that is no reparse point.
std::uint32_t reparseTagOf(BaseFileRecord& record);
/// Throws FileCannotCreate for a target that is too long.
Bytes makeJunction(const Common::WString& target);
/// As a user would write it. Throws FileWrongKind for what is no link.
Common::WString linkTargetOf(ByteSpan reparseData);

}  // namespace ntfs
