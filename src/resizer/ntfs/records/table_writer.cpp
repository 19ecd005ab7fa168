/*
 * Turns numbered records and whole values into sector writes on a volume. A value comes from a
 * ValueSource, which fills one buffer after another, and the runs say where each buffer goes.
 * Small values are changed by loading the record that holds them, rebuilding the attribute and
 * saving the record. All these paths end in WriteSectors, where a trial stops.
 */
#include "resizer/ntfs/records/table_writer.h"

#include "fdisk/buffer.h"
#include "resizer/ntfs/records/attribute_image.h"

namespace resizer::Ntfs {

ValueSource sourceOf(ByteSpan bytes) {
  return [bytes](std::uint64_t offset, std::span<std::byte> piece) {
    std::ranges::fill(piece, std::byte{0});
    overwrite(piece, 0, Common::ByteView(bytes).part(offset, piece.size()).bytes());
  };
}

ValueSource sourceOf(const Bitmap& bitmap, std::byte filler) {
  return [&bitmap, filler](std::uint64_t offset, std::span<std::byte> piece) {
    sourceOf(bitmap.bytes())(offset, piece);
    // Bits are counted from the start of the piece: with a bitmap of 100 bits and pieces of 16
    // bytes, the first piece gets bits 100 to 127 set, and the next one all of its bits.
    if (filler != std::byte{0}) SetBits(piece, bitmap.size() - std::min(bitmap.size(), 8 * offset), 8 * piece.size());
  };
}

void emptyLog(std::uint64_t, std::span<std::byte> piece) { std::ranges::fill(piece, std::byte{0xFF}); }

void TableWriter::WriteMftRecord(FileRecord& record) {
  const Geometry& geometry = table_.geometry();
  const std::uint64_t place = record.RecordNumber() * geometry.recordSize;
  const std::uint64_t first = place / geometry.sectorSize, count = geometry.sectorsFor(geometry.recordSize);
  Fdisk::AlignedBuffer buffer(count * geometry.sectorSize);
  // A record smaller than a sector shares it, so its neighbours are read first and written back
  // with it. With records of 1024 bytes in sectors of 4096, record 5 begins at byte 1024 of sector
  // 1.
  if (geometry.recordSize < geometry.sectorSize) table_.ReadRunlistSectors(table_.runs(), first, count, buffer.data());
  record.Save(buffer.bytes().subspan(place % geometry.sectorSize));
  WriteRunlistSectors(table_.runs(), first, count, buffer.data());
  if (record.RecordNumber() < mirror_.records) {
    // The mirror lies in one piece and begins with record 0, so the same sector offset serves
    // both.
    WriteSectors(mirror_.cluster * geometry.clusterSectors + first, count, buffer.data());
  }
}

void TableWriter::WriteSectors(std::uint64_t sector, std::uint64_t count, const std::byte* buffer) {
  if (!isTrial_) volume_.WriteSectors(sector, count, buffer);
}

void TableWriter::writeMirror() {
  const Geometry& geometry = table_.geometry();
  const std::uint64_t total = geometry.sectorsFor(mirror_.records * geometry.recordSize);
  Fdisk::AlignedBuffer buffer(structureBatchSize);
  for (std::uint64_t first = 0, count = 0; first < total; first += count) {
    count = std::min(total - first, structureBatchSize / geometry.sectorSize);
    // The records come from the disk, so the table must have been written before.
    table_.ReadRunlistSectors(table_.runs(), first, count, buffer.data());
    WriteSectors(mirror_.cluster * geometry.clusterSectors + first, count, buffer.data());
  }
}

void TableWriter::WriteRunlistSectors(const StoredRunlist& runs, std::uint64_t first, std::uint64_t count,
                                      const std::byte* buffer) {
  for (std::uint64_t done = 0, part = 0; done < count; done += part) {
    const Run sectors = table_.MapSector(runs, first + done);
    // A run may end before the request does, or go on beyond it.
    part = std::min(count - done, sectors.length);
    WriteSectors(sectors.cluster, part, buffer + done * table_.geometry().sectorSize);
  }
}

void TableWriter::writeValue(const StoredRunlist& runs, const ValueSource& source) {
  const Geometry& geometry = table_.geometry();
  const std::uint64_t total = runs.EndVcn() * geometry.clusterSize();
  Fdisk::AlignedBuffer buffer(std::min(total, dataBatchSize));
  for (std::uint64_t offset = 0; offset < total; offset += dataBatchSize) {
    // A value of 40 MiB goes out as 16, 16 and 8. Each piece is made of whole sectors because the
    // total is made of whole clusters.
    const std::uint64_t size = std::min(total - offset, dataBatchSize);
    source(offset, buffer.bytes().first(size));
    WriteRunlistSectors(runs, offset / geometry.sectorSize, size / geometry.sectorSize, buffer.data());
  }
}

void TableWriter::WriteBitmapAttribute(const Bitmap& bitmap, std::byte filler, AttributeListReader& file,
                                       AttributeType type, std::u16string_view name, Fail fail) {
  const Attribute* attribute = file.FindAttr(type, 0, name);
  // A bitmap of 100 bits needs 13 bytes. The handler must throw, as the attribute is used right
  // after.
  if (!attribute || attribute->valueSize < divideUp(bitmap.size(), 8)) fail();
  if (attribute->isResident) {
    Bytes value(attribute->valueSize);
    sourceOf(bitmap, filler)(0, value);
    return changeValue(file, *attribute, std::move(value));
  }
  StoredRunlist runs;
  LoadRunlist(file, type, name, fail, runs);
  // The clusters are filled to their end, so the filler also covers what lies behind the value.
  writeValue(runs, sourceOf(bitmap, filler));
}

void TableWriter::changeValue(const AttributeListReader& file, const Attribute& attribute, Bytes value) {
  // The reader's own record may be older than the disk's.
  FileRecord record = table_.Load(file.holder().RecordNumber());
  const Attribute* current = record.FindAttr(attribute.type, 0, attribute.name);
  // What the reader found as resident may have moved out of the record since.
  if (!current || !current->isResident) throw CorruptFileRecord();
  AttributeImage image(*current, table_.geometry());
  image.value = std::move(value);
  record.ResizeAttr(*current, image.encode());
  WriteMftRecord(record);
}

}  // namespace resizer::Ntfs
