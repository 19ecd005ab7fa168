/*
 * Holds a stage in memory, together with the sectors it occupies, and brings it back to the disk.
 * The static methods set up the block list first, since its extents tell load() what to read.
 * diskBytes_ is what the disk has and bytes_ what it is to have: callers change the latter through
 * the reference from load(), and save() compares the two. Where partition_ is set, as fromFile
 * does, reading and writing go through the file system; otherwise they go straight to the sectors.
 */
#include "boot/grub/legacy/stage_image.h"

#include <algorithm>

#include "boot/files/files.h"
#include "boot/grub/boot_sector.h"
#include "boot/grub/device_names.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/partition_root.h"
#include "boot/grub/volume_predicates.h"
#include "boot/views/trace.h"
#include "resizer/fs_type.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::Error;

constexpr std::uint64_t lastSectorOfLists = 0xFFFFFFFF;
/// Real mode has no room for a larger one.
constexpr std::uint64_t largestStage = 1 << 20;

std::unique_ptr<ri_file> openStageFile(const PartitionPtr& partition, const std::string& name, std::string& path) {
  PartitionRoot root(partition);
  auto file = findGrubFile(root, name, path);
  if (!file) throw grubError(Text::loaderFileMissing, {name});
  if (file->getSize() > largestStage) throw grubError(Text::loaderFileDamaged, {name});
  return file;
}

/// Whether any two that follow each other, once they are sorted, are in that relation.
template <class Relation>
bool hasNeighbours(DiskExtents runs, Relation related) {
  // The runs were passed by value, so sorting them leaves the caller's order as it was.
  std::ranges::sort(runs, {}, &DiskExtent::first);
  return std::adjacent_find(runs.begin(), runs.end(), related) != runs.end();
}

}  // namespace

// With 4096-byte sectors, both Reiser file systems give 65536 / 4096 = 16 and JFS gives 8. Others
// give 0, as does a sector size of 0, which must not reach the divisions.
std::uint32_t fsBootAreaSectors(const partition_info& partition) {
  namespace FSType = resizer::FSType;
  const std::uint32_t type = partition.getFileSystemType(), sectorSize = partition.getBytesPerSector();
  if (sectorSize == 0) return 0;
  if (type == FSType::reiser4 || type == FSType::reiserFs) return (64 << 10) / sectorSize;
  return type == FSType::jfs ? (32 << 10) / sectorSize : 0;
}

StageImage StageImage::fromStage1Sector(std::string_view stage1, DiskPtr disk) {
  const auto pointer = pointerIn<StagePointer>(stage1);
  StageImage image(std::move(disk));
  image.blockList_.push_back(LegacyBlockListEntry::of(pointer.sector.value(), 1, pointer.segment.value()));
  return image;
}

// Works in two steps: the list so far names one sector, which is read, and the list found in it is
// appended. From then on extents() covers the whole image. Its contents are left for load() to
// read.
StageImage StageImage::readFromDisk(std::string_view stage1, DiskPtr disk) {
  if (diskSectorSize(*disk) != biosSectorSize) throw grubError(Text::loaderSectorSizeUnknown);
  StageImage image = fromStage1Sector(stage1, std::move(disk));
  image.blockList_.appendListIn(readDiskExtents(*image.disk_, image.extents()));
  return image;
}

StageImage StageImage::fromFile(std::uint16_t segment, DiskPtr disk, const PartitionPtr& partition,
                                const std::string& name) {
  PartitionPtr volume;
  std::string path;
  volumeOfPartition(partition, volume);
  const auto file = openStageFile(volume, name, path);
  DiskExtents extents;
  // Goes through the file a sector at a time and joins neighbours into runs. Sectors 100, 101, 102
  // and 200 become {100, 3} and {200, 1}. A new run starts with a count of 0, because the line
  // after it counts the sector.
  for (std::uint64_t offset = 0, size = file->getSize(); offset < size; offset += diskSectorSize(*disk)) {
    const std::uint64_t sector = diskSectorOfFileOffset(*volume, *file, offset);
    if (extents.empty() || extents.back().end() != sector) extents.push_back({sector, 0});
    ++extents.back().count;
  }
  // No bytes are given, so load() will take them from the file by partition_ and path_.
  StageImage image = fromExtents(segment, std::move(disk), extents, {});
  image.partition_ = volume;
  image.path_ = path;
  return image;
}

StageImage StageImage::fromExtents(std::uint16_t segment, DiskPtr disk, const DiskExtents& extents, std::string bytes) {
  // The end is exclusive. A run whose last sector is 0xFFFFFFFF ends at 0x100000000 and still
  // passes.
  const auto isOutOfReach = [](const DiskExtent& extent) { return extent.end() > lastSectorOfLists + 1; };
  if (std::ranges::any_of(extents, isOutOfReach)) throw grubError(Text::stageImageUnusable);
  StageImage image(std::move(disk));
  image.blockList_ = BlockList<LegacyBlockListEntry>::over(extents, segment, diskSectorSize(*image.disk_));
  image.bytes_ = std::move(bytes);
  return image;
}

// A file of 9000 bytes takes 18 sectors of 512, and the area must have that many. The segment
// follows the kind found in the bytes, not what an installed stage 1 says. diskBytes_ stays empty,
// so that load() later fetches what the area holds now, for save() to compare.
StageImage StageImage::placeInArea(DiskPtr disk, const DiskExtent& area, const PartitionPtr& partition,
                                   const std::string& name) {
  std::string path;
  const auto file = openStageFile(partition, name, path);
  const std::uint64_t size = file->getSize(), sectors = sectorsFor(size, diskSectorSize(*disk));
  if (size < shortestStageImage) throw grubError(Text::loaderFileDamaged, {name});
  if (sectors > area.count) throw grubError(Text::loaderFileHasNoRoom, {name, size});
  std::string bytes = readContents(*file);
  const StageKind kind = kindOfStage(bytes);
  if (kind == StageKind::neither) throw grubError(Text::loaderFileDamaged, {name});
  return fromExtents(firstSegmentOf(kind), std::move(disk), {{area.first, sectors}}, std::move(bytes));
}

StageImage StageImage::placeInTrack0(DiskPtr disk, const PartitionPtr& partition, const std::string& name) {
  // The area must be worked out before the disk is moved into the call.
  const DiskExtent area = embeddingArea(*disk);
  return placeInArea(std::move(disk), area, partition, name);
}

StageImage StageImage::placeInBootArea(DiskPtr disk, const PartitionPtr& partition, const std::string& name) {
  const std::uint32_t sectors = fsBootAreaSectors(*partition);
  // The partition's first sector is left out, as its boot sector lies there: 128 sectors leave 127
  // for the stage. Below 2 nothing would remain, and 0 - 1 would wrap around to a huge count.
  if (sectors < 2) throw grubError(Text::bootAreaTooSmall);
  return placeInArea(std::move(disk), {partition->getStartSector() + 1, sectors - 1}, partition, name);
}

// On the disk, runs may touch or lie apart but not overlap. In memory each must start just where
// the one before it ends: one sector of 512 bytes at segment 0x800 fills 0x8000 to 0x8200, so the
// next has to be at segment 0x820.
bool StageImage::blockListIsConsistent() const {
  DiskExtents memory;
  for (const auto& entry : blockList_) memory.push_back(legacyBlockListMemory(diskSectorSize(*disk_), entry));
  return !hasNeighbours(extents(), [](const DiskExtent& a, const DiskExtent& b) { return a.end() > b.first; }) &&
         !hasNeighbours(memory, [](const DiskExtent& a, const DiskExtent& b) { return a.end() != b.first; });
}

std::string StageImage::readFile() const {
  PartitionRoot root(partition_);
  const auto file = openPartitionPath(root, path_);
  if (!file) throw grubError(Text::loaderFileMissing, {path_});
  try {
    return readContents(*file);
  } catch (const Error& error) {
    throw grubError(Text::stageImageDamaged).setCause(error);
  }
}

// Each copy is filled just while it is empty. A stage that came with its bytes keeps them, while
// diskBytes_ gets the old contents of its sectors. Both must have a whole header, since the code
// that changes fields relies on it.
std::string& StageImage::load() {
  if (diskBytes_.empty()) diskBytes_ = partition_ ? readFile() : readDiskExtents(*disk_, extents());
  if (bytes_.empty()) bytes_ = diskBytes_;
  if (std::min(diskBytes_.size(), bytes_.size()) < shortestStageImage) throw grubError(Text::stageImageDamaged);
  return bytes_;
}

std::string StageImage::configPath() { return stripLeadingSlash(grubPathOf(configPathOf(load()))); }

void StageImage::writeBlockList() {
  if (!blockList_.writeInto(load())) throw grubError(Text::stageImageUnusable);
}

void StageImage::writeFile() const {
  PartitionRoot root(partition_, PartitionRoot::forChanges);
  const auto entry = resolveEntry(root.mount(), Common::fromUtf8(path_));
  if (!entry) throw grubError(Text::loaderFileMissing, {path_});
  auto file = entry->directory->openReadWrite(entry->name.c_str());
  // A file shorter than the image would have to grow, and the block list names just the sectors
  // that it had when it was read.
  if (!file || file->getSize() < bytes_.size())
    throw grubError(Text::stageImageDamaged).setCause(entry->directory->error());

  // The block list and the header are all that changes.
  const auto lastChange = std::mismatch(bytes_.rbegin(), bytes_.rend(), diskBytes_.rbegin(), diskBytes_.rend()).first;
  file->writeAll(bytes_.data(), bytes_.rend() - lastChange);
  file->flush();
  Error error = file->takeError();
  // The file is closed before its volume is written back. That is done even after a failed write,
  // but the earlier error is the one reported.
  file.reset();
  if (const Error late = writeBack(root.mount()); error.ok()) error = late;
  if (error.failed()) throw grubError(Text::stageImageDamaged).setCause(error);
}

void StageImage::save() {
  // The list goes into bytes_ before the comparison, or a stage that has merely moved would pass
  // for unchanged.
  writeBlockList();
  // Sectors are read whole, so diskBytes_ can be the longer: a copy of 9000 bytes is compared with
  // the first 9000 of 9216.
  if (diskBytes_.starts_with(bytes_)) return trace("Stage image is not changed");
  traceText(Text::stageImageSaving, {});
  partition_ ? writeFile() : replaceDiskExtents(*disk_, extents(), bytes_);
  // A second save() without further changes then writes nothing.
  diskBytes_ = bytes_;
  trace("Stage saved");
}

}  // namespace kel
