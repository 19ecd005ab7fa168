#include "boot/maker_loader/loader_area.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "boot/maker_loader/activation_errors.h"
#include "boot/maker_loader/loader_mbr.h"
#include "common/error_codes.h"
#include "fdisk/buffer.h"

namespace LoaderActivator {

using Common::Error;

/// FAT's clusters count from 2.
constexpr std::uint32_t firstCluster = 2;

static Error corrupt() { return Common::ErrorRecord::create(Common::ErrorCode::fileCorrupt); }

std::uint32_t directoryEntryCluster(const LoaderDirEntry& entry) {
  return (std::uint32_t{entry.clusterHigh.value()} << 16 | entry.clusterLow.value()) - firstCluster;
}

/// What sizes buffers and loops afterwards.
bool AreaDescriptor::isValid() const {
  constexpr unsigned mostSectors = 128, mostDirectoryBytes = 16 << 20;
  const unsigned sectors = sectorsPerBlock.value();
  return magic == areaMagic && std::has_single_bit(sectors) && sectors <= mostSectors &&
         directoryBlocks.value() * sectors * bootSectorSize <= mostDirectoryBytes;
}

// The boot sector

void LoaderBootSector::locate(const kel::ComputerPtr& computer) {
  const LoaderBootPlace place = findLoaderBootPartition(computer);
  device_ = place.partition->getSectorAccess();
  if (!device_) throw activationError(ActivationError::bootPartitionMissing);
  partitionStart_ = place.partitionStart;
  offset_ = place.bootSectorOffset;
  readSector();
}

static Error readSectorOf(Fdisk::SimpleDisk& device, std::uint64_t sector, std::span<std::byte> out) {
  // The area's sectors have 512 bytes: one of another size holds no such block.
  if (device.sectorSize() != bootSectorSize)
    return Common::ErrorRecord::create(Common::ErrorCode::operationNotSupported);
  Fdisk::AlignedBuffer buffer(bootSectorSize);
  const Error error = device.readExactly(sector, buffer.data(), 1);
  if (error.ok()) std::memcpy(out.data(), buffer.data(), bootSectorSize);
  return error;
}

void LoaderBootSector::readSector() {
  sector_.resize(bootSectorSize);
  if (const Error error = readSectorOf(*device_, offset_, sector_); error.failed())
    throw activationError(ActivationError::sectorNotRead, {std::to_string(offset_)}, error);
}

PatchArea LoaderBootSector::patchArea() const {
  std::vector<std::byte> copy = sector_;
  PatchArea area;
  std::memcpy(&area, patchAreaIn(copy).data(), sizeof area);
  return area;
}

std::uint32_t LoaderBootSector::readSlotSector(std::span<std::byte, bootSectorSize> buffer, Slot slot) const {
  const PatchArea area = patchArea();
  const std::uint32_t sector = patchWord(area, slot).value() - partitionStart_;
  if (const Error error = readSectorOf(*device_, sector, buffer); error.failed())
    throw activationError(ActivationError::sectorNotRead, {std::to_string(sector)}, error);
  return sector;
}

void LoaderBootSector::reverseCopyLists() {
  PatchArea area = patchArea();
  if (!allPatchCopiesSet(area)) return;
  const auto swapWords = [](le32& a, le32& b) {
    const std::uint32_t value = a.value();
    a = b.value();
    b = value;
  };
  const auto slot = [](unsigned position) { return Slot{position / 2, position % 2}; };
  constexpr unsigned descriptors = 16, stageLists = 4;
  for (unsigned i = 0; i < descriptors / 2; ++i)
    swapWords(patchWord(area, slot(i)), patchWord(area, slot(descriptors - 1 - i)));
  for (unsigned i = 0; i < stageLists / 2; ++i)
    swapWords(stageWord(area, slot(i)), stageWord(area, slot(stageLists - 1 - i)));
  std::memcpy(patchAreaIn(sector_).data(), &area, sizeof area);
  areListsReversed_ = !areListsReversed_;
}

Error LoaderBootSector::write(bool throwsErrors) {
  Fdisk::AlignedBuffer buffer(bootSectorSize);
  std::ranges::copy(sector_, buffer.data());
  Error error = device_->io(IoOp::Write, offset_, buffer.data(), 1);
  if (error.ok()) error = device_->sync();
  if (error.failed() && throwsErrors)
    throw activationError(ActivationError::sectorNotWritten, {std::to_string(offset_)}, error);
  return error;
}

// The area

void LoaderArea::open(const LoaderBootSector& bootSector, unsigned position) {
  std::array<std::byte, bootSectorSize> sector;
  descriptorOffset_ = bootSector.readSlotSector(sector, {position >> 1, position & 1});
  std::memcpy(&descriptor_, sector.data(), sizeof descriptor_);
  if (!descriptor_.isValid()) throw corrupt();
  partitionStart_ = bootSector.partitionStart();
  sectorsPerBlock_ = descriptor_.sectorsPerBlock.value();
  index_ = map_ = {std::vector<le32>(entriesPerBlock())};
  device_ = bootSector.device();
}

bool LoaderArea::slotOf(const LoaderBootSector& bootSector, Slot& slot) const {
  return findPatchSlot(bootSector.patchArea(), descriptorOffset_ + partitionStart_, slot);
}

Error LoaderArea::locate(std::uint32_t blockNumber, std::uint64_t& sector) const {
  const std::uint64_t onDisk = descriptor_.dataStart.value() + std::uint64_t{sectorsPerBlock_} * blockNumber;
  if (onDisk < partitionStart_) return corrupt();
  sector = onDisk - partitionStart_;
  const std::uint64_t last = device_->lastSector();
  return sector <= last && sectorsPerBlock_ - 1 <= last - sector ? Error() : corrupt();
}

Error LoaderArea::load(MapCache& cache, std::uint32_t key, std::uint32_t blockNumber) {
  if (cache.key == key) return {};
  cache.key = notFound;
  std::uint64_t sector = 0;
  Error error = locate(blockNumber, sector);
  Fdisk::AlignedBuffer buffer(blockSize());
  if (error.ok()) error = device_->readExactly(sector, buffer.data(), sectorsPerBlock_);
  if (error.failed()) return error;
  std::memcpy(cache.entries.data(), buffer.data(), blockSize());
  cache.key = key;
  return {};
}

Error LoaderArea::mapBlock(std::uint32_t block, std::uint64_t& sector) {
  const std::uint32_t mapBlock = block / entriesPerBlock(), indexBlock = mapBlock / entriesPerBlock();
  if (indexBlock >= AreaDescriptor::mostIndexBlocks) return corrupt();
  Error error = load(index_, indexBlock, descriptor_.mapIndex[indexBlock].value());
  if (error.ok()) error = load(map_, mapBlock, index_.entries[mapBlock % entriesPerBlock()].value());
  return error.ok() ? locate(map_.entries[block % entriesPerBlock()].value(), sector) : error;
}

Error LoaderArea::readBlocks(std::byte* buffer, std::uint32_t first, std::uint32_t count) {
  Fdisk::AlignedBuffer block(blockSize());
  for (std::uint32_t i = 0; i < count; ++i) {
    std::uint64_t sector = 0;
    Error error = mapBlock(first + i, sector);
    if (error.ok()) error = device_->readExactly(sector, block.data(), sectorsPerBlock_);
    if (error.failed()) return error;
    std::memcpy(buffer + std::size_t{i} * blockSize(), block.data(), blockSize());
  }
  return {};
}

Error LoaderArea::writeBlocks(const std::byte* buffer, std::uint32_t first, std::uint32_t count) {
  Fdisk::AlignedBuffer block(blockSize());
  for (std::uint32_t i = 0; i < count; ++i) {
    std::memcpy(block.data(), buffer + std::size_t{i} * blockSize(), blockSize());
    std::uint64_t sector = 0;
    Error error = mapBlock(first + i, sector);
    if (error.ok()) error = device_->io(IoOp::Write, sector, block.data(), sectorsPerBlock_);
    if (error.ok()) error = device_->sync();
    if (error.failed()) return error;
  }
  return {};
}

// Its directory

Error LoaderArea::readDirectory(std::vector<LoaderDirEntry>& entries) {
  std::vector<LoaderDirEntry> block(blockSize() / sizeof(LoaderDirEntry));
  for (std::uint32_t i = 0; i < descriptor_.directoryBlocks.value(); ++i) {
    const std::uint32_t number = descriptor_.firstDirectoryBlock.value() + i;
    if (Error error = readBlocks(reinterpret_cast<std::byte*>(block.data()), number, 1); error.failed()) return error;
    const auto end = std::ranges::find_if(block, isEndEntry);
    entries.insert(entries.end(), block.begin(), end);
    if (end != block.end()) return {};
  }
  return {};
}

Error LoaderArea::findEntryByCluster(std::vector<LoaderDirEntry>& entries, std::uint32_t cluster, std::uint32_t& block,
                                     std::uint32_t& index) {
  index = notFound;
  entries.resize(blockSize() / sizeof(LoaderDirEntry));
  for (std::uint32_t i = 0; i < descriptor_.directoryBlocks.value(); ++i) {
    block = descriptor_.firstDirectoryBlock.value() + i;
    if (Error error = readBlocks(reinterpret_cast<std::byte*>(entries.data()), block, 1); error.failed()) return error;
    for (const LoaderDirEntry& entry : entries) {
      if (isEndEntry(entry)) return {};
      if (directoryEntryCluster(entry) != cluster) continue;
      index = static_cast<std::uint32_t>(&entry - entries.data());
      return {};
    }
  }
  return {};
}

Error LoaderArea::setEntrySize(std::uint32_t cluster, std::uint32_t size) {
  std::vector<LoaderDirEntry> entries;
  std::uint32_t block = 0, index = notFound;
  const Error error = findEntryByCluster(entries, cluster, block, index);
  if (error.failed() || index == notFound) return error;
  entries[index].size = size;
  return writeBlocks(reinterpret_cast<const std::byte*>(entries.data()), block, 1);
}

}  // namespace LoaderActivator
