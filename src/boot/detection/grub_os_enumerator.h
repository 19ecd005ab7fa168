// The Linux systems that the menu of a loader starts.
#pragma once

#include "boot/detection/os_info.h"
#include "boot/detection/partition_set.h"
#include "boot/grub/grub_loader.h"

namespace kel {

class GrubOsEnumerator {
 public:
  static std::shared_ptr<GrubOsEnumerator> create(LoaderPtr loader, PartitionSetPtr partitions) {
    return std::make_shared<GrubOsEnumerator>(std::move(loader), std::move(partitions));
  }
  GrubOsEnumerator(LoaderPtr loader, PartitionSetPtr partitions)
      : loader_(std::move(loader)), partitions_(std::move(partitions)) {}

  /// One for each entry whose root is found; where none is, one for each root of the set. A menu that can't be read is
  /// traced, and has none.
  IteratorPtr<os_info> enumerate() const;

 private:
  LoaderPtr loader_;
  PartitionSetPtr partitions_;
};

/// By the value of "root=". Empty when the set has none of that name.
PartitionPtr findRootPartition(PartitionSet& partitions, const std::string& root);

}  // namespace kel
