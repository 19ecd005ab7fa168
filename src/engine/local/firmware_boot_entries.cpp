/*
 * Reads the firmware's boot entries that point at a partition into plain records, and creates them
 * again for a partition that may lie elsewhere. Both directions start from
 * makePartitionDevicePath(), which describes the partition as load options: reading searches the
 * existing entries with them, restoring gives them to a new entry before the record is written
 * into it. A step's failure becomes the cause of one common error. Where the boot order can't be
 * read, both succeed without touching the firmware.
 */
#include "engine/local/firmware_boot_entries.h"

#include "common/catalogue.h"
#include "engine/model/computer.h"
#include "platform/uefi/boot_entries.h"
#include "platform/uefi/boot_order.h"
#include "texts/firmware.h"

using Common::Error;
using Common::ErrorRecord;
using Options = std::shared_ptr<Uefi::LoadOptions>;

static Error failure(const Error& cause = {}, Common::Site site = {}) {
  return ErrorRecord::createWide(firmwareEntriesFailed, catalogueTexts[Text::firmwareEntriesFailed], site)
      .setCause(cause);
}

Error makePartitionDevicePath(const holder& partition, Options& options) {
  if (!options) options = Uefi::LoadOptions::create();
  const stddisk* disk = partition.getDisk();
  const std::uint32_t style = disk ? disk->getLayoutStyle() : 0;
  if (style == Uefi::PartitionStyle::mbr) {
    options->setMbrSignature(disk->getSignature());
  } else if (style == Uefi::PartitionStyle::gpt) {
    if (!partition.getGuid()) return ErrorRecord::create(partitionHasNoGuid);
    options->setGptSignature(*partition.getGuid());
  } else {
    return failure();
  }
  // The index of a logical partition counts in a table of its own.
  const std::uint32_t number = partition.getNumber(0);
  // Without a number the zero-based index serves: entryIndex 2 gives partition number 3.
  options->setPartitionNumber(number == noPartitionNumber ? partition.entryIndex + 1 : number);
  options->setPartitionStart(partition.first);
  options->setPartitionSize(partition.count);
  return {};
}

Error readBootEntryRecord(Uefi::BootEntry& entry, FirmwareBootEntryRecord& record) {
  Options options;
  // Filled apart and moved out at the end, so the caller's record stays as it was when a step
  // fails.
  FirmwareBootEntryRecord read;
  Error error = entry.getLoadOptions(options);
  if (error.ok()) error = options->getFilePath(read.loaderPath);
  if (error.ok()) error = entry.getOptionalData(read.optionalData);
  if (error.failed()) return failure(error);
  read.description = options->getDescription();
  record = std::move(read);
  return {};
}

Error writeBootEntryRecord(const FirmwareBootEntryRecord& record, Uefi::BootEntry& entry) {
  Options options;
  Error error = entry.getLoadOptions(options);
  // An empty description or loader path is refused too, though no step has failed by then.
  if (error.failed() || record.description.empty() || record.loaderPath.empty()) return failure(error);
  options->setDescription(record.description);
  options->setFilePath(record.loaderPath);
  if (!record.optionalData.empty()) error = entry.setOptionalData(record.optionalData);
  return error.ok() ? error : failure(error);
}

Error local_computer::getFirmwareBootEntries(holder& partition, std::vector<FirmwareBootEntryRecord>& entries) {
  if (!Uefi::isFirmwareBootOrderReadable()) {
    entries.clear();
    return {};
  }
  Options place;
  std::vector<Uefi::BootEntryPtr> found;
  Error error = makePartitionDevicePath(partition, place);
  if (error.ok()) error = Uefi::findBootEntries(*place, found);
  if (error.failed()) return failure(error);
  for (const Uefi::BootEntryPtr& entry : found) {
    FirmwareBootEntryRecord record;
    // Already wrapped by readBootEntryRecord(), so it is returned as it is. Records read before it
    // stay in entries.
    if (error = readBootEntryRecord(*entry, record); error.failed()) return error;
    entries.push_back(std::move(record));
  }
  return {};
}

static Error createBootEntry(const holder& partition, const FirmwareBootEntryRecord& record) {
  Options place;
  Uefi::BootEntryPtr entry;
  Error error = makePartitionDevicePath(partition, place);
  if (error.ok()) error = Uefi::BootEntriesEnumerator().createEntry(entry);
  // The options must be set first, as writeBootEntryRecord() fetches them from the entry to fill
  // in description and path. save() comes last, when the entry is complete.
  if (error.ok()) error = entry->setLoadOptions(*place);
  if (error.ok()) error = writeBootEntryRecord(record, *entry);
  if (error.ok()) error = entry->save();
  return error.ok() ? error : failure(error);
}

Error local_computer::restoreFirmwareBootEntries(holder& partition,
                                                 const std::vector<FirmwareBootEntryRecord>& entries) {
  if (!Uefi::isFirmwareBootOrderReadable()) return {};
  std::vector<FirmwareBootEntryRecord> present;
  if (Error error = getFirmwareBootEntries(partition, present); error.failed()) return error;
  // With A present and A, A, B wanted, the first A uses up the present one; the second A and B are
  // created. Entries made before a failure stay.
  for (const FirmwareBootEntryRecord& record : entries) {
    // One entry answers for one record only.
    if (const auto found = std::ranges::find(present, record); found != present.end()) {
      present.erase(found);
    } else if (Error error = createBootEntry(partition, record); error.failed()) {
      return error;
    }
  }
  return {};
}
