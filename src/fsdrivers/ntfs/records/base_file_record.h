// A file as the MFT holds it: its attributes, and the records over which they are spread.
//
// Attributes are changed in memory, inside Change(). At its end their pieces are made anew, moved until every record
// can hold its own (BaseFileRecordImpl), and written. If any of that fails, the file is as it was.
#pragma once

#include <functional>

#include "fsdrivers/ntfs/records/attribute_list_map.h"
#include "fsdrivers/ntfs/records/record_editor.h"

namespace ntfs {

class Index;

class BaseFileRecord : public std::enable_shared_from_this<BaseFileRecord> {
 public:
  /// Knows only what the first record holds, until LoadAttributeList().
  BaseFileRecord(NTFSDriver& driver, const disk::FileRecord& base);
  /// A new file. Its first change writes it.
  BaseFileRecord(NTFSDriver& driver, RecordImage base);
  virtual ~BaseFileRecord() = default;
  /// Reads the other records. Apart from the constructor, since the MFT's own are found through what it has loaded.
  void LoadAttributeList();

  NTFSDriver& driver() const { return driver_; }
  const RecordImage& GetRecordImage() const { return images_.front(); }
  FileReference GetFileReference() const { return GetRecordImage().reference(); }
  std::uint64_t number() const { return GetFileReference().record; }
  std::uint16_t linkCount() const { return GetRecordImage().header.linkCount.value(); }
  bool isDirectory() const { return GetRecordImage().header.flags.value() & disk::RecordHeader::Directory; }
  /// The longest attribute that an empty record can hold.
  std::size_t GetMaxAttributeSpace() const;

  // ---- Attributes

  /// Null when there is none of exactly that name.
  AttributeRef FindAttribute(AttributeType type, Common::WStringView name = {});
  /// The same, but a file without it is FileCorrupt.
  AttributeRef GetAttribute(AttributeType type, Common::WStringView name = {});
  /// All of a type, the unnamed one first.
  std::vector<AttributeRef> FindAttributes(AttributeType type);
  /// Walks them by type: null leads to the first, and follows the last.
  AttributeRef NextDistinctAttribute(const Attribute* previous);
  /// Reads all but the file's contents, to see whether they can be read.
  void ReadAllAttributes();

  /// Zeros, as long as its type demands. Clusters take the value at once unless it is to be kept resident.
  AttributeRef AddAttribute(AttributeType type, Common::WStringView name = {}, bool keepResident = true);
  /// Answers the attribute if it stays because somebody else holds it too. Else they can no longer change it.
  AttributeRef RemoveAttribute(AttributeRef attribute, bool onlyIfLast = false);
  // The same two, which also count a $FILE_NAME as a link
  AttributeRef CreateAttribute(AttributeType type, Common::WStringView name = {}, bool keepResident = true);
  AttributeRef DeleteAttribute(AttributeRef attribute, bool onlyIfLast = false);
  /// Notes in the header that the file has this index. One over other attributes is FileCorrupt.
  void MarkIndex(Common::WStringView name, AttributeType indexedType);

  // ---- Their pieces, until the next change. Null where there is none.

  const Piece* FindPiece(const StoredAttribute& attribute, std::uint64_t firstVcn) const;
  /// The one whose runs go on where these end.
  const Piece* OpenNextPiece(const Piece& piece) const;
  /// Walks all pieces of all attributes: null leads to the first.
  const Piece* NextAttribute(const Piece* previous) const;

  // ---- Names

  /// The $FILE_NAME values.
  std::vector<Bytes> GetFileNames();
  void AddFileName(ByteSpan value);
  /// The value of the name that the key means, and that of its DOS or Win32 partner if it has one.
  std::vector<Bytes> FindFileNamePair(ByteSpan key);
  /// Removes both. Throws FileNameHeld while somebody holds one of them.
  void RemoveFileName(ByteSpan key);
  /// Frees the clusters and records of a file that nobody else holds.
  void Delete();

  /// The index of a directory, while somebody has it open.
  std::weak_ptr<Index> nameIndex;

  // ---- For attributes and indexes

  /// All of the work or none of it. Inside another Change() it is part of that one, and no failure may be caught.
  void Change(const std::function<void()>& work);
  bool isChanging() const { return editor_ != nullptr; }
  /// Only inside Change().
  RecordEditor& editor() { return *editor_; }

  // An Attribute says when it comes and goes.
  void OpenAttribute(const Attribute& holder) { holders_.push_back(&holder); }
  void ReleaseAttribute(const Attribute& holder) { std::erase(holders_, &holder); }

  // Of an attribute with a resident value of that size
  bool CanBeResident(const StoredAttribute& attribute, std::uint64_t size) const;
  bool CanGrowInPlace(const StoredAttribute& attribute, std::uint64_t size) const;
  /// Whether it is long enough to be worth moving when its record is full.
  bool CanMoveHeader(const StoredAttribute& attribute, std::uint64_t size) const;

 protected:
  /// Lets the records follow the editor's work, and writes what must be on the disk ahead of them.
  virtual void placeAttributes() = 0;
  /// Takes its pieces out of the records.
  virtual void RemoveAttributeRecord(const StoredAttribute& attribute) = 0;
  virtual void freeEmptyExtensions() = 0;

  RecordImage& base() { return images_.front(); }
  bool isWorthMoving(std::uint64_t length) const;

  NTFSDriver& driver_;
  std::list<RecordImage> images_;  // the base record first

 private:
  friend class RecordEditor;

  const StoredPtr& ownerOf(const StoredAttribute& attribute) const;
  StoredPtr find(AttributeType type, Common::WStringView name = {}) const;
  StoredPtr behind(const StoredAttribute* previous) const;
  StoredAttribute& addStored(AttributeType type, Common::WStringView name);
  void adopt(Piece& piece, const disk::Attribute& source);
  void loadListed(const AttributeListMap& list);
  void countLinks();
  void WriteRecords();

  std::vector<StoredPtr> attributes_;  // by type
  std::vector<const Attribute*> holders_;
  RecordEditor* editor_ = nullptr;
};

using FileRecordRef = std::shared_ptr<BaseFileRecord>;

}  // namespace ntfs
