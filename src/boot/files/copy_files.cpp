#include "boot/files/copy_files.h"

#include "boot/files/copy_stream.h"
#include "boot/files/files.h"
#include "boot/files/texts.h"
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

namespace {

class TreeCopy {
 public:
  /// A damaged volume may have a folder that holds itself.
  Error copyFolder(i_dir& from, rio_dir& to, unsigned levelsLeft, Common::WStringView leftOut = {}) {
    if (levelsLeft == 0) return FileCorrupt();
    const auto entry = from.list();
    if (!entry) return from.takeError();
    for (; !entry->hasError(); entry->next()) {
      const Common::WString name = entry->name();
      Error error;
      if (entry->type() == EntryKind::file && !wstringEqualsNoCase(name, leftOut)) {
        error = copyFileInto(from, name.c_str(), to, name.c_str());
        hasCopied |= error.ok();
      } else if (entry->type() == EntryKind::directory && name != u"." && name != u"..") {
        error = copySubfolder(from, name, to, levelsLeft - 1);
      }
      if (error.failed()) return error;
    }
    return entry->error().code() == Common::ErrorCode::fileEnd ? Error() : entry->takeError();
  }

  bool hasCopied = false;

 private:
  Error copySubfolder(i_dir& from, const Common::WString& name, rio_dir& to, unsigned levelsLeft) {
    const auto source = from.openDir(name.c_str());
    if (!source) return from.takeError();
    const auto target = openOrMakeSubdirectory(to, name.c_str());
    return target ? copyFolder(*source, *target, levelsLeft) : FileCannotCreate().setCause(to.takeError());
  }
};

}  // namespace

Repair copyTreeInto(i_dir& from, rio_dir& to, Common::WStringView leftOut) {
  constexpr unsigned deepestTree = 64;
  TreeCopy copy;
  const Error error = copy.copyFolder(from, to, deepestTree, leftOut);
  return {error, copy.hasCopied};
}

}  // namespace kel

Error copyDirectoryTree(i_dir& from, rio_dir& to, unsigned flags, bool& cancelled) {
  const Error error = flags == 0 ? kel::copyTreeInto(from, to).error : Error(FileNotSupported());
  cancelled = error.find(Common::ErrorCode::fileCancelled).failed();
  return error;
}
