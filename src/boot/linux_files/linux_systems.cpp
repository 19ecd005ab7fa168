/*
 * Finds the Linux systems among the partitions of a commit, and works out which partitions the
 * lines of their fstabs mean. The constructor notes type, UUID, label and last mount point of each
 * partition, reads a system from those that may be a root, and sets aside mere copies of other
 * systems. For one fstab line, describe collects the partitions that it probably or possibly
 * means; referencesOf then compares the lines of a system with each other, and findMounted lets
 * References judge the outcome. The notes are taken once, so a LinuxSystems doesn't see later
 * changes in them.
 */
#include "boot/linux_files/linux_systems.h"

#include <algorithm>

#include "boot/detection/efi_loaders.h"
#include "boot/detection/linux_names.h"
#include "boot/files/texts.h"
#include "boot/grub/partition_root.h"
#include "boot/linux_files/fs_spec_helper.h"
#include "boot/linux_mapping/device_names.h"
#include "boot/linux_mapping/linux_roles.h"
#include "boot/views/trace.h"
#include "common/byte_view.h"
#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "resizer/ext/superblock.h"
#include "resizer/fs_type.h"

namespace RestoreAnywhere {
namespace {

using kel::PartitionPtr;
namespace FSType = resizer::FSType;

/// The kernel's ext4 mounts all three of its family.
std::uint32_t familyOf(std::uint32_t type) {
  if (resizer::IsExtFamily(type)) return FSType::ext4;
  if (type == FSType::fat16) return FSType::fat32;
  constexpr std::uint32_t named[] = {FSType::fat32, FSType::ntfs, FSType::exFat, FSType::linuxSwap, FSType::lvm};
  return std::ranges::count(named, type) ? type : FSType::none;
}

// A type not known here, such as "xfs", gives none. Volumes of types that the other overload
// doesn't know have the same value, so ofType("xfs") returns just those.
std::uint32_t familyOf(const std::string& vfstype) {
  if (vfstype.starts_with("ext")) return FSType::ext4;
  if (vfstype == "vfat" || vfstype == "msdos") return FSType::fat32;
  if (vfstype.find("ntfs") != vfstype.npos) return FSType::ntfs;
  if (vfstype.starts_with("exfat")) return FSType::exFat;
  return vfstype == "swap" ? FSType::linuxSwap : FSType::none;
}

/// The sectors are a disk's or a partition's.
template <class Sectors>
std::string readLastMounted(Sectors& sectors, std::uint64_t start, std::uint32_t sectorSize) {
  using resizer::Ext::Superblock;
  const std::uint64_t count = Common::divideUp(Superblock::place + sizeof(Superblock), sectorSize);
  Fdisk::AlignedBuffer bytes(count * sectorSize);
  if (sectors.transferSectors(IoOp::Read, start, bytes.data(), count).failed()) return {};
  const auto point = Common::ByteView(bytes.bytes()).at<Superblock>(Superblock::place)->lastMounted;
  // The field has a fixed size. Without a zero in it, find returns its end and the whole field is
  // taken.
  return {point.begin(), std::ranges::find(point, '\0')};
}

std::optional<LinuxSystem> readSystem(const PartitionPtr& root) try {
  const auto fstab = FstabConfig::create(std::make_unique<PartitionFile>(root, fstabPath));
  // Either an fstab or an issue file is enough. With only the latter, the system has no mounts.
  if (fstab->readError().failed() && !kel::hasLinuxIssueFile(root)) return std::nullopt;
  LinuxSystem system{root};
  for (std::uint32_t i = 0; i < fstab->entryCount() && system.mounts.size() < mostReferences; ++i) {
    try {
      const FstabEntry line = fstab->entry(i);
      // The number in the file is kept beside the line, as skipped lines shift the places: if
      // entry 1 is a bind mount, mounts[1] is entry 2. A line whose numbers can't be read costs
      // only itself.
      if (!hasMountOption(line, "bind") && !hasMountOption(line, "rbind")) system.mounts.push_back({i, line});
    } catch (const FstabInvalidFileFormatError& error) {
      kel::traceFailure(error);
    }
  }
  kel::PartitionRoot files(root);
  if (const auto list = kel::openPartitionPath(files, fstabDeviceListPath)) readFstabDevicesMeta(*list, system.devices);
  system.crypttab = kel::readPartitionPath(root, crypttabPath).value_or("");
  return system;
} catch (const Common::Error& error) {
  kel::traceFailure(error);
  return std::nullopt;
}

// Partitions with the flag or with an EFI loader are taken from all disks. Only if none of them is
// on the given disk are its own FAT volumes judged by their role, so the loop below can't add one
// twice.
Partitions findEsps(const Partitions& fats, const kel::DiskPtr& disk) {
  Partitions esps = filter(
      fats, [](const PartitionPtr& each) { return each->getEngineFlag131() || !kel::findEfiLoaders(*each).empty(); });
  const auto isAtHome = [&](const PartitionPtr& each) { return isOnDisk(each, disk); };
  if (std::ranges::any_of(esps, isAtHome)) return esps;
  // Some systems have only the loader that every bootable stick has.
  for (const PartitionPtr& each : filter(fats, isAtHome)) {
    if (detectLinuxRole(*each) == LinuxRole::Esp) esps.push_back(each);
  }
  return esps;
}

bool mounts(const LinuxSystem& system, const std::string& point) {
  return std::ranges::any_of(system.mounts, [&](const auto& mount) { return mountPointOf(mount.line) == point; });
}

}  // namespace

bool hasMountOption(const FstabEntry& line, std::string_view option) {
  return std::ranges::count(splitAt(line.mntops, ','), option) != 0;
}

std::string mountPointOf(const FstabEntry& line) {
  // "/home/" gives "/home". For "/" nothing but slashes is found, npos + 1 wraps to 0, and max
  // keeps one character, so the root stays "/".
  return line.file.substr(0, std::max<std::size_t>(line.file.find_last_not_of('/') + 1, 1));
}

bool mountsEsp(const FstabEntry& line) {
  const std::string point = mountPointOf(line);
  // "/boot" is often an ext volume with the kernels, so the type has to be FAT as well.
  return (point == "/boot/efi" || point == "/efi" || point == "/boot") && familyOf(line.vfstype) == FSType::fat32;
}

std::string readLastMounted(kel::disk_info& disk, std::uint64_t start) {
  return readLastMounted(disk, start, disk.getSectorSize());
}

std::string LinuxSystem::rootSpec() const {
  const auto mount = std::ranges::find_if(mounts, [](const Mount& each) { return mountPointOf(each.line) == "/"; });
  return mount == mounts.end() ? "" : mount->line.spec;
}

/// The commit with its answers for all partitions: each name of each file asks for them.
static CommitView withFormers(CommitView commit) {
  std::map<PartitionPtr, PartitionPtr> formers;
  for (const PartitionPtr& each : commit.all) formers.emplace(each, commit.formerOf(each));
  // The map is filled before this, since formerOf is moved away here. The old function goes along
  // to answer for partitions that aren't in commit.all.
  commit.formerOf = [formers = std::move(formers), find = std::move(commit.formerOf)](const PartitionPtr& partition) {
    const auto known = formers.find(partition);
    return known == formers.end() ? find(partition) : known->second;
  };
  return commit;
}

LinuxSystems::LinuxSystems(CommitView commit) : commit_(withFormers(std::move(commit))) {
  for (const PartitionPtr& partition : commit_.all) {
    kel::PartitionHelper names(partition);
    const std::uint32_t type = familyOf(names.getFileSystemType());
    volumes_.push_back(
        {partition, type, names.getUuid(), Common::toUtf8(names.getLabel()),
         type == FSType::ext4 ? readLastMounted(*partition, 0, partition->getDisk()->getSectorSize()) : ""});
    // One that our drivers don't know may be mounted.
    auto system = type == FSType::ext4 || type == FSType::none ? readSystem(partition) : std::nullopt;
    if (system) systems_.push_back(std::move(*system));
  }
  // The copies are collected first and erased afterwards, because systems_ is still being walked
  // here. A system is never its own copy, as isCopyOf wants different UUIDs.
  for (const LinuxSystem& system : systems_) {
    const auto isOriginal = [&](const LinuxSystem& other) { return isCopyOf(system, other); };
    if (std::ranges::any_of(systems_, isOriginal)) backups_.push_back(system.root);
  }
  std::erase_if(systems_, [&](const LinuxSystem& each) { return isBackup(each.root); });
}

// The system must come from this object. Its root then has a volume, and the result of find can be
// used unchecked.
const LinuxSystems::Volume& LinuxSystems::volumeOf(const LinuxSystem& system) const {
  return *std::ranges::find(volumes_, system.root, &Volume::partition);
}

/// A clone has the original's UUID too, and may be started in its place.
bool LinuxSystems::isCopyOf(const LinuxSystem& copy, const LinuxSystem& original) const {
  // Example: a root with UUID a was last mounted at "/", and its files were copied to a volume
  // with UUID b, last mounted at "/mnt/backup". Both fstabs name UUID a for "/", so the second is
  // a copy. Where either volume doesn't tell its last mount point, both are kept as systems.
  const Volume &copied = volumeOf(copy), &started = volumeOf(original);
  const bool isNeverStarted = !copied.lastMounted.empty() && copied.lastMounted != "/";
  return isNeverStarted && started.lastMounted == "/" && copied.uuid != started.uuid && !copy.rootSpec().empty() &&
         copy.rootSpec() == original.rootSpec();
}

const LinuxSystem* LinuxSystems::on(const PartitionPtr& root) const {
  const auto isIt = [&](const LinuxSystem& each) { return kel::samePartition(each.root, root); };
  const auto system = std::ranges::find_if(systems_, isIt);
  return system == systems_.end() ? nullptr : &*system;
}

Partitions LinuxSystems::volumesWhere(const std::function<bool(const Volume&)>& fits) const {
  Partitions partitions;
  for (const Volume& volume : volumes_) {
    if (fits(volume)) partitions.push_back(volume.partition);
  }
  return partitions;
}

Partitions LinuxSystems::ofType(const std::string& vfstype) const {
  // A list such as "ext4,xfs" is treated like "auto": anything but swap and LVM fits.
  const bool takesAny = vfstype == "auto" || vfstype.find(',') != vfstype.npos;
  return volumesWhere([&](const Volume& each) {
    return takesAny ? each.type != FSType::linuxSwap && each.type != FSType::lvm : each.type == familyOf(vfstype);
  });
}

PartitionPtr LinuxSystems::findByContents(const std::string& spec, const kel::DiskPtr& disk) const {
  const FSSpecHelper helper(spec);
  // An empty value would match the volumes that have no UUID or label.
  if (helper.value.empty()) return nullptr;
  const Partitions carriers = volumesWhere([&](const Volume& each) {
    return helper.isUuid() ? kel::equalsIgnoreCase(each.uuid, helper.uuid())
                           : helper.isLabel() && each.label == unescapeName(helper.label());
  });
  // Clones share UUIDs and labels, so the given disk decides between them. If none is on it, the
  // first in the order of commit_.all is returned.
  const auto onDisk = std::ranges::find_if(carriers, [&](const PartitionPtr& each) { return isOnDisk(each, disk); });
  return onDisk != carriers.end() ? *onDisk : carriers.empty() ? nullptr : carriers.front();
}

bool LinuxSystems::namesRemoved(const std::string& spec) const {
  const FSSpecHelper helper(spec);
  const auto isNamed = [&](const PartitionPtr& each) {
    const std::string serial = each->getSerialNumber();
    // Nobody knows any more what file system it had.
    if (serial.size() == 8 && kel::equalsIgnoreCase(kel::formatNtfsSerial(serial), helper.uuid())) return true;
    // Eight bytes that didn't match as an NTFS serial are still compared by the UUID that
    // PartitionHelper gives. Four bytes are a FAT serial.
    const std::string uuid = serial.size() == 4 ? kel::formatFatSerial(serial) : kel::PartitionHelper(each).getUuid();
    return kel::equalsIgnoreCase(uuid, helper.uuid());
  };
  // isUuid has to be asked first, because isNamed calls uuid(), which throws for other kinds.
  return helper.isUuid() && !helper.value.empty() && !findByContents(spec, nullptr) &&
         std::ranges::any_of(commit_.removed, isNamed);
}

/// Of the volumes of the system's disk that don't say where they were mounted.
Partitions LinuxSystems::findByRole(const LinuxSystem& system, const std::string& point) const {
  // No role stands for "/home", so each ext volume of the disk without a role and a last mount
  // point passes the filter, and findHomePartition has to choose among them.
  const std::map<std::string, LinuxRole> roles = {
      {"/boot", LinuxRole::Boot}, {"/usr", LinuxRole::Usr}, {"/var", LinuxRole::Var}, {"/home", LinuxRole::None}};
  if (!roles.contains(point)) return {};
  const Partitions playing = volumesWhere([&](const Volume& each) {
    return each.type == FSType::ext4 && each.lastMounted.empty() && isOnDisk(each.partition, system.root->getDisk()) &&
           detectLinuxRole(*each.partition) == roles.at(point);
  });
  if (point != "/home") return playing;

  std::vector<PartitionInfoPtr> infos;
  for (const PartitionPtr& each : playing)
    infos.push_back(std::make_shared<PartitionInfoImpl>(each, Location(), LinuxRole::None));
  const PartitionInfoPtr home = findHomePartition(PartitionInfoImpl(system.root, {}, LinuxRole::Root), infos);
  return home ? Partitions{home->view()} : Partitions();
}

Reference LinuxSystems::describe(const LinuxSystem& system, const FstabEntry& line) const {
  Reference reference{parsePartitionName(line.spec)};
  const std::string point = mountPointOf(line);
  const kel::DiskPtr disk = system.root->getDisk();
  // A device name may have moved since the backup, and the saved list tells what it meant. If the
  // list gives "/dev/sda3" the UUID b, the line is resolved as "UUID=b" and needs no guess below.
  // For "/" the system's own root is taken instead.
  const auto listed = system.devices.find(line.spec);
  const PartitionPtr known =
      findByContents(listed == system.devices.end() ? line.spec : "UUID=" + listed->second, disk);
  if (reference.name.form == PartitionName::none || (known && point != "/")) {
    if (known) reference.candidates = reference.plausible = {known};
    return reference;
  }
  if (point == "/") {
    // Cloned systems name the same device for "/", and just one of them can be right. All that do
    // so are plausible, while the candidate is the root that the fstab was read from.
    const auto isTwin = [&](const PartitionPtr& each) { return on(each) && on(each)->rootSpec() == line.spec; };
    return {reference.name, {system.root}, filter(commit_.all, isTwin), false, Reference::perhapsOwn};
  }

  reference.meansOther = true;
  reference.plausible = ofType(line.vfstype);
  const std::uint32_t family = familyOf(line.vfstype);
  if (mountsEsp(line)) {
    reference.candidates = findEsps(reference.plausible, disk);
  } else if (family != FSType::ext4 && family != FSType::none) {
    // Swap areas and Windows' volumes don't say where they were mounted.
    reference.candidates = filter(reference.plausible, [&](const PartitionPtr& each) { return isOnDisk(each, disk); });
    reference.areCandidatesGuessed = true;
  } else {
    // For "auto" the family is none, but ofType still returns ext volumes, and these can tell
    // where they were mounted.
    reference.candidates = volumesWhere(
        [&](const Volume& each) { return each.lastMounted == point && contains(reference.plausible, each.partition); });
    const auto usesPoint = [&](const LinuxSystem& each) { return mounts(each, point); };
    // If two systems mount something at "/home", a volume last mounted there may belong to either,
    // so it is sure only when one system uses that point.
    reference.areCandidatesSure = !reference.candidates.empty() && std::ranges::count_if(systems_, usesPoint) == 1;
    if (reference.candidates.empty() && family == FSType::ext4) reference.candidates = findByRole(system, point);
  }
  return reference;
}

std::vector<Reference> LinuxSystems::referencesOf(const LinuxSystem& system) const {
  std::vector<Reference> references;
  Partitions taken = {system.root};
  for (const LinuxSystem::Mount& mount : system.mounts) {
    references.push_back(describe(system, mount.line));
    const Partitions& own = references.back().candidates;
    // Only a single candidate that wasn't guessed is taken. This loop runs to its end before the
    // next begins, so that a guess in an early line also gives way to a later line.
    if (own.size() == 1 && !references.back().areCandidatesGuessed && !contains(taken, own.front()))
      taken.push_back(own.front());
  }
  // What is one line's can't be another's.
  for (std::size_t i = 0; i < references.size(); ++i) {
    Reference& reference = references[i];
    if (reference.name.form == PartitionName::none || reference.ownership != Reference::notOwn) continue;
    const auto isFree = [&](const PartitionPtr& each) { return !contains(taken, each); };
    if (reference.areCandidatesGuessed) reference.candidates = filter(reference.candidates, isFree);
    // One swap area is as good as another.
    const bool mustBeOnlyOne = reference.areCandidatesGuessed && system.mounts[i].line.vfstype != "swap";
    // Example: a line mounts "/dev/sda1" as NTFS, and two NTFS volumes of the disk are free.
    // Nothing tells which is meant, so no candidate is left. A single one stays only if the commit
    // misses no volumes of that disk, since the right one could be among those.
    if (mustBeOnlyOne && (reference.candidates.size() > 1 || commit_.missesVolumes(system.root->getDisk())))
      reference.candidates.clear();
    // A line keeps its own candidates even though they are taken, as it may have taken them
    // itself.
    reference.plausible = filter(reference.plausible, [&](const PartitionPtr& each) {
      return isFree(each) || contains(reference.candidates, each);
    });
  }
  return references;
}

Partitions LinuxSystems::findMounted(const LinuxSystem& system) const {
  const References references(commit_, system.root, referencesOf(system));
  Partitions mounted;
  for (const Verdict& verdict : references.judge()) {
    // Each turn adds one partition, so the size so far is the index of this verdict. What a UUID
    // or label found comes first, then the verdict, then identify. An unknown one still gets its
    // place, which keeps the result in step with system.mounts.
    const Reference& reference = references[mounted.size()];
    const bool isByContents = reference.name.form == PartitionName::none && !reference.candidates.empty();
    mounted.push_back(isByContents        ? reference.candidates.front()
                      : verdict.partition ? verdict.partition
                                          : references.identify(mounted.size()));
  }
  return mounted;
}

Partitions LinuxSystems::bootingFrom(const PartitionPtr& partition) const {
  // A root answers for itself alone. For another partition a system is added once for each of the
  // three points at which it mounts it, so a root can come twice.
  if (on(partition)) return {partition};
  Partitions roots;
  for (const LinuxSystem& system : systems_) {
    const Partitions mounted = findMounted(system);
    for (std::size_t i = 0; i < mounted.size(); ++i) {
      const std::string point = mountPointOf(system.mounts[i].line);
      const bool holdsKernels = point == "/boot" || point == "/boot/efi" || point == "/efi";
      if (holdsKernels && kel::samePartition(mounted[i], partition)) roots.push_back(system.root);
    }
  }
  return roots;
}

}  // namespace RestoreAnywhere
