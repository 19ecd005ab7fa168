// Copies one open file into another.
#pragma once

#include <cstdint>

#include "common/file_object.h"

/// From where the source stands to its end. After a failure, copied counts the chunks before it.
[[nodiscard]] Common::Error copyStream(i_file* source, o_file* target, std::uint64_t& copied, std::uint64_t chunkSize);
[[nodiscard]] Common::Error copyStreamAll(i_file* source, o_file* target, std::uint64_t chunkSize);
