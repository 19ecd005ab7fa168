// Files that are compiled into the program, such as pictures.
#pragma once

#include <cstddef>
#include <vector>

namespace Common {

/// The name is the path below the folder that a target handed over (salvadex_embed_files in cmake/Salvadex.cmake).
/// Empty, with size 0, when there is no such file; files of the running system are never read.
std::vector<char> readWholeFile(const char* path, std::size_t* size = nullptr);

}  // namespace Common
