/*
 * Reads and replaces a small file on a partition that is mounted anew for each call. What was read
 * is remembered, and a replacement goes ahead only if the file still has those contents, so read
 * has to come first.
 */
#include "boot/linux_files/edited_file.h"

#include "boot/files/files.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/partition_root.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "common/error_codes.h"
#include "texts/file_errors.h"

namespace RestoreAnywhere {

using Common::Error, Common::ErrorRecord;
namespace ErrorCode = Common::ErrorCode;

/// Throws unless it is a plain file that can be read.
static kel::ResolvedPath readAt(rio_dir& root, const std::string& path, std::string& contents) {
  auto entry = kel::resolveEntry(root, Common::fromUtf8(path));
  // An unreadable folder throws its own error here, so fileNotFound is left for a file that is
  // really missing or isn't a plain one.
  if (!entry) kel::throwOnFailure(kel::findUnreadFolder(root, Common::fromUtf8(path)));
  if (!entry || entry->kind != EntryKind::file) throw ErrorRecord::create(ErrorCode::fileNotFound);
  const Error error = kel::readFile(*entry->directory, entry->name.c_str(), kel::largestBootFile, contents);
  if (error.failed()) throw error;
  return std::move(*entry);
}

Error PartitionFile::read(std::string& contents) try {
  kel::PartitionRoot root(partition_);
  readAt(root.mount(), path_, known_);
  // Set only after success: a failed read leaves the caller's text as it was.
  contents = known_;
  return {};
} catch (const Error& error) {
  return error;
}

Error PartitionFile::replace(const std::string& contents) try {
  kel::PartitionRoot root(partition_, kel::PartitionRoot::forChanges);
  std::string present;
  const kel::ResolvedPath file = readAt(root.mount(), path_, present);
  if (present != known_) return ErrorRecord::create(ErrorCode::fileSharing);

  const Error error = kel::replaceContentsIn(*file.directory, file.name.c_str(), contents);
  const Error late = kel::writeBack(root.mount());
  if (error.ok()) known_ = contents;
  if (error.code() == ErrorCode::fileNoSpace) return makeError(ErrorCode::fileNoSpace, Text::fileNoSpace);
  // The write-back runs even if the replacement failed, but its error counts only if the
  // replacement succeeded.
  return error.failed() ? error : late;
} catch (const Error& error) {
  return error;
}

}  // namespace RestoreAnywhere
