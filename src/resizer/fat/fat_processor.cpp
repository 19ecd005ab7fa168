/*
 * Reads a FAT volume, first its boot sector, then its tables and directories, and turns what it
 * learned into a partition record and back. ReadSuperblock() and SetPartitionInfo() both fill
 * geometry_, from which the other methods compute their sectors. chains_ numbers the used clusters
 * by rank and translates a rank to a position, counted from the first cluster, so it must be
 * loaded before a directory is followed. The start of the root directory can be read without it,
 * for a quick look at names and times.
 */
#include <algorithm>

#include "common/rounding.h"
#include "resizer/fat/check.h"
#include "resizer/fat/dos_time.h"

namespace resizer {

using namespace Fat;

namespace {

/// The type area of a record.
struct TypeArea {
  // By cluster size, from 1 to 128 sectors. In memory the counts have 64 bits, in the record 32.
  std::array<std::uint32_t, 8> clusterNeeds;
  std::uint8_t activeTable;
};

// Copies the bytes instead of casting the pointer, so their place in the record needs no
// alignment.
TypeArea typeAreaOf(const GenericPartitionInfo& info) {
  TypeArea area;
  std::memcpy(&area, info.typeArea.data(), sizeof area);
  return area;
}

}  // namespace

// The size ends with the last whole cluster, not with the stated sector count: 1000 sectors with
// data from 100 and clusters of 8 give 112 clusters and a size of 996.
void FATProcessor::takeGeometry(const Fat::Geometry& geometry) {
  geometry_ = geometry;
  sectorsPerBlock_ = geometry.clusterSectors;
  blockCount_ = geometry.clusterCount;
  fileSystemSize_ = geometry.endSector();
}

void FATProcessor::ReadSuperblock() {
  auto boot = readStructure<BootSector>(0);
  const auto geometry = Fat::Geometry::of(boot);
  // The type was fixed when the object was made, so a volume of the other kind is refused here, as
  // is one whose sector size differs from the drive's.
  if (!geometry || geometry->sectorSize != sectorSize_ || geometry->isFat32() != isFat32()) throw InvalidFileSystem();
  takeGeometry(*geometry);
  if (geometry->isTableTooShort) processorFlags_ |= TableTooShort;

  const BootSector::Description& description = boot.description();
  if (description.hasState() && description.state & description.checkIsDue) processorFlags_ |= NeedsCheck;
  setVolumeId(description.volumeId);
  // The label counts only when the extended description is whole, and there is nothing to take
  // when it equals the text for the label held so far. ReadRootDirectory() replaces it later.
  if (description.extended == description.isWhole && description.label != labelOfBootSector()) {
    takeLabel(description.label);
  }
  const std::uint32_t backup = isFat32() ? boot.fat32.backupSector.value() : 0;
  // 0 means that there is no backup, and one outside the reserved sectors isn't believed. The copy
  // is noted as a sector of the drive, hence the start.
  if (backup < geometry_.reservedSectors && backup) bootRecordCopies_[0] = start_ + backup;
  checkFileSystemFits();
  if (isFat32() && boot.fat32.version.value() != 0) throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
  bootCode_ = DetectBootCode(boot, isFat32());
}

void FATProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) {
  Check(*this, level == CheckLevel::Full ? Check::Mode::full : Check::Mode::quick).run(known == nullptr);
  // A full check counts for itself, so the record's numbers must not replace its results.
  if (level == CheckLevel::Quick && known) takeMeasurement(*known);  // it was the exact one
}

void FATProcessor::ReadAll() {
  const std::uint64_t dataStart = geometry_.dataStart(), tableStart = geometry_.tableStart(geometry_.activeTable);
  const std::uint64_t tableEnd = tableStart + geometry_.GetFATSectors();
  SetSnapshotBitmap(true, static_cast<std::uint32_t>(dataStart), sectorsPerBlock_, blockCount_, nullptr);
  // Reading without a buffer tells the snapshot what is in use.
  ReadSectors(0, tableStart, nullptr);
  // The first read covers the tables before the active one, this one the unneeded rest of the
  // active table and the tables behind it. With 1 reserved sector and two tables of 250, of which
  // 248 are needed, table 0 ends at 249 and this reads sectors 249 to 500.
  if (tableEnd < geometry_.rootStart()) ReadSectors(tableEnd, geometry_.rootStart() - tableEnd, nullptr);
  Check(*this, Check::Mode::announcing).run(false);
}

void FATProcessor::GetBitmap(Bitmap& used) {
  // An empty bitmap means that no table has been loaded yet.
  if (chains_.used().size() == 0) {
    Table active(*this, geometry_, geometry_.activeTable);
    chains_.LoadFAT(active);
  }
  used.Assign(chains_.used());
}

// Looks into the table itself and so works before the chains are loaded. With data from sector 100
// and clusters of 8, sector 117 lies in cluster 2 + 17 / 8 = 4. The fixed root directory counts as
// part of the tables, and a sector behind the last cluster gives an empty answer.
std::optional<FilePlace> FATProcessor::FindFileAt(std::uint64_t sector) {
  if (sector < geometry_.dataStart()) return FilePlace{.isInTables = true};
  const std::uint64_t cluster = geometry_.firstCluster + (sector - geometry_.dataStart()) / sectorsPerBlock_;
  if (!geometry_.isCluster(cluster)) return FilePlace{};
  Table table(*this, geometry_, geometry_.activeTable);
  return FilePlace::ofSector(table[static_cast<std::uint32_t>(cluster)] != Table::free);
}

void FATProcessor::UpdateMinimumSize() {
  minimumSize_ = geometry_.dataStart() + sectorsPerBlock_ * chains_.used().MinimalSizeEstimate();
}

// Directories.

std::uint64_t FATProcessor::sectorOfPosition(std::uint64_t position) const {
  return geometry_.dataStart() + position * sectorsPerBlock_;
}

std::uint64_t FATProcessor::rankOfCluster(std::uint32_t cluster) const {
  // This has to come first: for cluster 0 or 1 the subtraction below would wrap around. A number
  // out of range is blamed on the directory that holds it, an unused cluster on the table.
  if (!geometry_.isCluster(cluster)) throw CorruptDirectory();
  if (!chains_.used().test(cluster - geometry_.firstCluster)) throw CorruptFAT();
  return chains_.rankOf(cluster - geometry_.firstCluster);
}

std::uint32_t FATProcessor::rootSectorsInUse() const {
  const std::uint32_t entriesInSector = sectorSize_ / sizeof(DirectoryEntry);
  // A full directory has no room for the label that is counted.
  const std::uint32_t entries = std::min<std::uint32_t>(rootEntriesInUse_, DirectoryEntry::mostInDirectory);
  // With sectors of 512 bytes, 16 entries fit in each, so 513 entries take 33 sectors.
  return Common::divideUp(entries, entriesInSector);
}

// Follows the chain by rank and reads clusters that lie side by side in one go. It stops as soon
// as appendEntries() answers false, so a broken link behind that point does no harm.
Directory FATProcessor::readDirectory(std::uint64_t firstRank) const {
  const std::uint64_t mostClusters = DirectoryEntry::mostInDirectory * sizeof(DirectoryEntry) / blockSize();
  Directory entries;
  auto link = static_cast<Chains::Link>(firstRank);
  for (std::uint64_t left = mostClusters; link >= 0;) {
    // This also ends a chain that runs in a circle, after as many clusters as the largest
    // directory can take.
    if (left == 0) throw CorruptDirectory();
    const std::uint64_t first = chains_.positionOf(link);
    std::uint64_t count = 0;
    // Successive ranks may have unused clusters between them, so the next position is tested as
    // well. Ranks 5, 6 and 7 at positions 10, 11 and 13 give a run of two, because 12 is unused;
    // the outer loop goes on with rank 7.
    for (const Chains::Link run = link;
         count < left && link == run + static_cast<Chains::Link>(count) && chains_.used().test(first + count);
         ++count) {
      link = chains_.next(link);
    }
    Fdisk::AlignedBuffer buffer(count * blockSize());
    ReadSectors(sectorOfPosition(first), count * sectorsPerBlock_, buffer.data());
    if (!appendEntries(entries, buffer.bytes().first(count * blockSize()))) return entries;
    left -= count;
  }
  // Links below 0 end the loop, but just one of them is a proper end.
  if (link != Chains::end) throw CorruptFAT();
  return entries;
}

void FATProcessor::ReadRootDirectory() {
  root_.clear();
  if (isFat32()) {
    root_ = readDirectory(rankOfCluster(geometry_.rootCluster));
  } else {
    const std::size_t size = std::size_t{geometry_.rootSectors} * sectorSize_;
    Fdisk::AlignedBuffer buffer(size);
    ReadSectors(geometry_.rootStart(), geometry_.rootSectors, buffer.data());
    appendEntries(root_, buffer.bytes().first(size));
  }
  // The boot sector's is only a copy, and often an old one.
  const auto label = std::ranges::find_if(
      root_, [](const DirectoryEntry& entry) { return entry.isLabel() && entry.name[0] != DirectoryEntry::deleted; });
  // Without such an entry, the label taken from the boot sector is dropped.
  takeLabel(label == root_.end() ? noLabel : label->name);
}

Directory FATProcessor::readStartOfRoot(std::uint64_t most) const {
  // On FAT32 the first cluster is the limit, since finding the second would take the table.
  const std::uint64_t count = std::min<std::uint64_t>(isFat32() ? sectorsPerBlock_ : geometry_.rootSectors, most);
  Fdisk::AlignedBuffer sectors(count * sectorSize_);
  ReadSectors(isFat32() ? geometry_.sectorOf(geometry_.rootCluster) : geometry_.rootStart(), count, sectors.data());
  Directory entries;
  appendEntries(entries, sectors.bytes().first(count * sectorSize_));
  return entries;
}

/// An empty folder looks like unused space. Anything else is hardly ever a list of files.
bool FATProcessor::HasRootFolder() const {
  // A list without entries passes too, as all_of() holds for it.
  return std::ranges::all_of(readStartOfRoot(1), [](const DirectoryEntry& entry) {
    constexpr unsigned unknownAttributes = 0xC0, firstLetter = 0x20;
    // Long names begin with a sequence number, which may lie below the space at 0x20. The cast
    // compares the first byte as 0 to 255; as a signed char, those from 0x80 up would fail.
    const bool isName = entry.name[0] == DirectoryEntry::replacesDeleted || entry.isLongName() ||
                        static_cast<std::uint8_t>(entry.name[0]) >= firstLetter;
    return isName && !(entry.attributes & unknownAttributes);
  });
}

std::optional<FileBirths> FATProcessor::ReadFileBirths() const {
  const Directory root = readStartOfRoot((64 << 10) / sectorSize_);
  FileBirths births;
  for (std::size_t i = 0; i < root.size(); ++i) {
    const DirectoryEntry& entry = root[i];
    if (entry.name[0] == DirectoryEntry::deleted || entry.isLongName() || entry.isLabel()) continue;
    // The key is the place in the directory, with skipped entries counted: after a label and a
    // deleted file, the next file gets 2.
    births[i] = fromDosDateTime({entry.creationDate.value(), entry.creationTime.value(), entry.creationHundredths});
  }
  return births;
}

/// By the times of the label and of all files in the root folder, deleted ones too.
std::optional<std::uint64_t> FATProcessor::ReadLastWrite() const {
  std::uint64_t latest = 0;
  for (const DirectoryEntry& entry : readStartOfRoot((64 << 10) / sectorSize_)) {
    // Such an entry has characters of the name where others have their times.
    if (entry.isLongName()) continue;
    const DosTime times[] = {{entry.creationDate.value(), entry.creationTime.value()},
                             {entry.writeDate.value(), entry.writeTime.value()},
                             {entry.accessDate.value()}};
    for (const DosTime& time : times) latest = std::max(latest, toTrustedSeconds(time));
  }
  // 0 is what toTrustedSeconds() answers for a time that tells nothing, so it can't be the result.
  return latest != 0 ? std::optional(latest) : std::nullopt;
}

// Records.

void FATProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  FSProcessor::GetPartitionInfo(info);
  // After SetPartitionInfo() the sector count is 0, as the boot sector wasn't read. The field then
  // keeps what the base class left in it.
  if (geometry_.sectorCount) info.bootSectorSize = std::min<std::uint64_t>(geometry_.sectorCount, partitionSize_);
  info.typeValue1 = geometry_.reservedSectors;
  info.typeValue2 = geometry_.entryWidth == 12;
  info.typeValue3 = geometry_.tableSectors;
  info.typeByte = static_cast<std::uint8_t>(geometry_.tableCount);
  info.typeValue4 = geometry_.rootSectors;
  info.typeValue5 = rootEntriesInUse_;
  TypeArea area{};
  std::ranges::copy(clusterNeeds_.counts, area.clusterNeeds.begin());
  area.activeTable = static_cast<std::uint8_t>(geometry_.activeTable);
  std::memcpy(info.typeArea.data(), &area, sizeof area);
}

// Restores the counts of an earlier check, so that the volume needn't be read for them.
void FATProcessor::takeMeasurement(const GenericPartitionInfo& info) {
  std::ranges::copy(typeAreaOf(info).clusterNeeds, clusterNeeds_.counts.begin());
  rootEntriesInUse_ = info.typeValue5;
  dataBytes_ = info.processorValues[0];
  fileCount_ = info.processorValues[3];
  directoryCount_ = info.processorValues[4];
}

// Rebuilds the geometry without reading the volume. The base class goes first, because the sizes
// and the cluster count are taken from its members. What the record doesn't hold, such as the root
// cluster, stays at its default.
void FATProcessor::SetPartitionInfo(const GenericPartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  // Both sizes are tested before any arithmetic: GetFATSectors() divides by the sector size.
  if (!Fat::Geometry::isSectorSize(sectorSize_)) throw internalError("invalid FAT sector size");
  if (!Fat::Geometry::isClusterSize(sectorsPerBlock_)) throw internalError("invalid FAT cluster size");
  geometry_ = {};
  geometry_.sectorSize = sectorSize_;
  geometry_.clusterSectors = sectorsPerBlock_;
  geometry_.clusterCount = static_cast<std::uint32_t>(blockCount_);
  geometry_.reservedSectors = info.typeValue1;
  geometry_.entryWidth = isFat32() ? 32 : info.typeValue2 ? 12 : 16;
  geometry_.tableSectors = info.typeValue3;
  geometry_.tableCount = info.typeByte;
  geometry_.rootSectors = isFat32() ? 0 : info.typeValue4;
  geometry_.activeTable = typeAreaOf(info).activeTable;
  takeMeasurement(info);
  // The end computed from all parts must meet the recorded size, which catches parts that don't
  // belong together.
  if (geometry_.reservedSectors == 0 || geometry_.tableCount == 0 || geometry_.tableCount > geometry_.mostTables ||
      geometry_.tableSectors < geometry_.GetFATSectors() || geometry_.endSector() != fileSystemSize_) {
    throw internalError("invalid FAT partition information");
  }
  // A full root directory has no room for the label that is counted.
  const std::uint64_t rootEntries = std::uint64_t{geometry_.rootSectors} * sectorSize_ / sizeof(DirectoryEntry);
  // With 512 places, 513 entries in use still pass and 514 don't.
  if (!isFat32() && (rootEntries >= DirectoryEntry::mostInDirectory || rootEntries + 1 < rootEntriesInUse_)) {
    throw internalError("invalid FAT16 partition information");
  }
}

}  // namespace resizer
