// All that detection and repair see of the disks: a workspace of computers, their disks, and the partitions on these.
//
// Three families implement the views: those over the engine (lu1_*), copies taken before a commit (offline_*) and
// wrappers. An empty pointer means "none". Operations named after one of the engine's queries pass its answer on.
// Views belong to the engine's thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "boot/views/basic_iterator.h"
#include "boot/views/identifiers.h"
#include "common/error.h"
#include "common/guid.h"
#include "fdisk/simple_disk.h"
#include "platform/windows/directory.h"

namespace kel {

class volume_location;
class partition_info;
class disk_info;
class computer_info;
class computers_workspace;

using LocationPtr = std::shared_ptr<volume_location>;
using PartitionPtr = std::shared_ptr<partition_info>;
using DiskPtr = std::shared_ptr<disk_info>;
using ComputerPtr = std::shared_ptr<computer_info>;
using WorkspacePtr = std::shared_ptr<computers_workspace>;

using partition_iterator = basic_iterator<partition_info>;
using disk_iterator = basic_iterator<disk_info>;
using computer_iterator = basic_iterator<computer_info>;

/// What disk_info::getEngineValue266 answers.
namespace Scheme {
inline constexpr std::uint32_t mbr = 2;
inline constexpr std::uint32_t gpt = 8;
inline constexpr std::uint32_t lvm = 64;
}  // namespace Scheme

inline constexpr std::uint32_t numberingSchemes = 3;
inline constexpr std::uint32_t noPartitionNumber = 65535;
inline constexpr std::uint8_t noDriveLetter = 127;
inline constexpr std::uint32_t firstBiosDisk = 0x80;

/// One extent of a partition.
class volume_location {
 public:
  virtual ~volume_location() = default;

  virtual DiskPtr getDisk() const = 0;
  virtual std::uint64_t getStartSector() const = 0;
  virtual std::uint64_t getSectorCount() const = 0;
};

class partition_info {
 public:
  virtual ~partition_info() = default;

  virtual std::uint64_t getStartSector() const = 0;
  virtual std::uint64_t getSectorCount() const = 0;
  /// From 1, or noPartitionNumber; 0 in a scheme that doesn't exist.
  virtual std::uint32_t getNumber(std::uint32_t scheme) const = 0;
  /// 'A' to 'Z' as the systems of that letter set give it, or noDriveLetter.
  virtual std::uint8_t getDriveLetter(std::uint32_t letterSet) const = 0;
  virtual std::uint8_t getLiveDriveLetter() const = 0;
  /// Of a dynamic volume, that of its first extent.
  virtual DiskPtr getDisk() const = 0;
  /// Sectors are the disk's, counted from the partition's first.
  virtual Common::Error transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) = 0;

  virtual std::uint32_t getSectorsPerCluster() const = 0;
  virtual std::uint32_t getSectorsPerFat() const = 0;
  virtual std::uint32_t getFatCount() const = 0;
  virtual std::uint32_t getRootEntryCount() const = 0;
  virtual std::uint32_t getReservedSectors() const = 0;
  /// Where the clusters of a FAT begin; 0 for other file systems.
  virtual std::uint64_t getFirstDataSector() const;
  /// One of resizer::FSType.
  virtual std::uint32_t getFileSystemType() const = 0;
  /// The type that it has, or would have, in an MBR.
  virtual std::uint32_t getPartitionType() const = 0;
  /// Null when the file system can't be opened. Who has written sends it a WriteBackRequest and looks at its error.
  virtual std::shared_ptr<rio_dir> openRootDirectory() = 0;
  /// Only once a change is due: it may mount the volume, which alone changes bytes and ends what was open of it.
  virtual std::shared_ptr<rio_dir> openRootForChanges(Common::Error& /*why*/) { return openRootDirectory(); }

  virtual PartitionId getIdentifier() const = 0;
  /// The partition from which a pending operation made this one.
  virtual PartitionId getOriginIdentifier() const = 0;
  /// Of its GPT entry, or of the dynamic volume.
  virtual Common::Guid getPartitionGuid() const = 0;
  virtual Common::Guid getSecondGuid() const = 0;
  virtual Common::Guid getTypeGuid() const = 0;
  /// In its GPT entry.
  virtual Common::WString getPartitionName() const { return {}; }
  /// The file system's serial number or UUID: its bytes as they lie on the disk.
  virtual std::string getSerialNumber() const = 0;
  virtual Common::WString getLabel() const = 0;
  virtual Common::WString getLinuxDeviceName() const = 0;
  /// A Linux name that, where there is one, is preferred to the computed one.
  virtual Common::WString getSecondName() const = 0;
  virtual std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() = 0;
  virtual Common::WString getStrId() const = 0;

  /// Whether it is an EFI system partition by its type.
  virtual bool getEngineFlag131() const = 0;
  /// Whether it is active; on GPT, marked for a BIOS to start.
  virtual bool getEngineFlag2() const = 0;
  virtual bool getEngineFlag76() const = 0;
  virtual bool getEngineFlag334() const = 0;
  /// Its slot in its table, from 0.
  virtual std::uint64_t getEngineValue102() const = 0;

  virtual std::vector<LocationPtr> getLocations() const = 0;
  /// Takes effect when this view is destroyed.
  virtual Common::Error setLabel(const Common::WString& label) = 0;
  /// Of its file system, else of its disk.
  virtual std::uint32_t getBytesPerSector() const = 0;
};

class disk_info {
 public:
  virtual ~disk_info() = default;

  virtual std::uint64_t getSectorCount() const = 0;
  /// As the user reads it.
  virtual std::uint32_t getNumber() const = 0;
  /// From firstBiosDisk on; 0 when it has none.
  virtual std::uint32_t getBiosNumber() const = 0;
  virtual Common::Guid getDiskGuid() const = 0;
  /// The signature in its MBR. Asking never makes one.
  virtual std::uint32_t getEngineValue261() const = 0;
  virtual ComputerPtr getComputer() const = 0;
  /// In the order of the table.
  virtual IteratorPtr<partition_info> getPartitions() const = 0;

  virtual Common::Error transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) = 0;
  virtual std::uint32_t getSectorSize() const = 0;
  /// A copy of a disk leaves the record as it is.
  virtual void getGeometry(Geometry& geometry) const = 0;
  /// Makes the advanced boot record point to a sector of the source. With a buffer of 512 bytes, the new sector 0 goes
  /// there and nothing is written.
  virtual Common::Error applyBootExtension(const DiskPtr& source, std::uint64_t loaderSector, void* buffer) = 0;

  virtual PartitionPtr findPartitionAt(std::uint64_t firstSector) const;
  virtual PartitionPtr findPartitionContaining(std::uint64_t sector) const;
  virtual LocationPtr findLocationContaining(std::uint64_t sector) const = 0;
  virtual PartitionPtr findPartitionByNumber(std::uint32_t scheme, std::uint32_t number) const;

  virtual DiskId getIdentifier() const = 0;
  /// The disk of which a pending operation made this one a copy.
  virtual DiskId getRelatedIdentifier() const = 0;
  /// Empty unless its computer is an archive.
  virtual PitId getPitIdentifier() const = 0;
  virtual std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() = 0;

  /// The type of an MBR entry that covers the whole disk; 0 on ordinary MBR and GPT disks.
  virtual std::uint8_t getEngineValue271() const = 0;
  virtual std::uint8_t getEngineValue270() const = 0;
  /// One of Scheme.
  virtual std::uint32_t getEngineValue266() const = 0;
  virtual Common::WString getStrId() const = 0;
  /// Whether it belongs to the running computer, and isn't just attached to it. Only such a disk is named in its
  /// firmware.
  virtual bool isBuiltIn() const { return false; }
  /// The type of its bus, and its three-part address there.
  virtual std::uint32_t getEngineValue245() const = 0;
  virtual std::uint8_t getEngineValue246() const = 0;
  virtual std::uint8_t getEngineValue247() const = 0;
  virtual std::uint8_t getEngineValue248() const = 0;
  /// The name of a dynamic disk.
  virtual std::string getEngineText240() const = 0;
};

class computer_info {
 public:
  virtual ~computer_info() = default;

  virtual IteratorPtr<disk_info> getDisks() const;
  /// Those of one pit; all for an empty filter.
  virtual IteratorPtr<disk_info> getDisksFiltered(const PitId& filter) const = 0;

  virtual bool isLocal() const = 0;
  virtual bool isArchive() const = 0;
  /// Whether it is an emulated one.
  virtual bool getEngineFlag7() const = 0;
  virtual bool isOffline() const = 0;
  /// Not 0 when its firmware is UEFI.
  virtual std::uint32_t getEngineValue209() const = 0;

  virtual Common::Error findPartitionOfFileObject(file_object& object, PartitionPtr& partition) const = 0;
  /// Takes the letter in either case.
  virtual Common::Error findPartitionByLetterInSet(const PitId& filter, std::uint8_t letter, std::uint32_t letterSet,
                                                   PartitionPtr& partition) const;
  /// The GUID and the name of its group of dynamic disks.
  virtual Common::Guid getComputerGuid() const = 0;
  virtual std::string getName() const = 0;
  /// Gives the partition or, when the text names a whole disk, the disk.
  virtual Common::Error findByStrId(const Common::WString& strId, PartitionPtr& partition, DiskPtr& disk) const = 0;
  virtual LocationPtr locateFileObject(file_object& object) const = 0;
  virtual ComputerId getIdentifier() const = 0;
  /// The address of what an archive has stored about its systems; 0 when there is none.
  virtual std::uint64_t getEngineValue198() const = 0;
};

class computers_workspace {
 public:
  virtual ~computers_workspace() = default;

  /// The local one.
  virtual ComputerPtr getCurrentComputer() const;
  virtual IteratorPtr<computer_info> getComputers() const = 0;
  virtual bool canUndo() const = 0;

  /// Views select in the engine what they ask about. These two keep the selection of whoever called.
  virtual void saveSelection() = 0;
  virtual void restoreSelection() = 0;
  virtual void setEngineFlag187() = 0;
  virtual void reserved7() {}
  virtual void batchNotifications(bool begins) = 0;
  virtual bool getEngineFlag368() const = 0;
};

/// The partitions of all its disks, disk by disk.
std::vector<PartitionPtr> partitionsOf(const computer_info& computer);

}  // namespace kel
