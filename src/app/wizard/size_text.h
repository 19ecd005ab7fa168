// Sizes as the lists and maps show them.
#pragma once

#include <cstdint>

#include "common/text.h"

/// "120 GB"
Common::WString sizeText(std::uint64_t sectors, std::uint32_t sectorSize);
