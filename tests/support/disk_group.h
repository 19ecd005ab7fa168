// Groups of dynamic disks that the program itself makes on disk images, for other tools and systems to judge.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fdisk/ldm/group/changes.h"
#include "fdisk/ldm/group/computer.h"
#include "fdisk/mapper/plextor.h"
#include "support/disk_image.h"

/// Images with the ids 1, 2 and so on.
class DynamicDisks {
 public:
  /// Adds an empty disk that is partitioned for a group, with an MBR or a GPT.
  std::uint32_t add(bool isGpt = false, std::uint64_t sectors = 16384);
  /// Adds a copy of an image file.
  std::uint32_t addCopy(const std::string& file, std::uint64_t sectors);
  /// The disk is unplugged until it's put back.
  void take(std::uint32_t id) { disks_.erase(id); }
  void putBack(std::uint32_t id) { disks_[id] = images_[id - 1].get(); }

  DiskImage& image(std::uint32_t id) const { return *images_[id - 1]; }
  const Fdisk::DM::SectorDisks& sectors() const { return disks_; }
  const std::vector<std::unique_ptr<DiskImage>>& images() const { return images_; }

  /// A new group with all disks that were added by add().
  Fdisk::Ldm::LdmDiskGroup makeGroup();
  /// Adds a disk with an MBR and one with a GPT, and makes a group with a mirrored volume of these contents on them.
  void addMirror(DiskImage& contents);
  /// The only group that there is.
  Fdisk::Ldm::LdmDiskGroup read() const;

  /// What ldmtool says; it prints JSON.
  std::string ldmtool(const std::string& command) const;

 private:
  std::vector<std::unique_ptr<DiskImage>> images_;
  std::vector<Fdisk::Ldm::NewDiskPlace> places_;
  Fdisk::DM::SectorDisks disks_;
};

/// From now on the disk was last used in another computer. Its headers are where the given one has them.
void changeHost(DiskImage& image, const Fdisk::Ldm::LdmDisk& disk);

/// A volume as the program reads and writes it. The disks must outlive it.
class VolumeOfGroup {
 public:
  VolumeOfGroup(const Fdisk::Ldm::LdmDiskGroup& group, const Fdisk::Ldm::Vblk& volume,
                const Fdisk::DM::SectorDisks& disks);
  std::vector<std::byte> read(std::uint64_t first, std::uint64_t count);
  void write(std::uint64_t first, std::vector<std::byte> bytes);

 private:
  Fdisk::DM::SectorDisks disks_;
  Fdisk::DM::Listeners listeners_;
  Fdisk::DM::Plextor plextor_;
};
