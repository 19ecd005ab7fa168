#include "operations/partition.h"

#include <algorithm>

#include "operations/engine_text.h"
#include "operations/number_text.h"
#include "operations/partition_name.h"
#include "operations/resize_error_text.h"
#include "operations/selection_guard.h"
#include "operations/type_names.h"
#include "texts/disks.h"

using Processor::String;
namespace Ask = EngineQuery;

namespace LuProcessor {

namespace {

constexpr std::uint8_t securedZone = 0xBC;

char16_t letterOf(std::uint64_t asked) { return asked >= 'A' && asked <= 'Z' ? static_cast<char16_t>(asked) : 0; }

char16_t letterInSet(std::uint32_t set) {
  lu_api_set(EngineCommand::letterSet, set);
  return letterOf(lu_api_get(Ask::letter));
}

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
  constexpr std::uint64_t namesByDevice = 3;
  details.hasLinuxNames = lu_api_get(Ask::namingStyle) == namesByDevice;

  details.fileSystem = ask(Ask::fileSystem);
  details.foreignKind = engineText(Ask::foreignKind);
  details.fatWidth = ask(Ask::fatWidth);
  details.label = engineText(Ask::label);
  details.freeSectors = std::min(lu_api_get(Ask::freeSectors), count);
  details.isMeasured = lu_api_get(Ask::hasFreeSpace) != 0;
  details.dataBytes = lu_api_get(Ask::dataBytes);
  Common::Error error;
  getCurrentHolderFsError(error);
  if (details.foreignKind.isEmpty()) details.problem = describeResizeError(error);

  // The numbering and the letters of other systems; the guard gives back those of this one.
  constexpr std::uint32_t firmwareNumbers = 2, windows95Letters = 2, windows9xLetters = 3;
  details.letter = letterOf(lu_api_get(Ask::letter));
  details.letter95 = letterInSet(windows95Letters);
  details.letter9x = letterInSet(windows9xLetters);
  lu_api_set(EngineCommand::numberingScheme, firmwareNumbers);
  details.biosName = getPartitionName(PartitionNameBios);
  details.linuxName = getLinuxNameFor(getLinuxNumber());
  return details;
}

std::optional<String> orNothing(const String& text) {
  return text.isEmpty() ? std::nullopt : std::optional<String>(text);
}

std::optional<String> letterText(char16_t letter) {
  return letter ? std::optional<String>(String(letter)) : std::nullopt;
}

String inBrackets(const String& text) { return u" (" + text + u")"; }

String contentsOf(const Partition& partition) {
  if (!partition.foreignKind.isEmpty()) return partition.foreignKind;
  return getFileSystemTypeName(partition.fileSystem, partition.fatWidth);
}

String displayName(const Partition& partition) {
  if (partition.type == securedZone) return catalogueTexts[Text::securedZone];
  if (partition.hasLinuxNames && !partition.linuxName.isEmpty()) {
    return partition.label.isEmpty() ? partition.linuxName : String(partition.linuxName + inBrackets(partition.label));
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

Partition::Partition() : PartitionDetails(readDetails(count)) {}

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
      return linuxName;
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
      return letterText(letter95);
    case letter9xColumn:
      return letterText(letter9x);
    case biosNameColumn:
    case biosNameColumn + 1:
      return orNothing(biosName);
    case linuxNameColumn:
      return linuxName;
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

std::optional<String> Partition::textOfUse(std::uint32_t column) const {
  if (!isMeasured || !count) return std::nullopt;
  const bool isFree = column == freeColumn || column == freePercentColumn;
  const std::uint64_t part = isFree ? freeSectors : usedSectors();
  if (column == freeColumn || column == usedColumn) return formatSizeText(part, sectorSize);
  return formatShareText(part, count);
}

std::uint32_t Partition::compareTree(Processor::Interface* other) {
  const auto partition = Processor::query<Partition>(other);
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
  if (kind != primaryPartition) return isHidden ? 7 : 6;
  return isHidden ? 5 : isActive ? 4 : 3;
}

}  // namespace LuProcessor
