#include "engine/planning/volume_change.h"

#include <algorithm>

#include "common/catalogue.h"
#include "engine/engine_errors.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "resizer/driver.h"
#include "resizer/errors.h"
#include "resizer/recognition.h"
#include "texts/engine_errors.h"

using Common::Error;

namespace {

/// Shows what would become of a change, while the disk stays as it is.
class TrialDisk : public Fdisk::SimpleDisk {
 public:
  explicit TrialDisk(Fdisk::SimpleDisk& disk) : disk_(disk) {
    sectorSize_ = disk.sectorSize();
    lastSector_ = disk.lastSector();
    geometry_ = disk.geometry();
  }
  [[nodiscard]] Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    return operation == IoOp::Read ? disk_.readExactly(first, buffer, count) : Error();
  }

 private:
  Fdisk::SimpleDisk& disk_;
};

}  // namespace

static Error notTaken(const Error& cause) {
  return Common::ErrorRecord::createWide(EngineError::notSupported, catalogueTexts[Text::labelNotTaken])
      .setCause(cause);
}

Error changeUnmountedVolume(PartitionParameters volume, resizer::DestinationOptions& options) {
  bool changed = false;
  const Error error = resizer::SetPartitionLabel(volume, options, changed);
  if (error.ok()) options.label = volume.label;
  return error.code() == resizer::ErrorCode::unableToSetVolumeLabel ? notTaken(error) : error;
}

/// Of a file system that the commit is still to make, only its type is known.
static Error tryOnNewVolume(std::uint32_t type, resizer::DestinationOptions& options) {
  const bool isChecked = resizer::IsCommonResizeType(type);
  const std::uint32_t longest = resizer::MaxLabelLength(type);
  if (longest == 0 || (options.checkAtNextStart && !isChecked)) return notTaken(resizer::UnableToSetVolumeLabel());
  std::fill(options.label.begin() + longest, options.label.end(), u'\0');
  return {};
}

Error tryVolumeChange(const virt_fs& future, resizer::DestinationOptions& options) {
  PartitionParameters volume;
  if (!future.origin || !findOrigin(*future.origin, volume)) return tryOnNewVolume(future.type, options);
  TrialDisk trial(*volume.drive);
  volume.drive = &trial;
  volume.type = future.type;
  return changeUnmountedVolume(volume, options);
}
