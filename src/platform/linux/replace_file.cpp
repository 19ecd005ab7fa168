#include "platform/linux/replace_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "common/error_codes.h"
#include "platform/linux/unique_fd.h"
#include "platform/linux/win32_file.h"

Common::Error replaceFile(const std::string& path, std::span<const std::byte> contents) {
  constexpr std::uint32_t failed = Common::ErrorCode::fileWriteFailed;
  const std::string unfinished = path + ".new";
  UniqueFd descriptor(open(unfinished.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (!descriptor.isOpen()) return hostFileError(errno, failed);
  win32_file file(std::move(descriptor));
  file.writeAll(contents.data(), contents.size());
  file.flush();
  Common::Error error = file.takeError();
  if (error.ok() && std::rename(unfinished.c_str(), path.c_str()) != 0) error = hostFileError(errno, failed);
  if (error.failed()) {
    unlink(unfinished.c_str());
    return error;
  }
  // The new name is on the disk only with its folder.
  const std::string folder = std::filesystem::path(path).parent_path();
  fsync(UniqueFd(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)).get());
  return {};
}
