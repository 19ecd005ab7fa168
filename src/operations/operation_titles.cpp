#include "operations/operation_titles.h"

#include <algorithm>

#include "engine/command_codes.h"
#include "resizer/fs_type.h"
#include "texts/operation_titles.h"

namespace Kind = EngineCommand;

namespace LuProcessor {

namespace {

// Operations of disks whose commands the engine has no names for.
constexpr std::uint32_t copyDisk = 51, copyDiskStart = 56, makeDynamic = 63, backUpDisk = 142, backUpPartition = 145;

bool allEqual(const OperationStates& s, auto PartitionState::*member) {
  return s.before.*member == s.after.*member && s.before.*member == s.second.*member;
}

/// Two partitions become one.
TextId titleOfMerge(const OperationStates& s) {
  const std::uint64_t first = std::min(s.before.firstCylinder, s.second.firstCylinder);
  const std::uint64_t last = std::max(s.before.lastCylinder, s.second.lastCylinder);
  if (s.before.clusterSize != s.second.clusterSize) return Text::mergeAndChangeClusters;
  if (!allEqual(s, &PartitionState::disk)) return Text::mergeAndMove;
  if (s.after.firstCylinder != first && s.after.lastCylinder != last) return Text::mergeAndMove;
  if (!allEqual(s, &PartitionState::fileSystem)) return Text::mergeAndConvert;
  if (!allEqual(s, &PartitionState::bytesPerCylinder)) return Text::mergeAndResize;
  if (s.after.lastCylinder - s.after.firstCylinder != last - first) return Text::mergeAndResize;
  const std::uint64_t gapBegin = std::min(s.before.lastCylinder, s.second.lastCylinder);
  const std::uint64_t gapEnd = std::max(s.before.firstCylinder, s.second.firstCylinder);
  if (gapEnd > gapBegin + 1) return Text::mergeAndResize;
  if (s.before.isPrimary == s.second.isPrimary && s.after.isPrimary != s.before.isPrimary) return Text::mergeAndConvert;
  return Text::merge;
}

TextId titleOfChange(const PartitionState& before, const PartitionState& after) {
  const auto byKind = [&](TextId partition, TextId volume) { return before.isVolume ? volume : partition; };
  const bool kindChanges = before.isPrimary != after.isPrimary;
  // A logical partition lies behind its table, which takes the first cylinder.
  const auto first = [&](const PartitionState& state) {
    return kindChanges ? std::max<std::uint64_t>(state.firstCylinder, 1) : state.firstCylinder;
  };
  const bool sizeChanges = before.bytesPerCylinder != after.bytesPerCylinder
                               ? before.size != after.size
                               : before.lastCylinder - first(before) != after.lastCylinder - first(after);
  const bool moves =
      before.disk != after.disk || (first(before) != first(after) && before.lastCylinder != after.lastCylinder);
  const bool converts = after.fileSystem != before.fileSystem;
  if (moves) {
    if (!after.fileSystem) return Text::moveWithoutFileSystem;
    if (converts) return Text::moveAndConvert;
    return sizeChanges ? Text::moveAndResize : Text::movePartition;
  }
  if (after.fileSystem && converts)
    return sizeChanges ? Text::convertAndResize : byKind(Text::convertPartition, Text::convertVolume);
  if (after.fileSystem && sizeChanges) return kindChanges ? Text::convertAndResize : Text::resizePartition;
  if (kindChanges) return byKind(Text::convertPartition, Text::convertVolume);
  if (before.clusterSize == after.clusterSize) return byKind(Text::changePartitionSettings, Text::changeVolumeSettings);
  return resizer::IsWindowsFamily(before.fileSystem) ? byKind(Text::changePartitionClusters, Text::changeVolumeClusters)
                                                     : byKind(Text::changePartitionBlocks, Text::changeVolumeBlocks);
}

TextId titleOfCopy(const OperationStates& s) {
  if (s.isMerge) return Text::copyAndMerge;
  struct Titles {
    TextId restore, restoreSectors, copy, copySectors;
  };
  static constexpr Titles titles[2][2] = {
      // by whether source and target are volumes
      {{Text::restorePartition, Text::restorePartitionSectors, Text::copyPartition, Text::copyPartitionSectors},
       {Text::restorePartitionToVolume, Text::restorePartitionToVolumeSectors, Text::copyPartitionToVolume,
        Text::copyPartitionToVolumeSectors}},
      {{Text::restoreVolumeToPartition, Text::restoreVolumeToPartitionSectors, Text::copyVolumeToPartition,
        Text::copyVolumeToPartitionSectors},
       {Text::restoreVolume, Text::restoreVolumeSectors, Text::copyVolume, Text::copyVolumeSectors}}};
  const Titles& row = titles[s.before.isVolume][s.after.isVolume];
  const bool isRestore = s.before.isOnArchive && !s.after.isOnEmulation;
  if (s.after.fileSystem) return isRestore ? row.restore : row.copy;
  return isRestore ? row.restoreSectors : row.copySectors;
}

TextId titleOfHiding(std::uint32_t hidden) {
  constexpr std::uint32_t completely = 2;
  return hidden == completely ? Text::hidePartitionCompletely : hidden ? Text::hidePartition : Text::unhidePartition;
}

struct FixedTitle {
  std::uint32_t kind;
  TextId partition, volume;
  OperationShape shape = OperationShape::partition;
};
constexpr FixedTitle fixedTitles[] = {
    {Kind::makeActive, Text::makeActive, Text::makeActive},
    {Kind::restoreDisks, Text::restoreDisks, Text::restoreDisks, OperationShape::titleOnly},
    {Kind::createPartition13, Text::createPartition, Text::createPartition},
    {Kind::createPartition, Text::createPartition, Text::createPartition},
    {Kind::deletePartition, Text::deletePartition, Text::deletePartition},
    {Kind::replaceFiles, Text::replaceFiles, Text::replaceFiles, OperationShape::titleOnly},
    {Kind::rewriteTable, Text::rewriteTable, Text::rewriteTable, OperationShape::disk},
    {Kind::initialiseDisk, Text::initialiseDisk, Text::initialiseDisk, OperationShape::disk},
    {makeDynamic, Text::makeDynamic, Text::makeDynamic, OperationShape::disk},
    {Kind::setLabel, Text::changePartitionLabel, Text::changeVolumeLabel},
    {Kind::setLetter, Text::changePartitionLetter, Text::changeVolumeLetter},
    {Kind::setPartitionType, Text::changePartitionType, Text::changePartitionType},
    {Kind::moveEntry, Text::moveEntry, Text::moveEntry},
    {Kind::convertToCopy, Text::formatPartition, Text::formatVolume},
    {Kind::setPlacementMode, Text::recoverPartition, Text::recoverPartition},  // a partition put back
    {backUpDisk, Text::backUpDisk, Text::backUpDisk, OperationShape::disk},
    {backUpPartition, Text::backUpPartition, Text::backUpVolume},
};

}  // namespace

Processor::String OperationTitle::words() const { return text ? catalogueTexts[text] : u""; }

OperationTitle titleOfOperation(std::uint32_t kind, const OperationStates& s) {
  const bool isRestore = s.before.isOnArchive && !s.after.isOnEmulation;
  switch (kind) {
    case Kind::changePartition:
      return {s.isMerge ? titleOfMerge(s) : titleOfChange(s.before, s.after)};
    case Kind::copyPartition:
    case Kind::copyFromSource:
      return {titleOfCopy(s)};
    case Kind::cleanDisk:
      return {s.value ? Text::wipeDisk : Text::deleteAllPartitions, OperationShape::disk, s.value != 0};
    case copyDisk:
      return {isRestore ? Text::restoreDisk : Text::copyDisk, OperationShape::disk};
    case copyDiskStart:
      return {isRestore ? Text::restoreDiskStart : Text::copyDiskStart, OperationShape::disk};
    case Kind::setHidden:
      return {titleOfHiding(s.after.hidden)};
    case Kind::wipePartition:
      return {s.before.type ? Text::wipePartition : Text::wipeUnallocated, OperationShape::partition, true};
    case Kind::runUserOperation:
    case Kind::setUserValue:
      return {0, OperationShape::titleOnly};
    default:
      const auto title = std::ranges::find(fixedTitles, kind, &FixedTitle::kind);
      if (title == std::end(fixedTitles)) return {};
      return {s.before.isVolume ? title->volume : title->partition, title->shape};
  }
}

}  // namespace LuProcessor
