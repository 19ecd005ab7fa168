// A computer of the engine's model, seen as a view.
#pragma once

#include "boot/views/view_bases.h"

namespace kel {

class EngineLook;

class lu1_computer_info final : public computer_info_base {
 public:
  explicit lu1_computer_info(std::uint32_t number) : number_(number) {}

  IteratorPtr<disk_info> getDisksFiltered(const PitId& filter) const override;
  bool isLocal() const override;
  bool isArchive() const override;
  bool getEngineFlag7() const override;
  std::uint32_t getEngineValue209() const override;
  Common::Error findPartitionOfFileObject(file_object& object, PartitionPtr& partition) const override;
  Common::Error findPartitionByLetterInSet(const PitId& filter, std::uint8_t letter, std::uint32_t letterSet,
                                           PartitionPtr& partition) const override;
  Common::Guid getComputerGuid() const override;
  std::string getName() const override;
  Common::Error findByStrId(const Common::WString& strId, PartitionPtr& partition, DiskPtr& disk) const override;
  /// Why it found none goes to the trace.
  LocationPtr locateFileObject(file_object& object) const override;
  ComputerId getIdentifier() const override;
  std::uint64_t getEngineValue198() const override;

 private:
  EngineLook look() const;

  const std::uint32_t number_;
};

}  // namespace kel
