// What the fstab and the menus of a Linux know of the partitions that it starts from.
#include <algorithm>

#include "boot/detection/linux_names.h"
#include "boot/linux_files/fs_spec_helper.h"
#include "boot/linux_menus/menu_references.h"
#include "boot/survey/evidence_sources.h"
#include "boot/views/trace.h"

namespace kel {
namespace {

using namespace RestoreAnywhere;

void claim(Evidence& evidence, const PartitionPtr& partition, const PartitionName& name) {
  if (!partition || !evidence.isFind(partition)) return;
  evidence.claim(partition, {.guid = name.guid,
                             .signature = name.signature,
                             .number = name.number,
                             .isInGpt = name.form == PartitionName::gptName});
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

/// Where fstab goes by UUIDs, a kernel without an initrd still has to go by its root's entry.
void takeMenu(Evidence& evidence, const LinuxSystems& systems, const MenuFile& file) try {
  const auto menu = openMenuFile(file);
  for (const MenuReferences::Entry& each : MenuReferences(systems, file.partition, *menu).entries) {
    claim(evidence, each.identifiedRoot, parsePartitionName(RestoreAnywhere::stripQuotes(each.root)));
  }
} catch (const Common::Error& error) {
  traceFailure(error);
}

}  // namespace

void surveyLinuxFiles(Evidence& evidence) {
  const LinuxSystems systems({.all = partitionsOf(*evidence.computer()),
                              .isTouched = [&](const PartitionPtr& each) { return evidence.isFind(each); }});
  for (const LinuxSystem& system : systems.all()) takeFstab(evidence, systems, system);
  for (const MenuFile& file : findMenuFiles(systems.commit().all)) takeMenu(evidence, systems, file);
}

}  // namespace kel
