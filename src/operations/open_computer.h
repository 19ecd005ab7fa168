// Opening the computers whose disks are worked on. For the engine's thread.
#pragma once

#include <cstdint>

#include "common/error.h"

namespace LuProcessor {

/// Makes a computer the current one, and reads its disks unless it is open already. The key is that of the computer
/// hook; 0 stands for this computer. Answers the engine's number of it, 0 when there is none.
std::uint32_t openComputer(std::uint64_t key, Common::Error& error);
/// By that number, or this computer for 0. False when it isn't open.
bool closeComputer(std::uint32_t number = 0);

}  // namespace LuProcessor
