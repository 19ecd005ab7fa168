// Tells by its files which part of a Linux a partition holds.
#pragma once

#include "boot/linux_mapping/partition_info.h"

namespace RestoreAnywhere {

/// Never Home, which only a root can tell. None where the files can't be read.
LinuxRole detectLinuxRole(kel::partition_info& partition);
/// As kel::holdsEntry: the links of /var lead out of it.
bool entryExists(i_dir& root, const std::string& path);

/// Of those without a role, the one that has most folders of the root's users. Empty when none has any.
PartitionInfoPtr findHomePartition(const PartitionInfo& root, const std::vector<PartitionInfoPtr>& candidates);
/// What stands behind "/home/".
std::vector<Common::WString> readPasswdHomes(const PartitionInfo& root);
std::vector<Common::WString> listRootEntries(const PartitionInfo& info);
std::uint32_t countCommonNames(const std::vector<Common::WString>& a, const std::vector<Common::WString>& b);

}  // namespace RestoreAnywhere
