// The number by which an installed GRUB names the partition with its files. It is the one thing in a loader that a
// recovery can break: sectors, UUIDs and the names of volumes stay what they were.
#pragma once

#include <functional>
#include <optional>

#include "boot/grub/loader_detection.h"

namespace kel {

struct GrubReference {
  /// What a partition's own copy of the loader says: it was installed from there, or that is another installation.
  enum class Origin { unknown, same, other };

  DiskPtr disk;
  std::uint32_t number = 0;  // from 1
  std::uint32_t scheme = 0;  // one of Scheme, where it names the kind of table
  std::string path;          // of the file that it looks for first
  std::function<Origin(const PartitionPtr&)> originOf;
  /// Whether its copy is the installed one but for the prefix. The modules beside another one don't fit the loader. May
  /// be empty.
  std::function<bool(const PartitionPtr&)> hasProgram = {};
  bool wasChanged = false;    // since it was installed, so that it follows its system
  bool standsInFile = false;  // a repair changes a file, and not only sectors outside the partitions

  /// Whether disk, number and kind of table are that partition's.
  bool names(const PartitionPtr& partition) const;
  /// Those of the disk that have the file. Beside another Linux there are several.
  std::vector<PartitionPtr> findHolders() const;
  /// By contents alone. Empty unless exactly one fits.
  PartitionPtr identify() const;
  /// The one that it is to lead to. `former` had the number before the commit, and may be empty.
  PartitionPtr findMeant(const PartitionPtr& former) const;
  /// Whether its file lies there, and the loader was installed from there or has led there until now.
  bool isEvident(const PartitionPtr& meant, const PartitionPtr& former) const;

 private:
  std::vector<PartitionPtr> findFitting(const std::vector<PartitionPtr>& holders) const;
};

// Nothing for a loader that names its partition in another way, or on another disk than its own: the order of disks at
// that computer's start isn't known. They throw when the loader's image is damaged or gone.
std::optional<GrubReference> readBiosGrubReference(const GrubLayout& layout);
std::optional<GrubReference> readUefiGrubReference(const PartitionPtr& esp, const UefiLoaderFile& file);

/// Whether the first of these sectors of the disk is GRUB's, and its image is still there.
bool holdsBiosGrub(const DiskPtr& disk, const SectorsPtr& sectors);

}  // namespace kel
