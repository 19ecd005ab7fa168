/*
 * Steps through a directory's index and answers for the current entry from the index, the
 * directory or the file's record. Access goes through entry(), which finds the entry again by its
 * key when the index has another generation than the one noted with the cursor. Before a first
 * successful Next(), unless constructed on an entry, and after the end it throws FileEnd.
 */
#include "fsdrivers/ntfs/ntfs_iterator.h"

#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/reparse_point.h"

namespace ntfs {

NTFSIterator::NTFSIterator(NTFSDirectory& directory, bool filter)
    : directory_(std::static_pointer_cast<NTFSDirectory>(directory.shared_from_this())),
      filter_(filter),
      cursor_(directory.index()),
      generation_(directory.index().generation()) {}

NTFSIterator::NTFSIterator(NTFSDirectory& directory, const IndexEntry& entry, bool filter)
    : NTFSIterator(directory, filter) {
  moveTo(entry.key());
}

bool NTFSIterator::isListed(const IndexEntry& entry) const {
  if (!filter_) return true;
  // Names whose MFT record is free are passed over as well.
  return !directory_->driver().IsMftRecordFree(entry.file().record) && !NTFSDirectory::IsSystemEntry(entry) &&
         entry.fileName().nameSpace != FileName::Dos;
}

void NTFSIterator::moveTo(ByteSpan key) {
  // The search uses a cursor of its own, because the key may lie in the nodes that cursor_ keeps.
  // If it fails, the old position and generation stay.
  IndexIterator cursor(directory_->index());
  if (!cursor.Find(key) || !isListed(cursor.entry())) throw FileNotFound();
  cursor_ = std::move(cursor);
  isOnEntry_ = true;
  generation_ = directory_->index().generation();
}

/// The cursor keeps the nodes as they were, and with them the name.
void NTFSIterator::Revalidate() {
  // After Invalidate() the empty generation_ equals no number, so this searches again.
  if (isOnEntry_ && generation_ != directory_->index().generation()) moveTo(cursor_.entry().key());
}

const IndexEntry& NTFSIterator::entry() {
  if (!isOnEntry_) throw FileEnd();
  Revalidate();
  return cursor_.entry();
}

bool NTFSIterator::Next() {
  // Must come before isOnEntry_ is cleared, without which it would do nothing and the step would
  // start from old nodes.
  Revalidate();
  isOnEntry_ = false;
  while (!isOnEntry_ && cursor_.MoveNext()) isOnEntry_ = isListed(cursor_.entry());
  return isOnEntry_;
}

std::uint32_t NTFSIterator::GetType() {
  const std::uint32_t tag = fields().attributes.value() & FileFlag::reparsePoint ? fields().reparseTag.value() : 0;
  if (tag == ReparseTag::systemImage) return EntryKind::systemImageLink;  // here also of a file
  return kindOfWindowsEntry(entry().isDirectory(), tag);
}

std::uint32_t NTFSIterator::GetWindowsAttributes() {
  return (fields().attributes.value() & ~FileFlag::directory) | (entry().isDirectory() ? FileAttribute::directory : 0);
}

FileRecordRef NTFSIterator::record() { return directory_->driver().GetFileRecord(entry().file()); }

std::uint64_t NTFSIterator::GetDataLocation() { return directory_->GetFirstDataBlock(entry()); }

std::uint32_t NTFSIterator::GetLinkCount() { return NTFSDirectory::CountLinks(*record()); }

Common::WString NTFSIterator::GetShortName() { return directory_->GetShortNameOf(entry()); }

Common::WString NTFSIterator::GetLinkTarget() { return directory_->ReadReparseTarget(entry()); }

std::vector<std::byte> NTFSIterator::GetReparseData() { return directory_->GetEntryReparseData(entry()); }

std::vector<std::byte> NTFSIterator::GetSecurity() { return directory_->GetEntrySecurity(entry()); }

}  // namespace ntfs
