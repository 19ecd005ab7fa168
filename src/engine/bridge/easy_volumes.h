// Shows what the partitioning core finds on dynamic disks as holders of the engine's: a pseudo-disk for each group.
#pragma once

#include <span>
#include <vector>

#include "engine/bridge/volume_record.h"
#include "engine/model/volume_extent.h"
#include "fdisk/core/computer.h"
#include "resizer/partition_descriptor.h"

class lu_computer;
class plain_computer;
class stddisk;

namespace Fdisk::Old {

/// By disk, then by place.
bool extentLess(const VolumeExtent& one, const VolumeExtent& other);

/// Whether a GPT partition gets a holder of its own there.
bool isPresentableGptPartition(const GptLocation& location);

/// Takes from an MBR partition with the volume's sectors what systems start it by.
class LdmOnMbrSpecificExtractor : public LocationVisitor {
 public:
  explicit LdmOnMbrSpecificExtractor(resizer::PartitionDescriptor& descriptor) : descriptor_(descriptor) {}
  void visitMbr(MbrLocation& location) override;

 private:
  resizer::PartitionDescriptor& descriptor_;
};

class UnderlyingLocationFillGuid : public LocationVisitor {
 public:
  void visitGpt(GptLocation& location) override { guid = location.getPartitionGuid(); }
  Common::Guid guid;
};

/// Puts what it visits into the saved list of the group's pseudo-disk. A holder that stands for it there keeps its ids.
class PortionFillGuid : public LocationVisitor {
 public:
  /// An id of 0 asks for a new one.
  explicit PortionFillGuid(stddisk& group, std::uint32_t holderId = 0) : group_(group), holderId_(holderId) {}
  void visitGpt(GptLocation& location) override;
  void visitLdm(LdmLocation& location) override;

 private:
  void addEasyVolume(const resizer::PartitionDescriptor& descriptor, const Common::Guid& underlying,
                     std::vector<VolumeExtent> extents, std::uint32_t index, const VolumeRecord* record);

  stddisk& group_;
  std::uint32_t holderId_;
};

void fillPortion(const PSPortion& portion, stddisk& group);

}  // namespace Fdisk::Old

/// Comes after the disks were read, and lets the core read them. A volume that can't be shown is left out.
void detectEasyVolumes(plain_computer& computer);
/// The GUID of the disk group that a pseudo-disk stands for; zero for other disks.
Common::Guid groupOfDisk(const stddisk& disk);
