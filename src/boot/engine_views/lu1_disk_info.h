// A disk of the engine's model, seen as a view.
#pragma once

#include "boot/views/view_bases.h"

namespace kel {

class EngineLook;

class lu1_disk_info : public disk_info_base {
 public:
  explicit lu1_disk_info(std::uint32_t number) : number_(number) {}

  std::uint64_t getSectorCount() const override;
  std::uint32_t getNumber() const override;
  std::uint32_t getBiosNumber() const override;
  Common::Guid getDiskGuid() const override;
  std::uint32_t getEngineValue261() const override;
  ComputerPtr getComputer() const override;
  IteratorPtr<partition_info> getPartitions() const override;
  /// A write locks the disk while it lasts.
  Common::Error transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) override;
  std::uint32_t getSectorSize() const override;
  void getGeometry(Geometry& geometry) const override;
  Common::Error applyBootExtension(const DiskPtr& source, std::uint64_t loaderSector, void* buffer) override;
  PartitionPtr findPartitionContaining(std::uint64_t sector) const override;
  LocationPtr findLocationContaining(std::uint64_t sector) const override;
  DiskId getIdentifier() const override;
  DiskId getRelatedIdentifier() const override;
  PitId getPitIdentifier() const override;
  std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() override;
  std::uint8_t getEngineValue271() const override;
  std::uint8_t getEngineValue270() const override;
  std::uint32_t getEngineValue266() const override;
  Common::WString getStrId() const override;
  bool isBuiltIn() const override;
  std::uint32_t getEngineValue245() const override;
  std::uint8_t getEngineValue246() const override;
  std::uint8_t getEngineValue247() const override;
  std::uint8_t getEngineValue248() const override;

 protected:
  EngineLook look() const;

 private:
  const std::uint32_t number_;
};

/// The pseudo-disk that carries dynamic volumes. It has no sectors of its own.
class lu1_dynamic_disk_info final : public lu1_disk_info {
 public:
  using lu1_disk_info::lu1_disk_info;

  std::uint32_t getBiosNumber() const override { return 0; }
  Common::Guid getDiskGuid() const override { return {}; }
  Common::Error applyBootExtension(const DiskPtr&, std::uint64_t, void*) override { return unsupportedError(); }
  PartitionPtr findPartitionContaining(std::uint64_t) const override { return nullptr; }
  std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() override { return nullptr; }
  std::string getEngineText240() const override;
};

}  // namespace kel
