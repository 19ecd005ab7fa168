// Finding holders, and what callers ask about them.
#pragma once

#include <boost/shared_ptr.hpp>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/model/holder.h"
#include "engine/model/stddisk.h"

class file_object;
class lu_computer;
struct FirmwareBootEntryRecord;

/// Over the flat lists of all disks. Null for 0 or no match.
holder* findHolderById(std::uint32_t id);
/// The same over the tables and the volumes of groups, without free areas.
holder* findPartitionHolderById(std::uint32_t id);
/// The holder with that serial number if it is still part of the model, else null.
holder* findLiveHolder(std::uint64_t serial);
holder* findEnumeratedHolder(std::uint64_t serial);
holder* findHolderByLetterInSet(lu_computer& computer, std::uint8_t letter, unsigned set);

/// The first holder that describes the volume and whose handler is absent, unowned or owned by that id.
holder* findMatchingHolder(HolderList& list, const Common::Guid& volume, std::span<const VolumeExtent> extents,
                           std::uint32_t kind, std::uint32_t ownerId);
bool holderMatchesVolume(const holder& candidate, const Common::Guid* volume, std::span<const VolumeExtent> extents);
/// In any order. Disks compare by the model's number when both are known, else by the system's.
bool sameExtentSet(std::span<const VolumeExtent> a, std::span<const VolumeExtent> b);

/// A logical partition starts at its table.
void getHolderExtent(const holder& item, std::uint64_t& first, std::uint64_t& count);
bool rangesOverlap(std::uint64_t first, std::uint64_t count, std::uint64_t first2, std::uint64_t count2);
/// Takes the first saved holder that overlaps the range out of its list.
std::unique_ptr<holder> detachOverlappingSavedHolder(stddisk& disk, std::uint64_t first, std::uint64_t count);

/// Which holders the filtered list shows, and in which order.
struct HolderFilter {
  bool includeAll = false;  // tables and containers, too
  bool skipFreeSpace = false;
  bool descending = false;
  bool byNumber = false;             // sort mode 1: by number, not by letter
  std::uint32_t computerNumber = 0;  // 0: all
  std::uint32_t diskNumber = 0;      // 0: all
  std::uint32_t letterSet = liveLetterSet;
  std::uint32_t numberingScheme = 0;
  std::uint32_t sortMode = 3;  // 1 by letter or number, 3 by disk and first sector, else as they lie in the model
};
/// Null: no filter, the list is empty.
void setHolderFilter(const HolderFilter* filter);
void rebuildFilteredHolderList();
const std::vector<holder*>& getFilteredHolderList();

/// The partition that a file or directory lies on.
holder* resolveHolderReference(file_object& object);

void setHolderUserData(holder& item, boost::shared_ptr<user_holder_data> data);

std::uint32_t getEffectiveHolderLevel(const holder& item);
std::uint32_t getHolderVolumeInfoWord(const holder& item);
Common::WString getHolderVolumeName(const holder& item);
bool areHolderMemberDisksReady(const holder& item);
/// What the holder's sectors are read from and written to, from its first one on. For a volume of a pseudo-disk that is
/// its handler, and null while it has none.
Fdisk::SimpleDisk* mediumOf(const holder& item);
[[nodiscard]] Common::Error callComputerForHolder(holder& item, std::vector<FirmwareBootEntryRecord>& entries);
