// Disk images with a Windows on them, made and read with other makers' tools; their losses, and their recovery.
#pragma once

#include <map>
#include <set>

#include "boot/lu_api_boot_restore.h"
#include "boot/made_views.h"

using Files = std::map<std::string, std::string>;  // by path, with slashes

/// Partitions are named by the numbers that they had at first.
class InstalledDisk : public DiskImage {
 public:
  /// By a script for sfdisk.
  explicit InstalledDisk(const std::string& table, std::uint64_t mebibytes = 48);

  /// As it was in that first table.
  const MadePartition& was(unsigned number) const;
  /// As sfdisk sees it now.
  const MadePartition& is(unsigned number);

  // The loader's name is put where the boot sector of a Windows has it.
  void fillFat(unsigned number, const Files& files, const std::string& loader = {});
  void fillNtfs(unsigned number, const Files& files, const std::string& loader = {});
  std::string read(unsigned number, const std::string& path) const { return read(was(number), path); }
  std::string read(const MadePartition& partition, const std::string& path) const;

  /// The table with all that names the disk and its partitions.
  std::string table() const;
  /// Of all bytes of the partitions, or of one.
  std::string digest(unsigned number = 0) const;

  void deletePartitions(const std::string& numbers);
  /// Sector 0, and both copies of a GPT.
  void wipeTables();

 private:
  friend struct RecoveryOutcome recover(const std::vector<InstalledDisk*>&, const struct RecoveryOptions&);
  std::string extract(const MadePartition& partition) const;

  MadeWorkspace views_;
  std::shared_ptr<MadeDisk> first_;
};

struct RecoveryOptions {
  std::set<std::uint64_t> leftOut;                      // first sectors of finds that aren't chosen
  std::vector<kel::LeftOutVolume> leftOutVolumes = {};  // their names
  bool areInDoubt = false;                              // all that are chosen may be parts of other volumes
  std::string faults;
  std::string device;  // holds a copy of the one disk, and is recovered in its place
  bool onlySurvey = false;
};

struct RecoveryOutcome : kel::BootReport {
  std::vector<Common::WString> systems, stoppedByGpt;
  Common::WString diskWithEmptyGpt;
  Common::Error error;
  double bootSeconds = 0;  // of survey and commit

  /// "system: text" for each.
  static std::vector<std::string> lines(const std::vector<Line>& lines);
};

/// Searches, queues all that was a partition once, surveys for the summary, surveys again and commits.
RecoveryOutcome recover(const std::vector<InstalledDisk*>& disks, const RecoveryOptions& options = {});

// Their files name the partitions as these are given.
Files windowsFiles(const kel::partition_info& own, const std::map<Common::WString, std::string>& otherDrives = {});
Files efiBootFiles(const std::string& store);
Files biosBootFiles(const std::string& store);

/// An EFI system partition, Windows, its recovery partition and data.
struct UefiWindowsDisk : InstalledDisk {
  UefiWindowsDisk();
  static constexpr unsigned esp = 1, windows = 2, recovery = 3, data = 4;
  std::string store() const { return read(esp, "EFI/Microsoft/Boot/BCD"); }
  std::string hive() const { return read(windows, "Windows/System32/config/SYSTEM"); }
};

/// A small active partition with the boot manager, Windows and data.
struct BiosWindowsDisk : InstalledDisk {
  BiosWindowsDisk();
  static constexpr unsigned boot = 1, windows = 2, data = 3;
  std::string store() const { return read(boot, "Boot/BCD"); }
  std::string hive() const { return read(windows, "Windows/System32/config/SYSTEM"); }
};

/// Partition 1 starts the Windows on partition 2, which carries the boot managers of both kinds: stand-ins that a
/// machine can run.
struct StartingWindowsDisk : InstalledDisk {
  explicit StartingWindowsDisk(bool isUefi);
};

/// What hivexget reads there.
std::string hiveValue(const std::string& hive, const std::string& key, const std::string& name);
