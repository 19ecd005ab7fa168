// The files of a partition by Linux's paths. Links are followed, and never out of the partition.
#pragma once

#include <optional>

#include "boot/views/views.h"

namespace kel {

class PartitionRoot {
 public:
  enum Purpose { forReading, forChanges };
  explicit PartitionRoot(PartitionPtr partition, Purpose purpose = forReading)
      : partition_(std::move(partition)), purpose_(purpose) {}

  /// Opens the file system once. Throws DetectionError::unsupported when it can't be opened.
  rio_dir& mount();

 private:
  PartitionPtr partition_;
  Purpose purpose_;
  std::shared_ptr<rio_dir> root_;
};

/// The entry that a path leads to. It is no link.
struct ResolvedPath {
  std::unique_ptr<rio_dir> directory;
  Common::WString name;
  std::uint32_t kind = 0;  // one of EntryKind
};
/// Nothing for a path that leads nowhere, to the root itself, or round in a circle.
std::optional<ResolvedPath> resolveEntry(i_dir& root, Common::WStringView path);
/// Why the path can't be followed to its end, if it is for a folder that can't be read.
Common::Error findUnreadFolder(i_dir& root, Common::WStringView path);

/// Whether there is an entry of that path. If it is a link itself, it counts wherever it leads: to a folder of a
/// running system, for instance.
bool holdsEntry(i_dir& root, Common::WStringView path);

/// Null unless the path leads to a plain file. The file outlives both folders. Without a leading separator the path
/// begins at the start, a folder of the root's volume.
std::unique_ptr<ri_file> resolvePath(i_dir& root, i_dir* start, Common::WStringView path);
inline std::unique_ptr<ri_file> resolvePath(i_dir& root, Common::WStringView path) {
  return resolvePath(root, &root, path);
}
std::unique_ptr<ri_file> openPartitionPath(PartitionRoot& root, const std::string& path);
/// Looks in the folders where GRUB keeps its files. The path stays as it is when the file is in none.
std::unique_ptr<ri_file> findGrubFile(PartitionRoot& root, const std::string& name, std::string& path);

/// A menu of GRUB, under one of its usual names.
bool findConfigFile(i_dir& root, Common::WString& name);
/// Where there may be one, in a folder that can't be read.
bool findUnreadConfigFile(i_dir& root, Common::WString& name);
std::unique_ptr<ri_file> openConfigFile(PartitionRoot& root, std::string& path);

bool holdsPath(const PartitionPtr& partition, const std::string& path);
/// Whether GRUB can read its file system, and we can't.
bool mayHoldUnreadFiles(const PartitionPtr& partition);
/// The same of the file system that begins at this sector.
bool isReadByGrub(Fdisk::SimpleDisk& sectors, std::uint64_t first, std::uint64_t count);
/// All of a file of no more than largestBootFile bytes. Throws its error.
std::string readContents(ri_file& file);
/// Nothing when it is missing or can't be read.
std::optional<std::string> readPartitionPath(const PartitionPtr& partition, const std::string& path);

}  // namespace kel
