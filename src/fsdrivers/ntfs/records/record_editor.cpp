/*
 * Carries out the steps of one change to a file's attributes, all of them in memory. The
 * constructor copies the attribute list and the record images, and Edit() saves an attribute's
 * former state before its first change, then marks it dirty for its pieces to follow. Steps that
 * alter an attribute get at it through Edit(). Clusters gained and clusters given up are gathered
 * in two lists: commit() frees the second, rollBack() the first.
 */
#include "fsdrivers/ntfs/records/record_editor.h"

#include "fsdrivers/ntfs/attributes/nonres_attribute.h"
#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

RecordEditor::RecordEditor(BaseFileRecord& record)
    : record_(record), attributesBefore_(record.attributes_), imagesBefore_(record.images_) {}

const StoredAttribute& RecordEditor::InsertRecord(AttributeType type, Common::WStringView name) {
  return Edit(record_.addStored(type, name));
}

void RecordEditor::RemoveRecord(const StoredAttribute& attribute) {
  ShrinkAllocation(attribute, 0);
  // This must come after ShrinkAllocation(), whose Edit() has just marked the attribute dirty. The
  // pointer kept in edited_ lets rollBack() bring it back.
  std::erase(dirty_, &attribute);
  record_.RemoveAttributeRecord(attribute);
  std::erase_if(record_.attributes_, [&](const StoredPtr& each) { return each.get() == &attribute; });
}

StoredAttribute& RecordEditor::Edit(const StoredAttribute& attribute) {
  const StoredPtr& owner = record_.ownerOf(attribute);
  // Only the state before the first edit counts. A second copy would hold a change that is half
  // done.
  if (std::ranges::none_of(edited_, [&](const auto& each) { return each.first == owner; })) {
    edited_.emplace_back(owner, attribute);
  }
  MarkDirty(attribute);
  return *owner;
}

void RecordEditor::MarkDirty(const StoredAttribute& attribute) {
  if (!std::ranges::count(dirty_, &attribute)) dirty_.push_back(&attribute);
}

bool RecordEditor::hasEditedNonResident() const {
  return std::ranges::any_of(edited_, [](const auto& each) { return !each.first->isResident; });
}

void RecordEditor::GrowAllocation(const StoredAttribute& attribute, std::uint64_t clusters) {
  RunList& runs = Edit(attribute).runs;
  if (clusters <= runs.EndVcn()) return;
  std::optional<std::uint64_t> near;
  // Asks for the cluster right behind the last run, so that the new ones may continue it: 8
  // clusters from 100 on give 108.
  if (!runs.empty() && !runs.back().isHole()) near = runs.back().cluster + runs.back().length;
  // A block of an index that lies in two places is lost when a power cut comes between their writes.
  const bool unbroken = attribute.type == AttributeType::IndexAllocation;
  const RunList more = record_.driver().AllocateClusters(clusters - runs.EndVcn(), near, unbroken);
  allocated_.AppendRange(more);
  runs.AppendRange(more);
}

void RecordEditor::ShrinkAllocation(const StoredAttribute& attribute, std::uint64_t clusters) {
  for (const Run& run : Edit(attribute).runs.SplitAt(clusters)) {
    if (!run.isHole()) freed_.Append(run);
  }
}

void RecordEditor::ReplaceAllocation(const StoredAttribute& attribute, const RunList& clusters) {
  // Noted before any step that can throw, so that rollBack() frees them in that case too.
  allocated_.AppendRange(clusters);
  ShrinkAllocation(attribute, 0);
  StoredAttribute& edited = Edit(attribute);
  edited.runs = clusters;
  // Nothing was copied, so none of what the new clusters hold counts as the value yet.
  edited.initialisedSize = 0;
}

void RecordEditor::MoveCluster(const StoredAttribute& attribute, std::uint64_t vcn) {
  const RunList fresh = record_.driver().AllocateClusters(1, std::nullopt);
  if (fresh.empty()) throw FileDiskFull();
  allocated_.AppendRange(fresh);
  freed_.AppendRange(Edit(attribute).runs.Replace(vcn, fresh));
}

void RecordEditor::MakeNonResidentHeader(const StoredAttribute& attribute) {
  if (!record_.driver().attributeDefinitions().MayBeNonResident(attribute.type)) throw FileDiskFull();
  StoredAttribute& edited = Edit(attribute);
  const Bytes value = std::exchange(edited.value, {});
  edited.isResident = false;
  edited.flags = 0;
  NonresAttribute(record_, record_.ownerOf(attribute)).Assign(value);
}

void RecordEditor::commit() { freed_.FreeClusters(record_.driver()); }

void RecordEditor::rollBack() {
  record_.attributes_ = std::move(attributesBefore_);
  record_.images_ = std::move(imagesBefore_);
  // The old contents go back into the same objects, because the pieces in the restored images
  // point to these by address.
  for (auto& [attribute, before] : edited_) *attribute = std::move(before);
  allocated_.FreeClusters(record_.driver());
  for (const std::uint64_t number : newRecords_) record_.driver().mft().ReleaseRawRecord(number);
}

}  // namespace ntfs
