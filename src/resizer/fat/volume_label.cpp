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

/// Only the label's entry is written: a power cut costs no name.
void FATProcessor::WriteRootDirectory() {
  const auto isDeleted = [](const DirectoryEntry& entry) { return entry.name[0] == DirectoryEntry::deleted; };
  const auto isLabel = [&](const DirectoryEntry& entry) { return entry.isLabel() && !isDeleted(entry); };
  auto found = std::ranges::find_if(root_, isLabel);
  if (found == root_.end()) found = std::ranges::find_if(root_, isDeleted);
  const auto index = static_cast<std::size_t>(found - root_.begin());

  Directory label;
  appendLabel(label, volumeLabel_);
  if (!label.empty()) {
    if (placeInRoot(index) == 0) throw ResizeRequired();
    // What follows the end mark may be anything.
    const std::uint64_t next = index == root_.size() ? placeInRoot(index + 1) : 0;
    if (next) writeStructure(next, DirectoryEntry::end);
    writeStructure(placeInRoot(index), label[0]);
  }
  for (std::size_t i = index + label.size(); i < root_.size(); ++i) {
    if (isLabel(root_[i])) writeStructure(placeInRoot(i), DirectoryEntry::deleted);
  }
}

/// In the first sector and in its copy.
void FATProcessor::updateBootSectors(const std::function<void(BootSector::Description&)>& change) {
  const std::uint64_t backup = bootRecordCopies_[0] ? bootRecordCopies_[0] - start_ : 0;
  for (const std::uint64_t sector : {backup, std::uint64_t{0}}) {
    auto boot = readStructure<BootSector>(sector * sectorSize_);
    BootSector::Description& description = boot.description();
    if (boot.signature.value() != 0xAA55 || description.extended != description.isWhole) continue;
    change(description);
    writeStructure(sector * sectorSize_, boot);
    if (sector == 0) return;
  }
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
    if (options.labelPresent) description.label = labelOfBootSector();
    if (options.checkAtNextStart) description.state |= description.checkIsDue;
  });
}

}  // namespace resizer
