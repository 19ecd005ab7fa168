#include "boot/files/copy_files.h"

#include "boot/files/copy_stream.h"
#include "boot/files/files.h"
#include "fsdrivers/framework/errors.h"

using Common::Error;

namespace kel {

Error copyFileInto(ri_file& source, rio_dir& directory, const char16_t* name) {
  constexpr std::uint64_t chunkSize = 512 << 10;
  source.rewind();
  return replaceFileIn(directory, name, [&](o_file& target) { return copyStreamAll(&source, &target, chunkSize); });
}

Error copyFileInto(i_dir& from, const char16_t* source, rio_dir& directory, const char16_t* name) {
  const auto file = from.openRead(source, true);
  return file ? copyFileInto(*file, directory, name) : from.takeError();
}

std::unique_ptr<rio_dir> openOrMakeSubdirectory(rio_dir& directory, const char16_t* name) {
  if (auto found = openSubdirectory(directory, name)) return found;
  directory.makeDir(name);
  return directory.hasError() ? nullptr : openSubdirectory(directory, name);
}

}  // namespace kel

/// A damaged volume may have a folder that holds itself.
static Error copyTree(i_dir& from, rio_dir& to, unsigned levelsLeft) {
  if (levelsLeft == 0) return FileCorrupt();
  const auto entry = from.list();
  if (!entry) return from.takeError();
  for (; !entry->hasError(); entry->next()) {
    const Common::WString name = entry->name();
    Error error;
    if (entry->type() == EntryKind::file) {
      error = kel::copyFileInto(from, name.c_str(), to, name.c_str());
    } else if (entry->type() == EntryKind::directory && name != u"." && name != u"..") {
      const auto source = from.openDir(name.c_str());
      if (!source) return from.takeError();
      const auto target = kel::openOrMakeSubdirectory(to, name.c_str());
      error = target ? copyTree(*source, *target, levelsLeft - 1) : FileCannotCreate().setCause(to.takeError());
    }
    if (error.failed()) return error;
  }
  return entry->error().code() == Common::ErrorCode::fileEnd ? Error() : entry->takeError();
}

Error copyDirectoryTree(i_dir& from, rio_dir& to, bool& cancelled) {
  constexpr unsigned deepestTree = 64;
  const Error error = copyTree(from, to, deepestTree);
  cancelled = error.find(Common::ErrorCode::fileCancelled).failed();
  return error;
}
