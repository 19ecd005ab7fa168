#include "app/wizard/commit_runner.h"

#include "engine/lu_api.h"
#include "engine/model/stddisk.h"
#include "fdisk/buffer.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

/// Whether the current disk answers: what the engine remembers of one that is gone proves nothing.
static bool canBeRead() {
  auto* disk = reinterpret_cast<stddisk*>(lu_api_get(Ask::diskObject));
  if (!disk) return false;
  Fdisk::AlignedBuffer sector(disk->sectorSize());
  return disk->transfer(IoOp::Read, 0, sector.data(), 1).ok();
}

CommitResult commitFinds(std::vector<FoundPartition> finds, LuProcessor::CommitImpl& commit) {
  std::erase_if(finds, [](const FoundPartition& find) { return find.state != FoundPartition::queued; });
  lu_api_set(Do::keepVolumesLocked, 0);
  lu_api_set(Do::prepareCommit, 1);
  if (commit.commit()) {
    lu_api_commit(nullptr);
    commit.keepEngineError();
  }
  CommitResult result;
  result.error = commit.getError();
  result.cancelled = commit.getResultState() == Processor::commitCancelled;
  result.restartRequired = lu_api_get(Ask::restartRequired) != 0;
  commit.finish();

  // What counts is what the disks say now.
  for (FoundPartition& find : finds) {
    lu_api_set(Do::selectDisk, find.disk);
    if (!canBeRead()) {
      result.unknown.push_back(find);
      continue;
    }
    lu_api_set(Do::selectHolderAtSector, find.start);
    const auto details = std::make_shared<FXQPartitionItem>();
    details->fill();
    const bool isBack = details->has(FXQPartitionItem::isPartition) && details->start == find.start;
    if (isBack) find.details = details;
    (isBack ? result.restored : result.notRestored).push_back(find);
  }
  return result;
}
