// An attribute taken out of its record, to be changed and put back, or a new one.
#pragma once

#include "resizer/ntfs/records/attribute_list.h"

namespace resizer::Ntfs {

/// Of the fixed fields, before the name.
std::size_t headSizeOf(bool isResident, std::uint16_t flags, std::uint64_t firstCluster);
/// What a value with holes takes on the disk; 0 for an attribute that doesn't say.
std::uint64_t storedSizeOf(const Attribute& attribute);
/// Of a first piece, in clusters: 1 when it isn't compressed, 0 when it is in a way that we can't unpack.
std::uint32_t GetCompressionUnit(const Attribute& attribute, const Geometry& geometry);

struct AttributeImage {
  AttributeImage(const Attribute& attribute, const Geometry& geometry);
  /// A value that lies in the record.
  AttributeImage(AttributeType ofType, std::u16string_view named, Bytes bytes);
  /// A value that lies in clusters.
  AttributeImage(AttributeType ofType, std::u16string_view named, std::vector<Run> where, std::uint64_t size,
                 const Geometry& geometry);

  bool isUnnamed(AttributeType wanted) const { return type == wanted && name.empty(); }
  std::uint64_t firstCluster() const { return extent.firstCluster.value(); }
  /// Of the value, behind the last run.
  std::uint64_t endCluster() const;
  /// Gives a plain value other clusters and another size.
  void assign(std::vector<Run> where, std::uint64_t size, const Geometry& geometry);
  /// As it lies in a record.
  Bytes encode() const;

  AttributeType type;
  std::u16string name;
  std::uint16_t id = 0, flags = 0;
  bool isResident = true;

  Bytes value;
  std::uint8_t isIndexed = 0;

  NonResidentHeader extent{};  // its last cluster and the place of its runs follow from the rest
  std::uint64_t storedSize = 0;
  std::uint32_t compressionUnit = 1;  // as it was read
  std::vector<Run> runs;
};

/// All attributes of a file but its list, in their order, each with the runs of all its pieces.
std::vector<AttributeImage> loadAttributes(AttributeListReader& file);

}  // namespace resizer::Ntfs
