// Volumes that are frozen at the same moment.
#pragma once

#include <map>

#include "common/threads.h"
#include "engine/local/snapshot_store.h"
#include "platform/linux/voltrax_snapshots.h"

class win_snapshot_volume;

/// Small volumes are frozen by the disk library alone. Of the others a thread saves what is about to be overwritten,
/// once every member has said what it will read. Until then writes to them wait.
class SnapshotGroup {
 public:
  ~SnapshotGroup();

  [[nodiscard]] Common::Error createSnapshot();
  /// Reads the only member from a snapshot that somebody else made. It stays his, and must not end before this.
  [[nodiscard]] Common::Error adoptSnapshot(VxSnapshotHandle snapshot);
  /// Does nothing until all members are ready.
  void startWhenReady();
  void nextPendingRead(win_snapshot_volume*& volume, std::uint64_t& sector);
  /// With the lock held. After a failure no member can be read any more.
  [[nodiscard]] Common::Error saveRegion(win_snapshot_volume& member, std::uint64_t first, const void* data,
                                         std::uint64_t count);
  void remove(win_snapshot_volume& member);
  /// Of the only member; 0 when there are several.
  std::uint32_t holderId() const;

  Common::CriticalSection lock;                           // held by each read, and while regions are saved
  std::map<std::uint32_t, win_snapshot_volume*> members;  // by the numbers of their volumes
  VxSnapshotHandle snapshot;
  std::shared_ptr<SnapshotStore> store;  // once a member needs it
  Common::Error failure;                 // to save something
  bool isCreated = false;                // nobody can join any more
  bool isAnnounced = false;

 private:
  void noteFrozen(win_snapshot_volume& member);
  void saveWaiting();
  [[nodiscard]] Common::Error saveNext(const VxReadInfo& region);

  std::vector<std::byte> buffer_;
  std::unique_ptr<Common::Thread> saver_;
  bool ownsSnapshot_ = true, stops_ = false;
};
