// The numbers of the engine's commands: what lu_api_set understands.
#pragma once

#include <cstdint>

namespace EngineCommand {

// The lowest number of a command, as isUnassigned counts 0 and 1 among those never given. Gaps in
// the numbers aren't all alike: 19 is in its list and gets unknownCommand, while a number outside
// the list gets notSupported if no table has a handler for it.
inline constexpr std::uint32_t makeActive = 2;
// Needs the computer of an archive as the current one. Before a commit it locks the target disks
// and notes what will be overwritten; the commit then does the restoring. The hooks are given this
// number for a restore of selected disks, too.
inline constexpr std::uint32_t restoreDisks = 4;  // from a backup
inline constexpr std::uint32_t nextArchivePit = 5;
inline constexpr std::uint32_t nextArchiveComputer = 6;
inline constexpr std::uint32_t nextEmulatedComputer = 7;
inline constexpr std::uint32_t selectLocalComputer = 8;

// Operations on the current partition, and new partitions at the current place.
inline constexpr std::uint32_t changePartition = 9;
inline constexpr std::uint32_t changePartitionFlagged = 10;
inline constexpr std::uint32_t changePartitionKeepType = 11;
inline constexpr std::uint32_t copyPartition = 12;
inline constexpr std::uint32_t createPartition13 = 13;
inline constexpr std::uint32_t copyPartitionFlagged = 14;
inline constexpr std::uint32_t createPartition = 15;
inline constexpr std::uint32_t newGuid = 16;
inline constexpr std::uint32_t setCoreText = 17;
inline constexpr std::uint32_t deletePartition = 18;
inline constexpr std::uint32_t replaceFiles = 20;  // those that were chosen by 70 and 71
// Ends with noTable on a disk that has no partition table or whose layout has the origin planned.
// Outside a commit it changes nothing and, during a replay, leaves a record for the list of
// operations.
inline constexpr std::uint32_t rewriteTable = 21;
inline constexpr std::uint32_t endOperation = 22;

// Walking and opening.
inline constexpr std::uint32_t nextHolderOfDisk = 23;
inline constexpr std::uint32_t nextHolder = 24;
inline constexpr std::uint32_t nextPartition = 25;
inline constexpr std::uint32_t openLocalComputer = 26;
inline constexpr std::uint32_t finishDirectChanges = 27;
inline constexpr std::uint32_t requestCheck = 28;
// This and the numbers up to 41 fall into the first range that isQueuedCode leaves out, 30 to 41,
// so a replay doesn't repeat them. 28 and 46, on either side of it, are queued.
inline constexpr std::uint32_t refreshVolumes = 32;             // selects those with a level
inline constexpr std::uint32_t handOverParameters = 33;         // after a check as full as the start flags say
inline constexpr std::uint32_t handOverParametersOption8 = 34;  // after a full check
inline constexpr std::uint32_t closeComputer = 35;
// The answer says whether it got through without a cancel, not whether the partitions are sound: a
// damaged one is reported by the error hook, and the walk goes on to the next.
inline constexpr std::uint32_t checkDisk = 36;  // does so for all partitions of the disk
inline constexpr std::uint32_t refreshVolume = 37;
inline constexpr std::uint32_t markChanged = 38;
inline constexpr std::uint32_t nextFilteredHolder = 39;
inline constexpr std::uint32_t saveFilter = 40;
inline constexpr std::uint32_t applyJournal = 41;
inline constexpr std::uint32_t selectArchivePit = 46;
inline constexpr std::uint32_t selectArchivePitByIdentifier = 47;
// With 0 passes it only gives the disk a new, empty table, and is recorded as initialiseDisk. The
// style stays as it was; a raw disk gets a GPT if its last sector is above 0xFFFFFFFF. With
// sectors of 512 bytes, 4 TiB end at sector 8589934591 and get a GPT, 1 TiB gets an MBR.
inline constexpr std::uint32_t cleanDisk = 48;  // with so many passes over all sectors
inline constexpr std::uint32_t copyDisk = 51;
// The argument is the number of the source disk. It takes effect on the model at once, without
// waiting for a commit, and counts as a preparation although its handler is among the disk
// commands.
inline constexpr std::uint32_t takeOverGeometry = 55;
// The four forms differ only in the signature. This one keeps the target's if both disks have the
// same, else makes a new one if the commit has an observer and takes the source's if not. The area
// ends before the first partition of either disk and at 256 KiB: with sectors of 512 bytes and
// first partitions at 2048 and 63, the smallest of 512, 2048 and 63 counts, so sectors 0 to 62 are
// copied.
inline constexpr std::uint32_t copyStartArea = 56;
inline constexpr std::uint32_t copyStartAreaAndSignature = 57;
inline constexpr std::uint32_t copyStartAreaOnly = 58;
inline constexpr std::uint32_t copyStartAreaWithNewSignature = 59;
inline constexpr std::uint32_t selectComputer = 49;
inline constexpr std::uint32_t selectComputerByKey = 50;
inline constexpr std::uint32_t selectPartitionNumber = 60;
inline constexpr std::uint32_t selectDisk = 61;
// The disk must have an MBR table. Once queued, the disk is shown as dynamic, so later commands of
// the queue can't change its partitions; the commit joins it to the group and reads it again.
inline constexpr std::uint32_t makeDynamic = 63;
inline constexpr std::uint32_t selectDiskByBiosNumber = 64;
inline constexpr std::uint32_t setDiskValue = 65;
// An argument of 0 leaves the choice to the same rule as cleanDisk. Styles other than raw, MBR and
// GPT are refused with notSupported.
inline constexpr std::uint32_t initialiseDisk = 66;  // by the style of the new table
inline constexpr std::uint32_t selectDiskBySystemNumber = 67;
inline constexpr std::uint32_t selectDiskByDriveNumber = 68;
inline constexpr std::uint32_t chooseReplacedFile = 70;
inline constexpr std::uint32_t chooseNewFile = 71;
inline constexpr std::uint32_t selectHolderByReference = 72;
inline constexpr std::uint32_t selectHolderAtSector = 73;
// Read by cleanDisk and initialiseDisk, for a layout without the reserved partition. They drop it
// before they check whether the disk may be changed, so a refusal there uses it up as well.
inline constexpr std::uint32_t setFlag74 = 74;
// The argument points to the 16 bytes of the GUID. As with setPartitionType, a type that speaks
// for the whole disk is refused before any handler sees it, unless the journal is suppressed.
inline constexpr std::uint32_t setGptType = 75;
inline constexpr std::uint32_t setHidden = 76;
inline constexpr std::uint32_t selectHolder = 77;
inline constexpr std::uint32_t selectHolderId = 78;
// No command: it is an argument, and can't be mistaken for a command because their numbers begin
// at 2.
inline constexpr std::uint32_t holderOfOperation = 1;  // in place of an id for selectHolderId
inline constexpr std::uint32_t setFlag79 = 79;
inline constexpr std::uint32_t setLabel = 80;
inline constexpr std::uint32_t setLetter = 81;
inline constexpr std::uint32_t beginStep = 82;  // the name of an undo step; doesn't change anything
inline constexpr std::uint32_t openComputerByHook = 84;
inline constexpr std::uint32_t openEmulatedComputer = 85;
inline constexpr std::uint32_t restoreSetting = 87;
inline constexpr std::uint32_t marker = 90;
inline constexpr std::uint32_t saveSetting = 91;
inline constexpr std::uint32_t setSecondId = 92;
inline constexpr std::uint32_t selectComputerByIdentifier = 93;
inline constexpr std::uint32_t selectDiskByIdentifier = 94;
inline constexpr std::uint32_t selectPartitionByIdentifier = 95;
inline constexpr std::uint32_t selectTableEntry = 96;
inline constexpr std::uint32_t setPartitionType = 97;
inline constexpr std::uint32_t setPartitionValue = 98;
inline constexpr std::uint32_t runUserOperation = 99;
inline constexpr std::uint32_t setUserValue = 100;
inline constexpr std::uint32_t wipePartition = 101;
inline constexpr std::uint32_t moveEntry = 102;

// Parameters of the operation being prepared.
inline constexpr std::uint32_t setAlignmentSectors = 104;
inline constexpr std::uint32_t setAlignmentUnit = 105;
inline constexpr std::uint32_t copyFromSource = 106;
inline constexpr std::uint32_t convertToCopy = 107;
inline constexpr std::uint32_t setOperationDisk = 108;
inline constexpr std::uint32_t setOperationArea = 109;
inline constexpr std::uint32_t setStart = 110;
inline constexpr std::uint32_t setFlag111 = 111;
inline constexpr std::uint32_t setSectorsPerBlock = 112;
inline constexpr std::uint32_t setAllowLargeClusters = 113;
inline constexpr std::uint32_t setReservedSectors = 114;
inline constexpr std::uint32_t setFatCount = 115;
inline constexpr std::uint32_t setFileSystem = 116;
inline constexpr std::uint32_t setFlag117 = 117;
inline constexpr std::uint32_t setFlag118 = 118;
inline constexpr std::uint32_t setBytesPerInode = 119;
inline constexpr std::uint32_t linkSource = 120;
inline constexpr std::uint32_t linkSourceUnflagged = 121;
inline constexpr std::uint32_t setOperationText = 122;
inline constexpr std::uint32_t setKeepStart = 123;
inline constexpr std::uint32_t setExtFeature0 = 124;  // to 130, a feature each
inline constexpr std::uint32_t setExtFeature6 = 130;
inline constexpr std::uint32_t setPrimary = 131;
inline constexpr std::uint32_t setRootEntries = 132;
inline constexpr std::uint32_t setFlag133 = 133;
inline constexpr std::uint32_t setLength = 134;
inline constexpr std::uint32_t setPlacementMode = 135;

// Settings and selections that no replay repeats.
inline constexpr std::uint32_t setArchiveValue = 139;
inline constexpr std::uint32_t setDiskLevel = 142;
inline constexpr std::uint32_t setPartitionLevel = 145;
inline constexpr std::uint32_t setBackupSpeed = 147;  // in bytes a second, for estimates
inline constexpr std::uint32_t requestCancel = 148;   // from any thread
inline constexpr std::uint32_t setValue149 = 149;
inline constexpr std::uint32_t setNamingStyle = 150;
inline constexpr std::uint32_t assertUnchanged = 151;
inline constexpr std::uint32_t prepareCommit = 152;
inline constexpr std::uint32_t setBiosNumber = 153;
inline constexpr std::uint32_t useBiosNumber = 154;
inline constexpr std::uint32_t markBiosNumber = 155;
inline constexpr std::uint32_t lockVolumesOfDisk = 156;
inline constexpr std::uint32_t lockOtherVolumesOfDisk = 157;
inline constexpr std::uint32_t nextDisk = 158;
inline constexpr std::uint32_t nextDiskOfAll = 159;
inline constexpr std::uint32_t setDiskWord = 160;
inline constexpr std::uint32_t setLabelNow = 161;
inline constexpr std::uint32_t lockVolume = 162;
inline constexpr std::uint32_t lockSpecialVolume = 163;  // the one that the system runs from
inline constexpr std::uint32_t lockDiskAsVolume = 164;
inline constexpr std::uint32_t lockDisk = 165;
inline constexpr std::uint32_t setHolderByte = 166;
inline constexpr std::uint32_t keepVolumesLocked = 167;
inline constexpr std::uint32_t showThirdState = 168;
inline constexpr std::uint32_t reviewOperations = 169;
inline constexpr std::uint32_t moveReviewCursor = 170;
inline constexpr std::uint32_t showResultState = 171;
inline constexpr std::uint32_t useVolumeRecord = 172;
inline constexpr std::uint32_t resetProgress = 173;
inline constexpr std::uint32_t endNotifyBatch = 174;
inline constexpr std::uint32_t notifyBatch = 175;
inline constexpr std::uint32_t filterIncludeAll = 176;
inline constexpr std::uint32_t filterComputer = 177;
inline constexpr std::uint32_t filterDescending = 178;
inline constexpr std::uint32_t filterDisk = 179;
inline constexpr std::uint32_t letterSet = 180;
inline constexpr std::uint32_t filterSortMode = 181;
inline constexpr std::uint32_t filterByNumber = 182;
inline constexpr std::uint32_t numberingScheme = 183;
inline constexpr std::uint32_t filterSkipFreeSpace = 184;
inline constexpr std::uint32_t settingsGroup = 185;  // a marker for saveSetting and restoreSetting
inline constexpr std::uint32_t selectByIdentifier = 186;
inline constexpr std::uint32_t setTrialMode = 187;
inline constexpr std::uint32_t setValue188 = 188;
inline constexpr std::uint32_t setValue189 = 189;
inline constexpr std::uint32_t askHolderReference = 191;  // whether a file_object lies on a partition of the model
inline constexpr std::uint32_t checkComputer = 273;
// It lies in the range 274 to 367 that isUnassigned refuses, so a caller who sends it as a command
// gets unknownCommand.
inline constexpr std::uint32_t commitFinished = 367;  // only reported, by the event hook
// The highest number. The size of the lookup table in commands.cpp is derived from it, so a
// command with a higher one must take its place there.
inline constexpr std::uint32_t setFlag368 = 368;

}  // namespace EngineCommand
