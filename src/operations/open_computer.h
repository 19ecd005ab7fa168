// Opening the computers whose disks are worked on. For the engine's thread.
#pragma once

#include <cstdint>

#include "common/error.h"

namespace LuProcessor {

// The key is that of the computer hook; 0 stands for this computer. They answer the engine's number of it, 0 when there
// is none.
/// Makes a computer the current one if it is open.
std::uint32_t findComputer(std::uint64_t key);
/// Reads its disks as well, if it isn't.
std::uint32_t openComputer(std::uint64_t key, Common::Error& error);
/// By that number, or this computer for 0. False when it isn't open.
bool closeComputer(std::uint32_t number = 0);

}  // namespace LuProcessor
