// A disk group as a value: its disks and the records of its database. A change edits a copy; the copy is stored, and
// only then takes the place of the old one.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "fdisk/core/locations.h"
#include "fdisk/ldm/group/disk.h"

namespace Fdisk::Ldm {

enum class LdmVolumeState : std::uint32_t { Unknown, Healthy, FailedRedundancy, Failed };

/// What a volume is, worked out from its records.
struct LdmVolume {
  std::uint64_t rid = 0;
  std::uint32_t luid = 0;
  RecordGuid guid{};
  std::string name;
  LdmVolType volType = LdmVolType::Invalid;
  LdmVolumeState state = LdmVolumeState::Unknown;
  std::uint64_t size = 0;        // in sectors
  std::uint64_t stripeSize = 0;  // likewise
  std::uint32_t flags = 0;       // VolFlags
  std::string driveHint;
};

/// Room that a change gave to mirrors or RAID-5 columns, and that doesn't yet hold what the others do. Storing the
/// group fills it first.
struct NewRoom {
  std::uint64_t volumeRid = 0;
  std::uint64_t plexRid = 0;  // the plex to fill
  std::uint32_t column = allColumns;
  std::uint64_t start = 0;  // the first sector of each column that is new

  static constexpr std::uint32_t allColumns = 0xFFFFFFFF;  // of RAID-5: its data stays, and the parity is made
};

class LdmDiskGroup {
 public:
  std::string hostGuid, dgGuid, dgName;  // a disk that has all three belongs to the group
  std::uint32_t groupNumber = 0;
  bool isRootDg = false;
  std::vector<LdmDisk> disks;  // the missing ones come last
  Records records;
  Vmdb vmdb{};                    // of the newest copy
  std::uint64_t dbTimestamp = 0;  // its stamp; 0 before the first store
  std::uint32_t primaryDisk = 0;  // the id of the disk with that copy
  std::uint64_t nextLogCommitId = 0, nextRid = 0;
  bool isWhollyUnderstood = true;  // else it can't be changed
  std::vector<NewRoom> newRoom;
  /// Members and stalled disks call different columns of a RAID-5 volume old, though one side may have enough of it: a
  /// disk was put back to an old state, or is forged. A store would make that last.
  bool hasDisputedColumns = false;

  /// On all disks that are there. Nothing tells what it holds then.
  bool hasLostDatabase() const { return records.size() == 0; }

  /// In the order of their records. One whose records contradict each other has the state Unknown.
  std::vector<LdmVolume> volumes() const;
  LdmVolume volumeOf(const Vblk& record) const;
  /// Nothing for another record, or none.
  std::optional<LdmVolume> findLdmVolumeByRid(std::uint64_t rid) const;
  std::uint64_t firstPlexStripeSize(const Vblk& volume) const;
  LdmVolType volumeTypeOf(const Vblk& volume) const { return records.volumeTypeOf(volume); }
  /// A mirror or a RAID-5 volume.
  bool isRedundant(const Vblk& volume) const;
  LdmVolumeState GetVolumeState(const Vblk& volume) const;
  /// One whole plex, or all columns but one of RAID-5.
  bool hasSource(const Vblk& volume) const;
  /// Whether the next store gives the piece all its data. It says nothing then of when the others were written.
  bool isToBeFilled(const Vblk& piece) const;
  /// Whether all its disks are there, but for those whose data are old, and their last store was the same one, wherever
  /// that was. What they hold fits together then, unless one is an older copy of its disk.
  bool wereUsedTogether(const Vblk& volume) const;
  /// Whether its pieces may be from different times: it lies on several disks, and a copy of one is there, too. It is
  /// only read then.
  bool mayBeMixed(const Vblk& volume) const;
  /// Fails for a group that holds anything unknown, a disk that may be in a RAID, or volumes that may be mixed: a store
  /// would make one of two copies the newer one.
  [[nodiscard]] Common::Error checkChangeable() const;
  /// Whether the sizes and places of all pieces fit together. A change needs that.
  bool isLayoutSound(const Vblk& volume) const;
  /// Of the columns of a plex, those that don't hold what they should. A concatenated one has one. With an unsound
  /// layout, these are more than any volume can do without.
  std::set<std::uint64_t> lostColumns(const Vblk& plex) const;
  /// The pieces of a volume that hold what was written last, by their RIDs. Of a mirror or a RAID-5 volume these are
  /// the ones that can have missed no write: since their disks were last there, the others weren't enough for one.
  std::set<std::uint64_t> currentPieces(const Vblk& volume) const;
  /// By plex, column and offset. The plexes have different numbers.
  std::vector<LdmExtentEntry> GetVolumeLayout(const Vblk& volume) const;

  // The numbers of plexes come from their names. Where those give none or one twice, the next free number stands in.
  std::uint32_t plexNumber(const Vblk& plex) const;
  const Vblk* findPlexByNumber(const Vblk& volume, std::uint32_t number) const;
  /// 0 when no plex of the volume has a piece there.
  std::uint32_t plexNumberOnDisk(const Vblk& volume, std::uint64_t diskRid) const;

  const Vblk* findVolumeByLuid(std::uint32_t luid) const;
  const Vblk* findVolumeByGuid(const RecordGuid& guid) const { return records.findVolumeByGuid(guid); }
  const LdmDisk* findDiskByRid(std::uint64_t diskRid) const;
  LdmDisk* findDiskByRid(std::uint64_t diskRid);
  const LdmDisk* findDiskById(std::uint32_t id) const;
  bool groupHasGptDisk() const;
  RecordGuid groupGuidBinary() const;

  /// The partitional area without the volumes.
  Extents GetLdmFreeSpaces(const LdmDisk& disk) const;

  // For those who change records.
  std::uint64_t takeRid() { return nextRid++; }
  std::uint64_t takeCommitId() { return nextLogCommitId += 2; }
  std::string makeVolumeName(LdmVolType type) const;
  // The first free one of NAME-01, NAME-02 and so on, from the name of the volume or the disk.
  std::string makePlexName(const Vblk& volume) const;
  std::string makeSubdiskName(const Vblk& disk) const;
  std::string makeDiskName() const;
  /// The first free number from 5 on that fits one byte, since other systems read no more; 0 when all are taken.
  std::uint64_t makeVolumeNumber() const;
  /// For the next missing disk. Unique as long as the groups have different numbers.
  std::uint32_t missingDiskId() const;
  /// In place of one that leaves. Fails when no other is up to date; there is none then.
  [[nodiscard]] Common::Error chooseNewPrimaryDisk();

 private:
  /// That may have what is newest.
  std::set<const LdmDisk*> disksOf(const Vblk& volume) const;
  std::string makeChildName(std::string_view name) const;
};

}  // namespace Fdisk::Ldm
