/*
 * Decides whether a partition may be changed, or whether a system sleeps that still counts on its
 * old state. checkAwake first asks for a sleeping Windows, then for marked swap on the partition's
 * disk, and then for Linux systems whose fstab leads to marked swap. Only when these find nothing
 * does it look at marked swap elsewhere, and at the boot menus that could wake a system from it.
 */
#include "boot/linux_files/hibernation.h"

#include <algorithm>

#include "boot/boot_errors.h"
#include "boot/detection/windows_files.h"
#include "boot/grub/partition_root.h"
#include "boot/linux_files/fs_spec_helper.h"
#include "boot/linux_files/linux_systems.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/linux_menus/menu_references.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "boot/windows/volume_state.h"
#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "resizer/fs_type.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using kel::PartitionPtr;

constexpr std::size_t pageSize = 4096;

/// The kernel and its helpers put their own mark in place of "SWAPSPACE2".
bool holdsSleepingSystem(std::string_view page) {
  constexpr std::string_view marks[] = {"S1SUSPEND", "S2SUSPEND", "ULSUSPEND", "LINHIB0001",
                                        "\xED\xC3\x02\xE9\x98\x56\xE5\x0C"};
  // These are the last ten bytes of the page, from 4086 on, so callers must pass a whole page. The
  // marks are eight to ten bytes long, hence starts_with.
  const std::string_view mark = page.substr(pageSize - std::string_view("SWAPSPACE2").size());
  return std::ranges::any_of(marks, [&](std::string_view each) { return mark.starts_with(each); });
}

bool isSleepingPartition(const PartitionPtr& partition) {
  if (partition->getFileSystemType() != resizer::FSType::linuxSwap) return false;
  const std::uint32_t sectorSize = partition->getDisk()->getSectorSize();
  // That is eight sectors of 512 bytes, or one of 4096. A read that fails counts as not asleep.
  const std::uint64_t sectors = Common::divideUp(pageSize, sectorSize);
  Fdisk::AlignedBuffer page(sectors * sectorSize);
  return partition->transferSectors(IoOp::Read, 0, page.data(), sectors).ok() &&
         holdsSleepingSystem({reinterpret_cast<const char*>(page.bytes().data()), pageSize});
}

bool isSleepingFile(const PartitionPtr& root, const std::string& path) {
  kel::PartitionRoot files(root);
  const auto file = kel::openPartitionPath(files, path);
  std::string page(pageSize, '\0');
  // Without the file the page stays zeroed, which matches no mark.
  if (file) file->readAll(page.data(), page.size());
  return holdsSleepingSystem(page);
}

/// mounted: a partition for each of its mounts.
bool sleeps(const LinuxSystem& system, const Partitions& mounted) {
  for (std::size_t i = 0; i < mounted.size(); ++i) {
    const FstabEntry& line = system.mounts[i].line;
    if (line.vfstype != "swap") continue;
    // Where no partition is known for the line, its spec is taken as the path of a swap file on
    // the system's root.
    if (mounted[i] ? isSleepingPartition(mounted[i]) : isSleepingFile(system.root, line.spec)) return true;
  }
  return false;
}

/// Which disk "/dev/sdb" is, only the system itself knows.
bool mayMean(const LinuxSystems& systems, const std::string& resume, const PartitionPtr& swap) {
  // A UUID or label is looked up on the swap area's own disk first, so that a clone on another
  // disk isn't taken for it.
  const PartitionName name = parsePartitionName(resume);
  return name.form != PartitionName::none ? carries(*swap, name)
                                          : kel::samePartition(systems.findByContents(resume, swap->getDisk()), swap);
}

/// Whether an entry of that menu starts a system again that sleeps in one of these, and that the change concerns. Its
/// fstab needs no line for them, and may lie on a volume that we can't read.
bool wakesSystem(const LinuxSystems& systems, const MenuFile& file, const Partitions& sleeping,
                 const PartitionPtr& partition) try {
  const auto menu = openMenuFile(file);
  const MenuReferences references(systems, file.partition, *menu);
  return std::ranges::any_of(references.entries, [&](const MenuReferences::Entry& entry) {
    const auto isNamed = [&](const PartitionPtr& each) {
      const PartitionPtr& known = entry.resumeVerdict.partition;
      return known ? kel::samePartition(known, each) : mayMean(systems, stripQuotes(entry.resume), each);
    };
    if (std::ranges::none_of(sleeping, isNamed)) return false;
    PartitionPtr root = entry.rootVerdict.partition;
    if (!root) root = systems.findByContents(stripQuotes(entry.root), file.partition->getDisk());
    // Looked up before the fallbacks below, so that only a root which the entry itself names has
    // its fstab asked. The fallbacks merely tell on which disk the system may lie.
    const LinuxSystem* system = systems.on(root);
    // A menu also starts the systems of other disks, and searches for them.
    if (!root) root = entry.kernelPartition;
    // An entry with a search of its own may start something on another disk, so the menu's
    // partition isn't assumed for it.
    if (!root && entry.entry->rootSearch().empty()) root = file.partition;
    return isOnDisk(root, partition->getDisk()) || kel::samePartition(entry.kernelPartition, partition) ||
           (system && contains(systems.findMounted(*system), partition));
  });
} catch (const Common::Error& error) {
  // A menu that can't be read counts as waking nothing, and the others are still asked.
  kel::traceFailure(error);
  return false;
}

}  // namespace

Common::Error checkAwake(const PartitionPtr& partition) {
  const kel::DiskPtr disk = partition->getDisk();
  const Partitions neighbours = kel::all(disk->getPartitions());
  if (kel::isFatOrNtfs(*partition) && kel::hasSleepingWindows(disk)) {
    return kel::bootError(kel::BootError::hibernated);
  }
  const LinuxSystems systems({.all = kel::partitionsOf(*disk->getComputer())});
  const auto sleepsHere = [&](const LinuxSystem& each) {
    const Partitions mounted = systems.findMounted(each);
    return (isOnDisk(each.root, disk) || contains(mounted, partition)) && sleeps(each, mounted);
  };
  bool isAsleep =
      std::ranges::any_of(neighbours, isSleepingPartition) || std::ranges::any_of(systems.all(), sleepsHere);
  // Here no marked swap lies on this disk, so what is found is on others, and matters only if a
  // menu ties it to this change. Example: the root is on disk A, its fstab has no swap line, and
  // the menu resumes from a marked area on disk B. A change on disk A is then refused.
  const Partitions sleeping = isAsleep ? Partitions() : filter(systems.commit().all, isSleepingPartition);
  if (!sleeping.empty()) {
    isAsleep = std::ranges::any_of(findMenuFiles(systems.commit().all), [&](const MenuFile& file) {
      return wakesSystem(systems, file, sleeping, partition);
    });
  }
  return isAsleep ? makeError(kel::BootError::hibernated, Text::linuxIsHibernated) : Common::Error();
}

}  // namespace RestoreAnywhere
