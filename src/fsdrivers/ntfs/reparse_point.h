// The data that makes a file or directory a link, or hands it to some other part of Windows.
#pragma once

#include "fsdrivers/framework/reparse_data.h"
#include "fsdrivers/ntfs/format.h"

namespace ntfs {

class BaseFileRecord;

/// With its header.
constexpr std::size_t largestReparseData = 16 << 10;

/// 0 for a file that is no reparse point.
std::uint32_t reparseTagOf(BaseFileRecord& record);
/// Throws FileCannotCreate for a target that is too long.
Bytes makeJunction(const Common::WString& target);
/// As a user would write it. Throws FileWrongKind for what is no link.
Common::WString linkTargetOf(ByteSpan reparseData);

}  // namespace ntfs
