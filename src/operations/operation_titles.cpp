#include "operations/operation_titles.h"

#include <algorithm>

#include "common/catalogue.h"
#include "engine/command_codes.h"
#include "resizer/fs_type.h"

namespace Kind = EngineCommand;

namespace LuProcessor {

namespace {

// Operations of disks whose commands the engine has no names for.
constexpr std::uint32_t copyDisk = 51, copyDiskStart = 56, makeDynamic = 63, backUpDisk = 142, backUpPartition = 145;

bool allEqual(const OperationStates& s, auto PartitionState::*member) {
  return s.before.*member == s.after.*member && s.before.*member == s.second.*member;
}

/// Two partitions become one.
std::size_t titleOfMerge(const OperationStates& s) {
  constexpr std::size_t merge = 2849, mergeAndChangeClusters = 2850, mergeAndConvert = 2851, mergeAndMove = 2852,
                        mergeAndResize = 2853;
  const std::uint64_t first = std::min(s.before.firstCylinder, s.second.firstCylinder);
  const std::uint64_t last = std::max(s.before.lastCylinder, s.second.lastCylinder);
  if (s.before.clusterSize != s.second.clusterSize) return mergeAndChangeClusters;
  if (!allEqual(s, &PartitionState::disk)) return mergeAndMove;
  if (s.after.firstCylinder != first && s.after.lastCylinder != last) return mergeAndMove;
  if (!allEqual(s, &PartitionState::fileSystem)) return mergeAndConvert;
  if (!allEqual(s, &PartitionState::bytesPerCylinder)) return mergeAndResize;
  if (s.after.lastCylinder - s.after.firstCylinder != last - first) return mergeAndResize;
  const std::uint64_t gapBegin = std::min(s.before.lastCylinder, s.second.lastCylinder);
  const std::uint64_t gapEnd = std::max(s.before.firstCylinder, s.second.firstCylinder);
  if (gapEnd > gapBegin + 1) return mergeAndResize;
  if (s.before.isPrimary == s.second.isPrimary && s.after.isPrimary != s.before.isPrimary) return mergeAndConvert;
  return merge;
}

std::size_t titleOfChange(const PartitionState& before, const PartitionState& after) {
  const auto byKind = [&](std::size_t partition, std::size_t volume) { return before.isVolume ? volume : partition; };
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
    if (!after.fileSystem) return 2857;
    if (converts) return 2856;
    return sizeChanges ? 2855 : 2854;
  }
  if (after.fileSystem && converts) return sizeChanges ? 2847 : byKind(2846, 2848);
  if (after.fileSystem && sizeChanges) return kindChanges ? 2847 : 2858;
  if (kindChanges) return byKind(2846, 2848);
  if (before.clusterSize == after.clusterSize) return byKind(2842, 2843);
  return resizer::IsWindowsFamily(before.fileSystem) ? byKind(2844, 2845) : byKind(2840, 2841);
}

std::size_t titleOfCopy(const OperationStates& s) {
  constexpr std::size_t copyAndMerge = 2863;
  if (s.isMerge) return copyAndMerge;
  struct Titles {
    std::size_t restore, restoreSectors, copy, copySectors;
  };
  static constexpr Titles titles[2][2] = {// by whether source and target are volumes
                                          {{2896, 2899, 2860, 2864}, {2903, 2900, 2868, 2865}},
                                          {{2905, 2902, 2870, 2867}, {2904, 2901, 2869, 2866}}};
  const Titles& row = titles[s.before.isVolume][s.after.isVolume];
  const bool isRestore = s.before.isOnArchive && !s.after.isOnEmulation;
  if (s.after.fileSystem) return isRestore ? row.restore : row.copy;
  return isRestore ? row.restoreSectors : row.copySectors;
}

std::size_t titleOfHiding(std::uint32_t hidden) {
  constexpr std::uint32_t completely = 2;
  return hidden == completely ? 2877 : hidden ? 2876 : 2878;
}

struct FixedTitle {
  std::uint32_t kind;
  std::size_t partition, volume;
  OperationShape shape = OperationShape::partition;
};
constexpr FixedTitle fixedTitles[] = {
    {Kind::makeActive, 2825, 2825},
    {Kind::restoreDisks, 2827, 2827, OperationShape::titleOnly},
    {Kind::createPartition13, 2871, 2871},
    {Kind::createPartition, 2871, 2871},
    {Kind::deletePartition, 2872, 2872},
    {Kind::replaceFiles, 2894, 2894, OperationShape::titleOnly},
    {Kind::rewriteTable, 2265, 2265, OperationShape::disk},
    {Kind::initialiseDisk, 2266, 2266, OperationShape::disk},
    {makeDynamic, 2873, 2873, OperationShape::disk},
    {Kind::setLabel, 2880, 2881},
    {Kind::setLetter, 2884, 2885},
    {Kind::setPartitionType, 2910, 2910},
    {Kind::moveEntry, 2879, 2879},
    {Kind::convertToCopy, 2874, 2875},
    {Kind::setPlacementMode, 2911, 2911},  // a partition put back
    {backUpDisk, 2828, 2828, OperationShape::disk},
    {backUpPartition, 2830, 2831},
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
      return {s.value ? 2912u : 2839u, OperationShape::disk, s.value != 0};
    case copyDisk:
      return {isRestore ? 2897u : 2861u, OperationShape::disk};
    case copyDiskStart:
      return {isRestore ? 2898u : 2862u, OperationShape::disk};
    case Kind::setHidden:
      return {titleOfHiding(s.after.hidden)};
    case Kind::wipePartition:
      return {s.before.type ? 2913u : 2914u, OperationShape::partition, true};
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
