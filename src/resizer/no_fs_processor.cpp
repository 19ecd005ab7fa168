/*
 * Treats a partition as plain sectors while carrying a record of the file system that they hold.
 * CopyPartition sets up a source and a destination of this kind, lets the destination take over
 * the source's record in CalculateParameters, and then calls Resize. That accepts nothing but the
 * same place on the same disk, and at most rewrites the hidden-sectors field in the boot record
 * and its copies.
 */
#include "resizer/no_fs_processor.h"

#include <boost/endian/buffers.hpp>

#include "fdisk/buffer.h"
#include "resizer/entry.h"

namespace resizer {

namespace {

using boost::endian::little_uint16_buf_t;
using boost::endian::little_uint32_buf_t;
using boost::endian::little_uint64_buf_t;

/// What the boot records of FAT, NTFS and HPFS have in common, with the places of their copies.
struct BootRecord {
  std::uint8_t jump;
  std::uint8_t code[2];
  char system[8];
  std::uint8_t layout[13];  // sector and cluster size, FATs, root directory, media
  std::uint8_t geometry[4];
  little_uint32_buf_t hiddenSectors;  // in front of the partition
  std::uint8_t size[8];
  // Nothing in the record says which member applies. The stored file system type decides that.
  union {
    struct {
      std::uint8_t flags[10];
      little_uint16_buf_t backupSector;  // from the partition's start
    } fat32;
    // With 1000 sectors counted, 0 to 999 are the volume's own and the copy is in sector 1000.
    little_uint64_buf_t ntfsSectors;  // the copy follows the last one
  };
  std::uint8_t rest[458];
  little_uint16_buf_t signature;

  // The two values are the opcodes of the near and the short jump of x86.
  bool isValid() const { return signature.value() == 0xAA55 && (jump == 0xE9 || jump == 0xEB); }
  /// Whether both describe the same volume. Label and state may differ.
  bool isCopyOf(const BootRecord& other) const {
    // The hidden-sectors field is left out of the comparison, since a copy that still has an old
    // value there must be found too.
    return isValid() && std::equal(layout, std::end(layout), other.layout) &&
           std::equal(size, std::end(size), other.size);
  }
};
static_assert(sizeof(BootRecord) == 512);
static_assert(offsetof(BootRecord, hiddenSectors) == 28 && offsetof(BootRecord, fat32.backupSector) == 50);

}  // namespace

void NoFSProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  FSProcessor::GetPartitionInfo(info);
  if (stored_.type == FSType::none) return;
  // The stored record replaces everything, but it may come from another description of the
  // partition. Drive, sector size, place and cancel flag are therefore put back from this
  // processor's own.
  const GenericPartitionInfo place = info;
  info = stored_;
  info.drive = place.drive;
  info.sectorSize = place.sectorSize;
  info.start = place.start;
  info.size = place.size;
  info.cancelFlag = place.cancelFlag;
}

void NoFSProcessor::SetPartitionInfo(const GenericPartitionInfo& info) {
  if (info.sectorSize == 0 || info.fileSystemSize == 0) throw internalError("invalid FS NONE partition information");
  stored_ = info;
  sectorSize_ = info.sectorSize;
  // A block is one sector here, so both counts are the same.
  blockCount_ = fileSystemSize_ = info.fileSystemSize;
}

void NoFSProcessor::CalculateParameters(const DestinationOptions& options, const FSProcessor* source) {
  if (!source || options.sectorsPerBlock > 1) throw FormatImpossible();
  // Takes over the source's whole description. The later checks in Resize compare its drive and
  // start with this processor's own.
  source->GetPartitionInfo(stored_);
  if (stored_.sectorSize != sectorSize_) throw SectorSizeMismatch();
  if (stored_.fileSystemSize > partitionSize_) throw ResizeImpossible();
  blockCount_ = fileSystemSize_ = stored_.fileSystemSize;

  // An exFAT boot sector has no such field: its bytes are covered by a checksum.
  const bool hasField = stored_.type == FSType::ntfs || stored_.type == FSType::hpfs || stored_.type == FSType::fat16 ||
                        stored_.type == FSType::fat32;
  updatesBootRecords_ = hasField && !options.keepPlacement;
  // The field counts from the base that the options give. A partition at sector 1000063 with base
  // 1000000 gets 63.
  hiddenSectors_ = static_cast<std::uint32_t>(start_) - options.hiddenSectorBase;
}

void NoFSProcessor::Resize(FSProcessor&) {
  // Checked ahead of any write, so a refused call leaves the disk as it was.
  if (!stored_.drive || !drive_->isSameDisk(*stored_.drive) || stored_.start != start_) throw ResizeImpossible();
  DisableCancel();
  if (updatesBootRecords_) updateBootRecords();
}

void NoFSProcessor::updateBootRecords() {
  Fdisk::AlignedBuffer sector(sectorSize_);
  const auto load = [&](std::uint64_t number) {
    // The record is the first 512 bytes of the buffer. Where sectors are larger, the rest of the
    // sector stays in the buffer, and update writes it back unchanged. So update must follow a
    // load of the same sector.
    ReadSectors(number, 1, sector.data());
    BootRecord record;
    std::memcpy(&record, sector.data(), sizeof record);
    return record;
  };
  const auto update = [&](std::uint64_t number, BootRecord record) {
    // A field that is already right causes no write, and the count of written sectors stays as it
    // is.
    if (record.hiddenSectors.value() == hiddenSectors_) return;
    record.hiddenSectors = hiddenSectors_;
    std::memcpy(sector.data(), &record, sizeof record);
    WriteSectors(number, 1, sector.data());
  };

  const BootRecord first = load(0);
  // The stored type is no proof of what the sector holds now. Without a valid record at the start,
  // nothing is written.
  if (!first.isValid() || std::string_view(first.system, 5) == "EXFAT") return;
  // The first place is for the copy that the boot record itself points to, the other four for
  // those found earlier. 0 means none.
  std::array<std::uint64_t, 5> copies{};
  if (stored_.type == FSType::ntfs) copies[0] = first.ntfsSectors.value();
  if (stored_.type == FSType::fat32) copies[0] = first.fat32.backupSector.value();
  for (std::size_t i = 0; i < stored_.bootRecordCopies.size(); ++i)
    copies[i + 1] = stored_.bootRecordCopies[i] - start_;
  // The copies first: while they differ from the first, that one is still as systems knew it.
  for (const std::uint64_t number : copies) {
    // Also drops unset entries: a stored 0 less a start of 2048 wraps to a huge number, far beyond
    // the partition.
    if (number == 0 || number >= partitionSize_) continue;
    const BootRecord copy = load(number);
    // The sector may hold other data by now. It is changed only if it describes the same volume as
    // the first record.
    if (copy.isCopyOf(first)) update(number, copy);
  }
  // The buffer still holds the last copy that was loaded. Reading sector 0 again brings back the
  // bytes behind its first 512 before the write.
  load(0);
  update(0, first);
}

Common::Error CopyPartition(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                            const DestinationOptions& options, bool& changed) {
  changed = false;
  return runEntry([&] {
    if (options.type != FSType::none) throw FormatImpossible();
    if (!source.drive || !destination.drive) throw internalError("drive not specified");
    // The source gets its place and its record directly. The destination gets its place alone, and
    // the record through CalculateParameters.
    NoFSProcessor from, to;
    from.SetPlacement(source);
    from.SetPartitionInfo(source);
    // A separate description, so that the caller's destination stays untouched until everything
    // has succeeded.
    GenericPartitionInfo place = destination;
    place.cancelFlag = source.cancelFlag;
    to.SetPlacement(place);
    to.CalculateParameters(options, &from);
    try {
      to.Resize(from);
    } catch (const Common::Error&) {
      // The steps before Resize write nothing, so a failure there leaves this false.
      changed = to.writtenSectors() != 0;
      throw;
    }
    to.GetPartitionInfo(destination);
  });
}

}  // namespace resizer
