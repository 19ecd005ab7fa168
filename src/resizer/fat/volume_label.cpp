// Writes the label of a FAT volume: an entry of its root directory, and a copy in its boot sectors.
#include <algorithm>

#include "common/text.h"
#include "resizer/fat/fat_processor.h"

namespace resizer {

using namespace Fat;

namespace {

constexpr std::string_view noName = "NO NAME    ";

/// Eleven characters of the code page at most, filled up with blanks.
std::string encode(std::u16string_view label) {
  constexpr std::size_t longest = noName.size();
  label.remove_prefix(std::min(label.find_first_not_of(u' '), label.size()));
  if (label.empty()) return std::string(noName);
  label = label.substr(0, longest);
  std::string name;
  do {
    if (!Common::wideToOem(name, label.data(), label.size())) throw UnableToSetVolumeLabel();
    label = label.substr(0, label.size() - !label.empty());
  } while (name.size() > longest);
  // A question mark also stands for what the code page doesn't have.
  const auto isForbidden = [](char c) {
    return static_cast<unsigned char>(c) < ' ' ||
           std::string_view("\"*+,./:;<=>?[\\]|").find(c) != std::string_view::npos;
  };
  if (std::ranges::any_of(name, isForbidden)) throw UnableToSetVolumeLabel();
  name.resize(longest, ' ');
  return name;
}

}  // namespace

/// Where an entry of the root directory stands, in bytes from the volume's start. 0: the directory has no room for it.
std::uint64_t FATProcessor::placeInRoot(Table& table, std::size_t index) const {
  const std::uint64_t offset = index * sizeof(DirectoryEntry);
  if (rootCluster_ == 0) {
    return offset < std::uint64_t{rootSectors_} * sectorSize_ ? (dataStart() - rootSectors_) * sectorSize_ + offset : 0;
  }
  const std::uint64_t clusterSize = std::uint64_t{sectorsPerBlock_} * sectorSize_;
  std::uint32_t cluster = rootCluster_;
  for (std::uint64_t left = offset / clusterSize; left > 0; --left) {
    cluster = table[cluster];
    if (!table.isCluster(cluster)) return 0;
  }
  return sectorOf(cluster) * sectorSize_ + offset % clusterSize;
}

void FATProcessor::writeLabelEntry(Table& table, std::string_view name) {
  const std::vector<DirectoryEntry> root = readDirectory(table, rootCluster_);
  const auto isDeleted = [](const DirectoryEntry& entry) { return entry.name[0] == DirectoryEntry::deleted; };
  auto found =
      std::ranges::find_if(root, [&](const DirectoryEntry& entry) { return entry.isLabel() && !isDeleted(entry); });
  const bool hadLabel = found != root.end();
  if (name == noName) {
    const auto index = static_cast<std::size_t>(found - root.begin());
    if (hadLabel) writeStructure(placeInRoot(table, index), DirectoryEntry::deleted);
    return;
  }

  if (!hadLabel) found = std::ranges::find_if(root, isDeleted);
  const auto index = static_cast<std::size_t>(found - root.begin());
  const std::uint64_t place = placeInRoot(table, index);
  if (place == 0) throw ResizeImpossible();  // the volume would have to be built anew
  // What follows the end mark may be anything.
  const std::uint64_t next = index == root.size() ? placeInRoot(table, index + 1) : 0;
  if (next) writeStructure(next, DirectoryEntry::end);

  DirectoryEntry entry{};
  if (hadLabel) entry = *found;
  std::ranges::copy(name, entry.name.begin());
  if (entry.name[0] == DirectoryEntry::deleted) entry.name[0] = DirectoryEntry::replacesDeleted;
  entry.attributes = DirectoryEntry::label;
  writeStructure(place, entry);
}

/// In the first sector and in its copy.
void FATProcessor::updateBootSectors(const std::function<void(BootSector::Description&)>& change) {
  const std::uint64_t backup = bootRecordCopies_[0] ? bootRecordCopies_[0] - start_ : 0;
  for (const std::uint64_t sector : {backup, std::uint64_t{0}}) {
    auto boot = readStructure<BootSector>(sector * sectorSize_);
    BootSector::Description& description = boot.description();
    if (boot.signature.value() != 0xAA55 || description.extended != 0x29) continue;
    change(description);
    writeStructure(sector * sectorSize_, boot);
    if (sector == 0) return;
  }
}

void FATProcessor::SetVolumeLabel(const DestinationOptions& options) {
  const std::string name = encode(options.label.data());
  Table table = openTable(activeTable_);
  DisableCancel();
  if (options.labelPresent) writeLabelEntry(table, name);
  updateBootSectors([&](BootSector::Description& description) {
    if (options.labelPresent) std::ranges::copy(name, description.label.begin());
    if (options.checkAtNextStart) description.state |= description.checkIsDue;
  });
  if (options.labelPresent) setLabelFromOem(name == noName ? std::string_view() : name);
}

}  // namespace resizer
