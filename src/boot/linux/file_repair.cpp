/*
 * Serves the repair of a Linux's files after its partitions were restored or copied: it finds new
 * names for partitions, makes changes and reports what can't be put right. follow is the centre of
 * the naming: it takes an old name with the verdict on it, and answers the new name, or the old
 * one where there is nothing to replace. Changes go through tryToChange, which asks checkAwake
 * first, and reports appear under the name that systemOn finds. The RepairRun given at the start
 * has to outlive the object.
 */
#include "boot/linux/file_repair.h"

#include <algorithm>

#include "boot/detection/linux_names.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/files/texts.h"
#include "boot/grub/partition_root.h"
#include "boot/linux_files/fs_spec_helper.h"
#include "boot/linux_files/hibernation.h"
#include "boot/linux_mapping/device_names.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/repair/covered_esp.h"
#include "texts/boot_repair.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {

using Common::Error, Common::WString;
using kel::PartitionPtr;

static CommitView viewOf(kel::RepairRun& run) {
  // A record that was made from what the systems claim isn't a numbering that the disk ever had as a whole.
  const auto formerOf = [&run](const PartitionPtr& partition) {
    // Without an origin, the partition with the same identifier in the snapshot is taken.
    const PartitionPtr origin = kel::findOriginInSnapshot(run.context, partition);
    return origin ? origin : kel::findPartitionsInWorkspace(run.context.snapshotWorkspace, partition->getIdentifier());
  };
  Partitions removed;
  for (const kel::DiskPtr& disk : kel::all(run.computer->getDisks())) {
    const kel::DiskPtr former = kel::findSnapshotDisk(run.context, disk);
    for (const PartitionPtr& each : kel::all(former ? former->getPartitions() : nullptr)) {
      // What a disk had in the snapshot counts as removed when no present partition results from
      // it.
      if (!kel::findResultingPartition(run.context, each)) removed.push_back(each);
    }
  }
  // These functions refer to run, so the view must not be used after run is gone.
  return {kel::partitionsOf(*run.computer), [&run](const PartitionPtr& each) { return run.isTouched(each); }, formerOf,
          removed, [&run](const kel::DiskPtr& disk) { return run.missesVolumes(disk); }};
}

static std::string makeChangeId() {
  Common::Guid id;
  return Common::Guid::createRandom(id) ? id.toString() : "";
}

std::string listTextsToWrite(const TextsToWrite& texts) {
  std::string list;
  for (const auto& [now, old] : texts)
    list += Common::toUtf8(formatMessage(catalogueTexts[Text::nameToWrite], {now, old}));
  return list;
}

FileRepair::FileRepair(const PartitionMapping& partitions, kel::RepairRun& run)
    : mapping(partitions), systems(viewOf(run)), runChangeId(makeChangeId()), run_(run) {}

PartitionPtr FileRepair::realViewOf(const PartitionPtr& partition) const {
  return partition ? kel::findPartitionOnComputer(run_.computer, partition->getIdentifier()) : nullptr;
}

WString FileRepair::systemOn(const PartitionPtr& partition) const {
  // A separate /boot, for example, gets the name of the one root that boots from it. With no root
  // or several, the name is looked up on the partition itself.
  const Partitions roots = systems.bootingFrom(partition);
  return kel::nameOfLinuxOn(roots.size() == 1 ? roots.front() : partition);
}

void FileRepair::noteSaved(const PartitionPtr& partition, const std::string& path) {
  // The text is read back from the partition, so the file must be written before this call. The
  // path isn't kept: wasSaved goes by text and partition, and a file that has changed since no
  // longer matches.
  if (const auto text = kel::readPartitionPath(partition, path)) savedMenus_.emplace(*text, partition);
}

bool FileRepair::wasSaved(const PartitionPtr& partition, const std::string& path) const {
  if (savedMenus_.empty()) return false;
  const auto [first, last] = savedMenus_.equal_range(kel::readPartitionPath(partition, path).value_or(""));
  return std::any_of(first, last, [&](const auto& saved) { return kel::samePartition(saved.second, partition); });
}

// Names

std::string FileRepair::follow(const std::string& spec, const Verdict& verdict, const PartitionPtr& home,
                               const Namer& nameByVolume) const {
  // PARTUUID is the last resort, for a volume that nameByVolume finds no name for.
  const Namer nameAnew = [&](PartitionInfo& info) {
    const std::string made = nameByVolume(info), partUuid = partUuidOf(*info.view());
    return made.empty() && !partUuid.empty() ? "PARTUUID=" + partUuid : made;
  };
  const PartitionName name = parsePartitionName(spec);
  std::string followed;
  // Names that parsePartitionName doesn't know are followed by the volume or the contents they
  // state; the verdict plays no part.
  if (name.form == PartitionName::none) {
    const bool isDevice = FSSpecHelper(spec).kind == FSSpecHelper::devicePath;
    followed = isDevice ? followVolume(spec, nameAnew) : followContents(spec, home, nameAnew);
  } else if (verdict.mayChange && verdict.hasLeftDisk && !name.signature) {
    // A new number alone wouldn't do for /dev/sda2 when its partition is on another disk now.
    // Names with a signature go to renameSpec even then. In both branches mayChange has to come
    // with a partition, as it is dereferenced.
    followed = nameAnew(*mapping.infoOf(verdict.partition));  // we don't know what the system calls that disk
    if (followed.empty()) reportDanger(home, Text::noPartitionForName, spec);
  } else if (verdict.mayChange) {
    followed = renameSpec(spec, *verdict.partition);
  }
  // An empty name stands for no change, which is why the helpers answer that when they find
  // nothing to do.
  if (followed.empty() || followed == spec) return spec;
  traceStep(Text::linuxNameReplaced, {spec, followed});
  return followed;
}

/// A recovery changes neither a UUID nor a label. A copy may have got others, and then its own files follow.
std::string FileRepair::followContents(const std::string& spec, const PartitionPtr& home, const Namer& nameAnew) const {
  const FSSpecHelper helper(spec);
  const kel::DiskPtr disk = home->getDisk();
  // Unless home has an origin identifier, a spec that still finds a volume is kept. With one, the
  // mapping decides, even if some volume answers to the spec.
  if (!kel::hasOriginIdentifier(home) && systems.findByContents(spec, disk)) return {};
  const PartitionInfoPtr info = helper.isUuid()    ? mapping.findByUuid(helper.uuid(), disk->getStrId())
                                : helper.isLabel() ? mapping.findByLabel(unescapeName(helper.label()), disk->getStrId())
                                                   : nullptr;
  if (!info) return {};
  // UUIDs are compared without regard to case, labels exactly and with their escapes resolved.
  const bool hasKeptIt = helper.isUuid() ? kel::equalsIgnoreCase(info->uuid(), helper.uuid())
                                         : Common::toUtf8(info->label()) == unescapeName(helper.label());
  if (hasKeptIt) return {};
  // A UUID is replaced by the volume's present one, say 1234-ABCD by 5678-EF01. A changed label
  // isn't replaced by the new label as such, but by whatever nameAnew makes.
  return helper.isUuid() && !isNullUuid(info->uuid()) ? helper.withValue(info->uuid()) : nameAnew(*info);
}

/// A logical volume that is gone, and whose contents are another volume's now.
std::string FileRepair::followVolume(const std::string& spec, const Namer& nameAnew) const {
  Location named;
  const PartitionInfoPtr info = parseLvmLocation(spec, named) ? mapping.findByLocation(named) : nullptr;
  const auto isStillThere = [&](const PartitionPtr& each) {
    Location own;
    return parseLvmLocation(kel::linuxDeviceName(each), own) && own == named;
  };
  // While some volume is still at the named location, the name stays, whatever the mapping has
  // found.
  return info && std::ranges::none_of(systems.commit().all, isStillThere) ? nameAnew(*info) : "";
}

WString FileRepair::ensureLabel(PartitionInfo& info) const {
  const WString label = info.label().empty() ? makeSwapLabel() : WString();
  if (!label.empty() && change(info.view(), Text::changedLinuxLabel, [&] { return info.setLabel(label); }).ok()) {
    traceStep(Text::linuxLabelMade, {Common::toUtf8(label), locationGrubDeviceText(info.location())});
  }
  // Taken from info and not from the label just made, as the change may have failed.
  return info.label();
}

std::string FileRepair::nameByContents(PartitionInfo& info) const {
  // Has to come before makeFstabSpec: a swap volume without a UUID needs a label to be named by.
  if (info.role() == LinuxRole::Swap && isNullUuid(info.uuid())) ensureLabel(info);
  return makeFstabSpec(info, {}, false);
}

// The report

Error FileRepair::change(const PartitionPtr& partition, TextId what, const std::function<Error()>& work) const {
  // A failure is reported here as well as returned; tryToChange leaves the report to its caller.
  const Error error = tryToChange(partition, what, work);
  if (error.failed()) run_.reportTrouble(systemOn(partition), error);
  return error;
}

Error FileRepair::tryToChange(const PartitionPtr& partition, TextId what, const std::function<Error()>& work) const {
  return run_.tryToChange(systemOn(partition), what, partition, [&] {
    // If the system is hibernated, work isn't run, and the error of checkAwake takes its place.
    // Such a system would wake with the file system as it remembers it.
    const Error asleep = checkAwake(partition);
    return kel::changedUnless(asleep.failed() ? asleep : work());
  });
}

Error FileRepair::adviseToWrite(const PartitionPtr& partition, const TextsToWrite& texts, const Error& cause) const {
  const std::string name = Common::toUtf8(partition->getSecondName());
  return makeError(kel::BootError::advice, Text::namesToWrite, {name, listTextsToWrite(texts)}).setCause(cause);
}

void FileRepair::note(const PartitionPtr& partition, const WString& text) const {
  run_.note(systemOn(partition), text);
}

void FileRepair::reportDanger(const PartitionPtr& partition, TextId text, const std::string& device) const {
  run_.reportTrouble(systemOn(partition), makeError(RetargetError::noPartitionForName, text, {device}));
}

void FileRepair::reportDeadName(const PartitionPtr& partition, const std::string& path, const std::string& name) const {
  run_.reportTrouble(systemOn(partition),
                     makeError(RetargetError::noPartitionForName, Text::linuxNameLeadsNowhere, {name, '/' + path}));
}

void FileRepair::reportDeadLine(const PartitionPtr& root, const FstabEntry& entry, const Verdict& verdict) const {
  const std::string home = Common::toUtf8(root->getSecondName());
  const PartitionPtr& left = verdict.onlyOneLeft;
  // Calls makeFstabSpec directly, since nameByContents could write a label to the disk, and this
  // is only a report.
  const std::string spec = left ? makeFstabSpec(*mapping.infoOf(left), {}, false) : "";
  const Error advice = spec.empty() ? makeError(kel::BootError::advice, Text::correctOrTakeOut, {home, entry.spec})
                                    : makeError(kel::BootError::advice, Text::writeTheOneLeft,
                                                {Common::toUtf8(left->getSecondName()), entry.file, home,
                                                 listTextsToWrite({{spec, entry.spec}})});
  run_.reportTrouble(
      systemOn(root),
      makeError(RetargetError::noPartitionForName, Text::fstabLineLeadsNowhere, {entry.file}).setCause(advice));
}

bool FileRepair::isLeftOut(const FstabEntry& entry, const Verdict& verdict) const {
  if (const kel::DiskPtr& disk = verdict.namedDisk) {
    // A line that names a disk is matched by place: a left-out volume on that disk must have been
    // mounted last where the line mounts it, such as at /home. UUID and label aren't tried after
    // that.
    return std::ranges::any_of(run_.context.leftOut, [&](const kel::LeftOutVolume& each) {
      return each.disk == kel::engineNumberOf(disk->getIdentifier()) &&
             readLastMounted(*disk, each.start) == mountPointOf(entry);
    });
  }
  const FSSpecHelper helper(entry.spec);
  // A UUID or label that a present volume still has needs nothing that was left out.
  if (helper.value.empty() || systems.findByContents(entry.spec, nullptr)) return false;
  return std::ranges::any_of(run_.context.leftOut, [&](const kel::LeftOutVolume& each) {
    return helper.isUuid() ? kel::equalsIgnoreCase(each.uuid, helper.uuid())
                           : helper.isLabel() && each.label == unescapeName(helper.label());
  });
}

void FileRepair::reportLeftOut(const PartitionPtr& root, const FstabEntry& entry) const {
  // In the same words as for the loader that lies there: the user has one thing to do.
  if (mountsEsp(entry) && kel::hasCoveredEsp(root->getDisk()))
    return run_.reportTrouble(systemOn(root), makeError(kel::BootError::advice, Text::efiPartitionIsCovered));
  // A swap line has no mount point to show, so the advice names its spec, and it becomes a note
  // instead of trouble.
  const bool isSwap = entry.vfstype == "swap";
  const Error advice = makeError(kel::BootError::advice, Text::restoreOrTakeOut,
                                 {Common::toUtf8(root->getSecondName()), isSwap ? entry.spec : entry.file});
  if (isSwap) return note(root, WString(catalogueTexts[Text::fstabAwaitsLeftOutSwap]) + u' ' + advice.describe());
  run_.reportTrouble(
      systemOn(root),
      makeError(RetargetError::noPartitionForName, Text::fstabNeedsLeftOut, {entry.file}).setCause(advice));
}

void FileRepair::reportUnreadable(const PartitionPtr& partition, const Error& reason) const {
  // Stays silent unless a system boots from the partition and the partition has changed, so an
  // unreadable file elsewhere isn't reported.
  const bool isOfSystem = !systems.bootingFrom(partition).empty();
  if (isOfSystem && systems.commit().hasChanged(partition)) run_.reportTrouble(systemOn(partition), reason);
}

}  // namespace RestoreAnywhere
