#include "boot/grub/grub2/search_command.h"

#include <algorithm>

#include "boot/detection/partition_helper.h"
#include "boot/files/texts.h"
#include "boot/grub/device_names.h"
#include "boot/grub/partition_root.h"
#include "boot/grub/volume_predicates.h"

namespace kel::Grub2 {
namespace {

using Words = std::vector<std::string>;

/// Without their quotes.
std::vector<Words> splitIntoWords(std::string_view commands) {
  std::vector<Words> lines;
  bool beginsLine = true, beginsWord = true;
  for (const char c : commands) {
    if (c == '\n' || c == ' ' || c == '\t' || c == '\r') {
      beginsLine |= c == '\n';
      beginsWord = true;
    } else if (c != '\'' && c != '"') {
      if (std::exchange(beginsLine, false)) lines.emplace_back();
      if (std::exchange(beginsWord, false)) lines.back().emplace_back();
      lines.back().back() += c;
    }
  }
  return lines;
}

std::string findSearchedUuid(std::string_view commands) {
  for (const Words& words : splitIntoWords(commands)) {
    if (words[0] == "search.fs_uuid" && words.size() > 1) return words[1];
    // Options may stand behind it.
    const auto key =
        std::find_if(words.rbegin(), words.rend(), [](const auto& each) { return !each.starts_with('-'); });
    if (words[0] == "search" && std::ranges::count(words, "--fs-uuid")) return *key;
  }
  return {};
}

/// Empty unless the menu has no entries, and loads the one of a prefix that it sets.
std::string findPrefixOfStub(std::string_view menu) {
  std::string prefix;
  bool loadsIt = false;
  for (const Words& words : splitIntoWords(menu)) {
    if (words[0] == "menuentry") return {};
    if (words[0] == "set" && words.back().starts_with("prefix=(")) prefix = words.back();
    loadsIt |= words[0] == "configfile" && words.back() == "$prefix/" + grubCfgName();
  }
  return loadsIt ? prefix : "";
}

}  // namespace

PartitionPtr findSearchedPartition(std::string_view commands, const DiskPtr& loadersDisk) {
  const std::string uuid = findSearchedUuid(commands);
  if (uuid.empty()) return nullptr;
  const auto hasUuid = [&](const PartitionPtr& each) {
    return equalsIgnoreCase(PartitionHelper(each).getUuid(), uuid);
  };
  std::vector<DiskPtr> disks = all(sliceOf(*loadersDisk).getDisks());
  disks.insert(disks.begin(), loadersDisk);
  for (const DiskPtr& disk : disks) {
    if (PartitionPtr partition = findFirst(disk->getPartitions(), hasUuid)) return partition;
  }
  return nullptr;
}

LoaderPtr followMenuStub(const LoaderPtr& loader) {
  const PartitionPtr own = loader->configPartition();
  const std::string menu = own ? readPartitionPath(own, loader->configPath()).value_or("") : "";
  const std::string prefix = findPrefixOfStub(menu);
  const PartitionPtr partition = prefix.empty() ? nullptr : findSearchedPartition(menu, loader->disk());
  if (!holdsPath(partition, grubCfgPathOf(prefix))) return loader;
  return std::make_shared<KnownGrubLoader>(loader->disk(), partition, grubCfgPathOf(prefix));
}

}  // namespace kel::Grub2
