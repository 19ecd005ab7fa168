// Files that are compiled into the program, such as pictures, and else files of the running system.
#pragma once

#include <cstddef>
#include <vector>

namespace Common {

/// Empty, with size 0, when there is no such file. The path is UTF-8.
std::vector<char> readWholeFile(const char* path, std::size_t* size = nullptr);

}  // namespace Common
