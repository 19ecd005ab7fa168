/*
 * Finds the Linux boot menus on a set of partitions, opens them, and works out which partitions
 * their device names, roots and swaps mean. The constructor of MenuReferences does this in a fixed
 * order: it collects the entries, finds the number the menu's own partition goes by, judges the
 * places of kernels and images, and last the roots. Each step reads what the one before has stored
 * in the entries or in ownDisk_ and ownPartition_. Each name becomes a Reference with candidate
 * and plausible partitions, and References judges them together.
 */
#include "boot/linux_menus/menu_references.h"

#include <algorithm>

#include "boot/detection/windows_files.h"
#include "boot/files/files.h"
#include "boot/files/texts.h"
#include "boot/grub/boot_sector.h"
#include "boot/grub/grub_reference.h"
#include "boot/grub/partition_root.h"
#include "boot/linux_files/fs_spec_helper.h"
#include "boot/linux_menus/loader_entries.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "resizer/fs_type.h"

namespace RestoreAnywhere {
namespace {

using kel::PartitionPtr;

// Rules out just two types. FAT and unknown types pass, so callers must expect a partition whose
// root can't be opened.
bool mayHoldLinuxFiles(const PartitionPtr& partition) {
  const std::uint32_t type = partition->getFileSystemType();
  return type != resizer::FSType::ntfs && type != resizer::FSType::linuxSwap;
}

/// What a boot sector can start. Each volume that Windows has formatted has the code for it.
bool holdsOwnLoader(const PartitionPtr& partition) {
  for (const char16_t* loader : {u"bootmgr", u"ntldr", u"io.sys"}) {
    if (kel::isFatOrNtfs(*partition) && kel::holdsFile(*partition, loader)) return true;
  }
  // Without such a file, GRUB's own code for BIOS in the partition's sectors also counts.
  return kel::holdsBiosGrub(partition->getDisk(), partition->getSectorAccess());
}

/// DOS, LILO and others start from there too. The code that Linux's tools put into each volume says that it doesn't.
bool mayHoldBootCode(const PartitionPtr& partition) {
  constexpr std::string_view signature = "\x55\xAA";
  std::string sector;
  const auto sectors = partition->getSectorAccess();
  if (sectors) kel::traceWhatIsThrown([&] { sector = kel::readBootSector(*sectors); });
  // The size is tested first, as substr(510) throws on a shorter text. An empty sector, as when
  // there is no sector access, thus gives false.
  return sector.size() >= 512 && sector.substr(510, 2) == signature &&
         !kel::bufferContainsString(sector, "not a bootable disk");
}

void addEfiMenus(const PartitionPtr& partition, rio_dir& root, std::vector<MenuFile>& menus) {
  const auto efi = kel::openSubdirectory(root, u"EFI");
  // Without an EFI folder the list is null and the loop doesn't run; an error while listing ends
  // it, and menus found until then stay.
  for (const auto folder = efi ? efi->list() : nullptr; folder && !folder->hasError(); folder->next()) {
    // The dot test also leaves out "." and "..", which would lead back to EFI itself or to the
    // root.
    if (folder->type() != EntryKind::directory || folder->name()[0] == u'.') continue;
    for (const char* name : {"grub.cfg", "grub.conf", "elilo.conf"}) {
      const std::string path = "EFI/" + Common::toUtf8(folder->name()) + '/' + name;
      // A folder can add several menus, one for each name it holds.
      if (kel::resolvePath(root, Common::fromUtf8(path))) menus.push_back({partition, path});
    }
  }
}

Partitions joined(Partitions first, const Partitions& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

}  // namespace

std::vector<MenuFile> findMenuFiles(const Partitions& partitions) {
  std::vector<MenuFile> menus;
  for (const PartitionPtr& partition : filter(partitions, mayHoldLinuxFiles)) {
    const auto root = partition->openRootDirectory();
    if (!root) continue;
    // A file that can't be read is looked for only when findConfigFile finds none, and is listed
    // under its name all the same.
    if (Common::WString name; kel::findConfigFile(*root, name) || kel::findUnreadConfigFile(*root, name))
      menus.push_back({partition, Common::toUtf8(name)});
    if (kel::isFatOrNtfs(*partition)) addEfiMenus(partition, *root, menus);
    const std::string folder = findLoaderEntries(*root);
    // The first entry's path stands for the whole folder; openMenuFile lists the folder again.
    // front() relies on a folder that findLoaderEntries names having at least one entry.
    if (!folder.empty()) menus.push_back({partition, folder + '/' + listLoaderEntries(*root, folder).front()});
  }
  return menus;
}

std::unique_ptr<LinuxBoot> openMenuFile(const MenuFile& file) {
  // Recognizes the paths that findMenuFiles makes for entry folders, also below another folder, as
  // in "boot/loader/entries/a.conf". The match ensures a slash for rfind below.
  if (file.path.ends_with(".conf") && file.path.find("loader/entries/") != file.path.npos) {
    kel::PartitionRoot root(file.partition);
    const std::string folder = file.path.substr(0, file.path.rfind('/'));
    std::vector<std::unique_ptr<EditedFile>> entries;
    // Opens all the listed files, whichever of them the path names, and keeps the order of the
    // list.
    for (const std::string& name : listLoaderEntries(root.mount(), folder))
      entries.push_back(std::make_unique<PartitionFile>(file.partition, folder + '/' + name));
    std::string variables;
    // The result only tells whether the file exists; it is opened anew by the path left in
    // `variables`.
    const bool hasVariables = kel::findGrubFile(root, "grubenv", variables) != nullptr;
    return openLoaderEntries(std::move(entries),
                             hasVariables ? std::make_unique<PartitionFile>(file.partition, variables) : nullptr);
  }
  auto menu = LinuxBoot::create(std::make_unique<PartitionFile>(file.partition, file.path));
  kel::PartitionRoot root(file.partition);
  std::string path;
  menu->setDeviceMap(kel::findGrubFile(root, "device.map", path));
  return menu;
}

MenuReferences::MenuReferences(const LinuxSystems& systems, PartitionPtr menuPartition, LinuxBoot& menu)
    : systems_(systems), menuPartition_(std::move(menuPartition)) {
  // Order matters here: judgeRoots falls back on the first entry, and describeRoot gives weight to
  // the first one that loads from a partition. The other entries therefore come last.
  std::vector<BootEntryPtr> all = kel::all(menu.bootEntries());
  const std::vector<BootEntryPtr> others = menu.otherEntries();
  all.insert(all.end(), others.begin(), others.end());
  for (const BootEntryPtr& entry : all) {
    // Entries beyond the limit get no verdicts and don't serve as evidence for the rest.
    if (entries.size() == mostReferences) break;
    // An entry that searches gets an empty location, so its device name isn't judged as a place.
    // Its kernel's partition comes from the search instead.
    const Location location = entry->rootSearch().empty() ? entry->rootLocation() : Location();
    entries.push_back({entry, location, entry->rootParameter(), entry->resumeParameter()});
  }
  findOwnPlace();
  judgeRoots(judgePlaces(menu));
}

const Partitions& MenuReferences::holdersOf(const std::string& path) {
  // Kept for each path, since the same kernel is asked for several times while judging. An empty
  // result is kept too.
  if (!holders_.contains(path)) {
    holders_[path] = filter(systems_.commit().all, [&](const PartitionPtr& each) {
      return mayHoldLinuxFiles(each) && kel::holdsPath(each, path);
    });
  }
  return holders_[path];
}

/// An entry that searches for the menu's partition tells it best. Of those that merely find their kernel there, the one
/// on the lowest disk does.
void MenuReferences::findOwnPlace() {
  for (const Entry& each : entries) {
    // Asked of the entry itself, because the stored location is empty where it searches.
    const Location place = each.entry->rootLocation();
    // The loader's disk, and whatever isn't a plain disk, counts as disk 0.
    const std::uint32_t disk = place.isOnPlainDisk() && place.disk != Location::loadersDisk ? place.disk : 0;
    const std::string search = each.entry->rootSearch();
    if (search.empty()) {
      // With kernels found here under disks 1 and 0, ownDisk_ ends as 0. The partition's number
      // stays unset, as a kernel's path alone doesn't prove it.
      if (contains(holdersOf(each.entry->kernelPath()), menuPartition_))
        ownDisk_ = std::min(disk, ownDisk_.value_or(disk));
    } else if (kel::samePartition(systems_.findByContents(search, menuPartition_->getDisk()), menuPartition_)) {
      // Replaces what earlier entries suggested and ends the search. Only here does ownPartition_
      // get a value.
      ownDisk_ = disk;
      ownPartition_ = place.partition;
      return;
    }
  }
}

/// A file like "/vmlinuz" lies on many a root, also on those that are unplugged or stay lost.
bool MenuReferences::mayMean(const Location& location, const PartitionPtr& holder, bool isAtHomeToo) const {
  // The menu's place tells nothing about the numbers on other disks, so a holder there can't be
  // ruled out.
  if (!isOnDisk(holder, menuPartition_->getDisk())) return true;
  // If the menu's disk is known as 0, a name on disk 1 can't mean a holder on the menu's disk.
  if (ownDisk_ && location.disk != ownDisk_ && location.disk != Location::loadersDisk) return false;
  // The partition's number is compared only when the menu's own is known and the file lies on its
  // partition too. Otherwise the holder passes, as its number may have changed.
  if (!ownPartition_ || !isAtHomeToo) return true;
  if (location.partition == ownPartition_ && kel::samePartition(holder, menuPartition_)) return true;
  // Locations count partitions from 0 and getNumber from 1, so partition 0 matches number 1.
  const auto hasNumber = [&](const PartitionPtr& each) { return each && each->getNumber(0) == location.partition + 1; };
  // The menu may still use the number of the partition that the commit knows as the holder's
  // former one.
  return hasNumber(holder) || hasNumber(systems_.commit().formerOf(holder));
}

Reference MenuReferences::describePlace(const Location& location, const std::string& path) {
  // Names of md or LVM devices, and of disks without a partition, give an empty Reference. It
  // still takes its slot, so that verdicts keep their index.
  if (!location.isOnPlainDisk() || location.partition >= Location::none) return {};
  const bool isAtHomeToo = contains(holdersOf(path), menuPartition_);
  const Partitions holders =
      filter(holdersOf(path), [&](const PartitionPtr& each) { return mayMean(location, each, isAtHomeToo); });
  // Partitions of unknown type are plausible but no candidates, since their files can't confirm
  // the path.
  return {.name = {PartitionName::grub, locationGrubDiskText(location), location.partition + 1},
          .candidates = holders,
          .plausible = joined(holders, systems_.ofType("unknown")),
          .ownership = contains(holders, menuPartition_) ? Reference::perhapsOwn : Reference::notOwn};
}

Reference MenuReferences::describeBootSector(const Location& location) const {
  if (!location.isOnPlainDisk() || location.partition >= Location::none) return {};
  // The number counts as proof only on the menu's own disk, with that disk's number known and the
  // partition unchanged by the commit.
  const auto isNamedAsBefore = [&](const PartitionPtr& each) {
    return ownDisk_ && isOnDisk(each, menuPartition_->getDisk()) && each->getNumber(0) == location.partition + 1 &&
           !systems_.commit().hasChanged(each);
  };
  const Partitions starting = filter(systems_.commit().all, [&](const PartitionPtr& each) {
    // Passing false keeps mayMean from comparing partition numbers. A partition with a loader of
    // its own may have moved; one with mere boot code must pass isNamedAsBefore.
    return mayMean(location, each, false) && (holdsOwnLoader(each) || (isNamedAsBefore(each) && mayHoldBootCode(each)));
  });
  // Wider than the candidates: boot code on any partition makes it plausible, whatever its number
  // or disk.
  const auto mayStart = [&](const PartitionPtr& each) { return contains(starting, each) || mayHoldBootCode(each); };
  return {.name = {PartitionName::grub, locationGrubDiskText(location), location.partition + 1},
          .candidates = starting,
          .plausible = joined(filter(systems_.commit().all, mayStart), systems_.ofType("unknown"))};
}

std::vector<Reference> MenuReferences::judgePlaces(LinuxBoot& menu) {
  std::vector<Reference> places;
  for (const Entry& each : entries) {
    const std::string path = each.entry->kernelPath();
    // "chainloader +1" loads a sector and no file, so there is no path whose holders could be
    // looked up.
    const bool isBootSector = each.entry->isChainloader() && path.starts_with('+');
    places.push_back(isBootSector ? describeBootSector(each.location) : describePlace(each.location, path));
  }
  // These two follow the entries, so with 3 entries their verdicts are at 3 and 4.
  places.push_back(describePlace(menu.splashImageLocation(), menu.splashImagePath()));
  places.push_back(describePlace(menu.gfxmenuLocation(), menu.gfxmenuPath()));
  const auto startsWithoutPlace = [&](const Entry& each) {
    return each.location == Location() && (each.entry->rootSearch().empty() || ownPartition_) &&
           contains(holdersOf(each.entry->kernelPath()), menuPartition_);
  };
  // A menu starts the system beside it. Where no other entry does, one that finds its kernel here means this place, and
  // none that we can't look into.
  if (std::ranges::none_of(entries, startsWithoutPlace)) {
    for (Reference& place : places) place.unread = systems_.ofType("unknown");
  }
  const std::vector<Verdict> verdicts = References(systems_.commit(), menuPartition_, places).judge();
  splashImage = verdicts[entries.size()];
  gfxmenu = verdicts[entries.size() + 1];

  for (std::size_t i = 0; i < entries.size(); ++i) {
    Entry& each = entries[i];
    const BootEntry& entry = *each.entry;
    each.locationVerdict = verdicts[i];
    // What a search finds goes before the verdict on a device name. An entry with neither search
    // nor place is taken to load from the menu's partition if it is ELILO's or the kernel lies
    // there; otherwise kernelPartition isn't set.
    if (const std::string search = entry.rootSearch(); !search.empty()) {
      each.kernelPartition = systems_.findByContents(search, menuPartition_->getDisk());
    } else if (each.location != Location()) {
      each.kernelPartition = verdicts[i].partition;
    } else if (entry.isElilo() || contains(holdersOf(entry.kernelPath()), menuPartition_)) {
      each.kernelPartition = menuPartition_;
    }
  }
  // Handed on with their `unread` lists, for judgeRoots to use as evidence when it finds no home.
  return places;
}

// A second system may keep its kernel beside the first one's, so only the first entry that loads from there is surely
// that.
Reference MenuReferences::describeRoot(const Entry& entry, const Partitions& booting, const PartitionPtr& home) const {
  const auto isRoot = [&](const PartitionPtr& each) { return systems_.on(each) != nullptr; };
  const auto sharesKernels = [&](const Entry& each) {
    return kel::samePartition(each.kernelPartition, entry.kernelPartition);
  };
  Reference reference{parsePartitionName(stripQuotes(entry.root))};
  if (reference.name.form == PartitionName::none) return reference;
  const auto isAsInFstab = [&](const PartitionPtr& root) {
    return parsePartitionName(systems_.on(root)->rootSpec()) == reference.name;
  };
  // An entry's root is confirmed when a system that boots from the kernel's partition names its
  // root the same way in fstab.
  const Partitions confirmed = filter(booting, isAsInFstab);
  // The search finds at least this entry: booting is empty without a kernel partition. Comparing
  // the text lets later entries with the same root count as first too.
  const bool isFirst = !booting.empty() && std::ranges::find_if(entries, sharesKernels)->root == entry.root;

  // Agreement with fstab wins. Without it, the first entry may mean any system that boots from
  // there, while a later one with another root gets no candidates.
  reference.candidates = confirmed.empty() && isFirst ? booting : confirmed;
  // With no candidates, any partition that holds a known system is plausible, not just those
  // booting from here.
  reference.plausible = joined(reference.candidates.empty() ? filter(systems_.commit().all, isRoot) : booting,
                               systems_.ofType("unknown"));
  if (booting.empty() && entry.kernelPartition) {
    // One that we can't read is known where it is the only one.
    const kel::DiskPtr disk = entry.kernelPartition->getDisk();
    const Partitions unread = filter(systems_.commit().all, [&](const PartitionPtr& each) {
      return isOnDisk(each, disk) && kel::mayHoldUnreadFiles(each);
    });
    // A single unreadable partition is a candidate only if the commit misses no volume of the
    // disk, as the root could be on a missing one. With two or more, they are merely plausible.
    if (unread.size() == 1 && !systems_.commit().missesVolumes(disk)) reference.candidates = unread;
    reference.plausible = joined(reference.plausible, unread);
    reference.areCandidatesGuessed = true;
  }
  // Only fstab's agreement makes the name surely the home's own.
  if (contains(reference.candidates, home))
    reference.ownership = confirmed.empty() ? Reference::perhapsOwn : Reference::own;
  return reference;
}

void MenuReferences::judgeRoots(const std::vector<Reference>& places) {
  std::vector<std::pair<PartitionPtr, Partitions>> known;
  // Remembers the systems for each partition, as many entries share one. The lists are returned as
  // copies, so growth of `known` doesn't harm them. A null partition gives an empty list.
  const auto bootingFrom = [&](const PartitionPtr& partition) {
    for (const auto& each : known) {
      if (kel::samePartition(each.first, partition)) return each.second;
    }
    return partition ? known.emplace_back(partition, systems_.bootingFrom(partition)).second : Partitions();
  };
  Partitions homes = bootingFrom(menuPartition_);
  // If none or several systems boot from the menu's partition, the first entry's kernel decides.
  // Should that not give exactly one either, home stays null.
  if (homes.size() != 1 && !entries.empty()) homes = bootingFrom(entries.front().kernelPartition);
  const PartitionPtr home = homes.size() == 1 ? homes.front() : nullptr;

  std::vector<Reference> names;
  const Partitions swaps = systems_.ofType("swap");
  for (const Entry& each : entries) {
    const Partitions booting = bootingFrom(each.kernelPartition);
    // A swap is a candidate if it lies on the root's disk, or on the kernel's where no root is
    // known. With two or more systems booting from there, none is, since the swap could belong to
    // either.
    const auto isBesideRoot = [&](const PartitionPtr& swap) {
      const PartitionPtr root = booting.empty() ? each.kernelPartition : booting.front();
      return booting.size() < 2 && root && isOnDisk(swap, root->getDisk());
    };
    // Two names for each entry, root then resume, even if one is empty: entry 3 has 6 and 7. The
    // loop at the end relies on this.
    names.push_back(describeRoot(each, booting, home));
    names.push_back({.name = parsePartitionName(stripQuotes(each.resume)),
                     .candidates = filter(swaps, isBesideRoot),
                     .plausible = swaps,
                     .meansOther = true,
                     .areCandidatesGuessed = true});
  }
  const auto startsHomeByContents = [&](const Entry& each) {
    return kel::samePartition(systems_.findByContents(stripQuotes(each.root), menuPartition_->getDisk()), home);
  };
  // Unknown partitions are left out only when some entry's root, looked up by contents, is the
  // home itself.
  if (!home || std::ranges::none_of(entries, startsHomeByContents)) {
    for (Reference& name : names) name.unread = systems_.ofType("unknown");
  }
  // Then only the menu's own place tells which numbers it knows.
  if (!home) names.insert(names.end(), places.begin(), places.end());
  const References references(systems_.commit(), home ? home : menuPartition_, std::move(names));
  const std::vector<Verdict> verdicts = references.judge();
  for (std::size_t i = 0; i < entries.size(); ++i) {
    entries[i].rootVerdict = verdicts[2 * i];
    entries[i].resumeVerdict = verdicts[2 * i + 1];
    entries[i].identifiedRoot = references.identify(2 * i);
  }
}

}  // namespace RestoreAnywhere
