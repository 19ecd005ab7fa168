// What describes a volume as a whole: its two boot sectors, its label, and the mark that asks for a check.

#include "fdisk/buffer.h"
#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/records/table_writer.h"
#include "resizer/ntfs/writing/system_files.h"

namespace resizer {

using namespace Ntfs;

TableWriter NTFSProcessor::writer() { return {*this, LoadMft(), {mirrorCluster_, mirroredRecords_}}; }

void NTFSProcessor::writeBootSectors(ByteSpan sector) {
  auto boot = *Common::ByteView(sector).at<BootSector>(0);
  boot.sectorSize = static_cast<std::uint16_t>(sectorSize_);
  boot.clusterSectors = static_cast<std::uint8_t>(sectorsPerBlock_);
  boot.geometry = GetGeometry();
  boot.hiddenSectors = hiddenSectors_;
  boot.sectorCount = sectorCount_;
  boot.mftCluster = mftCluster_;
  boot.mirrorCluster = mirrorCluster_;
  boot.recordSize = RecordSizeByteFromBytes(geometry(), recordSize_);
  boot.indexBlockSize = RecordSizeByteFromBytes(geometry(), indexBlockSize_);
  std::memcpy(&boot.volumeId, volumeId_.data(), sizeof boot.volumeId);
  Fdisk::AlignedBuffer buffer(sectorSize_);
  overwrite(buffer.bytes(), 0, sector);
  overwrite(buffer.bytes(), 0, bytesOf(boot));
  WriteSectors(sectorCount_, 1, buffer.data());
  WriteSectors(0, 1, buffer.data());
}

void NTFSProcessor::UpdateBootRecord(const DestinationOptions& options) {
  ApplyFileFilter();
  Fdisk::AlignedBuffer sector(sectorSize_);
  ReadSectors(0, 1, sector.data());
  auto boot = *Common::ByteView(sector.bytes()).at<BootSector>(0);
  // Systems look for the copy behind the last sector that is counted, so that count reaches up to it where it can.
  const std::uint64_t clustered = blockCount_ * sectorsPerBlock_, last = partitionSize_ - 1;
  const bool isCopyNext = !census_.backupBootInMiddle && last / sectorsPerBlock_ == blockCount_;
  boot.sectorCount = sectorCount_ = isCopyNext ? last : clustered;
  if (!options.keepPlacement) {
    boot.geometry = GetGeometry();
    boot.hiddenSectors = static_cast<std::uint32_t>(start_) - options.hiddenSectorBase;
  }
  overwrite(sector.bytes(), 0, bytesOf(boot));
  DisableCancel();
  WriteSectors(0, 1, sector.data());
  if (census_.backupBootInMiddle) {
    WriteSectors(blockCount_ / 2 * sectorsPerBlock_, 1, sector.data());
  } else if (last >= clustered) {
    WriteSectors(last, 1, sector.data());
  }
  if (options.checkAtNextStart) MarkVolumeDirty();
}

void NTFSProcessor::SetVolumeLabel(const DestinationOptions& options) {
  LoadMft();
  DisableCancel();
  if (options.labelPresent) {
    if (isUnfinished()) throw UnfinishedTransactions();
    const std::u16string_view label = storedLabel({options.label.data(), options.label.size()});
    if (!WriteVolumeName(label)) throw UnableToSetVolumeLabel();
    setLabel(label);
  }
  if (options.checkAtNextStart) MarkVolumeDirty();
}

/// False, with nothing changed, when the record has no place for it.
bool NTFSProcessor::WriteVolumeName(std::u16string_view label) {
  OpenFile file(LoadMft(), VolumeFile);
  const Attribute* name = file.reader.FindAttr(AttributeType::VolumeName);
  if (!name || !name->isResident) return false;
  try {
    writer().changeValue(file.reader, *name, joined({bytesOfText(label)}));
  } catch (const FullCopyingRequired&) {
    return false;
  }
  return true;
}

bool NTFSProcessor::setDirtyMark(bool isDirty) {
  OpenFile file(LoadMft(), VolumeFile);
  const Attribute* attribute = file.reader.FindAttr(AttributeType::VolumeInformation);
  auto information = attribute && attribute->isResident ? attribute->content.at<VolumeInformation>(0) : std::nullopt;
  if (!information) return isDirty;
  const std::uint16_t flags = information->flags.value(), others = flags & ~VolumeInformation::dirty;
  const bool wasDirty = flags != others;
  if (wasDirty == isDirty) return wasDirty;
  information->flags = isDirty ? flags | VolumeInformation::dirty : others;
  Bytes value = joined({attribute->content.bytes()});
  overwrite(value, 0, bytesOf(*information));
  writer().changeValue(file.reader, *attribute, std::move(value));
  return wasDirty;
}

}  // namespace resizer
