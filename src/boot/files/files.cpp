#include "boot/files/files.h"

#include "common/error_codes.h"
#include "platform/windows/replace_contents_request.h"
#include "platform/windows/rewrite_request.h"

namespace kel {
namespace {

using Common::Error;
using Common::WString;
namespace ErrorCode = Common::ErrorCode;

constexpr char16_t temporaryEnding[] = u".salvadex";

Error writeNewFile(rio_dir& directory, const WString& name, const FileWriter& write) {
  directory.removeFile(name.c_str());  // it may be a link, to anything
  const auto file = directory.create(name.c_str());
  if (!file) return directory.error();
  if (Error error = write(*file); error.failed()) return error;
  file->flush();
  return file->takeError();
}

FileWriter writerOf(std::string_view contents) {
  return [contents](o_file& file) {
    file.writeAll(contents.data(), contents.size());
    return file.takeError();
  };
}

Error rename(rio_dir& directory, const WString& from, const WString& to) {
  directory.rename(from.c_str(), to.c_str());
  return directory.error();
}

/// In one step where the file system can. Elsewhere the old file steps aside, and comes back if the new one can't
/// follow.
Error renameOver(rio_dir& directory, const WString& from, const WString& to) {
  Error error = rename(directory, from, to);
  if (error.code() != ErrorCode::fileExists && error.code() != ErrorCode::fileNameTaken) return error;
  const WString aside = to + u".salvadex-old";
  directory.removeFile(aside.c_str());
  if (error = rename(directory, to, aside); error.failed()) return error;
  error = rename(directory, from, to);
  if (error.failed()) {
    std::ignore = rename(directory, aside, to);
  } else {
    directory.removeFile(aside.c_str());
  }
  return error;
}

/// In one step, as the drivers of Windows' volumes can.
Error rewriteFile(rio_dir& directory, const char16_t* name, std::string_view contents) {
  const auto file = directory.openReadWrite(name);
  if (!file) return directory.error();
  RewriteRequest request;
  request.contents = std::as_bytes(std::span(contents));
  file->control(request);
  file->flush();
  return file->takeError();
}

}  // namespace

std::unique_ptr<rio_dir> openSubdirectory(i_dir& directory, const char16_t* name) {
  const auto entry = directory.findByName(name);
  return entry && !entry->hasError() && entry->type() == EntryKind::directory ? directory.openDir(name) : nullptr;
}

bool canOpenFile(i_dir& directory, const char16_t* name) {
  const auto file = directory.openRead(name, true);
  return file && !file->hasError();
}

std::uint64_t getFileSize(i_dir& directory, const char16_t* name) {
  const auto file = directory.openRead(name, true);
  const std::uint64_t size = file ? file->getSize() : 0;
  return file && !file->hasError() ? size : 0;
}

Error readFile(i_dir& directory, const char16_t* name, std::uint64_t largest, std::string& out) {
  out.clear();
  const auto file = directory.openRead(name, true);
  if (!file) return directory.error();
  const std::uint64_t size = file->getSize();
  if (size > largest) return Common::ErrorRecord::create(ErrorCode::fileCorrupt);
  std::string contents(size, '\0');
  file->readAll(contents.data(), contents.size());
  if (!file->hasError()) out = std::move(contents);
  return file->takeError();
}

std::string readWholeFile(i_dir& directory, const char16_t* name) {
  constexpr std::uint64_t largest = 1'000'000;
  std::string contents;
  std::ignore = readFile(directory, name, largest, contents);
  return contents;
}

Error replaceFileIn(rio_dir& directory, const char16_t* name, std::string_view contents) {
  return replaceFileIn(directory, name, writerOf(contents));
}

Error replaceFileIn(rio_dir& directory, const char16_t* name, const FileWriter& write) {
  WString storedName = name;
  std::uint32_t attributes = FileAttribute::unknown;
  if (const auto entry = directory.findByName(name); entry && !entry->hasError()) {
    attributes = entry->attributes();
    if (storedName.find_first_of(u"/\\") == WString::npos) storedName = entry->name();  // with its own letter case
  }
  const auto setAttributes = [&](std::uint32_t value) {
    // Not every mounted volume has them, and a system starts without.
    if (attributes != FileAttribute::unknown) directory.setAttributes(storedName.c_str(), value);
  };

  const WString temporary = storedName + temporaryEnding;
  Error error = writeNewFile(directory, temporary, write);
  if (error.ok()) {
    setAttributes(0);  // a read-only file can't be replaced
    error = renameOver(directory, temporary, storedName);
    setAttributes(attributes);
  }
  if (error.failed()) directory.removeFile(temporary.c_str());
  return error;
}

Error replaceContentsIn(rio_dir& directory, const char16_t* name, std::string_view contents) {
  const auto hasOwners = [&] {
    const auto entry = directory.findByName(name);
    return entry && entry->uid() != FileAttribute::unknown;
  };
  if (!hasOwners()) {
    const Error error = rewriteFile(directory, name, contents);
    return error.code() == ErrorCode::fileNotSupported ? replaceFileIn(directory, name, contents) : error;
  }

  ReplaceContentsRequest request;
  request.name = name;
  request.source = request.name + temporaryEnding;
  // The name goes to the disk first: contents without one would stop the check of the next start with a question.
  Error error = writeNewFile(directory, request.source, [&](o_file& file) {
    const Error unnamed = writeBack(directory);
    return unnamed.failed() ? unnamed : writerOf(contents)(file);
  });
  if (error.ok()) {
    directory.control(request);
    error = directory.takeError();
  }
  if (error.failed()) directory.removeFile(request.source.c_str());
  return error;
}

Error writeBack(rio_dir& root) {
  root.takeError();
  WriteBackRequest request;
  root.control(request);
  const Error error = root.takeError();
  return error.code() == ErrorCode::fileNotSupported ? Error() : error;
}

}  // namespace kel
