/*
 * Takes a snapshot of the holder that the engine stands at and turns it into the column texts,
 * colours and icons of a list row. The constructor gathers the details by engine queries, and
 * textOf, compareTree, getColor and getIcon then work from the stored fields. Engine queries
 * answer for whatever is selected at the moment, so the helpers that move the selection, letter
 * set or numbering do so under a SelectionGuard. Opening files and locking ask the engine afresh
 * and depend on where it stands.
 */
#include "operations/partition.h"

#include <algorithm>

#include "engine/file_system_types.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/model.h"
#include "engine/model/volume_extent.h"
#include "operations/engine_text.h"
#include "operations/number_text.h"
#include "operations/partition_name.h"
#include "operations/resize_error_text.h"
#include "operations/selection_guard.h"
#include "operations/type_names.h"
#include "resizer/fs_type.h"
#include "texts/disks.h"

using Processor::String;
namespace Ask = EngineQuery;

namespace LuProcessor {

namespace {

// Must stay equal to the value that isTypeBC tests: the name and the icon go by this one,
// canOpenFiles by the other.
constexpr std::uint8_t securedZone = 0xBC;

// Anything outside A to Z, lower case included, becomes 0, which the letter fields take as no
// letter.
char16_t letterOf(std::uint64_t asked) { return asked >= 'A' && asked <= 'Z' ? static_cast<char16_t>(asked) : 0; }

// Leaves the engine at the given letter set, so the caller must hold a SelectionGuard and must
// already have read the ordinary letter.
char16_t letterInSet(std::uint32_t set) {
  lu_api_set(EngineCommand::letterSet, set);
  return letterOf(lu_api_get(Ask::letter));
}

/// The partition as the disk has it; null for one that the queue makes.
const holder* savedPartition(std::uint32_t disk, std::uint32_t id) {
  stddisk* found = findDiskByNumber(disk);
  if (!found) return nullptr;
  // The saved layout is walked, not the queued one. The match is by id because numbers and letters
  // are just what the caller wants to compare.
  HolderEnumerator saved(*found, walkOnly, &found->getLayout(savedLayout));
  while (saved.next()) {
    if (saved.current()->getId() == id) return saved.current();
  }
  return nullptr;
}

/// What it is called by the tables that are on the disk.
void readFormerNames(PartitionDetails& details, std::uint32_t disk) {
  // These sets and schemes must agree with those that readDetails and getLinuxNumber use for the
  // present names, or a change would be shown between two different systems.
  constexpr unsigned linuxScheme = 0, biosScheme = 2, set95 = 2, set9x = 3;
  const holder* saved = savedPartition(disk, details.id);
  // The former names then stay empty and the former letters 0: changedName shows the new name
  // alone, while changedLetter shows a dash before the arrow.
  if (!saved) return;
  details.letter95Before = letterOf(saved->getLetter(set95));
  details.letter9xBefore = letterOf(saved->getLetter(set9x));
  // Only the number comes from the saved table. The disk part of both names is asked of the
  // engine, which must therefore still stand at this partition.
  details.biosNameBefore = getBiosNameFor(saved->getNumber(biosScheme));
  details.linuxNameBefore = getLinuxNameFor(saved->getNumber(linuxScheme));
}

/// What the first disk is that a volume lies on.
void readFirstDisk(PartitionDetails& details) {
  const auto* extents = reinterpret_cast<const VolumeExtent*>(lu_api_get(Ask::spannedDisks));
  // Without extents both flags keep their default, false.
  if (!extents || !lu_api_get(Ask::spannedDiskCount)) return;
  // The extents are fetched while the volume is still selected. From the next line on the queries
  // speak of its first disk, and the guard brings the volume back for the rest of readDetails.
  const SelectionGuard guard;
  lu_api_set(EngineCommand::selectDisk, extents->diskId);
  const std::uint64_t type = lu_api_get(Ask::coveringType);
  details.isOnDynamic = type == 0x42;
  // One of the three signs is enough. The two flags do not exclude each other: a covering type of
  // 0x42 over a base type of 0xEE sets both.
  details.isOnGpt = type == 0xEE || lu_api_get(Ask::baseType) == 0xEE || lu_api_get(Ask::layoutStyle) == layoutGpt;
}

// Expects the sector count that DiskSpace has read, as the upper limit for the free sectors. The
// order matters: what belongs to the running system is read first, then the letter sets and the
// numbering are switched, and the guard undoes that on return.
PartitionDetails readDetails(std::uint64_t count) {
  const SelectionGuard guard;
  PartitionDetails details;
  const auto ask = [](std::uint32_t query) { return static_cast<std::uint32_t>(lu_api_get(query)); };
  details.id = ask(Ask::holderId);
  details.number = ask(Ask::partitionNumber);
  details.type = static_cast<std::uint8_t>(lu_api_get(Ask::partitionType));
  details.isActive = lu_api_get(Ask::isActive) != 0;
  details.isHidden = lu_api_get(Ask::hiddenValue) != 0;
  details.volumePath = engineText(Ask::volumeName);
  details.storedName = engineText(Ask::deviceName);
  // Has to be read before the numbering scheme is switched below, which changes the answer to this
  // query.
  details.schemeNumber = ask(Ask::shownNumber);
  details.letterVisible = lu_api_get(Ask::typeGetsLetter) != 0;
  details.becomesCopy = lu_api_get(Ask::becomesCopy) != 0;
  details.holdsLoader = lu_api_get(Ask::holdsLoader) != 0;
  details.computerFlag13 = lu_api_get(Ask::computerFlag13) != 0;
  if (lu_api_get(Ask::isVolumeDisk)) readFirstDisk(details);
  constexpr std::uint64_t namesByDevice = 3;
  details.hasLinuxNames = lu_api_get(Ask::namingStyle) == namesByDevice;

  details.fileSystem = ask(Ask::fileSystem);
  details.foreignKind = engineText(Ask::foreignKind);
  details.fatWidth = ask(Ask::fatWidth);
  details.label = engineText(Ask::label);
  // Keeps usedSectors, an unsigned subtraction, from wrapping: 1200 free of 1000 sectors is stored
  // as 1000, which leaves 0 used.
  details.freeSectors = std::min(lu_api_get(Ask::freeSectors), count);
  details.isMeasured = lu_api_get(Ask::hasFreeSpace) != 0;
  details.dataBytes = lu_api_get(Ask::dataBytes);
  Common::Error error;
  getCurrentHolderFsError(error);
  // A foreign kind gets no problem text, so getIcon and getStateIcon report no failure for it.
  if (details.foreignKind.isEmpty()) details.problem = describeResizeError(error);

  // The numbering and the letters of other systems; the guard gives back those of this one.
  constexpr std::uint32_t firmwareNumbers = 2, windows95Letters = 2, windows9xLetters = 3;
  // Comes before letterInSet, after which the same query answers for another system.
  details.letter = letterOf(lu_api_get(Ask::letter));
  details.letter95 = letterInSet(windows95Letters);
  details.letter9x = letterInSet(windows9xLetters);
  lu_api_set(EngineCommand::numberingScheme, firmwareNumbers);
  // Takes its number from the engine and so relies on the scheme set just above. The Linux name
  // gets its number passed in, from a call that switches the scheme for itself.
  details.biosName = getPartitionName(PartitionNameBios);
  details.linuxName = getLinuxNameFor(getLinuxNumber());
  readFormerNames(details, ask(Ask::holderDisk));
  return details;
}

std::optional<String> orNothing(const String& text) {
  return text.isEmpty() ? std::nullopt : std::optional<String>(text);
}

std::optional<String> letterText(char16_t letter) {
  return letter ? std::optional<String>(String(letter)) : std::nullopt;
}

String change(const String& before, const String& now) { return before + u" -> " + now; }

// An unchanged letter stands alone, or gives no value if there is none. Otherwise a dash fills the
// missing side: from 0 to D gives "- -> D", from C to D gives "C -> D".
std::optional<String> changedLetter(char16_t before, char16_t now) {
  if (before == now) return letterText(now);
  const auto shown = [](char16_t letter) { return String(letter ? letter : u'-'); };
  return change(shown(before), shown(now));
}

// An empty former name means that there is nothing to compare with, so "sda2" stays "sda2"; with
// "sda3" before, it becomes "sda3 -> sda2".
String changedName(const String& before, const String& now) {
  return before.isEmpty() || before == now ? now : change(before, now);
}

String inBrackets(const String& text) { return u" (" + text + u")"; }

String contentsOf(const Partition& partition) {
  if (!partition.foreignKind.isEmpty()) return partition.foreignKind;
  return getFileSystemTypeName(partition.fileSystem, partition.fatWidth);
}

// The first rule that fits wins: secured zone, then device name, then label or contents. Label
// "Data" with letter D gives "Data (D:)", and an NTFS partition without a label gives "NTFS (D:)".
// Where device names are shown, the label goes into the brackets instead, as in "sda3 -> sda2
// (Data)".
String displayName(const Partition& partition) {
  if (partition.type == securedZone) return catalogueTexts[Text::securedZone];
  if (partition.hasLinuxNames && !partition.linuxName.isEmpty()) {
    const String name = changedName(partition.linuxNameBefore, partition.linuxName);
    return partition.label.isEmpty() ? name : String(name + inBrackets(partition.label));
  }
  const String name = partition.label.isEmpty() ? contentsOf(partition) : partition.label;
  return partition.letter ? String(name + inBrackets(String(partition.letter) + u":")) : name;
}

String flagWords(const Partition& partition) {
  String words;
  const auto add = [&](bool applies, TextId text) {
    if (!applies) return;
    if (!words.isEmpty()) words += u", ";
    words += catalogueTexts[text];
  };
  add(partition.kind == primaryPartition, Text::primaryFlag);
  add(partition.isActive, Text::activeFlag);
  add(partition.isHidden, Text::hiddenFlag);
  return words;
}

}  // namespace

// The count passed here is already set because DiskSpace comes in through the first base class and
// bases are built in the order of their declaration. Swapping the two bases in the header would
// hand over an uninitialised value.
Partition::Partition() : PartitionDetails(readDetails(count)) {
  // readDetails keeps only the text of this error, and none for a foreign kind. isFileSystemUsable
  // needs the error itself.
  getCurrentHolderFsError(fileSystemError_);
  // Its length and its free space are told in the sectors of its file system.
  const auto ofFileSystem = static_cast<std::uint32_t>(lu_api_get(Ask::fileSystemSectorSize));
  // An answer of 0 keeps the sector size that the base has.
  if (ofFileSystem) sectorSize = ofFileSystem;
  if (!lu_api_get(Ask::isPartitionInWork)) return;
  first = lu_api_get(Ask::placedStart);
  count = lu_api_get(Ask::placedLength);
  // The placed length may be smaller than the count that readDetails limited by, so the limit is
  // applied again.
  freeSectors = std::min(freeSectors, count);
}

// Asks for the id back, since that alone tells whether the engine now stands at this partition. No
// guard is held: the selection stays moved for the caller.
bool Partition::select() {
  lu_api_set(EngineCommand::selectHolderId, id);
  return lu_api_get(Ask::holderId) == id;
}

bool Partition::isSelected() const { return lu_api_get(Ask::holderId) == id; }
// The lock is not tried when the selection fails, as it would then fall on whatever holder the
// engine stands at.
bool Partition::lockVolume() { return select() && lu_api_set(EngineCommand::lockVolume, 1) != 0; }

bool Partition::isFileSystemUsable() const {
  namespace FSType = resizer::FSType;
  if (fileSystem == FSType::none || fileSystem == FSType::linuxSwap) return false;
  // A FAT file system must also agree with the type byte; other file systems are not held to it
  // here.
  if (resizer::IsFATFamily(fileSystem) && !mbrTypeMatchesFileSystemKind(fileSystem, type)) return false;
  return fileSystemError_.ok();
}

/// The system serves the volume, or would if nobody held it.
static bool isVolumeReady() {
  constexpr std::uint64_t shown = 2;
  const std::uint64_t state = lu_api_get(Ask::volumeState);
  if (state == 0) return true;
  // State 2 has a readiness query of its own; states other than 0 and 2 count as ready when
  // nothing holds the lock.
  return state == shown ? lu_api_get(Ask::volumeReady) != 0 : lu_api_get(Ask::volumeLockState) == 0;
}

bool Partition::canOpenFiles() const {
  namespace Do = EngineCommand;
  namespace FSType = resizer::FSType;
  constexpr std::uint32_t readable[] = {FSType::ext4, FSType::ext3,  FSType::ext2, FSType::ntfs,
                                        FSType::refs, FSType::fat16, FSType::fat32};
  // The volume queries below speak of the engine's current holder, so from elsewhere they would
  // judge another volume.
  if (!isSelected()) return false;
  if (!isVolumeReady()) {
    // The queue says what will be there.
    lu_api_set(Do::saveSetting, Do::selectHolderId);
    // The review is switched on and off between saving and restoring the selected holder, so that
    // the next query is asked of this partition again.
    lu_api_set(Do::reviewOperations, 1);
    lu_api_set(Do::reviewOperations, 0);
    lu_api_set(Do::restoreSetting, Do::selectHolderId);
    if (!lu_api_get(Ask::volumeUsable)) return false;
  }
  // A type of 0xBC is refused even if the file system is in the list.
  return std::ranges::count(readable, fileSystem) != 0 && !isTypeBC();
}

// No value means that the column does not apply, such as a partition without a number. Some
// columns may return an empty text instead, such as a missing label.
std::optional<String> Partition::textOf(std::uint32_t column) const {
  switch (column) {
    case nameColumn:
      return displayName(*this);
    case typeColumn:
    case typeColumn + 1:
    case typeColumn + 2:
      return foreignKind.isEmpty() ? describePartitionType(type, fileSystem) : foreignKind;
    case numberColumn:
      return number ? std::optional<String>(formatNumberText(number)) : std::nullopt;
    case deviceColumn:
      return storedName;
    case labelColumn:
      return label;
    case letterColumn:
      return letterText(letter);
    case typeNumberColumn:
      return formatTypeNumber(type);
    case fileSystemColumn:
      return contentsOf(*this);
    case flagsColumn:
      return flagWords(*this);
    case firstSectorColumn:
      return formatNumberText(first);
    case lastSectorColumn:
      return formatNumberText(last());
    case letter95Column:
      return changedLetter(letter95Before, letter95);
    case letter9xColumn:
      return changedLetter(letter9xBefore, letter9x);
    case biosNameColumn:
      return orNothing(changedName(biosNameBefore, biosName));
    // The column after the firmware name gives the present name alone, without the change.
    case biosNameColumn + 1:
      return orNothing(biosName);
    case linuxNameColumn:
      return changedName(linuxNameBefore, linuxName);
    case linuxNameOrPlaceColumn:
      return linuxName.isEmpty() ? formatNumberText(first) : linuxName;
    case dataSizeColumn:
      return formatSizeText(static_cast<double>(dataBytes));
    case volumePathColumn:
      return volumePath;
    case freeColumn:
    case freePercentColumn:
    case usedColumn:
    case usedPercentColumn:
      return textOfUse(column);
    default:
      return DiskSpace::textOf(column);
  }
}

// Without a measurement, or with a count of 0, there is no value, so a share of zero sectors is
// never asked for. With 1000 sectors and 250 free, the used share is formed from 750 of 1000.
std::optional<String> Partition::textOfUse(std::uint32_t column) const {
  if (!isMeasured || !count) return std::nullopt;
  const bool isFree = column == freeColumn || column == freePercentColumn;
  const std::uint64_t part = isFree ? freeSectors : usedSectors();
  if (column == freeColumn || column == usedColumn) return formatSizeText(part, sectorSize);
  return formatShareText(part, count);
}

std::uint32_t Partition::compareTree(Processor::Interface* other) {
  const auto partition = Processor::query<Partition>(other);
  // The cast picks the defaulted comparison of PartitionDetails, so a field added there counts as
  // a difference by itself. The stored error object is not compared, only its text.
  const bool isSame = partition && DiskSpace::compareTree(other) == same &&
                      static_cast<const PartitionDetails&>(*this) == static_cast<const PartitionDetails&>(*partition);
  return isSame ? same : unrelated;
}

std::uint32_t Partition::getColor() {
  constexpr std::uint32_t primary = 0, logical = 1, volume = 4;
  return kind == volumePartition ? volume : kind == primaryPartition ? primary : logical;
}

std::uint32_t Partition::getIcon(std::uint32_t variant) {
  constexpr std::uint32_t stateOnly = 1, failedIcon = 11, noIcon = 12, securedIcon = 10;
  if (variant == stateOnly) return problem.isEmpty() ? noIcon : failedIcon;
  if (type == securedZone) return securedIcon;
  // Outside primary partitions the active flag has no effect on the icon.
  if (kind != primaryPartition) return isHidden ? 7 : 6;
  // Hidden goes before active: a partition that is both gets 5, a visible active one 4, a plain
  // one 3.
  return isHidden ? 5 : isActive ? 4 : 3;
}

}  // namespace LuProcessor
