#include "resizer/ntfs/records/attribute_image.h"

namespace resizer::Ntfs {

static constexpr std::size_t plainHeadSize = sizeof(AttributeHeader) + sizeof(NonResidentHeader);

std::size_t headSizeOf(bool isResident, std::uint16_t flags, std::uint64_t firstCluster) {
  if (isResident) return sizeof(AttributeHeader) + sizeof(ResidentHeader);
  const bool hasStoredSize = firstCluster == 0 && flags & (Attribute::Compressed | Attribute::Sparse);
  return plainHeadSize + (hasStoredSize ? sizeof(u64) : 0);
}

std::uint64_t storedSizeOf(const Attribute& attribute) {
  const std::size_t headSize = headSizeOf(attribute.isResident, attribute.flags, attribute.firstCluster);
  const auto size = attribute.bytes.part(0, headSize).at<u64>(plainHeadSize);
  return size ? size->value() : 0;
}

std::uint32_t GetCompressionUnit(const Attribute& attribute, const Geometry& geometry) {
  constexpr unsigned lznt1 = 1, largestExponent = 7;
  constexpr std::uint64_t smallestUnit = 8 << 10, largestUnit = 64 << 10;
  if (attribute.firstCluster != 0) throw internalError("non-zero vcn in GetCompressionUnit");
  const unsigned method = attribute.flags & Attribute::Compressed, exponent = attribute.extent().compressionUnit;
  if (method == 0) return 1;
  if (method != lznt1 || exponent == 0 || exponent > largestExponent) return 0;
  const std::uint64_t size = std::uint64_t{geometry.clusterSize()} << exponent;
  return size >= smallestUnit && size <= largestUnit ? 1u << exponent : 0;
}

AttributeImage::AttributeImage(const Attribute& attribute, const Geometry& geometry)
    : type(attribute.type),
      name(attribute.name),
      id(attribute.id),
      flags(attribute.flags),
      isResident(attribute.isResident) {
  if (isResident) {
    append(value, attribute.content.bytes());
    isIndexed = attribute.bytes.at<ResidentHeader>(sizeof(AttributeHeader))->isIndexed;
    return;
  }
  extent = attribute.extent();
  storedSize = storedSizeOf(attribute);
  if (attribute.firstCluster == 0) compressionUnit = GetCompressionUnit(attribute, geometry);
  RunlistReader reader(attribute.content, geometry.clusterCount);
  for (Run run; reader.Next(run);) appendRun(runs, run);
  if (endCluster() != attribute.lastCluster + 1) throw CorruptRunList();
}

AttributeImage::AttributeImage(AttributeType ofType, std::u16string_view named, Bytes bytes)
    : type(ofType), name(named), value(std::move(bytes)) {}

AttributeImage::AttributeImage(AttributeType ofType, std::u16string_view named, std::vector<Run> where,
                               std::uint64_t size, const Geometry& geometry)
    : type(ofType), name(named), isResident(false) {
  if (size == 0) throw internalError("non-resident attribute can't have zero size");
  assign(std::move(where), size, geometry);
}

std::uint64_t AttributeImage::endCluster() const {
  std::uint64_t end = firstCluster();
  for (const Run& run : runs) end += run.length;
  return end;
}

void AttributeImage::assign(std::vector<Run> where, std::uint64_t size, const Geometry& geometry) {
  runs = std::move(where);
  storedSize = 0;
  extent.allocatedSize = endCluster() * geometry.clusterSize();
  extent.valueSize = size;
  extent.initialisedSize = runs.front().isHole() ? 0 : size;
}

Bytes AttributeImage::encode() const {
  const std::size_t headSize = headSizeOf(isResident, flags, firstCluster());
  Bytes bytes(headSize);
  append(bytes, bytesOfText(name));
  pad(bytes);
  const u16 contentPlace(static_cast<std::uint16_t>(bytes.size()));
  if (isResident) {
    const ResidentHeader resident{u32(static_cast<std::uint32_t>(value.size())), contentPlace, isIndexed, {}};
    overwrite(bytes, sizeof(AttributeHeader), bytesOf(resident));
    append(bytes, value);
  } else {
    NonResidentHeader placed = extent;
    placed.lastCluster = endCluster() - 1;
    placed.runsPlace = contentPlace;
    overwrite(bytes, sizeof(AttributeHeader), bytesOf(placed));
    if (headSize > plainHeadSize) overwrite(bytes, plainHeadSize, bytesOf(u64(storedSize)));
    RunlistWriter writer(bytes);
    for (const Run& run : runs) writer.Add(run);
    writer.Finish();
  }
  pad(bytes);

  AttributeHeader header{};
  header.type = static_cast<std::uint32_t>(type);
  header.size = static_cast<std::uint32_t>(bytes.size());
  header.isNonResident = !isResident;
  header.nameLength = static_cast<std::uint8_t>(name.size());
  header.namePlace = static_cast<std::uint16_t>(headSize);
  header.flags = flags;
  header.id = id;
  overwrite(bytes, 0, bytesOf(header));
  return bytes;
}

std::vector<AttributeImage> loadAttributes(AttributeListReader& file) {
  std::vector<AttributeImage> attributes;
  std::uint64_t end = 0;  // of the piece before
  const auto add = [&](const Attribute& attribute) {
    if (attribute.isUnnamed(AttributeType::AttributeList)) return;
    AttributeImage piece(attribute, file.table().geometry());
    if (attribute.firstCluster == 0) {
      attributes.push_back(std::move(piece));
    } else if (attribute.firstCluster == end && attributes.back().type == piece.type &&
               attributes.back().name == piece.name) {
      for (const Run& run : piece.runs) appendRun(attributes.back().runs, run);
    } else {
      throw CorruptRunList();
    }
    end = attribute.isResident ? 0 : attribute.lastCluster + 1;
  };
  for (const ListedAttribute& entry : file.entries()) add(file.LoadListEntryAttr(entry));
  if (file.entries().empty()) std::ranges::for_each(file.base().attributes(), add);
  return attributes;
}

}  // namespace resizer::Ntfs
