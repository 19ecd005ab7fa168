/*
 * Finds the programs that use files on the given devices by going through /proc, and returns them
 * ordered by process number. For each process it follows the links to its folders, program,
 * descriptors and mapped files, and keeps those that lie on one of the devices.
 */
#include "platform/linux/disks/open_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <map>

#include "common/folder_entries.h"

namespace vx {

namespace fs = std::filesystem;

std::vector<VxOpenFiles> findOpenFiles(const std::vector<std::uint64_t>& devices) {
  std::vector<VxOpenFiles> programs;
  for (const fs::path& folder : Common::folderEntries("/proc")) {
    const std::string name = folder.filename();
    VxOpenFiles program;
    // Only folders named by a number throughout are processes; "meminfo" and the like are passed
    // over.
    if (std::from_chars(name.data(), name.data() + name.size(), program.process).ptr != name.data() + name.size())
      continue;

    // Keyed by path, so a file open through several descriptors is listed once.
    std::map<std::string, std::uint64_t> files;
    const auto look = [&](const fs::path& link) {
      struct stat status {};
      // Follows the link to the file itself. It fails when the process has ended meanwhile or may
      // not be looked into.
      if (stat(link.c_str(), &status) != 0) return;
      // A device itself counts, too: whoever has it open keeps it from others.
      const std::uint64_t device = S_ISBLK(status.st_mode) ? status.st_rdev : status.st_dev;
      if (std::find(devices.begin(), devices.end(), device) == devices.end()) return;
      std::error_code failed;
      if (std::string target = fs::read_symlink(link, failed); !failed) files.emplace(std::move(target), status.st_ino);
    };
    for (const char* link : {"cwd", "root", "exe"}) look(folder / link);
    for (const char* links : {"fd", "map_files"}) std::ranges::for_each(Common::folderEntries(folder / links), look);
    for (const auto& [path, inode] : files) {
      // Both lists grow together: the same index means the same file.
      program.files.push_back(path);
      program.fileIds.push_back(inode);
    }
    if (!program.files.empty()) programs.push_back(std::move(program));
  }
  std::sort(programs.begin(), programs.end(), [](const auto& a, const auto& b) { return a.process < b.process; });
  return programs;
}

}  // namespace vx
