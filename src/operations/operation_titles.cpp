/*
 * Chooses the title and the shape of an operation from its kind and the partition's states. Kinds
 * whose title depends on what changed are decided in the switch of titleOfOperation, with a
 * function of their own for merges, changes, copies and hiding; the others are looked up in
 * fixedTitles. The result holds the number of a text, which words() looks up in the catalogue.
 */
#include "operations/operation_titles.h"

#include <algorithm>
#include <cmath>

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

double endOf(const PartitionState& state) { return state.start + state.size; }

/// A border may go so far unasked where a table comes or goes, for old disks have whole cylinders.
constexpr double cylinder = 255 * 63 * 512;

/// Two partitions become one.
TextId titleOfMerge(const OperationStates& s) {
  // Borders less than 8,225,280 bytes apart count as the same.
  const auto differ = [](double one, double other) { return std::abs(one - other) >= cylinder; };
  const double first = std::min(s.before.start, s.second.start), end = std::max(endOf(s.before), endOf(s.second));
  // The space between the two, in whichever order they lie. With one from 0 to 100 MB and one from
  // 150 to 250 MB it is 150 - 100 = 50 MB, while first is 0 and end is 250 MB.
  const double gap = std::max(s.before.start, s.second.start) - std::min(endOf(s.before), endOf(s.second));
  // The first condition that holds gives the title, so different clusters hide a move or a
  // conversion that happens as well.
  if (s.before.clusterSize != s.second.clusterSize) return Text::mergeAndChangeClusters;
  if (!allEqual(s, &PartitionState::disk)) return Text::mergeAndMove;
  // Both borders must differ for a move. If one alone does, the size differs too, and the merge is
  // called a resize below.
  if (differ(s.after.start, first) && differ(endOf(s.after), end)) return Text::mergeAndMove;
  if (!allEqual(s, &PartitionState::fileSystem)) return Text::mergeAndConvert;
  // The gap counts as well: in the example above a result from 0 to 250 MB has the expected size,
  // yet it has taken in 50 MB that belonged to neither.
  if (differ(s.after.size, end - first) || gap > cylinder) return Text::mergeAndResize;
  // If one source was primary and the other wasn't, the result must differ from one of them, so
  // that isn't called a conversion.
  if (s.before.isPrimary == s.second.isPrimary && s.after.isPrimary != s.before.isPrimary) return Text::mergeAndConvert;
  return Text::merge;
}

TextId titleOfChange(const PartitionState& before, const PartitionState& after) {
  const auto byKind = [&](TextId partition, TextId volume) { return before.isVolume ? volume : partition; };
  const bool kindChanges = before.isPrimary != after.isPrimary;
  // An after state without a file system is no conversion. For a move it means that sectors are
  // moved as they are.
  const bool converts = after.fileSystem && after.fileSystem != before.fileSystem;
  constexpr double smallestStep = 64 << 10;  // what is less comes of a file system's clusters
  const auto differ = [&](double one, double other) {
    // Growing from 100 to 101 MB at the same start is a resize by itself. When isPrimary changes
    // too, 1 MB is below the cylinder and the title is that of a conversion.
    return std::abs(one - other) >= (kindChanges ? cylinder : smallestStep);
  };
  const bool sizeChanges = differ(before.size, after.size);
  // On the same disk, 100 to 200 MB becoming 150 to 250 MB is a move. Becoming 50 to 200 MB leaves
  // the end in place and is a resize.
  if (before.disk != after.disk || (differ(before.start, after.start) && differ(endOf(before), endOf(after)))) {
    if (!after.fileSystem) return Text::movePartitionSectors;
    if (converts) return Text::moveAndConvert;
    return sizeChanges ? Text::moveAndResize : Text::movePartition;
  }
  if (sizeChanges) return kindChanges || converts ? Text::convertAndResize : Text::resizePartition;
  if (kindChanges || converts) return byKind(Text::convertPartition, Text::convertVolume);
  // Nothing larger has changed by here, so equal clusters leave just the general title for
  // settings.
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
  // The source picks the row and the target the column: titles[1][0] is for a volume that goes to
  // a partition.
  const Titles& row = titles[s.before.isVolume][s.after.isVolume];
  // Coming from an archive makes it a restore, except when the target is on an emulation; then it
  // is called a copy.
  const bool isRestore = s.before.isOnArchive && !s.after.isOnEmulation;
  if (s.after.fileSystem) return isRestore ? row.restore : row.copy;
  return isRestore ? row.restoreSectors : row.copySectors;
}

TextId titleOfHiding(std::uint32_t hidden) {
  constexpr std::uint32_t completely = 2;
  // 2 hides completely, any other value but 0 hides, and 0 unhides.
  return hidden == completely ? Text::hidePartitionCompletely : hidden ? Text::hidePartition : Text::unhidePartition;
}

struct FixedTitle {
  std::uint32_t kind;
  TextId partition, volume;
  OperationShape shape = OperationShape::partition;
};
// A kind that has its own case in titleOfOperation never gets here, so a row for it would have no
// effect. Both texts are the same where the title makes no difference between partition and
// volume.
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

// 0 stands for no title and gives an empty text instead of the catalogue's first entry.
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
      // A value other than 0 turns the deletion into a wipe, and the last member then has the
      // value shown in the line.
      return {s.value ? Text::wipeDisk : Text::deleteAllPartitions, OperationShape::disk, s.value != 0};
    case copyDisk:
      return {isRestore ? Text::restoreDisk : Text::copyDisk, OperationShape::disk};
    case copyDiskStart:
      return {isRestore ? Text::restoreDiskStart : Text::copyDiskStart, OperationShape::disk};
    case Kind::setHidden:
      return {titleOfHiding(s.after.hidden)};
    case Kind::wipePartition:
      // A type of 0 before the operation stands for unallocated space.
      return {s.before.type ? Text::wipePartition : Text::wipeUnallocated, OperationShape::partition, true};
    case Kind::runUserOperation:
    case Kind::setUserValue:
      // The words come from the caller: readOperation takes them from the record for
      // runUserOperation, and describeUserValue asks the handler for setUserValue.
      return {0, OperationShape::titleOnly};
    default:
      const auto title = std::ranges::find(fixedTitles, kind, &FixedTitle::kind);
      // An unknown kind gets a default title, so the operation is still listed.
      if (title == std::end(fixedTitles)) return {};
      return {s.before.isVolume ? title->volume : title->partition, title->shape};
  }
}

}  // namespace LuProcessor
