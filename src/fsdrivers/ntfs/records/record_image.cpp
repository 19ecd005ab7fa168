/*
 * Cuts an MFT record into pieces of attributes and joins such pieces into a record again.
 * Piece::Encode() builds the bytes of one piece from its attribute: headers, name, then the value
 * or the runs. RecordImage keeps the pieces in order and hands out their ids, and may be overfull
 * in between. Pack() refuses that, then adds the header, the end mark and the update sequence.
 */
#include "fsdrivers/ntfs/records/record_image.h"

#include "fsdrivers/ntfs/attributes/compressed_attribute.h"
#include "fsdrivers/ntfs/update_sequence.h"

namespace ntfs {

namespace {

/// The second word means nothing, but Windows writes it.
const std::array<u32, 2> endMark{u32(0xFFFFFFFF), u32(0x11477982)};

/// The first piece of a value with holes also says how much it takes on the disk.
bool hasStoredSize(const StoredAttribute& attribute, std::uint64_t firstVcn) {
  return !attribute.isResident && firstVcn == 0 && attribute.flags & CompressedAttribute::flags;
}

std::size_t namePlace(const StoredAttribute& attribute, std::uint64_t firstVcn) {
  return sizeof(disk::AttributeHeader) +
         (attribute.isResident ? sizeof(disk::ResidentHeader) : sizeof(disk::NonResidentHeader)) +
         (hasStoredSize(attribute, firstVcn) ? sizeof(u64) : 0);
}

void encodeValue(Bytes& bytes, const StoredAttribute& attribute) {
  disk::ResidentHeader header{};
  header.valueSize = static_cast<std::uint32_t>(attribute.value.size());
  header.valuePlace = static_cast<std::uint16_t>(bytes.size());
  header.isIndexed = attribute.isIndexed;
  store(bytes, sizeof(disk::AttributeHeader), header);
  append(bytes, attribute.value);
}

void encodeRuns(Bytes& bytes, const Piece& piece, std::uint32_t clusterSize) {
  const StoredAttribute& attribute = *piece.attribute;
  disk::NonResidentHeader header{};
  header.firstCluster = piece.firstVcn;
  // The last cluster is inclusive: a piece from 0 to 16 stores 0 and 15. For an attribute without
  // clusters, 0 - 1 wraps to all ones.
  header.lastCluster = piece.endVcn - 1;
  header.runsPlace = static_cast<std::uint16_t>(bytes.size());
  header.compressionUnit = attribute.compressionUnit;
  // Sizes stand in the first piece alone but cover the whole attribute, so runs added to a later
  // piece change the first one as well. The other pieces leave them 0.
  if (piece.firstVcn == 0) {
    header.allocatedSize = attribute.runs.EndVcn() * clusterSize;
    header.valueSize = attribute.dataSize;
    header.initialisedSize = attribute.initialisedSize;
  }
  store(bytes, sizeof(disk::AttributeHeader), header);
  if (hasStoredSize(attribute, piece.firstVcn)) {
    // Holes count in allocatedSize but not here: 16 clusters of 4096 bytes with a hole of 6 give
    // 65536 there and 40960 here.
    std::uint64_t clusters = 0;
    for (const Run& run : attribute.runs) clusters += run.isHole() ? 0 : run.length;
    store(bytes, sizeof(disk::AttributeHeader) + sizeof header, u64(clusters * clusterSize));
  }
  attribute.runs.Encode(bytes, piece.firstVcn, piece.endVcn);
}

}  // namespace

std::size_t Piece::HeadSize(const StoredAttribute& attribute, std::uint64_t firstVcn) {
  // Must match where Encode() puts the value or the runs, since room is planned with it. With 24
  // bytes of headers, a name of 3 units and an alignment of 8, 30 becomes 32.
  return roundUp(namePlace(attribute, firstVcn) + 2 * attribute.name.size(), alignment);
}

bool Piece::Encode(std::uint32_t clusterSize) {
  Bytes fresh(namePlace(*attribute, firstVcn));
  disk::AttributeHeader header{};
  header.type = static_cast<std::uint32_t>(attribute->type);
  header.isNonResident = !attribute->isResident;
  header.nameLength = static_cast<std::uint8_t>(attribute->name.size());
  header.namePlace = static_cast<std::uint16_t>(fresh.size());
  header.flags = attribute->flags;
  header.id = id;
  append(fresh, bytesOfText(attribute->name));
  pad(fresh);
  attribute->isResident ? encodeValue(fresh, *attribute) : encodeRuns(fresh, *this, clusterSize);
  pad(fresh);
  header.size = static_cast<std::uint32_t>(fresh.size());
  // Stored last, as the size is known only now.
  store(fresh, 0, header);
  std::swap(bytes, fresh);
  // After the swap, fresh holds the old bytes. A piece that had none counts as changed.
  return !std::ranges::equal(bytes, fresh);
}

RecordImage::RecordImage(const disk::FileRecord& record)
    : header(record.header()),
      number_(record.RecordNumber()),
      front_(joined({partOf(record.bytes(), 0, header.firstAttribute.value())})) {
  pieces.reserve(record.attributes().size());
  for (const disk::Attribute& each : record.attributes()) {
    // Pack() joins the pieces without padding, so an odd size would shift all that follow.
    if (each.bytes.size() % alignment) throw FileCorrupt();
    pieces.push_back({nullptr, each.firstCluster, 0, each.id, joined({each.bytes.bytes()})});
  }
}

RecordImage RecordImage::initialiseFileRecord(FileReference reference, std::uint32_t size) {
  RecordImage image(reference.record);
  disk::RecordHeader& fresh = image.header;
  image.front_ = Bytes(disk::PlaceBehindFixups(sizeof fresh, size));
  fresh.magic = {'F', 'I', 'L', 'E'};
  fresh.fixupPlace = sizeof fresh;
  fresh.fixupCount = static_cast<std::uint16_t>(disk::FixupCount(size));
  fresh.sequence = static_cast<std::uint16_t>(std::max<std::uint64_t>(reference.sequence, 1));
  fresh.firstAttribute = static_cast<std::uint16_t>(image.front_.size());
  fresh.flags = disk::RecordHeader::InUse;
  fresh.allocatedSize = size;
  // The update sequence number, first in the list at fixupPlace, starts at 1.
  store(image.front_, sizeof fresh, u16(1));
  return image;
}

std::size_t RecordImage::usedSize() const {
  std::size_t used = front_.size() + sizeof endMark;
  for (const Piece& piece : pieces) used += piece.bytes.size();
  return used;
}

void RecordImage::Insert(std::size_t place, Piece piece) {
  constexpr std::uint16_t lastId = 0xFFFF;
  std::uint16_t next = header.nextAttribute.value();
  // When the ids run out, the pieces are numbered afresh from 0: three of them get 0 to 2, the new
  // one 3, and nextAttribute becomes 4. Their bytes keep the old ids until Pack(), so an attribute
  // list made earlier no longer fits.
  if (next == lastId) {
    next = 0;
    for (Piece& each : pieces) each.id = next++;
  }
  piece.id = next;
  header.nextAttribute = next + 1;
  pieces.insert(pieces.begin() + static_cast<std::ptrdiff_t>(place), std::move(piece));
  isChanged = true;
}

Piece RecordImage::Take(std::size_t place) {
  Piece piece = std::move(pieces[place]);
  pieces.erase(pieces.begin() + static_cast<std::ptrdiff_t>(place));
  isChanged = true;
  return piece;
}

Bytes RecordImage::Pack() {
  if (usedSize() > size()) throw FileCorrupt();
  header.usedSize = static_cast<std::uint32_t>(usedSize());
  Bytes bytes;
  bytes.reserve(size());
  append(bytes, front_);
  store(bytes, 0, header);
  for (Piece& piece : pieces) {
    // Insert() sets only the id beside the bytes, so it is brought into them here.
    store(piece.bytes, offsetof(disk::AttributeHeader, id), u16(piece.id));
    append(bytes, piece.bytes);
  }
  append(bytes, bytesOf(endMark));
  bytes.resize(size());
  // Has to follow all other writing, because it replaces bytes throughout the record with its
  // marks.
  ApplyUpdateSequence(bytes);
  // Keeps the number just used, so that the next Pack() goes on from it.
  std::memcpy(front_.data(), bytes.data(), front_.size());
  isChanged = false;
  return bytes;
}

}  // namespace ntfs
