// What is known of a partition and its file system, and what an operation is to make of them.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "common/error.h"
#include "fdisk/simple_disk.h"
#include "resizer/fs_type.h"

struct ResizerCallback;

namespace resizer {

/// Filled by the processor that recognised the file system and handed on to a later processor of the same type.
struct GenericPartitionInfo {
  /// Of bootRecordCopies: not a processor's find, but a sector that the caller wants followed through a copy.
  static constexpr std::size_t trackedSector = 1;

  Fdisk::SimpleDisk* drive = nullptr;
  std::uint32_t sectorSize = 0;
  std::uint64_t start = 0;                                // first sector on the drive
  std::uint64_t size = 0;                                 // in sectors
  std::array<std::uint64_t, 4> bootRecordCopies{};        // absolute sectors of further boot records; 0: none
  const std::atomic<std::uint8_t>* cancelFlag = nullptr;  // not 0: stop
  std::uint32_t type = FSType::none;
  std::uint32_t candidates = 0;  // bit n: type n may be tried
  Common::Error error;           // of the last analysis
  std::uint32_t processorFlags = 0;
  std::uint64_t fileSystemSize = 0;  // sectors that the file system covers
  std::uint64_t bootSectorSize = 0;  // sectors as the boot record states them: the partition's own length
  std::uint32_t sectorsPerBlock = 0;
  std::uint64_t blockCount = 0;
  std::uint64_t freeBlocks = 0;

  // Meaning by type: the processor that writes them says.
  std::uint32_t typeValue1 = 0, typeValue2 = 0, typeValue3 = 0;
  std::uint8_t typeByte = 0;
  std::uint32_t typeValue4 = 0, typeValue5 = 0, typeValue6 = 0;
  std::uint64_t typeWide = 0;
  std::uint32_t typeValue7 = 0;

  std::array<char16_t, 256> label{};
  std::array<std::uint8_t, 16> volumeId{};  // SerialNumberLength(type) bytes count
  std::uint64_t snapshotState = 0;
  std::uint64_t minimumSize = 0;
  bool verified = false;

  /// Bytes of file data, bad blocks, (own), files, directories, further hard links, then by type.
  std::array<std::uint64_t, 13> processorValues{};
  std::array<std::uint8_t, 128> typeArea{};

  GenericPartitionInfo& Clear() { return *this = {}; }
};

}  // namespace resizer

using PartitionParameters = resizer::GenericPartitionInfo;

namespace resizer {

/// What an operation is to make. Everything 0 leaves the choice to the processor.
struct DestinationOptions {
  std::uint32_t type = FSType::none;
  std::uint32_t sectorsPerBlock = 0;
  std::uint32_t reservedSectors = 0;
  std::uint8_t fatCount = 0;
  std::uint16_t rootDirectorySectors = 0;
  bool allowLargeClusters = false;  // 128 sectors
  std::uint32_t bytesPerInode = 0;
  std::uint32_t extFeatures = 0, extFeatureMask = 0;
  bool keepStart = false;
  bool minimumSize = false;
  bool newVolumeId = false;
  bool labelPresent = false;
  std::array<char16_t, 256> label{};
  std::uint32_t hiddenSectorBase = 0;  // subtracted from the start to give a boot record's hidden sectors
  bool keepPlacement = false;          // leave hidden sectors and geometry of boot records alone
  const char16_t* mergeDirectoryName = nullptr;
  ResizerCallback* callback = nullptr;
  std::uint64_t* progressBase = nullptr;
  bool checkAtNextStart = false;
  std::uint32_t physicalSectorRatio = 0;
  bool smallFat32 = false;
  bool bindingRoot = false;
  std::uint32_t ntfsRecordCount = 0;
  bool leavesOutFailedSectors = false;  // for a copy whose source stays: it is made without what can't be written

  DestinationOptions& Clear() { return *this = {}; }
};

}  // namespace resizer
