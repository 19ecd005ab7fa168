// The Linux systems on a computer's partitions, found by their files alone, and what the lines of their fstabs can
// mean.
#pragma once

#include "boot/linux_files/fstab_config.h"
#include "boot/linux_files/fstab_device_list.h"
#include "boot/linux_files/references.h"

namespace RestoreAnywhere {

inline constexpr char crypttabPath[] = "etc/crypttab";

/// The most names of one file that are looked at. Each costs a walk over the partitions.
inline constexpr std::size_t mostReferences = 1024;

struct LinuxSystem {
  struct Mount {
    std::uint32_t entry;  // as FstabConfig counts
    FstabEntry line;
  };

  kel::PartitionPtr root;
  std::vector<Mount> mounts;  // without bind mounts and lines that mount(8) can't read
  FstabDeviceList devices;
  std::string crypttab;  // the text of that file

  /// Its first field for "/"; empty without such a line.
  std::string rootSpec() const;
};

class LinuxSystems {
 public:
  /// Only reads, and keeps nothing open.
  explicit LinuxSystems(CommitView commit);

  const CommitView& commit() const { return commit_; }
  const std::vector<LinuxSystem>& all() const { return systems_; }
  /// Null for a partition that is no root.
  const LinuxSystem* on(const kel::PartitionPtr& root) const;
  /// Whether it holds only a copy of another system's files, which name that one's partitions. It is no root then.
  bool isBackup(const kel::PartitionPtr& partition) const { return contains(backups_, partition); }

  /// Whether its root was last mounted as one, and not as a folder of another system.
  bool wasStarted(const LinuxSystem& system) const { return volumeOf(system).lastMounted == "/"; }

  /// One for each of its mounts.
  std::vector<Reference> referencesOf(const LinuxSystem& system) const;
  /// The same: the partition that it means, where that is known.
  Partitions findMounted(const LinuxSystem& system) const;
  /// The roots of those that keep their kernels on that partition.
  Partitions bootingFrom(const kel::PartitionPtr& partition) const;

  /// By "UUID=…", "LABEL=…" or their paths, and on the given disk first. Empty for any other spec.
  kel::PartitionPtr findByContents(const std::string& spec, const kel::DiskPtr& disk) const;
  /// Whether the only volume with that UUID was removed by the commit.
  bool namesRemoved(const std::string& spec) const;
  /// Those that can be mounted as that type of fstab. For a type that we don't know, those that we can't read.
  Partitions ofType(const std::string& vfstype) const;

 private:
  struct Volume {
    kel::PartitionPtr partition;
    std::uint32_t type;
    std::string uuid, label, lastMounted;
  };

  const Volume& volumeOf(const LinuxSystem& system) const;
  bool isCopyOf(const LinuxSystem& copy, const LinuxSystem& original) const;
  Partitions volumesWhere(const std::function<bool(const Volume&)>& fits) const;
  Reference describe(const LinuxSystem& system, const FstabEntry& line) const;
  Partitions findByRole(const LinuxSystem& system, const std::string& point) const;

  CommitView commit_;
  std::vector<Volume> volumes_;
  std::vector<LinuxSystem> systems_;
  Partitions backups_;
};

bool hasMountOption(const FstabEntry& line, std::string_view option);
/// As where the EFI system partition is mounted.
bool mountsEsp(const FstabEntry& line);
/// Its folder, without a slash behind it.
std::string mountPointOf(const FstabEntry& line);
/// Of the ext volume that begins there, in a partition or not. Others have anything there, but no folder's path.
std::string readLastMounted(kel::disk_info& disk, std::uint64_t start);

}  // namespace RestoreAnywhere
