/*
 * Finds out whether a root partition holds one of the known old systems by looking into its
 * version file, and remembers a match by the partition's id.
 */
#include "boot/linux/os_meta_provider.h"

#include "boot/grub/partition_root.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "common/trace.h"

namespace RestoreAnywhere {

bool matchesVersionFile(const LinuxVersionInfo& version, i_dir& root) {
  const auto file = kel::resolvePath(root, version.versionFile);
  // The newline before both texts ties the match to the start of a line, the first one included:
  // "4.0" is found in "4.0r3" but not in "14.0".
  return file && ('\n' + kel::readContents(*file)).find('\n' + std::string(version.versionText)) != std::string::npos;
}

std::uint32_t OSMetaProvider::bootabilityRestoreFlags(const PartitionInfo& root) try {
  for (const auto& [id, flags] : cache_) {
    if (id.equals(root.id())) return flags;
  }
  for (const LinuxVersionInfo& version : knownLinuxVersions) {
    if (matchesVersionFile(version, *root.fileSystem()))
      return cache_.emplace_back(root.id(), version.restoreFlags).second;
  }
  // This answer isn't cached, so such a partition is looked at again on the next call.
  return 0;
} catch (const Common::Error& error) {
  constexpr int detailLevel = 1;
  traceText(detailLevel, Common::ErrorRecord::createNarrow(RetargetError::noRestoreFlags,
                                                           "Failed to obtain bootability restore flags for Linux OS")
                             .setCause(error));
  return 0;
}

}  // namespace RestoreAnywhere
