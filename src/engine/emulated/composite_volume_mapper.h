// Changes to a volume in several pieces, from what is known of the changes to its disks.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/bridge/composite_volume.h"
#include "engine/emulated/emulation_source.h"

class CompositeVolumeMapper {
 public:
  virtual ~CompositeVolumeMapper() = default;
  /// Empty when the changes to one of the disks aren't noted.
  virtual void getTrackingId(std::string& id) = 0;
  /// Ascending, apart from each other, and counted from the start of the range.
  [[nodiscard]] virtual Common::Error getChangedExtents(const std::string& baseline, Fdisk::SectorExtent range,
                                                        std::vector<Fdisk::SectorExtent>& changed) = 0;
};

/// A tracking id has a line for each piece: its first sector, its length, and the id of its disk.
class CompositeVolumeMapperImpl final : public CompositeVolumeMapper {
 public:
  /// Replaces the mapper unless it fails. The layout and the source must outlive it.
  [[nodiscard]] static Common::Error create(const CompositeLayout& layout, EmulationSource& source,
                                            std::unique_ptr<CompositeVolumeMapper>& mapper);

  void getTrackingId(std::string& id) override;
  [[nodiscard]] Common::Error getChangedExtents(const std::string& baseline, Fdisk::SectorExtent range,
                                                std::vector<Fdisk::SectorExtent>& changed) override;

 private:
  CompositeVolumeMapperImpl(const CompositeLayout& layout, EmulationSource& source)
      : layout_(layout), source_(source) {}
  void mapBack(const CompositeLayout::Entry& piece, Fdisk::SectorExtent onDisk, Fdisk::SectorExtent range,
               std::vector<Fdisk::SectorExtent>& changed) const;

  const CompositeLayout& layout_;
  EmulationSource& source_;
};

/// Keeps empty pieces: there is always one more than separators.
std::vector<std::string> splitString(const std::string& text, char separator);
