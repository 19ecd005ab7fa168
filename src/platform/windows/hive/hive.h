// A hive file, opened for its keys.
#pragma once

#include <hivex.h>

#include <cstddef>
#include <functional>
#include <memory>
#include <vector>

#include "common/threads.h"
#include "platform/windows/directory.h"

namespace Fdisk {

/// A private copy in memory, read and edited by libhivex. A change is written beside the old contents and takes their
/// place at once: whatever fails, a volume without room included, the file is as before. A hive that wasn't closed
/// reads as its logs finish it; the file gets that only with the first change.
class Hive {
 public:
  /// Null, with the reason in the error, for what is no hive, and for writing also one that can't be changed safely.
  /// While it is open for writing, nobody else of this program opens it so.
  static std::shared_ptr<Hive> open(i_dir& directory, const char16_t* path, bool readOnly, Common::Error& error);
  /// The bytes of a hive that has nothing but a root key.
  static std::vector<std::byte> makeEmpty();

  hive_h* handle() const { return handle_.get(); }
  /// Rises with every change of the copy, which may move its values.
  std::uint64_t edition() const { return edition_; }
  /// Changes the copy, then the file. The edit answers false where the library fails. After a failure the hive reads as
  /// before the change, and nothing more can be changed.
  [[nodiscard]] Common::Error change(const std::function<bool(hive_h*)>& edit);
  /// The changes that the function makes reach the file at its end, all or none.
  [[nodiscard]] Common::Error writeTogether(const std::function<void()>& changes);

  /// Held by whoever uses the handle.
  Common::CriticalSection lock;
  Common::Error lastError;

 private:
  Common::Error load(i_dir& directory, const char16_t* path, bool readOnly);
  Common::Error openCopy(const std::vector<std::byte>& hive);
  Common::Error readCopy(std::vector<std::byte>& out) const;
  Common::Error save();
  Common::Error giveUp(Common::Error failure);
  Common::Error store(const std::vector<std::byte>& changed);
  Common::Error replaceFile(const std::vector<std::byte>& changed);

  struct CloseHandle {
    void operator()(hive_h* handle) const { hivex_close(handle); }
  };
  std::unique_ptr<hive_h, CloseHandle> handle_;
  std::unique_ptr<rio_dir> folder_;
  std::unique_ptr<rio_file> file_;   // null when it is only read
  Common::WString name_;             // in the folder
  std::vector<std::byte> contents_;  // as the logs finish them; empty when it is only read
  std::uint64_t edition_ = 0;
  bool isGathering_ = false;
  bool isEdited_ = false;
  Common::Error failure_;  // of the first change that couldn't be written back
};

}  // namespace Fdisk
