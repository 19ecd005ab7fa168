// Volumes of which a disk that was away knows more than its group: what is kept of them in its DiskPast, and how they
// become the group's when the disk is a member again.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Keeps the records of a copy of a volume that the group has given up, or never had. They name the group's disks.
void noteOwnPlex(const LdmDiskGroup& group, const Records& own, const Vblk& plex, DiskPast& past);
/// Volumes that only the disk knows become the group's. Of one that lies on several disks the first brings all.
void adoptOwnVolumes(LdmDiskGroup& group, const Records& ownVolumes);
/// Whether the records have a piece of a volume there, other than of those that will have another size.
bool isTaken(const Records& records, const SubdiskFields& place, const Records& resized = {});

/// Keeps the records of volumes that have another size or place on the disk than the group knows, and lie on no others
/// but such as were used together with it to the end, or have only old pieces. They have it as it is, for nobody has
/// written it without them. There it may be a mirror, of which the group has kept, or ever had, only this half.
void noteNewSizes(const LdmDiskGroup& group, const LdmDisk& disk, const Database& own, DiskPast& past);
/// The group learns how large they are by now, if all have room.
void adoptNewSizes(LdmDiskGroup& group, const Records& resizedVolumes);
/// Whether the group has nothing else in their room, so that each can be as it is on its disk.
bool canTakeNewSizes(const LdmDiskGroup& group, const Records& resizedVolumes);

/// On a disk: starts and sizes.
using Places = std::set<std::pair<std::uint64_t, std::uint64_t>>;
/// Keeps what the disk has of a volume whose other disks are there in an older state only. It becomes a volume of its
/// own that can't be read, so that nothing else gets its room before somebody deletes it.
void noteRest(const LdmDiskGroup& group, const LdmDisk& disk, const Database& own, const Vblk& plex,
              const Places& keptPlaces, DiskPast& past);
/// Whether the group has nothing else of the volume.
bool isRest(const LdmDiskGroup& group, const Vblk& volume);
/// What the group keeps as such volumes on a disk, which needn't know that yet.
Places placesKeptAsRest(const LdmDiskGroup& group, std::uint64_t diskRid);

/// Once the disk is a member, only a mark in the group's records tells that it calls the half of a former mirror old
/// whose disk is missing or stays out. That counts if the half's disk has had no later store.
void markHalvesOutside(LdmDiskGroup& group, const LdmDisk& disk);

/// In place of a RID, which is never 0.
constexpr std::uint64_t missingDisk = 0;
/// The disks of a simple volume that was a mirror when they were last used, and those that bring another half of it,
/// which is as new or newer. None unless both are there, and not up to date. If the disks that are there say that the
/// good half is elsewhere, missingDisk is among them.
std::set<std::uint64_t> disksOfFormerMirror(const LdmDiskGroup& group, const Vblk& volume);
/// Whether a disk has brought the volume as one half of a mirror, and another that stays out has gone on with its other
/// half. Nothing tells which was written last, as long as nobody has changed the volume here.
bool hasRivalHalf(const LdmDiskGroup& group, const Vblk& volume);

}  // namespace Fdisk::Ldm
