// The numbers of the engine's queries: what lu_api_get answers. A setting's query has the number of its command.
#pragma once

#include <array>
#include <cstdint>

namespace EngineQuery {

// The current computer.
inline constexpr std::uint32_t isArchiveComputer = 6;
inline constexpr std::uint32_t isEmulatedComputer = 7;
inline constexpr std::uint32_t isLocalComputer = 8;
inline constexpr std::uint32_t archivePit = 46;
inline constexpr std::uint32_t archivePitId = 47;  // a GUID
inline constexpr std::uint32_t computer = 49;
inline constexpr std::uint32_t isHookComputer = 50;
inline constexpr std::uint32_t computerIdentifier = 93;
inline constexpr std::uint32_t namingStyle = 150;
inline constexpr std::uint32_t storedSystems = 198;     // kel::StoredOsInformation of an archive
inline constexpr std::uint32_t archivePitValue0 = 200;  // to 202: what else the archive says of the pit
inline constexpr std::uint32_t archivePitValue2 = 202;
inline constexpr std::uint32_t computerFlag13 = 208;
inline constexpr std::uint32_t firmwareOrderReadable = 209;
inline constexpr std::uint32_t diskCount = 272;
inline constexpr std::uint32_t emulationSource = 274;
inline constexpr std::uint32_t freeLetters = 282;
inline constexpr std::uint32_t restartRequired = 321;
inline constexpr std::uint32_t disksUsable = 323;
inline constexpr std::uint32_t diskGroupGuid = 336;
inline constexpr std::uint32_t diskGroupName = 337;

// The current disk.
inline constexpr std::uint32_t volumesAreKnown = 36;  // checkDisk has nothing to read
inline constexpr std::uint32_t disk = 61;
inline constexpr std::uint32_t biosNumber = 64;
inline constexpr std::uint32_t diskValue = 65;
inline constexpr std::uint32_t systemNumber = 67;
inline constexpr std::uint32_t driveNumber = 68;
inline constexpr std::uint32_t diskName = 69;  // that the system gave a pooled disk; 0 for others
inline constexpr std::uint32_t diskIdentifier = 94;
inline constexpr std::uint32_t diskLevel = 142;
inline constexpr std::uint32_t allVolumesLocked = 156;
inline constexpr std::uint32_t diskWord = 160;
inline constexpr std::uint32_t diskLockState = 165;
inline constexpr std::uint32_t archivePitOfDisk = 230;
inline constexpr std::uint32_t diskIdentity = 231;  // the same under another number
inline constexpr std::uint32_t diskStateWord = 232;
inline constexpr std::uint32_t hasPartitionTable = 233;
inline constexpr std::uint32_t isDiskWritable = 234;
inline constexpr std::uint32_t isReadOnlyMedium = 235;
inline constexpr std::uint32_t isBuiltInDisk = 236;
inline constexpr std::uint32_t isCompositeDisk = 237;
inline constexpr std::uint32_t diskChanged = 238;
inline constexpr std::uint32_t diskGuid = 239;
inline constexpr std::uint32_t diskGroup = 240;
inline constexpr std::uint32_t diskGroupSecondName = 241;
inline constexpr std::uint32_t isBootDisk = 242;
inline constexpr std::uint32_t biosLimit = 243;  // the last sector that the BIOS reaches
inline constexpr std::uint32_t detectedBiosNumber = 244;
inline constexpr std::uint32_t interfaceType = 245;
inline constexpr std::uint32_t interfaceHost = 246;
inline constexpr std::uint32_t interfaceBus = 247;
inline constexpr std::uint32_t interfaceTarget = 248;
inline constexpr std::uint32_t hasBootNote = 249;  // of where a loader lies
inline constexpr std::uint32_t takesOnlyLogical = 250;
inline constexpr std::uint32_t wholeDiskKind = 251;
inline constexpr std::uint32_t diskSpeed = 253;  // in bytes a second
inline constexpr std::uint32_t diskOpen = 254;
inline constexpr std::uint32_t isTableUnnoticed = 255;  // by the system
inline constexpr std::uint32_t savedLayoutStyle = 256;
inline constexpr std::uint32_t reportedAlignmentOffset = 257;
inline constexpr std::uint32_t alignmentOffset = 258;
inline constexpr std::uint32_t diskModel = 259;
inline constexpr std::uint32_t isLayoutChanged = 260;  // by the queue
inline constexpr std::uint32_t diskSignature = 261;
inline constexpr std::uint32_t diskSignatureToo = 262;
inline constexpr std::uint32_t reportedPhysicalSectorSize = 263;
inline constexpr std::uint32_t diskObject = 264;
inline constexpr std::uint32_t physicalSectorSize = 265;
inline constexpr std::uint32_t layoutStyle = 266;
inline constexpr std::uint32_t lastSector = 267;
inline constexpr std::uint32_t archiveValue = 268;  // as setArchiveValue gave it
inline constexpr std::uint32_t diskDeviceName = 269;
inline constexpr std::uint32_t baseType = 270;
inline constexpr std::uint32_t coveringType = 271;  // 0: an ordinary disk, MBR and GPT alike
inline constexpr std::uint32_t isVolumeDisk = 273;
inline constexpr std::uint32_t unreadableSectors = 313;
inline constexpr std::uint32_t cylinders = 315;
inline constexpr std::uint32_t headCount = 316;
inline constexpr std::uint32_t lastHead = 317;
inline constexpr std::uint32_t sectorsPerTrack = 318;
inline constexpr std::uint32_t sectorSize = 342;
inline constexpr std::uint32_t lacksTable = 369;            // a partition that is put back gives it a new one
inline constexpr std::uint32_t replacesForeignBytes = 390;  // a queued table goes over what is no table and not zeros
inline constexpr std::uint32_t diskForeignKind = 391;  // as foreignKind, of a disk that is such a volume as a whole
inline constexpr std::uint32_t diskInUse = 392;        // the system has mounted it or holds it as a whole

// The current partition or other holder; without one, the partition being prepared.
inline constexpr std::uint32_t isActive = 2;
inline constexpr std::uint32_t isSource = 12;
inline constexpr std::uint32_t verified = 33;
inline constexpr std::uint32_t holderChanged = 38;
inline constexpr std::uint32_t partitionNumber = 60;
inline constexpr std::uint32_t gptType = 75;
inline constexpr std::uint32_t hiddenValue = 76;
inline constexpr std::uint32_t holder = 77;
inline constexpr std::uint32_t holderId = 78;
inline constexpr std::uint32_t label = 80;
inline constexpr std::uint32_t letter = 81;
inline constexpr std::uint32_t volumeName = 86;
inline constexpr std::uint32_t secondId = 92;
inline constexpr std::uint32_t partitionIdentifier = 95;
inline constexpr std::uint32_t partitionType = 97;
inline constexpr std::uint32_t partitionValue = 98;
inline constexpr std::uint32_t userValue = 100;
inline constexpr std::uint32_t entrySlot = 102;
inline constexpr std::uint32_t becomesCopy = 107;
inline constexpr std::uint32_t holderDisk = 108;
inline constexpr std::uint32_t firstSector = 110;
inline constexpr std::uint32_t sectorsPerBlock = 112;
inline constexpr std::uint32_t reservedSectors = 114;
inline constexpr std::uint32_t fatCount = 115;
inline constexpr std::uint32_t fileSystem = 116;
inline constexpr std::uint32_t bytesPerInode = 119;
inline constexpr std::uint32_t extFeature0 = 124;  // to 130, a feature each: 2 with it, 1 without
inline constexpr std::uint32_t extFeature6 = 130;
inline constexpr std::uint32_t isPrimary = 131;
inline constexpr std::uint32_t rootEntries = 132;
inline constexpr std::uint32_t sectorCount = 134;
inline constexpr std::uint32_t liesAsSaved = 135;  // where the disk has it, and ends on a border of the alignment
inline constexpr std::uint32_t partitionLevel = 145;
inline constexpr std::uint32_t volumeUsable = 152;
inline constexpr std::uint32_t volumeLockState = 162;
inline constexpr std::uint32_t holderByte = 166;
inline constexpr std::uint32_t displayName = 186;
inline constexpr std::uint32_t coveringTypeBelow = 191;  // of the first disk that the partition lies on
inline constexpr std::uint32_t archiveItem = 199;        // of a partition in an archive; else 0
inline constexpr std::uint32_t blockCount = 203;
inline constexpr std::uint32_t badBlocks = 204;
inline constexpr std::uint32_t freeBlocks = 205;
inline constexpr std::uint32_t mountedFreeBlocks = 206;
inline constexpr std::uint32_t typeGetsLetter = 207;
inline constexpr std::uint32_t directoryCount = 229;
inline constexpr std::uint32_t refusesOperations = 252;  // until the commit
inline constexpr std::uint32_t sectorsPerFat = 276;
inline constexpr std::uint32_t fatWidth = 277;
inline constexpr std::uint32_t fileCount = 279;
inline constexpr std::uint32_t foreignKind = 393;  // a text, "Btrfs", for what has no number as a file system; or 0
inline constexpr std::uint32_t freeSectors = 280;
inline constexpr std::uint32_t mountedFreeSectors = 281;
inline constexpr std::uint32_t fileSystemSize = 284;
inline constexpr std::uint32_t fileSystemFlags = 285;
inline constexpr std::uint32_t entryType = 289;   // the type byte as the table has it
inline constexpr std::uint32_t typeValue6 = 291;  // of the PartitionParameters
inline constexpr std::uint32_t typeWide = 292;
inline constexpr std::uint32_t isStartAligned = 296;  // by the alignment that an operation on it has, or would have
inline constexpr std::uint32_t isEndAligned = 297;
inline constexpr std::uint32_t isOnPhysicalSector = 298;
inline constexpr std::uint32_t hasFreeSpace = 299;     // the file system was measured
inline constexpr std::uint32_t isVolumeChecked = 300;  // what lies on the disk now has passed a full check
inline constexpr std::uint32_t isRootTable = 301;
inline constexpr std::uint32_t isPartition = 302;
inline constexpr std::uint32_t isContainer = 304;
inline constexpr std::uint32_t isFreeSpace = 305;
inline constexpr std::uint32_t volumeState = 306;
inline constexpr std::uint32_t holderGuid = 308;
inline constexpr std::uint32_t letterValue = 309;
inline constexpr std::uint32_t furtherNameCount = 311;  // hard links beside the first of each file
inline constexpr std::uint32_t lvmId = 314;
inline constexpr std::uint32_t shownNumber = 324;
inline constexpr std::uint32_t furtherExtFeature0 = 328;  // to 331, as extFeature0
inline constexpr std::uint32_t furtherExtFeature3 = 331;
inline constexpr std::uint32_t volumeReady = 332;
inline constexpr std::uint32_t holderGuidToo = 335;
inline constexpr std::uint32_t underlyingGuid = 339;
inline constexpr std::uint32_t typeValue5 = 340;
inline constexpr std::uint32_t serialNumber = 343;
inline constexpr std::uint32_t extentStart = 347;  // of a logical partition, its table
inline constexpr std::uint32_t holdsLoader = 350;  // that the note on the boot disk leads to
inline constexpr std::uint32_t dataBytesHigh = 351;
inline constexpr std::uint32_t dataBytes = 352;
inline constexpr std::uint32_t devicePath = 353;
inline constexpr std::uint32_t gptAttributes = 354;
inline constexpr std::uint32_t partitionName = 355;  // in the GPT entry
inline constexpr std::uint32_t volumeNumber = 356;   // the system's
inline constexpr std::uint32_t spannedDiskCount = 357;
inline constexpr std::uint32_t spannedDisks = 358;
inline constexpr std::uint32_t mountPoint = 359;
inline constexpr std::uint32_t fileSystemSectorSize = 360;
inline constexpr std::uint32_t deviceName = 361;
inline constexpr std::uint32_t labelOfVolume = 362;  // as the system has it now
inline constexpr std::uint32_t volumeStamp = 363;    // changes with each write
/// What a full check counted, in the order of PartitionParameters::processorValues. Those without a name differ by
/// type.
inline constexpr std::array processorValues = {
    dataBytes, badBlocks, 293u, fileCount, directoryCount, furtherNameCount, 312u, 227u, 228u, 344u, 278u, 307u, 341u};

// The operation being prepared.
inline constexpr std::uint32_t alignmentSectors = 104;
inline constexpr std::uint32_t alignmentUnit = 105;
inline constexpr std::uint32_t copiesAttributes = 106;
inline constexpr std::uint32_t flag111 = 111;
inline constexpr std::uint32_t allowsLargeClusters = 113;
inline constexpr std::uint32_t flag117 = 117;
inline constexpr std::uint32_t flag118 = 118;
inline constexpr std::uint32_t isLinked = 120;
inline constexpr std::uint32_t operationText = 122;
inline constexpr std::uint32_t keepsStart = 123;
inline constexpr std::uint32_t flag133 = 133;
inline constexpr std::uint32_t alignmentUnitToo = 197;
inline constexpr std::uint32_t operationKind = 210;
inline constexpr std::uint32_t wantedAlignmentSectors = 211;
inline constexpr std::uint32_t wantedAlignmentUnit = 212;
inline constexpr std::uint32_t requestedStart = 213;
inline constexpr std::uint32_t chosenSectorsPerBlock = 214;
inline constexpr std::uint32_t chosenFatCount = 215;
inline constexpr std::uint32_t chosenFileSystem = 216;
inline constexpr std::uint32_t chosenBytesPerInode = 217;
inline constexpr std::uint32_t chosenExtFeature0 = 218;  // to 224, a feature each
inline constexpr std::uint32_t chosenExtFeature6 = 224;
inline constexpr std::uint32_t chosenRootEntries = 225;
inline constexpr std::uint32_t requestedLength = 226;
inline constexpr std::uint32_t placedStart = 286;
inline constexpr std::uint32_t placedLength = 287;
inline constexpr std::uint32_t isPartitionInWork = 294;
inline constexpr std::uint32_t isPlaced = 295;
inline constexpr std::uint32_t placementFits = 303;  // the place allows one kind of partition only
inline constexpr std::uint32_t maximumSize = 319;
inline constexpr std::uint32_t minimumSize = 320;
inline constexpr std::uint32_t freeAreaStart = 348;
inline constexpr std::uint32_t freeAreaSize = 349;

// The engine itself.
inline constexpr std::uint32_t generatedGuid = 19;
inline constexpr std::uint32_t isBackupSelected = 141;
inline constexpr std::uint32_t cancelRequested = 148;
inline constexpr std::uint32_t volumesLeftUnlocked = 322;  // CommitNeeds, or 0; in review: the record's write locks
inline constexpr std::uint32_t trialMode = 187;
inline constexpr std::uint32_t volumeRecordCount = 283;
inline constexpr std::uint32_t journalLength = 290;
inline constexpr std::uint32_t filteredHolderCount = 345;
inline constexpr std::uint32_t savedSettingCount = 346;

// The operation record under the review cursor.
inline constexpr std::uint32_t hasRecord = 170;
inline constexpr std::uint32_t recordKind = 325;
inline constexpr std::uint32_t recordDuration = 326;
inline constexpr std::uint32_t recordCount = 327;
inline constexpr std::uint32_t recordValue = 333;

/// They stand for nothing, and are 0.
inline constexpr std::array unusedValues = {62u, 334u, 364u};
/// A new std::vector of the FirmwareBootEntryRecord of the partition, which the caller deletes.
inline constexpr std::uint32_t firmwareBootEntries = 190;

/// Refused, with an error of their own.
inline constexpr std::array unsupported = {88u, 89u};

}  // namespace EngineQuery
