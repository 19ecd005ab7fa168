// The base of everything that knows a file system: where it lies, what is known of it, and the way to its sectors.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <type_traits>

#include "resizer/errors.h"
#include "resizer/framework/bitmap.h"
#include "resizer/partition_info.h"

namespace resizer {

/// How much ReadControlStructures reads.
enum class CheckLevel {
  Full,  // everything, and checks it
  Quick  // what label and free space need
};

/// A processor serves one operation on one partition. Everything fails by throwing (errors.h).
///
/// A concrete one says its type and reads its superblock. What it doesn't override is refused.
class FSProcessor {
 public:
  FSProcessor() = default;
  FSProcessor(const FSProcessor&) = delete;
  FSProcessor& operator=(const FSProcessor&) = delete;
  virtual ~FSProcessor() = default;

  virtual std::uint32_t GetType() const = 0;

  /// Recognises and measures. Throws InvalidFileSystem when the partition holds something else, ErrorInSuperblock when
  /// it holds this file system with damage; what is known by then stays set and reaches the user.
  virtual void ReadSuperblock() = 0;
  /// Reads label, free space and whatever else lies behind the superblock. known: the record of an earlier full check
  /// of the same file system, or null.
  virtual void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known);

  /// Whether the folder that holds all files is where the superblock leads. What a newer volume lies over has lost it,
  /// though its first sectors may be whole. True for types without folders.
  virtual bool HasRootFolder() const { return true; }

  /// Computes the layout of what is to be written here; source is null for a new, empty file system.
  virtual void CalculateParameters(const DestinationOptions& options, const FSProcessor* source);
  /// Writes the source's content here.
  virtual void Resize(FSProcessor& source);
  /// Writes the new, empty file system.
  virtual void Format();
  /// Writes the label, or the mark for a check at the next start: whichever the options ask for.
  virtual void SetVolumeLabel(const DestinationOptions& options);

  virtual void GetPartitionInfo(GenericPartitionInfo& info) const;
  virtual void SetPartitionInfo(const GenericPartitionInfo& info);

  /// Binds the processor to the place that the record names: its drive, sector size, start, size, boot-record copies
  /// and cancel flag. A sector size of 0 asks the drive.
  void SetPlacement(const GenericPartitionInfo& place);

  /// Sectors count from the partition's start, and no transfer passes its end. A buffer must be aligned to the sector
  /// size (Fdisk::AlignedBuffer is).
  void ReadSectors(std::uint64_t sector, std::uint64_t count, void* buffer) const;
  void WriteSectors(std::uint64_t sector, std::uint64_t count, const void* buffer);

  std::uint64_t writtenSectors() const { return writtenSectors_; }
  /// From here on the operation ends as a whole: what it changes must not stay half done.
  void DisableCancel() { cancelFlag_ = nullptr; }

 protected:
  /// Reads bytes at any place and of any length, such as a superblock. Throws InvalidFileSystem when the partition ends
  /// before they do.
  void readBytes(std::uint64_t offset, void* out, std::size_t size) const;
  template <class T>
  T readStructure(std::uint64_t offset) const {
    static_assert(std::is_trivially_copyable_v<T>);
    T structure;
    readBytes(offset, &structure, sizeof structure);
    return structure;
  }

  /// Writes bytes at any place. What else lies in their sectors stays.
  void writeBytes(std::uint64_t offset, const void* bytes, std::size_t size);
  template <class T>
  void writeStructure(std::uint64_t offset, const T& structure) {
    static_assert(std::is_trivially_copyable_v<T>);
    writeBytes(offset, &structure, sizeof structure);
  }

  /// Throws Canceled when the user has given up. For loops that read nothing for long.
  void checkCanceled() const;

  /// Throws ErrorInSuperblock when the file system claims more room than the partition has.
  void checkFileSystemFits() const;

  void setLabel(std::u16string_view label);
  void setLabelFromUtf8(std::string_view bytes);  // ends at a NUL
  void setLabelFromOem(std::string_view field);   // filled up with blanks or NULs
  /// The text as UTF-8, cut between two characters where the field ends, and filled up with NULs.
  static void putUtf8(std::span<char> field, std::u16string_view text);
  template <class Id>
  void setVolumeId(const Id& id) {
    static_assert(std::is_trivially_copyable_v<Id> && sizeof(Id) <= 16);
    volumeId_ = {};
    std::memcpy(volumeId_.data(), &id, sizeof id);
  }

  Fdisk::SimpleDisk* drive_ = nullptr;
  std::uint32_t sectorSize_ = 0;
  std::uint64_t start_ = 0;
  std::uint64_t partitionSize_ = 1;   // in sectors
  std::uint64_t fileSystemSize_ = 1;  // in sectors; the partition's size until it is measured
  std::uint32_t sectorsPerBlock_ = 1;
  std::uint64_t blockCount_ = 0, freeBlocks_ = 0, badBlocks_ = 0;
  std::uint32_t processorFlags_ = 0;
  std::array<char16_t, 256> label_{};
  std::array<std::uint8_t, 16> volumeId_{};
  std::uint64_t fileCount_ = 0, directoryCount_ = 0, dataBytes_ = 0;
  std::uint64_t minimumSize_ = 0;                    // in sectors; 0: unknown
  std::array<std::uint64_t, 4> bootRecordCopies_{};  // sectors on the drive; 0: none

 private:
  void checkTransfer(std::uint64_t sector, std::uint64_t count, const void* buffer) const;

  const std::atomic<std::uint8_t>* cancelFlag_ = nullptr;
  std::uint64_t writtenSectors_ = 0;
};

}  // namespace resizer
