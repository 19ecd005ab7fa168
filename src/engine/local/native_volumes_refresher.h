// Ties the volumes of the running system to the partitions of the model.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <vector>

#include "engine/model/computer.h"

/// Puts the model's numbers of the disks in place of the system's. A disk that the model lacks gets neither.
void nameDisksByModel(lu_computer& computer, std::span<VolumeExtent> extents);

/// One pass after the disks were read. Nothing that goes wrong ends it: what can't be asked has no volume.
class NativeVolumesRefresher {
 public:
  explicit NativeVolumesRefresher(plain_computer& computer) : computer_(computer) {}
  /// Answers whether anything changed.
  bool refresh();

 private:
  /// One that no holder has yet.
  struct NewVolumeItem {
    VolHandlerPtr handler;
    std::vector<VolumeExtent> extents;
    std::uint32_t kind = 0;  // the LayoutStyle of a composite volume; 0 for others
  };

  std::vector<holder*> findPartitions(const std::function<bool(const holder&)>& accept) const;
  void refreshFreeLetters();
  void refreshLetter(holder& partition);
  void match(std::uint32_t volume);
  void addNewVolume(VolHandlerPtr handler);
  void place(const NewVolumeItem& item);
  void tieToPartition(vol_handler& handler, const VolumeExtent& extent, stddisk& disk);
  void tieToComposite(const NewVolumeItem& item, const stddisk* firstDisk);

  plain_computer& computer_;
  std::vector<NewVolumeItem> newVolumes_;
  // A GPT may name thousands of partitions.
  std::map<std::uint32_t, holder*> numbered_;                              // by the numbers of their volumes
  std::multimap<std::pair<const stddisk*, std::uint64_t>, holder*> bare_;  // without a volume, by their starts
  bool changed_ = false;
};
