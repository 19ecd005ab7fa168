#include "engine/queue/archived_contents.h"

#include <utility>

#include "common/trace.h"
#include "engine/archive/archive_computer.h"
#include "engine/model/table_io.h"
#include "resizer/driver.h"

using Common::Error;

namespace {

/// Both ends, by which file systems are known.
Error clearEnds(PartitionParameters place) {
  place.cancelFlag = nullptr;
  return resizer::FormatDestination(place, {});
}

/// An archive may write no more than the used sectors, and old signatures would stay beside them.
class PlaceToRestore final : public Medium {
 public:
  PlaceToRestore(const PartitionParameters& place, bool clearsFirst)
      : Medium(static_cast<stddisk&>(*place.drive)), place_(place), clearsFirst_(clearsFirst) {}
  Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation == IoOp::Write && !std::exchange(hasBegun_, true) && clearsFirst_) {
      if (Error error = clearEnds(place_); error.failed()) return error;
    }
    return Medium::io(operation, first, buffer, count);
  }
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
  if (error.ok()) error = drive.sync();
  if (error.failed() && drive.hasBegun()) traceText(3, clearEnds(place));
  return error;
}
