// File systems made by the tools that users make them with.
#pragma once

#include <string>

#include "support/disk_image.h"

/// An image with a file system instead of partitions.
class Volume : public DiskImage {
 public:
  /// An empty one. Its sectors take no room until they are written.
  explicit Volume(std::uint64_t bytes, std::uint32_t sectorSize = 512) : DiskImage(bytes / sectorSize, sectorSize) {}
  /// Made by the command, as run() does it. Each NTFS volume has a serial number of its own.
  Volume(const std::string& command, std::uint64_t bytes, std::uint32_t sectorSize);

  /// Runs a tool on the image, whose path stands for "{}" or, without it, behind the command, and answers what it
  /// printed. Throws when the tool fails.
  std::string run(const std::string& command) const;

  std::uint64_t sectors() const { return lastSector() + 1; }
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
