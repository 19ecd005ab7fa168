// Views whose values a test sets by hand, over a disk image where it needs sectors.
#pragma once

#include <functional>
#include <map>

#include "boot/views/view_bases.h"
#include "support/disk_image.h"
#include "support/memory_dir.h"

// Each is owned by the one above it, so the workspace must outlive them all.
struct MadeDisk;
struct MadeComputer;

struct MadePartition : kel::partition_info_base {
  MadeDisk* disk = nullptr;
  kel::PartitionId identifier, origin;
  std::uint64_t start = 0, count = 0;
  std::uint32_t number = 0;  // in every scheme; its slot is one less
  std::uint32_t fileSystem = 0, type = 0;
  bool isActive = false;
  Common::Guid guid, typeGuid;
  std::string serial;
  Common::WString label;
  std::map<std::uint32_t, std::uint8_t> letters;  // by letter set
  std::shared_ptr<MemoryDir> files = std::make_shared<MemoryDir>();
  /// Where it is set, in place of the files above.
  std::function<std::shared_ptr<rio_dir>()> openRoot;

  std::uint64_t getStartSector() const override { return start; }
  std::uint64_t getSectorCount() const override { return count; }
  std::uint32_t getNumber(std::uint32_t scheme) const override { return scheme < kel::numberingSchemes ? number : 0; }
  std::uint8_t getDriveLetter(std::uint32_t letterSet) const override;
  kel::DiskPtr getDisk() const override;
  Common::Error transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t sectors) override;
  std::uint32_t getFileSystemType() const override { return fileSystem; }
  std::uint32_t getPartitionType() const override { return type; }
  std::shared_ptr<rio_dir> openRootDirectory() override { return openRoot ? openRoot() : files; }
  kel::PartitionId getIdentifier() const override { return identifier; }
  kel::PartitionId getOriginIdentifier() const override { return origin; }
  Common::Guid getPartitionGuid() const override { return guid; }
  Common::Guid getTypeGuid() const override { return typeGuid; }
  std::string getSerialNumber() const override { return serial; }
  Common::WString getLabel() const override { return label; }
  std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() override;
  bool getEngineFlag131() const override;
  bool getEngineFlag2() const override { return isActive; }
  std::uint64_t getEngineValue102() const override { return number - 1; }
  std::vector<kel::LocationPtr> getLocations() const override;
  std::uint32_t getBytesPerSector() const override;
};

struct MadeDisk : kel::disk_info_base, std::enable_shared_from_this<MadeDisk> {
  MadeComputer* computer = nullptr;
  kel::DiskId identifier, related;
  kel::PitId pit;
  std::uint32_t number = 0, biosNumber = 0, scheme = kel::Scheme::mbr, signature = 0, sectorSize = 512;
  Common::Guid guid;
  bool builtIn = true;
  Fdisk::SimpleDisk* sectors = nullptr;
  std::vector<std::shared_ptr<MadePartition>> partitions;

  /// It gets the next number and, on GPT, a GUID and the type of basic data.
  std::shared_ptr<MadePartition> add(std::uint64_t start, std::uint64_t count, std::uint32_t fileSystem = 0);

  std::uint64_t getSectorCount() const override { return sectors ? sectors->lastSector() + 1 : 1 << 30; }
  std::uint32_t getNumber() const override { return number; }
  std::uint32_t getBiosNumber() const override { return biosNumber; }
  Common::Guid getDiskGuid() const override { return guid; }
  std::uint32_t getEngineValue261() const override { return signature; }
  kel::ComputerPtr getComputer() const override;
  kel::IteratorPtr<kel::partition_info> getPartitions() const override;
  Common::Error transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) override;
  std::uint32_t getSectorSize() const override { return sectorSize; }
  void getGeometry(Geometry& geometry) const override { geometry = {63, 254, getSectorCount() / (63 * 255)}; }
  kel::LocationPtr findLocationContaining(std::uint64_t sector) const override;
  kel::DiskId getIdentifier() const override { return identifier; }
  kel::DiskId getRelatedIdentifier() const override { return related; }
  kel::PitId getPitIdentifier() const override { return pit; }
  std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() override;
  bool isBuiltIn() const override { return builtIn; }
  std::uint32_t getEngineValue266() const override { return scheme; }
};

struct MadeComputer : kel::computer_info_base, std::enable_shared_from_this<MadeComputer> {
  kel::ComputerId identifier;
  bool archive = false, uefi = false;
  std::vector<std::shared_ptr<MadeDisk>> disks;

  /// It gets the next numbers, and a signature or a GUID.
  std::shared_ptr<MadeDisk> add(std::uint32_t scheme = kel::Scheme::mbr);
  /// With the table that sfdisk reads there and the file systems that blkid sees; their files aren't read.
  std::shared_ptr<MadeDisk> add(DiskImage& image);

  kel::IteratorPtr<kel::disk_info> getDisksFiltered(const kel::PitId& filter) const override;
  bool isLocal() const override { return !archive; }
  bool isArchive() const override { return archive; }
  std::uint32_t getEngineValue209() const override { return uefi; }
  kel::ComputerId getIdentifier() const override { return identifier; }
};

struct MadeWorkspace : kel::computers_workspace_base {
  std::vector<std::shared_ptr<MadeComputer>> computers;

  std::shared_ptr<MadeComputer> add();

  kel::IteratorPtr<kel::computer_info> getComputers() const override;
};

/// From its 36 characters.
Common::Guid guidOf(const std::string& text);
