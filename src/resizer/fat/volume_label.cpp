// The label of a FAT volume: an entry of its root directory, and a copy in its boot sectors.
#include <algorithm>

#include "common/text.h"
#include "resizer/fat/fat_processor.h"

namespace resizer {

using namespace Fat;

/// Eleven characters of the code page at most, filled up with blanks.
ShortName FATProcessor::encodeLabel(std::u16string_view label) {
  ShortName encoded = noLabel;
  label.remove_prefix(std::min(label.find_first_not_of(u' '), label.size()));
  if (label.empty()) return encoded;
  label = label.substr(0, encoded.size());
  std::string name;
  do {
    if (!Common::wideToOem(name, label.data(), label.size())) throw UnableToSetVolumeLabel();
    label = label.substr(0, label.size() - !label.empty());
  } while (name.size() > encoded.size());
  // A question mark also stands for what the code page doesn't have.
  const auto isForbidden = [](char c) {
    return static_cast<unsigned char>(c) < ' ' ||
           std::string_view("\"*+,./:;<=>?[\\]|").find(c) != std::string_view::npos;
  };
  if (std::ranges::any_of(name, isForbidden)) throw UnableToSetVolumeLabel();
  std::ranges::copy(name, encoded.begin());
  return encoded == shortName("NO NAME    ") ? noLabel : encoded;
}

void FATProcessor::takeLabel(const ShortName& label) {
  volumeLabel_ = label;
  std::ranges::replace(volumeLabel_, '\0', ' ');
  if (volumeLabel_[0] == DirectoryEntry::replacesDeleted) volumeLabel_[0] = DirectoryEntry::deleted;
  setLabelFromOem({volumeLabel_.data(), volumeLabel_.size()});
}

ShortName FATProcessor::labelOfBootSector() const {
  return volumeLabel_ == noLabel ? shortName("NO NAME    ") : volumeLabel_;
}

/// Where an entry of the root directory stands, in bytes from the volume's start. 0: the directory has no room for it.
std::uint64_t FATProcessor::placeInRoot(std::size_t index) const {
  const std::uint64_t offset = index * sizeof(DirectoryEntry);
  if (!isFat32()) {
    const bool fits = offset < std::uint64_t{geometry_.rootSectors} * sectorSize_;
    return fits ? geometry_.rootStart() * sectorSize_ + offset : 0;
  }
  auto link = static_cast<Chains::Link>(rankOfCluster(geometry_.rootCluster));
  for (std::uint64_t left = offset / blockSize(); left > 0 && link >= 0; --left) link = chains_.next(link);
  return link < 0 ? 0 : sectorOfRank(link) * sectorSize_ + offset % blockSize();
}

static bool isLiveLabel(const DirectoryEntry& entry) {
  return entry.isLabel() && entry.name[0] != DirectoryEntry::deleted;
}

/// The label's entry, or the first one that no sound name uses.
std::size_t FATProcessor::findPlaceForLabel() const {
  const auto label = std::ranges::find_if(root_, isLiveLabel);
  if (label != root_.end()) return static_cast<std::size_t>(label - root_.begin());
  std::size_t place = 0;
  forEachName(root_, [&](std::span<const DirectoryEntry> name) {
    if (name.data() == &root_[place]) place += name.size();
  });
  return place;
}

/// No file's entry is written: a power cut costs no name.
void FATProcessor::WriteRootDirectory() {
  const std::size_t index = findPlaceForLabel();
  Directory label;
  appendLabel(label, volumeLabel_);
  if (!label.empty()) {
    if (placeInRoot(index) == 0) return extendRoot(label[0]);
    // What follows the end mark may be anything.
    const std::uint64_t next = index == root_.size() ? placeInRoot(index + 1) : 0;
    if (next) writeStructure(next, DirectoryEntry::end);
    writeStructure(placeInRoot(index), label[0]);
  }
  for (std::size_t i = index + label.size(); i < root_.size(); ++i) {
    if (isLiveLabel(root_[i])) writeStructure(placeInRoot(i), DirectoryEntry::deleted);
  }
}

/// That of FAT32 is a chain like any other. The new cluster is whole before anything leads to it.
void FATProcessor::extendRoot(const DirectoryEntry& entry) {
  const std::uint64_t free = chains_.used().FindNthClear(0, 0);
  if (!isFat32() || free >= blockCount_ || root_.size() >= DirectoryEntry::mostInDirectory) throw ResizeRequired();
  root_ = {entry};
  writeRoot(sectorOfPosition(free), sectorsPerBlock_);
  std::uint64_t last = rankOfCluster(geometry_.rootCluster);
  while (chains_.next(last) >= 0) last = static_cast<std::uint64_t>(chains_.next(last));

  const auto cluster = static_cast<std::uint32_t>(free) + Fat::Geometry::firstCluster;
  writeTableEntry(cluster, Table::endOfFile);
  syncDrive();
  writeTableEntry(static_cast<std::uint32_t>(chains_.positionOf(last)) + Fat::Geometry::firstCluster, cluster);
  takeFromFreeCount();
}

void FATProcessor::writeTableEntry(std::uint32_t cluster, std::uint32_t value) {
  constexpr std::uint32_t reservedBits = 0xF0000000;
  for (std::uint32_t table = 0; table < geometry_.tableCount; ++table) {
    if (!geometry_.keepsAllTables && table != geometry_.activeTable) continue;
    const std::uint64_t place = geometry_.tableStart(table) * sectorSize_ + std::uint64_t{cluster} * sizeof(u32);
    writeStructure(place, u32((readStructure<u32>(place).value() & reservedBits) | value));
  }
}

void FATProcessor::takeFromFreeCount() {
  const std::uint32_t sector = readStructure<BootSector>(0).fat32.informationSector.value();
  if (sector == 0 || sector >= geometry_.reservedSectors) return;
  auto information = readStructure<InformationSector>(std::uint64_t{sector} * sectorSize_);
  const std::uint32_t count = information.freeClusters.value();
  if (!information.isValid() || count == information.unknown || count == 0) return;
  information.freeClusters = count - 1;
  writeStructure(std::uint64_t{sector} * sectorSize_, information);
}

/// In the first sector and in its copy.
void FATProcessor::updateBootSectors(const std::function<void(BootSector::Description&)>& change) {
  const std::uint64_t backup = bootRecordCopies_[0] ? bootRecordCopies_[0] - start_ : 0;
  for (const std::uint64_t sector : {backup, std::uint64_t{0}}) {
    auto boot = readStructure<BootSector>(sector * sectorSize_);
    BootSector::Description& description = boot.description();
    if (boot.signature.value() != 0xAA55 || !description.hasState()) continue;
    change(description);
    writeStructure(sector * sectorSize_, boot);
    if (sector == 0) return;
  }
}

void FATProcessor::MarkUnsound() {
  updateBootSectors([](BootSector::Description& description) { description.state |= description.checkIsDue; });
}

void FATProcessor::SetVolumeLabel(const DestinationOptions& options) {
  if (!options.labelPresent && !options.checkAtNextStart) return;
  if (options.labelPresent) {
    const ShortName label = encodeLabel(options.label.data());
    ReadControlStructures(CheckLevel::Quick, nullptr);
    takeLabel(label);
  }
  DisableCancel();
  if (options.labelPresent) WriteRootDirectory();
  updateBootSectors([&](BootSector::Description& description) {
    if (options.labelPresent && description.extended == description.isWhole) description.label = labelOfBootSector();
    if (options.checkAtNextStart) description.state |= description.checkIsDue;
  });
}

}  // namespace resizer
