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

/// Changes bytes of a record without its marks, so that only one sector changes. False when they don't lie in one.
bool NTFSProcessor::changeField(const FileRecord& record, const std::byte* field, ByteSpan value, bool inMirror) {
  constexpr std::uint64_t stride = 512;
  const std::uint64_t place = static_cast<std::uint64_t>(field - record.bytes().data());
  if (place % stride + value.size() > stride - sizeof(u16)) return false;
  const std::uint64_t offset = record.RecordNumber() * recordSize_ + place;
  const MasterFileTable& table = LoadMft();
  writeBytes(table.MapSector(table.runs(), offset / sectorSize_).cluster * sectorSize_ + offset % sectorSize_,
             value.data(), value.size());
  syncDrive();
  if (!inMirror || record.RecordNumber() >= mirroredRecords_) return true;
  writeBytes(mirrorCluster_ * blockSize() + offset, value.data(), value.size());
  syncDrive();
  return true;
}

/// As $MFTMirr itself states it.
void NTFSProcessor::setMirrorSize(std::uint64_t records) {
  const FileRecord record = LoadMft().Load(MirrorFile);
  const Attribute* data = record.FindAttr(AttributeType::Data);
  if (!data || data->extent().initialisedSize.value() != data->valueSize) return;
  constexpr std::size_t place = sizeof(AttributeHeader) + offsetof(NonResidentHeader, valueSize);
  const std::array<u64, 2> valueAndInitialisedSize{u64(records * recordSize_), u64(records * recordSize_)};
  changeField(record, data->bytes.bytes().data() + place, std::as_bytes(std::span(valueAndInitialisedSize)), false);
}

/// Wherever the power is cut, the volume is still taken. ntfs-3g refuses one whose first records differ from their
/// mirror, and the two can't change at once. But it compares only as many as $MFTMirr has: one, in the meantime.
bool NTFSProcessor::setDirtyMark(bool isDirty) {
  OpenFile file(LoadMft(), VolumeFile);
  const Attribute* attribute = file.reader.FindAttr(AttributeType::VolumeInformation);
  const auto information =
      attribute && attribute->isResident ? attribute->content.at<VolumeInformation>(0) : std::nullopt;
  if (!information) return isDirty;
  const std::uint16_t flags = information->flags.value(), others = flags & ~VolumeInformation::dirty;
  const bool wasDirty = flags != others;
  if (wasDirty == isDirty) return wasDirty;
  const u16 changed(isDirty ? flags | VolumeInformation::dirty : others);
  const std::byte* place = attribute->content.bytes().data() + offsetof(VolumeInformation, flags);
  setMirrorSize(1);
  const bool isDone = changeField(file.reader.holder(), place, bytesOf(changed), true);
  setMirrorSize(mirroredRecords_);
  return isDone ? wasDirty : isDirty;
}

}  // namespace resizer
