// The end of every change of a file: its attributes find their places in its records.
#pragma once

#include "fsdrivers/ntfs/records/base_file_record.h"

namespace ntfs {

class BaseFileRecordImpl : public BaseFileRecord {
 public:
  using BaseFileRecord::BaseFileRecord;

 protected:
  /// Takes one step towards a record that can hold its pieces.
  virtual void MakeRoom(RecordImage& image);
  virtual void MoveAttributeOut(RecordImage& image, std::size_t place);
  /// The upper half of the pieces goes into a new record.
  virtual void SplitRecord(RecordImage& image);
  /// The piece's runs from a cluster of its value on go into the extension.
  virtual void splitRuns(RecordImage& image, Piece& piece, std::uint64_t vcn, RecordImage& extension);
  virtual RecordImage AllocateExtensionRecord();
  /// If not, they are changed where they are, ahead of the base record.
  virtual bool canMoveExtensions() const { return true; }

  /// An empty one.
  RecordImage& CreateExtensionRecord();
  /// The record keeps as many of the piece's runs as it can hold.
  void splitLongRuns(RecordImage& image, Piece& piece);

 private:
  void placeAttributes() final;
  void followEditor();
  void InsertAttributeRecord(const StoredAttribute& attribute);
  void ResizeAttributeRecord(const StoredAttribute& attribute);
  void RemoveAttributeRecord(const StoredAttribute& attribute) final;
  std::size_t FindInsertPosition(const RecordImage& image, const Piece& piece) const;
  void InsertAttribute(RecordImage& image, Piece piece);

  void makeAllFit();
  bool CanMoveAttribute(const Piece& piece) const;
  void AddAttributesInNewRecord(RecordImage& image, std::size_t first, std::size_t count);

  bool resizeAttributeList();
  void WriteAttributeList();
  bool mustSwitchOver();
  void moveChangedExtensions();
  void moveAttributeList();
  void writeExtensionsAhead();
  void freeEmptyExtensions() final;
  void FreeExtensionRecord(std::list<RecordImage>::iterator image);
};

}  // namespace ntfs
