/*
 * Builds the short names of partitions and disks from engine queries, in the firmware's style, in
 * that of Linux, or as a drive letter. The public functions select a holder or disk where one is
 * given and put the old selection back on return; with 0 they speak of what the engine stands at.
 * Names for a given number take only the number from the caller and still ask the engine for the
 * disk, so the selection must be right.
 */
#include "operations/partition_name.h"

#include <optional>

#include "operations/engine_text.h"
#include "operations/selection_guard.h"

using Processor::String;
namespace Ask = EngineQuery;

namespace LuProcessor {

namespace {

constexpr std::uint64_t namesByDevice = 3;

/// Names hold plain digits, whatever the language.
String digits(std::uint64_t number) { return Processor::fromUtf8(std::to_string(number)); }

/// Selects a holder for the time of a call; 0 leaves the engine where it stands.
class SelectedHolder {
 public:
  explicit SelectedHolder(std::uint32_t id) {
    if (id == 0) return;
    // The guard has to exist before the selection moves, for it gives back the state that it
    // found.
    guard_.emplace();
    lu_api_set(EngineCommand::selectHolderId, id);
  }

 private:
  std::optional<SelectionGuard> guard_;
};

// Both 0 and 0xFFFF stand for a partition without a number.
bool isNumbered(std::uint64_t number) { return number != 0 && number != 0xFFFF; }

String biosName(std::uint64_t number) {
  constexpr std::uint64_t firstHardDisk = 0x80;
  // The firmware counts hard disks from 0x80, so number 0x81 and partition 2 give "d(1)p(2)". A
  // disk that is not a boot disk gets a question mark.
  const String disk = lu_api_get(Ask::isBootDisk) ? digits(lu_api_get(Ask::biosNumber) - firstHardDisk) : String(u"?");
  return u"d(" + disk + u")p(" + digits(number) + u")";
}

/// By the places of the old ATA cables, where the disk has no name of its own.
String guessDiskName() {
  constexpr std::uint64_t atapi = 2, ata = 3;
  const std::uint64_t bus = lu_api_get(Ask::interfaceType);
  if (bus != atapi && bus != ata) return u"sd?";
  const std::uint64_t channel = lu_api_get(Ask::interfaceBus), device = lu_api_get(Ask::interfaceTarget);
  if (lu_api_get(Ask::interfaceHost) != 0 || channel > 1 || device > 1) return u"hd?";
  String name = u"hd";
  // Two devices per channel: channel 1, device 0 gives "hdc". The check above keeps the letter
  // within a to d.
  name.append(static_cast<char16_t>(u'a' + 2 * channel + device));
  return name;
}

// Where names go by device, the engine's own name wins and the number is ignored; getLinuxNameFor
// corrects for that.
String linuxName(std::uint64_t number) {
  if (lu_api_get(Ask::namingStyle) == namesByDevice) {
    if (String name = engineText(Ask::deviceName); !name.isEmpty()) return name;
  }
  if (!isNumbered(number)) return {};
  String name = engineText(Ask::diskDeviceName);
  if (name.isEmpty()) name = guessDiskName();
  // There is always a last character, since guessDiskName never returns an empty text.
  const char16_t last = name[name.length() - 1];
  // A p keeps the partition's number apart from a disk name that ends in a digit: "nvme0n1" with 2
  // gives "nvme0n1p2", "sda" gives "sda2".
  if (last >= u'0' && last <= u'9') name.append(u'p');
  return name + digits(number);
}

}  // namespace

// The default style goes to getPartitionShortName, which calls back only with the Linux style, so
// the two cannot call each other endlessly.
String getPartitionName(PartitionNameStyle style, std::uint32_t holderId) {
  if (style == PartitionNameDefault) return getPartitionShortName(holderId);
  const SelectedHolder selected(holderId);
  const std::uint64_t number = lu_api_get(Ask::shownNumber);
  if (style == PartitionNameLinux) return linuxName(number);
  return style == PartitionNameBios ? getBiosNameFor(static_cast<std::uint32_t>(number)) : String();
}

String getBiosNameFor(std::uint32_t number) { return isNumbered(number) ? biosName(number) : String(); }

String getPartitionShortName(std::uint32_t holderId) {
  const SelectedHolder selected(holderId);
  // The holder is already selected here, so its id need not be passed on.
  if (lu_api_get(Ask::namingStyle) == namesByDevice) return getPartitionName(PartitionNameLinux);
  const std::uint64_t letter = lu_api_get(Ask::letter);
  if (letter >= 'A' && letter <= 'Z') return String(static_cast<char16_t>(letter)) + u":";
  return digits(lu_api_get(Ask::systemNumber)) + u"-" + digits(lu_api_get(Ask::shownNumber));
}

std::uint32_t getLinuxNumber() {
  constexpr std::uint32_t linuxNumbers = 0;
  const SelectionGuard guard;
  lu_api_set(EngineCommand::numberingScheme, linuxNumbers);
  return static_cast<std::uint32_t>(lu_api_get(Ask::shownNumber));
}

String getLinuxNameFor(std::uint32_t number) {
  const Common::WString name = linuxName(number).toWString();
  // Replaces the trailing digits by the wanted number: "sda3" with 2 gives "sda2". If nothing but
  // digits is found, or the name is empty, the search result plus one wraps to 0.
  const std::size_t stem = name.find_last_not_of(u"0123456789") + 1;
  // Digits at the end of a name equal to the disk's own belong to the disk and must stay.
  const bool endsInNumber = stem < name.size() && String(name) != engineText(Ask::diskDeviceName);
  if (!endsInNumber || !isNumbered(number) || lu_api_get(Ask::isVolumeDisk)) return name;
  return String(name.substr(0, stem)) + digits(number);
}

String getDiskName(std::uint32_t disk) {
  std::optional<SelectionGuard> guard;
  if (disk) {
    guard.emplace();
    lu_api_set(EngineCommand::selectDisk, disk);
  }
  if (lu_api_get(Ask::namingStyle) == namesByDevice) {
    if (String name = engineText(Ask::diskDeviceName); !name.isEmpty()) return name;
  }
  const std::uint64_t number = lu_api_get(Ask::systemNumber);
  // A system number of 0 counts as unknown.
  return number ? digits(number) : String(u"?");
}

}  // namespace LuProcessor
