// The image of GRUB 2 that its boot sector loads from sectors outside any file system. All failures are thrown.
#pragma once

#include "boot/grub/block_list.h"
#include "boot/grub/grub2/boot_information.h"

namespace kel {

struct UnpackedCore {
  std::unique_ptr<Grub2::BootInformation> information;
  std::optional<std::size_t> packedAt;  // in the image, when its packed part could be read
};
/// A packed part that can't be read is only traced.
UnpackedCore unpackCoreImage(std::string_view image, std::uint32_t sectorSize);
/// Hands the packed part to the information, and answers where it begins.
std::optional<std::size_t> attachUncompressedPart(Grub2::BootInformation& information, std::string_view image,
                                                  std::uint32_t sectorSize);

inline const std::string coreImageName = "core.img";
/// The installer's copy. That in the prefix's folder comes first, for only it fits the modules there. Null without one.
std::unique_ptr<ri_file> findCoreImageFile(const PartitionPtr& partition, const std::string& prefix);

class EmbeddedCoreImage {
 public:
  /// The one that is installed. Only its first sector is read now.
  static EmbeddedCoreImage readFromDisk(std::string_view bootSector, DiskPtr disk);
  /// One that is to be installed. It takes as many of the sectors as it needs.
  static EmbeddedCoreImage fromExtents(DiskPtr disk, DiskExtents room, std::string bytes);

  const DiskPtr& disk() const { return disk_; }
  const BlockList<BlockListEntry>& blockList() const { return blockList_; }
  DiskExtents extents() const { return blockList_.extents(); }

  /// The bytes as they are to be; at first those of the disk, unless it was given others.
  const std::string& load();
  /// What is changed there is in the image after recompress.
  Grub2::BootInformation& bootInformation();

  /// Writes nothing when the disk holds it already, or when it doesn't fit.
  void save();
  void recompress();
  void updateCompressedSize(std::size_t size);
  void writeBlockList();

 private:
  explicit EmbeddedCoreImage(DiskPtr disk) : disk_(std::move(disk)) {}
  void takeSectors();

  DiskPtr disk_;
  DiskExtents room_;
  BlockList<BlockListEntry> blockList_;
  std::string bytes_;
  UnpackedCore unpacked_;
};

/// As the disk holds it now.
std::unique_ptr<Grub2::BootInformation> readBootInformation(const EmbeddedCoreImage& image);

}  // namespace kel
