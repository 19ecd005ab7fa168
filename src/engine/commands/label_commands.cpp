// Commands that write into the file system of a partition: its label, and the request for a check.
#include <algorithm>

#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/commands/partition_change.h"
#include "engine/hooks.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/model.h"
#include "engine/model/vol_handler.h"
#include "engine/planning/volume_change.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "platform/windows/layer.h"
#include "resizer/errors.h"

namespace Code = EngineCommand;
using Common::Error;
using Common::ErrorRecord;

/// Empty for a volume that the system hasn't mounted.
static Common::WString findMountPoint(const holder& partition) {
  Common::WString path;
  if (partition.volume && partition.volume->getPathName(path).failed()) path.clear();
  return path;
}

static Error labelMounted(const Common::WString& path, const resizer::DestinationOptions& options, bool direct) {
  if (!direct) return {};
  Engine::callNotifyHook(0, 1);
  const std::uint32_t status = Windows::LayerNT::instance().SetVolumeLabelW(path.c_str(), options.label.data());
  Engine::callNotifyHook(1, 1);
  return status ? ErrorRecord::createSystemStatus(status) : Error();
}

static Error changeUnmounted(EngineState& state, const holder& partition, resizer::DestinationOptions& options) {
  const PartitionParameters* known = state.volumeRecords.of(partition);
  if (state.directMode) {
    PartitionParameters volume = *known;
    volume.drive = mediumOf(partition);
    return volume.drive ? changeUnmountedVolume(volume, options) : engineFailure(EngineError::volumeNotLocked);
  }
  const auto future = getHolderVirtFs(partition);
  return tryVolumeChange(future ? *future : virt_fs(partition, known), options);
}

/// Does what the options ask for, a label or a check. Null: the partition has no contents yet.
static void changeVolume(EngineState& state, holder* partition, resizer::DestinationOptions options) {
  const bool direct = state.directMode;
  if (partition && !areHolderMemberDisksReady(*partition)) {
    state.lastError = engineFailure(EngineError::notWritable, {}, partition->getDisk());
    return;
  }
  if (partition) state.volumeRecords.refreshVolumeInformation(*partition);
  const PartitionParameters* known = partition ? state.volumeRecords.of(*partition) : nullptr;
  if (!known || resizer::MaxLabelLength(known->type) == 0) {
    state.lastError = engineFailure(EngineError::labelNotSet);
    return;
  }
  const Common::WString path = findMountPoint(*partition);
  // The drivers of all others can't, and have to let go of the volume first.
  const bool systemCan = options.labelPresent && resizer::IsExtFamily(known->type);
  const bool isMounted = systemCan && !path.empty();

  PartitionChange change(state, Code::setLabel);
  if (!change.begin(*partition, isMounted ? ChangeNeeds::writableDisk : ChangeNeeds::ownVolume)) return;
  const Error reason = isMounted ? labelMounted(path, options, direct) : changeUnmounted(state, *partition, options);
  if (reason.failed()) {
    const bool isCanceled = reason.find(resizer::ErrorCode::canceled).failed();
    const bool isOfCommit = state.runningRecord;  // which reports its failures itself
    if (direct && !isMounted && !isCanceled && !isOfCommit) {
      Engine::callErrorHook(0, partition->getId(), Code::setLabel, reason);
    }
    state.lastError = engineFailure(EngineError::labelNotSet, reason);
    return;
  }
  if (direct) {
    state.volumeRecords.removeVolumeRecordsOverlapping(*partition->getDisk(), partition->first, partition->count);
    state.volumeRecords.refreshVolumeInformation(*partition);
  } else if (options.labelPresent) {
    virt_fs& future = planFor(state, *partition);
    future.wishes.options.labelPresent = true;
    future.wishes.options.label = options.label;
    future.applyRequestedLabel();
  }
  change.end(partition);
}

static resizer::DestinationOptions labelOptions(std::uint64_t argument) {
  constexpr std::size_t longest = 32;
  resizer::DestinationOptions options;
  options.labelPresent = true;
  const auto* text = reinterpret_cast<const char16_t*>(argument);
  if (text) Common::WStringView(text).copy(options.label.data(), longest);
  return options;
}

static void setVolumeLabel(EngineState& state, CommandCall& call) {
  if (call.argument) call.keepText();
  if (holder* partition = currentPartition(state)) changeVolume(state, partition, labelOptions(call.argument));
}

/// The partition as it is on the disk until the queue is carried out. Null when the queue makes it, or fills it with
/// other contents.
static holder* findPresent(holder& partition) {
  if (liesAtItsOrigin(partition)) return &partition;
  const std::optional<VolumeExtent> origin = getHolderVirtFs(partition)->origin;
  stddisk* disk = origin ? findDiskByNumber(origin->diskId) : nullptr;
  if (!disk) return nullptr;
  const auto isPresent = [&](const holder& item) {
    return item.getId() == partition.getId() && originOf(item).first == origin->first;
  };
  for (HolderEnumerator saved(*disk, walkOnly, &disk->getLayout(savedLayout)); saved.next();) {
    if (isPresent(*saved.current())) return saved.current();
  }
  holder* volume = disk->savedHolders.head;  // of a disk group
  while (volume && !isPresent(*volume)) volume = volume->link.next;
  return volume;
}

/// Past the queue, whatever waits in it.
static void setVolumeLabelNow(EngineState& state, CommandCall& call) {
  holder* const partition = currentPartition(state);
  if (!partition) return;
  holder* const present = findPresent(*partition);
  const VolHandlerPtr volume = present ? present->volume : nullptr;
  const std::uint32_t locksBefore = volume ? volume->lockState : 0;
  const bool wasTrial = std::exchange(state.trialMode, false), wasDirect = std::exchange(state.directMode, true);
  const EarlierCancelAside aside(state);
  const AskAboutFailedSectors asking;  // a volume may be built anew for its label
  changeVolume(state, present, labelOptions(call.argument));
  state.trialMode = wasTrial;
  state.directMode = wasDirect;
  if (present && present != partition) discardDescription(state);  // the next replay shows the label
  if (!volume || locksBefore & volumeLockWrite) return;
  const Error lost = volume->releaseLocks((volumeLockWrite | volumeLockDeferred) & ~locksBefore);
  if (state.lastError.ok()) state.lastError = lost;
}

static void requestFileSystemCheck(EngineState& state, CommandCall&) {
  resizer::DestinationOptions options;
  options.checkAtNextStart = true;
  if (holder* partition = currentPartition(state)) changeVolume(state, partition, options);
}

std::span<const Command> labelCommands() {
  static constexpr Command commands[] = {
      {Code::setLabel, Selected::holder, setVolumeLabel},
      {Code::setLabelNow, Selected::holder, setVolumeLabelNow},
      {Code::requestCheck, Selected::holder, requestFileSystemCheck},
  };
  return commands;
}
