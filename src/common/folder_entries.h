#pragma once

#include <filesystem>
#include <vector>

namespace Common {

/// What lies in a folder, as far as it can be read: programs end, and disks go, while their folders are gone through.
/// Whatever steps through them by a plain loop throws then.
inline std::vector<std::filesystem::path> folderEntries(const std::filesystem::path& folder) {
  std::vector<std::filesystem::path> entries;
  std::error_code failed;
  for (std::filesystem::directory_iterator entry(folder, failed), end; entry != end; entry.increment(failed)) {
    entries.push_back(entry->path());
  }
  return entries;
}

}  // namespace Common
