// A volume that the kernel has mounted for this program alone.
#pragma once

#include <memory>
#include <string>

#include "platform/linux/unique_fd.h"
#include "platform/linux/voltrax.h"

namespace vx {

/// It stands in no folder, runs no program and opens no device. It goes through a loop device, which works for images
/// too, and while the partition is locked. Should the program die, the kernel takes both away.
class PrivateMount {
 public:
  /// Mounting alone changes the volume. The type is the kernel's name for it.
  [[nodiscard]] static Common::Error create(VxDrive& drive, std::uint64_t first, std::uint64_t count, const char* type,
                                            std::unique_ptr<PrivateMount>& out);
  /// Files of the volume are to be closed by then.
  ~PrivateMount();

  /// Of its root, for this process.
  std::string path() const;

 private:
  explicit PrivateMount(VxDrive& drive);
  int attachLoop(std::uint64_t first, std::uint64_t count);
  int mount(const char* type);

  const VxDriveHandle drive_;
  UniqueFd disk_, loop_, root_;
  std::string loopPath_;
  bool isAdmitted_ = false;  // at the disk's gate
};

}  // namespace vx
