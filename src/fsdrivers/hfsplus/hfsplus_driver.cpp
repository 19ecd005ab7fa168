#include "fsdrivers/hfsplus/hfsplus_driver.h"

#include "fsdrivers/hfsplus/hfsplus_directory.h"
#include "fsdrivers/hfsplus/hfsplus_file.h"

namespace hfsplus {

// Opening.

HFSPlusDriver::HFSPlusDriver(const VolumeSource& source) : FileSystemDriverPosix(source) {
  if (GetBlockCount() * GetBlockSize() < 2 * (VolumeHeader::distance + sizeof(VolumeHeader))) throw ForeignVolume();
  metadata_.primary.emplace(*this, VolumeHeader::distance);
  if (header().IsBadSignature()) throw ForeignVolume();
  if (header().IsBadBlockSize()) throw FileCorrupt();
  if (header().has(VolumeHeader::journaled)) openJournal();
  if (!header().isSound()) throw FileCorrupt();
  findAlternateHeader();
  decideOnChanges(source);

  metadata_.overflow.emplace(*this, header().extentsFile);
  metadata_.allocation.emplace(*this, openFork(NodeId::allocationFile, ForkType::data, header().allocationFile));
  metadata_.catalog.emplace(*this, header().catalogFile);
  if (header().attributesFile.logicalSize.value() != 0) metadata_.attributes.emplace(*this, header().attributesFile);
}

void HFSPlusDriver::openJournal() {
  HFSPlusJournal& journal = metadata_.journal.emplace(GetBaseDevice(), header());
  if (journal.IsClean()) return;
  SetDeviceOverlay(journal.createView(), [&journal] { return NewHandlerGuard::run([&] { journal.Replay(); }); });
  metadata_.primary.emplace(*this, VolumeHeader::distance);
}

/// A partition that was found again may be longer than the one that the volume was made in.
void HFSPlusDriver::findAlternateHeader() {
  for (const std::uint64_t end : {GetBlockCount() * GetBlockSize(), header().volumeBytes()}) {
    if (end < 2 * VolumeHeader::distance + sizeof(VolumeHeader)) continue;
    const HFSPlusVolumeHeader& found = metadata_.alternate.emplace(*this, end - VolumeHeader::distance);
    if (!found.IsBadSignature() && found.blockSize.value() == blockSize() &&
        found.totalBlocks.value() == header().totalBlocks.value()) {
      return;
    }
  }
  metadata_.alternate.reset();
}

void HFSPlusDriver::decideOnChanges(const VolumeSource& source) {
  const HFSPlusVolumeHeader &primary = header(), &alternate = metadata_.alternate ? *metadata_.alternate : primary;
  if (source.imageBitmapSize != 0) {
    if (source.imageBitmapSize < (primary.totalBlocks.value() + std::uint64_t{7}) / 8) throw FileNotSupported();
    RefuseChanges(ReadOnlyReason::partialImage);
  }
  if (primary.isLocked() || alternate.isLocked()) RefuseChanges(ReadOnlyReason::locked);
  if (primary.has(VolumeHeader::damageFound) || !metadata_.alternate) RefuseChanges(ReadOnlyReason::damaged);
  if (primary.WasNotUnmounted() || alternate.WasNotUnmounted() ||
      (!primary.has(VolumeHeader::unmounted) && !metadata_.journal)) {
    RefuseChanges(ReadOnlyReason::notShutDown);
  }
  // Its folders count the folders in them.
  if (primary.signature.value() == VolumeHeader::extendedSignature) RefuseChanges(ReadOnlyReason::newerFeatures);
}

// Looking.

VolumeSizes HFSPlusDriver::GetSizes() { return {header().volumeBytes(), allocation().available() * blockSize()}; }

FileSystemDriver::DirectoryPtr HFSPlusDriver::OpenDirectoryById(std::uint64_t id) {
  return std::make_shared<HFSPlusDirectoryObject>(*this, id);
}

Fork HFSPlusDriver::openFork(std::uint32_t id, ForkType type, const ForkData& data) {
  const std::uint32_t blocks = data.totalBlocks.value();
  ExtentsDescriptorArray extents;
  extents.Append(data.extents, header().totalBlocks.value());
  if (extents.totalBlocks() > blocks || data.logicalSize.value() > std::uint64_t{blocks} * blockSize())
    throw FileCorrupt();
  if (extents.totalBlocks() < blocks) {
    if (!metadata_.overflow) throw FileCorrupt();
    overflow().ReadForkExtents(id, type, blocks, extents);
    extents.Truncate(blocks);  // after a power cut the last record may be ahead
  }
  return {*this, blockSize(), std::move(extents)};
}

std::vector<Area> HFSPlusDriver::ownAreas() {
  std::vector<Area> areas;
  const auto addBytes = [&](std::uint64_t first, std::uint64_t end) {
    const std::uint64_t block = first / blockSize(),
                        endBlock = (std::min(end, header().volumeBytes()) + blockSize() - 1) / blockSize();
    if (block < endBlock)
      areas.push_back({static_cast<std::uint32_t>(block), static_cast<std::uint32_t>(endBlock - block)});
  };
  addBytes(0, VolumeHeader::distance + sizeof(VolumeHeader));
  if (metadata_.alternate)
    addBytes(metadata_.alternate->position(), metadata_.alternate->position() + VolumeHeader::distance);
  if (const auto& journal = metadata_.journal) {
    addBytes(journal->infoPosition(), journal->infoPosition() + sizeof(JournalInfoBlock));
    addBytes(journal->offset(), journal->offset() + journal->size());
  }
  for (const Fork* file :
       {&allocation().fork(), &overflow().fork(), &catalog().fork(), attributes() ? &attributes()->fork() : nullptr}) {
    if (file) areas.insert(areas.end(), file->extents.areas().begin(), file->extents.areas().end());
  }
  if (const ForkData& data = header().startupFile; data.logicalSize.value() != 0) {
    const Fork startup = openFork(NodeId::startupFile, ForkType::data, data);
    areas.insert(areas.end(), startup.extents.areas().begin(), startup.extents.areas().end());
  }
  return areas;
}

std::shared_ptr<HFSPlusFileObject> HFSPlusDriver::OpenFileObject(const CatalogEntry& file) {
  if (isOpen(file.id())) return openFiles_[file.id()].lock();
  std::erase_if(openFiles_, [](const auto& known) { return known.second.expired(); });
  auto opened = std::make_shared<HFSPlusFileObject>(*this, file);
  openFiles_[file.id()] = opened;
  return opened;
}

bool HFSPlusDriver::isOpen(std::uint32_t id) {
  const auto found = openFiles_.find(id);
  return found != openFiles_.end() && !found->second.expired();
}

// Changing.

std::vector<BTree*> HFSPlusDriver::trees() {
  std::vector<BTree*> all{&overflow(), &catalog()};
  if (attributes()) all.insert(all.begin(), attributes());
  return all;
}

void HFSPlusDriver::edit(const std::function<void()>& change) {
  constexpr std::size_t mostChangedBytes = 4 << 20;
  PrepareBlockWrite();
  const std::vector<BTree*> all = trees();
  if (std::ranges::any_of(all, [](BTree* tree) { return tree->nodes().changedBytes() > mostChangedBytes; }))
    writeTreesBack();

  const VolumeHeader before = header();
  for (BTree* tree : all) tree->beginEdit();
  try {
    change();
  } catch (...) {
    for (BTree* tree : all) tree->takeEditBack();
    static_cast<VolumeHeader&>(header()) = before;
    throw;
  }
  for (BTree* tree : all) tree->nodes().endEdit();
}

void HFSPlusDriver::writeTreesBack() {
  for (BTree* tree : trees()) tree->Flush();
}

void HFSPlusDriver::writeHeaderBack() {
  header().Flush(WritePhase::records);
  WriteBackDirtyBlocks();
}

void HFSPlusDriver::FlushMetadata() {
  writeTreesBack();
  header().TouchModifyDate();
  header().Flush(WritePhase::records);
}

void HFSPlusDriver::FreeNow(std::uint64_t first, std::uint64_t count) {
  allocation().freeNow({static_cast<std::uint32_t>(first), static_cast<std::uint32_t>(count)});
}

bool HFSPlusDriver::SetCheckMark(bool marked) {
  // A volume that comes with the mark takes no changes. One that has it here has ours.
  if (marked) {
    header().MarkMounted();
  } else {
    metadata_.alternate->CopyFrom(header());
    metadata_.alternate->Flush(WritePhase::data);
    header().MarkUnmounted();
  }
  header().Flush(WritePhase::records);
  return false;
}

}  // namespace hfsplus
