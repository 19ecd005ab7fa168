// One change of a file's attributes while it lasts: its steps, and what it takes to go back to its start.
#pragma once

#include <list>

#include "fsdrivers/ntfs/records/record_image.h"

namespace ntfs {

/// Lives inside BaseFileRecord::Change(). It works in memory; the records follow at the end of the change.
class RecordEditor {
 public:
  explicit RecordEditor(BaseFileRecord& record);

  /// A resident attribute without a value.
  const StoredAttribute& InsertRecord(AttributeType type, Common::WStringView name);
  /// Of a resident value. What it gains are zeros.
  void ResizeRecord(const StoredAttribute& attribute, std::uint64_t size) { Edit(attribute).value.resize(size); }
  /// With its clusters.
  void RemoveRecord(const StoredAttribute& attribute);
  /// For every other change. Throws FileNotFound for an attribute that has been removed.
  StoredAttribute& Edit(const StoredAttribute& attribute);

  /// To so many clusters, or as many as the volume has.
  void GrowAllocation(const StoredAttribute& attribute, std::uint64_t clusters);
  /// The clusters aren't free, nor written to, before the change has ended.
  void ShrinkAllocation(const StoredAttribute& attribute, std::uint64_t clusters);
  /// Gives it clusters that were just allocated in place of its own. Nothing is copied.
  void ReplaceAllocation(const StoredAttribute& attribute, const RunList& clusters);
  /// The same for one of them.
  void MoveCluster(const StoredAttribute& attribute, std::uint64_t vcn);
  /// Moves a resident value into clusters.
  void MakeNonResidentHeader(const StoredAttribute& attribute);

  /// Without it, a record that can't hold what has grown in it is FileDiskFull.
  bool allowMove = true;
  /// Whether a change that no single write can switch over is FileDiskFull.
  bool inOneStep = false;

  // ---- For the record

  /// The attributes whose pieces have yet to follow.
  std::vector<const StoredAttribute*> takeDirty() { return std::exchange(dirty_, {}); }
  bool hasEditedNonResident() const;
  const std::list<RecordImage>& imagesBefore() const { return imagesBefore_; }
  void noteNew(const RecordImage& image) { newRecords_.push_back(image.reference().record); }
  bool isNew(const RecordImage& image) const { return std::ranges::count(newRecords_, image.reference().record) > 0; }

  // One of these ends it
  void commit();
  void rollBack();

 private:
  void MarkDirty(const StoredAttribute& attribute);

  BaseFileRecord& record_;
  std::vector<StoredPtr> attributesBefore_;
  std::list<RecordImage> imagesBefore_;
  std::vector<std::pair<StoredPtr, StoredAttribute>> edited_;  // with what they were
  std::vector<const StoredAttribute*> dirty_;
  RunList allocated_, freed_;
  std::vector<std::uint64_t> newRecords_;
};

}  // namespace ntfs
