#include "boot/made_views.h"

#include <sstream>

#include "boot/views/disk_slice_iterator.h"
#include "boot/views/simple_disk.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"

namespace {

template <class Identifier>
std::shared_ptr<Identifier> newIdentifier() {
  static std::uint64_t last = 0;
  return std::make_shared<Identifier>(++last);
}

template <class View, class Made>
kel::IteratorPtr<View> iterateAs(const std::vector<std::shared_ptr<Made>>& made) {
  return kel::iterate(std::vector<std::shared_ptr<View>>(made.begin(), made.end()));
}

struct MadeLocation : kel::volume_location_base {
  explicit MadeLocation(const MadePartition& of) : partition(of) {}
  kel::DiskPtr getDisk() const override { return partition.getDisk(); }
  std::uint64_t getStartSector() const override { return partition.start; }
  std::uint64_t getSectorCount() const override { return partition.count; }

  const MadePartition& partition;
};

/// What follows the key in a line of sfdisk's, up to the next comma.
std::string valueOf(const std::string& line, const std::string& key) {
  const std::size_t at = line.find(key);
  if (at == std::string::npos) return {};
  const std::size_t first = line.find_first_not_of(' ', at + key.size());
  return line.substr(first, line.find_first_of(",\n", first) - first);
}

std::uint32_t fileSystemAt(const DiskImage& image, std::uint64_t sector) {
  namespace FSType = resizer::FSType;
  const std::string offset = std::to_string(sector * image.sectorSize());
  const std::string seen = outputOf("blkid -p -o export -O " + offset + " " + image.path());
  const std::pair<const char*, std::uint32_t> marks[] = {
      {"=FAT32", FSType::fat32}, {"=vfat", FSType::fat16}, {"=ntfs", FSType::ntfs},     {"=ext4", FSType::ext4},
      {"=ext3", FSType::ext3},   {"=ext2", FSType::ext2},  {"=swap", FSType::linuxSwap}};
  for (const auto& [mark, type] : marks) {
    if (seen.find(mark) != std::string::npos) return type;
  }
  return FSType::none;
}

void addListed(MadeDisk& disk, const DiskImage& image, const std::string& line) {
  const std::string type = valueOf(line, "type=");
  if (type == "5" || type == "f") return;  // extended
  const std::uint64_t start = std::stoull(valueOf(line, "start="));
  const auto partition = disk.add(start, std::stoull(valueOf(line, "size=")), fileSystemAt(image, start));
  const std::string name = line.substr(image.path().size());
  partition->number = std::stoul(name.substr(name.find_first_of("123456789")));
  partition->isActive = line.ends_with("bootable");
  if (disk.scheme == kel::Scheme::gpt) {
    partition->guid = guidOf(valueOf(line, "uuid="));
    partition->typeGuid = guidOf(type);
    partition->type = Fdisk::GptType::toMbrType(partition->typeGuid);
  } else {
    partition->type = std::stoul(type, nullptr, 16);
  }
}

}  // namespace

Common::Guid guidOf(const std::string& text) {
  Common::Guid guid;
  if (!Common::Guid::fromString(guid, text.c_str())) throw std::invalid_argument("no GUID: " + text);
  return guid;
}

std::uint8_t MadePartition::getDriveLetter(std::uint32_t letterSet) const {
  return letters.contains(letterSet) ? letters.at(letterSet) : kel::noDriveLetter;
}

kel::DiskPtr MadePartition::getDisk() const { return disk->shared_from_this(); }

Common::Error MadePartition::transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t sectors) {
  return disk->sectors ? getSectorAccess()->io(mode, first, buffer, sectors) : kel::unsupportedError();
}

std::shared_ptr<Fdisk::SimpleDisk> MadePartition::getSectorAccess() {
  if (!disk->sectors) return nullptr;
  return std::make_shared<kel::simple_disk<Fdisk::SimpleDisk*>>(disk->sectors, start, count - 1);
}

bool MadePartition::getEngineFlag131() const { return type == 0xEF || typeGuid == Fdisk::GptType::efiSystem; }

std::vector<kel::LocationPtr> MadePartition::getLocations() const { return {std::make_shared<MadeLocation>(*this)}; }

std::uint32_t MadePartition::getBytesPerSector() const { return disk->sectorSize; }

std::shared_ptr<MadePartition> MadeDisk::add(std::uint64_t start, std::uint64_t count, std::uint32_t fileSystem) {
  const auto partition = partitions.emplace_back(std::make_shared<MadePartition>());
  partition->disk = this;
  partition->identifier = newIdentifier<kel::lu1_partition_identifier>();
  partition->start = start;
  partition->count = count;
  partition->number = partitions.size();
  partition->fileSystem = fileSystem;
  if (scheme == kel::Scheme::gpt) {
    Common::Guid::createRandom(partition->guid);
    partition->typeGuid = Fdisk::GptType::basicData;
  }
  return partition;
}

kel::ComputerPtr MadeDisk::getComputer() const { return computer->shared_from_this(); }

kel::IteratorPtr<kel::partition_info> MadeDisk::getPartitions() const {
  return iterateAs<kel::partition_info>(partitions);
}

Common::Error MadeDisk::transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) {
  return sectors ? sectors->io(mode, first, buffer, count) : kel::unsupportedError();
}

kel::LocationPtr MadeDisk::findLocationContaining(std::uint64_t sector) const {
  const kel::PartitionPtr partition = findPartitionContaining(sector);
  return partition ? partition->getLocations().front() : nullptr;
}

std::shared_ptr<Fdisk::SimpleDisk> MadeDisk::getSectorAccess() {
  if (!sectors) return nullptr;
  return std::make_shared<kel::simple_disk<Fdisk::SimpleDisk*>>(sectors, 0, sectors->lastSector());
}

std::shared_ptr<MadeDisk> MadeComputer::add(std::uint32_t scheme) {
  const auto disk = disks.emplace_back(std::make_shared<MadeDisk>());
  disk->computer = this;
  disk->identifier = newIdentifier<kel::lu1_disk_identifier>();
  disk->number = disks.size();
  disk->biosNumber = kel::firstBiosDisk + disk->number - 1;
  disk->scheme = scheme;
  if (scheme == kel::Scheme::gpt) {
    Common::Guid::createRandom(disk->guid);
  } else {
    Common::randomBytes(&disk->signature, sizeof disk->signature);
  }
  return disk;
}

std::shared_ptr<MadeDisk> MadeComputer::add(DiskImage& image) {
  const std::string table = outputOf("sfdisk --dump " + image.path());
  const bool isGpt = valueOf(table, "label:") == "gpt";
  const auto disk = add(isGpt ? kel::Scheme::gpt : kel::Scheme::mbr);
  disk->sectors = &image;
  disk->sectorSize = image.sectorSize();
  if (isGpt) {
    disk->guid = guidOf(valueOf(table, "label-id:"));
  } else {
    disk->signature = std::stoul(valueOf(table, "label-id:"), nullptr, 16);
  }
  std::istringstream lines(table);
  for (std::string line; std::getline(lines, line);) {
    if (line.starts_with(image.path())) addListed(*disk, image, line);
  }
  return disk;
}

kel::IteratorPtr<kel::disk_info> MadeComputer::getDisksFiltered(const kel::PitId& filter) const {
  return std::make_shared<kel::DiskSliceIterator>(iterateAs<kel::disk_info>(disks), filter);
}

std::shared_ptr<MadeComputer> MadeWorkspace::add() {
  const auto computer = computers.emplace_back(std::make_shared<MadeComputer>());
  computer->identifier = newIdentifier<kel::lu1_computer_identifier>();
  return computer;
}

kel::IteratorPtr<kel::computer_info> MadeWorkspace::getComputers() const {
  return iterateAs<kel::computer_info>(computers);
}
