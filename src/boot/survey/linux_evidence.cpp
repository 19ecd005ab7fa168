// What the fstab and the menus of a Linux know of the partitions that it starts from.
#include <algorithm>
#include <boost/endian/buffers.hpp>

#include "boot/detection/efi_loaders.h"
#include "boot/detection/linux_names.h"
#include "boot/grub/partition_root.h"
#include "boot/linux_files/fs_spec_helper.h"
#include "boot/linux_menus/menu_references.h"
#include "boot/survey/evidence_sources.h"
#include "boot/views/trace.h"
#include "common/byte_view.h"
#include "fdisk/gpt_types.h"

namespace kel {
namespace {

using namespace RestoreAnywhere;

void claim(Evidence& evidence, const PartitionPtr& partition, const PartitionName& name) {
  if (!partition || !evidence.isFind(partition)) return;
  const bool isName = name.form == PartitionName::gptName;
  evidence.claim(partition, {.guid = name.guid,
                             .signature = name.signature,
                             .number = name.number,
                             .gptName = isName ? name.disk : "",
                             .isInGpt = isName});
}

/// Logical partitions are counted in the disk's order: one that comes back in front gives the others new numbers.
bool getsOtherNumber(const Evidence& evidence, const PartitionPtr& partition) {
  constexpr std::uint32_t primarySlots = 4;
  return std::ranges::any_of(evidence.finds(), [&](const PartitionPtr& find) {
    return isOnDisk(find, partition->getDisk()) && partition->getDisk()->getEngineValue266() == Scheme::mbr &&
           find->getNumber(0) > primarySlots && find->getNumber(0) < partition->getNumber(0);
  });
}

void takeFstab(Evidence& evidence, const LinuxSystems& systems, const LinuxSystem& system) {
  const References references(systems.commit(), system.root, systems.referencesOf(system));
  for (std::size_t i = 0; i < system.mounts.size(); ++i) {
    // Of a volume of Windows only the type fits, and that it is the only one proves nothing.
    const bool isProof = !references[i].areCandidatesGuessed || system.mounts[i].line.vfstype == "swap";
    if (isProof) claim(evidence, references.identify(i), references[i].name);
  }

  const auto isLost = [&](const PartitionPtr& each) { return each && evidence.isFind(each); };
  if (isLost(system.root) || getsOtherNumber(evidence, system.root) ||
      std::ranges::any_of(systems.findMounted(system), isLost)) {
    evidence.addSystem(nameOfLinuxOn(system.root));
  }
}

bool isStartedByUefi(const Evidence& evidence, const DiskPtr& disk) {
  return std::ranges::any_of(evidence.finds(), [&](const PartitionPtr& find) {
    return isOnDisk(find, disk) && !findEfiLoaders(*find).empty();
  });
}

/// GRUB loads a module for each kind of table that its volumes lie in.
bool readsOnlyGpts(const MenuFile& file) {
  const std::string text = readPartitionPath(file.partition, file.path).value_or("");
  return text.find("insmod part_gpt") != text.npos && text.find("insmod part_msdos") == text.npos;
}

/// A menu that searches for the kernel's volume by its UUID still begins at "hd0,gpt2", but not for an NVMe: there only
/// the modules tell. On a disk that a BIOS starts, that may be left from another disk, and GRUB can do without a GPT
/// there: only "hd0,msdos2" counts.
void takeKindOfTable(Evidence& evidence, const MenuReferences::Entry& entry, bool isForGpts) {
  const PartitionPtr& partition = entry.kernelPartition;
  if (!partition || !evidence.isFind(partition)) return;
  const std::uint32_t scheme = entry.entry->rootLocation().scheme;
  const bool isUefis = isStartedByUefi(evidence, partition->getDisk());
  // The menu of an installation medium loads the same modules wherever it was copied to. It searches by a label.
  const bool doModulesTell = scheme == 0 && entry.entry->rootSearch().starts_with("UUID=");
  evidence.claim(partition, {.isInGpt = isUefis && (scheme == Scheme::gpt || (doModulesTell && isForGpts)),
                             .isInMbr = !isUefis && scheme == Scheme::mbr});
}

/// Where fstab goes by UUIDs, a kernel without an initrd still has to go by its root's entry.
void takeMenu(Evidence& evidence, const LinuxSystems& systems, const MenuFile& file) try {
  const auto menu = openMenuFile(file);
  const bool isForGpts = readsOnlyGpts(file);
  for (const MenuReferences::Entry& each : MenuReferences(systems, file.partition, *menu).entries) {
    claim(evidence, each.identifiedRoot, parsePartitionName(RestoreAnywhere::stripQuotes(each.root)));
    takeKindOfTable(evidence, each, isForGpts);
  }
} catch (const Common::Error& error) {
  traceFailure(error);
}

/// The type by which systemd knows the root of a machine of its kind. Nothing where it doesn't look for one.
std::optional<Common::Guid> readRootType(const PartitionPtr& root) {
  using Fdisk::GptType::guid;
  constexpr char searcher[] = "lib/systemd/system-generators/systemd-gpt-auto-generator";
  constexpr std::size_t machineAt = 18;  // in the header of an ELF program
  static constexpr std::pair<std::uint16_t, Common::Guid> types[] = {
      {3, guid("44479540-F297-41B2-9AF7-D131D5F0458A")},    // x86
      {40, guid("69DAD710-2CE4-4E3C-B16C-21A1D49ABED3")},   // ARM
      {62, guid("4F68BCE3-E8CD-4DB1-96E7-FBCAF984B709")},   // x86-64
      {183, guid("B921B045-1DF0-41C3-AF44-4C6F280D3FAE")},  // ARM, 64 bits
  };
  const std::string program = readPartitionPath(root, searcher).value_or("");
  const auto machine =
      Common::ByteView(program.data(), program.size()).at<boost::endian::little_uint16_buf_t>(machineAt);
  const auto type =
      std::ranges::find(types, machine ? machine->value() : 0, &std::pair<std::uint16_t, Common::Guid>::first);
  return type == std::end(types) ? std::nullopt : std::optional(type->second);
}

/// Where fstab doesn't name the root, the type of its entry in a GPT may be all that leads to it.
void takeRootType(Evidence& evidence, const LinuxSystems& systems, const LinuxSystem& system) {
  if (!evidence.isFind(system.root) || !system.rootSpec().empty() || !systems.wasStarted(system)) return;
  const std::optional<Common::Guid> type = readRootType(system.root);
  const auto hasIt = [&](const PartitionPtr& each) { return each->getTypeGuid() == type; };
  const auto isAlike = [&](const LinuxSystem& each) {
    return &each != &system && isOnDisk(each.root, system.root->getDisk()) && each.rootSpec().empty();
  };
  // The first of several would be started, whichever that is.
  if (!type || findFirst(system.root->getDisk()->getPartitions(), hasIt)) return;
  if (std::ranges::none_of(systems.all(), isAlike)) evidence.entryOf(system.root).gptType = type;
}

}  // namespace

void surveyLinuxFiles(Evidence& evidence) {
  const LinuxSystems systems({.all = partitionsOf(*evidence.computer()),
                              .isTouched = [&](const PartitionPtr& each) { return evidence.isFind(each); }});
  for (const LinuxSystem& system : systems.all()) {
    takeFstab(evidence, systems, system);
    takeRootType(evidence, systems, system);
  }
  for (const MenuFile& file : findMenuFiles(systems.commit().all)) takeMenu(evidence, systems, file);
}

}  // namespace kel
