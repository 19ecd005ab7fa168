#include "platform/linux/disks/private_mount.h"

#include <fcntl.h>
#include <linux/loop.h>
#include <sys/ioctl.h>
#include <sys/mount.h>

#include <cerrno>

#include "platform/linux/disks/drive.h"

namespace vx {

PrivateMount::PrivateMount(VxDrive& drive) : drive_(drive.shared_from_this()) {}

Common::Error PrivateMount::create(VxDrive& drive, std::uint64_t first, std::uint64_t count, const char* type,
                                   std::unique_ptr<PrivateMount>& out) {
  std::unique_ptr<PrivateMount> made(new PrivateMount(drive));
  // The kernel lets a loop device write where it has mounted something, such as a partition that the table has lost.
  int error = drive.checkUnused(first, count);
  if (error == 0 && !(made->isAdmitted_ = drive.writes.admit(WriteGate::mount))) error = EBUSY;
  if (error == 0) error = made->attachLoop(first, count);
  if (error == 0) error = made->mount(type);
  if (error) return drive.failure(error);
  out = std::move(made);
  return {};
}

PrivateMount::~PrivateMount() {
  root_.reset();
  if (loop_.isOpen()) fsync(loop_.get());
  if (isAdmitted_) drive_->writes.dismiss(WriteGate::mount);
  drive_->forget();
}

std::string PrivateMount::path() const { return "/proc/self/fd/" + std::to_string(root_.get()); }

int PrivateMount::attachLoop(std::uint64_t first, std::uint64_t count) {
  disk_.reset(open(drive_->source->path().c_str(), O_RDWR | O_CLOEXEC));
  if (!disk_.isOpen()) return errno;
  // A real disk is read and written past the kernel's cache of it, which may be older than the disk therefore.
  const bool isDevice = drive_->source->memoryAlignment() > 1;
  if (isDevice && ioctl(disk_.get(), BLKFLSBUF, 0) != 0) return errno;
  const UniqueFd control(open("/dev/loop-control", O_RDWR | O_CLOEXEC));
  if (!control.isOpen()) return errno;

  loop_config config{};
  config.fd = static_cast<std::uint32_t>(disk_.get());
  config.block_size = drive_->sectorSize();
  config.info.lo_offset = first * drive_->sectorSize();
  config.info.lo_sizelimit = count * drive_->sectorSize();
  config.info.lo_flags = LO_FLAGS_AUTOCLEAR | (isDevice ? LO_FLAGS_DIRECT_IO : 0);

  // Another program may take a free device first.
  constexpr int attempts = 20;
  for (int attempt = 0; attempt < attempts; ++attempt) {
    const int number = ioctl(control.get(), LOOP_CTL_GET_FREE);
    if (number < 0) return errno;
    loopPath_ = "/dev/loop" + std::to_string(number);
    UniqueFd loop(open(loopPath_.c_str(), O_RDWR | O_CLOEXEC));
    if (loop.isOpen() && ioctl(loop.get(), LOOP_CONFIGURE, &config) == 0) {
      loop_ = std::move(loop);
      return 0;
    }
    if (errno != EBUSY && errno != ENXIO) return errno;
  }
  return EBUSY;
}

int PrivateMount::mount(const char* type) {
  const UniqueFd context(fsopen(type, FSOPEN_CLOEXEC));
  if (!context.isOpen() || fsconfig(context.get(), FSCONFIG_SET_STRING, "source", loopPath_.c_str(), 0) != 0 ||
      // A volume may ask for a panic at its first error, and would get it.
      fsconfig(context.get(), FSCONFIG_SET_STRING, "errors", "remount-ro", 0) != 0 ||
      fsconfig(context.get(), FSCONFIG_CMD_CREATE, nullptr, nullptr, 0) != 0) {
    return errno;
  }
  root_.reset(fsmount(context.get(), FSMOUNT_CLOEXEC,
                      MOUNT_ATTR_NODEV | MOUNT_ATTR_NOSUID | MOUNT_ATTR_NOEXEC | MOUNT_ATTR_NOATIME));
  return root_.isOpen() ? 0 : errno;
}

}  // namespace vx
