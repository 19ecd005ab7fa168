// A file as the MFT holds it: its attributes, and the records over which they are spread.
//
// Attributes are changed in memory, inside Change(). At its end their pieces are made anew, moved until every record
// can hold its own (record_space.cpp), and written. If any of that fails, the file is as it was.
#pragma once

#include <functional>
#include <list>

#include "fsdrivers/ntfs/records/record_image.h"

namespace ntfs {

class Index;

class BaseFileRecord : public std::enable_shared_from_this<BaseFileRecord> {
 public:
  /// Knows only what the first record holds, until LoadAttributeList().
  BaseFileRecord(NTFSDriver& driver, const disk::FileRecord& base);
  /// A new file. Its first change writes it.
  BaseFileRecord(NTFSDriver& driver, RecordImage base);
  /// Reads the other records. Apart from the constructor, since the MFT's own are found through what it has loaded.
  void LoadAttributeList();

  NTFSDriver& driver() const { return driver_; }
  FileReference GetFileReference() const { return base().reference(); }
  std::uint64_t number() const { return GetFileReference().record; }
  const disk::RecordHeader& GetRecordHeader() const { return base().header; }
  bool isDirectory() const { return GetRecordHeader().flags.value() & disk::RecordHeader::Directory; }
  /// The longest attribute that an empty record can hold.
  std::size_t GetMaxAttributeSpace() const;

  /// Null when there is none of exactly that name.
  AttributeRef FindAttribute(AttributeType type, Common::WStringView name = {});
  /// The same, but a file without it is FileCorrupt.
  AttributeRef GetAttribute(AttributeType type, Common::WStringView name = {});
  /// All of a type, the unnamed one first.
  std::vector<AttributeRef> FindAttributes(AttributeType type);
  /// Reads all but the file's contents, to see whether they can be read.
  void ReadAllAttributes();

  /// Zeros, as long as its type demands. Clusters take the value at once unless it is to be kept resident.
  AttributeRef CreateAttribute(AttributeType type, Common::WStringView name = {}, bool keepResident = true);
  void DeleteAttribute(AttributeRef attribute);
  /// Notes in the header that the file has an index over attributes of this type.
  void MarkIndex(AttributeType indexedType);

  /// The $FILE_NAME values.
  std::vector<Bytes> GetFileNames();
  void AddFileName(ByteSpan value);
  /// The value of the name that the key means, and that of its DOS or Win32 partner if it has one.
  std::vector<Bytes> FindFileNamePair(ByteSpan key);
  /// Removes both.
  void RemoveFileName(ByteSpan key);
  /// Frees the clusters and records of a file that nobody else holds.
  void Delete();

  /// The index of a directory, while somebody has it open.
  std::weak_ptr<Index> nameIndex;

  // ---- For attributes and indexes

  /// All of the work or none of it. Inside another Change() it is part of that one, and no failure may be caught.
  void Change(const std::function<void()>& work);
  // Only inside Change()
  StoredAttribute& Edit(const StoredAttribute& attribute);
  /// To so many clusters, or as many as the volume has.
  void GrowAllocation(StoredAttribute& attribute, std::uint64_t clusters);
  void ShrinkAllocation(StoredAttribute& attribute, std::uint64_t clusters);
  void MakeNonResident(const StoredAttribute& attribute);

  // Of an attribute with a resident value of that size
  bool CanBeResident(const StoredAttribute& attribute, std::uint64_t size) const;
  bool CanGrowInPlace(const StoredAttribute& attribute, std::uint64_t size) const;
  /// Whether it is long enough to be worth moving when its record is full.
  bool CanMoveHeader(const StoredAttribute& attribute, std::uint64_t size) const;

 private:
  using StoredPtr = std::shared_ptr<StoredAttribute>;

  /// What it takes to go back to the start of a change.
  struct Undo {
    std::vector<StoredPtr> attributes;
    std::list<RecordImage> images;
    std::vector<std::pair<StoredPtr, StoredAttribute>> edited;
    RunList allocated, freed;
    std::vector<std::uint64_t> newRecords;
  };

  RecordImage& base() { return images_.front(); }
  const RecordImage& base() const { return images_.front(); }
  const StoredPtr& ownerOf(const StoredAttribute& attribute) const;
  StoredPtr find(AttributeType type, Common::WStringView name = {}) const;
  StoredAttribute& addStored(AttributeType type, Common::WStringView name);
  void adopt(Piece& piece, const disk::Attribute& source);
  void loadListed(const std::vector<disk::ListedAttribute>& list);
  void remove(const StoredAttribute& attribute);
  void rollBack();

  // record_space.cpp
  void WriteRecords();
  bool replacesAttributeList() const;
  bool isNew(const RecordImage& image) const;
  void moveChangedExtensions();
  void moveAttributeList();
  void writeExtensionsAhead();
  void freeEmptyExtensions();
  void updatePieces(const StoredAttribute& attribute);
  void InsertAttribute(RecordImage& image, Piece piece);
  bool resizeAttributeList();
  void WriteAttributeList();
  void MakeRoom(RecordImage& image);
  bool CanMoveAttribute(const Piece& piece) const;
  void MoveAttributeOut(RecordImage& image, std::size_t place);
  void SplitRecord(RecordImage& image);
  void splitRuns(RecordImage& image, Piece& piece, std::uint64_t vcn, RecordImage& extension);
  void splitLongRuns(RecordImage& image, Piece& piece);
  RecordImage& AllocateExtensionRecord();
  bool isMftData(const Piece& piece) const;

  NTFSDriver& driver_;
  std::vector<StoredPtr> attributes_;  // by type
  std::list<RecordImage> images_;      // the base record first

  std::optional<Undo> undo_;
  std::vector<const StoredAttribute*> outdated_;  // their pieces have yet to follow
};

using FileRecordRef = std::shared_ptr<BaseFileRecord>;

}  // namespace ntfs
