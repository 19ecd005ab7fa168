// File systems made by the tools that users make them with, in image files that go when the test ends.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "fdisk/simple_disk.h"

/// An image file as a disk. The file is the test's own and is removed with it.
class Volume : public Fdisk::SimpleDisk {
 public:
  /// An empty image. Its sectors take no room until they are written.
  explicit Volume(std::uint64_t bytes, std::uint32_t sectorSize = 512);
  Volume(const std::string& command, std::uint64_t bytes, std::uint32_t sectorSize) : Volume(bytes, sectorSize) {
    run(command);
  }
  ~Volume() override;
  Volume(const Volume&) = delete;
  Volume& operator=(const Volume&) = delete;

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  std::uint64_t nextWritten(std::uint64_t sector) override;

  /// Runs a tool on the image, whose path stands for "{}" or, without it, behind the command, and answers what it
  /// printed. Throws when the tool fails.
  std::string run(const std::string& command) const;

  const std::filesystem::path& path() const { return path_; }
  std::uint64_t sectors() const { return lastSector_ + 1; }

 private:
  std::filesystem::path path_;
  int file_ = -1;
};

/// Such as makeVolume("mkfs.ext4 -b 1024 -L name", 10 << 20).
inline Volume makeVolume(const std::string& command, std::uint64_t bytes, std::uint32_t sectorSize = 512) {
  return Volume(command, bytes, sectorSize);
}

/// Runs a shell command and answers what it printed. Throws when it fails.
std::string runTool(const std::string& command);

bool hasTool(const std::string& name);
#define SKIP_WITHOUT(tool) \
  if (!hasTool(tool)) GTEST_SKIP() << tool << " is not installed"
