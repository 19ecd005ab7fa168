// The computers whose disks the model holds. The one that the program runs on is the rule.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "common/error.h"
#include "common/text.h"
#include "engine/model/stddisk.h"
#include "engine/model/vol_handler.h"

struct FirmwareBootEntryRecord;
namespace Fdisk {
class Computer;
}

class fdisk_object {
 public:
  virtual ~fdisk_object() = default;
};

enum ComputerCapability : std::uint32_t {
  managesLetters = 0x2,
  nativeRefresh = 0x8,
  showsLiveLetters = 0x20,
  sortsDisks = 0x40,
  growsMountedNtfs = 0x400,  // extending a volume makes its file system grow; not on Linux
  bootsFromFirmware = 0x40000
};

enum PendingChange : std::uint32_t { diskSetChanged = 1, allDisksChanged = 2 };

/// A change that the system reported. Acted on at the next refresh.
struct ChangeEntry {
  std::uint32_t disk = 0;    // system number; 0: a volume changed
  std::uint32_t volume = 0;  // 0: a disk changed
  std::uint64_t first = 0;
  std::uint64_t count = 0;  // 0: all of it

  bool operator==(const ChangeEntry&) const = default;
};

/// The flag by which the caller of a rescan says that no change waits for a commit: tables may be read again.
inline constexpr std::uint32_t rescanReadsTables = 1;
/// The one by which the rescan answers that the system's volumes or letters aren't as they were.
inline constexpr std::uint32_t rescanChangedVolumes = 0x10000;

class lu_computer : public fdisk_object {
 public:
  lu_computer();
  ~lu_computer() override;
  lu_computer(const lu_computer&) = delete;
  lu_computer& operator=(const lu_computer&) = delete;

  std::uint32_t number;
  stddisk* firstDisk = nullptr;
  std::int32_t startStage = 0;
  bool restartRequired = false;  // the system goes by an old table
  bool disksUsable = true;       // not when this program may write to none of them
  bool compositeFlag = false;
  std::uint32_t letterSet = 7;
  std::uint32_t capability = 0;  // ComputerCapability
  std::uint32_t kind = 0;        // 3: partitions are named as Linux names them
  std::uint32_t savedFreeLetters = 0;
  std::uint32_t workingFreeLetters = 0;  // bit 0: C
  bool alignmentAvailable = false;       // some free area can take an aligned partition

  Common::Error getError() const { return error_; }
  void setError(Common::Error error) { error_ = std::move(error); }

  /// Puts the disk at the end of the list, or in its place if the disks are kept sorted.
  stddisk& addDisk(std::unique_ptr<stddisk> disk);
  std::unique_ptr<stddisk> removeDisk(stddisk& disk);

  /// Takes the computer out of the model and destroys it.
  void release();
  virtual bool acceptsKey(std::uint64_t key) const { return key == number; }
  virtual bool isStatic() const { return false; }
  virtual bool isUsable() const { return true; }
  virtual bool allowsWriting() const { return disksUsable; }
  virtual bool isEmulated() const { return false; }
  virtual bool isHookComputer() const { return false; }
  /// Of an emulated computer, as its source calls it.
  virtual std::string getName() const { return {}; }

  /// Whether the system would still need a restart that it needed before. Where nobody can tell, it does.
  virtual bool isRestartStillDue() const { return true; }

  virtual VolHandlerPtr createVolumeHandler();
  [[nodiscard]] Common::Error start(std::uint32_t flags);
  /// Keeps the disks that are still there, opens new ones and marks those that are gone.
  [[nodiscard]] virtual Common::Error rebuildDiskList(std::uint32_t flags);
  /// Reads the tables of new disks, and with rescanReadsTables those that may have changed; builds the flat lists anew
  /// and ties the volumes to the holders. What was read becomes the saved layout.
  [[nodiscard]] virtual Common::Error rescan(std::uint32_t& flags);
  /// Ties the system's volumes to the holders of getLayout(layoutAsRead). Answers whether anything changed.
  virtual bool refreshVolumes() { return false; }

  // What the system says. The numbers of drives and volumes start at 1.
  [[nodiscard]] virtual Common::Error getDriveCount(std::uint32_t& count);
  [[nodiscard]] virtual Common::Error openDrive(std::uint32_t drive, std::unique_ptr<stddisk>& disk);
  [[nodiscard]] virtual Common::Error getFreeLetters(std::uint32_t& mask);
  [[nodiscard]] virtual Common::Error getVolumeCount(std::uint32_t& count);
  /// Success without a handler: there is no such volume, or it isn't to be shown.
  [[nodiscard]] virtual Common::Error openVolume(std::uint32_t volume, VolHandlerPtr& handler);
  [[nodiscard]] virtual Common::Error getVolumeNumberOfPath(const char16_t* path, std::uint32_t& volume);

  // The firmware's start menu. Only the local computer has one, and without UEFI both succeed and do nothing.
  /// Appends the entries that start from the partition.
  [[nodiscard]] virtual Common::Error getFirmwareBootEntries(holder& partition,
                                                             std::vector<FirmwareBootEntryRecord>& entries);
  /// Creates those that the partition, as it is now, doesn't have. The boot order stays.
  [[nodiscard]] virtual Common::Error restoreFirmwareBootEntries(holder& partition,
                                                                 const std::vector<FirmwareBootEntryRecord>& entries);

  // Change notices. They come from any thread and only mark the computer. That a disk changed which is locked is no
  // news: it was this program.
  void onDiskSetChanged();
  void onAllDisksChanged();
  void onDiskChanged(std::uint32_t disk);
  void onDiskRangeChanged(std::uint32_t disk, std::uint64_t first, std::uint64_t count);
  void onVolumeChanged(std::uint32_t volume);
  std::uint32_t pendingChange = 0;  // PendingChange
  std::vector<ChangeEntry> changes;

 protected:
  [[nodiscard]] virtual Common::Error startImpl(std::uint32_t flags);

 private:
  void linkDisks();
  void noteChange(const ChangeEntry& change);

  Common::Error error_;
  std::vector<std::unique_ptr<stddisk>> disks_;
};

class plain_computer : public lu_computer {
 public:
  ~plain_computer() override;

  std::map<std::uint32_t, VolHandlerPtr> unattached;  // volumes that no holder shows, by their numbers
  /// The pseudo-disk that stands for the volume, or null.
  virtual stddisk* findDiskOfVolume(vol_handler& handler);
  /// The partitioning core's view of the same disks. It is made at the first call, and has read nothing then.
  virtual Fdisk::Computer* coreComputer();
  bool hasCoreComputer() const { return coreComputerId_ != 0; }

 private:
  std::uint32_t coreComputerId_ = 0;
};

/// The computer that the program runs on.
class local_computer : public plain_computer {
 public:
  static constexpr std::uint32_t noSnapshots = 0x4000;  // volumes are locked where they could be frozen
  std::uint32_t options = 0;
  Common::WString snapshotStorePath;  // of the file; empty: in the folder for temporary files
  std::uint64_t snapshotStoreSize = 0;

  Common::Error getFirmwareBootEntries(holder& partition, std::vector<FirmwareBootEntryRecord>& entries) override;
  Common::Error restoreFirmwareBootEntries(holder& partition,
                                           const std::vector<FirmwareBootEntryRecord>& entries) override;
  /// The location is a device number, major and minor.
  [[nodiscard]] virtual Common::Error findVolumeOfLocation(const std::uint32_t (&location)[2], std::uint64_t position,
                                                           VolHandlerPtr& handler);
  /// A pseudo-disk for volumes that the system puts together. It isn't added to the computer.
  virtual std::unique_ptr<disk_easy_vol> createEasyVolumeDisk(const Common::WString& name, std::uint32_t systemNumber);

  // Tell everybody who watches the disks of a change, this model too. Disks and volumes go by the system's numbers.
  [[nodiscard]] virtual Common::Error notifyDiskSetChanged();
  [[nodiscard]] virtual Common::Error notifyDisksChanged();
  [[nodiscard]] virtual Common::Error notifyDiskRangeChanged(std::uint32_t disk, std::uint64_t first,
                                                             std::uint64_t count);
  [[nodiscard]] virtual Common::Error notifyDiskChanged(std::uint32_t disk);
  [[nodiscard]] virtual Common::Error notifyVolumeChanged(std::uint32_t volume);
};
