// Tells which of Linux's loaders a boot sector or a folder of an EFI system partition holds.
#pragma once

#include <optional>

#include "boot/grub/grub_loader.h"

namespace kel {

// The loaders are empty where there is none, and after a failure, which is the cause then. The activators throw it.

/// Either generation of GRUB, in the layout's boot sector.
LoaderPtr detectLegacyGrubLoader(const LayoutPtr& layout, Common::Error* cause = nullptr);
ActivatorPtr detectLegacyGrubActivator(const LayoutPtr& layout);

LoaderPtr detectUefiLoader(const LayoutPtr& layout, const PartitionPtr& esp, i_dir& directory,
                           Common::Error* cause = nullptr);
ActivatorPtr detectUefiActivator(const LayoutPtr& layout, const PartitionPtr& esp, i_dir& directory);

struct UefiLoaderFile {
  enum Kind { grubLegacy = 0, grub2 = 1, elilo = 2 };

  Common::WString directory;  // from the partition's root, with its last separator
  Common::WString loaderName, configName;
  Kind kind = grub2;

  Common::WString loaderPath() const { return directory + loaderName; }
  Common::WString configPath() const { return directory + configName; }
};
std::optional<UefiLoaderFile> findUefiLoaderFile(const PartitionPtr& esp, i_dir& directory);

/// The folders of "EFI", each of which may hold a loader.
std::vector<std::unique_ptr<rio_dir>> openLoaderDirectories(i_dir& efiDirectory);
/// Those of a partition's; none unless it is a FAT.
std::vector<UefiLoaderFile> findUefiLoaderFiles(const PartitionPtr& partition);

}  // namespace kel
