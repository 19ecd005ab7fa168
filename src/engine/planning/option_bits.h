// The features of ext file systems that commands and queries name, each by a code of its own.
#pragma once

#include <cstdint>

/// The bit in the feature words that a command or query is about; 0 for all others.
std::uint32_t optionBitOfCommand(std::uint32_t code);
