// Knows the few old systems whose root= has to be written in a way of their own.
#pragma once

#include "boot/linux_mapping/partition_info.h"

namespace RestoreAnywhere {

namespace RestoreFlag {
inline constexpr std::uint32_t byDevice = 1;  // counts only together with the next
inline constexpr std::uint32_t noLabel = 2;
}  // namespace RestoreFlag

struct LinuxVersionInfo {
  std::uint32_t restoreFlags;
  const char16_t* versionFile;
  std::string_view versionText;
};
inline constexpr LinuxVersionInfo Debian4Info = {RestoreFlag::byDevice | RestoreFlag::noLabel, u"etc/debian_version",
                                                 "4.0"};
inline constexpr LinuxVersionInfo knownLinuxVersions[] = {Debian4Info};

/// Whether a line of the file begins with the text.
bool matchesVersionFile(const LinuxVersionInfo& version, i_dir& root);

class OSMetaProvider {
 public:
  /// Of the system whose root it is; 0 for all others, and when it can't be read.
  std::uint32_t bootabilityRestoreFlags(const PartitionInfo& root);

 private:
  std::vector<std::pair<PartitionID, std::uint32_t>> cache_;
};

}  // namespace RestoreAnywhere
