// Disk images: the file's bytes through the page cache, with the faults that a test brings.

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "platform/linux/disks/disk_source.h"
#include "platform/linux/disks/faults.h"
#include "platform/linux/voltrax.h"

namespace vx {
namespace {

// Each open, read, write and sync first asks the fault plan for an outcome, and goes on to
// DiskSource only if that allows it. The plan is told sectors, while DiskSource works in bytes.
class DiskImage final : public DiskSource {
 public:
  DiskImage(const std::string& path, std::uint32_t sectorSize, std::shared_ptr<FaultPlan> faults)
      : DiskSource(path), sectorSize_(sectorSize), faults_(std::move(faults)) {}

  int open() {
    const FaultPlan::Outcome outcome = faults_->next(Access::open);
    return outcome.error ? outcome.error : DiskSource::open(0);
  }

  int describe(VxDriveInfo& info) const override {
    struct stat status {};
    // The file itself still answers after the plan has declared the disk gone, so the plan is
    // asked first.
    if (faults_->isGone()) return ENODEV;
    if (fstat(reader_.get(), &status) != 0) return errno;
    info.sectorSize = info.physicalSectorSize = sectorSize_;
    // Rounds down: 1300 bytes in sectors of 512 count as 2 sectors.
    info.sectorCount = static_cast<std::uint64_t>(status.st_size) / sectorSize_;
    info.isReadOnly = access(path().c_str(), W_OK) != 0;
    // The shift is done before the XOR: device 1 and inode 5 give 2^40 + 5. The path plays no
    // part.
    info.identity = std::uint64_t{status.st_dev} << 40 ^ status.st_ino;
    return 0;
  }

  int read(std::uint64_t offset, std::byte* data, std::size_t size) override {
    const FaultPlan::Outcome outcome = faults_->next(Access::read, offset / sectorSize_, size / sectorSize_);
    return outcome.error ? outcome.error : DiskSource::read(offset, data, size);
  }

  int write(std::uint64_t offset, const std::byte* data, std::size_t size) override {
    const FaultPlan::Outcome outcome = faults_->next(Access::write, offset / sectorSize_, size / sectorSize_);
    // A lost write without an error answers 0 though the file stays unchanged, so the caller takes
    // it for done.
    return outcome.error || outcome.lost ? outcome.error : DiskSource::write(offset, data, size);
  }

  int sync() override {
    const FaultPlan::Outcome outcome = faults_->next(Access::sync);
    // A device that is gone has told so by its writes: they wait until they are on the disk.
    return outcome.error && !faults_->isGone() ? outcome.error : DiskSource::sync();
  }

  std::uint64_t nextData(std::uint64_t offset) const override {
    // This moves the descriptor's position, which doesn't disturb reads: pread brings its own
    // offset.
    const off_t data = lseek(reader_.get(), static_cast<off_t>(offset), SEEK_DATA);
    if (data >= 0) return static_cast<std::uint64_t>(data);
    // After any other failure the offset itself is the careful answer, as data may begin right
    // there.
    return errno == ENXIO ? ~std::uint64_t{0} : offset;  // ENXIO: nothing but a hole up to the end
  }

  // The partition's number is ignored: the whole file's modification time, in nanoseconds, serves
  // for all of them.
  std::uint64_t writeStamp(std::uint32_t) const override {
    struct stat status {};
    fstat(reader_.get(), &status);
    return static_cast<std::uint64_t>(status.st_mtim.tv_sec) * 1'000'000'000 +
           static_cast<std::uint64_t>(status.st_mtim.tv_nsec);
  }

 private:
  // A divisor for offsets and the file's size, so it must not be 0.
  const std::uint32_t sectorSize_;
  const std::shared_ptr<FaultPlan> faults_;
};

}  // namespace

// The plan must not be null, since open asks it at once. On an error out stays as it was.
int openDiskImage(const std::string& path, std::uint32_t sectorSize, std::shared_ptr<FaultPlan> faults,
                  std::unique_ptr<DiskSource>& out) {
  auto image = std::make_unique<DiskImage>(path, sectorSize, std::move(faults));
  const int error = image->open();
  if (error == 0) out = std::move(image);
  return error;
}

}  // namespace vx
