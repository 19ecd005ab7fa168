// What describes a volume as a whole: its two boot sectors, its label, and the mark that asks for a check.

#include "fdisk/buffer.h"
#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/records/attribute_image.h"
#include "resizer/ntfs/records/table_writer.h"
#include "resizer/ntfs/update_sequence.h"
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

// What these files say changes in a way that leaves a volume which every system takes, wherever the power is cut.

/// Writes a record sector by sector, the first one last. It says how far the others count.
void NTFSProcessor::writeBySectors(std::uint64_t record, Bytes contents) {
  if (!PatchRecord(contents, Mark::Same)) throw CorruptFileRecord();
  const MasterFileTable& table = LoadMft();
  const std::size_t size = std::min<std::size_t>(sectorSize_, contents.size());
  for (std::size_t end = contents.size(); end > 0; end -= size) {
    const std::uint64_t offset = record * recordSize_ + end - size;
    if (end == size) syncDrive();
    writeBytes(table.MapSector(table.runs(), offset / sectorSize_).cluster * sectorSize_ + offset % sectorSize_,
               &contents[end - size], size);
  }
  syncDrive();
}

/// The record must have room for it.
void NTFSProcessor::changeAttribute(const FileRecord& record, const Attribute& attribute, ByteSpan image) {
  const ByteSpan old = record.bytes();
  const auto placeOf = [&](const Attribute& each) {
    return static_cast<std::size_t>(each.bytes.bytes().data() - old.data());
  };
  const std::size_t place = placeOf(attribute), oldEnd = record.header().usedSize.value();
  // The last attribute in front that begins in the first sector. What follows it is written anew.
  std::size_t front = 0, rest = place;
  for (const Attribute& each : record.attributes()) {
    if (placeOf(each) >= std::min<std::size_t>(place, sectorSize_)) break;
    front = placeOf(each);
    rest = front + each.bytes.size();
  }
  const Bytes following =
      joined({old.subspan(rest, place - rest), image,
              old.subspan(place + attribute.bytes.size(), oldEnd - place - attribute.bytes.size())});
  Bytes contents(old.begin(), old.end());
  const auto put = [&](std::size_t at) {
    overwrite(contents, at, following);
    overwrite(contents, offsetof(RecordHeader, usedSize),
              bytesOf(u32(static_cast<std::uint32_t>(at + following.size()))));
    writeBySectors(record.RecordNumber(), contents);
  };
  const std::size_t end = rest + following.size(), free = roundUp(std::max(oldEnd, end), alignment);
  if (std::min(oldEnd, end) > sectorSize_ && front != 0 && free + following.size() <= contents.size()) {
    // Two sectors change, and not at once. Until both have, a copy behind them counts, and the attribute in front of it
    // passes for so long that it reaches there. A record too full for the copy has to do without.
    overwrite(contents, front + offsetof(AttributeHeader, size),
              bytesOf(u32(static_cast<std::uint32_t>(free - front))));
    put(free);
    overwrite(contents, front, old.subspan(front, sizeof(AttributeHeader)));
  }
  put(rest);
}

/// As $MFTMirr itself states it.
void NTFSProcessor::setMirrorSize(std::uint64_t records) {
  const FileRecord record = LoadMft().Load(MirrorFile);
  const Attribute* data = record.FindAttr(AttributeType::Data);
  if (!data || data->isResident || data->extent().initialisedSize.value() != data->valueSize) return;
  NonResidentHeader extent = data->extent();
  extent.valueSize = extent.initialisedSize = records * recordSize_;
  Bytes image = joined({data->bytes.bytes()});
  overwrite(image, sizeof(AttributeHeader), bytesOf(extent));
  changeAttribute(record, *data, image);
}

/// ntfs-3g refuses a volume whose first records differ from their mirror, and the two can't change at once. But it
/// compares only as many as $MFTMirr has: one, in the meantime.
void NTFSProcessor::changeVolumeFile(const FileRecord& record, const Attribute& attribute, ByteSpan image) {
  setMirrorSize(1);
  changeAttribute(record, attribute, image);
  if (record.RecordNumber() < mirroredRecords_) {
    const Bytes changed = LoadMft().ReadMftRecord(record.RecordNumber());
    writeBytes(mirrorCluster_ * blockSize() + record.RecordNumber() * recordSize_, changed.data(), changed.size());
    syncDrive();
  }
  setMirrorSize(mirroredRecords_);
}

/// False, with nothing changed, when the record has no place for it.
bool NTFSProcessor::WriteVolumeName(std::u16string_view label) {
  OpenFile file(LoadMft(), VolumeFile);
  const Attribute* name = file.reader.FindAttr(AttributeType::VolumeName);
  if (!name || !name->isResident) return false;
  AttributeImage image(*name, geometry());
  image.value = joined({bytesOfText(label)});
  const Bytes changed = image.encode();
  const FileRecord& record = file.reader.holder();
  if (record.header().usedSize.value() - name->bytes.size() + changed.size() > record.bytes().size()) return false;
  changeVolumeFile(record, *name, changed);
  return true;
}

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
  Bytes image = joined({attribute->bytes.bytes()});
  const auto valuePlace = attribute->bytes.at<ResidentHeader>(sizeof(AttributeHeader))->valuePlace.value();
  overwrite(image, valuePlace + offsetof(VolumeInformation, flags), bytesOf(changed));
  changeVolumeFile(file.reader.holder(), *attribute, image);
  return wasDirty;
}

}  // namespace resizer
