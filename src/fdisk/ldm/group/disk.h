// A disk as the code for dynamic disks sees it: what it is, and where on it the database and the volumes lie.
#pragma once

#include <map>
#include <set>
#include <span>
#include <vector>

#include "fdisk/ldm/database.h"
#include "fdisk/mapper/mapper_io.h"

namespace Fdisk::Ldm {

enum class LdmDiskType : std::uint32_t {
  Unknown,
  NotInitialized,  // no MBR
  Basic,
  Dynamic,
  Foreign,  // never found, but accepted
  Missing,
  Stalled,       // it missed changes of its group, and what it holds of mirrors and RAID-5 volumes may be old
  Incompatible,  // made by another version
  Corrupted
};

enum class LdmDbState : std::uint32_t { Valid, Invalid, Inconsistent, NotValidated, NotWritten };

/// In sectors of the disk.
struct Extent {
  std::uint64_t start = 0, size = 0;

  std::uint64_t end() const { return start + size; }
  bool operator==(const Extent&) const = default;
};
/// By their starts. None overlap.
using Extents = std::vector<Extent>;

/// Removes these sectors from the list.
void CutRegion(Extents& extents, std::uint64_t start, std::uint64_t size);
/// Of the extents in the window, the smallest that holds so much, else the largest; empty when there is none. An extent
/// that reaches out of the window is cut. A window without a length ends with the disk.
Extent findFreeExtent(const Extents& free, std::uint64_t size, Extent window = {});
/// Null when none begins there.
const Extent* findFreeExtentAt(const Extents& free, std::uint64_t start);
std::uint64_t totalFreeSpace(const Extents& extents);

/// What the own database of a stalled disk says against its group's (disk_past.h).
struct DiskPast {
  /// The disk was changed apart from its group, or its database can't be read. So nothing tells whether its data are
  /// older than the others'.
  bool mayBeNewest = false;
  /// The group knows the disk from another time than it does itself. One of the two is a copy, or was put back to an
  /// old state, or they were used apart.
  bool isOfOtherTime = false;
  /// What it holds of mirrors and RAID-5 volumes may be older than the group thinks: the group has had it, or a copy of
  /// it, since the disk's own last store, or nothing tells what it has missed.
  bool mayBeOlder = false;
  /// The group has had a copy of the disk since, or the disk itself before it was put back to an old state.
  bool wasReplaced = false;
  /// Nothing else speaks for isOfOtherTime and mayBeOlder than stores of another system, which look the same after the
  /// disks of a volume have dropped out one after the other, or than a record that was cleared. The user may know
  /// better.
  bool isOnlyDoubted = false;
  /// Volumes that the group doesn't know, each whole copy with all its pieces: the disk's own records, but for the RIDs
  /// of the disks. The group may have deleted them, or the disk was used apart. Of one whose other disks came back in
  /// an older state, only what this disk has.
  Records ownVolumes;
  /// Those that have no room, for the group has something else in their place.
  std::set<RecordGuid> crowdedVolumes;
  /// Those of them that are still mirrors there.
  std::set<RecordGuid> crowdedMirrors;
  /// Mirrors of which it says itself that its own half is old, and the group's good.
  std::set<RecordGuid> olderHalves;
  /// Mirrors of which another disk has brought a half that it calls old. The group may have written that one since.
  std::set<RecordGuid> rivalHalves;
  /// Volumes that have another size or place there, and lie on this disk alone, or on others with the same last store:
  /// likewise. The group knows them on the same disks.
  Records resizedVolumes;
  /// Volumes that have become smaller there. What the group still has of them isn't lost, but waits for their other
  /// disks.
  std::set<RecordGuid> shrunkVolumes;
  /// Those of them that are no mirrors there. Once the group has removed the other halves, they come back as they are.
  std::set<RecordGuid> shrunkHalves;
  /// Not all that it has of its own can be taken from ownVolumes: something else lies in the place of a volume by now,
  /// another disk of it isn't the group's or knows this one from a later time, or nobody knows what the disk has.
  bool mayHoldMore = false;
  /// Of a copy of another disk: it has volumes that the group has deleted, or never knew.
  bool hasUnknownVolumes = false;
  /// Pieces that the group thinks to lie there, and that the disk lacks, by their RIDs. Other data may be in their
  /// place.
  std::set<std::uint64_t> lostPieces;
  /// RAID-5 volumes of which the disks together have told which columns are old, or the user that the ones which are
  /// there are good.
  std::set<RecordGuid> judgedVolumes;
  /// Mirrors of which it says itself that its own half is old, each with the last change of its record there. The only
  /// half that is left counts.
  std::map<RecordGuid, std::uint64_t> outdatedVolumes;
  /// Likewise, those of which it says that a half which the group has on another disk is old, or was removed.
  std::map<RecordGuid, std::uint64_t> outdatedElsewhere;
  /// Disks of the group that it has volumes with, by its own database. Other halves of mirrors don't count.
  std::set<std::uint64_t> partners;
  /// The last store of each that it knows of, also of those with other halves of its mirrors.
  std::map<std::uint64_t, std::uint64_t> partnerStores;
  /// Disks that had parts of volumes which the group doesn't know, and were put back to a state from before them. Once
  /// one of these is a member, the group seems to have deleted the volumes.
  std::set<std::uint64_t> olderSharers;
  /// Like partners, by their GUIDs, those that the group has no record of: another system has cleared them.
  std::set<std::string> unknownPartners;
  /// Volumes that the user takes as they are there, though the disk is of another time, or may be older.
  std::set<RecordGuid> trustedVolumes;

  bool isOfOtherTimeFor(const RecordGuid& volume) const { return isOfOtherTime && !trustedVolumes.contains(volume); }
  bool mayBeOlderFor(const RecordGuid& volume) const { return mayBeOlder && !trustedVolumes.contains(volume); }
  /// Whether something may be there that the group doesn't know.
  bool hasOwnData() const { return mayHoldMore || ownVolumes.size() != 0; }
};

struct LdmDisk {
  static constexpr std::uint32_t firstMissingId = 0x80000000;

  std::uint32_t id = 0;  // the core's, if the disk is there
  LdmDiskType diskType = LdmDiskType::Unknown;
  LdmDbState dbState = LdmDbState::NotValidated;
  bool isGpt = false;
  std::uint64_t diskRid = 0;  // of its record in the group's database
  std::string diskGuid, hostGuid, dgGuid, dgName;
  DatabaseHeads heads;      // empty for a missing disk
  Extents partitionalArea;  // what volumes may lie in: the public region without the partitions of others
  /// The stamp of the last store that it took part in.
  std::uint64_t lastStore = 0;
  /// Of a stalled disk, the number of its last store by its own record. Other systems don't note theirs there, and may
  /// come to a number that a doubt has left (see numberOfDoubt in store_marks).
  std::uint64_t notedStore = 0;
  /// Where the database can't be read, the number of its last store by its log; else 0.
  std::uint64_t loggedStore = 0;
  /// And whether it was cut off there, or failed. The others may never have begun it.
  bool hasUnfinishedStore = false;
  DiskPast past;
  /// Volumes that the disk's own database still has with other good pieces, on disks that know no better either. Those
  /// would count without being up to date if such a volume were written before the next store. Also those that
  /// got room on the disk in a store which was cut off there: without others, it is free again.
  std::set<RecordGuid> formerLayouts;

  /// Another disk is a copy of it and as new. Nothing tells which of the two was written last.
  bool hasCopy = false;
  /// It has the mark of a RAID, and nothing tells which of the two it was last.
  bool mayBeInRaid = false;
  /// Whether its data may be old or overwritten, and nothing tells.
  bool isDoubted() const { return hasCopy || mayBeInRaid; }

  std::uint64_t pubStart() const { return heads.privHead.pubStart.value(); }
  std::uint64_t pubLen() const { return heads.privHead.pubLen.value(); }
  std::uint64_t privStart() const { return heads.privHead.privStart.value(); }
  std::uint64_t privLen() const { return heads.privHead.privLen.value(); }
  /// Whether its sectors can be reached.
  bool isUsable() const { return diskType == LdmDiskType::Dynamic || diskType == LdmDiskType::Stalled; }

  /// Where its headers belong, the primary one last. What stands there may be something else.
  std::vector<std::uint64_t> privHeadSectors() const;
  /// Every sector that the database takes.
  std::vector<std::uint64_t> privateSectorList() const;
  void traceDiskType() const;
};

/// By its tables and its header. A disk that can't be read stays unknown.
LdmDisk detectDiskStyle(std::uint32_t id, SimpleDisk& sectors);

// After a change of the database, each copy is written where it stands. What has another signature stays. A timestamp
// of 0 stands for now.
[[nodiscard]] Common::Error UpdatePrivHeadTimestamp(const LdmDisk& disk, SimpleDisk& sectors, std::uint64_t timestamp,
                                                    std::uint64_t updateSequence);
[[nodiscard]] Common::Error writeToc(const LdmDisk& disk, SimpleDisk& sectors, std::uint64_t updateSequence);
[[nodiscard]] Common::Error writeKlog(const LdmDisk& disk, SimpleDisk& sectors, std::uint64_t logCommitId);
/// Of a new database: its log holds nothing.
[[nodiscard]] Common::Error resetKlog(const LdmDisk& disk, SimpleDisk& sectors);

/// Whether a header may take the place of this sector behind the MBR. Boot loaders lie there.
bool isFreeForHeader(std::span<const std::byte> sector);

/// Takes the headers off the disk, but nothing that isn't one. Then it is no dynamic disk any more.
[[nodiscard]] Common::Error erasePrivHeads(const LdmDisk& disk, SimpleDisk& sectors);

}  // namespace Fdisk::Ldm
