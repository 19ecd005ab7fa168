// The system's side of a partition: the volume that it shows there, with its locks.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "common/guid.h"
#include "common/text.h"
#include "engine/model/smart_op_disk.h"
#include "engine/model/vol_handler_ptr.h"
#include "engine/model/volume_extent.h"

class lu_computer;
class stddisk;
namespace Fdisk {
class SnapshotVolume;
}
namespace Fdisk::Old {
struct VolumeRecord;
}

/// A process that keeps files of a volume open.
struct OpenFiles {
  std::uint32_t pid = 0;
  std::vector<Common::WString> names;
};

struct VolumeRequest {
  std::uint64_t first = 0;
  std::uint64_t count = 0;
  std::uint64_t attributes = 0;
  Common::Guid type;
  Common::Guid unique;
  Common::WString name;
};

enum VolumeLock : std::uint32_t {
  volumeLockOrdinary = 1,
  volumeLockWrite = 2,
  volumeLockDeferred = 4  // the user went on without the lock
};

class vol_handler : public smart_op_disk {
 public:
  explicit vol_handler(std::uint32_t lockState = 0);
  ~vol_handler() override;
  vol_handler(const vol_handler&) = delete;
  vol_handler& operator=(const vol_handler&) = delete;

  std::uint32_t lockState;  // VolumeLock
  std::uint64_t first = 0;  // on its disk
  std::uint32_t diskId = 0;
  bool noExclusive = false;  // the user chose to work without the lock, until the queue is applied anew

  /// Null unless the system's volume is open.
  virtual void* getNativeHandle() const { return nullptr; }
  /// The system's number of the volume; 0 for none.
  virtual std::uint32_t getVolumeNumber() const { return 0; }
  virtual std::uint32_t getOwnerId() const { return 0; }
  /// As the system has it now; 0 without a volume.
  virtual std::uint64_t getSectorCount() const { return 0; }
  virtual std::uint32_t getHolderId() const { return holderId_; }
  [[nodiscard]] virtual Common::Error setHolderId(std::uint32_t id);

  [[nodiscard]] virtual Common::Error getName(Common::WString& name);
  [[nodiscard]] virtual Common::Error getAltName(Common::WString& name) { return getName(name); }
  /// Where it is mounted; empty when it isn't.
  [[nodiscard]] virtual Common::Error getPathName(Common::WString& path);
  [[nodiscard]] virtual Common::Error getLabel(Common::WString& label);
  [[nodiscard]] virtual Common::Error getInfoWord(std::uint32_t& word);
  [[nodiscard]] virtual Common::Error getVolumeFlags(std::uint32_t& flags);
  /// The unique GUID of its GPT partition, or zeros.
  [[nodiscard]] virtual Common::Error getUniqueIdTail(Common::Guid& id);
  [[nodiscard]] virtual Common::Error setVolumeGuid(const Common::Guid& id);
  [[nodiscard]] virtual Common::Error getDriveLetter(std::uint8_t& letter);
  [[nodiscard]] virtual Common::Error setDriveLetter(std::uint8_t letter, bool& restart);
  [[nodiscard]] virtual Common::Error getExtents(std::vector<VolumeExtent>& extents, std::uint32_t& kind);
  [[nodiscard]] virtual Common::Error getOpenedFiles(std::vector<OpenFiles>& files);
  /// Not without one of the disks that a redundant volume lies on: nothing would note that it is out of date.
  virtual bool isWritable() const { return true; }
  /// A number that changes when the volume is written to.
  [[nodiscard]] virtual Common::Error getVolumeStat(std::uint64_t& stamp);

  [[nodiscard]] virtual Common::Error lockVolumeMode1();
  [[nodiscard]] virtual Common::Error lockVolumeMode2();
  [[nodiscard]] virtual Common::Error unlockVolume();
  [[nodiscard]] virtual Common::Error dismountVolume();
  [[nodiscard]] virtual Common::Error unhideVolume();
  [[nodiscard]] virtual Common::Error deleteVolume();
  [[nodiscard]] virtual Common::Error extendVolume(std::uint64_t newCount);
  [[nodiscard]] virtual Common::Error createVolumeOnExtent(stddisk& disk, std::uint64_t firstSector,
                                                           std::uint64_t count, std::uint8_t letter);
  [[nodiscard]] virtual Common::Error createVolumeFromRequest(stddisk& disk, std::uint8_t letter,
                                                              const VolumeRequest& request);
  [[nodiscard]] virtual Common::Error createVolume(lu_computer& computer, const Common::Guid& id,
                                                   const Fdisk::Old::VolumeRecord* record);
  /// Makes the volume on one extent and remembers the range.
  [[nodiscard]] Common::Error createVolumeOnRange(stddisk& disk, std::uint64_t firstSector, std::uint64_t count,
                                                  std::uint8_t letter);

  virtual bool canSnapshot() const { return false; }
  /// A view of the volume as it is when the view is told to freeze it. Null when there is no volume.
  virtual std::unique_ptr<Fdisk::SnapshotVolume> createSnapshotVolume();

  /// Takes the lock that the mask asks for, and puts it before the user when the system refuses. Only then, and with
  /// wait clear, is the progress of locking reported.
  [[nodiscard]] Common::Error lock(std::uint32_t mask, std::uint32_t hookId, bool wait);
  [[nodiscard]] Common::Error releaseLocks(std::uint32_t mask);
  static bool isLockedNow(const vol_handler* handler);

  /// Keeps the system from mounting the volume until it is taken back as often, whatever the engine unlocks meanwhile.
  /// Nobody is asked, and nothing is dismounted.
  [[nodiscard]] Common::Error lockForDriver();
  Common::Error unlockForDriver();

 protected:
  Place placeForQuestions(std::uint64_t sector) const override { return {diskId, first + sector}; }

 private:
  void changeLockState(std::uint32_t state);
  Common::Error takeLock(std::uint32_t hookId, bool isWriting, std::uint32_t& putOff);

  friend void placeVolumeHandler(vol_handler& handler, const stddisk* disk, std::uint64_t first, std::uint64_t size);
  friend void intrusive_ptr_add_ref(const vol_handler* handler) noexcept;
  friend void intrusive_ptr_release(const vol_handler* handler) noexcept;
  mutable std::atomic<std::uint32_t> references_{0};
  std::uint32_t holderId_ = 0;
  std::uint32_t driverLocks_ = 0;
};
