// The walks over all that is selected for a backup, by the levels of disks and partitions.
#pragma once

#include <set>
#include <vector>

#include "engine/backup/backup_image_builder.h"

struct EngineState;

/// A level of 2 or more asks for every sector, 1 for those in use, 3 leaves a partition of a selected disk out.
class LuBackupBaseLoop {
 public:
  virtual ~LuBackupBaseLoop() = default;
  // True ends the walk.
  virtual bool onDisk(stddisk& /*disk*/) { return false; }
  virtual bool onHolder(holder& partition) = 0;
  virtual void run() = 0;
  virtual bool skip(const holder& /*partition*/) const { return false; }

 protected:
  bool isSelected(const holder& item) const;
  /// A disk takes part when it or any of its partitions is selected.
  bool visitDisk(stddisk& disk);
  bool visitDiskHolders(stddisk& disk);
};

/// Whether anything is selected.
class LuBackupIsLoop : public LuBackupBaseLoop {
 public:
  bool onHolder(holder&) override { return isFound = true; }
  void run() override;
  bool isFound = false;
};

/// Shows what would be saved as operations of a summary.
class LuBackupOpLoop : public LuBackupBaseLoop {
 public:
  explicit LuBackupOpLoop(EngineState& state) : state_(state) {}
  bool onDisk(stddisk& disk) override;
  bool onHolder(holder& partition) override;
  void run() override;

 private:
  EngineState& state_;
};

/// Describes it to a builder.
class LuBackupPrepareLoop : public LuBackupBaseLoop {
 public:
  LuBackupPrepareLoop(EngineState& state, BackupImageBuilder& builder, const BackupSettings* forSnapshots);
  bool onDisk(stddisk& disk) override;
  bool onHolder(holder& partition) override;
  void run() override;
  bool skip(const holder& partition) const override { return target_ == &partition && builder_.isTargetExcluded(); }

  /// A partition that other programs write to can't be saved.
  Common::Error error;
  // What the builder was told of, and reads when it writes its archive.
  std::set<stddisk*> disks;
  std::vector<VolHandlerPtr> volumes;

 private:
  void describe(const disk_easy_vol& disk);

  EngineState& state_;
  BackupImageBuilder& builder_;
  const BackupSettings* const forSnapshots_;
  const holder* const target_;  // where the archive is to lie
};

void queueDiskBackupOperation(EngineState& state, stddisk& disk);
void queuePartitionBackupOperation(EngineState& state, const holder& partition);
