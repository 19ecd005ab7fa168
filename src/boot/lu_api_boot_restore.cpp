#include "boot/lu_api_boot_restore.h"

#include <set>

#include "boot/detection/single_os_letter_setter.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/repair/boot_restore.h"
#include "engine/lu_api.h"

namespace {

using namespace kel;
namespace Ask = EngineQuery;
namespace Do = EngineCommand;

// Here, because every program that repairs systems links this file.
const std::shared_ptr<SingleOsLetterSetter> theSingleOsLetterSetter = SingleOsLetterSetterImpl::create();

/// What the queued operations work on, by the engine's numbers.
struct Operands {
  std::set<std::uint32_t> sourceDisks, targetDisks;
  std::vector<PartitionPair> pairs;
};

std::uint32_t askOperand(bool isResult, std::uint32_t query) {
  lu_api_set(Do::showResultState, isResult);
  lu_api_set(Do::showThirdState, 0);
  return static_cast<std::uint32_t>(lu_api_get(query));
}

bool concernsSystems(std::uint32_t kind) {
  constexpr std::uint32_t firstDiskCopy = 51;
  const bool copiesDisk =
      kind >= firstDiskCopy && kind <= Do::copyStartAreaWithNewSignature && kind != Do::takeOverGeometry;
  return copiesDisk || kind == Do::changePartition || kind == Do::copyPartition || kind == Do::deletePartition ||
         kind == Do::createPartition || kind == Do::setPlacementMode;
}

Operands reviewQueue() {
  Operands operands;
  // A partition may be deleted for the copy of another one, which then takes its part.
  std::uint32_t announced = 0, replaced = 0;
  lu_api_set(Do::reviewOperations, 1);
  for (lu_api_set(Do::moveReviewCursor, 0); lu_api_get(Ask::hasRecord); lu_api_set(Do::moveReviewCursor, 1)) {
    const auto kind = static_cast<std::uint32_t>(lu_api_get(Ask::recordKind));
    if (!concernsSystems(kind)) continue;
    operands.sourceDisks.insert(askOperand(false, Ask::holderDisk));
    operands.targetDisks.insert(askOperand(true, Ask::holderDisk));

    const std::uint32_t source = askOperand(false, Ask::holderId);
    if (kind == Do::deletePartition && lu_api_get(Ask::recordValue)) {
      announced = static_cast<std::uint32_t>(lu_api_get(Ask::recordValue));
      replaced = source;
    } else if (kind == Do::copyPartition && announced && announced == source) {
      operands.pairs.push_back({engineViews().createPartitionIdentifier(askOperand(true, Ask::holderId)),
                                engineViews().createPartitionIdentifier(replaced)});
      announced = 0;
    }
  }
  lu_api_set(Do::reviewOperations, 0);
  return operands;
}

std::vector<ComputerId> computersOf(const std::set<std::uint32_t>& disks) {
  std::vector<ComputerId> computers;
  for (const std::uint32_t disk : disks)
    computers.push_back(engineViews().createDiskInfo(disk)->getComputer()->getIdentifier());
  return computers;
}

std::vector<PitId> pitsOf(const std::set<std::uint32_t>& disks) {
  std::vector<PitId> pits;
  for (const std::uint32_t disk : disks) {
    if (PitId pit = engineViews().createDiskInfo(disk)->getPitIdentifier()) pits.push_back(std::move(pit));
  }
  return pits;
}

class lu_api_boot_restore_impl final : public lu_api_boot_restore {
 public:
  lu_api_boot_restore_impl(const Survey& survey, const std::vector<LeftOutVolume>& leftOut)
      : survey_(survey), leftOut_(leftOut) {}

  void begin() override {
    workspace_->saveSelection();
    // First, or steps that the user has taken back would come again with the others.
    lu_api_set(Do::prepareCommit, 0);
    const Operands operands = reviewQueue();
    targets_ = computersOf(operands.targetDisks);
    pairs_ = operands.pairs;

    lu_api_undoRedo(false, true, 0);
    restorer_->prepare(workspace_, computersOf(operands.sourceDisks), pitsOf(operands.sourceDisks), targets_);
    lu_api_undoRedo(true, true, 0);
    workspace_->restoreSelection();
  }

  void end(Extent done, const std::set<std::uint32_t>& unfinishedDisks) override {
    // What was to come back and hasn't is left out just as well.
    std::erase_if(leftOut_, [](const LeftOutVolume& each) {
      const DiskPtr disk = engineViews().createDiskInfo(static_cast<std::uint32_t>(each.disk));
      const PartitionPtr there = disk ? disk->findPartitionContaining(each.start) : nullptr;
      return there && there->getStartSector() == each.start;
    });
    report = restorer_->restore(workspace_, targets_, pairs_, {done, survey_, leftOut_, unfinishedDisks});
  }

  BootReport report;

 private:
  const std::shared_ptr<boot_restore> restorer_ = createBootRestore();
  const WorkspacePtr workspace_ = makeEngineWorkspace();
  const Survey survey_;
  std::vector<LeftOutVolume> leftOut_;
  std::vector<ComputerId> targets_;
  std::vector<PartitionPair> pairs_;
};

}  // namespace

kel::BootReport lu_api_bootRestore(const kel::Survey& survey, const std::vector<kel::LeftOutVolume>& leftOut) {
  lu_api_boot_restore_impl frontEnd(survey, leftOut);
  lu_api_commit(&frontEnd);
  return frontEnd.report;
}
