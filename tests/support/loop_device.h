// Disks of the kernel made of files, for the few tests that need real ones.
#pragma once

#include <string>

#include "support/disk_image.h"

/// A file as a disk of the kernel, with the partitions of its table. Both go with the object. Takes root's rights.
class LoopDevice {
 public:
  /// The table is given as sfdisk reads it; none leaves the disk empty.
  explicit LoopDevice(std::uint64_t bytes, const std::string& table = {}, std::uint32_t sectorSize = 512);

  /// "/dev/loop7", or of a partition "/dev/loop7p1".
  const std::string& path() const { return device_.path; }
  std::string partition(int number) const { return path() + "p" + std::to_string(number); }

  /// Takes the disk away. Its name may be another's from then on.
  void detach() { device_.detach(); }

  static bool isPossible();

 private:
  struct Attachment {
    explicit Attachment(const DiskImage& file);
    ~Attachment() { detach(); }
    Attachment(const Attachment&) = delete;
    Attachment& operator=(const Attachment&) = delete;
    void detach();
    std::string path;
  };

  DiskImage file_;
  Attachment device_;
};

#define SKIP_WITHOUT_LOOP_DEVICES() \
  if (!LoopDevice::isPossible()) GTEST_SKIP() << "loop devices take root's rights"
