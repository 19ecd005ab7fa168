// The base of everything that knows a file system: where it lies, what is known of it, and the way to its sectors.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "fdisk/failed_sectors.h"
#include "resizer/errors.h"
#include "resizer/file_births.h"
#include "resizer/file_place.h"
#include "resizer/framework/bitmap.h"
#include "resizer/framework/block_remap_disk.h"
#include "resizer/framework/number_array.h"
#include "resizer/framework/progress.h"
#include "resizer/partition_info.h"

class FilterCallback;
namespace Fdisk {
class SnapshotVolume;
}

namespace resizer {

/// The bytes end at a NUL, or at the field's end in the middle of a character.
void Utf8LabelToUtf16(std::array<char16_t, 256>& label, std::string_view bytes);
/// Cuts between two characters where the field ends, and fills it up with NULs. A field that reads as that label
/// already keeps its bytes: they may be in another encoding.
void Utf16LabelToUtf8(std::span<char> field, std::u16string_view label);

/// How much ReadControlStructures reads.
enum class CheckLevel {
  Full,  // everything, and checks it
  Quick  // what label and free space need
};

/// What sectors hold decides what happens when they can't be read.
enum class Content {
  Structures,  // the read fails: zeros would pass for free space
  FileData     // the user may choose to go on with zeros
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
  /// A full check of a snapshot that is to be read once, in the order in which it asks for it.
  virtual void ReadAll();

  /// Whether the folder that holds all files is where the superblock leads. What a newer volume lies over has lost it,
  /// though its first sectors may be whole. True for types without folders.
  virtual bool HasRootFolder() const { return true; }
  /// False when something lies over one of its spare superblocks. A volume in use never loses them.
  virtual bool HasSpareSuperblocks() const { return true; }
  /// Which part of which file lies at that sector. Nothing for a type that can't say.
  virtual std::optional<FilePlace> FindFileAt(std::uint64_t /*sector*/) { return std::nullopt; }
  /// Of some of the first files. Nothing for a type whose ids are never given twice.
  virtual std::optional<FileBirths> ReadFileBirths() const { return std::nullopt; }
  /// When the volume was made, in seconds since 1970. Nothing for a type that doesn't tell.
  virtual std::optional<std::uint64_t> ReadBirth() const { return std::nullopt; }
  /// The last time at which it surely was written to, in the same way.
  virtual std::optional<std::uint64_t> ReadLastWrite() const { return std::nullopt; }
  /// The same also of one that wasn't unmounted. Nothing where later writes may have left no trace.
  virtual std::optional<std::uint64_t> FindLastWrite() { return std::nullopt; }
  /// Those of its first sectors that it can be used without, and that ReadSuperblock doesn't insist on.
  virtual bool HasValidChecksums() const { return true; }

  /// Computes the layout of what is to be written here; source is null for a new, empty file system. In planning
  /// neither has a drive, this one starts at 0, and the source knows only what SetPartitionInfo gave it.
  virtual void CalculateParameters(const DestinationOptions& options, const FSProcessor* source);
  /// The sector where this one begins when the source, known at least by its record, is written here: that of its
  /// place, or one less than a block further on. Throws when the source can't be written over from here.
  virtual std::uint64_t StartFor(const FSProcessor& /*source*/, const DestinationOptions&) const { return start_; }
  /// Writes the source's content here, and refuses only before its first write. The two may overlap.
  virtual void Resize(FSProcessor& source);
  /// Writes the new, empty file system.
  virtual void Format();
  /// Writes the label, or the mark for a check at the next start: whichever the options ask for.
  virtual void SetVolumeLabel(const DestinationOptions& options);

  /// Has a check made at the next start. For the time in which a run that writes over this volume leaves it half
  /// changed: after a power cut nobody should take it for sound.
  virtual void MarkUnsound() {}
  /// For a run that has failed before it wrote anything else. A Windows on a marked volume isn't repaired.
  virtual void TakeMarkBack() {}
  /// Brings the boot records up to the partition's place.
  virtual void UpdateBootRecord(const DestinationOptions&) {}
  /// A source that shows both volumes as one, the second in a folder of the first. Both outlive it. In planning the
  /// folder has no name.
  virtual std::unique_ptr<FSProcessor> Merge(FSProcessor& second, const char16_t* folderName);

  // For a caller that drives a processor itself, as a backup does.

  /// The used blocks.
  virtual void GetBitmap(Bitmap& used);
  virtual void GetBitmapForCopy(Bitmap& used) { GetBitmap(used); }
  /// Those whose newest contents lie in a journal.
  virtual void GetRemappedBlocks(NumberArray& blocks) { blocks.Reset(0, 0); }
  /// The volume as it will be once its journal is replayed. Null for a type without such a view.
  virtual std::unique_ptr<BlockRemapDisk> CreateRemapDisk() { return nullptr; }
  /// Replaces the files that have a digest and their digests by those of now, and names the blocks of unchanged files.
  virtual void GetIncremetalHash(Bitmap& hashedFiles, std::vector<std::byte>& digests, Bitmap& unchangedBlocks);
  virtual void GetMetadataBitmap(Bitmap& blocks) { blocks.Resize(0); }
  virtual void GetBlockList(NumberArray& blocks) { blocks.Reset(1, 0); }
  virtual void BuildFileFilter(FilterCallback&, std::uint32_t /*cookie*/, bool /*isDeferred*/) {}
  /// A bit for each file that is kept.
  virtual void TakeFileFilter(Bitmap& files) { files.Resize(0); }
  virtual void SetFileFilter(Bitmap& files);
  /// Removes the files that aren't kept from the volume itself.
  virtual void ApplyFileFilter();
  virtual void SetByteOption(std::uint8_t) {}
  virtual void SetWordOption(std::uint64_t) {}
  virtual void SetOptionPair(std::uint64_t, std::uint32_t) {}

  /// A record holds all that planning needs of a source: after SetPartitionInfo it calculates as after a full check.
  virtual void GetPartitionInfo(GenericPartitionInfo& info) const;
  virtual void SetPartitionInfo(const GenericPartitionInfo& info);

  /// Binds the processor to the place that the record names: its drive, sector size, start, size, boot-record copies
  /// and cancel flag. A sector size of 0 asks the drive.
  void SetPlacement(const GenericPartitionInfo& place, ResizerCallback* callback = nullptr,
                    std::uint64_t* progressBase = nullptr);
  void GetPlacement(GenericPartitionInfo& place) const;
  bool isOn(const Fdisk::SimpleDisk* drive) const { return drive_ && drive && drive_->isSameDisk(*drive); }
  Fdisk::SimpleDisk* drive() const { return drive_; }
  std::uint32_t sectorsPerBlock() const { return sectorsPerBlock_; }
  std::uint64_t badBlocks() const { return badBlocks_; }
  std::size_t blockSize() const { return std::size_t{sectorsPerBlock_} * sectorSize_; }
  /// Sectors per track in the low half and heads in the high one, as boot records have them.
  std::uint32_t GetGeometry() const;
  /// Gives what is to be written an id that no other volume has.
  void drawVolumeId();

  /// Sectors count from the partition's start, and no transfer passes its end. A buffer must be aligned to the sector
  /// size (Fdisk::AlignedBuffer is).
  void ReadSectors(std::uint64_t sector, std::uint64_t count, void* buffer,
                   Content content = Content::Structures) const;
  /// Reports progress, too. What the user wants to do without is left out, and lostWrites() tells.
  void WriteSectors(std::uint64_t sector, std::uint64_t count, const void* buffer);
  /// The blocks lie one after the other in the buffer. Those that do so on the disk as well take one transfer.
  void ReadBlocks(std::span<const std::uint64_t> blocks, void* buffer, Content content = Content::Structures) const;
  void WriteBlocks(std::span<const std::uint64_t> blocks, const void* buffer);

  /// Returns when all that was written is on the medium.
  void syncDrive() const;
  /// Before the sectors that make a volume of all the rest. What is lost here ends the run, unless it has written over
  /// its source: then only the new place can still be made whole, and lostWrites() tells at the end.
  void syncContents();

  static constexpr unsigned pipelineBuffers = 4;
  /// The slots of a pipeline that copies from that drive to this processor.
  unsigned PipelineBufferCount(const Fdisk::SimpleDisk* source) const { return isOn(source) ? 1 : pipelineBuffers; }

  /// For those that were counted for the progress, and turn out to need no writing.
  void skipSectors(std::uint64_t count) { progress_.SetCurrent(writtenSectors_ += count); }
  std::uint64_t writtenSectors() const { return writtenSectors_; }
  /// Also after a write that failed, if some of it may have arrived.
  bool hasWritten() const { return hasWritten_; }
  /// Runs once, on whichever thread writes first. What refuses before that has left the disk as it was.
  void beforeFirstWrite(std::function<void()> prepare) { beforeFirstWrite_ = std::move(prepare); }
  /// For a look that changes nothing: unreadable sectors may count as zeros, whatever they hold.
  void skipUnreadable(bool skips = true) { skipsUnreadable_ = skips; }
  /// They lie where this one writes, and outlive it.
  void BeginOver(std::vector<FSProcessor*> sources) {
    DisableCancel();
    leavesOutFailedSectors_ = true;
    sourcesBelow_ = std::move(sources);
  }
  /// Nobody would know the volume without its first sectors. Throws when they can't be written, which changes nothing.
  void checkStart() const;
  /// Whether it has written over one of them. Until then they are whole.
  bool hasChangedSource() const { return noWayBack_.has_value(); }
  /// Only for who asks for lostWrites() at the end. All others fail at the first such sector.
  void leaveOutFailedSectors() { leavesOutFailedSectors_ = true; }
  const Common::Error& lostWrites() const { return lostWrites_; }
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

  /// Before the first write of Format or Resize, with all the sectors that it will write.
  void startProgress(std::uint64_t countedSectors);
  /// Has done now what beforeFirstWrite asked for: what is read from here on may be written back.
  void prepareToWrite();
  /// After the last one. Answers the written sectors, and throws if they aren't the counted ones.
  std::uint64_t CheckCopiedSectors() const;

  /// Whether this one's partition meets the source's file system.
  bool overlaps(const FSProcessor& source) const {
    return source.isOn(drive_) && source.start_ < start_ + partitionSize_ &&
           start_ < source.start_ + source.fileSystemSize_;
  }
  /// How much later this one would have to begin for its blocks to coincide with the source's.
  std::uint64_t sectorsToBlocksOf(const FSProcessor& source) const {
    const std::uint32_t block = source.sectorsPerBlock_;
    return (source.start_ % block + block - start_ % block) % block;
  }
  /// Takes what a full check has counted from its record. The label stays the one that was read.
  void takeCountsOf(GenericPartitionInfo known) {
    known.label = label_;
    SetPartitionInfo(known);
  }

  /// Id and label of what is to be written: the source's, unless the options want others.
  void takeIdentity(const DestinationOptions& options, const FSProcessor* source);
  /// In seconds since 1970.
  static std::uint32_t CurrentTime32();

  // The drive is a Fdisk::SnapshotVolume for these.
  static constexpr std::uint64_t noRequest = ~std::uint64_t{0};
  /// Names the blocks that will be read, from the origin's sector on. Without bits: all of them.
  void SetSnapshotBitmap(bool lock, std::uint32_t origin, std::uint32_t sectorsPerBit, std::uint64_t bitCount,
                         const std::byte* bits) const;
  void SetSnapshotBitmap(bool lock, std::uint32_t origin, std::uint32_t sectorsPerBit, const Bitmap& bits) const {
    SetSnapshotBitmap(lock, origin, sectorsPerBit, bits.size(), bits.bytes().data());
  }
  /// The sector that the snapshot wants to have read next.
  std::uint64_t NextSnapshotRequest() const;
  std::vector<std::uint64_t> GetChangedFileList() const;

  /// Throws Canceled when the user has given up. For loops that read nothing for long.
  void checkCanceled() const;

  /// Throws ErrorInSuperblock when the file system claims more room than the partition has.
  void checkFileSystemFits() const;

  void setLabel(std::u16string_view label);
  void setLabelFromUtf8(std::string_view bytes) { Utf8LabelToUtf16(label_, bytes); }
  void setLabelFromOem(std::string_view field);  // filled up with blanks or NULs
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
  /// Before a check has counted them there is only the root.
  std::uint64_t fileCount_ = 0, directoryCount_ = 1, dataBytes_ = 0;
  std::uint64_t minimumSize_ = 0;                    // in sectors; 0: unknown
  std::array<std::uint64_t, 4> bootRecordCopies_{};  // sectors on the drive; 0: none

 private:
  void checkTransfer(std::uint64_t sector, std::uint64_t count, const void* buffer) const;
  bool hitsSource(std::uint64_t sector, std::uint64_t count) const;
  void keepLeftOut(std::uint64_t sector, std::uint64_t count, const std::byte* buffer);
  void readDrive(std::uint64_t sector, std::uint64_t count, void* buffer, Content content) const;
  Fdisk::SnapshotVolume& snapshot() const;

  const std::atomic<std::uint8_t>* cancelFlag_ = nullptr;
  std::uint64_t writtenSectors_ = 0, countedSectors_ = 0;
  bool hasWritten_ = false, skipsUnreadable_ = false, leavesOutFailedSectors_ = false;
  std::vector<FSProcessor*> sourcesBelow_;
  Common::Error lostWrites_;
  std::map<std::uint64_t, std::vector<std::byte>> leftOut_;  // what they were to hold, for who reads it back
  std::optional<Fdisk::NoWayBack> noWayBack_;
  std::function<void()> beforeFirstWrite_;
  Progress progress_;
};

/// The base of those that only recognise their file system.
using UnsupportedFSProcessor = FSProcessor;

}  // namespace resizer
