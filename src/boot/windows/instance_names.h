// The names of the keys below Enum\STORAGE\Volume, which up to Windows Server 2003 spell where a volume lies:
// "1&30a96598&0&Signature8B4C2A13Offset7E00Length4FF5AE400". Later ones have another form, and nothing here changes it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/guid.h"

namespace kel {

/// Without a second marker, up to the end. Empty when one is missing.
std::string_view textBetween(std::string_view text, std::string_view first, std::string_view second = {});

// 0 where the name has no such number. It holds bytes; these take and give sectors.
std::uint32_t instanceSignature(std::string_view name);
std::uint64_t instanceOffset(std::string_view name, std::uint32_t sectorSize);
std::uint64_t instanceLength(std::string_view name, std::uint32_t sectorSize);
void setInstanceSignature(std::string& name, std::uint32_t signature);
void setInstanceOffset(std::string& name, std::uint64_t sector, std::uint32_t sectorSize);
void setInstanceLength(std::string& name, std::uint64_t sectors, std::uint32_t sectorSize);

// Of dynamic volumes
std::optional<Common::Guid> parseLdmInstanceName(std::string_view name);
std::string makeLdmInstanceName(const Common::Guid& guid);

}  // namespace kel
