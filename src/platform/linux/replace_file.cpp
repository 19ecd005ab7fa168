/*
 * Replaces a file by writing a second one beside it and renaming that over the first. The
 * constructor opens the new file, write() fills it and flush() puts it in place. The first error
 * is kept, and write() and flush() do nothing after it.
 */
#include "platform/linux/replace_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "common/error_codes.h"
#include "platform/linux/unique_fd.h"
#include "platform/linux/win32_file.h"

using Common::ErrorCode::fileWriteFailed;

FileReplacement::FileReplacement(std::string path) : path_(std::move(path)), unfinished_(path_ + ".new") {
  // Being in the same folder, it can be renamed in one step. O_TRUNC empties what an interrupted
  // run left there, and O_NOFOLLOW refuses a link.
  UniqueFd descriptor(open(unfinished_.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (descriptor.isOpen()) {
    file_ = std::make_unique<win32_file>(std::move(descriptor));
  } else {
    setError(hostFileError(errno, fileWriteFailed));
  }
}

FileReplacement::~FileReplacement() {
  // file_ is still set only if the file never reached its place.
  if (file_) unlink(unfinished_.c_str());
}

void FileReplacement::write(const void* buffer, std::size_t size, std::size_t& done) {
  done = 0;
  if (hasError() || !file_) return;
  file_->write(buffer, size, done);
  setError(file_->error());
}

void FileReplacement::flush() {
  if (hasError() || !file_) return;
  // This must come before the rename, or a crash could leave the final name on unfinished
  // contents.
  file_->flush();
  if (file_->hasError()) return setError(file_->error());
  if (std::rename(unfinished_.c_str(), path_.c_str()) != 0) return setError(hostFileError(errno, fileWriteFailed));
  file_.reset();
  // The new name is on the disk only with its folder.
  const std::string folder = std::filesystem::path(path_).parent_path();
  fsync(UniqueFd(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)).get());
}

Common::Error replaceFile(const std::string& path, std::span<const std::byte> contents) {
  FileReplacement file(path);
  file.writeAll(contents.data(), contents.size());
  file.flush();
  return file.takeError();
}
