// The records of a group's database. They name each other by RID, and any of them may name one that isn't there.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <vector>

#include "fdisk/ldm/vblk.h"

namespace Fdisk {

enum class LdmVolType : std::uint32_t {
  Invalid = 0,
  SingleExtent,  // only asked for, never found
  Simple,
  Spanned,
  Striped,
  Mirrored,
  Raid5,
  OlderRaid5,
  MirroredStripes
};

constexpr bool hasParity(LdmVolType type) { return type == LdmVolType::Raid5 || type == LdmVolType::OlderRaid5; }
constexpr bool hasMirrors(LdmVolType type) {
  return type == LdmVolType::Mirrored || type == LdmVolType::MirroredStripes;
}

namespace Ldm {

/// Children come in the order of the records: the first plex of a volume is its oldest.
class Records {
 public:
  auto begin() const { return records_.begin(); }
  auto end() const { return records_.end(); }
  auto begin() { return records_.begin(); }
  auto end() { return records_.end(); }
  std::size_t size() const { return records_.size(); }
  std::uint32_t count(VblkKind kind) const;

  /// Replaces the one with its RID, if there is one.
  void add(Vblk record);
  void deleteRecordByRid(std::uint64_t rid);
  void renumber(std::uint64_t rid, std::uint64_t newRid);

  const Vblk* findRecordByRid(std::uint64_t rid) const;
  Vblk* findRecordByRid(std::uint64_t rid);
  const Vblk* findDiskByGuid(std::string_view guid) const;
  const Vblk* findVolumeByGuid(const RecordGuid& guid) const;
  /// Null when the record is of another kind.
  template <class Fields>
  const Fields* fieldsOf(std::uint64_t rid) const {
    const Vblk* record = findRecordByRid(rid);
    return record ? record->as<Fields>() : nullptr;
  }
  template <class Fields>
  Fields* fieldsOf(std::uint64_t rid) {
    Vblk* record = findRecordByRid(rid);
    return record ? record->as<Fields>() : nullptr;
  }

  /// The plexes of a volume; the sub-disks of a plex or of a disk.
  std::vector<const Vblk*> childrenOf(const Vblk& parent) const;
  /// The sub-disks of all plexes of a volume.
  std::vector<const Vblk*> piecesOf(const Vblk& volume) const;
  /// The volume of a plex, the plex of a sub-disk. Null where that is missing or of another kind.
  const Vblk* parentOf(const Vblk& child) const;
  LdmVolType volumeTypeOf(const Vblk& volume) const;
  /// Of a sub-disk: whether it or its plex is marked as old.
  bool waitsForData(const Vblk& subdisk) const;
  /// Of a mirror's plex: whether some of it was never written, so that it doesn't even have old data.
  bool lacksData(const Vblk& plex) const;
  /// Whether they say which disks took part in this store. Only our own stores note that.
  bool tellDisksOf(std::uint64_t store) const;
  std::uint64_t maxRid() const;

 private:
  /// One for the record that has the RID, and one for each that names it as its parent or disk.
  struct Mention {
    std::uint64_t rid = 0;
    bool isOfOther = false;
    std::uint32_t place = 0;  // among the records

    auto operator<=>(const Mention&) const = default;
  };
  static std::array<Mention, 3> mentionsIn(const Vblk& record, std::size_t place);
  void enter(std::size_t place);
  void leave(std::size_t place);

  std::vector<Vblk> records_;
  std::vector<Mention> mentions_;  // sorted: a forged database has thousands of records, and each asks for others
};

/// From this store on nobody can have written a volume: that takes one whole plex, or all columns of RAID-5 but one.
/// The function names the last store that a piece took part in.
std::uint64_t lastWriteOf(const Records& records, const Vblk& volume,
                          const std::function<std::uint64_t(const Vblk& piece)>& lastStoreOf);

}  // namespace Ldm
}  // namespace Fdisk
