// A view of a volume as it was at one moment, for reading while the system goes on writing to it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "common/text.h"
#include "fdisk/buffer.h"
#include "fdisk/simple_disk.h"

/// What a caller has to say to those who save or freeze its volumes. The engine only passes it on.
class BackupSettings {
 public:
  virtual ~BackupSettings() = default;
};

/// A snapshot as the disk library has it.
class VxSnapshot;

namespace Fdisk {

/// A read without a buffer transfers nothing: it says that these sectors aren't needed any more.
class SnapshotVolume : public SimpleDisk {
 public:
  enum Control : std::uint32_t {
    mustHold = 0x1,  // fails when the volume can be neither frozen nor locked
    creates = 0x2,   // freezes the whole group: this is the moment
    announces = 0x10,
    readsLocked = 0x20,     // a locked volume needs no snapshot
    holdsForReader = 0x40,  // whoever reads keeps the data, so nothing is saved for a second time
    onlySets = 0x1000       // creates nothing yet
  };

  [[nodiscard]] virtual Common::Error control(std::uint32_t flags) = 0;
  /// Names the clusters that will be read, a bit each from the origin's sector on. Without bits: all of them. Until
  /// each volume of a group has been told, writes to them wait.
  [[nodiscard]] virtual Common::Error setBitmap(std::uint64_t origin, std::uint64_t sectorsPerCluster,
                                                std::uint64_t clusters, const std::byte* bits) = 0;
  /// The place that the system waits to write to until it was read, in this volume or another of the same moment. The
  /// volume is null when there is none.
  [[nodiscard]] virtual Common::Error nextPendingRead(SnapshotVolume*& volume, std::uint64_t& sector) = 0;
  /// The files that were open at that moment, by the file system's own numbers.
  [[nodiscard]] virtual Common::Error getOpenedFileIds(std::vector<std::uint64_t>& ids) = 0;
  /// A number that changes when the volume is written to.
  [[nodiscard]] virtual Common::Error getVolumeStat(std::uint64_t& stamp) = 0;
  /// Nobody writes to the volume, so it may be read in any order and more than once.
  virtual bool isLocked() const = 0;
  /// To be frozen. Once it is: only if others have to save its old contents.
  virtual bool isSnapshotMember() const { return false; }
  virtual std::uint64_t getClusterSize() const { return 1; }
  /// The same for all kinds of snapshots.
  virtual std::uint64_t queryAllOnes() const { return ~std::uint64_t{0}; }
  /// The file on this volume that holds what was saved, and is no part of it; 0 when it lies elsewhere.
  virtual std::uint64_t getStoreFileId() const { return 0; }
  /// Memory that reads are fastest into.
  [[nodiscard]] virtual Common::Error allocateBuffer(std::unique_ptr<AlignedBuffer>& buffer, std::uint64_t size);

  // Volumes of a group are frozen at the same moment.
  /// Only volumes with the same token can share one.
  virtual const void* getGroupToken() const { return this; }
  /// To be called before the moment. False when that can't be.
  virtual bool joinGroup(SnapshotVolume* other);
  /// By their holders' numbers.
  [[nodiscard]] virtual Common::Error getGroupMembers(std::map<std::uint32_t, SnapshotVolume*>& members) const;

  /// In place of freezing the volume. The snapshot stays whose it is, and must not end before this does.
  [[nodiscard]] virtual Common::Error adoptSnapshot(std::shared_ptr<VxSnapshot> snapshot);
  /// Null where the disk library has none.
  virtual std::shared_ptr<VxSnapshot> getSnapshotHandle() const { return nullptr; }

  [[nodiscard]] virtual Common::Error setVssParameters(const BackupSettings& parameters);
  /// Of a device that shows the frozen volume.
  [[nodiscard]] virtual Common::Error getDeviceName(Common::WString& name) const;
};

}  // namespace Fdisk
