#include "app/wizard/commit_runner.h"

#include <algorithm>

#include "app/application/carry_out.h"
#include "app/recovery/search_region.h"
#include "boot/detection/partition_helper.h"
#include "engine/lu_api.h"
#include "engine/model/lost_volumes.h"
#include "engine/model/model.h"
#include "engine/model/stddisk.h"
#include "operations/operation_text_list.h"
#include "resizer/fs_type.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

/// A volume of an LVM or a RAID may still be there: on the other disk of a mirror, or once its host is back.
static bool mayLieInOther(const FoundPartition& find) {
  const stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(find.disk));
  return !disk || std::ranges::any_of(disk->lostVolumes, [&](const LostVolume& other) {
    return other.holds(find.start) && (other.isForeign() || other.first < find.start);
  });
}

/// The finds that surely were partitions. Those of them that the commit brings back don't count afterwards.
static std::vector<kel::LeftOutVolume> volumesLeftOut(const std::vector<FoundPartition>& finds) {
  using enum FoundPartition::Doubt;
  std::vector<kel::LeftOutVolume> volumes;
  for (const FoundPartition& find : finds) {
    const bool wasPartition = find.state == FoundPartition::queued || find.isCertain() || find.doubt == lostFolders ||
                              find.doubt == overlapsPartition;
    if (!wasPartition || mayLieInOther(find)) continue;
    const FXQPartitionItem& details = *find.details;
    const std::string serial(details.serialNumber.begin(),
                             details.serialNumber.begin() + resizer::SerialNumberLength(details.fileSystem));
    volumes.push_back({kel::formatUuid(serial, details.fileSystem), Common::toUtf8(details.label), find.disk,
                       find.start, details.fileSystem == resizer::FSType::linuxSwap});
  }
  return volumes;
}

CommitResult commitFinds(std::vector<FoundPartition> finds, LuProcessor::CommitImpl& commit) {
  const std::vector<kel::LeftOutVolume> leftOut = volumesLeftOut(finds);
  std::erase_if(finds, [](const FoundPartition& find) { return find.state != FoundPartition::queued; });
  const std::uint64_t writesBefore = countWrites();
  CommitResult result;
  result.boot = carryOutPending(commit, leftOut);
  result.error = commit.getError();
  result.cancelled = commit.getResultState() == Processor::commitCancelled;
  result.restartRequired = lu_api_get(Ask::restartRequired) != 0;
  // The firmware's start menu may have changed without any disk.
  result.hasBegun = countWrites() != writesBefore || !result.boot.changes.empty();
  const std::uint32_t code = result.error.code();
  const bool wasRefused = LuProcessor::operationTexts().cursorIndex() == 0;
  result.disksChanged = wasRefused && (code == EngineError::operationFailed || code == EngineError::noOperation);
  commit.finish();

  // What counts is what the disks say now.
  for (FoundPartition& find : finds) {
    if (!isAnswering(find.disk)) {
      result.unknown.push_back(find);
      continue;
    }
    lu_api_set(Do::selectHolderAtSector, find.start);
    const auto details = std::make_shared<FXQPartitionItem>();
    details->fill();
    // Without us, a partition there is somebody else's.
    const bool isBack = result.hasBegun && details->has(FXQPartitionItem::isPartition) && details->start == find.start;
    if (isBack) find.details = details;
    (isBack ? result.restored : result.notRestored).push_back(find);
  }
  // The user's Cancel came when nothing was left to stop.
  if (result.error.ok() && result.notRestored.empty() && result.unknown.empty()) result.cancelled = false;
  return result;
}
