#include "engine/queue/archived_contents.h"

#include <utility>

#include "common/trace.h"
#include "engine/archive/archive_computer.h"
#include "engine/state/engine_failure.h"
#include "resizer/driver.h"
#include "resizer/errors.h"

using Common::Error;

namespace {

/// Both ends, by which file systems are known.
Error clearEnds(PartitionParameters place) {
  place.cancelFlag = nullptr;
  return resizer::FormatDestination(place, {});
}

/// An archive may write no more than the used sectors, and old signatures would stay beside them. What it has for other
/// places would be somebody's loss.
class PlaceToRestore final : public Fdisk::SimpleDisk {
 public:
  PlaceToRestore(const PartitionParameters& place, bool clearsFirst) : place_(place), clearsFirst_(clearsFirst) {
    sectorSize_ = place.drive->sectorSize();
    lastSector_ = place.drive->lastSector();
    geometry_ = place.drive->geometry();
  }
  Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation != IoOp::Write) return place_.drive->readExactly(first, buffer, count);
    const bool isInside = first >= place_.start && count <= place_.size && first - place_.start <= place_.size - count;
    if (!isInside) return engineFailure(EngineError::doesNotFit);
    if (!std::exchange(hasBegun_, true) && clearsFirst_) {
      if (Error error = clearEnds(place_); error.failed()) return error;
    }
    return place_.drive->io(operation, first, buffer, count);
  }
  Error sync() override { return place_.drive->sync(); }
  bool hasBegun() const { return hasBegun_; }

 private:
  const PartitionParameters place_;
  const bool clearsFirst_;
  bool hasBegun_ = false;
};

}  // namespace

Error restoreContents(const holder& archived, PartitionParameters& destination,
                      const resizer::DestinationOptions& options, Fdisk::ChangeBlockTracker* tracker) {
  const PartitionParameters place = destination;
  PlaceToRestore drive(place, !tracker);
  destination.drive = &drive;
  Error error = readArchivePartitionData(archived, destination, options, tracker);
  destination.drive = place.drive;
  if (error.ok() || resizer::isAllWritten(error)) {
    if (Error lost = drive.sync(); lost.failed()) error = lost;
  }
  if (error.failed() && !resizer::isAllWritten(error) && drive.hasBegun()) traceText(3, clearEnds(place));
  return error;
}
