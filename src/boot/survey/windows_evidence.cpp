// What Windows' own files know of the partitions that it starts from.
#include <algorithm>

#include "boot/detection/boot_sector_probe.h"
#include "boot/detection/windows_files.h"
#include "boot/files/texts.h"
#include "boot/survey/evidence_sources.h"
#include "boot/views/finders.h"
#include "boot/windows/mounted_devices.h"
#include "boot/windows/offline_registry.h"
#include "fdisk/format/gpt.h"
#include "fdisk/gpt_types.h"

namespace kel {
namespace {

using Location = nt_boot_device_location;
using Role = MenuReference::Role;

// The positional braces follow the order of KnownAs: partition GUID, disk GUID, signature. Start
// sector, partition number and BIOS number are left behind, because they tell a place and not a
// value that a partition can get back.
KnownAs valuesOf(const Location& location) {
  return {location.partitionGuid, location.diskGuid, location.diskSignature};
}

// The disks must differ, so a partition is no clone of itself. Both pointers are dereferenced, so
// callers check for null first.
bool isClone(const PartitionPtr& a, const PartitionPtr& b) {
  return !areOnSameDisk(a, b) && a->getSerialNumber() == b->getSerialNumber();
}

/// Whether the location names a disk that is attached, and isn't this one.
bool namesOtherDisk(const Location& location, const DiskPtr& disk) {
  // Each disk is compared by the one value that fits its scheme: the disk GUID for GPT, the
  // signature for the rest. A location without a signature holds an empty optional, which equals
  // no disk's signature.
  return std::ranges::any_of(all(disk->getComputer()->getDisks()), [&](const DiskPtr& other) {
    const bool isNamed = other->getEngineValue266() == Scheme::gpt
                             ? location.diskGuid == other->getDiskGuid()
                             : location.diskSignature == other->getEngineValue261();
    return isNamed && !samePartitionLocation(other, disk);
  });
}

/// The drive that the SOFTWARE hive has the system on. It is large, so it is the last to be asked.
std::optional<char16_t> readSystemLetter(i_dir& root, const Common::WString& systemRoot) {
  // Each step passes a null on to the next, so a missing folder, hive, key or value all end as no
  // letter.
  const auto config = openConfigDirectory(root, systemRoot);
  const KeyPtr software = config ? openHive(*config, u"software", true) : nullptr;
  const KeyPtr key = software ? software->openKey(u"Microsoft\\Windows NT\\CurrentVersion") : nullptr;
  const ValuePtr value = key ? key->value(u"SystemRoot") : nullptr;
  const Fdisk::NamedVars::Var data = value ? value->get() : Fdisk::NamedVars::Var();
  if (!value || checkValueType(*value, data, ValueType::text).failed()) return std::nullopt;
  const Common::WString& path = data.get<Common::WString>();
  // A path such as "C:\Windows" gives 'C'. Anything shorter than two characters, or without a
  // colon in second place, gives none.
  return path.size() >= 2 && path[1] == u':' ? std::optional(path[0]) : std::nullopt;
}

// A drive letter's record comes in two forms. The one with a partition GUID is tried first. The
// other has a disk signature and an offset in bytes, which becomes a sector here: with sectors of
// 512 bytes, 1,048,576 becomes 2048.
std::optional<Location> findLetter(const MountedDevicesTable& table, char16_t letter) {
  const MountedDevice* device = findMountedDeviceByName(table, Common::WString(u"\\DosDevices\\") + letter + u':');
  if (!device) return std::nullopt;
  if (const auto guid = parseDmioRecord(device->data)) return Location{.partitionGuid = guid};
  const auto record = parseNtSignatureRecord(device->data);
  if (!record) return std::nullopt;
  return Location{.diskSignature = record->signature.value(),
                  .startSector = record->offset.value() / Location::sectorSize};
}

class WindowsSurvey {
 public:
  // The files are looked up once, and no step changes them afterwards. What the steps learn goes
  // into the evidence, which is held by reference and has to outlive this object.
  explicit WindowsSurvey(Evidence& evidence) : evidence_(evidence), files_(findWindowsFiles(*evidence.computer())) {}

  /// From the sure to the likely: each step narrows down what the next can mean.
  void run() {
    // References that already lead to a partition go first. What they claim takes partitions out
    // of the later searches, which skip those with known values.
    forEachReference(&WindowsSurvey::takeIfItWorks);
    for (const WindowsFolder& folder : files_.folders) settleDisagreement(folder);
    forEachReference(&WindowsSurvey::takeBootManager);
    forEachReference(&WindowsSurvey::matchOnOwnDisk);
    for (const WindowsFolder& folder : files_.folders) takeOwnLetter(folder);
    forEachReference(&WindowsSurvey::matchAnywhere);
    forEachReference(&WindowsSurvey::takeBootIniEntry);
    // From here on the steps no longer match references. They read what the partitions have turned
    // out to be known by, so they have to come after all the matching.
    forEachReference(&WindowsSurvey::markRecovery);
    markActive();
    nameSystems();
  }

 private:
  // A step goes through all menus before the next step starts. So a later step can build on what
  // any menu has told, and not just on the menus before its own.
  void forEachReference(void (WindowsSurvey::*step)(const WindowsMenu&, const MenuReference&)) {
    for (const WindowsMenu& menu : files_.menus) {
      for (const MenuReference& reference : menu.references) (this->*step)(menu, reference);
    }
  }

  // Without a system root, any Windows on the partition will do. Otherwise the folder has to match
  // too, whatever its case.
  bool holdsWindows(const PartitionPtr& partition, const Common::WString& systemRoot = {}) const {
    return std::ranges::any_of(files_.folders, [&](const WindowsFolder& folder) {
      return samePartition(folder.partition, partition) &&
             (systemRoot.empty() || wstringEqualsNoCase(folder.systemRoot, systemRoot));
    });
  }

  // A system needs its Windows folder and an image needs its file. Any other role gives false, so
  // a boot manager never finds a partition by this way.
  bool holds(const PartitionPtr& partition, const MenuReference& reference) const {
    if (reference.role == Role::system) return holdsWindows(partition, reference.path);
    return reference.role == Role::image && holdsFile(*partition, reference.path);
  }

  /// A Windows that a BIOS starts has no use for the values of a GPT: its files keep those of the MBR.
  bool staysWithMbr(const DiskPtr& disk) const {
    bool hasBiosMenu = false;
    for (const WindowsMenu& menu : files_.menus) {
      if (!samePartitionLocation(menu.partition->getDisk(), disk)) continue;
      hasBiosMenu |= menu.isForBiosOnGpt();
      const auto namesMbr = [](const MenuReference& each) { return each.location.diskSignature.has_value(); };
      // One EFI store that names a signature decides against the MBR, wherever it stands among the
      // menus. That is why this returns at once, while a BIOS menu is only noted until the loop
      // ends.
      if (menu.kind == WindowsMenu::efiStore && std::ranges::any_of(menu.references, namesMbr)) return false;
    }
    return hasBiosMenu;
  }

  /// Whether a file of the home disk may mean the partition by these values, though it doesn't have them.
  bool mayMean(const Location& location, const PartitionPtr& partition, const DiskPtr& home) const {
    // The tests go from the disk to the place on it, and then to whoever has the values now. A
    // start sector has to agree exactly, while a GUID says nothing of the place and so asks only
    // for a partition that was found again.
    const DiskPtr disk = partition->getDisk();
    if (!evidence_.isWritten(disk) || !evidence_.mayLieOn(disk, valuesOf(location))) return false;
    if (location.diskSignature && staysWithMbr(disk)) return false;
    // Stores keep entries of partitions that are long gone from their disk.
    if (!samePartitionLocation(disk, home) && namesOtherDisk(location, disk)) return false;
    // A partition that was never lost has kept its GUID. Only its disk may have got another signature.
    const bool fitsPlace =
        location.partitionGuid ? evidence_.isFind(partition) : location.startSector == menuStartOf(*partition);
    const PartitionPtr carrier = fitsPlace ? findCarrier(location, home) : nullptr;
    // Values that a partition already carries aren't given to a second one, except to a copy. If
    // disk B was copied from disk A, the store on B still leads to the partition on A. Its twin on
    // B, with the same serial number, may then be meant, but only by files of B itself.
    return fitsPlace && (!carrier || (samePartitionLocation(disk, home) && isClone(carrier, partition)));
  }

  void takeIfItWorks(const WindowsMenu& menu, const MenuReference& reference) {
    // The carrier has these values already, so the claim only confirms them. If it is the twin of
    // the menu's own partition, the reference is left to the later steps, which can give it to the
    // copy.
    const PartitionPtr carrier = findCarrier(reference.location, menu.partition->getDisk());
    // A store that was copied with its disk names the original.
    if (carrier && !isClone(carrier, menu.partition)) evidence_.claim(carrier, valuesOf(reference.location));
  }

  // The partition GUID is left out of the comparison, since it differs between the entries of a
  // healthy store. References that name no disk are skipped. If two entries name signature 1 and a
  // third names a disk GUID, the third ends the search with true. One menu that names two disks is
  // enough.
  bool doMenusDisagree(const DiskPtr& disk) const {
    std::optional<KnownAs> first;
    for (const WindowsMenu& menu : files_.menus) {
      if (!samePartitionLocation(menu.partition->getDisk(), disk)) continue;
      for (const MenuReference& reference : menu.references) {
        const KnownAs named = {.diskGuid = reference.location.diskGuid, .signature = reference.location.diskSignature};
        if (named == KnownAs()) continue;
        if (first && first != named) return true;
        first = named;
      }
    }
    return false;
  }

  /// A disk that was converted or installed anew keeps its old store. Windows' own letter tells which one is in use.
  void settleDisagreement(const WindowsFolder& folder) {
    if (!doMenusDisagree(folder.partition->getDisk())) return;
    takeOwnLetter(folder);
    // The letter may have told only the partition's GUID. Every store that names the same GUID, on
    // whatever disk, can now add the values of the disk.
    for (const WindowsMenu& menu : files_.menus) {
      for (const MenuReference& reference : menu.references) completeKnown(reference);
    }
  }

  void takeBootManager(const WindowsMenu& menu, const MenuReference& reference) {
    // A boot manager's reference means the partition that the menu itself lies on, so there is
    // nothing to search. It only has to be plausible there.
    if (reference.role == Role::bootManager && mayMean(reference.location, menu.partition, menu.partition->getDisk())) {
      evidence_.claim(menu.partition, valuesOf(reference.location));
    }
  }

  std::vector<PartitionPtr> findCandidates(const WindowsMenu& menu, const MenuReference& reference) const {
    std::vector<PartitionPtr> candidates = partitionsOf(*evidence_.computer());
    std::erase_if(candidates, [&](const PartitionPtr& each) {
      // A partition with known values is out even if it fits, so a later reference can't take it
      // over. The look at its files comes last, after the tests that need only the values.
      return evidence_.knownAs(each) || !mayMean(reference.location, each, menu.partition->getDisk()) ||
             !holds(each, reference);
    });
    return candidates;
  }

  /// A partition that another file has told of has the same GUID: then the store adds that of the disk.
  bool completeKnown(const MenuReference& reference) {
    const auto& guid = reference.location.partitionGuid;
    const PartitionPtr known = findFirst(iterate(evidence_.finds()), [&](const PartitionPtr& find) {
      // The test for a GUID has to stay. Without it, a reference that has none would equal any
      // find whose GUID isn't known yet, as two empty optionals are equal.
      return guid && evidence_.knownAs(find).value_or(KnownAs()).guid == guid;
    });
    if (known) evidence_.claim(known, valuesOf(reference.location));
    return known != nullptr;
  }

  // Only a partition GUID can count as claimed. A location by signature and start sector never
  // does, so it still takes part in the matching and can still be a rival.
  bool isClaimed(const Location& location) const {
    const auto isIt = [&](const Claim& claim) { return claim.values.guid == location.partitionGuid; };
    return location.partitionGuid && std::ranges::any_of(evidence_.claims(), isIt);
  }

  /// Exactly one partition fits the reference, and no other reference of the menu fits that partition.
  void matchAmong(const std::vector<PartitionPtr>& candidates, const WindowsMenu& menu,
                  const MenuReference& reference) {
    if (candidates.size() != 1) return;
    // Two entries for \Windows with different GUIDs and a single find that holds \Windows leave it
    // open which is meant, so neither is claimed. Once one of the GUIDs is claimed elsewhere, it
    // is no rival any more and the other entry gets the find. Entries with equal locations don't
    // compete.
    const auto isRival = [&](const MenuReference& other) {
      return other.role == reference.role && other.location != reference.location && !isClaimed(other.location) &&
             mayMean(other.location, candidates.front(), menu.partition->getDisk()) && holds(candidates.front(), other);
    };
    if (std::ranges::none_of(menu.references, isRival))
      evidence_.claim(candidates.front(), valuesOf(reference.location));
  }

  void matchOnOwnDisk(const WindowsMenu& menu, const MenuReference& reference) {
    if (reference.role != Role::system || isClaimed(reference.location)) return;
    std::vector<PartitionPtr> candidates = findCandidates(menu, reference);
    // This step looks no further than the menu's own disk. Candidates on other disks would only
    // make the match ambiguous, and they get their turn in matchAnywhere.
    std::erase_if(candidates, [&](const PartitionPtr& each) { return !areOnSameDisk(each, menu.partition); });
    matchAmong(candidates, menu, reference);
  }

  void matchAnywhere(const WindowsMenu& menu, const MenuReference& reference) {
    if (reference.role == Role::bootManager || completeKnown(reference)) return;
    std::vector<PartitionPtr> candidates = findCandidates(menu, reference);
    const auto isElsewhere = [&](const PartitionPtr& each) { return !areOnSameDisk(each, menu.partition); };
    // The menu's own disk has precedence. One candidate there and two elsewhere leave one, which
    // can match. If all are elsewhere they stay, and two of them are too many for matchAmong.
    if (!std::ranges::all_of(candidates, isElsewhere)) std::erase_if(candidates, isElsewhere);
    matchAmong(candidates, menu, reference);
  }

  void takeOwnLetter(const WindowsFolder& folder) {
    const PartitionPtr& partition = folder.partition;
    const DiskPtr disk = partition->getDisk();
    const auto root = evidence_.isWritten(disk) ? partition->openRootDirectory() : nullptr;
    MountedDevicesTable table;
    if (!root || !openConfigDirectory(*root, folder.systemRoot)) return;
    if (const Common::Error error = readMountedDevices(*root, folder.systemRoot, table); error.failed()) {
      // A folder without a configuration directory has been passed over silently above. A failed
      // read is reported as damage only for a system that starts from a queued partition, since
      // the others are no part of this recovery.
      if (startsFromFind(folder)) evidence_.addDamage({nameOf(folder), error});
      return;
    }

    std::optional<Location> own = findLetter(table, u'C');
    // If C: leads to this very partition, its values are in effect and need no further test. No
    // carrier at all gives null, which samePartition takes as a mismatch.
    if (own && samePartition(findCarrier(*own, disk), partition)) return evidence_.claim(partition, valuesOf(*own));
    // C: is usually the system's own letter, but its record may mean another partition. It is
    // confirmed by the GUID already known or by the start sector. If C: starts at 2048 and this
    // partition at 206848, the SOFTWARE hive is asked, and a system root of "D:\Windows" leads to
    // the record of D: instead.
    const bool isConfirmed =
        own && (own->partitionGuid ? own->partitionGuid == evidence_.knownAs(partition).value_or(KnownAs()).guid
                                   : own->startSector == menuStartOf(*partition));
    if (!isConfirmed) own = findLetter(table, readSystemLetter(*root, folder.systemRoot).value_or(u'C'));
    if (own && mayMean(*own, partition, disk)) evidence_.claim(partition, valuesOf(*own));
  }

  /// ntldr counts the primary partitions in the order of their slots. Where this one isn't enough, boot.ini is mended.
  void takeBootIniEntry(const WindowsMenu& menu, const MenuReference& reference) {
    const Location& location = reference.location;
    if (menu.kind != WindowsMenu::bootIni || menu.isForBiosOnGpt() || location.biosNumber != firstBiosDisk) return;
    std::vector<PartitionPtr> holders = all(menu.partition->getDisk()->getPartitions());
    std::erase_if(holders, [&](const PartitionPtr& each) { return !holds(each, reference); });
    // Two entries with the same folder and different places can't both mean the one holder, so
    // nothing is claimed then.
    const auto isRival = [&](const MenuReference& other) {
      return wstringEqualsNoCase(other.path, reference.path) && other.location != location;
    };
    if (holders.size() != 1 || std::ranges::any_of(menu.references, isRival)) return;

    evidence_.claim(holders.front(), {.signature = location.diskSignature});
    const std::uint32_t number = location.partitionNumber.value_or(0);
    const bool isPrimary = holders.front()->getNumber(0) <= primarySlots;
    // The numbers of boot.ini start at 1 and the slots at 0, so partition(2) becomes slot 1. A
    // missing number counts as 0 and fails the range check, which also keeps the unsigned
    // subtraction from wrapping around.
    if (evidence_.isFind(holders.front()) && isPrimary && number >= 1 && number <= primarySlots) {
      evidence_.entryOf(holders.front()).slot = number - 1;
    }
  }

  void markRecovery(const WindowsMenu&, const MenuReference& reference) {
    if (reference.role != Role::image || !reference.location.partitionGuid) return;
    for (const PartitionPtr& find : evidence_.finds()) {
      const bool isNamed = evidence_.knownAs(find).value_or(KnownAs()).guid == reference.location.partitionGuid;
      const bool isRecovery = findText(narrowBytes(reference.path), "\\WindowsRE\\") >= 0;
      // A partition with a Windows of its own can hold the recovery image as well. It has to keep
      // its type and its letter, so it is passed over.
      if (!isNamed || !isRecovery || holdsWindows(find)) continue;
      FormerEntry& entry = evidence_.entryOf(find);
      entry.gptType = Fdisk::GptType::windowsRecovery;
      entry.gptAttributes = Fdisk::Format::GptAttribute::required | Fdisk::Format::GptAttribute::noLetter;
    }
  }

  /// Whether the entry names a Windows that is there, by the values that its disk is known by.
  bool startsWindows(const WindowsMenu& menu, const MenuReference& entry) const {
    const Location& location = entry.location;
    return entry.role == Role::system && std::ranges::any_of(files_.folders, [&](const WindowsFolder& folder) {
             if (!wstringEqualsNoCase(folder.systemRoot, entry.path)) return false;
             // An entry without a start sector tells no place to compare, so a Windows with the
             // same folder on the menu's disk is enough.
             if (!location.startSector) return areOnSameDisk(folder.partition, menu.partition);
             const DiskPtr disk = folder.partition->getDisk();
             const std::uint32_t signature =
                 findDiskValues(evidence_.claims(), disk).signature.value_or(disk->getEngineValue261());
             return location.startSector == menuStartOf(*folder.partition) && location.diskSignature == signature;
           });
  }

  bool startsWindows(const PartitionPtr& find, BootSectorKind code) const {
    const auto kind = code == BootSectorKind::bootmgr ? WindowsMenu::biosStore : WindowsMenu::bootIni;
    // DOS has no menu that leads to a Windows, so it is ruled out before the kind above can
    // matter. The loader is checked last, for a menu that has passed all else.
    return code != BootSectorKind::msDos && std::ranges::any_of(files_.menus, [&](const WindowsMenu& menu) {
             const auto starts = [&](const MenuReference& entry) { return startsWindows(menu, entry); };
             return menu.kind == kind && samePartition(menu.partition, find) &&
                    std::ranges::any_of(menu.references, starts) && checkLoaderOf(menu).ok();
           });
  }

  /// A newer Windows leaves the loader of an older one where it was, and starts it from its own menu. A maker's rescue
  /// system and an earlier installation have all the files too, but their menus lead to no Windows.
  void markActive() {
    constexpr struct {
      BootSectorKind code;
      const char16_t *loader, *menu;
    } starts[] = {{BootSectorKind::bootmgr, u"bootmgr", u"Boot\\BCD"},
                  {BootSectorKind::ntldr, u"ntldr", u"boot.ini"},
                  {BootSectorKind::msDos, u"io.sys", u"msdos.sys"}};
    // Finds that start a Windows are passed to makeActive at once, in the order of the table, and
    // the rest wait here until all three kinds are through. So a DOS partition or a rescue system
    // comes after each of them.
    std::vector<PartitionPtr> others;
    for (const auto& start : starts) {
      for (const PartitionPtr& find : evidence_.finds()) {
        const bool isPrimary =
            find->getDisk()->getEngineValue266() == Scheme::mbr && find->getNumber(0) <= primarySlots;
        // The code in the boot sector has to be that of the row. A leftover ntldr beside a boot
        // sector for bootmgr therefore doesn't count as a start of its own.
        if (!isPrimary || !isFatOrNtfs(*find) || probeBootSector(*find) != start.code) continue;
        if (!holdsFile(*find, start.loader) || !holdsFile(*find, start.menu)) continue;
        startsWindows(find, start.code) ? evidence_.makeActive(find) : others.push_back(find);
      }
    }
    for (const PartitionPtr& find : others) evidence_.makeActive(find);
  }

  bool startsFromFind(const WindowsFolder& folder) const {
    // A Windows on a partition that was never lost counts too if one of its menus lies on a find,
    // for it can't start without that. The menus are indexes into the list of files_.
    if (folder.isWithoutLoader && !isNamedByMenu(folder)) return false;
    const auto isLost = [&](std::size_t menu) { return evidence_.isFind(files_.menus[menu].partition); };
    return evidence_.isFind(folder.partition) || std::ranges::any_of(folder.menus, isLost);
  }

  /// Whether a menu, which may be another disk's, names it by the values that it has turned out to be known by.
  bool isNamedByMenu(const WindowsFolder& folder) const {
    const KnownAs known = evidence_.knownAs(folder.partition).value_or(KnownAs());
    const auto isIts = [&](const MenuReference& entry) {
      const Location& location = entry.location;
      if (location.partitionGuid) return known.guid == location.partitionGuid;
      // A signature names only the disk, so the start sector has to single out the partition on
      // it.
      return location.startSector == menuStartOf(*folder.partition) && location.diskSignature == known.signature;
    };
    return std::ranges::any_of(files_.menus,
                               [&](const WindowsMenu& menu) { return std::ranges::any_of(menu.references, isIts); });
  }

  /// Of several entries that lead nowhere, that which has turned out to be this one's.
  Common::WString nameOf(const WindowsFolder& folder) const {
    const KnownAs known = evidence_.knownAs(folder.partition).value_or(KnownAs());
    for (const std::size_t menu : folder.menus) {
      for (const MenuReference& entry : files_.menus[menu].references) {
        // The GUID decides if one is known, otherwise the start sector does. The first match that
        // has a description wins, and entries without one are skipped.
        const bool isIts = known.guid ? entry.location.partitionGuid == known.guid
                                      : entry.location.startSector == menuStartOf(*folder.partition);
        if (isIts && !entry.description.empty()) return entry.description;
      }
    }
    // The menu of a copied disk still leads to the original.
    const auto isOriginal = [&](const WindowsFolder& other) {
      return !other.menus.empty() && isClone(other.partition, folder.partition);
    };
    const auto original = std::ranges::find_if(files_.folders, isOriginal);
    // The recursion is one step deep: the original has menus, so its own call can't come here for
    // another name.
    return folder.menus.empty() && original != files_.folders.end() ? nameOf(*original) : folder.name;
  }

  void nameSystems() {
    for (const WindowsFolder& folder : files_.folders) {
      if (!startsFromFind(folder)) continue;
      const auto isStopped = [&](std::size_t menu) { return files_.menus[menu].isForBiosOnGpt(); };
      // A system counts as stopped only if not one of its menus can start it. The test for an
      // empty list is needed because all_of is true for no menus, and front() below needs one.
      const bool areAll = !folder.menus.empty() && std::ranges::all_of(folder.menus, isStopped);
      areAll ? evidence_.addStoppedByGpt({files_.menus[folder.menus.front()].partition->getDisk(), nameOf(folder)})
             : evidence_.addSystem(nameOf(folder));
    }
  }

  Evidence& evidence_;
  const WindowsFiles files_;
};

}  // namespace

// The survey object lives only for this call, and its results stay in the evidence.
void surveyWindows(Evidence& evidence) { WindowsSurvey(evidence).run(); }

}  // namespace kel
