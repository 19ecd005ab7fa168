/*
 * Finds out which file system lies in a partition by letting processors try to read its
 * superblock, and answers questions about it. RecogniseFileSystem picks the processor;
 * AnalysePartition builds the probe, the quick check and the full check on it and writes the
 * outcome into the caller's record. CheckPartitionSnapshot runs the same analysis on a snapshot
 * and translates places back to the partition. The other queries ask the recognised processor
 * directly. Processors report trouble by throwing; runEntry turns that into a Common::Error,
 * whereas CreateProcessor and RecogniseFileSystem let it through.
 */
#include "resizer/recognition.h"

#include <algorithm>
#include <array>
#include <exception>
#include <functional>
#include <optional>
#include <tuple>
#include <vector>

#include "fdisk/snapshot_volume.h"
#include "resizer/file_systems.h"
#include "resizer/framework/entry.h"

namespace resizer {

namespace {

constexpr std::uint32_t registeredTypes() {
  std::uint32_t types = 0;
  for (const FileSystemKind& kind : fileSystems) {
    // Type 9 gives the bit 0x200. Type none stays out, as RecogniseFileSystem falls back on it by
    // itself.
    if (kind.create && kind.type != FSType::none) types |= 1u << kind.type;
  }
  return types;
}

std::unique_ptr<FSProcessor> CreateAndReadSuperblock(const GenericPartitionInfo& source, std::uint32_t type,
                                                     GenericPartitionInfo& found, Unreadable unreadable) {
  if (source.size == 0) throw InvalidPartitionSize();
  auto processor = CreateProcessor(type);
  GenericPartitionInfo place = source;
  place.bootRecordCopies = {};
  // The other entries are finds of an earlier processor, which this one has to make anew; the
  // tracked sector is the caller's wish.
  place.bootRecordCopies[place.trackedSector] = source.bootRecordCopies[place.trackedSector];
  processor->SetPlacement(place);
  if (unreadable == Unreadable::isZeros) processor->skipUnreadable();
  try {
    processor->ReadSuperblock();
  } catch (ErrorInSuperblock& error) {
    error.type = type;
    processor->GetPartitionInfo(found);
    throw;
  }
  processor->GetPartitionInfo(found);
  return processor;
}

struct Reading {
  std::unique_ptr<FSProcessor> processor;
  GenericPartitionInfo found;
};

/// Whether its answer is no. Zeros may stand for a bad sector, and prove nothing. On a dying disk each try takes long,
/// so it is asked for again only then.
bool denies(FSProcessor& processor, bool (FSProcessor::*question)() const) {
  // all_of stops at the first try that is no denial, so a yes is settled at once. After a no, the
  // question is put again with unreadable sectors as errors, and a failed read then leaves the
  // matter open. Errors other than a failed read or a cancel count as a no. The processor keeps
  // the last setting, so RecogniseFileSystem sets it anew.
  return std::ranges::all_of(std::array{true, false}, [&](bool skipsUnreadable) {
    processor.skipUnreadable(skipsUnreadable);
    bool answer = false;
    const Common::Error error = runEntry([&] { answer = (processor.*question)(); });
    return !answer && error.code() != ErrorCode::readFailed && error.code() != ErrorCode::canceled;
  });
}

/// Of several signatures in one place, all but one are remains. The greatest value is that of the newest.
std::tuple<bool, bool, int> credibility(const Reading& reading) {
  const bool isIntact = !denies(*reading.processor, &FSProcessor::HasValidChecksums);
  const bool hasFolders = !denies(*reading.processor, &FSProcessor::HasRootFolder);
  // Making any other writes over a swap area's header, and making a ReiserFS over all signatures in front of its own.
  const std::uint32_t type = reading.found.type;
  // Tuples compare from the left: valid checksums without a root folder beat a root folder without
  // valid checksums, and the type decides between equals.
  return {isIntact, hasFolders, type == FSType::linuxSwap ? 1 : type == FSType::reiserFs ? -1 : 0};
}

/// Whether the record of an earlier full check describes what was found now.
bool isSameFileSystem(const GenericPartitionInfo& known, const GenericPartitionInfo& found) {
  return known.verified && known.type == found.type && known.volumeId == found.volumeId &&
         known.fileSystemSize == found.fileSystemSize && known.sectorsPerBlock == found.sectorsPerBlock;
}

Common::Error AnalysePartition(GenericPartitionInfo& partition, std::optional<CheckLevel> level,
                               bool readsAll = false) {
  GenericPartitionInfo result;
  result.drive = partition.drive;
  result.sectorSize = partition.drive ? partition.drive->sectorSize() : partition.sectorSize;
  result.start = partition.start;
  result.size = result.fileSystemSize = result.bootSectorSize = partition.size;
  result.sectorsPerBlock = 1;
  result.cancelFlag = partition.cancelFlag;

  const Common::Error error = runEntry([&] {
    if (!partition.drive) throw internalError("source drive not specified");
    const auto processor =
        RecogniseFileSystem(partition, result, level == CheckLevel::Full ? Unreadable::isError : Unreadable::isZeros);
    // Compared before result is replaced. A match brings back the figures of the earlier full
    // check; partition itself stays untouched until the end.
    const bool known = isSameFileSystem(partition, result);
    if (known) result = partition;
    if (!level) return;
    try {
      readsAll ? processor->ReadAll() : processor->ReadControlStructures(*level, known ? &partition : nullptr);
    } catch (const Common::Error&) {
      processor->GetPartitionInfo(result);  // a label that was read is still the label
      throw;
    }
    processor->GetPartitionInfo(result);
    result.verified = known || level == CheckLevel::Full;
  });
  if (error.code() == ErrorCode::canceled) return error;

  result.candidates = 0;
  result.error = error;
  if (error.failed()) result.verified = false;
  result.snapshotState = partition.snapshotState;
  partition = result;
  return error;
}

}  // namespace

const std::uint32_t allTypes = registeredTypes();

std::unique_ptr<FSProcessor> CreateProcessor(std::uint32_t type) {
  const FileSystemKind* kind = findFileSystem(type);
  if (!kind || !kind->create) throw InvalidFileSystem();
  return kind->create();
}

std::unique_ptr<FSProcessor> RecogniseFileSystem(const GenericPartitionInfo& source, GenericPartitionInfo& found,
                                                 Unreadable unreadable) {
  // The remainder keeps the shift within 32 bits. With candidates 0x206 and the record's own type
  // 1, types 2 and 9 are left, as far as they have processors.
  const std::uint32_t others = source.candidates & allTypes & ~(1u << source.type % 32);
  if (others == 0) return CreateAndReadSuperblock(source, source.type, found, unreadable);

  // A superblock that is damaged, claims too much room or can't be read may be a remnant, or hide nothing but itself:
  // a sound file system of another type comes first.
  std::exception_ptr firstError;
  GenericPartitionInfo damaged;
  std::vector<Reading> sound;
  // InvalidFileSystem merely rules the type out, while a bad partition size or a cancel ends the
  // search. Of the other failures the first is kept, and as the expected type is tried first, its
  // damage takes precedence.
  const auto attempt = [&](std::uint32_t type) {
    GenericPartitionInfo attempted = found;
    try {
      auto processor = CreateAndReadSuperblock(source, type, attempted, unreadable);
      sound.push_back({std::move(processor), attempted});
    } catch (const InvalidFileSystem&) {
    } catch (const InvalidPartitionSize&) {
      throw;
    } catch (const Canceled&) {
      throw;
    } catch (const Common::Error&) {
      if (!firstError) {
        firstError = std::current_exception();
        damaged = attempted;
      }
    }
  };
  if (source.type != FSType::none) attempt(source.type);
  // Fixed before the loop: a sound expected type ends the search, but one found in the loop
  // doesn't, as signatures of several may lie there.
  const bool isAsExpected = !sound.empty();
  for (const FileSystemKind& kind : fileSystems) {
    if (!isAsExpected && others >> kind.type & 1) attempt(kind.type);
  }
  if (!sound.empty()) {
    // credibility reads from the disk, so it is left out when there is just one. Among equals
    // max_element takes the first, which is the one tried earlier.
    Reading& newest = sound.size() == 1 ? sound.front() : *std::ranges::max_element(sound, {}, credibility);
    newest.processor->skipUnreadable(unreadable == Unreadable::isZeros);
    found = newest.found;
    return std::move(newest.processor);
  }
  if (firstError) {
    found = damaged;
    std::rethrow_exception(firstError);
  }
  // An expected type that isn't there is an error; without an expectation, an unrecognised
  // partition is accepted as type none.
  if (source.type != FSType::none) throw InvalidFileSystem();
  return CreateAndReadSuperblock(source, FSType::none, found, unreadable);
}

Common::Error ProbePartition(GenericPartitionInfo& partition) { return AnalysePartition(partition, std::nullopt); }
Common::Error QuickCheckPartition(GenericPartitionInfo& partition) {
  return AnalysePartition(partition, CheckLevel::Quick);
}
Common::Error CheckPartition(GenericPartitionInfo& partition) { return AnalysePartition(partition, CheckLevel::Full); }

Common::Error CheckPartitionSnapshot(GenericPartitionInfo& partition, Fdisk::SnapshotVolume* snapshot) {
  GenericPartitionInfo result = partition;
  Common::Error error = snapshot ? snapshot->getVolumeStat(result.snapshotState) : Common::Error();
  if (!snapshot || error.failed()) {
    partition.error = snapshot ? SnapshotError().setCause(error) : internalError("snapshot drive not specified");
    partition.candidates = 0;
    partition.verified = false;
    return partition.error;
  }
  result.drive = snapshot;
  result.start = 0;
  // Within the snapshot sectors count from 0, so the absolute sectors of the drive mean nothing
  // there.
  result.bootRecordCopies = {};
  result.size = snapshot->lastSector() + 1;
  error = AnalysePartition(result, CheckLevel::Full, !snapshot->isLocked());
  if (error.code() == ErrorCode::canceled) return error;
  result.drive = partition.drive;
  result.start = partition.start;
  result.size = partition.size;
  for (std::uint64_t& sector : result.bootRecordCopies) {
    // A copy found at 6 in the snapshot is at 2054 on a drive where the partition starts at 2048;
    // 0 still means none.
    if (sector != 0) sector += partition.start;
  }
  partition = result;
  return error;
}

Common::Error GetRemapDisk(const GenericPartitionInfo& source, std::unique_ptr<BlockRemapDisk>& view) {
  return runEntry([&] {
    if (!source.drive) throw internalError("source drive not specified");
    GenericPartitionInfo found;
    // The processor is destroyed at the end of this statement, so the view must not refer to it.
    // When recognition fails, view is unchanged.
    view = RecogniseFileSystem(source, found)->CreateRemapDisk();
  });
}

/// What the file system that the record names tells of itself.
template <class Question>
static auto ask(const GenericPartitionInfo& partition, Question question) {
  GenericPartitionInfo source = partition, found;
  source.candidates = 0;
  std::invoke_result_t<Question, FSProcessor&> answer;
  const Common::Error error =
      runEntry([&] { answer = std::invoke(question, *RecogniseFileSystem(source, found, Unreadable::isZeros)); });
  return error.ok() ? answer : std::nullopt;
}

std::optional<FileBirths> FindFileBirths(const GenericPartitionInfo& partition) {
  return ask(partition, &FSProcessor::ReadFileBirths);
}

std::optional<std::uint64_t> FindBirth(const GenericPartitionInfo& partition) {
  return ask(partition, &FSProcessor::ReadBirth);
}

std::optional<std::uint64_t> FindLastWrite(const GenericPartitionInfo& partition) {
  return ask(partition, &FSProcessor::ReadLastWrite);
}

bool HasLostItsFolders(const GenericPartitionInfo& partition) {
  GenericPartitionInfo found;
  std::unique_ptr<FSProcessor> processor;
  // A later version may have its folders elsewhere.
  if (runEntry([&] { processor = RecogniseFileSystem(partition, found, Unreadable::isZeros); }).failed()) return false;
  // Goes through denies, so a folder that can't be read isn't taken for a lost one.
  return denies(*processor, &FSProcessor::HasRootFolder);
}

bool HasLostSpareSuperblocks(const GenericPartitionInfo& partition) {
  GenericPartitionInfo found;
  // True until the processor says otherwise; together with the test for ok, a failure doesn't
  // count as a loss.
  bool hasThem = true;
  const Common::Error error =
      runEntry([&] { hasThem = RecogniseFileSystem(partition, found, Unreadable::isZeros)->HasSpareSuperblocks(); });
  return error.ok() && !hasThem;
}

}  // namespace resizer
