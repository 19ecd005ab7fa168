/*
 * Derives Linux systems from a loader's menu. The loader is first followed to its real menu, which
 * is then parsed; the root parameter of each entry is looked up in the partition set, and each
 * partition found becomes a system. If no entry leads to a partition, the Linux roots of the set
 * are taken instead. What is thrown on the way ends the search and is traced, so the caller gets
 * an iterator in any case.
 */
#include "boot/detection/grub_os_enumerator.h"

#include <algorithm>

#include "boot/grub/grub2/search_command.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/partition_root.h"
#include "boot/grub_config/config.h"
#include "boot/views/trace.h"
#include "texts/grub.h"

namespace kel {
namespace {

// Throws when the file is missing or doesn't parse; enumerate relies on its tracing wrapper to
// catch that.
Grub::ConfigPtr readMenuEntries(const GrubLoader& loader) {
  PartitionRoot root(loader.configPartition());
  const auto file = openPartitionPath(root, loader.configPath());
  if (!file) throw grubError(Text::loaderMenuMissing, {loader.configPath()});
  Grub::ConfigPtr menu;
  throwOnFailure(Grub::Config::load(*file, menu));
  return menu;
}

Grub::CommandPtr findCommand(Grub::MenuEntry& entry, Grub::KeywordId keyword) {
  Grub::EntryList::iterator found;
  return entry.findCommand(keyword, found).ok() ? std::static_pointer_cast<Grub::Command>(*found) : nullptr;
}

// Empty when the entry has no kernel or names no root; findNamedRoots then skips the entry.
std::string rootParameterOf(Grub::Dialect dialect, Grub::MenuEntry& entry) {
  // Below a hypervisor, Linux is the first module.
  Grub::CommandPtr kernel = findCommand(entry, Grub::KeywordModule);
  if (!kernel) kernel = findCommand(entry, Grub::KeywordKernel);
  if (!kernel) return {};

  std::string text;
  if (dialect == Grub::Elilo) {
    // It may stand among the options of all entries instead.
    if (const Grub::CommandPtr root = findCommand(entry, Grub::KeywordRoot)) throwOnFailure(root->getArgument(text));
    return text;
  }
  constexpr std::string_view key = "root=";
  Grub::Arguments arguments;
  throwOnFailure(kernel->getArguments(arguments));
  for (const std::string& argument : arguments) {
    // The first match counts, and only the key is cut off: "root=UUID=ab12" gives "UUID=ab12",
    // whose prefix findRootPartition needs. A word such as "nfsroot=" doesn't match, as the key
    // must stand at the start.
    if (argument.starts_with(key)) return argument.substr(key.size());
  }
  entry.getText(text);
  trace("Failed to find root parameter of menu entry:\n%s", text.c_str());
  return {};
}

/// One without may lead to another menu.
bool hasEntries(Grub::Config& menu) {
  const auto isEntry = [](const Grub::EntryPtr& item) { return item->type() == Grub::KindMenuEntry; };
  return std::any_of(menu.begin(), menu.end(), isEntry);
}

// A partition is listed once for each entry that names it, so a normal and a recovery entry with
// one root give it twice. addOs later drops the repeat.
std::vector<PartitionPtr> findNamedRoots(Grub::Config& menu, PartitionSet& partitions) {
  std::vector<PartitionPtr> roots;
  for (const Grub::EntryPtr& item : menu) {
    if (item->type() != Grub::KindMenuEntry) continue;
    const std::string name = rootParameterOf(menu.dialect(), static_cast<Grub::MenuEntry&>(*item));
    if (PartitionPtr root = name.empty() ? nullptr : findRootPartition(partitions, name)) roots.push_back(root);
  }
  return roots;
}

}  // namespace

// The first prefix that fits decides, even if its lookup fails. The by-uuid form must therefore
// stand before "/dev/", which would also match it and search for a device called
// "disk/by-uuid/...". "/dev/sda1" is looked up as "sda1".
PartitionPtr findRootPartition(PartitionSet& partitions, const std::string& root) {
  constexpr struct {
    std::string_view prefix;
    PartitionPtr (PartitionSet::*find)(const std::string&);
  } forms[] = {{"LABEL=", &PartitionSet::findByLabel},
               {"UUID=", &PartitionSet::findByUuid},
               {"PARTUUID=", &PartitionSet::findByPartUuid},
               {"/dev/disk/by-uuid/", &PartitionSet::findByUuid},
               {"/dev/", &PartitionSet::findByDeviceName}};
  for (const auto& form : forms) {
    if (!root.starts_with(form.prefix)) continue;
    if (PartitionPtr partition = (partitions.*form.find)(root.substr(form.prefix.size()))) return partition;
    break;
  }
  trace("Failed to find root partition %s", root.c_str());
  return nullptr;
}

IteratorPtr<os_info> GrubOsEnumerator::enumerate() const {
  std::vector<OsPtr> systems;
  if (!loader_->hasConfigPartition() || !loader_->configPartition()) return iterate(systems);
  traceWhatIsThrown([&] {
    // From here on the partition and path come from the loader that was followed to, which may
    // differ from loader_.
    const LoaderPtr loader = Grub2::followMenuStub(loader_);
    const Grub::ConfigPtr menu = readMenuEntries(*loader);
    const std::vector<PartitionPtr> named = findNamedRoots(*menu, *partitions_);
    for (const PartitionPtr& root : named.empty() ? partitions_->getLinuxRoots() : named) {
      const auto system = std::make_shared<os_info_impl>(OsType::linuxOs);
      system->setBootPartition(loader->configPartition());
      system->setSystemPartition(root);
      system->setBootConfigPath(Common::fromUtf8(loader->configPath()));
      system->setLinuxSwapPartitions(partitions_->getSwapPartitions());
      // Marked as a guess only when the menu has entries and none led to a partition. A menu
      // without entries may just point to another, so its systems aren't marked.
      system->setGuess(named.empty() && hasEntries(*menu));
      systems.push_back(system);
    }
  });
  return iterate(std::move(systems));
}

}  // namespace kel
