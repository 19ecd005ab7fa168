// A partition of the engine's model, seen as a view.
#pragma once

#include <optional>

#include "boot/views/view_bases.h"

namespace kel {

class EngineLook;

class lu1_partition_info : public partition_info_base {
 public:
  explicit lu1_partition_info(std::uint32_t id) : id_(id) {}
  /// Applies the label that was set.
  ~lu1_partition_info() override;

  std::uint64_t getStartSector() const override;
  std::uint64_t getSectorCount() const override;
  std::uint32_t getNumber(std::uint32_t scheme) const override;
  std::uint8_t getDriveLetter(std::uint32_t letterSet) const override;
  std::uint8_t getLiveDriveLetter() const override;
  DiskPtr getDisk() const override;
  Common::Error transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) override;
  std::uint32_t getSectorsPerCluster() const override;
  std::uint32_t getSectorsPerFat() const override;
  std::uint32_t getFatCount() const override;
  std::uint32_t getRootEntryCount() const override;
  std::uint32_t getReservedSectors() const override;
  std::uint32_t getFileSystemType() const override;
  std::uint32_t getPartitionType() const override;
  std::shared_ptr<rio_dir> openRootDirectory() override;
  std::shared_ptr<rio_dir> openRootForChanges(Common::Error& why) override;
  PartitionId getIdentifier() const override;
  PartitionId getOriginIdentifier() const override;
  Common::Guid getPartitionGuid() const override;
  Common::Guid getSecondGuid() const override;
  Common::Guid getTypeGuid() const override;
  Common::WString getPartitionName() const override;
  std::string getSerialNumber() const override;
  Common::WString getLabel() const override;
  Common::WString getLinuxDeviceName() const override;
  Common::WString getSecondName() const override;
  std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() override;
  Common::WString getStrId() const override;
  bool getEngineFlag131() const override;
  bool getEngineFlag2() const override;
  bool getEngineFlag76() const override;
  bool getEngineFlag334() const override;
  std::uint64_t getEngineValue102() const override;
  std::vector<LocationPtr> getLocations() const override;
  Common::Error setLabel(const Common::WString& label) override;
  std::uint32_t getBytesPerSector() const override;

 protected:
  EngineLook look() const;

  const std::uint32_t id_;

 private:
  std::optional<Common::WString> pendingLabel_;
};

/// A volume of a dynamic disk: it stands where its first extent does.
class lu1_dynamic_partition_info final : public lu1_partition_info {
 public:
  using lu1_partition_info::lu1_partition_info;

  std::uint64_t getStartSector() const override;
  DiskPtr getDisk() const override;
  Common::Guid getPartitionGuid() const override;
  std::vector<LocationPtr> getLocations() const override;
};

/// Whether the item lies on disks that the dynamic-disk type covers.
bool isDynamicVolume(std::uint32_t id);

}  // namespace kel
