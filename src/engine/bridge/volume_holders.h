// What the engine's pseudo-disks of dynamic disk groups hold: volumes, the other partitions of the group's GPT disks,
// and the free space.
#pragma once

#include "engine/model/partition_holder.h"
#include "resizer/partition_descriptor.h"

namespace Fdisk {
class LdmLocation;
}

namespace Fdisk::Old {

class LdmHolder final : public holder_easy_vol {
 public:
  /// The underlying GUID is that of the GPT partition in which the volume lies, if there is one.
  LdmHolder(stddisk* group, std::vector<VolumeExtent> extents, std::uint64_t sectors,
            resizer::PartitionDescriptor descriptor, vol_handler* handler, const Common::Guid& underlying);

  const Common::Guid* getUnderlyingGuid() const override { return underlying_.isZero() ? nullptr : &underlying_; }
  std::uint8_t getTypeByte() const override { return 7; }
  bool isActive() const override { return descriptor_.isActive; }
  bool isPrimary() const override { return descriptor_.isPrimary; }
  bool givesUpHandler() const override { return true; }
  const resizer::PartitionDescriptor& descriptor() const { return descriptor_; }
  /// What it gives back to the free space. One that is only planned has no places of its own yet.
  std::span<const VolumeExtent> room() const { return plannedRoom_.empty() ? getExtents() : plannedRoom_; }
  void setPlannedRoom(std::vector<VolumeExtent> taken) { plannedRoom_ = std::move(taken); }
  void describe(BackupPartitionDescription& description) const override;
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;

  /// Null leaves the handler: the system has none to give. Only detachVolumeHandler drops it.
  void setVolumeHandler(vol_handler* handler) override;
  void detachVolumeHandler() override { holder::setVolumeHandler(nullptr); }
  [[nodiscard]] Common::Error attachVolume(bool direct, vol_handler* handler, std::uint8_t letter) override;
  /// Its room goes back to the group. A change that is written deletes the volume first.
  [[nodiscard]] Common::Error removeSelf(std::uint32_t flags, RemovedHolderRecord* record = nullptr) override;
  /// On the disks, at once.
  [[nodiscard]] Common::Error deleteVolumeNow() const;

 private:
  resizer::PartitionDescriptor descriptor_;
  Common::Guid underlying_;
  std::vector<VolumeExtent> plannedRoom_;
};

/// A GPT partition of a dynamic disk that holds no dynamic volumes. It is shown, and stays as it is.
class GptHolder final : public holder_easy_vol {
 public:
  GptHolder(stddisk* group, const VolumeExtent& extent, const Common::Guid& unique, std::uint32_t index,
            vol_handler* handler, const Common::Guid& type);

  const Common::Guid* getGptTypeGuid() const override { return type_.isZero() ? nullptr : &type_; }
  std::uint8_t getTypeByte() const override { return typeByte_; }
  bool isPrimary() const override { return true; }
  void describe(BackupPartitionDescription& description) const override;
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;

  void setVolumeHandler(vol_handler* handler) override;
  void detachVolumeHandler() override { holder::setVolumeHandler(nullptr); }
  [[nodiscard]] Common::Error removeSelf(std::uint32_t flags, RemovedHolderRecord* record = nullptr) override;

 private:
  Common::Guid type_;
  std::uint8_t typeByte_ = 0;
};

/// The free space of a disk group, in as many pieces as there are.
class LdmFreeSpace final : public holder {
 public:
  enum Mode : std::uint32_t { take = 0, giveBack = 1 };

  LdmFreeSpace(stddisk* group, const Common::Guid& groupGuid, std::vector<VolumeExtent> extents);

  /// The group's.
  const Common::Guid* getGuid() const override { return &group_; }
  std::span<const VolumeExtent> getExtents() const override { return extents_; }
  bool givesUpHandler() const override { return true; }
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;

  /// Makes the free space of a group's list what it is once the volume takes its room there, or no longer does. Answers
  /// what it took.
  static std::vector<VolumeExtent> adjust(HolderList& list, const holder& volume, Mode mode);
  /// Adds what the partitioning core has found free on one disk.
  static void mergeLocation(stddisk& group, const LdmLocation& location);

 private:
  Common::Guid group_;
  std::vector<VolumeExtent> extents_;
};

}  // namespace Fdisk::Old
