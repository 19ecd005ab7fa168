/*
 * Plans and runs work on whole file systems by pairing processors, one for the destination and one
 * for each source. Planning builds the sources from their records, without a drive, and lets the
 * destination's processor fill in the resulting record. Runs that write check their sources first,
 * unless the type is none, and then formatting, copying and merging all pass through write. The
 * order there matters: parameters, preparation before the first write, data, sync, and only then
 * the destination's record. Helpers throw freely; runEntry turns that into the Error that the
 * entries return.
 */
#include "resizer/driver.h"

#include <algorithm>

#include "common/trace.h"
#include "resizer/framework/entry.h"
#include "resizer/recognition.h"

namespace resizer {

using Common::Error;
using ProcessorPtr = std::unique_ptr<FSProcessor>;

static ProcessorPtr createFor(std::uint32_t type) {
  // The range is tested before the shift, because shifting by the width of allTypes or more is
  // undefined. Type none passes without being in the mask.
  if (type != FSType::none && (type >= FSType::count || !(allTypes >> type & 1))) throw UnsupportedFS();
  return CreateProcessor(type);
}

static ProcessorPtr createDestination(const GenericPartitionInfo& place, const DestinationOptions& options,
                                      const FSProcessor* source) {
  ProcessorPtr processor = createFor(options.type);
  processor->SetPlacement(place, options.callback, options.progressBase);
  // Type none takes sectors as they are and so gets no id of its own.
  if (options.type != FSType::none) processor->drawVolumeId();
  processor->CalculateParameters(options, source);
  return processor;
}

/// Known from its record alone.
static ProcessorPtr recallSource(const GenericPartitionInfo& source, const DestinationOptions& options) {
  // A source whose record carries an error can still be copied sector by sector, but not as a file
  // system.
  if (options.type != FSType::none && source.error.failed()) throw ResizeImpossible().setCause(source.error);
  // With type none wanted, the source gets a processor of type none too, whatever file system its
  // record names.
  ProcessorPtr processor = CreateProcessor(options.type == FSType::none ? options.type : source.type);
  processor->SetPlacement(source);
  processor->SetPartitionInfo(source);
  return processor;
}

/// Without what an earlier check had counted: a number that is no longer true would show only after data has moved.
static ProcessorPtr readSource(const GenericPartitionInfo& source, const DestinationOptions& options) {
  if (!source.drive) throw internalError("source drive not specified");
  // A raw copy needs no recognition, so even an unreadable file system gets through here.
  if (options.type == FSType::none) return recallSource(source, options);
  GenericPartitionInfo found;
  ProcessorPtr processor = RecogniseFileSystem(source, found);
  processor->ReadControlStructures(CheckLevel::Full, nullptr);
  return processor;
}

// Planning.

static ProcessorPtr plannedSource(GenericPartitionInfo source, const DestinationOptions& options) {
  // The record was passed by value, so the caller's keeps its drive while the planning processor
  // has none to read from.
  source.drive = nullptr;
  return recallSource(source, options);
}

static void calculate(GenericPartitionInfo& destination, const DestinationOptions& options, const FSProcessor* source) {
  GenericPartitionInfo place;
  // The drive's own sector size goes before the record's, which counts only when there is no
  // drive.
  place.sectorSize = destination.drive ? destination.drive->sectorSize() : destination.sectorSize;
  place.size = destination.size;
  createDestination(place, options, source)->GetPartitionInfo(destination);
}

Error CalculateDestination(GenericPartitionInfo& destination, const DestinationOptions& options) {
  return runEntry([&] {
    calculate(destination, options, nullptr);
    destination.verified = true;
  });
}

Error CalculateCopy(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                    const DestinationOptions& options) {
  return runEntry([&] {
    // Taken before calculate fills the destination, since a caller may pass one record as both.
    const bool isVerified = source.verified;
    calculate(destination, options, plannedSource(source, options).get());
    destination.verified = isVerified;
  });
}

Error CalculateMerge(GenericPartitionInfo& destination, const GenericPartitionInfo& first,
                     const GenericPartitionInfo& second, const DestinationOptions& options) {
  return runEntry([&] {
    const bool isVerified = first.verified && second.verified;
    const ProcessorPtr one = plannedSource(first, options), other = plannedSource(second, options);
    // The merged processor is a temporary that lives to the end of this statement, so calculate
    // can use the bare pointer.
    calculate(destination, options, one->Merge(*other, nullptr).get());
    destination.verified = isVerified;
  });
}

static bool overlaps(const GenericPartitionInfo& place, const FSProcessor& source) {
  GenericPartitionInfo from;
  source.GetPartitionInfo(from);
  // The larger of the two sizes counts. A source from 1000 with 500 sectors ends before 1500: a
  // place that starts at 1499 overlaps it, one that starts at 1500 doesn't.
  const std::uint64_t end = from.start + std::max(from.fileSystemSize, from.bootSectorSize);
  return source.isOn(place.drive) && from.start < place.start + place.size && place.start < end;
}

Error SettleStart(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                  const DestinationOptions& options) {
  // Apart from a shared disk nothing is settled: the destination stays as it is and the answer is
  // success.
  if (!destination.drive || !source.drive || !source.drive->isSameDisk(*destination.drive)) return {};
  return runEntry([&] {
    const ProcessorPtr from = recallSource(source, options), to = createFor(options.type);
    to->SetPlacement(destination);
    // The end stays where it is. With start 2048, size 1000 and an answer of 2055, 7 sectors are
    // lost, which leaves start 2055 and size 993. An answer before the start would wrap to a huge
    // number and be refused below.
    const std::uint64_t lost = to->StartFor(*from, options) - destination.start;
    if (lost >= destination.size) throw ResizeImpossible();
    destination.start += lost;
    destination.size -= lost;
  });
}

Error CheckBadBlocks(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                     const GenericPartitionInfo* second, const DestinationOptions& options, bool areWritten) {
  return runEntry([&] {
    const auto areInTheWay = [&](const GenericPartitionInfo& volume) {
      const ProcessorPtr known = recallSource(volume, options);
      return known->badBlocks() != 0 && overlaps(destination, *known);
    };
    // Decided from the records alone, so the usual case ends here without a full check of the
    // sources.
    if (!areInTheWay(source) && !(second && areInTheWay(*second))) return;
    if (!areWritten) throw BadBlocks();
    const ProcessorPtr from = readSource(source, options), other = second ? readSource(*second, options) : nullptr;
    const ProcessorPtr merged = other ? from->Merge(*other, options.mergeDirectoryName) : nullptr;
    const ProcessorPtr to = createDestination(destination, options, merged ? merged.get() : from.get());
    destination.processorValues[1] = to->badBlocks();
  });
}

// Writing.

static void flush(Fdisk::SimpleDisk& drive) {
  Error lost = drive.sync();
  if (lost.failed()) throw Common::ErrorRecord::create(ErrorCode::writeFailed).setCause(std::move(lost));
}

/// Old signatures and half copies pass for file systems. Answers what was left out.
static Error clearEnds(GenericPartitionInfo place) {
  // Clearing also follows a cancelled run, where a flag still set could stop it.
  place.cancelFlag = nullptr;
  const ProcessorPtr ends = createDestination(place, {}, nullptr);
  // Sectors that can't be written don't end the clearing; they come back as the answer, and the
  // caller decides whether they matter.
  ends->leaveOutFailedSectors();
  ends->Format();
  flush(*place.drive);
  return ends->lostWrites();
}

/// The same at the end of free space that a volume grows into: a mirror's mark there would pass for the whole volume's.
static Error clearNewEnd(const FSProcessor& to, const std::vector<FSProcessor*>& sources) {
  GenericPartitionInfo place;
  to.GetPlacement(place);
  // The tail is at most 512 KiB: 1024 sectors of 512 bytes, or 128 of 4096.
  const std::uint64_t end = place.start + place.size, mostThatMarksTake = (512 << 10) / place.sectorSize;
  place.start = end - std::min(place.size, mostThatMarksTake);
  for (const FSProcessor* source : sources) {
    GenericPartitionInfo old;
    source->GetPartitionInfo(old);
    // Nothing that belongs to a source may be cleared. If the place ends at 12048, its tail begins
    // at 11024; a source that ends at 11500 moves that to 11500 and leaves 548 sectors. A source
    // that reaches the end leaves none.
    place.start = std::max(place.start, old.start + old.size);
  }
  if (place.start >= end) return {};
  place.size = end - place.start;
  return clearEnds(place);
}

/// What was lost may be anything.
static void markForCheck(GenericPartitionInfo volume) {
  volume.candidates = allTypes;
  volume.cancelFlag = nullptr;
  GenericPartitionInfo found;
  // A failure here is only traced, because the caller already has the loss to report.
  traceText(3, runEntry([&] {
              RecogniseFileSystem(volume, found)->MarkUnsound();
              flush(*volume.drive);
            }));
}

/// The last of the sources is the one that is copied; without any, the destination is formatted.
static void write(GenericPartitionInfo& destination, const DestinationOptions& options,
                  const std::vector<FSProcessor*>& sources, bool isOverlapping, bool& changed) {
  if (!destination.drive) throw internalError("destination drive not specified");
  GenericPartitionInfo place = destination;
  place.bootRecordCopies = {};
  FSProcessor* const source = sources.empty() ? nullptr : sources.back();
  // Formatting with a real type never leaves sectors out, whatever the options say, as it has
  // neither a source nor an overlap.
  const bool leavesOut = isOverlapping || (options.leavesOutFailedSectors && (source || options.type == FSType::none));
  bool isCleared = false;
  Error lost;
  const ProcessorPtr to = createDestination(place, options, source);
  if (leavesOut) to->leaveOutFailedSectors();
  if (isOverlapping) {
    to->BeginOver(sources);
    for (FSProcessor* each : sources) each->DisableCancel();
    // The marks must be on the medium before data moves, hence the flush at the end: a run that
    // breaks off then leaves a source that is known to be unsound.
    to->beforeFirstWrite([&] {
      lost = clearNewEnd(*to, sources);
      GenericPartitionInfo old;
      source->GetPlacement(old);
      // A raw copy that starts where its source starts moves no data, so the source needs no mark.
      // The new end has been cleared by then.
      const bool changesOnlyBootRecords = options.type == FSType::none && old.start == place.start;
      if (changesOnlyBootRecords) return;
      for (FSProcessor* each : sources) {
        // In a merge, a source outside the destination is only read and stays unmarked.
        if (overlaps(place, *each)) each->MarkUnsound();
      }
      to->checkStart();
      flush(*place.drive);
    });
  } else if (source || options.type != FSType::none) {
    to->beforeFirstWrite([&] {
      // Set before the clearing, so that one that throws halfway is still repeated after the
      // failure.
      isCleared = true;
      lost = clearEnds(place);
      if (lost.failed() && !leavesOut) throw lost;
    });
  }

  // The error is caught here instead of passing through, because the marks and the cleared ends
  // below still have to be dealt with.
  Error failure = runEntry([&] { source ? to->Resize(*source) : to->Format(); });
  if (failure.ok() || isAllWritten(failure)) {
    keepFirst(lost, to->lostWrites());
    const Error unsynced = runEntry([&] { flush(*place.drive); });
    keepFirst(lost, unsynced);
    // A loss takes the place of the earlier result, and with it goes any sign that all was
    // written. A copy apart from its source whose sync failed thus ends in the failure branch and
    // has its ends cleared.
    if (lost.failed()) failure = lost;
    // What a sync has lost may be all of it, and apart from its source that can be written again.
    if (lost.failed() && (isOverlapping || unsynced.ok())) failure.setField(allIsWrittenField, std::int64_t{1});
  }
  if (failure.ok() || isAllWritten(failure)) {
    to->GetPartitionInfo(destination);
    if (lost.failed()) markForCheck(destination);
    destination.cancelFlag = place.cancelFlag;
    // A raw copy adds no claim that its content was checked.
    destination.verified |= options.type != FSType::none;
  } else {
    changed = to->hasChangedSource();
    const auto takeMarksBack = [&] {
      for (FSProcessor* each : sources) each->TakeMarkBack();
      flush(*place.drive);
    };
    // Marks are taken back only while the source is still whole. Once its data has changed, they
    // have to stay.
    if (isOverlapping && !changed) traceText(3, runEntry(takeMarksBack));
    if (isCleared) traceText(3, runEntry([&] { clearEnds(place); }));
  }
  if (failure.failed()) throw failure;
}

Error FormatDestination(GenericPartitionInfo& destination, const DestinationOptions& options) {
  bool changed = false;
  return runEntry([&] { write(destination, options, {}, false, changed); });
}

Error CopyPartition(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                    const DestinationOptions& options, bool& changed) {
  // Set outside runEntry, so the caller gets a defined value even when reading the source fails.
  changed = false;
  return runEntry([&] {
    const ProcessorPtr from = readSource(source, options);
    destination.cancelFlag = source.cancelFlag;
    write(destination, options, {from.get()}, overlaps(destination, *from), changed);
  });
}

Error MergePartitions(GenericPartitionInfo& destination, const GenericPartitionInfo& first,
                      const GenericPartitionInfo& second, const DestinationOptions& options, bool& changed) {
  changed = false;
  return runEntry([&] {
    const char16_t* name = options.mergeDirectoryName;
    if (!name || !*name) throw internalError("merge directory name not specified");
    const ProcessorPtr one = readSource(first, options), other = readSource(second, options);
    const bool isOverlapping = overlaps(destination, *one) || overlaps(destination, *other);
    const ProcessorPtr merged = one->Merge(*other, name);
    destination.cancelFlag = first.cancelFlag;
    // The merged one comes last because write copies the last; the other two are there to be
    // marked. All three must outlive the call.
    write(destination, options, {one.get(), other.get(), merged.get()}, isOverlapping, changed);
  });
}

// Labels.

/// Only FAT asks for it, whose root directory can be full. All else stays as it is, the size too.
static void rebuildWithLabel(GenericPartitionInfo& volume, const DestinationOptions& wanted, bool& changed) {
  DestinationOptions options;
  options.type = volume.type;
  options.sectorsPerBlock = volume.sectorsPerBlock;
  options.reservedSectors = volume.typeValue1;
  options.fatCount = volume.typeByte;
  options.rootDirectorySectors = static_cast<std::uint16_t>(volume.typeValue4);
  options.allowLargeClusters = options.smallFat32 = true;  // as it is already
  options.labelPresent = wanted.labelPresent;
  options.label = wanted.label;
  options.keepStart = options.keepPlacement = true;
  // A copy is needed, since volume becomes the destination and its size changes on the next line.
  const GenericPartitionInfo source = volume;
  volume.size = volume.bootSectorSize;
  // The destination lies over its own source, so this takes write's overlapping branch: it can't
  // be cancelled, and a failure after the first write sets changed.
  if (Error error = CopyPartition(volume, source, options, changed); error.failed()) throw error;
}

Error SetPartitionLabel(GenericPartitionInfo& partition, const DestinationOptions& options, bool& changed) {
  changed = false;
  return runEntry([&] {
    if (!partition.drive) throw internalError("source drive not specified");
    GenericPartitionInfo found;
    const ProcessorPtr processor = RecogniseFileSystem(partition, found);
    try {
      processor->SetVolumeLabel(options);
      // Nothing is synced when the label needed no write.
      if (processor->hasWritten()) flush(*partition.drive);
      processor->GetPartitionInfo(found);
    } catch (const ResizeRequired&) {
      // This handler has to stand before the one for Error, its base class, which would otherwise
      // catch the request to rebuild.
      rebuildWithLabel(found, options, changed);
    } catch (const Error&) {
      changed = processor->hasWritten();
      throw;
    }
    // Only the label goes back into the caller's record; the rest of what was found is dropped.
    partition.label = found.label;
  });
}

}  // namespace resizer
