/*
 * Cuts the attributes of a file into pieces that each fit a record, then gives the pieces a record
 * index and an attribute id. The constructor and cutTableAt both rebuild pieces_ from the
 * unchanged attributes_; the size questions then tell whether a list is needed and whether the
 * base record can hold it. pack inserts that list and settles holder and id, on which fillList,
 * isTableReachable and fill depend, so it comes before them and runs once per cut.
 */
#include "resizer/ntfs/moving/file_layout.h"

namespace resizer::Ntfs {

// Has to agree with what fillList appends, because the list's size is needed before its value
// exists. 26 bytes of fields and a name of four characters make 34, which an alignment of 8 turns
// into 40.
static std::size_t entrySizeOf(const AttributeImage& attribute) {
  return roundUp(sizeof(AttributeListEntry) + 2 * attribute.name.size(), alignment);
}

FileLayout::FileLayout(std::vector<AttributeImage> attributes, std::size_t capacity)
    : attributes_(std::move(attributes)), capacity_(capacity) {
  cut();
}

// Throws away placements and an inserted list along with the old pieces, so pack has to run again.
void FileLayout::cutTableAt(std::uint64_t vcn) {
  tableCut_ = vcn;
  cut();
}

bool FileLayout::isTableData(const AttributeImage& attribute) const {
  return tableCut_ && attribute.isUnnamed(AttributeType::Data);
}

bool FileLayout::belongsInBase(const AttributeImage& attribute) const {
  return attribute.type <= AttributeType::AttributeList || (isTableData(attribute) && attribute.firstCluster() == 0);
}

// Pieces.

void FileLayout::add(AttributeImage attribute) {
  const std::size_t size = attribute.encode().size();
  // A piece too big for an empty record fits nowhere.
  if (size > capacity_) throw FullCopyingRequired();
  pieces_.push_back({std::move(attribute), size});
}

void FileLayout::cut() {
  pieces_.clear();
  for (const AttributeImage& attribute : attributes_) {
    attribute.runs.empty() ? add(attribute) : SplitRunlist(attribute, isTableData(attribute) ? tableCut_ : 0);
  }
}

/// Where the runs from a cluster on stop fitting into so many bytes.
static std::uint64_t endOfFitting(const StoredRunlist& runs, std::uint64_t vcn, std::size_t room) {
  // Stops at the start of the first run that doesn't fit; getting the same vcn back means that not
  // even one did.
  Bytes bytes;
  RunlistWriter writer(bytes);
  for (; vcn < runs.EndVcn(); vcn += runs.Lookup(vcn).length) {
    writer.Add(runs.Lookup(vcn));
    if (bytes.size() >= room) break;  // the byte that ends them needs room too
  }
  return vcn;
}

void FileLayout::SplitRunlist(const AttributeImage& attribute, std::uint64_t vcnLimit) {
  const StoredRunlist runs(attribute.runs);
  AttributeImage piece = attribute;
  piece.runs.clear();
  // The piece without runs measures head and name; the min keeps room at 0 instead of wrapping
  // round when these alone exceed the record.
  const std::size_t room = capacity_ - std::min(capacity_, piece.encode().size() - alignment);
  // Windows wants all runs of a compression unit in one piece.
  const bool isCompressed = attribute.flags & Attribute::Compressed;
  const std::uint64_t unit = std::uint64_t{1} << (isCompressed ? attribute.extent.compressionUnit % 16 : 0);
  for (std::uint64_t first = 0, end = 0; first < runs.EndVcn(); first = end) {
    end = endOfFitting(runs, first, room);
    // With a unit of 16 an end of 37 goes back to 32, but an end of 10 in a piece from 0 stays,
    // since rounding would leave nothing.
    if (end < runs.EndVcn() && end / unit * unit > first) end = end / unit * unit;
    if (first < vcnLimit) end = std::min(end, vcnLimit);
    if (end == first) throw FullCopyingRequired();
    if (first != 0) {
      piece.extent = {};  // only the first piece tells the sizes
      piece.extent.compressionUnit = attribute.extent.compressionUnit;
    }
    piece.extent.firstCluster = first;
    piece.runs = runs.part(first, end - first);
    add(piece);
  }
}

// Records.

bool FileLayout::needsList() const {
  std::size_t size = 0;
  for (const Piece& piece : pieces_) size += piece.size;
  return size > capacity_;
}

std::size_t FileLayout::listSize() const {
  std::size_t size = 0;
  for (const Piece& piece : pieces_) size += entrySizeOf(piece.attribute);
  return size;
}

bool FileLayout::listFitsInBase() const {
  // Right only before pack: afterwards the list is a piece itself and would count twice.
  std::size_t size = headSizeOf(true, 0, 0) + listSize();
  for (const Piece& piece : pieces_) size += belongsInBase(piece.attribute) ? piece.size : 0;
  return size <= capacity_;
}

std::size_t FileLayout::pack(std::optional<AttributeImage> list) {
  if (list) {
    const auto behind =
        std::ranges::find_if(pieces_, [&](const Piece& each) { return each.attribute.type > list->type; });
    pieces_.insert(behind, {*list, list->encode().size()});
  }
  std::vector<std::size_t> room{capacity_};
  // A later piece starts its search one record behind that of its neighbour in pieces_, so the
  // neighbour must have been placed already; from there the first record with room takes it.
  const auto put = [&](const auto& isDue) {
    for (std::size_t i = 0; i < pieces_.size(); ++i) {
      Piece& piece = pieces_[i];
      if (piece.holder != unplaced || !isDue(piece.attribute)) continue;
      // Windows never keeps two pieces of a value in one record.
      piece.holder = piece.attribute.firstCluster() == 0 ? 0 : pieces_[i - 1].holder + 1;
      while (piece.holder < room.size() && room[piece.holder] < piece.size) ++piece.holder;
      if (piece.holder == room.size()) room.push_back(capacity_);
      room[piece.holder] -= piece.size;
    }
  };
  put([&](const AttributeImage& each) { return belongsInBase(each); });
  if (room.size() > 1) throw FullCopyingRequired();
  // Table pieces go before the rest to get the lowest records, which isTableReachable asks about.
  put([&](const AttributeImage& each) { return isTableData(each); });
  put([](const AttributeImage&) { return true; });

  std::vector<std::uint16_t> nextIds(room.size());
  // Ids count from 0 in each record, in the order in which fill appends.
  for (Piece& piece : pieces_) piece.attribute.id = nextIds[piece.holder]++;
  return room.size();
}

Bytes FileLayout::fillList(std::span<const FileReference> records) {
  Bytes bytes;
  AttributeImage* list = nullptr;
  for (Piece& piece : pieces_) {
    AttributeImage& attribute = piece.attribute;
    if (attribute.isUnnamed(AttributeType::AttributeList)) {
      list = &attribute;
      continue;
    }
    const AttributeListEntry entry{u32(static_cast<std::uint32_t>(attribute.type)),
                                   u16(static_cast<std::uint16_t>(entrySizeOf(attribute))),
                                   static_cast<std::uint8_t>(attribute.name.size()),
                                   sizeof entry,
                                   u64(attribute.firstCluster()),
                                   u64(records[piece.holder].value()),
                                   u16(attribute.id)};
    append(bytes, joined({bytesOf(entry), bytesOfText(attribute.name)}));
    pad(bytes);
  }
  if (list && list->isResident) list->value = bytes;
  return bytes;
}

bool FileLayout::isTableReachable(std::span<const FileReference> records, const Geometry& geometry) const {
  return std::ranges::all_of(pieces_, [&](const Piece& piece) {
    // The clusters before the piece hold this many records: 16 clusters of 4096 bytes with records
    // of 1024 make 64, so its own record must be below 64.
    const std::uint64_t known = piece.attribute.firstCluster() * geometry.clusterSize() / geometry.recordSize;
    return !isTableData(piece.attribute) || piece.holder == 0 || records[piece.holder].record < known;
  });
}

void FileLayout::fill(FileRecord& record, std::size_t index) const {
  for (const Piece& piece : pieces_) {
    if (piece.holder == index) record.append(piece.attribute.encode());
  }
}

}  // namespace resizer::Ntfs
