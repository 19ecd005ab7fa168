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

  /// Makes the kernel see the partitions of a table that was written past it.
  void readTable() const;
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

/// A device's ext4 file system, mounted in a folder of its own while the object lives.
class MountedFolder {
 public:
  explicit MountedFolder(const std::string& device);
  ~MountedFolder();
  MountedFolder(const MountedFolder&) = delete;
  MountedFolder& operator=(const MountedFolder&) = delete;

  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

#define SKIP_WITHOUT_LOOP_DEVICES() \
  if (!LoopDevice::isPossible()) GTEST_SKIP() << "loop devices take root's rights"
