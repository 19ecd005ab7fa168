// Reading, copying, comparing and changing the layouts of disks.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "common/error.h"
#include "common/guid.h"
#include "engine/model/stddisk.h"
#include "engine/model/vol_handler_ptr.h"
#include "resizer/partition_info.h"

class lu_computer;
class vol_handler;

/// What a new layout takes over from the old one.
struct SavedLayout {
  std::uint32_t signature = 0;
  Common::Guid guid;
  VolHandlerPtr volume;
  bool notesHiddenTypes = true;  // of an MBR
};

struct CreateRequest {
  std::uint8_t letter = 0;
  std::uint8_t value102 = 0;
  bool primary = false;
  std::uint8_t mbrType = 0;
  Common::Guid typeGuid;
  std::optional<std::uint32_t> gptSlot;
  bool isNew = false;  // takes nothing over from the entry that a lost table had there
  /// Changes the new entry in the model, so that it reaches the disk in one piece.
  std::function<Common::Error(holder& created)> complete;
};

// Tables: from the disk into the model and back.

/// Reads what the disk holds into its current layout. Writes nothing, whatever it finds.
[[nodiscard]] Common::Error readDiskLayout(stddisk& disk, bool reset);
/// The same for a disk that was read before: partitions that are still there keep their ids. While commands are queued,
/// others draw theirs from the stable pool, where they can't meet those that a replay gives.
[[nodiscard]] Common::Error readDiskAgain(stddisk& disk, bool nothingQueued);
/// Empties the current layout and keeps what a new one takes over. Direct: the old structure goes from the disk.
[[nodiscard]] Common::Error detachDiskLayout(stddisk& disk, std::unique_ptr<SavedLayout>& saved, bool direct);
enum NewLayoutFlags : std::uint32_t { newLayoutMarksChanged = 1, newLayoutWithoutReserved = 2 };
/// Puts an empty layout of the style into the model; with newLayoutMarksChanged onto the disk, too.
[[nodiscard]] Common::Error initialiseDiskLayout(std::uint32_t style, stddisk& disk, std::unique_ptr<SavedLayout> saved,
                                                 std::uint32_t flags);
/// Writes the boot code, and by mode more, of a 512-byte image to sector 0. The partition table stays the disk's own.
[[nodiscard]] bool writeDiskLayout(const void* sector0OrNull, stddisk& disk, std::uint32_t mode,
                                   std::uint32_t signature);
/// Puts a partition exactly at start and length. tableStart is the absolute sector of a logical partition's table, and
/// equals start for a primary one. Null when there is no place or no slot for it, or when a write failed: the reason
/// says which. A partition with a reason is on the disk, but the system doesn't show it yet.
holder* createPartitionFromRequest(std::uint64_t start, std::uint64_t tableStart, std::uint64_t length, stddisk& disk,
                                   const CreateRequest& request, bool direct, Common::Error* reason = nullptr);
/// The reason for which it would be null, found out without a change to anything.
[[nodiscard]] Common::Error checkPartitionRequest(std::uint64_t start, std::uint64_t tableStart, std::uint64_t length,
                                                  stddisk& disk, const CreateRequest& request);
/// Of a disk without a table: whether no partition is to have the slot if that becomes a GPT.
bool isFreeInNewGpt(stddisk& disk, std::size_t slot);
/// Rules out the kinds of table that a disk without one can't get for what is queued now, nor once that is deleted or
/// moved: the commit makes the table first.
void ruleOutTables(stddisk& disk);
/// The same for a GPT if it couldn't hide the partition as it was asked to. A copy that takes after its source is just
/// shown there.
void ruleOutGptIfHidden(const holder& partition);
/// The entry of a lost GPT that begins at the sector. A partition found there takes over all that it says, its slot and
/// its length too if that isn't shorter. Null without one.
const GptSlot* findOldEntry(const stddisk& disk, std::uint64_t start);
/// Whether such an entry leads to a volume that the user does without, as only that or something else there can be
/// used. Then it goes with the next change of the table, which the commit makes in any case.
bool isTurnedDown(const stddisk& disk, const GptSlot& old);
/// Where the room for the volumes of a dynamic disk ends, if it holds the sector and the disk has lost its database.
/// Then any volume in it may go on on another disk. 0 elsewhere.
std::uint64_t endOfLostDynamicRoom(const DiskLayout& layout, std::uint64_t sector);
/// Takes a partition's sectors out of that room. The rest keeps an entry, by which a later search knows it.
void cutLostDynamicRoom(GptTable& table, std::uint64_t first, std::uint64_t last);
/// Whether the disk still holds the table that the layout was read from.
[[nodiscard]] bool isLayoutOnDisk(stddisk& disk, const DiskLayout& expected);
/// The same for the saved layout. If not, nothing may be written to the disk.
[[nodiscard]] bool isSavedLayoutOnDisk(stddisk& disk);

// Flat lists and free areas. None of these reads a table.

/// Links free areas into the flat list, between the disk's tables and partitions, and sets its alignment flags. The
/// list is in disk order and has no free areas yet.
void addFreeAreas(stddisk& disk);
/// How far a partition may reach that begins in the free area. It may be past the area's end: a table of the extended
/// partition gives way, and on a disk without a table a file system that leaves a GPT no room makes the new one an MBR.
std::uint64_t getLastSectorFor(const holder& freeArea);
/// Builds the disk's flat list anew: tables and partitions, then the free areas. Holders of free areas die. Answers
/// whether the list shows other places or numbers than before.
bool rescanDisk(stddisk& disk);
/// The same for all open disks of the computer.
bool rescanAllDisks(lu_computer& computer);
inline bool rescanDiskStructure(lu_computer& computer) { return rescanAllDisks(computer); }
/// Makes the state of the current layout say what its holders are, after they were put together by hand.
void refreshDiskLayoutState(stddisk& disk);

// Current and saved layouts.

void saveAllDiskLayouts();
void revertAllDiskLayouts();
void copyDiskLayout(stddisk& to, unsigned toLayout, const stddisk& from, unsigned fromLayout);
void copyLayoutState(DiskLayout& to, const DiskLayout& from);
/// Whether the disk has the partition already, in the same place.
bool isInSavedLayout(const holder& partition);
bool areDiskLayoutsEqual(stddisk& disk);
bool layoutStatesEqual(const DiskLayout& a, const DiskLayout& b);
void clearPendingLetterStates(lu_computer& computer);
/// Tells the system of changes that it did not take notice of before.
void completePendingDiskOps();

// Computers.

/// lu_computer::rescan, unless the computer is static.
[[nodiscard]] Common::Error rescanComputer(lu_computer& computer, std::uint32_t& flags);
/// Acts on the changes that were reported, but for the entries in the computer's list. Answers 2 when a disk is gone.
std::uint32_t refreshChangedComputer(lu_computer& computer, std::uint32_t startFlags);

// Properties of disks.

/// Whether the disk answers at all. One sector may be bad, be it the first, but a disk that is gone has none.
bool isReadable(stddisk& disk);
/// The signature as it is. None is ever made up: the system may find its partitions by it.
std::uint32_t fixDuplicateDiskSignature(const stddisk& disk);
/// 0x1008 for a disk that is walked as one unsupported area, else 0.
std::uint32_t getWholeDiskKind(const stddisk& disk);
/// One that can't tell counts as a simple one.
bool isComposite(stddisk& disk);
/// The sectors at its start by which a file system that fills the disk is known.
std::uint64_t reachOfBootRecords(const stddisk& disk);
/// What belongs to no partition and is saved or copied with the disk: its tables, and the start area with what boot
/// code loads. With allSectors everything between the partitions too, with onlyTables nothing else.
std::vector<VolumeExtent> collectDiskExtents(stddisk& disk, bool allSectors, bool onlyTables);
std::uint64_t sumDiskExtents(stddisk& disk, bool allSectors, bool onlyTables);
/// Goes on after sectors that the user wants left out, and answers the first such failure.
[[nodiscard]] Common::Error wipeSectors(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count,
                                        std::uint32_t passes,
                                        const std::function<void(std::uint32_t percent)>& report = {},
                                        const std::atomic<std::uint8_t>* cancel = nullptr);
/// Reads at random places for about half a second, and for a few at most. A disk that gives nothing is the slowest.
void measureDiskSpeed(stddisk& disk);
/// Memory for one sector of any disk, at least, for the thread that works on the model.
std::byte* getSharedSectorBuffer();
std::uint32_t getSharedSectorAlignment();

[[nodiscard]] Common::Error setDiskSectorSize(stddisk& disk, std::uint32_t size);
void setDiskModelText(stddisk& disk, std::string_view text);
void setDiskInterface(stddisk& disk, std::uint32_t type, std::uint32_t host, std::uint32_t bus, std::uint32_t target);
/// Lets the disk be counted in cylinders, heads and sectors as another one is.
void takeOverGeometry(stddisk& disk, const Geometry& other);
void clearDiskGeometryOverrides(bool refresh);
/// False when the geometry has no sectors. Else notes how far the BIOS reaches.
[[nodiscard]] bool checkBiosGeometry(stddisk& disk);
/// Binds a volume handler to a place. A size of 0 leaves the handler's own.
void placeVolumeHandler(vol_handler& handler, const stddisk* disk, std::uint64_t first, std::uint64_t size);
void placeVolumeHandlerWhole(vol_handler& handler, const stddisk* disk, bool whole);
void initDiskExtent(PartitionParameters& parameters, stddisk* disk, std::uint64_t first, std::uint64_t count);
