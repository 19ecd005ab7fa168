#include "boot/firmware/firmware_entries.h"

#include "boot/files/files.h"
#include "boot/files/texts.h"
#include "platform/uefi/boot_entries.h"
#include "platform/uefi/boot_order.h"
#include "platform/windows/layer.h"

namespace kel {
namespace {

using Common::ByteView;
using Common::Error;
using Common::WString;

std::optional<FirmwareEntry> describe(Uefi::BootEntry& variable) {
  std::shared_ptr<Uefi::LoadOptions> options;
  FirmwareEntry entry{.number = variable.number()};
  if (variable.getLoadOptions(options).failed() || options->getPartitionNumber(entry.partitionNumber).failed() ||
      options->getPartitionStart(entry.start).failed() || options->getPartitionSize(entry.size).failed()) {
    return std::nullopt;
  }
  entry.description = options->getDescription();
  std::ignore = options->getFilePath(entry.loaderPath);
  if (Common::Guid guid; options->getGptSignature(guid).ok()) entry.partitionGuid = guid;
  if (std::uint32_t signature = 0; options->getMbrSignature(signature).ok()) entry.diskSignature = signature;
  return entry;
}

Error saveNewEntry(const partition_info& esp, const WString& loaderPath, const WString& description,
                   Uefi::BootOrder& order, Uefi::BootEntryPtr& entry) {
  std::shared_ptr<Uefi::LoadOptions> options;
  if (Error error = makeLoadOptions(esp, options); error.failed()) return error;
  options->setFilePath(loaderPath);
  options->setDescription(description);
  Error error = order.createEntry(entry);
  if (error.ok()) error = entry->setLoadOptions(*options);
  return error.ok() ? entry->save() : error;
}

Uefi::BootOrder::Position findPlaceInOrder(const Uefi::BootOrder& order, const computer_info& computer) {
  const std::vector<PartitionPtr> partitions = partitionsOf(computer);
  auto place = order.begin();
  for (auto each = order.begin(); each != order.end(); ++each) {
    const auto entry = describe(**each);
    const auto isNamed = [&](const PartitionPtr& partition) { return entry->names(*partition); };
    if (entry && std::ranges::any_of(partitions, isNamed)) place = std::next(each);
  }
  return place;
}

Repair addEntry(const partition_info& esp, const WString& loaderPath, const WString& description) {
  std::shared_ptr<Uefi::BootOrder> order;
  if (Error error = Uefi::BootOrder::create(order); error.failed()) return {error};
  Uefi::BootEntryPtr entry;
  for (const FirmwareEntry& known : listFirmwareEntries()) {
    // Some firmware spells all paths in upper case.
    if (!known.names(esp) || !wstringEqualsNoCase(known.loaderPath, loaderPath)) continue;
    if (std::ranges::count(*order, known.number, &Uefi::BootEntry::number) != 0) return {};
    if (!entry) entry = std::make_shared<Uefi::BootEntry>(known.number);
  }
  const bool isNew = !entry;
  if (isNew) {
    if (Error error = saveNewEntry(esp, loaderPath, description, *order, entry); error.failed()) return {error};
  }
  const Error error = order->insert(findPlaceInOrder(*order, *esp.getDisk()->getComputer()), entry);
  return {error, isNew || error.ok()};
}

/// Takes a text and its NUL off the front. Empty when no NUL ends it.
std::string_view takeString(std::string_view& strings) {
  const std::size_t end = strings.find('\0');
  const std::string_view text = end == strings.npos ? std::string_view() : strings.substr(0, end);
  strings.remove_prefix(std::min(text.size() + 1, strings.size()));
  return text;
}

/// The slot of a logical partition counts in a table of its own.
std::uint32_t numberForFirmware(const partition_info& partition) {
  const std::uint32_t number = partition.getNumber(0);
  const bool isKnown = number != 0 && number != noPartitionNumber;
  return isKnown ? number : static_cast<std::uint32_t>(partition.getEngineValue102() + 1);
}

}  // namespace

Error makeLoadOptions(const partition_info& partition, std::shared_ptr<Uefi::LoadOptions>& options) {
  if (!options) options = Uefi::LoadOptions::create();
  const DiskPtr disk = partition.getDisk();
  const std::uint32_t scheme = disk ? disk->getEngineValue266() : 0;
  if (scheme == Scheme::mbr) {
    options->setMbrSignature(disk->getEngineValue261());
  } else if (scheme == Scheme::gpt) {
    if (partition.getPartitionGuid().isZero()) return bootError(BootError::noLoadOptions);
    options->setGptSignature(partition.getPartitionGuid());
  } else {
    return bootError(BootError::noLoadOptions, bootError(BootError::unknownScheme));
  }
  options->setPartitionNumber(numberForFirmware(partition));
  options->setPartitionStart(partition.getStartSector());
  options->setPartitionSize(partition.getSectorCount());
  return {};
}

bool FirmwareEntry::names(const partition_info& partition) const {
  if (partitionGuid) return !partitionGuid->isZero() && partitionGuid == partition.getPartitionGuid();
  const DiskPtr disk = partition.getDisk();
  return disk && disk->getEngineValue266() == Scheme::mbr && diskSignature == disk->getEngineValue261() &&
         partitionNumber == numberForFirmware(partition);
}

std::vector<FirmwareEntry> listFirmwareEntries() {
  std::vector<FirmwareEntry> entries;
  Uefi::BootEntriesEnumerator variables;
  if (variables.refresh().failed()) return entries;
  for (const Uefi::BootEntryPtr& variable : variables) {
    if (auto entry = describe(*variable)) entries.push_back(std::move(*entry));
  }
  return entries;
}

bool isNamedByFirmware(const partition_info& partition) {
  return std::ranges::any_of(listFirmwareEntries(), [&](const FirmwareEntry& entry) { return entry.names(partition); });
}

bool belongsToFirmware(const DiskPtr& disk) {
  const ComputerPtr computer = disk ? disk->getComputer() : nullptr;
  return computer && computer->isLocal() && computer->getEngineValue209() == 1 && disk->isBuiltIn();
}

Repair createUefiBootEntry(const PartitionPtr& esp, const WString& loaderPath, const WString& description) {
  if (!belongsToFirmware(esp->getDisk()) || !isNonHpFirmware()) return {};
  const auto root = esp->openRootDirectory();
  if (!root || !canOpenFile(*root, loaderPath.c_str())) return {bootError(BootError::notOpened)};
  Repair repair = addEntry(*esp, loaderPath, description);
  if (repair.error.failed()) repair.error = bootError(BootError::bootEntryNotWritten, repair.error);
  return repair;
}

WString readBiosVendor() {
  constexpr std::size_t lengthAt = 4, tableAt = 8;
  constexpr std::size_t vendorAt = 4;  // in the structure of type 0: the number of a string
  const std::vector<std::byte> bytes = Windows::LayerNT::instance().GetSystemFirmwareTable();
  const ByteView table = ByteView(bytes).part(tableAt, ByteView(bytes).at<std::uint32_t>(lengthAt).value_or(0));

  // A structure has a type, the length of its fixed part, and behind that strings up to two NULs.
  std::string_view rest(reinterpret_cast<const char*>(table.bytes().data()), table.size());
  while (rest.size() > vendorAt) {
    const std::size_t length = static_cast<std::uint8_t>(rest[1]);
    const std::size_t end = rest.find(std::string_view("\0\0", 2), length);
    if (end == rest.npos) break;
    if (rest[0] == 0) {
      std::string_view strings = rest.substr(length, end + 1 - length), vendor;
      for (unsigned number = static_cast<std::uint8_t>(rest[vendorAt]); number > 0; --number) {
        vendor = takeString(strings);
        if (vendor.empty()) break;
      }
      return widenBytes(vendor);
    }
    rest.remove_prefix(end + 2);
  }
  return {};
}

bool isNonHpFirmware() { return readBiosVendor() != u"Hewlett-Packard"; }

}  // namespace kel
