#include "resizer/fat/check.h"
#include "resizer/fat/geometry.h"

namespace resizer {

using namespace Fat;

namespace {

/// The format allows no larger directory.
constexpr std::size_t largestDirectory = 65536;

const DirectoryEntry* findEntry(const std::vector<DirectoryEntry>& directory, std::string_view name) {
  const auto found = std::ranges::find_if(directory, [&](const DirectoryEntry& entry) {
    return std::string_view(entry.name.data(), entry.name.size()) == name && !entry.isLabel() && !entry.isLongName();
  });
  return found == directory.end() ? nullptr : &*found;
}

}  // namespace

void FATProcessor::ReadSuperblock() {
  const auto boot = readStructure<BootSector>(0);
  const bool isFat32 = type_ == FSType::fat32;
  const auto geometry = Fat::Geometry::of(boot);
  if (!geometry || geometry->sectorSize != sectorSize_ || geometry->isFat32() != isFat32) throw InvalidFileSystem();
  sectorsPerBlock_ = geometry->clusterSectors;
  sectorCount_ = geometry->sectorCount;
  reservedSectors_ = geometry->reservedSectors;
  tableSectors_ = geometry->tableSectors;
  tableCount_ = geometry->tableCount;
  activeTable_ = geometry->activeTable;
  keepsAllTables_ = geometry->keepsAllTables;
  rootSectors_ = geometry->rootSectors;
  rootCluster_ = geometry->rootCluster;
  entryWidth_ = geometry->entryWidth;
  blockCount_ = geometry->clusterCount;
  fileSystemSize_ = geometry->endSector();
  if (geometry->isTableTooShort) processorFlags_ |= TableTooShort;

  const BootSector::Description& description = isFat32 ? boot.fat32.description : boot.fat16.description;
  setVolumeId(description.volumeId);
  const std::string_view label(description.label.data(), description.label.size());
  if (description.extended == 0x29 && label != "NO NAME    ") setLabelFromOem(label);
  const std::uint32_t backup = isFat32 ? boot.fat32.backupSector.value() : 0;
  if (backup < reservedSectors_ && backup) bootRecordCopies_[0] = start_ + backup;
  checkFileSystemFits();
  if (isFat32 && boot.fat32.version.value() != 0) throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
}

std::uint64_t FATProcessor::dataStart() const {
  return reservedSectors_ + std::uint64_t{tableCount_} * tableSectors_ + rootSectors_;
}

std::uint64_t FATProcessor::sectorOf(std::uint32_t cluster) const {
  return dataStart() + std::uint64_t{cluster - Table::firstCluster} * sectorsPerBlock_;
}

Table FATProcessor::openTable(std::uint32_t number) const {
  return Table(*this, sectorSize_, reservedSectors_ + std::uint64_t{number} * tableSectors_, entryWidth_,
               static_cast<std::uint32_t>(blockCount_));
}

void FATProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo*) {
  Table table = openTable(activeTable_);
  if (!table.isMarkedSound()) processorFlags_ |= NeedsCheck;
  freeBlocks_ = table.countFree();
  readRootDirectory(table);
  if (level == CheckLevel::Full) Check(*this, table).run();
}

/// The entries up to the end mark.
std::vector<DirectoryEntry> FATProcessor::readDirectory(Table& table, std::uint32_t cluster) const {
  std::vector<DirectoryEntry> entries;
  const auto append = [&](std::uint64_t sector, std::uint32_t count) {
    const std::size_t size = std::size_t{count} * sectorSize_;
    Fdisk::AlignedBuffer buffer(size);
    ReadSectors(sector, count, buffer.data());
    for (std::size_t place = 0; place < size; place += sizeof(DirectoryEntry)) {
      DirectoryEntry entry;
      std::memcpy(&entry, buffer.data() + place, sizeof entry);
      if (entry.name[0] == DirectoryEntry::end) return false;
      entries.push_back(entry);
    }
    return true;
  };
  if (cluster == 0) {
    append(dataStart() - rootSectors_, rootSectors_);
    return entries;
  }
  for (; table.isCluster(cluster); cluster = table[cluster]) {
    if (entries.size() >= largestDirectory) throw CorruptDirectory();
    if (table[cluster] == Table::free) throw CorruptFAT();
    if (!append(sectorOf(cluster), sectorsPerBlock_)) return entries;
  }
  if (cluster < Table::endOfFile) throw CorruptFAT();
  return entries;
}

/// An empty folder looks like unused space. Anything else is hardly ever a list of files.
bool FATProcessor::HasRootFolder() const {
  Fdisk::AlignedBuffer sector(sectorSize_);
  ReadSectors(rootCluster_ == 0 ? dataStart() - rootSectors_ : sectorOf(rootCluster_), 1, sector.data());
  constexpr unsigned unknownAttributes = 0xC0, firstLetter = 0x20;
  for (std::size_t place = 0; place < sectorSize_; place += sizeof(DirectoryEntry)) {
    DirectoryEntry entry;
    std::memcpy(&entry, sector.data() + place, sizeof entry);
    if (entry.name[0] == DirectoryEntry::end) return true;
    const bool isName = entry.name[0] == DirectoryEntry::replacesDeleted || entry.isLongName() ||
                        static_cast<std::uint8_t>(entry.name[0]) >= firstLetter;
    if (entry.attributes & unknownAttributes || !isName) return false;
  }
  return true;
}

/// 0 for an empty file, and for the root directory as seen from the directories in it.
std::uint32_t FATProcessor::clusterOf(const DirectoryEntry& entry) const {
  return entry.cluster(type_ == FSType::fat32);
}

void FATProcessor::readRootDirectory(Table& table) {
  const std::vector<DirectoryEntry> root = readDirectory(table, rootCluster_);
  setLabel({});  // the boot sector's is only a copy, and often an old one
  for (const DirectoryEntry& entry : root) {
    if (entry.name[0] == DirectoryEntry::deleted || !entry.isLabel()) continue;
    std::string name(entry.name.data(), entry.name.size());
    if (name[0] == DirectoryEntry::replacesDeleted) name[0] = DirectoryEntry::deleted;
    setLabelFromOem(name);
    break;
  }

  // Windows NT and its recovery console start the system that was there before from a copy of its boot sector.
  const auto copyIn = [&](const std::vector<DirectoryEntry>& directory, std::string_view name) -> std::uint64_t {
    const DirectoryEntry* file = findEntry(directory, name);
    const bool isCopy = file && file->size.value() == sectorSize_ && table.isCluster(clusterOf(*file));
    return isCopy ? start_ + sectorOf(clusterOf(*file)) : 0;
  };
  bootRecordCopies_[1] = copyIn(root, "BOOTSECTDOS");
  const DirectoryEntry* console = findEntry(root, "CMDCONS    ");
  if (console && console->isDirectory() && table.isCluster(clusterOf(*console))) {
    bootRecordCopies_[2] = copyIn(readDirectory(table, clusterOf(*console)), "BOOTSECTDAT");
  }
}

void FATProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  FSProcessor::GetPartitionInfo(info);
  if (sectorCount_) info.bootSectorSize = std::min(sectorCount_, partitionSize_);
  info.typeValue1 = reservedSectors_;
  info.typeValue2 = entryWidth_ == 12;
  info.typeValue3 = tableSectors_;
  info.typeByte = static_cast<std::uint8_t>(tableCount_);
  info.typeValue4 = rootSectors_;
}

}  // namespace resizer
