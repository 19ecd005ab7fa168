// A piece of a disk in the model: a partition, a partition table, a free area.
#pragma once

#include <boost/shared_ptr.hpp>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "common/error.h"
#include "common/guid.h"
#include "common/text.h"
#include "engine/model/holder_list.h"
#include "engine/model/vol_handler_ptr.h"
#include "engine/model/volume_extent.h"

class stddisk;
struct BackupPartitionDescription;
class user_holder_data;
namespace Fdisk {
class SimpleDisk;
}

/// What is left of a partition that was removed, for one that takes its place.
struct RemovedHolderRecord {
  std::uint32_t id = 0;
  std::uint32_t secondId = 0;
  std::uint64_t first = 0;
  std::uint64_t count = 0;
  VolHandlerPtr volume;
  bool keepVolume = false;  // in: don't delete the volume
};

/// What systems know a disk by, and its partitions.
struct TableIdentity {
  std::uint32_t signature = 0;    // of an MBR
  Common::Guid diskGuid;          // of a GPT
  bool hasNewPartitions = false;  // they get GUIDs of their own
};

enum RemovalFlags : std::uint32_t {
  removeWritesTable = 1,    // and marks the disk changed
  removeDeletesVolume = 2,  // so does removeWritesTable, unless the record keeps the volume
  removeKeepsData = 4
};

inline constexpr std::uint8_t noLetter = 127;
inline constexpr unsigned liveLetterSet = 8;
inline constexpr std::uint32_t noPartitionNumber = 65535;

/// A plain holder is a free area. Everything else overrides isFreeSpace: what forgets to is offered for overwriting.
/// Rescans and replays make holders anew. What is to outlive one keeps the serial number and asks findLiveHolder.
class holder {
 public:
  holder(stddisk* disk, std::uint64_t first, std::uint64_t count, std::uint32_t entryIndex, holder* parent);
  /// Takes place, slot and disk of the model, which may be null. The copy stands outside the tree.
  explicit holder(const holder* model);
  holder(const holder&) = delete;
  holder& operator=(const holder&) = delete;
  virtual ~holder();

  ListLink<holder> link;
  const std::uint64_t serial = ++lastSerial_;  // unlike an address, never another holder's
  std::uint64_t first;
  std::uint64_t count;
  std::uint32_t entryIndex;  // the slot in the parent's table
  holder* parent;            // the table that holds the entry; null for root tables and free areas
  stddisk* disk;
  VolHandlerPtr volume;
  std::uint8_t pendingLetter = 0;  // 0 none, 1, 2: a letter was taken that has to be given back
  bool unconfirmed = false;        // set before a refresh of the volumes, cleared when a volume is tied to it
  std::uint32_t level = 0;

  // Identity. Ids are drawn by partitions alone: one drawn too many shifts those of a replay.
  virtual std::uint32_t getId() const { return 0; }
  virtual void setId(std::uint32_t) {}
  virtual std::uint32_t getSecondId() const { return 0; }
  virtual void setSecondId(std::uint32_t) {}
  /// Scheme 0 is the number in the device name, 1 and 2 count data partitions.
  virtual std::uint32_t getNumber(unsigned /*scheme*/) const { return noPartitionNumber; }
  virtual const Common::Guid* getGuid() const { return nullptr; }
  virtual const Common::Guid* getUnderlyingGuid() const { return nullptr; }
  virtual const Common::Guid* getGptTypeGuid() const { return nullptr; }
  virtual std::uint8_t getTypeByte() const { return 0; }
  /// The hidden value: 0 for a visible partition.
  virtual std::uint32_t getEntryValue() const { return 0; }
  virtual std::uint64_t getGptAttributes() const { return 0; }
  /// The name in the GPT entry.
  virtual Common::WString getName() const { return {}; }
  /// The system's name, such as "sda1".
  virtual Common::WString getDeviceName() const { return {}; }
  virtual std::span<const VolumeExtent> getExtents() const { return {}; }
  /// Only partitions in a backup archive have one.
  virtual std::unique_ptr<Fdisk::SimpleDisk> makePartitionImage();
  stddisk* getDisk() const { return disk; }

  // Kind.
  virtual bool isFreeSpace() const { return true; }
  virtual bool isPartition() const { return false; }
  /// A partition table.
  virtual bool isContainer() const { return false; }
  /// The MBR: the table that no other leads to. A GPT isn't one.
  virtual bool isRootTable() const { return false; }
  virtual bool isPrimary() const { return false; }
  virtual bool isActive() const { return false; }
  virtual bool hasMbrSizeLimit() const { return false; }
  virtual bool givesUpHandler() const { return false; }

  // Letters. Sets 0 to 7 are those of old systems; 8 or more stand for the computer's current set.
  virtual std::uint8_t getLetter(unsigned /*set*/) const { return noLetter; }
  virtual std::uint32_t getLetterValue(unsigned /*set*/) const { return 0; }
  virtual void setLetter(unsigned /*set*/, std::uint8_t /*letter*/, std::uint32_t /*value*/) {}
  virtual std::uint8_t getLiveLetter() const { return noLetter; }
  virtual void setLiveLetter(std::uint8_t) {}
  void setLiveLetterAlias(std::uint8_t letter) { setLiveLetter(letter); }
  virtual void setPendingLetter(std::uint8_t /*letter*/, bool /*apply*/) {}
  /// Gives letters to what the holder itself holds.
  virtual void assignSetLetters(unsigned /*set*/, std::uint8_t& /*cursor*/) {}

  // Volume.
  virtual void setVolumeHandler(vol_handler* handler);
  virtual void detachVolumeHandler() { setVolumeHandler(nullptr); }
  /// Without a handler the computer makes one. Direct: the system's volume is made at once.
  [[nodiscard]] virtual Common::Error attachVolume(bool direct, vol_handler* handler, std::uint8_t letter);
  Common::WString getVolumeLabel() const;
  [[nodiscard]] virtual Common::Error getLvmId(std::string& id);
  /// True without a volume. The disk itself has a lock of its own: lockDiskVolume.
  [[nodiscard]] bool lockVolume(std::uint32_t mask, bool wait);
  Common::Error unlockVolume(std::uint32_t mask);
  /// 2 without a handler.
  std::uint32_t getVolumeLockState() const;

  // What the engine hangs on it.
  virtual boost::shared_ptr<user_holder_data> getUserData() const;
  virtual void setUserData(boost::shared_ptr<user_holder_data>) {}
  virtual std::uint8_t getFlagA() const { return 0; }
  virtual void setFlagA(std::uint8_t) {}
  virtual std::uint8_t getFlagB() const { return 0; }
  virtual void setFlagB(std::uint8_t) {}

  // Copies of the holder and of everything below it. On the same disk partitions keep their ids.
  virtual std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const;
  std::unique_ptr<holder> duplicate() const { return clone(disk, nullptr); }

  // Changes. Direct: written at once; else only the model changes.
  /// Destroys the holder.
  [[nodiscard]] virtual Common::Error removeSelf(std::uint32_t flags, RemovedHolderRecord* record = nullptr);
  [[nodiscard]] virtual Common::Error destroyStructure();
  /// Writes the table of another disk to this one's, with the boot code in its sector. Partitions stay where they are,
  /// so that the disk must be long enough for them. The model has still to be read.
  [[nodiscard]] virtual Common::Error takeOverTable(const holder& source, const TableIdentity& identity);
  [[nodiscard]] virtual Common::Error makeActive(bool direct);
  [[nodiscard]] virtual Common::Error moveEntry(std::uint32_t slot, bool direct);
  /// 0 shows the partition to old systems, any other value hides it. Never the type byte.
  [[nodiscard]] virtual Common::Error setHiddenValue(std::uint8_t value, bool direct);
  [[nodiscard]] virtual Common::Error setPartitionType(const Common::Guid& gptType, std::uint8_t mbrType, bool direct);
  /// The place of a partition that an operation uses counts as free. The partition itself stays in all lists.
  virtual void setInUse(bool) {}
  virtual bool isInUse() const { return false; }
  virtual void setLevel(std::uint32_t newLevel) { level = newLevel; }
  /// Sets the alignment flags of the disk that the holder's table has room for.
  virtual void setAllowedAlignments() {}
  virtual bool canRollBack() const { return false; }
  [[nodiscard]] virtual Common::Error rollBack();

  /// What the entries of a table describe: in disk order, in an extended partition in that of the links.
  virtual std::vector<holder*> getContents() const { return {}; }

  /// Fills in what a backup keeps of the partition's own.
  virtual void describe(BackupPartitionDescription&) const {}
  /// Builds sector 0 from the model, for the disk's sector size.
  virtual void buildSector(void* /*sector0*/) const {}

 protected:
  /// Level and, on the same disk, the volume.
  void takeStateOf(const holder& model);

 private:
  friend struct HolderLinks;
  static std::uint64_t lastSerial_;
  HolderList* list_ = nullptr;
  bool ownedByList_ = false;
};
