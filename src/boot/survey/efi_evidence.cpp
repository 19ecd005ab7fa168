// Tells EFI system partitions from other FAT volumes, and asks the firmware about them.
#include "boot/detection/efi_loaders.h"
#include "boot/detection/windows_files.h"
#include "boot/firmware/firmware_entries.h"
#include "boot/survey/evidence_sources.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"

namespace kel {
namespace {

constexpr std::uint8_t efiSystemType = 0xEF;

bool isNamedAs(const KnownAs& known, const FirmwareEntry& entry) {
  return entry.partitionGuid ? known.guid == entry.partitionGuid : known.signature == entry.diskSignature;
}

/// Most EFI system partitions begin and end at the same sectors: the place alone proves nothing.
bool fits(const Evidence& evidence, const PartitionPtr& find, const FirmwareEntry& entry) {
  const DiskPtr disk = find->getDisk();
  if (!belongsToFirmware(disk) || find->getStartSector() != entry.start) return false;
  if (const auto known = evidence.knownAs(find)) return isNamedAs(*known, entry);
  if (!entry.partitionGuid) return entry.diskSignature == disk->getEngineValue261();
  return find->getSectorCount() == entry.size && holdsFile(*find, entry.loaderPath);
}

void setEfiSystemType(FormerEntry& entry) {
  if (entry.gptType != Fdisk::GptType::efiSystem) entry.gptAttributes = 0;
  entry.gptType = Fdisk::GptType::efiSystem;
  entry.mbrType = efiSystemType;
}

void takeEntry(Evidence& evidence, const FirmwareEntry& entry) {
  const auto isNamed = [&](const PartitionPtr& each) { return !evidence.isFind(each) && entry.names(*each); };
  if (findFirst(iterate(partitionsOf(*evidence.computer())), isNamed)) return;
  std::vector<PartitionPtr> finds = evidence.finds();
  std::erase_if(finds, [&](const PartitionPtr& find) { return !fits(evidence, find, entry); });
  if (finds.size() != 1) return;
  const PartitionPtr& find = finds.front();
  evidence.claim(find, {.guid = entry.partitionGuid, .number = entry.partitionNumber});
  // What the firmware starts there makes it one, also where nobody here knows that loader.
  if (find->getFileSystemType() != resizer::FSType::ntfs && holdsFile(*find, entry.loaderPath)) {
    setEfiSystemType(evidence.entryOf(find));
  }
}

}  // namespace

void surveyEfiSystemPartitions(Evidence& evidence) {
  for (const PartitionPtr& find : evidence.finds()) {
    if (!findEfiLoaders(*find).empty()) setEfiSystemType(evidence.entryOf(find));
  }
  for (const FirmwareEntry& entry : listFirmwareEntries()) takeEntry(evidence, entry);
}

}  // namespace kel
