// All dynamic disks of a computer, by their groups.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

struct LdmComputer {
  std::vector<LdmDiskGroup> groups;
  std::vector<LdmDisk> others;  // disks that belong to none
  /// Where disks of a group were used in several computers, each of these has a group of its own. These are all disks
  /// of such a group together, as they were read.
  std::vector<LdmDiskGroup> reunited;

  /// Also finds those of no group.
  const LdmDisk* findDiskById(std::uint32_t id) const;
  LdmDiskGroup* findGroupForDisk(const LdmDisk& disk);
  LdmDiskGroup* findGroupByGuid(const RecordGuid& guid);
  LdmDiskGroup* findGroupOfDisk(std::uint32_t diskId);
  /// Whether this part of a group has what was written last of a volume, or may have it, by all that the disks of the
  /// other parts tell.
  bool mayHaveNewest(const LdmDiskGroup& part, const RecordGuid& volume) const;
  LdmDiskGroup* firstRootGroup();
  /// The first whose database was read whole and still has a disk. Null without one: others can't be changed.
  LdmDiskGroup* groupForNewDisks();

  /// Of the flags: no group is the system's own more than another. So it is under every system but some Windows.
  static constexpr std::uint32_t everyGroupIsRoot = 0x40;
  /// As Windows names its own group in the registry.
  struct PrimaryGroup {
    std::string name, guid;
  };
  /// By the flags of the running system all groups count as its own, or only the one that it names.
  void markRootGroups(std::uint32_t platformFlags, const PrimaryGroup& primary);

  /// Reads a disk anew that has become dynamic, and its group. Null if it belongs to none.
  LdmDiskGroup* addDisk(std::uint32_t id, const DM::SectorDisks& disks, std::uint32_t platformFlags = everyGroupIsRoot,
                        const PrimaryGroup& primary = {});

  /// A new group without disks. It isn't among the groups yet.
  static LdmDiskGroup makeNewDiskGroup(const std::string& name, const std::string& hostGuid);
  /// With a name that no other has: Linux names the volumes after their group.
  LdmDiskGroup makeDefaultGroup() const;
};

/// Reads every disk. One that can't be read or isn't understood shows it by its type; the groups hold no more than the
/// newest copies of their databases say.
LdmComputer startLdm(const DM::SectorDisks& disks, std::uint32_t platformFlags = LdmComputer::everyGroupIsRoot,
                     const LdmComputer::PrimaryGroup& primary = {});

/// Reads a group anew, from its disks' own copies.
void scanDiskGroup(LdmDiskGroup& group, const DM::SectorDisks& disks);

}  // namespace Fdisk::Ldm
