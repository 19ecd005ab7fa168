// The files of a volume as tests like to see them: UTF-8 paths, contents as strings, errors as codes.
#pragma once

#include <map>
#include <string>

#include "fsdrivers/driver_factory.h"

/// From each path, such as "/a/b", to "d" for a directory, "f" and a file's contents, "l" and a link's target, or "o".
using FileTree = std::map<std::string, std::string>;

/// Of a folder of the host.
FileTree treeOfFolder(const std::string& folder);
/// Empty when they are the same, else the first paths that differ.
std::string differences(const FileTree& expected, const FileTree& found);
/// Different for each seed, and at each place.
std::string noise(std::size_t size, unsigned seed = 1);

/// What changes answers 0 or the code of its error. What only reads throws a VolumeError.
class MountedVolume {
 public:
  struct VolumeError : std::runtime_error {
    explicit VolumeError(const Common::Error& error);
    std::uint32_t code;
  };

  explicit MountedVolume(const VolumeSource& source);
  explicit MountedVolume(Fdisk::SimpleDisk& whole) : MountedVolume(VolumeSource{whole, 0, whole.lastSector() + 1}) {}
  explicit MountedVolume(std::unique_ptr<rio_dir> root) : root_(std::move(root)) {}

  rio_dir& root() { return *root_; }
  std::string get(const std::string& path);
  FileTree tree(const std::string& directory = "");
  std::uint64_t freeBytes();

  /// A short write is "no space".
  std::uint32_t put(const std::string& path, std::string_view contents);
  std::uint32_t write(const std::string& path, std::uint64_t offset, std::string_view contents);
  std::uint32_t truncate(const std::string& path, std::uint64_t size);
  std::uint32_t mkdir(const std::string& path);
  std::uint32_t rmdir(const std::string& path);
  std::uint32_t rm(const std::string& path);
  std::uint32_t mv(const std::string& path, const std::string& newPath);
  std::uint32_t ln(const std::string& path, const std::string& newPath);
  std::uint32_t symlink(const std::string& target, const std::string& newPath);
  std::uint32_t sync();

 private:
  std::uint32_t outcome() { return root_->takeError().code(); }

  std::unique_ptr<rio_dir> root_;
};
