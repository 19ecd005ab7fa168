/*
 * Rewrites the device specs in one root's fstab so that they name the partitions that stand for
 * the old ones now. retargetFstabOn opens the file, has judge reach a verdict on the system's
 * mounts, takes each entry through remapFstabEntry and saves once, if a spec has changed. The
 * mounts were read when the FileRepair was made, while the file is opened anew, so both are
 * compared before a line is touched. A failure leaves here with the code retargetingFailed.
 */
#include "boot/linux/fstab_retargeting.h"

#include <algorithm>

#include "boot/linux_files/fs_spec_helper.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/views/trace.h"
#include "common/error_codes.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;
using kel::PartitionPtr;

bool isAwaited(const FstabEntry& entry) {
  constexpr const char* waiving[] = {"nofail", "noauto", "x-systemd.automount"};
  return std::ranges::none_of(waiving, [&](const char* option) { return hasMountOption(entry, option); });
}

/// A swap area that is missing only delays it.
bool stopsTheStart(const FstabEntry& entry) { return entry.vfstype != "swap" && isAwaited(entry); }

/// A verdict of the contents alone is overruled by a GUID that another system has told of.
std::vector<Verdict> judge(const FileRepair& repair, const LinuxSystem& system) {
  std::vector<Reference> references = repair.systems.referencesOf(system);
  for (Reference& reference : references) {
    // Only a reference with a GUID that the verdicts would otherwise treat as notOwn is looked at.
    // The others go to References as they came.
    if (!reference.name.guid || reference.ownership != Reference::notOwn) continue;
    const auto known = repair.mapping.findByPartitionGuid(*reference.name.guid, system.root->getDisk()->getStrId());
    // The lookup can also answer with a partition that still carries this GUID. Only where the
    // current GUID differs has the old one been given up, and then that partition becomes the sole
    // candidate.
    const bool hasLostIt = known && known->view()->getPartitionGuid() != reference.name.guid;
    if (hasLostIt) reference.candidates = {repair.realViewOf(known->view())};
  }
  return References(repair.systems.commit(), system.root, std::move(references)).judge();
}

Error failed(const Error& cause) {
  return makeError(RetargetError::retargetingFailed, Text::fstabNotChanged).setCause(cause);
}

}  // namespace

// At most one trouble is told before the renaming, and the order of the branches decides which: an
// heir comes before a removed volume, that before one left out, and a dead name comes last.
bool remapFstabEntry(const FileRepair& repair, const PartitionPtr& root, FstabEntry& entry, const Verdict& verdict) {
  if (FSSpecHelper(entry.spec).kind == FSSpecHelper::unknown) {
    kel::traceFailure(makeError(RetargetError::specUnknown, Text::fstabSpecUnknown, {entry.spec}));
  }
  if (verdict.isInherited && entry.vfstype != "swap") {  // no other volume is taken for a swap area
    repair.note(root, formatMessage(catalogueTexts[Text::fstabNamesHeir], {entry.spec, entry.file}));
  } else if (stopsTheStart(entry) && (verdict.wasRemoved || repair.systems.namesRemoved(entry.spec))) {
    repair.note(root, formatMessage(catalogueTexts[Text::fstabNamesRemoved], {entry.spec, entry.file}));
  } else if (entry.file != "/" && isAwaited(entry) && repair.isLeftOut(entry, verdict)) {
    repair.reportLeftOut(root, entry);
  } else if (verdict.isDead) {
    // A passno other than 0 asks for a check of the file system at boot, so a dead name there gets
    // a text of its own.
    const TextId text = entry.passno ? Text::checkedEntryNotFound : Text::noPartitionForName;
    kel::traceFailure(makeError(RetargetError::noPartitionForName, text, {entry.spec}));
    const bool isOwn = entry.file == "/";
    if (stopsTheStart(entry))
      isOwn ? repair.reportDeadName(root, fstabPath, entry.spec) : repair.reportDeadLine(root, entry, verdict);
  }
  const auto nameAnew = [&](PartitionInfo& info) { return repair.nameByContents(info); };
  // The argument is evaluated before std::exchange assigns, so follow still reads the old spec.
  const std::string old = std::exchange(entry.spec, repair.follow(entry.spec, verdict, root, nameAnew));
  // This comes after the renaming, so the note shows the spec that the line has now.
  if (verdict.isGuess && entry.vfstype != "swap")
    repair.note(root, formatMessage(catalogueTexts[Text::fstabMayNameOther], {entry.spec, entry.file}));
  return entry.spec != old;
}

Error retargetFstabOn(FileRepair& repair, const PartitionPtr& root) try {
  traceStep(Text::retargetingFstab);
  const auto fstab = FstabConfig::create(std::make_unique<PartitionFile>(root, fstabPath));
  const LinuxSystem* system = repair.systems.on(root);
  if (const Error& cause = fstab->readError(); cause.failed() || !system) {
    const Error error = makeError(RetargetError::fstabNotOpened, Text::fstabNotOpened).setCause(cause);
    if (system && cause.code() != Common::ErrorCode::fileNotFound) repair.reportUnreadable(root, error);
    return failed(error);
  }

  // The mounts still hold the specs from before the first save. A second pass would skip the
  // corrected lines but tell of the others' troubles again.
  if (const std::string id = fstab->changeId(); !id.empty() && id == repair.runChangeId) return {};

  const std::vector<Verdict> verdicts = judge(repair, *system);
  TextsToWrite changes;
  for (std::size_t i = 0; i < verdicts.size(); ++i) {
    auto [number, entry] = system->mounts[i];
    // The entry is a copy, and number is its place in the file. A line that has changed or gone
    // since the systems were read is skipped, for its verdict was reached on another text.
    const bool isAsRead = number < fstab->entryCount() && fstab->entry(number) == entry;
    if (!isAsRead || !remapFstabEntry(repair, root, entry, verdicts[i])) continue;
    fstab->setSpec(number, entry.spec);
    // The new text comes first, then the one to be replaced: /dev/sda3 turned into /dev/sda2 for
    // /home gives "/dev/sda2 /home" and "/dev/sda3 /home". The old spec is still in the mounts, as
    // only the copy was changed.
    changes.emplace_back(entry.spec + ' ' + entry.file, system->mounts[i].line.spec + ' ' + entry.file);
  }
  if (changes.empty()) return {};
  fstab->setChangeId(repair.runChangeId);
  const Error error = repair.change(root, Text::changedFstab, [&] {
    const Error cause = fstab->save();
    return cause.ok() ? cause : failed(repair.adviseToWrite(root, changes, cause));
  });
  // A failed save is wrapped already. What the change answers by itself, as for a system that
  // sleeps, is wrapped here.
  return error.ok() || error.code() == RetargetError::retargetingFailed ? error : failed(error);
} catch (const Error& error) {
  repair.reportUnreadable(root, failed(error));
  return failed(error);
}

}  // namespace RestoreAnywhere
