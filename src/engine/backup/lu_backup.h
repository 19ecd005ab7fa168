// The backup that a caller prepares: what is selected for it are the levels of disks and partitions.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "engine/backup/backup_image_builder.h"
#include "engine/model/disk_layout.h"
#include "engine/model/vol_handler.h"

struct EngineState;

class lu_backup {
 public:
  /// Whether the summary shows the operations of the backup.
  bool hasOperations = false;
  /// Else whoever gave them does away with builders.
  bool ownsBuilder = true;
  std::unique_ptr<BackupSettings> forSnapshots;  // that partitions are read through

  /// For builders. The attached one is told of others.
  const BackupSettings* getSettings() const { return settings_.get(); }
  void setSettings(BackupSettings* settings);
  /// Describes what is selected to the builder. Failures of these are left as the last error.
  void attach(EngineState& state, BackupImageBuilder* builder);
  /// Has a builder write its archive, the attached one or another. Whatever comes of it, nothing is selected
  /// afterwards.
  void commit(EngineState& state, BackupImageBuilder* builder);
  /// Makes the operations that a summary shows, or takes them back.
  void createOperations(EngineState& state, bool isShown);
  /// The disk goes, or holds something else from now on. A builder that was told of it can't write its archive any
  /// more.
  void loseDisk(const stddisk& disk);
  /// Volumes may have been unlocked since, and nobody is to write to those that the builder reads.
  void lockAgain();
  /// Nothing is selected, prepared or locked any more.
  void reset();

 private:
  void drop();
  /// Other programs may have changed a table or a group of dynamic disks since, and the model need not have heard of
  /// it.
  void findChangedTables();

  std::unique_ptr<BackupSettings> settings_;
  std::unique_ptr<BackupSettings> formerSettings_;  // which the attached builder still has
  BackupImageBuilder* builder_ = nullptr;
  std::map<stddisk*, DiskLayout> disks_;  // that it was told of, as they were then
  std::vector<VolHandlerPtr> volumes_;    // that it reads; the model gets others whenever it looks for dynamic volumes
  bool hasLostDisk_ = false;
};
