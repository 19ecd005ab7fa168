#include "engine/queue/archived_contents.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "common/trace.h"
#include "engine/archive/archive_computer.h"
#include "engine/model/holders.h"
#include "engine/state/engine_failure.h"
#include "fdisk/failed_sectors.h"
#include "resizer/driver.h"
#include "resizer/errors.h"

using Common::Error;

namespace {

/// Both ends, by which file systems are known.
Error clearEnds(PartitionParameters place) {
  // Clearing also follows a canceled restore, and a flag still set could stop it.
  place.cancelFlag = nullptr;
  resizer::DestinationOptions options;
  options.leavesOutFailedSectors = true;
  return resizer::FormatDestination(place, options);
}

/// An archive may write no more than the used sectors, and old signatures would stay beside them. What it has for other
/// places would be somebody's loss. Nor does it know what the user may do without.
class PlaceToRestore final : public Fdisk::SimpleDisk {
 public:
  PlaceToRestore(const PartitionParameters& place, bool clearsFirst, bool leavesOutFailedSectors)
      : place_(place), clearsFirst_(clearsFirst), leavesOutFailedSectors_(leavesOutFailedSectors) {
    sectorSize_ = place.drive->sectorSize();
    lastSector_ = place.drive->lastSector();
    geometry_ = place.drive->geometry();
  }
  Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation != IoOp::Write) {
      // What was written here is not all on the disk, so reading it back gives the kept error
      // rather than wrong data.
      const bool isThere = std::ranges::none_of(
          notWhole_, [&](const Fdisk::SectorExtent& e) { return rangesOverlap(e.first, e.count, first, count); });
      return isThere ? place_.drive->readExactly(first, buffer, count) : leftOut_;
    }
    // Subtracting avoids overflow in first + count. With start 100 and size 50, 10 sectors at 140
    // pass (40 <= 40), 11 don't (40 <= 39).
    const bool isInside = first >= place_.start && count <= place_.size && first - place_.start <= place_.size - count;
    if (!isInside) return engineFailure(EngineError::doesNotFit);
    // Set before clearing, so a failed clearing counts as begun too.
    if (!std::exchange(hasBegun_, true) && clearsFirst_) {
      if (Error error = clearEnds(place_); error.failed() && !isLeftOut(error)) return error;
    }
    Error error = place_.drive->io(operation, first, buffer, count);
    if (!isLeftOut(error)) return error;
    notWhole_.push_back({first, count});
    return {};
  }
  Error sync() override { return place_.drive->sync(); }
  bool hasBegun() const { return hasBegun_; }
  const Error& leftOut() const { return leftOut_; }

 private:
  bool isLeftOut(const Error& error) {
    if (!leavesOutFailedSectors_ || !(Fdisk::isRestWritten(error) || resizer::isAllWritten(error))) return false;
    Common::keepFirst(leftOut_, Common::ErrorRecord::create(resizer::ErrorCode::writeFailed)
                                    .setCause(error)
                                    .setField(resizer::allIsWrittenField, std::int64_t{1}));
    return true;
  }

  const PartitionParameters place_;
  const bool clearsFirst_, leavesOutFailedSectors_;
  bool hasBegun_ = false;
  std::vector<Fdisk::SectorExtent> notWhole_;
  Error leftOut_;
};

}  // namespace

Error restoreContents(const holder& archived, PartitionParameters& destination,
                      const resizer::DestinationOptions& options, Fdisk::ChangeBlockTracker* tracker) {
  const PartitionParameters place = destination;
  PlaceToRestore drive(place, !tracker, options.leavesOutFailedSectors);
  destination.drive = &drive;
  Error error = readArchivePartitionData(archived, destination, options, tracker);
  destination.drive = place.drive;
  if (error.ok() || resizer::isAllWritten(error)) {
    // An earlier error stays ahead of left out sectors, but a failed sync replaces either.
    keepFirst(error, drive.leftOut());
    if (Error lost = drive.sync(); lost.failed()) error = lost;
  }
  if (error.failed() && !resizer::isAllWritten(error) && drive.hasBegun()) traceText(3, clearEnds(place));
  return error;
}
