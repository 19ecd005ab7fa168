// Asks a volume which files have its sectors.
#pragma once

#include <map>
#include <memory>

#include "resizer/file_place.h"
#include "resizer/partition_info.h"

namespace resizer {

class FSProcessor;

/// Keeps what it reads of the volume's records: they take long to read, and mostly many places are asked for.
class FileFinder {
 public:
  /// Of the file system that the record names.
  explicit FileFinder(const GenericPartitionInfo& partition);
  ~FileFinder();

  /// What lies at that sector, counted from the volume's start. What can't be read there is taken for free. Nothing for
  /// a file system that doesn't tell.
  std::optional<FilePlace> findAt(std::uint64_t sector);
  /// When the volume was last written to, in seconds since 1970. Nothing for one that may not have noted it.
  std::optional<std::uint64_t> findLastWrite();

 private:
  std::unique_ptr<FSProcessor> volume_;  // null when it can't be read
  std::map<std::uint64_t, std::optional<FilePlace>> known_;
  bool askedForLastWrite_ = false;  // a long journal that can't be used would be read for each place
  std::optional<std::uint64_t> lastWrite_;
};

}  // namespace resizer
