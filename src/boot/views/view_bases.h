// The bases of a family of views. They give the answers of a view that knows nothing; a family overrides what it knows.
#pragma once

#include "boot/views/errors.h"
#include "boot/views/views.h"

namespace kel {

class volume_location_base : public volume_location {};

// Numbers default to 0, and pointers and texts to empty, so a caller has to check a pointer such
// as getDisk() before using it. offline_partition_info overrides what it recorded and leaves the
// file system, drive letters and sector access to these defaults.
class partition_info_base : public partition_info {
 public:
  std::uint64_t getStartSector() const override { return 0; }
  std::uint64_t getSectorCount() const override { return 0; }
  std::uint32_t getNumber(std::uint32_t) const override { return 0; }
  std::uint8_t getDriveLetter(std::uint32_t) const override { return 0; }
  std::uint8_t getLiveDriveLetter() const override { return 0; }
  DiskPtr getDisk() const override { return nullptr; }
  // Fails instead of quietly doing nothing, so that a caller can't mistake an untouched buffer for
  // sectors that were read.
  Common::Error transferSectors(IoOp, std::uint64_t, void*, std::uint64_t) override { return unsupportedError(); }
  std::uint32_t getSectorsPerCluster() const override { return 0; }
  std::uint32_t getSectorsPerFat() const override { return 0; }
  std::uint32_t getFatCount() const override { return 0; }
  std::uint32_t getRootEntryCount() const override { return 0; }
  std::uint32_t getReservedSectors() const override { return 0; }
  std::uint32_t getFileSystemType() const override { return 0; }
  std::uint32_t getPartitionType() const override { return 0; }
  std::shared_ptr<rio_dir> openRootDirectory() override { return nullptr; }
  PartitionId getIdentifier() const override { return nullptr; }
  // Stays empty for a copied partition too, since offline_partition_info doesn't override it.
  PartitionId getOriginIdentifier() const override { return nullptr; }
  Common::Guid getPartitionGuid() const override { return {}; }
  Common::Guid getSecondGuid() const override { return {}; }
  Common::Guid getTypeGuid() const override { return {}; }
  std::string getSerialNumber() const override { return {}; }
  Common::WString getLabel() const override { return {}; }
  Common::WString getLinuxDeviceName() const override { return {}; }
  Common::WString getSecondName() const override { return {}; }
  std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() override { return nullptr; }
  Common::WString getStrId() const override { return {}; }
  bool getEngineFlag131() const override { return false; }
  bool getEngineFlag2() const override { return false; }
  bool getEngineFlag76() const override { return false; }
  bool getEngineFlag334() const override { return false; }
  std::uint64_t getEngineValue102() const override { return 0; }
  std::vector<LocationPtr> getLocations() const override { return {}; }
  // Drops the label and returns an empty error, not unsupportedError as transferSectors does. A
  // family that can store labels must override this, or the caller won't learn that nothing was
  // written.
  Common::Error setLabel(const Common::WString&) override { return {}; }
  // Not 0 like the other numbers, so sizes can still be worked out: 8 sectors make 4,096 bytes.
  std::uint32_t getBytesPerSector() const override { return 512; }
};

// Gives no default for the number, size, computer, partitions or identifier of a disk;
// offline_disk_info defines these itself.
class disk_info_base : public disk_info {
 public:
  std::uint32_t getBiosNumber() const override { return 0; }
  Common::Guid getDiskGuid() const override { return {}; }
  std::uint32_t getEngineValue261() const override { return 0; }
  Common::Error transferSectors(IoOp, std::uint64_t, void*, std::uint64_t) override { return unsupportedError(); }
  // Leaves the argument as it was, so the caller must fill it in beforehand if it reads it
  // afterwards.
  void getGeometry(Geometry&) const override {}
  Common::Error applyBootExtension(const DiskPtr&, std::uint64_t, void*) override { return unsupportedError(); }
  LocationPtr findLocationContaining(std::uint64_t) const override { return nullptr; }
  DiskId getRelatedIdentifier() const override { return nullptr; }
  // An empty pit equals none, not even another empty one, so a disk with this default is never
  // found in a list of pits.
  PitId getPitIdentifier() const override { return nullptr; }
  std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() override { return nullptr; }
  std::uint8_t getEngineValue271() const override { return 0; }
  std::uint8_t getEngineValue270() const override { return 0; }
  Common::WString getStrId() const override { return {}; }
  std::uint32_t getEngineValue245() const override { return 0; }
  std::uint8_t getEngineValue246() const override { return 0; }
  std::uint8_t getEngineValue247() const override { return 0; }
  std::uint8_t getEngineValue248() const override { return 0; }
  std::string getEngineText240() const override { return {}; }
};

class computer_info_base : public computer_info {
 public:
  bool isArchive() const override { return false; }
  // A computer that is neither local nor flagged here is described in the trace as an archive,
  // even though isArchive() above is false by default.
  bool getEngineFlag7() const override { return false; }
  bool isOffline() const override { return false; }
  // With 0, describeDisk includes the BIOS number in its text, so a family that keeps this default
  // gets that number traced.
  std::uint32_t getEngineValue209() const override { return 0; }
  Common::Error findPartitionOfFileObject(file_object&, PartitionPtr&) const override { return unsupportedError(); }
  Common::Guid getComputerGuid() const override { return {}; }
  std::string getName() const override { return {}; }
  // Both output views are left untouched on this failure.
  Common::Error findByStrId(const Common::WString&, PartitionPtr&, DiskPtr&) const override {
    return unsupportedError();
  }
  LocationPtr locateFileObject(file_object&) const override { return nullptr; }
  std::uint64_t getEngineValue198() const override { return 0; }
};

// Saving, restoring and batching do nothing here, so callers may make these calls in pairs without
// asking which family they have. The computers themselves have no default.
class computers_workspace_base : public computers_workspace {
 public:
  bool canUndo() const override { return false; }
  void saveSelection() override {}
  void restoreSelection() override {}
  void setEngineFlag187() override {}
  void batchNotifications(bool) override {}
  bool getEngineFlag368() const override { return false; }
};

}  // namespace kel
