// Directories and the other indexes of NTFS are trees of sorted entries.
#pragma once

#include "resizer/framework/bitmap.h"
#include "resizer/ntfs/master_file_table.h"

namespace resizer::Ntfs {

/// Reads an attribute that has a bit for each of something.
Bitmap LoadAttributeBitmap(const MasterFileTable& table, AttributeListReader& file, std::u16string_view name,
                           std::uint64_t count, Fail fail);

/// Follows the index that begins in an IndexRoot attribute. Throws CorruptIndex unless every block in use is sound and
/// has one parent.
void CheckIndexTree(const MasterFileTable& table, AttributeListReader& file, const Attribute& root);

}  // namespace resizer::Ntfs
