/*
 * Takes a snapshot of the disk the engine stands at, with the spaces and drive letters on it, and
 * answers for it in lists. The constructor reads whatever is current, so the disk must be selected
 * before an item is made. Texts, icons and comparisons then work from the stored fields. Selecting
 * and locking go the other way: they move the engine back to the stored computer, archive pit and
 * disk number.
 */
#include "operations/disk.h"

#include <algorithm>

#include "operations/engine_text.h"
#include "operations/items.h"
#include "operations/number_text.h"
#include "operations/partition.h"
#include "operations/selection_guard.h"
#include "operations/type_names.h"
#include "processor/message_format.h"
#include "texts/disks.h"

using Processor::CountedPtr;
using Processor::String;
namespace Ask = EngineQuery;
namespace Do = EngineCommand;

namespace LuProcessor {

namespace {

// The volume disk is asked for first, so its covering type plays no part. Types without a case of
// their own, 0 among them, make a plain disk.
ItemKind kindOfCurrentDisk() {
  if (lu_api_get(Ask::isVolumeDisk)) return volumeDisk;
  switch (lu_api_get(Ask::coveringType)) {
    case 0x42:
      return dynamicDisk;
    case 0x44:
    case 0x54:
    case 0x55:
      return managedDisk;
    case 0xEE:
      return gptDisk;
    default:
      return plainDisk;
  }
}

std::vector<CountedPtr<DiskSpace>> readSpaces() {
  const SelectionGuard guard;
  std::vector<CountedPtr<DiskSpace>> spaces;
  // With no holder selected the walk begins at the start; it ends when the engine answers 0 for
  // the holder.
  lu_api_set(Do::selectHolder, 0);
  for (lu_api_set(Do::nextHolderOfDisk, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextHolderOfDisk, 0)) {
    spaces.push_back(makeCurrentDiskSpaceItem());
  }
  // Sorted by first sector, because the class promises the order on the disk. Spaces that share a
  // first sector stay in the order in which the engine gave them.
  std::ranges::stable_sort(spaces, {}, [](const auto& space) { return space->first; });
  return spaces;
}

// The set both sorts the letters and drops repeated ones: partitions with D, C and C give "C:,
// D:". Spaces that aren't partitions, and partitions whose letter is 0, add nothing.
String lettersOf(const std::vector<CountedPtr<DiskSpace>>& spaces) {
  std::set<char16_t> letters;
  for (const auto& space : spaces) {
    const auto partition = Processor::query<Partition>(space);
    if (partition && partition->letter) letters.insert(partition->letter);
  }
  String text;
  for (const char16_t letter : letters) {
    if (!text.isEmpty()) text += u", ";
    text.append(letter).append(u':');
  }
  return text;
}

}  // namespace

// The engine gives the number of the last sector, counted from 0, so a last sector of 999 makes a
// count of 1000. The archive index depends on isInArchive_, which must stay declared before it, as
// members are initialised in the order of their declaration.
Disk::Disk()
    : kind(kindOfCurrentDisk()),
      number(static_cast<std::uint32_t>(lu_api_get(Ask::disk))),
      ordinal(static_cast<std::uint32_t>(lu_api_get(Ask::systemNumber))),
      isReadable(lu_api_get(Ask::diskOpen) != 0),
      sectorSize(static_cast<std::uint32_t>(lu_api_get(Ask::sectorSize))),
      sectorCount(lu_api_get(Ask::lastSector) + 1),
      deviceName(engineText(Ask::diskDeviceName)),
      computer_(static_cast<std::uint32_t>(lu_api_get(Ask::computer))),
      isInArchive_(lu_api_get(Ask::isArchiveComputer) != 0),
      archiveIndex_(isInArchive_ ? lu_api_get(Ask::archivePit) : 0) {
  // Unlike the texts that engineText reads, the model comes as narrow characters, so it is widened
  // here before its controls are removed.
  const auto* model = reinterpret_cast<const char*>(lu_api_get(Ask::diskModel));
  if (model) modelText = withoutControls(Common::wideDup(model));
  constexpr std::uint64_t namesByDevice = 3;
  hasLinuxNames = lu_api_get(Ask::namingStyle) == namesByDevice;
  connection = {static_cast<std::uint32_t>(lu_api_get(Ask::interfaceType)), lu_api_get(Ask::interfaceHost),
                lu_api_get(Ask::interfaceBus), lu_api_get(Ask::interfaceTarget)};
  spaces = readSpaces();
  // Needs the spaces, so it has to follow readSpaces.
  letters = lettersOf(spaces);
}

// Goes from the computer down to the disk. Dropping the holder at the end leaves the engine at the
// disk itself, not at something that lies on it.
bool Disk::select() {
  lu_api_set(Do::selectComputer, computer_);
  if (isInArchive_) lu_api_set(Do::selectArchivePit, archiveIndex_);
  lu_api_set(Do::selectDisk, number);
  lu_api_set(Do::selectHolder, 0);
  return true;
}

// The pit counts only for a disk in an archive; for others archiveIndex_ is merely 0. The holder
// isn't compared, so this is also true while the engine stands at a partition of the disk.
bool Disk::isSelected() const {
  return lu_api_get(Ask::computer) == computer_ && lu_api_get(Ask::disk) == number &&
         (!isInArchive_ || lu_api_get(Ask::archivePit) == archiveIndex_);
}

std::uint32_t Disk::getSizeUnit() const {
  return Processor::SizeFormat::create()->chooseUnit(getCapacity(), Processor::bytesUnit);
}

// The lock commands carry no disk number and act on the current disk, so select() must come first.
// An answer other than 0 means success.
bool Disk::lockPartitions() { return select() && lu_api_set(Do::lockVolumesOfDisk, 1) != 0; }
bool Disk::lockDisk() { return select() && lu_api_set(Do::lockDisk, 1) != 0; }

// Success is told by the engine's last error here, not by the command's answer as in the two locks
// above.
bool Disk::unlockDisk() {
  select();
  lu_api_set(Do::lockDisk, 0);
  Common::Error error;
  lu_api_getLastError(error);
  return error.ok();
}

// There is no guard: the engine stays at the sector's holder, and a caller that needs the former
// place must keep it itself.
bool Disk::selectSector(std::uint64_t sector) {
  select();
  lu_api_set(Do::selectHolderAtSector, sector);
  return lu_api_get(Ask::holder) != 0;
}

static String displayName(const Disk& disk) {
  // Both are needed: a computer that names by device may still have a disk without a device name,
  // which then shows its ordinal.
  const bool usesDeviceName = disk.hasLinuxNames && !disk.deviceName.isEmpty();
  const String name = usesDeviceName ? disk.deviceName : formatNumberText(disk.ordinal);
  if (disk.kind == managedDisk || disk.kind == dynamicDisk) {
    // This doesn't recurse without end, as textOf calls displayName for the name and type columns
    // only. A managed disk has no text in the dynamic column and gets the disk manager's word.
    const String word = disk.textOf(dynamicColumn).value_or(catalogueTexts[Text::diskManagerWord]);
    return Processor::formatMessage(catalogueTexts[Text::diskWithWord], {name, word});
  }
  if (disk.kind == volumeDisk) return catalogueTexts[Text::volumesDisk];
  return usesDeviceName ? name : Processor::formatMessage(catalogueTexts[Text::diskWithNumber], {name});
}

/// Such as "(1) secondary master".
static std::optional<String> positionText(const Disk::Connection& connection) {
  constexpr std::uint32_t atapi = 2, ata = 3;
  constexpr TextId channelTexts[] = {Text::primaryChannel, Text::secondaryChannel},
                   deviceTexts[] = {Text::masterDevice, Text::slaveDevice};
  if (connection.bus != atapi && connection.bus != ata) return std::nullopt;
  // Comparing with 0 keeps the index within the two texts whatever the engine answered: channel 0
  // is the primary one, and 1 or 5 would both be secondary.
  return u"(" + formatNumberText(connection.port) + u") " + catalogueTexts[channelTexts[connection.channel != 0]] +
         u" " + catalogueTexts[deviceTexts[connection.device != 0]];
}

std::optional<String> Disk::textOf(std::uint32_t column) const {
  switch (column) {
    case nameColumn:
    case typeColumn:
    case typeColumn + 1:
    case typeColumn + 2:
      return displayName(*this);
    case capacityColumn:
      // An empty text is still a text: getText then blanks the cell and returns true, while
      // nullopt would leave the caller's content in place.
      return kind == volumeDisk ? String() : formatSizeText(getCapacity());
    case numberColumn:
      return formatNumberText(ordinal);
    case deviceColumn:
      return deviceName;
    case modelColumn:
      return modelText;
    case interfaceColumn:
      return getBusTypeName(connection.bus);
    case positionColumn:
      return positionText(connection);
    case dynamicColumn:
      return kind == dynamicDisk ? std::optional<String>(catalogueTexts[Text::dynamicWord]) : std::nullopt;
    default:
      return std::nullopt;
  }
}

// Goes by the engine's disk number alone, so a disk that was read again after changes to its
// contents still counts as the same.
std::uint32_t Disk::compareTree(Processor::Interface* other) {
  if (const auto disk = Processor::query<Disk>(other)) return disk->number == number ? same : unrelated;
  const auto space = Processor::query<DiskSpace>(other);
  return space && space->disk == number ? inside : unrelated;
}

std::uint32_t Disk::getIcon(std::uint32_t /*variant*/) { return kind == volumeDisk ? 2 : 1; }

}  // namespace LuProcessor
