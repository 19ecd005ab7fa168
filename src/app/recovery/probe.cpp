/*
 * Turns a place on a disk where a file system begins into a FoundPartition. probePlace reads the
 * volume there and hands it to makeFoundPartition, which takes the details from the engine or,
 * where that gives none, has describe build them from the volume's own fields. The engine keeps
 * its operation between calls, so a Probing has to live while probePlace runs. Volumes that are
 * longer than their partition, or hidden under a reserved one, go through readVolumeAt and
 * makeOverlongFind instead, without that operation. Questions about files go to a FileFinder that
 * the find keeps.
 */
#include "app/recovery/probe.h"

#include "common/escape_markup.h"
#include "common/rounding.h"
#include "engine/lu_api.h"
#include "engine/model/gpt_copies.h"
#include "engine/model/layout.h"
#include "engine/planning/old_table.h"
#include "fdisk/gpt_types.h"
#include "resizer/candidates.h"
#include "resizer/foreign/foreign_notes.h"
#include "resizer/recognition.h"
#include "texts/left_out.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// askEngine sets only a disk and a start, so the operation and the placement mode have to be in
// force before it runs.
Probing::Probing() {
  lu_api_set(Do::createPartition, 0);
  lu_api_set(Do::setPlacementMode, 1);
}

Probing::~Probing() { lu_api_set(Do::endOperation, 0); }

/// Null when the engine has no room for a file system of the type there.
static std::shared_ptr<FXQPartitionItem> askEngine(std::uint64_t disk, std::uint64_t place, std::uint32_t type) {
  lu_api_set(Do::setOperationDisk, disk);
  lu_api_set(Do::setStart, place);
  Common::Error error;
  lu_api_getLastError(error);
  // The engine may see another file system there than the one that was recognised. Its details
  // would then describe something else, so that counts as no answer, too.
  if (error.failed() || lu_api_get(Ask::fileSystem) != type) return nullptr;
  const auto details = std::make_shared<FXQPartitionItem>();
  details->fill();
  return details;
}

static std::shared_ptr<FXQPartitionItem> describe(const stddisk& disk, PartitionParameters volume,
                                                  std::uint64_t length) {
  const auto details = std::make_shared<FXQPartitionItem>();
  details->error = resizer::QuickCheckPartition(volume);
  // That a type can't be checked says nothing about damage, so the row shows no error for it.
  if (details->error.code() == resizer::ErrorCode::unsupportedFS) details->error = {};
  details->disk = disk.getNumber();
  disk.getDeviceName(details->diskName);
  details->sectorSize = disk.sectorSize();
  details->start = volume.start;
  details->length = length;
  // The counts come from the disk and may be wrong, hence the cap: 1000 free blocks of 8 sectors
  // are 8000 sectors, but only 6000 in a partition of 6000.
  details->free = std::min(volume.freeBlocks * volume.sectorsPerBlock, length);
  details->flags = FXQPartitionItem::isPartition | FXQPartitionItem::isPrimary;
  if (resizer::IsDetailedType(volume.type) && volume.blockCount != 0) details->flags |= FXQPartitionItem::hasFreeSpace;
  details->fileSystem = volume.type;
  details->label = withoutControls(volume.label.data());
  std::copy_n(volume.volumeId.begin(), resizer::SerialNumberLength(volume.type), details->serialNumber.begin());
  return details;
}

// Names the partitions that start from first up to, but not at, end. One that starts earlier isn't
// listed, though it may reach in.
static Common::WString nameWhatLiesIn(const stddisk& disk, std::uint64_t first, std::uint64_t end) {
  Common::WString names;
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (!item->isPartition() || item->first < first || item->first >= end) continue;
    if (!names.empty()) names += u", ";
    names += item->getDeviceName();
  }
  return names.empty() ? Common::WString(catalogueTexts[Text::thePartitionTable]) : names;
}

/// Of a file system that was recognised.
static FoundPartition makeFoundPartition(stddisk& disk, const SearchRegion& region, const PartitionParameters& volume) {
  const std::uint64_t place = volume.start, regionEnd = region.first + region.count;
  // For these two the rest of the region is taken: in one of 100000 sectors from 2048 on, a find
  // at 4096 gets 97952.
  const bool tellsNoLength = volume.type == resizer::FSType::oracleAsm || volume.type == resizer::FSType::vinum;
  FoundPartition found;
  found.disk = region.disk;
  found.start = place;
  found.volumeLength = tellsNoLength ? regionEnd - place : std::max(volume.fileSystemSize, volume.bootSectorSize);
  found.details = askEngine(region.disk, place, volume.type);
  if (!found.details) {
    // Where the region reaches, only finds that are queued can be in its way.
    found.details = describe(disk, volume, found.volumeLength);
    // Beyond the reach, what is in the way doesn't depend on the queue, so the state is settled
    // here. The doubt makes unqueueChosenPartitions keep the find conflicting later.
    if (found.volumeEnd() > region.reach && disk.getLayout().state.origin != TableOrigin::planned) {
      found.state = FoundPartition::conflicting;
      found.doubt = FoundPartition::Doubt::overlapsPartition;
      found.liesIn = nameWhatLiesIn(disk, regionEnd, found.volumeEnd());
    }
  }
  found.length = found.details->length;
  found.primary = found.details->has(FXQPartitionItem::isPrimary);
  found.hasLostFolders = resizer::HasLostItsFolders(volume);
  found.isPartlyOverwritten = resizer::HasLostSpareSuperblocks(volume);
  found.fileBirths = resizer::FindFileBirths(volume);
  if (volume.type == resizer::FSType::lvm) found.lvmGroup = resizer::readLvmGroup(disk, place);
  // Zero stands for an unknown time. Whoever compares births has to test for it first, as
  // isDisputed does.
  found.birth = resizer::FindBirth(volume).value_or(0);
  found.lastWrite = resizer::FindLastWrite(volume).value_or(0);
  if (const std::optional<OldTable> table = findOldTable(disk, place)) {
    found.oldTable = table->sector;
    found.oldLength = table->length;
  }
  return found;
}

// The extent runs to the disk's last sector, not to the region's end, so that a volume reaching
// into a partition is read at its full length. Errors other than a wrong size don't drop the find.
std::optional<FoundPartition> probePlace(stddisk& disk, const SearchRegion& region, std::uint64_t place) {
  PartitionParameters volume;
  initDiskExtent(volume, &disk, place, disk.lastSector() + 1 - place);
  volume.candidates = resizer::allTypes;
  const Common::Error error = resizer::ProbePartition(volume);
  if (volume.type == resizer::FSType::none || error.code() == resizer::ErrorCode::invalidPartitionSize)
    return std::nullopt;
  return makeFoundPartition(disk, region, volume);
}

// Stricter than probePlace: an error or lost folders give nothing, since callers draw conclusions
// about the table from what is read here.
static std::optional<PartitionParameters> readVolumeAt(stddisk& disk, std::uint64_t start) {
  PartitionParameters volume;
  initDiskExtent(volume, &disk, start, disk.lastSector() + 1 - start);
  volume.candidates = resizer::allTypes;
  const bool isVolume = resizer::ProbePartition(volume).ok() && volume.type != resizer::FSType::none;
  return isVolume && !resizer::HasLostItsFolders(volume) ? std::optional(volume) : std::nullopt;
}

std::optional<PartitionParameters> readVolumeOf(stddisk& disk, const holder& partition) {
  return readVolumeAt(disk, partition.first);
}

FoundPartition makeOverlongFind(stddisk& disk, const holder& partition, const PartitionParameters& volume) {
  FoundPartition found;
  found.disk = disk.getNumber();
  found.start = volume.start;
  found.length = found.volumeLength = std::max(volume.fileSystemSize, volume.bootSectorSize);
  found.details = describe(disk, volume, found.length);
  found.primary = true;
  found.lastWrite = resizer::FindLastWrite(volume).value_or(0);
  found.state = FoundPartition::conflicting;
  found.doubt = FoundPartition::Doubt::overlapsPartition;
  found.liesIn = nameWhatLiesIn(disk, partition.first, found.volumeEnd());
  return found;
}

/// Whether a partition was formatted right behind the reserved one since, be it in the table or lost. Volumes of kinds
/// that aren't restored count, too.
static bool hasSuccessorBehind(stddisk& disk, std::uint64_t end, const PartitionParameters& volume) {
  const std::uint64_t mebibyte = (1 << 20) / disk.sectorSize();
  const std::uint64_t birth = resizer::FindBirth(volume).value_or(0);
  // The next partition may begin right at the end or at the next whole MiB. With sectors of 512
  // bytes and an end of 262178, that is 262178 or 264192.
  const std::uint64_t places[] = {end, Common::roundUp(end, mebibyte)};
  resizer::ForeignNotes notes;
  resizer::noteForeignVolumes(disk, places[0], places[1] + (192 << 10) / disk.sectorSize(), notes);
  return std::ranges::any_of(places, [&](std::uint64_t start) {
    if (std::ranges::count(notes.volumes, start, &resizer::ForeignNotes::Volume::start) != 0) return true;
    // With a start beyond the last sector, the unsigned length of the extent would wrap around to
    // a huge one.
    const auto next = start <= disk.lastSector() ? readVolumeAt(disk, start) : std::nullopt;
    // A next volume of unknown birth takes the value of this one and so counts as a successor. If
    // this one's is unknown, whatever can be read there counts.
    return next && resizer::FindBirth(*next).value_or(birth) >= birth;
  });
}

// Tries the likely starts inside the reserved partition in rising order, and drops volumes that
// something newer lies on or behind. The rest is returned only if the last of them reaches out
// behind the reserved partition.
std::vector<FoundPartition> findUnderReserved(stddisk& disk) {
  const std::uint64_t mebibyte = (1 << 20) / disk.sectorSize();
  const holder* reserved = disk.holders.head;
  while (reserved && !(reserved->isPartition() && reserved->first < mebibyte)) reserved = reserved->link.next;
  const Common::Guid* type = reserved ? reserved->getGptTypeGuid() : nullptr;
  if (!type || *type != Fdisk::GptType::microsoftReserved) return {};
  const std::uint64_t end = reserved->first + reserved->count;
  // Older Windows makes it 128 MB long, and that covers the starts of the first three partitions of a newer one.
  std::vector<std::uint64_t> starts = {63};
  const std::uint64_t longest = 129 * mebibyte;  // an entry may claim the whole disk
  // With sectors of 512 bytes and an end of 262178, this adds the 128 places from 2048 to 262144.
  for (std::uint64_t start = mebibyte; start < std::min(end, longest); start += mebibyte) starts.push_back(start);

  std::vector<FoundPartition> finds;
  for (const std::uint64_t start : starts) {
    if (start <= reserved->first || start >= end) continue;  // what begins with it is found like under any other
    if (!finds.empty() && start < finds.back().volumeEnd()) continue;
    const std::optional<PartitionParameters> volume = readVolumeAt(disk, start);
    if (!volume || volume->type == resizer::FSType::linuxSwap) continue;  // nobody misses a swap area
    const std::uint64_t volumeEnd = start + std::max(volume->fileSystemSize, volume->bootSectorSize);
    // One that lies under others, too, is what the disk held before them.
    bool isOlder = hasSuccessorBehind(disk, end, *volume);
    // The walk begins with the reserved partition, but that lies before start and so doesn't count
    // against the volume.
    for (const holder* item = reserved; item; item = item->link.next)
      isOlder |= item->isPartition() && item->first >= start && item->first < volumeEnd;
    if (isOlder) continue;
    finds.push_back(makeOverlongFind(disk, *reserved, *volume));
    finds.back().isHidden = true;
  }
  // What lies wholly under it may be left from any time, unless the next one has only lost its start.
  if (finds.empty() || finds.back().volumeEnd() <= end) return {};
  // Where the table itself is in the way of one, deleting the reserved partition would bring back only the others.
  if (finds.back().volumeEnd() > disk.lastSector() + 1 - gptSectors(disk)) {
    for (FoundPartition& find : finds) find.liesIn = catalogueTexts[Text::thePartitionTable];
  }
  return finds;
}

// The finder is made at the first question and kept in the find, so later ones reuse it. The type
// comes from the details, without probing again.
static resizer::FileFinder& filesOf(stddisk& disk, const FoundPartition& find) {
  if (!find.files) {
    PartitionParameters volume;
    initDiskExtent(volume, &disk, find.start, find.volumeLength);
    volume.type = find.details->fileSystem;
    find.files = std::make_shared<resizer::FileFinder>(volume);
  }
  return *find.files;
}

// The finder counts from the volume's start: sector 10240 of the disk is 8192 in a host at 2048. A
// sector before the host would wrap around.
std::optional<resizer::FilePlace> findFileAt(stddisk& disk, const FoundPartition& host, std::uint64_t sector) {
  return filesOf(disk, host).findAt(sector - host.start);
}

std::optional<std::uint64_t> findLastWrite(stddisk& disk, const FoundPartition& find) {
  return filesOf(disk, find).findLastWrite();
}

bool hasFileAt(stddisk& disk, const FoundPartition& host, const FoundPartition& swapArea) {
  const std::optional<resizer::FilePlace> file = findFileAt(disk, host, swapArea.start);
  return file && file->isVolume(swapArea.volumeLength * disk.sectorSize());
}
