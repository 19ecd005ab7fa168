/*
 * Mounts an HFS+ volume, opens its forks and keeps changes to its metadata whole. The constructor
 * reads the header, lays a waiting journal over the device, looks for the alternate header and
 * decides whether changes are refused; only then does it open the special files. Later changes run
 * through edit(), which alters trees and header in memory, and the write-back methods carry them
 * on. Open files are shared through a map of weak references.
 */
#include "fsdrivers/hfsplus/hfsplus_driver.h"

#include "common/rounding.h"
#include "fsdrivers/hfsplus/hfsplus_directory.h"
#include "fsdrivers/hfsplus/hfsplus_file.h"

namespace hfsplus {

// Opening.

HFSPlusDriver::HFSPlusDriver(const VolumeSource& source) : FileSystemDriverPosix(source) {
  // This comes before the header is read, so that the read at its distance stays within the
  // device.
  if (GetBlockCount() * GetBlockSize() < 2 * (VolumeHeader::distance + sizeof(VolumeHeader))) throw MissingSignature();
  primary_.emplace(*this, VolumeHeader::distance);
  if (GetVolumeHeader().IsBadSignature()) throw MissingSignature();
  if (GetVolumeHeader().IsBadBlockSize()) throw FileCorrupt();
  // The journal goes before the test for soundness, as the header that counts may still wait in
  // it.
  if (GetVolumeHeader().has(VolumeHeader::journaled)) openJournal();
  if (!GetVolumeHeader().isSound()) throw FileCorrupt();
  findAlternateHeader();
  decideOnChanges(source);

  VolumeHeader& header = GetVolumeHeader();
  overflow_.emplace(*this, header.extentsFile);
  allocation_.emplace(*this, header.allocationFile);
  catalog_.emplace(*this, header.catalogFile);
  if (header.attributesFile.logicalSize.value() != 0) attributes_.emplace(*this, header.attributesFile);
}

void HFSPlusDriver::openJournal() {
  if (GetVolumeHeader().IsJournalInfoBlockOutside()) throw FileCorrupt();
  try {
    journal_.emplace(GetBaseDevice(), GetVolumeHeader());
  } catch (const FileWriteProtected&) {
    return RefuseChanges(ReadOnlyReason::notShutDown);  // what waits is older than the volume
  }
  HFSPlusJournal& journal = *journal_;
  if (journal.IsClean()) return;
  SetDeviceOverlay(journal.createView(), [&journal] { return NewHandlerGuard::run([&] { journal.Replay(); }); });
  // The copy read before the overlay may be older than the one in the journal, so the header is
  // read again through the view.
  primary_.emplace(*this, VolumeHeader::distance);
}

/// A partition that was found again may be longer than the one that the volume was made in.
void HFSPlusDriver::findAlternateHeader() {
  // Two ends are tried, that of the device and that of the volume by its own count. The first
  // header that agrees with the primary one in block size and total blocks is kept.
  for (const std::uint64_t end : {GetBlockCount() * GetBlockSize(), GetVolumeHeader().volumeBytes()}) {
    // Keeps the two headers apart: the alternate one may not start before the primary one ends.
    if (end < 2 * VolumeHeader::distance + sizeof(VolumeHeader)) continue;
    const HFSPlusVolumeHeader& found = alternate_.emplace(*this, end - VolumeHeader::distance);
    if (!found.IsBadSignature() && found.blockSize.value() == blockSize() &&
        found.totalBlocks.value() == GetVolumeHeader().totalBlocks.value()) {
      return;
    }
  }
  // The last candidate is still in place although it didn't match. Leaving the optional empty is
  // what makes decideOnChanges() refuse changes.
  alternate_.reset();
}

void HFSPlusDriver::decideOnChanges(const VolumeSource& source) {
  // Without an alternate header the primary one stands in for it, so the tests below need no case
  // of their own for that.
  const HFSPlusVolumeHeader &primary = GetVolumeHeader(), &alternate = alternate_ ? *alternate_ : primary;
  if (source.imageBitmapSize != 0) {
    // The bitmap needs one bit for each block, rounded up to whole bytes: 17 blocks take (17 + 7)
    // / 8 = 3. The 64-bit 7 keeps the sum from overflowing.
    if (source.imageBitmapSize < (primary.totalBlocks.value() + std::uint64_t{7}) / 8) throw FileNotSupported();
    RefuseChanges(ReadOnlyReason::partialImage);
  }
  if (primary.isLocked() || alternate.isLocked()) RefuseChanges(ReadOnlyReason::locked);
  if (primary.has(VolumeHeader::damageFound) || !alternate_) RefuseChanges(ReadOnlyReason::damaged);
  // A missing unmounted mark alone counts only where no journal was opened.
  if (primary.WasNotUnmounted() || alternate.WasNotUnmounted() ||
      (!primary.has(VolumeHeader::unmounted) && !journal_)) {
    RefuseChanges(ReadOnlyReason::notShutDown);
  }
  if (primary.has(VolumeHeader::encryptsFiles)) RefuseChanges(ReadOnlyReason::newerFeatures);
}

// Looking.

VolumeSizes HFSPlusDriver::GetSizes() {
  return {GetVolumeHeader().volumeBytes(), GetAllocationFile().available() * blockSize()};
}

FileSystemDriver::DirectoryPtr HFSPlusDriver::OpenDirectoryById(std::uint64_t id) {
  return std::make_shared<HFSPlusDirectoryObject>(*this, id);
}

FileSystemDriver::DirectoryPtr HFSPlusDriver::OpenPrivateDataFolder() {
  const std::optional<std::uint32_t> id = GetCatalogFile().GetPrivateDataFolderId();
  if (!id) throw FileNotFound();
  return GetDirectoryObject(*id);
}

FileSystemDriver::DirectoryPtr HFSPlusDriver::GetPrivateDataFolder() {
  if (!GetCatalogFile().GetPrivateDataFolderId()) CreatePrivateDataFolder();
  return OpenPrivateDataFolder();
}

// The first extents come from the data itself, the others from the overflow file. If totalBlocks
// is 100 and the first extents cover 60, the overflow file has to supply the other 40. First
// extents that cover more than 100, or a logical size beyond 100 blocks, are corrupt.
Fork HFSPlusDriver::openFork(std::uint32_t id, ForkType type, const ForkData& data) {
  const std::uint32_t blocks = data.totalBlocks.value();
  ExtentsDescriptorArray extents;
  extents.Append(data.extents, GetVolumeHeader().totalBlocks.value());
  if (extents.totalBlocks() > blocks || data.logicalSize.value() > std::uint64_t{blocks} * blockSize())
    throw FileCorrupt();
  if (extents.totalBlocks() < blocks) {
    GetExtentsOverflowFile().ReadForkExtents(id, type, blocks, extents);
    extents.Truncate(blocks);  // after a power cut the last record may be ahead
  }
  return {*this, blockSize(), std::move(extents)};
}

std::vector<Area> HFSPlusDriver::ownAreas() {
  std::vector<Area> areas;
  const auto addBytes = [&](std::uint64_t first, std::uint64_t end) {
    end = std::min(end, GetVolumeHeader().volumeBytes());
    // The start is rounded down and the end up, so a block that is partly covered counts whole.
    // With blocks of 4096 bytes, the bytes from 5000 to 9000 give a first block of 1 and an end of
    // 3.
    const Area blocks = Area::between(first / blockSize(), Common::divideUp(end, blockSize()));
    if (!blocks.isEmpty()) areas.push_back(blocks);
  };
  const auto addFork = [&](const Fork& fork) {
    areas.insert(areas.end(), fork.extents.areas().begin(), fork.extents.areas().end());
  };
  addBytes(0, VolumeHeader::distance + sizeof(VolumeHeader));
  if (alternate_) addBytes(alternate_->position(), alternate_->position() + VolumeHeader::distance);
  if (journal_) {
    addBytes(journal_->infoPosition(), journal_->infoPosition() + sizeof(JournalInfoBlock));
    addBytes(journal_->offset(), journal_->offset() + journal_->size());
  }
  addFork(GetAllocationFile().fork());
  addFork(GetExtentsOverflowFile().fork());
  addFork(GetCatalogFile().fork());
  if (attributes_) addFork(attributes_->fork());
  if (const ForkData& data = GetVolumeHeader().startupFile; data.logicalSize.value() != 0)
    addFork(openFork(NodeId::startupFile, ForkType::data, data));
  return areas;
}

std::shared_ptr<HFSPlusFileObject> HFSPlusDriver::OpenFileObject(const CatalogEntry& file) {
  // Asking isOpen() first keeps operator[] from adding an empty entry for a file that isn't open.
  if (isOpen(file.id())) return openFiles_[file.id()].lock();
  // Entries outlive their objects, so the dead ones are dropped here, before a new one is added.
  // Otherwise the map would grow with each file opened.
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

std::vector<SpecialFileWithBTree*> HFSPlusDriver::trees() {
  std::vector<SpecialFileWithBTree*> all{&GetExtentsOverflowFile(), &GetCatalogFile()};
  if (attributes_) all.insert(all.begin(), &*attributes_);
  return all;
}

void HFSPlusDriver::edit(const std::function<void()>& change) {
  constexpr std::size_t mostChangedBytes = 4 << 20;
  PrepareBlockWrite();
  const std::vector<SpecialFileWithBTree*> all = trees();
  // The limit holds for each tree by itself, but one tree above 4194304 bytes sends all of them
  // out. This has to happen before beginEdit(), while there is no half-done change that could be
  // written along.
  if (std::ranges::any_of(all, [](BTree* tree) { return tree->nodes().changedBytes() > mostChangedBytes; }))
    writeTreesBack();

  // The trees can take back their own edits. The header has no such means, so a copy of it is
  // kept.
  const VolumeHeader before = GetVolumeHeader();
  for (BTree* tree : all) tree->beginEdit();
  try {
    change();
  } catch (...) {
    for (BTree* tree : all) tree->takeEditBack();
    // Only the VolumeHeader part is put back; the rest of the object, such as its position, stays
    // as it is.
    static_cast<VolumeHeader&>(GetVolumeHeader()) = before;
    throw;
  }
  for (BTree* tree : all) tree->nodes().endEdit();
}

void HFSPlusDriver::writeTreesBack() {
  for (SpecialFileWithBTree* tree : trees()) tree->WriteBack();
}

void HFSPlusDriver::writeHeaderBack() {
  // The copy comes first, so that both headers go out alike. It needs alternate_, without which
  // decideOnChanges() has refused changes.
  alternate_->CopyFrom(GetVolumeHeader());
  for (HFSPlusVolumeHeader* header : {&GetVolumeHeader(), &GetAlternateVolumeHeader()})
    header->Flush(WritePhase::records);
  WriteBackDirtyBlocks();
}

// The trees go before the header, which gets its new date in between. The alternate header isn't
// written here.
void HFSPlusDriver::FlushMetadata() {
  writeTreesBack();
  GetVolumeHeader().TouchModifyDate();
  GetVolumeHeader().Flush(WritePhase::records);
}

void HFSPlusDriver::FreeNow(std::uint64_t first, std::uint64_t count) {
  GetAllocationFile().freeNow({static_cast<std::uint32_t>(first), static_cast<std::uint32_t>(count)});
}

bool HFSPlusDriver::SetCheckMark(bool marked) {
  // A volume that comes with the mark takes no changes. One that has it here has ours.
  if (marked) {
    GetVolumeHeader().MarkMounted();
  } else {
    alternate_->CopyFrom(GetVolumeHeader());
    alternate_->Flush(WritePhase::data);
    GetVolumeHeader().MarkUnmounted();
  }
  GetVolumeHeader().Flush(WritePhase::records);
  return false;
}

}  // namespace hfsplus
