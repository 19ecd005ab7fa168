/*
 * Collects the disks of the partition pairs, both as they are and as they were, and settles a BIOS
 * number for each that belongs to a computer. build() has to run before any lookup, and its order
 * matters: the records are gathered, sorted by disk number, and only then are the gaps filled, so
 * that free numbers go out in disk order. Lookups go through find() and answer 0 or null for a
 * disk that has no record.
 */
#include "boot/linux_mapping/disk_numbers_mapper.h"

#include <algorithm>

#include "boot/detection/efi_loaders.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "boot/views/walkers.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using kel::DiskPtr;

class DiskNumbersMapperImpl final : public DiskNumbersMapper {
 public:
  void build(const PartitionPairs& pairs) {
    for (const auto& pair : pairs) {
      const DiskPtr disk = pair.first->getDisk();
      const DiskRecord* known = find(disk);
      // Read before addDisk(), whose push_back may move the records that `known` points into. A
      // known disk also spares another search for loaders.
      const bool isUefi = known ? known->isUefi : disk && startsByUefi(*disk);
      addDisk(disk, isUefi);
      addDisk(pair.second->getDisk(), isUefi);  // a copy has no files to tell by
    }
    std::ranges::stable_sort(disks_, {}, [](const DiskRecord& record) { return record.disk->getNumber(); });
    assignMissingBiosNumbers();
  }

  std::uint32_t biosNumber(const DiskPtr& disk, bool& assigned) const override {
    const DiskRecord* record = find(disk);
    if (!record) return 0;
    assigned = record->assigned;
    return record->biosNumber;
  }

  // The record only tells how the disk starts. The nodes come from the disk passed in, so a former
  // copy gives its former layout.
  UefiLocationSet uefiPartitions(const DiskPtr& disk) const override {
    const DiskRecord* record = find(disk);
    return record && record->isUefi ? collectUefiPartitions(*disk) : nullptr;
  }

 private:
  struct DiskRecord {
    DiskPtr disk;
    kel::ComputerPtr computer;
    std::uint32_t biosNumber;
    bool isUefi;
    bool assigned = false;
  };

  const DiskRecord* find(const DiskPtr& disk) const {
    const auto record = std::ranges::find_if(
        disks_, [&](const DiskRecord& each) { return kel::samePartitionLocation(each.disk, disk); });
    return record == disks_.end() ? nullptr : &*record;
  }

  Common::Error addDisk(const DiskPtr& disk, bool isUefi) {
    const kel::ComputerPtr computer = disk ? disk->getComputer() : nullptr;
    if (!computer) return Common::ErrorRecord::create(RetargetError::diskWithoutComputer);
    // A disk that starts by UEFI is entered with 0, so assignMissingBiosNumbers() gives it a
    // number even if it has one.
    if (!find(disk)) disks_.push_back({disk, computer, isUefi ? 0 : disk->getBiosNumber(), isUefi});
    return {};
  }

  void assignMissingBiosNumbers() {
    // A number is stored as soon as it is given, and so is taken for the disks that follow. If one
    // disk has firstBiosDisk and two more of that computer have 0, they get firstBiosDisk + 1 and
    // + 2. Another computer starts at firstBiosDisk again.
    for (DiskRecord& record : disks_) {
      if (record.biosNumber >= kel::firstBiosDisk) continue;
      std::uint32_t number = kel::firstBiosDisk;
      const auto hasIt = [&](const DiskRecord& other) {
        return other.biosNumber == number && kel::sameComputer(other.computer, record.computer);
      };
      while (std::ranges::any_of(disks_, hasIt)) ++number;
      if (!record.isUefi) {
        kel::traceFailure(makeError(
            RetargetError::noBiosNumber, Text::biosNumberAssigned,
            {Common::toUtf8(record.disk->getStrId()), std::to_string(record.biosNumber), std::to_string(number)}));
      }
      record.biosNumber = number;
      record.assigned = true;
    }
  }

  std::vector<DiskRecord> disks_;
};

}  // namespace

bool startsByUefi(const kel::disk_info& disk) {
  return nullptr != kel::findFirst(disk.getPartitions(), [](const kel::PartitionPtr& each) {
           return kel::isEfiSystemPartition(*each) && !kel::findEfiLoaders(*each).empty();
         });
}

UefiLocationSet collectUefiPartitions(const kel::disk_info& disk) {
  const auto nodes = std::make_shared<std::set<UefiLocationParameters>>();
  for (const kel::PartitionPtr& each : kel::all(disk.getPartitions())) {
    nodes->insert({each->getNumber(0), each->getStartSector(), each->getSectorCount(), each->getPartitionGuid()});
  }
  // Null rather than an empty set, because locationOfPartition() takes any set as the sign of a
  // UEFI disk.
  return nodes->empty() ? nullptr : nodes;
}

std::shared_ptr<DiskNumbersMapper> DiskNumbersMapper::create(const PartitionPairs& pairs) {
  const auto mapper = std::make_shared<DiskNumbersMapperImpl>();
  mapper->build(pairs);
  return mapper;
}

}  // namespace RestoreAnywhere
