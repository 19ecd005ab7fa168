/*
 * Tells the part that a partition plays in a Linux from its file system type and from what lies in
 * its root folder. A home has no such marks, so it is sought in a second step: the user folders
 * named in a root's etc/passwd are compared with the entries of each partition that got no role.
 * The roles of the candidates must therefore be set before that step.
 */
#include "boot/linux_mapping/linux_roles.h"

#include <set>

#include "boot/grub/partition_root.h"
#include "resizer/fs_type.h"

namespace RestoreAnywhere {

using Common::WString;
namespace FSType = resizer::FSType;

bool entryExists(i_dir& root, const std::string& path) { return kel::holdsEntry(root, Common::fromUtf8(path)); }

LinuxRole detectLinuxRole(kel::partition_info& partition) try {
  const std::uint32_t type = partition.getFileSystemType();
  // A swap area has no files, so its type must settle it before the root folder is opened.
  if (type == FSType::linuxSwap) return LinuxRole::Swap;
  const auto root = partition.openRootDirectory();
  if (!root) return LinuxRole::None;
  const auto has = [&](const char* path) { return entryExists(*root, path); };
  if ((has("bin/sh") || has("usr/bin/sh")) && has("etc/issue")) return LinuxRole::Root;
  // The first match wins: a FAT partition with both grub and EFI counts as Boot, not as Esp.
  if (has("grub") || has("grub2")) return LinuxRole::Boot;
  if (has("share/man")) return LinuxRole::Usr;
  if (has("log") && has("lock") && has("run")) return LinuxRole::Var;
  return (type == FSType::fat16 || type == FSType::fat32) && has("EFI") ? LinuxRole::Esp : LinuxRole::None;
} catch (const Common::Error&) {
  return LinuxRole::None;
}

PartitionInfoPtr findHomePartition(const PartitionInfo& root, const std::vector<PartitionInfoPtr>& candidates) {
  const std::vector<WString> homes = readPasswdHomes(root);
  PartitionInfoPtr best;
  std::uint32_t bestCount = 0;
  for (const PartitionInfoPtr& candidate : candidates) {
    if (homes.empty() || candidate->role() != LinuxRole::None) continue;
    try {
      const std::uint32_t count = countCommonNames(homes, listRootEntries(*candidate));
      // Must come before bestCount is raised. Only a higher count replaces the best, so counts of
      // 1, 3 and 3 choose the second candidate, and 0 never wins.
      if (count > bestCount) best = candidate;
      bestCount = std::max(count, bestCount);
    } catch (const Common::Error&) {
      continue;
    }
  }
  return best;
}

std::vector<WString> readPasswdHomes(const PartitionInfo& root) {
  // The colon ties it to the start of a field, so "/srv/home/x" doesn't match. A line with
  // ":/home/user1:/bin/sh" gives "user1".
  constexpr std::string_view marker = ":/home/";
  const std::string passwd = kel::readPartitionPath(root.view(), "etc/passwd").value_or("");
  std::vector<WString> homes;
  for (std::size_t at = 0; (at = passwd.find(marker, at)) != passwd.npos;) {
    at += marker.size();
    const std::size_t end = passwd.find_first_of(":\n", at);
    if (end != passwd.npos && passwd[end] == ':') homes.push_back(Common::fromUtf8(passwd.substr(at, end - at)));
    at = passwd.find('\n', at);
  }
  return homes;
}

std::vector<WString> listRootEntries(const PartitionInfo& info) {
  std::vector<WString> names;
  const auto root = info.fileSystem();
  for (const auto entry = root->list(); entry && !entry->hasError(); entry->next()) names.emplace_back(entry->name());
  return names;
}

std::uint32_t countCommonNames(const std::vector<WString>& a, const std::vector<WString>& b) {
  std::set<WString> left(a.begin(), a.end());
  std::uint32_t count = 0;
  // Erasing makes a name count once: {u1, u1, u2} and {u1, u1, u3} have 1 in common.
  for (const WString& name : b) count += static_cast<std::uint32_t>(left.erase(name));
  return count;
}

}  // namespace RestoreAnywhere
