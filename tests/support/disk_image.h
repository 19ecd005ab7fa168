// Disk images that real tools partition and judge, while the code under test reads and writes them.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <span>
#include <string>
#include <vector>

#include "fdisk/simple_disk.h"

/// A sparse file in the temporary folder. It goes with the object.
class DiskImage : public Fdisk::SimpleDisk {
 public:
  explicit DiskImage(std::uint64_t sectors, std::uint32_t sectorSize = 512);
  ~DiskImage() override;
  DiskImage(const DiskImage&) = delete;
  DiskImage& operator=(const DiskImage&) = delete;

  const std::string& path() const { return path_; }
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  std::uint64_t nextWritten(std::uint64_t sector) override;

  std::vector<std::byte> sector(std::uint64_t number) const;
  void setSector(std::uint64_t number, std::span<const std::byte> bytes);

  /// Writes the whole of another image from a sector on. Its holes are left out.
  void put(const DiskImage& volume, std::uint64_t at) const;

  /// Partitions the disk by a script for sfdisk, which knows sectors of 512 bytes only.
  void sfdisk(const std::string& script);
  /// Partitions it by commands for parted, which count in sectors.
  void parted(const std::string& commands);

  /// What was changed since the last forgetWrites(), a sector each: a disk writes no less in one piece.
  struct Write {
    std::uint64_t sector;
    std::vector<std::byte> before, after;
  };
  const std::vector<Write>& writes() const { return writes_; }
  void forgetWrites() { writes_.clear(); }
  /// Puts the disk into the state after so many of the writes, as if the power had gone then.
  void cutAfter(std::size_t writes);

 private:
  std::string path_;
  int file_;
  std::vector<Write> writes_;
};

/// An image whose writes fail from the given one on, as after a power cut, but the program goes on.
class FailingDisk : public Fdisk::SimpleDisk {
 public:
  FailingDisk(DiskImage& image, int& writesLeft) : image_(image), writesLeft_(writesLeft) {
    sectorSize_ = image.sectorSize();
    lastSector_ = image.lastSector();
    geometry_ = image.geometry();
  }
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation == IoOp::Write && writesLeft_-- <= 0) return Common::ErrorRecord::createSystemStatus(29);
    return image_.io(operation, first, buffer, count);
  }

 private:
  DiskImage& image_;
  int& writesLeft_;
};

/// A partition as the tools list it.
struct ListedPartition {
  unsigned number;
  std::uint64_t first, count;

  auto operator<=>(const ListedPartition&) const = default;
};
std::ostream& operator<<(std::ostream& out, const ListedPartition& partition);

/// All entries of the disk's table by number, the extended partition among them.
std::vector<ListedPartition> listPartitions(const DiskImage& disk);
/// The same without extended partitions.
std::vector<ListedPartition> listDataPartitions(const DiskImage& disk);

/// The judge of tables: empty when fdisk finds nothing wrong with the disk's, else what it says. Its exit code tells
/// nothing.
std::string complaintsAbout(const DiskImage& disk);

/// Runs a command of the shell and gives back all it prints.
std::string outputOf(const std::string& command);
