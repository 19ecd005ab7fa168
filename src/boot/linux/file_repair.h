// What the repairs of fstab and of the menus share: how a name follows its partition, and how a file is saved.
#pragma once

#include "boot/linux_files/linux_systems.h"
#include "boot/linux_mapping/partition_mapping.h"
#include "boot/repair/repair_run.h"

namespace RestoreAnywhere {

/// Pieces of a file as they have to be, each with what stands there now.
using TextsToWrite = std::vector<std::pair<std::string, std::string>>;
/// For a user who has to do it himself.
std::string listTextsToWrite(const TextsToWrite& texts);

class FileRepair {
 public:
  /// Reads the systems before any of their files is changed. One serves a whole run: a menu is judged by the fstabs,
  /// and a new number in one may be another system's old number in the other.
  FileRepair(const PartitionMapping& partitions, kel::RepairRun& run);

  const PartitionMapping& mapping;
  const LinuxSystems systems;
  /// Random. A comment with it marks each fstab that this run has corrected.
  const std::string runChangeId;

  /// The computer's own view, for one that hides its neighbours. Empty when it has none.
  kel::PartitionPtr realViewOf(const kel::PartitionPtr& partition) const;
  /// Of the system whose files the partition holds.
  Common::WString systemOn(const kel::PartitionPtr& partition) const;

  /// Gives a name of another form. Where it is empty, as for a file system that we can't read, the PARTUUID is taken.
  using Namer = std::function<std::string(PartitionInfo&)>;
  /// What the spec, in a file on `home`, has to be now. It keeps its form wherever that can still name the partition.
  std::string follow(const std::string& spec, const Verdict& verdict, const kel::PartitionPtr& home,
                     const Namer& nameByVolume) const;
  /// Its label. One that has none gets one; empty when that fails.
  Common::WString ensureLabel(PartitionInfo& info) const;
  /// By its UUID, or by a label where it is a swap area without one.
  std::string nameByContents(PartitionInfo& info) const;

  /// Carries out the change unless a system sleeps, and tells the user of it or of its failure.
  Common::Error change(const kel::PartitionPtr& partition, TextId what,
                       const std::function<Common::Error()>& work) const;
  /// The same for what the system starts without: its failure is only answered.
  Common::Error tryToChange(const kel::PartitionPtr& partition, TextId what,
                            const std::function<Common::Error()>& work) const;
  /// What the user can do about a file that couldn't be changed: a cause for the failure of that change.
  Common::Error adviseToWrite(const kel::PartitionPtr& partition, const TextsToWrite& texts,
                              const Common::Error& cause) const;
  /// Of a trouble that isn't the start's own, or that the text tells what to do about.
  void note(const kel::PartitionPtr& partition, const Common::WString& text) const;
  /// A trouble that names a device of a file.
  void reportDanger(const kel::PartitionPtr& partition, TextId text, const std::string& device) const;
  void reportDeadName(const kel::PartitionPtr& partition, const std::string& path, const std::string& name) const;
  /// The same of a line of fstab, with what the user can write there.
  void reportDeadLine(const kel::PartitionPtr& root, const FstabEntry& entry, const Verdict& verdict) const;
  /// Whether it names a volume that is nowhere but among the finds that weren't restored. Of a name from the partition
  /// table only the folder tells which find it meant.
  bool isLeftOut(const FstabEntry& entry, const Verdict& verdict) const;
  void reportLeftOut(const kel::PartitionPtr& root, const FstabEntry& entry) const;
  /// Only of a partition that a Linux starts from and that this commit has changed: else it is no news.
  void reportUnreadable(const kel::PartitionPtr& partition, const Common::Error& reason) const;

  // A menu that was saved must not follow again. It is known by its text, for links give it several paths.
  void noteSaved(const kel::PartitionPtr& partition, const std::string& path);
  bool wasSaved(const kel::PartitionPtr& partition, const std::string& path) const;

 private:
  std::string followContents(const std::string& spec, const kel::PartitionPtr& home, const Namer& nameAnew) const;
  std::string followVolume(const std::string& spec, const Namer& nameAnew) const;

  kel::RepairRun& run_;
  std::multimap<std::string, kel::PartitionPtr> savedMenus_;
};

}  // namespace RestoreAnywhere
