// Which disks are being waited for: one that hangs tells nobody itself.
#pragma once

#include <string>

namespace vx {

/// Lives as long as an access to the disk. The path must do so too.
class DiskAccess {
 public:
  explicit DiskAccess(const std::string& path);
  ~DiskAccess();
  DiskAccess(const DiskAccess&) = delete;
  DiskAccess& operator=(const DiskAccess&) = delete;

  /// The path of the one that began first; empty when there is none.
  static std::string oldest();

 private:
  const std::string& path_;
};

}  // namespace vx
