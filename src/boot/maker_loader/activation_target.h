// Where the loader's image file lies, and how its file system counts blocks.
#pragma once

#include "boot/views/views.h"
#include "platform/windows/directory.h"

namespace LoaderActivator {

namespace PlacementMode {
inline constexpr std::uint32_t bios = 0;  // reaches only 32-bit sectors
inline constexpr std::uint32_t uefi = 1;
}  // namespace PlacementMode

class ActivationTarget {
 public:
  /// The name is for a folder that is to be found or made, and isn't given to bind.
  explicit ActivationTarget(std::uint32_t placementMode = PlacementMode::bios, Common::WString name = {})
      : mode(placementMode), folderName(std::move(name)) {}

  /// Without a folder, looks for a partition that has room for one. Throws, and is of no use then.
  void bind(const kel::ComputerPtr& ofComputer, i_dir* loaderFolder);
  /// Of a byte of the image. Throws ActivationError::sectorOfFileUnknown.
  std::uint32_t sectorOf(std::uint64_t offset) const;

  const std::uint32_t mode;
  const Common::WString folderName;
  kel::ComputerPtr computer;
  kel::DiskPtr hostDisk;
  std::unique_ptr<rio_dir> folder;
  Common::WString folderLabel;
  std::uint32_t sectorSize = 0, blockSize = 0;
  std::uint32_t partStart = 0;
  std::uint32_t dataStart = 0;  // of the disk, where block 0 begins
  std::unique_ptr<rio_file> imageFile;

 private:
  void resolveTarget();
  void openLoaderFolder(std::unique_ptr<rio_dir> root);
  void readHostFileSystem();
};

/// Whether the loader may lie there. Throws noTarget and partitionOutOfReach; a volume without 300 MiB left is
/// fileNoSpace.
Common::Error checkTargetFolder(const kel::ComputerPtr& computer, i_dir* folder, kel::LocationPtr& location,
                                std::uint32_t mode);
/// The root of the first partition that has room, one that Windows reads if possible. Throws noTarget.
std::unique_ptr<rio_dir> searchTarget(const kel::ComputerPtr& computer, kel::LocationPtr& location, std::uint32_t mode);

}  // namespace LoaderActivator
