// A disk of the model.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/guid.h"
#include "common/text.h"
#include "engine/model/disk_layout.h"
#include "engine/model/former_table.h"
#include "engine/model/holder_list.h"
#include "engine/model/lost_volumes.h"
#include "engine/model/smart_op_disk.h"
#include "engine/model/volume_extent.h"

class lu_computer;
struct CompositeLayout;
struct BackupDiskDescription;
struct BackupDynamicDiskDescription;

/// Where a boot-time component finds its loader. Kept in sector 0 of the few disks that have one.
struct AdvancedBootRecord {
  std::uint32_t loaderSector = 0;
  std::uint8_t drive = 0;  // BIOS number; 0: none
  std::uint8_t mode = 0;
  std::uint8_t secondMode = 0;
  bool changed = false;
  std::array<std::uint8_t, 4> storedTypes{};  // of the entries that a boot manager hid
};

/// The number by which the BIOS knows a disk.
struct BiosNumber {
  std::uint8_t number = 0;
  bool isBiosDisk = false;
};

/// How logical sectors lie on physical ones.
struct PhysicalSectors {
  std::uint32_t offset = 0;  // of logical sector 0 in its physical one, in logical sectors
  std::uint32_t size = 0;    // in bytes
};

struct DiskInterface {
  std::uint32_t type = 0;
  std::uint32_t host = 0;
  std::uint32_t bus = 0;
  std::uint32_t target = 0;
};

/// A disk's speed until it is measured, in bytes a second. Estimates only have to compare with each other then.
inline constexpr std::uint32_t unmeasuredSpeed = 1000;

enum DiskStateBits : std::uint32_t { diskIsGone = 2, diskWasReplaced = 8 };

class stddisk : public smart_op_disk {
 public:
  stddisk(lu_computer* computer);
  ~stddisk() override;
  stddisk(const stddisk&) = delete;
  stddisk& operator=(const stddisk&) = delete;

  stddisk* next = nullptr;  // of the same computer
  HolderList holders;       // the current layout in disk order, with the free areas between
  HolderList savedHolders;  // of a pseudo-disk, as it was saved
  bool open = false;        // the disk itself could be opened
  bool readOnly = false;
  bool builtIn = false;    // belongs to this computer, and so may be named in its firmware
  bool wholeDisk = false;  // walked as one unsupported area
  bool corrupted = false;
  bool pendingOperation = false;  // the system has still to take notice of a change
  bool tableUnread = true;        // what the disk holds is to be read at the next rescan
  bool hadPartitions = false;     // in an MBR, since the start: beside them an old RAID's mark counts for nothing
  /// Where the running system uses partitions that the table has lost. Nothing but these can belong there.
  std::vector<VolumeExtent> usedAndLost;
  FormerTable former;                   // for the replays and the commit of what is queued now
  std::vector<LostVolume> lostVolumes;  // as the last search left them
  std::uint32_t plannedStyle = 0;       // of a disk without a table: the kind that the last replay came to
  std::uint32_t stateWord = 0;          // DiskStateBits
  std::uint32_t diskWord = 0;           // the number of the disk that this one was copied from
  std::uint32_t level = 0;

  BiosNumber detectedBios;
  BiosNumber overrideBios;
  bool usesOverrideBios = false;
  const BiosNumber& bios() const { return usesOverrideBios ? overrideBios : detectedBios; }
  std::uint64_t biosLimit = 0;  // the last sector that the BIOS reaches by cylinder, head and sector

  PhysicalSectors reportedPhysical;
  std::optional<PhysicalSectors> overridePhysical;
  const PhysicalSectors& physical() const { return overridePhysical ? *overridePhysical : reportedPhysical; }

  // Of lockDiskVolume.
  std::uint32_t ordinaryLocks = 0;
  bool isWriteLocked = false;
  bool isLockHeld = false;  // not when the user went on without it

  DiskInterface interface;
  std::string modelText;
  bool letterless = false;

  bool measuresSpeed = false;  // at the next refresh of the volumes, which takes half a second longer for it
  std::uint32_t speed = unmeasuredSpeed;

  /// The number that the model gave it. It stays while the program runs.
  std::uint32_t getNumber() const { return number_; }
  virtual std::uint32_t getSystemNumber() const { return 0; }
  virtual std::uint32_t getDriveNumber() const { return getSystemNumber(); }
  lu_computer* getComputer() const { return computer_; }
  /// Tells disks apart when their numbers have changed; 0 if it can't.
  virtual std::uint64_t getIdentity() const { return 0; }

  virtual std::string getName() const { return {}; }
  /// What its user called the pool of disks that the system makes it from; empty for others.
  [[nodiscard]] virtual Common::Error getSpaceName(Common::WString& name);
  /// The system's name, such as "sda". False without one.
  virtual bool getDeviceName(Common::WString& name) const;
  bool hasDeviceName() const;
  /// By which a terminal finds it: "/dev/sda", or the path of an image. Empty without one.
  virtual std::string getPath() const { return {}; }

  DiskLayout& getLayout(unsigned index = currentLayout) const;
  holder* getRootHolder(unsigned layout = currentLayout) const { return getLayout(layout).root(); }
  MbrTableHolder* getMbrTableHolder(unsigned layout = currentLayout) const { return getLayout(layout).mbrTable.get(); }
  std::uint32_t getLayoutStyle(unsigned layout = currentLayout) const { return getLayout(layout).state.style; }
  std::uint32_t getCoveringType() const { return getLayout().state.coveringType; }
  std::uint32_t getBaseType() const { return getLayout().state.baseType; }
  /// Whether partitions can be changed in place: an ordinary MBR or GPT.
  bool getLayoutStateByte() const;
  bool hasPartitionTable() const;
  std::uint32_t getSignature() const { return getLayout().state.signature; }
  void setSignature(std::uint32_t signature) { getLayout().state.signature = signature; }
  /// Null when the disk has no GPT.
  virtual const Common::Guid* getDiskGuid() const;

  virtual bool isWritable() const;
  /// Not to be shown to the partitioning core.
  virtual bool isExcluded() const { return false; }
  virtual bool isDynamicVolumeDisk() const { return false; }
  /// Asks the system anew.
  virtual bool isUnavailable() { return false; }
  virtual bool isHeldAsWhole() { return false; }
  [[nodiscard]] virtual Common::Error close() { return {}; }
  virtual bool isLetterlessDisk() const { return letterless; }
  [[nodiscard]] virtual Common::Error isCompositeVolume(bool& answer);
  virtual const CompositeLayout* getCompositeLayout() { return nullptr; }

  /// Kind 0 a logical partition in the MBR's reach, 1 one behind an extended table, 2 a primary one.
  bool getAlignmentFlag(unsigned kind, unsigned unit) const;
  void setAlignmentFlag(unsigned kind, unsigned unit, bool value);
  /// Only logical partitions fit in.
  bool getFurtherFlag() const { return furtherFlag_; }
  void setFurtherFlag(bool value) { furtherFlag_ = value; }

  AdvancedBootRecord& getAdvancedBootRecord() { return advancedBootRecord_; }
  bool hasAdvancedBootRecord() const { return hasAdvancedBootRecord_; }
  void setHasAdvancedBootRecord(bool value) { hasAdvancedBootRecord_ = value; }

  std::uint32_t getStateWord() const { return stateWord; }
  void setStateWord(std::uint32_t value) { stateWord = value; }
  std::uint32_t getDiskWord() const { return diskWord; }
  void setDiskWord(std::uint32_t value) { diskWord = value; }
  /// 0: nothing of the current layout is on the disk any more.
  void setDiskFlag(unsigned value);
  void notifyStateChanged();

  /// Empties the flat list. Free areas die, partitions stay in their tables.
  void releaseHolders();
  /// Empties the current layout.
  void resetHolders();

  [[nodiscard]] virtual Common::Error rewritePartitionTable(bool direct);
  /// Has the system put an empty table on the disk, past the model. Styles that are no table leave it as it is, as
  /// do disks that only this program knows.
  [[nodiscard]] virtual Common::Error initializeDrive(std::uint32_t style);
  [[nodiscard]] virtual Common::Error assignToDiskGroup(std::uint32_t value, const Common::Guid& group);
  /// Waits until the system shows the holder's volume, if it knows the disk.
  [[nodiscard]] virtual Common::Error matchSystemVolume(holder& volumeHolder);
  /// Against other programs. In: the name under which to lock. Out, after a refusal: who holds the disk.
  [[nodiscard]] virtual Common::Error lock(Common::WString& owner);
  [[nodiscard]] virtual Common::Error unlock();
  virtual std::string getGroupId() const { return {}; }
  virtual void describe(BackupDiskDescription& description) const;

  /// Tells the computer that sectors were changed past the model.
  void reportChanged(std::uint64_t first, std::uint64_t count) override;

 protected:
  Place placeForQuestions(std::uint64_t sector) const override { return {number_, sector}; }
  std::uint32_t sectorsPerPhysical() const override;
  lu_computer* computer_;

 private:
  friend Common::Error setDiskSectorSize(stddisk& disk, std::uint32_t size);
  friend bool checkBiosGeometry(stddisk& disk);
  friend void takeOverGeometry(stddisk& disk, const Geometry& other);

  std::uint32_t number_;
  std::unique_ptr<std::array<DiskLayout, 2>> layouts_;
  std::array<std::array<bool, 5>, 3> alignmentFlags_{};
  bool furtherFlag_ = false;
  AdvancedBootRecord advancedBootRecord_;
  bool hasAdvancedBootRecord_ = false;
};

class plain_disk : public stddisk {
 public:
  using stddisk::stddisk;
};

/// A pseudo-disk that carries volumes which lie on no single disk.
class disk_easy_vol : public stddisk {
 public:
  disk_easy_vol(lu_computer* computer, std::string name, std::string secondName, std::uint32_t style);

  std::string getName() const override { return name_; }
  const std::string& secondName() const { return secondName_; }
  bool isDynamicVolumeDisk() const override { return true; }
  std::string getGroupId() const override { return name_; }
  std::uint32_t getSystemNumber() const override { return systemNumber; }
  /// Whether its volumes can be changed. Their disks refuse it for themselves.
  bool isWritable() const override;

  // As other disks do with their layouts. The holders of the current list are made anew.
  void saveVolumes();
  void restoreVolumes();

  std::uint32_t systemNumber = 0;
  using stddisk::describe;
  void describe(BackupDynamicDiskDescription& description) const;

 private:
  bool isSaved_ = false;
  std::string name_;
  std::string secondName_;
};
