// Visits partitions until a visitor has what it looks for.
#pragma once

#include "boot/views/views.h"

namespace kel {

enum class Walk : std::uint32_t { goOn = 0, stop = 1 };

class PartitionVisitor {
 public:
  virtual ~PartitionVisitor() = default;

  virtual Walk visit(const PartitionPtr& partition) = 0;
  virtual Common::Error result() const { return result_; }

 protected:
  Common::Error result_;
};

/// Its result is DetectionError::notFound until it accepts a partition.
class FindPartitionFunctor : public PartitionVisitor {
 public:
  Walk visit(const PartitionPtr& partition) override;
  virtual Walk onFound(const PartitionPtr& partition) = 0;

 protected:
  FindPartitionFunctor();

 private:
  virtual bool accepts(const partition_info& partition) const = 0;
};

class FindEfiSystemPartitionFunctor : public FindPartitionFunctor {
 private:
  bool accepts(const partition_info& partition) const override;
};

/// On MBR disks only.
class FindActiveFatOrNtfsPartition : public FindPartitionFunctor {
 public:
  explicit FindActiveFatOrNtfsPartition(bool onFirstBiosDiskOnly) : onFirstBiosDiskOnly_(onFirstBiosDiskOnly) {}

 private:
  bool accepts(const partition_info& partition) const override;

  bool onFirstBiosDiskOnly_;
};

class FindBiosBootPartitionFunctor : public FindPartitionFunctor {
 private:
  bool accepts(const partition_info& partition) const override;
};

/// FAT, and marked as one by its type.
bool isEfiSystemPartition(const partition_info& partition);

// A walk fails only when a view or an iterator is missing. What was found, the visitor tells.
Common::Error visitDiskPartitions(const DiskPtr& disk, PartitionVisitor& visitor);
Common::Error visitComputerPartitions(const ComputerPtr& computer, PartitionVisitor& visitor);
Common::Error visitWorkspacePartitions(const WorkspacePtr& workspace, PartitionVisitor& visitor);

Common::Error walkDiskPartitions(const DiskPtr& disk, PartitionVisitor& visitor, Walk& status);
Common::Error walkComputerPartitions(const ComputerPtr& computer, PartitionVisitor& visitor, Walk& status);

}  // namespace kel
