/*
 * Answers questions about one file from its pending inode, which inode() loads on first need. A
 * failed load is kept in loadingError_ and isn't tried again.
 */
#include "resizer/ext/backup/file_info.h"

#include "resizer/ext/file_kinds.h"
#include "resizer/ext/inode_fields.h"
#include "resizer/framework/entry.h"

namespace resizer::Ext {

void FileInfo::next() { setFirstError(Common::ErrorRecord::create(Common::ErrorCode::fileNotSupported)); }

void FileInfo::note(Common::Error error) {
  if (error.ok()) return;
  loadingError_ = error;
  setFirstError(std::move(error));
}

Inode FileInfo::inode() {
  if (pending_.record.empty() && loadingError_.ok()) note(runEntry([&] { traversal_.LoadPendingInode(pending_); }));
  return pending_.record.empty() ? Inode{} : inodeIn(pending_.record);
}

// With FileTypes the folder entry already tells the kind, so the inode is read only if that type
// is unknown. An unknown inode type counts as a plain file.
std::uint32_t FileInfo::type() {
  const bool asksEntry = pending_.record.empty() && traversal_.volume().super().has(FileTypes);
  const KindNames* names = asksEntry ? findKind(&KindNames::entryType, pending_.entryType) : nullptr;
  if (!names) names = findKind(&KindNames::inodeType, inode().type());
  return names ? names->kind : EntryKind::file;
}

std::uint64_t FileInfo::allocatedSize() {
  const ExtProcessor& volume = traversal_.volume();
  std::uint64_t blocks = 0;
  note(runEntry([&] { blocks = GetInodeBlocks(inode(), volume.super()); }));
  return blocks * volume.sectorsPerBlock();
}

}  // namespace resizer::Ext
