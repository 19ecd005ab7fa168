#include "boot/windows/dos_device_processor.h"

#include "boot/windows/mounted_device_records.h"

namespace kel {
namespace {

using SignatureRecord = reg_mounted_nt_signature_device_struct;
using GuidRecord = reg_mounted_guid_device_struct;

/// False for a partition that this form can't name.
bool describe(const partition_info& partition, SignatureRecord& record) {
  const DiskPtr disk = partition.getDisk();
  if (!disk || disk->getEngineValue261() == 0) return false;
  record.signature = disk->getEngineValue261();
  record.offset = partition.getStartSector() * disk->getSectorSize();
  return true;
}

bool describe(const partition_info& partition, GuidRecord& record) {
  record.guid = partition.getPartitionGuid();
  return !record.guid.isZero();
}

void write(Fdisk::RegValue& value, const SignatureRecord& record) { writeNtSignatureRecord(value, record); }
void write(Fdisk::RegValue& value, const GuidRecord& record) { writeGuidRecord(value, record); }

template <class Record>
class IoDosDeviceProcessor final : public DosDeviceKeyProcessor {
 public:
  IoDosDeviceProcessor(const Record& record, Fdisk::RegValue& value) : record_(record), value_(value) {}

  PartitionPtr findPartition(const ComputerSlice& slice, const DiskPtr& ownDisk) const override {
    std::vector<DiskPtr> disks = all(slice.getDisks());
    std::stable_partition(disks.begin(), disks.end(),
                          [&](const DiskPtr& disk) { return samePartitionLocation(disk, ownDisk); });
    for (const DiskPtr& disk : disks) {
      const auto isNamed = [this](const PartitionPtr& partition) { return names(*partition); };
      if (PartitionPtr partition = findFirst(disk->getPartitions(), isNamed)) return partition;
    }
    return nullptr;
  }

  bool names(const partition_info& partition) const override {
    Record record{};
    return describe(partition, record) && std::memcmp(&record, &record_, sizeof record) == 0;
  }

  bool writePartition(const partition_info& partition) override { return updateFromPartition(partition); }

  /// Writes the value if that changes the record.
  bool updateFromPartition(const partition_info& partition) {
    Record record{};
    if (names(partition) || !describe(partition, record)) return false;
    write(value_, record);
    record_ = record;
    return true;
  }

 private:
  Record record_;
  Fdisk::RegValue& value_;
};

template <class Record>
DosDeviceProcessorPtr bindRecord(const Record& record, Fdisk::RegValue& value) {
  return std::make_unique<IoDosDeviceProcessor<Record>>(record, value);
}

}  // namespace

DosDeviceProcessorPtr makeNtSignatureProcessor(Fdisk::RegValue& value) {
  SignatureRecord record{};
  return readNtSignatureRecord(value, record) ? bindRecord(record, value) : nullptr;
}

DosDeviceProcessorPtr makeGuidProcessor(Fdisk::RegValue& value) {
  GuidRecord record;
  return readGuidRecord(value, record) && record.prefix == GuidRecord::dmioPrefix ? bindRecord(record, value) : nullptr;
}

DosDeviceProcessorPtr makeDosDeviceProcessor(Fdisk::RegValue& value) {
  DosDeviceProcessorPtr processor = makeNtSignatureProcessor(value);
  return processor ? std::move(processor) : makeGuidProcessor(value);
}

DosDeviceProcessorPtr newNtSignatureProcessor(Fdisk::RegValue& value) { return bindRecord(SignatureRecord{}, value); }
DosDeviceProcessorPtr newGuidProcessor(Fdisk::RegValue& value) { return bindRecord(GuidRecord{}, value); }

DosDeviceProcessorPtr makeProcessorForPartition(const partition_info& partition, Fdisk::RegValue& value) {
  return partition.getPartitionGuid().isZero() ? newNtSignatureProcessor(value) : newGuidProcessor(value);
}

}  // namespace kel
