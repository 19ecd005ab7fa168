// A file that Windows' overlay filter has packed: a named stream holds the chunks, a reparse point says how they are
// packed, and the unnamed stream is a hole of the true size.
#pragma once

#include "common/file_object.h"
#include "fsdrivers/ntfs/records/base_file_record.h"

namespace ntfs {

inline constexpr Common::WStringView wofStreamName = u"WofCompressedData";

struct WofInfo {
  std::uint32_t algorithm, chunkSize;
};

bool IsWofFile(BaseFileRecord& record);
/// Throws FileReparsePoint for everything but XPRESS.
WofInfo ReadWofInfo(Attribute& reparsePoint);
std::unique_ptr<ri_file> CreateWofReader(BaseFileRecord& record);
/// As Attribute::Read, from such a reader.
std::size_t ReadWofData(ri_file& reader, std::uint64_t offset, std::span<std::byte> buffer);

}  // namespace ntfs
