// One record of the MFT while it is in memory: the pieces of attributes that it holds, as they go to the disk.
#pragma once

#include "fsdrivers/ntfs/attributes/attribute.h"

namespace ntfs {

/// An attribute, or as many of its runs as one record tells of.
struct Piece {
  const StoredAttribute* attribute = nullptr;
  std::uint64_t firstVcn = 0, endVcn = 0;
  std::uint16_t id = 0;
  Bytes bytes;  // what we haven't changed stays as its maker wrote it

  /// Makes the bytes anew from the attribute, and answers whether they differ.
  bool Encode(std::uint32_t clusterSize);
  /// Of the bytes before the value, or before the runs.
  static std::size_t HeadSize(const StoredAttribute& attribute, std::uint64_t firstVcn = 0);
};

/// It may hold more than fits, until it is written.
class RecordImage {
 public:
  /// Its pieces belong to no attribute yet.
  explicit RecordImage(const disk::FileRecord& record);
  /// An empty record that is in use.
  static RecordImage initialiseFileRecord(FileReference reference, std::uint32_t size);

  FileReference reference() const { return {number_, header.sequence.value()}; }
  std::size_t size() const { return header.allocatedSize.value(); }
  std::size_t usedSize() const;

  /// Gives the piece its id.
  void Insert(std::size_t place, Piece piece);
  Piece Take(std::size_t place);

  /// Ready for the disk, under its next update sequence number.
  Bytes Pack();

  disk::RecordHeader header;
  std::vector<Piece> pieces;
  bool isChanged = false;

 private:
  explicit RecordImage(std::uint64_t number) : header{}, isChanged(true), number_(number) {}

  std::uint64_t number_;
  Bytes front_;  // up to the first attribute
};

}  // namespace ntfs
